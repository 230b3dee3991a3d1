/*
 * Gives local files and objects in cloud stores the same operations: test, copy, move, delete, and
 * download to a temporary folder. Each helper first asks IsCloudStorage and passes local paths to
 * the ordinary file functions; for cloud paths it connects to the store anew, so no connection is
 * kept between calls. Downloads go to a folder of the current user, with a subfolder for each
 * connection, and become visible under their final name only when complete.
 */
#include "paths/CloudFiles.h"
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>
#include "paths/CloudConnections.h"
#include "paths/CloudRecognition.h"
#include "paths/LocalCopies.h"

inline namespace tessarin {

namespace {

struct CloudObject {  // a path in a store
    ComPtr<IRasterCloudStorage> storage;
    BString object;

    explicit CloudObject(const wchar_t* path) {
        // The reason for a failure is dropped: a path without a reachable store just makes the
        // object false, and exists() then gives false as well.
        if (FAILED(RasterUtil::GetCloudStorage(path, &storage, &object))) storage.reset();
    }
    explicit operator bool() const { return bool(storage); }
    bool exists() const {
        VARIANT_BOOL found = VARIANT_FALSE;
        return storage && storage->FileExists(object, &found) == S_OK && found == VARIANT_TRUE;
    }
};

// In the temporary folder of all users, but accessible only to this one. Empty if another user has created it first.
String ownTemporaryFolder() {
    const String folder = GetTempPath() + L"/" + String().Format(L"stores_%d", int32_t(geteuid()));
    const std::string path = HostPath(folder);
    struct stat status;
    // The result is ignored because the folder usually exists already; the check below decides
    // whether it can be used.
    mkdir(path.c_str(), 0700);
    // lstat does not follow symbolic links, so a link with this name is rejected even if it leads
    // to a folder of this user.
    const bool isOurs = lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
    // Mode 0755 has the bits 055 for others, so it is reduced to 0700; if that fails, the folder
    // is not used.
    return isOurs && ((status.st_mode & 077) == 0 || chmod(path.c_str(), 0700) == 0) ? folder : String();
}

}

String localCopyOf(const wchar_t* origin, const wchar_t* object) {
    // The hash of the origin keeps objects with equal paths from different connections apart.
    const String userFolder = ownTemporaryFolder(), folder = userFolder + L"/" + String().Format(L"store_%08x", HashProc(origin));
    String name(object), canonical, root;
    name.Replace(L'\\', L'/');
    name.TrimLeft(L"/");
    // The object's path may contain "..": "a/../b.tif" stays inside the folder and is accepted,
    // while "../b.tif" leaves it and "a/.." is the folder itself, so both give an empty result.
    if (userFolder.IsEmpty() || name.IsEmpty() || !PathCanonicalizeW(root, folder) || !PathCanonicalizeW(canonical, folder + L"/" + name)
        || canonical == root || !PathIsPrefixW(root, canonical))
        return String();
    return canonical;
}

HRESULT fetchCopy(IRasterCloudStorage* storage, const BString& object, const String& local) {
    // The part file lies in the target's own folder, so that the rename stays within one file
    // system and readers do not see a half-written copy.
    const String folder = FileSystemPath(local).GetPath(false), part = GenerateFileName(folder, L"part", L"");
    std::error_code failure;
    // A failure here is not examined: the download into a missing folder reports it, and the
    // rename sets the variable afresh.
    std::filesystem::create_directories(HostPath(folder), failure);  // the store's own method fails if another thread creates them, too
    const HRESULT status = storage->DownloadFile(object, BString(part), 0);
    if (SUCCEEDED(status)) std::filesystem::rename(HostPath(part), HostPath(local), failure);
    if (SUCCEEDED(status) && !failure) return S_OK;
    DeleteFileW(part);
    return FAILED(status) ? status : E_FAIL;
}

namespace RasterUtil {

bool FileExistsHelper(const wchar_t* path, String* resolvedPath) {
    // Set before anything can fail, so the caller gets the original path back if the store cannot
    // be opened.
    if (resolvedPath) *resolvedPath = path;
    if (!IsCloudStorage(path)) return FileSystemPath(path).IsFile();
    const CloudObject cloudObject(path);
    if (cloudObject && resolvedPath) *resolvedPath = String(cloudObject.object);
    return cloudObject.exists();
}

bool FolderExistsHelper(const wchar_t* path, String* resolvedPath) {
    if (resolvedPath) *resolvedPath = path;
    if (!IsCloudStorage(path)) return FileSystemPath(path).IsDirectory();
    const CloudObject cloudObject(path);
    VARIANT_BOOL found = VARIANT_FALSE;
    if (cloudObject && resolvedPath) *resolvedPath = String(cloudObject.object);
    return cloudObject && cloudObject.storage->FolderExists(cloudObject.object, &found) == S_OK && found == VARIANT_TRUE;
}

bool CopyFileHelper(const wchar_t* source, const wchar_t* destination, bool failIfExists) {
    const bool fromCloud = IsCloudStorage(source), toCloud = IsCloudStorage(destination);
    if (!fromCloud && !toCloud) return CopyFileW(source, destination, failIfExists);
    // One connection is enough, since the copier gets both full paths; if both are in the cloud,
    // it is the source's.
    const CloudObject cloudObject(fromCloud ? source : destination);
    if (!cloudObject) return false;
    if (failIfExists && (toCloud ? CloudObject(destination).exists() : FileSystemPath(destination).Exists())) return false;
    ComPtr<IUnknown> context;
    cloudObject.storage->get_CopyContext(&context);  // not used here, but a store may need this call to prepare itself
    const auto options = createObject<IPropertySet>(CLSID_PropertySet);
    const auto copier = createObject<ICloudCopier>(CLSID_CloudCopier);
    if (!options || !copier) return false;
    // The check above has already dealt with failIfExists, so from here on an existing destination
    // may be replaced.
    options->SetProperty(L"SYNC_STRATEGY"_bstr, Variant(L"OVERWRITE"));
    return copier->Copy(BString(source), BString(destination), options.get()) == S_OK;
}

bool MoveFileHelper(const wchar_t* source, const wchar_t* destination) {
    const bool fromCloud = IsCloudStorage(source), toCloud = IsCloudStorage(destination);
    if (!fromCloud && !toCloud) return MoveFileW(source, destination);
    // Between disk and cloud, a move is a copy followed by a deletion, and it refuses an existing
    // destination. If the deletion fails, the result is false although the copy exists.
    if (!fromCloud || !toCloud) return CopyFileHelper(source, destination, true) && DeleteFileHelper(source);
    const CloudObject cloudObject(source);
    // The source is given as a path in its store, but the destination as the full path.
    return cloudObject && cloudObject.storage->MoveFile(cloudObject.object, BString(destination)) == S_OK;
}

bool DeleteFileHelper(const wchar_t* path) {
    if (!IsCloudStorage(path)) return DeleteFileW(path);
    const CloudObject cloudObject(path);
    return cloudObject && cloudObject.storage->DeleteFile(cloudObject.object) == S_OK;
}

HRESULT DownloadCloudFileToTemp(const wchar_t* path, BSTR* localPath) {
    if (!path || !*path) return E_INVALIDARG;
    if (!localPath) return E_POINTER;
    if (!IsCloudStorage(path)) return E_FAIL;
    ComPtr<IRasterCloudStorage> storage;
    BString object, connection;
    RETURN_IF_FAILED(GetCloudStorage(path, &storage, &object, &connection));
    if (!storage) return E_FAIL;
    // The same connection and object give the same local name, so a repeated download replaces the
    // earlier copy.
    const String local = localCopyOf(connection, object);
    // Empty if the object path is unusable or the user's folder cannot be set up. An MRF string
    // ends here too, because GetCloudStorage sets no object path for it.
    if (local.IsEmpty()) return E_INVALIDARG;
    RETURN_IF_FAILED(fetchCopy(storage.get(), object, local));
    *localPath = local.ToBSTR();
    return *localPath ? S_OK : E_OUTOFMEMORY;
}

}

}
