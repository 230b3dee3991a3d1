// Datasets that join the band pictures of a multispectral camera, and what is done all over their function trees.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// S_OK when a dataset joins the bands of such a camera, else E_FAIL. E_INVALIDARG for all but function raster datasets with key properties.
TESSARIN_API HRESULT IsMultispectralCameraDataset(IUnknown* dataset);
// Whether the property "MultispectralCamera" is true and the dataset has exactly one member of the raster type.
TESSARIN_API bool HasMultispectralCameraProperty(IFunctionRasterDataset* dataset, IRasterKeyProperties* properties, const GUID& rasterType);

}

// Collects the bands below a dataset: what a geometric function sees through a frame camera.
class TESSARIN_API GetMultispectralCameraBandsOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IArray> bands;  // null until there is one
};

// Tells the radiometric functions of a tree which quantity to compute from their next read on.
class TESSARIN_API RadiometricQuantityTypeOperator final : public ForeachOperator {
public:
    explicit RadiometricQuantityTypeOperator(int32_t type) : type(type) {}
    HRESULT Operate(IUnknown* node) override;
    int32_t type;
};

}
