#pragma once
#include <array>
#include <string>
#include "halvex/String.h"

inline namespace tessarin {

namespace workspaces {

// Makes a relative folder path absolute, so that it stays valid if the process changes its working directory. Returns the relative path if
// the absolute one is not accessible: below a folder without access rights, only the relative one works.
std::string AbsoluteFolderPath(const std::string& folder);

// The location of a workspace, for processes that may change their working directory.
class FolderPath {
public:
    FolderPath() = default;
    FolderPath(const String& path);
    static FolderPath InMemory(const String& name);
    String Path() const;  // as given; absolute if the working directory has changed since
    bool ResolvesElsewhere(const String& path) const;  // true if `path` begins with `originalPath`, which now resolves to another folder

private:
    String originalPath, absolutePath;  // absolutePath: empty if `originalPath` is absolute, or a name in memory
    std::array<uint64_t, 4> originalFolder{};
};

}

}
