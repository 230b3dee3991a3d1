// The library that reconstructs surfaces from overlapping pictures. It comes from elsewhere and may be missing.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace SRUtil {

// Loaded while the object lives. Each call answers what the library does, or E_NOINTERFACE when it is missing or has no such function.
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
