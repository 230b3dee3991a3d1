#pragma once
#include <clocale>

inline namespace tessarin {

// Numbers read and write "." whatever locale the process has, and letters are those of every alphabet. No call here changes the locale of
// other threads.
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
