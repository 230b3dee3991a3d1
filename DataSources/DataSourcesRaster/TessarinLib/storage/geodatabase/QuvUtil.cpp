/*
 * Translates numeric codes of the database engine into HRESULTs and readable messages, and maps
 * names of database systems to IDs. ChainQuvError ties the error functions together: it converts
 * the code, lets GetErrorText collect the connection's details and FormatErrorMessage join them,
 * then reports the result to the thread and the logs. The name and ID lookups are separate and
 * share one constant table, which is filtered by installed drivers.
 */
#include "storage/geodatabase/QuvUtil.h"
#include <algorithm>

inline namespace tessarin {

namespace {

struct Run { int32_t first, last; uint32_t code; };  // the code of the first; each next one is lower by 1
// The runs are disjoint, so at most one matches a code. Example: -1026 lies 2 above the first code
// of the run starting at -1028, which gives 0x8004161F - 2 = 0x8004161D.
constexpr Run runs[] = {
    {-1028, -1024, 0x8004161F}, {-1009, -1009, 0x80041612}, {-1008, -1000, 0x8004160A}, {-658, -658, 0x80043302}, {-650, -650, 0x800432F4},
    {-627, -627, 0x80041120}, {-589, -589, 0x8004111E}, {-588, -588, 0x80041126}, {-587, -587, 0x80041106}, {-586, -586, 0x80041104},
    {-583, -583, 0x80041618}, {-566, -565, 0x80041617}, {-563, -563, 0x80041614}, {-327, -327, 0x80041615}, {-303, -303, 0x80041613},
    {-302, -302, 0x80040263}, {-291, -291, 0x80040357}, {-257, -253, 0x80041611}, {-252, -225, 0x80041601}, {-224, -223, 0x8004160C},
    {-222, -42, 0x800415E3}, {-41, -38, 0x8004152D}, {-37, -37, 0x80040351}, {-36, -36, 0x80041528}, {-35, -23, 0x80041526},
    {-22, -22, 0x80041518}, {-21, -7, 0x80041516}, {-6, -1, 0x80041506}, {0, 0, 0}};

struct DbmsKind { const wchar_t* name; int32_t id; const char* driver; };
constexpr DbmsKind kinds[] = {{L"Informix", 3, nullptr},
                              {L"Oracle", 4, nullptr},
                              {L"DB2", 1, nullptr},
                              {L"DB2 for z/OS", 2, nullptr},
                              {L"Application Server", 0, nullptr},
                              {L"SQL Server", 6, nullptr},
                              {L"PostgreSQL", 5, nullptr},
                              {L"Teradata", 8, nullptr},
                              {L"SQLite", 9, nullptr},
                              {L"SAP HANA", 10, "Hana"},
                              {L"ALTIBASE", 11, "ALTIBASE"},
                              {L"Dameng", 12, "DAMENG"},
                              {L"BigQuery", 13, "BIGQUERY"},
                              {L"Redshift", 14, "REDSHIFT"},
                              {L"Snowflake", 15, "SNOWFLAKE"}};

// A system whose driver is not installed gives the same null as one that is not in the table.
// Entries without a driver name skip that test.
template <class Test> const DbmsKind* findKind(Test test) {
    const auto found = std::find_if(std::begin(kinds), std::end(kinds), test);
    return found != std::end(kinds) && (!found->driver || quv::QV_rdbms_dc_driver_is_installed(found->driver)) ? found : nullptr;
}

// The engine's message arrays have a fixed size, so the search for the terminator stops at their
// end even if there is none.
String lengthLimited(const wchar_t* text, size_t size) { return String(std::wstring(text, std::find(text, text + size, L'\0')).c_str()); }

}

HRESULT QuvUtil::QuvErrorToHResult(int32_t engineCode) {
    for (const Run& run : runs)
        if (engineCode >= run.first && engineCode <= run.last) return HRESULT(run.code - uint32_t(engineCode - run.first));
    // Codes outside the runs still become distinct failures: -2000 gives 0x6000 + 0x7D0 = 0x67D0,
    // and so 0x800467D0.
    return HRESULT((0x6000u - uint32_t(engineCode)) | 0x80040000u);
}

BString QuvUtil::FormatErrorMessage(int32_t engineCode, const quv::QV_EXT_ERROR& extended, const wchar_t* extra) {
    String text = quv::QV_error_get_stringW(engineCode);
    const String first = lengthLimited(extended.message1, std::size(extended.message1)),
                 second = lengthLimited(extended.message2, std::size(extended.message2));
    // Messages "a" and "b" give " [a::b]"; if one is empty, the other stands alone without the
    // colons, and if both are, the brackets are left out too.
    if (!first.IsEmpty() || !second.IsEmpty()) text += L" [" + first + (first.IsEmpty() || second.IsEmpty() ? L"" : L"::") + second + L"]";
    if (extra && *extra) text += L" [" + String(extra) + L"]";
    return BString(text);
}

String QuvUtil::GetErrorText(quv::Connection* connection, int32_t engineCode, bool* isDatabaseError) {
    // Kept on the heap because of its size. Without a connection it stays zero, so no details are
    // appended and isDatabaseError becomes false.
    const auto extended = std::make_unique<quv::QV_EXT_ERROR>();  // 18 KB, all zero
    if (connection) quv::QV_connection_get_ext_errorW(connection, extended.get());
    if (isDatabaseError) *isDatabaseError = extended->code == -51;
    return String(FormatErrorMessage(engineCode, *extended, L""));
}

HRESULT QuvUtil::ChainQuvError(quv::Connection* connection, int32_t engineCode, const GUID& iid) {
    const HRESULT code = QuvErrorToHResult(engineCode);
    return guarded([&]() -> HRESULT {
        ComPtr<IErrorInfo> errorInfo;
        // This takes the error object away from the thread. If it is already a chain, the new
        // entry is added to it and earlier ones survive; otherwise a new chain is started. Either
        // way SetErrorInfo below has to hand it back, or the caller would find no error
        // information.
        GetErrorInfo(0, &errorInfo);
        ComPtr<IErrorChain> chain = query<IErrorChain>(errorInfo);
        if (!chain) RETURN_IF_FAILED(HxCreateInstance(CLSID_ErrorChain, chain));
        bool isDatabaseError = false;
        const String message = GetErrorText(connection, engineCode, &isDatabaseError);
        chain->Add(code, 0, L"norvDataSourcesJOV.QuvWorkspace.1"_bstr, iid, BString(message));
        JovCoreUtil::AddServerLog(isDatabaseError ? 2 : 100, L"QuvUtil::ChainQuvError", 102000, message);
        EventLog::Write(isDatabaseError ? 1 : 3, message, L"Geodatabase.ErrorReport", L"GeodatabaseProviderError", 0, false);
        SetErrorInfo(0, query<IErrorInfo>(chain).get());
        EventLog::IncrementCounter(L"ChainedError");
        return code;
    });
}

int32_t QuvUtil::DbmsId(const wchar_t* name) {
    // The comparison is exact and case-sensitive: "Oracle" gives 4, "oracle" gives -1. Since 0 is
    // the ID of an entry, callers must test for -1 and not for zero.
    const DbmsKind* found = name ? findKind([&](const DbmsKind& kind) { return std::wstring_view(kind.name) == name; }) : nullptr;
    return found ? found->id : -1;
}
String QuvUtil::DbmsName(int32_t id) {
    const DbmsKind* found = findKind([&](const DbmsKind& kind) { return kind.id == id; });
    return found ? String(found->name) : String();
}

}
