// What kind of imagery a mosaic dataset holds, and whether a surface can be reconstructed from it. Texts that are handed out are BSTR, and
// the caller's.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace SRUtil {

// The kind of the first image: "SATELLITE", "AERIAL_DIGITAL", "AERIAL_SCANNED", "UAV_CONVENTIONAL", "UAV_MULTISPECTRAL", "UAV_THERMAL" or
// "UNKNOWN". S_FALSE where there is no image to ask.
TESSARIN_API HRESULT GetDatasetType(IDataset* dataset, wchar_t** kind);

// Whether surfaces can be reconstructed from this kind. Else S_FALSE, and a message for the user; `message` may be null.
TESSARIN_API HRESULT IsDatasetTypeSupported(const wchar_t* kind, int16_t* supported, wchar_t** message);

}

}
