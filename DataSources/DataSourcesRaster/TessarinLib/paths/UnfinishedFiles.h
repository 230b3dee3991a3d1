// Files that remain in a folder if a process is killed while saving.
#pragma once
#include <filesystem>
#include "frame/api.h"

inline namespace tessarin {

// Whether there are unfinished files next to a dataset: from a save that was killed, or that is in progress. Listing a large folder takes
// longer than saving an image there: it is listed only every few seconds, and newer files are found later.
TESSARIN_API bool HasUnfinishedFiles(const std::filesystem::path& path);
TESSARIN_API void ForgetUnfinishedFiles(const std::filesystem::path& path);  // the next query for the same folder lists it again

}
