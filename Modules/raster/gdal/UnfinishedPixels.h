// The pixels of a file while it is new or edited: also which of them are missing, until closing stores that.
#pragma once
#include <span>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/Coverage.h"
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

class UnfinishedPixels {
public:
    UnfinishedPixels(GDALDataset& dataset, FilePixels& pixels, bool isNewFile);  // both outlive it

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);

    // Stores what is missing, once all is written: as NoData value where there is one, else in a mask. Bands that lack different pixels get
    // a value that none of them has, or a mask each, which a dataset that is to be copied cannot hand on.
    HRESULT Complete(const std::string& file, bool isCopied);

private:
    bool keepsValues(int32_t band) const;  // for missing pixels
    int32_t countBandsWithValues() const;
    bool hasGaps() const;
    template <class Use> HRESULT eachGap(Use&& use) const;
    HRESULT makeMissing();
    HRESULT writeMissing(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT readMissing(int32_t band, const PixelWindow& window, std::vector<uint8_t>& flags) const;
    HRESULT addGaps();
    HRESULT storeMissing(const std::string& file, bool isCopied);
    HRESULT storeOneMask();
    HRESULT storeOwnMasks(const std::string& file);
    HRESULT fillGap(int32_t band, const PixelWindow& window, const uint8_t* written);

    GDALDataset& dataset;
    FilePixels& pixels;
    std::vector<Coverage> coverage;  // of a new file: a band, and all together at the end
    GDALDatasetUniquePtr missing;  // not 0 where a pixel of a band is missing; null while one mask is enough
};

}
