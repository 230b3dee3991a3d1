#include "Modules/pointcloud/GroundSurface.h"
#include <cmath>
#include <optional>
#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>
#include <gdal_alg.h>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

namespace {

namespace geometry = boost::geometry;
using Place = geometry::model::point<double, 2, geometry::cs::cartesian>;
using Tree = geometry::index::rtree<std::pair<Place, float>, geometry::index::quadratic<16>>;
using Triangles = std::unique_ptr<GDALTriangulation, decltype(&GDALTriangulationFree)>;

// Points along one line span no triangle.
bool spanTriangles(const std::vector<double>& x, const std::vector<double>& y) {
    size_t far = 0;
    for (size_t i = 1; i < x.size(); ++i)
        if (std::hypot(x[i] - x[0], y[i] - y[0]) > std::hypot(x[far] - x[0], y[far] - y[0])) far = i;
    const double dx = x.empty() ? 0 : x[far] - x[0], dy = x.empty() ? 0 : y[far] - y[0];
    for (size_t i = 1; i < x.size(); ++i)
        if (std::abs(dx * (y[i] - y[0]) - dy * (x[i] - x[0])) > 1e-9 * (dx * dx + dy * dy)) return true;
    return false;
}

}

GroundSurface::GroundSurface(const WKSEnvelope& extent, int32_t columns, int32_t rows)
    : extent(extent),
      columns(columns),
      rows(rows),
      width(extent.xmax - extent.xmin),
      height(extent.ymax - extent.ymin),
      cellWidth(width / columns),
      cellHeight(height / rows),
      heights(size_t(columns) * size_t(rows), NAN) {}

HRESULT GroundSurface::Collect(LasFile& cloud, ITrackCancel* tracker) {
    const double x0 = (extent.xmin + extent.xmax) / 2, y0 = (extent.ymin + extent.ymax) / 2, rounding = cloud.XYStep();
    bool any = false;
    RETURN_IF_FAILED(cloud.Visit(tracker, [&](std::span<LasPoint> points) {
        for (const LasPoint& point : points) {
            if (point.classification != LasPoint::Ground) continue;
            any = true;
            const double x = point.x - x0, y = point.y - y0;
            const double column = std::floor((x + width / 2) / cellWidth), row = std::floor((height / 2 - y) / cellHeight);
            const bool inside = column >= 0 && column < columns && row >= 0 && row < rows;
            if (inside && std::abs(x - xOf(int32_t(column))) <= rounding && std::abs(y - yOf(int32_t(row))) <= rounding)
                heights[size_t(row) * size_t(columns) + size_t(column)] = float(point.z);
            else sites.push_back({x, y, float(point.z)});
        }
    }));
    if (!any) return E_FAIL;
    takeRimsOfGaps();
    return S_OK;
}

// A point with all eight neighbours in place belongs to no triangle that reaches into a gap, so only the others are worth a site.
void GroundSurface::takeRimsOfGaps() {
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column) {
            const float z = Row(row)[column];
            if (std::isnan(z)) continue;
            bool rim = false;
            for (int32_t r = std::max(row - 1, 0); r <= std::min(row + 1, rows - 1); ++r)
                for (int32_t c = std::max(column - 1, 0); c <= std::min(column + 1, columns - 1); ++c) rim |= std::isnan(Row(r)[c]);
            if (rim) sites.push_back({xOf(column), yOf(row), z});
        }
}

HRESULT GroundSurface::Interpolate(ITrackCancel* tracker) {
    if (std::none_of(heights.begin(), heights.end(), [](float z) { return std::isnan(z); })) return S_OK;
    if (isCancelled(tracker)) return E_ABORT;
    if (sites.size() > INT32_MAX) return E_OUTOFMEMORY;
    std::vector<double> x(sites.size()), y(sites.size());
    for (size_t i = 0; i < sites.size(); ++i) {
        x[i] = sites[i].x;
        y[i] = sites[i].y;
    }
    Triangles triangles(nullptr, GDALTriangulationFree);
    if (spanTriangles(x, y)) {
        GdalErrors errors;
        triangles.reset(GDALTriangulationCreateDelaunay(int(x.size()), x.data(), y.data()));
        if (!triangles || !GDALTriangulationComputeBarycentricCoefficients(triangles.get(), x.data(), y.data())) return E_FAIL;
    }
    std::optional<Tree> tree;  // many surfaces have no cell outside the triangles
    int facet = 0;
    for (int32_t row = 0; row < rows; ++row) {
        if (isCancelled(tracker)) return E_ABORT;
        for (int32_t column = 0; column < columns; ++column) {
            float& z = heights[size_t(row) * size_t(columns) + size_t(column)];
            if (!std::isnan(z)) continue;
            const double px = xOf(column), py = yOf(row);
            double weight[3];
            if (triangles && GDALTriangulationFindFacetDirected(triangles.get(), std::max(facet, 0), px, py, &facet) &&
                GDALTriangulationComputeBarycentricCoordinates(triangles.get(), facet, px, py, &weight[0], &weight[1], &weight[2])) {
                double sum = 0;
                for (int corner = 0; corner < 3; ++corner)
                    sum += weight[corner] * double(sites[size_t(triangles->pasFacets[facet].anVertexIdx[corner])].z);
                z = float(sum);
                continue;
            }
            if (!tree) {
                std::vector<Tree::value_type> entries;
                entries.reserve(sites.size());
                for (const Site& site : sites) entries.emplace_back(Place(site.x, site.y), site.z);
                tree.emplace(entries.begin(), entries.end());
            }
            z = tree->qbegin(geometry::index::nearest(Place(px, py), 1))->second;
        }
    }
    return S_OK;
}

}
