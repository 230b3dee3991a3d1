// The error information of a thread as bytes and as text.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// All messages, which stay the thread's, between header and trailer; these may be null. separator null: a new line.
TESSARIN_API String GetErrorInfoAsString(const wchar_t* header, const wchar_t* separator, const wchar_t* trailer);

namespace RasterUtil {

// For another thread or process: LoadErrorInfoFromBlob makes the same error information there.
TESSARIN_API HRESULT SaveErrorInfoAsBlob(HRESULT hr, VARIANT* blob);
TESSARIN_API HRESULT LoadErrorInfoFromBlob(VARIANT blob);  // the saved code, or S_FALSE

}

}
