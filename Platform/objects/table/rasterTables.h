#pragma once
#include <memory>
#include <mutex>
#include "com/types.h"
#include "halvex/String.h"
#include "objects/forward.h"

inline namespace tessarin {

class ScopedPrincipal;
namespace tables { class Database; class Change; class Snapshot; class TableLock; }

// Creates the four tables of a raster. DATASET_E_EXISTS if one of them exists already.
HRESULT CreateRasterTables(IWorkspace* workspace, const wchar_t* columnName);

// An atomic change of a geodatabase, which may take long: a transaction, or a savepoint in the open one. Meanwhile the other threads of
// the process read the last committed state, and wait before they write; writers in other processes wait for 5 seconds, then get
// TABLE_E_LOCKED. A change must begin and end on the same thread; changes can be nested. Threads of runWorkers take part in the change of
// their caller.
class RasterChange {
public:
    explicit RasterChange(IWorkspace* workspace);
    ~RasterChange();  // rolls back what was not committed
    RasterChange(const RasterChange&) = delete;
    HRESULT begin();  // E_INVALIDARG for a workspace without transactions; TABLE_E_LOCKED after waiting too long
    HRESULT beginSoon();  // TABLE_E_LOCKED if somebody else still writes after a fraction of a second
    HRESULT commit();  // if it fails, everything is rolled back, but others can only write once this object is destroyed
private:
    void end();
    HRESULT enter(bool isPatient);
    const std::shared_ptr<tables::Database> database;
    std::unique_ptr<tables::Change> change;
    std::unique_lock<std::recursive_mutex> alone;
};

// Lets a thread that was not started by runWorkers take part in the open change of another thread. Create this object at the start of the
// thread: as long as it exists, the thread reads and writes inside that change. Without it, the thread could only write after the change
// has ended.
class RasterChangeHelper {
public:
    explicit RasterChangeHelper(IWorkspace* workspace);
    ~RasterChangeHelper();
    RasterChangeHelper(const RasterChangeHelper&) = delete;
private:
    const std::unique_ptr<ScopedPrincipal> principal;
};

// As long as this exists, its thread reads the geodatabase in one committed state, whatever others write, so that the rows that describe a
// raster are consistent. Keep it short: the write-ahead log grows meanwhile. It has no effect inside an open change.
class RasterSnapshot {
public:
    explicit RasterSnapshot(IWorkspace* workspace);
    ~RasterSnapshot();
    RasterSnapshot(const RasterSnapshot&) = delete;
    // A different number after every committed change of the geodatabase, by any process: cached data are valid as long as the number
    // stays the same. 0: nothing may be cached, for example because the thread sees an uncommitted change, or is inside another snapshot.
    int64_t version() const;
private:
    const std::unique_ptr<tables::Snapshot> snapshot;
};

// Acquires the lock that every open raster dataset holds, so that nobody else can delete or rename the raster. TABLE_E_LOCKED while the
// raster is being deleted or renamed. If the change that created the raster is rolled back, the lock is released: `*useLock` is then false.
HRESULT UseRaster(IWorkspace* workspace, const wchar_t* name, std::shared_ptr<tables::TableLock>& useLock);

// How often tiles of the raster were stored or deleted, by any process.
HRESULT CountTileChanges(IWorkspace* workspace, const wchar_t* name, int64_t& count);

// The metadata document of a raster, as XML; empty if it has none. Deleted and renamed with the raster's tables.
HRESULT ReadRasterDocument(IWorkspace* workspace, const wchar_t* name, String& document);
HRESULT WriteRasterDocument(IWorkspace* workspace, const wchar_t* name, const String& document);

}
