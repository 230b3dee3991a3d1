#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

struct ErrorText {  // the message of an error code
    HRESULT code;
    StringResource text;
};
std::span<const ErrorText> errorTexts();
std::span<const StringResource> otherTexts();  // messages that belong to no code, names of units and of band combinations

}
