// The grid of an image that lies on the map, as places on the globe.
#pragma once
#include "sar/terrain/GroundHeights.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Columns and rows begin at 0 at the first pixel's outer corner, so that its centre lies at (0.5, 0.5).
class MapImage {
public:
    // Throws std::runtime_error when bands differ, or don't say where they lie.
    explicit MapImage(const RSD& rsd);
    explicit MapImage(const std::vector<ComPtr<IUnknown>>& bands);

    // Turn points in place: x from columns to longitudes in degrees and back, y from rows to latitudes. NaN for what has no place.
    void toGround(std::vector<WKSPoint>& points) const;
    void toImage(std::vector<WKSPoint>& points) const;

private:
    void project(std::vector<WKSPoint>& points, ISpatialReference* from, ISpatialReference* to) const;

    ComPtr<ISpatialReference> reference, degrees;
    double x0 = NAN, y0 = NAN, xPerColumn = NAN, yPerColumn = NAN, xPerRow = NAN, yPerRow = NAN;
};

// Square metres on the ellipsoid that a pixel in the middle of the image covers; NaN when it has no place on the map.
TESSARIN_API double mapPixelArea(const RSD& rsd);

// Projecting single points takes long; between the knots of a net they lie almost evenly.
class PointNet {
public:
    // Over `columns` by `rows` steps from a corner on; `convert` turns points in place.
    template<typename Convert>
    PointNet(double left, double top, double columnStep, double rowStep, int64_t columns, int64_t rows, const Convert& convert)
        : left(left), top(top), columnStep(columnStep), rowStep(rowStep), columns(columns) {
        for (int64_t row = 0; row <= rows; ++row)
            for (int64_t column = 0; column <= columns; ++column)
                points.push_back({left + double(column) * columnStep, top + double(row) * rowStep});
        convert(points);
    }
    WKSPoint at(double x, double y) const;  // NaN outside

private:
    double left, top, columnStep, rowStep;
    int64_t columns;
    std::vector<WKSPoint> points;
};

}

}
