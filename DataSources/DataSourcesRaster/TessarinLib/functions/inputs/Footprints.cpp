/*
 * Finds the footprint or the geodata transform of a node in a function tree by trying what the
 * node offers: its function, its own extent or transform, the value of a variable, the dataset
 * behind a name, the elements of an array. The public functions that take an object go through
 * enter, and the private searches recurse by calling those public functions again, so nested nodes
 * are checked against the path of the running traversal. S_FALSE means that nothing was found here
 * and lets the calling step try its next source.
 */
#include "functions/inputs/Footprints.h"
#include "functions/tree/Maintenance.h"
#include "functions/tree/WalkPath.h"
#include "objects/property/ValueObject.h"
#include "paths/ObjectGraph.h"
#include "raster/FilteredRaster.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// The current traversals of this thread, one for footprints and one for transforms. Functions in the tree call this code again for their
// arguments: such calls continue the same traversal.
thread_local WalkPath *footprintPath = nullptr, *xformPath = nullptr;

// S_FALSE: the traversal is already inside the node.
template <class Search> HRESULT enter(WalkPath*& path, IUnknown* node, Search&& search) {
    WalkPath newPath;
    const bool isRoot = !path;
    if (isRoot) path = &newPath;
    // Stays S_FALSE if the path refuses the node and never calls search, which is how a cycle in
    // the tree ends without an error.
    HRESULT result = S_FALSE;
    const HRESULT status = guarded([&] { return path->enter(node, [&](IUnknown*) { return result = search(); }); });
    // newPath lives in this stack frame, so the pointer of the thread must be cleared before
    // returning. Otherwise the next outermost call would take itself for a nested one and use a
    // dead object.
    if (isRoot) path = nullptr;
    return FAILED(status) ? status : result;
}

// Replaces an envelope by a polygon whose vertices a transform can move one by one. Edges are
// divided at the perimeter over segments: a box of 30 by 10 with 8 segments gives 80 / 8 = 10.
// With segments of 0 or less the rectangle is not divided.
HRESULT rectangleOf(IEnvelope* box, int32_t segments, ComPtr<IGeometry>& polygon) {
    ComPtr<IRectangleShape> rectangle;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Polygon, rectangle));
    RETURN_IF_FAILED(rectangle->SetRectangle(box));
    double width = 0, height = 0;
    box->get_Width(&width);
    box->get_Height(&height);
    if (segments > 0) RETURN_IF_FAILED(query<IDensify>(rectangle)->Densify((2 * width + 2 * height) / segments, 0));
    polygon = query<IGeometry>(rectangle);
    return S_OK;
}

// A name that cannot be opened becomes null, which ComputeGeodataXform answers with E_INVALIDARG.
ComPtr<IUnknown> objectOf(IName* name) {
    ComPtr<IUnknown> object;
    if (FAILED(OpenDataset(name, &object))) object.reset();
    return object;
}

// Intersects the footprints of the elements one after the other. Elements without a footprint do
// not take part: for A, none, B the result is the intersection of A and B. If no element has one,
// commonArea stays null.
HRESULT commonFootprint(IArray* objects, int32_t segments, IGeometry** footprint) {
    ComPtr<IGeometry> commonArea;
    HRESULT result = S_OK;
    eachElement(objects, [&](int32_t, IUnknown* object) {
        ComPtr<IGeometry> next, intersection;
        // The lambda cannot stop the loop, so after the first failure result keeps its code and
        // the remaining elements do nothing.
        if (SUCCEEDED(result)) result = ComputeFootprint(object, segments, &next);
        if (FAILED(result) || !next) return;
        const auto topology = query<IGeometryTopology>(commonArea);
        if (commonArea) result = topology ? topology->Intersect(next.get(), 4, &intersection) : E_NOINTERFACE;
        commonArea = commonArea ? intersection : next;
    });
    return FAILED(result) ? result : commonArea.copyTo(footprint);
}

// S_FALSE if the object has no extent, or if the extent is pending.
HRESULT footprintOf(HRESULT status, const ComPtr<IEnvelope>& extent, IGeodataXform* xform, int32_t segments, IGeometry** footprint) {
    // E_PENDING is itself a failure code and must be tested before FAILED, or a pending extent
    // would be reported as an error.
    if (status == E_PENDING || (SUCCEEDED(status) && !extent)) return S_FALSE;
    return FAILED(status) ? status : ComputeFootprint(xform, norvTransformForward, extent.get(), segments, footprint);
}

HRESULT computedFootprint(IFunctionRasterDataset* dataset, int32_t segments, IGeometry** footprint) {  // S_FALSE: no input has a footprint
    ComPtr<IRasterInfo> info;  // this call binds the function to its current arguments
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments;
    ComPtr<IGeometry> found;
    RETURN_IF_FAILED(dataset->get_RasterInfo(&info));
    dataset->get_Function(&function);
    dataset->get_Arguments(&arguments);
    const auto function2 = query<IRasterFunction2>(function);
    // A function with IRasterFunction2 determines its own footprint. For others it comes from the
    // arguments, which leads back into findFootprint one level deeper.
    RETURN_IF_FAILED(function2 ? function2->ComputeFootprint(segments, &found) : ComputeFootprint(arguments.get(), segments, &found));
    return found ? found.copyTo(footprint) : S_FALSE;
}

// The order of the queries matters, since one object may answer several of them. A function
// dataset is first asked for its computed footprint; only S_FALSE lets it fall through to its own
// extent, while a failure is returned.
HRESULT findFootprint(IUnknown* object, int32_t segments, IGeometry** footprint) {
    if (const auto functionDataset = query<IFunctionRasterDataset>(object))
        if (const HRESULT result = computedFootprint(functionDataset.get(), segments, footprint); result != S_FALSE) return result;
    ComPtr<IEnvelope> extent;
    if (const auto dataset = query<IGeoDataset2>(object)) {
        ComPtr<IGeodataXform> xform;
        const HRESULT status = dataset->get_GeodataXform(&xform);
        // The native extent belongs to the image space of the transform, so both are handed on
        // together. If the transform cannot be read, that failure is passed on and the extent is
        // not requested.
        return footprintOf(FAILED(status) ? status : dataset->get_NativeExtent(&extent), extent, xform.get(), segments, footprint);
    }
    if (const auto value = InputOf(query<IRasterFunctionVariable>(object).get())) return ComputeFootprint(value.get(), segments, footprint);
    if (const auto name = query<IName>(object)) return ComputeFootprint(objectOf(name.get()).get(), segments, footprint);
    if (const auto objects = ObjectsIn(object)) return commonFootprint(objects.get(), segments, footprint);
    // What offers only this interface has no transform to apply, so its extent becomes the
    // footprint with a null transform.
    const auto dataset = query<IGeoDataset>(object);
    return dataset ? footprintOf(dataset->get_Extent(&extent), extent, nullptr, segments, footprint) : S_FALSE;
}

bool isTrivial(IGeodataXform* xform) {  // does nothing, or only projects
    VARIANT_BOOL identity = VARIANT_FALSE;
    if (!xform || (xform->get_IsIdentity(&identity) == S_OK && identity) || query<IProjectionXform>(xform)) return true;
    ComPtr<IGeodataXform> inner;
    // A wrapper is as trivial as its content, and counts as trivial if the content cannot be read.
    if (const auto wrapper = query<IXformWrapper>(xform)) return FAILED(wrapper->get_Xform(&inner)) || isTrivial(inner.get());
    const auto chain = query<IXformChain>(xform);
    int32_t count = 0;
    if (!chain || FAILED(chain->get_Count(&count))) return false;
    // A single link that does more than project makes the whole chain count. Links that cannot be
    // read are passed over, and an empty chain is trivial.
    for (int32_t i = 0; i < count; ++i)
        if (SUCCEEDED(chain->get_Item(i, &inner)) && !isTrivial(inner.get())) return false;
    return true;
}

// Divides the native extent by the number of cells: 600 by 400 units with 300 columns and 100 rows
// give a size of 2 by 4. A dataset without raster information returns S_OK and leaves cellSize
// alone, so its transform is still used.
HRESULT cellSizeOf(IGeoDataset2* dataset, IEnvelope* nativeExtent, IPnt** cellSize) {
    const auto blocks = query<IRawBlocks>(dataset);
    ComPtr<IRasterInfo> info;
    if (!blocks || FAILED(blocks->get_RasterInfo(&info)) || !info) return S_OK;
    int32_t columns = 0, rows = 0;
    double width = 0, height = 0;
    info->get_Columns(&columns);
    info->get_Rows(&rows);
    nativeExtent->get_Width(&width);
    nativeExtent->get_Height(&height);
    // The counts start at 0, so a getter that failed ends here as well, before the divisions.
    if (columns < 1 || rows < 1) return S_OK;
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
    RETURN_IF_FAILED(size->PutCoords(width / columns, height / rows));
    return size.copyTo(cellSize);
}

// S_FALSE: the dataset has no transform, or a trivial one.
HRESULT datasetXform(IGeoDataset2* dataset, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    ComPtr<IGeodataXform> found;
    ComPtr<IEnvelope> nativeExtent;
    // A transform that cannot be read is treated like a missing one, so findXform goes on to the
    // function and its inputs.
    if (!dataset || FAILED(dataset->get_GeodataXform(&found)) || isTrivial(found.get())) return S_FALSE;
    if (cellSize || extent) RETURN_IF_FAILED(dataset->get_NativeExtent(&nativeExtent));
    if (cellSize && nativeExtent) RETURN_IF_FAILED(cellSizeOf(dataset, nativeExtent.get(), cellSize));
    // The caller gets a clone and can change it without touching the envelope obtained from the
    // dataset.
    if (extent) RETURN_IF_FAILED(CloneAs<IEnvelope>(nativeExtent.get(), extent));
    return found.copyTo(xform);
}

HRESULT functionXform(IFunctionRasterDataset* dataset, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments, templateArguments;
    dataset->get_Function(&function);
    dataset->get_Arguments(&arguments);
    // For a template, the function inside it takes the template's place in the steps below, and
    // the arguments stored in the template are searched before those of the dataset.
    if (const auto functionTemplate = query<IFunctionTemplate>(function)) {
        functionTemplate->get_Function(&function);
        functionTemplate->get_Arguments(&templateArguments);
    }
    // A function that defines the geometry has the last word: its status is returned as it is, and
    // the arguments are not searched.
    if (const auto geometry = query<IGeodataXformFunction>(function)) {
        if (cellSize) geometry->get_CellSize(cellSize);
        if (extent) geometry->get_Extent(extent);
        return geometry->get_GeodataXform(xform);
    }
    // Values that a template leaves open are in the arguments of the dataset.
    if (templateArguments && ComputeGeodataXform(templateArguments.get(), xform, cellSize, extent) == S_OK) return S_OK;
    // Also reached if the search in the template's arguments failed. That search left no cell size
    // or extent behind, because ComputeGeodataXform fills them only with S_OK.
    return ComputeGeodataXform(arguments.get(), xform, cellSize, extent);
}

// The object's own transform wins over those of its inputs. Since datasetXform gives S_FALSE for a
// trivial one, a dataset that merely projects does not hide a sensor transform further down.
HRESULT findXform(IUnknown* object, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    if (const HRESULT status = datasetXform(query<IGeoDataset2>(object).get(), xform, cellSize, extent); status != S_FALSE) return status;
    if (const auto dataset = query<IFunctionRasterDataset>(object)) return functionXform(dataset.get(), xform, cellSize, extent);
    if (const auto value = InputOf(query<IRasterFunctionVariable>(object).get()))
        return ComputeGeodataXform(value.get(), xform, cellSize, extent);
    if (const auto name = query<IName>(object)) return ComputeGeodataXform(objectOf(name.get()).get(), xform, cellSize, extent);
    if (const auto arguments = query<IRasterFunctionArguments>(object)) {
        Variant raster;
        // Only one input is followed here: Raster, or Pan if Raster is missing or empty. If
        // neither holds an input, the search continues with the steps below.
        if (arguments->GetValue(L"Raster"_bstr, &raster) != S_OK || raster.IsEmpty()) arguments->GetValue(L"Pan"_bstr, raster.Out());
        if (const auto input = InputOf(raster)) return ComputeGeodataXform(input.get(), xform, cellSize, extent);
    }
    // The first element with a transform wins. Failures of earlier elements are dropped, and the
    // short circuit keeps later elements from being searched.
    bool found = false;
    if (const auto objects = ObjectsIn(object))
        eachElement(objects.get(),
                    [&](int32_t, IUnknown* element) { found = found || ComputeGeodataXform(element, xform, cellSize, extent) == S_OK; });
    if (found) return S_OK;
    ComPtr<IRasterDataset> dataset;
    if (const auto raster = query<IRaster2>(object)) raster->get_RasterDataset(&dataset);
    else if (const auto row = query<IRasterCatalogItem>(object)) row->get_RasterDataset(&dataset);
    return dataset ? ComputeGeodataXform(dataset.get(), xform, cellSize, extent) : S_FALSE;
}

}

HRESULT ComputeFootprint(IGeodataXform* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments,
                         IGeometry** footprint) {
    RETURN_IF_FAILED(answer(nullptr, footprint));
    if (!geometry) return E_INVALIDARG;
    if (const auto xform2 = query<IGeodataXform2>(xform)) return xform2->ComputeFootprint(direction, geometry, segments, footprint);
    ComPtr<IGeometry> shape = geometry;
    // TransformPoints works on a point collection, so an envelope has to become a polygon first.
    // The branch above passes the geometry on unchanged, together with segments.
    if (const auto envelope = query<IEnvelope>(geometry)) RETURN_IF_FAILED(rectangleOf(envelope.get(), segments, shape));
    if (xform) RETURN_IF_FAILED(xform->TransformPoints(direction, query<IPointCollection>(shape).get()));
    return shape.copyTo(footprint);
}

HRESULT ComputeFootprint(IUnknown* object, int32_t segments, IGeometry** footprint) {
    if (!footprint) return E_POINTER;
    return enter(footprintPath, object, [&] { return findFootprint(object, segments, footprint); });
}

HRESULT ComputeGeodataXform(IUnknown* object, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    if (!object) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, xform));
    ComPtr<IGeodataXform> found;
    ComPtr<IPnt> foundSize;  // a search that fails in the end returns nothing
    ComPtr<IEnvelope> foundExtent;
    const HRESULT result = enter(xformPath, object, [&] {
        // Outputs that the caller does not want are passed on as null, which spares datasetXform
        // the query for the native extent.
        return findXform(object, &found, cellSize ? &foundSize : nullptr, extent ? &foundExtent : nullptr);
    });
    if (result != S_OK) return result;
    if (cellSize) foundSize.copyTo(cellSize);
    if (extent) foundExtent.copyTo(extent);
    return found.copyTo(xform);
}

}
