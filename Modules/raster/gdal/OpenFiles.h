// The files that this process has open, by path.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

inline namespace tessarin {

class GdalFile;
class GdalHandles;

// An entry stays until its file is closed for good, so that no file is opened that is still being written.
class OpenFiles {
public:
    using Make = std::function<std::shared_ptr<GdalFile>()>;

    static OpenFiles& Get();
    static std::string KeyOf(const std::string& name);  // one string per file, whatever path leads to it; keys of its parts begin with it

    // The open file with this key, or a new one. A file that another program has replaced or deleted is removed from the list: its users
    // keep what they have open.
    std::shared_ptr<GdalFile> Find(const std::string& key, const Make& make);
    // Reopens all parts of this key's file if the file was rewritten in place: as long as one part is open, some libraries keep using what
    // they know of the old content.
    void RenewParts(const std::string& key);
    std::shared_ptr<GdalFile> Create(const std::string& key, const Make& make);  // null when it is open
    bool IsOpen(const std::string& name);
    void Rename(GdalFile& file, const std::string& newName);
    void Leave(GdalFile& file);  // it is closed for good

    // A process can open only some thousand files. If too few are left for those that are read here, the least recently used handles are
    // closed, many at a time; the next read opens the file again.
    void CloseLeastRecentlyUsed(const GdalHandles* callerHandles = nullptr);  // callerHandles: those that the calling thread uses
    void LimitOpenHandles();  // calls CloseLeastRecentlyUsed once enough handles were used since the last call
    void EndInherited();  // in a forked process, before GDAL opens a file there

    // GDAL has one cache for all files, and searches all dirty blocks in it when it needs room for more. So the cache grows with the dirty
    // blocks, and once it must not grow any more, other files are flushed before the writer adds `needed` bytes.
    void FlushOtherFiles(const GdalFile& writer, int64_t needed);

    // Held while a driver's options are queried. Some drivers build their list at the first query, and return an empty one meanwhile: a
    // process that is forked then would always get the empty one, so forks wait.
    std::mutex optionsMutex;

private:
    OpenFiles();
    // Called around a fork. The parent's files stay its own: the new process must not move the position in them, nor write or close what
    // the parent has begun.
    void pause();  // threads inside GDAL would leave its locks taken in the new process
    void resume();
    void resetAfterFork();

    void enter(const std::string& key, const Make& make, std::shared_ptr<GdalFile>& file);

    std::mutex mutex;
    std::condition_variable closed;
    std::map<std::string, std::weak_ptr<GdalFile>> files;
    std::set<GdalFile*> unclosed;  // all that are not closed for good
    std::vector<std::shared_ptr<void>> inherited;  // from the parent of a forked process, what must not stay open
    std::atomic<bool> hasInherited = false;
    std::chrono::milliseconds forkTimeout{1000};  // how long a fork waits for threads inside GDAL
    std::atomic<int64_t> nextCount = 0;  // number of handle uses after which the free file descriptors are counted again
};

}
