/*
 * Checks the behaviour that raster functions inherit from BasicFunction, through a small filter
 * that averages each pixel with its neighbours. The filter makes members of the base class public,
 * so that the tests can call methods and set fields directly. Tests of reading, key properties and
 * history bind an input first and then question the function; others call Define or hand raster
 * infos straight to a method. Several look at the input again afterwards, because a function has
 * to describe its output without changing its source. Persistence is tried with streams, XML and
 * JSON, including older and damaged records.
 */
#include "functions/base/BasicFunction.h"
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr GUID classOfMean = "{5B8E6C1D-93F4-4A17-8C2E-7D10A4B9F3E6}"_guid;

// The mean of each pixel and its valid neighbours, of the raster to which it is bound.
class MeanFunction : public ComObject<MeanFunction, BasicFunction> {
public:
    MeanFunction() : ComObject(norvVeltisVersion(4)) {}

    // The base class binds first, and the helper gets the input before the output is adjusted,
    // because the last two steps edit the raster info that binding has filled.
    HRESULT Bind(IUnknown* input) override {
        ComPtr<IRasterInfo> info;
        RETURN_IF_FAILED(BasicFunction::Bind(input));
        RETURN_IF_FAILED(m_helper->BindInput(input));
        // This is the function's own info and not a copy, so the changes below apply to the output
        // without being put back.
        RETURN_IF_FAILED(get_RasterInfo(&info));
        RETURN_IF_FAILED(RemoveColormapStatsHistograms(info.get()));
        // Means have fractions, such as 5.5 for the pixels 0, 1, 10 and 11, so the output is
        // floating point whatever the type of the input.
        return info->put_PixelType(rstPixelF32);
    }
    // Lets the base class read the input with a margin of one pixel on each side, then averages
    // the 3 x 3 pixels around each target pixel. Thanks to the margin, pixels at the edge of a
    // block get the same mean as they would inside a larger block.
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        const PixelPlane target = planeOf(block, 0);
        // A 2 x 2 target needs 4 x 4 source pixels. The type has to be F32, since the loop reads
        // this block as floats.
        const auto wider = makeBlock(1, target.width + 2, target.height + 2, rstPixelF32);
        RETURN_IF_FAILED(BasicFunction::Read(topLeft, 1, 1, grid, wider.get()));
        const PixelPlane source = planeOf(wider.get(), 0);
        for (int32_t pixel = 0; pixel < target.width * target.height; ++pixel) {
            float sum = 0, count = 0;
            for (int32_t i = 0; i < 9; ++i) {
                // The margin shifts the source by one row and one column, so i = 0 is the upper
                // left neighbour and i = 4 the pixel itself. For pixel 3 of a 2 x 2 target, i = 4
                // gives (1 + 1) * 4 + 1 + 1 = 10, which is row 2, column 2 of the 4 x 4 source.
                const size_t neighbour = size_t((pixel / target.width + i / 3) * source.width + pixel % target.width + i % 3);
                // Margin pixels beyond the raster are skipped here, so a corner pixel is the mean
                // of four values and not of nine.
                if (!source.isValid(neighbour)) continue;
                sum += source.as<float>()[neighbour];
                ++count;
            }
            target.as<float>()[pixel] = sum / count;
        }
        return S_OK;
    }
    HRESULT GetClassID(GUID* clsid) override { *clsid = classOfMean; return S_OK; }
    // This override hides the overload that takes a type name, so the call must name the base
    // class. The type name is the one registered below.
    HRESULT Serialize(IXMLSerializeData* data) override { return BasicFunction::Serialize(data, L"NeighbourMeanFunction"_bstr); }

    using BasicFunction::ComputePixelBlockOffset, BasicFunction::CopyRasterBandInfos, BasicFunction::Define,
        BasicFunction::DefineProcessingHistory, BasicFunction::DefineRasterKeyProperty, BasicFunction::PutMinimumMaximum,
        BasicFunction::RemoveTranspose;
    using BasicFunction::m_helper, BasicFunction::m_invalidKeyProperties, BasicFunction::m_keyPropertySource, BasicFunction::m_resampling;
};
// Streams and XML identify an object by class, so the class has to be registered before the
// persistence tests can load one.
const RegisterClass<MeanFunction> registration{classOfMean, L"NeighbourMeanFunction"};

// Builds an incomplete info on purpose when asked: a cell size of 0 leaves the cell size null, and
// the extent may be null too. The tests of Define need both gaps.
ComPtr<IRasterInfo> makeInfo(const ComPtr<IEnvelope>& extent, double cell, rstPixelType type = rstPixelUnknown) {
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    info->put_Extent(extent.get());
    // The temporary point lives until the end of the whole statement, so the pointer is still
    // valid during the call.
    info->put_CellSize(cell ? makePnt(cell, cell).get() : nullptr);
    info->put_PixelType(type);
    return info;
}

std::string extentOf(IRasterInfo* info) {
    ComPtr<IEnvelope> extent;
    check(info->get_Extent(&extent));
    return extentText(extent.get());
}

// Tells four outcomes apart: the text of a value, "empty" for a property that exists without a
// value, "-" for a missing one, and "changed" if a failed call has still overwritten the caller's
// variable.
std::string textOf(IRasterKeyProperties* properties, const wchar_t* name) {  // "-": there is none
    Variant value(-7);  // stays when there is none
    if (properties->GetProperty(BString(name), &value) != S_OK) return value == Variant(-7) ? "-" : "changed";
    return value.IsEmpty() ? "empty" : value.Text().ToUtf8();
}

// Lists the properties as name=value. An empty value leaves nothing after the sign, as in
// "CloudCover=".
std::vector<std::string> allOf(IRasterKeyProperties* properties) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    int32_t count = 0;
    check(properties->GetAllProperties(&names, &values));
    check(names->get_Count(&count));
    std::vector<std::string> entries;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        check(names->get_Element(i, &name));
        check(values->get_Element(i, value.Out()));
        entries.push_back((name + String(L"=") + value.Text()).ToUtf8());
    }
    return entries;
}

}

TEST(BasicFunction, ReadsWithAMargin) {
    const auto input = makeRaster({.columns = 6, .rows = 5, .left = 100, .bottom = 50, .cellSize = 2});
    const auto function = makeObject<MeanFunction>();
    const auto block = makeBlock(1, 2, 2, rstPixelF32);
    // Reading before Bind has to answer E_PENDING, not fail in some other way.
    EXPECT_EQ(function->Read(makePnt(0, 0).get(), input.get(), block.get()), E_PENDING);
    ASSERT_EQ(function->Bind(input.get()), S_OK);
    struct Case { double column, row; const char* means; };
    // The expected means fit pixel values of 10 * row + column. Inside the raster the mean equals
    // the pixel itself, 22 at column 2, row 2. The upper left corner has four valid pixels, (0 + 1
    // + 10 + 11) / 4 = 5.5, and the pixel to its right has six, 36 / 6 = 6. The other two cases
    // touch the lower left and the right edge.
    for (const Case& test :
         {Case{0, 0, "5.5 6 / 10.5 11"}, {2, 2, "22 23 / 32 33"}, {0, 3, "30.5 31 / 35.5 36"}, {4, 1, "14 14.5 / 24 24.5"}}) {
        const auto corner = makePnt(test.column, test.row);
        double x = 0, y = 0;
        ASSERT_EQ(function->Read(corner.get(), input.get(), block.get()), S_OK);
        // With the margin the read starts one pixel further up and left. That shift must not show
        // in the point that the caller passed.
        corner->QueryCoords(&x, &y);
        EXPECT_EQ(pixelsOfBlock(block.get()), test.means);
        EXPECT_TRUE(x == test.column && y == test.row) << "the caller's point moved";
    }
    // Reads that reach past the edges must leave the input raster as it was: 6 columns of 2 from
    // 100 end at 112, and 5 rows of 2 from 50 end at 60.
    ComPtr<IEnvelope> extent;
    int32_t width = 0, height = 0;
    const auto properties = query<IRasterProps>(input);
    properties->get_Extent(&extent);
    properties->get_Width(&width);
    properties->get_Height(&height);
    EXPECT_EQ(extentText(extent.get()), "100 50 112 60");
    EXPECT_TRUE(width == 6 && height == 5);
}

TEST(BasicFunction, DefinesItsOutput) {
    const auto function = makeObject<MeanFunction>();
    ComPtr<IRasterInfo> output;
    // Fetched once, before the first Define, and examined after each one. Define therefore has to
    // fill this object and may not replace it.
    ASSERT_EQ(function->get_RasterInfo(&output), S_OK);

    struct Case { double right; rstPixelType type, fallback; HRESULT result; const char* extent; };
    // The extent is fitted to whole cells from its left edge. A width of 10.1 becomes 10, while
    // 10.3 becomes 11, so a small excess is dropped and a larger one gets its own cell. A width of
    // 0.1 still gives one cell.
    for (const Case& test : {Case{10.1, rstPixelU8, rstPixelF32, S_OK, "0 -5 10 5"}, {0.1, rstPixelU8, rstPixelF32, S_OK, "0 -5 1 5"},
                             {10.3, rstPixelUnknown, rstPixelF32, S_OK, "0 -5 11 5"},
                             {10, rstPixelUnknown, rstPixelUnknown, E_INVALIDARG, "0 -5 11 5"}}) {
        const auto source = makeInfo(makeEnvelope(0, -5, test.right, 5), 1, test.type);
        const std::string oldExtent = extentOf(source.get());
        EXPECT_EQ(function->Define(source.get(), nullptr, test.fallback), test.result);
        EXPECT_EQ(extentOf(output.get()), test.extent);
        // The fitting applies to the output alone; the source keeps its uneven width.
        EXPECT_EQ(extentOf(source.get()), oldExtent);
    }
    // These values come from the last successful case, whose source had no pixel type, so F32 is
    // the fallback. Band count and transformation were never set on the source and show the
    // defaults, and the NoData value has the type of the pixels.
    int32_t bands = 0;
    rstPixelType type = rstPixelUnknown;
    Variant noData;
    ComPtr<IGeodataXform> xform;
    output->get_BandCount(&bands);
    output->get_PixelType(&type);
    output->get_NoData(noData.Out());
    output->get_GeodataXform(&xform);
    EXPECT_EQ(bands, 1);
    EXPECT_EQ(type, rstPixelF32);
    EXPECT_EQ(noData.vt, VT_R4);
    EXPECT_TRUE(query<IIdentityXform>(xform));

    // Without a dataset as second argument nothing can stand in for a missing source, cell size or
    // extent, so each of the three is refused.
    EXPECT_EQ(function->Define(nullptr, nullptr, rstPixelU8), E_INVALIDARG);
    EXPECT_EQ(function->Define(makeInfo(makeEnvelope(0, 0, 1, 1), 0).get(), nullptr, rstPixelU8), E_INVALIDARG);
    EXPECT_EQ(function->Define(makeInfo(nullptr, 1).get(), nullptr, rstPixelU8), E_INVALIDARG);
}

TEST(BasicFunction, TakesThePlaceOfADataset) {
    const auto function = makeObject<MeanFunction>();
    ComPtr<IRasterInfo> output;
    function->get_RasterInfo(&output);
    const auto dataset = query<IGeoDataset>(
        makeDataset({.columns = 10, .rows = 10, .left = 170, .bottom = 0, .cellSize = 1, .wkid = 4326}));
    // The info has a cell size but no extent, so the extent comes from the dataset, 170 to 180 by
    // 0 to 10. It grows by half a cell, here 1, on each side.
    ASSERT_EQ(function->Define(makeInfo(nullptr, 2).get(), dataset.get(), rstPixelU8), S_OK);
    EXPECT_EQ(extentOf(output.get()), "169 -1 181 11");

    const auto projected = makeInfo(nullptr, 100'000);  // the same place in metres
    projected->put_SpatialReference(spatialReference(3857).get());
    ASSERT_EQ(function->Define(projected.get(), dataset.get(), rstPixelU8), S_OK);
    ComPtr<IEnvelope> extent;
    double left = 0;
    output->get_Extent(&extent);
    extent->get_XMin(&left);
    // Longitude 170 lies at 18924313.4 metres in the projected system. Half a cell of 100 km is
    // taken off after the projection, in metres and not in degrees.
    EXPECT_NEAR(left, 18924313.4 - 50'000, 1);
}

TEST(BasicFunction, HandsOnKeyProperties) {
    const auto dataset = makeDataset({.bands = 2});
    const auto properties = query<IRasterKeyProperties>(dataset);
    // All four properties exist on the input, so an answer other than "of the input" shows that
    // the function has replaced or hidden it.
    for (const BSTR name : {L"DataType"_bstr, L"SensorName"_bstr, L"FunctionName"_bstr, L"CloudCover"_bstr})
        properties->SetProperty(name, Variant(L"of the input"));
    const auto function = makeObject<MeanFunction>();
    ASSERT_EQ(function->Bind(fullRaster(dataset.get()).get()), S_OK);
    // The lower case name has to match "DataType", because property names are compared without
    // regard to case.
    function->m_invalidKeyProperties = {String(L"datatype"), String(L"CloudCover")};
    function->DefineRasterKeyProperty(L"SENSORNAME"_bstr, Variant(L"own"));
    // CloudCover is both defined here and listed as invalid; the checks below expect the invalid
    // list to win.
    function->DefineRasterKeyProperty(L"CloudCover"_bstr, Variant(L"own"));

    // Both settings of the source have to give the same answers for this input.
    for (const int32_t source : {2, 1}) {
        function->m_keyPropertySource = source;
        EXPECT_EQ(textOf(function.get(), L"SENSORNAME"), "own");
        // An invalid property is found but has no value, which differs from FunctionName below:
        // that one is not handed on at all.
        EXPECT_EQ(textOf(function.get(), L"CloudCover"), "empty");
        EXPECT_EQ(textOf(function.get(), L"DataType"), "Generic");
        EXPECT_EQ(textOf(function.get(), L"FunctionName"), "-");
        const auto entries = allOf(function.get());
        EXPECT_THAT(entries, testing::IsSupersetOf({"SENSORNAME=own", "CloudCover=", "DataType=Generic", "BAND_COUNT=2"}));
        // The function's SENSORNAME replaces the input's SensorName. If the names were merged with
        // regard to case, the list would hold both.
        EXPECT_THAT(entries, testing::Not(testing::Contains("SensorName=of the input")));
    }
    function->m_keyPropertySource = 0;
    EXPECT_EQ(textOf(function.get(), L"Unit"), "-");
    // The description of the input is still available with a source of 0, and its name is matched
    // without regard to case as well.
    Variant description;
    ASSERT_EQ(function->GetProperty(L"inputRasterInfo"_bstr, description.Out()), S_OK);
    EXPECT_TRUE(query<IRasterInfo>(description.Object()));
}

TEST(BasicFunction, NamesTheBandsOfItsInput) {
    const auto function = makeObject<MeanFunction>();
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    function->Bind(makeRaster({.bands = 2}).get());
    function->m_keyPropertySource = 1;
    Variant name;
    // Bands are counted from 0, but their default names from 1, so band 1 is "Band_2".
    ASSERT_EQ(function->GetBandProperty(L"bandname"_bstr, 1, name.Out()), S_OK);
    EXPECT_EQ(name.Text(), L"Band_2");
    // The input has two bands, so index 7 has to fail and not invent a name.
    EXPECT_NE(function->GetBandProperty(L"BandName"_bstr, 7, name.Out()), S_OK);
    ASSERT_EQ(function->GetAllBandProperties(1, &names, &values), S_OK);
    int32_t count = 0;
    names->get_Count(&count);
    ASSERT_EQ(count, 1);
    values->get_Element(0, name.Out());
    EXPECT_EQ(name.Text(), L"Band_2");
}

// The history from the input is extended for this function only. Two entries are added to none or
// to one, and the inherited set must still hold one afterwards.
TEST(BasicFunction, AddsToACopyOfTheHistory) {
    const auto dataset = makeDataset();
    const auto inherited = createObject<IPropertySet>(CLSID_PropertySet), entry = createObject<IPropertySet>(CLSID_PropertySet);
    inherited->SetProperty(L"Calibration"_bstr, Variant(entry));
    // The pass without a history has to come first, since the second pass stores one on the
    // dataset that both share. Each pass makes a new function, so entries do not carry over.
    for (const bool hasHistory : {false, true}) {
        const auto function = makeObject<MeanFunction>();
        if (hasHistory) query<IRasterKeyProperties>(dataset)->SetProperty(L"ProcessingHistory"_bstr, Variant(inherited));
        function->Bind(fullRaster(dataset.get()).get());
        ASSERT_EQ(function->DefineProcessingHistory(L"Mean", entry.get()), S_OK);
        ASSERT_EQ(function->DefineProcessingHistory(L"Sum", entry.get()), S_OK);
        Variant history;
        int32_t count = 0;
        ASSERT_EQ(function->GetProperty(L"ProcessingHistory"_bstr, history.Out()), S_OK);
        need<IPropertySet>(history.Object())->get_Count(&count);
        // With a history these are Calibration, Mean and Sum; without one, Mean and Sum.
        EXPECT_EQ(count, hasHistory ? 3 : 2);
        inherited->get_Count(&count);
        EXPECT_EQ(count, 1);
    }
}

TEST(BasicFunction, SurvivesStreamsXmlAndJson) {
    const auto function = makeObject<MeanFunction>();
    function->put_Name(L"Mean"_bstr);
    // The angle brackets would break the XML if the text were written without escaping. In JSON
    // they stay as they are.
    function->put_Description(L"of <nine> pixels"_bstr);
    function->put_PixelType(rstPixelF32);
    // Used for each of the three formats, so that all are held to the same name, description and
    // pixel type.
    const auto expectSame = [](IUnknown* object) {
        const auto loaded = need<IRasterFunction>(ComPtr<IUnknown>(object));
        BString name, description;
        rstPixelType type = rstPixelUnknown;
        loaded->get_Name(&name);
        loaded->get_Description(&description);
        loaded->get_PixelType(&type);
        EXPECT_EQ(name, L"Mean");
        EXPECT_EQ(description, L"of <nine> pixels");
        EXPECT_EQ(type, rstPixelF32);
    };
    expectSame(stored(query<IRasterFunction>(function)).get());

    BString xml;
    ComPtr<IUnknown> loaded;
    ASSERT_EQ(SaveAsXmlString(query<IUnknown>(function).get(), L"Function", &xml), S_OK);
    ASSERT_EQ(DeserializeObject(xml, &loaded), S_OK);
    expectSame(loaded.get());

    const auto json = create<IJSONObjectEx>(CLSID_JSONObject);
    ASSERT_EQ(function->SerializeJSONObject(nullptr, json.get()), S_OK);
    BString text;
    json->ToText(0, &text);
    // Compares the whole text, so the order of the members and the spelling of the pixel type are
    // fixed as well.
    EXPECT_EQ(text, L"{\"pixelType\":\"F32\",\"name\":\"Mean\",\"description\":\"of <nine> pixels\"}");
    // The pixel type may be given as text or as a number. The second pass overwrites "F32" with 9
    // in the same JSON object and has to load the same type.
    for (const bool asNumber : {false, true}) {
        const auto other = makeObject<MeanFunction>();
        if (asNumber) json->PutValue(L"pixelType"_bstr, Variant(9));
        ASSERT_EQ(other->DeserializeJSONObject(nullptr, json.get()), S_OK);
        expectSame(query<IUnknown>(other).get());
    }
}

TEST(BasicFunction, LoadsOlderRecords) {
    // Writes a record by hand, as Save produces only the current layout: the version, the pixel
    // type and, from version 2 on, a string. The stream is then rewound, because Load starts at
    // the current position.
    const auto load = [](int16_t version, MeanFunction& function) {
        ComPtr<IObjectStream> stream;
        check(CreateMemoryStream(nullptr, &stream, 1));
        HxStreamWrite(stream.get(), version);
        HxStreamWrite(stream.get(), rstPixelS16);
        if (version >= 2) HxStreamWrite(stream.get(), String(L""));
        stream->Seek(0, 0, nullptr);
        return function.Load(stream.get());
    };
    for (const int16_t version : {1, 2}) {
        const auto function = makeObject<MeanFunction>();
        function->put_Name(L"kept"_bstr);
        ASSERT_EQ(load(version, *function), S_OK);
        BString name;
        rstPixelType type = rstPixelUnknown;
        function->get_Name(&name);
        function->get_PixelType(&type);
        // Neither record may touch the name that the function had before loading.
        EXPECT_EQ(name, L"kept");
        EXPECT_EQ(type, rstPixelS16);
    }
    // A negative version and one newer than the function knows are refused.
    for (const int16_t version : {-1, 5}) EXPECT_EQ(load(version, *makeObject<MeanFunction>()), E_FAIL);
}

// A damaged one may ask for a million values per pixel.
TEST(BasicFunction, ReadsNoPixelTypeThatItCannotHave) {
    // The third code holds a valid type in its low bits and one high bit besides, so a check of
    // the low bits alone would let it pass.
    for (const int32_t code : {-2, 23, 1 << 28 | rstPixelU8}) {
        ComPtr<IObjectStream> stream;
        check(CreateMemoryStream(nullptr, &stream, 1));
        const auto damaged = makeObject<MeanFunction>(), loaded = makeObject<MeanFunction>();
        damaged->put_PixelType(rstPixelType(code));
        // Neither put_PixelType nor Save objects to the code, which makes it possible to produce
        // the damaged record here.
        check(damaged->Save(stream.get(), 0));
        stream->Seek(0, 0, nullptr);
        EXPECT_EQ(loaded->Load(stream.get()), E_FAIL) << code;
        const auto json = create<IJSONObjectEx>(CLSID_JSONObject);
        json->PutValue(L"pixelType"_bstr, Variant(code));
        // JSON is treated more leniently than a stream: loading succeeds and the type becomes
        // unknown.
        EXPECT_EQ(loaded->DeserializeJSONObject(nullptr, json.get()), S_OK);
        // Starts with a valid type, so the check cannot pass merely because nothing was written.
        rstPixelType type = rstPixelU8;
        loaded->get_PixelType(&type);
        EXPECT_EQ(type, rstPixelUnknown) << code;
    }
}

TEST(BasicFunction, PlacesBlocksOnOtherGrids) {
    const auto raster = makeRaster({.columns = 10, .rows = 10, .left = 100, .bottom = 100, .cellSize = 10});
    struct Case { double left, top, cell; HRESULT result; int32_t column, row; };
    // The raster starts at (100, 200) with cells of 10. A grid that starts at (80, 230) lies 2
    // columns further left and 3 rows higher, so (3, 4) becomes (5, 7); the difference of 0.00005
    // in cell size is tolerated. With the same corner the offset is kept even for cells of 20. If
    // corner and cell size both differ, the call fails and leaves the results at -1.
    for (const Case& test : {Case{100, 200, 10, S_OK, 3, 4}, {80, 230, 10.00005, S_OK, 5, 7}, {100, 200, 20, S_OK, 3, 4},
                             {80, 200, 20, E_UNEXPECTED, -1, -1}}) {
        int32_t column = -1, row = -1;
        const auto info = makeInfo(makeEnvelope(test.left, 0, 300, test.top), test.cell);
        EXPECT_EQ(MeanFunction::ComputePixelBlockOffset(makePnt(3, 4).get(), raster.get(), info.get(), &column, &row), test.result);
        EXPECT_EQ(column, test.column);
        EXPECT_EQ(row, test.row);
    }
}

TEST(BasicFunction, DescribesBands) {
    const auto function = makeObject<MeanFunction>();
    const auto dataset = makeDataset({.bands = 2});
    // The statistics have to exist on the dataset before they can be copied to the info.
    ASSERT_EQ(need<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
    const auto info = makeInfo(makeEnvelope(0, 0, 4, 3), 1, rstPixelU8);
    // Gives -1 and -1 if the band has no statistics.
    const auto rangeOf = [&](int32_t band) {
        ComPtr<IRasterStatistics> statistics;
        double low = -1, high = -1;
        info->get_Statistics(band, &statistics);
        if (statistics) {
            statistics->get_Minimum(&low);
            statistics->get_Maximum(&high);
        }
        return std::pair(low, high);
    };
    ASSERT_EQ(function->CopyRasterBandInfos(fullRaster(dataset.get()).get(), info.get()), S_OK);
    EXPECT_EQ(rangeOf(1), std::pair(100.0, 123.0));
    // A NoData value of 7 is set first to show that PutMinimumMaximum replaces it. The new value,
    // 256, lies just above the U8 range of 0 to 255, so no pixel can equal it.
    info->put_NoData(Variant(7));
    ASSERT_EQ(function->PutMinimumMaximum(info.get(), 0, 5), S_OK);
    EXPECT_EQ(rangeOf(1), std::pair(0.0, 5.0));
    Variant noData;
    info->get_NoData(noData.Out());
    EXPECT_EQ(double(noData), 256);
}

TEST(BasicFunction, LeavesTheInputTransposed) {
    const auto cube = create<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    const auto info = makeInfo(nullptr, 1);
    cube->put_Layout(3);
    query<IRasterInfoStorage>(info)->put_MultidimensionalInfo(cube.get());
    // The info has to receive a changed copy of the cube. Editing the cube in place would also
    // turn the input's layout from 3 to 1.
    ASSERT_EQ(makeObject<MeanFunction>()->RemoveTranspose(info.get()), S_OK);
    ComPtr<IMultidimensionalInfo> outputInfo;
    int32_t layout = 0, original = 0;
    query<IRasterInfoStorage>(info)->get_MultidimensionalInfo(&outputInfo);
    need<IMultidimensionalInfo3>(outputInfo)->get_Layout(&layout);
    cube->get_Layout(&original);
    EXPECT_EQ(layout, 1);
    EXPECT_EQ(original, 3);
}

TEST(BasicFunction, KeepsItsStateWithoutAHelper) {
    const auto function = makeObject<MeanFunction>();
    ComPtr<IRasterInfo> info;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    // Without the helper, calls that depend on it have to return an error or report nothing found,
    // and must not crash.
    function->m_helper.reset();
    function->m_keyPropertySource = 1;
    EXPECT_EQ(function->Update(), E_FAIL);
    EXPECT_EQ(function->get_RasterInfo(&info), E_FAIL);
    EXPECT_EQ(function->RefreshCache(), E_FAIL);
    EXPECT_EQ(function->Define(makeInfo(makeEnvelope(0, 0, 1, 1), 1).get(), nullptr, rstPixelU8), E_FAIL);
    EXPECT_EQ(textOf(function.get(), L"InputRasterInfo"), "-");
    EXPECT_EQ(function->GetAllBandProperties(0, &names, &values), S_FALSE);

    // Resampling is kept in the function itself, so it can still be set and read.
    EXPECT_EQ(function->put_Resampling(VARIANT_FALSE), S_OK);
    VARIANT_BOOL resampling = VARIANT_TRUE;
    function->get_Resampling(&resampling);
    EXPECT_EQ(resampling, VARIANT_FALSE);
    function->m_resampling = -2;
    EXPECT_EQ(function->put_Resampling(VARIANT_FALSE), S_FALSE);
}

}
