#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Single values of the settings registry, without a cache. Paths under "Software\NORV" lead to the key of the current installation; one
// that the machine's hive lacks is looked for in the user's. Every operation answers 0 when it failed.
class TESSARIN_API RegFileAccess {
public:
    virtual ~RegFileAccess() = default;
    void SetRootPath(const wchar_t* path);     // "Software\NORV"
    void SetSectionPath(const wchar_t* path);  // "Raster\Preferences"

    // 0 also for types other than REG_SZ to REG_RESOURCE_LIST.
    int32_t ReadRegData(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t* type, uint8_t* data, uint32_t capacity);
    uint32_t QueryDataSize(HKEY root, const wchar_t* subKey, const wchar_t* name);
    int32_t WriteData2Reg(HKEY root, const wchar_t* subKey, const wchar_t* name, uint32_t type, const uint8_t* data, uint32_t size);
    // Without a subKey it deletes the key of that name instead of a value.
    int32_t DeleteRegData(HKEY root, const wchar_t* subKey, const wchar_t* name);
    int32_t EnumeRegKeyValue(HKEY root, const wchar_t* subKey, uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength);

private:
    String rootPath, sectionPath;
};

// The path below the installation's key; false, and the path itself, for paths outside "Software\NORV" and for those that name the key
// already.
TESSARIN_API bool MapToInstallationKey(const wchar_t* path, const NORVSxS::Installation& installation, bool versioned, String& mapped);

}
