#pragma once
#include <cstdio>
#include <string>
#include <sys/stat.h>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// Text work on '/' and '\'. Parts come back exactly as written; joining uses the path's last separator, '/' when it has none.
class FileSystemPath {
public:
    FileSystemPath();  FileSystemPath(const wchar_t* path);
    operator const wchar_t*() const;  String Text() const;
    // folder that holds the item, "" for a bare name, "/" for "/a.tif"
    String GetPath(bool keepSeparator) const;
    String GetDirectoryOnly() const;  // the folder without drive or server: "\data" of "D:\data\a.tif"
    String GetFile() const;  // last component with its extension
    String GetBaseName() const;  // last component without its extension: "S1A_X" of ".../S1A_X.SAFE"
    String GetExtension(bool withDot = true) const;  // ".vrk"; "" when there is none
    void SetBaseName(const wchar_t* name);
    void SetExtension(const wchar_t* extension);  // "tfw", ".tfw"; "" takes it away; a path without one gets it
    void AppendFile(const wchar_t* name);  void Append(const FileSystemPath& path);  // join; Append drops leading separators
    void Normalize();  // takes out "." and ".." steps and doubled separators
    void Clear();  bool IsEmpty() const;
    bool Exists() const;  bool IsFile() const;  bool IsDirectory() const;  // ask the disk
    int64_t GetLastWriteTime() const;  // 64-bit file time; 0 when there is no such file
private:
    String path;
};

// The path as the system and GDAL get it: UTF-8, '/'. A file missing under its exact name is also looked for with its extension in lower
// and in upper case, so side-car files are found; names that are no UTF-8 are found by their single bytes, as String816 read them. New
// files may lie in folders with such names.
std::string HostPath(const wchar_t* path);
class File {  // one local file
public:
    explicit File(const wchar_t* path);  ~File();  // closes
    // read: an existing file, read only; else for writing, made when missing, emptied unless update or append. Non-zero: open. On failure
    // errno tells why: 2 = missing. share is ignored.
    int32_t Open(int32_t read, int32_t share, int32_t update, int32_t append, int32_t deleteOnClose);
    int32_t Create(int32_t createAllowed, int32_t deleteOnClose);  // 0 when the file exists or createAllowed is 0
    int32_t Read(void* buffer, int32_t count);  int32_t Write(const void* buffer, int32_t count);  // bytes transferred
    bool Seek64(int64_t offset, int32_t origin);  int64_t Tell64() const;  int64_t GetLength64() const;
    bool Close();  // false when buffered bytes could not be written
    int32_t Delete();  // non-zero on success
    bool Reserve(int64_t length);  // makes room on the disk for a file that long; false with errno when there is none
    const wchar_t* GetPath() const;  bool IsDirectory() const;
    int32_t GetMode() const;  // 6 read and write, 4 read, 2 write
    int64_t GetTime(int32_t index) const;  // 0 access, 1 creation, 2 write; seconds since 1970
    static bool DeleteDirectory(const wchar_t* path);  // with its content, links not followed; false when anything is left

    File(const File&) = delete;
    File& operator=(const File&) = delete;
private:
    bool open(int flags, const char* mode, int32_t opened, bool deleted);

    String path;
    FILE* stream = nullptr;
    int32_t access = 0;
    bool deletedOnClose = false, reserved = false;
    enum { Nothing, Reading, Writing } last = Nothing;  // the system wants a seek between the two
};
struct FileSystemUtil {  // single steps on the disk
    static bool FileExists(const wchar_t* path);  // also true for a folder; FileSystemPath::IsFile is not
    static bool DeleteFileW(const wchar_t* path);
    static bool CreateDirectoryW(const wchar_t* path);  // one folder; true only when this call made it
};
bool FileExists(const wchar_t* path);  bool CreateDirectoryW(const wchar_t* path);  // as in FileSystemUtil
bool DeleteFileW(const wchar_t* path);  // false while a process holds it as lock file
bool CopyFileW(const wchar_t* from, const wchar_t* to, bool failIfExists);  bool MoveFileW(const wchar_t* from, const wchar_t* to);
// Names that begin with "." are hidden. No file here is temporary or offline, but attributes from elsewhere may say so.
inline constexpr uint32_t attributeHidden = 0x2, attributeFolder = 0x10, attributeFile = 0x80, attributeTemporary = 0x100,
                          attributeOffline = 0x1000;
inline constexpr uint32_t INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;  // missing or unreadable
uint32_t GetFileAttributesW(const wchar_t* path);  // attributeFile alone, or the others that hold
String GetCurrentDirectoryW();  bool SetCurrentDirectoryW(const wchar_t* path);
FILE* OpenFile(const wchar_t* path, const char* mode);
struct _stat64 : stat {};  // the system's own record under another name

// Lists one folder in order of names. A link to a folder that the path has already passed is left out, so that walks through a tree end.
class DirectoryCursor {
public:
    DirectoryCursor() = default;  virtual ~DirectoryCursor();
    // Open stands before the first entry. Next: false at the end, and while nothing is open. Close: always true.
    bool Open(const wchar_t* path);  bool Next();  bool Close();
    // Of the current entry; the full path with the separator of the folder's text.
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

// A lock file is empty and has an flock on it, which lets nobody else take or delete it.
HANDLE CreateLockFile(const wchar_t* path);  // null when the file exists or the folder is not writable
void CloseHandle(HANDLE lock);  // releases; the file stays until it is deleted

bool PathIsRelativeW(const wchar_t* path);  // no drive letter, "\\server" or leading separator of either kind
bool PathIsUNCW(const wchar_t* path);  // "\\server\share"
// same drive or share in any case; two paths that begin with one "/" share theirs
bool PathIsSameRootW(const wchar_t* a, const wchar_t* b);
bool PathIsPrefixW(const wchar_t* folder, const wchar_t* path);  // by whole components of canonical paths
bool PathCanonicalizeW(String& canonical, const wchar_t* path);  // without "." and ".."; false when ".." leaves the root

String GetTempPath();  // TEMP, TMP, TMPDIR, else "/tmp"; no separator at its end
String GetTempName(const wchar_t* prefix, const wchar_t* extension);  // as GenerateFileName, in the folder of GetTempPath
// A path that was never given before; nothing is created. A prefix that holds a whole identifier (32 hexadecimal digits) is unique enough
// and stays as it is.
String GenerateFileName(const wchar_t* folder, const wchar_t* prefix, const wchar_t* extension);
String GetLocalAppDataPath();  // NORV_HOME, else XDG_DATA_HOME, else ~/.local/share; made when missing
// Holds "Resources/Raster/Functions" and "Resources/Raster/Types": NORV_INSTALL, else "../share/norv" from the program.
String GetInstallationPath();
String ExpandEnvironmentStringsW(const wchar_t* text);  // "%TEMP%"; unknown ones stay; TEMP and TMP always have a value

}
