#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Case-insensitive search for files that accompany an image and are only read: "a_RPC.TXT" finds "a_rpc.txt". Returns the path as it is on
// disk; empty if there is none.
TESSARIN_API String FindFileNoCase(const wchar_t* path);

}
