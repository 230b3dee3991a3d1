#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// Gains of 1 to 8, one per column.
constexpr char rcmProduct[] = R"({"SAR_Product_MissionId": "RCM-1", "SAR_Calibration_Sigma_CalibrationVectors:HH":
    {"pixelFirstLutValue": 0, "stepSize": 1, "numberOfValues": 8, "gains": "1 2 3 4 5 6 7 8"}})";

struct Product {
    TemporaryFolder folder;
    ComPtr<IRasterDataset> dataset;

    explicit Product(const char* json, rstPixelType type = rstPixelU16, const std::vector<const wchar_t*>& bands = {L"HH"}) {
        const auto value = [](int32_t, int32_t row, int32_t) { return row ? 10 : 2; };
        dataset = makeFile(folder / "product.tif", {.columns = 8, .rows = 2, .bands = int32_t(bands.size()), .type = type, .value = value});
        ComPtr<IRadarSupportData> data;
        for (size_t i = 0; i < bands.size(); ++i)
            check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, int32_t(i), Variant(bands[i])));
        check(need<IRasterKeyProperties>(dataset)->SetProperty(L"Unit"_bstr, Variant(L"Amplitude")));
        check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
        check(static_cast<RadarSupportData*>(data.get())->Load(String816(json)));
    }
};

HRESULT bind(const ComPtr<IRaster>& raster, norvRadarCalibration type, IRaster** result = nullptr) {
    const auto arguments = create<IRadarCalibrationFunctionArguments>(CLSID_RadarCalibrationFunctionArguments);
    check(arguments->put_Raster(raster.get()));
    check(arguments->put_CalibrationType(type));
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    const HRESULT bound = dataset->Init(create<IRasterFunction>(CLSID_RadarCalibrationFunction).get(), arguments.get());
    if (SUCCEEDED(bound) && result) fullRaster(dataset.get()).copyTo(result);
    return bound;
}

std::string messageOfFailure() {  // of the last one; it is taken
    ComPtr<IErrorInfo> error;
    BString message;
    if (GetErrorInfo(0, &error) == S_OK && error) error->GetDescription(&message);
    return String(message).ToUtf8();
}

TEST(RadarCalibrationFunction, CalibratesInTheImageWhateverTheGrid) {
    const Product product(rcmProduct);
    const auto raster = fullRaster(product.dataset.get());
    ComPtr<IRaster> result;
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get()), "4 2 1.33333 1 0.8 0.666667 0.571429 0.5 / 100 50 33.3333 25 20 16.6667 14.2857 12.5");
    Variant unit;
    EXPECT_EQ(need<IRasterKeyProperties>(result)->GetProperty(L"Unit"_bstr, unit.Out()), S_OK);
    EXPECT_EQ(unit.Text(), L"Intensity");

    // A part at half the size still uses the gains of its own columns: 6 and 8 of the nearest pixels.
    const auto props = need<IRasterProps>(raster);
    check(props->put_Extent(makeEnvelope(4, 0, 8, 2).get()));
    check(props->put_Width(4));
    check(props->put_Height(2));
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get()), "0.8 0.666667 0.571429 0.5 / 20 16.6667 14.2857 12.5");
    check(props->put_Width(2));
    check(props->put_Height(1));
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get()), "16.6667 12.5");
}

TEST(RadarCalibrationFunction, HidesWhatItsRasterHides) {
    const Product product(rcmProduct);
    const auto raster = fullRaster(product.dataset.get());
    check(need<IRasterProps>(raster)->put_NoDataValue(Variant(2)));
    for (const auto& [type, expected] : {std::pair(norvRadarNone, ". / 10"), std::pair(norvRadarSigmaNought, ". / 100")}) {
        ComPtr<IRaster> result;
        ASSERT_EQ(bind(raster, type, &result), S_OK);
        EXPECT_EQ(pixels(result.get(), 0, 0, 1, 2), expected);
    }
}

TEST(RadarCalibrationFunction, ReadsSingleBandsOnManyThreads) {
    Product product(R"({"SAR_Product_MissionId": "RCM-1",
        "SAR_Calibration_Beta_CalibrationVectors:HH": {"stepSize": 1, "numberOfValues": 1, "gains": "2"},
        "SAR_Calibration_Beta_CalibrationVectors:HV": {"stepSize": 1, "numberOfValues": 1, "gains": "4"}})", rstPixelU16, {L"HH", L"HV"});
    ComPtr<IRaster> result;
    ASSERT_EQ(bind(fullRaster(product.dataset.get()), norvRadarBetaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get(), 0, 0, 1, 2), "2 / 50 | 1 / 25");
    EXPECT_EQ(runWorkers(200, 8, [&](int64_t item, int32_t) {
        ComPtr<IRaster> single;
        CloneAs(result.get(), &single);
        need<IRasterBandCollection>(single)->Remove(int32_t(item % 2));
        return pixels(single.get(), 0, 0, 1, 2) == (item % 2 ? "2 / 50" : "1 / 25") ? S_OK : E_FAIL;
    }), S_OK);
}

// Seen from the other side: the first column in map coordinates is the last one of the image.
TEST(RadarCalibrationFunction, TakesTheColumnsOfAnImageThatIsWarped) {
    const Product product(rcmProduct);
    const auto image = create<IPointCollection>(CLSID_Multipoint), map = create<IPointCollection>(CLSID_Multipoint);
    for (const auto& [x, y] : {std::pair(0, 0), std::pair(8, 0), std::pair(0, 2)}) {
        check(image->AddPoint(makePoint(x, y).get()));
        check(map->AddPoint(makePoint(108 - x, y).get()));
    }
    const auto mirror = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(mirror->DefineFromControlPoints(image.get(), map.get(), 1));
    check(need<IGeoDatasetSchemaEdit2>(product.dataset)->AlterGeodataXform(mirror.get()));

    const auto raster = fullRaster(product.dataset.get());
    ComPtr<IRaster> result;
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    check(need<IRasterProps>(result)->get_Extent(&extent));
    EXPECT_EQ(extentText(extent.get()), "100 0 108 2");
    EXPECT_EQ(pixels(result.get()), "0.5 0.571429 0.666667 0.8 1 1.33333 2 4 / 12.5 14.2857 16.6667 20 25 33.3333 50 100");

    check(need<IRasterPrivate>(raster)->RemoveGeodataXform());
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get()), "4 2 1.33333 1 0.8 0.666667 0.571429 0.5 / 100 50 33.3333 25 20 16.6667 14.2857 12.5");
    ComPtr<IRasterDataset> dataset;  // still has the georeferencing of the image
    ComPtr<IGeodataXform> xform;
    check(need<IRaster2>(result)->get_RasterDataset(&dataset));
    check(need<IGeoDataset2>(dataset)->get_GeodataXform(&xform));
    EXPECT_TRUE(areEqual(xform, mirror));
}

// Cells in map coordinates are square, those of the image are not: more columns there than here.
TEST(RadarCalibrationFunction, CountsTheColumnsOfTheImageNotThoseOfTheMap) {
    const Product product(rcmProduct);
    const auto stretch = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(stretch->DefineFromEnvelopes(makeEnvelope(0, 0, 8, 2).get(), makeEnvelope(100, 0, 112, 2).get()));
    check(need<IGeoDatasetSchemaEdit2>(product.dataset)->AlterGeodataXform(stretch.get()));
    const auto raster = fullRaster(product.dataset.get());
    check(need<IRasterPrivate>(raster)->RemoveGeodataXform());
    check(need<IRasterProps>(raster)->put_Width(8));
    ComPtr<IRaster> result;
    ASSERT_EQ(bind(raster, norvRadarSigmaNought, &result), S_OK);
    EXPECT_EQ(pixels(result.get()), "4 2 1.33333 1 0.8 0.666667 0.571429 0.5 / 100 50 33.3333 25 20 16.6667 14.2857 12.5");
}

TEST(RadarCalibrationFunction, FollowsFromTheIncidenceAngle) {
    const std::string iceye = R"({"SAR_Product_MissionId": "ICEYE-X7", "SAR_Product_ProductLevel": "%",
        "SAR_Product_CalibrationFactor": "0.5", "SAR_Product_RangePixelSpacing": "10",
        "SAR_Product_CoordFirstNear": "% 1 0 0", "SAR_Product_CoordFirstFar": "4 1 0 0",
        "SAR_Product_IncidenceAngleCoefficients": {"coefficients": [{"number": "1", "value": "30"}, {"number": "2", "value": "0.5"}]}})",
                      capella = R"({"SAR_Product_MissionId": "capella", "SAR_Product_Calibration": "beta_nought",
        "SAR_Product_CalibrationFactor": "1", "SAR_Product_IncidenceAngle": "30"})";
    const auto fill = [](std::string text, const char* level, const char* nearColumn) {
        text.replace(text.find('%'), 1, level);
        return text.replace(text.find('%'), 1, nearColumn);
    };
    const struct { std::string json; norvRadarCalibration type; const char* first; } cases[] = {
        {fill(iceye, "GRD", "1"), norvRadarBetaNought, "4 3.48689 3.11145 2.82843"},   // from 30 degrees on, 5 more with each column
        {fill(iceye, "GRD", "1"), norvRadarGammaNought, "2.3094 2.44155 2.61081 2.82843"},
        {fill(iceye, "GRD", "8"), norvRadarBetaNought, "2.20676 2.3094 2.44155 2.61081"},  // begins at far range, with 65 degrees
        {fill(iceye, "SLC", "1"), norvRadarSigmaNought, "1 1.14715 1.28558 1.41421"},
        {capella, norvRadarSigmaNought, "2 2 2 2"},
        {capella, norvRadarGammaNought, "2.3094 2.3094 2.3094 2.3094"}};
    for (const auto& [json, type, first] : cases) {
        const Product product(json.c_str());
        ComPtr<IRaster> result;
        ASSERT_EQ(bind(fullRaster(product.dataset.get()), type, &result), S_OK);
        EXPECT_EQ(pixels(result.get(), 0, 0, 4, 1), first) << json << type;
    }
}

TEST(RadarCalibrationFunction, TakesItsTypeByNumberOnly) {
    const Product product(rcmProduct);
    for (const auto& [type, bound] : {std::pair(L"1", S_OK), {L"SigmaNought", E_INVALIDARG}}) {
        const auto arguments = create<IRasterFunctionArguments>(CLSID_RasterFunctionArguments);
        check(arguments->PutValue(L"Raster"_bstr, Variant(product.dataset)));
        check(arguments->PutValue(L"CalibrationType"_bstr, Variant(type)));
        EXPECT_EQ(create<IRasterFunction>(CLSID_RadarCalibrationFunction)->Bind(arguments.get()), bound) << String(type).ToUtf8();
    }
}

TEST(RadarCalibrationFunction, KnowsWhatEachMissionOffers) {
    constexpr char iceye[] = R"({"SAR_Product_MissionId": "ICEYE-X7", "SAR_Product_ProductLevel": "GRD",
        "SAR_Product_CalibrationFactor": "0.5"})";
    constexpr char capella[] = R"({"SAR_Product_MissionId": "capella", "SAR_Product_Calibration": "gamma_nought",
        "SAR_Product_CalibrationFactor": "0.5"})";
    const struct { const char* json; norvRadarCalibration type; HRESULT bound; std::string first; } cases[] = {
        {rcmProduct, norvRadarNone, S_OK, "2"},
        {rcmProduct, norvRadarGammaNought, E_FAIL, ""},  // no table
        {R"({"SAR_Product_MissionId": "S1A", "SAR_Product_Version": "2.33"})", norvRadarBetaNought, RASTER_E_OLD_PRODUCT, ""},
        {iceye, norvRadarSigmaNought, S_OK, "2"},
        {iceye, norvRadarBetaNought, E_NOTIMPL, ""},
        {capella, norvRadarGammaNought, S_OK, "1"},
        {capella, norvRadarSigmaNought, E_NOTIMPL, ""}};
    for (const auto& [json, type, bound, first] : cases) {
        const Product product(json);
        ComPtr<IRaster> result;
        EXPECT_EQ(bind(fullRaster(product.dataset.get()), type, &result), bound) << json;
        EXPECT_THAT(messageOfFailure(), testing::HasSubstr(bound == E_NOTIMPL ? "'CalibrationType'" : FAILED(bound) ? "'Raster'" : ""));
        rstPixelType pixelType = rstPixelUnknown;
        if (result) need<IRasterProps>(result)->get_PixelType(&pixelType);
        EXPECT_EQ(pixelType, result ? rstPixelF32 : rstPixelUnknown);
        EXPECT_EQ(result ? pixels(result.get(), 0, 0, 1, 1) : "", first) << json;
    }
    EXPECT_EQ(bind(makeRaster(), norvRadarBetaNought), E_FAIL);
    EXPECT_THAT(messageOfFailure(), testing::HasSubstr("'Raster'"));

    const Product complex(rcmProduct, rstPixelC16);
    for (const auto& [type, expected] : {std::pair(norvRadarNone, rstPixelC16), std::pair(norvRadarSigmaNought, rstPixelF32)}) {
        ComPtr<IRaster> result;
        rstPixelType pixelType = rstPixelUnknown;
        ASSERT_EQ(bind(fullRaster(complex.dataset.get()), type, &result), S_OK);
        need<IRasterProps>(result)->get_PixelType(&pixelType);
        EXPECT_EQ(pixelType, expected);
    }
}

}

}
