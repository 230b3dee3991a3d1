#include <fstream>
#include <thread>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using testing_support::create;

using testing_support::TemporaryFolder;

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }

TEST(DataSourceCache, BelongsToItsThreadAndKeepsTheNewest) {
    auto cache = create<IDataSourceCache>(CLSID_DataSourceCache);
    ComPtr<IDataSourceCache> installed;
    ComPtr<IUnknown> found;
    create<IDataSourceContext>(CLSID_DataSourceContext)->putref_Cache(cache.get());
    create<IDataSourceContext>(CLSID_DataSourceContext)->get_Cache(&installed);
    EXPECT_TRUE(sameObject(installed.get(), cache.get()));
    std::thread([&] { create<IDataSourceContext>(CLSID_DataSourceContext)->get_Cache(&installed); }).join();
    EXPECT_FALSE(installed);
    create<IDataSourceContext>(CLSID_DataSourceContext)->putref_Cache(nullptr);

    cache->put_Limit(2);
    for (const wchar_t* path : {L"a", L"b", L"c"}) cache->Add(Variant(path), cache.get());
    EXPECT_EQ(cache->Lookup(Variant(L"a"), &found), S_FALSE);
    EXPECT_EQ(cache->Lookup(Variant(L"C"), &found), S_FALSE);
    EXPECT_EQ(cache->Lookup(Variant(L"c"), &found), S_OK);
    cache->Clear();  // it contained itself
}

TEST(FileFinder, FindsByPatternInAnyLetterCase) {
    TemporaryFolder folder;
    std::filesystem::create_directories(folder / "below");
    for (const char* name : {"b.RFT.xml", "a.rft.xml", "a.xml", "below/c.rft.xml"}) std::ofstream(folder / name);
    auto finder = create<IFileFinder>(CLSID_FileFinder);
    finder->put_Folder(text(folder.path()));
    finder->put_Pattern(L"*.rft.xml"_bstr);
    for (const auto& [recursive, expected] :
         {std::pair{VARIANT_FALSE, "/a.rft.xml/b.RFT.xml"}, {VARIANT_TRUE, "/a.rft.xml/b.RFT.xml/below/c.rft.xml"}}) {
        std::string found;
        finder->put_Recursive(recursive);
        for (Variant path; finder->Next(path.Out()) == S_OK;) found += path.Text().ToUtf8().substr(folder.path().string().size());
        EXPECT_EQ(found, expected);
    }
}

TEST(CatalogPaths, ReachIntoGeodatabases) {
    TemporaryFolder folder;
    testing_support::makeTable(testing_support::makeGeodatabase(folder.path(), "g").get(), L"T", {{L"A", norvFieldInteger}});
    const GPCatalogPath inside(String((folder / "g.jov/T").c_str())), place(String((folder / "g.jov/").c_str()));
    EXPECT_TRUE(inside.Exists() && place.Exists());
    EXPECT_FALSE(GPCatalogPath(String((folder / "g.jov/U").c_str())).Exists() || GPCatalogPath(nullptr).Exists());
    EXPECT_EQ(place.GetExtension(true), L".jov");
    EXPECT_EQ(inside.GetPath(true), String((folder / "g.jov/").c_str()));

    auto file = create<IFileObject>(CLSID_FileObject);
    EXPECT_EQ(file->put_Path(text(folder / "g.jov")), S_OK);
    EXPECT_EQ(file->put_Path(text(folder / "none")), DATASET_E_MISSING);
}

TEST(SpatialReferences, ComeFromTheirCodesInJson) {
    auto json = create<IJSONObject>(CLSID_JSONObject);
    auto factory = create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment);
    const std::pair<const wchar_t*, int32_t> cases[] = {{L"{\"wkid\": 102100, \"latestWkid\": 3857}", 3857},
                                                        {L"{\"wkid\": 4326, \"vcsWkid\": 5773}", 4326},
                                                        {L"{\"wkt\": \"EPSG:32632\"}", 32632},
                                                        {L"{\"wkid\": -5}", 0}};
    for (const auto& [text, expected] : cases) {
        ComPtr<ISpatialReference> reference;
        int32_t code = 0;
        json->Parse(BString(text));
        EXPECT_EQ(JSONHandlerHelpersJOV::ParseSpatialReference(json.get(), nullptr, factory.get(), &reference),
                  expected ? S_OK : E_INVALIDARG);
        if (reference) reference->get_FactoryCode(&code);
        EXPECT_EQ(code, expected);
    }
}

}

}
