/*
 * Supplies heights from one of two sources, fixed by the constructor: a window of samples in
 * memory or a raster. Only GetValues serves both; the pixel and map readers need the raster and
 * return false for a window. Raster heights are read as pixels, located on the map and converted
 * from geoid to ellipsoid, while window samples are passed on as they are. Both sources share the
 * NoData value, which callers can replace and which decides what counts as missing.
 */
#include "sar/foundation/ResamplingRaster.h"
#include <cmath>
#include <stdexcept>
#include "pixelops/noData.h"
#include "sar/foundation/Geoid.h"

inline namespace tessarin {

namespace {

constexpr auto invalidArguments = "Invalid input argument(s).";

// Converts in place: `out` first receives the input height. A NaN argument skips the conversion,
// returns false and leaves that height in `out`. Longitude comes first in the array, although the
// parameters start with latitude.
bool convertHeight(HeightConversion conversion, double latitude, double longitude, double height, double* out, const char* geoid) {
    const double lonLat[] = {longitude, latitude};
    *out = height;
    return !std::isnan(latitude) && !std::isnan(longitude) && !std::isnan(height)
        && convertHeights(GeoidInterpolation::NaturalSpline, conversion, 1, lonLat, out, geoid);
}

}

SARUtil::ResamplingRaster::ResamplingRaster(double noData, double**& source, size_t rows, size_t columns)
    : noData(noData), rows(rows), columns(columns) {
    // Checked before ownership moves, so after an exception the caller still owns the samples.
    if (!source || rows < 3 || columns < 3) throw std::invalid_argument(invalidArguments);
    // Clears the caller's pointer, so the rows are not freed twice.
    samples = std::exchange(source, nullptr);
}

SARUtil::ResamplingRaster::ResamplingRaster(IRaster* source) : raster(query<IRaster2>(source)) {
    if (!source) throw std::invalid_argument(invalidArguments);
    const auto properties = query<IRasterProps>(source);
    int32_t width = 0, height = 0;
    Variant value;
    if (!raster || !properties || FAILED(properties->get_Width(&width)) || FAILED(properties->get_Height(&height))
        || FAILED(properties->get_NoDataValue(&value)))
        throw std::runtime_error("Internal system errors encountered.");
    // Uses the value of the first band, the one that is read. Without a numeric value, noData
    // stays NaN.
    if (Variant bandNoData; SUCCEEDED(GetNoDataElement(value, 0, bandNoData)) && bandNoData.IsNumeric()) noData = double(bandNoData);
    if (width < 2 || height < 2) throw std::invalid_argument(invalidArguments);
    rows = size_t(height);
    columns = size_t(width);
}

SARUtil::ResamplingRaster::~ResamplingRaster() {
    if (samples)
        for (size_t row = 0; row < rows; ++row) delete[] samples[row];
    delete[] samples;
}

bool SARUtil::ResamplingRaster::GetPixelValue(int column, int row, double* value, double* spare) const {
    *value = noData;
    if (spare) *spare = NAN;
    Variant pixel;
    if (!raster || FAILED(raster->GetPixelValue(0, column, row, &pixel)) || !pixel.IsNumeric()) return false;
    *value = double(pixel);
    return true;
}

bool SARUtil::ResamplingRaster::GetMapValue(double y, double x, double* value, double* spare) const {
    int32_t column = -1, row = -1;
    // Map positions arrive as y, x but are passed on as x, y.
    if (raster && SUCCEEDED(raster->MapToPixel(x, y, &column, &row))) return GetPixelValue(column, row, value, spare);
    *value = noData;
    if (spare) *spare = NAN;
    return false;
}

bool SARUtil::ResamplingRaster::OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, double* out,
                                                               const char* geoid) const {
    const auto converted = convertHeight(HeightConversion::OrthometricToEllipsoidal, latitude, longitude, height, out, geoid);
    // Replaces the unconverted height that convertHeight may have left, so it cannot be taken for
    // an ellipsoidal one.
    if (!converted) *out = NAN;
    return converted;
}

bool SARUtil::ResamplingRaster::EllipsoidalToOrthometricHeight(double latitude, double longitude, double height, double* out,
                                                               const char* geoid) const {
    return convertHeight(HeightConversion::EllipsoidalToOrthometric, latitude, longitude, height, out, geoid);
}

bool SARUtil::ResamplingRaster::GetEllipsoidalHeight(int column, int row, double* height) const {
    *height = NAN;
    Variant pixel;
    if (!raster || FAILED(raster->GetPixelValue(0, column, row, &pixel))) return false;
    // Pixels with the NoData value are read as empty. In rasters without such a value, NaN is sea.
    auto value = pixel.IsNumeric() ? double(pixel) : noData;
    // With NoData -9999, a NaN pixel becomes 0 and is converted as sea, while an empty pixel
    // became -9999 above and is rejected below. With NoData NaN, an empty pixel also becomes 0.
    if (std::isnan(value)) value = 0;
    if (value == noData) {
        *height = noData;
        return false;
    }
    double x = 0, y = 0;
    // The map's y and x serve as latitude and longitude. If the position cannot be found, the
    // height remains NaN.
    return SUCCEEDED(raster->PixelToMap(column, row, &x, &y)) && OrthometricToEllipsoidalHeight(y, x, value, height, nullptr);
}

// The return value tells whether the request could be carried out, `allValid` whether every cell
// has a height. Missing heights alone still return true.
bool SARUtil::ResamplingRaster::GetValues(bool* allValid, const size_t* rowIndices, const size_t* columnIndices, double** out,
                                          size_t rowCount, size_t columnCount) const {
    const auto usable = rowCount && columnCount && rowIndices && columnIndices && out;
    *allValid = usable;
    if (!usable) return false;
    for (size_t i = 0; i < rowCount; ++i)
        for (size_t j = 0; j < columnCount; ++j) {
            const auto row = rowIndices[i], column = columnIndices[j];
            // Stops at once; cells before this one have already been written.
            if (row >= rows || column >= columns) return *allValid = false;
            auto& value = out[i][j];
            if (raster) {
                // Continues after a missing height so that the remaining cells are still filled.
                if (!GetEllipsoidalHeight(int(column), int(row), &value)) *allValid = false;
            } else {
                value = samples[row][column];
                // NaN needs its own test because it never equals noData, even when that is NaN
                // too.
                if (std::isnan(value) || value == noData) *allValid = false;
            }
        }
    return true;
}

}
