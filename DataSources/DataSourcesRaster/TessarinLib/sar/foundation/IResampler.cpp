/*
 * Interpolates bilinearly between four cells and finds the extremes of a list of values.
 * ComputeIndex does all the geometry, raster edges included, so that Resample only has to read a
 * block of 2 by 2 cells and blend it with the stored weights. Resample does not check the index
 * against the raster, so the index must come from a successful ComputeIndex for the same size.
 */
#include "sar/foundation/IResampler.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <stdexcept>
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

IResampler::IResampler(std::string name) : name(std::move(name)) {
    if (this->name.empty()) throw std::invalid_argument("Invalid input argument.");
}

ResamplerBilinearInterpolation::ResamplerBilinearInterpolation() : IResampler(SARSysCnst::INTERPOLATION_METHOD_BILINEAR) {}

bool ResamplerBilinearInterpolation::ComputeIndex(double x, double y, Index* index, int64_t rows, int64_t columns) const {
    if (!index || std::isnan(x) || std::isnan(y) || rows < 2 || columns < 2) return false;
    const auto locate = [](double position, int64_t count, double& first, double& weight, int64_t (&neighbours)[2]) {
        // Subtracting 0.5 puts pixel centres at integers: position 3.75 becomes 3.25, which gives
        // first neighbour 3 and weight 0.25 for neighbour 4.
        first = std::floor(position - 0.5);
        weight = position - 0.5 - first;
        const auto last = double(count - 1);
        // Beyond the outermost centres both neighbours become the same cell, which extends the
        // edge value outwards: position 0.2 gives first -1, weight 0.7 and neighbours 0 and 0.
        neighbours[0] = int64_t(std::clamp(first, 0.0, last));
        neighbours[1] = int64_t(std::clamp(first + 1, 0.0, last));
    };
    *index = {.x = x, .y = y, .rows = rows, .columns = columns};
    locate(x, columns, index->floorX, index->xWeight, index->xIndices);
    locate(y, rows, index->floorY, index->yWeight, index->yIndices);
    return true;
}

bool ResamplerBilinearInterpolation::Resample(const Index& index, const SARUtil::Raster* raster, double* value) const {
    *value = raster ? raster->GetNoDataValue() : NAN;
    if (!raster) return false;
    const size_t rows[] = {size_t(index.yIndices[0]), size_t(index.yIndices[1])},
                 columns[] = {size_t(index.xIndices[0]), size_t(index.xIndices[1])};
    double upper[] = {NAN, NAN}, lower[] = {NAN, NAN};
    double* neighbours[] = {upper, lower};
    auto allValid = true;
    // A single invalid neighbour fails the interpolation, even if its weight is 0. `value` then
    // keeps the NoData value set above.
    if (!raster->GetValues(&allValid, rows, columns, neighbours, 2, 2) || !allValid) return false;
    const auto wx = index.xWeight, wy = index.yWeight;
    *value = ((1 - wx) * upper[0] + wx * upper[1]) * (1 - wy) + ((1 - wx) * lower[0] + wx * lower[1]) * wy;
    return true;
}

ValueRange::ValueRange(double maximum, double minimum) : maximum(maximum), minimum(minimum) {
    if (minimum > maximum) throw std::invalid_argument("ERROR: Invalid input arguments.");
}

ValueRange* ValueRange::NewValueRange(const std::vector<double>& values) {
    if (values.size() < 2) return nullptr;
    // The limits start crossed and stay so if every value is NaN, which the return statement
    // detects.
    auto maximum = std::numeric_limits<double>::lowest(), minimum = std::numeric_limits<double>::max();
    for (const auto value : values)
        if (!std::isnan(value)) {
            maximum = std::max(maximum, value);
            minimum = std::min(minimum, value);
        }
    return maximum < minimum ? nullptr : new (std::nothrow) ValueRange(maximum, minimum);
}

}
