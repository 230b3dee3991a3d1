/*
 * Looks for names of unfinished files in the folder of a dataset. Listings of large folders are
 * kept for up to ten seconds and shared by the threads of a process; ForgetUnfinishedFiles drops
 * one early.
 */
#include "paths/UnfinishedFiles.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <vector>
#include <unistd.h>
#include "paths/PathStrings.h"

inline namespace tessarin {

namespace {

using Clock = std::chrono::steady_clock;

struct Listing {
    // Taken before the folder is read, so the time spent reading counts towards the age.
    Clock::time_point time = Clock::now();
    size_t files = 0;
    std::vector<std::string> unfinished;

    explicit Listing(const std::filesystem::path& folder) {
        std::error_code error;
        // An error ends the loop and keeps the names found so far. A bare file name has an empty
        // parent, which stands for the current directory.
        for (std::filesystem::directory_iterator file(folder.empty() ? "." : folder, error), end; !error && file != end;
             file.increment(error)) {
            const std::string name = file->path().filename();
            if (name.starts_with('~') || name.find(unfinishedMark) != name.npos) unfinished.push_back(name);
            ++files;
        }
    }
};

struct Listings {
    const pid_t process = getpid();
    std::mutex mutex;
    std::map<std::filesystem::path, Listing> byFolder;
    // A thread of the parent may have held the lock when this process was forked: the process creates its own listings.
    static Listings& Get() {
        static std::atomic<Listings*> instance;
        Listings* listings = instance;
        if (!listings || listings->process != getpid()) instance = listings = new Listings;
        return *listings;
    }
};

}

bool HasUnfinishedFiles(const std::filesystem::path& path) {
    const std::string name = finishedName(path.filename().string());
    auto& [process, mutex, byFolder] = Listings::Get();
    std::unique_lock guard(mutex);
    // A folder of 999 files is listed again on the next query; one of 1000 is kept.
    std::erase_if(byFolder, [now = Clock::now()](const auto& entry) {
        return entry.second.files < 1000 || now - entry.second.time > std::chrono::seconds(10);
    });
    auto entry = byFolder.find(path.parent_path());
    if (entry == byFolder.end()) {
        guard.unlock();  // listing a remote folder takes long, and other threads save to other folders
        Listing listing(path.parent_path());
        guard.lock();
        // Another thread may have stored a listing meanwhile; this one replaces it.
        entry = byFolder.insert_or_assign(path.parent_path(), std::move(listing)).first;
    }
    return std::ranges::any_of(entry->second.unfinished, [&](const std::string& other) { return other.find(name) != other.npos; });
}

void ForgetUnfinishedFiles(const std::filesystem::path& path) {
    auto& [process, mutex, byFolder] = Listings::Get();
    const std::lock_guard guard(mutex);
    byFolder.erase(path.parent_path());
}

}
