/*
 * Stores a fixed number of numbered records in a single file and replaces their contents without
 * overwriting the current state. The public methods check arguments and access, then work through
 * State, which reads from a local file, a GDAL virtual file or a cloud file, but writes only to
 * local ones. A bundle must first be created or opened; updating and compacting also need the
 * writing mode, in which the file is locked exclusively. Failures leave a code in the shared state
 * for lastError().
 */
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>
#include <cpl_vsi.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>
#include "halvex/String.h"
#include "marvosk/marvosk.h"
#include "objects/cloud/cloud.h"
#include "os/fileLocks.h"
#include "os/filePermissions.h"
#include "os/files.h"

inline namespace tessarin {

// File format: "NRVF", version, record count, 4 unused bytes; two slots per record; then the records' bytes. A slot contains the position
// of one state of its record. A new state is appended to the file, and its slot replaces that of the older state, both with checksums:
// whenever the machine stops, one slot still describes a complete record. Slots are read on each access to a record, so that readers see
// what a writer has stored since; after a compaction they open the new file.
namespace {

constexpr char magic[4] = {'N', 'R', 'V', 'F'};
constexpr uint32_t formatVersion = 1;
constexpr int64_t headerBytes = 16, slotBytes = 28;
// Keeps the slot table at 16 + 16777216 * 56 bytes or less, just under 1 GB, and the count within
// int32_t.
constexpr int32_t maxRecords = 1 << 24;

struct Slot {
    uint64_t offset = 0;
    uint32_t length = 0, sequence = 0, checksum = 0;  // sequence 0: never used
};

// Lowest byte first, whatever the machine's byte order: 0x1234 in 4 bytes is 34 12 00 00. get()
// reverses this.
void put(uint8_t* to, uint64_t value, int bytes) { for (int i = 0; i < bytes; ++i, value >>= 8) to[i] = uint8_t(value); }
uint64_t get(const uint8_t* from, int bytes) {
    uint64_t value = 0;
    for (int i = bytes; i-- > 0;) value = value << 8 | from[i];
    return value;
}
uint32_t checksum(const void* bytes, size_t size) { return uint32_t(crc32(0, static_cast<const Bytef*>(bytes), uInt(size))); }

void encode(const Slot& slot, uint8_t* bytes) {
    put(bytes, slot.offset, 8);
    put(bytes + 8, slot.length, 4);
    put(bytes + 12, slot.sequence, 4);
    put(bytes + 16, slot.checksum, 4);
    put(bytes + 20, 0, 4);
    // Covers the 24 bytes before it, including the unused four, so these must be written first.
    put(bytes + 24, checksum(bytes, 24), 4);
}
Slot decode(const uint8_t* bytes) {
    // A half-written slot thus looks like one never used, and the other slot of the record
    // prevails. The zeros of a new file also end up as sequence 0.
    if (get(bytes + 24, 4) != checksum(bytes, 24)) return {};
    return {get(bytes, 8), uint32_t(get(bytes + 8, 4)), uint32_t(get(bytes + 12, 4)), uint32_t(get(bytes + 16, 4))};
}

struct Pair {  // the two states of a record
    Slot slots[2];
    int newest = 0;
};

enum Error : int32_t {
    writeFailed = -3, readFailed = -2, otherFailure = -1,
    noFile = 2, noPath = 3, accessDenied = 5, notOpen = 6, seekFailed = 25, inUse = 32, diskFull = 39, fileExists = 80, cannotMake = 82
};

// An errno of 0 gives the default. Steps that can fail without a system error therefore clear
// errno first, or an old value would be reported.
int32_t errorOf(int code, Error defaultError) {
    switch (code) {
        case ENOENT: return noFile;
        case ENOTDIR: return noPath;
        case EACCES: case EPERM: case EROFS: return accessDenied;
        case EBADF: return notOpen;
        case ESPIPE: return seekFailed;
        case EWOULDBLOCK: return inUse;
        case ENOSPC: case EDQUOT: case EFBIG: return diskFull;
        case EEXIST: return fileExists;
        default: return defaultError;
    }
}

}

// At most one of the three sources is open at a time. The remote handle is a plain pointer that
// only close() releases, so a State must be closed before it is dropped.
struct VFileNGInline::State {
    String path;
    FileLock file;
    VSILFILE* remote = nullptr;  // "/vsi" paths, read only
    ComPtr<ICloudFile> cloud;  // opened by a cloud store, with the settings of that store
    int32_t mode = 0, error = 0;
    int32_t records = 0;
    int64_t end = 0;  // the position of the next record

    bool isOpen() const { return file >= 0 || remote || cloud; }
    bool fail(Error defaultError) { error = errorOf(errno, defaultError); return false; }
    int64_t size() const {
        struct stat info{};
        return fstat(file, &info) == 0 ? info.st_size : 0;
    }
    // A file that was replaced or deleted stays readable through its descriptor, but its link
    // count is 0. If fstat fails, the file counts as named, so that nobody reopens it in vain.
    bool hasName() const {
        struct stat info{};
        return fstat(file, &info) != 0 || info.st_nlink > 0;
    }
    // The slots of record 3 start at endOfSlots(2) = 16 + 2 * 56 = 128.
    static int64_t endOfSlots(int64_t count) { return headerBytes + count * 2 * slotBytes; }

    // Succeeds only if all bytes arrive; reaching the end of the file early is a failure.
    bool read(void* buffer, size_t size, int64_t position) {
        errno = 0;
        if (remote) return VSIFSeekL(remote, vsi_l_offset(position), SEEK_SET) == 0 && VSIFReadL(buffer, 1, size, remote) == size;
        if (cloud) {
            int32_t bytesRead = 0;
            return size <= INT32_MAX && SUCCEEDED(cloud->Seek(position, 0)) && SUCCEEDED(cloud->Read(buffer, 1, int32_t(size), &bytesRead))
                   && size_t(bytesRead) == size;
        }
        for (auto* to = static_cast<uint8_t*>(buffer); size > 0;) {
            // pread and pwrite may transfer less than asked and leave the file position alone,
            // hence the loops with an explicit position.
            const ssize_t bytesRead = pread(file, to, size, position);
            if (bytesRead < 0 && errno == EINTR) continue;
            if (bytesRead <= 0) return false;
            to += bytesRead; size -= size_t(bytesRead); position += bytesRead;
        }
        return true;
    }
    bool write(const void* buffer, size_t size, int64_t position) {
        for (auto* from = static_cast<const uint8_t*>(buffer); size > 0;) {
            const ssize_t bytesWritten = pwrite(file, from, size, position);
            if (bytesWritten < 0 && errno == EINTR) continue;
            if (bytesWritten <= 0) return fail(writeFailed);
            from += bytesWritten; size -= size_t(bytesWritten); position += bytesWritten;
        }
        return true;
    }

    bool make(const std::string& name, int32_t count, int flags) {  // a file of empty records, opened and locked
        file = FileLock(::open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | flags, 0666));
        if (file < 0) return fail(cannotMake);
        if (!TakeLock(file, LOCK_EX | LOCK_NB)) return fail(inUse);
        uint8_t header[headerBytes] = {};
        memcpy(header, magic, 4);
        put(header + 4, formatVersion, 4);
        put(header + 8, uint32_t(count), 4);
        records = count;
        end = endOfSlots(count);
        mode = 1;
        // Extending the file fills the slot table with zeros, so every record starts as never
        // stored.
        return write(header, sizeof header, 0) && (ftruncate(file, end) == 0 || fail(writeFailed));
    }

    bool load() {
        uint8_t header[headerBytes];
        if (!read(header, sizeof header, 0) || memcmp(header, magic, 4) != 0 || get(header + 4, 4) != formatVersion
            || get(header + 8, 4) > uint32_t(maxRecords))
            return fail(otherFailure);
        records = int32_t(get(header + 8, 4));
        end = endOfSlots(records);
        // Remote and cloud files are never written, so they need no append position.
        if (file < 0) return true;
        errno = 0;
        if (size() < end) return fail(otherFailure);
        // New states go behind whatever is there, including bytes of an interrupted update that no
        // slot refers to.
        end = size();
        return true;
    }

    bool openLocal(const std::string& name, int32_t requestedMode) {
        for (;;) {
            errno = 0;
            file = FileLock(::open(name.c_str(), (requestedMode ? O_RDWR : O_RDONLY) | O_CLOEXEC));
            if (file < 0) return fail(notOpen);
            if (requestedMode && !TakeLock(file, LOCK_EX | LOCK_NB)) return fail(inUse);
            // Readers need no such check here, as follow() makes it on each access.
            if (!requestedMode || hasName()) return true;
            // compacted between the two calls: changes to the old file would be lost
        }
    }

    // Readers switch to the new file if a bundle was compacted or recreated. While no file has that name, they keep the old one.
    void follow() {
        if (file < 0 || mode != 0 || hasName()) return;
        State newState;
        // The new file is opened and verified before the exchange, so a failure leaves this reader
        // on the old one. The swap hands the old descriptor to newState, which closes it below.
        if (newState.openLocal(HostPath(path), 0) && newState.load()) {
            std::swap(file, newState.file);
            records = newState.records;
        }
        newState.close();
    }

    bool find(int32_t number, Pair& pair) {
        if (!isOpen()) return false;
        // Comes before the range check, because the new file may have another number of records.
        follow();
        uint8_t bytes[2 * slotBytes];
        if (number < 1 || number > records || !read(bytes, sizeof bytes, endOfSlots(number - 1))) return false;
        pair.slots[0] = decode(bytes);
        pair.slots[1] = decode(bytes + slotBytes);
        // If neither slot was used, this is 0. The first state then goes to slot 1 with sequence
        // 1, the second to slot 0 with sequence 2, and so on in turn.
        pair.newest = pair.slots[1].sequence > pair.slots[0].sequence;
        return true;
    }

    // The newest complete state of a record. After a power cut its bytes may be missing although the slot is there: then the older is used.
    bool readWhole(int32_t number, std::vector<uint8_t>& bytes) {
        bytes.clear();
        Pair pair;
        if (!find(number, pair)) return false;
        for (const int index : {pair.newest, 1 - pair.newest}) {
            const Slot& slot = pair.slots[index];
            // The newest comes first, so an unused slot here means that there is nothing further
            // to fall back on.
            if (slot.sequence == 0) break;
            bytes.clear();
            if (slot.length == 0) return true;
            // Checked before the buffer is allocated, so that a local slot pointing past the end
            // of the file costs no memory.
            if (slot.length > INT32_MAX || (file >= 0 && slot.offset + slot.length > uint64_t(size()))) continue;
            bytes.resize(slot.length);
            if (read(bytes.data(), bytes.size(), int64_t(slot.offset)) && checksum(bytes.data(), bytes.size()) == slot.checksum)
                return true;
        }
        bytes.clear();
        // A record never stored is empty and counts as success; one with a used slot but no intact
        // state is a failure.
        return pair.slots[pair.newest].sequence == 0;
    }

    bool store(int32_t number, const void* bytes, uint32_t length) {
        Pair pair;
        if (!find(number, pair)) { error = writeFailed; return false; }
        const Slot newSlot{uint64_t(end), length, pair.slots[pair.newest].sequence + 1, length ? checksum(bytes, length) : 0};
        uint8_t encoded[slotBytes];
        encode(newSlot, encoded);
        // The bytes must be written before the slot that refers to them. If the process stops in
        // between, the old slot still applies.
        if (length && !write(bytes, length, end)) {
            // Removes a partly written state. If that fails, later states start behind the
            // remains.
            if (ftruncate(file, end) != 0) end = lseek(file, 0, SEEK_END);
            return false;
        }
        // Overwrites the older slot, never the one that is currently valid.
        if (!write(encoded, sizeof encoded, endOfSlots(number - 1) + (1 - pair.newest) * slotBytes)) return false;
        end += length;
        return true;
    }

    void close() {
        // Path, mode and error are kept, so the file can be opened again and lastError() still
        // explains a failed opening.
        file = FileLock();
        if (remote) VSIFCloseL(remote);
        remote = nullptr;
        cloud.reset();
        records = 0;
    }
};

VFileNGInline::VFileNGInline(const wchar_t* path) : state(std::make_unique<State>()) { state->path = path; }
VFileNGInline::~VFileNGInline() { state->close(); }

bool VFileNGInline::Create(int32_t, bool, int32_t, bool, int32_t recordCount) {
    state->close();
    state->error = 0;
    errno = 0;
    if (recordCount < 1 || recordCount > maxRecords) return state->fail(cannotMake);
    // O_EXCL refuses to replace an existing file. After success the file is already open and
    // locked for writing.
    if (state->make(HostPath(state->path), recordCount, O_EXCL)) return true;
    const int32_t error = state->error;
    state->close();
    state->error = error;
    return false;
}

bool VFileNGInline::Open(int32_t mode, bool) {
    State& file = *state;
    file.close();
    file.error = 0;
    const std::string name = HostPath(file.path);
    // Such paths belong to GDAL's virtual file systems and can only be opened for reading.
    if (name.rfind("/vsi", 0) == 0) {
        errno = 0;
        if (mode != 0) { file.error = accessDenied; return false; }
        file.remote = VSIFOpenL(name.c_str(), "rb");
        if (!file.remote) return file.fail(noFile);
    } else {
        // The file may have been opened and only the lock refused, hence the close.
        if (!file.openLocal(name, mode)) { file.close(); return false; }
    }
    file.mode = mode ? 1 : 0;
    const bool isLoaded = file.load();
    if (!isLoaded) file.close();
    return isLoaded;
}

bool VFileNGInline::Open(ICloudFile* file) {
    state->close();
    state->error = 0;
    state->mode = 0;
    if (!file) { state->error = notOpen; return false; }
    // Holds a reference until close(). There is no lock, and follow() does nothing for this
    // source.
    state->cloud = file;
    if (state->load()) return true;
    state->close();
    return false;
}

void VFileNGInline::Close(bool) { state->close(); }
int32_t VFileNGInline::GetRecordCount() const {
    state->follow();
    return state->records;
}

int32_t VFileNGInline::GetRecordLength(int32_t number) const {
    Pair pair;
    // Taken from the slot without reading the record. If the newest state is damaged, ReadRecord
    // delivers the older one, whose length may differ. An invalid number or a closed file also
    // gives 0.
    const uint32_t length = state->find(number, pair) ? pair.slots[pair.newest].length : 0;
    return length <= INT32_MAX ? int32_t(length) : 0;
}

bool VFileNGInline::ReadRecord(int32_t number, void* buffer, int32_t length, int32_t* bytesRead) {
    if (bytesRead) *bytesRead = 0;
    std::vector<uint8_t> bytes;
    state->error = 0;
    if (!state->isOpen()) { state->error = notOpen; return false; }
    if (!buffer || length < 0 || !state->readWhole(number, bytes)) { state->error = readFailed; return false; }
    // The whole record is read and verified even if the buffer is smaller. With 100 bytes stored
    // and room for 40, 40 are copied and the call succeeds.
    const size_t count = std::min(bytes.size(), size_t(length));
    if (count) memcpy(buffer, bytes.data(), count);
    if (bytesRead) *bytesRead = int32_t(count);
    return true;
}

bool VFileNGInline::UpdateRecord(int32_t number, const void* bytes, int32_t length) {
    state->error = 0;
    if (!state->isOpen()) { state->error = notOpen; return false; }
    // The mode outlives close(), so it means something only after the check that a file is open.
    if (state->mode != 1) { state->error = accessDenied; return false; }
    // A length of 0 stores an empty state and needs no bytes.
    if (length < 0 || (length && !bytes)) { state->error = writeFailed; return false; }
    return state->store(number, bytes, uint32_t(length));
}

bool VFileNGInline::CompactFile(bool) {
    State& oldState = *state;
    oldState.error = 0;
    if (!oldState.isOpen()) { oldState.error = notOpen; return false; }
    if (oldState.mode != 1) { oldState.error = accessDenied; return false; }
    const std::string name = HostPath(oldState.path), newPath = name + ".new";
    State copy;
    unlink(newPath.c_str());  // left by an interrupted compaction; O_EXCL would fail
    // The new file is locked before it receives the final name, so no other writer can get in
    // between.
    bool isComplete = copy.make(newPath, oldState.records, O_EXCL);
    std::vector<uint8_t> bytes;
    for (int32_t number = 1; isComplete && number <= oldState.records; ++number) {
        if (!oldState.readWhole(number, bytes)) {  // a damaged record is not discarded silently
            oldState.error = readFailed;
            // Empty records are skipped: an unused slot reads the same.
            isComplete = false;
        } else if (!bytes.empty()) isComplete = copy.store(number, bytes.data(), uint32_t(bytes.size()));
    }
    // Without fsync before the renaming, a power cut could leave the name on a file whose bytes
    // are missing. Until the renaming, the old file remains complete.
    isComplete = isComplete && (fsync(copy.file) == 0 || copy.fail(writeFailed)) && (RenameOver(newPath, name) || copy.fail(writeFailed));
    if (!isComplete) {
        // A read error of the old file takes precedence over what the copy reports.
        if (!oldState.error) oldState.error = copy.error;
        copy.close();
        unlink(newPath.c_str());
        return false;
    }
    oldState.close();
    copy.path = oldState.path;
    // The bundle stays open for writing, now with the descriptor of the new file.
    std::swap(oldState, copy);
    return true;
}

bool VFileNGInline::DeleteFileW() {
    state->close();
    state->error = 0;
    return unlink(HostPath(state->path).c_str()) == 0 || state->fail(otherFailure);
}

int32_t VFileNGInline::openMode() const { return state->mode; }
bool VFileNGInline::isFileOpen() const { return state->isOpen(); }
// GetRecordCount and GetRecordLength leave this code unchanged; the other operations reset it when
// they start.
int32_t VFileNGInline::lastError() const { return state->error; }

}
