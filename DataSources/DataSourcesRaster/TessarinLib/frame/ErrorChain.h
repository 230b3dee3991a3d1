// Failing operations leave a message for the user; every code of the family has its text.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Each answers hr, whatever became of the report, so that a failing operation can return the call itself.
TESSARIN_API HRESULT ChainError(ILog* log, int32_t logCode, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description,
                                const wchar_t* detail);
TESSARIN_API HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source);
TESSARIN_API HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* detail);
TESSARIN_API HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description,
                                const wchar_t* detail);
TESSARIN_API HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source);
TESSARIN_API HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* detail);
TESSARIN_API HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description, const wchar_t* detail);
TESSARIN_API HRESULT ClearErrors();

TESSARIN_API String LoadErrorString(HRESULT hr, bool noSystemMessage = false);  // empty when nobody knows the code
TESSARIN_API String LoadStringW(uint32_t identifier);  // of the library's string table; empty when missing

}

}
