// The error information of a thread as bytes and as text.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// All error messages of the thread, between header and trailer, which may be null. The thread keeps its messages. separator: null means a
// line break.
TESSARIN_API String GetErrorInfoAsString(const wchar_t* header, const wchar_t* separator, const wchar_t* trailer);

namespace RasterUtil {

// Saves the error information for another thread or process, where LoadErrorInfoFromBlob restores it.
TESSARIN_API HRESULT SaveErrorInfoAsBlob(HRESULT hr, VARIANT* blob);
TESSARIN_API HRESULT LoadErrorInfoFromBlob(VARIANT blob);  // returns the saved code, or S_FALSE

}

}
