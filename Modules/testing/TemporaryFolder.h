#pragma once
#include <cstdint>
#include <filesystem>
#include <string>

inline namespace tessarin {

namespace testing_support {

// A new empty folder in the system's temporary folder; deleted with the object.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    const std::filesystem::path& path() const { return folder; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return folder / name; }
private:
    std::filesystem::path folder;
};

// of this process, in all files; counter: "rchar" (read) or "wchar" (written)
int64_t bytesMoved(const std::string& counter);

}

}
