#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <gdal_pam.h>
#include "os/fileLocks.h"
#include "platform.h"

inline namespace tessarin {

// What GDAL keeps beside a raster, in NAME.aux.xml, without the raster. GDAL's own datasets cut that file to nothing before they write it
// anew, some formats leave half of it out, and others know of none: here it is always whole, and alike for all.
class GdalSideCar final : public GDALPamDataset {
public:
    // Where a driver keeps what belongs to its dataset: in which file, and in which part of that when images of one file share it.
    struct Place { std::string file, part; };
    static Place PlaceOf(GDALDataset& dataset, const std::string& file);
    static bool HasPlace(const std::string& raster, const Place& place);  // there is none in archives, which are the user's

    // Keeps other threads and processes from changing the side-cars of its folder. Threads take turns; for other processes, which may keep
    // it first, three seconds at most are waited. A thread that holds it may take it again.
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
        std::unique_lock<std::recursive_mutex> turn;
        FileLock others;
        bool isHeld = false;
    };

    // file: the raster itself, which answers for what is not beside it
    GdalSideCar(const Place& place, int columns, int rows, int bands, GDALDataType type, GDALDataset* file = nullptr);
    ~GdalSideCar() override;

    const char* GetMetadataItem(const char* name, const char* domain) override;

    HRESULT Look(const std::function<HRESULT(GDALDataset&)>& work);  // at what is kept there
    // Changes what is kept there; the new file takes the old one's place in one step. Take a Lock before, to keep others away.
    HRESULT Change(const std::function<CPLErr(GDALDataset&)>& work);
    // Closes a dataset that was open for update. What GDAL writes beside it then takes the old file's place in one step, too.
    static void Close(GDALDatasetUniquePtr dataset);
    // The same for a raster as GDAL has it open. In memory or on a server GDAL itself writes it, where it stands.
    static HRESULT ChangeThrough(GDALDatasetUniquePtr dataset, const std::string& raster, const std::function<CPLErr(GDALDataset&)>& work);
    // What GDAL leaves behind when it copies: domains of metadata that formats do not know.
    static HRESULT CompleteCopy(GDALDataset& source, const std::string& copy, bool losesNoData = false);
    static bool CompleteStage(GDALDataset& source, GDALDataset& stage);  // the same in a dataset that is open
    // For formats that do not look beside their files: the same dataset with what lies there. Takes it over.
    static GDALDataset* ShowIn(GDALDataset* dataset, const std::string& file);
    static constexpr const char* histogramItem = "Histogram";  // of a band that ShowIn gives: its ends, then the counts

private:
    CPLErr keepParts(const std::string& fresh) const;
    const Place place;
    GDALDataset* const file;
};

}
