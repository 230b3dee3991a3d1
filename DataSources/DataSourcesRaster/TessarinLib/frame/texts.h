#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

struct ErrorText {  // what an error code says to people
    HRESULT code;
    StringResource text;
};
std::span<const ErrorText> errorTexts();
std::span<const StringResource> otherTexts();  // messages that belong to no code, names of units and of band combinations

}
