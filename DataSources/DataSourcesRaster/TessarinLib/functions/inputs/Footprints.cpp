#include "functions/inputs/Footprints.h"
#include <algorithm>
#include <vector>
#include "functions/tree/Maintenance.h"
#include "paths/ObjectGraph.h"
#include "raster/FilteredRaster.h"
#include "util/Create.h"

namespace {

// The objects that a walk is inside of, from call to call: functions ask here for their arguments. A tree may contain itself, through live
// objects and through files that name each other, which come as new objects each time.
struct Path {
    std::vector<IUnknown*> nodes;
    bool isTooDeep = false;  // until the walk is over
};
thread_local Path footprintPath, xformPath;

class Visit {
public:
    Visit(Path& path, IUnknown* node) : path(path) {
        constexpr size_t deepest = 200;
        const auto object = query<IUnknown>(node);
        path.isTooDeep |= path.nodes.size() >= deepest;
        isDeadEnd = path.isTooDeep || std::ranges::find(path.nodes, object.get()) != path.nodes.end();
        path.nodes.push_back(object.get());
    }
    ~Visit() {
        path.nodes.pop_back();
        path.isTooDeep &= !path.nodes.empty();
    }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;
    bool isDeadEnd;

private:
    Path& path;
};

HRESULT rectangleOf(IEnvelope* envelope, int32_t segments, ComPtr<IGeometry>& polygon) {
    ComPtr<IEnvelope> box = envelope;
    VARIANT_BOOL hasHeights = VARIANT_FALSE;
    if (const auto heights = query<IZAwareGeometry>(envelope)) heights->get_ZAware(&hasHeights);
    if (hasHeights) {
        RETURN_IF_FAILED(CloneAs<IEnvelope>(envelope, &box));
        const auto heights = query<IZAwareGeometry>(box);
        heights->DropZs();
        heights->put_ZAware(VARIANT_FALSE);
    }
    ComPtr<IRectangleShape> rectangle;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Polygon, rectangle));
    RETURN_IF_FAILED(rectangle->SetRectangle(box.get()));
    double width = 0, height = 0;
    box->get_Width(&width);
    box->get_Height(&height);
    if (segments > 0) RETURN_IF_FAILED(query<IDensify>(rectangle)->Densify((2 * width + 2 * height) / segments, 0));
    polygon = query<IGeometry>(rectangle);
    return S_OK;
}

ComPtr<IUnknown> opened(IName* name) {
    ComPtr<IUnknown> object;
    if (FAILED(OpenDataset(name, &object))) object.reset();
    return object;
}

template <class Holder> ComPtr<IArray> objectsOf(Holder* holder) {
    ComPtr<IArray> objects;
    GetObjects(holder, &objects);
    return objects;
}

HRESULT commonFootprint(IArray* objects, int32_t segments, IGeometry** footprint) {
    ComPtr<IGeometry> common;
    HRESULT result = S_OK;
    eachElement(objects, [&](int32_t, IUnknown* object) {
        ComPtr<IGeometry> next, both;
        if (FAILED(result) || ComputeFootprint(object, segments, &next) != S_OK || !next) return;
        const auto topology = query<IGeometryTopology>(common);
        if (common) result = topology ? topology->Intersect(next.get(), 4, &both) : E_NOINTERFACE;
        common = common ? both : next;
    });
    return FAILED(result) ? result : common.copyTo(footprint);
}

bool isTrivial(IGeodataXform* xform) {  // does nothing, or only projects
    VARIANT_BOOL identity = VARIANT_FALSE;
    if (!xform || (xform->get_IsIdentity(&identity) == S_OK && identity) || query<IProjectionXform>(xform)) return true;
    ComPtr<IGeodataXform> inner;
    if (const auto wrapper = query<IXformWrapper>(xform)) return FAILED(wrapper->get_Xform(&inner)) || isTrivial(inner.get());
    const auto chain = query<IXformChain>(xform);
    int32_t count = 0;
    if (!chain || FAILED(chain->get_Count(&count))) return false;
    for (int32_t i = 0; i < count; ++i)
        if (SUCCEEDED(chain->get_Item(i, &inner)) && !isTrivial(inner.get())) return false;
    return true;
}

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
    if (columns < 1 || rows < 1) return S_OK;
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
    RETURN_IF_FAILED(size->PutCoords(width / columns, height / rows));
    return size.copyTo(cellSize);
}

// S_FALSE: it has none of its own.
HRESULT ownXform(IGeoDataset2* dataset, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    ComPtr<IGeodataXform> found;
    ComPtr<IEnvelope> native;
    if (!dataset || FAILED(dataset->get_GeodataXform(&found)) || isTrivial(found.get())) return S_FALSE;
    if (cellSize || extent) RETURN_IF_FAILED(dataset->get_NativeExtent(&native));
    if (cellSize && native) RETURN_IF_FAILED(cellSizeOf(dataset, native.get(), cellSize));
    if (extent) RETURN_IF_FAILED(CloneAs<IEnvelope>(native.get(), extent));
    return found.copyTo(xform);
}

HRESULT functionXform(IFunctionRasterDataset* dataset, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments, ownArguments;
    dataset->get_Function(&function);
    dataset->get_Arguments(&arguments);
    if (const auto own = query<IFunctionTemplate>(function)) {
        own->get_Function(&function);
        own->get_Arguments(&ownArguments);
    }
    if (const auto geometry = query<IGeodataXformFunction>(function)) {
        if (cellSize) geometry->get_CellSize(cellSize);
        if (extent) geometry->get_Extent(extent);
        return geometry->get_GeodataXform(xform);
    }
    // What a template leaves open stands in the arguments of the dataset.
    if (ownArguments && ComputeGeodataXform(ownArguments.get(), xform, cellSize, extent) == S_OK) return S_OK;
    return ComputeGeodataXform(arguments.get(), xform, cellSize, extent);
}

HRESULT argumentXform(IRasterFunctionArguments* arguments, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    Variant raster;
    if (arguments->GetValue(L"Raster"_bstr, &raster) != S_OK || raster.IsEmpty()) arguments->GetValue(L"Pan"_bstr, raster.Out());
    if (raster.vt == VT_UNKNOWN) return ComputeGeodataXform(raster.punkVal, xform, cellSize, extent);
    return ComputeGeodataXform(objectsOf(arguments).get(), xform, cellSize, extent);
}

}

HRESULT ComputeFootprint(IGeodataXform* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) {
    if (!footprint) return E_POINTER;
    *footprint = nullptr;
    if (!geometry) return E_INVALIDARG;
    if (const auto own = query<IGeodataXform2>(xform)) return own->ComputeFootprint(direction, geometry, segments, footprint);
    ComPtr<IGeometry> shape = geometry;
    if (const auto envelope = query<IEnvelope>(geometry)) RETURN_IF_FAILED(rectangleOf(envelope.get(), segments, shape));
    if (xform) RETURN_IF_FAILED(xform->TransformPoints(direction, query<IPointCollection>(shape).get()));
    return shape.copyTo(footprint);
}

HRESULT ComputeFootprint(IUnknown* object, int32_t segments, IGeometry** footprint) {
    if (!footprint) return E_POINTER;
    const Visit visit(footprintPath, object);
    if (!object || visit.isDeadEnd) return S_FALSE;
    if (const auto dataset = query<IFunctionRasterDataset>(object)) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        dataset->get_Function(&function);
        const auto own = query<IRasterFunction2>(function);
        const HRESULT answered = own ? own->ComputeFootprint(segments, footprint) : E_PENDING;
        if (answered != E_PENDING) return answered;  // else it is not bound yet
        dataset->get_Arguments(&arguments);
        return ComputeFootprint(arguments.get(), segments, footprint);
    }
    ComPtr<IEnvelope> extent;
    if (const auto dataset = query<IGeoDataset2>(object)) {
        ComPtr<IGeodataXform> xform;
        dataset->get_GeodataXform(&xform);
        RETURN_IF_FAILED(dataset->get_NativeExtent(&extent));
        return ComputeFootprint(xform.get(), norvTransformForward, extent.get(), segments, footprint);
    }
    if (const auto value = valueOf(query<IRasterFunctionVariable>(object).get())) return ComputeFootprint(value.get(), segments, footprint);
    if (const auto name = query<IName>(object)) return ComputeFootprint(opened(name.get()).get(), segments, footprint);
    if (const auto arguments = query<IRasterFunctionArguments>(object)) return commonFootprint(objectsOf(arguments.get()).get(), segments, footprint);
    if (const auto properties = query<IPropertySet>(object)) return commonFootprint(objectsOf(properties.get()).get(), segments, footprint);
    if (const auto array = query<IArray>(object)) return commonFootprint(array.get(), segments, footprint);
    const auto dataset = query<IGeoDataset>(object);
    if (!dataset) return S_FALSE;
    RETURN_IF_FAILED(dataset->get_Extent(&extent));
    return ComputeFootprint(nullptr, norvTransformForward, extent.get(), segments, footprint);
}

HRESULT ComputeGeodataXform(IUnknown* object, IGeodataXform** xform, IPnt** cellSize, IEnvelope** extent) {
    if (!object) return E_INVALIDARG;
    if (!xform) return E_POINTER;
    *xform = nullptr;
    const Visit visit(xformPath, object);
    if (visit.isDeadEnd) return S_FALSE;
    if (const HRESULT own = ownXform(query<IGeoDataset2>(object).get(), xform, cellSize, extent); own != S_FALSE) return own;
    if (const auto dataset = query<IFunctionRasterDataset>(object)) return functionXform(dataset.get(), xform, cellSize, extent);
    if (const auto value = valueOf(query<IRasterFunctionVariable>(object).get())) return ComputeGeodataXform(value.get(), xform, cellSize, extent);
    if (const auto name = query<IName>(object)) return ComputeGeodataXform(opened(name.get()).get(), xform, cellSize, extent);
    if (const auto arguments = query<IRasterFunctionArguments>(object)) return argumentXform(arguments.get(), xform, cellSize, extent);
    if (const auto properties = query<IPropertySet>(object)) return ComputeGeodataXform(objectsOf(properties.get()).get(), xform, cellSize, extent);
    if (const auto array = query<IArray>(object)) {
        bool found = false;
        eachElement(array.get(), [&](int32_t, IUnknown* element) { found = found || ComputeGeodataXform(element, xform, cellSize, extent) == S_OK; });
        if (found) return S_OK;
    }
    ComPtr<IRasterDataset> dataset;
    if (const auto raster = query<IRaster2>(object)) raster->get_RasterDataset(&dataset);
    else if (const auto row = query<IRasterCatalogItem>(object)) row->get_RasterDataset(&dataset);
    return dataset ? ComputeGeodataXform(dataset.get(), xform, cellSize, extent) : S_FALSE;
}
