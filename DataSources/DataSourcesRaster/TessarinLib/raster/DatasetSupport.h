// Functions shared by datasets, bands and rasters.
#pragma once
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

namespace rasterobject {

inline HRESULT makeUnknownReference(ISpatialReference** reference) {
    return HxCreateInstance(CLSID_UnknownCoordinateSystem, ISpatialReference::iid, reinterpret_cast<void**>(reference));
}

// The spatial reference of native space, before the transform; S_FALSE if the transform does not provide it.
inline HRESULT nativeSpatialReference(IGeodataXform* xform, ISpatialReference** reference) {
    if (isIdentity(xform)) return xform->get_SpatialReference(reference);
    const auto settings = query<IProjectionXform>(xform) ? query<IProjectionXformSettings>(xform) : nullptr;
    return settings ? settings->get_NativeSpatialReference(reference) : S_FALSE;
}

// Sets the transform on a target that contains an untransformed copy of the pixels. Does nothing for an identity.
inline HRESULT copyXform(IGeodataXform* xform, IUnknown* target) {
    const auto edit = query<IGeoDatasetSchemaEdit2>(target);
    return edit && xform && !isIdentity(xform) ? edit->AlterGeodataXform(xform) : S_OK;
}

inline HRESULT describe(IUnknown* datasetBandOrRaster, IRasterInfo** info) {
    ComPtr<IRasterInfoBuilder> builder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionHelper, builder));
    RETURN_IF_FAILED(builder->Describe(datasetBandOrRaster));
    RETURN_IF_FAILED(builder->get_RasterInfo(info));
    return *info ? S_OK : E_FAIL;
}

}

}
