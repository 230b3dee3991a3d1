#pragma once
#include <filesystem>
#include <functional>
#include <string>
#include <vector>
#include "platform.h"

inline namespace tessarin {

namespace testing_support {

// makeRaster({.columns = 3, .rows = 2, .type = rstPixelS16, .values = {1, 2, 3, 4, NAN, 6}, .noData = -9999})
struct RasterSpec {
    int32_t columns = 4, rows = 3, bands = 1;
    rstPixelType type = rstPixelU8;
    std::vector<double> values = {};  // band after band, row after row; NaN: invalid. Empty: column + 10 * row + 100 * band
    double noData = NAN;  // NaN: no NoData value
    double left = 0, bottom = 0, cellSize = 1, cellHeight = 0;  // map units; height 0: square cells
    int32_t wkid = 0;  // spatial reference by its code; 0: unknown
    std::function<double(int32_t column, int32_t row, int32_t band)> value = {};  // used instead of values
};

// Throw ComError when something fails, which ends the test with the code.
ComPtr<IRasterDataset> makeDataset(const RasterSpec& spec = {});  // in memory
ComPtr<IRaster> makeRaster(const RasterSpec& spec = {});  // over all bands of such a dataset, which it keeps alive
// A raster file, stored and still open.
ComPtr<IRasterDataset> makeFile(const std::filesystem::path& path, const RasterSpec& spec = {}, const wchar_t* format = L"TIFF");
ComPtr<IRasterDataset> openDataset(const std::filesystem::path& path);
ComPtr<IRaster> fullRaster(IUnknown* dataset);
ComPtr<IRasterBand> bandOf(const ComPtr<IUnknown>& rasterOrDataset, int32_t index = 0);
ComPtr<ISpatialReference> spatialReference(int32_t wkid);  // 0: an unknown coordinate system
void placeOnMap(IRasterDataset* dataset, double width, double height);  // by a transform: the image then covers (0, 0) to (width, height)

void writePixels(IRasterDataset* dataset, const RasterSpec& spec);  // into the bands, at native size

// One value per pixel, band after band; NaN where it is invalid. Width and height 0: up to the raster's edges.
std::vector<double> readPixels(IRaster* raster, int32_t left = 0, int32_t top = 0, int32_t width = 0, int32_t height = 0);

// Like readPixels, but as a string: "1 2 3 / 4 . 6", with " | " between bands.
std::string pixels(IRaster* raster, int32_t left = 0, int32_t top = 0, int32_t width = 0, int32_t height = 0);
std::string pixels(IUnknown* dataset);  // of its full raster
std::string pixelsOfBlock(IPixelBlock* block);

ComPtr<IRasterColormap> redMap();  // value 1 is red
// values: plane after plane; NaN: invalid
ComPtr<IPixelBlock> makeBlock(int32_t planes, int32_t width, int32_t height, rstPixelType type, const std::vector<double>& values = {});
ComPtr<IPnt> makePnt(double x, double y);
std::string extentText(IEnvelope* extent);  // "xmin ymin xmax ymax"

}

}
