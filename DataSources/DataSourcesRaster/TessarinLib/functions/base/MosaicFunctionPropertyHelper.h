#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Holds the catalog of a mosaic dataset while it is worked on, and closes it at the end of the scope; not for a value of 0. Every copy
// closes too.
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
