#include "Modules/raster/gdal/UnfinishedPixels.h"
#include <algorithm>
#include <cstring>
#include <functional>
#include "Modules/raster/gdal/FreeValue.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "Modules/raster/gdal/MaskFlags.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace {

// A copy of some pixels of a band
struct BandPixels {
    std::vector<uint8_t> values, mask;
    BandPlane band;

    BandPixels(const FilePixels& pixels, int32_t index, const PixelWindow& window)
        : values(size_t(window.width) * size_t(window.height) * size_t(bytesPerPixel(pixels.type))),
          mask(size_t(window.width) * size_t(window.height) / 8 + 1),
          band{index, {values.data(), mask.data(), window.width, window.height, pixels.type, 1}} {}
};

template <class Operation> void combine(Flags& flags, const Flags& others, Operation operation) {
    std::transform(flags.begin(), flags.end(), others.begin(), flags.begin(), operation);
}

Flags without(Flags flags, const Flags& others) { return combine(flags, others, std::greater()), flags; }

bool hasAny(const Flags& flags) { return std::memchr(flags.data(), 1, flags.size()); }

// Without the pixels that have the value
std::vector<uint8_t> maskOf(const PixelPlane& plane, double noData) {
    std::vector<uint8_t> values(plane.as<uint8_t>(), plane.as<uint8_t>() + plane.count() * size_t(bytesPerPixel(plane.type)));
    std::vector<uint8_t> mask(plane.maskBytes(), 0xFF);
    if (plane.mask) std::copy_n(plane.mask, mask.size(), mask.begin());
    Mask(mask.data(), values.data(), plane.type, Variant(noData), int32_t(plane.count()));
    return mask;
}

// With the zeros that stand for missing pixels of photos: where another band has one, it is dark. With another value it was erased.
std::vector<uint8_t> maskWithZeros(const PixelPlane& plane) {
    constexpr uint8_t zero[16] = {};
    const bool isPhoto = plane.type <= rstPixelU8 || plane.type == rstPixelU16;
    const size_t pixel = size_t(bytesPerPixel(plane.type));
    std::vector<uint8_t> mask(plane.maskBytes());
    for (size_t i = 0; i < plane.count(); ++i)
        if (plane.isValid(i) || (isPhoto && std::memcmp(plane.as<uint8_t>() + i * pixel, zero, pixel) == 0))
            mask[i / 8] |= uint8_t(0x80 >> i % 8);
    return mask;
}

}

UnfinishedPixels::UnfinishedPixels(FilePixels& pixels, bool isNewFile)
    : pixels(pixels),
      isNew(isNewFile),
      bands(size_t(pixels.bandCount), {{pixels.width, pixels.height, false}, {pixels.width, pixels.height, !isNewFile}}),
      knownNoData(pixels.photoNoData) {}

HRESULT UnfinishedPixels::Read(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> planes, int32_t x,
                               int32_t y) const {
    RETURN_IF_FAILED(pixels.Read(dataset, window, planes, x, y));
    for (const BandPlane& target : planes) {
        if (window.level > 0) break;
        bands[size_t(target.band)].written.Join(window, target.plane, x, y);
        bands[size_t(target.band)].there.Cut(window, target.plane, x, y);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> given, int32_t x, int32_t y) {
    RETURN_IF_FAILED(takeNoData(dataset));
    RETURN_IF_FAILED(giveUpValue(dataset, given));
    if (sharesMask())
        if (const Flags final = writtenInAll(window); hasAny(final)) RETURN_IF_FAILED(storeOneMask(dataset, window, final));
    isWritten = true;
    const bool isByValue = tellByValue();
    for (BandPlane source : given) {
        PixelPlane whole = source.plane, written = whole;
        whole.mask = written.mask = nullptr;
        std::vector<uint8_t> mask, zeros;
        if (const auto& value = pixels.MissingValue(source.band); value && !isByValue)
            source.plane.mask = (mask = maskOf(source.plane, *value)).data();
        if (sharesMask() && !hasValue(source.band)) {
            written.mask = (zeros = maskWithZeros(source.plane)).data();
            RETURN_IF_FAILED(writePresent(dataset, window, source, x, y));
        } else RETURN_IF_FAILED(pixels.Write(dataset, window, {&source, 1}, x, y));
        Band& band = bands[size_t(source.band)];
        band.there.Put(window, isByValue ? whole : source.plane, x, y);
        band.written.Put(window, written, x, y);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::Complete(GDALDataset& dataset, const std::string& file, bool isCopied) {
    RETURN_IF_FAILED(giveUpValue(dataset, {}));
    if (!isNew && !isWritten) return S_OK;
    RETURN_IF_FAILED(takeNoData(dataset));
    const auto hasAll = [](const Band& band) { return band.there.HasAll(); };
    if (!pixels.hasMask && !std::ranges::all_of(bands, hasAll)) RETURN_IF_FAILED(tellMissing(dataset, file, isCopied));
    isRefused = false;
    if (pixels.hasMask)
        RETURN_IF_FAILED(eachTile([&](const PixelWindow& tile) {
            const auto isOther = [&](const Band& band) {  // than the file says
                return band.written.Of(tile) != PixelSet::None || (!isNew && band.there.Of(tile) != PixelSet::All);
            };
            return std::ranges::any_of(bands, isOther) ? storeMasks(dataset, tile) : S_OK;
        }));
    if (pixels.isPhoto) hideNoData(dataset, isCopied);
    return S_OK;
}

// A photo that has pixels needs it only for those that are still to come.
void UnfinishedPixels::hideNoData(GDALDataset& dataset, bool isCopied) {
    for (GDALRasterBand* band : dataset.GetBands()) {
        std::optional<double>& value = pixels.noData[size_t(band->GetBand()) - 1];
        if (!value) continue;
        if (!isCopied) band->SetMetadataItem(photoNoDataItem, CPLSPrintf("%.17g", *value), ownDomain);
        if (!isWritten) continue;
        band->SetMetadataItem("NoData", nullptr, ownDomain);
        band->DeleteNoDataValue();
        value.reset();
    }
}

bool UnfinishedPixels::tellByValue() const {
    if (pixels.hasMask || pixels.isPhoto) return false;
    for (int32_t band = 0; band < pixels.bandCount; ++band)
        if (!pixels.keepsNaN && !pixels.MissingValue(band)) return false;
    return true;
}

bool UnfinishedPixels::hasValue(int32_t band) const {
    return (pixels.isPhoto || !pixels.isLossy) && (pixels.keepsNaN || pixels.MissingValue(band));
}

template <class Use> HRESULT UnfinishedPixels::eachTile(Use&& use) const {  // up to the first failure
    constexpr int32_t side = PixelSet::side;
    for (int32_t y = 0; y < pixels.height; y += side)
        for (int32_t x = 0; x < pixels.width; x += side)
            RETURN_IF_FAILED(use(PixelWindow{x, y, std::min(side, pixels.width - x), std::min(side, pixels.height - y)}));
    return S_OK;
}

// A photo may get its NoData value late. Whatever has it then is missing, and what has it later may be due to the compression.
HRESULT UnfinishedPixels::takeNoData(GDALDataset& dataset) {
    for (int32_t band = 0; pixels.isPhoto && band < pixels.bandCount; ++band) {
        const std::optional<double> value = pixels.MissingValue(band);
        if (std::exchange(knownNoData[size_t(band)], value) != value && value) RETURN_IF_FAILED(loseValue(dataset, band, *value));
    }
    return S_OK;
}

// The value that no pixel had becomes one of theirs, or another one was put.
HRESULT UnfinishedPixels::giveUpValue(GDALDataset& dataset, std::span<const BandPlane> planes) {
    const std::optional<double> value = pixels.chosenNoData;
    const auto isTaken = [&](const BandPlane& band) {
        const PixelPlane& plane = band.plane;
        const std::vector<uint8_t> mask = maskOf(plane, *value), all(mask.size(), 0xFF);
        return pixels.MissingValue(band.band) == value && std::memcmp(mask.data(), plane.mask ? plane.mask : all.data(), mask.size()) != 0;
    };
    if (!value || (pixels.MissingValue(0) == value && std::ranges::none_of(planes, isTaken))) return S_OK;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        RETURN_IF_FAILED(loseValue(dataset, band, *value));
        if (pixels.noData[size_t(band)] != value) continue;
        dataset.GetRasterBand(band + 1)->DeleteNoDataValue();
        pixels.noData[size_t(band)].reset();
    }
    pixels.chosenNoData.reset();
    isWritten = true;
    return S_OK;
}

// Its pixels that have the value are missing.
HRESULT UnfinishedPixels::loseValue(GDALDataset& dataset, int32_t band, double value) {
    PixelSet& there = bands[size_t(band)].there;
    return eachTile([&](const PixelWindow& tile) -> HRESULT {
        if (there.Of(tile) == PixelSet::None) return S_OK;
        BandPixels found(pixels, band, tile);
        RETURN_IF_FAILED(Read(dataset, tile, {&found.band, 1}, 0, 0));
        there.Put(tile, {nullptr, maskOf(found.band.plane, value).data(), tile.width, tile.height}, 0, 0);
        return S_OK;
    });
}

Flags UnfinishedPixels::writtenInAll(const PixelWindow& window) const {
    Flags written = bands[0].written.Get(window);
    for (const Band& band : bands) combine(written, band.written.Get(window), std::bit_and());
    return written;
}

// What is missing keeps its value until it is known whether the file can tell that only some bands lack it.
HRESULT UnfinishedPixels::writePresent(GDALDataset& dataset, const PixelWindow& window, const BandPlane& source, int32_t x,
                                       int32_t y) const {
    if (isWhole(source.plane, x, y, window)) return pixels.Write(dataset, window, {&source, 1}, x, y);
    BandPixels stored(pixels, source.band, window);
    RETURN_IF_FAILED(pixels.Read(dataset, window, {&stored.band, 1}, 0, 0));
    stored.band.plane.mask = nullptr;
    const size_t pixel = size_t(bytesPerPixel(pixels.type));
    uint8_t* next = stored.values.data();
    bool isAny = false;
    for (int32_t row = y; row < y + window.height; ++row)
        for (int32_t column = x; column < x + window.width; ++column, next += pixel) {
            const size_t from = size_t(row) * size_t(source.plane.width) + size_t(column);
            if (!source.plane.isValid(from)) continue;
            std::memcpy(next, source.plane.as<uint8_t>() + from * pixel, pixel);
            isAny = true;
        }
    return isAny ? pixels.Write(dataset, window, {&stored.band, 1}, 0, 0) : S_OK;  // a JPEG block changes with each
}

// The pixels that a band has
HRESULT UnfinishedPixels::look(GDALDataset& dataset, int32_t band, const PixelWindow& window, Flags& has) const {
    has = bands[size_t(band)].there.Get(window);
    const std::optional<double> value = pixels.isLossy ? std::nullopt : pixels.MissingValue(band);
    if (!value && bands[size_t(band)].written.Of(window) == PixelSet::All) return S_OK;
    BandPixels stored(pixels, band, window);
    RETURN_IF_FAILED(Read(dataset, window, {&stored.band, 1}, 0, 0));
    if (value) stored.mask = maskOf(stored.band.plane, *value);
    readMaskFlags(stored.mask.data(), 0, has.data(), has.size());
    return S_OK;
}

// Pixels that are missing get the value that tells it, or 0.
HRESULT UnfinishedPixels::fill(GDALDataset& dataset, int32_t band, const PixelWindow& window, const Flags& missing) const {
    if (!hasAny(missing)) return S_OK;
    BandPixels stored(pixels, band, window);
    RETURN_IF_FAILED(pixels.Read(dataset, window, {&stored.band, 1}, 0, 0));
    showFlags(without(Flags(missing.size(), 1), missing), window, stored.band.plane, 0, 0);
    return pixels.Write(dataset, window, {&stored.band, 1}, 0, 0);
}

HRESULT UnfinishedPixels::fillAll(GDALDataset& dataset) const {
    for (int32_t band = 0; band < pixels.bandCount; ++band)
        RETURN_IF_FAILED(eachTile([&](const PixelWindow& tile) {
            const PixelSet& there = bands[size_t(band)].there;
            const size_t count = size_t(tile.width) * size_t(tile.height);
            return there.Of(tile) == PixelSet::All ? S_OK : fill(dataset, band, tile, without(Flags(count, 1), there.Get(tile)));
        }));
    return S_OK;
}

// In a file without a mask
HRESULT UnfinishedPixels::tellMissing(GDALDataset& dataset, const std::string& file, bool isCopied) {
    if (tellByValue()) return fillAll(dataset);
    std::vector<MaskedBand> masked;
    int32_t values = 0;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        masked.push_back({dataset.GetRasterBand(band + 1), &bands[size_t(band)].there});
        values += pixels.MissingValue(band).has_value();
    }
    if (values > 0 && !pixels.isPhoto) RETURN_IF_FAILED(fillAll(dataset));
    const bool lackTheSame = std::ranges::all_of(bands, [&](const Band& band) { return band.there == bands[0].there; });
    if (lackTheSame || (pixels.isPhoto && values == pixels.bandCount)) return pixels.MakeMasks(dataset, false, !isNew);

    const bool areFinal = !isNew || isCopied || std::ranges::all_of(bands, [](const Band& band) { return band.written.HasAll(); });
    // Other types do not use all of a byte, or have a sign that GDAL's has not.
    const bool wholeBytes = pixels.type == rstPixelU8 || bytesPerPixel(pixels.type) > 1;
    if (const auto value = areFinal && !values && wholeBytes && !pixels.isLossy ? findFreeValue(masked) : std::nullopt) {
        pixels.chosenNoData = value;
        for (GDALRasterBand* band : dataset.GetBands())
            if (band->SetNoDataValue(*value) != CE_None) return STG_E_WRITEFAULT;
        if (!isCopied && isOfDriver(dataset, "GTiff")) dataset.SetMetadataItem(chosenNoDataItem, CPLSPrintf("%.17g", *value), ownDomain);
        return fillAll(dataset);
    }
    if (!isCopied) return pixels.MakeMasks(dataset, true, !isNew);
    return reportFailure(E_FAIL, String(file.c_str()),
                         "the format keeps no mask for each band, and the pixels leave no value for missing ones");
}

HRESULT UnfinishedPixels::storeMasks(GDALDataset& dataset, const PixelWindow& window) {
    if (!pixels.ownMasks) return storeOneMask(dataset, window, Flags(size_t(window.width) * size_t(window.height), 1));
    Flags has;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        RETURN_IF_FAILED(look(dataset, band, window, has));
        RETURN_IF_FAILED(pixels.WriteMask(dataset, band, window, has));
    }
    return S_OK;
}

// It has the pixels that any band has. A value tells which bands lack them; without one the pixel stays as it was, unless all bands were
// written since: then they are dark there. due: the pixels to store
HRESULT UnfinishedPixels::storeOneMask(GDALDataset& dataset, const PixelWindow& window, const Flags& due) {
    Flags old;
    if (transferFlags(GF_Read, dataset.GetRasterBand(1)->GetMaskBand(), window, old) != CE_None) return E_FAIL;
    for (uint8_t& flag : old) flag = flag != 0;
    const Flags written = writtenInAll(window);
    Flags valid(old.size()), open(old.size());
    std::vector<Flags> has(bands.size());
    for (size_t band = 0; band < bands.size(); ++band) {
        RETURN_IF_FAILED(look(dataset, int32_t(band), window, has[band]));
        combine(valid, has[band], std::bit_or());
    }
    combine(valid, due, std::bit_and());
    for (size_t band = 0; band < bands.size(); ++band)
        if (!hasValue(int32_t(band))) combine(open, without(without(valid, has[band]), written), std::bit_or());
    for (size_t band = 0; band < bands.size(); ++band) {
        Flags missing = without(without(valid, has[band]), open);
        if (pixels.isPhoto) missing = without(missing, bands[band].written.Get(window));  // they have the value
        RETURN_IF_FAILED(fill(dataset, int32_t(band), window, missing));
    }
    isRefused |= hasAny(open);
    Flags told = without(valid, open), kept = without(old, without(due, open));
    combine(told, kept, std::bit_or());
    if (told != old) RETURN_IF_FAILED(pixels.WriteMask(dataset, 0, window, told));
    for (Band& band : bands) {  // the file says it now
        Flags there = band.there.Get(window);
        combine(there, written, std::bit_or());
        band.there.Put(window, there);
        band.written.Put(window, without(band.written.Get(window), written));
    }
    return S_OK;
}

}
