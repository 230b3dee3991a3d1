// What saves leave in a folder when their process is killed.
#pragma once
#include <filesystem>
#include "frame/api.h"

inline namespace tessarin {

// Whether unfinished files of a dataset lie beside it: of a save that was killed, or that goes on. To list a full folder takes longer than
// to save a picture there: that is done every few seconds, and what came since then is found later.
TESSARIN_API bool HasUnfinishedFiles(const std::filesystem::path& path);
TESSARIN_API void ForgetUnfinishedFiles(const std::filesystem::path& path);  // beside it: the next question lists the folder

}
