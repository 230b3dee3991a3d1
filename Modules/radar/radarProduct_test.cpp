#include <fstream>
#include <gtest/gtest.h>
#include <set>
#include <gdal_priv.h>
#include "Modules/testing/testing.h"
#include "paths/Opening.h"

inline namespace tessarin {

namespace {

using namespace testing_support;
namespace fs = std::filesystem;

void write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

ComPtr<IRadarSupportData> supportData(const fs::path& path) {
    ComPtr<IRadarSupportData> data;
    const auto dataset = query<IRadarDataset>(openDataset(path));
    if (!dataset || FAILED(dataset->get_SupportData(&data))) throw ComError(E_FAIL);
    return data;
}

// Strings unchanged, lists and records as JSON.
std::string get(IRadarSupportData* data, const wchar_t* name) {
    Variant value;
    BString text;
    if (FAILED(data->GetProperty(const_cast<BSTR>(name), value.Out()))) return "none";
    if (value.vt == VT_BSTR) return value.Text().ToUtf8();
    if (const auto list = query<IJSONArray>(value.Object())) list->ToText(0, &text);
    else if (const auto record = query<IJSONObject>(value.Object())) record->ToText(0, &text);
    return String(text).ToUtf8();
}

struct Expected { const wchar_t* name; const char* value; };
void expect(IRadarSupportData* data, std::initializer_list<Expected> all) {
    for (const auto& [name, value] : all) EXPECT_EQ(get(data, name), value) << String(name).ToUtf8();
}

HRESULT open(const fs::path& path) {
    ComPtr<IRasterDatasetInit> dataset;
    HxCreateInstance(CLSID_GdalRasterDataset, dataset);
    return dataset->Open(nullptr, BString(String(path.c_str())));
}

std::string keyProperty(IUnknown* dataset, const wchar_t* name) {
    Variant value;
    return query<IRasterKeyProperties>(dataset)->GetProperty(const_cast<BSTR>(name), value.Out()) == S_OK ? value.Text().ToUtf8() : "none";
}

// Two polarisations of two swaths, one pixel value for each image.
struct Sentinel1 : testing::Test {
    TemporaryFolder folder;
    const fs::path product = folder / "S1A_TEST.SAFE";

    static std::string header(const std::string& polarisation, const std::string& swath) {
        return "<adsHeader><missionId>S1A</missionId><productType>SLC</productType><polarisation>" + polarisation
               + "</polarisation><mode>S3</mode><swath>" + swath
               + "</swath><startTime>2021-06-15T05:04:57.4</startTime><stopTime>2021-06-15T05:05:22</stopTime></adsHeader>";
    }

    static void writeImage(const fs::path& path, double value, int columns = 4, int rows = 3) {  // without georeferencing
        GDALAllRegister();
        const GDALDatasetUniquePtr image(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), columns, rows, 1, GDT_Byte, nullptr));
        image->GetRasterBand(1)->Fill(value);
    }

    void SetUp() override {
        write(product / "manifest.safe",
              R"(<x:XFDU xmlns:x="x" xmlns:safe="s"><unit textInfo="Sentinel-1 IW Level-1 SLC Product"/><safe:processing>
            <safe:resource><processing><facility><software name="Sentinel-1 IPF" version="002.10"/></facility></processing></safe:resource>
            <safe:facility><safe:software name="Sentinel-1 IPF" version="003.31"/></safe:facility></safe:processing>
            <safe:orbitReference><safe:relativeOrbitNumber type="start">45</safe:relativeOrbitNumber><safe:cycleNumber>87</safe:cycleNumber></safe:orbitReference></x:XFDU>)");
        fs::create_directories(product / "measurement");
        int number = 0;
        for (const auto& [polarisation, swath] : {std::pair("VV", "IW1"), {"VV", "IW2"}, {"VH", "IW1"}}) {
            const std::string stem =
                String().Format(L"s1a-%S-slc-%S-a-b-1-2-%03d", swath, polarisation, ++number).MakeLower().ToUtf8();
            write(product / "annotation" / (stem + ".xml"), "<product>" + header(polarisation, swath) + R"(<generalAnnotation>
                <downlinkInformationList><downlinkInformation><swath>IW1</swath><azimuthTime>2021-06-15T00:00:00.5</azimuthTime><downlinkValues><dataFormat><a>256</a><b>BAQ</b></dataFormat></downlinkValues></downlinkInformation></downlinkInformationList>
                <noiseList><noise><swath>IW1</swath><azimuthTime>2021-06-14T23:59:50</azimuthTime><numberOfNoiseLines>7</numberOfNoiseLines></noise>
                <noise><swath>IW1</swath><azimuthTime>2021-06-15T00:00:05</azimuthTime><numberOfNoiseLines>8</numberOfNoiseLines></noise>
                <noise><swath>IW2</swath><azimuthTime>2021-06-15T00:00:00</azimuthTime><numberOfNoiseLines>9</numberOfNoiseLines></noise></noiseList>
                <azimuthFmRateList><azimuthFmRate><t0>1</t0><c0>-2</c0><c1>3</c1><c2>4</c2></azimuthFmRate></azimuthFmRateList></generalAnnotation>
                <imageAnnotation><imageInformation><numberOfLines>3</numberOfLines><sliceList><slice><sliceNumber>1</sliceNumber></slice></sliceList><sliceNumber>7</sliceNumber></imageInformation></imageAnnotation>
                <swathTiming><burstList count="0"/></swathTiming><swathMerging><swathMergeList count="0"/></swathMerging>
                <geolocationGrid><geolocationGridPointList>
                <geolocationGridPoint><line>0</line><pixel>0</pixel><latitude>10</latitude><longitude>20</longitude></geolocationGridPoint>
                <geolocationGridPoint><line>0</line><pixel>3</pixel><latitude>10</latitude><longitude>23</longitude></geolocationGridPoint>
                <geolocationGridPoint><line>2</line><pixel>0</pixel><latitude>8</latitude><longitude>20</longitude></geolocationGridPoint>
                <geolocationGridPoint><line>2</line><pixel>3</pixel><latitude>8</latitude><longitude>23</longitude></geolocationGridPoint>
                </geolocationGridPointList></geolocationGrid></product>)");
            write(product / "annotation/calibration" / ("calibration-" + stem + ".xml"),
                  "<calibration>" + header(polarisation, swath) + R"(<calibrationVectorList><calibrationVector><line>0</line>
                <pixel count="2">0 3</pixel><betaNought>5 6</betaNought><sigmaNought>1 2</sigmaNought><gamma>3 4</gamma></calibrationVector></calibrationVectorList></calibration>)");
            write(product / "annotation/calibration" / ("noise-" + stem + ".xml"),
                  "<noise>" + header(polarisation, swath) + "<noiseRangeVectorList/></noise>");
            writeImage(product / "measurement" / (stem + ".tiff"), number);
        }
    }
};

TEST_F(Sentinel1, OpensByEveryName) {
    const std::pair<std::wstring, const char*> names[]{{product.wstring(), "13"},
                                                       {product.wstring() + L"/manifest.safe", "13"},
                                                       {L"SENTINEL1_CALIB:UNCALIB:" + product.wstring() + L"/manifest.safe:IW2:COMPLEX",
                                                        "2"},
                                                       {L"SENTINEL1_CALIB:UNCALIB:" + product.wstring() + L":IW1_VH:COMPLEX", "3"}};
    for (const auto& [name, values] : names) {
        ComPtr<IRasterDatasetInit> dataset;
        HxCreateInstance(CLSID_GdalRasterDataset, dataset);
        ASSERT_EQ(dataset->Open(nullptr, BString(name.c_str())), S_OK) << fs::path(name);
        const auto raster = fullRaster(dataset.get());
        ComPtr<IEnvelope> extent;
        WKSEnvelope box;
        query<IRasterProps>(raster)->get_Extent(&extent);
        extent->QueryWKSEnvelope(&box);
        EXPECT_NEAR(box.xmin + box.xmax, 43, 0.5);  // the tie points lie around 21.5 degrees east and 9 north
        EXPECT_NEAR(box.ymin + box.ymax, 18, 0.5);
        ASSERT_EQ(query<IRasterPrivate>(raster)->RemoveGeodataXform(), S_OK);
        std::string found;
        const std::vector<double> pixels = readPixels(raster.get());
        for (size_t i = 5; i < pixels.size(); i += 12) found += std::to_string(int(pixels[i]));
        EXPECT_EQ(found, values) << fs::path(name);
        BString title;
        query<IDataset>(dataset)->get_Name(&title);
        EXPECT_EQ(String(title).Right(3) == L"-VH", found == "3");
    }
}

TEST_F(Sentinel1, KeepsTheOrderOfBandsInCloudOptimisedImages) {
    std::vector<fs::path> files;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(product))
        if (entry.is_regular_file() && entry.path().filename() != "manifest.safe") files.push_back(entry.path());
    for (const fs::path& file : files) fs::rename(file, file.parent_path() / (file.stem() += "-cog" + file.extension().string()));
    expect(supportData(product).get(), {{L"SAR_Product_Polarisations", "VV VH"}});
}

TEST_F(Sentinel1, CarriesItsSupportData) {
    const auto dataset = openDataset(product);
    ComPtr<IStringArray> files;
    BString first;
    int32_t count = 0;
    ASSERT_EQ(query<IRasterDatasetFiles>(openDataset(product / "manifest.safe"))->get_Files(&files), S_OK);
    files->get_Count(&count);
    files->get_Element(0, &first);
    EXPECT_GT(count, 4);
    EXPECT_EQ(String(first), String((product / "manifest.safe").c_str()));
    const auto data = supportData(product);
    expect(
        data.get(),
        {{L"SAR_Product_Version", "3.31"},
         {L"SAR_Product_RelOrbitNumberStart", "45"},
         {L"SAR_Product_CycleNumber", "87"},
         {L"SAR_Product_Mode", "SM"},
         {L"SAR_Product_Polarisations", "VV VH"},
         {L"SAR_Product_SliceNumber", "7"},
         {L"SAR_Product_Slices", R"([{"sliceNumber":"1"}])"},
         {L"SAR_Product_AzimuthFmRates", R"([{"t0":"1","azimuthFmRatePolynomial":"-2 3 4"}])"},
         {L"SAR_Product_Bursts", "[]"},
         {L"SAR_Product_Attitudes", "none"},
         {L"SAR_Product_DownlinkInformationList",
          R"([{"swath":"IW1","azimuthTime":"2021-06-15T00:00:00.5","downlinkValues":{"dataFormat":"256 BAQ"},"numberOfNoiseLines":"8"}])"},
         {L"SAR_Product_Rows:VH", "3"},
         {L"SAR_Calibration_StartTime:IW1-SLC-VH", "2021-06-15T05:04:57.4"},
         {L"SAR_Noise_NoiseRangeVectors:IW1-SLC-VV", "[]"},
         {L"SAR_Calibration_CalibrationVectors:IW1-SLC-VV",
          R"([{"line":"0","pixel":"0 3","betaNought":"5 6","sigmaNought":"1 2","gamma":"3 4"}])"},
         {L"SAR_Noise_NoiseVectors:IW1-SLC-VV", "none"},
         {L"SAR_Product_SwathMergeList:IW1-SLC-VV", "[]"}});
    EXPECT_EQ(keyProperty(dataset.get(), L"Product Type") + keyProperty(dataset.get(), L"Swath") + keyProperty(dataset.get(), L"Unit"),
              "SLCIW1none");
}

TEST_F(Sentinel1, ReadsChangedFilesAgainAndKeepsDatasetsApart) {
    const auto first = supportData(product);
    first->SetProperty(L"SAR_Product_Version"_bstr, Variant(L"mine"));
    expect(supportData(product).get(), {{L"SAR_Product_Version", "3.31"}});
    write(product / "manifest.safe", R"(<X textInfo="Sentinel-1 Level-1 "><software name="Sentinel-1 IPF" version="002.71"/></X>)");
    expect(supportData(product).get(), {{L"SAR_Product_Version", "2.71"}, {L"SAR_Product_CycleNumber", "none"}});
}

TEST_F(Sentinel1, KeepsPyramidsBesideItsImages) {
    for (const char* name : {"s1a-iw1-slc-vv-a-b-1-2-001.tiff", "s1a-iw1-slc-vh-a-b-1-2-003.tiff"})
        writeImage(product / "measurement" / name, 1, 600, 600);
    const auto dataset = openDataset(product);
    const auto isThere = [&] {
        VARIANT_BOOL present = VARIANT_FALSE;
        query<IRasterPyramid>(dataset)->get_Present(&present);
        return present != VARIANT_FALSE;
    };
    const auto builder = query<IPyramidBuilder>(dataset);
    ASSERT_EQ(builder->Build(1, rstResampleNearest, 0, 0, VARIANT_FALSE, 0), S_OK);
    EXPECT_TRUE(isThere());
    EXPECT_TRUE(fs::exists(product / "measurement/s1a-iw1-slc-vh-a-b-1-2-003.tiff.ovr"));
    ASSERT_EQ(builder->Build(0, rstResampleNearest, 0, 0, VARIANT_FALSE, 0), S_OK);
    EXPECT_FALSE(isThere());
}

TEST_F(Sentinel1, ReadsOnlyTheRowsThatItShows) {
    constexpr int side = 4000;
    for (const char* name : {"s1a-iw1-slc-vv-a-b-1-2-001.tiff", "s1a-iw1-slc-vh-a-b-1-2-003.tiff"})
        writeImage(product / "measurement" / name, 1, side, side);
    const auto raster = fullRaster(openDataset(product).get());
    check(query<IRasterPrivate>(raster)->RemoveGeodataXform());
    check(query<IRasterProps>(raster)->put_Width(10));
    check(query<IRasterProps>(raster)->put_Height(10));
    const int64_t before = bytesMoved("rchar");
    readPixels(raster.get());
    EXPECT_GT(bytesMoved("rchar"), before);
    EXPECT_LT(bytesMoved("rchar") - before, side * side / 4);
}

TEST_F(Sentinel1, RefusesDamagedProducts) {
    const fs::path table = product / "annotation/calibration/calibration-s1a-iw1-slc-vh-a-b-1-2-003.xml",
                   image = product / "measurement/s1a-iw1-slc-vh-a-b-1-2-003.tiff";
    const fs::path copy = folder / "copy.tiff";
    fs::rename(image, copy);
    EXPECT_EQ(open(product), RASTER_E_OPEN);  // no image
    write(image,
          "<VRTDataset rasterXSize=\"4\" rasterYSize=\"3\"><VRTRasterBand dataType=\"Byte\" band=\"1\"><SimpleSource><SourceFilename>"
              + copy.string() + "</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>");
    EXPECT_EQ(open(product), RASTER_E_OPEN);  // one outside the product
    fs::remove(image);
    fs::rename(copy, image);
    EXPECT_EQ(open(product), S_OK);
    write(
        table,
        "<calibration><calibrationVectorList><calibrationVector><pixel>0 1 2</pixel><betaNought>5</betaNought></calibrationVector></calibrationVectorList></calibration>");
    EXPECT_EQ(open(product), RASTER_E_OPEN);  // columns without values
    write(table, "<calibration>");
    EXPECT_EQ(open(product), RASTER_E_OPEN);
}

TEST(RCMProduct, CarriesItsSupportData) {
    const TemporaryFolder folder;
    const auto writeProduct = [&](const std::string& image) {
        write(
            folder / "metadata/product.xml",
            R"(<product xmlns="rcmGsProductSchema"><securityAttributes><securityClassification>Non classifié</securityClassification></securityAttributes>
            <sourceAttributes><satellite>RCM-2</satellite><radarParameters><rank beam="H-5">12</rank></radarParameters>
            <rawDataAttributes><rawDataAnalysis pole="HH"><bias dataStream="Real">1</bias><bias dataStream="Imaginary">2</bias></rawDataAnalysis></rawDataAttributes>
            <orbitAndAttitude><orbitInformation><stateVector><timeStamp>2022</timeStamp><xPosition units="m">1</xPosition><yPosition>2</yPosition><zPosition>3</zPosition></stateVector></orbitInformation></orbitAndAttitude></sourceAttributes>
            <imageGenerationParameters><generalProcessingInformation><productType>GRD</productType><polarizationsInProduct>HH</polarizationsInProduct></generalProcessingInformation>
            <sarProcessingInformation><scalarLookWeights>0.5 1</scalarLookWeights><txCorrPhase12>7 8</txCorrPhase12></sarProcessingInformation></imageGenerationParameters>
            <imageReferenceAttributes><rasterAttributes><bitsPerSample dataStream="Magnitude">16</bitsPerSample></rasterAttributes></imageReferenceAttributes>
            <sceneAttributes><imageAttributes beam="H-5"><ipdf pole="HH">)"
                + image + R"(</ipdf><numLines>3</numLines><mean pole="HH">5</mean></imageAttributes></sceneAttributes></product>)");
    };
    writeProduct("../imagery/a_HH.tif");
    write(
        folder / "metadata/calibration/lutBeta_HH.xml",
        "<lut><pixelFirstLutValue>3</pixelFirstLutValue><stepSize>-1</stepSize><numberOfValues>2</numberOfValues><offset>0</offset><gains>1.5 2</gains></lut>");
    fs::create_directories(folder / "imagery");
    makeFile(folder / "imagery/a_HH.tif");
    for (const char* name : {"", "metadata/product.xml"}) {
        const auto data = supportData(folder / name);
        expect(data.get(),
               {{L"SAR_Product_Classification", "Non classifié"},
                {L"SAR_Product_Rank", R"([{"beam":"H-5","value":"12"}])"},
                {L"SAR_Product_RawDataAnalysis", R"([{"pole":"HH","bias:Real":"1","bias:Imaginary":"2"}])"},
                {L"SAR_Product_ScalarLookWeights", "0.5"},
                {L"SAR_Product_TxCorrPhase12", "7"},
                {L"SAR_Product_BitsPerSample", R"([{"dataStream":"Magnitude","value":16}])"},
                {L"SAR_Product_OrbitStateVectors", R"([{"time":"2022","position":{"x":"1","y":"2","z":"3"},"velocity":{}}])"},
                {L"SAR_Product_ImageAttributes", R"([{"beam":"H-5","numLines":"3","ipdf:HH":"../imagery/a_HH.tif","mean:HH":"5"}])"},
                {L"SAR_Calibration_Beta_CalibrationVectors:HH",
                 R"({"pixelFirstLutValue":3,"stepSize":-1,"numberOfValues":2,"offset":0.0,"gains":"1.5 2"})"},
                {L"SAR_Product_DopplerCentroid", "none"},
                {L"SAR_Product_Rows:HH", "3"}});
    }
    for (const char* image : {"../../outside.tif", "/tmp/outside.tif", ""}) {
        writeProduct(image);
        EXPECT_EQ(open(folder.path()), RASTER_E_OPEN) << image;
    }
}

TEST(ICEYEProduct, CarriesItsSupportData) {
    const TemporaryFolder folder;
    write(
        folder / "a.xml",
        R"(<Metadata><spec_version>2.1</spec_version><product_file>a.tif</product_file><product_level>GRD</product_level><satellite_name>ICEYE-X27</satellite_name>
        <polarization>VV</polarization><range_look_bandwidth>225787854.24</range_look_bandwidth><ant_elev_corr_flag>1</ant_elev_corr_flag><first_pixel_time>0.004</first_pixel_time>
        <GRSR_Coefficients><coefficient><number>2</number><value>0.2</value></coefficient><coefficient><number>1</number><value>6e5</value></coefficient><ground_range_origin>0.0</ground_range_origin></GRSR_Coefficients>
        <number_of_range_samples>5</number_of_range_samples><range_spacing>2.5</range_spacing><incidence_near>15</incidence_near><incidence_far>20</incidence_far></Metadata>)");
    makeFile(folder / "a.tif");
    makeFile(folder / "b.tif");
    for (const char* name : {"a.tif", "a.xml"})
        expect(
            supportData(folder / name).get(),
            {{L"SAR_Product_MissionId", "ICEYE"},
             {L"SAR_Product_RangeLookBandwidth", "225787854"},
             {L"SAR_Product_AntElevCorrFlag", "true"},
             {L"SAR_Product_CoordinateConversion",
              R"([{"azimuthTime":"","gr0":"0.0","grsrCoefficients":"6e5 0.2","slantRangeTime":"0.004","sr0":""}])"},
             {L"SAR_Product_IncidenceAngleCoefficients",
              R"({"zero_doppler_time":"","ground_range_origin":"0.0","coefficients":[{"number":"1","value":"15"},{"number":"2","value":"0.5"}]})"}});
    EXPECT_FALSE(query<IRadarDataset>(openDataset(folder / "b.tif")));
}

// Without its XML file an image still has the same items: as tags of a GeoTIFF in capitals, or as small datasets of an HDF5 file.
TEST(ICEYEProduct, ReadsTheItemsOfItsImage) {
    const TemporaryFolder folder;
    const std::pair<const char*, std::vector<const char*>> texts[]{
        {"satellite_name", {"ICEYE-X2"}}, {"product_level", {"SLC"}}, {"product_type", {"Stripmap"}}, {"polarization", {"VV"}},
        {"state_vector_time_utc", {"2021-01-01T00:00:00", "2021-01-01T00:00:10"}}, {"dc_estimate_time_utc", {"a", "b"}}};
    const std::pair<const char*, std::vector<double>> numbers[]{
        {"posX", {1, 2}}, {"posY", {3, 4}}, {"posZ", {5, 6}}, {"velX", {7, 8}}, {"velY", {9, 10}}, {"velZ", {11, 12.5}},
        {"coord_center", {2, 1, 50, 10}}, {"carrier_frequency", {9.65e9}}, {"dc_reference_pixel_time", {0.5}},
        {"dc_estimate_coeffs", {1, 2, 3, 4}}, {"incidence_angle_coefficients", {15.5, 1e-4}}, {"incidence_angle_ground_range_origin", {0}}};

    const fs::path tiff = folder / "ICEYE_a.tif", hdf5 = folder / "ICEYE_b.h5";
    makeFile(tiff);
    makeFile(folder / "ICEYE_preview.tif");
    write(folder / "ICEYE_preview.xml", "<notes/>");
    write(folder / "ICEYE_preview.json", "{}");
    EXPECT_FALSE(query<IRadarDataset>(openDataset(folder / "ICEYE_preview.tif")));
    {
        const GDALDatasetUniquePtr image(GDALDataset::Open(tiff.c_str(), GDAL_OF_UPDATE));
        const auto set = [&](const char* name, const std::vector<std::string>& values) {
            std::string list;
            for (const std::string& value : values) list += (list.empty() ? "" : ", ") + value;
            if (values.size() > 1) list = "[" + list + "]";
            image->SetMetadataItem(String(name).MakeUpper().ToUtf8().c_str(), list.c_str());
        };
        for (const auto& [name, values] : texts) set(name, {values.begin(), values.end()});
        for (const auto& [name, values] : numbers) {
            std::vector<std::string> written;
            for (const double value : values) written.push_back(CPLSPrintf("%.15g", value));
            set(name, written);
        }
    }
    {
        const GDALDatasetUniquePtr container(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(hdf5.c_str(), nullptr, nullptr));
        const auto root = container->GetRootGroup();
        const auto add = [&](const char* name, size_t count, const GDALExtendedDataType& type) {
            std::vector<std::shared_ptr<GDALDimension>> sides;
            if (count > 1) sides.push_back(root->CreateDimension(std::string("of_") + name, "", "", count));
            return root->CreateMDArray(name, sides, type);
        };
        const GUInt64 start[]{0, 0};
        for (const auto& [name, values] : texts) {
            const size_t count[]{values.size()};
            const auto type = GDALExtendedDataType::CreateString();
            ASSERT_TRUE(add(name, values.size(), type)->Write(start, count, nullptr, nullptr, type, values.data()));
        }
        for (const auto& [name, values] : numbers) {
            const size_t count[]{values.size()};
            const auto type = GDALExtendedDataType::Create(GDT_Float64);
            ASSERT_TRUE(add(name, values.size(), type)->Write(start, count, nullptr, nullptr, type, values.data()));
        }
        const auto rows = root->CreateDimension("rows", "", "", 2), columns = root->CreateDimension("columns", "", "", 3);
        const auto type = GDALExtendedDataType::Create(GDT_Int16);
        const size_t size[]{2, 3};
        for (const auto& [name, first] : {std::pair("s_i", 1), {"s_q", 11}}) {
            int16_t values[6];
            for (int i = 0; i < 6; ++i) values[i] = int16_t(first + i);
            ASSERT_TRUE(root->CreateMDArray(name, {rows, columns}, type)->Write(start, size, nullptr, nullptr, type, values));
        }
    }
    for (const fs::path& image : {tiff, hdf5}) {
        SCOPED_TRACE(image);
        expect(supportData(image).get(),
               {{L"SAR_Product_MissionId", "ICEYE-X2"},
                {L"SAR_Product_RadarFrequency", "9650000000"},
                {L"SAR_Product_CoordCenter", "2 1 50 10"},
                {L"SAR_Product_OrbitStateVectors",
                 R"([{"time":"2021-01-01T00:00:00","position":{"x":"1","y":"3","z":"5"},"velocity":{"x":"7","y":"9","z":"11"}},)"
                 R"({"time":"2021-01-01T00:00:10","position":{"x":"2","y":"4","z":"6"},"velocity":{"x":"8","y":"10","z":"12.5"}}])"},
                {L"SAR_Product_DopplerCentroidCoefficients",
                 R"([{"number":"1","zero_doppler_time":"a","reference_pixel_time":"0.5",)"
                 R"("coefficient":[{"number":"1","value":"1"},{"number":"2","value":"2"}]},)"
                 R"({"number":"2","zero_doppler_time":"b","reference_pixel_time":"0.5",)"
                 R"("coefficient":[{"number":"1","value":"3"},{"number":"2","value":"4"}]}])"}});
    }
    const auto raster = fullRaster(openDataset(hdf5).get());
    rstPixelType type = rstPixelUnknown;
    query<IRasterProps>(raster)->get_PixelType(&type);
    EXPECT_EQ(type, rstPixelC16);
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(makePnt(3, 2).get(), &block));
    check(raster->Read(makePnt(0, 0).get(), block.get()));
    const auto* values = planeOf(block.get(), 0).as<int16_t>();
    EXPECT_EQ(std::pair(values[10], values[11]), std::pair(int16_t(6), int16_t(16)));
}

TEST(CapellaProduct, CarriesItsSupportData) {
    const TemporaryFolder folder;
    const std::string metadata =
        R"({"product_type": "SLC", "collect": {"mode": "stripmap", "radar": {"rank": 44, "transmit_polarization": "H", "receive_polarization": "V"},
        "image": {"rows": 3, "data_type": "CInt16", "scale_factor": 0.5, "range_window": {"name": "r", "parameters": {}, "broadening_factor": 1},
        "center_pixel": {"incidence_angle": 49.5, "target_position": [1, 2, 3.5]}, "image_geometry": {"type": "pfa", "more": 1}, "terrain_models": {"focusing": {"name": "n"}},
        "nesz_polynomial": {"degree": 1, "coefficients": [1, 2]}}, "state": {"state_vectors": [{"time": "t", "position": [1, 2, 3], "velocity": [4, 5, 6]}]}}})";
    write(folder / "a_extended.json", metadata);
    makeFile(folder / "a.tif");
    for (const char* name : {"a.tif", "a_extended.json"})
        expect(supportData(folder / name).get(),
               {{L"SAR_Product_ID", "a"},
                {L"SAR_Product_MissionId", "Capella"},
                {L"SAR_Product_Polarisations", "HV"},
                {L"SAR_Product_Rank", "44"},
                {L"SAR_Product_CalibrationFactor", "0.5"},
                {L"SAR_Product_RangeWindow", R"({"name":"r","broadening_factor":1.0})"},
                {L"SAR_Product_ImageGeometry", R"({"type":"pfa"})"},
                {L"SAR_Product_CenterPixel", R"({"incidence_angle":"49.5","target_position":[1.0,2.0,3.5]})"},
                {L"SAR_Product_TerrainModels", R"([{"type":"focusing","name":"n"}])"},
                {L"SAR_Product_NeszPolynomial", R"({"degree":1,"coefficients":[1.0,2.0],"dimension":1})"},
                {L"SAR_Product_OrbitStateVectors",
                 R"([{"time":"t","position":{"x":1.0,"y":2.0,"z":3.0},"velocity":{"x":4.0,"y":5.0,"z":6.0}}])"},
                {L"SAR_Product_Constellation", "none"}});
    makeFile(folder / "CAPELLA_preview.tif");
    EXPECT_FALSE(query<IRadarDataset>(openDataset(folder / "CAPELLA_preview.tif")));
    GDALDatasetUniquePtr(GDALDataset::Open((folder / "CAPELLA_preview.tif").c_str(), GDAL_OF_UPDATE))
        ->SetMetadataItem("TIFFTAG_IMAGEDESCRIPTION", metadata.c_str());
    expect(supportData(folder / "CAPELLA_preview.tif").get(), {{L"SAR_Product_ID", "CAPELLA_preview"}, {L"SAR_Product_Rank", "44"}});
    write(folder / "a.stac.json",
          R"({"id": "A", "properties": {"constellation": "capella", "sar:polarizations": ["HV"], "sar:looks_range": 1}})");
    expect(supportData(folder / "a.tif").get(),
           {{L"SAR_Product_ID", "A"}, {L"SAR_Product_MissionId", "capella"}, {L"SAR_Product_LooksRange", "1"}});
    makeFile(folder / "b.tif", {.bands = 2});
    write(folder / "b_extended.json", metadata);
    write(folder / "b.stac.json", R"({"properties": {"sar:polarizations": ["HH", "HV"]}})");
    BString name;
    const auto second = bandOf(fullRaster(openDataset(folder / "b.tif").get()), 1);
    check(second->get_Bandname(&name));
    EXPECT_EQ(String(name).ToUtf8(), "HV");
    for (const std::string& damaged : {metadata.substr(0, 200), std::string(R"({"collect": )") + std::string(100000, '[')}) {
        write(folder / "a_extended.json", damaged);
        EXPECT_EQ(open(folder / "a.tif"), RASTER_E_OPEN);
    }
}

// A product of several folders cannot be deleted; one whose files are side by side is deleted as a whole.
TEST_F(Sentinel1, IsDeletedAsAWholeOrNotAtAll) {
    const auto filesOf = [](const fs::path& path) {
        std::string names;
        for (const auto& entry : std::set<fs::path>(fs::recursive_directory_iterator(path), {})) names += entry.filename().string() + " ";
        return names;
    };
    const fs::path flatFolder = folder / "beside";
    write(flatFolder / "a_extended.json", R"({"collect": {"image": {}}})");
    write(flatFolder / "a.stac.json", "{}");
    write(flatFolder / "i.xml", "<Metadata><spec_version>2.1</spec_version><product_file>i.tif</product_file>"
                            "<product_level>GRD</product_level></Metadata>");
    for (const char* name : {"a.tif", "i.tif", "other.tif"}) makeFile(flatFolder / name);
    const std::string before = filesOf(folder.path());
    ComPtr<IWorkspace> workspace;
    ASSERT_EQ(RasterUtil::OpenRasterWorkspace(String(folder.path().c_str()), &workspace), S_OK);

    const struct {
        fs::path name;
        bool goes;
    } cases[] = {{product, false}, {product / "manifest.safe", false}, {flatFolder / "a.tif", true}, {flatFolder / "i.xml", true}};
    for (const auto& [name, goes] : cases)
        for (const bool inWorkspace : {false, true}) {
            if (goes && !fs::exists(name)) continue;
            const auto dataset = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
            ASSERT_EQ(dataset->Open(inWorkspace ? workspace.get() : nullptr, BString(String(name.c_str()))), S_OK) << name;
            VARIANT_BOOL canDelete = VARIANT_FALSE, canRename = VARIANT_TRUE;
            const auto item = query<IDataset>(dataset);
            EXPECT_EQ(item->CanRename(&canRename), S_OK);
            EXPECT_FALSE(canRename);
            EXPECT_EQ(item->Rename(L"new"_bstr), E_NOTIMPL) << name;
            EXPECT_EQ(item->CanDelete(&canDelete), S_OK);
            EXPECT_EQ(canDelete != VARIANT_FALSE, goes) << name;
            EXPECT_TRUE(goes || FAILED(query<IDatasetDeletion>(workspace)->Delete(item.get()))) << name;
            EXPECT_EQ(item->Delete(), goes ? S_OK : E_NOTIMPL) << name;
            EXPECT_TRUE(goes || filesOf(folder.path()) == before) << name;
        }
    EXPECT_EQ(filesOf(flatFolder), "other.tif ");
}

TEST_F(Sentinel1, CopiesKeepItsSupportData) {
    ComPtr<IWorkspace> workspace;
    ComPtr<IDataset> copy;
    ASSERT_EQ(RasterUtil::OpenRasterWorkspace(String(folder.path().c_str()), &workspace), S_OK);
    ASSERT_EQ(query<IDataset>(openDataset(product))->Copy(L"copy.tif"_bstr, workspace.get(), &copy), S_OK);
    EXPECT_TRUE(query<IRadarDataset>(copy));
    copy.reset();
    expect(supportData(folder / "copy.tif").get(), {{L"SAR_Product_Polarisations", "VV VH"}, {L"SAR_Product_CycleNumber", "87"}});
    const auto again = openDataset(folder / "copy.tif");
    check(need<IRasterDataset3>(again)->RefreshRasterBlocks());
    EXPECT_EQ(keyProperty(again.get(), L"Product Type") + keyProperty(again.get(), L"Swath"), "SLCIW1");
}

TEST_F(Sentinel1, IsFoundInFolders) {
    ComPtr<ISensorProductFinder> finder;
    ComPtr<ISensorProductFinderOptions> options;
    ASSERT_EQ(HxCreateInstance(CLSID_SensorProductFinder, finder), S_OK);
    ASSERT_EQ(HxCreateInstance(CLSID_SensorProductFinderOptions, options), S_OK);
    write(folder / "deep/er/a_extended.json", R"({"collect": {}})");
    write(folder / "plain.xml", "<a/>");
    const auto count = [&](const fs::path& path) {
        ComPtr<IStringArray> files;
        int32_t number = 0;
        options->put_Input(Variant(String(path.c_str())));
        const HRESULT result = finder->FindFiles(options.get(), &files, nullptr);
        files->get_Count(&number);
        EXPECT_EQ(result, number ? S_OK : S_FALSE);
        EXPECT_EQ(finder->FindProducts(options.get(), nullptr), result);
        return number;
    };
    EXPECT_EQ(count(product), 1);
    EXPECT_EQ(count(folder / "plain.xml"), 0);
    EXPECT_EQ(count(folder.path()), 1);
    options->put_Recursive(VARIANT_TRUE);
    EXPECT_EQ(count(folder.path()), 2);

    ComPtr<IArray> products, templates;
    ComPtr<IUnknown> item;
    BString name;
    int32_t number = 0;
    write(folder / "deep/er/a.tif", "image");
    EXPECT_EQ(count(folder / "deep"), 2);  // two files, but one product
    ASSERT_EQ(finder->FindProducts(options.get(), &products), S_OK);
    products->get_Count(&number);
    EXPECT_EQ(number, 1);
    options->put_Input(Variant(String(product.c_str())));
    ASSERT_EQ(finder->FindProducts(options.get(), &products), S_OK);
    products->get_Element(0, &item);
    ASSERT_EQ(query<ISensorProduct>(item)->get_Templates(&templates), S_OK);
    templates->get_Element(0, &item);
    ASSERT_EQ(query<ISensorProductTemplate>(item)->get_Name(&name), S_OK);
    EXPECT_EQ(String(name).ToUtf8(), "SLC");
}

}

}
