#pragma once
#include <exception>

inline namespace tessarin {

// What `make` answers, or null when it throws: for factories whose constructors refuse what is not right.
template <class Make> auto orNull(Make&& make) -> decltype(make()) {
    try {
        return make();
    } catch (const std::exception&) {
        return nullptr;
    }
}

}
