#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/Coverage.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/PixelStore.h"
#include "objects/cloud/StoreSettings.h"

inline namespace tessarin {

struct FileIdentity {  // which file a name leads to; number 0: no plain file
    uint64_t device = 0, number = 0;
    bool operator==(const FileIdentity&) const = default;
};

// One open file of this process, shared by all dataset objects on its path. Reads take a handle each from a pool. The first write waits
// for them and opens the file for update; until that handle closes, everything goes through it, since others would not see what it wrote.
class GdalFile final : public PixelStore, public std::enable_shared_from_this<GdalFile> {
public:
    // Somebody who keeps changes of his own until he is asked to store them.
    struct User {
        virtual void StoreChanges() = 0;
        virtual void FileRenamed() = 0;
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
    void Leave(User* user);

    // A handle for one short piece of work, or null when the file is gone. Nobody takes a second one meanwhile.
    HRESULT Look(const std::function<HRESULT(GDALDataset&)>& work);
    // Changes what is not pixels: in the file while it is open for update or was made here, else in its .aux.xml. A file of a format that
    // only copies is written once more when asked to.
    HRESULT Alter(const std::function<CPLErr(GDALDataset&)>& work, bool writeAgain = false);
    // The same for what is kept beside pixels that somebody else reads, as a dataset of one band.
    struct Shape { int32_t columns = 0, rows = 0, bands = 0; rstPixelType type = rstPixelUnknown; };
    HRESULT LookBeside(const Shape& shape, const std::function<HRESULT(GDALDataset&)>& work);
    HRESULT AlterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    int32_t FindLevel(int32_t level) const override;

    HRESULT Flush();  // closes the handle for update: the file is whole then
    // 0 deletes them. inImages: for a text that joins images, which keep the levels themselves.
    HRESULT BuildLevels(int32_t levels, const char* method, const CPLStringList& options, bool inImages = false);
    int32_t LevelCount() const;

    void SetNoData(const std::vector<std::optional<double>>& values);  // what invalid pixels are stored as
    rstPixelType PixelType() const { return type; }  // the widest of the bands
    bool CanUpdate() const;
    bool IsPermanent() const { return permanent; }
    void SetPermanent(bool value) { permanent = value; }

    String Name() const;
    std::vector<std::string> Files();  // main file first
    static std::vector<std::string> SideCars(const std::string& path);  // those that are there
    HRESULT Delete();  // E_PENDING while others use it, here or in another process
    bool IsOnDisk() const;  // not an image inside a file, nor a text
    bool IsShared();  // by several users
    HRESULT Rename(const String& newPath);
    HRESULT Replace(const String& oldPath);  // takes the place of the dataset there in one step
    HRESULT CopyTo(const String& newPath);

private:
    struct Registry;
    class Exclusive;
    class Shared;
    GdalFile() = default;

    void rememberIdentity();
    bool isReplaced() const;
    bool isBusy() const;  // somebody works on it alone
    static void closeForgotten();
    GDALDataset* openHandle(bool update, std::string* reason);
    Shape ownShape() const { return {width, height, bandCount, type}; }
    HRESULT alterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work);
    HRESULT openWriter();
    HRESULT closeWriter();
    void closeReaders();
    void describe(GDALDataset& dataset);
    HRESULT lockFile();
    void unlockFile();
    HRESULT readPixels(GDALDataset& dataset, bool writable, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x,
                       int32_t y);
    HRESULT writePixels(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT writeMask(const PixelWindow& window, const std::vector<uint8_t>& valid);
    HRESULT makeMask();
    HRESULT writeMissing(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT settleMissing();
    HRESULT fillGaps();
    HRESULT refreshLevels();
    HRESULT writeCopy(std::string& work);
    HRESULT replaceOld(const std::string& work);
    std::vector<std::string> listFiles(const std::string& other = {});  // of this file, or of another one
    bool isTaken(const std::string& target, const std::vector<std::string>& files, const std::vector<std::string>& replaced) const;
    HRESULT removeFiles();
    void letUsersStore(User* except);
    static bool isOpen(const std::string& name);
    void enterAs(const std::string& newName);  // into the register of open files

    mutable std::mutex mutex;  // around what follows; never held while GDAL works on pixels
    std::condition_variable changed;
    std::vector<GDALDataset*> idle;
    GDALDataset* writer = nullptr;
    int32_t reading = 0, waiting = 0;
    bool exclusive = false, opened = false;

    std::string diskName, key;
    FileIdentity identity;
    int64_t lastUse = 0;
    CPLStringList openOptions;
    cloud::StoreSettingsPtr store;  // as they were put on when the file was opened
    const GdalFormat* copyFormat = nullptr;  // the driver only copies: the writer is a dataset of another kind
    CPLStringList copyOptions;
    bool copyDue = false, madeHere = false, updatable = false;
    GdalSideCar::Place sideCar;
    std::vector<const char*> headers;  // endings of files that a new one takes for its own, a.hdr of a.bil
    std::atomic<bool> permanent = true;
    int lockDescriptor = -1;
    HRESULT pendingFailure = S_OK;

    int32_t width = 0, height = 0, bandCount = 0;
    rstPixelType type = rstPixelUnknown;
    std::vector<int32_t> levels;  // overview of each level, from 1 on; -1: none
    bool levelsInside = false;  // and not in <file>.ovr: they are built anew where they are
    bool hasMask = false, ownMasks = false;  // ownMasks: each band has another one
    GDALDataset* missing = nullptr;  // of a new file with several bands: not 0 where a pixel of a band is missing
    std::optional<double> chosenNoData;  // of a new file whose bands have none
    bool bandInterleaved = false, levelsStale = false;
    std::vector<std::optional<double>> noData;
    std::vector<Coverage> coverage;  // a band, and all together at the end; empty once the file is whole

    std::recursive_mutex usersMutex;
    std::vector<User*> users;
};

}
