/*
 * Runs a workspace's SQLite connection: opens it, reuses prepared statements, and begins and ends
 * the write transaction shared by callers, cursors and nested changes. Statements come from
 * prepare, which, like run, first inserts the rows a cursor has buffered. SQLite result codes pass
 * through failure, which turns them into an HRESULT. A failure that loses rows is remembered in
 * broken, so that commit rolls back instead of storing half a change. Object ids are cached per
 * table and looked up again in the next transaction.
 */
#include "objects/table/Database.h"
#include <cpl_conv.h>
#include <sqlite3.h>
#include <unistd.h>
#include "com/errorInfo.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/table/DatabaseFiles.h"
#include "objects/table/ShapeBytes.h"
#include "objects/table/SqlText.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace tables {

HRESULT reportFailure(HRESULT code, const String& message) {
    ComPtr<IErrorChain> chain;
    if (SUCCEEDED(HxCreateInstance(CLSID_ErrorChain, chain))) chain->Add(code, 0, L"Geodatabase"_bstr, IWorkspace::iid, BString(message));
    return code;
}

void bindText(sqlite3_stmt* statement, int parameter, const std::string& text) {
    sqlite3_bind_text(statement, parameter, text.data(), int(text.size()), SQLITE_TRANSIENT);
}

// Moving swaps, so a moved-from Statement holds null and returns nothing. Assigning to a used one
// leaves the old statement in the temporary, whose destructor returns it.
Statement::~Statement() { if (statement) database->releaseStatement(statement, std::move(sql)); }

Database::~Database() {
    finalizeStatements();
    // Closing a connection rolls back its open transaction, which a forked child must not do to
    // its parent's.
    if (handle && !isFromParentProcess()) sqlite3_close_v2(handle);
}

void Database::finalizeStatements() {
    // Borrowed statements are not in the map, so they stay valid.
    for (const auto& [sql, statement] : idle) sqlite3_finalize(statement);
    idle.clear();
}

void Database::close() {
    finalizeStatements();
    // With close_v2, SQLite keeps the old connection alive until the last borrowed statement is
    // finalized.
    sqlite3_close_v2(std::exchange(handle, nullptr));
    callerTransaction = cursorTransaction = changing = false;
    objectIds.clear();
    open(":memory:", SQLITE_OPEN_READWRITE);
}

HRESULT Database::open(const std::string& uri, int flags) {
    finalizeStatements();
    if (handle) sqlite3_close_v2(std::exchange(handle, nullptr));
    // Triggers in layers of other programs write into their spatial index. They may use SQLite's own functions, which access no other
    // files, but not those that GDAL adds to every new connection of the process, which connect to servers.
    const CPLConfigOptionSetter plain("OGR_SQLITE_STATIC_VIRTUAL_OGR", "NO", false);
    // NOMUTEX turns off SQLite's own locking of the connection, so calls must be serialized by the
    // database's mutex. Even a failed open usually leaves a handle, from which failure reads the
    // message.
    const int code = sqlite3_open_v2(uri.c_str(), &handle, flags | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, databaseFiles());
    if (code != SQLITE_OK) return failure(code);
    // Extended codes carry the basic code in their low byte, which failure extracts: 517
    // (SQLITE_BUSY_SNAPSHOT) & 0xFF is 5, SQLITE_BUSY.
    sqlite3_extended_result_codes(handle, 1);
    sqlite3_busy_timeout(handle, busyTimeout);
    sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);  // "name" is a column or a mistake, never a string
    sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
    sqlite3_db_config(handle, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 1, nullptr);
    // Collations and functions belong to a connection, not to the file, so they are registered at
    // every open.
    sqlite3_create_collation(handle, timestampCollation, SQLITE_UTF8, nullptr, compareTimestamps);
    registerShapeFunctions(handle);
    return S_OK;
}

bool Database::hasMoved() const {
    int moved = 0;
    return handle && sqlite3_file_control(handle, nullptr, SQLITE_FCNTL_HAS_MOVED, &moved) == SQLITE_OK && moved;
}

HRESULT Database::failure(int code) {
    HRESULT result = E_FAIL;
    switch (code & 0xFF) {
        case SQLITE_BUSY: case SQLITE_LOCKED: result = TABLE_E_LOCKED; break;
        case SQLITE_FULL: case SQLITE_TOOBIG: result = STG_E_MEDIUMFULL; break;
        case SQLITE_IOERR: result = STG_E_WRITEFAULT; break;
        case SQLITE_READONLY: case SQLITE_PERM: case SQLITE_AUTH: result = STG_E_ACCESSDENIED; break;
        case SQLITE_NOMEM: result = E_OUTOFMEMORY; break;
        case SQLITE_CANTOPEN: case SQLITE_NOTADB: result = WORKSPACE_E_CONNECT; break;
        case SQLITE_ERROR: case SQLITE_CONSTRAINT: case SQLITE_MISMATCH: case SQLITE_RANGE: result = E_INVALIDARG; break;
    }
    // Without this, beginChange would find no open transaction and begin a new one, and its commit
    // would succeed although the earlier rows were lost. The first failure is kept.
    if (changing && sqlite3_get_autocommit(handle) && SUCCEEDED(broken)) broken = result;  // SQLite rolled back by itself
    const bool isKnown = handle && sqlite3_errcode(handle) != SQLITE_OK;  // not every function leaves its message there
    guarded([&] { reportFailure(result, String816(isKnown ? sqlite3_errmsg(handle) : sqlite3_errstr(code))); });  // allocates memory
    return result;
}

HRESULT Database::prepare(const std::string& sql, Statement& result) {
    ++steps;
    RETURN_IF_FAILED(flush());
    if (const auto found = idle.find(sql); found != idle.end()) {
        result = Statement(*this, found->second, sql);
        // A borrowed statement leaves the map, so a second user of the same SQL gets a statement
        // of its own and cannot disturb the first one's rows.
        idle.erase(found);
        return S_OK;
    }
    sqlite3_stmt* statement = nullptr;
    const int code = sqlite3_prepare_v2(handle, sql.c_str(), int(sql.size()) + 1, &statement, nullptr);
    if (code != SQLITE_OK) return failure(code);
    // SQLite reports success but returns no statement if the text is empty or only a comment.
    if (!statement) return E_INVALIDARG;
    result = Statement(*this, statement, sql);
    return S_OK;
}

void Database::releaseStatement(sqlite3_stmt* statement, std::string sql) {
    constexpr size_t maxIdle = 64;
    const std::lock_guard guard(mutex);
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    if (idle.size() >= maxIdle) finalizeStatements();
    bool isKept = false;
    // emplace refuses the statement if one with the same SQL is already idle; it is then finalized
    // below.
    guarded([&] { isKept = idle.emplace(std::move(sql), statement).second; });  // called by a destructor
    if (!isKept) sqlite3_finalize(statement);
}

HRESULT Database::run(sqlite3_stmt* statement) {
    int code;
    while ((code = sqlite3_step(statement)) == SQLITE_ROW) {}
    const HRESULT result = code == SQLITE_DONE ? S_OK : failure(code);
    // Also after a failure, so that the statement can be run again. Its bindings survive the
    // reset.
    sqlite3_reset(statement);
    return result;
}

HRESULT Database::run(const std::string& sql) {
    RETURN_IF_FAILED(flush());
    // Stops at the first statement that fails. Earlier ones keep their effect unless a surrounding
    // transaction is rolled back.
    const int code = sqlite3_exec(handle, sql.c_str(), nullptr, nullptr, nullptr);
    return code == SQLITE_OK ? S_OK : failure(code);
}

bool Database::nextRow(sqlite3_stmt* statement) {
    const int code = sqlite3_step(statement);
    if (code != SQLITE_ROW && code != SQLITE_DONE) throw ComError(failure(code));
    return code == SQLITE_ROW;
}

HRESULT Database::queryNumber(const std::string& sql, int64_t& number) {
    Statement statement;
    number = 0;
    RETURN_IF_FAILED(prepare(sql, statement));
    const int code = sqlite3_step(statement);
    if (code == SQLITE_ROW) number = sqlite3_column_int64(statement, 0);
    return code == SQLITE_ROW || code == SQLITE_DONE ? S_OK : failure(code);
}

HRESULT Database::holdReadTransaction(Statement& reading) {
    RETURN_IF_FAILED(prepare("SELECT 1 FROM sqlite_master", reading));
    // The statement is deliberately not reset after this step: while it stands on a row, SQLite
    // keeps the read transaction open.
    const int code = sqlite3_step(reading);
    return code == SQLITE_ROW || code == SQLITE_DONE ? S_OK : failure(code);
}

HRESULT Database::expectFile() {
    return hasMoved() ? reportFailure(DATASET_E_MISSING, L"The geodatabase was deleted or moved.") : S_OK;
}

HRESULT Database::keepWritersOut(bool isPatient) {
    using Clock = std::chrono::steady_clock;
    auto end = Clock::now() + std::chrono::milliseconds(isPatient ? busyTimeout : shortTimeout);
    const auto pause = [](void* end, int) {  // SQLite would pause for up to 100 ms, and miss the end of short transactions
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return int(Clock::now() < *static_cast<Clock::time_point*>(end));
    };
    sqlite3_busy_handler(handle, pause, &end);
    HRESULT result = run("BEGIN IMMEDIATE");
    // Also removes the handler above, which points to the local variable end and must not outlive
    // this call.
    sqlite3_busy_timeout(handle, busyTimeout);
    // The file may have been deleted or replaced while this waited for the lock, so the check in
    // begin is not enough.
    if (SUCCEEDED(result) && FAILED(result = expectFile())) sqlite3_exec(handle, "ROLLBACK", nullptr, nullptr, nullptr);
    return result;
}

HRESULT Database::begin(bool isPatient) {
    RETURN_IF_FAILED(expectFile());
    if (!writable) {
        const HRESULT status = prepareForWriting();
        RETURN_IF_FAILED(status);
        writable = status == S_OK;
    }
    // Other connections may have inserted rows since the last transaction, so cached ids no longer
    // count.
    objectIds.clear();
    RETURN_IF_FAILED(keepWritersOut(isPatient));
    changing = true;
    changingProcess = getpid();
    insertedBytes = 0;
    return S_OK;
}

bool Database::isFromParentProcess() const { return changing && changingProcess != getpid(); }

HRESULT Database::flush() {
    if (!pending) return S_OK;
    // pending is cleared first: if inserting the rows uses prepare or run, their call of flush
    // finds nothing to do.
    const HRESULT result = std::exchange(pending, nullptr)->flush();
    if (FAILED(result) && SUCCEEDED(broken)) broken = result;
    return result;
}

HRESULT Database::commit() {
    // broken stays set in the child, because rollBack returns at once there, so later changes are
    // refused too.
    if (isFromParentProcess()) return broken = TABLE_E_LOCKED;
    // The result can be ignored, because flush records a failure in broken, which is tested next.
    flush();
    const HRESULT result = FAILED(broken) ? broken : guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(checkDiskSpace());
        return run("COMMIT");
    });
    if (FAILED(result)) rollBack();
    changing = false;
    heldLocks.clear();
    createdTables.clear();
    return result;
}

void Database::rollBack() {
    if (isFromParentProcess()) return;
    releaseCreatedTables(0);
    // This must precede the ROLLBACK; otherwise the next prepare would insert the rows after it.
    // It may also set broken, which is therefore reset only below.
    flush();  // buffered rows are discarded, too
    if (!sqlite3_get_autocommit(handle)) sqlite3_exec(handle, "ROLLBACK", nullptr, nullptr, nullptr);
    truncateLog();
    broken = S_OK;
    changing = false;
    objectIds.clear();
    heldLocks.clear();
}

HRESULT Database::startTransaction() {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    if (callerTransaction || writer) return E_FAIL;
    RETURN_IF_FAILED(lateFailure());
    RETURN_IF_FAILED(broken);
    // What cursors wrote before is committed first, so that aborting the caller's transaction does
    // not undo it.
    if (std::exchange(cursorTransaction, false)) RETURN_IF_FAILED(commit());
    RETURN_IF_FAILED(begin());
    callerTransaction = true;
    return S_OK;
}

HRESULT Database::commitTransaction() {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    if (writer) return E_FAIL;
    // The flag is cleared before the commit, so the caller's transaction is over even if the
    // commit fails and rolls back.
    return std::exchange(callerTransaction, false) ? commit() : S_FALSE;
}

HRESULT Database::abortTransaction() {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    if (writer) return E_FAIL;
    if (!std::exchange(callerTransaction, false)) return S_FALSE;
    rollBack();
    return S_OK;
}

// Tests every millisecond whether the write lock is free, by taking it and giving it back. The
// mutex is released during each pause. After busyTimeout it simply returns, and the caller's own
// attempt to write meets the lock.
void Database::awaitOtherWriters() {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(busyTimeout);
    for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
        const std::lock_guard guard(mutex);
        if (!sqlite3_get_autocommit(handle)) return;
        // The test must not wait inside SQLite, because the mutex is held meanwhile.
        sqlite3_busy_timeout(handle, 0);
        const int code = sqlite3_exec(handle, "BEGIN IMMEDIATE; ROLLBACK", nullptr, nullptr, nullptr);
        sqlite3_busy_timeout(handle, busyTimeout);
        if ((code & 0xFF) != SQLITE_BUSY) return;
    }
}

HRESULT Database::beginChange() {
    ++steps;
    RETURN_IF_FAILED(broken);
    // A transaction is already open, so the change joins it. cursorTransaction stays as it is, so
    // closeEditor does not commit a transaction that the caller began.
    if (!sqlite3_get_autocommit(handle)) return S_OK;
    RETURN_IF_FAILED(begin());
    cursorTransaction = true;
    return S_OK;
}

void Database::closeEditor() {
    const std::lock_guard guard(mutex);
    if (--editors > 0 || !std::exchange(cursorTransaction, false)) return;
    // There is no result to return here, so the error is kept for lateFailure.
    if (const HRESULT result = commit(); FAILED(result)) commitFailure = result;
}

HRESULT Database::lateFailure() { return std::exchange(commitFailure, S_OK); }

// Stores the highest id given out before rows disappear. With rows 1 to 7, next is 8 and 7 is
// stored; once row 7 is deleted, findNextId still yields 1 + max(6, 7) = 8. Further deletions find
// lastStored equal to 7 and write nothing. In a table that never had rows, next is 1 and there is
// nothing to store.
HRESULT Database::beforeDeletion(const TableSchema& table) {
    if (!keepsObjectIds() || table.objectId < 0) return S_OK;
    ObjectIds& ids = objectIds[table.source];
    if (ids.next == 0) RETURN_IF_FAILED(findNextId(table, ids.next));
    // After deleting row 7, SQLite itself would assign 7 again, not 8, so the next id must be
    // given explicitly.
    ids.follows = false;
    if (ids.lastStored == ids.next - 1) return S_OK;
    Statement statement;
    RETURN_IF_FAILED(prepare("INSERT OR REPLACE INTO norv_ids(table_name, last_id) VALUES (?1, ?2)", statement));
    bindText(statement, 1, table.name.ToUtf8());
    sqlite3_bind_int64(statement, 2, ids.next - 1);
    RETURN_IF_FAILED(run(statement));
    ids.lastStored = ids.next - 1;
    return S_OK;
}

HRESULT Database::nextObjectId(const TableSchema& table, int64_t& id, bool& isNext) {
    id = 0;
    isNext = false;
    if (!keepsObjectIds() || table.objectId < 0) return S_OK;
    ObjectIds& ids = objectIds[table.source];
    if (ids.next == 0) RETURN_IF_FAILED(findNextId(table, ids.next));
    id = ids.next++;
    // False for the first id after a lookup or deletion, because next may then come from norv_ids
    // rather than from the highest row.
    isNext = std::exchange(ids.follows, true);
    return S_OK;
}

HRESULT Database::findNextId(const TableSchema& table, int64_t& id) {
    Statement statement;
    // Both subqueries yield NULL if they find nothing, which counts as 0, so the first id is 1.
    // The query always has one row; anything else is a failure.
    RETURN_IF_FAILED(prepare("SELECT 1 + max(ifnull((SELECT max(_rowid_) FROM " + table.source
                                 + "), 0), ifnull((SELECT last_id FROM norv_ids WHERE table_name = ?1), 0))",
                             statement));
    bindText(statement, 1, table.name.ToUtf8());
    const int code = sqlite3_step(statement);
    if (code != SQLITE_ROW) return failure(code);
    id = sqlite3_column_int64(statement, 0);
    return S_OK;
}

HRESULT Change::begin(bool isPatient) {
    RETURN_IF_FAILED(database.broken);
    const bool isOutermost = sqlite3_get_autocommit(database.handle);
    // run inserts buffered rows before it sets the savepoint, so rolling back this change keeps
    // rows buffered earlier. If either call fails, state stays Idle and the destructor does
    // nothing.
    RETURN_IF_FAILED(isOutermost ? database.begin(isPatient) : database.run("SAVEPOINT change"));
    state = isOutermost ? Own : Nested;
    oldTableCount = database.createdTables.size();
    return S_OK;
}

HRESULT Change::commit() {
    if (state == Idle) return E_UNEXPECTED;
    // state becomes Idle even if this fails, so the destructor does not roll back; for an own
    // transaction, Database::commit has already done so.
    return std::exchange(state, Idle) == Own ? database.commit() : database.run("RELEASE change");
}

Change::~Change() {
    if (state == Own) database.rollBack();
    if (state != Nested) return;
    database.releaseCreatedTables(oldTableCount);
    // Moves rows buffered since begin into the savepoint, so that they are undone with it.
    database.flush();
    // ROLLBACK TO undoes the changes but leaves the savepoint open; RELEASE removes it.
    sqlite3_exec(database.handle, "ROLLBACK TO change; RELEASE change", nullptr, nullptr, nullptr);
    // The cached ids may count rows, or a stored last_id, that were just undone.
    database.objectIds.clear();
}

}

}
