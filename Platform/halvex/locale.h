#pragma once

inline namespace tessarin {

// Numbers read and write "." whatever locale the process has; no call here changes that locale for other threads.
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
