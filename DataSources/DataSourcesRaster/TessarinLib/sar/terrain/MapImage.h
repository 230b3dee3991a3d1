// Converts between pixels and geographic coordinates, for images in map coordinates.
#pragma once
#include "sar/terrain/GroundHeights.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Columns and rows start with 0 at the outer corner of the first pixel, so that its centre is at (0.5, 0.5).
class MapImage {
public:
    // Throws std::runtime_error if the georeferencing of bands differs or is missing.
    explicit MapImage(const RSD& rsd);
    explicit MapImage(const std::vector<ComPtr<IUnknown>>& bands);

    // Convert points in place: from (column, row) to (longitude, latitude) in degrees, and back. NaN for points that cannot be converted.
    void toGround(std::vector<WKSPoint>& points) const;
    void toImage(std::vector<WKSPoint>& points) const;

private:
    void project(std::vector<WKSPoint>& points, ISpatialReference* from, ISpatialReference* to) const;

    ComPtr<ISpatialReference> reference, degrees;
    double x0 = NAN, y0 = NAN, xPerColumn = NAN, yPerColumn = NAN, xPerRow = NAN, yPerRow = NAN;
};

// The area on the ellipsoid of the pixel at the centre of the image, in square metres; NaN if the image is not georeferenced.
TESSARIN_API double mapPixelArea(const RSD& rsd);

// Projecting single points is slow, so that only the nodes of a net are projected, and points between them interpolated.
class PointNet {
public:
    // `columns` by `rows` steps from a corner on; `convert` converts points in place.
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
