/*
 * Stores the tiles of one square block as numbered records of a single file. Tile calls translate
 * row and column with recordOf, and a closed bundle or a tile outside the block counts as empty.
 * Create and open first close whatever was open. The update lock is a separate file that neither
 * of them takes: a writer acquires it before opening the bundle and closes the bundle before
 * releasing it.
 */
#include "storage/cache/TileTable.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>
#include "paths/CloudConnections.h"

inline namespace tessarin {

namespace CacheUtil {

void GenerateLevelDirName(int32_t level, String& name) { name = String().Format(L"L%02d", level); }
// Hexadecimal with at least four digits: 128 becomes 0080, while 65536 becomes 10000 and makes the
// name longer.
String GetBlockFileName(int32_t row, int32_t column) { return String().Format(L"R%04xC%04x.bundle", row, column); }
String GetTileMetaTableName(int32_t row, int32_t column) { return String().Format(L"R%04xC%04x.meta", row, column); }

String GetLockFile(const String& folder, int32_t row, int32_t column) {
    FileSystemPath path(folder);
    path.AppendFile(GetBlockFileName(row, column));
    return path.Text() + L".lock";
}

TileTable::~TileTable() {
    TileTable::Close();  // before the lock is released, since its next owner opens the bundle at once
    ReleaseUpdateLock();
}

HRESULT TileTable::Create(const String& path, const String&) {
    return guarded([&] {
        Close();
        // Multiplied in 64 bits, since 65536 tiles per side would already give 0 in 32 bits.
        const uint64_t records = uint64_t(tilesPerSide) * tilesPerSide;
        recordFile = std::make_unique<VFileNGInline>(path);
        return recordFile->Create(1, false, 5, false, saturated<int32_t>(double(records))) ? S_OK : E_FAIL;
    });
}

HRESULT TileTable::open(const String& path, bool readOnly, int32_t& error) {
    return guarded([&] {
        // Close is virtual, so a derived table also drops what it keeps for the previous bundle.
        Close();
        ComPtr<IRasterCloudStorage> storage;
        ComPtr<ICloudFile> cloudFile;
        BString objectPath;
        const bool isCloudObject = SUCCEEDED(RasterUtil::GetCloudStorage(path, &storage, &objectPath)) && !String(objectPath).IsEmpty();
        const bool isAddress = path.BeginsWithNoCase(L"http://") || path.BeginsWithNoCase(L"https://");  // of a plain web server
        // The prefix selects GDAL's file system for plain web addresses.
        recordFile = std::make_unique<VFileNGInline>(isCloudObject ? String(objectPath) : isAddress ? L"/vsicurl/" + path : path);
        // The result shows in cloudFile: without one, the next line opens the record file by its
        // path.
        if (isCloudObject && readOnly) storage->OpenFile(objectPath, L"rb"_bstr, &cloudFile);
        if (cloudFile ? recordFile->Open(cloudFile.get()) : recordFile->Open(readOnly ? 0 : 1, false)) return S_OK;
        // Has to be read before Close, which discards the record file and its error. Callers get a
        // code only when opening fails.
        error = recordFile->lastError();
        Close();
        return E_FAIL;
    });
}

HRESULT TileTable::Open(const String& path, bool readOnly) {
    int32_t error = 0;
    return open(path, readOnly, error);
}

HRESULT TileTable::Close() {
    if (recordFile) recordFile->Close(false);
    recordFile.reset();
    return S_OK;
}

bool TileTable::IsOpenForWrite() const { return recordFile && recordFile->isFileOpen() && recordFile->openMode() == 1; }

int32_t TileTable::GetMetaOffset(int32_t row, int32_t column) const {
    // Records run row by row from 1. In a block at (128, 256) with 128 tiles per side, tile (150,
    // 300) has 22 * 128 + 44 + 1 = 2861. Nothing is checked here, and unsigned arithmetic wraps
    // around for tiles outside.
    return int32_t((uint32_t(row) - uint32_t(rowOrigin)) * tilesPerSide + (uint32_t(column) - uint32_t(colOrigin)) + 1);
}

int32_t TileTable::recordOf(int32_t row, int32_t column) const {
    const int64_t down = int64_t(row) - rowOrigin, right = int64_t(column) - colOrigin;
    // Without this check a tile beside the block would get the record of another one: in a block
    // at (128, 256) with 128 per side, (128, 384) would be 129, which belongs to (129, 256).
    return down >= 0 && right >= 0 && down < tilesPerSide && right < tilesPerSide ? GetMetaOffset(row, column) : 0;
}

int32_t TileTable::lengthOf(int32_t row, int32_t column) const {
    return recordFile ? recordFile->GetRecordLength(recordOf(row, column)) : 0;
}

HRESULT TileTable::InsertTile(int32_t row, int32_t column, IStream* tile) {
    if (!tile) return E_POINTER;
    return guarded([&] {
        const auto blob = query<IMemoryBlobStream>(tile);
        if (!blob) return E_NOINTERFACE;
        void* bytes = nullptr;
        int32_t length = 0;
        RETURN_IF_FAILED(blob->GetMemory(&bytes, &length));
        // A tile outside the block arrives as record 0, which is refused.
        return recordFile && recordFile->UpdateRecord(recordOf(row, column), bytes, length) ? S_OK : E_FAIL;
    });
}

HRESULT TileTable::UpdateTile(int32_t row, int32_t column, IStream* tile) { return TileTable::InsertTile(row, column, tile); }

HRESULT TileTable::QueryTile(int32_t row, int32_t column, IMemoryBlobStream* tile) {
    if (!tile) return E_POINTER;
    return guarded([&] {
        std::vector<uint8_t> bytes;
        // The length may change between asking and reading, so the buffer has one byte more than
        // reported. If 10 bytes were reported, reading 11 means that the tile has grown and is
        // read again, while 10 or fewer are the whole tile. The upper limit keeps length + 1 from
        // overflowing.
        for (int32_t length = lengthOf(row, column); length > 0 && length < INT32_MAX; length = lengthOf(row, column)) {
            bytes.resize(size_t(length) + 1);
            int32_t bytesRead = 0;
            if (!recordFile->ReadRecord(recordOf(row, column), bytes.data(), length + 1, &bytesRead) || bytesRead < 1) return E_FAIL;
            if (bytesRead <= length) return tile->ImportMemory(bytes.data(), bytesRead);
            // A writer has stored a longer tile in the meantime: try again.
        }
        return E_FAIL;
    });
}

HRESULT TileTable::QueryTileSize(int32_t row, int32_t column, int32_t* size) { return answer(lengthOf(row, column), size); }
bool TileTable::TileExists(int32_t row, int32_t column) { return lengthOf(row, column) != 0; }

HRESULT TileTable::Delete(int32_t row, int32_t column) {
    // Deleting an empty tile succeeds even in a read-only bundle. A closed bundle also ends here,
    // so recordFile exists below.
    if (lengthOf(row, column) < 1) return S_OK;
    return guarded([&] { return recordFile->UpdateRecord(recordOf(row, column), nullptr, 0) ? S_OK : E_FAIL; });
}

uint32_t TileTable::GetValidTileCount(uint32_t& totalBytes) {
    uint32_t count = 0;
    uint64_t total = 0;
    for (int32_t number = recordFile ? recordFile->GetRecordCount() : 0; number > 0; --number) {
        const int32_t length = recordFile->GetRecordLength(number);
        if (length < 1) continue;
        total += uint64_t(length);
        ++count;
    }
    // Summed in 64 bits and capped, so that a large bundle does not wrap around to a small total.
    totalBytes = uint32_t(std::min<uint64_t>(total, UINT32_MAX));
    return count;
}

int32_t TileTable::HasTiles() {
    for (int32_t number = recordFile ? recordFile->GetRecordCount() : 0; number > 0; --number)
        if (recordFile->GetRecordLength(number) > 0) return 1;
    return 0;
}

HRESULT TileTable::Flush() {
    return guarded([&] { return recordFile && recordFile->CompactFile(true) ? S_OK : E_FAIL; });
}

void TileTable::DeleteOnDisk() {
    if (!recordFile) return;
    // TileTable::Close would discard the object that still has to delete the file.
    recordFile->Close(false);
    recordFile->DeleteFileW();
}

String TileTable::GetLastErrorMessage() const {
    if (!recordFile) return L"";
    switch (recordFile->lastError()) {
        case -3: return L"WRITE ERROR";
        case -2: return L"READ ERROR";
        case -1: return L"GENERIC_FAILURE";
        case 0: return L"SUCCESS";
        case 2: return L"FILE_NOT_FOUND";
        case 3: return L"PATH_NOT_FOUND";
        case 5: return L"ACCESS_DENIED";
        case 6: return L"INVALID_HANDLE";
        case 25: return L"INVALID_SEEK";
        case 32: return L"SHARING_VIOLATION";
        case 39: return L"DISK_FULL";
        case 80: return L"FILE_EXISTS";
        case 82: return L"CANNOT_MAKE";
        default: return L"";
    }
}

namespace {

// On this system, open files can be deleted, so only the lock on the file shows whether its writer is alive. Only the owner of that lock
// deletes the file.
bool isStillAt(int file, const std::string& path) {
    // Device and inode tell whether the name still leads to the opened file or has been deleted or
    // replaced since. lstat does not follow a link put in its place.
    struct stat opened{}, named{};
    return fstat(file, &opened) == 0 && lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

}

bool TileTable::LockExists(const String& path) {
    const std::string name = HostPath(path);
    const FileLock file(name, LOCK_EX, O_NOFOLLOW | O_NONBLOCK);
    // A missing file or folder means no lock. If the file cannot be opened for another reason, the
    // lock counts as held.
    if (file < 0) return errno != ENOENT && errno != ENOTDIR;
    // Taking the lock without waiting succeeds only if no writer holds it. The leftover file is
    // then deleted while this lock is still held.
    const bool isHeld = !TakeLock(file, LOCK_EX | LOCK_NB);
    if (!isHeld && isStillAt(file, name)) unlink(name.c_str());
    return isHeld;
}

HRESULT TileTable::AcquireUpdateLock(const String& path) {
    if (lock >= 0) return E_FAIL;
    return guarded([&] {
        const std::string name = HostPath(path);
        // Twenty attempts with 50 microseconds between them wait about a millisecond in all,
        // enough for a passing check but not for a writer at work.
        for (int32_t attempt = 0; attempt < 20; ++attempt) {
            FileLock file(::open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0666));
            if (file < 0 && errno == EACCES) file = FileLock(name, LOCK_SH, O_NOFOLLOW);  // left behind by another user
            if (file < 0) return E_FAIL;
            // The lock must come before the comparison. The previous owner may delete the file
            // after it was opened here, and a lock on a nameless file would not keep out a process
            // that creates the name anew.
            if (TakeLock(file, LOCK_EX | LOCK_NB) && isStillAt(file, name)) {
                lock = std::move(file);
                lockPath = path;
                return S_OK;
            }
            // Closed before the pause, so that the next attempt opens whatever file has the name
            // by then.
            file = FileLock();
            usleep(50);  // a process that only checks for a lock holds it for a moment
        }
        return E_FAIL;
    });
}

HRESULT TileTable::ReleaseUpdateLock() {
    if (lock < 0) return S_OK;
    // Released first, because LockExists opens the file anew and would otherwise find this
    // object's own lock.
    lock = FileLock();
    LockExists(lockPath);  // deletes the file, unless another process has the lock by now
    lockPath = String();
    return S_OK;
}

}

}
