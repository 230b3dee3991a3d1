#include "util/CellSizeProjection.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include "frame/ScopedHelpers.h"
#include "util/GeometryTransforms.h"

inline namespace tessarin {

namespace {

constexpr double metersPerDegree = 111319.49079327357;  // along the equator

double metersPerUnit(IProjectedCoordinateSystem* projected) {
    ComPtr<IUnit> unit;
    double factor = 1;
    if (projected) projected->get_CoordinateUnit(&unit);
    if (const auto linear = query<ILinearUnit>(unit)) linear->get_MetersPerUnit(&factor);
    return factor;
}

double radiansPerUnit(IGeographicCoordinateSystem* geographic) {
    ComPtr<IUnit> unit;
    double factor = std::numbers::pi / 180;
    geographic->get_CoordinateUnit(&unit);
    if (const auto angular = query<IAngularUnit>(unit)) angular->get_RadiansPerUnit(&factor);
    return factor;
}

double areaOf(IUnknown* shape) {
    double area = 0;
    if (const auto surface = query<IArea>(shape)) surface->get_Area(&area);
    return area;
}

HRESULT scaleBy(double factor, double& cellX, double& cellY) {
    cellX *= factor;
    cellY *= factor;
    return S_OK;
}

HRESULT scaleByArea(double& cellX, double& cellY, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent) {
    ComPtr<IEnvelope> copy;
    CloneAs<IEnvelope>(extent, &copy);
    const double area = areaOf(extent);
    if (!copy || !(area > 0)) return S_FALSE;
    copy->putref_SpatialReference(from);
    ComPtr<IGeometryCollection> parts;
    copy->ProjectOutline(0.0, 100, to, norvTransformForward, nullptr, &parts);
    int32_t count = 0;
    if (parts) parts->get_GeometryCount(&count);
    double projectedArea = 0;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeometry> part;
        parts->get_Geometry(i, &part);
        projectedArea += areaOf(part.get());
    }
    return projectedArea > 0 ? scaleBy(std::sqrt(projectedArea / area), cellX, cellY) : S_FALSE;
}

HRESULT meanNeighbourDistance(IEnvelope* area, ISpatialReference* from, ISpatialReference* to, double& cellX, double& cellY) {
    ComPtr<IPoint> centre;
    double x = 0, y = 0;
    if (const auto surface = query<IArea>(area)) surface->get_Centroid(&centre);
    if (!centre) return E_FAIL;
    centre->QueryCoords(&x, &y);
    WKSPoint points[5]{{x, y}, {x - cellX, y}, {x + cellX, y}, {x, y + cellY}, {x, y - cellY}};
    const auto projector = createObject<IPointProjector>(CLSID_PointProjector);
    if (!projector) return E_FAIL;
    int32_t projectedCount = 0;
    RETURN_IF_FAILED(projector->Project(5, points, from, to, &projectedCount, norvTransformForward, nullptr, 4, VARIANT_FALSE));
    if (projectedCount < 5) return E_FAIL;
    double sum = 0;
    for (int i = 1; i < 5; i += 2) {  // a neighbour at the other edge of the map is assumed to be as near as the opposite one
        const double distance1 = points[i].Distance(points[0]), distance2 = points[i + 1].Distance(points[0]);
        const double nearer = std::min(distance1, distance2);
        sum += std::max(distance1, distance2) > 100 * nearer ? 2 * nearer : distance1 + distance2;
    }
    cellX = cellY = sum / 4;
    return S_OK;
}

constexpr int32_t squares = 100;  // along each side of an area

// The corners of the squares in the target, clamped to its horizon.
HRESULT projectCorners(const WKSEnvelope& box, ISpatialReference* from, ISpatialReference* to, std::vector<WKSPoint>& corners) {
    const auto projector = createObject<IPointProjector>(CLSID_PointProjector);
    ComPtr<IEnvelope> horizon;
    WKSEnvelope horizonBox;
    if (!projector) return E_FAIL;
    RETURN_IF_FAILED(GetHorizon(to, &horizon));
    RETURN_IF_FAILED(horizon->QueryWKSEnvelope(&horizonBox));
    for (int32_t j = 0; j <= squares; ++j)
        for (int32_t i = 0; i <= squares; ++i)
            corners.push_back({std::lerp(box.xmin, box.xmax, double(i) / squares), std::lerp(box.ymin, box.ymax, double(j) / squares)});
    RETURN_IF_FAILED(projector->Project(int32_t(corners.size()), corners.data(), from, to, nullptr, norvTransformForward, nullptr, 4,
                                        VARIANT_FALSE));
    for (WKSPoint& corner : corners)
        corner = {std::clamp(corner.x, horizonBox.xmin, horizonBox.xmax), std::clamp(corner.y, horizonBox.ymin, horizonBox.ymax)};
    return S_OK;
}

// The area is divided into squares, since the edge of the world would cut off parts of its outline. Squares that the target tears apart
// have the opposite orientation and are ignored; squares that it does not show have no area.
HRESULT scaleBySquares(IEnvelope* area, ISpatialReference* from, ISpatialReference* to, double& cellX, double& cellY) {
    WKSEnvelope box;
    std::vector<WKSPoint> corners;
    RETURN_IF_FAILED(area->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(projectCorners(box, from, to, corners));
    struct { double area = 0; int32_t count = 0; } intact, torn;
    for (size_t i = 0; i + squares + 2 < corners.size(); ++i) {
        if (i % (squares + 1) == squares) continue;  // the last corner of a row
        const WKSPoint *lower = &corners[i], *upper = lower + squares + 1;
        const double twice = (upper[1].x - lower[0].x) * (upper[0].y - lower[1].y) - (upper[0].x - lower[1].x) * (upper[1].y - lower[0].y);
        if (!std::isfinite(twice) || twice == 0) continue;
        auto& sums = twice > 0 ? intact : torn;
        sums.area += std::fabs(twice) / 2;
        ++sums.count;
    }
    if (torn.count > intact.count) std::swap(intact, torn);  // the target's coordinates increase southwards or westwards
    const double sourceArea = areaOf(area) * (1 - double(torn.count) / (squares * squares));
    if (!(intact.area > 0) || !(sourceArea > 0)) return E_FAIL;
    cellX = cellY = std::sqrt(intact.area / sourceArea) * cellX;
    return S_OK;
}

}

HRESULT ProjectCellSize(double& cellX, double& cellY, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent) {
    const auto fromProjected = query<IProjectedCoordinateSystem>(from), toProjected = query<IProjectedCoordinateSystem>(to);
    const auto fromGeographic = query<IGeographicCoordinateSystem>(from), toGeographic = query<IGeographicCoordinateSystem>(to);
    if (fromProjected && toProjected) return scaleBy(metersPerUnit(fromProjected.get()) / metersPerUnit(toProjected.get()), cellX, cellY);
    if (fromGeographic && toGeographic)
        return scaleBy(radiansPerUnit(fromGeographic.get()) / radiansPerUnit(toGeographic.get()), cellX, cellY);
    if (extent) return scaleByArea(cellX, cellY, from, to, extent);
    if (fromGeographic)
        return scaleBy(radiansPerUnit(fromGeographic.get()) / std::numbers::pi * 180 * metersPerDegree / metersPerUnit(toProjected.get()),
                       cellX, cellY);
    if (toGeographic)
        return scaleBy(0.017453292519943295 / radiansPerUnit(toGeographic.get()) / metersPerDegree * metersPerUnit(fromProjected.get()),
                       cellX, cellY);
    return S_OK;
}

HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& cellX, double& cellY) {
    if (!extent || !to) return E_FAIL;
    ComPtr<ISpatialReference> from;
    extent->get_SpatialReference(&from);
    return ProjectCellSize(cellX, cellY, from.get(), to, extent);
}

HRESULT ProjectCellSize2(norvRasterCellSizeProjectionEnum method, IEnvelope* extent, ISpatialReference* to, double& cellX, double& cellY) {
    if (method == norvCellSizeByCoordinateSystem) return ProjectCellSize(extent, to, cellX, cellY);
    if (!extent || !to) return E_INVALIDARG;
    VARIANT_BOOL empty = VARIANT_TRUE;
    extent->get_IsEmpty(&empty);
    if (empty) return E_FAIL;
    ComPtr<IEnvelope> area;
    RETURN_IF_FAILED(CloneAs<IEnvelope>(extent, &area));
    const RasterUtil::HVTransformHelper allowHeights(true);
    ComPtr<ISpatialReference> from;
    area->get_SpatialReference(&from);
    double width = 0, height = 0;
    area->get_Width(&width);
    area->get_Height(&height);
    if (width == 0 || height == 0) area->Expand(width == 0 ? cellX / 2 : 0, height == 0 ? cellY / 2 : 0, VARIANT_FALSE);  // one cell
    return method == norvCellSizeByCentrePoint ? meanNeighbourDistance(area.get(), from.get(), to, cellX, cellY)
                                               : scaleBySquares(area.get(), from.get(), to, cellX, cellY);
}

}
