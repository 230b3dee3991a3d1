/*
 * Gives local files and cloud objects the same interface for reading, writing and seeking, and
 * reads whole text files from either. The FileAdapter constructor chooses between a File and a
 * cloud store, and each method then branches on that choice. For cloud objects, Open must succeed
 * before data can be read or written. Sync makes a local copy instead, which Close uploads if it
 * has changed. The CloudIO functions offer the adapter as an untyped handle, and the GetTextBuffer
 * functions share one reader that limits the size.
 */
#include "paths/FileAdapter.h"
#include <cstring>
#include <cwchar>
#include <filesystem>
#include <sstream>
#include "paths/CloudConnections.h"
#include "paths/CloudRecognition.h"
#include "paths/LocalCopies.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

using RasterUtil::FileAdapter;

namespace {

bool isVirtual(const wchar_t* path) { return path && std::wcsncmp(path, L"/vsi", 4) == 0; }

ICloudFile* asFile(const ComPtr<IUnknown>& handle) { return static_cast<ICloudFile*>(handle.get()); }  // it never contains anything else

// "/vsisubfile/0_1000,/data/store.ywq/a.tif": provided by the store of the connection file.
bool openSubfile(const wchar_t* path, ComPtr<IRasterCloudStorage>& storage, BString& object) {
    const String text(path);
    if (text.Left(11) != L"/vsisubfile") return false;
    // In the example above, the comma is at 18 and ".ywq" at 30, so the connection has 30 + 4 - 18
    // - 1 = 15 characters: "/data/store.ywq".
    const int32_t comma = text.Find(L','), end = text.Find(L".ywq", 12);
    // Also covers a path without ".ywq", where end is -1.
    if (comma < 0 || end < comma) return false;
    const String connection = text.Mid(comma + 1, end + 4 - comma - 1);
    BString root;
    storage = createObject<IRasterCloudStorage>(CLSID_RasterCloudStorage);
    if (storage) {
        storage->OpenConnectionFile(BString(connection));
        storage->get_Root(&root);
    }
    // Puts the root of the store in place of the connection file and keeps the byte range and the
    // rest. The result is true even if no store could be created; the adapter then counts as a
    // cloud file and its Open fails.
    object = BString(ReplaceString(text, connection, String(root)));
    return true;
}

constexpr int64_t largestText = 102400000;  // bytes, or 16-bit characters

HRESULT readLocalText(const wchar_t* path, uint32_t size, int32_t unit, std::string& bytes) {
    File file(path);
    if (!file.Open(1, 1, 0, 0, 0)) return E_FAIL;
    const int64_t length = file.GetLength64();
    if (length <= 0) return E_FAIL;
    // size counts characters including a terminating zero, which is not read: size 100 with 2-byte
    // units allows 198 bytes. Size 0 means the whole file.
    const int64_t limit = size ? (int64_t(size) - 1) * unit : length;
    if (length > INT32_MAX || limit < 0) return E_FAIL;
    bytes.resize(size_t(std::min(length, limit)));
    return file.Read(bytes.data(), int32_t(bytes.size())) == int32_t(bytes.size()) ? S_OK : E_FAIL;
}

HRESULT readStoredText(const wchar_t* path, uint32_t size, int32_t unit, std::string& bytes) {
    ComPtr<IRasterCloudStorage> storage;
    BString object;
    const HRESULT status = RasterUtil::GetCloudStorage(path, &storage, &object);
    // Paths that begin with "/vsi" may have no connection; a plain storage object then takes the
    // path as it is.
    if (!storage && isVirtual(path)) {
        storage = createObject<IRasterCloudStorage>(CLSID_RasterCloudStorage);
        object = path;
    }
    if (!storage) return FAILED(status) ? status : E_FAIL;
    ComPtr<IStream> stream;
    RETURN_IF_FAILED(storage->OpenStream(object, L"r"_bstr, &stream));
    const int64_t limit = ((size ? int64_t(size) : largestText) - 1) * unit;
    constexpr size_t step = 1 << 20;
    // Reads blocks of 1 MiB until one comes back short: 2.5 MiB take two full blocks and a half
    // one. The string is cut to what was really read after each block.
    while (int64_t(bytes.size()) < limit) {  // allocates as much as there is, not as much as is allowed
        const size_t oldSize = bytes.size(), blockSize = size_t(std::min<int64_t>(step, limit - int64_t(oldSize)));
        bytes.resize(oldSize + blockSize);
        uint32_t read = 0;
        RETURN_IF_FAILED(HxStreamRead(stream.get(), bytes.data() + oldSize, uint32_t(blockSize), &read));
        bytes.resize(oldSize + read);
        if (read < blockSize) break;
    }
    return S_OK;
}

HRESULT readText(const wchar_t* path, uint32_t size, int32_t unit, std::string& bytes) {
    if (!path || !*path) return E_INVALIDARG;
    return RasterUtil::IsCloudStorage(path) || isVirtual(path) ? readStoredText(path, size, unit, bytes)
                                                               : readLocalText(path, size, unit, bytes);
}

template <class Work> auto suppressExceptions(Work&& work) -> decltype(work()) {  // for callers that do not support exceptions
    try {
        return work();
    } catch (...) {
        // An empty value of the result type: a null handle or a length of 0.
        return {};
    }
}

}

void* CloudIOOpen(const wchar_t* path) {
    return suppressExceptions([&]() -> void* {
        auto adapter = std::make_unique<FileAdapter>(path);
        // The caller owns the adapter behind the handle. If Open fails or throws, the unique_ptr
        // deletes it.
        return adapter->Open(1, 1) ? adapter.release() : nullptr;
    });
}

// The handle must come from CloudIOOpen, as the cast cannot check it. Null is accepted here and in
// the next two functions.
bool CloudIOSeek(void* handle, int64_t offset, int32_t origin) { return handle && static_cast<FileAdapter*>(handle)->Seek(offset, origin); }
int64_t CloudIOTell(void* handle) { return handle ? static_cast<FileAdapter*>(handle)->Tell() : 0; }
int32_t CloudIORead(void* buffer, int32_t count, void* handle) {
    return handle && buffer ? static_cast<FileAdapter*>(handle)->Read(buffer, count) : 0;
}

// Opens the file just for this call. 0 can mean an empty file as well as one that could not be
// opened.
int64_t CloudIOGetLength(const wchar_t** path) {
    return suppressExceptions([&]() -> int64_t {
        if (!path) return 0;
        FileAdapter adapter(*path);
        return adapter.Open(1, 1) ? adapter.GetLength() : 0;
    });
}

namespace RasterUtil {

FileAdapter::FileAdapter(const wchar_t* path) {
    // Must come before the other tests, because "/vsisubfile" also begins with "/vsi". In all
    // cloud branches cloud is set even without a storage object, so that later calls fail instead
    // of using file, which is null then.
    if (path && openSubfile(path, storage, objectPath)) cloud = true;
    else if (IsCloudStorage(path) && !IsMRFString(path)) {
        GetCloudStorage(path, &storage, &objectPath, &connection);
        cloud = true;
    } else if (isVirtual(path)) {
        storage = createObject<IRasterCloudStorage>(CLSID_RasterCloudStorage);
        objectPath = path;
        cloud = true;
    } else file = std::make_unique<File>(path);
}

// An upload that fails here goes unnoticed; call Close first if the result matters.
FileAdapter::~FileAdapter() { Close(); }

// For a cloud object, only read and wantsDelete have an effect. Reading needs an existing object,
// while writing skips that check.
bool FileAdapter::Open(int32_t read, int32_t share, int32_t update, int32_t append, int32_t wantsDelete) {
    if (!cloud) return file->Open(read, share, update, append, wantsDelete) != 0;
    handle.reset();
    VARIANT_BOOL exists = VARIANT_FALSE;
    if (!storage || (read && (storage->FileExists(objectPath, &exists) != S_OK || exists != VARIANT_TRUE))) return false;
    ComPtr<ICloudFile> cloudFile;
    storage->OpenFile(objectPath, read ? L"rb"_bstr : L"wb"_bstr, &cloudFile);
    handle = cloudFile;
    if (handle && wantsDelete) deleteOnClose = true;
    return bool(handle);
}

bool FileAdapter::Create(int32_t createAllowed, int32_t wantsDelete) {
    if (!cloud) return file->Create(createAllowed, wantsDelete) != 0;
    VARIANT_BOOL exists = VARIANT_FALSE;
    // Refuses to replace an existing object. The Open that follows would not notice it, as it
    // checks existence only for reading.
    if (!storage || !createAllowed || (storage->FileExists(objectPath, &exists) == S_OK && exists)) return false;
    return Open(0, 0, 0, 0, wantsDelete);
}

int32_t FileAdapter::Read(void* buffer, int32_t count) {
    int32_t read = 0;
    if (!buffer) return 0;
    if (!cloud) return file->Read(buffer, count);
    // The element size is 1, so the result counts bytes. A failure gives 0, just like the end of
    // the file.
    return handle && SUCCEEDED(asFile(handle)->Read(buffer, 1, count, &read)) ? read : 0;
}

int32_t FileAdapter::Write(const void* buffer, int32_t count) {
    int32_t written = 0;
    if (!buffer) return 0;
    if (!cloud) return file->Write(buffer, count);
    return handle && SUCCEEDED(asFile(handle)->Write(buffer, 1, count, &written)) ? written : 0;
}

bool FileAdapter::Seek(int64_t offset, int32_t origin) {
    if (!cloud) return file->Seek64(offset, origin);
    return handle && SUCCEEDED(asFile(handle)->Seek(offset, origin));
}

int64_t FileAdapter::Tell() {
    int64_t position = 0;
    if (!cloud) return file->Tell64();
    return handle && SUCCEEDED(asFile(handle)->Tell(&position)) ? position : 0;
}

int64_t FileAdapter::GetLength() {
    int64_t length = 0;
    if (!cloud) return file->GetLength64();
    return handle && SUCCEEDED(asFile(handle)->get_Length(&length)) ? length : 0;
}

bool FileAdapter::Stat(_stat64& status) {
    static_cast<struct stat&>(status) = {};
    if (cloud) return storage && storage->Stat(objectPath, &status) == S_OK;
    const int32_t mode = file->GetMode();
    status.st_mode = file->IsDirectory() ? 0x4000 : 0x8000;
    // Builds the mode from two bits: 4 gives 0x100, 2 gives 0x80, and 6 gives both, 0x180.
    status.st_mode |= mode == 6 ? 0x180 : mode == 4 ? 0x100 : mode == 2 ? 0x80 : 0;
    status.st_atime = file->GetTime(0);
    status.st_ctime = file->GetTime(1);
    status.st_mtime = file->GetTime(2);
    status.st_size = file->GetLength64();
    return true;
}

// Any difference counts, so a copy replaced by an older file is uploaded too.
bool FileAdapter::hasChanged() const { return FileSystemPath(localCopy).GetLastWriteTime() != syncedTime; }

// Gives a path that code for local files can use, or an empty string on failure. A local file
// needs no copy and returns its own path.
String FileAdapter::Sync(int32_t flag) {
    if (!cloud) return String(file->GetPath());
    if (flag || !storage) return String();
    const String local = localCopyOf(connection, objectPath);
    if (local.IsEmpty() || FAILED(fetchCopy(storage.get(), objectPath, local))) return String();
    std::error_code ignored;  // sets an old time, so that a change right after the download is detected
    std::filesystem::last_write_time(HostPath(local), std::filesystem::file_time_type::clock::now() - std::chrono::hours(1), ignored);
    localCopy = BString(local);
    // Read back instead of computed, because file systems may round times and hasChanged compares
    // for equality. It also works if setting the time failed.
    syncedTime = FileSystemPath(local).GetLastWriteTime();
    synced = true;
    return local;
}

// Drops the copy without uploading it, so it has to be called before Close.
void FileAdapter::Discard() {
    if (synced) DeleteFileW(localCopy);
    synced = false;
}

bool FileAdapter::Close() {
    if (!cloud) return file->Close();
    // The handle is closed before anything else happens to the object. Without a handle there is
    // nothing to store, which counts as success.
    bool isStored = !handle || SUCCEEDED(asFile(handle)->Close());
    if (storage && deleteOnClose) storage->DeleteFile(objectPath);
    if (storage && synced && FileSystemPath(localCopy).IsFile() && hasChanged())
        isStored &= storage->UploadFile(localCopy, objectPath, 0) == S_OK;
    // Makes a second Close harmless, such as the one in the destructor: nothing is deleted or
    // uploaded twice.
    synced = deleteOnClose = false;
    handle.reset();
    return isStored;
}

bool FileAdapter::Delete() { return cloud ? storage && storage->DeleteFile(objectPath) == S_OK : file->Delete() != 0; }

HRESULT GetTextBuffer(const wchar_t* path, std::istringstream& stream) { return GetTextBuffer(path, 0, stream); }
HRESULT GetTextBuffer(const wchar_t* path, std::wistringstream& stream) { return GetTextBuffer(path, 0, stream); }

HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::istringstream& stream) {
    std::string bytes;
    RETURN_IF_FAILED(readText(path, size, 1, bytes));
    if (const size_t end = bytes.find('\0'); end != bytes.npos) bytes.resize(end);
    // str() does not reset the end and error flags of a stream that was read before, so they are
    // cleared separately. If reading fails, the stream is left as it was.
    stream.clear();
    stream.str(std::move(bytes));
    return S_OK;
}

HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::wistringstream& stream) {  // UTF-16 files
    std::string bytes;
    RETURN_IF_FAILED(readText(path, size, 2, bytes));
    // An odd last byte is dropped: 7 bytes give 3 characters. Going through 16-bit characters
    // keeps this independent of the size of wchar_t.
    std::u16string characters(bytes.size() / 2, u'\0');
    std::memcpy(characters.data(), bytes.data(), characters.size() * 2);
    if (const size_t end = characters.find(u'\0'); end != characters.npos) characters.resize(end);
    stream.clear();
    stream.str(std::wstring(FromUtf16(characters.data(), uint32_t(characters.size()))));
    return S_OK;
}

// A count of -1 reads the whole file. S_FALSE with a null result means that the file is missing or
// there is nothing to read, so SUCCEEDED alone does not prove that there is a blob.
HRESULT ReadTextFileContents(const wchar_t* path, int64_t count, IMemoryBlobStream** result) {
    if (!path || !*path) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    File file(path);
    // errno must be read right after Open, before another call can change it.
    if (!file.Open(1, 1, 0, 0, 0)) return errno == ENOENT ? S_FALSE : E_FAIL;
    if (count == -1) count = file.GetLength64();
    if (count <= 0) return S_FALSE;
    if (count >= INT32_MAX) return E_FAIL;
    // Limited by the file's length, so a large count costs no memory: a count of 100 for a file of
    // 40 bytes allocates 41. The extra byte stays zero and ends the text.
    char* const buffer = static_cast<char*>(std::calloc(size_t(std::min(count, file.GetLength64())) + 1, 1));
    const int32_t read = buffer ? file.Read(buffer, int32_t(std::min(count, file.GetLength64()))) : 0;
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    if (read <= 0 || !blob) {
        // The blob has not taken the buffer yet, so it is freed here; free accepts null if the
        // allocation failed.
        std::free(buffer);
        return E_FAIL;
    }
    RETURN_IF_FAILED(blob->TakeMemory(buffer, read));
    return blob.copyTo(result);
}

}

}
