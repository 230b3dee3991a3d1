#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Keeps the catalog of a mosaic dataset during an operation. Restore and the destructor close the catalog, unless `value` is 0. Every copy
// does the same.
class TESSARIN_API MosaicFunctionPropertyHelper {
public:
    MosaicFunctionPropertyHelper() = default;
    MosaicFunctionPropertyHelper(IMosaicDataset* dataset, int32_t value) { take(dataset, value); }
    MosaicFunctionPropertyHelper(const MosaicFunctionPropertyHelper&) = default;
    MosaicFunctionPropertyHelper& operator=(const MosaicFunctionPropertyHelper&) = default;
    virtual ~MosaicFunctionPropertyHelper();

    HRESULT Save(IMosaicDataset* dataset, int32_t value);
    HRESULT Restore();

private:
    void take(IMosaicDataset* dataset, int32_t value);

    ComPtr<IUnknown> catalog;
    int32_t value = 0;
};

}
