/*
 * Checks, with real files in a temporary folder, that one opener turns a text into the right kind
 * of dataset. The fixture writes a raster, a CSV table, a saved function raster and a geodatabase
 * table before each test, and open() reduces the outcome to a word that the tests compare. The
 * tests cover paths and JSON texts, the line between text grids and tables of points, and the way
 * from a path to a name object and back.
 */
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/util.h"

inline namespace tessarin {

namespace {

struct DatasetOpener : testing::Test {
    testing_support::TemporaryFolder folder;
    ComPtr<IDatasetOpener> opener;
    void SetUp() override {
        ASSERT_EQ(HxCreateInstance(CLSID_DatasetOpener, opener), S_OK);
        testing_support::makeFile(folder / "a.tif");
        std::ofstream(folder / "list.csv") << "A\n1\n";
        ComPtr<IFunctionRasterDataset> computed;
        const auto image = testing_support::openDataset(folder / "a.tif");
        ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, image.get(), nullptr, &computed), S_OK);
        // The product is saved by folder alone, and the tests look for it as seen.wvfx, so this
        // name has to be set before the save.
        query<IDataset>(computed)->put_BrowseName(L"seen"_bstr);
        ASSERT_EQ(SaveProductAsWVFX(computed.get(), String(folder.path().c_str())), S_OK);
        testing_support::makeTable(testing_support::makeGeodatabase(folder.path(), "g").get(), L"T", {{L"A", norvFieldInteger}});
    }
    String path(const char* name) const { return String((folder / name).c_str()); }
    std::string open(const String& location) {
        ComPtr<IDataset> dataset;
        // A failure has to leave the output null as well; otherwise the word differs from the
        // "failed" that the tests expect.
        if (FAILED(opener->OpenDataset(Variant(static_cast<const wchar_t*>(location)), &dataset)))
            return dataset ? "failed with an object" : "failed";
        // Asked before IRasterDataset, so that a dataset with both interfaces counts as computed.
        if (query<IFunctionRasterDataset>(dataset)) return "computed";
        return query<IRasterDataset>(dataset) ? "raster" : query<ITable>(dataset) ? "table" : "other";
    }
};

TEST_F(DatasetOpener, FindsWhatATextNames) {
    EXPECT_EQ(open(path("a.tif")), "raster");
    EXPECT_EQ(open(path("seen.wvfx")), "computed");
    EXPECT_EQ(open(path("list.csv")), "table");
    EXPECT_EQ(open(path("g.jov/T")), "table");
    EXPECT_EQ(open(L" {\"url\": \"" + path("a.tif") + L"\"}"), "raster");
    for (const wchar_t* nothing : {L"", L"{}", L"{\"url\": \"{}\"}", L"<x/>", L"<", L"{", L"no such thing"})
        EXPECT_EQ(open(nothing), "failed") << String(nothing).ToUtf8();
    // Unlike OpenDataset(), OpenObject() reports success for a text that names nothing, and the
    // null object tells the difference.
    ComPtr<IUnknown> object;
    EXPECT_EQ(opener->OpenObject(L"1 2 3"_bstr, &object), S_OK);
    EXPECT_FALSE(object);
}

TEST_F(DatasetOpener, TellsTextGridsFromTables) {
    // The four points would fill a 2 by 2 grid, yet without a grid header they stay a table.
    std::ofstream(folder / "points.txt") << "x y z\n1 1 5\n2 1 6\n1 2 7\n2 2 8\n";
    EXPECT_EQ(open(path("points.txt")), "table");
    for (const char* file : {"dem.asc", "dem.txt"}) {
        // The same content under both extensions: the header makes it a raster, even in a .txt
        // file.
        std::ofstream(folder / file) << "ncols 2\nnrows 2\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 2\n3 4\n";
        EXPECT_EQ(open(path(file)), "raster") << file;
        ComPtr<IUnknown> name, opened;
        ComPtr<IFunctionRasterDataset> computed;
        ASSERT_EQ(opener->CreateName(BString(path(file)), &name), S_OK);
        ASSERT_EQ(query<IName>(name)->Open(&opened), S_OK);
        ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, opened.get(), nullptr, &computed), S_OK) << file;
        EXPECT_EQ(testing_support::pixels(computed.get()), "1 2 / 3 4") << file;
    }
}

TEST_F(DatasetOpener, NamesLeadBack) {
    for (const char* file : {"a.tif", "seen.wvfx", "list.csv", "g.jov/T"}) {
        ComPtr<IUnknown> name, opened;
        BString location;
        ASSERT_EQ(opener->CreateName(BString(path(file)), &name), S_OK);
        EXPECT_EQ(query<IName>(name)->Open(&opened), S_OK) << file;
        EXPECT_EQ(opener->get_Location(Variant(name), &location), S_OK);
        // Compares the last part of the path only, which is T for g.jov/T.
        EXPECT_EQ(FileSystemPath(location).GetFile(), FileSystemPath(path(file)).GetFile());
    }
    BString location;
    // A dataset without a location is no error: the answer is S_FALSE and a null string.
    EXPECT_EQ(opener->get_Location(Variant(testing_support::makeDataset()), &location), S_FALSE);
    EXPECT_TRUE(location.IsNull());
}

}

}
