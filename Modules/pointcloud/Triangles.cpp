/*
 * Builds a Delaunay triangulation with GDAL and answers queries on it: which triangle contains a
 * position, the height there, and which sites matter near gaps and the rim. Build must come first;
 * it keeps the sites in their order, because GDAL's facets refer to them by index. Sites and
 * circles stay in the caller's coordinates, and only what is passed to GDAL is multiplied by the
 * scale.
 */
#include "Modules/pointcloud/Triangles.h"
#include <cmath>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

namespace {

// Tests whether a site lies off the line from the first site to the one farthest from it, by more
// than a billionth of that length: 0.000001 for a length of 1000. If all sites coincide, both
// sides are 0 and the answer is false.
bool spanTriangles(const std::vector<Site>& sites) {
    if (sites.empty()) return false;
    const Site& first = sites.front();
    const auto distance = [&](const Site& site) { return std::hypot(site.x - first.x, site.y - first.y); };
    const Site& far = *std::max_element(sites.begin(), sites.end(), [&](auto& a, auto& b) { return distance(a) < distance(b); });
    const double dx = far.x - first.x, dy = far.y - first.y;
    return std::any_of(sites.begin(), sites.end(), [&](const Site& site) {
        return std::abs(dx * (site.y - first.y) - dy * (site.x - first.x)) > 1e-9 * (dx * dx + dy * dy);
    });
}

}

HRESULT Triangles::Build(std::vector<Site> corners) {
    sites = std::move(corners);
    triangles.reset();
    last = 0;
    if (sites.size() > INT32_MAX) return E_OUTOFMEMORY;
    if (!spanTriangles(sites)) return S_OK;
    double farthest = 0;
    for (const Site& site : sites) farthest = std::max({farthest, std::abs(site.x), std::abs(site.y)});
    // A power of two changes only the exponents, so scaling does not round. The largest coordinate
    // ends up between 2^17 and 2^18: 0.01 has the exponent -7, is multiplied by 2^24 and becomes
    // about 167772. It cannot be 0 here, since the sites span triangles.
    scale = std::ldexp(1, 17 - std::ilogb(farthest));
    std::vector<double> x(sites.size()), y(sites.size());
    for (size_t i = 0; i < sites.size(); ++i) {
        x[i] = sites[i].x * scale;
        y[i] = sites[i].y * scale;
    }
    GdalErrors errors;
    triangles.reset(GDALTriangulationCreateDelaunay(int(x.size()), x.data(), y.data()));
    // GDAL needs these coefficients both for finding facets and for the weights in HeightIn.
    return triangles && GDALTriangulationComputeBarycentricCoefficients(triangles.get(), x.data(), y.data()) ? S_OK : E_FAIL;
}

int Triangles::find(int start, double x, double y) {
    const bool inside = triangles && GDALTriangulationFindFacetDirected(triangles.get(), start, x * scale, y * scale, &last);
    // A failed search can leave -1 here, which would be no valid start for the next one.
    last = std::max(last, 0);
    return inside ? last : -1;
}

// The triangle must be an index that At returned, not -1. Weights of 0.5, 0.25 and 0.25 with
// heights of 10, 20 and 30 give 17.5.
float Triangles::HeightIn(int triangle, double x, double y) const {
    double weights[3], height = 0;
    GDALTriangulationComputeBarycentricCoordinates(triangles.get(), triangle, x * scale, y * scale, &weights[0], &weights[1], &weights[2]);
    for (int corner = 0; corner < 3; ++corner)
        height += weights[corner] * double(sites[size_t(triangles->pasFacets[triangle].anVertexIdx[corner])].z);
    return float(height);
}

Triangles::Circle Triangles::circleOf(int triangle) const {
    const int* corners = triangles->pasFacets[triangle].anVertexIdx;
    const Site &a = sites[size_t(corners[0])], &b = sites[size_t(corners[1])], &c = sites[size_t(corners[2])];
    const double bx = b.x - a.x, by = b.y - a.y, cx = c.x - a.x, cy = c.y - a.y;
    // Four times the signed area; its sign cancels out in the divisions. For corners (0, 0), (4,
    // 0) and (0, 2) it is 16, and the centre is (2, 1).
    const double area = 2 * (bx * cy - by * cx), bb = bx * bx + by * by, cc = cx * cx + cy * cy;
    const double x = (cy * bb - by * cc) / area, y = (bx * cc - cx * bb) / area;
    return {a.x + x, a.y + y, std::hypot(x, y)};
}

bool Triangles::Circle::LiesIn(const WKSEnvelope& box) const {
    return x - radius >= box.xmin && x + radius <= box.xmax && y - radius >= box.ymin && y + radius <= box.ymax;
}

std::vector<bool> Triangles::AroundGaps(const WKSEnvelope& box) {
    std::vector<bool> isNeeded(sites.size(), !triangles);
    for (int i = 0; triangles && i < triangles->nFacets; ++i) {
        const GDALTriFacet& triangle = triangles->pasFacets[i];
        const Circle circle = circleOf(i);
        // A negative neighbour means an edge on the hull. Sites there, and those whose Voronoi
        // cell has a corner outside the triangles, can be nearest to positions outside. The search
        // starts at the triangle itself because its centre is usually close.
        const bool atRim = std::ranges::any_of(triangle.anNeighborIdx, [](int neighbour) { return neighbour < 0; });
        // The corners of a site's Voronoi cell are the centres of the circumcircles around it.
        if (atRim || !circle.LiesIn(box) || find(i, circle.x, circle.y) < 0)
            for (const int corner : triangle.anVertexIdx) isNeeded[size_t(corner)] = true;
    }
    return isNeeded;
}

}
