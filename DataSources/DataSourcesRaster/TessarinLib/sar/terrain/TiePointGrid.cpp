/*
 * Interpolates a quantity between the four nodes around an image position. Angles that wrap are
 * interpolated as cosines and sines and turned back into an angle, so that 359 and 1 meet at 0 and
 * not at 180. The constructor checks the values before it sets the mode, which prepares these
 * tables. Reading changes nothing, but setting the mode does and must not run at the same time as
 * reads.
 */
#include "sar/terrain/TiePointGrid.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>
#include "sar/foundation/MathUtils.h"
#include "sar/foundation/OrNull.h"

inline namespace tessarin {

namespace {

constexpr double degree = std::numbers::pi / 180;  // in radians

}

TiePointGrid::TiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, uint32_t mode, size_t rows,
                           size_t columns, size_t sceneLines, size_t sceneSamples, std::string name, std::string unit,
                           std::vector<double> nodeValues)
    : offsetX(offsetX), offsetY(offsetY), subsamplingX(subsamplingX), subsamplingY(subsamplingY), rows(rows), columns(columns),
      sceneLines(sceneLines), sceneSamples(sceneSamples), name(std::move(name)), values(std::move(nodeValues)) {
    const auto isValidMode = mode == None || mode == Detect || mode == At180 || mode == At360;
    // Interpolation needs a second row and column, and the check for 2 also keeps the divisions by
    // `columns` from dividing by zero. Dividing the number of values avoids the overflow that rows
    // * columns could have. The negated comparisons reject NaN as well.
    if (this->name.empty() || std::min({rows, columns, sceneLines, sceneSamples}) < 2 || std::isnan(offsetX) || std::isnan(offsetY)
        || !(subsamplingX > 0) || !(subsamplingY > 0) || values.size() / columns != rows || values.size() % columns != 0 || !isValidMode)
        throw std::invalid_argument("Invalid input argument(s).");
    if (!unit.empty()) this->unit = std::move(unit);
    // Must precede the choice of the mode, which looks for the largest value and can't order NaN.
    if (std::any_of(values.begin(), values.end(), [](double value) { return std::isnan(value); }))
        throw std::runtime_error("Failed to initialize all the required member variables.");
    TiePointGrid::SetDiscontinuityMode(mode);
}

TiePointGrid::TiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, size_t rows, size_t columns,
                           size_t sceneLines, size_t sceneSamples, std::string name, std::string unit, std::vector<double> nodeValues)
    : TiePointGrid(offsetX, offsetY, subsamplingX, subsamplingY, None, rows, columns, sceneLines, sceneSamples, std::move(name),
                   std::move(unit), std::move(nodeValues)) {}

void TiePointGrid::SetDiscontinuityMode(uint32_t newMode) {
    if (newMode != None && newMode != Detect && newMode != At180 && newMode != At360)
        throw std::invalid_argument("Unsupported discontinuity mode.");
    // Detect is replaced by its result and not stored: a largest value of 350 gives At360, one of
    // 170 gives At180.
    mode = newMode == Detect ? *std::max_element(values.begin(), values.end()) > 180 ? At360 : At180 : newMode;
    // The tables are the same for both wrapping modes, so they are built once and kept, even if
    // the mode returns to None.
    if (mode == None || !cosines.empty()) return;
    cosines.reserve(values.size());
    sines.reserve(values.size());
    for (const auto value : values) {
        cosines.push_back(std::cos(value * degree));
        sines.push_back(std::sin(value * degree));
    }
}

double TiePointGrid::interpolate(const std::vector<double>& nodes, double line, double pixel) const {
    const auto x = (pixel - offsetX) / subsamplingX, y = (line - offsetY) / subsamplingY;
    // Only the cell is limited to the grid, not the fraction within it, and this extrapolates.
    // With 3 columns 10 pixels apart from 0, pixel 25 is at x = 2.5 and uses column 1 with a
    // fraction of 1.5.
    const auto column = std::clamp(std::floor(x), 0.0, double(columns - 2)), row = std::clamp(std::floor(y), 0.0, double(rows - 2));
    const auto upper = nodes.data() + size_t(row) * columns + size_t(column), lower = upper + columns;
    return MathUtils::Interpolate2D(x - column, y - row, upper[0], upper[1], lower[0], lower[1]);
}

double TiePointGrid::GetValue(double line, double pixel) const {
    // The negated comparisons catch NaN positions too.
    if (!(line >= 0) || !(pixel >= 0)) return NAN;
    if (mode == None) return interpolate(values, line, pixel);
    const auto cosine = interpolate(cosines, line, pixel), sine = interpolate(sines, line, pixel);
    // A vector of length zero has no direction. Other lengths don't matter, since atan2 uses only
    // the ratio.
    if (std::isnan(cosine) || std::isnan(sine) || (cosine == 0 && sine == 0)) throw std::runtime_error("Runtime exception encountered.");
    const auto angle = std::atan2(sine, cosine) / degree;
    // atan2 returns -180 to 180. Halfway between 340 and 10 it gives -5, which At360 turns into
    // 355.
    return mode == At360 && angle < 0 ? angle + 360 : angle;
}

TiePointGrid* NewTiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, uint32_t mode, size_t rows,
                              size_t columns, size_t sceneLines, size_t sceneSamples, const std::string& name, const std::string& unit,
                              const std::vector<double>& values) {
    return orNull([&] {
        return new TiePointGrid(offsetX, offsetY, subsamplingX, subsamplingY, mode, rows, columns, sceneLines, sceneSamples, name, unit,
                                values);
    });
}

TiePointGrid* NewTiePointGrid(double offsetX, double offsetY, double subsamplingX, double subsamplingY, size_t rows, size_t columns,
                              size_t sceneLines, size_t sceneSamples, const std::string& name, const std::string& unit,
                              const std::vector<double>& values) {
    return NewTiePointGrid(offsetX, offsetY, subsamplingX, subsamplingY, TiePointGrid::None, rows, columns, sceneLines, sceneSamples, name,
                           unit, values);
}

}
