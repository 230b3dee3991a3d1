// Replaces the surface reconstruction library in the tests of its callers.
#include <cstdint>
#include <cwchar>

inline namespace tessarin {

extern "C" {

__attribute__((visibility("default"))) int32_t Check(const wchar_t* text, void* options) {
    return options ? -1 : int32_t(std::wcslen(text));
}
__attribute__((visibility("default"))) int32_t Recon(const wchar_t* text, void* options, void* cancel, void* messages) {
    return options && !cancel && !messages ? int32_t(std::wcslen(text)) : -1;
}

}

}
