// Which pixels are missing in the bands of a new file. Most often they are the same in all bands, and one mask tells them. Else they get a
// value that no other pixel has, or each band a mask of its own.
#include <algorithm>
#include "Modules/raster/gdal/FreeValue.h"
#include "Modules/raster/gdal/GdalFileHandles.h"
#include "paths/PathStrings.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

// Up to 64 << 20 = 67108864 cells of one byte stay in memory: 8000 x 8000 pixels in one band
// (64000000) do, in two bands they go to a temporary TIFF. The first factor is widened, so the
// product does not overflow 32 bits. The result is null if GDAL cannot create it.
GDALDataset* makeScratch(int32_t width, int32_t height, int32_t bands) {  // all 0
    constexpr int64_t few = 64 << 20;
    auto* drivers = GetGDALDriverManager();
    if (int64_t(width) * height * bands <= few) return drivers->GetDriverByName("MEM")->Create("", width, height, bands, GDT_Byte, nullptr);
    const std::string path = AppendFile(GetTempPath(), GetUniqueName() + L".tif").ToUtf8();
    CPLStringList options;
    // With SPARSE_OK, blocks that are never written take no space and read as 0, which here means
    // not missing.
    for (const char* option : {"TILED=YES", "SPARSE_OK=TRUE", "BIGTIFF=IF_SAFER", "INTERLEAVE=BAND"}) options.AddString(option);
    GDALDataset* made = drivers->GetDriverByName("GTiff")->Create(path.c_str(), width, height, bands, GDT_Byte, options.List());
    VSIUnlink(path.c_str());  // goes with its handle
    return made;
}

CPLErr transfer(GDALRWFlag way, GDALRasterBand* band, const PixelWindow& window, std::vector<uint8_t>& bytes) {
    return band->RasterIO(way, window.x, window.y, window.width, window.height, bytes.data(), window.width, window.height, GDT_Byte, 0, 0,
                          nullptr);
}

constexpr int32_t stripRows = 64;

}

// Stores 1 for a missing pixel and 0 for a valid one, the reverse of a mask. window is the place
// in the file, x and y the place of its first pixel in the planes. Complete planes are written
// too, since they must clear flags of an earlier write.
HRESULT GdalFile::writeMissing(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    if (!missing && !(missing = makeScratch(width, height, bandCount))) return E_OUTOFMEMORY;
    std::vector<uint8_t> bytes(size_t(window.width) * size_t(window.height));
    for (const BandPlane& source : bands) {
        size_t i = 0;
        for (int32_t row = y; row < y + window.height; ++row)
            for (int32_t column = x; column < x + window.width; ++column)
                bytes[i++] = !source.plane.isValid(size_t(row) * size_t(source.plane.width) + size_t(column));
        if (transfer(GF_Write, missing->GetRasterBand(source.band + 1), window, bytes) != CE_None)
            return STG_E_WRITEFAULT;
    }
    return S_OK;
}

// Turns the flags in missing, and the gaps in coverage, into something the file can keep: one mask
// if the bands agree, else a free value, else a mask for each band.
HRESULT GdalFile::settleMissing() {
    const bool floating = type == rstPixelF32 || type == rstPixelF64;
    const bool anyStored = floating || std::any_of(noData.begin(), noData.end(), [](const auto& value) { return value.has_value(); });
    // The last Coverage stands for all bands together, so it does not count here.
    const bool gaps = !coverage.empty()
                      && !std::all_of(coverage.begin(), coverage.end() - 1, [](const Coverage& band) { return band.IsComplete(); });
    if (!missing && (bandCount < 2 || anyStored || !gaps)) return S_OK;
    if (!missing && !(missing = makeScratch(width, height, bandCount))) return E_OUTOFMEMORY;
    // Holds a reference to the member, so each return below closes the dataset and leaves missing
    // null.
    struct Closer { GDALDataset*& dataset; ~Closer() { GDALClose(std::exchange(dataset, nullptr)); } } closer{missing};
    CPLErr done = CE_None;
    const auto put = [&](GDALRasterBand* band, const PixelWindow& window, std::vector<uint8_t>& bytes) {
        // CPLErr values grow with severity; the maximum keeps the worst result.
        done = std::max(done, transfer(GF_Write, band, window, bytes));
    };
    std::vector<uint8_t> bytes, first;
    for (int32_t band = 0; band < bandCount && !coverage.empty(); ++band)  // what nobody wrote is missing too
        coverage[size_t(band)].ForEachGap([&](const PixelWindow& window, const uint8_t* written) {
            // Without written, the whole window is a gap and stays 1. With it, flags of earlier
            // writes are read first, and a pixel nobody wrote becomes 0 | 1 = 1.
            bytes.assign(size_t(window.width) * size_t(window.height), 1);
            GDALRasterBand* target = missing->GetRasterBand(band + 1);
            if (written) {
                done = std::max(done, transfer(GF_Read, target, window, bytes));
                for (size_t i = 0; i < bytes.size(); ++i) bytes[i] |= !written[i];
            }
            put(target, window, bytes);
        });
    // With coverage empty, fillGaps has nothing left to do, and makeMask takes every pixel as
    // valid until the strips below overwrite the mask.
    coverage.clear();

    // 150 rows go in strips of 64, 64 and 22. The first error ends the walk.
    const auto eachStrip = [&](auto&& use) {
        for (int32_t top = 0; top < height && done == CE_None; top += stripRows)
            use(PixelWindow{0, top, width, std::min(stripRows, height - top)});
    };
    const auto flagsOf = [&](int32_t band, const PixelWindow& strip, std::vector<uint8_t>& flags) {
        flags.resize(size_t(strip.width) * size_t(strip.height));
        done = std::max(done, transfer(GF_Read, missing->GetRasterBand(band + 1), strip, flags));
    };
    // The flags are 0 or 1 and nothing else, so comparing bytes with those of the first band is
    // enough.
    bool same = true;
    eachStrip([&](const PixelWindow& strip) {
        flagsOf(0, strip, first);
        for (int32_t band = 1; same && band < bandCount; ++band) flagsOf(band, strip, bytes), same = bytes == first;
    });
    if (done != CE_None) return STG_E_WRITEFAULT;
    if (same) {
        HRESULT result = S_OK;
        eachStrip([&](const PixelWindow& strip) {
            flagsOf(0, strip, first);
            // writeMask wants 1 for valid pixels.
            for (uint8_t& flag : first) flag = !flag;
            if (SUCCEEDED(result)) result = writeMask(strip, first);
        });
        return result;
    }

    std::vector<MaskedBand> bands;
    for (int32_t band = 1; band <= bandCount; ++band) bands.push_back({writer->GetRasterBand(band), missing->GetRasterBand(band)});
    const bool wholeBytes = type == rstPixelU8
                            || bytesPerPixel(type) > 1;  // others do not use all of a byte, or have a sign that GDAL's has not
    // A free value is sought only if no band has a NoData value and the type is not floating. Once
    // kept in chosenNoData, it lets readPixels find the missing pixels again.
    if (const auto value = anyStored || !wholeBytes ? std::nullopt : findFreeValue(bands)) {
        for (const MaskedBand& band : bands)
            if (!storeMissingAs(*value, band) || band.pixels->SetNoDataValue(*value) != CE_None) return STG_E_WRITEFAULT;
        chosenNoData = value;
        return S_OK;
    }
    if (copyFormat)
        return reportFailure(E_FAIL, String(diskName.c_str()),
                             "the format keeps no mask for each band, and the pixels leave no value for missing ones");
    // A mask inside a TIFF serves all bands at once. Flag 0 below asks for one that belongs to its
    // band, so it has to go outside.
    const GdalOption external("GDAL_TIFF_INTERNAL_MASK", "NO");
    for (int32_t band = 0; band < bandCount; ++band) {
        if (writer->GetRasterBand(band + 1)->CreateMaskBand(0) != CE_None)
            return reportFailure(E_NOTIMPL, String(diskName.c_str()),
                                 "pixels are missing; the format keeps no mask, and the pixels leave no value for them");
        eachStrip([&](const PixelWindow& strip) {
            flagsOf(band, strip, bytes);
            for (uint8_t& flag : bytes) flag = flag ? 0 : 255;
            put(writer->GetRasterBand(band + 1)->GetMaskBand(), strip, bytes);
        });
    }
    return done == CE_None ? S_OK : STG_E_WRITEFAULT;
}

}
