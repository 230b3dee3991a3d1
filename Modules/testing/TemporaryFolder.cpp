/*
 * Creates a uniquely named folder that goes away with its contents, and reads this process's I/O
 * counters from procfs.
 */
#include "Modules/testing/TemporaryFolder.h"
#include <cstdlib>
#include <fstream>
#include <system_error>

inline namespace tessarin {

namespace testing_support {

TemporaryFolder::TemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "tessarinXXXXXX").string();
    if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    folder = name;
}

TemporaryFolder::~TemporaryFolder() {
    // With an error_code, a failed removal is ignored instead of throwing out of the destructor.
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
}

int64_t bytesMoved(const std::string& counter) {
    std::ifstream counters("/proc/self/io");
    std::string name;
    int64_t bytes = 0;
    while (counters >> name >> bytes && name != counter + ":") {}
    return bytes;
}

}

}
