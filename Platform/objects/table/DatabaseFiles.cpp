#include "objects/table/DatabaseFiles.h"
#include <algorithm>
#include <cctype>
#include <cstring>
#include <sqlite3.h>

inline namespace tessarin {

namespace tables {
namespace {

const sqlite3_vfs& systemFiles() {
    static const sqlite3_vfs* const files = sqlite3_vfs_find(nullptr);
    return *files;
}

// A journal may end with the super-journal's name, the length of that name, a checksum, and the eight bytes with which each journal begins.
// A length of 0 means that there is no name.
void eraseForeignJournalName(sqlite3_file* journal) {
    constexpr char magic[] = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7", zeroLength[4] = {};
    constexpr int nameSize = 12;  // names given by SQLite end in "-mj" and nine hexadecimal digits
    char end[nameSize + 16];
    sqlite3_int64 size = 0;
    const sqlite3_io_methods& file = *journal->pMethods;
    if (file.xFileSize(journal, &size) != SQLITE_OK || size < int(sizeof end)) return;
    if (file.xRead(journal, end, sizeof end, size - int(sizeof end)) != SQLITE_OK || memcmp(end + nameSize + 8, magic, 8) != 0) return;
    const bool isSqlite = memcmp(end, "-mj", 3) == 0 && std::all_of(end + 3, end + nameSize, [](uint8_t digit) { return isxdigit(digit); });
    if (!isSqlite) file.xWrite(journal, zeroLength, sizeof zeroLength, size - 16);
}

int openFile(sqlite3_vfs* files, const char* name, sqlite3_file* file, int flags, int* granted) {
    const int code = systemFiles().xOpen(files, name, file, flags, granted);
    if (code == SQLITE_OK && (flags & SQLITE_OPEN_MAIN_JOURNAL) && (flags & SQLITE_OPEN_READWRITE)) eraseForeignJournalName(file);
    return code;
}

}

const char* databaseFiles() {
    static sqlite3_vfs* const files = [] {
        auto* vfs = new sqlite3_vfs(systemFiles());
        vfs->zName = "norv";
        vfs->xOpen = openFile;
        sqlite3_vfs_register(vfs, 0);
        return vfs;
    }();
    return files->zName;
}

}

}
