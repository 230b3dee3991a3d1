#include "os/registry.h"
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <sqlite3.h>
#include <sys/stat.h>
#include "halvex/text.h"
#include "os/files.h"

inline namespace tessarin {

// A key holds only its path; the database is looked up on each call, since NORV_HOME may change it.
struct RegistryKey {
    const bool machine;
    String path;  // "Software\NORV"; empty for a root
};

namespace {

constexpr wchar_t InstallationKey[] = L"Software\\NORV\\Tessarin1.0";

struct Database {
    sqlite3* connection = nullptr;
    struct stat file{};
    bool writable = false;
};

// Never destroyed: settings are still written after all static objects are destroyed.
std::recursive_mutex& guard() { static auto& forever = *new std::recursive_mutex; return forever; }
std::map<std::string, Database>& databases() { static auto& forever = *new std::map<std::string, Database>; return forever; }
RegistryKey& userRoot() { static auto& forever = *new RegistryKey{false, L""}; return forever; }
RegistryKey& machineRoot() { static auto& forever = *new RegistryKey{true, L""}; return forever; }

class Statement {
public:
    Statement(Database& database, const char* text) {
        if (sqlite3_prepare_v2(database.connection, text, -1, &statement, nullptr) != SQLITE_OK) statement = nullptr;
    }
    ~Statement() { sqlite3_finalize(statement); }
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    Statement& text(int index, const String& value) {
        const std::string bytes = value.ToUtf8();
        sqlite3_bind_text(statement, index, bytes.data(), int(bytes.size()), SQLITE_TRANSIENT);
        return *this;
    }
    Statement& bytes(int index, const std::string& value) {
        sqlite3_bind_blob64(statement, index, value.data(), value.size(), SQLITE_TRANSIENT);
        return *this;
    }
    Statement& number(int index, int64_t value) { sqlite3_bind_int64(statement, index, value); return *this; }
    bool row() { return statement && sqlite3_step(statement) == SQLITE_ROW; }
    bool run() { return statement && sqlite3_step(statement) == SQLITE_DONE; }
    int64_t number(int column) { return sqlite3_column_int64(statement, column); }
    std::string bytes(int column) {
        const auto* data = static_cast<const char*>(sqlite3_column_blob(statement, column));
        return data ? std::string(data, size_t(sqlite3_column_bytes(statement, column))) : std::string();
    }
private:
    sqlite3_stmt* statement = nullptr;
};

String fold(const String& text) { return String(text).MakeLower(); }

bool hasKey(Database& database, const String& path) {
    return path.IsEmpty() || Statement(database, "SELECT 1 FROM keys WHERE path = ?").text(1, fold(path)).row();
}

bool makeKey(Database& database, const String& path) {
    bool succeeded = true;
    for (int32_t end = 0; end < path.Length() && succeeded;) {  // each key of the path
        end = path.Find(L'\\', end + 1);
        if (end < 0) end = path.Length();
        succeeded = Statement(database, "INSERT OR IGNORE INTO keys (path, name) VALUES (?, ?)")
                   .text(1, fold(path.Left(end)))
                   .text(2, path.Left(end))
                   .run();
    }
    return succeeded;
}

std::string databasePath(bool machine) {
    const char* home = std::getenv("NORV_HOME");
    if (!machine) return HostPath(GetLocalAppDataPath()) + "/norv/settings.db";
    return home && *home ? std::string(home) + "/norv/machine.db" : "/var/lib/norv/settings.db";
}

// Null if it cannot be opened at all.
Database* openDatabase(bool machine) {
    const std::string path = databasePath(machine);
    Database& database = databases()[path];
    struct stat file{};
    const bool exists = stat(path.c_str(), &file) == 0;
    if (database.connection && exists && file.st_ino == database.file.st_ino && file.st_dev == database.file.st_dev) return &database;
    sqlite3_close_v2(std::exchange(database, {}).connection);  // deleted or recreated since

    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    for (const bool writable : {true, false}) {
        const int flags = writable ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY;
        if (sqlite3_open_v2(path.c_str(), &database.connection, flags | SQLITE_OPEN_FULLMUTEX, nullptr) == SQLITE_OK) {
            sqlite3_busy_timeout(database.connection, 10'000);
            constexpr char Tables[] =
                "CREATE TABLE IF NOT EXISTS keys (path TEXT PRIMARY KEY, name TEXT NOT NULL) WITHOUT ROWID;"
                "CREATE TABLE IF NOT EXISTS entries (id INTEGER PRIMARY KEY, key TEXT NOT NULL, folded TEXT NOT NULL, name TEXT NOT NULL,"
                " type INTEGER NOT NULL, data BLOB NOT NULL, UNIQUE (key, folded));";
            database.writable = writable && !sqlite3_db_readonly(database.connection, "main")
                                && sqlite3_exec(database.connection, Tables, nullptr, nullptr, nullptr) == SQLITE_OK
                                && (hasKey(database, InstallationKey) || makeKey(database, InstallationKey));
            if (database.writable || (!writable && hasKey(database, InstallationKey))) {
                stat(path.c_str(), &database.file);
                return &database;
            }
        }
        sqlite3_close_v2(std::exchange(database, {}).connection);
    }
    return nullptr;
}

// Strings are stored as UTF-8, including the nulls between and after them.
bool isText(uint32_t type) { return type == REG_SZ || type == REG_EXPAND_SZ || type == REG_MULTI_SZ; }

std::string encode(uint32_t type, const void* data, uint32_t size) {
    if (!isText(type)) return std::string(static_cast<const char*>(data), size);
    std::wstring text(size / sizeof(wchar_t), 0);
    std::memcpy(text.data(), data, text.size() * sizeof(wchar_t));
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find(L'\0', at), text.size());
        result += String816Helper::convert(text.substr(at, end - at).c_str());
        if (end < text.size()) result += '\0';
        at = end + 1;
    }
    return result;
}

std::string decode(uint32_t type, const std::string& bytes) {
    if (!isText(type)) return bytes;
    std::wstring text;
    for (size_t at = 0; at < bytes.size();) {
        const size_t end = std::min(bytes.find('\0', at), bytes.size());
        text += String816(std::string_view(bytes).substr(at, end - at));
        if (end < bytes.size()) text += L'\0';
        at = end + 1;
    }
    return std::string(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(wchar_t));
}

int batches = 0;  // protected by guard()

// Calls `work` with the database if the key exists.
template <class Work> int32_t withKey(HKEY key, Work work) {
    if (!key) return ERROR_FILE_NOT_FOUND;
    const std::lock_guard lock(guard());
    Database* database = openDatabase(key->machine);
    if (database && batches && database->writable && sqlite3_get_autocommit(database->connection))
        sqlite3_exec(database->connection, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
    return database && hasKey(*database, key->path) ? work(*database) : ERROR_FILE_NOT_FOUND;
}

String childPath(HKEY parent, const wchar_t* path) {
    String result = parent->path;
    for (const String& part : DelimitedList(path, L"\\", false, true)) {
        if (!result.IsEmpty()) result += L'\\';
        result += part;
    }
    return result.IsNull() ? String(L"") : result;
}

}

const HKEY HKEY_CURRENT_USER = &userRoot(), HKEY_LOCAL_MACHINE = &machineRoot();

int32_t RegOpenKeyExW(HKEY parent, const wchar_t* path, uint32_t access, HKEY* key) {
    if (!key) return ERROR_FILE_NOT_FOUND;
    *key = nullptr;
    return withKey(parent, [&](Database& database) {
        const bool writes = access & 0x6;  // set a value, create a subkey
        const String keyPath = childPath(parent, path);
        if ((writes && !database.writable) || !hasKey(database, keyPath)) return ERROR_FILE_NOT_FOUND;
        *key = new RegistryKey{parent->machine, keyPath};
        return ERROR_SUCCESS;
    });
}

int32_t RegCreateKeyExW(HKEY parent, const wchar_t* path, uint32_t, HKEY* key, uint32_t* disposition) {
    if (!key) return ERROR_FILE_NOT_FOUND;
    *key = nullptr;
    return withKey(parent, [&](Database& database) {
        const String keyPath = childPath(parent, path);
        const bool existed = hasKey(database, keyPath);
        if (!database.writable || (!existed && !makeKey(database, keyPath))) return ERROR_FILE_NOT_FOUND;
        if (disposition) *disposition = existed ? REG_OPENED_EXISTING_KEY : REG_CREATED_NEW_KEY;
        *key = new RegistryKey{parent->machine, keyPath};
        return ERROR_SUCCESS;
    });
}

int32_t RegQueryValueExW(HKEY key, const wchar_t* name, uint32_t* type, void* data, uint32_t* size) {
    return withKey(key, [&](Database& database) {
        Statement select(database, "SELECT type, data FROM entries WHERE key = ? AND folded = ?");
        if (!select.text(1, fold(key->path)).text(2, fold(name)).row()) return ERROR_FILE_NOT_FOUND;
        const uint32_t valueType = uint32_t(select.number(0));
        const std::string bytes = decode(valueType, select.bytes(1));
        if (type) *type = valueType;
        if (!size) return data ? ERROR_MORE_DATA : ERROR_SUCCESS;
        const uint32_t capacity = std::exchange(*size, uint32_t(bytes.size()));
        if (!data) return ERROR_SUCCESS;
        if (capacity < bytes.size()) return ERROR_MORE_DATA;
        std::memcpy(data, bytes.data(), bytes.size());
        return ERROR_SUCCESS;
    });
}

int32_t RegSetValueExW(HKEY key, const wchar_t* name, uint32_t type, const void* data, uint32_t size) {
    return withKey(key, [&](Database& database) {
        if (!database.writable || (!data && size)) return ERROR_ACCESS_DENIED;
        Statement insert(database, "INSERT INTO entries (key, folded, name, type, data) VALUES (?, ?, ?, ?, ?)"
                                " ON CONFLICT (key, folded) DO UPDATE SET type = excluded.type, data = excluded.data");
        const String text = name ? name : L"";
        return insert.text(1, fold(key->path)).text(2, fold(text)).text(3, text).number(4, type).bytes(5, encode(type, data, size)).run()
                   ? ERROR_SUCCESS
                   : ERROR_ACCESS_DENIED;
    });
}

int32_t RegDeleteValueW(HKEY key, const wchar_t* name) {
    return withKey(key, [&](Database& database) {
        if (!database.writable) return ERROR_ACCESS_DENIED;
        if (!Statement(database, "DELETE FROM entries WHERE key = ? AND folded = ?").text(1, fold(key->path)).text(2, fold(name)).run())
            return ERROR_ACCESS_DENIED;
        return sqlite3_changes(database.connection) ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
    });
}

int32_t RegDeleteKeyW(HKEY key, const wchar_t* name) {
    return withKey(key, [&](Database& database) {
        const String path = fold(childPath(key, name));
        if (path.IsEmpty() || !hasKey(database, path)) return ERROR_FILE_NOT_FOUND;
        if (!database.writable) return ERROR_ACCESS_DENIED;
        // Keys below begin with the path and "\"; "]" is the next character.
        if (Statement(database, "SELECT 1 FROM keys WHERE path > ? AND path < ?").text(1, path + L"\\").text(2, path + L"]").row())
            return ERROR_ACCESS_DENIED;
        const bool deleted = Statement(database, "DELETE FROM entries WHERE key = ?").text(1, path).run()
                             && Statement(database, "DELETE FROM keys WHERE path = ?").text(1, path).run();
        return deleted ? ERROR_SUCCESS : ERROR_ACCESS_DENIED;
    });
}

int32_t RegEnumValueW(HKEY key, uint32_t index, wchar_t* name, uint32_t* length) {
    if (!name || !length) return ERROR_MORE_DATA;
    return withKey(key, [&](Database& database) {
        Statement select(database, "SELECT name FROM entries WHERE key = ? ORDER BY id LIMIT 1 OFFSET ?");
        if (!select.text(1, fold(key->path)).number(2, index).row()) return ERROR_NO_MORE_ITEMS;
        const String text = String816(select.bytes(0));
        if (*length <= uint32_t(text.Length())) return ERROR_MORE_DATA;
        std::wmemcpy(name, text, size_t(text.Length()) + 1);
        *length = uint32_t(text.Length());
        return ERROR_SUCCESS;
    });
}

int32_t RegCloseKey(HKEY key) {
    if (key && key != HKEY_CURRENT_USER && key != HKEY_LOCAL_MACHINE) delete key;
    return ERROR_SUCCESS;
}

RegistryBatch::RegistryBatch() {
    guard().lock();
    ++batches;
}

RegistryBatch::~RegistryBatch() {
    if (--batches == 0) {
        for (auto& [path, database] : databases()) {
            if (database.connection && !sqlite3_get_autocommit(database.connection))
                sqlite3_exec(database.connection, "COMMIT", nullptr, nullptr, nullptr);
        }
    }
    guard().unlock();
}

bool NORVSxS::GetCurrentInstallation(Installation* installation) {
    if (!installation) return false;
    *installation = {L"Tessarin", L"1.0"};
    return true;
}

bool NORVSxS::InstallUsesVersionedRegKeys(const Installation&) { return false; }

}
