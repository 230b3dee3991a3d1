#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Keeps others from writing an output while its pixels are copied: a lock file "<path>.autolock", held until the end of the scope.
class TESSARIN_API AutoLock {
public:
    AutoLock() = default;
    explicit AutoLock(const wchar_t* path);
    explicit AutoLock(IRaster* raster);  // locks nothing when the raster's dataset is not a file written through GDAL
    ~AutoLock();
    AutoLock(const AutoLock&) = delete;
    AutoLock& operator=(const AutoLock&) = delete;

    HRESULT Lock(const wchar_t* path);  // E_FAIL: another holder has the lock, or the folder takes no file; S_FALSE: an address needs none
    // With the path of the lock file itself, and times in milliseconds. S_FALSE: another holder's lock has gone, and nothing is locked yet.
    HRESULT Lock(const wchar_t* lockPath, ITrackCancel* tracker, int32_t interval, int32_t timeout);
    bool IsRefused(const wchar_t* path);  // locks; true when another holder has the lock. A folder that takes no new files has none.
    HRESULT UnLock();

    static bool LockExists(const wchar_t* path);  // beside the dataset at that path
    static HRESULT Wait(const wchar_t* path, ITrackCancel* tracker, int32_t interval, int32_t timeout);  // until this lock file has gone
    static bool IsGDALDataset(IRaster* raster, String& path);
    static String Error(String kind, const wchar_t* path);  // the message for a locked dataset; kind: L"READ" or L"WRITE"
    static String Error(String kind, IRaster* raster);

private:
    HANDLE handle = nullptr;
    String lockPath;
    bool found = false;  // another holder's lock file stood in the way
};

}

}
