// The library that reconstructs surfaces from overlapping images. It is third-party and may be missing.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace SRUtil {

// Keeps the library loaded during its lifetime. Check and Recon return the library's result, or E_NOINTERFACE if the library is missing or
// lacks the function.
class TESSARIN_API Qelmane {
public:
    Qelmane();
    Qelmane(const Qelmane&) : Qelmane() {}
    Qelmane& operator=(const Qelmane& other);
    ~Qelmane();

    bool IsLibLoaded() const { return library != nullptr; }
    HRESULT Check(wchar_t* text, IPropertySet* options);
    HRESULT Recon(wchar_t* text, IPropertySet* options, ITrackCancel* cancel, IGPMessages* messages);

private:
    HMODULE library;
};

}

}
