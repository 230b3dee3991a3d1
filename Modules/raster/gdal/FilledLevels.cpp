#include "Modules/raster/gdal/FilledLevels.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <gdal_proxy.h>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

namespace {

bool isFloating(GDALRasterBand& band) { return GDALDataTypeIsFloating(band.GetRasterDataType()); }

// What tells that a pixel is missing, besides a mask, as it comes out of the band
std::optional<double> missingValue(GDALRasterBand& band) {
    if (band.GetColorInterpretation() == GCI_AlphaBand) return {};  // transparent pixels are there
    const std::optional<double> value = readNoData(&band);
    if (value && band.GetRasterDataType() == GDT_Float32) return float(*value);
    return value || !isFloating(band) ? value : NAN;
}

struct Mask final : GDALRasterBand {
    GDALRasterBand& pixels;
    const std::optional<double> missing;
    std::vector<double> values;  // of one block

    Mask(GDALRasterBand& pixels, const std::optional<double>& missing) : pixels(pixels), missing(missing) {
        eDataType = GDT_Byte;
        nRasterXSize = pixels.GetXSize();
        nRasterYSize = pixels.GetYSize();
        pixels.GetBlockSize(&nBlockXSize, &nBlockYSize);
    }
    CPLErr IReadBlock(int column, int row, void* data) override {
        const int x = column * nBlockXSize, y = row * nBlockYSize, width = std::min(nBlockXSize, nRasterXSize - x),
                  height = std::min(nBlockYSize, nRasterYSize - y);
        const auto read = [&](GDALRasterBand& from, void* to, GDALDataType type) {
            const int size = GDALGetDataTypeSizeBytes(type);
            return from.RasterIO(GF_Read, x, y, width, height, to, width, height, type, size, GSpacing(size) * nBlockXSize, nullptr);
        };
        auto* const flags = static_cast<uint8_t*>(data);
        values.resize(size_t(nBlockXSize) * size_t(nBlockYSize));
        const CPLErr done = std::max(read(*pixels.GetMaskBand(), flags, GDT_Byte), read(pixels, values.data(), GDT_Float64));
        for (size_t i = 0; i < values.size(); ++i)
            if (std::isnan(values[i]) || values[i] == missing) flags[i] = 0;
        return done;
    }
};

// A band with a mask of all that is missing
class Sound final : public GDALProxyRasterBand {
public:
    Sound(GDALRasterBand& pixels, const std::optional<double>& missing) : pixels(pixels), mask(pixels, missing) {
        eDataType = pixels.GetRasterDataType();
        nRasterXSize = pixels.GetXSize();
        nRasterYSize = pixels.GetYSize();
        pixels.GetBlockSize(&nBlockXSize, &nBlockYSize);
    }
    // What a pixel becomes that has none to be mixed from. GDAL makes a float of it first.
    double GetNoDataValue(int* has) override {
        if (has) *has = mask.missing.has_value();
        const double value = mask.missing.value_or(0);
        return isFloating(pixels) && float(value) != value ? NAN : value;
    }
    int GetMaskFlags() override { return GMF_PER_DATASET; }
    GDALRasterBand* GetMaskBand() override { return &mask; }

protected:
    GDALRasterBand* RefUnderlyingRasterBand() const override { return &pixels; }
    // GDAL weighs missing pixels with 0, which makes NaN of a NaN.
    CPLErr IRasterIO(GDALRWFlag way, int x, int y, int width, int height, void* data, int columns, int rows, GDALDataType type,
                     GSpacing pixel, GSpacing line, GDALRasterIOExtraArg* extra) override {
        const CPLErr done = GDALProxyRasterBand::IRasterIO(way, x, y, width, height, data, columns, rows, type, pixel, line, extra);
        for (int row = 0; type == GDT_Float32 && row < rows; ++row)
            for (int column = 0; column < columns; ++column) {
                float& value = *reinterpret_cast<float*>(static_cast<uint8_t*>(data) + row * line + column * pixel);
                if (std::isnan(value)) value = 0;
            }
        return done;
    }

private:
    GDALRasterBand& pixels;
    Mask mask;
};

GDALRasterBand* findLevel(GDALRasterBand* band, int factor) {
    for (int i = 0; i < band->GetOverviewCount(); ++i)
        if (band->GetOverview(i)->GetXSize() == (band->GetXSize() + factor - 1) / factor) return band->GetOverview(i);
    return nullptr;
}

}

bool needOwnLevels(GDALDataset& dataset, const std::string& method) {
    const bool isMixed = method != "NEAREST";
    bool need = false;
    for (GDALRasterBand* band : dataset.GetBands()) {
        const GDALDataType type = band->GetRasterDataType();
        const bool isOdd = GDALDataTypeIsComplex(type) || band->GetMetadataItem("NBITS", "IMAGE_STRUCTURE");
        if ((isMixed && isOdd) || type != dataset.GetRasterBand(1)->GetRasterDataType()) return false;
        const std::optional<double> missing = isMixed ? missingValue(*band) : std::nullopt;
        need |= isMask(band->GetMaskFlags()) || (isMixed && isFloating(*band))
                || (missing && !(band->GetMaskFlags() & GMF_NODATA && band->GetNoDataValue() == missing));
    }
    return need;
}

CPLErr fillLevels(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, GDALProgressFunc progress) {
    const bool isMixed = method != "NEAREST";
    const auto fill = [&](std::vector<GDALRasterBand*> from, std::vector<GDALRasterBand*> to, const auto& missing) {
        std::vector<std::unique_ptr<Sound>> sources;
        std::vector<GDALRasterBand**> targets;
        for (size_t i = 0; i < from.size(); ++i) {
            targets.push_back(&to[i]);
            if (isMixed) from[i] = sources.emplace_back(std::make_unique<Sound>(*from[i], missing(i))).get();
        }
        return GDALRegenerateOverviewsMultiBand(int(from.size()), from.data(), 1, targets.data(), method.c_str(), progress, nullptr,
                                                nullptr);
    };
    std::vector<GDALRasterBand*> finer;
    for (GDALRasterBand* band : dataset.GetBands()) finer.push_back(band);
    for (const int factor : factors) {
        std::vector<GDALRasterBand*> levels;
        for (GDALRasterBand* band : dataset.GetBands()) levels.push_back(findLevel(band, factor));
        if (std::count(levels.begin(), levels.end(), nullptr)) return CE_Failure;
        CPLErr done = fill(finer, levels, [&](size_t i) { return missingValue(*dataset.GetRasterBand(int(i) + 1)); });
        for (size_t i = 0; i < levels.size() && done == CE_None; ++i) {
            const int flags = dataset.GetRasterBand(int(i) + 1)->GetMaskFlags();
            if (flags == 0 || (flags == GMF_PER_DATASET && i == 0))
                done = fill({finer[i]->GetMaskBand()}, {levels[i]->GetMaskBand()}, [](size_t) { return std::optional(0.0); });
        }
        if (done != CE_None) return done;
        if (isMixed) finer = levels;  // the nearest pixel is that of the raster
    }
    return CE_None;
}

}
