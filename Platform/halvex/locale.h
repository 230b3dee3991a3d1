#pragma once
#include <clocale>

inline namespace tessarin {

// The locale for numbers with ".", and for letters of every alphabet, independent of the process's locale. The locale of other threads is
// never changed.
locale_t plainLocale();

class ScopedPlainLocale {
public:
    ScopedPlainLocale() : oldLocale(uselocale(plainLocale())) {}
    ~ScopedPlainLocale() { uselocale(oldLocale); }
    ScopedPlainLocale(const ScopedPlainLocale&) = delete;
    ScopedPlainLocale& operator=(const ScopedPlainLocale&) = delete;
private:
    const locale_t oldLocale;
};

}
