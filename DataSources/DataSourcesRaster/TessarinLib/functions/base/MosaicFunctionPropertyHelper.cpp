/*
 * Holds the catalog of a mosaic dataset until Restore, Save or the destructor lets go of it.
 */
#include "functions/base/MosaicFunctionPropertyHelper.h"

inline namespace tessarin {

MosaicFunctionPropertyHelper::~MosaicFunctionPropertyHelper() {  // keeps the thread's error information, which closing may change
    ComPtr<IErrorInfo> error;
    GetErrorInfo(0, &error);
    Restore();
    if (error) SetErrorInfo(0, error.get());
}

void MosaicFunctionPropertyHelper::take(IMosaicDataset* dataset, int32_t newValue) {
    if (dataset) dataset->get_Catalog(&catalog);
    value = catalog ? newValue : 0;
}

HRESULT MosaicFunctionPropertyHelper::Save(IMosaicDataset* dataset, int32_t newValue) {
    // The catalog held so far is closed before another takes its place.
    Restore();
    take(dataset, newValue);
    return S_OK;
}

HRESULT MosaicFunctionPropertyHelper::Restore() {
    const auto closing = value != 0 ? query<IMosaicCatalog>(catalog) : nullptr;
    if (closing) closing->Close();
    catalog.reset();
    // Lets a repeated Restore, such as the one in the destructor, do nothing.
    value = 0;
    return S_OK;
}

}
