#pragma once
#include <array>
#include <string>
#include "halvex/String.h"

inline namespace tessarin {

namespace workspaces {

// A relative path of a folder made whole: it leads there also when the process is elsewhere later. Below a folder that is closed to the
// user only the given one leads there.
std::string WholeFolderPath(const std::string& folder);

// Where a workspace lies, for a process that may go to another folder.
class FolderPath {
public:
    FolderPath() = default;
    FolderPath(const String& path);
    static FolderPath InMemory(const String& name);
    String Path() const;  // as it was given while the process is where it was then, else the whole one
    bool LeadsElsewhere(const String& path) const;  // by now, though it begins as the one that was given

private:
    String given, whole;  // whole: empty where no folder counts
    std::array<uint64_t, 4> givenIn{};
};

}

}
