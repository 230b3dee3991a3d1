#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Settings of one section below "Software\NORV", through a cache that the whole process shares. Changes show at once and are written
// when the library unloads, in the order made; immediate ones are written at once, too.
class TESSARIN_API RasterRegistry {
public:
    explicit RasterRegistry(HKEY root = HKEY_CURRENT_USER, const wchar_t* subPath = nullptr);
    RasterRegistry(HKEY root, const wchar_t* section, const wchar_t* subPath);
    explicit RasterRegistry(const wchar_t* section);  // of the machine's hive; empty: "Raster\Preferences"
    RasterRegistry(const RasterRegistry&) = default;
    RasterRegistry& operator=(const RasterRegistry&) = default;
    virtual ~RasterRegistry() = default;

    // buffer: 512 characters. A fallback that it got counts as the setting from then on, as with GetDword; writeFallback also stores it.
    bool GetString(const wchar_t* name, wchar_t* buffer, const wchar_t* fallback, bool writeFallback);
    String GetString(const wchar_t* name, const wchar_t* fallback);
    bool SetString(const wchar_t* name, const wchar_t* text, bool immediate);
    uint32_t GetDword(const wchar_t* name, uint32_t fallback, bool writeFallback);
    uint32_t SetDword(const wchar_t* name, uint32_t value, bool immediate);
    int32_t GetBinary(const wchar_t* name, uint8_t* buffer, uint32_t size);  // size: that of the stored value. Answers 0 when there is none
    int32_t SetBinary(const wchar_t* name, const uint8_t* data, uint32_t size);
    bool Erase(const wchar_t* name);
    // The name of a written setting; false past the last one. nameLength: comes as the buffer's size, goes as the length of the name.
    bool EnumeRegKey(uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength);
    int32_t GetStringAsLong(const wchar_t* name, int32_t fallback);
    double GetStringAsDouble(const wchar_t* name, double fallback);

private:
    wchar_t section[512];
    HKEY root;
};

TESSARIN_API void UpdateRegistry();  // writes the pending changes

}
