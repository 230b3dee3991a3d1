/*
 * Estimates how far a tile must be extended on each side, as a share of its size, to include the
 * terrain that is displaced or casts shadow into it. For radar images with geocoding, it measures
 * the displacement at sampled positions around the tile. Otherwise it derives the margins from the
 * relief and the size of the tile on the ground. Each margin includes the base overlap of the
 * scene, and the side of near range decides where the larger ones go.
 */
#include <algorithm>
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/RowWorkers.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

namespace TerrainFlattening {
namespace {

constexpr double radiansOfDegree = 0.017453292519943295;

// A size that can't be determined stays NaN and so fails IsValid.
struct GroundSize {
    double height = NAN, width = NAN;  // metres

    bool IsValid() const { return std::isfinite(height) && std::isfinite(width) && height > 0 && width > 0; }
};

GroundSize sizeOf(const Scene& scene, const TileWindow& window) {
    const RSD& rsd = *scene.rsd;
    if (rsd.GetInputDataCoordinate() == SARSysCnst::CoordinateRadar)
        return {window.rows * rsd.GetAzimuthPixelSpacing(), window.columns * rsd.GetRangePixelSpacing()};
    PosVector centre;
    // Only the distance from the Earth's centre is used below, so a point on the equator can stand
    // in for the centre of the scene.
    if (!SARUtil::GeoToXYZWGS84(0, rsd.GetSceneCentreLatitude(), rsd.GetSceneCentreLongitude(), &centre))
        centre = {6378137, 0, 0};  // not all products contain it
    double cellHeight = rsd.GetCellHeight(), cellWidth = rsd.GetCellWidth();
    if ((std::isnan(cellHeight) || std::isnan(cellWidth)) && !ComputeMeasurementRasterCellSize_geoRaster(scene, cellHeight, cellWidth))
        return {};
    // About 111319 m at the equatorial radius: 1000 rows of 0.0001 degrees are then about 11132 m
    // high.
    const double perDegree = std::hypot(centre.x, centre.y, centre.z) * radiansOfDegree;
    return {window.rows * cellHeight * perDegree, window.columns * cellWidth * perDegree};
}

// Positions every 20 pixels, and the last one.
std::vector<int64_t> samplesOf(int64_t begin, int64_t end) {
    std::vector<int64_t> samples;
    for (int64_t i = begin; i < end; i += 20) samples.push_back(i);
    // Adds the last position unless the steps already hit it: 0 to 50 gives 0, 20, 40, 49, but 0
    // to 41 gives 0, 20, 40.
    if (!samples.empty() && samples.back() != end - 1) samples.push_back(end - 1);
    return samples;
}

// Margins by the displacement of the terrain that the image shows around the tile.
OverlapPercentage marginsFromTerrain(const Scene& scene, const TileWindow& window, const TiePointGeocoding* geocoding) {
    const auto widenedRange = [](int64_t first, int64_t count, int64_t size) {
        // Extends the tile by half its size on both sides, within the image: 1000 rows from row
        // 1000 on, in an image of 1800, give 500 to 1800.
        return std::pair(std::max<int64_t>(first - count / 2, 0), std::min(first + count + count / 2, size));
    };
    const auto [top, bottom] = widenedRange(window.firstRow, window.rows, scene.rsd->GetNumberOfLines());
    const auto [left, right] = widenedRange(window.firstColumn, window.columns, scene.rsd->GetNumberOfSamples());
    const auto isNearEdge = [](int64_t index, int64_t begin, int64_t end) { return index < begin + 60 || index >= end - 60; };

    const auto rows = samplesOf(top, bottom), columns = samplesOf(left, right);
    const double base = scene.baseOverlap;
    // Each sampled row writes only its own entry, so rows can run concurrently without a lock. The
    // entries are combined afterwards.
    std::vector<OverlapPercentage> rowMargins(rows.size(), {0, 0, 0, 0});
    forRows(int64_t(rows.size()), [&](int64_t item) {
        const int64_t row = rows[size_t(item)];
        OverlapPercentage& margins = rowMargins[size_t(item)];
        for (const int64_t column : columns) {
            double line = NAN, sample = NAN;
            // Only a frame 60 pixels wide along the border of the widened range counts. Skipping
            // the inside first saves the search for its positions.
            if (!isNearEdge(row, top, bottom) && !isNearEdge(column, left, right)) continue;
            if (!GetTruePixelPosition(scene, geocoding, double(row), double(column), line, sample)) continue;
            margins.below = std::max(margins.below, (line - double(row)) / window.rows);
            margins.above = std::max(margins.above, (double(row) - line) / window.rows);
            margins.right = std::max(margins.right, (sample - double(column)) / window.columns);
            margins.left = std::max(margins.left, (double(column) - sample) / window.columns);
        }
    });
    const auto maxShare = [&](double OverlapPercentage::*side) {
        double share = 0;
        for (const auto& margins : rowMargins) share = std::max(share, margins.*side);
        return share + base;
    };
    return {maxShare(&OverlapPercentage::above), maxShare(&OverlapPercentage::below), maxShare(&OverlapPercentage::left),
            maxShare(&OverlapPercentage::right)};
}

}

std::optional<OverlapPercentage> ComputeTileOverlapPercentage(const Scene& scene, const TileWindow& window) {
    if (!scene.rsd || window.firstRow < 0 || window.firstColumn < 0 || window.rows < 2 || window.columns < 2) return {};
    const RSD& rsd = *scene.rsd;
    const auto coordinate = rsd.GetInputDataCoordinate();
    // Relies on the order of the enumerators, with the supported coordinates between these two.
    if (coordinate < SARSysCnst::CoordinateEllipsoid || coordinate > SARSysCnst::CoordinateRadar) return {};
    const GroundSize size = sizeOf(scene, window);
    const double base = scene.baseOverlap, relief = scene.demMaxHeight - scene.demMinHeight;
    // A relief of 1000 m and a width of 20 km add 0.08.
    const double shadow = base + 1.6 * relief / size.width;  // assumes shadows 1.6 times as long as the relief is high
    const auto* geocoding = coordinate == SARSysCnst::CoordinateRadar ? rsd.GetTiePointGeocoding() : nullptr;
    // Precedes the check of the size, because measured displacements don't need it. Only the
    // shadow does.
    if (geocoding) {
        OverlapPercentage margins = marginsFromTerrain(scene, window, geocoding);
        double& nearMargin = rsd.IsNearRangeOnLeft() ? margins.left : margins.right;
        // The order of the arguments matters: std::max returns the first if the second is NaN.
        nearMargin = std::max(nearMargin, shadow);  // NaN, where the relief is unknown, is ignored
        return margins;
    }
    if (!size.IsValid()) return {};
    if (coordinate == SARSysCnst::CoordinateEllipsoid) {
        if (!std::isfinite(relief)) return {};
        // Without a terrain correction in the image, points may be displaced either way, so
        // opposite sides get the same margin.
        const double rows = base + 0.5 * relief / size.height, columns = base + 0.8 * relief / size.width;
        return OverlapPercentage(rows, rows, columns, columns);
    }
    if (coordinate == SARSysCnst::CoordinateTerrain) {
        // Counts heights from the average: a maximum of 1500 m over an average of 1000 m gives
        // 1000 m.
        const double reliefAbove = 2 * (scene.demMaxHeight - rsd.GetAverageHeight());
        if (!std::isfinite(reliefAbove)) return {};
        const double rows = base + 0.5 * reliefAbove / size.height, columns = base + 0.8 * reliefAbove / size.width;
        return rsd.IsNearRangeOnLeft() ? OverlapPercentage(rows, base, columns, base) : OverlapPercentage(base, rows, base, columns);
    }
    if (!std::isfinite(relief)) return {};
    // Also reached by radar images without geocoding. Shadows fall away from the radar, so the
    // terrain that casts them into the tile lies on the side of near range.
    return rsd.IsNearRangeOnLeft() ? OverlapPercentage(base + 0.2, base + 0.2, shadow, base)
                                   : OverlapPercentage(base + 0.2, base + 0.2, base, shadow);
}

}

}
