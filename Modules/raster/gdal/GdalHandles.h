// The GDAL datasets that are open on one file, and who may use them: many readers, or one thread alone.
#pragma once
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "objects/cloud/StoreSettings.h"
#include "os/fileLocks.h"

inline namespace tessarin {

// Each reader takes a handle from a pool. While the file is open for update, readers take turns with the handle for update: other handles
// would not see what was written through it.
class GdalHandles {
public:
    class ExclusiveAccess;
    class Reader;
    class ArrayReader;

    // store: settings of the cloud store that contains the file, as of the time when it was opened
    GdalHandles(const std::string& name, const CPLStringList& options, const cloud::StoreSettingsPtr& store);
    GdalHandles(const GdalHandles&) = delete;
    GdalHandles& operator=(const GdalHandles&) = delete;

    std::string Name() const;
    bool IsReplaced() const;  // another program has replaced it by another file
    // snapshot: another object for the same file, whose remembered state is used to save a disk access.
    bool IsGone(const GdalHandles* snapshot = nullptr) const;  // replaced or deleted
    bool IsThere() const;  // not replaced or deleted; also true while one thread has exclusive access, and may be replacing it
    bool IsRewritten(const GdalHandles* snapshot = nullptr) const;  // by others, since it was last opened
    bool IsWrittenSinceFork() const;  // for a forked process: also true for a file that did not exist then
    bool IsFolder() const { return identity.isFolder; }  // whose files may be rewritten unnoticed
    static constexpr const char* replaced = "another program replaced the file; open it again";
    bool HasWriter() const;
    int64_t WritesSeen() const;  // number of writes by other processes and programs that new readers see

    // For the thread with exclusive access
    GDALDatasetUniquePtr Open(std::string* reason = nullptr) const;  // one more handle for reading; reason: GDAL's message
    void Keep(GDALDatasetUniquePtr reader);  // for the next reader
    void CloseIdle();
    HRESULT OpenWriter(GDALDatasetUniquePtr& dataset);  // for SetWriter; keeps other processes from writing
    void SetWriter(GDALDatasetUniquePtr dataset);
    GDALDataset* Writer() const { return writer.get(); }  // null: the file is not open for update
    void CloseWriter();
    HRESULT Lock();  // E_PENDING while another process writes the file, or has locked it to read, as HDF5 does
    void Unlock();
    HRESULT LockToRead();  // E_PENDING while another process writes the file; otherwise prevents that until Unlock
    HRESULT RefuseWhileWritten();  // E_PENDING while another process writes the file; releases this process's lock
    void RememberIdentity();  // of the file that has this name now, and its state, as this process has left it
    void Rename(const std::string& newName);
    int64_t CountWritesOfOthers(const GdalHandles* snapshot = nullptr) const;  // also those that new readers do not see yet

    // For OpenFiles
    static int64_t Uses();  // of handles, by all files
    bool HasIdle(int64_t& lastUse) const;
    std::vector<GDALDatasetUniquePtr> TakeIdle();
    void Pause(std::chrono::steady_clock::time_point end);  // nobody gets a handle until Resume; those with one have until `end` to finish
    void Resume();
    // Locks `openFiles`, for a thread that uses a handle. A thread that forks the process holds this mutex, and does not wait for threads
    // blocked here.
    std::unique_lock<std::mutex> LockOpenFiles(std::mutex& openFiles) const;
    void ResetAfterFork(std::vector<std::shared_ptr<void>>& inherited);  // in a forked process, after a pause

private:
    struct Arrays {  // of a multidimensional file, for one thread at a time
        GDALDatasetUniquePtr dataset;
        std::map<std::string, std::shared_ptr<GDALMDArray>> byPath;
    };
    struct Identity {  // the file that a name resolves to; number 0: neither a regular file nor a folder
        uint64_t device = 0, number = 0;
        bool isFolder = false;
        bool operator==(const Identity&) const = default;
    };
    struct Content {  // changes with each write
        int64_t size = 0, seconds = 0, nanoseconds = 0;
        bool operator==(const Content&) const = default;
    };
    static Identity identityOf(const std::string& name);
    static Content contentOf(const std::string& name);
    bool hasOtherIdentity() const;
    bool isThere(const GdalHandles* snapshot = nullptr) const;
    bool isWrittenByOthers() const;
    bool isAtRest() const { return isExclusive + readers <= blockedThreads; }
    HRESULT lockAs(int operation);
    GDALDatasetUniquePtr open(bool update, std::string* reason) const;
    // Returns an idle handle, or what `open` returns; null: no handle can be opened, or the caller gets the one for update.
    template <class Handle> Handle acquire(std::vector<Handle>& pool, std::optional<GuardedFile>& guarded, const auto& open);
    template <class Handle> void release(std::vector<Handle>& pool, Handle& handle, bool isWriter);

    mutable std::mutex mutex;  // never held while GDAL works
    mutable std::condition_variable changed;
    std::vector<GDALDatasetUniquePtr> idle;
    std::vector<std::unique_ptr<Arrays>> idleArrays;
    GDALDatasetUniquePtr writer;
    bool isSpoilt = false;  // a read through the writer has failed: GDAL may have cached zeros instead of pixels
    int32_t readers = 0, exclusiveWaiters = 0;
    bool isExclusive = false;  // one thread has exclusive access
    mutable int32_t blockedThreads = 0;  // threads with a handle that wait in LockOpenFiles: a fork need not wait for them
    int64_t lastUse = 0;

    std::string name;
    Identity identity;
    Content content;
    int64_t writesSeen = 0;
    const CPLStringList options;
    const cloud::StoreSettingsPtr store;
    FileLock lock;
};

// Exclusive access within a scope: readers have finished, others wait. At its end the file's lock is released, too, unless the file stays
// open for update.
class GdalHandles::ExclusiveAccess {
public:
    explicit ExclusiveAccess(GdalHandles& handles);
    ExclusiveAccess(GdalHandles& handles, std::try_to_lock_t);  // false if others use it or wait for it
    ~ExclusiveAccess();
    ExclusiveAccess(const ExclusiveAccess&) = delete;
    ExclusiveAccess& operator=(const ExclusiveAccess&) = delete;
    explicit operator bool() const { return guarded.has_value(); }
    const FailedReads failedReads;
private:
    GdalHandles& handles;
    std::optional<GuardedFile> guarded;
};

// A handle for reading within a scope: one of the pool, or the one for update, exclusively. A thread takes one at a time.
class GdalHandles::Reader {
public:
    explicit Reader(GdalHandles& handles);
    ~Reader();
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    // Null: the file cannot be opened any more, or a read through its handle for update has failed.
    GDALDataset* Dataset() const { return !isWriter ? handle.get() : handles.isSpoilt ? nullptr : handles.writer.get(); }
    bool IsWriter() const { return isWriter; }
    const FailedReads failedReads;
private:
    GdalHandles& handles;
    GDALDatasetUniquePtr handle;
    bool isWriter = false;
    std::optional<GuardedFile> guarded;
};

// A handle for reading arrays within a scope. Meanwhile no thread has exclusive access.
class GdalHandles::ArrayReader {
public:
    explicit ArrayReader(GdalHandles& handles);
    ~ArrayReader();
    ArrayReader(const ArrayReader&) = delete;
    ArrayReader& operator=(const ArrayReader&) = delete;
    GDALDataset* Dataset() const { return arrays ? arrays->dataset.get() : nullptr; }  // null: the file has no arrays, or was replaced
    GDALMDArray* Array(const std::string& path);
    void Keep() { isKept = true; }  // for the next ArrayReader
private:
    GdalHandles& handles;
    std::optional<GuardedFile> guarded;
    std::unique_ptr<Arrays> arrays;
    bool isKept = false;
    const FailedReads failedReads;
};

}
