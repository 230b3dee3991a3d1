/*
 * Builds and splits qualified table names, and classifies raster formats by name or path. For a
 * remote database, ConstructTableName splits off the qualifiers, has the bare table name decorated
 * and then puts the qualifiers back. The IsMapCacheDataset overloads form a chain from raster to
 * dataset to format string, and a step that fails makes the answer false. The functions share no
 * state, and a BSTR they hand out belongs to the caller.
 */
#include "util/TableNames.h"
#include "paths/TableSchema.h"

inline namespace tessarin {

// Only names in remote databases are split. Elsewhere the whole name, dots included, is passed on
// as the table.
HRESULT ConstructTableName(norvWorkspaceType type, const wchar_t* name, const wchar_t* suffix, BSTR* result) {
    if (!result) return E_POINTER;
    BString database, owner, table(name), tableName;
    if (type == norvWorkspaceRemoteDatabase) {
        // ParseTableName overwrites its outputs without freeing them, so the copy of the name has
        // to go first.
        table = BString();
        // S_FALSE is a success code, so the comparison must be with S_OK; RETURN_IF_FAILED would
        // let a name with too many parts through.
        if (ParseTableName(name, &database, &owner, &table) != S_OK) return E_INVALIDARG;
    }
    RETURN_IF_FAILED(ConstructTableName(static_cast<IWorkspace*>(nullptr), table, L"WVM", suffix, &tableName));
    if (type == norvWorkspaceRemoteDatabase) return QualifyTableName(database, owner, tableName, result);
    *result = tableName.Detach();
    return S_OK;
}

// Parts are assigned from the right, since the table comes last: "a.b" gives owner "a" and table
// "b", and leaves the database alone.
HRESULT ParseTableName(const wchar_t* name, BSTR* database, BSTR* owner, BSTR* table) {
    if (!database || !owner || !table) return E_POINTER;
    const DelimitedList parts(name, L".", true);
    const int32_t count = parts.Count();
    if (count < 1 || count > 3) return S_FALSE;
    *table = parts.Item(count - 1).ToBSTR();
    if (count > 1) *owner = parts.Item(count - 2).ToBSTR();
    if (count > 2) *database = parts.Item(0).ToBSTR();
    return S_OK;
}

// A null or empty qualifier is left out together with its dot, so database "db" without an owner
// gives "db.table".
HRESULT QualifyTableName(const wchar_t* database, const wchar_t* owner, const wchar_t* table, BSTR* result) {
    if (!result) return E_POINTER;
    String name;
    for (const wchar_t* qualifier : {database, owner})
        if (qualifier && *qualifier) name += String(qualifier) + L".";
    *result = (name + table).ToBSTR();
    return S_OK;
}

// Goes from the table through its workspace to the factory and compares the factory's class. Any
// failure on the way means false.
bool IsDBaseTable(ITable* table) {
    ComPtr<IWorkspace> workspace;
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IUID> identifier;
    GUID clsid{};
    const auto dataset = query<IDataset>(table);
    return dataset && SUCCEEDED(dataset->get_Workspace(&workspace)) && workspace && SUCCEEDED(workspace->get_WorkspaceFactory(&factory))
           && factory && SUCCEEDED(factory->get_ClassID(&identifier)) && identifier && SUCCEEDED(identifier->GetGuid(&clsid, 0))
           && clsid == CLSID_ShapefileWorkspaceFactory;
}

bool IsMapCacheDataset(const wchar_t* format) {  // caches of rendered tiles, not of data
    if (!String(format).BeginsWithNoCase(L"Cache/")) return false;
    // These are compared as a whole, not as prefixes, which is why LERC and LERC2D both need an
    // entry.
    for (const wchar_t* data : {L"Cache/RAW", L"Cache/LERC", L"Cache/LERC2D", L"Cache/JPEGPlus", L"Cache/JPEGPNG"})
        if (CompareNoCase(format, data) == 0) return false;
    return true;
}

bool IsMapCacheDataset(IRasterDataset* dataset) {
    if (!query<IMapCacheDataset>(dataset)) return false;
    int32_t count = 0;
    // A dataset that exposes its bands must have exactly one. One without a band collection is
    // judged by its format alone.
    if (const auto bands = query<IRasterBandCollection>(dataset); bands && (FAILED(bands->get_Count(&count)) || count != 1)) return false;
    BString format;
    return SUCCEEDED(dataset->get_Format(&format)) && IsMapCacheDataset(static_cast<const wchar_t*>(format));
}

bool IsMapCacheDataset(IRaster* raster) {
    ComPtr<IRasterDataset> dataset;
    const auto source = query<IRaster2>(raster);
    return source && SUCCEEDED(source->get_RasterDataset(&dataset)) && IsMapCacheDataset(dataset.get());
}

bool IsNonGDALFormat(const wchar_t* format) {
    if (!format || !*format) return false;
    for (const wchar_t* candidate : {L"IMAGINE Image", L"BMP", L"QVR", L"ZIREZ"})
        if (CompareText(format, candidate) == 0) return true;
    // GRID and CACHE are prefixes, so formats such as "Cache/LERC" match as well.
    const String name(format);
    return name.BeginsWithNoCase(L"GRID") || name.BeginsWithNoCase(L"CACHE") || name.CompareNoCase(L"VRK") == 0;
}

HRESULT DeriveRasterFormat(const wchar_t* path, BSTR* format) {
    if (!path) return E_INVALIDARG;
    if (!format) return E_POINTER;
    static constexpr std::pair<const wchar_t*, const wchar_t*> formats[]{{L"tif", L"TIFF"},  {L"img", L"IMAGINE Image"}, {L"bmp", L"BMP"},
                                                                         {L"gif", L"GIF"},   {L"png", L"PNG"},           {L"jpg", L"JPEG"},
                                                                         {L"jp2", L"JP2"},   {L"bil", L"BIL"},           {L"bsq", L"BSQ"},
                                                                         {L"bip", L"BIP"},   {L"dat", L"ENVI"},          {L"mrf", L"MRF"},
                                                                         {L"vrk", L"CACHE"}, {L"CACHE", L"CACHE"}};
    const FileSystemPath file(path);
    const String text(path), extension = file.GetExtension(false), folder = FileSystemPath(file.GetPath(false)).GetExtension();
    // The order decides. A URL is a cache even if it ends in ".tif", while "/cloudStores/a.tif" is
    // TIFF because extensions are tested before that prefix. The extension of the containing
    // folder counts only when nothing else matches, and GRID is what remains.
    const auto derive = [&]() -> const wchar_t* {
        if (text.BeginsWithNoCase(L"http://") || text.BeginsWithNoCase(L"https://")) return L"CACHE";
        for (const auto& [formatExtension, name] : formats)
            if (extension.CompareNoCase(formatExtension) == 0) return name;
        if (extension.BeginsWithNoCase(L"DT")) return L"DTED";
        if (extension.BeginsWithNoCase(L"TOC")) return L"RPFTOC";
        if (text.BeginsWithNoCase(L"/cloudStores/")) return L"CACHE";
        return folder.CompareNoCase(L".jov") == 0 ? L"ZIREZ" : folder.CompareNoCase(L".quv") == 0 ? L"QVR" : L"GRID";
    };
    *format = SysAllocString(derive());
    return S_OK;
}

}
