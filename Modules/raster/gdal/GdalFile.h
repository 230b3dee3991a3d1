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

// One open file of this process, shared by all dataset objects on its path. What is done, and how, stands in the parts that it is made of:
// here is only in which order. The first write opens the file for update, and closing it again makes the file whole.
class GdalFile final : public PixelStore, public std::enable_shared_from_this<GdalFile> {
public:
    // Somebody who keeps changes of his own until he is asked to store them.
    struct User {
        virtual void StoreChanges() = 0;
        virtual void PixelsChanged(std::span<const int32_t> bands) = 0;  // another user wrote them
        virtual void FileRenamed() = 0;
        virtual void ResetAfterFork() = 0;  // in a forked process: changes that wait are the parent's to store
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

    // reason: what GDAL said.
    static HRESULT Open(const String& name, const CPLStringList& options, std::shared_ptr<GdalFile>& file, std::string& reason);
    static HRESULT Create(const NewFile& description, std::shared_ptr<GdalFile>& file, std::string& reason);
    ~GdalFile();

    void Join(User* user);  // lets the other users store their changes first
    HRESULT Leave(User* user);  // answers what could not be stored: pixels that the file refuses wait for the last one
    void LetUsersStore(User* except);
    void NotifyPixelsChanged(User* writer, std::span<const int32_t> bands);

    // Lends a handle for one short piece of work, which takes no second one. RASTER_E_OPEN when the file is gone.
    HRESULT Look(const std::function<HRESULT(GDALDataset&)>& work);
    GdalHandles::ArrayReader Visit() { return GdalHandles::ArrayReader(handles); }  // for who reads it with a handle of his own
    // Changes what is not pixels. A new file takes all of it until it is whole.
    HRESULT Alter(const std::function<CPLErr(GDALDataset&)>& work, ItemStorage keeping);
    // The same for what is kept beside pixels that somebody else reads, as a dataset of one band.
    struct Shape { int32_t columns = 0, rows = 0, bands = 0; rstPixelType type = rstPixelUnknown; };
    HRESULT LookBeside(const Shape& shape, const std::function<HRESULT(GDALDataset&)>& work);
    HRESULT AlterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    void ExpectRereads() override { makeRoomFor(256 << 20); }  // each reader has blocks of his own
    StorageBlock Block() const override;
    int32_t FindLevel(int32_t level) const override;
    LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const override;

    void FlushDirty(std::unique_lock<std::mutex>& openFiles);  // what GDAL's cache has of it, unless it is in use
    // Closes the handle for update: the file is whole then. E_NOTIMPL while it cannot tell which bands lack a pixel; Flush tries it again.
    HRESULT Flush();
    void ForgetRefused();
    // 0 deletes them. inImages: for a text that joins images, which keep the levels themselves.
    HRESULT BuildLevels(int32_t levels, const char* method, const CPLStringList& options, bool inImages = false);
    int32_t LevelCount() const;
    int64_t LineBytes() const;  // in GDAL's cache

    void SetNoData(const std::vector<std::optional<double>>& values);  // what invalid pixels are stored as
    rstPixelType PixelType() const { return pixels.type; }  // the widest of the bands
    bool CanUpdate() const;
    bool IsBlank();  // new, and still open for its first pixels
    bool IsPermanent() const { return permanent; }
    void SetPermanent(bool value) { permanent = value; }

    String Name() const;
    std::vector<std::string> Files();  // main file first
    HRESULT Delete();  // E_PENDING if it has other users here, or while another process writes it
    static HRESULT DeleteProduct(const std::vector<String>& files);  // the first file last; E_PENDING while another process writes one
    bool IsOnDisk() const;  // false for a subdataset, and for a VRT given as XML
    bool IsShared();  // by several users
    int64_t WritesSeen() const { return handles.WritesSeen(); }  // of other processes and programs, by whoever reads now
    int64_t CountWritesOfOthers() const { return handles.CountWritesOfOthers(); }  // seen or not; only while something is altered
    HRESULT Rename(const String& newPath);
    HRESULT Replace(const String& oldPath);  // takes the place of the dataset there in one step
    HRESULT CopyTo(const String& newPath);

private:
    friend class OpenFiles;
    GdalFile(const std::string& name, const std::string& key, const CPLStringList& options, const cloud::StoreSettingsPtr& store);

    // In a forked process: here it is opened anew, as it is stored. A thread of the parent may have held a lock or been changing a part,
    // and is not here to end it: these are made anew over the old ones, which nobody may unlock or destroy. A new field may need the same.
    void resetAfterFork(std::vector<std::shared_ptr<void>>& inherited);
    void hearFromParent();  // in a forked process: nothing is lost once that has stored the pixels that the file lacked then

    // For the thread that is alone. Each step takes only those above it.
    Shape ownShape() const { return {pixels.width, pixels.height, pixels.bandCount, pixels.type}; }
    HRESULT alterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work);
    void describe(GDALDataset& dataset);
    HRESULT reopen();
    HRESULT openWriter();
    HRESULT writeItems(const std::function<CPLErr(GDALDataset&)>& work);  // what is not pixels
    HRESULT makeWhole();  // closes the writer; levels may be due then
    HRESULT buildInside(const FileLevels::Plan& plan);
    HRESULT takeInNoData();
    HRESULT buildLevels(const FileLevels::Plan& plan, bool inImages);
    HRESULT replaceLevels(const FileLevels::Plan& plan, bool inImages);
    HRESULT refreshLevels();
    HRESULT closeWriter();  // if there is one, and builds the levels that are due
    HRESULT storePixels();  // the same; E_NOTIMPL while the file refuses some
    RasterFiles files() const;
    HRESULT removeFiles();
    HRESULT open(std::string& reason);
    HRESULT create(const NewFile& description, std::string& reason);

    std::string key;  // among the open files
    GdalHandles handles;
    GdalSideCar::Place sideCar;
    FilePixels pixels;
    mutable std::mutex levelsMutex;  // around the levels of `pixels`: others ask for them while a thread is alone
    FileLevels levels;

    // What is there tells in which of four states the file is:
    //              writer  unfinished  room
    //    new         x         x              until it is closed, which makes it whole or refusing
    //    whole                                until somebody writes: then it is edited
    //    edited      x         x        x     until it is closed, as a new one
    //    refusing              x              lacks pixels in some bands and cannot tell that; edited again for whoever writes or flushes
    // With `staged`, the writer is a stage that closing copies into the file; without, it is the file.
    std::unique_ptr<UnfinishedPixels> unfinished;
    std::unique_ptr<StagedCopy> staged;
    std::optional<DiskSpace> room;
    bool isRefusing() const { return unfinished && !handles.Writer(); }

    std::atomic<bool> isOpen = false;
    bool isMadeHere = false, isUpdatable = false;
    std::atomic<bool> permanent = true;
    std::vector<const char*> headers;  // of a file that this process has created
    std::atomic<HRESULT> pendingFailure = S_OK;  // of earlier writes: returned by the next write, flush or close
    HRESULT lost = S_OK;  // why pixels are missing from the file, until the next write: each flush returns it
    int64_t lostAt = 0;  // WritesSeen() at that time

    std::recursive_mutex usersMutex;
    std::vector<User*> users;
};

}
