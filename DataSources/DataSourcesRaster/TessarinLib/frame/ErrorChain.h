// Error messages for users. Every error code of the product family has a message.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// All overloads report an error and return hr, even if the report fails, so that operations can `return ChainError(hr, …)`. `description`
// replaces the message of the code; `detail` follows in square brackets. Keys and passwords in URLs are removed.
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

TESSARIN_API String LoadErrorString(HRESULT hr, bool noSystemMessage = false);  // empty for an unknown code
// Identifiers of strings in the library's resources.
enum TextIdentifier : uint32_t {
    SchemaLockText = 20, SchemaLockOnText = 21, DatasetLockText = 30, ReadText = 37, WriteText = 38,
    ErrorCodeText = 40, SavingText = 100, NoAnalysisText = 453,
};
TESSARIN_API String LoadStringW(uint32_t identifier);  // empty if there is no such string

}

}
