#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Keeps the catalog of a mosaic dataset while it is worked on. Restore or the end of the scope closes it, unless the value is 0; each copy
// does so, too.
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
