#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Stands in for the functions that read the sources, and keeps what they are given.
struct ListeningFunction : ComObject<ListeningFunction, BasicFunction> {
    ListeningFunction() : ComObject(norvVeltisVersionOldest) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT Bind(IUnknown* arguments) override {
        // Cleared first, so that arguments from an earlier call cannot pass for those of this one.
        argumentText.clear();
        ComPtr<IStringArray> names;
        ComPtr<IVariantArray> values;
        int32_t count = 0;
        const auto set = query<IRasterFunctionArguments>(arguments);
        if (set->get_Names(&names) == S_OK && set->get_Values(&values) == S_OK) names->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString name;
            Variant value;
            names->get_Element(i, &name);
            values->get_Element(i, value.Out());
            argumentText += (i ? "; " : "") + String(name).ToUtf8() + "=" + textOf(value);
        }
        // Ends the creation here, as there is no source to describe. The test also expects this
        // code to reach the caller unchanged.
        return E_ABORT;
    }
    // Joins a string list with commas and converts other values to text, with "?" for those that
    // have none. A true boolean becomes "-1".
    static std::string textOf(const Variant& value) {
        const auto texts = query<IStringArray>(value.Object());
        Variant text;
        std::string list;
        int32_t count = 0;
        if (!texts) return SUCCEEDED(VariantChangeTypeEx(&text, &value, 0, 0, VT_BSTR)) ? text.Text().ToUtf8() : "?";
        texts->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString item;
            texts->get_Element(i, &item);
            list += (i ? "," : "") + String(item).ToUtf8();
        }
        return list;
    }
    // Static because the instances are created through their class ID, and the test never holds
    // one.
    static inline std::string argumentText;
};

}

TEST(FunctionDatasets, HandPathAndSettingsToTheirFunction) {
    const RegisterClass<ListeningFunction> scientific(CLSID_MultidimensionalFunction), coverages(CLSID_WCSFunction);
    const auto variables = create<IStringArray>(CLSID_StringArray);
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    ComPtr<IFunctionRasterDataset> dataset;
    variables->Add(L"own"_bstr);
    properties->SetProperty(L"DisableND"_bstr, Variant(true));
    // A number at first, which must stay among the properties; it is replaced by a text further
    // down.
    properties->SetProperty(L"SpatialReference"_bstr, Variant(4326));

    EXPECT_EQ(CreateMultidimensionalDataset(L"/a.nc", nullptr, nullptr, &dataset), E_ABORT);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=/a.nc");
    CreateMultidimensionalDataset(L"/a.nc#temp;ice", nullptr, nullptr, &dataset);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=/a.nc; Variables=temp,ice");
    const TemporaryFolder folder;
    // The "#" belongs to a folder that exists, so the path must arrive whole and without
    // variables.
    std::filesystem::create_directory(folder / "run#1");
    const std::string path = (folder / "run#1").string();
    CreateMultidimensionalDataset(String816(path), nullptr, nullptr, &dataset);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=" + path);
    // Names from the path follow those already in the list. DisableND moves to the arguments, and
    // the numeric spatial reference does not.
    CreateMultidimensionalDataset(L"/a.nc#temp;ice", variables.get(), properties.get(), &dataset);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=/a.nc; Variables=own,temp,ice; DisableND=-1");
    properties->SetProperty(L"SpatialReference"_bstr, Variant(L"EPSG:4326"));
    // DisableND was moved by the call before and is no longer in the set, so it does not appear
    // again.
    CreateMultidimensionalDataset(L"/a.nc", nullptr, properties.get(), &dataset);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=/a.nc; SpatialReference=EPSG:4326");
    int32_t left = -1;
    properties->get_Count(&left);
    // Both settings have been moved, and no data type was added to a set that came from the
    // caller.
    EXPECT_EQ(left, 0);

    // The list still holds temp and ice, added to it by the multidimensional call above.
    EXPECT_EQ(CreateWCSDataset(L"http://a/wcs", variables.get(), nullptr, &dataset), E_ABORT);
    EXPECT_EQ(ListeningFunction::argumentText, "Raster=http://a/wcs; Variables=own,temp,ice; "
              "InterpolationMethod=nearest; Format=image/tiff; BlockSize=; Subset=; RangeSubset=");
}

}
