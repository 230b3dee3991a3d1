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
    static std::string KeyOf(const std::string& name);  // one text for one file, whatever way leads to it; those of its parts follow it

    // The open file of this key, else a new one. One that another program has replaced or deleted gives way: its users keep what they have
    // open.
    std::shared_ptr<GdalFile> Find(const std::string& key, const Make& make);
    // Opens all parts of this key's file anew, if it was rewritten where it lies: some libraries go on with what they know of it as long as
    // one of them is open.
    void RenewParts(const std::string& key);
    std::shared_ptr<GdalFile> Create(const std::string& key, const Make& make);  // null when it is open
    bool IsOpen(const std::string& name);
    void Rename(GdalFile& file, const std::string& newName);
    void Leave(GdalFile& file);  // it is closed for good

    // The system lets a process open some thousand files. When too few are left for those that are read here, the handles that were not
    // used for longest are closed, many at a time; who reads there again opens the file again.
    void MakeRoom(const GdalHandles* opening = nullptr);  // opening: what the calling thread works with
    void CloseForgotten();  // the same, once enough were used since
    void EndInherited();  // in a forked process, before GDAL opens a file there

    // GDAL has one cache for all files, and looks through all that waits there for the disk when it needs room for more. So it grows with
    // them, and once it may not, some store what they have before another one goes on. needed: bytes that this one is about to put there.
    void StoreForgotten(const GdalFile& writer, int64_t needed);

    // Some drivers make their list of options at the first question, and show an empty one meanwhile. A process that is forked then would
    // never see another one: forks wait.
    std::mutex asking;

private:
    OpenFiles();
    // Around a fork. The parent's files stay his: the new process must not move his place in them, nor write or close what he has begun.
    void pause();  // threads that are inside GDAL would leave its locks to the new process
    void goOn();
    void resetAfterFork();

    void enter(const std::string& key, const Make& make, std::shared_ptr<GdalFile>& file);

    std::mutex mutex;
    std::condition_variable closed;
    std::map<std::string, std::weak_ptr<GdalFile>> files;
    std::set<GdalFile*> unclosed;  // all that are not closed for good
    std::vector<std::shared_ptr<void>> inherited;  // from the parent of a forked process, what must not stay open
    std::atomic<bool> hasInherited = false;
    std::chrono::milliseconds patience{1000};  // with threads that are inside GDAL when the process forks
    std::atomic<int64_t> nextLook = 0;  // after so many uses of handles it is asked again how many files are left
};

}
