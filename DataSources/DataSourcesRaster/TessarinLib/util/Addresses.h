#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An address without credentials: user and password, signatures, keys and tokens are removed. Other strings are returned unchanged.
TESSARIN_API String WithoutSecrets(const String& address);

}
