/*
 * Decides what kind of dataset a path is, going from cheap evidence to expensive. IsRasterFile
 * judges a file mainly by its extension and a folder by the names in it, which RasterFolder
 * collects one by one and then weighs. IsRasterDataset starts with IsRasterFile and goes on to
 * sensor products, scientific files and the format catalogue when that says no. The other
 * functions are narrower tests of an extension, a folder, a text or a key property. They keep no
 * state between calls, but several repeat the same file names and extensions, which must be
 * changed together.
 */
#include "paths/DatasetKinds.h"
#include <cstring>
#include "frame/RasterFormats.h"
#include "paths/CloudFiles.h"
#include "paths/CloudRecognition.h"
#include "paths/FileSearch.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "paths/ScientificFiles.h"

inline namespace tessarin {

namespace {

// Extensions with their dot, compared without regard to case. ".OVR" must stay last:
// IsKnownRasterFormat drops the last element so that .ovr files can still reach the catalogue,
// while IsSidecarFile uses the whole list.
constexpr const wchar_t* sidecars[]{L".TMP", L".RRD", L".AUX", L".HDR", L".CLR",  L".PRJ",  L".STX",  L".IGW", L".TFW",
                                    L".WLD", L".BPW", L".BQW", L".BLW", L".BILW", L".BIPW", L".BSQW", L".R1",  L".R2",
                                    L".R3",  L".R4",  L".R5",  L".SHP", L".SHX",  L".SBX",  L".SBN",  L".DBF", L".OVR"};

bool isOneOf(const wchar_t* text, std::span<const wchar_t* const> names) {
    for (const wchar_t* name : names)
        if (CompareNoCase(text, name) == 0) return true;
    return false;
}

bool containsFile(const wchar_t* folder, const wchar_t* name) { return !FindFileNoCase(AppendFile(folder, name)).IsEmpty(); }
bool isFolder(const String& path) { return FileSystemPath(path).IsDirectory(); }

String folderName(const wchar_t* path) {
    String text(path);
    // With the slash left on, the last component would be empty; without it, "/data/TSX1_SAR_01/"
    // gives "TSX1_SAR_01".
    RemoveTrailingSlash(text);
    return ParseFile(text);
}

bool isRadarFolder(const String& name) { return name.BeginsWithNoCase(L"TSX1_SAR") || name.BeginsWithNoCase(L"TDX1_SAR"); }

// Files that make a folder a sensor product.
StringArray productFiles(const wchar_t* path) {
    StringArray names{L"METADATA.DIM", L"PRODUCT.XML"};
    // A radar folder names its main file after itself, so "TSX1_SAR_01" adds "TSX1_SAR_01.XML" as
    // a third name. Callers must compare without regard to case, as these names are in capitals.
    if (const String name = folderName(path); isRadarFolder(name)) names.push_back(name + L".XML");
    return names;
}

// One bit for each kind of evidence, so that RasterFolder can gather them in any order with "or"
// and test several at once. A new value needs a bit of its own.
enum Marker : uint32_t {
    layers = 1,
    confJson = 2,
    confCdi = 4,
    confXml = 8,
    rootJson = 16,
    itemInfo = 32,
    proof = 64  // sufficient alone
};

constexpr std::pair<const wchar_t*, Marker> markers[]{{L"_alllayers", layers}, {L"conf.json", confJson}, {L"conf.cdi", confCdi},
                                                      {L"conf.xml", confXml},  {L"root.json", rootJson}, {L"iteminfo.json", itemInfo},
                                                      {L"hdr.ywk", proof},     {L"stk.ywk", proof}};
}

// The product names depend on the folder's own name, which addEntry never sees, so they are worked
// out here once.
RasterFolder::RasterFolder(const wchar_t* path) : products(productFiles(path)) {}

void RasterFolder::addEntry(const wchar_t* name, bool isFolder) {
    // The names in markers must be in lower case, because their first character is compared with
    // this one directly. Product names are in capitals and are lowered before the comparison.
    const wchar_t start = LowerCase(*name);  // excludes nearly every name
    // "_alllayers" counts only as a folder; a file of that name leaves the bit unset. The other
    // names count for files and folders alike.
    for (const auto& [marker, meaning] : markers)
        if (*marker == start && (meaning != layers || isFolder) && CompareNoCase(name, marker) == 0) found |= meaning;
    for (const String& product : products)
        if (LowerCase(product[0]) == start && product.CompareNoCase(name) == 0) found |= proof;
}

bool RasterFolder::isRaster() const {
    // True only if all bits of the mask are set, so a mask of two bits means that both files are
    // needed.
    const auto has = [this](uint32_t mask) { return (found & mask) == mask; };
    // With "_alllayers", only the conf files count: found = 1 + 4 + 8 = 13 lacks confJson but has
    // confCdi and confXml, so it is a raster. Without it, root.json and iteminfo.json are both
    // needed (16 + 32 = 48). A folder with 1 + 48 = 49 is not a raster.
    return has(proof) || (has(layers) ? has(confJson) || has(confCdi | confXml) : has(rootJson | itemInfo));
}

namespace {

bool IsDirTypeRaster(const wchar_t* path) {
    if (!path) return false;
    // Cloud folders are judged without listing them here.
    if (RasterUtil::IsCloudStorage(path)) return RasterUtil::IsCloudVRK(path, true);
    // Lists the folder once and lets RasterFolder match each name, instead of searching the folder
    // again for each possible file. A folder without entries gives false.
    RasterFolder folder(path);
    DirectoryCursor cursor;
    cursor.Open(path);
    while (cursor.Next())
        if (!cursor.IsDots() && !cursor.IsHidden()) folder.addEntry(cursor.GetName(), cursor.IsDirectory());
    return folder.isRaster();
}

// Asks the format catalogue, which must recognise the path and also agree on whether it is a
// folder. Any failed call on the way means no.
bool IsKnownRasterFormat(const wchar_t* path, bool folder) {
    const auto catalogue = createObject<IRasterFormatRegistration>(CLSID_RasterFormatCatalogue);
    const FileSystemPath file(path);
    const String extension = file.GetExtension(), name = file.GetFile();
    if (!catalogue || isOneOf(extension, std::span(sidecars).first(std::size(sidecars) - 1))) return false;  // all but the last, ".OVR"
    if (extension.CompareNoCase(L".XML") == 0 && !name.BeginsWithNoCase(L"product") && !name.BeginsWithNoCase(L"TSX1_SAR")) return false;
    ComPtr<IRasterFormat> format;
    VARIANT_BOOL isRecognised = VARIANT_FALSE, isFolderFormat = VARIANT_FALSE;
    BString title;
    // VARIANT_TRUE is -1, so the flag is first turned into a bool; compared directly, it would not
    // equal a true folder argument.
    return SUCCEEDED(catalogue->FindFormat(BString(path), &format)) && format && SUCCEEDED(format->get_IsRecognised(&isRecognised))
           && isRecognised && SUCCEEDED(format->get_IsFolder(&isFolderFormat)) && (isFolderFormat != VARIANT_FALSE) == folder
           && SUCCEEDED(format->get_Title(&title)) && CompareTitles(title);
}

bool dataTypeIs(IUnknown* object, const wchar_t* type) {
    const auto properties = query<IRasterKeyProperties>(object);
    Variant value;
    // Only S_OK counts as an answer, and the type is checked before the text is taken from the
    // variant, since the property may hold another type or be empty.
    return properties && properties->GetProperty(L"DataType"_bstr, &value) == S_OK && value.vt == VT_BSTR
           && value.Text().CompareNoCase(type) == 0;
}

bool endsIn(const wchar_t* path, std::initializer_list<const wchar_t*> suffixes) {  // after at least one more character
    const size_t length = std::wcslen(path);
    for (const wchar_t* suffix : suffixes)
        if (const size_t size = std::wcslen(suffix); length > size && CompareNoCase(path + length - size, suffix) == 0) return true;
    return false;
}

// Whether the path has the extension of an active format. This alone decides nearly every path.
bool hasRasterExtension(const wchar_t* path) {
    const size_t length = std::wcslen(path);
    // Room for seven characters and the terminating zero, which the initialisation provides. The
    // loop goes back at most eight characters, including the dot, so the copy cannot overrun it.
    wchar_t extension[8]{};
    // i is the distance from the end. For "a.TIFF" the dot is found at i = 5, four characters are
    // copied as "tiff", and CheckExt gets the length 4. The last dot decides; without one in the
    // last eight characters the answer is no.
    for (size_t i = 1; i <= std::min<size_t>(length, 8); ++i) {
        if (path[length - i] != L'.') continue;
        for (size_t k = 0; k + 1 < i; ++k) extension[k] = LowerCase(path[length - i + 1 + k]);
        return CheckExt(extension, int32_t(i - 1)) && ValidateExtension(path, extension);
    }
    return false;
}

}

bool IsRasterFile(const wchar_t* path, uint32_t attributes) {
    if (!path || !*path) return false;
    if (attributes == 0) {
        attributes = GetFileAttributesW(path);
        // INVALID_FILE_ATTRIBUTES has all bits set, so the path would be rejected below as hidden.
        // With 0, it is treated as a file and can still be accepted by its extension, even if it
        // does not exist.
        if (attributes == INVALID_FILE_ATTRIBUTES) attributes = 0;
    }
    if (attributes & (attributeHidden | attributeTemporary | attributeOffline)) return false;
    const bool isDirectory = attributes & attributeFolder;
    if (isDirectory ? IsDirTypeRaster(path) : RasterUtil::IsZarr(path) || hasRasterExtension(path)) {
        // An .flt file is a raster only together with its header: "dem.flt" needs "dem.hdr" next
        // to it.
        if (isDirectory || !endsIn(path, {L".flt"})) return true;
        FileSystemPath header(path);
        header.SetExtension(L"hdr");
        return RasterUtil::FileExistsHelper(header);
    }
    // The catalogue is consulted here only while extension checking is off. IsRasterDataset asks
    // it for files in either case.
    return !IsExtCheckingEnabled() && IsKnownRasterFormat(path, isDirectory);
}

bool IsRasterDataset(const wchar_t* path, uint32_t attributes) {
    if (attributes == 0) attributes = GetFileAttributesW(path);
    if (IsRasterFile(path, attributes == INVALID_FILE_ATTRIBUTES ? 0 : attributes)) return true;
    // Folders have had their full test in IsRasterFile. Attributes that could not be read have all
    // bits set and end here too, which also stops a null path passed with attributes 0.
    if (attributes & attributeFolder) return false;
    return IsSensorDataset(path, VARIANT_TRUE, VARIANT_TRUE) || RasterUtil::IsScientificRasterDataset(path)
           || IsKnownRasterFormat(path, false);
}

// Rejects files that share an extension with a raster format but are something else. An extension
// without a rule here is accepted, so call this after CheckExt, as hasRasterExtension does.
bool ValidateExtension(const wchar_t* path, const wchar_t* extension) {
    // "n45_hpn.fst" is accepted and "n45.fst" is not; the suffix alone, with nothing before it, is
    // not enough either.
    if (CompareNoCase(extension, L"FST") == 0) return endsIn(path, {L"_HPN.FST", L"_HRF.FST", L"_HTM.FST"});
    if (CompareNoCase(extension, L"NC") == 0) return false;
    if (CompareNoCase(extension, L"DDF") == 0) return endsIn(path, {L"CATD.DDF"});
    static constexpr const wchar_t* shared[]{L"ASC", L"DAT", L"OVR", L"Map", L"TLB", L"CPG"};  // also of files that are not rasters
    if (!isOneOf(extension, shared)) return true;
    const auto gdal = createObject<IGdalIdentification>(CLSID_GdalIdentification);
    // Without the identification object the extension has to be enough, so the file is accepted.
    // Once the object exists, a file that it cannot identify is rejected.
    if (!gdal) return true;
    BString driver;
    if (gdal->Identify(BString(path), &driver) != S_OK) return false;
    return !(CompareNoCase(extension, L"OVR") == 0 && CompareNoCase(driver, L"GTiff") == 0);  // the overviews of another raster
}

// Looks up two names, or three for a radar folder, instead of listing the folder. Unlike
// IsDirTypeRaster, it does not notice grids or tile caches.
bool IsDirTypeRasterFast(const wchar_t* path) {
    if (!path) return false;
    for (const String& name : productFiles(path))
        if (containsFile(path, name)) return true;
    return false;
}

bool IsNORVCacheDataset(const wchar_t* path) {
    if (!path) return false;
    if (RasterUtil::IsCloudStorage(path)) return RasterUtil::IsCloudVRK(path, true);
    // Applies the tile cache rules of RasterFolder::isRaster by looking up single names. Change
    // both together, or a folder may be a cache here and no raster there.
    const bool hasLayers = isFolder(AppendFile(path, L"_alllayers"));
    if (hasLayers) return containsFile(path, L"conf.json") || (containsFile(path, L"conf.cdi") && containsFile(path, L"conf.xml"));
    return containsFile(path, L"root.json") && containsFile(path, L"iteminfo.json");
}

bool IsNORVZMB(const wchar_t* path) {
    const String extension = FileSystemPath(path).GetExtension();
    return extension.CompareNoCase(L".zmb") == 0 || extension.CompareNoCase(L".zmbx") == 0;
}

bool IsNorvGrid(const wchar_t* path) { return path && (containsFile(path, L"hdr.ywk") || containsFile(path, L"stk.ywk")); }

bool IsWorkspace(const wchar_t* path) {
    if (IsDatasetURL(path)) return true;
    if (!path || !isFolder(String(path))) return false;
    DirectoryCursor cursor;
    cursor.Open(path);
    // Stops at the first raster. Subfolders are not searched, but one that is a raster itself,
    // such as a tile cache, counts.
    while (cursor.Next())
        if (!cursor.IsDots() && !cursor.IsHidden() && IsRasterFile(cursor.GetPathName(), 0)) return true;
    return false;
}

bool IsMosaicDataset(const wchar_t* path) { return FileSystemPath(path).GetExtension().CompareNoCase(L".wvm") == 0; }

bool CanBuildSensorProduct(const wchar_t* path) {
    static constexpr const wchar_t* extensions[]{L".ntf", L".nitf", L".r0", L".l1g"};
    return RasterUtil::IsInternalSensorProductExtensionFast(path) || isOneOf(FileSystemPath(path).GetExtension(), extensions);
}

// With a known extension, the answer is true without a search and products is not written. A
// caller that needs the products must therefore not rely on the return value alone.
bool IsSensorDataset(const wchar_t* path, VARIANT_BOOL activeTemplatesOnly, VARIANT_BOOL metadataFilesOnly, IArray** products) {
    if (RasterUtil::IsInternalSensorProductExtensionFast(path)) return true;
    const auto finder = createObject<ISensorProductFinder>(CLSID_SensorProductFinder);
    const auto options = createObject<ISensorProductFinderOptions>(CLSID_SensorProductFinderOptions);
    if (!finder || !options) return false;
    options->put_Input(Variant(path));
    options->put_ActiveTemplatesOnly(activeTemplatesOnly);
    options->put_MetadataFilesOnly(metadataFilesOnly);
    options->put_SkipUnreadable(VARIANT_TRUE);
    options->put_OpenImages(VARIANT_FALSE);
    return finder->FindProducts(options.get(), products) == S_OK;
}

bool IsSTACItemJSON(const wchar_t* text) {
    // A cheap test that spares texts such as paths and URLs the parser. Spaces before the brace
    // are allowed.
    if (String(text).TrimLeft()[0] != L'{') return false;
    const auto json = createObject<IJSONObject>(CLSID_JSONObject);
    BString version;
    VARIANT_BOOL found = VARIANT_FALSE;
    // Only the presence of "stac_version" is tested; its value does not matter.
    return json && SUCCEEDED(json->Parse(BString(text))) && SUCCEEDED(json->GetString(L"stac_version"_bstr, &version, &found)) && found;
}

// Percent signs must come in pairs: "%a%/%b%" has four and passes, "50%" has one and does not.
// Null and empty texts have none and give false.
bool ContainsModelVariable(const wchar_t* text) {
    int count = 0;
    for (; text && *text; ++text) count += *text == L'%';
    return count > 0 && count % 2 == 0;
}

bool IsCubeProjection(ISpatialReference* reference) {
    BString name;
    // The projected interface is asked for first, so a geographic reference fails whatever its
    // name is.
    return query<IProjectedCoordinateSystem>(reference) && SUCCEEDED(reference->get_Name(&name)) && CompareNoCase(name, L"World_Cube") == 0;
}

namespace RasterUtil {

String GetInternalSensorProductExtensions() { return L"sup|rpdef"; }

// Compares with the list at run time. The list has no dots, so the extension is taken without its
// dot.
bool IsInternalSensorProductExtension(const wchar_t* path) {
    const String extension = FileSystemPath(path).GetExtension(false);
    if (extension.IsEmpty()) return false;
    for (const String& productExtension : DelimitedList(GetInternalSensorProductExtensions(), L"|", true))
        if (productExtension.CompareNoCase(extension) == 0) return true;
    return false;
}

// Has the same extensions as GetInternalSensorProductExtensions written out, which saves splitting
// the list. Add a new one in both places.
bool IsInternalSensorProductExtensionFast(const wchar_t* path) {
    const String extension = FileSystemPath(path).GetExtension();
    return extension.CompareNoCase(L".sup") == 0 || extension.CompareNoCase(L".rpdef") == 0;
}

bool IsSidecarFile(const wchar_t* path) {
    if (!path) return false;
    String name = ParseFile(path);
    // Cuts off the name of an NTFS stream before the dot is sought, as that name may contain a
    // dot: "scene.aux:a.b" becomes "scene.aux".
    if (const int32_t stream = name.Find(L':'); stream >= 0) name = name.Left(stream);
    const int32_t dot = name.ReverseFind(L'.');
    // A dot at position 0 does not count, so a file named just ".aux" belongs to no raster.
    return dot > 0 && isOneOf(name.Mid(dot), sidecars);
}

bool IsElevation(IRaster* raster) { return dataTypeIs(raster, L"Elevation"); }
bool IsTrajectoryDataset(IUnknown* object) { return dataTypeIs(object, L"Trajectory"); }

// Writes the value that IsElevation looks for, so the two must use the same key and text.
HRESULT AsElevation(IRaster* raster) {
    const auto properties = query<IRasterKeyProperties>(raster);
    return properties ? properties->SetProperty(L"DataType"_bstr, Variant(L"Elevation")) : E_INVALIDARG;
}

}

}
