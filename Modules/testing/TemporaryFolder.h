#pragma once
#include <filesystem>

inline namespace tessarin {

namespace testing_support {

// A new empty folder below the system's temporary folder; gone with the object.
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

}

}
