/*
 * Keeps tables in a GeoPackage, which is an SQLite file, and adds norv_ tables for the field
 * properties that the standard tables lack. open connects and has initialize create or check the
 * system tables. Reading methods may borrow a second connection from acquireReader, while writing
 * methods take WriteAccess and make their edits within a Change. Those that alter tables also
 * update the entries in the system tables, clear the cached schemas and read the new one before
 * they commit. readSchema trusts its cache as long as SQLite's schema version stays the same.
 * Tables are guarded against other processes by lock files, in a folder that the last steps of a
 * connection clean up.
 */
#include "objects/table/GeodatabaseTables.h"
#include <algorithm>
#include <climits>
#include <cstring>
#include <set>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/table/SqlText.h"
#include "objects/table/RowBatch.h"

inline namespace tessarin {

namespace tables {
namespace {

// Run by makeSystemTables if the file has no gpkg_contents yet. The reference with the id 0 has to
// exist because describeShapes uses it for shapes without a spatial reference, and the foreign
// keys point to it.
constexpr const char* baseTables = R"(
PRAGMA application_id = 1196444487;
PRAGMA user_version = 10300;
CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER NOT NULL PRIMARY KEY, organization TEXT NOT NULL,
  organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
INSERT INTO gpkg_spatial_ref_sys VALUES
  ('Undefined cartesian SRS', -1, 'NONE', -1, 'undefined', 'undefined cartesian coordinate reference system'),
  ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', 'undefined geographic coordinate reference system'),
  ('WGS 84 geodetic', 4326, 'EPSG', 4326, 'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],AXIS["Latitude",NORTH],AXIS["Longitude",EAST],AUTHORITY["EPSG","4326"]]', 'longitude/latitude coordinates in decimal degrees on the WGS 84 spheroid');
CREATE TABLE gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE, description TEXT DEFAULT '',
  last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')), min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE, srs_id INTEGER,
  CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id));
CREATE TABLE gpkg_geometry_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL,
  z TINYINT NOT NULL, m TINYINT NOT NULL, CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name), CONSTRAINT uk_gc_table_name UNIQUE (table_name),
  CONSTRAINT fk_gc_tn FOREIGN KEY (table_name) REFERENCES gpkg_contents(table_name),
  CONSTRAINT fk_gc_srs FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys (srs_id));
)";

// Also added to GeoPackages of other programs, when something is written to them.
constexpr const char* ownTables = R"(
CREATE TABLE IF NOT EXISTS norv_fields (table_name TEXT NOT NULL, column_name TEXT NOT NULL, alias TEXT, type INTEGER, length INTEGER, precision INTEGER,
  scale INTEGER, required INTEGER, editable INTEGER, default_value, PRIMARY KEY (table_name, column_name)) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS norv_ids (table_name TEXT NOT NULL PRIMARY KEY, last_id INTEGER NOT NULL) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS norv_references (srs_id INTEGER NOT NULL PRIMARY KEY, reference BLOB NOT NULL);
-- GDAL takes tables that gpkg_contents lacks for layers, but not those of a type that it doesn't know.
INSERT OR IGNORE INTO gpkg_contents(table_name, data_type) VALUES ('norv_fields', 'norv'), ('norv_ids', 'norv'), ('norv_references', 'norv');
)";

// readSchema tells long integers from others by INTEGER and MEDIUMINT, so the two must stay
// different. SQLite takes a key for its row id only if the type is exactly INTEGER.
const char* columnType(const FieldInfo& field) {
    switch (field.type) {
        case norvFieldSmallInteger: return "SMALLINT";
        case norvFieldInteger: return field.isLong ? "INTEGER" : "MEDIUMINT";
        case norvFieldSingle: return "FLOAT";
        case norvFieldDouble: return "DOUBLE";
        case norvFieldText: return "TEXT";
        case norvFieldDate: return "DATETIME";
        case norvFieldObjectId: return "INTEGER PRIMARY KEY NOT NULL";
        default: return "BLOB";
    }
}

const char* shapeTypeName(norvGeometryType type) {
    switch (type) {
        case norvGeometryPoint: return "POINT";
        case norvGeometryMultipoint: return "MULTIPOINT";
        case norvGeometryPolyline: return "MULTILINESTRING";
        default: return "MULTIPOLYGON";
    }
}
// Lines of other programs may be single or multiple, so a part of the name is enough. A name that
// is not recognized, such as "GEOMETRY", counts as polygon.
norvGeometryType shapeTypeOf(std::string_view name) {
    if (name == "POINT") return norvGeometryPoint;
    if (name == "MULTIPOINT") return norvGeometryMultipoint;
    if (name.find("LINE") != name.npos || name.find("CURVE") == 0) return norvGeometryPolyline;
    return norvGeometryPolygon;
}

// The type of a column that was declared by another program.
norvFieldType fieldTypeOf(std::string typeName, int32_t& length) {
    // The conversion to uint8_t matters for bytes above 127, which toupper must not get as
    // negative numbers.
    std::transform(typeName.begin(), typeName.end(), typeName.begin(), [](char c) { return char(toupper(uint8_t(c))); });
    if (const size_t bracket = typeName.find('('); bracket != typeName.npos) length = atoi(typeName.c_str() + bracket + 1);
    const auto begins = [&](const char* start) { return typeName.rfind(start, 0) == 0; };
    // These names must be tested before the general search for "INT", which would make them
    // ordinary integers.
    if (begins("TINYINT") || begins("SMALLINT") || begins("BOOL")) return norvFieldSmallInteger;
    if (begins("FLOAT")) return norvFieldSingle;
    if (begins("DOUBLE") || begins("REAL") || begins("NUM") || begins("DEC")) return norvFieldDouble;
    if (begins("DATE")) return norvFieldDate;
    if (begins("BLOB") || typeName.empty()) return norvFieldBlob;
    return typeName.find("INT") != typeName.npos ? norvFieldInteger : norvFieldText;
}

String columnText(sqlite3_stmt* row, int column) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
    return text ? String816(text) : String();
}

// Letter case is ignored, as in SQLite's own names. Such tables are neither listed nor opened, and
// callers cannot create them.
bool isSystemTable(const std::string& name) {
    for (const char* start : {"sqlite_", "gpkg_", "norv_", "rtree_"})
        if (sqlite3_strnicmp(name.c_str(), start, int(strlen(start))) == 0) return true;
    return false;
}

// "a#1.gpkg" becomes "file:a%231.gpkg": the three characters would otherwise end the path or start
// an escape. The options are appended as they are, since their "?" must keep its meaning.
std::string uriOf(const std::string& file, const char* options) {
    std::string uri = "file:";
    for (const char c : file) {
        if (c == '%' || c == '?' || c == '#') { char code[4]; snprintf(code, sizeof code, "%%%02X", c); uri += code; }
        else uri += c;
    }
    return uri + options;
}

constexpr const char* logMark = "/LOG";  // no table has a lock file in capitals

bool usesWal(sqlite3* connection) {
    bool isWal = false;
    sqlite3_exec(
        connection, "PRAGMA journal_mode",
        [](void* result, int, char** values, char**) {
            *static_cast<bool*>(result) = sqlite3_stricmp(values[0], "wal") == 0;
            return 0;
        },
        &isWal, nullptr);
    return isWal;
}

// Which tables a statement changes, and whether it may run at all: callers may change data and tables, but not files, settings and
// transactions.
struct Permissions {
    std::set<std::string> changed;
    std::string dropped;
    static int authorize(void* data, int action, const char* first, const char*, const char*, const char*) {
        auto& self = *static_cast<Permissions*>(data);
        switch (action) {
            case SQLITE_ATTACH: case SQLITE_DETACH: case SQLITE_PRAGMA: case SQLITE_TRANSACTION: case SQLITE_SAVEPOINT: return SQLITE_DENY;
            // A dropped table also counts as changed, so that execute locks it like the others.
            case SQLITE_DROP_TABLE: self.dropped = first; [[fallthrough]];
            case SQLITE_INSERT:
            case SQLITE_UPDATE:
            case SQLITE_DELETE: self.changed.insert(first); return SQLITE_OK;
            default: return SQLITE_OK;
        }
    }
};

}

bool isRasterTable(const std::string& name) {
    for (const char* start : {"fras_ras_", "fras_bnd_", "fras_aux_", "fras_blk_"})
        if (sqlite3_strnicmp(name.c_str(), start, 9) == 0) return true;
    return false;
}

// An empty path makes a database in memory, which has no lock folder and lends no readers. For a
// file, make decides whether a missing one is created or reported. The result is set once
// everything has succeeded.
HRESULT GeodatabaseTables::open(const std::string& file, bool make, std::shared_ptr<GeodatabaseTables>& result) {
    std::shared_ptr<GeodatabaseTables> tables(new GeodatabaseTables);
    const bool exists = !file.empty() && access(file.c_str(), F_OK) == 0;
    if (!file.empty() && !exists && !make) return reportFailure(DATASET_E_MISSING, String816("There is no geodatabase \"" + file + "\"."));
    if (file.empty()) {
        RETURN_IF_FAILED(tables->Database::open(":memory:", SQLITE_OPEN_READWRITE));
    } else {
        // "/data/a.gpkg" gives "/data/". A bare file name gives an empty folder, because npos + 1
        // is 0, and the next test then uses ".".
        const std::string folder = file.substr(0, file.rfind('/') + 1);
        tables->file = file;
        // SQLite writes its journal or log next to the file, so a folder without write permission
        // makes the geodatabase read-only too. The lock folder then stays empty, and no lock files
        // are made.
        tables->readOnly = exists && (access(file.c_str(), W_OK) != 0 || access(folder.empty() ? "." : folder.c_str(), W_OK) != 0);
        if (!tables->readOnly) tables->lockFolder = lockFolderOf(file);
        struct stat info;  // a link from elsewhere may point to files of the user, which would be taken for locks
        if (lstat(tables->lockFolder.c_str(), &info) == 0 && S_ISLNK(info.st_mode)) unlink(tables->lockFolder.c_str());
        // Just this call may create a file. connect() leaves that out, so a file that is deleted
        // meanwhile does not come back empty.
        if (!exists) RETURN_IF_FAILED(tables->Database::open(uriOf(file, ""), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE));
        else RETURN_IF_FAILED(tables->connect());
        // Not for databases in memory, where a second connection would see a new, empty database.
        tables->lendsReaders = true;
    }
    RETURN_IF_FAILED(tables->initialize());
    result = std::move(tables);
    return S_OK;
}

// Also called by acquireReader for the additional connections, which are therefore opened the same
// way as the first.
HRESULT GeodatabaseTables::connect() {
    if (!readOnly) return Database::open(uriOf(file, ""), SQLITE_OPEN_READWRITE);
    // Without write permission, a process reads what a running writer has committed, as long as the writer's log can be read.
    int64_t count = 0;
    // SQLite opens files lazily, so a small query is needed to see whether the log can really be
    // read.
    if (!isImmutable && SUCCEEDED(Database::open(uriOf(file, "?mode=ro"), SQLITE_OPEN_READONLY))
        && SUCCEEDED(queryNumber("SELECT 1 FROM sqlite_master LIMIT 1", count)))
        return S_OK;
    // As an immutable file it is read without locks and without the log. The flag is kept, so that
    // the readers opened later do not repeat the failed attempt.
    isImmutable = true;
    return Database::open(uriOf(file, "?immutable=1"), SQLITE_OPEN_READONLY);
}

GeodatabaseTables::~GeodatabaseTables() {
    // Readers and read-only connections must not touch the log or the lock files. After discard
    // the path is empty, and nothing is left to do.
    if (file.empty() || readOnly || isReader) return;
    closeWatcher();
    // The idle readers and the statements have to go first: SQLite does not leave the write-ahead
    // log while another connection has the file open.
    readers.clear();
    finalizeStatements();
    disableWal();
    removeLockFiles(lockFolder);
}

// Returns null if nothing is lent. A reader belongs to its borrower until releaseReader puts it
// back, so two threads do not share one.
std::shared_ptr<Database> GeodatabaseTables::acquireReader() {
    {
        const std::lock_guard guard(readersMutex);
        if (!lendsReaders) return nullptr;
        if (!readers.empty()) {
            auto reader = std::move(readers.back());
            readers.pop_back();
            return reader;
        }
    }
    // The mutex is released by now, so opening a file does not hold up other threads that return
    // or fetch a reader.
    std::shared_ptr<GeodatabaseTables> reader(new GeodatabaseTables);
    reader->isReader = true;
    reader->file = file;
    reader->lockFolder = lockFolder;
    reader->readOnly = readOnly;
    reader->isImmutable = isImmutable;
    HRESULT result = reader->connect();
    // The connection may be open for writing, as the log requires, but a reader must not change
    // anything by accident.
    if (SUCCEEDED(result)) result = reader->run("PRAGMA query_only = 1");
    if (FAILED(result)) throw ComError(result);
    return reader;
}

// At most 16 idle readers are kept. Any further one, and those that come back after discard, are
// closed when the parameter is destroyed.
void GeodatabaseTables::releaseReader(std::shared_ptr<Database> reader) {
    constexpr size_t maxReaders = 16;
    const std::lock_guard guard(readersMutex);
    if (lendsReaders && readers.size() < maxReaders) guarded([&] { readers.push_back(std::move(reader)); });  // called by a destructor
}

// Needs exclusive locks on the tables that tableNames lists, and holds them until the files are
// gone. If one table is in use, nothing is deleted.
HRESULT GeodatabaseTables::removeFile() {
    std::vector<String> names;
    RETURN_IF_FAILED(tableNames(names));
    std::vector<std::unique_ptr<TableLock>> locks;
    for (const String& name : names) {
        locks.push_back(std::make_unique<TableLock>(lockFile(name.ToUtf8()), true, true));
        if (!*locks.back()) return TABLE_E_LOCKED;
    }
    if (unlink(file.c_str()) != 0) return STG_E_ACCESSDENIED;
    // SQLite would take a remaining log or journal for that of the new file and apply it.
    for (const char* ending : {"-wal", "-shm", "-journal"}) unlink((file + ending).c_str());  // at once: a new file may get the name
    return S_OK;
}

// Deletes the geodatabase, while the object lives on without a file. Up to removeFile a failure
// leaves everything usable; after it there is no way back.
HRESULT GeodatabaseTables::discard() {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    if (readOnly) return STG_E_ACCESSDENIED;
    if (file.empty() || hasMoved()) return DATASET_E_MISSING;
    const bool isChanging = hasOpenChange();
    // This leaves a transaction open, which the ROLLBACK below ends if the file cannot be deleted.
    // A change that was open before is left to its owner.
    if (!isChanging) RETURN_IF_FAILED(keepWritersOut(false));  // until the file is deleted
    if (const HRESULT status = guarded([&] { return removeFile(); }); FAILED(status)) {
        if (!isChanging) run("ROLLBACK");
        return status;
    }
    {
        const std::lock_guard guard(readersMutex);
        // Lending stops before the idle readers are closed, so that one still in use is not put
        // back into the list later.
        lendsReaders = false;
        readers.clear();
    }
    closeWatcher();
    close();
    removeLockFile(lockFolder + logMark);
    schemas.clear();
    references.clear();
    removeLockFiles(lockFolder);
    // The empty path tells the destructor that there is no file to tidy up, not even a new one of
    // the same name.
    file.clear();
    lockFolder.clear();
    return S_OK;
}

HRESULT GeodatabaseTables::initialize() {
    registerRowBatches(connection());
    run("PRAGMA cache_size = -32000");
    int64_t count = 0;
    // An empty database has no row here, so count stays 0.
    RETURN_IF_FAILED(queryNumber("SELECT 1 FROM sqlite_master LIMIT 1", count));  // also checks whether it is a database at all
    if (count == 0 && !readOnly) {  // there is nothing yet that a power failure could damage
        // Creating the tables is much faster without waiting for the disk. The setting has to go
        // back before there is data to lose.
        RETURN_IF_FAILED(run("PRAGMA synchronous = OFF"));
        RETURN_IF_FAILED(makeSystemTables());
        return run("PRAGMA synchronous = FULL");
    }
    // A missing table has no columns and gives 0, whereas a query on the table itself would fail.
    RETURN_IF_FAILED(queryNumber("SELECT count(*) FROM pragma_table_info('norv_references')", count));
    hasOwnTables = count > 0;
    return S_OK;
}

HRESULT GeodatabaseTables::makeSystemTables() {
    int64_t count = 0;
    // BEGIN IMMEDIATE takes the write lock at once. The test for gpkg_contents comes after it, so
    // of two processes the second one finds the tables of the first and skips baseTables.
    RETURN_IF_FAILED(run("BEGIN IMMEDIATE"));  // other processes may be about to do the same
    HRESULT result = queryNumber("SELECT count(*) FROM pragma_table_info('gpkg_contents')", count);
    if (SUCCEEDED(result) && count == 0) result = run(baseTables);
    if (SUCCEEDED(result)) result = run(ownTables);
    if (SUCCEEDED(result)) result = run("COMMIT");
    // The result of the rollback is ignored, so that the caller learns the original failure.
    if (FAILED(result)) sqlite3_exec(connection(), "ROLLBACK", nullptr, nullptr, nullptr);
    hasOwnTables = SUCCEEDED(result);
    return result;
}

// Returns S_FALSE if the log could not be turned on because others are using the file; writing is
// possible all the same.
HRESULT GeodatabaseTables::prepareForWriting() {
    if (readOnly) return reportFailure(STG_E_ACCESSDENIED, String816("The geodatabase \"" + file + "\" or its folder is read-only."));
    bool isRead = false;
    if (!file.empty()) {  // with a write-ahead log, others can read during a transaction; without one, they block its end
        if (!usesWal(connection())) {
            // The mark comes before the switch: if the process ended in between, a log without a
            // mark would be taken for another program's and kept.
            markWal();
            // Waiting long makes no sense here, since it also works without the log. The usual
            // timeout is restored right after the attempt.
            sqlite3_busy_timeout(connection(), shortTimeout);
            // The mask reduces SQLite's extended codes to the basic one.
            isRead = (sqlite3_exec(connection(), "PRAGMA journal_mode = WAL", nullptr, nullptr, nullptr) & 0xFF) == SQLITE_BUSY;
            sqlite3_busy_timeout(connection(), busyTimeout);
        }
        sqlite3_exec(connection(), "PRAGMA synchronous = NORMAL", nullptr, nullptr, nullptr);
    }
    // Has a transaction of its own, and SQLite does not nest them, so this must happen before a
    // change begins.
    if (!hasOwnTables) RETURN_IF_FAILED(makeSystemTables());
    return isRead ? S_FALSE : S_OK;
}

// Marks the log as turned on here, for the last process that closes the geodatabase. A log that another program turned on is kept.
void GeodatabaseTables::markWal() { openLockFile(lockFolder + logMark); }

// A closed geodatabase is one plain file. SQLite refuses the change while others have it open: then the last one does it.
void GeodatabaseTables::disableWal() {
    // A file that was moved or replaced is left alone, and so is a log without a mark.
    if (hasMoved() || !removeLockFile(lockFolder + logMark)) return;
    // Closing must not wait for other processes.
    sqlite3_busy_timeout(connection(), 0);
    sqlite3_exec(connection(), "PRAGMA journal_mode = DELETE", nullptr, nullptr, nullptr);
    if (access((file + "-wal").c_str(), F_OK) == 0) markWal();  // in use by others, created by them since, or only its owner may delete it
}

// "My Roads" becomes "my%20roads". Lower case makes the spellings that SQLite treats as one table
// share a lock, and "/" becomes "%2F", so a name cannot lead into another folder. The path is
// empty if there is no lock folder.
std::string GeodatabaseTables::lockFile(const std::string& table) const {
    if (lockFolder.empty()) return {};
    std::string name;  // table names may contain anything
    for (const char c : table) {
        const char lower = char(tolower(uint8_t(c)));
        if (isalnum(uint8_t(lower)) || lower == '_') name += lower;
        else { char code[4]; snprintf(code, sizeof code, "%%%02X", uint8_t(c)); name += code; }
    }
    if (name.size() > NAME_MAX) {  // a hash replaces the end (FNV-1a, the same in every process)
        // The hash covers the whole name before it is cut. It fills the last 16 of the NAME_MAX
        // characters, so long names that differ just at the end still get different files.
        uint64_t number = 0xCBF29CE484222325;
        for (const char c : name) number = (number ^ uint8_t(c)) * 0x100000001B3;
        char code[17];
        snprintf(code, sizeof code, "%016llX", static_cast<unsigned long long>(number));
        name.replace(NAME_MAX - 16, std::string::npos, code);
    }
    return lockFolder + "/" + name;
}

// The schema is read and cached by the connection that was lent, which may be another object than
// this one.
HRESULT GeodatabaseTables::openTable(const String& name, SchemaPtr& schema) {
    const ReadAccess reader(*this);
    return static_cast<GeodatabaseTables&>(*reader).readSchema(name.ToUtf8(), schema);
}

HRESULT GeodatabaseTables::newestSchema(SchemaPtr& schema) {
    const auto found = schemas.find(schema->name.ToUtf8());
    // This connection clears its cache when it alters tables, so a schema that is still in there
    // is taken as current without a query. A reader does not see those calls and has to ask SQLite
    // for the version.
    if (!isReader && found != schemas.end() && found->second == schema) return S_OK;
    return readSchema(schema->name.ToUtf8(), schema);
}

// Combines three sources, each overriding the one before: the declared columns, the properties in
// norv_fields and the shape in gpkg_geometry_columns. The result is cached.
HRESULT GeodatabaseTables::readSchema(const std::string& name, SchemaPtr& result) {
    int64_t version = 0;
    RETURN_IF_FAILED(queryNumber("PRAGMA schema_version", version));
    // SQLite raises this number whenever a table is created, altered or dropped, also by other
    // processes. They may have added the norv_ tables too, so that is tested again.
    if (version != schemaVersion) {
        int64_t count = 0;
        schemas.clear();
        RETURN_IF_FAILED(queryNumber("SELECT count(*) FROM pragma_table_info('norv_references')", count));
        hasOwnTables = count > 0;
    }
    schemaVersion = version;
    if (const auto found = schemas.find(name); found != schemas.end()) { result = found->second; return S_OK; }

    auto schema = std::make_shared<TableSchema>();
    Statement find, columns, shapes, details;
    if (isSystemTable(name) || !contains(name)) return DATASET_E_MISSING;
    // The table's name in its original letter case. SQLite searches all tables for it, so norv_fields is queried first.
    RETURN_IF_FAILED(prepare(std::string(hasOwnTables ? "SELECT table_name FROM norv_fields WHERE table_name = ?1 UNION ALL " : "")
                                 + "SELECT name FROM pragma_table_list(?1) WHERE schema = 'main' AND type <> 'view'",
                             find));
    bindText(find, 1, name);
    if (!nextRow(find)) return DATASET_E_MISSING;
    schema->name = columnText(find, 0);
    const std::string tableName = schema->name.ToUtf8();
    schema->source = quotedName(tableName);
    // Writing to a raster does not block other processes that read it, and SQLite keeps writers apart.
    schema->lockFile = isRasterTable(tableName) ? std::string() : lockFile(tableName);
    schema->readOnly = readOnly;

    RETURN_IF_FAILED(prepare("SELECT name, type, \"notnull\", pk FROM pragma_table_info(?1)", columns));
    bindText(columns, 1, tableName);
    // Counts the columns of the primary key. Only a single INTEGER column is SQLite's row id and
    // can serve as object id; with a key of several columns it becomes an ordinary integer again
    // below.
    int32_t keys = 0;
    while (nextRow(columns)) {
        FieldInfo field;
        const std::string typeName = columnText(columns, 1).ToUtf8();
        field.name = columnText(columns, 0);
        field.type = fieldTypeOf(typeName, field.length);
        field.isDay = sqlite3_stricmp(typeName.c_str(), "DATE") == 0;
        // So INTEGER and BIGINT are long, while MEDIUMINT and the small types are not.
        field.isLong = field.type != norvFieldSmallInteger && sqlite3_stricmp(typeName.c_str(), "MEDIUMINT") != 0;
        field.nullable = !sqlite3_column_int(columns, 2);
        if (sqlite3_column_int(columns, 3) > 0) {
            ++keys;
            if (sqlite3_stricmp(typeName.c_str(), "INTEGER") == 0) field.type = norvFieldObjectId;
        }
        schema->fields.push_back(std::move(field));
    }
    if (keys > 1) for (FieldInfo& field : schema->fields) if (field.type == norvFieldObjectId) field.type = norvFieldInteger;

    if (hasOwnTables) {
        RETURN_IF_FAILED(prepare(
            "SELECT column_name, alias, type, length, precision, scale, required, editable, default_value FROM norv_fields WHERE table_name = ?1",
            details));
        bindText(details, 1, tableName);
        size_t describedCount = 0;
        while (nextRow(details)) {
            const int32_t index = findField(schema->fields, columnText(details, 0));
            // Another program may have removed the column and left its entry.
            if (index < 0) continue;
            ++describedCount;
            FieldInfo& field = schema->fields[index];
            field.alias = columnText(details, 1);
            // The row id keeps its type whatever the entry says, since rows are found by it.
            if (field.type != norvFieldObjectId) field.type = norvFieldType(sqlite3_column_int(details, 2));
            field.length = sqlite3_column_int(details, 3);
            field.precision = sqlite3_column_int(details, 4);
            field.scale = sqlite3_column_int(details, 5);
            field.required = sqlite3_column_int(details, 6);
            field.editable = sqlite3_column_int(details, 7);
            // A null in the file matches no case, and the field has no default value then.
            switch (sqlite3_column_type(details, 8)) {
                case SQLITE_INTEGER: field.defaultValue = Variant(int32_t(sqlite3_column_int(details, 8))); break;
                case SQLITE_FLOAT: field.defaultValue = Variant(sqlite3_column_double(details, 8)); break;
                case SQLITE_TEXT: field.defaultValue = Variant(static_cast<const wchar_t*>(columnText(details, 8))); break;
            }
        }
        schema->isOurs = describedCount == schema->fields.size();  // other programs' tables have some fields of ours if one was added here
    }
    int64_t isGeoPackage = 0;
    // A plain SQLite database does not have this table, and preparing the query below would fail.
    RETURN_IF_FAILED(queryNumber("SELECT count(*) FROM pragma_table_info('gpkg_geometry_columns')", isGeoPackage));
    if (isGeoPackage) {
        RETURN_IF_FAILED(
            prepare("SELECT column_name, geometry_type_name, srs_id, z FROM gpkg_geometry_columns WHERE table_name = ?1 COLLATE NOCASE",
                    shapes));
        bindText(shapes, 1, tableName);
        if (nextRow(shapes)) {
            const int32_t index = findField(schema->fields, columnText(shapes, 0));
            if (index >= 0) {
                ComPtr<ISpatialReference> reference;
                schema->srid = sqlite3_column_int(shapes, 2);
                // The result is ignored: a table whose reference is unknown still opens, with a
                // null reference.
                findReference(schema->srid, &reference);
                schema->fields[index].type = norvFieldGeometry;
                schema->fields[index].geometry = makeGeometryDef(shapeTypeOf(columnText(shapes, 1).ToUtf8()),
                                                                 sqlite3_column_int(shapes, 3) == 1, reference.get());
            }
        }
    }
    // Has to wait until the types are settled, because it also determines which field is the
    // shape.
    schema->index();
    // Filed under the requested and the real spelling, so that "ROADS" and "Roads" give the same
    // schema from now on.
    schemas[name] = schemas[tableName] = result = schema;
    return S_OK;
}

// Creates the table, its indexes and its entries in one change, then reads the schema back from
// the file.
HRESULT GeodatabaseTables::createTable(const String& name, FieldInfos fields, SchemaPtr& schema) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    const std::string table = name.ToUtf8();
    if (table.empty() || isSystemTable(table)) return E_INVALIDARG;
    // Each table needs an object id. If the name is taken, the new field is called "OBJECTID_1",
    // then "OBJECTID_2".
    if (std::none_of(fields.begin(), fields.end(), [](const FieldInfo& field) { return field.type == norvFieldObjectId; })) {
        FieldInfo id;
        id.name = L"OBJECTID";
        id.type = norvFieldObjectId;
        id.nullable = id.editable = false;
        id.required = true;
        for (int32_t i = 1; findField(fields, id.name) >= 0; ++i) id.name.Format(L"OBJECTID_%d", i);
        fields.push_back(id);
    }
    Change change(*this);
    RETURN_IF_FAILED(change.begin());
    if (hasTable(name)) return reportFailure(DATASET_E_EXISTS, L"The table \"" + name + L"\" already exists.");
    RETURN_IF_FAILED(deleteTableEntries(table));  // other programs drop tables and leave the entries

    TableSchema newTable;
    newTable.name = name;
    newTable.source = quotedName(table);
    newTable.fields = std::move(fields);
    newTable.index();
    std::string sql = "CREATE TABLE " + newTable.source + " (";
    bool hasId = false;
    for (size_t i = 0; i < newTable.fields.size(); ++i) {
        FieldInfo& field = newTable.fields[i];
        // SQLite allows one primary key. exchange returns false for the first object id and true
        // for any further one, which becomes an integer.
        if (field.type == norvFieldObjectId && std::exchange(hasId, true)) field.type = norvFieldInteger;
        sql += (i ? ", " : "") + newTable.columns[i] + " ";
        ComPtr<IGeometryDef> shape = field.geometry;
        norvGeometryType type = norvGeometryPolygon;
        if (shape) shape->get_GeometryType(&type);
        sql += field.type == norvFieldGeometry ? shapeTypeName(type) : columnType(field);
        // SQLite does not enforce the length, but other programs read it, as fieldTypeOf does.
        if (field.type == norvFieldText && field.length > 0) sql.append("(").append(std::to_string(field.length)).append(")");
        // The type of the object id already contains NOT NULL.
        if (!field.nullable && field.type != norvFieldObjectId) sql += " NOT NULL";
    }
    RETURN_IF_FAILED(run(sql + ")"));
    recordCreatedTable(table);
    for (size_t i = 0; i < newTable.fields.size(); ++i) {
        for (const wchar_t* indexedField : {L"block_key", L"raster_id", L"rasterband_id"}) {
            if (CompareNoCase(newTable.fields[i].name, indexedField) != 0) continue;
            const std::string baseName = table + " " + newTable.fields[i].name.ToUtf8();
            std::string index = baseName;  // a renamed table keeps the names of its indexes
            // Index names are unique in the whole file. If "fras_blk_dem block_key" is taken, the
            // next attempt is "fras_blk_dem block_key 2".
            for (int copy = 2; contains(index); ++copy) index = baseName + " " + std::to_string(copy);
            RETURN_IF_FAILED(run("CREATE INDEX " + quotedName(index) + " ON " + newTable.source + "(" + newTable.columns[i] + ")"));
        }
    }
    // This row has to come before describeField: the entry for the shapes refers to it by a
    // foreign key, and describeShapes updates it.
    Statement contents;
    RETURN_IF_FAILED(prepare("INSERT INTO gpkg_contents(table_name, data_type, identifier) VALUES (?1, ?2, ?1)", contents));
    bindText(contents, 1, table);
    sqlite3_bind_text(contents, 2, newTable.shape >= 0 ? "features" : "attributes", -1, SQLITE_STATIC);
    RETURN_IF_FAILED(run(contents));
    for (const FieldInfo& field : newTable.fields) RETURN_IF_FAILED(describeField(newTable, field));
    schemas.clear();
    RETURN_IF_FAILED(readSchema(table, schema));
    return change.commit();
}

// Replaces an existing entry, and for a shape field also adds the entries of the standard tables.
// Parameters that are not bound are null, which stands for no alias and no default value.
HRESULT GeodatabaseTables::describeField(const TableSchema& table, const FieldInfo& field) {
    Statement insert;
    RETURN_IF_FAILED(prepare("INSERT OR REPLACE INTO norv_fields VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)", insert));
    bindText(insert, 1, table.name.ToUtf8());
    bindText(insert, 2, field.name.ToUtf8());
    if (!field.alias.IsEmpty()) bindText(insert, 3, field.alias.ToUtf8());
    // The order must match the columns of norv_fields from type to editable, which are the
    // parameters 4 to 9.
    const int32_t numbers[] = {field.type, field.length, field.precision, field.scale, field.required, field.editable};
    for (int i = 0; i < 6; ++i) sqlite3_bind_int(insert, 4 + i, numbers[i]);
    // Integers are also numeric, so they have to be tested first to keep their type.
    if (field.defaultValue.IsInteger()) sqlite3_bind_int(insert, 10, int32_t(field.defaultValue));
    else if (field.defaultValue.IsNumeric()) sqlite3_bind_double(insert, 10, double(field.defaultValue));
    else if (field.defaultValue.IsText()) bindText(insert, 10, field.defaultValue.Text().ToUtf8());
    RETURN_IF_FAILED(run(insert));
    return field.type == norvFieldGeometry ? describeShapes(table, field) : S_OK;
}

HRESULT GeodatabaseTables::describeShapes(const TableSchema& table, const FieldInfo& field) {
    ComPtr<ISpatialReference> reference;
    norvGeometryType type = norvGeometryPolygon;
    VARIANT_BOOL hasZ = VARIANT_FALSE;
    if (field.geometry) {
        field.geometry->get_SpatialReference(&reference);
        field.geometry->get_GeometryType(&type);
        field.geometry->get_HasZ(&hasZ);
    }
    // Stays 0 without a reference, which is the id of the undefined one in baseTables.
    int32_t srid = 0;
    if (reference) RETURN_IF_FAILED(registerReference(reference.get(), &srid));
    Statement insert, contents;
    // The last value says that the shapes have no M.
    RETURN_IF_FAILED(prepare("INSERT INTO gpkg_geometry_columns VALUES (?1, ?2, ?3, ?4, ?5, 0)", insert));
    bindText(insert, 1, table.name.ToUtf8());
    bindText(insert, 2, field.name.ToUtf8());
    bindText(insert, 3, shapeTypeName(type));
    sqlite3_bind_int(insert, 4, srid);
    sqlite3_bind_int(insert, 5, hasZ ? 1 : 0);
    RETURN_IF_FAILED(run(insert));
    // The table may have been an attribute table until now, if addField adds the shape.
    RETURN_IF_FAILED(prepare("UPDATE gpkg_contents SET data_type = 'features', srs_id = ?2 WHERE table_name = ?1", contents));
    bindText(contents, 1, table.name.ToUtf8());
    sqlite3_bind_int(contents, 2, srid);
    return run(contents);
}

HRESULT GeodatabaseTables::addField(const TableSchema& table, const FieldInfo& field, SchemaPtr& schema) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    // A second shape field is refused, because gpkg_geometry_columns takes one row per table. The
    // object id can only be set when the table is created.
    if (field.name.IsEmpty() || field.type == norvFieldObjectId || (field.type == norvFieldGeometry && table.shape >= 0))
        return E_INVALIDARG;
    Change change(*this);
    RETURN_IF_FAILED(change.begin());
    // NOT NULL is left out even if the field asks for it: SQLite refuses it for an added column
    // without a default, as existing rows would be null.
    RETURN_IF_FAILED(run("ALTER TABLE " + table.source + " ADD COLUMN " + quotedName(field.name.ToUtf8()) + " " + columnType(field)));
    RETURN_IF_FAILED(describeField(table, field));
    schemas.clear();
    RETURN_IF_FAILED(readSchema(table.name.ToUtf8(), schema));
    return change.commit();
}

HRESULT GeodatabaseTables::deleteTable(const TableSchema& table) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    Change change(*this);
    RETURN_IF_FAILED(change.begin());
    // Comes first, because it fails if the raster is in use, and then the table must stay.
    RETURN_IF_FAILED(moveRaster(table.name.ToUtf8(), nullptr));
    // Open statements on the table would make SQLite refuse to drop it.
    finalizeStatements();
    RETURN_IF_FAILED(run("DROP TABLE " + table.source));
    RETURN_IF_FAILED(deleteTableEntries(table.name.ToUtf8()));
    schemas.clear();
    return change.commit();
}

// Deletes the remaining entries of a deleted table, and its spatial index: they would be applied to the next table of that name.
HRESULT GeodatabaseTables::deleteTableEntries(const std::string& table) {
    // Other programs may have spelled the name differently in gpkg_contents. The deletions below
    // compare exactly, so they are repeated for each spelling; UNION removes duplicates.
    constexpr const char* spellings = "SELECT ?1 UNION SELECT table_name FROM gpkg_contents WHERE table_name = ?1 COLLATE NOCASE";
    // A renamed table still uses the index under its old name.
    constexpr const char* spatialIndexes = R"(
        SELECT 'rtree_' || table_name || '_' || column_name AS tree FROM gpkg_extensions
        WHERE table_name = ?1 AND extension_name = 'gpkg_rtree_index'
          AND NOT EXISTS (SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND instr(sql, tree)))";
    // Steps through the rows itself to tell the end from a failure: an incomplete list would leave
    // entries behind.
    const auto collect = [&](const char* sql, const std::string& name, std::vector<std::string>& found) -> HRESULT {
        Statement find;
        RETURN_IF_FAILED(prepare(sql, find));
        bindText(find, 1, name);
        int code;
        while ((code = sqlite3_step(find)) == SQLITE_ROW) found.push_back(columnText(find, 0).ToUtf8());
        return code == SQLITE_DONE ? S_OK : failure(code);
    };
    std::vector<std::string> names, indexes;
    objectIdsChanged();
    RETURN_IF_FAILED(collect(spellings, table, names));
    for (const std::string& name : names) {
        // The indexes must be collected before the loop below deletes the rows of gpkg_extensions
        // that name them.
        if (contains("gpkg_extensions")) RETURN_IF_FAILED(collect(spatialIndexes, name, indexes));
        // Rows that refer to gpkg_contents are deleted before the row they refer to. Some of the
        // lists exist only in files of other programs.
        for (const char* list :
             {"gpkg_geometry_columns", "gpkg_contents", "norv_fields", "norv_ids", "gpkg_extensions", "gpkg_ogr_contents"}) {
            if (!contains(list)) continue;
            Statement remove;
            RETURN_IF_FAILED(prepare(std::string("DELETE FROM ") + list + " WHERE table_name = ?1", remove));
            bindText(remove, 1, name);
            RETURN_IF_FAILED(run(remove));
        }
    }
    for (const std::string& index : indexes) RETURN_IF_FAILED(run("DROP TABLE IF EXISTS " + quotedName(index)));
    return S_OK;
}

HRESULT GeodatabaseTables::renameTable(const TableSchema& table, const String& name, SchemaPtr& schema) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    const std::string from = table.name.ToUtf8(), to = name.ToUtf8();
    if (to.empty() || isSystemTable(to)) return E_INVALIDARG;
    if (to == from) return readSchema(from, schema);
    Change change(*this);
    RETURN_IF_FAILED(change.begin());
    if (contains(to)) return reportFailure(DATASET_E_EXISTS, L"The name \"" + name + L"\" is already in use.");
    // Used twice: first it tells whether the file has gpkg_extensions at all, then how many
    // entries the table has there.
    int64_t extended = 0;
    RETURN_IF_FAILED(queryNumber("SELECT count(*) FROM pragma_table_info('gpkg_extensions')", extended));
    if (extended)
        RETURN_IF_FAILED(
            queryNumber("SELECT count(*) FROM gpkg_extensions WHERE table_name = " + quotedText(from) + " COLLATE NOCASE", extended));
    if (extended)
        return reportFailure(E_NOTIMPL, L"The table \"" + table.name
                                            + L"\" cannot be renamed: another program stores an index or similar data for it.");
    // Locks the raster and moves its document while the table still has its old name.
    RETURN_IF_FAILED(moveRaster(from, &to));
    finalizeStatements();
    RETURN_IF_FAILED(run("ALTER TABLE " + table.source + " RENAME TO " + quotedName(to)));
    recordCreatedTable(to);
    for (const char* list : {"gpkg_geometry_columns", "gpkg_contents", "norv_fields", "norv_ids"}) {
        Statement move;
        RETURN_IF_FAILED(prepare(std::string("UPDATE ") + list + " SET table_name = ?2 WHERE table_name = ?1 COLLATE NOCASE", move));
        bindText(move, 1, from);
        bindText(move, 2, to);
        RETURN_IF_FAILED(run(move));
    }
    Statement title;  // shown by other programs
    // Changes the title only if it was the old table name, so one that somebody chose is kept. The
    // loop above has already moved the row, so it is found by the new name.
    RETURN_IF_FAILED(prepare("UPDATE gpkg_contents SET identifier = ?2 WHERE table_name = ?2 AND identifier = ?1", title));
    bindText(title, 1, from);
    bindText(title, 2, to);
    RETURN_IF_FAILED(run(title));
    schemas.clear();
    objectIdsChanged();
    // The caller's schema is replaced after the commit, so it still describes the old table if
    // something fails.
    SchemaPtr newSchema;
    RETURN_IF_FAILED(readSchema(to, newSchema));
    RETURN_IF_FAILED(change.commit());
    schema = newSchema;
    return S_OK;
}

bool GeodatabaseTables::contains(const std::string& name) {  // a table, a view or an index
    Statement find;
    if (FAILED(prepare("SELECT 1 FROM pragma_table_info(?1) UNION ALL SELECT 1 FROM pragma_index_info(?1)", find))) return false;
    bindText(find, 1, name);
    return nextRow(find);
}

// Unlike contains it ignores indexes, and it may ask through a lent connection.
bool GeodatabaseTables::hasTable(const String& name) {
    const ReadAccess reader(*this);
    Statement find;
    if (FAILED(reader->prepare("SELECT 1 FROM pragma_table_info(?1)", find)))
        return false;
    bindText(find, 1, name.ToUtf8());
    return reader->nextRow(find);
}

HRESULT GeodatabaseTables::tableNames(std::vector<String>& names) {
    const ReadAccess reader(*this);
    Statement list;
    RETURN_IF_FAILED(reader->prepare("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name", list));
    while (reader->nextRow(list))
        if (String name = columnText(list, 0); !isSystemTable(name.ToUtf8())) names.push_back(name);
    return S_OK;
}

// Runs one statement of a caller. It is prepared under the rules of Permissions, which also
// reports the tables it changes; these are locked before it runs.
HRESULT GeodatabaseTables::execute(const wchar_t* text) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    RETURN_IF_FAILED(lateFailure());
    std::string sql;
    if (!text || !*text) return E_INVALIDARG;
    RETURN_IF_FAILED(translateStatement(text, {}, sql));

    Permissions permissions;
    sqlite3_stmt* statement = nullptr;
    sqlite3_set_authorizer(connection(), Permissions::authorize, &permissions);
    const int code = sqlite3_prepare_v2(connection(), sql.c_str(), -1, &statement, nullptr);
    sqlite3_set_authorizer(connection(), nullptr, nullptr);
    if (code != SQLITE_OK) return failure(code);
    const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> owner(statement, sqlite3_finalize);

    // Declared before the change and therefore destroyed after it, so the tables stay locked until
    // the change has ended.
    std::vector<std::unique_ptr<TableLock>> locks;
    SchemaPtr droppedSchema;
    Change change(*this);
    // A statement that only reads needs no transaction, and the last line skips the commit for it.
    if (!sqlite3_stmt_readonly(statement)) RETURN_IF_FAILED(change.begin());
    for (const std::string& table : permissions.changed) {
        SchemaPtr schema;
        // Dropping or creating a table also changes SQLite's own tables, which readSchema refuses.
        // They need no lock.
        if (FAILED(readSchema(table, schema))) continue;  // a system table
        locks.push_back(std::make_unique<TableLock>(schema->lockFile, true, true));
        if (!*locks.back()) return TABLE_E_LOCKED;
        RETURN_IF_FAILED(beforeDeletion(*schema));
        if (table == permissions.dropped) droppedSchema = schema;
    }
    // A DROP TABLE is not run itself but handed to deleteTable, which also removes the entries in
    // the system tables, the spatial index and the document of a raster.
    RETURN_IF_FAILED(droppedSchema ? deleteTable(*droppedSchema) : run(statement));
    objectIdsChanged();
    return sqlite3_stmt_readonly(statement) ? S_OK : change.commit();
}

}

}
