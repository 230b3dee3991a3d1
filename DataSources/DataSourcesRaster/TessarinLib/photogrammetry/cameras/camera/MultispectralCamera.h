// Datasets that combine the band images of a multispectral camera, and operations on their function trees.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Returns S_OK if the dataset combines the bands of a multispectral camera, otherwise E_FAIL. E_INVALIDARG unless it is a function raster
// dataset with key properties.
TESSARIN_API HRESULT IsMultispectralCameraDataset(IUnknown* dataset);
// Whether the property "MultispectralCamera" is true and the dataset has exactly one member of the raster type.
TESSARIN_API bool HasMultispectralCameraProperty(IFunctionRasterDataset* dataset, IRasterKeyProperties* properties, const GUID& rasterType);

}

// Collects the bands in a dataset's function tree: datasets with a geometric function whose transform contains a frame camera.
class TESSARIN_API GetMultispectralCameraBandsOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IArray> bands;  // null until a band is found
};

// Sets the quantity that the radiometric functions of a tree compute, from their next read on.
class TESSARIN_API RadiometricQuantityTypeOperator final : public ForeachOperator {
public:
    explicit RadiometricQuantityTypeOperator(int32_t type) : type(type) {}
    HRESULT Operate(IUnknown* node) override;
    int32_t type;
};

}
