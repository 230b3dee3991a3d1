// The pixels of a file while it is new or edited: also which of them are missing, until closing stores that.
#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/Coverage.h"
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

class UnfinishedPixels {
public:
    // What single bands lack or have, in spite of the mask that all of them share. A file without one has all pixels.
    struct Differences {
        enum Flag : uint8_t { None, Lacks, Has, Erased };  // Erased: lacks it, and has another value than the file would show
        GDALDatasetUniquePtr flags;
        std::set<std::pair<int32_t, int32_t>> unsettled;  // row and column of the blocks with such pixels, in a file with a mask
        std::mutex mutex;  // around the flags: many may read
    };

    // Dataset and pixels outlive it. refused: what an earlier one left
    UnfinishedPixels(GDALDataset& dataset, FilePixels& pixels, bool isNewFile, std::shared_ptr<Differences> refused = nullptr);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);

    // Stores what is missing, once all is written: as NoData value where there is one, else in a mask. Bands that lack different pixels get
    // a value that none of them has, or a mask each, which a dataset that is to be copied cannot hand on. Where the file has one mask for
    // all bands already, a pixel that only some of them lack needs their NoData value. Without, the file keeps it as it was; but one
    // that was written in all bands may show the 0 that it came as. New photos lose a NoData value once all is written, since compression
    // changes it and turns others into it: a mask tells what is missing.
    HRESULT Complete(const std::string& file, bool isCopied);
    // What the file cannot tell yet, else null: the other bands may follow, or NoData values.
    std::shared_ptr<Differences> Refused() const { return missing && sharesMask() && !missing->unsettled.empty() ? missing : nullptr; }

private:
    bool keepsValues(int32_t band) const;  // for missing pixels
    int32_t countBandsWithValues() const;
    bool hasGaps() const;
    bool hasSameGaps() const;  // in all bands, beside pixels that are there
    bool isValueLate() const;  // a photo got pixels before: those that have the value by now are missing
    template <class Use> HRESULT eachGap(Use&& use) const;
    HRESULT makeMissing();
    HRESULT writeMissing(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT readMask(const PixelWindow& window, std::vector<uint8_t>& valid) const;
    HRESULT readMissing(int32_t band, const PixelWindow& window, std::vector<uint8_t>& flags) const;
    CPLErr transferMissing(GDALRWFlag way, int32_t band, const PixelWindow& window, std::vector<uint8_t>& flags) const;
    HRESULT addGaps();
    HRESULT storeMissing(const std::string& file, bool isCopied);
    HRESULT storeOneMask();  // with each pixel that any band has
    HRESULT storeOwnMasks(const std::string& file);
    HRESULT fillGap(int32_t band, const PixelWindow& window, const uint8_t* written);

    // In a file with one mask for several bands
    bool sharesMask() const { return pixels.bandCount > 1 && pixels.hasMask && !pixels.ownMasks; }
    bool missTheSame(std::span<const BandPlane> bands) const;  // and all are there
    HRESULT writePresent(const PixelWindow& window, const BandPlane& source, int32_t x, int32_t y);
    void markErased(const BandPlane& source, int32_t x, int32_t y, const PixelWindow& window, bool isAlone,
                    std::vector<uint8_t>& flags) const;
    std::vector<uint8_t> findWritten(const PixelWindow& window) const;  // in all bands
    StorageBlock settledAtOnce() const;
    void addUnsettled(const PixelWindow& window);
    HRESULT settle();
    HRESULT settleBlock(const PixelWindow& block, bool& isRefused);
    HRESULT addMissingValues(int32_t band, const PixelWindow& window, std::vector<uint8_t>& absent) const;

    GDALDataset& dataset;
    FilePixels& pixels;
    std::vector<Coverage> coverage;  // of a new file: a band, and all together at the end
    std::set<std::vector<std::optional<double>>> maskedValues;  // NoData values of a new photo's bands whenever it was written
    std::shared_ptr<Differences> missing;  // null: there are none
    std::vector<Coverage> edited;  // a band of a file with one mask: what was written since it was opened
};

}
