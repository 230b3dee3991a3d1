// Scheduling of readers and writers of a database, and the check whether the disk has room for a transaction.
#include <algorithm>
#include <filesystem>
#include <sqlite3.h>
#include <sys/statvfs.h>
#include "halvex/text.h"
#include "objects/pixels/enumerations.h"
#include "objects/table/Database.h"
#include "objects/table/TableLocks.h"
#include "yorb/workers.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace tables {
namespace {

thread_local std::vector<std::pair<const Database*, Database*>> snapshots;  // of this thread: the connections that it reads instead

Database* snapshotOf(const Database& database) {
    const auto found = std::find_if(snapshots.begin(), snapshots.end(), [&](const auto& entry) { return entry.first == &database; });
    return found == snapshots.end() ? nullptr : found->second;
}

}

ReadAccess::ReadAccess(Database& database, bool preferSeparate) : database(database), source(snapshotOf(database)) {
    const auto hasOtherWriter = [&] {
        const uintptr_t writer = database.currentWriter();
        return writer && writer != ScopedPrincipal::Current();
    };
    if (!source && (hasOtherWriter() || (preferSeparate && !database.hasOpenChange()))) lent = database.acquireReader();
    if (!source && !lent) {
        lock = std::unique_lock(database.mutex);
        if (!hasOtherWriter() || !(lent = database.acquireReader())) {
            source = &database;
            return;
        }
    }
    if (lent) source = lent.get();
    lock = std::unique_lock(source->mutex);
}

ReadAccess::~ReadAccess() {
    lock.unlock();
    if (lent) database.releaseReader(std::move(lent));
}

WriteAccess::WriteAccess(Database& database, bool isPatient) : lock(database.mutex, std::defer_lock) {
    using Clock = std::chrono::steady_clock;
    const uintptr_t self = ScopedPrincipal::Current();
    const auto hasOtherWriter = [&] {
        const uintptr_t writer = database.writer;
        return writer && writer != self;
    };
    const auto end = Clock::now() + std::chrono::milliseconds(Database::shortTimeout);
    if (isPatient) lock.lock();
    else while (hasOtherWriter() || !lock.try_lock()) {  // a thread that takes part in a change holds the mutex for long
        if (Clock::now() >= end) { result = TABLE_E_LOCKED; return; }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    uint64_t steps = database.steps;
    auto lastStep = Clock::now();
    while (hasOtherWriter()) {  // never while this thread holds the mutex already: nobody could have begun a change then
        if (!isPatient && Clock::now() >= end) { result = TABLE_E_LOCKED; return; }
        database.changeEnded.wait_for(lock, std::chrono::milliseconds(100));
        if (YorbThreading::IsCanceled()) { result = RASTER_E_CANCELLED; return; }
        if (std::exchange(steps, database.steps) != database.steps) lastStep = Clock::now();
        else if (Clock::now() - lastStep >= database.patience) {
            result = reportFailure(TABLE_E_LOCKED, L"Another thread is writing to the geodatabase.");
            return;
        }
    }
    ++database.steps;
}

HRESULT Database::enterChange() {
    RETURN_IF_FAILED(lateFailure());
    RETURN_IF_FAILED(broken);
    if (std::exchange(cursorTransaction, false)) RETURN_IF_FAILED(commit());
    if (changes++ == 0) {
        writer = ScopedPrincipal::Current();
        changeThread = std::this_thread::get_id();
    }
    return S_OK;
}

void Database::leaveChange() {
    if (--changes > 0) return;
    writer = 0;
    changeThread = {};
    changeEnded.notify_all();
}

void Database::recordTableUse(const std::string& table, const std::shared_ptr<TableLock>& tableLock) {
    const std::lock_guard guard(mutex);
    const auto last = std::find_if(createdTables.rbegin(), createdTables.rend(), [&](const CreatedTable& item) {
        return sqlite3_stricmp(item.name.c_str(), table.c_str()) == 0;
    });
    if (last != createdTables.rend()) last->uses.push_back(tableLock);
}

void Database::releaseCreatedTables(size_t keptCount) {
    for (; createdTables.size() > keptCount; createdTables.pop_back())
        for (const auto& user : createdTables.back().uses)
            if (const auto tableLock = user.lock()) tableLock->unlock();
}

HRESULT Database::contentVersion(int64_t& version) {
    version = 0;
    const std::lock_guard watcherLock(watcherMutex);
    if (!watcher && !(watcher = acquireReader())) return S_OK;
    const std::lock_guard guard(watcher->mutex);
    RETURN_IF_FAILED(watcher->queryNumber("PRAGMA data_version", version));
    ++version;
    return S_OK;
}

void Database::closeWatcher() {
    const std::lock_guard watcherLock(watcherMutex);
    watcher.reset();
}

// Disk space. What a transaction writes is in SQLite's write-ahead log until it ends, and is then copied into the file. The log is only
// truncated once all that was committed in it is in the file, which is no longer possible on a full disk.

static constexpr size_t largeChange = 4 << 20;  // bytes. Smaller transactions are not worth a check of the disk

void Database::countInsertedBytes(size_t bytes) {
    const bool wasLarge = insertedBytes >= largeChange;
    insertedBytes += bytes;
    if (wasLarge || insertedBytes < largeChange) return;
    guarded([&] {  // so far SQLite holds the transaction in memory
        if (const auto reader = acquireReader()) {
            reader->run("PRAGMA wal_checkpoint(PASSIVE)");
            releaseReader(reader);
        }
    });
}

HRESULT Database::checkDiskSpace() {
    const char* const file = sqlite3_db_filename(handle, nullptr);
    if (insertedBytes < largeChange || !file || !*file) return S_OK;
    if (const int code = sqlite3_db_cacheflush(handle); code != SQLITE_OK && (code & 0xFF) != SQLITE_BUSY) return failure(code);
    int64_t pages = 0, pageBytes = 0;
    std::error_code error;
    struct statvfs disk;
    RETURN_IF_FAILED(queryNumber("PRAGMA page_count", pages));
    RETURN_IF_FAILED(queryNumber("PRAGMA page_size", pageBytes));
    const auto size = int64_t(std::filesystem::file_size(file, error));
    if (error || statvfs(file, &disk) != 0 || disk.f_blocks == 0) return S_OK;
    const bool fits = pages * pageBytes - size <= int64_t(disk.f_bavail) * int64_t(disk.f_frsize);
    return fits ? S_OK : reportFailure(STG_E_MEDIUMFULL, L"There is not enough disk space for the change.");
}

void Database::truncateLog() {  // unless somebody is still reading from the log
    if (std::exchange(insertedBytes, 0) < largeChange) return;
    sqlite3_busy_timeout(handle, busyTimeout / 5);
    sqlite3_wal_checkpoint_v2(handle, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    sqlite3_busy_timeout(handle, busyTimeout);
}

Snapshot::Snapshot(std::shared_ptr<Database> from) : database(std::move(from)) {
    if (!database || snapshotOf(*database)) return;
    const uintptr_t writer = database->currentWriter();
    if (writer ? writer == ScopedPrincipal::Current() : database->hasOpenChange()) return;
    reader = database->acquireReader();
    if (!reader) return;
    int64_t tables, versionBefore, versionAfter;
    if (FAILED(database->contentVersion(versionBefore))) versionBefore = 0;
    const bool hasBegun = SUCCEEDED(reader->run("BEGIN")) && SUCCEEDED(reader->queryNumber("SELECT 1 FROM sqlite_master LIMIT 1", tables));
    if (!hasBegun) return;
    snapshots.emplace_back(database.get(), reader.get());
    // An exception from here would leave the thread with a destroyed reader.
    const HRESULT status = guarded([&] { return database->contentVersion(versionAfter); });
    if (SUCCEEDED(status) && versionAfter == versionBefore) number = versionAfter;  // nothing was committed meanwhile
}

Snapshot::~Snapshot() {
    if (!reader) return;
    std::erase_if(snapshots, [&](const auto& entry) { return entry.second == reader.get(); });
    if (!sqlite3_get_autocommit(reader->connection())) sqlite3_exec(reader->connection(), "COMMIT", nullptr, nullptr, nullptr);
    database->releaseReader(reader);
}

}

}
