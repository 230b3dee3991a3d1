#pragma once
#include <memory>
#include <mutex>
#include "com/types.h"
#include "halvex/String.h"
#include "objects/forward.h"

inline namespace tessarin {

class ScopedPrincipal;
namespace tables { class Database; class Change; class Snapshot; class TableLock; }

// Makes the four tables of a raster. DATASET_E_EXISTS when one is there already.
HRESULT CreateRasterTables(IWorkspace* workspace, const wchar_t* columnName);

// A change of a geodatabase that happens whole or not at all, however long it takes: a transaction, or a part of the one that is open.
// Meanwhile the other threads of the process read the last finished state and wait when they want to write; other processes wait for 5
// seconds, then they get TABLE_E_LOCKED. Begins and ends on the same thread; changes may stand inside each other. Threads of runWorkers
// take part.
class RasterChange {
public:
    explicit RasterChange(IWorkspace* workspace);
    ~RasterChange();  // takes back what was not committed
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

// First thing on a thread that works for the one with the open change, and was not started by runWorkers: as long as this lives, it reads
// and writes inside that change. Without it the thread would wait for the change to end.
class RasterChangeHelper {
public:
    explicit RasterChangeHelper(IWorkspace* workspace);
    ~RasterChangeHelper();
    RasterChangeHelper(const RasterChangeHelper&) = delete;
private:
    const std::unique_ptr<ScopedPrincipal> principal;
};

// As long as this lives, everything that its thread reads of the geodatabase shows one finished state, whatever others write: the rows that
// describe a raster fit together. Keep it short: the log of changes grows meanwhile. Inside an open change it does nothing.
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

// Held by every open raster dataset: nobody else can delete or rename the raster. TABLE_E_LOCKED while somebody is about to. It lets go by
// itself when the raster vanishes with the change that made it, and is false from then on.
HRESULT UseRaster(IWorkspace* workspace, const wchar_t* name, std::shared_ptr<tables::TableLock>& use);

// How often tiles of the raster were stored or deleted, by whatever process.
HRESULT CountTileChanges(IWorkspace* workspace, const wchar_t* name, int64_t& count);

// The metadata document of a raster, as XML; empty when it has none. Deleted and renamed with the raster's tables.
HRESULT ReadRasterDocument(IWorkspace* workspace, const wchar_t* name, String& document);
HRESULT WriteRasterDocument(IWorkspace* workspace, const wchar_t* name, const String& document);

}
