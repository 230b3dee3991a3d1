// Splitting, joining and encoding path strings. A path keeps its own separator: "/" if it contains one anywhere, otherwise "\\".
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

constexpr const char* unfinishedMark = ".unfinished-";  // follows the name of a dataset while it is saved
template <class Char> std::basic_string<Char> finishedName(const std::basic_string<Char>& path) {  // removes the mark and what follows
    const std::string_view mark = unfinishedMark;
    return {path.begin(), std::search(path.begin() + ptrdiff_t(path.rfind(Char('/')) + 1), path.end(), mark.begin(), mark.end())};
}

TESSARIN_API HRESULT FindTrailingSlash(const wchar_t* path, wchar_t* separator);  // the path's own separator, even if it is not at the end
TESSARIN_API HRESULT CheckTrailingSlash(String& path, wchar_t* separator);  // appends the separator if the path does not end with it
TESSARIN_API HRESULT CheckLeadingSlash(String& path, wchar_t* separator);  // removes the first character unless it is the separator
TESSARIN_API HRESULT RemoveTrailingSlash(String& path);
TESSARIN_API HRESULT SplitPath(const wchar_t* path, String& folder, String& name);  // E_INVALIDARG and two empty strings for an empty path
TESSARIN_API String GetFolderPath(const wchar_t* path);
TESSARIN_API String AppendFile(const wchar_t* folder, const wchar_t* file);
TESSARIN_API String ParseFile(const wchar_t* path);  // the last component
TESSARIN_API String EnescapePath(const wchar_t* path);  // removes the "@" of "\@n" and "\@t"
TESSARIN_API String GetSecurePath(const wchar_t* path);  // for messages: ".\folder\name"
TESSARIN_API String ReplaceString(String text, String search, String replacement, int16_t ignoreCase = 0);

namespace RasterUtil {

TESSARIN_API String __String_Replace(String text, String search, String replacement, int16_t ignoreCase = 0);
TESSARIN_API HRESULT __BSTR_Replace(const wchar_t* text, const wchar_t* search, const wchar_t* replacement, BSTR* result);
// If the path contains no geodatabase and there is no such file, the last part is a band: "/data/a.tif/Band_1". Missing parts are empty.
TESSARIN_API HRESULT ParseRasterDatasetPath(const wchar_t* path, BSTR* workspace, BSTR* dataset, BSTR* band);
// base: a folder. Null: GetAbsolutePath uses the current one, GetRelativePath returns the path unchanged.
TESSARIN_API String GetRelativePath(const wchar_t* path, const wchar_t* base);
TESSARIN_API String GetAbsolutePath(const wchar_t* path, const wchar_t* base);
TESSARIN_API String URLEncode(const wchar_t* text);
TESSARIN_API String URLDecode(const wchar_t* text);  // correct only for ASCII: "%C3%BC" becomes two characters
TESSARIN_API String XMLEncode(const wchar_t* text);  // omits control characters, and all beyond ASCII
TESSARIN_API String DecodeBase64(const wchar_t* text);
TESSARIN_API String Unquote(const wchar_t* text);

// A path, and separately the prefix and suffix that GDAL requires, so that the path can be completed or replaced alone.
class TESSARIN_API sVSIAffixPath {
public:
    explicit sVSIAffixPath(const wchar_t* affixedPath);
    sVSIAffixPath(const wchar_t* prefix, const wchar_t* path, const wchar_t* suffix);
    sVSIAffixPath(const sVSIAffixPath& other);
    sVSIAffixPath& operator=(const sVSIAffixPath& other) = default;
    operator const wchar_t*();  // "prefix|path|suffix" or the path alone; valid until the next conversion
    String expand(const wchar_t* base) const;

    String prefix, path, suffix;
private:
    BString text;
};

}

}
