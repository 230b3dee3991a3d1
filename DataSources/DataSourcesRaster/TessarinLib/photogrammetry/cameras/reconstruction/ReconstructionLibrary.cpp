/*
 * Binds to the library at run time: each object holds one load of it, and each call looks up its
 * function by name.
 */
#include "photogrammetry/cameras/reconstruction/ReconstructionLibrary.h"
#include <utility>
#include "os/modules.h"

inline namespace tessarin {

namespace SRUtil {

namespace {

template <class... Arguments> HRESULT call(HMODULE library, const char* name, Arguments... arguments) {
    using Function = HRESULT (*)(Arguments...);
    // The signature is deduced from the arguments, so their types must match the exported function
    // exactly; nothing checks this.
    const auto function = library ? reinterpret_cast<Function>(GetProcAddress(library, name)) : nullptr;
    return function ? function(arguments...) : E_NOINTERFACE;
}

}

Qelmane::Qelmane() : library(LoadLibraryW(L"Qelmlib.dll")) {}
Qelmane::~Qelmane() {
    if (library) FreeLibrary(library);
}

Qelmane& Qelmane::operator=(const Qelmane& other) {
    // The copy loads the library anew. After the swap its destructor releases the handle held
    // before, also on self-assignment.
    Qelmane copy(other);
    std::swap(library, copy.library);
    return *this;
}

HRESULT Qelmane::Check(wchar_t* text, IPropertySet* options) { return call(library, "Check", text, options); }
HRESULT Qelmane::Recon(wchar_t* text, IPropertySet* options, ITrackCancel* cancel, IGPMessages* messages) {
    return call(library, "Recon", text, options, cancel, messages);
}

}

}
