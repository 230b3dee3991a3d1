#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Converts errors of the engine behind enterprise geodatabases to those of the product family.
class TESSARIN_API QuvUtil {
public:
    static HRESULT QuvErrorToHResult(int32_t engineCode);
    // The engine's message for a code, followed by the connection's messages in brackets. connection: may be null. isDatabaseError: whether
    // the connection reports code -51.
    static String GetErrorText(quv::Connection* connection, int32_t engineCode, bool* isDatabaseError = nullptr);
    // Formats the engine's message for a code with given details. extra: appended in brackets; may be null.
    static BString FormatErrorMessage(int32_t engineCode, const quv::QV_EXT_ERROR& extended, const wchar_t* extra);
    // Adds the failure to the thread's error information, to the server log and to the event log; returns its HRESULT. iid: interface of
    // the failed operation.
    static HRESULT ChainQuvError(quv::Connection* connection, int32_t engineCode, const GUID& iid);

    // Convert names of database systems to IDs, and back. Some systems are only known if their driver is installed. The IDs are not the
    // codes of IDbmsKind. Unknown systems: -1 or an empty string.
    static int32_t DbmsId(const wchar_t* name);
    static String DbmsName(int32_t id);
};

}
