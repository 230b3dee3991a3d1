// The pixels of a file that is being written, and which of them are missing. How the file indicates that is decided only at the end.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/PixelSet.h"

inline namespace tessarin {

class StagedCopy;

class UnfinishedPixels {
public:
    UnfinishedPixels(FilePixels& pixels, bool isNewFile);  // `pixels` must outlive this object

    HRESULT Read(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> planes, int32_t x, int32_t y) const;
    HRESULT Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> planes, int32_t x, int32_t y);

    // Stores which pixels are missing: by a band's NoData value, if it has one; in one mask if all bands lack the same pixels, or if
    // compression changes the NoData values that all of them have; otherwise in one mask per band. A dataset that is to be copied has no
    // masks per band: it gets a NoData value instead, or in JPEG one mask.
    HRESULT Complete(GDALDataset& dataset, const std::string& file, StagedCopy* copy);
    // True if the file had a single mask before, and only some bands lack a pixel, which this mask cannot indicate. Such pixels stay
    // unchanged, since the other bands may follow.
    bool IsRefused() const { return isRefused; }
    bool IsBlank() const { return isNew && !isWritten; }
    // After Complete: whether other programs treat pixels that edits have written as missing.
    bool HidesPixels() const { return areHidden && !isNew && !pixels.hasMask && !pixels.keepsEachNoData; }

private:
    struct Band { PixelSet written, present; };  // a pixel is valid if it is present, and written or valid in the file

    bool identifiesMissingByValue() const;  // whether all bands indicate missing pixels by value, and nothing else does
    bool sharesMask() const { return pixels.bandCount > 1 && pixels.hasMask && !pixels.ownMasks; }
    bool hasValue(int32_t band) const;  // in addition to a mask: for pixels that only this band lacks
    Flags writtenInAll(const PixelWindow& window) const;
    HRESULT applyNewNoData(GDALDataset& dataset);
    HRESULT shareNoData(GDALDataset& dataset);
    HRESULT findHidden(GDALDataset& dataset, double value);
    HRESULT treatAsMissing(GDALDataset& dataset, int32_t band, double value);
    HRESULT writePresent(GDALDataset& dataset, const PixelWindow& window, const BandPlane& source, int32_t x, int32_t y) const;
    HRESULT findValidPixels(GDALDataset& dataset, int32_t band, const PixelWindow& window, Flags& valid) const;
    HRESULT fill(GDALDataset& dataset, int32_t band, const PixelWindow& window, const Flags& missing) const;
    HRESULT fillAll(GDALDataset& dataset) const;
    HRESULT markMissingPixels(GDALDataset& dataset, const std::string& file, StagedCopy* copy);
    HRESULT storeMasks(GDALDataset& dataset, const PixelWindow& tile);
    HRESULT storeOneMask(GDALDataset& dataset, const PixelWindow& tile);
    HRESULT storeAgreed(GDALDataset& dataset, const PixelWindow& tile);
    HRESULT putOneMask(GDALDataset& dataset, const PixelWindow& tile, const Flags& updates, const Flags& valid);
    void hideNoData(GDALDataset& dataset, bool isCopied);
    template <class Visitor> HRESULT eachTile(const PixelWindow& window, Visitor&& visit) const;
    PixelWindow fullWindow() const { return {0, 0, pixels.width, pixels.height}; }

    FilePixels& pixels;
    const bool isNew;
    std::vector<Band> bands;
    std::vector<std::optional<double>> knownNoData;  // if compression changes it
    bool isWritten = false, isRefused = false;
    bool areHidden = false;  // other programs may treat valid pixels of bands without a NoData value as missing
    std::vector<std::optional<double>> checkedNoData;  // NoData values that were sought in all written pixels; empty: they changed
};

}
