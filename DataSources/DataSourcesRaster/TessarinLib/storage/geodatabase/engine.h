// The storage engine's names without their namespace, for everything in this folder.
#pragma once
#include "platform.h"

inline namespace tessarin {

using namespace quv;

}
