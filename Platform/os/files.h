#pragma once
#include <cstdio>
#include <string>
#include <sys/stat.h>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// String operations on paths with '/' and '\'. Parts are returned as written; joining uses the path's last separator, '/' if it has none.
class FileSystemPath {
public:
    FileSystemPath();  FileSystemPath(const wchar_t* path);
    operator const wchar_t*() const;  String Text() const;
    // the folder that contains the item; "" for a bare name, "/" for "/a.tif"
    String GetPath(bool keepSeparator) const;
    String GetDirectoryOnly() const;  // the folder without drive or server: "\data" of "D:\data\a.tif"
    String GetFile() const;  // last component with its extension
    String GetBaseName() const;  // last component without its extension: "S1A_X" of ".../S1A_X.SAFE"
    String GetExtension(bool withDot = true) const;  // ".vrk"; "" if there is none
    void SetBaseName(const wchar_t* name);
    void SetExtension(const wchar_t* extension);  // "tfw" or ".tfw", added if the path has none; "" removes it
    void AppendFile(const wchar_t* name);  void Append(const FileSystemPath& path);  // join; Append drops leading separators
    void Normalize();  // removes "." and ".." components and doubled separators
    void Clear();  bool IsEmpty() const;
    bool Exists() const;  bool IsFile() const;  bool IsDirectory() const;  // query the disk
    int64_t GetLastWriteTime() const;  // 64-bit file time; 0 if there is no such file
private:
    String path;
};

// The path for the system and GDAL: UTF-8, '/'. If no file has the exact name, its extension is also tried in lower and in upper case, so
// that side-car files are found. Files and folders whose names are not valid UTF-8 are found by the string that String816 returns for the
// name; this also applies to the folders of new files.
std::string HostPath(const wchar_t* path);
class File {  // one local file
public:
    explicit File(const wchar_t* path);  ~File();  // closes
    // read: opens an existing file read-only. Otherwise opens for writing: the file is created if missing, and truncated unless update or
    // append is set. Returns 0 on failure, with the reason in errno (2: no such file). share is ignored.
    int32_t Open(int32_t read, int32_t share, int32_t update, int32_t append, int32_t deleteOnClose);
    int32_t Create(int32_t createAllowed, int32_t deleteOnClose);  // 0 if the file exists or createAllowed is 0
    int32_t Read(void* buffer, int32_t count);  int32_t Write(const void* buffer, int32_t count);  // return the bytes transferred
    bool Seek64(int64_t offset, int32_t origin);  int64_t Tell64() const;  int64_t GetLength64() const;
    bool Close();  // false if buffered bytes could not be written
    int32_t Delete();  // non-zero on success
    bool Reserve(int64_t length);  // reserves disk space for a file of that length; false with errno if there is not enough
    const wchar_t* GetPath() const;  bool IsDirectory() const;
    int32_t GetMode() const;  // 6 read and write, 4 read, 2 write
    int64_t GetTime(int32_t index) const;  // 0 access, 1 creation, 2 write; seconds since 1970
    static bool DeleteDirectory(const wchar_t* path);  // with its content, without following links; false if anything is left

    File(const File&) = delete;
    File& operator=(const File&) = delete;
private:
    bool open(int flags, const char* mode, int32_t accessMode, bool deleteOnClose);

    String path;
    FILE* stream = nullptr;
    int32_t access = 0;
    bool deletedOnClose = false, reserved = false;
    enum { Nothing, Reading, Writing } last = Nothing;  // the system requires a seek between the two
};
struct FileSystemUtil {  // single file system operations
    static bool FileExists(const wchar_t* path);  // true for files and folders
    static bool DeleteFileW(const wchar_t* path);
    static bool CreateDirectoryW(const wchar_t* path);  // one folder; true only if this call created it
};
bool FileExists(const wchar_t* path);  bool CreateDirectoryW(const wchar_t* path);  // as in FileSystemUtil
bool DeleteFileW(const wchar_t* path);  // false for a lock file that a process holds
bool CopyFileW(const wchar_t* from, const wchar_t* to, bool failIfExists);  bool MoveFileW(const wchar_t* from, const wchar_t* to);
// Names that begin with "." are hidden. GetFileAttributesW never returns attributeTemporary or attributeOffline, but attributes from other
// sources may contain them.
inline constexpr uint32_t attributeHidden = 0x2, attributeFolder = 0x10, attributeFile = 0x80, attributeTemporary = 0x100,
                          attributeOffline = 0x1000;
inline constexpr uint32_t INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;  // missing or unreadable
uint32_t GetFileAttributesW(const wchar_t* path);  // attributeHidden and attributeFolder if they apply, otherwise attributeFile
String GetCurrentDirectoryW();  bool SetCurrentDirectoryW(const wchar_t* path);
FILE* OpenFile(const wchar_t* path, const char* mode);
struct _stat64 : stat {};  // the system's own structure under another name

// Lists one folder, sorted by name. Links back to a folder on its own path are left out, so that traversing a tree ends.
class DirectoryCursor {
public:
    DirectoryCursor() = default;  virtual ~DirectoryCursor();
    // Open moves before the first entry. Next returns false at the end, and if nothing is open. Close always returns true.
    bool Open(const wchar_t* path);  bool Next();  bool Close();
    // GetName: of the current entry. GetPathName: its full path, with the separator used in the folder's path.
    const wchar_t* GetName() const;  const wchar_t* GetPathName() const;
    // "." and ".." are listed; IsSystem: device, pipe or socket
    bool IsDirectory() const;  bool IsDots() const;  bool IsHidden() const;  bool IsSystem() const;
private:
    struct Entry { String name; bool directory, system; };
    const Entry* current() const;

    String folder;  // ends with its separator
    std::vector<Entry> entries;
    size_t next = 0;
    mutable String pathName;
};

// A lock file is empty and has an flock on it, which prevents others from taking or deleting it.
HANDLE CreateLockFile(const wchar_t* path);  // null if the file exists or the folder is not writable
void CloseHandle(HANDLE lock);  // releases the lock; the file remains until it is deleted

bool PathIsRelativeW(const wchar_t* path);  // no drive letter, "\\server" or leading separator of either kind
bool PathIsUNCW(const wchar_t* path);  // "\\server\share"
// the same drive or share, case-insensitive; two paths that begin with a single "/" have the same root
bool PathIsSameRootW(const wchar_t* a, const wchar_t* b);
bool PathIsPrefixW(const wchar_t* folder, const wchar_t* path);  // compares whole components; both paths must be canonical
bool PathCanonicalizeW(String& canonical, const wchar_t* path);  // without "." and ".."; false if ".." leaves the root

String GetTempPath();  // TEMP, TMP, TMPDIR, else "/tmp"; no separator at its end
String GetTempName(const wchar_t* prefix, const wchar_t* extension);  // as GenerateFileName, in the folder of GetTempPath
// A path that was never returned before; nothing is created. A prefix that contains a complete identifier (32 hexadecimal digits) is unique
// enough and left unchanged.
String GenerateFileName(const wchar_t* folder, const wchar_t* prefix, const wchar_t* extension);
String GetLocalAppDataPath();  // NORV_HOME, else XDG_DATA_HOME, else ~/.local/share; created if missing
// The folder with "Resources/Raster/Functions" and "Resources/Raster/Types": NORV_INSTALL, else "../share/norv" from the program's folder.
String GetInstallationPath();
String ExpandEnvironmentStringsW(const wchar_t* text);  // "%TEMP%"; unknown variables are left unchanged; TEMP and TMP always have a value

}
