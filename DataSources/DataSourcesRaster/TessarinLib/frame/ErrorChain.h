// Failing operations leave a message for the user; every code of the family has its text.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Each answers hr, whatever became of the report, so that a failing operation can return the call itself. A description takes the place of
// the code's own text, and the detail follows in brackets. Keys and passwords in addresses are left out.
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
// Texts of the library, by number.
enum TextIdentifier : uint32_t {
    SchemaLockText = 20, SchemaLockOnText = 21, DatasetLockText = 30, ReadText = 37, WriteText = 38,
    ErrorCodeText = 40, SavingText = 100, NoAnalysisText = 453,
};
TESSARIN_API String LoadStringW(uint32_t identifier);  // empty when missing

}

}
