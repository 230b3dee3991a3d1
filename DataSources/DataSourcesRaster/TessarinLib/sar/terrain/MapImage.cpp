/*
 * Derives the affine relation between pixels and map coordinates from the rasters, and combines it
 * with a projection to and from WGS84 degrees. Going to the ground applies the affine step first
 * and projects afterwards; going to the image does the reverse. The pixel sizes are measured by
 * converting neighbouring corners at the centre of the image, and nets of converted points are
 * interpolated to avoid projecting single ones.
 */
#include "sar/terrain/MapImage.h"
#include <algorithm>
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace TerrainFlattening {

MapImage::MapImage(const RSD& rsd) : MapImage(rsd.GetInputRasters()) {}

MapImage::MapImage(const std::vector<ComPtr<IUnknown>>& bands) {
    for (const auto& input : bands) {
        if (!input) continue;
        const auto raster = query<IRaster2>(input);
        const auto properties = query<IRasterProps>(input);
        double x[3], y[3];  // the centres of the first pixel, of the last one of its row, and of the last one of its column
        int32_t width = 0, height = 0;
        if (!raster || !properties || FAILED(properties->get_Width(&width)) || FAILED(properties->get_Height(&height)) || width < 2 ||
            height < 2 || FAILED(raster->PixelToMap(0, 0, &x[0], &y[0])) || FAILED(raster->PixelToMap(width - 1, 0, &x[1], &y[1])) ||
            FAILED(raster->PixelToMap(0, height - 1, &x[2], &y[2])))
            throw std::runtime_error("The georeferencing of the image cannot be determined.");
        // The points are pixel centres, so a row of n pixels spans n - 1 steps.
        const double across = width - 1, down = height - 1;
        const double values[] = {x[0], y[0], (x[1] - x[0]) / across, (y[1] - y[0]) / across, (x[2] - x[0]) / down, (y[2] - y[0]) / down};
        // Has to keep the order of the values above, since both arrays are walked together.
        double* const members[] = {&x0, &y0, &xPerColumn, &yPerColumn, &xPerRow, &yPerRow};
        for (size_t i = 0; i < std::size(values); ++i) {
            // The first band defines the georeferencing, as the members start as NaN; later bands
            // are only compared with it.
            if (std::isnan(*members[i])) *members[i] = values[i];
            // The tolerance is relative, but at least 1e-13: an origin of 500000 may differ by
            // 5e-8. Negating the comparison also rejects NaN.
            if (!(std::abs(values[i] - *members[i]) <= 1e-13 * std::max(1.0, std::abs(*members[i]))))
                throw std::runtime_error("The bands of the image have different georeferencing.");
        }
        if (!reference) properties->get_SpatialReference(&reference);
    }
    const auto factory = createObject<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    ComPtr<IGeographicCoordinateSystem> wgs84;
    // If all bands are null, the loop has set nothing and construction fails here.
    if (!reference || !factory || FAILED(factory->CreateGeographicCoordinateSystem(4326, &wgs84)) || !wgs84)
        throw std::runtime_error("The image has no usable spatial reference.");
    degrees = query<ISpatialReference>(wgs84);
}

void MapImage::project(std::vector<WKSPoint>& points, ISpatialReference* from, ISpatialReference* to) const {
    const auto projector = createObject<IPointProjector>(CLSID_PointProjector);
    int32_t projectedCount = 0;
    if (!projector
        || FAILED(projector->Project(int32_t(points.size()), points.data(), from, to, &projectedCount, norvTransformForward, nullptr, 4,
                                     VARIANT_FALSE)))
        throw std::runtime_error("The coordinates of the image cannot be projected.");
}

void MapImage::toGround(std::vector<WKSPoint>& points) const {
    for (WKSPoint& point : points) {
        // The affine relation starts at the centre of the first pixel, which is at (0.5, 0.5).
        // With x0 = 1000 and 10 per column, column 2.5 is at x = 1020 in an unrotated image.
        const double column = point.x - 0.5, row = point.y - 0.5;
        point = {x0 + column * xPerColumn + row * xPerRow, y0 + column * yPerColumn + row * yPerRow};
    }
    project(points, reference.get(), degrees.get());
}

void MapImage::toImage(std::vector<WKSPoint>& points) const {
    project(points, degrees.get(), reference.get());
    // Determinant of the affine matrix, which is inverted below. For 10 per column and -10 per row
    // it is -100, and an x that is 20 from the origin gives 20 * -10 / -100 + 0.5 = 2.5, the
    // reverse of the example above.
    const double scale = xPerColumn * yPerRow - xPerRow * yPerColumn;
    for (WKSPoint& point : points) {
        const double x = point.x - x0, y = point.y - y0;
        point = {(x * yPerRow - y * xPerRow) / scale + 0.5, (y * xPerColumn - x * yPerColumn) / scale + 0.5};
    }
}

double mapPixelArea(const RSD& rsd) {
    int64_t lines = 0, samples = 0;
    if (!rsd.GetSceneDimension(lines, samples)) return NAN;
    const double row = double(lines) / 2, column = double(samples) / 2;
    std::vector<WKSPoint> points{{column, row}, {column + 1, row}, {column, row + 1}};
    PosVector corners[3];
    try {
        MapImage(rsd).toGround(points);
    } catch (const std::runtime_error&) {
        return NAN;
    }
    for (size_t i = 0; i < 3; ++i)
        if (!SARUtil::GeoToXYZWGS84(0, points[i].y, points[i].x, &corners[i])) return NAN;
    // The two edges that meet in the first corner span a parallelogram, whose area is the length
    // of their cross product.
    return length(cross(corners[1] - corners[0], corners[2] - corners[0]));
}

WKSPoint PointNet::at(double x, double y) const {
    const double across = (x - left) / columnStep, down = (y - top) / rowStep;
    // The number of rows is not stored but follows from the points, of which there is one more per
    // row than there are steps.
    const auto rows = int64_t(points.size()) / (columns + 1) - 1;
    if (!(across >= 0 && down >= 0 && across <= double(columns) && down <= double(rows))) return {NAN, NAN};
    // On the far edge the last cell is used with a fraction of 1, so that no node behind the net
    // is read.
    const int64_t column = std::min(int64_t(across), columns - 1), row = std::min(int64_t(down), rows - 1);
    const double right = across - double(column), below = down - double(row);
    const WKSPoint* first = points.data() + row * (columns + 1) + column;
    const WKSPoint* second = first + columns + 1;
    const auto interpolate = [&](double WKSPoint::*axis) {
        return std::lerp(std::lerp(first[0].*axis, first[1].*axis, right), std::lerp(second[0].*axis, second[1].*axis, right), below);
    };
    return {interpolate(&WKSPoint::x), interpolate(&WKSPoint::y)};
}

bool ComputeMeasurementRasterCellSize_geoRaster(const Scene& scene, double& cellHeight, double& cellWidth) {
    cellHeight = cellWidth = NAN;
    const auto coordinate = scene.rsd ? scene.rsd->GetInputDataCoordinate() : SARSysCnst::CoordinateUnknown;
    if (coordinate != SARSysCnst::CoordinateEllipsoid && coordinate != SARSysCnst::CoordinateTerrain) return false;
    const auto& rasters = scene.rsd->GetInputRasters();
    // Without a raster the result is true although both sizes remain NaN, so a caller has to
    // expect that.
    if (std::all_of(rasters.begin(), rasters.end(), [](const auto& raster) { return !raster; })) return true;
    int64_t lines = 0, samples = 0;
    scene.rsd->GetSceneDimension(lines, samples);
    const double row = double(lines) / 2, column = double(samples) / 2;
    std::vector<WKSPoint> points{{column, row}, {column + 1, row}, {column, row + 1}};
    try {
        MapImage(*scene.rsd).toGround(points);
    } catch (const std::runtime_error&) {
        return false;
    }
    // Differences in degrees, made positive because latitudes usually decrease from row to row.
    cellWidth = std::abs(points[1].x - points[0].x);
    cellHeight = std::abs(points[2].y - points[0].y);
    return std::isfinite(cellWidth) && std::isfinite(cellHeight);
}

}

}
