// Datasets that join the band pictures of a multispectral camera, and what is done all over their function trees.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// S_OK or E_FAIL. E_INVALIDARG for anything but a function raster dataset with key properties.
TESSARIN_API HRESULT IsMultispectralCameraDataset(IUnknown* dataset);
// Exactly one member of the raster type, and "MultispectralCamera" is true.
TESSARIN_API bool HasMultispectralCameraProperty(IFunctionRasterDataset* dataset, IRasterKeyProperties* properties, const GUID& rasterType);

}

// Collects the datasets whose geometric function sees them through a frame camera: the bands.
class TESSARIN_API GetMultispectralCameraBandsOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IArray> bands;  // null until there is one
};

// What the radiometric functions of a tree shall compute. It holds from their next read on.
class TESSARIN_API RadiometricQuantityTypeOperator final : public ForeachOperator {
public:
    explicit RadiometricQuantityTypeOperator(int32_t type) : type(type) {}
    HRESULT Operate(IUnknown* node) override;
    int32_t type;
};

}
