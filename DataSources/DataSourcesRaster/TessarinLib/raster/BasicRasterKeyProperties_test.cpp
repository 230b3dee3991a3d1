/*
 * Checks that a raster's key properties are read from and written to the one dataset its bands
 * share, and that band properties are asked of each band's own dataset.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

TEST(BasicRasterKeyProperties, LiveWithTheDatasetOfEachBand) {
    const auto a = makeDataset({.bands = 2}), b = makeDataset();
    ComPtr<IRaster> raster;
    HxCreateInstance(CLSID_Raster, raster);
    // The second band of `a`, so that its index in the dataset, 1, differs from its position in
    // the raster, 0.
    const auto second = bandOf(a, 1);
    query<IRasterBandCollection>(raster)->AppendBand(second.get());
    const auto properties = query<IRasterKeyProperties>(raster);

    Variant value;
    EXPECT_EQ(properties->GetProperty(L"Quality"_bstr, value.Out()), S_FALSE);
    EXPECT_EQ(properties->SetProperty(L"Quality"_bstr, Variant(L"good")), S_OK);
    // Asked of the dataset itself, to prove that the raster stored the value there.
    ASSERT_EQ(query<IRasterKeyProperties>(a)->GetProperty(L"Quality"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), L"good");

    ASSERT_EQ(properties->GetBandProperty(L"SourceBandIndex"_bstr, 0, value.Out()), S_OK);
    EXPECT_EQ(int32_t(value), 1);  // its index in the dataset, not in the raster
    EXPECT_EQ(properties->GetBandProperty(L"SourceBandIndex"_bstr, 1, value.Out()), E_INVALIDARG);

    // The band of `b` gets position 1 in the raster but has index 0 in its own dataset.
    query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(b).get());
    EXPECT_EQ(properties->GetProperty(L"Quality"_bstr, value.Out()), S_FALSE);  // no common dataset any more
    ASSERT_EQ(properties->GetBandProperty(L"SourceBandIndex"_bstr, 1, value.Out()), S_OK);
    EXPECT_EQ(int32_t(value), 0);
}

}
