// Enterprise workspaces need an engine that is not part of this system: every call fails, as without a connection.
#include <string>
#include <map>
#include <mutex>
#include "quv/quv.h"

// Functions with a result report failure through it and leave their output parameters as they
// were, while a clntStream can be constructed and throws -1 as an int32_t when it is used. Only
// the text for an engine code is really produced.
inline namespace tessarin {

namespace quv {

namespace { constexpr int32_t noEngine = -1; }

int32_t QV_connection_get_ext_errorW(Connection*, QV_EXT_ERROR*) { return noEngine; }

const wchar_t* QV_error_get_stringW(int32_t engineCode) {
    // Map entries keep their address when others are added, and a text is written just once, so a
    // pointer returned earlier is not disturbed. Neither object is destroyed, which keeps the
    // function usable during program exit.
    static auto& texts = *new std::map<int32_t, std::wstring>;  // returned strings stay valid
    static auto& mutex = *new std::mutex;
    const std::lock_guard lock(mutex);
    std::wstring& text = texts[engineCode];
    if (text.empty()) text = L"Engine error " + std::to_wstring(engineCode);
    return text.c_str();
}

bool QV_rdbms_dc_driver_is_installed(const char*) { return false; }
int32_t QV_dbtune_get_listW(Connection*, const wchar_t*, const wchar_t*, QV_DBTUNE_KEYWORDINFO***, int32_t*) { return noEngine; }
int32_t QV_dbtunekeywordinfo_get_parameters(QV_DBTUNE_KEYWORDINFO*, QV_DBTUNE_PARAMETERINFO***, int32_t*) { return noEngine; }
int32_t QV_dbtuneparameterinfo_get_valueW(QV_DBTUNE_PARAMETERINFO*, wchar_t[2048]) { return noEngine; }
void QV_dbtune_free_list(QV_DBTUNE_KEYWORDINFO**, int32_t) {}

clntStream::clntStream(Connection*) {}
void clntStream::update(const wchar_t*, const wchar_t*, int32_t, const wchar_t*) { throw noEngine; }
void clntStream::bind(int32_t, double*) { throw noEngine; }
void clntStream::execute() { throw noEngine; }

}

}
