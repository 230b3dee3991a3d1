// Those helpers of ScopedHelpers.h that lock tables or prepare them for writing.
#include "frame/ErrorChain.h"
#include "frame/ScopedHelpers.h"
#include "paths/Opening.h"

// Three scoped helpers change the state of tables and undo the change when they are released or
// destroyed. One raises schema locks to exclusive, one keeps a cursor open as a read or write
// lock, and one switches an empty table to load-only mode. Locks from several AcquireLock calls
// collect in members, and ReleaseLocks gives them all up at once. Lock failures are passed to
// ChainError with a text that names the dataset where a name can be found.
inline namespace tessarin {

namespace {

enum : int32_t { sharedLock = 1, exclusiveLock = 2 };
constexpr uint32_t retryAfter = 300;                // milliseconds
// One tick is 100 ns, so this is 600,000,000 ticks. With pauses of 300 ms it allows about 200
// attempts.
constexpr int64_t giveUpAfter = 60 * 10'000'000LL;  // of the tick clock: a minute

HRESULT chain(HRESULT hr, const GUID& iid, const wchar_t* source, const String& description) {
    return RasterUtil::ChainError(hr, iid, source, description, nullptr);
}

String nameOf(IUnknown* object) {
    BString text;
    if (const auto dataset = query<IDataset>(object)) dataset->get_Name(&text);
    else if (const auto name = query<IName>(object)) RasterUtil::GetCompleteName(name.get(), &text);
    return text;
}

// Both pointers are input and output: the caller fills them from the object and keeps them between
// attempts. A mosaic dataset replaces the table by its catalog, while a plain table passes through
// unchanged.
HRESULT openTable(IUnknown* object, ComPtr<IMosaicDataset>& mosaic, ComPtr<ITable>& table) {
    if (query<INameHolder>(object)) {  // identifies its dataset by name, which is opened again each time
        const auto name = query<IName>(object);
        if (!name) return E_INVALIDARG;
        ComPtr<IUnknown> namedObject;
        RETURN_IF_FAILED(name->Open(&namedObject));
        mosaic = query<IMosaicDataset>(namedObject);
        if (!mosaic) return E_INVALIDARG;
    }
    if (!mosaic) return table ? S_OK : E_INVALIDARG;
    ComPtr<IUnknown> catalog;
    RETURN_IF_FAILED(mosaic->get_Catalog(&catalog));
    table = query<ITable>(catalog);
    return table ? S_OK : E_INVALIDARG;
}

// An open cursor is the lock. S_FALSE: tables of database servers are not locked this way.
HRESULT openCursor(ITable* table, bool read, ComPtr<ICursor>& cursor) {
    norvWorkspaceType type = norvWorkspaceFolder;
    ComPtr<IWorkspace> workspace;
    const auto dataset = query<IDataset>(table);
    if (!dataset) return E_INVALIDARG;
    RETURN_IF_FAILED(dataset->get_Workspace(&workspace));
    if (workspace) RETURN_IF_FAILED(workspace->get_Type(&type));
    // Returned before a cursor exists, so AcquireLock passes S_FALSE on without recording
    // anything.
    if (type == norvWorkspaceRemoteDatabase) return S_FALSE;

    BString objectId;
    ComPtr<IQueryFilter> filter;
    table->get_OIDFieldName(&objectId);
    RETURN_IF_FAILED(HxCreateInstance(CLSID_QueryFilter, filter));
    filter->put_SubFields(objectId);
    const HRESULT hr = read ? table->Search(filter.get(), VARIANT_TRUE, &cursor) : table->Update(filter.get(), VARIANT_FALSE, &cursor);
    // Success without a cursor would mean that no lock is held, so it becomes a failure.
    return FAILED(hr) || cursor ? hr : E_FAIL;
}

}

SchemaLockHelper::SchemaLockHelper() = default;
SchemaLockHelper::~SchemaLockHelper() { ReleaseLocks(); }

HRESULT SchemaLockHelper::AcquireLock(IUnknown* object, const GUID& iid) {
    const auto lock = query<ISchemaLock>(object);
    // An object without schema locks counts as success, but is not recorded for release.
    if (!lock) return S_OK;
    const HRESULT hr = lock->ChangeSchemaLock(exclusiveLock);
    if (SUCCEEDED(hr)) {
        locked.push_back(lock);
        return S_OK;
    }
    BString name;
    if (const auto dataset = query<IDataset>(object)) dataset->get_Name(&name);
    const String description = name.IsEmpty() ? RasterUtil::LoadStringW(RasterUtil::SchemaLockText)
                                              : String().Format(RasterUtil::LoadStringW(RasterUtil::SchemaLockOnText), name);
    return chain(hr, iid, L"Raster.SchemaLockHelper", description);
}

HRESULT SchemaLockHelper::ReleaseLocks() {
    // The list is emptied before the loop, so the destructor finds nothing left after an explicit
    // release. Locks are lowered to shared.
    for (const auto& lock : std::exchange(locked, {})) lock->ChangeSchemaLock(sharedLock);
    return S_OK;
}

ReadWriteLockHelper::ReadWriteLockHelper() = default;
ReadWriteLockHelper::~ReadWriteLockHelper() { ReleaseLocks(); }

// A nonzero read asks for a read lock, zero for a write lock. S_OK means that the lock is held
// until ReleaseLocks, S_FALSE that the table belongs to a database server and nothing is held.
HRESULT ReadWriteLockHelper::AcquireLock(IUnknown* object, int16_t read, const GUID& iid) {
    ComPtr<ITable> table = query<ITable>(object);
    ComPtr<IMosaicDataset> mosaic = query<IMosaicDataset>(object);
    if (!table && !mosaic && !query<INameHolder>(object)) return E_INVALIDARG;

    const int64_t start = TickClock();
    HRESULT hr = S_OK;
    for (;;) {
        ComPtr<ICursor> cursor;
        hr = openTable(object, mosaic, table);
        if (SUCCEEDED(hr)) hr = openCursor(table.get(), read, cursor);
        if (hr == S_FALSE) return S_FALSE;
        if (SUCCEEDED(hr)) {
            locked.emplace_back(query<IUnknown>(table));
            if (mosaic) locked.emplace_back(query<IUnknown>(mosaic));
            cursors.push_back(cursor);
            return S_OK;
        }
        const bool heldByOther = hr == TABLE_E_SCHEMA_LOCKED || hr == TABLE_E_LOCKED;
        // Only the two codes for a lock held elsewhere are worth another attempt. The time is
        // checked after the attempt, so at least one is made.
        if (!heldByOther || TickClock() - start > giveUpAfter) break;
        Sleep(retryAfter);
    }
    const String kind = RasterUtil::LoadStringW(read ? RasterUtil::ReadText : RasterUtil::WriteText);
    const String description = String().Format(RasterUtil::LoadStringW(RasterUtil::DatasetLockText), kind, nameOf(object));
    return chain(hr, iid, L"Raster.ReadWriteLockHelper", description);
}

HRESULT ReadWriteLockHelper::ReleaseLocks() {
    locked.clear();
    cursors.clear();
    return S_OK;
}

FeatureClassLoadHelper::FeatureClassLoadHelper(ITable* table) {
    const auto mode = query<ITableLoadMode>(table);
    if (!mode) return;
    BString objectId;
    ComPtr<IQueryFilter> filter;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    table->get_OIDFieldName(&objectId);
    if (FAILED(HxCreateInstance(CLSID_QueryFilter, filter))) return;
    filter->put_SubFields(objectId);
    // The table is empty only if NextRow returns S_FALSE.
    if (FAILED(table->Search(filter.get(), VARIANT_TRUE, &rows)) || !rows || rows->NextRow(&row) != S_FALSE) return;
    mode->put_LoadOnlyMode(VARIANT_TRUE);
    // Remembered only here, so after each early return, such as for a table with rows, Release
    // leaves the mode alone.
    loadMode = mode;
}

FeatureClassLoadHelper::~FeatureClassLoadHelper() { Release(); }

void FeatureClassLoadHelper::Release() {
    if (loadMode) loadMode->put_LoadOnlyMode(VARIANT_FALSE);
    loadMode.reset();
}

}
