#include "Modules/raster/gdal/UnfinishedPixels.h"
#include <algorithm>
#include <cstring>
#include <functional>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/MaskFlags.h"
#include "Modules/raster/gdal/StagedCopy.h"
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

Flags without(Flags flags, const Flags& others) { combine(flags, others, std::greater()); return flags; }

bool hasAny(const Flags& flags) { return std::memchr(flags.data(), 1, flags.size()); }

// The plane's mask without the pixels that have the NoData value
std::vector<uint8_t> maskOf(const PixelPlane& plane, double noData) {
    std::vector<uint8_t> values(plane.as<uint8_t>(), plane.as<uint8_t>() + plane.count() * size_t(bytesPerPixel(plane.type)));
    std::vector<uint8_t> mask(plane.maskBytes(), 0xFF);
    if (plane.mask) std::copy_n(plane.mask, mask.size(), mask.begin());
    Mask(mask.data(), values.data(), plane.type, Variant(noData), int32_t(plane.count()));
    return mask;
}

// Whether a valid pixel of a window has the value. (x, y) is the position of its first pixel in the plane.
bool hasPixel(const PixelPlane& plane, const PixelWindow& window, int32_t x, int32_t y, double value) {
    bool result = false;
    visitElementType(plane.type, [&](auto element) {
        if (!NoDataAs(Variant(value), plane.type, &element)) return;
        const auto* const pixels = plane.as<decltype(element)>();
        for (int32_t row = y; row < y + window.height && !result; ++row) {
            const auto *next = pixels + size_t(row) * size_t(plane.width) + size_t(x), *const end = next + window.width;
            while ((next = std::find(next, end, element)) != end && !(result = plane.isValid(size_t(next - pixels)))) ++next;
        }
    });
    return result;
}

// The plane's mask, plus the zeros that stand for missing pixels of photographs: if another band has a pixel there, the zero is a dark
// pixel. A missing pixel with another value was erased.
std::vector<uint8_t> maskWithZeros(const PixelPlane& plane) {
    constexpr uint8_t zero[16] = {};
    const bool isPhoto = plane.type <= rstPixelU8 || plane.type == rstPixelU16;
    const size_t pixelBytes = size_t(bytesPerPixel(plane.type));
    std::vector<uint8_t> mask(plane.maskBytes());
    for (size_t i = 0; i < plane.count(); ++i)
        if (plane.isValid(i) || (isPhoto && std::memcmp(plane.as<uint8_t>() + i * pixelBytes, zero, pixelBytes) == 0))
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
        bands[size_t(target.band)].present.Cut(window, target.plane, x, y);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> planes, int32_t x, int32_t y) {
    RETURN_IF_FAILED(applyNewNoData(dataset));
    if (sharesMask()) RETURN_IF_FAILED(eachTile(window, [&](const PixelWindow& tile) { return storeAgreed(dataset, tile); }));
    if (!isWritten) checkedNoData = pixels.noData;
    else if (checkedNoData != pixels.noData) checkedNoData.clear();
    isWritten = true;
    const std::optional<double> sharedValue = isNew ? sharedNoData(pixels.noData, pixels.type) : std::nullopt;
    const bool isByValue = identifiesMissingByValue();
    std::vector<BandPlane> sources(planes.begin(), planes.end()), directSources;
    std::vector<std::vector<uint8_t>> masks;
    for (BandPlane& source : sources) {
        if (const auto& value = pixels.MissingValue(source.band); value && !isByValue)
            source.plane.mask = masks.emplace_back(maskOf(source.plane, *value)).data();
        if (!sharesMask() || hasValue(source.band)) directSources.push_back(source);
    }
    RETURN_IF_FAILED(pixels.Write(dataset, window, directSources, x, y));
    for (const BandPlane& source : sources) {
        PixelPlane unmaskedPlane = source.plane, writtenPlane = unmaskedPlane;
        unmaskedPlane.mask = writtenPlane.mask = nullptr;
        std::vector<uint8_t> zeros;
        if (sharesMask() && !hasValue(source.band)) {
            writtenPlane.mask = (zeros = maskWithZeros(source.plane)).data();
            RETURN_IF_FAILED(writePresent(dataset, window, source, x, y));
        }
        Band& band = bands[size_t(source.band)];
        band.present.Put(window, isByValue ? unmaskedPlane : source.plane, x, y);
        band.written.Put(window, writtenPlane, x, y);
        if (areHidden || pixels.noData[size_t(source.band)]) continue;
        if (const auto value = isNew ? sharedValue : foreignNoData(dataset.GetRasterBand(source.band + 1)))
            areHidden = pixels.isLossy || hasPixel(source.plane, window, x, y, *value);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::Complete(GDALDataset& dataset, const std::string& file, StagedCopy* copy) {
    if (!isNew && !isWritten) return S_OK;
    RETURN_IF_FAILED(applyNewNoData(dataset));
    const auto hasAll = [](const Band& band) { return band.present.HasAll(); };
    if (!pixels.hasMask && !std::ranges::all_of(bands, hasAll)) RETURN_IF_FAILED(markMissingPixels(dataset, file, copy));
    isRefused = false;
    if (pixels.hasMask) {
        RETURN_IF_FAILED(pixels.FlushDirty(dataset, 32 << 20));
        RETURN_IF_FAILED(eachTile(fullWindow(), [&](const PixelWindow& tile) {
            const auto isOther = [&](const Band& band) {  // than the file says
                return band.written.Of(tile) != PixelSet::None || (!isNew && band.present.Of(tile) != PixelSet::All);
            };
            return std::ranges::any_of(bands, isOther) ? storeMasks(dataset, tile) : S_OK;
        }));
    }
    if (pixels.losesNoData) hideNoData(dataset, copy != nullptr);
    return copy || !isNew ? S_OK : shareNoData(dataset);
}

// In the side-car of a new file, bands without a NoData value have one that no pixel has. GDAL's tools apply it to all bands, and then show
// missing pixels of those with a real value: if that hides no valid pixel, the bands without a value get it instead.
HRESULT UnfinishedPixels::shareNoData(GDALDataset& dataset) {
    const std::optional<double> value = sharedNoData(pixels.noData, pixels.type);
    if (!value || pixels.hasMask || pixels.losesNoData || pixels.keepsEachNoData) return S_OK;
    if (checkedNoData != pixels.noData) RETURN_IF_FAILED(findHidden(dataset, *value));
    for (GDALRasterBand* band : dataset.GetBands()) {
        if (areHidden || pixels.noData[size_t(band->GetBand()) - 1]) continue;
        removeSideCarNoData(band);
        band->SetNoDataValue(*value);
    }
    return S_OK;
}

// Checks whether pixels that were written before the NoData values were set have this one.
HRESULT UnfinishedPixels::findHidden(GDALDataset& dataset, double value) {
    areHidden = pixels.isLossy;
    for (int32_t band = 0; band < pixels.bandCount; ++band)
        RETURN_IF_FAILED(eachTile(fullWindow(), [&](const PixelWindow& tile) -> HRESULT {
            if (areHidden || pixels.noData[size_t(band)] || bands[size_t(band)].present.Of(tile) == PixelSet::None) return S_OK;
            BandPixels tilePixels(pixels, band, tile);
            RETURN_IF_FAILED(Read(dataset, tile, {&tilePixels.band, 1}, 0, 0));
            areHidden = hasPixel(tilePixels.band.plane, tile, 0, 0, value);
            return S_OK;
        }));
    return S_OK;
}

// A photograph that has pixels needs its NoData value only for those that are still to come.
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

bool UnfinishedPixels::identifiesMissingByValue() const {
    if (pixels.hasMask || pixels.losesNoData) return false;
    for (int32_t band = 0; band < pixels.bandCount; ++band)
        if (!pixels.keepsNaN && !pixels.MissingValue(band)) return false;
    return true;
}

bool UnfinishedPixels::hasValue(int32_t band) const {
    return (pixels.losesNoData || !pixels.isLossy) && (pixels.keepsNaN || pixels.MissingValue(band));
}

// Calls `visit` for the part of each tile in a window, up to the first failure
template <class Visitor> HRESULT UnfinishedPixels::eachTile(const PixelWindow& window, Visitor&& visit) const {
    const int32_t right = window.x + window.width, bottom = window.y + window.height;
    const auto endOf = [](int32_t start, int32_t end) { return std::min((start / PixelSet::side + 1) * PixelSet::side, end); };
    for (int32_t y = window.y; y < bottom; y = endOf(y, bottom))
        for (int32_t x = window.x; x < right; x = endOf(x, right))
            RETURN_IF_FAILED(visit(PixelWindow{x, y, endOf(x, right) - x, endOf(y, bottom) - y}));
    return S_OK;
}

// A photograph may get its NoData value late. Pixels that have it then are missing, and those that have it later may be due to the
// compression.
HRESULT UnfinishedPixels::applyNewNoData(GDALDataset& dataset) {
    for (int32_t band = 0; pixels.losesNoData && band < pixels.bandCount; ++band) {
        const std::optional<double> value = pixels.MissingValue(band);
        if (std::exchange(knownNoData[size_t(band)], value) != value && value) RETURN_IF_FAILED(treatAsMissing(dataset, band, *value));
    }
    return S_OK;
}

// From now on the band's pixels that have the value are missing.
HRESULT UnfinishedPixels::treatAsMissing(GDALDataset& dataset, int32_t band, double value) {
    PixelSet& present = bands[size_t(band)].present;
    return eachTile(fullWindow(), [&](const PixelWindow& tile) -> HRESULT {
        if (present.Of(tile) == PixelSet::None) return S_OK;
        BandPixels tilePixels(pixels, band, tile);
        RETURN_IF_FAILED(Read(dataset, tile, {&tilePixels.band, 1}, 0, 0));
        present.Put(tile, {nullptr, maskOf(tilePixels.band.plane, value).data(), tile.width, tile.height}, 0, 0);
        return S_OK;
    });
}

Flags UnfinishedPixels::writtenInAll(const PixelWindow& window) const {
    Flags written = bands[0].written.Get(window);
    for (const Band& band : bands) combine(written, band.written.Get(window), std::bit_and());
    return written;
}

// Missing pixels keep their value until it is known whether the file can indicate that only some bands lack them.
HRESULT UnfinishedPixels::writePresent(GDALDataset& dataset, const PixelWindow& window, const BandPlane& source, int32_t x,
                                       int32_t y) const {
    if (isWhole(source.plane, x, y, window)) return pixels.Write(dataset, window, {&source, 1}, x, y);
    BandPixels oldPixels(pixels, source.band, window);
    RETURN_IF_FAILED(pixels.Read(dataset, window, {&oldPixels.band, 1}, 0, 0));
    oldPixels.band.plane.mask = nullptr;
    const size_t pixelBytes = size_t(bytesPerPixel(pixels.type));
    uint8_t* next = oldPixels.values.data();
    bool isAny = false;
    for (int32_t row = y; row < y + window.height; ++row)
        for (int32_t column = x; column < x + window.width; ++column, next += pixelBytes) {
            const size_t from = size_t(row) * size_t(source.plane.width) + size_t(column);
            if (!source.plane.isValid(from)) continue;
            std::memcpy(next, source.plane.as<uint8_t>() + from * pixelBytes, pixelBytes);
            isAny = true;
        }
    return isAny ? pixels.Write(dataset, window, {&oldPixels.band, 1}, 0, 0) : S_OK;  // a JPEG block changes with each write
}

// The valid pixels of a band
HRESULT UnfinishedPixels::findValidPixels(GDALDataset& dataset, int32_t band, const PixelWindow& window, Flags& valid) const {
    valid = bands[size_t(band)].present.Get(window);
    const std::optional<double> value = pixels.isLossy ? std::nullopt : pixels.MissingValue(band);
    if (!value && bands[size_t(band)].written.Of(window) == PixelSet::All) return S_OK;
    BandPixels oldPixels(pixels, band, window);
    RETURN_IF_FAILED(Read(dataset, window, {&oldPixels.band, 1}, 0, 0));
    if (value) oldPixels.mask = maskOf(oldPixels.band.plane, *value);
    readMaskFlags(oldPixels.mask.data(), 0, valid.data(), valid.size());
    return S_OK;
}

// Missing pixels get the value that indicates them, else that of other bands, else 0.
HRESULT UnfinishedPixels::fill(GDALDataset& dataset, int32_t band, const PixelWindow& window, const Flags& missing) const {
    if (!hasAny(missing)) return S_OK;
    BandPixels oldPixels(pixels, band, window);
    RETURN_IF_FAILED(pixels.Read(dataset, window, {&oldPixels.band, 1}, 0, 0));
    showFlags(without(Flags(missing.size(), 1), missing), window, oldPixels.band.plane, 0, 0);
    return pixels.Write(dataset, window, {&oldPixels.band, 1}, 0, 0);
}

// All bands of whole storage blocks at a time: files may store them together, and read and write a block for each part of it.
HRESULT UnfinishedPixels::fillAll(GDALDataset& dataset) const {
    constexpr int32_t maxRows = 1024;  // a file may be a single block
    int blockWidth = 0, blockHeight = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    const auto inBlocks = [](int32_t minimum, int32_t block) { return (minimum + block - 1) / block * block; };
    const int32_t columns = inBlocks(PixelSet::side, blockWidth), rows = std::min(inBlocks(16, blockHeight), maxRows);
    for (int32_t y = 0; y < pixels.height; y += rows)
        for (int32_t x = 0; x < pixels.width; x += columns) {
            const PixelWindow part{x, y, std::min(columns, pixels.width - x), std::min(rows, pixels.height - y)};
            const Flags ones(size_t(part.width) * size_t(part.height), 1);
            for (int32_t band = 0; band < pixels.bandCount; ++band) {
                const PixelSet& present = bands[size_t(band)].present;
                if (present.Of(part) != PixelSet::All) RETURN_IF_FAILED(fill(dataset, band, part, without(ones, present.Get(part))));
            }
        }
    return S_OK;
}

// Makes a file without a mask indicate which pixels are missing.
HRESULT UnfinishedPixels::markMissingPixels(GDALDataset& dataset, const std::string& file, StagedCopy* copy) {
    std::vector<MaskedBand> maskedBands;
    int32_t values = 0;
    bool isIndicated = !pixels.losesNoData;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        const PixelSet& present = bands[size_t(band)].present;
        const bool isByValue = pixels.keepsNaN || pixels.MissingValue(band);
        maskedBands.push_back({dataset.GetRasterBand(band + 1), &present});
        values += isByValue;
        isIndicated &= isByValue || present.HasAll();
    }
    if (values > 0 && !pixels.losesNoData) RETURN_IF_FAILED(fillAll(dataset));
    if (isIndicated) return S_OK;
    const std::optional<double> sharedValue = sharedNoData(pixels.noData, pixels.type);
    for (int32_t band = 0; band < pixels.bandCount && !pixels.losesNoData; ++band)  // other programs read only the mask
        if (const auto& value = pixels.MissingValue(band)) RETURN_IF_FAILED(treatAsMissing(dataset, band, *value));
        else if (removeSideCarNoData(maskedBands[size_t(band)].pixels) && sharedValue)  // or only the value, which missing pixels have
            maskedBands[size_t(band)].pixels->SetNoDataValue(*sharedValue);
    const bool lackTheSame = std::ranges::all_of(bands, [&](const Band& band) { return band.present == bands[0].present; });
    const bool isDark = pixels.losesNoData && (values == pixels.bandCount || (copy && !copy->KeepsValues()));  // where others have pixels
    if (lackTheSame || isDark) return pixels.MakeMasks(dataset, false, !isNew);
    return copy ? copy->ChooseNoData(maskedBands, pixels, file) : pixels.MakeMasks(dataset, true, !isNew);
}

HRESULT UnfinishedPixels::storeMasks(GDALDataset& dataset, const PixelWindow& tile) {
    if (!pixels.ownMasks) return storeOneMask(dataset, tile);
    Flags valid;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        RETURN_IF_FAILED(findValidPixels(dataset, band, tile, valid));
        RETURN_IF_FAILED(pixels.WriteMask(dataset, band, tile, valid));
    }
    return S_OK;
}

// The mask contains the pixels that any band has. A NoData value indicates which bands lack them; without one the pixel stays unchanged,
// unless all bands were written since, or the file is a new photograph, which had no pixels before: then the missing ones are dark.
HRESULT UnfinishedPixels::storeOneMask(GDALDataset& dataset, const PixelWindow& tile) {
    const Flags ones(size_t(tile.width) * size_t(tile.height), 1), written = isNew && pixels.losesNoData ? ones : writtenInAll(tile);
    Flags valid(ones.size()), undecided(ones.size());
    std::vector<Flags> bandValid(bands.size());
    for (size_t band = 0; band < bands.size(); ++band) {
        RETURN_IF_FAILED(findValidPixels(dataset, int32_t(band), tile, bandValid[band]));
        combine(valid, bandValid[band], std::bit_or());
    }
    for (size_t band = 0; band < bands.size(); ++band)
        if (!hasValue(int32_t(band))) combine(undecided, without(without(valid, bandValid[band]), written), std::bit_or());
    for (size_t band = 0; band < bands.size(); ++band) {
        Flags missing = without(without(valid, bandValid[band]), undecided);
        if (pixels.losesNoData) missing = without(missing, bands[band].written.Get(tile));  // written ones already have the value
        RETURN_IF_FAILED(fill(dataset, int32_t(band), tile, missing));
    }
    isRefused |= hasAny(undecided);
    return putOneMask(dataset, tile, without(ones, undecided), valid);
}

// Stores pixels that all bands were given, or that all have lost: if one is removed from a single band later, it was erased there, and is
// not dark. Pixels that only some bands lack wait for the end, since the others may follow.
HRESULT UnfinishedPixels::storeAgreed(GDALDataset& dataset, const PixelWindow& tile) {
    Flags agreed = writtenInAll(tile);
    if (!hasAny(agreed)) return S_OK;
    const Flags valid = bands[0].present.Get(tile);
    for (const Band& band : bands) {
        const Flags present = band.present.Get(tile);
        for (size_t i = 0; i < present.size(); ++i) agreed[i] &= present[i] == valid[i];
    }
    return putOneMask(dataset, tile, agreed, valid);
}

HRESULT UnfinishedPixels::putOneMask(GDALDataset& dataset, const PixelWindow& tile, const Flags& updates, const Flags& valid) {
    Flags oldFlags;
    if (transferFlags(GF_Read, dataset.GetRasterBand(1)->GetMaskBand(), tile, oldFlags) != CE_None) return E_FAIL;
    for (uint8_t& flag : oldFlags) flag = flag != 0;
    Flags newFlags = oldFlags;
    for (size_t i = 0; i < newFlags.size(); ++i)
        if (updates[i]) newFlags[i] = valid[i];
    if (newFlags != oldFlags) RETURN_IF_FAILED(pixels.WriteMask(dataset, 0, tile, newFlags));
    for (Band& band : bands) {  // now this is in the file
        Flags present = band.present.Get(tile);
        combine(present, updates, std::bit_or());
        band.present.Put(tile, present);
        band.written.Put(tile, without(band.written.Get(tile), updates));
    }
    return S_OK;
}

}
