/*
 * Checks helpers for raster work: dividing an image into tiles, reading no-data values from
 * variants, converting modified Julian dates, testing whether links connect a network, and finding
 * the stored dataset behind a raster. The expected values concentrate on borders, such as partial
 * tiles, negative offsets and the last day of the year 9999. Refused input is expected to reset
 * the output, so that nothing from an earlier call is mistaken for a result.
 */
#include <gtest/gtest.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "sar/foundation/SARUtil.h"

using namespace testing_support;

TEST(SARTiles, CoverTheImage) {
    std::vector<std::pair<size_t, size_t>> origins{{7, 7}};
    // Three rows and five columns in tiles of 2 x 2. The origins are pairs of column and row,
    // listed row by row, and the tiles at the right and lower edge stick out of the image. The
    // pair already in the list is discarded.
    EXPECT_TRUE(SARUtil::ComputeTileIndices(3, 5, 2, 2, origins));
    EXPECT_EQ(origins, (std::vector<std::pair<size_t, size_t>>{{0, 0}, {2, 0}, {4, 0}, {0, 2}, {2, 2}, {4, 2}}));
    EXPECT_FALSE(SARUtil::ComputeTileIndices(5, 5, 6, 6, origins));
    EXPECT_TRUE(origins.empty());

    int rows = 0, columns = 0, total = 0;
    // Columns 3 to 12 touch the tiles 0 to 3, so 3 x 4 = 12. The row offset of -1 needs rounding
    // down: cutting -1 / 4 to 0 would lose a row of tiles.
    EXPECT_TRUE(SARUtil::GetTotalNumOfTiles(rows, columns, total, 10, 7, 4, 4, 0, 3, 0, -1));
    EXPECT_EQ(std::tuple(rows, columns, total), std::tuple(3, 4, 12));  // rows -1 to 5 touch the tiles -1, 0 and 1
    EXPECT_FALSE(SARUtil::GetTotalNumOfTiles(rows, columns, total, 10, 7, 4, 8, 0, 0, 0, 0));
    EXPECT_EQ(total, -1);
}

TEST(SARTiles, NoDataOfVariants) {
    const auto valueOf = [](const Variant& source, size_t index = 0) {
        double value = 0;
        const bool found = SARUtil::ExtractNoDataValueFromVariant(value, source, index);
        EXPECT_EQ(found, !std::isnan(value));
        return value;
    };
    Variant word;
    word.vt = VT_UI2, word.uiVal = 65535;
    EXPECT_EQ(valueOf(word), 65535);
    // The lowest float is brought to seven significant digits, so the result is not the exact
    // value that went in.
    EXPECT_EQ(valueOf(Variant(-3.4028234663852886e38f)), -3.402823e38);
    EXPECT_TRUE(std::isnan(valueOf(Variant())));
    EXPECT_TRUE(std::isnan(valueOf(Variant(L"5"))));

    Variant list;
    list.vt = VT_ARRAY | VT_R8;
    const SAFEARRAYBOUND two{2, 0};
    list.parray = SafeArrayCreate(VT_R8, 1, &two);
    const int32_t second = 1;
    double value = -9999;
    ASSERT_EQ(SafeArrayPutElement(list.parray, &second, &value), S_OK);
    EXPECT_EQ(valueOf(list, 1), -9999);
    // The array has two elements, so index 2 lies just past its end.
    EXPECT_TRUE(std::isnan(valueOf(list, 2)));
}

TEST(SARTiles, DatesOfModifiedJulianDates) {
    // 51543.999999 is 0.09 s before midnight and is rounded to the full second, which has to carry
    // over into day, month and year. The day after 9999-12-31 is refused because the year would
    // need five digits.
    const std::pair<double, std::string> cases[] = {
        {51544, "2000-01-01T00:00:00"}, {51544.5, "2000-01-01T12:00:00"}, {59277.21258391207, "2021-03-04T05:06:07"},
        {51543.999999, "2000-01-01T00:00:00"}, {0, "1858-11-17T00:00:00"}, {2973483.5, "9999-12-31T12:00:00"}, {2973484, ""},
        {-1, ""}, {NAN, ""}};
    for (const auto& [date, expected] : cases) {
        double seconds;
        int day, hour, minute, month, year = 0;
        EXPECT_EQ(SARUtil::ModifiedJulianDateToGregorianYMDHMS(date, &seconds, &day, &hour, &minute, &month, &year), expected) << date;
        // stoi stops at the first character that is not a digit, so it reads the year from the
        // start of the text and the hour from position 11.
        EXPECT_EQ(year, expected.empty() ? -1 : std::stoi(expected)) << date;
        EXPECT_EQ(hour, expected.empty() ? -1 : std::stoi(expected.substr(11))) << date;
    }
}

TEST(SARTiles, ConnectedNetworks) {
    std::vector<std::pair<int64_t, int64_t>> links{{0, 1}, {1, 2}, {3, 4}};
    EXPECT_FALSE(SARUtil::IsNetworkConnected(links, 5));
    links.push_back({2, 3});
    EXPECT_TRUE(SARUtil::IsNetworkConnected(links, 5));
    EXPECT_FALSE(SARUtil::IsNetworkConnected({}, 1));

    std::vector<std::pair<int64_t, int64_t>> chain;
    // A search that called itself for every link would go 300000 levels deep here and could
    // exhaust the stack.
    for (int64_t i = 0; i < 300'000; ++i) chain.push_back({i, i + 1});
    EXPECT_TRUE(SARUtil::IsNetworkConnected(chain, chain.size() + 1));
}

TEST(SARTiles, StoredDatasetBehindARaster) {
    const TemporaryFolder folder;
    const auto scene = makeFile(folder / "scene.tif"), terrain = makeFile(folder / "terrain.tif");
    ComPtr<IRasterDataset> native;
    EXPECT_TRUE(SARUtil::GetNativeRasterDataset(fullRaster(scene.get()).get(), &native));
    EXPECT_TRUE(sameObject(native.get(), scene.get()));

    const auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
    const auto computed = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    // The terrain is stored first, yet the scene must be found: the choice depends on the
    // argument's name, not on its position.
    check(arguments->PutValue(L"DEM"_bstr, Variant(terrain)));
    check(arguments->PutValue(L"Raster"_bstr, Variant(scene)));
    ASSERT_EQ(computed->Init(create<IRasterFunction>(CLSID_GeometricFunction).get(), arguments.get()), S_OK);
    EXPECT_TRUE(SARUtil::GetNativeRasterDataset(need<IRasterDataset>(computed).get(), &native));
    EXPECT_TRUE(sameObject(native.get(), scene.get()));

    const auto stacked = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const auto both = makeArguments({{L"DEM", Variant(terrain)}, {L"Raster", Variant(scene)}, {L"Bands", longs({0})}});
    ASSERT_EQ(stacked->Init(create<IRasterFunction>(CLSID_ExtractBandFunction).get(), both.get()), S_OK);
    need<IDataset>(stacked)->put_BrowseName(L"scene"_bstr);
    EXPECT_TRUE(SARUtil::GetNativeRasterDataset(need<IRasterDataset>(stacked).get(), &native));
    EXPECT_TRUE(sameObject(native.get(), scene.get()));

    const auto unbound = need<IRasterDataset>(create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset));
    EXPECT_FALSE(SARUtil::GetNativeRasterDataset(unbound.get(), &native));
    // The scene found before must be cleared when the search fails.
    EXPECT_FALSE(native);
    EXPECT_FALSE(SARUtil::GetNativeRasterDataset(static_cast<IRaster*>(nullptr), &native));
}
