/*
 * Checks the sensor product functions against a finder that returns prepared products instead of
 * reading a disk. The test registers Finder under the class ID that the tested code creates, then
 * changes Finder::products between the checks. Template and Product carry just the answers that
 * the code asks for.
 */
#include <gmock/gmock.h>
#include "functions/inputs/InputFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Template : ComObject<Template, ISensorProductTemplate, ISensorSubdatasetTemplate> {
    Template(const wchar_t* name, bool isActive, bool isSubdataset) : name(name), isActive(isActive), isSubdataset(isSubdataset) {}
    HRESULT get_Name(BSTR* text) override { return answer(name, text); }
    HRESULT get_IsActive(VARIANT_BOOL* active) override { return answer(isActive, active); }
    HRESULT get_IsSubdataset(VARIANT_BOOL* subdataset) override { return answer(isSubdataset, subdataset); }
    const String name;
    const bool isActive, isSubdataset;
};

struct Product : ComObject<Product, ISensorProduct> {
    explicit Product(const ComPtr<IArray>& templates) : templates(templates) {}
    HRESULT get_Templates(IArray** result) override { return templates.copyTo(result); }
    const ComPtr<IArray> templates;
};

struct Finder : ComObject<Finder, ISensorProductFinder> {  // what the test says
    // Static because the tested code creates its own finder, so the test has no instance to fill.
    // The value outlives the test unless it is reset.
    static inline ComPtr<IArray> products;
    HRESULT FindProducts(ISensorProductFinderOptions*, IArray** result) override { return products ? products.copyTo(result) : S_FALSE; }
    // Ignores the options, so whatever folder is asked for seems to contain this one metadata
    // file.
    HRESULT FindFiles(ISensorProductFinderOptions*, IStringArray** paths, IUnknown*) override {
        const auto files = create<IStringArray>(CLSID_StringArray);
        files->Add(L"/data/a_MTL.txt"_bstr);
        return files.copyTo(paths);
    }
};

// Gives "-" if the function returns 0, so that failures can be compared like paths.
std::string functionFile(const wchar_t* path) {
    BString file;
    return GetRasterProductWVFXPath(path, &file) ? String(file).ToUtf8() : "-";
}

}

TEST(SensorProducts, TellFilesTemplatesAndSubdatasets) {
    const RegisterClass<Finder> registration(CLSID_SensorProductFinder);
    const auto item = [](const wchar_t* name, bool isActive,
                         bool isSubdataset) { return query<IUnknown>(makeObject<Template>(name, isActive, isSubdataset)); };
    const auto product = [](const ComPtr<IArray>& templates) { return query<IUnknown>(makeObject<Product>(templates)); };
    // The two products cover the rules for choosing: an active template after an inactive one, a
    // name repeated in other case, and two active templates in one product.
    Finder::products = makeArray({product(makeArray({item(L"Pan", false, false), item(L"SWIR", true, true)})),
                                  product(makeArray({item(L"swir", false, true), item(L"MS", true, false), item(L"QA", true, true)}))});
    EXPECT_EQ(DoesDirectoryContainSensorMetFiles(L"/data"), 1);
    EXPECT_EQ(GetFirstSensorMetFileFromDirectory(L"/data"), String(L"/data/a_MTL.txt"));
    BString name;
    EXPECT_EQ(GetActiveTemplateName(L"/data/a_MTL.txt", &name), 1);
    // SWIR of the first product is replaced by MS of the second; QA comes after MS in the same
    // product and is passed over.
    EXPECT_EQ(name, BString(L"MS"));
    StringArray names;
    EXPECT_EQ(QuerySensorSubdatasetNames(L"/data/a_MTL.txt", names, 0), 1);
    // Pan and MS are not subdatasets, and swir repeats SWIR.
    EXPECT_THAT(names, testing::ElementsAre(String(L"SWIR"), String(L"QA")));
    QuerySensorSubdatasetNames(L"/data/a", names, 1);
    EXPECT_EQ(names[0], String(L"/data/a/SWIR"));

    EXPECT_EQ(functionFile(L"D:\\data\\LC08_X\\Multispectral"), "D:\\data\\Multispectral_LC08_X.wvfx");
    // "Container" is replaced by the active template MS, and the extension of the folder is
    // dropped.
    EXPECT_EQ(functionFile(L"D:\\data\\S2A.SAFE\\Container"), "D:\\data\\MS_S2A.wvfx");
    EXPECT_EQ(functionFile(L"/data/S2A.SAFE/"), "/data/MS_S2A.wvfx");
    // Without a separator there is no folder to take the second half of the name from.
    EXPECT_EQ(functionFile(L"Multispectral"), "-");
    Finder::products = makeArray({product(makeArray({item(L"Pan", false, false)}))});
    EXPECT_EQ(functionFile(L"/data/S2A/Container"), "-");  // no active template: no name to build
    // With no products the finder returns S_FALSE, unlike the case above, where a product exists
    // but has no active template.
    Finder::products.reset();
    EXPECT_EQ(GetActiveTemplateName(L"/data/a_MTL.txt", &name), 0);
}

}
