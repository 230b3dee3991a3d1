/*
 * Exercises the flattening operator on a small synthetic scene of 400 by 300 pixels over a flat
 * terrain. Product supplies the scene, and Flattening puts it into the operator directly, without
 * the factory, and opens its protected steps. Tests of whole images call Initialize first and then
 * Execute, reading the result back from TIFF files in a temporary folder or from rasters that the
 * test itself must release. Many expectations are ratios, missing pixels or comparisons between
 * two runs, so they do not depend on absolute brightness.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "sar/terrain/RadarSceneFixture.h"
#include "sar/terrain/RadiometricTerrainFlatteningOperator.h"
#include "sar/terrain/TerrainModel.h"
#include "sar/terrain/TiePointGeocoding.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace TerrainFlattening;
using namespace testing_support;
using testing::ElementsAre;

namespace {

constexpr int32_t lines = 300, samples = 400;

// Heights of 0.4 degrees around the equator.
ComPtr<IRaster> makePlain(double left, double height = 0) {
    // 400 cells of 0.001 degrees reach from `left` to `left` + 0.4 and from -0.1 to 0.3 in
    // latitude. A `left` of 4 covers the scene of Product; 6 and 7 miss it.
    return makeRaster({.columns = 400, .rows = 400, .type = rstPixelF32, .left = left, .bottom = -0.1, .cellSize = 0.001, .wkid = 4326,
                       .value = [&](int32_t, int32_t, int32_t) { return height; }});
}

// A georeferenced image after calibration, in map coordinates or in image space.
ComPtr<IRaster> makeCalibrated(const std::filesystem::path& path, bool isOnMap) {
    const auto dataset = makeFile(path, {.columns = samples, .rows = lines, .type = rstPixelF32});
    placeOnMap(dataset.get(), 4, 3);
    check(need<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(4326).get()));
    ComPtr<IRadarSupportData> data;
    check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
    for (const auto& [name, value] : {std::pair(L"SAR_Product_MissionId", L"Capella"), {L"SAR_Product_Calibration", L"beta_nought"},
                                      {L"SAR_Product_CalibrationFactor", L"1"}})
        check(data->SetProperty(BString(name), Variant(value)));
    const auto raster = fullRaster(dataset.get());
    // The transformation has to go before the calibration function takes the raster as its input.
    // With `isOnMap` the raster keeps its map coordinates, and the constructor of Product then
    // throws.
    if (!isOnMap) check(need<IRasterPrivate>(raster)->RemoveGeodataXform());
    const auto arguments = create<IRadarCalibrationFunctionArguments>(CLSID_RadarCalibrationFunctionArguments);
    ComPtr<IFunctionRasterDataset> calibrated;
    check(arguments->put_Raster(raster.get()));
    check(arguments->put_CalibrationType(norvRadarBetaNought));
    check(CreateFunctionDataset(CLSID_RadarCalibrationFunction, arguments.get(), nullptr, &calibrated));
    return fullRaster(calibrated.get());
}

// Backscatter of 5 and 7, or that of an image, over a plain at sea level.
class Product : public RadarScene {
public:
    // Without an image, the two bands are constant rasters; with one, both polarisations share
    // that same raster. Tests that need other heights replace the terrain model afterwards.
    explicit Product(const ComPtr<IRaster>& image = {}) : RadarScene(lines, samples) {
        sensorCode = SARSysCnst::SensorRCM;
        slantRangeToGroundRangeCoeffsExist = false;
        isSLC = false;
        // Neither 400 columns nor 300 lines are a multiple of these sizes, so the image does not
        // divide evenly into tiles, and seams fall inside it.
        preferTileSizeColumn = 256;
        preferTileSizeRow = 200;
        // Tests rely on this number in two ways: source pixels that hold it count as missing, and
        // ComputeTile returns it for pixels outside the image.
        noData.defaultDoubleOutput = noData.defaultFloatOutput = -9999;
        // The ratio of the two values, 7 / 5 = 1.4, must survive flattening, since both bands are
        // divided by the same area. VH comes first here although VV is the first band of the
        // written file.
        for (const auto& [polarization, value] : {std::pair("VH", 5), {"VV", 7}}) {
            SARBandDescription band;
            band.noData = noData;
            band.inputDataType = band.outputDataType = SARSysCnst::DataTypeFloat32;
            band.azimuthPixelSpacing = band.rangePixelSpacing = 10;
            band.sensor = sensorCode;
            band.bandRootName = std::string("Band_001_") + polarization;
            band.measurementFileName = "image.tif";
            band.polarization = polarization;
            band.productType = "GRD";
            band.startTime = band.stopTime = "2020-06-01T10:00:00";
            band.swath = "001";
            band.unit = "Intensity";
            band.missionTakeId = band.sliceNumber = 1;
            band.numberOfLines = lines;
            band.numberOfSamples = samples;
            const auto raster = image ? image : makeRaster({.columns = samples, .rows = lines, .type = rstPixelF32,
                                                            .value = [value = value](int32_t, int32_t, int32_t) { return value; }});
            // The support data owns the band from putSourceBand on, so nothing here deletes it.
            auto* newBand = new Band(band, raster.get(), true, SARSysCnst::CalibrationBeta0, SARSysCnst::CoordinateRadar);
            newBand->SetTileDimension(preferTileSizeColumn, preferTileSizeRow);
            putSourceBand(newBand->GetBandName(), newBand);
            sourceBandNames.push_back(newBand->GetBandName());
            validCalibratedBandNames[std::string("Beta0_") + polarization] = polarization;
        }
        std::vector<ComPtr<IRaster>> heights{makePlain(4)};
        terrainModel.reset(TerrainModelFactory::NewTerrainModel(heights, nullptr, "DEFAULT"));
    }
};

// Has band names and no bands, which is enough for GetSourceProductType.
struct Named : RadarScene {
    explicit Named(std::vector<std::string> names) { sourceBandNames = std::move(names); }
};

// Starts with a complete Product in place, so a test changes just the part it is about. The
// factory is bypassed, which is why tests have to call Initialize themselves before they flatten.
class Flattening : public RadiometricTerrainFlatteningOperator {
public:
    explicit Flattening(std::vector<std::string> products = {}, std::map<std::wstring, std::wstring> paths = {}) {
        rsd.reset(new Product);
        rsd->SetRequestedOutputProducts(std::move(products));
        rsd->SetApplicationSpecificParameters(paths);
    }
    void putHeights(std::vector<ComPtr<IRaster>> heights) {
        ITerrainModel* model = TerrainModelFactory::NewTerrainModel(heights, nullptr, "DEFAULT");
        // A failed ASSERT leaves just this method, not the test that called it; the test goes on
        // with the failure recorded.
        ASSERT_TRUE(rsd->SetTerrainModel(&model));
    }
    using RadiometricTerrainFlatteningOperator::CheckRequestedSARProduct;
    using RadiometricTerrainFlatteningOperator::ComputOverSamplingFactor;
    using RadiometricTerrainFlatteningOperator::demOverSamplingFactor;
    using RadiometricTerrainFlatteningOperator::Initialize;
    using RadiometricTerrainFlatteningOperator::rsd;
    using RadiometricTerrainFlatteningOperator::scene;
};

TEST(TerrainFlatteningOperator, RequestedProducts) {
    // The first case shows the rules together: the unknown "Beta0" goes, the repeated
    // "TerrainSlope" stays once, the rest is sorted, and "Gamma0" is appended because no flattened
    // band was left. Names are case-sensitive: "gamma0" is dropped as unknown, and "Gamma0"
    // appears as the default. "Sigma0" alone is a flattened band, so nothing is added.
    const std::pair<std::vector<std::string>, std::vector<std::string>> cases[] = {
        {{"TerrainSlope", "Beta0", "LookAngle", "TerrainSlope"}, {"LookAngle", "TerrainSlope", "Gamma0"}},
        {{}, {"Gamma0"}},
        {{"gamma0"}, {"Gamma0"}},
        {{"Sigma0"}, {"Sigma0"}},
    };
    for (const auto& [wanted, products] : cases) {
        Flattening flattening(wanted);
        ASSERT_TRUE(flattening.CheckRequestedSARProduct());
        EXPECT_EQ(flattening.rsd->GetRequestedOutputProducts(), products);
    }
}

TEST(TerrainFlatteningOperator, Polarizations) {
    // The polarisations are sorted, not taken in band order: VV before VH still gives
    // "DUAL_VH_VV". A name that does not end in a polarisation gives "UNKNOWN".
    const std::pair<std::vector<std::string>, const char*> cases[] = {{{"Band_IW_VV", "Band_IW_VH"}, "DUAL_VH_VV"},
                                                                      {{"Band_001_CH", "Band_001_CV"}, "DUAL_CH_CV"},
                                                                      {{"Band_001_HH"}, "HH"},
                                                                      {{"Band_001"}, "UNKNOWN"}};
    for (const auto& [names, type] : cases) {
        Flattening flattening;
        flattening.rsd.reset(new Named(names));
        EXPECT_EQ(flattening.GetSourceProductType(), type);
    }
}

TEST(TerrainFlatteningOperator, DensityOfKnownTerrains) {
    // Cells of 3 seconds are three times as wide as those of 1 second, and so is the factor: 13.5
    // against 4.5. An unknown terrain leaves the factor at 1.
    for (const auto& [name, factor] : {std::pair("SRTM 3 Sec", 13.5), {"SRTM 1 Sec HGT", 4.5}, {"GETASSE30", 1.5}, {"UNKNOWN", 1.0}}) {
        Flattening flattening;  // pixels of 10 m
        flattening.rsd->SetDEMName(name);
        ASSERT_TRUE(flattening.ComputOverSamplingFactor());
        EXPECT_EQ(flattening.demOverSamplingFactor, factor) << name;
    }
}

TEST(TerrainFlatteningOperator, Margins) {
    // Four different values, so that a swapped pair of arguments would show.
    const OverlapPercentage margins(0.1, 0.2, 0.3, 0.4);
    EXPECT_THAT((std::vector{margins.above, margins.below, margins.left, margins.right}), ElementsAre(0.1, 0.2, 0.3, 0.4));
    EXPECT_THROW(OverlapPercentage(0.1, NAN, 0.3, 0.4), std::invalid_argument);

    RadarScene product;
    Scene scene{.rsd = &product, .resampler = nullptr, .demMinHeight = 0, .demMaxHeight = 500};
    auto found = ComputeTileOverlapPercentage(scene, {0, 0, 512, 512});
    ASSERT_TRUE(found);
    // The height range of 500 is stretched by 1.6 and divided by the tile's width of 5120, which
    // gives 0.15625. With the basic margin of 0.1 that makes 0.25625. The far side keeps the basic
    // 0.1, as the next line checks.
    EXPECT_NEAR(found->left, 0.1 + 1.6 * 500 / 5120, 1e-12);  // towards the radar
    EXPECT_THAT((std::vector{found->above, found->below, found->right}), testing::Pointwise(testing::DoubleNear(1e-12), {0.3, 0.3, 0.1}));
    // A window that is a single pixel in one direction has no usable extent, so no margins are
    // found.
    EXPECT_FALSE(ComputeTileOverlapPercentage(scene, {0, 0, 1, 512}));

    // One degree of latitude from the first line to the last, and one of longitude from the first
    // column to the last. The geocoding gets the addresses of both grids, so they are declared
    // before it and outlive it.
    const TiePointGrid latitudes(0, 0, 1000, 1000, 2, 2, 1000, 800, "latitude", "deg", {0, 0, 1, 1});
    const TiePointGrid longitudes(0, 0, 1000, 1000, 2, 2, 1000, 800, "longitude", "deg", {4, 5, 4, 5});
    TiePointGeocoding geocoding(&latitudes, &longitudes);
    product.geocoding = &geocoding;
    for (const bool nearRangeOnLeft : {true, false}) {  // shadows are as long with tie points as without
        product.nearRangeOnLeft = nearRangeOnLeft;
        found = ComputeTileOverlapPercentage(scene, {0, 0, 512, 100});
        ASSERT_TRUE(found);
        // The narrower window is 1000 wide, so the margin towards the radar is 0.1 + 800 / 1000 =
        // 0.9. It must change sides when the near range does, while the other side stays at 0.1.
        EXPECT_NEAR(nearRangeOnLeft ? found->left : found->right, 0.1 + 1.6 * 500 / 1000, 1e-12);
        EXPECT_NEAR(nearRangeOnLeft ? found->right : found->left, 0.1, 1e-12);
    }
}

TEST(TerrainFlatteningOperator, WritesFlattenedBands) {
    const TemporaryFolder folder;
    const auto target = folder / "flat.tif", mask = folder / "mask.tif";
    Flattening flattening({"Gamma0", "ShadowMask"},
                          {{L"TargetPath", target.wstring()}, {L"GeometricDistortionMasksOutputPath", mask.wstring()}});
    ASSERT_TRUE(flattening.Initialize());
    std::vector<double> first;
    // The second run writes to the same paths, so it must replace the existing files and give the
    // same pixels. The dataset and raster are declared inside the loop, which releases them before
    // the next run writes.
    for (int run = 0; run < 2; ++run) {
        ASSERT_TRUE(flattening.Execute()) << run;
        const auto dataset = openDataset(target);
        const auto raster = fullRaster(dataset.get());
        rstPixelType type = rstPixelUnknown;
        check(need<IRasterProps>(raster)->get_PixelType(&type));
        EXPECT_EQ(type, rstPixelF32);
        const auto names = need<IRasterKeyProperties>(dataset);
        for (const auto& [band, name] : {std::pair(0, L"VV"), {1, L"VH"}}) {
            Variant value;
            check(names->GetBandProperty(L"BandName"_bstr, band, value.Out()));
            EXPECT_EQ(String(BString(value.bstrVal)), String(name));
        }
        // The pixels come band after band: the first 300 * 400 belong to VV, the rest to VH.
        const auto pixels = readPixels(raster.get());
        ASSERT_EQ(pixels.size(), size_t(2 * lines * samples));
        // Five pixels at the edges are left out. Columns end one earlier, at 393, because the loop
        // also reads the neighbour on the right, and 394 is the last column inside that border.
        for (int32_t row = 5; row < lines - 5; ++row)
            for (int32_t column = 5; column < samples - 6; ++column) {
                const size_t pixel = size_t(row) * samples + size_t(column);
                // Over a plain, neighbours may differ slightly with the changing angle of view,
                // but not by more than 2 %. A seam between tiles, such as the one between columns
                // 255 and 256, would exceed that if the tiles did not fit together.
                ASSERT_NEAR(pixels[pixel] / pixels[pixel + 1], 1, 0.02) << row << ' ' << column;
                // VV divided by VH at the same pixel. The tolerance is far smaller than above,
                // because the area cancels out.
                ASSERT_NEAR(pixels[pixel] / pixels[pixel + size_t(lines) * samples], 1.4, 1e-5);
            }
        if (run) {
            EXPECT_EQ(pixels, first);
        }
        first = pixels;
        // The mask holds classes, so it is stored as bytes, unlike the flattened bands.
        check(need<IRasterProps>(fullRaster(openDataset(mask).get()))->get_PixelType(&type));
        EXPECT_EQ(type, rstPixelU8);
    }
}

TEST(TerrainFlatteningOperator, TakesImagesAndLeavesThemTheirPlace) {
    const TemporaryFolder folder;
    EXPECT_THROW(Product(makeCalibrated(folder / "map.tif", true)), std::invalid_argument);
    Flattening flattening;
    flattening.rsd.reset(new Product(makeCalibrated(folder / "image.tif", false)));
    flattening.rsd->SetApplicationSpecificParameters({{L"TargetPath", (folder / "flat.tif").wstring()}});
    ASSERT_TRUE(flattening.Initialize() && flattening.Execute());
    const auto flat = fullRaster(openDataset(folder / "flat.tif").get());
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    check(need<IRasterProps>(flat)->get_Extent(&extent));
    check(need<IRasterProps>(flat)->get_SpatialReference(&reference));
    // The input was in image space when it was flattened, yet the written file has the map extent
    // and the coordinate system of the original image.
    EXPECT_EQ(extentText(extent.get()), "0 0 4 3");
    EXPECT_TRUE(IsSameSpatialReference(reference.get(), spatialReference(4326).get()));
}

TEST(TerrainFlatteningOperator, CellsOfARoughPlaceNeedNotBeSquare) {
    const TemporaryFolder folder;
    std::vector<double> first;
    // The extent follows from the cells: 400 * 0.01 = 4 in width, and 300 lines of 0.01, 0.005 or
    // 0.02 give 3, 1.5 or 6 in height.
    for (const auto& [cellHeight, expected] : {std::pair(0.01, "0 0 4 3"), {0.005, "0 0 4 1.5"}, {0.02, "0 0 4 6"}}) {
        Flattening flattening;
        // The values grow by 1 per column and by 2 per line, so a shift or a resampling caused by
        // the cell shape would change them.
        flattening.rsd.reset(new Product(makeRaster(
            {.columns = samples, .rows = lines, .type = rstPixelF32, .cellSize = 0.01, .cellHeight = cellHeight, .wkid = 4326,
             .value = [](int32_t column, int32_t row, int32_t) { return 1 + column + 2 * row; }})));
        flattening.rsd->SetApplicationSpecificParameters({{L"TargetPath", (folder / "flat.tif").wstring()}});
        ASSERT_TRUE(flattening.Initialize() && flattening.Execute());
        const auto flat = fullRaster(openDataset(folder / "flat.tif").get());
        ComPtr<IEnvelope> extent;
        check(need<IRasterProps>(flat)->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), expected);
        const auto pixels = readPixels(flat.get());
        if (first.empty()) first = pixels;
        // The place affects the extent and nothing else, so the pixels have to be identical, not
        // merely close. NaN is unequal to itself, so a missing pixel would fail here too.
        EXPECT_TRUE(pixels == first) << cellHeight;
    }
}

TEST(TerrainFlatteningOperator, PixelsWithTheNumberOfMissingOnesAreMissing) {
    Flattening flattening;
    flattening.rsd.reset(new Product(makeRaster({.columns = samples, .rows = lines, .type = rstPixelF32,
                                                 .value = [](int32_t column, int32_t, int32_t) { return column == 20 ? -9999 : 5; }})));
    flattening.rsd->SetRequestedOutputProducts({"Gamma0", "IncidentAngle", "ShadowMask"});
    std::vector<std::pair<Band*, IRaster*>> products;
    ASSERT_TRUE(flattening.Initialize() && flattening.Execute(products));
    // Gamma nought for both polarisations, the incident angle and the shadow mask.
    EXPECT_EQ(products.size(), 4u);
    for (const auto& [band, raster] : products) {
        // Reads two neighbours in row 10: column 20, which is missing in the source, and column
        // 21, which is not. adopt takes over the reference that Execute handed to the caller, so
        // the raster is released at the end of the statement.
        const auto values = readPixels(ComPtr<IRaster>::adopt(raster).get(), 20, 10, 2, 1);
        // The mask has no NaN and keeps a class even where the source pixel is missing; the other
        // products must be NaN there, including the angle, which does not depend on the
        // brightness.
        EXPECT_EQ(std::isnan(values[0]), band->GetBandName() != "ShadowMask") << band->GetBandName();
        EXPECT_GT(values[1], 0) << band->GetBandName();
    }
}

TEST(TerrainFlatteningOperator, SaysWhatItNeeds) {
    RadiometricTerrainFlatteningOperator::Parameters parameters;
    EXPECT_FALSE(RadiometricTerrainFlatteningOperator::NewRadiometricTerrainFlatteningOperator(parameters, nullptr));
    // CallFailed picks up the thread's error information, so it has to be built before another
    // call can replace that information.
    EXPECT_THAT(CallFailed(E_INVALIDARG).what(), testing::HasSubstr("calibrated to beta nought"));
}

TEST(TerrainFlatteningOperator, PixelsWithoutHeightsAreNoPixels) {
    const TemporaryFolder folder;
    const auto target = folder / "flat.tif", mask = folder / "mask.tif";
    Flattening flattening({"Gamma0", "ShadowMask", "TerrainSlope"},
                          {{L"TargetPath", target.wstring()}, {L"GeometricDistortionMasksOutputPath", mask.wstring()}});
    // The plain ends at the middle of the first line, because it is 0.4 degrees wide and begins
    // 0.4 degrees before it. About half of the image therefore has no heights.
    const double middle = (flattening.rsd->GetFirstNearLongitude() + flattening.rsd->GetFirstFarLongitude()) / 2;
    flattening.putHeights({makePlain(middle - 0.4)});
    ASSERT_TRUE(flattening.Initialize());
    ASSERT_TRUE(flattening.Execute());
    const auto isHalf = [](const std::vector<double>& pixels) {
        const auto known = std::ranges::count_if(pixels, [](double value) { return value >= 0; });
        // Every pixel is either NaN or at least 0. A leftover -9999 would be neither, and the sum
        // would fall short.
        EXPECT_EQ(std::ranges::count_if(pixels, [](double value) { return std::isnan(value); }) + known, ptrdiff_t(pixels.size()));
        EXPECT_NEAR(double(known) / double(pixels.size()), 0.5, 0.1);
    };
    isHalf(readPixels(fullRaster(openDataset(target).get()).get()));
    const auto classes = readPixels(fullRaster(openDataset(mask).get()).get());
    EXPECT_TRUE(std::ranges::none_of(classes, [](double value) { return std::isnan(value); }));

    std::vector<std::pair<Band*, IRaster*>> products;
    // "TerrainSlope" has no path, so the run above did not write it. This form of Execute returns
    // it, and its missing pixels are checked here.
    ASSERT_TRUE(flattening.Execute(products));
    // The raster is adopted before the name is tested, so the mask's reference is released as
    // well.
    for (const auto& [band, raster] : products)
        if (const auto product = ComPtr<IRaster>::adopt(raster); band->GetBandName() != "ShadowMask") isHalf(readPixels(product.get()));
}

TEST(TerrainFlatteningOperator, AnyRasterOfTheTerrainCounts) {
    const auto flatten = [](std::vector<ComPtr<IRaster>> heights) {
        Flattening flattening;
        flattening.putHeights(std::move(heights));
        std::vector<std::pair<Band*, IRaster*>> products;
        EXPECT_TRUE(flattening.Initialize() && flattening.Execute(products));
        std::vector<double> pixels;
        // Adopts each raster in turn to release it, and keeps the pixels of the last product for
        // the comparison.
        for (const auto& [band, raster] : products) pixels = readPixels(ComPtr<IRaster>::adopt(raster).get());
        return pixels;
    };
    const auto expected = flatten({makePlain(4, 3000)});
    // NaN is not greater than 0, so this also proves that the reference image has no missing
    // pixels.
    ASSERT_TRUE(std::ranges::all_of(expected, [](double value) { return value > 0; }));
    // The first raster lies beside the image and must not hide the second one, whatever it holds:
    // real heights, NaN or a huge negative number. Heights of 0 used by mistake instead of 3000
    // would show in the result.
    for (const double elsewhere : {0.0, double(NAN), -3.4e38, 7.0}) {
        const auto first = makePlain(6, elsewhere);
        // The first raster declares 3000 as missing, which is exactly the height stored in the
        // second.
        if (elsewhere == 7) check(need<IRasterProps>(first)->put_NoDataValue(Variant(3000.0)));  // does not apply to the others
        EXPECT_THAT(flatten({first, makePlain(4, 3000)}), testing::Pointwise(testing::DoubleNear(1e-4), expected)) << elsewhere;
    }
    // Heights in metres of a map, 60 km wide, that are then read in degrees. The square spans
    // longitudes of about 3.95 to 4.49 and so contains the plain it is compared with.
    const auto projected = makeRaster({.columns = 600, .rows = 600, .type = rstPixelF32, .left = 440000, .bottom = -15000, .cellSize = 100,
                                       .wkid = 3857, .value = [](int32_t, int32_t, int32_t) { return 3000; }});
    check(need<IRasterProps>(projected)->put_SpatialReference(spatialReference(4326).get()));
    const auto joined = makePlain(4, 3000);
    // The second band holds heights of 0. The result must match 3000, so the heights have to come
    // from the first band.
    check(need<IRasterBandCollection>(joined)->AppendBands(need<IRasterBandCollection>(makePlain(4)).get()));
    for (const auto& heights : {projected, joined})
        EXPECT_THAT(flatten({heights}), testing::Pointwise(testing::DoubleNear(1e-3), expected));
    Flattening nowhere;
    nowhere.putHeights({makePlain(4, NAN)});
    // A terrain without a single height is refused before any image is flattened.
    EXPECT_FALSE(nowhere.Initialize());
}

TEST(TerrainFlatteningOperator, TheTerrainMustReachTheImage) {
    const TemporaryFolder folder;
    for (const double left : {4, 7}) {  // the first covers the image, though it has no heights there, as at sea
        Flattening flattening({}, {{L"TargetPath", (folder / "flat.tif").wstring()}});
        // The plain at 6 has heights but misses the image. It is there so that Initialize finds
        // some heights and the difference appears in Execute: a raster at 4 reaches the image even
        // without heights, one at 7 does not.
        flattening.putHeights({makePlain(6), makePlain(left, NAN)});
        ASSERT_TRUE(flattening.Initialize());
        EXPECT_EQ(flattening.Execute(), left == 4) << left;
    }
    EXPECT_THAT(CallFailed(E_INVALIDARG).what(), testing::HasSubstr("The terrain model does not cover the image."));
}

TEST(TerrainFlatteningOperator, UnreadableHeightsAreNoMissingOnes) {
    const TemporaryFolder folder;
    const auto path = folder / "heights.tif";
    makeFile(path, {.columns = 400, .rows = 400, .type = rstPixelF32, .left = 4, .bottom = -0.1, .cellSize = 0.001, .wkid = 4326});
    const auto heights = fullRaster(openDataset(path).get());
    // The file is cut after it was opened, so the raster still knows its size and place, but its
    // pixels are gone.
    std::filesystem::resize_file(path, 1000);
    Flattening flattening;
    ASSERT_TRUE(flattening.Initialize());
    // The heights are replaced after Initialize, so that Execute is the step that meets the
    // unreadable file.
    flattening.putHeights({heights});
    std::vector<std::pair<Band*, IRaster*>> products;
    EXPECT_FALSE(flattening.Execute(products));
    EXPECT_THAT(CallFailed(E_INVALIDARG).what(), testing::HasSubstr("The heights can't be read."));
}

TEST(TerrainFlatteningOperator, AnySizeOfTilesCoversTheImage) {
    // With 399 by 299, one column and one line remain, and margins can't be computed for a window
    // one pixel wide. With 4096 by 1024, a single tile exceeds the image on both sides.
    for (const auto& [columns, rows] : {std::pair(399, 299), {4096, 1024}}) {  // a pixel is left over; larger than the image
        Flattening flattening;
        ASSERT_TRUE(flattening.Initialize());
        ASSERT_TRUE(flattening.rsd->SetPreferTileSizeColumn(size_t(columns)) && flattening.rsd->SetPreferTileSizeRow(size_t(rows)));
        std::vector<std::pair<Band*, IRaster*>> products;
        ASSERT_TRUE(flattening.Execute(products)) << columns;
        ASSERT_EQ(products.size(), 2u);
        for (const auto& [band, raster] : products) {
            const auto values = readPixels(ComPtr<IRaster>::adopt(raster).get());
            EXPECT_TRUE(std::all_of(values.begin(), values.end(), [](double value) { return value > 0; })) << columns;
        }
    }
}

TEST(TerrainFlatteningOperator, TellsWhenNothingCanBeWritten) {
    const TemporaryFolder folder;
    Flattening nowhere({}, {{L"TargetPath", (folder / "missing" / "flat.tif").wstring()}});
    ASSERT_TRUE(nowhere.Initialize());
    EXPECT_FALSE(nowhere.Execute());
    // The failed run must not leave a partial file behind.
    EXPECT_TRUE(std::filesystem::is_empty(folder / "."));
    // The first path is good and the second is not: one product that can't be written makes the
    // whole call fail.
    Flattening half({"Gamma0", "ShadowMask"}, {{L"TargetPath", (folder / "flat.tif").wstring()},
                                               {L"GeometricDistortionMasksOutputPath", (folder / "missing" / "mask.tif").wstring()}});
    ASSERT_TRUE(half.Initialize());
    // Puts an older error on the thread, to check that the failure of Execute comes out in front
    // of it.
    RasterUtil::ChainError(E_FAIL, IRaster::iid, L"test", L"An older failure", nullptr);
    EXPECT_FALSE(half.Execute());
    ComPtr<IErrorInfo> newest;
    BString reason;
    // GetErrorInfo also clears the thread's error, so the description is taken from the object it
    // returned.
    ASSERT_EQ(GetErrorInfo(0, &newest), S_OK);
    check(newest->GetDescription(&reason));
    EXPECT_THAT(String(reason).ToUtf8(), testing::HasSubstr("missing"));
}

TEST(TerrainFlatteningOperator, BlocksThatBeginBeforeTheImage) {
    Flattening flattening({"Sigma0"});
    ASSERT_TRUE(flattening.Initialize());
    constexpr int32_t rows = 40, columns = 60;
    const std::vector<float> pixels(size_t(rows * columns), 3);
    const auto compute = [&](double x, double y) {
        std::vector<std::pair<SARSysCnst::SARProductCode, double*>> results;
        const std::vector codes{SARSysCnst::ProductSigma0};
        EXPECT_TRUE(flattening.ComputeTile(pixels.data(), rows, columns, makePnt(x, y).get(), results, &codes));
        std::vector<std::vector<double>> values;
        // Copies the array before freeing it, since the caller of ComputeTile owns it.
        for (const auto& [code, array] : results) values.emplace_back(array, array + pixels.size()), delete[] array;
        return values;
    };
    // The position is that of the first pixel, as column and row, and may be negative and
    // fractional. -3.4 is rounded to -3, so column 8 of the second block is column 5 of the image,
    // and row 7 is row 5.
    const auto inside = compute(0, 0), before = compute(-3.4, -2);
    ASSERT_EQ(inside.size(), 2u);
    ASSERT_EQ(before.size(), 2u);
    for (size_t product = 0; product < 2; ++product) {
        // Column 2 falls on image column -1, and in the next check row 1 falls on image row -1.
        // Both are outside and get the NoData number, not NaN.
        EXPECT_EQ(before[product][5 * columns + 2], -9999);
        EXPECT_EQ(before[product][1 * columns + 10], -9999);
        EXPECT_NEAR(before[product][7 * columns + 8] / inside[product][5 * columns + 5], 1, 1e-3);
    }
    std::vector<std::pair<SARSysCnst::SARProductCode, double*>> results;
    // ComputeTile refuses a list that has just the incident angle.
    const std::vector angle{SARSysCnst::ProductIncidentAngle};
    EXPECT_FALSE(flattening.ComputeTile(pixels.data(), rows, columns, makePnt(0, 0).get(), results, &angle));
}

}

}
