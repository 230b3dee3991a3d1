#pragma once
#include <memory>
#include <sstream>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

extern "C" {
// Opens a file for reading; null if that fails. The caller owns the result: delete static_cast<RasterUtil::FileAdapter*>(handle).
TESSARIN_API void* CloudIOOpen(const wchar_t* path);
TESSARIN_API bool CloudIOSeek(void* handle, int64_t offset, int32_t origin);
TESSARIN_API int64_t CloudIOTell(void* handle);
TESSARIN_API int32_t CloudIORead(void* buffer, int32_t count, void* handle);
TESSARIN_API int64_t CloudIOGetLength(const wchar_t** path);  // 0 if it cannot be opened
}

namespace RasterUtil {

// Reads and writes a file that is local, in a virtual file system or in a cloud store.
class TESSARIN_API FileAdapter {
public:
    explicit FileAdapter(const wchar_t* path);
    ~FileAdapter();
    FileAdapter(const FileAdapter&) = delete;
    FileAdapter& operator=(const FileAdapter&) = delete;

    // read = 0: for writing. Files in stores are then rewritten, whatever `update` and `append` say.
    bool Open(int32_t read, int32_t share = 0, int32_t update = 0, int32_t append = 0, int32_t deleteOnClose = 0);
    bool Create(int32_t createAllowed, int32_t deleteOnClose = 0);  // false if it already exists
    int32_t Read(void* buffer, int32_t count);  // bytes transferred
    int32_t Write(const void* buffer, int32_t count);
    bool Seek(int64_t offset, int32_t origin);
    int64_t Tell();
    int64_t GetLength();
    bool Stat(_stat64& status);
    // Returns a local path with the same content, or an empty string. Close uploads changes made there. flag: must be 0 for cloud stores.
    String Sync(int32_t flag);
    void Discard();  // deletes the local copy of Sync without uploading it
    bool Close();  // false: written data did not reach the file or the store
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

// Reads a text file up to its first null character. Wide streams read UTF-16. size: number of characters plus 1; 0 or omitted: all.
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, std::istringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, std::wistringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::istringstream& stream);
TESSARIN_API HRESULT GetTextBuffer(const wchar_t* path, uint32_t size, std::wistringstream& stream);
TESSARIN_API HRESULT ReadTextFileContents(const wchar_t* path, int64_t count, IMemoryBlobStream** stream);  // local files; -1: all

}

}
