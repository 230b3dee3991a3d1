#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <gdal_pam.h>
#include "os/fileLocks.h"
#include "platform.h"

inline namespace tessarin {

// What GDAL stores next to a raster, in NAME.aux.xml, as a dataset without pixels. GDAL's own datasets truncate that file before they
// rewrite it, some formats omit half of it, and others do not use it: here it is always complete, and the same for all.
class GdalSideCar final : public GDALPamDataset {
public:
    // Where a driver stores the metadata of its dataset: in which file, and in which part of it if images of one file share it.
    struct Location { std::string file, part; };
    static Location LocationOf(GDALDataset& dataset, const std::string& file);
    // false in users' archives, and for images that cannot have one
    static bool CanHaveSideCar(const std::string& raster, const Location& location);

    // Prevents other threads and processes from changing the side-cars of its folder. Threads take turns; the constructor waits at most
    // three seconds for other processes: check IsHeld. A thread that holds the lock may take it again.
    class Lock {
    public:
        explicit Lock(const std::string& sideCar);
        ~Lock();
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        bool IsHeld() const { return isHeld; }
    private:
        struct Folder;
        std::shared_ptr<Folder> folder;
        std::unique_lock<std::recursive_mutex> threadLock;
        FileLock processLock;
        bool isHeld = false;
    };

    // file: the raster itself, which provides what is not in the side-car
    GdalSideCar(const Location& location, int columns, int rows, int bands, GDALDataType type, GDALDataset* file = nullptr);
    ~GdalSideCar() override;

    const char* GetMetadataItem(const char* name, const char* domain) override;

    HRESULT Inspect(const std::function<HRESULT(GDALDataset&)>& visit);  // reads the side-car
    // Changes the side-car; the new file replaces the old one atomically. Take a Lock before, to exclude others.
    HRESULT Change(const std::function<CPLErr(GDALDataset&)>& edit);
    // Closes a dataset that was open for update. The side-car that GDAL writes then also replaces the old one atomically.
    static void Close(GDALDatasetUniquePtr dataset);
    // Changes the side-car of a raster that GDAL has open. In memory or on a server, GDAL itself writes it, in place.
    static HRESULT ChangeThrough(GDALDatasetUniquePtr dataset, const std::string& raster, const std::function<CPLErr(GDALDataset&)>& edit);
    // Adds what GDAL omits when it copies: metadata domains that formats do not support.
    static HRESULT CompleteCopy(GDALDataset& source, const std::string& copy, bool losesNoData = false);
    static bool CompleteStage(GDALDataset& source, GDALDataset& stage);  // like CompleteCopy, for an open dataset
    // For formats that ignore side-cars: the same dataset with the content of its side-car. Takes ownership of `dataset`.
    static GDALDataset* WithSideCar(GDALDataset* dataset, const std::string& file);
    static constexpr const char* histogramItem = "Histogram";  // of a band that WithSideCar returns: its limits, then the counts

private:
    CPLErr keepParts(const std::string& newFile) const;
    const Location location;
    GDALDataset* const file;
};

}
