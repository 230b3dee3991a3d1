// The error information of a thread as bytes and as text.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API String GetErrorInfoAsString(const wchar_t* header, const wchar_t* separator, const wchar_t* trailer);

namespace RasterUtil {

TESSARIN_API HRESULT SaveErrorInfoAsBlob(HRESULT hr, VARIANT* blob);
TESSARIN_API HRESULT LoadErrorInfoFromBlob(VARIANT blob);  // the saved code, or S_FALSE

}

}
