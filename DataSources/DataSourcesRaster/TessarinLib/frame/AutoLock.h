#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Prevents others from writing an output while its pixels are copied: a lock file "<path>.autolock", held until the end of the scope.
class TESSARIN_API AutoLock {
public:
    AutoLock() = default;
    explicit AutoLock(const wchar_t* path);
    explicit AutoLock(IRaster* raster);  // locks nothing unless the raster's dataset is a file written through GDAL
    ~AutoLock();
    AutoLock(const AutoLock&) = delete;
    AutoLock& operator=(const AutoLock&) = delete;

    HRESULT Lock(const wchar_t* path);  // E_FAIL: another holder has the lock, or the lock file cannot be created; S_FALSE: URLs need none
    // lockPath: the lock file itself. Waits up to `timeout` milliseconds for another holder, checking every `interval`. S_FALSE: the other
    // holder has released the lock during the wait, but it is not acquired yet: call Lock again.
    HRESULT Lock(const wchar_t* lockPath, ITrackCancel* tracker, int32_t interval, int32_t timeout);
    bool IsRefused(const wchar_t* path);  // calls Lock; true only if another holder has the lock, not if its file cannot be created
    HRESULT UnLock();

    static bool LockExists(const wchar_t* path);  // whether the dataset at that path is locked
    // path: the lock file itself. Waits until it is deleted; E_FAIL after `timeout` milliseconds.
    static HRESULT Wait(const wchar_t* path, ITrackCancel* tracker, int32_t interval, int32_t timeout);
    static bool IsGDALDataset(IRaster* raster, String& path);
    static String Error(String access, const wchar_t* path);  // the message for a locked dataset; access: L"READ" or L"WRITE"
    static String Error(String access, IRaster* raster);

private:
    HANDLE handle = nullptr;
    String lockPath;
    bool found = false;  // another holder's lock file exists
};

}

}
