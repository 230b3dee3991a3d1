// Files that remain in a folder if a process is killed while saving.
#pragma once
#include <filesystem>
#include "frame/api.h"

inline namespace tessarin {

// Whether there are unfinished files next to a dataset: from a save that was killed, or that is in progress. Large folders are not listed
// on every call, because that takes longer than saving an image: files created in the last few seconds may be missed.
TESSARIN_API bool HasUnfinishedFiles(const std::filesystem::path& path);
TESSARIN_API void ForgetUnfinishedFiles(const std::filesystem::path& path);  // the next query for the same folder lists it again

}
