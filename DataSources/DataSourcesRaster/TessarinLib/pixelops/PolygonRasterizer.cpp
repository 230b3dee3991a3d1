#include "pixelops/PolygonRasterizer.h"
#include <cmath>
#include <limits>

inline namespace tessarin {

namespace {

int32_t toColumn(double value) { return saturated<int32_t>(std::floor(value)); }

}

void Run::Init(double newX0, double newX1, double newY, int32_t newCol0, int32_t newCol1, int32_t newRow, int32_t newId) {
    *this = {newX0, newX1, newY, newCol0, newCol1, newRow, newId};
}

PolygonRasterizer::PolygonRasterizer(const PolygonRasterizer& other) : edges(other.edges) {}

PolygonRasterizer& PolygonRasterizer::operator=(const PolygonRasterizer& other) {
    edges = other.edges;
    active.clear();
    upcoming = edges.size();  // nothing to scan before the next Init
    crossing = 0;
    return *this;
}

void PolygonRasterizer::addEdge(double x1, double y1, double x2, double y2, int32_t id) {
    if (!std::isfinite(x1 + y1 + x2 + y2)) return;
    if (y1 < y2) std::swap(x1, x2), std::swap(y1, y2);
    edges.push_back({x1, y1, x2, y2, y1 > y2 ? (x1 - x2) / (y1 - y2) : 0, id, x1});
}

HRESULT PolygonRasterizer::Add(int32_t pointCount, const WKSPoint* points, int32_t id) {
    if (!points) return E_INVALIDARG;
    for (int32_t i = 0; i + 1 < pointCount; ++i) addEdge(points[i].x, points[i].y, points[i + 1].x, points[i + 1].y, id);
    if (pointCount < 2) return S_OK;
    const WKSPoint &first = points[0], &last = points[pointCount - 1];
    if (first.x != last.x || first.y != last.y) addEdge(last.x, last.y, first.x, first.y, id);
    return S_OK;
}

HRESULT PolygonRasterizer::Add(ISegmentCollection* segments, int32_t id) {
    if (!segments) return E_INVALIDARG;
    ComPtr<IPoint> start = makePoint(0, 0), end = makePoint(0, 0);
    if (!start || !end) return E_OUTOFMEMORY;
    int32_t count = 0;
    RETURN_IF_FAILED(segments->get_SegmentCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<ISegment> segment;
        RETURN_IF_FAILED(segments->get_Segment(i, &segment));
        RETURN_IF_FAILED(segment->QueryStart(start.get()));
        RETURN_IF_FAILED(segment->QueryEnd(end.get()));
        double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
        start->QueryCoords(&x1, &y1);
        end->QueryCoords(&x2, &y2);
        addEdge(x1, y1, x2, y2, id);
    }
    return S_OK;
}

HRESULT PolygonRasterizer::RasterizeDomain(IGeometry* geometry, PolygonRasterizer* rasterizer) {
    const auto segments = query<ISegmentCollection>(geometry);
    if (!segments || !rasterizer) return E_INVALIDARG;
    const auto parts = query<IGeometryCollection>(geometry);
    int32_t count = 0, pointCount = 0;
    if (!parts || !query<IPolygon>(geometry)) return rasterizer->Add(segments.get(), 1);
    RETURN_IF_FAILED(parts->get_GeometryCount(&count));
    std::vector<WKSPoint> points;
    for (int32_t i = 0; i < count; ++i) {  // ring by ring: finding a segment by its index starts from the first ring each time
        ComPtr<IGeometry> ring;
        RETURN_IF_FAILED(parts->get_Geometry(i, &ring));
        const auto vertices = query<IPointCollection>(ring);
        if (!vertices) return E_INVALIDARG;
        RETURN_IF_FAILED(vertices->get_PointCount(&pointCount));
        points.resize(size_t(std::max(pointCount, 0)));
        if (points.empty()) continue;
        RETURN_IF_FAILED(vertices->QueryPoints(0, pointCount, points.data()));
        RETURN_IF_FAILED(rasterizer->Add(pointCount, points.data(), 1));
    }
    return S_OK;
}

HRESULT PolygonRasterizer::Init(double newCellWidth, double newCellHeight, IEnvelope* extent, double yTop, double yBottom) {
    if (edges.size() < 3) return E_PENDING;
    double xmin = 0, ymin = 0, xmax = 0, ymax = 0;
    if (!extent || !(newCellWidth > 0) || !(newCellHeight > 0)) return E_INVALIDARG;
    RETURN_IF_FAILED(extent->QueryCoords(&xmin, &ymin, &xmax, &ymax));
    cellWidth = newCellWidth;
    cellHeight = newCellHeight;
    originX = xmin;
    gridTop = ymax;
    if (yTop < yBottom) yTop = ymax, yBottom = ymin;
    stopY = yBottom;
    const auto isAbove = [](const Edge& a, const Edge& b) { return a.yTop != b.yTop ? a.yTop > b.yTop : a.xTop < b.xTop; };
    // The edges stay sorted for further grids.
    if (!std::is_sorted(edges.begin(), edges.end(), isAbove)) std::sort(edges.begin(), edges.end(), isAbove);
    row = toColumn((gridTop - std::min(yTop, edges[0].yTop + cellHeight)) / cellHeight + 0.5);  // the top may lie on a centre line
    active.clear();
    upcoming = 0;
    advance();
    return S_OK;
}

// An edge belongs to the centre lines above its lower end, up to and including its upper end: so a vertex on a line counts once where the
// outline passes through.
bool PolygonRasterizer::advance() {
    scanY = gridTop - (row + 0.5) * cellHeight;
    crossing = 0;
    if (!(scanY > stopY)) {
        active.clear();
        return false;
    }
    std::erase_if(active, [this](const Edge& edge) { return edge.yBottom >= scanY; });
    const size_t oldCount = active.size();
    for (; upcoming < edges.size() && edges[upcoming].yTop >= scanY; ++upcoming)
        if (edges[upcoming].yBottom < scanY) active.push_back(edges[upcoming]);
    for (Edge& edge : active) edge.x = edge.xTop + (scanY - edge.yTop) * edge.slope;
    if (active.size() > oldCount + 8) std::sort(active.begin(), active.end(), [](const Edge& a, const Edge& b) { return a.x < b.x; });
    for (size_t i = 1; i < active.size(); ++i) {  // insertion sort, since the edges are nearly in order after the row above
        if (active[i - 1].x <= active[i].x) continue;
        const Edge edge = active[i];
        size_t at = i;
        for (; at > 0 && active[at - 1].x > edge.x; --at) active[at] = active[at - 1];
        active[at] = edge;
    }
    return !active.empty() || upcoming < edges.size();
}

HRESULT PolygonRasterizer::Next(Run* run) {
    if (edges.size() < 3) return E_PENDING;
    if (!run) return E_POINTER;
    while (crossing + 1 >= active.size()) {
        if (active.empty() && upcoming >= edges.size()) return S_FALSE;
        if (row == std::numeric_limits<int32_t>::max()) return S_FALSE;
        ++row;
        if (!advance()) return S_FALSE;
    }
    const Edge &left = active[crossing], &right = active[crossing + 1];
    crossing += 2;
    // The last column whose centre is not beyond x, rounded in the same way for the areas on both sides.
    const auto lastBefore = [this](double x) { return std::floor((x - originX) / cellWidth - 0.5); };
    run->Init(left.x, right.x, scanY, toColumn(lastBefore(left.x) + 1), toColumn(lastBefore(right.x)), row, left.id);
    return S_OK;
}

HRESULT PolygonRasterizer::Next(int32_t* count, Run* runs) {
    if (!count || !runs) return E_POINTER;
    int32_t runCount = 0;
    while (runCount < *count && Next(&runs[runCount]) == S_OK) ++runCount;
    *count = runCount;
    return S_OK;
}

}
