/*
 * Cuts, joins, converts and encodes path strings. separatorOf decides afresh from the text which
 * separator a path uses, while lastSeparator and folderBefore do the cutting for SplitPath and its
 * callers. On these build the functions that break a raster path into workspace, dataset and band,
 * and those that make a path relative to a folder or absolute again. ReplaceString does the work
 * of both replace functions in RasterUtil. sVSIAffixPath keeps a path apart from its prefix and
 * suffix and joins them on demand.
 */
#include "paths/PathStrings.h"
#include <cwchar>

inline namespace tessarin {

namespace {

// One slash anywhere decides, so "a\b/c" counts as a slash path. Null and a path without a
// separator give the backslash.
wchar_t separatorOf(const wchar_t* path) { return path && std::wcschr(path, L'/') ? L'/' : L'\\'; }
bool endsIn(const String& text, wchar_t character) { return !text.IsEmpty() && text[text.Length() - 1] == character; }

// A search that finds nothing gives -1, so the larger result is the last separator of either sort,
// or -1 if there is none.
int32_t lastSeparator(const String& path) { return std::max(path.ReverseFind(L'\\'), path.ReverseFind(L'/')); }
String folderBefore(const String& path, int32_t separator) {  // that of "/a.tif" is "/"
    return separator < 0 ? String(L"") : path.Left(std::max(separator, 1));
}

// "x.jov/raster/band": the end of the workspace; -1 if the path contains none.
int32_t workspaceEnd(const String& path) {
    // An extension counts only with a separator after it, so "x.jov" alone gives -1. In
    // "x.jov/raster/band" the extension is found at 1 and is 4 long, so the result 5 is the index
    // of the separator behind it. The first matching kind decides, not the leftmost match.
    for (const workspaces::WorkspaceKind& kind : workspaces::kinds())
        for (const wchar_t* separator : {L"\\", L"/"})
            if (const int32_t at = kind.splitsPaths ? path.FindNoCase(String(kind.extension) + separator) : -1; at >= 0)
                return at + String(kind.extension).Length();
    return -1;
}

}

HRESULT FindTrailingSlash(const wchar_t* path, wchar_t* separator) {
    if (separator) *separator = separatorOf(path);
    return S_OK;
}

HRESULT CheckTrailingSlash(String& path, wchar_t* separator) {
    const wchar_t slash = separatorOf(path);
    if (!endsIn(path, slash)) path += slash;
    if (separator) *separator = slash;
    return S_OK;
}

HRESULT CheckLeadingSlash(String& path, wchar_t* separator) {
    const wchar_t slash = separatorOf(path);
    if (path[0] != slash) path = path.Mid(1);
    if (separator) *separator = slash;
    return S_OK;
}

HRESULT RemoveTrailingSlash(String& path) {
    // A one-character string, since TrimRight takes the characters to trim in this form.
    const wchar_t slash[]{separatorOf(path), 0};
    path.TrimRight(slash);
    return S_OK;
}

HRESULT SplitPath(const wchar_t* path, String& folder, String& name) {
    const String text(path);
    const int32_t cut = lastSeparator(text);
    folder = folderBefore(text, cut);
    name = text.IsEmpty() ? String(L"") : text.Mid(cut + 1);
    return text.IsEmpty() ? E_INVALIDARG : S_OK;
}

String GetFolderPath(const wchar_t* path) {
    const String text(path);
    int32_t cut = text.ReverseFind(L'\\');
    // A backslash takes precedence even if a slash follows it: "a\b/c" gives "a" here, whereas
    // SplitPath gives "a\b".
    if (cut < 0) cut = text.ReverseFind(L'/');
    return folderBefore(text, cut);
}

String AppendFile(const wchar_t* folder, const wchar_t* file) {
    String path(folder);
    CheckTrailingSlash(path, nullptr);
    return path += file;
}

String ParseFile(const wchar_t* path) {
    String text(path);
    // Otherwise a path that ends in its separator would have an empty last component;
    // "/data/x.jov/" gives "x.jov".
    RemoveTrailingSlash(text);
    return text.Mid(lastSeparator(text) + 1);
}

String EnescapePath(const wchar_t* path) {
    String text(path);
    // Each pass removes one "@" and searches again from the start. The text gets shorter every
    // time, so the loop ends.
    for (;;) {
        int32_t at = text.Find(L"\\@n");
        if (at < 0) at = text.Find(L"\\@t");
        if (at < 0) return text;
        text.Remove(at + 1, 1);
    }
}

String GetSecurePath(const wchar_t* path) {
    String folder, name, parent, last;
    // The second split takes the folder apart: "/data/x/a.tif" gives ".\x\a.tif". A path without a
    // named folder, such as "a.tif" or "/a.tif", gives an empty string.
    if (FAILED(SplitPath(path, folder, name)) || FAILED(SplitPath(folder, parent, last)) || last.IsEmpty()) return String(L"");
    return L".\\" + last + L"\\" + name;
}

// Moves the text character by character into result and looks for the search string at the end of
// result each time. If "ab" is replaced by nothing, "aabb" has become "a" after three characters;
// the last "b" then completes another "ab", and the result is empty.
String ReplaceString(String text, String search, String replacement, int16_t ignoreCase) {
    if (search.IsEmpty()) return text;
    const auto find = [&](const String& where, int32_t start) {
        return ignoreCase ? where.FindNoCase(search, start) : where.Find(search, start);
    };
    const auto fold = [&](wchar_t c) { return ignoreCase ? LowerCase(c) : c; };
    // The views point into the parameters, which must therefore stay unchanged until the end.
    const std::wstring_view source(text, size_t(text.Length())), pattern(search, size_t(search.Length())),
        insertion(replacement, size_t(replacement.Length()));
    // A replacement may form the search string again together with what precedes it, and is then replaced again. This is not done if it
    // might never end: if the text grows, or if every replacement contains the search string.
    const bool isFinal = insertion.size() > pattern.size() || find(replacement, 0) >= 0;
    std::wstring result, pending;
    size_t start = 0;  // everything before it is final
    result.reserve(source.size());
    // Characters in pending go before the rest of the source, because they replace text that stood
    // in front of it.
    for (size_t next = 0; next < source.size() || !pending.empty();) {
        if (pending.empty()) result += source[next++];
        else {
            result += pending.back();
            pending.pop_back();
        }
        // The length is tested first; this keeps the backward comparison from reaching into the
        // final part or beyond the beginning of result.
        if (result.size() < start + pattern.size()
            || !std::equal(pattern.rbegin(), pattern.rend(), result.rbegin(), [&](wchar_t a, wchar_t b) { return fold(a) == fold(b); }))
            continue;
        result.resize(result.size() - pattern.size());
        if (isFinal) {
            result += insertion;
            start = result.size();
        } else pending.append(insertion.rbegin(), insertion.rend());
    }
    return String(result);
}

namespace RasterUtil {

String __String_Replace(String text, String search, String replacement, int16_t ignoreCase) {
    return ReplaceString(text, search, replacement, ignoreCase);
}

HRESULT __BSTR_Replace(const wchar_t* text, const wchar_t* search, const wchar_t* replacement, BSTR* result) {
    if (!text || !search || !replacement) return E_INVALIDARG;
    if (!result) return E_POINTER;
    *result = ReplaceString(text, search, replacement, -1).ToBSTR();
    return S_OK;
}

HRESULT ParseRasterDatasetPath(const wchar_t* path, BSTR* workspace, BSTR* dataset, BSTR* band) {
    if (!path || !*path) return E_INVALIDARG;
    if (!workspace || !dataset || !band) return E_POINTER;
    const String text(path);
    String folder, name, bandName(L"");
    if (const int32_t end = workspaceEnd(text); end >= 0) {
        folder = text.Left(end);
        // end is the index of the separator, which belongs to neither part. Once the dataset name
        // is cut off, the band keeps all that follows, including further separators.
        name = text.Mid(end + 1);
        int32_t cut = name.Find(L'\\');
        if (cut < 0) cut = name.Find(L'/');
        if (cut >= 0) {
            bandName = name.Mid(cut + 1);
            name = name.Left(cut);
        }
    } else {
        String parent, item;
        SplitPath(text, folder, name);
        SplitPath(folder, parent, item);
        // In a ".gpkg" the last part is the dataset itself. It must not be taken for a band,
        // though no file has that path.
        const bool isLayer = FileSystemPath(folder).GetExtension().CompareNoCase(L".gpkg") == 0;
        if (!isLayer && !FileExists(text) && !item.IsEmpty()) {  // if there is no such file, the name is a band of the item above it
            bandName = name;
            folder = parent;
            name = item;
        }
    }
    *workspace = folder.ToBSTR();
    *dataset = name.ToBSTR();
    *band = bandName.ToBSTR();
    return S_OK;
}

// Drops the folders that both paths share, goes up once for each remaining folder of the base and
// then down again. "C:\data\x\a.tif" with the base "C:\data\y" shares "C:" and "data" and gives
// "..\x\a.tif".
String GetRelativePath(const wchar_t* path, const wchar_t* base) {
    if (!path || !*path) return String(L"");
    if (PathIsUNCW(path) || !base || !*base || !PathIsSameRootW(path, base)) return String(path);
    const FileSystemPath file(path);
    const DelimitedList folders(file.GetPath(true), L"\\/", true), baseFolders(base, L"\\/", true);
    const bool hasDrive = path[1] == L':';  // drives are case-insensitive
    const auto isSame = [hasDrive](const String& a, const String& b) { return hasDrive ? a.CompareNoCase(b) == 0 : a == b; };
    int32_t depth = 0;
    while (depth < std::min(folders.Count(), baseFolders.Count()) && isSame(folders.Item(depth), baseFolders.Item(depth))) ++depth;
    if (depth == 0) return String(path);
    const wchar_t separator[]{separatorOf(path), 0};
    String relative(L"");
    for (int32_t i = depth; i < baseFolders.Count(); ++i) relative += String(L"..") + separator;
    for (int32_t i = depth; i < folders.Count(); ++i) relative += folders.Item(i) + separator;
    return relative + file.GetFile();
}

String GetAbsolutePath(const wchar_t* path, const wchar_t* base) {
    if (!path) return String(L"");
    const FileSystemPath relative(path);
    const String directory = relative.GetDirectoryOnly();
    if (!PathIsRelativeW(path) || directory[0] == L'\\' || directory[0] == L'/') return String(path);
    FileSystemPath fullPath(base && *base ? String(base) : GetCurrentDirectoryW());
    fullPath.Append(relative);
    fullPath.Normalize();
    String canonical;
    // Resolves the "." and ".." parts; if this fails, the path is returned as given.
    return PathCanonicalizeW(canonical, fullPath) ? canonical : String(path);
}

String URLEncode(const wchar_t* text) { return UTF8Util::UrlEncodeValue(text); }

String URLDecode(const wchar_t* text) {
    if (!text || !*text) return String(L"");
    const DelimitedList items(text, L"%", false, true);
    String result(L"");
    for (int32_t i = 0; i < items.Count(); ++i) {
        const String& item = items.Item(i);
        int32_t code = 0;
        // The first item follows a "%" only if the text starts with one. In "a%20b" the second
        // item is "20b": the digits give 2 * 16 + 0 = 32, a space, and "b" is appended to it.
        if (i > 0 || *text == L'%')
            for (int32_t k = 0; k < 2; ++k) {
                // A missing digit is read as "x", which is not hexadecimal, so a sequence cut off
                // at the end is treated like an invalid one.
                const wchar_t c = LowerCase(item.Length() > k ? item[k] : L'x');
                const int32_t digit = c >= L'0' && c <= L'9' ? c - L'0' : c >= L'a' && c <= L'f' ? c - L'a' + 10 : -1;
                if (digit < 0) {
                    code = 0;
                    break;
                }
                code = code * 16 + digit;
            }
        // 0 marks an invalid code, so "%00" puts no null character into the result.
        if (code > 0) {
            result += wchar_t(code);
            result += item.Mid(2);
        } else result += item;
    }
    return result;
}

String XMLEncode(const wchar_t* text) {
    String result(L"");
    for (; text && *text; ++text) switch (*text) {
        case L'"': result += L"&quot;"; break;
        case L'&': result += L"&amp;"; break;
        case L'\'': result += L"&apos;"; break;
        case L'<': result += L"&lt;"; break;
        case L'>': result += L"&gt;"; break;
        default: if (*text >= 32 && *text <= 127) result += *text;
    }
    return result;
}

String DecodeBase64(const wchar_t* text) {
    const auto stream = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    if (!text || !*text || !stream || FAILED(StrmUtil::DecodeStreamFromBase64(text, stream.get()))) return String(text);
    void* data = nullptr;
    int32_t size = 0;
    stream->GetMemory(&data, &size);
    const std::string_view bytes(static_cast<const char*>(data), size_t(size));
    // The view points into the stream's memory, so the conversion has to happen while stream
    // exists. Without a null byte all bytes are taken.
    return String816(bytes.substr(0, bytes.find('\0')));
}

String Unquote(const wchar_t* text) {
    const String quoted(text);
    const int32_t length = quoted.Length();
    // Removes one pair of equal quotes. Two quotes with nothing between them have length 2 and
    // stay.
    if (length > 2 && (quoted[0] == L'"' || quoted[0] == L'\'') && quoted[length - 1] == quoted[0]) return quoted.Mid(1, length - 2);
    return text ? quoted : String(L"");
}

sVSIAffixPath::sVSIAffixPath(const wchar_t* affixedPath) : path(affixedPath) {
    // Without "|" the whole text is the path. "p|a|s" gives prefix "p", path "a" and suffix "s"; a
    // third "|" would stay in the suffix.
    const int32_t first = path.Find(L'|');
    if (first < 0) return;
    prefix = path.Left(first);
    path = path.Mid(first + 1);
    if (const int32_t second = path.Find(L'|'); second >= 0) {
        suffix = path.Mid(second + 1);
        path = path.Left(second);
    }
}

sVSIAffixPath::sVSIAffixPath(const wchar_t* prefix, const wchar_t* path, const wchar_t* suffix)
    : prefix(prefix), path(path), suffix(suffix) {}
sVSIAffixPath::sVSIAffixPath(const sVSIAffixPath& other) : prefix(other.prefix), path(other.path), suffix(other.suffix) {}

sVSIAffixPath::operator const wchar_t*() {
    // Without a prefix the suffix is dropped too. The member holds the buffer to which the
    // returned pointer leads.
    text = BString(prefix.IsEmpty() ? path : suffix.IsEmpty() ? prefix + L"|" + path : prefix + L"|" + path + L"|" + suffix);
    return text;
}

// Adds no separator, so base has to bring its own. An empty result means that there is no prefix.
String sVSIAffixPath::expand(const wchar_t* base) const { return prefix.IsEmpty() ? String(L"") : prefix + base + path + suffix; }

}

}
