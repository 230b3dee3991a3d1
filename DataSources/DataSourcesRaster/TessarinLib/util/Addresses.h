#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An address without what lets others in: user and password, signatures, keys and tokens. Other texts stay as they are.
TESSARIN_API String WithoutSecrets(const String& address);

}
