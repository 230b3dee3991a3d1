// Taking path texts apart, joining and encoding them. A path keeps its own separator: "/" when it holds one anywhere, else "\\".
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

constexpr const char* unfinishedMark = ".unfinished-";  // behind the name of a dataset while it is saved
template <class Char> std::basic_string<Char> cutUnfinished(const std::basic_string<Char>& path) {  // without that and what follows
    const std::string_view mark = unfinishedMark;
    return {path.begin(), std::search(path.begin() + ptrdiff_t(path.rfind(Char('/')) + 1), path.end(), mark.begin(), mark.end())};
}

TESSARIN_API HRESULT FindTrailingSlash(const wchar_t* path, wchar_t* separator);  // the path's own separator, wherever it stands
TESSARIN_API HRESULT CheckTrailingSlash(String& path, wchar_t* separator);  // makes the path end in its separator
TESSARIN_API HRESULT CheckLeadingSlash(String& path, wchar_t* separator);  // a path that begins with another character loses it
TESSARIN_API HRESULT RemoveTrailingSlash(String& path);
TESSARIN_API HRESULT SplitPath(const wchar_t* path, String& folder, String& name);  // E_INVALIDARG and two empty texts for an empty path
TESSARIN_API String GetFolderPath(const wchar_t* path);
TESSARIN_API String AppendFile(const wchar_t* folder, const wchar_t* file);
TESSARIN_API String ParseFile(const wchar_t* path);  // the last component
TESSARIN_API String EnescapePath(const wchar_t* path);  // "\@n" and "\@t" lose their "@"
TESSARIN_API String GetSecurePath(const wchar_t* path);  // for messages: ".\folder\name"
TESSARIN_API String ReplaceString(String text, String search, String replacement, int16_t ignoreCase = 0);

namespace RasterUtil {

TESSARIN_API String __String_Replace(String text, String search, String replacement, int16_t ignoreCase = 0);
TESSARIN_API HRESULT __BSTR_Replace(const wchar_t* text, const wchar_t* search, const wchar_t* replacement, BSTR* result);
// Where no workspace ends in the path, the last part is a band when there is no such file: "/data/a.tif/Band_1". Missing parts are empty.
TESSARIN_API HRESULT ParseRasterDatasetPath(const wchar_t* path, BSTR* workspace, BSTR* dataset, BSTR* band);
// base: a folder. Null: GetAbsolutePath takes the current one, GetRelativePath leaves the path as it is.
TESSARIN_API String GetRelativePath(const wchar_t* path, const wchar_t* base);
TESSARIN_API String GetAbsolutePath(const wchar_t* path, const wchar_t* base);
TESSARIN_API String URLEncode(const wchar_t* text);
TESSARIN_API String URLDecode(const wchar_t* text);  // right for ASCII alone: "%C3%BC" becomes two characters
TESSARIN_API String XMLEncode(const wchar_t* text);  // leaves out control characters, and all beyond ASCII
TESSARIN_API String DecodeBase64(const wchar_t* text);
TESSARIN_API String Unquote(const wchar_t* text);

// A path between the texts that GDAL wants before and behind it, so that it can be completed or replaced alone.
class TESSARIN_API sVSIAffixPath {
public:
    explicit sVSIAffixPath(const wchar_t* text);
    sVSIAffixPath(const wchar_t* prefix, const wchar_t* path, const wchar_t* suffix);
    sVSIAffixPath(const sVSIAffixPath& other);
    sVSIAffixPath& operator=(const sVSIAffixPath& other) = default;
    operator const wchar_t*();  // "prefix|path|suffix" or the path alone; good until the next conversion
    String expand(const wchar_t* base) const;

    String prefix, path, suffix;
private:
    BString text;
};

}

}
