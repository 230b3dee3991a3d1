#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// For files that come with an image and are only read: "a_RPC.TXT" is found as "a_rpc.txt". The path as it is on disk; empty when there is
// none.
TESSARIN_API String FindFileNoCase(const wchar_t* path);

}
