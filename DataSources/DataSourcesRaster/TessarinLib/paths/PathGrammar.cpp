/*
 * Takes dataset names apart by their text. The table subDatasetKinds says for each keyword where
 * the file, the image's own name and the variable stand, and Separators finds the colons that
 * divide the fields. IsDatasetURL judges a subdataset by the file that ExtractFileName finds in
 * it. Apart from ExtractCachePathFromMRF, the Extract and Get functions return the text unchanged
 * if it has no part to extract, so ordinary paths can be passed, too. The disk is consulted only
 * for connection files, in IsDatasetURL.
 */
#include "paths/PathGrammar.h"
#include <string_view>

inline namespace tessarin {

namespace {

using Text = std::wstring_view;

constexpr Text chains[]{L"/vsizip/", L"/vsitar/", L"/vsigzip/"};

// A view must not be made from a null pointer, so null becomes an empty text. The view owns
// nothing: the string behind it has to outlive it.
Text viewOf(const wchar_t* text) { return text ? Text(text) : Text(); }
bool contains(Text text, Text part) { return text.find(part) != text.npos; }
bool isSeparator(wchar_t c) { return c == L'/' || c == L'\\'; }
bool isLetter(wchar_t c) { return (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z'); }
bool isWordPart(wchar_t c) { return isLetter(c) || (c >= L'0' && c <= L'9') || c == L'_'; }

bool startsNoCase(Text text, Text start) {
    if (text.size() < start.size()) return false;
    for (size_t i = 0; i < start.size(); ++i)
        if (text[i] != start[i] && LowerCase(text[i]) != LowerCase(start[i])) return false;
    return true;
}

size_t findNoCase(Text text, Text part) {
    // The sum avoids a subtraction of unsigned sizes, which would wrap around if part is longer
    // than text.
    for (size_t i = 0; i + part.size() <= text.size(); ++i)
        if (startsNoCase(text.substr(i), part)) return i;
    return text.npos;
}

Text chainOf(Text text) {  // the prefix of an archive chain, or nothing
    for (const Text chain : chains)
        if (text.starts_with(chain)) return chain;
    return {};
}

// Removes one prefix only: "/vsizip//vsitar//a.tar" gives "/vsitar//a.tar". In "/vsizip/vsis3/b"
// the slash at index 7 belongs to both prefixes, so the result starts there. "/vsizip/data/a.zip"
// gives the relative path "data/a.zip".
String afterChain(Text text, Text chain) {
    const size_t slash = chain.size() - 1;  // "/vsizip//vsis3/..." and "/vsizip/vsis3/..." both hold "/vsis3/..."
    const Text inner = text.substr(slash + 1);
    if (!inner.starts_with(L'/') && text.substr(slash).starts_with(L"/vsi")) return String(std::wstring(text.substr(slash)));
    return String(std::wstring(inner));
}

// The kinds of images inside a file, by the keyword in their names. Stored paths rely on the differences between the columns.
enum class NameAt { None, AfterLastColon, AfterFirstColon };
// Fields are counted as splitUnquoted returns them: the keyword is the first, and empty ones are
// left out.
enum class VariableAt { None, LastField, ThirdField };
struct SubDatasetKind {
    Text start;  // the beginning of the subdataset's name
    Text file;  // precedes the file name; empty: the string contains no file name
    int fileAfter;  // the file name begins after this many colons
    Text name;  // precedes the subdataset's own name
    NameAt nameAt;
    VariableAt variableAt;
};
// The first matching row decides. As GetSubDatasetName looks for the keyword anywhere in the text,
// the order of the rows matters for texts that contain two of them.
constexpr SubDatasetKind subDatasetKinds[]{
    {L"HDF4_", L"HDF4_", 2, L"HDF4_", NameAt::AfterLastColon, VariableAt::LastField},
    {L"HDF5_", L"HDF5_", 2, L"HDF5_", NameAt::AfterLastColon, VariableAt::LastField},
    {L"HDF5:", L"HDF5:", 1, L"HDF5:", NameAt::AfterLastColon, VariableAt::ThirdField},
    {L"GPKG:", L"GPKG:", 1, L"GPKG:", NameAt::AfterLastColon, VariableAt::None},
    {L"JPEG:", L"JPEG:", 1, L"JPEG:", NameAt::AfterLastColon, VariableAt::None},
    {L"NETCDF:", L"NETCDF:", 1, L"NETCDF:", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"GRIB:", L"GRIB:", 1, L"GRIB", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"NITF_IM", L"NITF_IM", 2, L"NITF_IM", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"NITF_TOC_ENTRY", L"NITF_TOC_ENTRY", 2, L"NITF_TOC_ENTRY", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"GTIFF_DIR", L"GTIFF_DIR", 2, L"GTIFF_DIR", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"RADARSAT_2_CALIB:", L"RADARSAT_2_CALIB", 2, L"RADARSAT_2_CALIB", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"SENTINEL1_CALIB:", L"SENTINEL1_CALIB", 2, L"SENTINEL1_CALIB", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"RCM_CALIB:", L"RCM_CALIB", 2, L"RCM_CALIB", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"L1B_", L"L1B_", 1, L"L1B_", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"BAG:", L"BAG:", 1, L"BAG:", NameAt::AfterFirstColon, VariableAt::ThirdField},
    {L"OSDE_IM", L"", 0, L"", NameAt::None, VariableAt::None}};

// Colons between the fields of a subdataset name. Those inside quotes, of drives and of web addresses belong to the file.
class Separators {
public:
    Separators(Text text, size_t start) : text(text) {
        size_t scheme = text.npos;
        for (const Text address : {Text(L"HTTP://"), Text(L"HTTPS://"), Text(L"FTP://")})
            if (scheme == text.npos)
                if (const size_t at = findNoCase(text, address); at != text.npos) scheme = at + address.size() - 3;
        bool isQuoted = false;
        // Three colons are enough: a file name begins after the second at the latest, and the
        // third then ends it.
        for (size_t i = start; i < text.size() && count < 3; ++i) {
            if (text[i] == L'"') isQuoted = !isQuoted;
            else if (text[i] == L':' && !isQuoted && i != scheme && !isDrive(i)) positions[count++] = i;
        }
    }
    size_t positions[3]{};
    int count = 0;

private:
    // A drive is a letter, a colon and a single separator with more text behind it. The letter
    // must also begin the field or follow an archive prefix there. In GTIFF_DIR:2:C:/a.tif the
    // colons at 9 and 11 are counted, so the field starts at 12, and the colon at 13 belongs to
    // the drive. Relies on positions being filled from left to right.
    bool isDrive(size_t colon) const {
        if (colon == 0 || colon + 2 >= text.size() || !isLetter(text[colon - 1]) || !isSeparator(text[colon + 1])
            || isSeparator(text[colon + 2]))
            return false;
        const size_t field = count ? positions[count - 1] + 1 : 0;
        const Text chain = chainOf(text.substr(field));
        if (!chain.empty() && colon == field + chain.size() + 1) return true;
        return count ? colon == field + 1 : colon < 2 || !isWordPart(text[colon - 2]);  // the colon after "NETCDF" ends a word
    }
    Text text;
};

Text trimField(Text field) {
    constexpr Text padding = L" \"";
    const size_t first = field.find_first_not_of(padding);
    return first == field.npos ? Text() : field.substr(first, field.find_last_not_of(padding) - first + 1);
}

// The first occurrence of each tag counts, in exactly this case. In "<Source>a.tif</Source>" the
// tags are at 0 and 13, so the 5 characters from 8 on are returned. A missing tag, or a closing
// one that comes first, gives an empty text.
String between(Text text, Text opening, Text closing) {
    const size_t start = text.find(opening), end = text.find(closing);
    if (start == text.npos || end == text.npos || end < start + opening.size()) return String();
    return String(std::wstring(text.substr(start + opening.size(), end - start - opening.size())));
}

// Quotes only protect colons and stay in the items: NETCDF:"/a.nc":v gives NETCDF, "/a.nc" with
// its quotes, and v.
StringArray splitUnquoted(Text text) {
    StringArray items;
    std::wstring item;
    bool isQuoted = false;
    for (const wchar_t c : text) {
        if (c == L'"') isQuoted = !isQuoted;
        if (c == L':' && !isQuoted) {
            items.push_back(String(item).Trim());
            item.clear();
        } else item += c;
    }
    items.push_back(String(item).Trim());
    std::erase_if(items, [](const String& entry) { return entry.IsEmpty(); });
    return items;
}

}

// Without a colon, a name such as "L1B_scene.tif" is an ordinary file despite its keyword.
// Keywords count only at the start and in capitals.
bool IsSubDataset(const wchar_t* path) {
    const Text text = viewOf(path);
    const size_t colon = text.find(L':');
    if (colon == text.npos || colon < 3) return false;
    for (const SubDatasetKind& kind : subDatasetKinds)
        if (text.starts_with(kind.start)) return true;
    return false;
}

bool IsChainedDataset(const wchar_t* path) { return !chainOf(viewOf(path)).empty(); }

String ExtractFileName(const wchar_t* path) {
    const Text text = viewOf(path);
    if (const Text chain = chainOf(text); !chain.empty()) return afterChain(text, chain);
    const bool isPart = IsSubDataset(path);  // if so, only the keyword at the start applies: the file name may contain others
    for (const SubDatasetKind& kind : subDatasetKinds) {
        // Texts that are not subdataset names are searched for the keyword at any position, so a
        // name with something in front of it is still taken apart.
        const size_t start = kind.file.empty() || (isPart && !text.starts_with(kind.start)) ? text.npos : text.find(kind.file);
        if (start == text.npos) continue;
        const Separators separators(text, start);
        // Too few fields, or a file name of a single character, end the search, and the whole path
        // is returned. In NETCDF:"/a.nc":v the colons at 6 and 14 enclose the file, and trimField
        // removes its quotes.
        if (separators.count < kind.fileAfter) break;
        const size_t begin = separators.positions[kind.fileAfter - 1] + 1;
        const size_t end = separators.count > kind.fileAfter ? separators.positions[kind.fileAfter] : text.size();
        const Text file = trimField(text.substr(begin, end - begin));
        if (file.size() < 2) break;
        return String(std::wstring(file));
    }
    return text.empty() ? String(L"") : String(path);
}

bool IsDatasetURL(const wchar_t* path) {
    if (!path) return false;
    // This string must stay alive as long as text, which may refer to it.
    const String file = IsSubDataset(path) ? ExtractFileName(path) : String();
    const Text text = file.IsEmpty() ? Text(path) : Text(file);
    if (text.starts_with(L'<')) return true;
    for (const Text start : {Text(L"MEM:::ID"), Text(L"/vsi"), Text(L"GDAL:"), Text(L"GDAL_JSON:"), Text(L"ecwp://"), Text(L"jpip://"),
                             Text(L"jpips://"), Text(L"http://"), Text(L"https://"), Text(L"ywq://"), Text(L"/cloudStores/"),
                             Text(L"/enterpriseDatabases/")})
        if (startsNoCase(text, start)) return true;
    // The name may go on after the connection file: in "/c/s.wcs/dem" the extension is at 4, so
    // the first 8 characters, "/c/s.wcs", must be an existing file. This comes last because it
    // needs the disk.
    size_t connection = findNoCase(text, L".ywq");
    if (connection == text.npos) connection = findNoCase(text, L".wcs");
    return connection != text.npos && connection > 0 && FileExists(String(std::wstring(text.substr(0, connection + 4))));
}

bool IsSubDatasetURL(const wchar_t* path) { return IsSubDataset(path) && IsDatasetURL(ExtractFileName(path)); }

String GetSubDatasetName(const wchar_t* path) {
    const Text text = viewOf(path);
    for (const SubDatasetKind& kind : subDatasetKinds) {
        if (kind.nameAt == NameAt::None || !contains(text, kind.name)) continue;
        // Without a colon, rfind returns npos, and adding 1 wraps around to 0: the whole text is
        // returned.
        if (kind.nameAt == NameAt::AfterLastColon) return String(std::wstring(text.substr(text.rfind(L':') + 1)));
        const size_t first = text.find(L':') + 1;  // 0 without a colon: the whole text
        // If no second colon follows, the length is huge, and substr stops at the end of the text.
        return String(std::wstring(text.substr(first, first ? text.find(L':', first) - first : text.npos)));
    }
    return String(path);
}

String GetVariableName(const wchar_t* path) {
    // Needs a name of its own because text refers to its characters.
    const String trimmedPath = String(path).TrimLeft();
    const Text text = viewOf(trimmedPath);
    for (const SubDatasetKind& kind : subDatasetKinds) {
        if (kind.variableAt == VariableAt::None || !text.starts_with(kind.name)) continue;
        const StringArray items = splitUnquoted(text);
        if (kind.variableAt == VariableAt::LastField) {
            // The keyword itself is an item, so there is at least one, and the subtraction cannot
            // wrap around.
            const size_t last = items.size() - 1;
            // A last field that begins with "@" is not the variable; the one before it is:
            // HDF4_X:Y:/a.hdf:t:@2 gives "t".
            return items[last][0] == L'@' && last > 0 ? items[last - 1] : items[last];
        }
        return items.size() < 3 ? String(path) : items[2];
    }
    return String(path);
}

String ExtractSourceFromMRF(const wchar_t* text) {
    const String source = between(viewOf(text), L"<Source>", L"</Source>");
    return source.IsEmpty() ? String(text) : source;
}

String ExtractCachePathFromMRF(const wchar_t* text) { return between(viewOf(text), L"<DataFile>", L"</DataFile>"); }

namespace RasterUtil {

bool IsVRK(const wchar_t* format) { return startsNoCase(viewOf(format), L"CACHE") || (format && CompareNoCase(format, L"VRK") == 0); }

// A raster is judged by its dataset. If there is none, or its format cannot be read, the answer is
// false.
bool IsVRK(IUnknown* dataset) {
    ComPtr<IRasterDataset> source = query<IRasterDataset>(dataset);
    if (const auto raster = query<IRaster2>(dataset); raster && !source) raster->get_RasterDataset(&source);
    BString format;
    return source && SUCCEEDED(source->get_Format(&format)) && IsVRK(static_cast<const wchar_t*>(format));
}

// The tag must be the very first text, in upper or lower case; even a blank before it gives false.
bool IsMRFString(const wchar_t* text) { return startsNoCase(viewOf(text), L"<MRF_META>"); }

}

}
