/*
 * Checks the functions that read meaning out of path texts: the file inside a dataset name, folder
 * and file parts, creation options, cloud and service addresses, and kinds of dataset. Most tests
 * are tables of inputs and expected results run through one loop, with the input printed on
 * failure. Many answers depend on the text alone, so the paths in those tables need not exist.
 * Where the disk does count, as for raster files, caches and connection files, the test creates
 * the files in a TemporaryFolder first.
 */
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/CloudConnections.h"
#include "paths/CloudRecognition.h"
#include "paths/Connections.h"
#include "paths/CreationOptions.h"
#include "paths/DatasetKinds.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "paths/ScientificFiles.h"

inline namespace tessarin {

using testing_support::TemporaryFolder;

TEST(PathGrammar, FileNamesInsideDatasetNames) {
    const struct { const wchar_t *path, *file; } cases[] = {
        {LR"(NETCDF:"C:\d\a.nc":temp)", LR"(C:\d\a.nc)"},
        {L"SENTINEL1_CALIB:UNCALIB:/data/S1.SAFE:IW_VH:AMPLITUDE", L"/data/S1.SAFE"},
        {LR"(HDF5:/vsizip/C:\x\a.zip/b.h5://grp/v)", LR"(/vsizip/C:\x\a.zip/b.h5)"},
        {L"NETCDF:/data/a.nc:temp", L"/data/a.nc"},
        {L"GPKG:/data/a.gpkg:layer", L"/data/a.gpkg"},
        {LR"(HDF4_SDS:UNKNOWN:"a.hdf":3)", L"a.hdf"},
        {L"NETCDF:http://host/a.nc:temp", L"http://host/a.nc"},
        {LR"(HDF5:"HDF5_LSASAF_MSG_LST.h5"://LST)", L"HDF5_LSASAF_MSG_LST.h5"},  // its name looks like another kind of part
        {L"GTIFF_DIR:2:/data/HDF5_LST.tif", L"/data/HDF5_LST.tif"},
        {L"NETCDF:a", L"NETCDF:a"},
        {L"HDF4_SDS:x", L"HDF4_SDS:x"},
        {L"/vsizip//vsis3/b/a.zip", L"/vsis3/b/a.zip"},
        {LR"(/vsitar/C:\a.tar)", LR"(C:\a.tar)"},
        {L"/data/plain.tif", L"/data/plain.tif"}};
    for (const auto& [path, file] : cases) EXPECT_EQ(ExtractFileName(path), String(file)) << String(path).ToUtf8();
    EXPECT_EQ(GetVariableName(LR"(NETCDF:"C:\d\a.nc":temp)"), L"temp");
    // The part is usually what follows the file, but for GTIFF_DIR it is the number before it. A
    // plain path has no such part and is returned as it is.
    for (const auto& [path, name] : {std::pair(L"HDF5:a.h5://grp/v", L"//grp/v"), {L"GTIFF_DIR:2:/a.tif", L"2"}, {L"/a.tif", L"/a.tif"}})
        EXPECT_EQ(GetSubDatasetName(path), String(name));
}

TEST(PathGrammar, KindsOfText) {
    EXPECT_TRUE(IsDatasetURL(L"gdal_json:{}"));
    EXPECT_FALSE(IsDatasetURL(L".ywq"));
    // Case does not matter, but the word must be complete: "Vrk" counts and "VRKS" does not.
    EXPECT_TRUE(RasterUtil::IsVRK(L"cache/x") && RasterUtil::IsVRK(L"Vrk"));
    EXPECT_FALSE(RasterUtil::IsVRK(L"VRKS"));
    // A valid header without a data file gives an empty text and no error.
    EXPECT_EQ(ExtractCachePathFromMRF(L"<MRF_META></MRF_META>"), L"");
    // Source and cache are different elements: the first is under CachedSource, the second is the
    // DataFile under Raster.
    const wchar_t* mrf = L"<MRF_META><CachedSource><Source>/a/b.tif</Source></CachedSource><Raster><DataFile>/c/d.mrfcache</DataFile></Raster></MRF_META>";
    EXPECT_EQ(ExtractSourceFromMRF(mrf), L"/a/b.tif");
    EXPECT_EQ(ExtractCachePathFromMRF(mrf), L"/c/d.mrfcache");
}

TEST(PathStrings, FoldersAndNames) {
    String folder, name;
    // A bare name is valid and leaves the folder empty.
    EXPECT_EQ(SplitPath(L"name", folder, name), S_OK);
    EXPECT_EQ(folder + L"|" + name, L"|name");
    EXPECT_EQ(SplitPath(L"/a/b/c.tif", folder, name), S_OK);
    EXPECT_EQ(folder + L"|" + name, L"/a/b|c.tif");
    EXPECT_EQ(SplitPath(L"/c.tif", folder, name), S_OK);
    // At the root the slash is kept as the folder. Without it "/c.tif" would look the same as the
    // bare name "c.tif".
    EXPECT_EQ(folder + L"|" + name + L"|" + GetFolderPath(L"/c.tif"), L"/|c.tif|/");
    EXPECT_EQ(SplitPath(L"", folder, name), E_INVALIDARG);
    // Once a path has backslashes, the last of them decides, so "b/c" counts as a single name
    // here.
    EXPECT_EQ(GetFolderPath(LR"(C:\a\b/c)"), LR"(C:\a)");
    EXPECT_EQ(ParseFile(LR"(/a\)"), L"");
    // The separator is taken from the folder: a slash for "/a", a backslash for "C:\a".
    EXPECT_EQ(AppendFile(L"/a", L"b"), L"/a/b");
    EXPECT_EQ(AppendFile(LR"(C:\a)", L"b"), LR"(C:\a\b)");
    // Keeps the file and its nearest folder and hides the rest behind ".\". With no named folder
    // above the file there is nothing to show, and the result is empty.
    EXPECT_EQ(GetSecurePath(LR"(C:\a\b\c.tif)"), LR"(.\b\c.tif)");
    for (const wchar_t* path : {L"c.tif", L"/c.tif"}) EXPECT_EQ(GetSecurePath(path), L"");
    const struct { const wchar_t *path, *ends; } slashes[] = {{LR"(C:\a)", LR"(C:\a\)"}, {L"/a", L"/a/"}, {LR"(https://h\)", LR"(https://h\/)"}};
    for (const auto& c : slashes) {
        String path(c.path);
        wchar_t separator = 0;
        CheckTrailingSlash(path, &separator);
        EXPECT_EQ(path, String(c.ends));
    }
    // Paths that start with a slash of either kind stay as they are, and a "?" before the slash is
    // cut off. The separator is optional, hence the nullptr.
    for (const auto& [text, expected] : {std::pair(L"/a/b", L"/a/b"), {L"?/a", L"/a"}, {LR"(\a)", LR"(\a)"}}) {
        String path(text);
        CheckLeadingSlash(path, nullptr);
        EXPECT_EQ(path, String(expected));
    }
    // Each "@" marks that the letter after the backslash is meant as a letter, as in "\@n", and it
    // is dropped on the way back.
    EXPECT_EQ(EnescapePath(LR"(C:\@new\@temp\@nn)"), LR"(C:\new\temp\nn)");
}

TEST(PathStrings, Replacing) {
    // A match that begins before the inserted text and runs into it is replaced as well: "aaab"
    // becomes "aab", "ab" and at last "b". One that begins inside the inserted text is not, so "."
    // to ".." ends after one step, and "bbaab" keeps its last "ab". An empty search text changes
    // nothing.
    const struct { const wchar_t *text, *search, *replacement; int16_t ignoreCase; const wchar_t* expected; } cases[] = {
        {L"abcabc", L"b", L"x", 0, L"axcaxc"}, {L"abc", L"B", L"x", 1, L"axc"}, {L"aaab", L"ab", L"b", 0, L"b"}, {L"a.b", L".", L"..", 0, L"a..b"}, {L"abc", L"", L"x", 0, L"abc"},
        {L"aab", L"ab", L"ba", 0, L"baa"}, {L"abb", L"ab", L"bbaa", 0, L"bbaab"}};
    for (const auto& c : cases) EXPECT_EQ(ReplaceString(c.text, c.search, c.replacement, c.ignoreCase), String(c.expected)) << String(c.text).ToUtf8();
}

TEST(PathStrings, ReplacingTakesTimeWithTheLength) {
    std::wstring text, expected;
    // Makes 200000 matches, each longer after the replacement. Moving the rest of the text for
    // every match would take time with the square of the length; no limit is measured, but the
    // test would become very slow.
    for (int i = 0; i < 200000; ++i) text += L"a.", expected += L"a--";
    EXPECT_EQ(ReplaceString(String(text), L".", L"--"), String(expected));
}

TEST(PathStrings, Codings) {
    // "%20" becomes a blank, while the last "%" has no digits after it and is dropped.
    EXPECT_EQ(RasterUtil::URLDecode(L"a%20b%"), L"a b");
    EXPECT_EQ(RasterUtil::URLDecode(RasterUtil::URLEncode(L"a b&c=d/e")), L"a b&c=d/e");
    // Tabs and line ends are removed, not turned into entities.
    EXPECT_EQ(RasterUtil::XMLEncode(L"a\t<b>\n"), L"a&lt;b&gt;");
    EXPECT_EQ(RasterUtil::DecodeBase64(L"aGVsbG8="), L"hello");
    EXPECT_EQ(RasterUtil::Unquote(L"\"a\""), L"a");
    // A pair of quotes with nothing between them is left alone, so the result does not become
    // empty.
    EXPECT_EQ(RasterUtil::Unquote(L"\"\""), L"\"\"");
    EXPECT_EQ(String(RasterUtil::sVSIAffixPath(L"a|b|c")), L"a|b|c");
}

TEST(PathStrings, PartsOfARasterPath) {
    const TemporaryFolder folder;
    testing_support::makeFile(folder / "a.tif");
    // Joins workspace, dataset and band with "|", so that one comparison covers all three and an
    // empty part is still visible.
    const auto parse = [](const std::filesystem::path& path) {
        BString workspace, dataset, band;
        EXPECT_EQ(RasterUtil::ParseRasterDatasetPath(String(path.c_str()), &workspace, &dataset, &band), S_OK);
        return String(workspace) + L"|" + String(dataset) + L"|" + String(band);
    };
    const String base(folder.path().c_str());
    EXPECT_EQ(parse(folder / "a.tif"), base + L"|a.tif|");
    // Here a.tif exists on disk. The three paths below name no existing file and must be split in
    // the same way by their text.
    EXPECT_EQ(parse(folder / "a.tif/Band_1"), base + L"|a.tif|Band_1");
    EXPECT_EQ(parse("/none.tif"), L"/|none.tif|");
    EXPECT_EQ(parse("/none.tif/Band_1"), L"/|none.tif|Band_1");
    EXPECT_EQ(parse("none.tif/Band_1"), L"|none.tif|Band_1");
    // A geodatabase or GeoPackage takes the place of the folder as workspace. "layer" does not
    // look like a band, so it is the dataset.
    EXPECT_EQ(parse("/data/x.jov/raster/Band_2"), L"/data/x.jov|raster|Band_2");
    EXPECT_EQ(parse("/data/a.gpkg/layer"), L"/data/a.gpkg|layer|");
    // Case counts in paths with slashes, so "A" and "a" are different folders and the result
    // climbs out first. With a drive letter it does not count, and "C:\Data" lies at "c:\data".
    EXPECT_EQ(RasterUtil::GetRelativePath(L"/data/A/x.tif", L"/data/a"), L"../A/x.tif");
    EXPECT_EQ(RasterUtil::GetRelativePath(L"C:\\Data\\x.tif", L"c:\\data"), L"x.tif");
    EXPECT_EQ(RasterUtil::GetAbsolutePath(RasterUtil::GetRelativePath(L"/a/b/c.tif", L"/a/d"), L"/a/d"), L"/a/b/c.tif");
}

TEST(CreationOptions, AddFindAndRemove) {
    // An option that is there already wins, whatever its case, so "TILED=NO" does not change
    // "tiled=yes". A text without a value, or with a second "=", is not added.
    const struct { const wchar_t *options, *add, *expected; } cases[] = {
        {L"COMPRESS=LZW;tiled=yes", L"TILED=NO", L"COMPRESS=LZW;tiled=yes"}, {L"A=1", L"BLOCKXSIZE=256", L"A=1;BLOCKXSIZE=256"}, {L"", L"A=", L""}, {L"", L"A=1=2", L""}};
    for (const auto& c : cases) {
        String options(c.options);
        RasterUtil::AddOption(options, c.add);
        EXPECT_EQ(options, String(c.expected)) << String(c.add).ToUtf8();
    }
    String options(L"a=1;b=2;c=3");
    // Removing the middle entry must also take one separator with it, so that no ";;" is left.
    RasterUtil::RemoveOption(options, L"b");
    EXPECT_EQ(options, L"a=1;c=3");
    // The entries that stay are kept to the letter, even with a second "=" or without a value.
    options = L"a=1;b=x=y;c=";
    RasterUtil::RemoveOption(options, L"a");
    EXPECT_EQ(options, L"b=x=y;c=");
    // Both comma and semicolon part the options, names ignore case, and the value is everything
    // after the first "=".
    EXPECT_EQ(RasterUtil::GetOption(L"A=1,B=2;C=x=y", L"c"), L"x=y");
    EXPECT_EQ(RasterUtil::GetOption(L"A=1", L"D", int32_t(7)), 7);
}

// A bundle has 8 tiles on a side, and a tile less than 16 MB.
TEST(CreationOptions, SizesOfBundles) {
    const auto definition = testing_support::create<IRasterStorageDef>(CLSID_RasterStorageDef);
    definition->put_TileWidth(128);
    // A bundle covers 8 * 128 = 1024 pixels on a side, so a width of 1025 needs a second one.
    // INT32_MAX gives 2097152; rounding up by first adding 1023 in 32 bits would overflow.
    for (const auto& [width, expected] : {std::pair(1000, 1), {1025, 2}, {INT32_MAX, 2097152}}) {
        int32_t count = 0;
        EXPECT_EQ(RasterUtil::EstimateBundleCount(definition.get(), width, 1000, count), S_OK);
        EXPECT_EQ(count, expected) << width;
    }
    // One band of 1024 x 1024 bytes is 1 MB and fits. With 40 bands that is 40 MB, so the side is
    // halved to 512, which gives 10 MB. In the transposed layout the 200 slices count as well: 512
    // gives 50 MB and 256 gives 12.5 MB.
    const struct { const wchar_t* options; int32_t bands, tile, dimension; } cases[] = {
        {L"", 1, 128, 512}, {L"", 1, 1024, 1024}, {L"", 40, 1024, 512}, {L"MDLAYOUT=Transposed", 1, 1024, 256}};
    for (const auto& c : cases) {
        // The dimension goes in as the wanted size and comes out as the one chosen, so it is set
        // again for each case.
        int32_t dimension = 512, bundles = 0;
        definition->put_TileWidth(c.tile);
        definition->put_CreationOptions(BString(c.options));
        EXPECT_EQ(RasterUtil::EstimateBundleSizes(definition.get(), rstPixelU8, c.bands, 100000, 100000, 200, dimension, bundles), S_OK);
        EXPECT_EQ(dimension, c.dimension) << String(c.options).ToUtf8() << c.bands;
        EXPECT_GT(bundles, 4);
    }
}

TEST(CloudPaths, AreRecognisedByTheirText) {
    const TemporaryFolder folder;
    // A path through a connection file counts as cloud storage if that file exists, so one of the
    // two .ywq cases below needs it on disk.
    std::ofstream(folder / "store.ywq") << "{}";
    const struct { String path; bool cloud; } cases[] = {
        {L"/CLOUDSTORES/a/b.tif", true}, {L"/vsis3/bucket/key", true}, {L"/vsimem/x.tif", false}, {L".ywq/a", false}, {L"/data/a.tif", false},
        {String((folder / "store.ywq/dir/a.tif").c_str()), true}, {String((folder / "none.ywq/dir/a.tif").c_str()), false},
        {L"https://bucket.s3.amazonaws.com/veltis/rest/services/x/ImageServer", false}};
    for (const auto& c : cases) EXPECT_EQ(RasterUtil::IsCloudStorage(c.path), c.cloud) << c.path.ToUtf8();

    EXPECT_FALSE(RasterUtil::InsideRasterStore(L"memory/raster1"));
    EXPECT_TRUE(RasterUtil::InsideRasterStore(L"store/raster1"));
    String url(L"a?token=t&referer=r&f=json");
    EXPECT_TRUE(RasterUtil::RemoveToken(url));
    EXPECT_EQ(url, L"a?token=t&f=json");
    // Keeps the parameters of the signature in their order and leaves out those of the request,
    // format and f.
    EXPECT_EQ(RasterUtil::GetSAS(L"https://h/c/a.tif?SV=1&format=x&sig=2&f=json"), L"SV=1&sig=2");
    // Either kind of slash is accepted and a leading one is skipped. The rest always starts with a
    // forward slash here.
    for (const wchar_t* path : {LR"(\store\dir\x.tif)", L"store/dir/x.tif"}) {
        BString store, rest;
        EXPECT_EQ(RasterUtil::ParseObjectStore(path, &store, &rest), S_OK);
        EXPECT_EQ(String(store) + L"|" + String(rest), L"store|/dir/x.tif");
    }
}

// The storage layer wants the endpoint without its scheme, and the rest as options; those that are there already stay.
TEST(CloudPaths, ConnectionsBecomeOptions) {
    const struct { const wchar_t *provider, *connection, *options, *expected; } cases[] = {
        {L"MinIO", LR"({"regionEndpointUrl": "http://h:9000", "virtualHosting": "FALSE"})", L"{}",
         LR"(h:9000 {"AWS_HTTPS":"NO","AWS_VIRTUAL_HOSTING":"FALSE"})"},
        {L"Amazon", LR"({"regionEndpointUrl": "http://h", "storageClass": "GLACIER"})", LR"({"AWS_HTTPS": "YES"})",
         LR"(h {"AWS_HTTPS":"YES","x-amz-storage-class":"GLACIER"})"},
        {L"Azure", LR"({"accountEndpoint": "core.example", "defaultEndpointsProtocol": "http"})", L"{}",
         LR"(blob.core.example {"CPL_AZURE_USE_HTTPS":"NO"})"},
        {L"Google", LR"({"regionEndpointUrl": "https://h"})", L"{}", L"https://h {}"}};
    for (const auto& [provider, connection, given, expected] : cases) {
        const auto description = testing_support::create<IJSONObject>(CLSID_JSONObject);
        const String text = String().Format(LR"({"connectionString": %s, "options": %s})", connection, given);
        testing_support::check(description->Parse(BString(text)));
        // The description is changed in place, so endpoint and options are read back from the same
        // object.
        EXPECT_EQ(RasterUtil::RemapCloudStoreInfo(provider, description.get()), S_OK);
        BString endpoint, changed;
        ComPtr<IJSONObject> options;
        VARIANT_BOOL found = VARIANT_FALSE;
        description->GetString(L"endpoint"_bstr, &endpoint, &found);
        description->GetObject(L"options"_bstr, &options, &found);
        options->ToText(0, &changed);
        EXPECT_EQ(String(endpoint) + L" " + String(changed), String(expected));
    }
}

TEST(CloudPaths, MapToConnectedStores) {
    const auto connections = createObject<IJSONArray>(CLSID_JSONArray);
    // The order matters for the test: the azure entry comes first, so a search that took the first
    // connection would return c0.
    for (const char* text : {R"({"provider": "azure", "serverPath": "/cloudStores/c0"})", R"({"provider": "MinIO", "serverPath": "/cloudStores/c1"})"}) {
        const auto connection = createObject<IJSONObject>(CLSID_JSONObject);
        connection->Parse(BString(String(text)));
        connections->AddObject(connection.get());
    }
    BString mapped;
    // Attach takes over the returned string without a copy, so the BString frees it. The provider
    // follows from the prefix "/vsis3/", and the server path replaces prefix and bucket together.
    mapped.Attach(RasterUtil::GetCloudStorePathFromVsiPath(L"/vsis3/bucket/dir/x.tif", connections));
    EXPECT_EQ(String(mapped), L"/cloudStores/c1/dir/x.tif");
    // There is an azure connection, but the path ends at the container and names nothing inside
    // it, so the result is null.
    EXPECT_EQ(RasterUtil::GetCloudStorePathFromVsiPath(L"/vsiaz/container", connections), nullptr);
}

TEST(ServiceUrls, ComeApart) {
    String server, service, trailing;
    // The service is what stands between "services/" and the server word, whose case does not
    // matter, and it may include a folder. The trailing part is an optional output.
    EXPECT_TRUE(RasterUtil::ParseImageServiceURL(L"https://h.example/veltis/rest/services/Fold/Img/imageserver/exportImage", server, service, &trailing));
    EXPECT_EQ(server, L"https://h.example/veltis/rest/services");
    EXPECT_EQ(service, L"Fold/Img");
    EXPECT_EQ(trailing, L"exportImage");
    // Without a service name the address is refused, as is one with another scheme than those of
    // the web.
    EXPECT_FALSE(RasterUtil::ParseImageServiceURL(L"https://h.example/veltis/rest/services/ImageServer", server, service));
    EXPECT_FALSE(RasterUtil::ParseImageServiceURL(L"ftp://h.example/veltis/rest/services/Img/ImageServer", server, service));
    // A MapServer address counts as a feature service here, and a layer number may follow the
    // server word.
    const struct { const wchar_t* path; bool isImage, isFeature, isItem; } kinds[] = {
        {L"/veltis/rest/services/a/imageserver", true, false, false}, {L"/veltis/rest/services/a/FeatureServer/0", false, true, false},
        {L"/veltis/rest/services/a/MapServer", false, true, false}, {L"/portal/sharing/rest/content/items/1", false, false, true}};
    for (const auto& [path, isImage, isFeature, isItem] : kinds) {
        const String url = String(L"https://h.example") + path;
        EXPECT_EQ(RasterUtil::IsImageServiceURL(url), isImage) << path;
        EXPECT_EQ(RasterUtil::IsFeatureServiceURL(url), isFeature) << path;
        EXPECT_EQ(RasterUtil::IsPortalItemURL(url), isItem) << path;
    }
}

TEST(DatasetKinds, FollowNamesAndNeighbours) {
    const TemporaryFolder folder;
    testing_support::makeFile(folder / "a.tif");
    // The contents are those of a good raster, so it is the leading dot in the name that makes the
    // difference.
    std::filesystem::copy(folder / "a.tif", folder / ".hidden.tif");
    // A single blank is no valid content for these kinds, so names and neighbours have to decide.
    for (const char* name : {"a.DBF", "a.xml", "cache"}) std::ofstream(folder / name) << ' ';
    std::filesystem::create_directories(folder / "tiles/_alllayers");
    std::ofstream(folder / "tiles/conf.cdi") << ' ';
    std::filesystem::create_directory(folder / "scene");
    std::ofstream(folder / "scene/PRODUCT.XML") << ' ';
    const auto path = [&](const char* name) { return String((folder / name).c_str()); };
    EXPECT_TRUE(IsRasterFile(path("a.tif")));
    EXPECT_FALSE(IsRasterFile(path(".hidden.tif")));
    EXPECT_TRUE(RasterUtil::IsSidecarFile(path("a.DBF")));
    EXPECT_FALSE(RasterUtil::IsSidecarFile(path("a.xml")));
    EXPECT_TRUE(IsRasterDataset(path("a.tif")));
    EXPECT_FALSE(IsRasterDataset(path("a.DBF")));
    // The folder has _alllayers and conf.cdi but still lacks conf.xml. Adding that one file below
    // turns the answer.
    EXPECT_FALSE(IsNORVCacheDataset(path("tiles")));
    std::ofstream(folder / "tiles/conf.xml") << ' ';
    EXPECT_TRUE(IsNORVCacheDataset(path("tiles")));
    // A folder can count as a raster file, here because of the product file in it, whose name is
    // found in capitals too.
    EXPECT_TRUE(IsRasterFile(path("scene")));
    testing_support::makeFile(folder / "b.bil", {}, L"BIL");
    // Gives true pixel data the extension .flt, while the base name b stays the same for whatever
    // was written beside it.
    std::filesystem::rename(folder / "b.bil", folder / "b.flt");
    EXPECT_TRUE(IsRasterFile(path("b.flt")));
    for (const char* name : {"small", "grid"}) std::filesystem::create_directory(folder / name);
    std::ofstream(folder / "small/product.xml") << ' ';
    std::ofstream(folder / "grid/HDR.ywk") << ' ';
    EXPECT_TRUE(IsDirTypeRasterFast(path("small")));
    EXPECT_TRUE(IsNorvGrid(path("grid")));
    // No a.ntf was made, so the name is enough for this answer.
    EXPECT_TRUE(CanBuildSensorProduct(path("a.ntf")));
    // Percent signs must come in pairs around a name; with three of them one is left over and the
    // text is refused.
    EXPECT_TRUE(ContainsModelVariable(L"a %x% b"));
    EXPECT_FALSE(ContainsModelVariable(L"a %x%b% c"));
    // Blanks before the text are allowed, but the outermost value must be an object. The same
    // object inside a list is not an item.
    EXPECT_TRUE(IsSTACItemJSON(L"  {\"stac_version\": \"1.0\"}"));
    EXPECT_FALSE(IsSTACItemJSON(L"[{\"stac_version\": \"1.0\"}]"));
}

TEST(DatasetKinds, RastersOfHeightsSaySo) {
    const auto raster = testing_support::makeRaster();
    EXPECT_FALSE(RasterUtil::IsElevation(raster.get()));
    // Marks the given raster itself, so the same pointer answers differently afterwards.
    EXPECT_EQ(RasterUtil::AsElevation(raster.get()), S_OK);
    EXPECT_TRUE(RasterUtil::IsElevation(raster.get()));
}

TEST(DatasetKinds, ScientificData) {
    // A null store marks a path that is no Zarr. For a metadata file such as ".ZGROUP", in any
    // case, the store is the folder around it, and a zipped store does not count.
    const struct { const wchar_t *path, *store; } stores[] = {{L"/d/a.zarr", L"/d/a.zarr"}, {L"/d/a/.ZGROUP", L"/d/a"}, {L"/d/a.zarr.zip", nullptr}};
    for (const auto& c : stores) {
        String store;
        EXPECT_EQ(RasterUtil::IsZarr(c.path, &store), c.store != nullptr) << String(c.path).ToUtf8();
        if (c.store) { EXPECT_EQ(store, String(c.store)); }
    }
    EXPECT_TRUE(IsNDPath(L"https://h/a.tif"));
    EXPECT_FALSE(IsNDPath(L"https://h/a.H5"));
    EXPECT_TRUE(IsGDALMultidimensionalPath(L"/d/a.hdf"));
    // A name that is nothing but an extension does not count as a file of that kind.
    EXPECT_FALSE(IsGDALMultidimensionalPath(L"/d/.hdf"));
    EXPECT_FALSE(RasterUtil::IsScientificRasterDatasetFast(L"https://h/x/ImageServer"));
}

}
