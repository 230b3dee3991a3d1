#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

struct ErrorMessage {  // the message of an error code
    HRESULT code;
    StringResource text;
};
std::span<const ErrorMessage> errorMessages();
std::span<const StringResource> otherStrings();  // messages that belong to no code, names of units and of band combinations

}
