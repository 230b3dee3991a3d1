#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A section of the settings below "Software\NORV", with a process-wide cache. Changes apply to the process at once, and are stored in order
// by UpdateRegistry or when the library is unloaded; with `immediate`, they are also stored at once.
class TESSARIN_API RasterRegistry {
public:
    explicit RasterRegistry(HKEY root = HKEY_CURRENT_USER, const wchar_t* subPath = nullptr);
    RasterRegistry(HKEY root, const wchar_t* section, const wchar_t* subPath);
    explicit RasterRegistry(const wchar_t* section);  // in HKEY_LOCAL_MACHINE; empty: "Raster\Preferences"
    RasterRegistry(const RasterRegistry&) = default;
    RasterRegistry& operator=(const RasterRegistry&) = default;
    virtual ~RasterRegistry() = default;

    // buffer: 512 characters. If a setting is not stored, this function and GetDword cache a non-empty fallback as its value; with
    // writeFallback, they also store the fallback.
    bool GetString(const wchar_t* name, wchar_t* buffer, const wchar_t* fallback, bool writeFallback);
    String GetString(const wchar_t* name, const wchar_t* fallback);
    bool SetString(const wchar_t* name, const wchar_t* text, bool immediate);
    uint32_t GetDword(const wchar_t* name, uint32_t fallback, bool writeFallback);
    uint32_t SetDword(const wchar_t* name, uint32_t value, bool immediate);
    int32_t GetBinary(const wchar_t* name, uint8_t* buffer, uint32_t size);  // size: that of the stored value. Returns 0 if there is none
    int32_t SetBinary(const wchar_t* name, const uint8_t* data, uint32_t size);
    bool Erase(const wchar_t* name);
    // The name of a stored setting; false past the last one. nameLength: in, the size of the buffer; out, the length of the name.
    bool EnumeRegKey(uint32_t index, wchar_t* nameBuffer, uint32_t& nameLength);
    int32_t GetStringAsLong(const wchar_t* name, int32_t fallback);
    double GetStringAsDouble(const wchar_t* name, double fallback);

private:
    wchar_t section[512];
    HKEY root;
};

TESSARIN_API void UpdateRegistry();  // writes the pending changes

}
