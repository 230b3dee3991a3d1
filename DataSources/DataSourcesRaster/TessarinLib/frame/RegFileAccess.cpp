/*
 * Joins the root, section and subkey paths, redirects those under "SOFTWARE\NORV" to the key of
 * the current installation and performs one registry operation there. Reading, enumerating and
 * deleting open the joined path as a whole, whereas writing opens the root and creates what is
 * below it. The two path members are the only state between calls, as keys are closed on return.
 * With an empty root path, the operations return 0 without opening a key.
 */
#include "frame/RegFileAccess.h"

inline namespace tessarin {

namespace {

constexpr int32_t longestPath = 511, longestMappedPath = 255;

class Key {
public:
    ~Key() { RegCloseKey(key); }
    // Lets a Key serve as the out parameter of the registry functions. A handle that it already
    // holds is not closed first, so open a Key once.
    HKEY* operator&() { return &key; }
    operator HKEY() const { return key; }
private:
    HKEY key = nullptr;
};

bool mapPath(const String& path, String& mappedPath) {  // for the current installation
    NORVSxS::Installation installation;
    NORVSxS::GetCurrentInstallation(&installation);
    return MapToInstallationKey(path, installation, NORVSxS::InstallUsesVersionedRegKeys(installation), mappedPath);
}

bool open(HKEY root, const String& path, uint32_t access, Key& key) {
    String mappedPath;
    const bool isMapped = mapPath(path, mappedPath);
    if (path.Length() > longestPath || mappedPath.Length() > longestMappedPath) return false;
    if (RegOpenKeyExW(root, mappedPath, access, &key) == ERROR_SUCCESS) return true;
    // Any failure of the first attempt leads here, a refused access as well as a missing key. A
    // path that already names the installation's key counts as not mapped and gets no second
    // attempt.
    return isMapped && root == HKEY_LOCAL_MACHINE && RegOpenKeyExW(HKEY_CURRENT_USER, mappedPath, access, &key) == ERROR_SUCCESS;
}

// A null or empty part adds no backslash, so an unset section or subkey leaves the path as it is.
String joinPath(String path, const wchar_t* part) { return part && *part ? path + L"\\" + part : path; }

}

bool MapToInstallationKey(const wchar_t* path, const NORVSxS::Installation& installation, bool versioned, String& mappedPath) {
    mappedPath = path;
    const String prefix = mappedPath[0] == L'\\' ? L"\\SOFTWARE\\NORV" : L"SOFTWARE\\NORV";
    if (!mappedPath.BeginsWithNoCase(prefix)) return false;
    // With product "Alpha", version "1" and versioned false, "Software\NORV\Raster" becomes
    // "Software\NORV\Alpha1\Raster"; with versioned true it becomes "Software\NORV\Alpha\Raster".
    const String suffix = versioned ? installation.product : installation.product + installation.version;
    const String key = joinPath(mappedPath.Left(prefix.Length()), suffix);
    // The match has to end at a backslash or at the end of the path. Otherwise
    // "SOFTWARE\NORV\Alpha10" would be taken to contain the key "Alpha1".
    if (mappedPath.BeginsWithNoCase(key) && (mappedPath[key.Length()] == L'\\' || !mappedPath[key.Length()])) return false;
    mappedPath = key + mappedPath.Mid(prefix.Length());
    return true;
}

void RegFileAccess::SetRootPath(const wchar_t* path) { rootPath = path; }
void RegFileAccess::SetSectionPath(const wchar_t* path) { sectionPath = path; }

int32_t RegFileAccess::ReadRegData(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t* type, uint8_t* data,
                                   uint32_t capacity) {
    if (!type || !data) return 0;
    *type = 0;
    Key key;
    uint32_t storedType = 0;
    if (rootPath.IsEmpty() || !open(root, joinPath(joinPath(rootPath, sectionPath), subKey), KEY_QUERY_VALUE, key)) return 0;
    if (RegQueryValueExW(key, name, &storedType, data, &capacity) != ERROR_SUCCESS) return 0;  // missing, or too long: it may have grown
    *type = storedType;
    // Type and data are filled in even if the type is out of range: a REG_QWORD value gives 0
    // here, but with its type and bytes in place.
    return storedType >= REG_SZ && storedType <= REG_RESOURCE_LIST;
}

uint32_t RegFileAccess::QueryDataSize(HKEY root, const wchar_t* subKey, const wchar_t* name) {
    Key key;
    uint32_t size = 0;
    if (rootPath.IsEmpty() || !open(root, joinPath(joinPath(rootPath, sectionPath), subKey), KEY_QUERY_VALUE, key)) return 0;
    // The size is in bytes. A result of 0 stands for an empty value as well as for a failure.
    return RegQueryValueExW(key, name, nullptr, nullptr, &size) == ERROR_SUCCESS ? size : 0;
}

int32_t RegFileAccess::WriteData2Reg(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t type, const uint8_t* data,
                                     uint32_t size) {
    Key rootKey, sectionKey;
    String mappedPath;
    mapPath(joinPath(sectionPath, subKey), mappedPath);
    // The root has to exist, while RegCreateKeyExW creates the keys below it. If a mapped root
    // cannot be opened for writing in HKEY_LOCAL_MACHINE, open turns to HKEY_CURRENT_USER and the
    // value is written there.
    if (rootPath.IsEmpty() || mappedPath.Length() > longestMappedPath || !open(root, rootPath, KEY_READ_WRITE, rootKey)) return 0;
    uint32_t disposition = 0;
    if (RegCreateKeyExW(rootKey, mappedPath, KEY_ALL_ACCESS, &sectionKey, &disposition) != ERROR_SUCCESS) return 0;
    return RegSetValueExW(sectionKey, name, type, data, size) == ERROR_SUCCESS;
}

int32_t RegFileAccess::DeleteRegData(HKEY root, const wchar_t* subKey, const wchar_t* name) {
    Key key;
    if (rootPath.IsEmpty() || !open(root, joinPath(joinPath(rootPath, sectionPath), subKey), KEY_READ_WRITE, key)) return 0;
    // Null decides, not emptiness: an empty subKey deletes a value of the section's own key.
    if (subKey) return RegDeleteValueW(key, name) == ERROR_SUCCESS;
    String mappedPath;
    mapPath(name, mappedPath);
    return RegDeleteKeyW(key, mappedPath) == ERROR_SUCCESS;
}

int32_t RegFileAccess::EnumeRegKeyValue(HKEY root, const wchar_t* subKey, uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength) {
    Key key;
    if (rootPath.IsEmpty() || !open(root, joinPath(joinPath(rootPath, sectionPath), subKey), KEY_QUERY_VALUE, key)) return 0;
    return RegEnumValueW(key, index, nameBuffer, &nameLength) == ERROR_SUCCESS;
}

}
