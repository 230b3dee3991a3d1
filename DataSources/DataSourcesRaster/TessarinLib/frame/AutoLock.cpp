/*
 * Locks a dataset by creating a file beside it and keeping that file open. Whether a lock is alive
 * is found out by trying to delete the file: one left behind disappears, and one that cannot be
 * deleted counts as held. Lock, IsRefused and LockExists all rest on this test, so even asking
 * about a lock can remove a stale file.
 */
#include "frame/AutoLock.h"
#include <algorithm>
#include "frame/ErrorChain.h"
#include "paths/PathGrammar.h"

inline namespace tessarin {

namespace {

constexpr wchar_t suffix[] = L".autolock";

bool shouldContinue(ITrackCancel* tracker) {
    VARIANT_BOOL answer = VARIANT_FALSE;
    return !tracker || (SUCCEEDED(tracker->Continue(&answer)) && answer);
}

// The lock file of a dataset; empty if the path is a URL or contains no file name.
String lockFileOf(const wchar_t* path, HRESULT& hr) {
    const String file = IsSubDataset(path) || IsChainedDataset(path) ? ExtractFileName(path) : String(path);
    // Callers use the returned name only with S_OK; S_FALSE tells them that there is nothing to
    // lock.
    hr = file.IsEmpty() ? E_FAIL : IsDatasetURL(file) ? S_FALSE : S_OK;
    return hr == S_OK ? file + suffix : String(L"");
}

}

namespace RasterUtil {

// The result is dropped here. Code that must know whether it has the lock calls Lock itself.
AutoLock::AutoLock(const wchar_t* path) { Lock(path); }

AutoLock::AutoLock(IRaster* raster) {
    String path;
    if (IsGDALDataset(raster, path)) Lock(path);
}

AutoLock::~AutoLock() { UnLock(); }

HRESULT AutoLock::Lock(const wchar_t* path) {
    HRESULT hr = S_OK;
    const String file = lockFileOf(path, hr);
    // With a timeout of 0 the waiting loop is skipped, so a held lock fails at once.
    return hr == S_OK ? Lock(file, nullptr, 0, 0) : hr;
}

HRESULT AutoLock::Lock(const wchar_t* file, ITrackCancel* tracker, int32_t interval, int32_t timeout) {
    // An interval of 0 would never advance `waited`.
    interval = std::max(interval, 1);
    found = FileExists(file);
    if (found && DeleteFileW(file)) found = false;  // left behind by a process that has ended
    if (found) {
        for (int64_t waited = 0; waited < timeout; waited += interval) {
            Sleep(uint32_t(interval));
            if (!FileExists(file)) return S_FALSE;
            if (!shouldContinue(tracker)) return E_FAIL;
        }
        return E_FAIL;
    }
    // A lock that this object already holds is given up only now, after the new file has proved to
    // be free.
    UnLock();
    handle = CreateLockFile(file);
    if (!handle) return E_FAIL;
    lockPath = file;
    return S_OK;
}

bool AutoLock::IsRefused(const wchar_t* path) {
    for (int attempt = 0; attempt < 2; ++attempt) {  // tries again if the other holder has just released the lock
        if (Lock(path) >= 0) return false;
        if (LockExists(path)) return true;
    }
    return false;
}

HRESULT AutoLock::UnLock() {
    if (!handle) return S_OK;
    // The handle is closed first, because the open file resists deletion. Clearing it makes a
    // second call, or the destructor, do nothing.
    CloseHandle(std::exchange(handle, nullptr));
    DeleteFileW(lockPath);  // fails if another holder has locked the file in the meantime
    lockPath.Clear();
    return S_OK;
}

bool AutoLock::LockExists(const wchar_t* path) {
    HRESULT hr = S_OK;
    const String file = lockFileOf(path, hr);
    // The last check covers a holder that lets go in between: the deletion then fails only because
    // the file is gone.
    return hr == S_OK && FileExists(file) && !DeleteFileW(file) && FileExists(file);
}

HRESULT AutoLock::Wait(const wchar_t* path, ITrackCancel* tracker, int32_t interval, int32_t timeout) {
    interval = std::max(interval, 1);
    // Sleeps before it looks, so even a free path costs one interval.
    for (int64_t waited = 0; waited < timeout; waited += interval) {
        Sleep(uint32_t(interval));
        if (!FileExists(path)) return S_OK;
        if (!shouldContinue(tracker)) return RASTER_E_CANCELLED;
    }
    return E_FAIL;
}

bool AutoLock::IsGDALDataset(IRaster* raster, String& path) {
    ComPtr<IRasterDataset> dataset;
    if (const auto source = query<IRaster2>(raster)) source->get_RasterDataset(&dataset);
    if (!query<IGdalDataset>(dataset)) return false;
    BString name;
    dataset->get_CompleteName(&name);
    path = name;
    return true;
}

String AutoLock::Error(String access, const wchar_t* path) { return String().Format(LoadErrorString(RASTER_E_LOCK), access, path); }

String AutoLock::Error(String access, IRaster* raster) {
    String path;
    return IsGDALDataset(raster, path) ? Error(access, path) : String(L"");
}

}

}
