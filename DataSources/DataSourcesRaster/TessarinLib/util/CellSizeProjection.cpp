#include "util/CellSizeProjection.h"
#include <cmath>
#include <numbers>
#include "frame/ScopedHelpers.h"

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
    if (const auto measured = query<IArea>(shape)) measured->get_Area(&area);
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
    double projected = 0;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeometry> part;
        parts->get_Geometry(i, &part);
        projected += areaOf(part.get());
    }
    return projected > 0 ? scaleBy(std::sqrt(projected / area), cellX, cellY) : S_FALSE;
}

HRESULT meanNeighbourDistance(IEnvelope* area, ISpatialReference* from, ISpatialReference* to, double& cellX, double& cellY) {
    ComPtr<IPoint> centre;
    double x = 0, y = 0;
    if (const auto measured = query<IArea>(area)) measured->get_Centroid(&centre);
    if (!centre) return E_FAIL;
    centre->QueryCoords(&x, &y);
    WKSPoint points[5]{{x, y}, {x - cellX, y}, {x + cellX, y}, {x, y + cellY}, {x, y - cellY}};
    const auto projector = createObject<IPointProjector>(CLSID_PointProjector);
    if (!projector) return E_FAIL;
    int32_t projected = 0;
    RETURN_IF_FAILED(projector->Project(5, points, from, to, &projected, norvTransformForward, nullptr, 4, VARIANT_FALSE));
    if (projected < 5) return E_FAIL;
    double sum = 0;
    for (int i = 1; i < 5; i += 2) {  // a neighbour at the other edge of the map counts like the one across
        const double before = points[i].Distance(points[0]), after = points[i + 1].Distance(points[0]);
        const double nearer = std::min(before, after);
        sum += std::max(before, after) > 100 * nearer ? 2 * nearer : before + after;
    }
    cellX = cellY = sum / 4;
    return S_OK;
}

HRESULT scaleByRectangle(IEnvelope* area, ISpatialReference* from, ISpatialReference* to, double& cellX, double& cellY) {
    const auto shape = createObject<IRectangleShape>(CLSID_Polygon);
    const auto polygon = query<IDatumProjection2>(shape);
    const auto geometry = query<IGeometry>(shape);
    if (!geometry || !polygon) return E_FAIL;
    geometry->putref_SpatialReference(from);
    shape->SetRectangle(area);
    double tolerance = 0;
    const bool unset = SUCCEEDED(to->get_XYTolerance(&tolerance)) && std::isnan(tolerance);
    if (unset) to->SetDefaultXYTolerance();
    const HRESULT hr = polygon->ProjectFlagged(to, norvProjectDensified);
    if (unset) to->put_XYTolerance(tolerance);
    RETURN_IF_FAILED(hr);
    VARIANT_BOOL empty = VARIANT_TRUE;
    geometry->get_IsEmpty(&empty);
    const double projected = areaOf(shape.get()), original = areaOf(area);
    if (empty || projected == 0 || original == 0) return E_FAIL;
    cellX = cellY = std::sqrt(projected / original) * cellX;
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
    if (int32_t(method) == 1) return ProjectCellSize(extent, to, cellX, cellY);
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
    return int32_t(method) == 3 ? meanNeighbourDistance(area.get(), from.get(), to, cellX, cellY)
                                : scaleByRectangle(area.get(), from.get(), to, cellX, cellY);
}

}
