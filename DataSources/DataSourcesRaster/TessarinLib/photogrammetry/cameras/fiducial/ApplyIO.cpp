/*
 * Puts another interior orientation into the transform that a geometric function applies. Operate
 * obtains the transform from the arguments or else from their input raster, Adjust descends
 * through wrappers and chains to the frame cameras, and Operate then stores the result in the
 * arguments. The arguments are written after Adjust has succeeded, so they keep their settings if
 * there is no frame camera.
 */
#include "photogrammetry/cameras/fiducial/ApplyIO.h"
#include "photogrammetry/cameras/camera/XformKinds.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

// The transform of the raster in the arguments, which is a dataset, its name, or a variable that holds either. Null if the raster has no
// transform, E_FAIL if there is no raster.
HRESULT xformOfInput(IGeometricFunctionArguments* arguments, ComPtr<IGeodataXform>& xform) {
    ComPtr<IUnknown> input;
    arguments->get_Raster(&input);
    // The variable is resolved before the name, because its value may itself be a name that still
    // has to be opened.
    if (const auto variable = query<IRasterFunctionVariable>(input)) {
        Variant value;
        variable->get_Value(&value);
        input = value.Object();
    }
    if (const auto name = query<IName>(input)) {
        ComPtr<IUnknown> object;
        name->Open(&object);
        input = object;
    }
    const auto dataset = query<IGeoDataset2>(input);
    return dataset ? dataset->get_GeodataXform(&xform) : E_FAIL;
}

}

HRESULT ApplyIO::Operate(IUnknown* node) {
    return guarded([&]() -> HRESULT {
        const auto arguments = query<IGeometricFunctionArguments>(node);
        const auto values = query<IRasterFunctionArguments>(node);
        if (!arguments || !values) return S_FALSE;
        Variant overwrite;
        ComPtr<IGeodataXform> xform;
        values->GetValue(L"Overwrite"_bstr, &overwrite);
        arguments->get_GeodataXform(&xform);
        if (isNoXform(xform.get())) {
            xform.reset();
            if (xformOfInput(arguments.get(), xform) < 0) return E_FAIL;
            // The raster's transform now moves into the arguments, so Overwrite becomes true. If
            // the arguments had a transform of their own, the value read above is written back
            // unchanged.
            overwrite = Variant(true);
        }
        if (Adjust(xform.get()) != S_OK) return S_FALSE;
        RETURN_IF_FAILED(arguments->putref_GeodataXform(xform.get()));
        RETURN_IF_FAILED(arguments->put_UseRasterXform(VARIANT_FALSE));
        return values->PutValue(L"Overwrite"_bstr, overwrite);
    });
}

// A wrapper succeeds if its content does, a chain if at least one member was replaced. Changed
// parts are handed back to their container explicitly.
HRESULT ApplyIO::Adjust(IGeodataXform* xform) const {
    if (!xform) return E_INVALIDARG;
    if (const auto wrapper = query<IXformWrapper>(xform)) {
        ComPtr<IGeodataXform> inner;
        wrapper->get_Xform(&inner);
        return inner && Adjust(inner.get()) == S_OK ? wrapper->putref_Xform(inner.get()) : E_FAIL;
    }
    if (const auto chain = query<IXformChain>(xform)) {
        int32_t count = 0;
        bool isAdjusted = false;
        chain->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IGeodataXform> member;
            chain->get_Item(i, &member);
            // Replace stands before isAdjusted in the condition, since the reverse order would
            // skip the replacement of further cameras once the first had succeeded.
            if ((query<IFrameXform>(member) || query<IXformChain>(member)) && Adjust(member.get()) == S_OK)
                isAdjusted = chain->Replace(i, member.get()) >= 0 || isAdjusted;
        }
        return isAdjusted ? S_OK : E_FAIL;
    }
    const auto frame = query<IFrameXform>(xform);
    return frame ? (frame->putref_InteriorOrientation(interior.get()), S_OK) : E_FAIL;
}

}

}
