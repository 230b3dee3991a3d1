// The library as a module: its string resources, and what it does when it is loaded and unloaded.
#pragma once
#include "platform.h"

inline namespace tessarin {

HMODULE libraryModule();
HMODULE resourceModule();  // the module with strings in the user's language; if there is none, the library itself

}
