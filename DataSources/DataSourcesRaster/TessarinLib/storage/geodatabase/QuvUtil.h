#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Failures of the engine behind enterprise geodatabases, as the family tells them.
class TESSARIN_API QuvUtil {
public:
    static HRESULT QuvErrorToHResult(int32_t engineCode);
    // What the engine says about a code, with the connection's own words in brackets. connection: may be null. isDatabaseError: the
    // connection names code -51.
    static String GetErrorText(quv::Connection* connection, int32_t engineCode, bool* isDatabaseError = nullptr);
    // The same from what is known of the failure. extra: comes last, in brackets; may be null.
    static BString FormatErrorMessage(int32_t engineCode, const quv::QV_EXT_ERROR& extended, const wchar_t* extra);
    // Adds the failure to the thread's error information and to both logs; answers its HRESULT. iid: of the operation that failed.
    static HRESULT ChainQuvError(quv::Connection* connection, int32_t engineCode, const GUID& iid);

    // Names and ids of database systems, some only with their driver installed. Not the codes that a workspace answers (IDbmsKind). -1,
    // empty: unknown.
    static int32_t DbmsId(const wchar_t* name);
    static String DbmsName(int32_t id);
};

}
