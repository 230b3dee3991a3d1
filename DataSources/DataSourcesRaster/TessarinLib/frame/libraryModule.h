// The library as a module: where its texts come from and what it does when it is loaded and unloaded.
#pragma once
#include "platform.h"

inline namespace tessarin {

HMODULE libraryModule();
HMODULE resourceModule();  // texts of the user's language, else the library itself

}
