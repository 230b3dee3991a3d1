#include "Modules/raster/gdal/UnfinishedPixels.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include "Modules/raster/gdal/FreeValue.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "paths/PathStrings.h"
#include "pixelops/MaskBits.h"
#include "pixelops/noData.h"
#include "pixelops/pixelops.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

GDALDatasetUniquePtr makeScratch(int32_t width, int32_t height, int32_t bands) {  // all 0
    constexpr int64_t few = 64 << 20;
    auto* drivers = GetGDALDriverManager();
    if (int64_t(width) * height * bands <= few)
        return GDALDatasetUniquePtr(drivers->GetDriverByName("MEM")->Create("", width, height, bands, GDT_Byte, nullptr));
    const std::string path = AppendFile(GetTempPath(), GetUniqueName() + L".tif").ToUtf8();
    CPLStringList options;
    for (const char* option : {"TILED=YES", "SPARSE_OK=TRUE", "BIGTIFF=IF_SAFER", "INTERLEAVE=BAND"}) options.AddString(option);
    GDALDatasetUniquePtr made(drivers->GetDriverByName("GTiff")->Create(path.c_str(), width, height, bands, GDT_Byte, options.List()));
    VSIUnlink(path.c_str());  // goes with its handle
    return made;
}

// Pixels of a band as they lie in the file. All count as there.
struct StoredPixels {
    std::vector<uint8_t> values, mask;
    BandPlane band;

    HRESULT Read(GDALDataset& dataset, const FilePixels& pixels, int32_t index, const PixelWindow& window) {
        const size_t count = size_t(window.width) * size_t(window.height);
        values.resize(count * size_t(bytesPerPixel(pixels.type)));
        mask.resize(count / 8 + 1);
        band = {index, {values.data(), mask.data(), window.width, window.height, pixels.type, 1}};
        const HRESULT read = pixels.Read(dataset, window, {&band, 1}, 0, 0);
        std::fill(mask.begin(), mask.end(), uint8_t(0xFF));
        return read;
    }
};

// Without the pixels that have the value
std::vector<uint8_t> maskOf(const PixelPlane& plane, double noData) {
    std::vector<uint8_t> values(plane.as<uint8_t>(), plane.as<uint8_t>() + plane.count() * size_t(bytesPerPixel(plane.type)));
    std::vector<uint8_t> mask(plane.maskBytes(), 0xFF);
    if (plane.mask) std::copy_n(plane.mask, mask.size(), mask.begin());
    Mask(mask.data(), values.data(), plane.type, Variant(noData), int32_t(plane.count()));
    return mask;
}

template <class Use> HRESULT eachStrip(const FilePixels& pixels, Use&& use) {  // up to the first failure
    constexpr int32_t rows = 64;
    HRESULT result = S_OK;
    for (int32_t top = 0; top < pixels.height && SUCCEEDED(result); top += rows)
        result = use(PixelWindow{0, top, pixels.width, std::min(rows, pixels.height - top)});
    return result;
}

}

UnfinishedPixels::UnfinishedPixels(GDALDataset& dataset, FilePixels& pixels, bool isNewFile, std::shared_ptr<Differences> refused)
    : dataset(dataset), pixels(pixels), missing(std::move(refused)) {
    if (sharesMask()) edited.assign(size_t(pixels.bandCount), Coverage(pixels.width, pixels.height));
    if (isNewFile) coverage.assign(size_t(pixels.bandCount) + 1, Coverage(pixels.width, pixels.height));
}

HRESULT UnfinishedPixels::Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const {
    RETURN_IF_FAILED(pixels.Read(dataset, window, bands, x, y));
    std::vector<uint8_t> flags;
    for (const BandPlane& target : bands) {
        if (window.level > 0) break;
        if (missing) {
            RETURN_IF_FAILED(readMissing(target.band, window, flags));
            for (uint8_t& flag : flags) flag = !flag;
            showFlags(flags, window, target.plane, x, y);
        }
        if (!coverage.empty()) coverage[size_t(target.band)].Cut(window, target.plane, x, y);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::Write(const PixelWindow& window, std::span<const BandPlane> given, int32_t x, int32_t y) {
    std::vector<BandPlane> bands(given.begin(), given.end());
    std::vector<std::vector<uint8_t>> masks;
    if (pixels.masksNoData) maskedValues.insert(pixels.noData);
    for (BandPlane& band : bands)  // once they are compressed, other pixels have the value
        if (const auto& value = pixels.noData[size_t(band.band)]; value && (pixels.masksNoData || (pixels.hasMask && pixels.isLossy)))
            band.plane.mask = masks.emplace_back(maskOf(band.plane, *value)).data();
    if (sharesMask() && !missTheSame(bands)) {
        for (const BandPlane& band : bands) RETURN_IF_FAILED(writePresent(window, band, x, y));
        RETURN_IF_FAILED(writeMissing(window, bands, x, y));
        for (const BandPlane& band : bands) edited[size_t(band.band)].Add(window);
        return S_OK;
    }
    bool needsMask = false;
    RETURN_IF_FAILED(pixels.WriteValues(dataset, window, bands, x, y, needsMask));
    for (const BandPlane& band : bands) needsMask |= pixels.masksNoData && !isWhole(band.plane, x, y, window);
    if (needsMask && (pixels.bandCount == 1 || pixels.hasMask)) {
        if (!pixels.hasMask) RETURN_IF_FAILED(pixels.MakeMask(dataset, coverage.empty() ? nullptr : &coverage.back()));
        RETURN_IF_FAILED(pixels.WriteMasks(dataset, window, bands, x, y));
    }
    if (missing || (needsMask && !pixels.hasMask)) RETURN_IF_FAILED(writeMissing(window, bands, x, y));
    if (coverage.empty()) return S_OK;
    for (const BandPlane& band : bands) coverage[size_t(band.band)].Add(window);
    coverage.back().Add(window);
    return S_OK;
}

HRESULT UnfinishedPixels::Complete(const std::string& file, bool isCopied) {
    if (missing && sharesMask()) return settle();
    if (pixels.masksNoData && countBandsWithValues() == pixels.bandCount) {
        if (!hasSameGaps()) missing.reset();  // whoever goes on needs the NoData value
        else if (missing || pixels.hasMask || hasGaps() || !isValueLate()) {
            if (missing || hasGaps() || isValueLate()) {
                RETURN_IF_FAILED(addGaps());
                RETURN_IF_FAILED(storeOneMask());
            }
            if (!isCopied && hasGaps()) return S_OK;  // whoever goes on needs the NoData value
            for (GDALRasterBand* band : dataset.GetBands()) {
                band->SetMetadataItem("NoData", nullptr, ownDomain);
                band->DeleteNoDataValue();
                pixels.noData[size_t(band->GetBand()) - 1].reset();
            }
            return S_OK;
        }
    }
    if (missing || (pixels.bandCount > 1 && countBandsWithValues() < pixels.bandCount && hasGaps())) return storeMissing(file, isCopied);
    return eachGap([&](int32_t band, const PixelWindow& window, const uint8_t* written) { return fillGap(band, window, written); });
}

bool UnfinishedPixels::keepsValues(int32_t band) const { return pixels.keepsNaN || pixels.noData[size_t(band)]; }

int32_t UnfinishedPixels::countBandsWithValues() const {
    int32_t count = 0;
    for (int32_t band = 0; band < pixels.bandCount; ++band) count += keepsValues(band);
    return count;
}

bool UnfinishedPixels::hasGaps() const {
    return !std::all_of(coverage.begin(), coverage.end(), [](const Coverage& band) { return band.IsComplete(); });
}

bool UnfinishedPixels::isValueLate() const {
    return std::any_of(maskedValues.begin(), maskedValues.end(), [&](const auto& values) { return values != pixels.noData; });
}

bool UnfinishedPixels::hasSameGaps() const {
    const auto isSame = [&](const Coverage& band) { return band == coverage.back(); };
    return std::all_of(coverage.begin(), coverage.end(), isSame) && coverage.back() != Coverage(pixels.width, pixels.height);
}

// What was never written, up to the first failure
template <class Use> HRESULT UnfinishedPixels::eachGap(Use&& use) const {
    HRESULT result = S_OK;
    for (size_t band = 0; band + 1 < coverage.size(); ++band)
        coverage[band].ForEachGap([&](const PixelWindow& window, const uint8_t* written) {
            if (SUCCEEDED(result)) result = use(int32_t(band), window, written);
        });
    return result;
}

// Each band has a value for them, or there is only one
HRESULT UnfinishedPixels::fillGap(int32_t band, const PixelWindow& window, const uint8_t* written) {
    const size_t count = size_t(window.width) * size_t(window.height);
    std::vector<uint8_t> values(count * size_t(bytesPerPixel(pixels.type))), mask(count / 8 + 1);
    const BandPlane stored{band, {values.data(), mask.data(), window.width, window.height, pixels.type, 1}};
    if (written) {
        RETURN_IF_FAILED(pixels.Read(dataset, window, {&stored, 1}, 0, 0));
        MaskBits::combine<MaskBits::Intersected>(mask.data(), 0, written, 0, count);
    }
    if (keepsValues(band)) return pixels.Write(dataset, window, {&stored, 1}, 0, 0);
    if (!pixels.hasMask) RETURN_IF_FAILED(pixels.MakeMask(dataset, &coverage.back()));
    return pixels.WriteMasks(dataset, window, {&stored, 1}, 0, 0);
}

// Some bands have none, and may lack different pixels

HRESULT UnfinishedPixels::makeMissing() {
    if (missing) return S_OK;
    auto made = std::make_shared<Differences>();
    made->flags = makeScratch(pixels.width, pixels.height, pixels.bandCount);
    if (!made->flags) return E_OUTOFMEMORY;
    missing = std::move(made);
    return S_OK;
}

CPLErr UnfinishedPixels::transferMissing(GDALRWFlag way, int32_t band, const PixelWindow& window, std::vector<uint8_t>& flags) const {
    const std::lock_guard alone(missing->mutex);
    return transferFlags(way, missing->flags->GetRasterBand(band + 1), window, flags);
}

HRESULT UnfinishedPixels::writeMissing(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    std::vector<uint8_t> flags, stored;
    RETURN_IF_FAILED(readMask(window, stored));
    for (const BandPlane& source : bands) {
        flags.clear();
        addValidPixels(source.plane, x, y, window, flags);
        if (sharesMask()) markErased(source, x, y, window, int32_t(bands.size()) < pixels.bandCount, flags);
        const bool differs = flags != stored;
        if (!differs && !missing) continue;
        RETURN_IF_FAILED(makeMissing());
        for (size_t i = 0; i < flags.size(); ++i)  // they are 0 for Lacks, 1 for Has, 2 for Erased
            flags[i] = uint8_t(flags[i] == stored[i] ? 0 : Differences::Lacks + flags[i]);
        if (transferMissing(GF_Write, source.band, window, flags) != CE_None) return STG_E_WRITEFAULT;
        if (differs && pixels.hasMask) addUnsettled(window);
    }
    return S_OK;
}

HRESULT UnfinishedPixels::readMask(const PixelWindow& window, std::vector<uint8_t>& valid) const {
    if (!pixels.hasMask) return valid.assign(size_t(window.width) * size_t(window.height), 1), S_OK;
    if (transferFlags(GF_Read, dataset.GetRasterBand(1)->GetMaskBand(), window, valid) != CE_None) return E_FAIL;
    for (uint8_t& flag : valid) flag = flag != 0;
    return S_OK;
}

HRESULT UnfinishedPixels::readMissing(int32_t band, const PixelWindow& window, std::vector<uint8_t>& flags) const {
    std::vector<uint8_t> valid;
    RETURN_IF_FAILED(readMask(window, valid));
    if (transferMissing(GF_Read, band, window, flags) != CE_None) return E_FAIL;
    for (size_t i = 0; i < flags.size(); ++i) flags[i] = flags[i] ? flags[i] != Differences::Has : !valid[i];
    return S_OK;
}

HRESULT UnfinishedPixels::addGaps() {
    RETURN_IF_FAILED(makeMissing());
    std::vector<uint8_t> flags;
    return eachGap([&](int32_t band, const PixelWindow& window, const uint8_t* written) -> HRESULT {
        if (written) RETURN_IF_FAILED(readMissing(band, window, flags));
        flags.resize(size_t(window.width) * size_t(window.height));
        for (size_t i = 0; i < flags.size(); ++i) flags[i] = !written || flags[i] || !(written[i / 8] & 0x80 >> i % 8);
        return transferMissing(GF_Write, band, window, flags) == CE_None ? S_OK : STG_E_WRITEFAULT;
    });
}

HRESULT UnfinishedPixels::storeMissing(const std::string& file, bool isCopied) {
    RETURN_IF_FAILED(addGaps());
    std::vector<MaskedBand> bands;
    for (int32_t band = 1; band <= pixels.bandCount; ++band)
        bands.push_back({dataset.GetRasterBand(band), missing->flags->GetRasterBand(band)});
    for (const MaskedBand& band : bands) {  // not everybody looks at masks, where a file has a NoData value
        int has = FALSE;
        uint8_t element[16];
        const double value = band.pixels->GetNoDataValue(&has);
        const bool isUsable = has && pixels.type < rstPixelF32 && NoDataAs(Variant(value), pixels.type, element);
        if (isUsable && !storeMissingAs(value, band)) return STG_E_WRITEFAULT;
    }
    bool same = true;
    std::vector<uint8_t> first, flags;
    RETURN_IF_FAILED(eachStrip(pixels, [&](const PixelWindow& strip) -> HRESULT {
        RETURN_IF_FAILED(readMissing(0, strip, first));
        for (int32_t band = 1; same && band < pixels.bandCount; ++band) {
            RETURN_IF_FAILED(readMissing(band, strip, flags));
            same = flags == first;
        }
        return S_OK;
    }));
    if (same) return storeOneMask();

    // Other types do not use all of a byte, or have a sign that GDAL's has not.
    const bool wholeBytes = pixels.type == rstPixelU8 || bytesPerPixel(pixels.type) > 1;
    if (const auto value = countBandsWithValues() > 0 || !wholeBytes || pixels.isLossy ? std::nullopt : findFreeValue(bands)) {
        for (const MaskedBand& band : bands)
            if (!storeMissingAs(*value, band) || band.pixels->SetNoDataValue(*value) != CE_None) return STG_E_WRITEFAULT;
        pixels.chosenNoData = value;
        if (!isCopied && isOfDriver(dataset, "GTiff")) dataset.SetMetadataItem(chosenNoDataItem, CPLSPrintf("%.17g", *value), ownDomain);
        return S_OK;
    }
    if (!isCopied) return storeOwnMasks(file);
    return reportFailure(E_FAIL, String(file.c_str()),
                         "the format keeps no mask for each band, and the pixels leave no value for missing ones");
}

HRESULT UnfinishedPixels::storeOneMask() {
    std::vector<uint8_t> flags, valid;
    return eachStrip(pixels, [&](const PixelWindow& strip) -> HRESULT {
        valid.assign(size_t(strip.width) * size_t(strip.height), 0);
        for (int32_t band = 0; band < pixels.bandCount; ++band) {
            RETURN_IF_FAILED(readMissing(band, strip, flags));
            if (isValueLate() && keepsValues(band)) RETURN_IF_FAILED(addMissingValues(band, strip, flags));
            for (size_t i = 0; i < valid.size(); ++i) valid[i] |= !flags[i];
        }
        return pixels.WriteMask(dataset, strip, valid);
    });
}

HRESULT UnfinishedPixels::storeOwnMasks(const std::string& file) {
    const GdalOption external("GDAL_TIFF_INTERNAL_MASK", "NO");
    std::vector<uint8_t> flags;
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        GDALRasterBand* const target = dataset.GetRasterBand(band + 1);
        if (target->CreateMaskBand(0) != CE_None)
            return reportFailure(E_NOTIMPL, String(file.c_str()),
                                 "pixels are missing; the format keeps no mask, and the pixels leave no value for them");
        RETURN_IF_FAILED(eachStrip(pixels, [&](const PixelWindow& strip) -> HRESULT {
            RETURN_IF_FAILED(readMissing(band, strip, flags));
            for (uint8_t& flag : flags) flag = flag ? 0 : 255;
            return transferFlags(GF_Write, target->GetMaskBand(), strip, flags) == CE_None ? S_OK : STG_E_WRITEFAULT;
        }));
    }
    return S_OK;
}

// One mask tells for all bands

bool UnfinishedPixels::missTheSame(std::span<const BandPlane> bands) const {
    std::set<int32_t> written;
    for (const BandPlane& source : bands) written.insert(source.band);
    const PixelPlane& first = bands[0].plane;
    return written.size() == size_t(pixels.bandCount) && std::all_of(bands.begin(), bands.end(), [&](const BandPlane& source) {
        const uint8_t* const mask = source.plane.mask;
        return mask == first.mask || (mask && first.mask && std::memcmp(mask, first.mask, first.maskBytes()) == 0);
    });
}

// What is erased keeps its value until it is known whether the file can tell that only some bands lack it.
HRESULT UnfinishedPixels::writePresent(const PixelWindow& window, const BandPlane& source, int32_t x, int32_t y) {
    bool needsMask = false;
    if (isWhole(source.plane, x, y, window)) return pixels.WriteValues(dataset, window, {&source, 1}, x, y, needsMask);
    StoredPixels stored;
    RETURN_IF_FAILED(stored.Read(dataset, pixels, source.band, window));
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
    return isAny ? pixels.WriteValues(dataset, window, {&stored.band, 1}, 0, 0, needsMask) : S_OK;  // a JPEG block changes with each
}

// A missing pixel becomes 2 if it was erased: it came with another value than the file would show in its place, or alone after all bands.
// Others may be dark: where the NoData value of a photo is 0, a dark red lacks its green and blue.
void UnfinishedPixels::markErased(const BandPlane& source, int32_t x, int32_t y, const PixelWindow& window, bool isAlone,
                                  std::vector<uint8_t>& flags) const {
    uint8_t shown[16] = {};
    pixels.FindMissing(source.band, shown);
    const std::vector<uint8_t> isWritten = isAlone ? findWritten(window) : std::vector<uint8_t>(flags.size());
    const size_t pixel = size_t(bytesPerPixel(pixels.type));
    for (size_t i = 0; i < flags.size(); ++i) {
        if (flags[i]) continue;
        const size_t from = (size_t(y) + i / size_t(window.width)) * size_t(source.plane.width) + size_t(x) + i % size_t(window.width);
        if (isWritten[i] || std::memcmp(source.plane.as<uint8_t>() + from * pixel, shown, pixel) != 0) flags[i] = 2;
    }
}

std::vector<uint8_t> UnfinishedPixels::findWritten(const PixelWindow& window) const {
    std::vector<uint8_t> mask(size_t(window.width) * size_t(window.height) / 8 + 1, 0xFF), flags;
    const PixelPlane plane{nullptr, mask.data(), window.width, window.height, rstPixelU8, 1};
    for (const Coverage& band : edited) band.Cut(window, plane, 0, 0);
    addValidPixels(plane, 0, 0, window, flags);
    return flags;
}

// Storage blocks, so that those of a JPEG change once; but a whole picture may be one.
StorageBlock UnfinishedPixels::settledAtOnce() const {
    StorageBlock block;
    dataset.GetRasterBand(1)->GetBlockSize(&block.width, &block.height);
    return {block.width, std::min(block.height, 1024)};
}

void UnfinishedPixels::addUnsettled(const PixelWindow& window) {
    const auto [width, height] = settledAtOnce();
    for (int32_t row = window.y / height; row <= (window.y + window.height - 1) / height; ++row)
        for (int32_t column = window.x / width; column <= (window.x + window.width - 1) / width; ++column)
            missing->unsettled.emplace(row, column);
}

HRESULT UnfinishedPixels::settle() {
    const auto [width, height] = settledAtOnce();
    for (auto next = missing->unsettled.begin(); next != missing->unsettled.end();) {
        const int32_t x = next->second * width, y = next->first * height;
        bool isRefused = false;
        RETURN_IF_FAILED(settleBlock({x, y, std::min(width, pixels.width - x), std::min(height, pixels.height - y)}, isRefused));
        next = isRefused ? std::next(next) : missing->unsettled.erase(next);
    }
    return S_OK;
}

// The mask has a pixel that any band has, and bands that lack it get the value that tells so. If one has no such value, the pixel stays as
// it was, unless all bands were written and none was erased.
HRESULT UnfinishedPixels::settleBlock(const PixelWindow& block, bool& isRefused) {
    std::vector<uint8_t> old, absent, flags;
    RETURN_IF_FAILED(readMask(block, old));
    const std::vector<uint8_t> isWritten = findWritten(block);
    std::vector<uint8_t> valid(old.size()), refused(old.size()), kept(old.size());
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        uint8_t element[16];
        const bool isFilled = pixels.FindMissing(band, element), hasValue = !pixels.isLossy && isFilled;
        RETURN_IF_FAILED(readMissing(band, block, absent));
        if (hasValue) RETURN_IF_FAILED(addMissingValues(band, block, absent));
        if (transferMissing(GF_Read, band, block, flags) != CE_None) return E_FAIL;
        for (size_t i = 0; i < absent.size(); ++i) {
            valid[i] |= !absent[i];
            refused[i] |= absent[i] && !hasValue && (!(isWritten[i] || isFilled) || flags[i] == Differences::Erased);
        }
    }
    for (size_t i = 0; i < valid.size(); ++i) {
        refused[i] &= valid[i];
        if (refused[i]) isRefused = true, valid[i] = old[i];
    }
    for (int32_t band = 0; band < pixels.bandCount; ++band) {
        RETURN_IF_FAILED(readMissing(band, block, absent));
        for (size_t i = 0; i < kept.size(); ++i) kept[i] = !absent[i] || refused[i] || !(old[i] || valid[i]);
        if (std::find(kept.begin(), kept.end(), 0) == kept.end()) continue;
        StoredPixels stored;
        bool needsMask = false;
        RETURN_IF_FAILED(stored.Read(dataset, pixels, band, block));
        showFlags(kept, block, stored.band.plane, 0, 0);
        RETURN_IF_FAILED(pixels.WriteValues(dataset, block, {&stored.band, 1}, 0, 0, needsMask));
    }
    if (valid != old) RETURN_IF_FAILED(pixels.WriteMask(dataset, block, valid));
    for (int32_t band = 0; band < pixels.bandCount; ++band) {  // only what is refused stays
        if (transferMissing(GF_Read, band, block, flags) != CE_None) return E_FAIL;
        for (size_t i = 0; i < flags.size(); ++i) flags[i] *= refused[i];
        if (transferMissing(GF_Write, band, block, flags) != CE_None) return STG_E_WRITEFAULT;
    }
    return S_OK;
}

// Those that were stored as missing by their value before
HRESULT UnfinishedPixels::addMissingValues(int32_t band, const PixelWindow& window, std::vector<uint8_t>& absent) const {
    StoredPixels stored;
    RETURN_IF_FAILED(stored.Read(dataset, pixels, band, window));
    const std::optional<double>& value = pixels.MissingValue(band);
    Mask(stored.mask.data(), stored.values.data(), pixels.type, Variant(value ? *value : NAN), int32_t(absent.size()));
    for (size_t i = 0; i < absent.size(); ++i) absent[i] |= !stored.band.plane.isValid(i);
    return S_OK;
}

}
