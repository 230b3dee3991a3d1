// What a program on this library begins with. A call that fails ends in an exception that says why, and objects come in a line:
//     const auto corner = create<IPnt>(CLSID_Pnt);
//     check(raster->Read(corner.get(), block.get()));
//     check(need<IRasterEdit>(raster)->Refresh());
#pragma once
#include <cstdio>
#include <string>
#include "frame/ErrorChain.h"
#include "paths/Opening.h"
#include "platform.h"

inline namespace tessarin {

// Error() is the code that the call answered.
class CallFailed final : public ComError {
public:
    explicit CallFailed(HRESULT code) : ComError(code), text(reasonFor(code) + ' ' + ComError::what()) {}
    const char* what() const noexcept override { return text.c_str(); }

private:
    static std::string reasonFor(HRESULT code) {
        ComPtr<IErrorInfo> info;
        GetErrorInfo(0, &info);
        ERRORINFO newest{};
        const auto records = query<IErrorRecords>(info);  // may still tell of an earlier call
        BString reason;
        if (records && SUCCEEDED(records->GetBasicErrorInfo(0, &newest)) && newest.hrError == code) info->GetDescription(&reason);
        return (reason.IsEmpty() ? RasterUtil::LoadErrorString(code) : String(reason)).ToUtf8();
    }
    std::string text;
};

inline void check(HRESULT result) { if (FAILED(result)) throw CallFailed(result); }

template <class T> ComPtr<T> create(const GUID& clsid) {
    ComPtr<T> object;
    check(HxCreateInstance(clsid, object));
    return object;
}

// The object's other interface, which it has to answer.
template <class T, class O> ComPtr<T> need(const O& object) {
    auto other = query<T>(object);
    if (!other) throw CallFailed(E_NOINTERFACE);
    return other;
}

}
