// Georeferencing: transform, spatial reference and extent. Bands, datasets and clones share a raster's transform, so every change is made
// on a copy.
#include <algorithm>
#include <cmath>
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

using namespace rasterobject;

HRESULT BasicRaster::get_SpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    RETURN_IF_FAILED(EvaluateSelf());
    return GetSpatialReference(reference);
}

HRESULT BasicRaster::GetSpatialReference(ISpatialReference** reference) { return FilteredRaster::get_SpatialReference(reference); }

HRESULT BasicRaster::get_Extent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    RETURN_IF_FAILED(EvaluateSelf());
    return GetExtent(result);
}

HRESULT BasicRaster::GetExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    return extent ? CloneAs(extent.get(), result) : E_UNEXPECTED;
}

// Transform

HRESULT BasicRaster::put_GeodataXform(IGeodataXform* xform) {
    if (xform) {
        if (xform != geodataXform.get()) EmptyDatasets();  // sub-rasters were given the old one
        geodataXform = xform;
        geodataXform->get_SpatialReference(&spatialReference);
        xformSet = true;
    }
    if (!geodataXform) geodataXform = makeIdentityXform();
    return Invalidate();
}

HRESULT BasicRaster::get_IgnoreXform(VARIANT_BOOL* ignore) { return answer(ignoreXform, ignore); }

HRESULT BasicRaster::put_IgnoreXform(VARIANT_BOOL ignore) {
    ComPtr<IClone> firstXform;
    for (int32_t i = 0; ignore && i < bands.Count(); ++i) {
        ComPtr<IGeodataXform> xform;
        if (auto geoDataset = query<IGeoDataset2>(bands[i])) geoDataset->get_GeodataXform(&xform);
        const auto comparable = query<IClone>(xform);
        if (i == 0) firstXform = comparable;
        if (i == 0 || !xform) continue;
        VARIANT_BOOL equal = VARIANT_FALSE;
        if (comparable && firstXform) comparable->IsEqual(firstXform.get(), &equal);
        if (equal != VARIANT_TRUE) return S_FALSE;
    }
    if (ignore != ignoreXform) EmptyDatasets();  // sub-rasters were created with the old setting
    ignoreXform = ignore;
    return S_OK;
}

HRESULT BasicRaster::IsProjection(IGeodataXform* xform) {
    if (!xform) return S_FALSE;
    VARIANT_BOOL identity = VARIANT_FALSE;
    if (SUCCEEDED(xform->get_IsIdentity(&identity)) && identity == VARIANT_TRUE) return S_OK;
    if (query<IProjectionXform>(xform)) {
        if (FindRasterDatasets() < 1) return S_FALSE;
        const auto dataset = query<IRasterDatasetImpl>(datasets[0]);
        ComPtr<ISpatialReference> target;
        xform->get_SpatialReference(&target);
        return dataset ? dataset->CanProject(target.get()) : S_FALSE;
    }
    const auto chain = query<IXformChain>(xform);
    if (!chain) return S_FALSE;
    int32_t count = 0;
    chain->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeodataXform> step;
        chain->get_Item(i, &step);
        if (IsProjection(step.get()) != S_OK) return S_FALSE;
    }
    return S_OK;
}

HRESULT BasicRaster::RemoveGeodataXform() {
    if (!geodataXform || isIdentity(geodataXform.get())) return S_FALSE;
    ComPtr<IEnvelope> image = copyOf(nativeExtent.get());
    ComPtr<ISpatialReference> reference;  // the image's own, if it has one: with the map's, pixels would be taken for metres or degrees
    if (image) image->get_SpatialReference(&reference);
    if (!reference) RETURN_IF_FAILED(HxCreateInstance(CLSID_UnknownCoordinateSystem, reference));

    // A raster that shows a part of the image, or all of it at a lower resolution, continues to do so. Any other gets the image's own
    // cells, whose number differs from that on the map.
    const bool hasNativeGrid = nativeXMin < nativeXMax && nativeYMin < nativeYMax && nativeCellWidth > 0 && nativeCellHeight > 0;
    const int32_t columns = hasNativeGrid ? saturated<int32_t>((nativeXMax - nativeXMin) / nativeCellWidth + 0.5) : width;
    const int32_t rows = hasNativeGrid ? saturated<int32_t>((nativeYMax - nativeYMin) / nativeCellHeight + 0.5) : height;
    const bool isSmaller = hasNativeGrid && extent && width > 0 && height > 0 && columns / width >= 2 && rows / height >= 2;
    if (isSmaller) {
        image = copyOf(extent.get());
        if (!image) return E_FAIL;
        RETURN_IF_FAILED(geodataXform->TransformExtent(norvTransformReverse, image.get()));
        double cellX = 0, cellY = 0;
        RETURN_IF_FAILED(MeanCellSize(&cellX, &cellY));
        geodataXform->TransformCellsize(norvTransformReverse, &cellX, &cellY, extent.get());
        if (std::fabs(1 - cellX / nativeCellWidth) < 0.25 && std::fabs(1 - cellY / nativeCellHeight) < 0.25) {
            cellX = nativeCellWidth;
            cellY = nativeCellHeight;
        }
        WKSEnvelope box = cornersOf(image.get());
        box.Intersect({nativeXMin, nativeYMin, nativeXMax, nativeYMax});
        if (!(cellX > 0) || !(cellY > 0) || box.IsEmpty()) return E_FAIL;
        const double x = (box.xmin + box.xmax) / 2, y = (box.ymin + box.ymax) / 2;
        const double halfWidth = width * cellX / 2, halfHeight = height * cellY / 2;
        image->PutCoords(x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight);
    }

    const ComPtr<IGeodataXform> identity = makeIdentityXform();
    if (!identity) return E_OUTOFMEMORY;
    identity->putref_SpatialReference(reference.get());
    RETURN_IF_FAILED(put_GeodataXform(identity.get()));
    if (image) {
        image->putref_SpatialReference(reference.get());  // image space is map space from now on
        put_Extent(image.get());
    }
    if (isSmaller || columns < 1 || rows < 1) return S_OK;
    RETURN_IF_FAILED(put_Width(columns));
    return put_Height(rows);
}

// Spatial reference

HRESULT BasicRaster::put_SpatialReference(ISpatialReference* reference) {
    if (!reference) return refuse(E_FAIL, L"No coordinate system was specified for the raster.");
    RETURN_IF_FAILED(EvaluateSelf());
    const HRESULT hr = PutSpatialReference(reference);
    if (hr == S_OK) xformSet = true;
    if (hr != E_INVALIDARG && hr != E_FAIL) return hr;
    BString name;
    reference->get_Name(&name);
    return refuse(hr, String().Format(L"The raster is outside the range of the coordinate system \"%s\".", name));
}

namespace {

ComPtr<IGeodataXform> copyOfXform(IGeodataXform* xform) {  // the transform itself when it cannot be cloned
    ComPtr<IGeodataXform> copy;
    CloneAs<IGeodataXform>(xform, &copy);
    return copy ? copy : ComPtr<IGeodataXform>(xform);
}

// A copy of the transform whose result is in `reference`: its last step is a projection, either the existing one or a new one.
HRESULT projectedTo(ISpatialReference* reference, IGeodataXform* xform, ComPtr<IGeodataXform>& result) {
    ComPtr<IGeodataXform> inner = xform;
    if (auto wrapper = query<IXformWrapper>(xform)) {
        ComPtr<IGeodataXform> wrappedXform;
        if (SUCCEEDED(wrapper->get_Xform(&wrappedXform)) && wrappedXform) inner = wrappedXform;
    }
    inner = copyOfXform(inner.get());
    ComPtr<IXformChain> chain = query<IXformChain>(inner);
    if (!chain) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_XformChain, chain));
        RETURN_IF_FAILED(chain->Append(inner.get()));
    }
    if (auto sensor = query<ISensorXform>(chain)) sensor->put_RequireDEM(VARIANT_FALSE);
    ComPtr<IGeodataXform> step;
    chain->get_Last(&step);
    if (query<IProjectionXform>(step)) {
        if (auto settings = query<IProjectionXformSettings>(step)) settings->put_Relabelled(VARIANT_TRUE);
    } else {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ProjectionXform, step));
        RETURN_IF_FAILED(chain->Append(step.get()));
        chain->Update();
    }
    RETURN_IF_FAILED(step->putref_SpatialReference(reference));
    result = chain;
    return S_OK;
}

// A copy of the transform with another reference, but the same coordinates. Pixels from 0 to 360 degrees stay there if the reference begins
// at -180 degrees, but are also found at western longitudes.
HRESULT withReference(ISpatialReference* reference, const WKSEnvelope& box, double cellWidth, IGeodataXform* xform,
                      ComPtr<IGeodataXform>& result) {
    result = copyOfXform(xform);
    ComPtr<ISpatialReference> fittedReference = reference;
    const HRESULT status = FitLongitudes(box, cellWidth, fittedReference);
    RETURN_IF_FAILED(status);
    RETURN_IF_FAILED(result->putref_SpatialReference(fittedReference.get()));
    return status == S_OK ? projectedTo(reference, result.get(), result) : S_OK;
}

// Between maps in degrees a grid keeps its cells. If it spans the whole world, it begins with the cell nearest to the map's first
// longitude; any other grid is moved by full turns, and only if its centre is outside the map.
void moveByCells(const WKSEnvelope& box, int32_t columns, ISpatialReference* reference, IEnvelope* area) {
    WKSEnvelope newBox = cornersOf(area), world;
    query<IGeographicHorizon>(reference)->QueryHorizon(&world);
    const double fullTurn = GetFullTurn(reference), cellWidth = (box.xmax - box.xmin) / std::max(columns, 1);
    const double centre = (box.xmin + box.xmax) / 2;
    const bool isGlobal = box.xmax - box.xmin >= fullTurn - cellWidth / 2 && std::fabs(std::remainder(fullTurn / cellWidth, 1)) <= 0.05;
    if (isGlobal) {
        newBox.xmin = box.xmin + cellWidth * std::ceil((world.xmin - box.xmin) / cellWidth - 0.51);  // half a cell is ignored
        newBox.xmax = newBox.xmin + box.xmax - box.xmin;
    } else if (centre >= world.xmin && centre < world.xmax) {
        const double distance = centre - (newBox.xmin + newBox.xmax) / 2, shift = fullTurn * std::round(distance / fullTurn);
        if (std::fabs(distance - shift) > fullTurn / 10) return;  // the references have different poles
        newBox.xmin += shift;
        newBox.xmax += shift;
    }
    area->PutCoords(newBox.xmin, newBox.ymin, newBox.xmax, newBox.ymax);
}

}

HRESULT BasicRaster::PutSpatialReference(ISpatialReference* reference) {
    if (!reference) return E_FAIL;
    ComPtr<ISpatialReference> currentReference;
    get_SpatialReference(&currentReference);
    if (HasSameCoordinates(currentReference.get(), reference) && RasterUtil::IsVCSSame(currentReference.get(), reference)) return S_OK;

    // Between two known systems the pixels are projected; otherwise they keep their coordinates and get the new reference.
    const bool relabel = !currentReference || isUnknown(currentReference.get()) || isUnknown(reference);
    ComPtr<IGeodataXform> xform = geodataXform ? geodataXform : makeIdentityXform();
    ComPtr<IEnvelope> area = copyOf(extent.get());
    if (relabel) {
        const WKSEnvelope box = area ? cornersOf(area.get()) : WKSEnvelope{};
        RETURN_IF_FAILED(withReference(reference, box, (box.xmax - box.xmin) / std::max(width, 1), xform.get(), xform));
        if (area) area->putref_SpatialReference(reference);
    } else {
        if (area) {
            const HRESULT hr = Project(area.get(), reference);
            if (hr != S_OK) return FAILED(hr) ? hr : E_FAIL;
            if (IsEmptyExtent(area.get())) return E_INVALIDARG;  // the raster is outside the range of the reference
            if (const double fullTurn = GetFullTurn(reference); fullTurn > 0 && fullTurn == GetFullTurn(currentReference.get()))
                moveByCells(cornersOf(extent.get()), width, reference, area.get());
        }
        RETURN_IF_FAILED(projectedTo(reference, xform.get(), xform));
    }
    geodataXform = xform;
    spatialReference = reference;
    extent = area;
    Invalidate();
    return update ? UpdateAnalysisProps() : S_OK;
}

// Extent

// The raster's reference with the range of longitudes in which `area` is given, if that exceeds its own range. Empty: no change is needed.
static ComPtr<ISpatialReference> withLongitudeRangeOf(IEnvelope* area, ISpatialReference* reference) {
    ComPtr<ISpatialReference> from, result;
    area->get_SpatialReference(&from);
    const auto range = query<IGeographicHorizon>(reference), fromRange = query<IGeographicHorizon>(from);
    if (!range || !fromRange || !IsEqualLeftLongitudeNoNames(from.get(), reference) || HasSameCoordinates(from.get(), reference)) return {};
    const WKSEnvelope box = cornersOf(area);
    WKSEnvelope usableRange;
    double leftLongitude = 0;
    if (FAILED(range->QueryHorizon(&usableRange)) || (box.xmin >= usableRange.xmin && box.xmax <= usableRange.xmax)) return {};
    fromRange->get_LeftLongitude(VARIANT_TRUE, &leftLongitude);
    CloneAs(reference, &result);
    if (const auto longitudes = query<IGeographicHorizon>(result)) longitudes->put_LeftLongitude(VARIANT_TRUE, leftLongitude);
    return result;
}

HRESULT BasicRaster::put_Extent(IEnvelope* envelope) {
    RETURN_IF_FAILED(EvaluateSelf());
    const HRESULT hr = PutExtent(envelope);
    if (hr == S_OK) extentSet = true;
    if (SUCCEEDED(hr)) return hr;
    const WKSEnvelope box = cornersOf(envelope);
    if (IsEmptyExtent(envelope) || !std::isfinite(box.xmax - box.xmin) || !std::isfinite(box.ymax - box.ymin))
        return refuse(hr, L"The extent is empty or has no finite size.");
    return refuse(hr, String().Format(L"The extent %g %g %g %g is outside the range of the raster's coordinate system.", box.xmin,
                                      box.ymin, box.xmax, box.ymax));
}

HRESULT BasicRaster::PutExtent(IEnvelope* envelope) {
    if (IsEmptyExtent(envelope)) return E_INVALIDARG;
    if (extent) {
        VARIANT_BOOL equal = VARIANT_FALSE;
        if (auto comparable = query<IClone>(extent)) comparable->IsEqual(query<IClone>(envelope).get(), &equal);
        const WKSEnvelope a = cornersOf(extent.get()), b = cornersOf(envelope);
        const auto near = [](double x, double y) { return std::fabs(x - y) < 1e-14; };
        if (equal && near(a.xmin, b.xmin) && near(a.ymin, b.ymin) && near(a.xmax, b.xmax) && near(a.ymax, b.ymax)) return S_OK;
    }
    const ComPtr<IEnvelope> copy = copyOf(envelope);
    if (!copy) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    // If an extent from -180 to 180 degrees is set on a grid from 0 to 360, the raster gets these longitudes, too.
    if (const auto matchingReference = withLongitudeRangeOf(copy.get(), reference.get())) {
        RETURN_IF_FAILED(put_SpatialReference(matchingReference.get()));
        reference = matchingReference;
    }
    const HRESULT hr = Project(copy.get(), reference.get());
    if (hr != S_OK) return FAILED(hr) ? hr : E_FAIL;
    const WKSEnvelope box = cornersOf(copy.get());
    if (!std::isfinite(box.xmax - box.xmin) || !std::isfinite(box.ymax - box.ymin)) return E_INVALIDARG;
    extent = copy;
    return Invalidate();
}

}
