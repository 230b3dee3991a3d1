/*
 * Searches trees of transforms, in which a wrapper holds one inner transform and a chain holds an
 * ordered list, for the part that implements a certain interface. The getters of the sensor and
 * coordinate transforms share one recursive template, which opens wrappers and chains and tests
 * only the leaves; they differ in the interface and in the end of the chain where they start. The
 * adjustment has a search of its own, because it is recognised by its name and its neighbour. The
 * test for frame images applies the sensor search to the first image of a mosaic.
 */
#include "util/SensorTransforms.h"
#include "functions/inputs/Footprints.h"

inline namespace tessarin {

namespace {

// A wrapper with a null inner transform ends its search here with E_INVALIDARG, not S_FALSE.
// Within a chain, both count as not found, and the search goes on with the next item.
HRESULT begin(IGeodataXform* xform, IGeodataXform** result) {
    if (!xform) return E_INVALIDARG;
    return answer(nullptr, result);
}

ComPtr<IGeodataXform> itemOf(IXformChain* chain, int32_t index) {
    ComPtr<IGeodataXform> item;
    chain->get_Item(index, &item);
    return item;
}

// The first transform of a tree that implements the interface; S_FALSE if there is none.
template <class Interface> HRESULT find(IGeodataXform* xform, bool firstItemOnly, bool fromTheEnd, IGeodataXform** result) {
    RETURN_IF_FAILED(begin(xform, result));
    if (const auto wrapper = query<IXformWrapper>(xform)) {
        ComPtr<IGeodataXform> inner;
        wrapper->get_Xform(&inner);
        return find<Interface>(inner.get(), firstItemOnly, fromTheEnd, result);
    }
    if (const auto chain = query<IXformChain>(xform)) {  // before the query below: chains implement the sensor interfaces, too
        int32_t count = 0;
        chain->get_Count(&count);
        if (firstItemOnly) count = std::min(count, 1);
        for (int32_t i = 0; i < count; ++i)
            if (find<Interface>(itemOf(chain.get(), fromTheEnd ? count - 1 - i : i).get(), firstItemOnly, fromTheEnd, result) == S_OK)
                return S_OK;
        return S_FALSE;
    }
    // A leaf: the result is the transform itself, not the interface that was asked for.
    return query<Interface>(xform) ? ComPtr<IGeodataXform>(xform).copyTo(result) : S_FALSE;
}

}

HRESULT GetSensorXform(IGeodataXform* xform, int16_t firstItemOnly, IGeodataXform** sensor) {
    return find<ISensorXform>(xform, firstItemOnly != 0, false, sensor);
}
HRESULT GetSensorXform(IGeodataXform* xform, IGeodataXform** sensor) { return GetSensorXform(xform, 0, sensor); }
HRESULT GetCoordinateXform(IGeodataXform* xform, IGeodataXform** coordinate) {
    return find<IProjectionXform>(xform, false, true, coordinate);
}

// Opens wrappers like the search above, but not chains within the chain: the adjustment and the
// RPC model must be neighbours in the same one.
HRESULT GetSensorAdjustment(IGeodataXform* xform, IGeodataXform** adjustment) {
    RETURN_IF_FAILED(begin(xform, adjustment));
    if (const auto wrapper = query<IXformWrapper>(xform)) {
        ComPtr<IGeodataXform> inner;
        wrapper->get_Xform(&inner);
        return GetSensorAdjustment(inner.get(), adjustment);
    }
    const auto chain = query<IXformChain>(xform);
    int32_t count = 0;
    if (chain) chain->get_Count(&count);
    // The last item has no successor to test, so a chain of one item gives S_FALSE.
    for (int32_t i = 0; i + 1 < count; ++i) {
        const auto item = itemOf(chain.get(), i);
        BString name;
        if (const auto info = query<IGeodataXformInfo>(item)) info->get_Name(&name);
        if (String(name).BeginsWithNoCase(L"ADJUSTMENT") && query<IRPCXform>(itemOf(chain.get(), i + 1))) return item.copyTo(adjustment);
    }
    return S_FALSE;
}

HRESULT CopySensorXformProperties(IGeodataXform* from, IUnknown* to) {
    const auto source = query<ISensorXform>(from);
    ComPtr<ISensorXform> target = query<ISensorXform>(to);
    // The raster's transform is used only if `to` is not a sensor model itself.
    if (const auto raster = query<IRaster2>(to); raster && !target) {
        ComPtr<IGeodataXform> rasterXform;
        raster->get_GeodataXform(&rasterXform);
        target = query<ISensorXform>(rasterXform);
    }
    if (!source || !target) return S_OK;
    double constant = 0, factor = 0, offset = 0;
    VARIANT_BOOL correctGeoid = VARIANT_FALSE, requireElevation = VARIANT_FALSE;
    ComPtr<IRaster> elevation;
    source->get_ConstantZ(&constant);
    source->get_ZFactor(&factor);
    source->get_ZOffset(&offset);
    source->get_CorrectGeoid(&correctGeoid);
    source->get_RequireDEM(&requireElevation);
    source->get_DEM(&elevation);
    target->put_ConstantZ(constant);
    target->put_ZFactor(factor);
    target->put_ZOffset(offset);
    target->put_CorrectGeoid(correctGeoid);
    target->put_RequireDEM(requireElevation);
    // Called even if the source has no elevation raster; null is passed then.
    target->putref_DEM(elevation.get());
    return S_OK;
}

bool ContainFrameImages(IMosaicDataset* mosaic) {
    ComPtr<IUnknown> selector, item;
    if (!mosaic || FAILED(mosaic->get_ItemSelector(&selector))) return false;
    const auto items = query<IMosaicItemSelector>(selector);
    if (!items || FAILED(items->get_FirstItem(L"Category = 1"_bstr, &item)) || !item) return false;
    ComPtr<IGeodataXform> xform, sensor;
    // Compares with S_OK because S_FALSE, a success code, means that no sensor model was found.
    return ComputeGeodataXform(item.get(), &xform) == S_OK && GetSensorXform(xform.get(), &sensor) == S_OK && query<IFrameXform>(sensor);
}

}
