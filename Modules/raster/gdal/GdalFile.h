#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/gdal/DiskSpace.h"
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/FileLevels.h"
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/GdalCache.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalHandles.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "Modules/raster/gdal/StagedCopy.h"
#include "Modules/raster/gdal/UnfinishedPixels.h"

inline namespace tessarin {

// An open file of this process, shared by all dataset objects on its path. It only coordinates its parts, which do the work. The first
// write opens the file for update, and closing it again completes the file.
class GdalFile final : public PixelStore, public std::enable_shared_from_this<GdalFile> {
public:
    // An object that holds changes of its own until it is called to store them.
    struct User {
        virtual void StoreChanges() = 0;
        virtual void PixelsChanged(std::span<const int32_t> bands) = 0;  // another user wrote them
        virtual void FileRenamed() = 0;
        virtual void ResetAfterFork() = 0;  // in a forked process: pending changes are stored by the parent
    protected:
        ~User() = default;
    };

    struct NewFile {
        String path;
        const GdalFormat* format = nullptr;
        int32_t columns = 0, rows = 0, bands = 0;
        rstPixelType type = rstPixelUnknown;
        CPLStringList options;
        bool permanent = true;
    };

    // reason: GDAL's message.
    static HRESULT Open(const String& name, const CPLStringList& options, std::shared_ptr<GdalFile>& file, std::string& reason);
    static HRESULT Create(const NewFile& description, std::shared_ptr<GdalFile>& file, std::string& reason);
    ~GdalFile();

    void Join(User* user);  // the other users store their changes first
    HRESULT Leave(User* user);  // fails if something could not be stored; the last user's call also completes the file
    void StoreChangesOfUsers(User* except);
    void NotifyPixelsChanged(User* writer, std::span<const int32_t> bands);

    // Calls `visit` with a handle. `visit` must be short and take no second handle. RASTER_E_OPEN if the file cannot be opened any more.
    HRESULT Inspect(const std::function<HRESULT(GDALDataset&)>& visit);
    GdalHandles::ArrayReader Visit() { return GdalHandles::ArrayReader(handles); }  // for reading arrays through a handle of its own
    // Changes anything except pixels. Until a new file is complete, all changes go into the file itself.
    HRESULT Alter(const std::function<CPLErr(GDALDataset&)>& edit, ItemStorage storage);
    // Inspect and Alter for the side-car alone, as a dataset of the given shape: for data whose pixels another class reads.
    struct Shape { int32_t columns = 0, rows = 0, bands = 0; rstPixelType type = rstPixelUnknown; };
    HRESULT InspectSideCar(const Shape& shape, const std::function<HRESULT(GDALDataset&)>& visit);
    HRESULT AlterSideCar(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& edit);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    void ExpectRereads() override { growCacheFor(256 << 20); }  // GDAL caches blocks separately for each open handle
    StorageBlock Block() const override;
    int32_t FindLevel(int32_t level) const override;
    LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const override;

    void FlushDirty(std::unique_lock<std::mutex>& openFiles);  // writes its dirty blocks to disk, unless the file is in use
    // Closes the handle for update, which completes the file. E_NOTIMPL if pixels are missing in some bands only, and the file cannot store
    // that; the next Flush tries again.
    HRESULT Flush();
    void DiscardRefusedPixels();
    // levels: 0 deletes the pyramid. inImages: for a VRT given as XML: builds the levels next to its source images.
    HRESULT BuildLevels(int32_t levels, const char* method, const CPLStringList& options, bool inImages = false);
    int32_t LevelCount() const;
    int64_t LineBytes() const;  // size of a row of all bands in GDAL's cache

    void SetNoData(const std::vector<std::optional<double>>& values);  // the values stored in missing pixels
    rstPixelType PixelType() const { return pixels.type; }  // the widest of the bands
    bool CanUpdate() const;
    bool IsBlank();  // new, without pixels so far
    bool IsPermanent() const { return permanent; }
    void SetPermanent(bool value) { permanent = value; }

    String Name() const;
    std::vector<std::string> Files();  // main file first
    HRESULT Delete();  // E_PENDING if the file has other users in this process, or while another process writes it
    static HRESULT DeleteProduct(const std::vector<String>& files);  // the first file last; E_PENDING while another process writes one
    bool IsOnDisk() const;  // false for a subdataset, and for a VRT given as XML
    bool IsShared();  // by several users
    int64_t WritesSeen() const { return handles.WritesSeen(); }  // number of writes by other processes that newly opened handles see
    int64_t CountWritesOfOthers() const { return handles.CountWritesOfOthers(); }  // also unseen ones; only inside Alter or AlterSideCar
    HRESULT Rename(const String& newPath);
    HRESULT Replace(const String& oldPath);  // replaces the dataset there in one step
    HRESULT CopyTo(const String& newPath);

private:
    friend class OpenFiles;
    GdalFile(const std::string& name, const std::string& key, const CPLStringList& options, const cloud::StoreSettingsPtr& store);

    // In a forked process: the file is opened again in its stored state. A thread of the parent may have held a lock or been changing a
    // part, and does not exist here to finish that: these are constructed again in place, since nobody may unlock or destroy the old ones.
    // A new field may need the same.
    void resetAfterFork(std::vector<std::shared_ptr<void>>& inherited);
    void updateInheritedFailure();  // in a forked process: clears the failure once the parent has stored the pixels that the file lacked

    // For the thread with exclusive access. Each step calls only those above it.
    Shape ownShape() const { return {pixels.width, pixels.height, pixels.bandCount, pixels.type}; }
    HRESULT alterSideCar(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& edit);
    HRESULT describe(GDALDataset& dataset);
    HRESULT reopen();
    HRESULT openWriter();
    HRESULT writeItems(const std::function<CPLErr(GDALDataset&)>& edit);  // everything except pixels
    HRESULT completeFile();  // closes the writer; levels may be due then
    HRESULT buildInside(const FileLevels::Plan& plan);
    HRESULT moveNoDataIntoFile();
    HRESULT buildLevels(const FileLevels::Plan& plan, bool inImages);
    HRESULT replaceLevels(const FileLevels::Plan& plan, bool inImages);
    HRESULT refreshLevels();
    HRESULT closeWriter();  // if the file has a writer; also builds the levels that are due
    HRESULT storePixels();  // like closeWriter; E_NOTIMPL while the file refuses some pixels
    RasterFiles files() const;
    HRESULT removeFiles();
    HRESULT open(std::string& reason);
    HRESULT create(const NewFile& description, std::string& reason);

    std::string key;  // in OpenFiles
    GdalHandles handles;
    GdalSideCar::Location sideCar;
    FilePixels pixels;
    mutable std::mutex levelsMutex;  // for the levels of `pixels`: others query them while a thread has exclusive access
    FileLevels levels;

    // Which of these are set indicates the state of the file:
    //              writer  unfinished  diskSpace
    //    new         x         x              until it is closed, which makes it whole or refusing
    //    whole                                until the next write: then it is edited
    //    edited      x         x        x     until it is closed, like a new one
    //    refusing              x              some bands lack pixels, which it cannot indicate; edited again by the next write or flush
    // With `staged`, the writer is a stage that is copied into the file on closing; without, it is the file.
    std::unique_ptr<UnfinishedPixels> unfinished;
    std::unique_ptr<StagedCopy> staged;
    std::optional<DiskSpace> diskSpace;
    bool isRefusing() const { return unfinished && !handles.Writer(); }

    std::atomic<bool> isOpen = false;
    bool wasCreated = false, isUpdatable = false;
    std::atomic<bool> permanent = true;
    std::vector<const char*> headers;  // of a file that this process has created
    std::atomic<HRESULT> pendingFailure = S_OK;  // of earlier writes: returned by the next write, flush or close
    HRESULT pixelLoss = S_OK;  // why pixels are missing from the file, until the next write: each flush returns it
    int64_t writesAtLoss = 0;  // WritesSeen() at that time

    std::recursive_mutex usersMutex;
    std::vector<User*> users;
};

}
