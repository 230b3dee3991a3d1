#pragma once
#include <clocale>

inline namespace tessarin {

// The locale for numbers with ".", and for letters of every alphabet, independent of the process's locale. The locale of other threads is
// never changed.
locale_t plainLocale();

class ScopedPlainLocale {
public:
    ScopedPlainLocale() : before(uselocale(plainLocale())) {}
    ~ScopedPlainLocale() { uselocale(before); }
    ScopedPlainLocale(const ScopedPlainLocale&) = delete;
    ScopedPlainLocale& operator=(const ScopedPlainLocale&) = delete;
private:
    const locale_t before;
};

}
