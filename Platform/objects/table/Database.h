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

// A prepared statement, lent by its database. Only use it with the database's mutex held, and step it to its end or reset it before the
// mutex is let go: an unfinished statement holds up other processes.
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

// An SQLite connection that the tables, cursors and rows of one workspace share, with the transaction that they write in:
// - the caller's, between StartTransaction and its end;
// - else the cursors' own, from their first change to the release of the last open insert or update cursor.
// Two locks: `mutex` for a statement or a few; `writer` for a change that takes long (RasterChange). Take them through Reading and Writing.
class Database {
public:
    virtual ~Database();
    Database(const Database&) = delete;

    std::recursive_mutex mutex;

    // Tables, by the names of their datasets. DATASET_E_MISSING, DATASET_E_EXISTS.
    virtual HRESULT openTable(const String& name, SchemaPtr& schema) = 0;
    virtual HRESULT createTable(const String& name, FieldInfos fields, SchemaPtr& schema) = 0;
    virtual HRESULT addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) = 0;
    virtual HRESULT deleteTable(const TableSchema& table) = 0;
    virtual HRESULT renameTable(const TableSchema&, const String&, SchemaPtr&) { return E_NOTIMPL; }
    virtual HRESULT newestSchema(SchemaPtr& schema) = 0;  // after another object of the table changed its fields
    virtual bool isOurLockFile() const { return true; }

    HRESULT prepare(const std::string& sql, Statement& statement);
    HRESULT run(sqlite3_stmt* statement);  // steps to the end and ignores the rows
    HRESULT run(const std::string& sql);  // any number of statements
    HRESULT queryNumber(const std::string& sql, int64_t& number);  // the first column of the first row; 0 without rows
    // Keeps a read transaction open until `reading` is destroyed. All other statements then read the same state, and need not lock the file
    // themselves, which takes as long as reading a row. Writers may have to wait meanwhile.
    HRESULT holdReadTransaction(Statement& reading);
    HRESULT failure(int sqliteCode);  // as HRESULT, with SQLite's message as error information
    sqlite3* connection() const { return handle; }

    HRESULT startTransaction();
    HRESULT commitTransaction();
    HRESULT abortTransaction();
    bool inTransaction() const { return callerTransaction; }

    // Who has a long change open (ScopedPrincipal), 0 for none. Changes only with the mutex held.
    uintptr_t currentWriter() const { return writer; }
    HRESULT enterChange();  // from now on no other thread writes; commits what cursors wrote before
    void leaveChange();
    bool isChangeThread() const { return changeThread == std::this_thread::get_id(); }
    std::chrono::seconds patience{60};  // that others have with a writer who does nothing at all: he may be waiting for them

    // Another connection, which shows the last finished state; null when there can be none.
    virtual std::shared_ptr<Database> acquireReader() { return nullptr; }
    virtual void releaseReader(std::shared_ptr<Database>) {}
    bool hasOpenChange() const { return changing; }
    HRESULT contentVersion(int64_t& version);  // another number after every finished change; 0: unknown
    void holdUntilEnd(std::shared_ptr<void> lock) { heldLocks.push_back(std::move(lock)); }  // of the transaction

    // Of insert and update cursors.
    void openEditor() { ++editors; }
    void closeEditor();  // the last one commits
    HRESULT beginChange();  // before every change
    void bring(size_t bytes);  // a row of that size is about to be written
    HRESULT lateFailure();  // what went wrong when the last editor committed, told once, to the next caller

    // Object ids: never used twice, though SQLite alone would give the highest one again after its row was deleted.
    HRESULT beforeDeletion(const TableSchema& table);
    // 0: leave it to SQLite. isNext: SQLite would choose the same one
    HRESULT nextObjectId(const TableSchema& table, int64_t& id, bool& isNext);
    void objectIdsChanged() { objectIds.clear(); }

    // Rows that a cursor holds back to insert many at once. Everybody else finds them in their table: whatever else is done with the
    // connection inserts them first.
    struct Pending { virtual HRESULT flush() = 0; };
    void holdBack(Pending* rows) { pending = rows; }
    HRESULT flush();

    // A table that the open transaction makes vanishes when that, or its part of it, is taken back. The locks of those who use it let go
    // then: the next table of its name is another one.
    void noteMade(const std::string& table) { made.push_back({table, {}}); }
    void noteUse(const std::string& table, const std::shared_ptr<TableLock>& use);

protected:
    // Milliseconds that others have for their changes. The short one suits those who only try: many short changes come in between.
    static constexpr int busyTimeout = 5000, shortTimeout = 200;
    Database() = default;
    HRESULT open(const std::string& uri, int flags);
    bool hasMoved() const;  // the file was deleted or renamed: its name may belong to another one
    HRESULT keepWritersOut(bool isPatient);  // begins a transaction without writing anything: the disk may be full
    virtual HRESULT prepareForWriting() { return S_OK; }  // before a change, until it answers S_OK; S_FALSE: not all could be done yet
    virtual bool keepsObjectIds() const { return false; }
    void forgetStatements();
    void forgetWatcher();  // before the main connection closes
    void close();  // those who still hold it find an empty database from now on

private:
    friend class Statement;
    friend class Change;
    friend class Writing;
    void giveBack(sqlite3_stmt* statement, std::string sql);
    HRESULT begin(bool isPatient = true);
    bool isParents() const;  // the open transaction: a forked process has it too, and must leave its end to who began it
    HRESULT expectFile();
    HRESULT commit();
    HRESULT checkRoom();
    void truncateLog();
    void rollBack();
    void loseMade(size_t kept);
    HRESULT findNextId(const TableSchema& table, int64_t& id);

    sqlite3* handle = nullptr;
    std::map<std::string, sqlite3_stmt*> idle;
    bool writable = false;  // prepareForWriting has done all
    bool callerTransaction = false, cursorTransaction = false;
    HRESULT broken = S_OK;  // after this failure the transaction has lost rows that it had taken: it can only be rolled back
    HRESULT late = S_OK;
    std::atomic<bool> changing = false;  // a transaction is open
    pid_t changingProcess = 0;
    std::atomic<uintptr_t> writer = 0;
    std::thread::id changeThread;
    int changes = 0;  // of the writer, one inside the other
    uint64_t steps = 0;  // grows with everything that is done
    std::condition_variable_any turn;
    size_t brought = 0;  // bytes, in the open transaction
    std::vector<std::shared_ptr<void>> heldLocks;
    struct MadeTable {
        std::string name;
        std::vector<std::weak_ptr<TableLock>> uses;
    };
    std::vector<MadeTable> made;  // in order
    std::mutex watcherMutex;
    std::shared_ptr<Database> watcher;  // each connection counts the changes of others for itself: this one is always asked
    int editors = 0;
    Pending* pending = nullptr;
    struct ObjectIds {
        int64_t next = 0;  // 0: not known
        int64_t noted = 0;  // the highest id ever that is written down
        bool follows = false;  // the row before the next one is there
    };
    std::map<std::string, ObjectIds> objectIds;  // by table, as long as the transaction goes on
};

// Lends a thread the connection that it reads from, for a statement or a few: the main one, or while another thread has a long change open
// one that shows the last finished state. `apart`: rather one of its own, unless there is something unfinished to be seen.
class Reading {
public:
    explicit Reading(Database& database, bool apart = false);
    ~Reading();
    Reading(const Reading&) = delete;
    Database& operator*() const { return *shown; }
    Database* operator->() const { return shown; }
private:
    Database& database;
    std::shared_ptr<Database> lent;
    Database* shown;
    std::unique_lock<std::recursive_mutex> lock;
};

// Every write stands in one: it waits while another thread has a long change open, then holds the mutex.
class Writing {
public:
    explicit Writing(Database& database, bool isPatient = true);
    HRESULT result = S_OK;  // TABLE_E_LOCKED, RASTER_E_CANCELLED: nothing may be written
private:
    std::unique_lock<std::recursive_mutex> lock;
};

// Everything that the thread reads meanwhile comes from one finished state.
class Snapshot {
public:
    explicit Snapshot(std::shared_ptr<Database> database);
    ~Snapshot();
    Snapshot(const Snapshot&) = delete;
    int64_t version() const { return number; }  // of the state; 0: unknown, or an unfinished one
private:
    int64_t number = 0;
    const std::shared_ptr<Database> database;
    std::shared_ptr<Database> reader;  // null: the thread sees what it wrote itself
};

// A change of several statements that happens whole or not at all, inside the running transaction or in one of its own.
class Change {
public:
    explicit Change(Database& database) : database(database) {}
    ~Change();  // takes back what was not committed
    Change(const Change&) = delete;
    HRESULT begin(bool isPatient = true);
    HRESULT commit();
private:
    Database& database;
    enum { Idle, Own, Nested } state = Idle;
    size_t madeBefore = 0;
};

HRESULT reportFailure(HRESULT code, const String& message);  // as error information of the thread; answers the code

}

}
