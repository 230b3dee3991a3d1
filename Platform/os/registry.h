// Settings as a tree of keys and values: the user's and the machine's, each in an SQLite database.
#pragma once
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

using HKEY = struct RegistryKey*;
extern const HKEY HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE;  // constant for the life of the process
enum : uint32_t { REG_SZ = 1, REG_EXPAND_SZ = 2, REG_BINARY = 3, REG_DWORD = 4, REG_MULTI_SZ = 7, REG_RESOURCE_LIST = 8, REG_QWORD = 11 };
enum : uint32_t { KEY_QUERY_VALUE = 0x1, KEY_READ_WRITE = 0x2001F, KEY_ALL_ACCESS = 0xF003F };
enum : uint32_t { REG_CREATED_NEW_KEY = 1, REG_OPENED_EXISTING_KEY = 2 };
inline constexpr int32_t ERROR_SUCCESS = 0, ERROR_FILE_NOT_FOUND = 2, ERROR_ACCESS_DENIED = 5, ERROR_MORE_DATA = 234,
                         ERROR_NO_MORE_ITEMS = 259;

// Strings are passed as wchar_t with their terminating null, and sizes are in bytes, including the null (512 characters are 2048).
int32_t RegOpenKeyExW(HKEY parent, const wchar_t* path, uint32_t access, HKEY* key);  // ERROR_FILE_NOT_FOUND for a missing key
// Creates every missing key of the path.
int32_t RegCreateKeyExW(HKEY parent, const wchar_t* path, uint32_t access, HKEY* key, uint32_t* disposition);
// Without data, returns only the type and size. If the buffer is too small: ERROR_MORE_DATA and the size.
int32_t RegQueryValueExW(HKEY key, const wchar_t* name, uint32_t* type, void* data, uint32_t* size);
int32_t RegSetValueExW(HKEY key, const wchar_t* name, uint32_t type, const void* data, uint32_t size);
int32_t RegDeleteValueW(HKEY key, const wchar_t* name);
int32_t RegDeleteKeyW(HKEY key, const wchar_t* name);  // ERROR_ACCESS_DENIED if it has subkeys
// Values are in order of creation. length: in, the size of `name` in characters; out, the length of the name without its terminating null.
int32_t RegEnumValueW(HKEY key, uint32_t index, wchar_t* name, uint32_t* length);
int32_t RegCloseKey(HKEY key);

class RegistryBatch {  // writes all changes made in its scope together, at its end
public:
    RegistryBatch();
    ~RegistryBatch();
    RegistryBatch(const RegistryBatch&) = delete;
    RegistryBatch& operator=(const RegistryBatch&) = delete;
};

struct NORVSxS {  // the product and version under which settings are stored
    struct Installation { String product, version; };
    static bool GetCurrentInstallation(Installation* installation);  // "Tessarin", "1.0"
    // False: product and version form a single key, "Tessarin1.0".
    static bool InstallUsesVersionedRegKeys(const Installation& installation);
};

}
