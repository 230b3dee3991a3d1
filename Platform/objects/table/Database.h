#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include "objects/table/TableSchema.h"
struct sqlite3;
struct sqlite3_stmt;

inline namespace tessarin {

namespace tables {

class Database;
class TableLock;

void bindText(sqlite3_stmt* statement, int parameter, const std::string& text);  // SQLite keeps a copy

// A prepared statement, borrowed from its database. Only use it with the database's mutex held, and step it to its end or reset it before
// the mutex is released: an unfinished statement blocks other processes.
class Statement {
public:
    Statement() = default;
    Statement(Database& database, sqlite3_stmt* statement, std::string sql)
        : database(&database), statement(statement), sql(std::move(sql)) {}
    Statement(Statement&& other) noexcept { swap(other); }
    Statement& operator=(Statement&& other) noexcept { swap(other); return *this; }
    ~Statement();
    operator sqlite3_stmt*() const { return statement; }
    void swap(Statement& other) noexcept {
        std::swap(database, other.database);
        std::swap(statement, other.statement);
        sql.swap(other.sql);
    }
private:
    Database* database = nullptr;
    sqlite3_stmt* statement = nullptr;
    std::string sql;
};

// The SQLite connection shared by the tables, cursors and rows of one workspace. They write in one transaction:
// - the caller's, from StartTransaction until it is committed or aborted;
// - otherwise that of the cursors, from the first insert cursor or change until the last insert or update cursor is released.
// There are two locks: `mutex` is held for one or a few statements, `writer` during a RasterChange. Use ReadAccess and WriteAccess,
// which observe both.
class Database {
public:
    virtual ~Database();
    Database(const Database&) = delete;

    std::recursive_mutex mutex;

    // Tables are identified by the names of their datasets. openTable: DATASET_E_MISSING if there is no such table. createTable and
    // renameTable: DATASET_E_EXISTS if the name is in use.
    virtual HRESULT openTable(const String& name, SchemaPtr& schema) = 0;
    virtual HRESULT createTable(const String& name, FieldInfos fields, SchemaPtr& schema) = 0;
    virtual HRESULT addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) = 0;
    virtual HRESULT deleteTable(const TableSchema& table) = 0;
    virtual HRESULT renameTable(const TableSchema&, const String&, SchemaPtr&) { return E_NOTIMPL; }
    virtual HRESULT newestSchema(SchemaPtr& schema) = 0;  // in: any schema of the table; out: its current one
    virtual bool isOurLockFile() const { return true; }

    HRESULT prepare(const std::string& sql, Statement& statement);
    HRESULT run(sqlite3_stmt* statement);  // steps to the end and ignores the rows
    HRESULT run(const std::string& sql);  // any number of statements
    bool nextRow(sqlite3_stmt* statement);  // throws ComError if SQLite fails: that is not the end of the rows
    HRESULT queryNumber(const std::string& sql, int64_t& number);  // the first column of the first row; 0 without rows
    // Keeps a read transaction open until `reading` is destroyed. All other statements then read the same state, and need not lock the file
    // themselves, which takes as long as reading a row. Writers may have to wait meanwhile.
    HRESULT holdReadTransaction(Statement& reading);
    HRESULT failure(int sqliteCode);  // converts an SQLite result code; adds SQLite's message to the error information
    sqlite3* connection() const { return handle; }

    HRESULT startTransaction();
    HRESULT commitTransaction();
    HRESULT abortTransaction();
    bool inTransaction() const { return callerTransaction; }

    // The ScopedPrincipal that owns the open long change, or 0. Changes only while the mutex is held.
    uintptr_t currentWriter() const { return writer; }
    HRESULT enterChange();  // begins a long change, which blocks writers outside it; commits what cursors wrote before
    void leaveChange();
    bool isChangeThread() const { return changeThread == std::this_thread::get_id(); }
    std::chrono::seconds patience{60};  // how long writers wait while a long change does nothing, before they assume a deadlock

    // Another connection, which reads the last committed state; null if the database supports only one connection.
    virtual std::shared_ptr<Database> acquireReader() { return nullptr; }
    virtual void releaseReader(std::shared_ptr<Database>) {}
    bool hasOpenChange() const { return changing; }
    HRESULT contentVersion(int64_t& version);  // a different number after every committed change; 0: unknown
    void holdUntilEnd(std::shared_ptr<void> lock) { heldLocks.push_back(std::move(lock)); }  // keeps the lock until the transaction ends

    // For insert and update cursors.
    void openEditor() { ++editors; }
    void closeEditor();  // commits the cursors' transaction if no other editor is open
    // To be called before a cursor locks its table, and without the mutex, so that other threads can read meanwhile: the transaction of
    // another process may need the table, too.
    void awaitOtherWriters();
    HRESULT beginChange();  // to be called before every change
    void abandonChange() { cursorTransaction = false; rollBack(); }  // if beginChange began it, and nothing was changed
    void countInsertedBytes(size_t bytes);  // to be called before every insertion outside a batch, with the size of the row
    HRESULT lateFailure();  // the error of the commit in closeEditor; returned only once

    // Object ids are never reused, although SQLite alone would assign the highest one again after its row was deleted.
    HRESULT beforeDeletion(const TableSchema& table);
    // id: 0 if SQLite is to assign the id. isNext: whether SQLite itself would assign the same id.
    HRESULT nextObjectId(const TableSchema& table, int64_t& id, bool& isNext);
    void objectIdsChanged() { objectIds.clear(); }

    // Rows that a cursor buffers to insert many at once. Any other use of the connection inserts them first, so that it finds them in
    // their table.
    struct Pending { virtual HRESULT flush() = 0; };
    void setPendingRows(Pending* rows) { pending = rows; }
    HRESULT flush();

    // A table created by the open transaction disappears if the transaction, or the savepoint in which it was created, is rolled back. The
    // locks of its users are then released, because the next table of that name is a different one.
    void recordCreatedTable(const std::string& table) { createdTables.push_back({table, {}}); }
    void recordTableUse(const std::string& table, const std::shared_ptr<TableLock>& tableLock);

protected:
    // Milliseconds to wait for the changes of others. shortTimeout applies if isPatient is false: many short changes finish within it.
    static constexpr int busyTimeout = 5000, shortTimeout = 200;
    Database() = default;
    HRESULT open(const std::string& uri, int flags);
    bool hasMoved() const;  // the file was deleted or renamed; another file may have its name now
    HRESULT keepWritersOut(bool isPatient);  // begins a write transaction without writing anything, because the disk may be full
    virtual HRESULT prepareForWriting() { return S_OK; }  // called before write transactions until it returns S_OK; S_FALSE: not complete
    virtual bool keepsObjectIds() const { return false; }
    void finalizeStatements();
    void closeWatcher();  // to be called before the main connection closes
    void close();  // objects that still use this connection then see an empty database

private:
    friend class Statement;
    friend class Change;
    friend class WriteAccess;
    void releaseStatement(sqlite3_stmt* statement, std::string sql);
    HRESULT begin(bool isPatient = true);
    bool isFromParentProcess() const;  // whether the parent process began the open transaction: a forked process must not end it
    HRESULT expectFile();
    HRESULT commit();
    HRESULT checkDiskSpace();
    void truncateLog();
    void rollBack();
    void releaseCreatedTables(size_t keptCount);
    HRESULT findNextId(const TableSchema& table, int64_t& id);

    sqlite3* handle = nullptr;
    std::map<std::string, sqlite3_stmt*> idle;
    bool writable = false;  // prepareForWriting has returned S_OK
    bool callerTransaction = false, cursorTransaction = false;
    HRESULT broken = S_OK;  // a failure that lost rows of the transaction, which can then only be rolled back
    HRESULT commitFailure = S_OK;
    std::atomic<bool> changing = false;  // a transaction is open
    pid_t changingProcess = 0;
    std::atomic<uintptr_t> writer = 0;
    std::thread::id changeThread;
    int changes = 0;  // nesting depth of the writer's changes
    uint64_t steps = 0;  // incremented by every operation
    std::condition_variable_any changeEnded;
    size_t insertedBytes = 0;  // bytes counted by countInsertedBytes in the open transaction
    std::vector<std::shared_ptr<void>> heldLocks;
    struct CreatedTable {
        std::string name;
        std::vector<std::weak_ptr<TableLock>> uses;
    };
    std::vector<CreatedTable> createdTables;  // in the order of their creation
    std::mutex watcherMutex;
    std::shared_ptr<Database> watcher;  // the connection for contentVersion: SQLite's version numbers differ between connections
    int editors = 0;
    Pending* pending = nullptr;
    struct ObjectIds {
        int64_t next = 0;  // 0: not known
        int64_t lastStored = 0;  // the last id stored in norv_ids
        bool follows = false;  // the row with the id next - 1 exists
    };
    std::map<std::string, ObjectIds> objectIds;  // by table, during the open transaction
};

// Selects the connection for one or a few reading statements: the main one, or, while another thread has a long change open, one that reads
// the last committed state. preferSeparate: prefers a separate connection, unless a transaction is open, whose changes must be visible.
class ReadAccess {
public:
    explicit ReadAccess(Database& database, bool preferSeparate = false);
    ~ReadAccess();
    ReadAccess(const ReadAccess&) = delete;
    Database& operator*() const { return *source; }
    Database* operator->() const { return source; }
private:
    Database& database;
    std::shared_ptr<Database> lent;
    Database* source;
    std::unique_lock<std::recursive_mutex> lock;
};

// Required around every write: waits while another thread has a long change open, then holds the mutex.
class WriteAccess {
public:
    explicit WriteAccess(Database& database, bool isPatient = true);
    HRESULT result = S_OK;  // TABLE_E_LOCKED after waiting too long, RASTER_E_CANCELLED if cancelled: nothing may be written
private:
    std::unique_lock<std::recursive_mutex> lock;
};

// As long as this exists, its thread reads the database in one committed state.
class Snapshot {
public:
    explicit Snapshot(std::shared_ptr<Database> database);
    ~Snapshot();
    Snapshot(const Snapshot&) = delete;
    int64_t version() const { return number; }  // contentVersion of that state; 0: unknown, or the thread sees uncommitted changes
private:
    int64_t number = 0;
    const std::shared_ptr<Database> database;
    std::shared_ptr<Database> reader;  // null: the thread reads as it would without this object
};

// An atomic change of several statements: a transaction, or a savepoint in the open one.
class Change {
public:
    explicit Change(Database& database) : database(database) {}
    ~Change();  // rolls back what was not committed
    Change(const Change&) = delete;
    HRESULT begin(bool isPatient = true);
    HRESULT commit();
private:
    Database& database;
    enum { Idle, Own, Nested } state = Idle;
    size_t oldTableCount = 0;
};

HRESULT reportFailure(HRESULT code, const String& message);  // adds an error to the thread's error information; returns the code

}

}
