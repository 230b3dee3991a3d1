// For programs that use this library: check() throws the reason and the source line of a failed call, and create() makes an object:
//
//     const auto corner = create<IPnt>(CLSID_Pnt);
//     check(raster->Read(corner.get(), block.get()));
//     check(need<IRasterEdit>(raster)->Refresh());
#pragma once
#include <cstdio>
#include <filesystem>
#include <string>
#include "frame/ErrorChain.h"
#include "paths/Opening.h"
#include "platform.h"

inline namespace tessarin {

struct SourceLine { const char* file; int line; };

// Error() is the HRESULT that the call returned.
class CallFailed final : public ComError {
public:
    explicit CallFailed(HRESULT code) : ComError(code), text(reasonFor(code) + ' ' + ComError::what()) {}
    CallFailed(HRESULT code, const SourceLine& caller) : CallFailed(code) {
        text += " at " + std::filesystem::path(caller.file).filename().string() + ':' + std::to_string(caller.line);
    }
    const char* what() const noexcept override { return text.c_str(); }

private:
    static std::string reasonFor(HRESULT code) {
        ComPtr<IErrorInfo> info;
        GetErrorInfo(0, &info);
        ERRORINFO newest{};
        const auto records = query<IErrorRecords>(info);  // may still describe an earlier call
        BString reason;
        if (records && SUCCEEDED(records->GetBasicErrorInfo(0, &newest)) && newest.hrError == code) info->GetDescription(&reason);
        return (reason.IsEmpty() ? RasterUtil::LoadErrorString(code) : String(reason)).ToUtf8();
    }
    std::string text;
};

// Throws CallFailed for a failure code. S_FALSE is not a failure: nothing was found, or there was nothing to do. Callers omit `caller`:
// the compiler fills in their source line. The reason may be that of an earlier, unchecked failure with the same code, unless
// SetErrorInfo(0, nullptr) was called in between.
inline void check(HRESULT status, SourceLine caller = {__builtin_FILE(), __builtin_LINE()}) {
    if (FAILED(status)) throw CallFailed(status, caller);
}

template <class T> ComPtr<T> create(const GUID& clsid, SourceLine caller = {__builtin_FILE(), __builtin_LINE()}) {
    ComPtr<T> object;
    check(HxCreateInstance(clsid, object), caller);
    return object;
}

// Another interface of the object. Throws if the object does not support it.
template <class T, class O> ComPtr<T> need(const O& object, SourceLine caller = {__builtin_FILE(), __builtin_LINE()}) {
    auto result = query<T>(object);
    if (!result) throw CallFailed(E_NOINTERFACE, caller);
    return result;
}

}
