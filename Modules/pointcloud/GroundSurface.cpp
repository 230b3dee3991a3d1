/*
 * Builds a grid of heights from the ground points of a cloud. Collect comes first: it stores
 * points at cell centres directly in the grid and keeps the others, with the cells that border on
 * gaps, as sites. Interpolate then triangulates the sites and fills the cells that are still NaN.
 * If there are too many sites for one triangulation, fillSmallGaps first works on tiles in
 * parallel, which fills most simple gaps and thins out the sites. All site coordinates are
 * relative to the centre of the extent.
 */
#include "Modules/pointcloud/GroundSurface.h"
#define BOOST_ALLOW_DEPRECATED_HEADERS  // Boost.Geometry includes one
#include <cmath>
#include <numeric>
#include <optional>
#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>

inline namespace tessarin {

namespace {

namespace geometry = boost::geometry;
using TreePoint = geometry::model::point<double, 2, geometry::cs::cartesian>;
using Tree = geometry::index::rtree<std::pair<TreePoint, float>, geometry::index::quadratic<16>>;

constexpr size_t maxSites = 30'000;  // triangulated at once, which takes 600 bytes for each, on every thread

// A rectangle and the sites in it.
struct Tile {
    WKSEnvelope box;
    std::span<Site> sites;
};

// Halves a tile recursively until each part has at most maxSites sites. The sites are reordered in
// place and tiles only refer to them, so their vector must not change while tiles are in use.
void split(const Tile& tile, std::vector<Tile>& tiles) {
    if (tile.sites.size() <= maxSites) return tiles.push_back(tile);
    const auto [left, right] = std::ranges::minmax(tile.sites, {}, &Site::x);
    const auto [bottom, top] = std::ranges::minmax(tile.sites, {}, &Site::y);
    // The cut goes through the bounds of the sites, not through the box, whose sides may be
    // infinite. Sites from 0 to 100 in x and 0 to 40 in y are cut at x = 50, and a site at 50 goes
    // to the second half.
    const bool isWide = right.x - left.x > top.y - bottom.y;
    const double middle = isWide ? std::midpoint(left.x, right.x) : std::midpoint(bottom.y, top.y);
    const auto secondHalf = std::ranges::partition(tile.sites, [&](const Site& site) { return (isWide ? site.x : site.y) < middle; });
    if (secondHalf.size() == tile.sites.size()) return tiles.push_back(tile);  // all at one position
    Tile first{tile.box, {tile.sites.begin(), secondHalf.begin()}}, second{tile.box, secondHalf};
    (isWide ? first.box.xmax : first.box.ymax) = (isWide ? second.box.xmin : second.box.ymin) = middle;
    split(first, tiles);
    split(second, tiles);
}

}

// The cell sizes are calculated from width and height, so these members must stay declared before
// them.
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
    bool hasGround = false;
    RETURN_IF_FAILED(cloud.Visit(tracker, [&](std::span<LasPoint> points) {
        for (const LasPoint& point : points) {
            if (point.classification != LasPoint::Ground) continue;
            hasGround = true;
            const double x = point.x - x0, y = point.y - y0;
            // Rows count downwards from the upper edge. The results stay doubles until the range
            // check, because a point far outside could exceed an int32_t.
            const double column = std::floor((x + width / 2) / cellWidth), row = std::floor((height / 2 - y) / cellHeight);
            const bool inside = column >= 0 && column < columns && row >= 0 && row < rows;
            // Only a point within one step of the centre gives the cell its height unchanged; if
            // several do, the last one counts. Points beside the grid become sites too, so that
            // triangles can reach across its edge.
            if (inside && std::abs(x - xOf(int32_t(column))) <= rounding && std::abs(y - yOf(int32_t(row))) <= rounding)
                heights[size_t(row) * size_t(columns) + size_t(column)] = float(point.z);
            else sites.push_back({x, y, float(point.z)});
        }
    }));
    if (!hasGround) return E_FAIL;
    addRimSites();
    return S_OK;
}

// A point with eight known neighbours is in no triangle that extends into a gap, so only the others become sites.
void GroundSurface::addRimSites() {
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column) {
            const float z = Row(row)[column];
            if (std::isnan(z)) continue;
            bool isRim = false;
            for (int32_t r = std::max(row - 1, 0); r <= std::min(row + 1, rows - 1); ++r)
                for (int32_t c = std::max(column - 1, 0); c <= std::min(column + 1, columns - 1); ++c) isRim |= std::isnan(Row(r)[c]);
            if (isRim) sites.push_back({xOf(column), yOf(row), z});
        }
}

// A centre on the left or upper side of the box belongs to it, one on the right or lower side does
// not. Tiles that share a side thus never visit the same cell, which lets threads write heights
// without a lock. With ten columns of width 1, a box that ends at x = 0 takes columns 0 to 4, and
// the one that starts there begins with column 5. Clamping makes infinite sides usable.
template <class Visitor> HRESULT GroundSurface::forGaps(const WKSEnvelope& box, ITrackCancel* tracker, Visitor&& visit) {
    const auto column = [&](double x) { return int32_t(std::clamp(std::ceil((x + width / 2) / cellWidth - 0.5), 0.0, double(columns))); };
    const auto row = [&](double y) { return int32_t(std::clamp(std::ceil((height / 2 - y) / cellHeight - 0.5), 0.0, double(rows))); };
    for (int32_t r = row(box.ymax); r < row(box.ymin); ++r) {
        if (isCancelled(tracker)) return E_ABORT;
        for (int32_t c = column(box.xmin); c < column(box.xmax); ++c)
            if (float& z = heights[size_t(r) * size_t(columns) + size_t(c)]; std::isnan(z)) visit(xOf(c), yOf(r), z);
    }
    return S_OK;
}

// A triangle between a tile's sites whose circumcircle lies in the tile is also one of the complete triangulation: the circle contains no
// site of another tile. Sites that only such triangles surround are no longer needed.
HRESULT GroundSurface::fillSmallGaps(ITrackCancel* tracker) {
    std::vector<Tile> tiles;
    // The outer sides are infinite, so the tiles together cover every cell of the grid.
    split({{-INFINITY, -INFINITY, INFINITY, INFINITY}, sites}, tiles);
    std::vector<std::vector<Site>> remainingSites(tiles.size());
    // Each worker writes only to the cells of its own tile and to its own entry of remainingSites.
    RETURN_IF_FAILED(runWorkers(int64_t(tiles.size()), usefulWorkers(), [&](int64_t item, int32_t) -> HRESULT {
        const Tile& tile = tiles[size_t(item)];
        Triangles triangles;
        RETURN_IF_FAILED(triangles.Build({tile.sites.begin(), tile.sites.end()}));
        RETURN_IF_FAILED(forGaps(tile.box, tracker, [&](double x, double y, float& z) {
            if (const int triangle = triangles.At(x, y); triangle >= 0 && triangles.HasCircleIn(tile.box, triangle))
                z = triangles.HeightIn(triangle, x, y);
        }));
        const std::vector<bool> isNeeded = triangles.AroundGaps(tile.box);
        for (size_t i = 0; i < tile.sites.size(); ++i)
            if (isNeeded[i]) remainingSites[size_t(item)].push_back(tile.sites[i]);
        return S_OK;
    }));
    // This has to wait for all workers, since the tiles refer to the old content.
    sites.clear();
    for (const std::vector<Site>& tileSites : remainingSites) sites.insert(sites.end(), tileSites.begin(), tileSites.end());
    return S_OK;
}

HRESULT GroundSurface::Interpolate(ITrackCancel* tracker) {
    if (std::ranges::none_of(heights, [](float z) { return std::isnan(z); })) return S_OK;
    // Another pass is worthwhile only if the last one removed more than half of the sites. From
    // 100,000 sites, 40,000 remaining lead to a second pass, but 60,000 go straight to the
    // complete triangulation below.
    for (size_t oldCount = SIZE_MAX; sites.size() > maxSites && sites.size() < oldCount / 2;) {
        oldCount = sites.size();
        RETURN_IF_FAILED(fillSmallGaps(tracker));
    }
    Triangles triangles;
    RETURN_IF_FAILED(triangles.Build(sites));
    std::optional<Tree> tree;  // many surfaces have no cell outside the triangles
    // The box is twice as wide and high as the grid, so it contains all centres whatever the
    // rounding.
    return forGaps({-width, -height, width, height}, tracker, [&](double x, double y, float& z) {
        if (const int triangle = triangles.At(x, y); triangle >= 0) {
            z = triangles.HeightIn(triangle, x, y);
            return;
        }
        if (!tree) {
            std::vector<Tree::value_type> entries;
            entries.reserve(sites.size());
            for (const Site& site : sites) entries.emplace_back(TreePoint(site.x, site.y), site.z);
            tree.emplace(entries.begin(), entries.end());
        }
        // This relies on at least one site. A successful Collect provides it as long as there is a
        // gap: either a point became a site, or a known cell next to the gap did.
        z = tree->qbegin(geometry::index::nearest(TreePoint(x, y), 1))->second;
    });
}

}
