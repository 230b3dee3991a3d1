// The kind of imagery in a mosaic dataset, and whether a surface can be reconstructed from it. The caller owns returned strings (BSTR).
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace SRUtil {

// The kind of the first image: "SATELLITE", "AERIAL_DIGITAL", "AERIAL_SCANNED", "UAV_CONVENTIONAL", "UAV_MULTISPECTRAL", "UAV_THERMAL" or
// "UNKNOWN". S_FALSE if there is no image.
TESSARIN_API HRESULT GetDatasetType(IDataset* dataset, wchar_t** kind);

// Sets `supported` to whether surfaces can be reconstructed from this kind of imagery. If not, returns S_FALSE and a message for the user;
// `message` may be null.
TESSARIN_API HRESULT IsDatasetTypeSupported(const wchar_t* datasetType, int16_t* supported, wchar_t** message);

}

}
