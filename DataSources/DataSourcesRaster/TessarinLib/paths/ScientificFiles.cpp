#include "paths/ScientificFiles.h"
#include <algorithm>
#include <boost/regex.hpp>
#include <cstring>
#include "functions/Values.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

namespace {

String lastExtension(const String& name) {  // ".hdf" alone has none; a colon is followed by a stream of the file
    const int32_t colon = name.Find(L':');
    const String file = colon < 0 ? name : name.Left(colon);
    const int32_t dot = file.ReverseFind(L'.');
    return dot > 0 && file != L".." ? file.Mid(dot).MakeLower() : String(L"");
}

bool isKnownExtension(const String& extension) {
    for (const wchar_t* candidate :
         {L".hdf", L".hdf5", L".h5", L".he5", L".hdf4", L".h4", L".he4", L".grib", L".grb", L".grib2", L".grb2", L".bin", L".dat"})
        if (extension == candidate) return true;
    return false;
}

template <class T> T at(const std::string& bytes, size_t offset) {
    T value;
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

bool isGridHeader(const std::string& header) {
    static const boost::regex start("^!.*@GRID", boost::regex::perl | boost::regex::no_mod_m | boost::regex::no_escape_in_lists),
        line("^(?!!)@.*GRID");
    if (boost::regex_search(header, start, boost::match_single_line)) return true;
    boost::smatch match;
    if (!boost::regex_search(header, match, line)) return false;
    for (const String& field : DelimitedList(String816(match.str()), L",", true))
        if (field.CompareNoCase(L"GRID") == 0) return true;
    return false;
}

// Other formats use ".dat" as well; their first bytes identify them.
bool isOtherData(const wchar_t* path) {
    std::string bytes(1024, '\0');
    File file(path);
    const size_t count = file.Open(1, 1, 0, 0, 0) ? size_t(file.Read(bytes.data(), 1024)) : 0;
    const std::string header(bytes.c_str());
    static const boost::regex recordLength("^RECORD LENGTH IN BYTES.*(COMPRESSED|JPL AIRCRAFT)");
    if (isGridHeader(header) || boost::regex_search(header, recordLength)) return true;
    if (count >= 256 && at<int32_t>(bytes, 0) == 1024 && at<int32_t>(bytes, 28) == 4322) return true;  // DIPEx
    constexpr std::string_view dateLabel = "ACQUISITION DATE =";  // of the FAST format
    if (count == 1024 && (bytes.compare(52, dateLabel.size(), dateLabel) == 0 || bytes.compare(36, dateLabel.size(), dateLabel) == 0))
        return true;
    if (count >= 640 && at<int16_t>(bytes, 0) == 27 && at<int16_t>(bytes, 12) == 26 && at<int16_t>(bytes, 24) >= 1
        && at<int16_t>(bytes, 24) <= 34)
        return true;
    constexpr std::string_view grib = "grib";
    return std::search(bytes.begin(), bytes.end(), grib.begin(), grib.end(), [](char a, char b) { return (a | 0x20) == b; }) != bytes.end();
}

template <class Visit> bool anyScientificType(Visit&& visit) {
    const auto catalogue = createObject<IScientificRasterTypes>(CLSID_ScientificRasterTypes);
    ComPtr<IArray> types;
    int32_t count = 0;
    if (!catalogue || FAILED(catalogue->get_Types(&types)) || !types || FAILED(types->get_Count(&count))) return false;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        types->get_Element(i, &element);
        const auto type = query<IScientificRasterType>(element);
        if (type && visit(type.get())) return true;
    }
    return false;
}

bool storedTypeName(IMemoryBlobStream* blob, BSTR* name) {
    const auto bytes = query<IBlobBytes>(blob);
    Variant packedBytes, value;
    ComPtr<IMemoryBlobStream> stream;
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IPropertySet> properties;
    if (!bytes || FAILED(bytes->Export(&packedBytes)) || FAILED(UncompressBuffer(packedBytes, nullptr, &stream))
        || FAILED(stream->Seek(0, 0, nullptr)) || FAILED(LoadObject(static_cast<IStream*>(stream.get()), info)) || !info
        || FAILED(info->get_GlobalProperties(&properties)) || !properties || properties->GetProperty(L"RasterType"_bstr, &value) != S_OK
        || value.IsEmpty() || FAILED(ChangeVariantType(&value, &value, 0, VT_BSTR)) || value.Text().IsEmpty())
        return false;
    *name = value.Text().ToBSTR();
    return true;
}

}

bool IsNDPath(const wchar_t* path) {
    return RasterUtil::IsNetCDF(path) || RasterUtil::IsZarr(path)
           || (IsDatasetURL(path) && !isKnownExtension(lastExtension(ParseFile(path))));
}
bool IsGDALMultidimensionalPath(const wchar_t* path) {
    return RasterUtil::IsNetCDF(path) || RasterUtil::IsZarr(path) || isKnownExtension(lastExtension(ParseFile(path)));
}

namespace RasterUtil {

bool IsZarr(const wchar_t* path, String* store) {
    if (store) *store = L"";
    if (!path || !*path) return false;
    const size_t length = std::wcslen(path);
    size_t start = length;  // most paths are decided here, without allocating a string
    while (start > 0 && path[start - 1] != L'/' && path[start - 1] != L'\\') --start;
    const wchar_t* const name = path + start;
    const auto isZ = [](wchar_t character) { return character == L'z' || character == L'Z'; };
    if (std::none_of(name, path + length, isZ)) return false;
    if (lastExtension(name) == L".zarr") {
        if (store) *store = path;
        return true;
    }
    for (const wchar_t* marker : {L".zarray", L".zgroup", L"zarr.json"})
        if (CompareNoCase(name, marker) == 0) {
            if (store) *store = String(path).Left(int32_t(start)).TrimRight(L"/\\");
            return true;
        }
    return false;
}

bool IsNetCDF(const wchar_t* path) {
    if (FileSystemPath(path).GetExtension().CompareNoCase(L".nc") != 0) return false;
    const auto checker = createObject<INetCDFChecker>(CLSID_NetCDFChecker);
    return checker && checker->Check(BString(path)) == S_OK;
}

bool IsScientificRasterDatasetFast(const wchar_t* path) {
    if (IsZarr(path)) return true;
    const String text(path), extension = FileSystemPath(path).GetExtension();
    if (extension.IsEmpty() || (text.FindNoCase(L"ImageServer") > 0 && text.BeginsWithNoCase(L"http"))) return false;
    if (extension.CompareNoCase(L".dat") == 0) {
        FileSystemPath header(path);
        header.SetExtension(L"hdr");
        if (header.Exists() || isOtherData(path)) return false;
    }
    return anyScientificType([&](IScientificRasterType* type) {
        BString filter;
        return SUCCEEDED(type->get_FileFilter(&filter)) && String(filter).FindNoCase(extension) >= 0;
    });
}

bool IsScientificRasterDataset(const wchar_t* path, BSTR* rasterType) {
    if (rasterType) *rasterType = nullptr;
    if (!path || !*path) return false;
    const Variant location(path);
    ComPtr<IMemoryBlobStream> blob;
    const auto cache = createObject<IMultidimensionalInfoCache>(CLSID_MultidimensionalInfoCache);
    if (cache && cache->Lookup(location, &blob) == S_OK && blob && (!rasterType || storedTypeName(blob.get(), rasterType))) return true;
    return anyScientificType([&](IScientificRasterType* type) {
        VARIANT_BOOL reads = VARIANT_FALSE;
        if (type->IsDataSource(location, &reads) != S_OK || !reads) return false;
        if (rasterType) type->get_Name(rasterType);
        return true;
    });
}

}

}
