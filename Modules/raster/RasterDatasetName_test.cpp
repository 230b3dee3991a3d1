/*
 * Checks a raster dataset's name object against files in a temporary folder: its metadata document
 * is read before and after synchronizing, and datasets are opened from names that were typed in or
 * taken from an open dataset.
 */
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

TEST(RasterDatasetName, KeepsDocumentsOfEveryCoding) {
    // The leading U+FEFF becomes the first two bytes of the file, and windows-1251 below has one
    // byte per letter.
    const std::u16string wide = u"\uFEFF<?xml version='1.0' encoding='UTF-16'?><metadata><title>Москва</title></metadata>";
    for (const std::string& bytes :
         {std::string(reinterpret_cast<const char*>(wide.data()), wide.size() * 2),
          std::string("<?xml version='1.0' encoding='windows-1251'?><metadata><title>\xCC\xEE\xF1\xEA\xE2\xE0</title></metadata>")}) {
        const TemporaryFolder folder;
        makeFile(folder / "a.tif").reset();
        std::ofstream(folder / "a.tif.xml", std::ios::binary) << bytes;
        ComPtr<IName> name;
        check(need<IDataset>(openDataset(folder / "a.tif"))->get_FullName(&name));
        const auto metadata = need<IMetadata>(name);
        const auto title = [&] {
            ComPtr<IPropertySet> document;
            Variant text;
            check(metadata->get_Metadata(&document));
            document->GetProperty(L"title"_bstr, text.Out());
            return text.Text();
        };
        EXPECT_EQ(title(), L"Москва");
        // The title is read again afterwards, so synchronizing has to keep the text in both
        // codings.
        EXPECT_EQ(metadata->Synchronize(norvMetadataSyncDefault, 0), S_OK);
        EXPECT_EQ(title(), L"Москва");
    }
}

// Its library would look for one in the user's own file.
TEST(RasterDatasetName, OpensDatabasesWithTheirOwnPassword) {
    const auto open = [](const wchar_t* source) {
        ComPtr<IUnknown> dataset;
        const auto name = create<IDatasetName>(CLSID_RasterDatasetName);
        check(name->put_Name(BString(source)));
        return need<IName>(name)->Open(&dataset);
    };
    EXPECT_EQ(open(L"PG:host=/nowhere dbname=a table=b"), STG_E_ACCESSDENIED);
    // With a password the open gets past the refusal above and fails only at connecting.
    EXPECT_EQ(open(L"PG:host=/nowhere dbname=a table=b password=c"), RASTER_E_OPEN);  // there is no such server

    const TemporaryFolder folder;
    ComPtr<IName> name;
    ComPtr<IUnknown> dataset;
    // This file's name begins like a database source, yet the name taken from its dataset must
    // open without a password.
    check(need<IDataset>(makeFile(folder / "PG:1.tif"))->get_FullName(&name));
    EXPECT_EQ(name->Open(&dataset), S_OK);
}

}

}
