#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reads and writes single values of the registry, without a cache. Paths below "Software\NORV" refer to the key of the current
// installation; keys missing in HKEY_LOCAL_MACHINE are then looked up in HKEY_CURRENT_USER. All operations return 0 on failure.
class TESSARIN_API RegFileAccess {
public:
    virtual ~RegFileAccess() = default;
    void SetRootPath(const wchar_t* path);     // such as "Software\NORV"
    void SetSectionPath(const wchar_t* path);  // such as "Raster\Preferences"

    // Also returns 0 for types other than REG_SZ to REG_RESOURCE_LIST.
    int32_t ReadRegData(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t* type, uint8_t* data, uint32_t capacity);
    uint32_t QueryDataSize(HKEY root, const wchar_t* subKey, const wchar_t* name);
    int32_t WriteData2Reg(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t type, const uint8_t* data, uint32_t size);
    // If subKey is null, deletes the key `name` instead of a value.
    int32_t DeleteRegData(HKEY root, const wchar_t* subKey, const wchar_t* name);
    int32_t EnumeRegKeyValue(HKEY root, const wchar_t* subKey, uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength);

private:
    String rootPath, sectionPath;
};

// Inserts the installation's key into the path. Returns false, with the path unchanged, for paths outside "Software\NORV" and those that
// already contain the key.
TESSARIN_API bool MapToInstallationKey(const wchar_t* path, const NORVSxS::Installation& installation, bool versioned, String& mappedPath);

}
