// The raster formats that can be read, and the file extensions by which a path is recognised as a raster. The user's choice of active
// formats is stored in the settings.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An entry of the settings: `<e on="y" nm="TIFF" ex="*.tif;*.tiff" />`.
class TESSARIN_API RasterFormatString {
public:
    RasterFormatString();
    explicit RasterFormatString(const wchar_t* text, int32_t limit = INT32_MAX);
    RasterFormatString& operator=(const wchar_t* text);  // keeps the checksum
    operator const wchar_t*() const { return text; }

    bool Validate() const;  // whether it has exactly the attributes on, nm and ex
    String GetValue(const wchar_t* opening) const;  // the value after `opening`, such as L" nm=\""
    bool Active() const;
    String Name() const;
    String Template() const;  // the extensions: "*.tif;*.tiff"
    String Extension() const;  // Extension and Attributes read "et" and "at", which no valid entry has
    uint32_t Attributes() const;

    void SetActive(bool active);
    void SetName(const wchar_t* name);
    void SetTemplate(const wchar_t* extensions);
    void FormatXML(bool active, const wchar_t* name, const wchar_t* extensions);
    void SetCrc32(uint32_t checksum) { crc = checksum; }

    void ToRegistry() const;
    bool FromRegistry(int32_t index);  // index: 1 to GetRasterFormatCount()

private:
    String text;
    uint32_t crc = 0;  // identifies the format and its setting
};

TESSARIN_API uint32_t ComputeWideStringCrc32(const wchar_t* text);  // of the UTF-16 code units; not the standard CRC-32
TESSARIN_API void GetRasterExtensions(BSTR* extensions);  // "<info>|<dir>|xml|tif|..."
// 1 if an active format has the extension (in lower case, without dot); 0 for aux, rrd, xml and xyz. length < 0: the whole string.
TESSARIN_API int32_t CheckExt(const wchar_t* extension, int32_t length);
TESSARIN_API int32_t CompareTitles(const wchar_t* title);  // 1 if there is a format with this title
TESSARIN_API int32_t GetRasterFormatCount();
TESSARIN_API void SetExtChecking(bool on);  // true: raster files are recognised by extension; false: also by content
TESSARIN_API bool IsExtCheckingEnabled();
TESSARIN_API void RebuildDLLFormats(int32_t reset);  // reset != 0: reads the list of formats again and activates all of them
TESSARIN_API bool Replace(String& text, const String& from, const String& to);  // the first occurrence

}
