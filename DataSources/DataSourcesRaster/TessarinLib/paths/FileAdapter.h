#pragma once
#include <memory>
#include <sstream>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

extern "C" {
// To read; null when it does not open. The caller's: delete static_cast<RasterUtil::FileAdapter*>(handle).
TESSARIN_API void* CloudIOOpen(const wchar_t* path);
TESSARIN_API bool CloudIOSeek(void* handle, int64_t offset, int32_t origin);
TESSARIN_API int64_t CloudIOTell(void* handle);
TESSARIN_API int32_t CloudIORead(void* buffer, int32_t count, void* handle);
TESSARIN_API int64_t CloudIOGetLength(const wchar_t** path);  // 0 when it cannot be opened
}

namespace RasterUtil {

// One way to read and write a file, be it local, in a virtual file system or in a cloud store.
class TESSARIN_API FileAdapter {
public:
    explicit FileAdapter(const wchar_t* path);
    ~FileAdapter();
    FileAdapter(const FileAdapter&) = delete;
    FileAdapter& operator=(const FileAdapter&) = delete;

    // read 0: for writing. Files in stores are written anew, whatever `update` and `append` say.
    bool Open(int32_t read, int32_t share = 0, int32_t update = 0, int32_t append = 0, int32_t deleteOnClose = 0);
    bool Create(int32_t createAllowed, int32_t deleteOnClose = 0);  // false when it is there already
    int32_t Read(void* buffer, int32_t count);  // bytes transferred
    int32_t Write(const void* buffer, int32_t count);
    bool Seek(int64_t offset, int32_t origin);
    int64_t Tell();
    int64_t GetLength();
    bool Stat(_stat64& status);
    // A local path with the same content, or empty; what is changed there goes back with Close. flag: 0, or files in stores give none.
    String Sync(int32_t flag);
    void Discard();  // the local copy of Sync goes, and nothing of it goes back
    bool Close();  // false: something that was written did not reach the file or the store
    bool Delete();

private:
    bool cloud = false, deleteOnClose = false, synced = false;
    std::unique_ptr<File> file;
    bool hasChanged() const;
    BString objectPath, localCopy, connection;
    int64_t syncedTime = 0;  // of the local copy
    ComPtr<IRasterCloudStorage> storage;
    ComPtr<IUnknown> handle;
};

// The text up to its first zero character. Wide streams take UTF-16 files. size: one more than the characters that are wanted; 0 or none:
// all.
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, std::istringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, std::wistringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::istringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::wistringstream& stream);
TESSARIN_API HRESULT ReadTextFileContents(const wchar_t* path, int64_t count, IMemoryBlobStream** stream);  // local; -1: all of it

}

}
