/*
 * Changes coordinates by spatial reference, by the arithmetic of a north-up grid or by a geodata
 * transform, and derives transforms and map scales from datasets and references. TransformPoint
 * and Transform share NorthUpGrid, which holds the formulas for both directions, so a change there
 * affects single points and whole shapes alike. The Project overloads and the grid transforms
 * write into the geometry they are given, whereas Covered measures a clone. Nothing is kept
 * between calls. S_FALSE is a success code in COM, so callers that test with FAILED alone do not
 * notice a geometry that was left out.
 */
#include "util/GeometryTransforms.h"
#include <numbers>

inline namespace tessarin {

namespace {

// Converts between rows and columns of a north-up grid and map coordinates. Forward returns the centre of the cell.
struct NorthUpGrid {
    double x0, y0, cellWidth, cellHeight;
    norvTransformDirection direction;

    // Reverse divides by both sizes, so neither may be zero. Forward only multiplies, and a zero
    // cellHeight then puts all rows at y0.
    bool isUsable() const { return cellWidth != 0 && (cellHeight != 0 || direction == norvTransformForward); }
    // The half cell lies between the corner (x0, y0) and the centre of cell (0, 0). With x0 = 100,
    // y0 = 200 and cells of 10, forward takes (0, 0) to (105, 195), and reverse takes that back to
    // (0, 0). Y is subtracted because rows increase downwards.
    WKSPoint moved(const WKSPoint& point) const {
        if (direction == norvTransformForward) return {(point.x + 0.5) * cellWidth + x0, y0 - (point.y + 0.5) * cellHeight};
        return {(point.x - x0) / cellWidth - 0.5, (y0 - point.y) / cellHeight - 0.5};
    }
    // Reads all points at once, moves them in memory and writes them back in one call, so a failed
    // read leaves the part as it was. S_FALSE means that the part offers no point collection.
    HRESULT move(IUnknown* part) const {
        const auto points = query<IPointCollection>(part);
        if (!points) return S_FALSE;
        int32_t count = 0;
        RETURN_IF_FAILED(points->get_PointCount(&count));
        std::vector<WKSPoint> positions(size_t(count), WKSPoint{});
        RETURN_IF_FAILED(points->QueryPoints(0, count, positions.data()));
        for (WKSPoint& position : positions) position = moved(position);
        return points->SetPoints(count, positions.data());
    }
};

// Null if the geometry is null or hands out no reference; a failed call is not told apart from
// that.
ComPtr<ISpatialReference> referenceOf(IGeometry* geometry) {
    ComPtr<ISpatialReference> reference;
    if (geometry) geometry->get_SpatialReference(&reference);
    return reference;
}

// Stays 0 if the geometry offers no IArea, which Covered then treats like an extent without area.
double areaOf(IGeometry* geometry) {
    double area = 0;
    if (const auto surface = query<IArea>(geometry)) surface->get_Area(&area);
    return area;
}

}

// Tries the shape-preserving projector first. An ordinary projection of a clone takes over if the
// geometry has 50 segments or more, if the projector cannot be created, or if Define or Project
// returns anything but S_OK.
HRESULT ShapePreservingProject(IGeometry* geometry, ISpatialReference* target, IGeometry** result) {
    if (!geometry) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    int32_t segments = 0;
    // A geometry without ISegmentCollection keeps the count 0 and therefore also goes to the
    // projector.
    if (const auto edges = query<ISegmentCollection>(geometry)) edges->get_SegmentCount(&segments);
    if (segments < 50)  // a shape with many edges follows its true course by itself
        if (const auto projector = createObject<IShapePreservingProjector>(CLSID_ShapePreservingProjector)) {
            ComPtr<IGeometry> shape;
            if (projector->Define(referenceOf(geometry).get(), target) == S_OK && projector->Project(geometry, nullptr, &shape) == S_OK)
                return shape.copyTo(result);
        }
    ComPtr<IGeometry> copy;
    RETURN_IF_FAILED(CloneAs(geometry, &copy));
    const HRESULT status = copy->Project(target);
    *result = copy.detach();
    return status;
}

// Starts from the horizon of a geographic or projected system; a reference that offers neither
// interface gets its plain XY domain.
HRESULT GetHorizon(ISpatialReference* reference, IEnvelope** horizon) {
    RETURN_IF_FAILED(answer(nullptr, horizon));
    if (!reference) return E_INVALIDARG;
    WKSEnvelope usableArea, domain;
    reference->QueryXYDomain(&domain.xmin, &domain.xmax, &domain.ymin, &domain.ymax);
    if (const auto geographic = query<IGeographicHorizon>(reference)) geographic->QueryHorizon(&usableArea);
    else if (const auto projected = query<IProjectedHorizon>(reference)) projected->QueryHorizon(&usableArea);
    else usableArea = domain;
    // An empty domain sets no limit here, since intersecting with it would leave nothing of the
    // horizon.
    if (!domain.IsEmpty()) usableArea.Intersect(domain);
    *horizon = makeEnvelope(usableArea.xmin, usableArea.ymin, usableArea.xmax, usableArea.ymax, reference).detach();
    return *horizon ? S_OK : E_FAIL;
}

namespace RasterUtil {

// If the target is an image coordinate system, its own Transform does the whole job. If the
// geometry is in image coordinates now, it is taken out of them first and then projected the
// ordinary way. The other overload differs in argument order and in its return codes, so swapping
// the arguments still compiles but changes the behaviour.
HRESULT Project(ISpatialReference* target, IGeometry* geometry) {
    if (!geometry) return E_INVALIDARG;
    if (const auto image = query<IImageCoordinateSystem>(target)) return image->Transform(0, geometry);
    if (const auto image = query<IImageCoordinateSystem>(referenceOf(geometry))) RETURN_IF_FAILED(image->Transform(1, geometry));
    return geometry->Project(target);
}

// A failed projection becomes S_FALSE, while failures of the later checks are returned as errors.
// The geometry is changed in place even when the answer is S_FALSE because of its shape, so a
// caller who needs the original must clone it first.
HRESULT Project(IGeometry* geometry, ISpatialReference* target) {
    if (!geometry || !target) return E_INVALIDARG;
    if (FAILED(geometry->Project(target))) return S_FALSE;
    VARIANT_BOOL isEmpty = VARIANT_FALSE, isSimple = VARIANT_FALSE;
    RETURN_IF_FAILED(geometry->get_IsEmpty(&isEmpty));
    if (isEmpty) return S_FALSE;
    const auto topology = query<IGeometryTopology>(geometry);
    if (!topology) return S_OK;  // points and lines cannot cross themselves in a way that matters
    // A false answer can also mean that nobody has checked yet, so Simplify runs and the question
    // is asked again.
    RETURN_IF_FAILED(topology->get_IsKnownSimple(&isSimple));
    if (!isSimple) {
        RETURN_IF_FAILED(topology->Simplify());
        RETURN_IF_FAILED(topology->get_IsKnownSimple(&isSimple));
    }
    return isSimple ? S_OK : S_FALSE;
}

HRESULT TransformPoint(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction, IPoint* point) {
    const NorthUpGrid grid{x0, y0, cellWidth, cellHeight, direction};
    WKSPoint position;
    if (!grid.isUsable() || !point) return S_FALSE;
    RETURN_IF_FAILED(point->QueryCoords(&position.x, &position.y));
    position = grid.moved(position);
    return point->PutCoords(position.x, position.y);
}

// Points go to TransformPoint, geometry collections are moved part by part, and other shapes are
// moved as one list of points. A type outside the range from multipoint to polygon is left
// unchanged.
HRESULT Transform(double x0, double y0, double cellWidth, double cellHeight, norvTransformDirection direction, IGeometry* geometry) {
    const NorthUpGrid grid{x0, y0, cellWidth, cellHeight, direction};
    norvGeometryType type{};
    if (!grid.isUsable() || !geometry || FAILED(geometry->get_GeometryType(&type))) return S_FALSE;
    if (type == norvGeometryPoint) return TransformPoint(x0, y0, cellWidth, cellHeight, direction, query<IPoint>(geometry).get());
    if (type < norvGeometryMultipoint || type > norvGeometryPolygon) return S_FALSE;
    const auto parts = query<IGeometryCollection>(geometry);
    if (!parts) return grid.move(geometry);
    int32_t count = 0;
    RETURN_IF_FAILED(parts->get_GeometryCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeometry> part;
        RETURN_IF_FAILED(parts->get_Geometry(i, &part));
        // Ends at the first part that does not return S_OK. The parts before it have been moved by
        // then, so the geometry can hold old and new coordinates side by side.
        if (const HRESULT status = grid.move(part.get()); status != S_OK) return status;
    }
    return S_OK;
}

// Tests a single point, not the outlines. A missing object or a failed step also gives false, so
// false does not prove that the centre lies inside.
bool CrossesAntimeridian(IEnvelope* first, IEnvelope* second, IGeodataXform* xform) {
    const auto area = query<IArea>(first);
    const auto mapExtent = query<IRelationalTest>(second);
    ComPtr<IPoint> centre;
    if (!area || !mapExtent || !xform || FAILED(area->get_Centroid(&centre)) || !centre) return false;
    WKSPoint position{};
    if (FAILED(centre->QueryCoords(&position.x, &position.y)) || FAILED(xform->Transform(norvTransformForward, 1, &position))) return false;
    const auto mapPoint = makePoint(position.x, position.y);
    VARIANT_BOOL isInside = VARIANT_FALSE;
    return mapPoint && SUCCEEDED(mapExtent->Contains(mapPoint.get(), &isInside)) && !isInside;
}

bool Covered(IGeoDataset* first, IGeoDataset* second, double fraction) {
    ComPtr<IEnvelope> extent, cover, copy;
    if (!first || !second || FAILED(first->get_Extent(&extent)) || FAILED(second->get_Extent(&cover)) || !extent || !cover) return false;
    // Both areas have to be measured in the same reference, that of the second dataset. The clone
    // keeps the extent of the first dataset unprojected.
    if (FAILED(CloneAs(extent.get(), &copy)) || FAILED(copy->Project(referenceOf(cover.get()).get()))) return false;
    const double area = areaOf(copy.get());
    // An extent without area counts as covered, which also keeps the division below from dividing
    // by zero. The negated comparison catches NaN too.
    if (!(area > 0)) return true;
    return SUCCEEDED(copy->Intersect(cover.get())) && areaOf(copy.get()) / area >= fraction;
}

// The length of an inch is divided by the size of one map unit and then by the scale, which must
// not be zero. For a unit of 0.3048 m and a scale of 1200 this gives 0.0254 / 0.3048 / 1200, about
// 0.0000694.
HRESULT ScaleToMapConversion(ISpatialReference* reference, double scale, double* conversion) {
    if (!conversion) return E_POINTER;
    ComPtr<IUnit> unit;
    if (const auto projected = query<IProjectedCoordinateSystem>(reference)) {
        // Holds if the system supplies no linear unit: map units then count as metres.
        double metres = 1;
        projected->get_CoordinateUnit(&unit);
        if (const auto linear = query<ILinearUnit>(unit)) linear->get_MetersPerUnit(&metres);
        *conversion = ConvertUnits(1, norvInches, norvMeters) / metres / scale;
    } else if (const auto geographic = query<IGeographicCoordinateSystem>(reference)) {
        // One degree, unless the system supplies its own unit. Multiplied by 57.29577951308232 it
        // becomes the unit's size in degrees: 1 for degrees, 0.9 for gradians.
        double radians = std::numbers::pi / 180;
        geographic->get_CoordinateUnit(&unit);
        if (const auto angular = query<IAngularUnit>(unit)) angular->get_RadiansPerUnit(&radians);
        *conversion = ConvertUnits(1, norvInches, norvDecimalDegrees) / (radians * 57.29577951308232) / scale;
    } else {
        WKSEnvelope domain;
        if (reference) reference->QueryXYDomain(&domain.xmin, &domain.xmax, &domain.ymin, &domain.ymax);
        // With no known kind of system, the domain decides: -180 to 180 by -90 to 90 passes as
        // degrees, while an xmax of 1000 means metres.
        const bool looksLikeDegrees = domain.xmin >= -360 && domain.xmax <= 360 && domain.xmax - domain.xmin <= 360 && domain.ymin >= -90
                                      && domain.ymax <= 90;
        *conversion = ConvertUnits(1, norvInches, looksLikeDegrees ? norvDecimalDegrees : norvMeters) / scale;
    }
    return S_OK;
}

// Fits a polynomial to the four corners of the extent and wraps it in a transformation xform. Map
// corners are the source and pixel corners the target, which sets the forward direction.
HRESULT ComputePixelXform(IRasterDataset* dataset, IGeodataXform** xform) {
    RETURN_IF_FAILED(answer(nullptr, xform));
    ComPtr<IRasterInfo> info;
    if (const auto source = query<IRawBlocks>(dataset)) source->get_RasterInfo(&info);
    if (!info) return E_INVALIDARG;
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(info->get_Extent(&extent));
    if (!extent) return E_INVALIDARG;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(info->get_Columns(&columns));
    RETURN_IF_FAILED(info->get_Rows(&rows));
    // Both lists begin at the upper left corner and run clockwise. Corners are paired by position,
    // so the two orders must stay the same.
    const WKSPoint mapCorners[]{{box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmax, box.ymin}, {box.xmin, box.ymin}};
    // Whole numbers are pixel centres, so the outer edges lie half a pixel further out: 100
    // columns reach from -0.5 to 99.5.
    const WKSPoint pixelCorners[]{{-0.5, -0.5}, {columns - 0.5, -0.5}, {columns - 0.5, rows - 0.5}, {-0.5, rows - 0.5}};
    const auto source = createObject<IPointCollection>(CLSID_Multipoint), target = createObject<IPointCollection>(CLSID_Multipoint);
    const auto polynomial = createObject<IPolynomialXform>(CLSID_PolynomialXform);
    const auto container = createObject<ITransformationXform>(CLSID_TransformationXform);
    if (!source || !target || !polynomial || !container) return E_FAIL;
    RETURN_IF_FAILED(source->SetPoints(4, mapCorners));
    RETURN_IF_FAILED(target->SetPoints(4, pixelCorners));
    RETURN_IF_FAILED(polynomial->DefineFromControlPoints(source.get(), target.get(), 1));
    RETURN_IF_FAILED(container->putref_Transformation(query<ITransformation>(polynomial).get()));
    return query<IGeodataXform>(container).copyTo(xform);
}

// Leaves the work to IRasterPrivate where the raster has it. Otherwise an identity transform
// replaces the old one, with the native reference and extent of the dataset behind the raster.
HRESULT RemoveGeodataXform(IRaster* raster, IGeodataXform** removed) {
    const auto raster2 = query<IRaster2>(raster);
    if (!raster2) return E_INVALIDARG;
    ComPtr<IGeodataXform> oldXform;
    RETURN_IF_FAILED(raster2->get_GeodataXform(&oldXform));
    if (!oldXform || query<IIdentityXform>(oldXform)) return S_OK;
    if (const auto rasterPrivate = query<IRasterPrivate>(raster)) {
        RETURN_IF_FAILED(rasterPrivate->RemoveGeodataXform());
        return removed ? oldXform.copyTo(removed) : S_OK;
    }
    ComPtr<IRasterDataset> dataset;
    raster2->get_RasterDataset(&dataset);
    // If the raster's own dataset offers no IGeoDataset2, the dataset of its first band is used
    // instead.
    auto geoDataset = query<IGeoDataset2>(dataset);
    if (!geoDataset) {
        ComPtr<IRasterBand> band;
        if (const auto bands = query<IRasterBandCollection>(raster)) bands->Item(0, &band);
        if (!band) return E_INVALIDARG;
        ComPtr<IRasterDataset> bandDataset;
        band->get_RasterDataset(&bandDataset);
        geoDataset = query<IGeoDataset2>(bandDataset);
    }
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    if (geoDataset) {
        geoDataset->get_NativeSpatialReference(&reference);
        geoDataset->get_NativeExtent(&extent);
    }
    // Everything needed is gathered before the raster is touched, so these failures leave it as it
    // was.
    if (!reference || !extent) return E_FAIL;
    const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform);
    const auto properties = query<IRasterProps>(raster);
    if (!identity || !properties) return E_FAIL;
    RETURN_IF_FAILED(identity->putref_SpatialReference(reference.get()));
    RETURN_IF_FAILED(raster2->put_GeodataXform(identity.get()));
    // The native extent belongs to the grid without a transform, so it follows once the identity
    // has replaced the old one.
    RETURN_IF_FAILED(properties->put_Extent(extent.get()));
    return removed ? oldXform.copyTo(removed) : S_OK;
}

// Pairs names and values by index, so arrays of different length are refused. The set is handed
// out after the last pair is in, and a failure on the way yields no half-filled set.
HRESULT ToPropertySet(IStringArray* names, IVariantArray* values, IPropertySet** properties) {
    int32_t count = 0, valueCount = 0;
    if (!names || !values || FAILED(names->get_Count(&count)) || FAILED(values->get_Count(&valueCount)) || count != valueCount)
        return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, properties));
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    if (!set) return E_FAIL;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        RETURN_IF_FAILED(values->get_Element(i, &value));
        RETURN_IF_FAILED(set->SetProperty(name, value));
    }
    return set.copyTo(properties);
}

}

}
