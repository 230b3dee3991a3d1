/*
 * Recognises datasets that combine the bands of a multispectral camera, and supplies two operators
 * for walking function trees. One operator gathers the nodes that carry a frame camera, the other
 * writes a new quantity type into the arguments of radiometric functions. Both unpack a node
 * through FunctionNode and return S_FALSE for nodes that do not concern them.
 */
#include "photogrammetry/cameras/camera/MultispectralCamera.h"
#include <algorithm>
#include "photogrammetry/cameras/camera/XformKinds.h"

inline namespace tessarin {

namespace {

struct FunctionNode {  // both are null unless the node is a dataset that has both
    explicit FunctionNode(IUnknown* node) {
        // If either getter fails or yields null, both pointers are dropped, so testing one of them
        // is enough.
        const auto dataset = query<IFunctionRasterDataset>(node);
        if (!dataset || dataset->get_Function(&function) < 0 || dataset->get_Arguments(&arguments) < 0 || !function || !arguments)
            function.reset(), arguments.reset();
    }
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments;
};

}

namespace CameraUtil {

HRESULT IsMultispectralCameraDataset(IUnknown* dataset) {
    return guarded([&]() -> HRESULT {
        const auto functionDataset = query<IFunctionRasterDataset>(dataset);
        const auto properties = query<IRasterKeyProperties>(dataset);
        if (!functionDataset || !properties) return E_INVALIDARG;
        // Each raster type is counted on its own: two members of the first type and one of the
        // second still pass, through the second check.
        return HasMultispectralCameraProperty(functionDataset.get(), properties.get(), CLSID_MultispectralRasterType) ||
                       HasMultispectralCameraProperty(functionDataset.get(), properties.get(), CLSID_MultispectralRasterType2)
                   ? S_OK
                   : E_FAIL;
    });
}

bool HasMultispectralCameraProperty(IFunctionRasterDataset* dataset, IRasterKeyProperties* properties, const GUID& rasterType) {
    bool hasProperty = false;
    // The result is discarded, because every early return leaves hasProperty false: a missing
    // property or a failed search reads as "no".
    guarded([&]() -> HRESULT {
        ComPtr<IUID> type;
        ComPtr<IArray> members;
        int32_t count = 0;
        Variant value;
        if (!dataset || !properties) return E_INVALIDARG;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_UID, type));
        RETURN_IF_FAILED(type->PutGuid(rasterType));
        RETURN_IF_FAILED(dataset->FindMembers(type.get(), &members));
        if (!members || members->get_Count(&count) < 0 || count != 1) return S_FALSE;
        hasProperty = properties->GetProperty(L"MultispectralCamera"_bstr, &value) == S_OK && (value.vt == VT_BOOL || value.IsNumeric()) &&
              value.boolVal == VARIANT_TRUE;
        return S_OK;
    });
    return hasProperty;
}

}

HRESULT GetMultispectralCameraBandsOperator::Operate(IUnknown* node) {
    return guarded([&]() -> HRESULT {
        const auto arguments = query<IGeometricFunctionArguments>(FunctionNode(node).arguments);
        ComPtr<IGeodataXform> xform;
        if (!arguments || arguments->get_GeodataXform(&xform) < 0 || isNoXform(xform.get())) return S_FALSE;
        // The camera may be just one step of a composite transform, so all steps are searched
        // after unwrapping.
        const auto steps = stepsOf(unwrapped(xform.get()).get());
        if (std::none_of(steps.begin(), steps.end(), [](const auto& step) { return query<IFrameXform>(step); })) return S_FALSE;
        // Created on the first match and then kept, so using the same operator on a second tree
        // appends to the earlier bands.
        if (!bands) RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, bands));
        return bands->Add(node);
    });
}

HRESULT RadiometricQuantityTypeOperator::Operate(IUnknown* node) {
    return guarded([&]() -> HRESULT {
        const FunctionNode functionNode(node);
        const auto persist = query<IPersist>(functionNode.function);
        const auto values = query<IRasterFunctionArguments>(functionNode.arguments);
        GUID classID{};
        // The function is identified by its class ID, so the arguments of other functions stay
        // untouched.
        if (!persist || !values || persist->GetClassID(&classID) < 0 || classID != CLSID_RadiometricQuantityFunction) return S_FALSE;
        // Changes the arguments object of the node in place; no new function or dataset is built.
        values->PutValue(L"OutputRadiometricQuantityType"_bstr, Variant(type));
        return S_OK;
    });
}

}
