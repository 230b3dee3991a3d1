#include <gmock/gmock.h>
#include "raster/DatasetFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

int32_t bandsOf(IUnknown* raster) {
    int32_t count = -1;
    if (const auto bands = query<IRasterBandCollection>(raster)) bands->get_Count(&count);
    return count;
}

ComPtr<ITable> vat() { return makeTable(memoryWorkspace().get(), L"vat", {{L"Value", norvFieldInteger}, {L"Count", norvFieldInteger}}); }

BString textAt(IUnknown* document, const wchar_t* path) {
    BString text;
    query<IXmlPathReader>(document)->GetText(BString(path), &text);
    return text;
}

ComPtr<IPropertySet> emptyDocument() {
    ComPtr<IPropertySet> document;
    HxCreateInstance(CLSID_XmlPropertySet, document);
    return document;
}

}

TEST(BasicRasterDataset, MakesRastersOverItsBands) {
    const struct { int32_t bands, first, count; HRESULT status; int32_t expected; } cases[] = {
        {4, 2, 5, S_OK, 2}, {4, 0, 0, S_OK, 0}, {4, 4, 1, E_FAIL, -1}, {4, -1, 1, E_FAIL, -1}, {0, 0, 3, E_FAIL, -1}};
    for (const auto& c : cases) {
        ComPtr<IRaster> raster;
        EXPECT_EQ(makeObject<TestDataset>(c.bands)->CreateRaster(c.first, c.count, &raster), c.status);
        EXPECT_EQ(bandsOf(raster.get()), c.expected);
    }
    ComPtr<IRaster> raster;
    const auto dataset = makeObject<TestDataset>(5, rstPixelS16);
    EXPECT_EQ(dataset->CreateDefaultRaster(&raster), S_OK);
    EXPECT_EQ(bandsOf(raster.get()), 3);
    EXPECT_EQ(dataset->CreateFullRaster(&raster), S_OK);
    EXPECT_EQ(bandsOf(raster.get()), 5);
    int32_t columns = 0;
    query<IRasterProps>(raster)->get_Width(&columns);
    EXPECT_EQ(columns, 10);
}

TEST(BasicRasterDataset, KnowsWhetherItLiesOnAMap) {
    const auto dataset = makeObject<TestDataset>();
    const auto isOnMap = [&](double left) {
        VARIANT_BOOL answer = 5;
        dataset->nativeExtent->PutCoords(left, -4.5, left + 10, 0.5);
        const HRESULT hr = dataset->get_IsGeoreferenced(&answer);
        EXPECT_EQ(answer == VARIANT_TRUE, hr == S_OK);
        return hr == S_OK;
    };
    EXPECT_FALSE(isOnMap(-0.5));
    EXPECT_TRUE(isOnMap(-0.500001));
}

TEST(BasicRasterDataset, DescribesItsStorage) {
    const auto dataset = makeObject<TestDataset>();
    const struct { const wchar_t* text; norvRasterCompressionType type; } cases[] = {
        {L"lzw", norvCompressionLZW}, {L"Run-Length Encoding (Norv)", norvCompressionRLE}, {L"ZSTD", norvCompressionNone}};
    for (const auto& c : cases) {
        dataset->compression = c.text;
        ComPtr<IRasterStorageDef> definition;
        norvRasterCompressionType type{};
        VARIANT_BOOL tiled = VARIANT_FALSE;
        ASSERT_EQ(dataset->get_StorageDef(&definition), S_OK);
        definition->get_CompressionType(&type);
        definition->get_Tiled(&tiled);
        EXPECT_EQ(type, c.type);
        EXPECT_EQ(tiled, VARIANT_TRUE);
    }
}

TEST(BasicRasterDataset, SmoothsPyramidsOfContinuousBandsOnly) {
    const auto dataset = makeObject<TestDataset>(2);
    dataset->pyramidResamplingMethod = rstResampleBilinear;
    dataset->Create();
    EXPECT_EQ(dataset->pyramidMethod, rstResampleBilinear);
    dataset->testBands[1]->representationType = rstRepresentationThematic;
    dataset->Create();
    EXPECT_EQ(dataset->pyramidMethod, rstResampleNearest);
}

TEST(BasicRasterDataset, EnlargesPixelBlocks) {
    const auto dataset = makeObject<TestDataset>();
    const auto block = makeBlock(1, 2, 2, rstPixelU8, {1, 2, 3, NAN});
    ComPtr<IPixelBlock> adjusted;
    EXPECT_EQ(dataset->AdjustPixeBlock(block.get(), 1, 2, &adjusted), S_OK);
    EXPECT_EQ(adjusted.get(), block.get());
    EXPECT_EQ(dataset->AdjustPixeBlock(block.get(), 1, 3, &adjusted), S_OK);
    EXPECT_EQ(pixelsOfBlock(adjusted.get()), "1 2 / 3 . / . .");
}

TEST(BasicRasterDataset, MakesARasterForEverySlice) {
    const auto dataset = makeObject<TestDataset>();
    ComPtr<IMultidimensionalInfo> info;
    HxCreateInstance(CLSID_MultidimensionalInfo, info);
    ASSERT_TRUE(info);
    const auto count = [&] {
        ComPtr<IArray> rasters;
        int32_t result = -1;
        EXPECT_EQ(dataset->CreateRasters(info.get(), &rasters), S_OK);
        if (rasters) rasters->get_Count(&result);
        return result;
    };
    EXPECT_EQ(count(), 1) << "without slices one of everything";
    info->AddVariable(L"depth"_bstr, nullptr);
    info->AddVariableDimension(L"StdTime"_bstr, L"depth"_bstr, nullptr);
    for (const double day : {1, 2, 3}) info->AddDimensionValue(L"StdTime"_bstr, L"depth"_bstr, day, day);
    EXPECT_EQ(count(), 3);
    ComPtr<IArray> rasters;
    EXPECT_EQ(dataset->CreateRasters(nullptr, &rasters), E_INVALIDARG);
}

// Key properties

TEST(BasicRasterDataset, KeepsKeyProperties) {
    const auto dataset = makeObject<TestDataset>(3);
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    std::string all;
    ASSERT_EQ(dataset->GetAllProperties(&names, &values), S_OK);
    int32_t count = 0;
    names->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        names->get_Element(i, &name);
        values->get_Element(i, value.Out());
        all += String(name).ToUtf8() + '=' + value.Text().ToUtf8() + ' ';
    }
    EXPECT_EQ(all, "KIND=IMAGE BAND_COUNT=3 HAS_TABLE=0 HAS_XFORM=0 ");

    Variant value;
    EXPECT_EQ(dataset->SetProperty(L"Unit"_bstr, Variant(L"m")), S_OK);
    EXPECT_EQ(dataset->GetProperty(L"Unit"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), String(L"m"));
    EXPECT_EQ(dataset->GetProperty(L""_bstr, value.Out()), E_INVALIDARG);
    EXPECT_LT(dataset->GetProperty(L"Missing"_bstr, value.Out()), 0);
    EXPECT_EQ(dataset->GetBandProperty(L"sourcebandindex"_bstr, 2, value.Out()), S_OK);
    EXPECT_EQ(int32_t(value), 2);
    EXPECT_EQ(dataset->GetBandProperty(L"SourceBandIndex"_bstr, 3, value.Out()), E_INVALIDARG);
    EXPECT_EQ(dataset->GetBandProperty(L"Other"_bstr, 0, value.Out()), S_FALSE);
}

TEST(BasicRasterDataset, EstimatesTheBitsInUse) {
    const struct { rstPixelType type; double minimum, maximum; HRESULT status; int32_t bits;
    } cases[] = {{rstPixelU8, -5, 7, S_OK, 8},           {rstPixelU16, 0, 4095, S_OK, 12},    {rstPixelU16, 0, 256, S_OK, 8},
                 {rstPixelU16, 1, 1, S_OK, 0},           {rstPixelU16, -1, 4095, S_FALSE, 0}, {rstPixelF32, 0, 1.5, S_FALSE, 0},
                 {rstPixelF32, 0, INFINITY, S_FALSE, 0}, {rstPixelU16, 5, 4, S_FALSE, 0}};
    for (const auto& c : cases) {
        const auto dataset = makeObject<TestDataset>(1, c.type);
        ComPtr<IRasterStatistics> statistics;
        HxCreateInstance(CLSID_RasterStatistics, statistics);
        statistics->put_Minimum(c.minimum);
        statistics->put_Maximum(c.maximum);
        dataset->testBands[0]->AlterStatistics(statistics.get());
        int32_t bits = -1;
        EXPECT_EQ(dataset->EstimateABPP(&bits), c.status) << c.maximum;
        EXPECT_EQ(bits, c.bits) << c.maximum;
    }
    Variant value;
    EXPECT_EQ(makeObject<TestDataset>(1, rstPixelU8)->GetProperty(L"abpp"_bstr, value.Out()), S_OK);
    EXPECT_EQ(int32_t(value), 8);
}

TEST(BasicRasterDataset, StoresFunctionTemplatesAsText) {
    const auto dataset = makeObject<TestDataset>();
    ComPtr<IArray> templates, found;
    HxCreateInstance(CLSID_ObjectArray, templates);
    for (int i = 0; i < 2; ++i) {
        ComPtr<IFunctionTemplate> one;
        ComPtr<IRasterFunction> identity;
        ASSERT_EQ(HxCreateInstance(CLSID_RasterFunctionTemplate, one), S_OK);
        ASSERT_EQ(HxCreateInstance(CLSID_IdentityFunction, identity), S_OK);
        one->put_Function(identity.get());
        templates->Add(one.get());
    }
    EXPECT_EQ(dataset->GetFunctionTemplates(&found), S_FALSE);
    ASSERT_EQ(dataset->PutFunctionTemplates(templates.get()), S_OK);
    Variant value;
    dataset->GetProperty(L"FunctionTemplates"_bstr, value.Out());
    EXPECT_TRUE(value.IsText());
    int32_t count = 0;
    ASSERT_EQ(dataset->GetFunctionTemplates(&found), S_OK);
    found->get_Count(&count);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(dataset->SetProperty(L"FunctionTemplates"_bstr, Variant(5)), S_OK);
    EXPECT_EQ(dataset->GetFunctionTemplates(&found), S_FALSE);
}

// Metadata

TEST(BasicRasterDataset, SynchronisesItsDocument) {
    const auto dataset = makeObject<TestDataset>(2, rstPixelU16, 1000, 200);
    dataset->extent = makeEnvelope(0, 0, 500, 100);
    dataset->spatialReference = spatialReference(32632);
    dataset->format = L"GRID";
    dataset->completeName = L"https://me:pass@host/a.tif?token=x&part=1"_bstr;
    dataset->testBands[1]->representationType = rstRepresentationContinuous;
    const auto document = emptyDocument();
    ASSERT_EQ(dataset->Synchronize(document.get(), norvMetadataSyncDefault, 0), S_OK);
    ASSERT_EQ(dataset->Synchronize(document.get(), norvMetadataSyncDefault, 0), S_OK);
    const struct { const wchar_t *path, *text; } cases[] = {
        {L"spatRepInfo/Georect/axisDimension[@type='002']/dimSize", L"1000"},
        {L"spatRepInfo/Georect/axisDimension[@type='002']/dimResol/value", L"0.500000"},
        {L"spatRepInfo/Georect/axisDimension[@type='001']/dimSize", L"200"},
        {L"spatRepInfo/Georect/cornerPts[2]/pos", L"500.000000 100.000000"},
        {L"Norv/DataProperties/RasterProperties/General/PixelDepth", L"16"},
        {L"Norv/DataProperties/RasterProperties/General/NumBands", L"2"},
        {L"Norv/DataProperties/RasterProperties/General/SourceType", L"continuous"},
        {L"Norv/DataProperties/RasterProperties/General/PixelType", L"unsigned integer"},
        {L"contInfo/ImgDesc/covDim/Band[1]/dimDescrp", L"Band_2"},
        {L"Norv/DataProperties/Item/DatasetLocation", L"https://host/a.tif?part=1"},
    };
    for (const auto& c : cases) EXPECT_EQ(textAt(document.get(), c.path), BString(c.text)) << String(c.path).ToUtf8();
    int32_t axes = 0;
    query<IXmlPropertySet>(document)->CountElements(L"spatRepInfo/Georect/axisDimension"_bstr, &axes);
    EXPECT_EQ(axes, 2) << "the second time changes them";

    ComPtr<IPropertySet> plain;
    HxCreateInstance(CLSID_PropertySet, plain);
    EXPECT_EQ(dataset->Synchronize(plain.get(), norvMetadataSyncDefault, 0), E_NOINTERFACE);
}

TEST(BasicRasterDataset, LeavesTheDocumentToItsName) {
    const auto dataset = makeObject<TestDataset>(), target = makeObject<TestDataset>();
    const auto document = emptyDocument();
    query<IXmlPropertySet>(document)->SetText(L"/metadata/title"_bstr, Variant(L"Alps"), 0, 0, VARIANT_TRUE);
    dataset->fullName->document = document;
    Variant value;
    EXPECT_EQ(dataset->GetProperty(L"/metadata/title"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), String(L"Alps"));
    EXPECT_EQ(dataset->CopyMetadata(target.get()), S_OK);
    EXPECT_TRUE(target->fullName->document);
    ComPtr<IPropertySet> description, again;
    EXPECT_EQ(dataset->get_ItemDescription(&description), S_OK);
    EXPECT_EQ(textAt(description.get(), L"Norv/DataProperties/RasterProperties/General/NumBands"), BString(L"1"));
    dataset->get_ItemDescription(&again);
    EXPECT_EQ(again.get(), description.get());
}

TEST(BasicRasterDataset, WritesValuesAsText) {
    const auto dataset = makeObject<TestDataset>();
    EXPECT_EQ(dataset->GetNoDataValueString(), String(L""));
    const struct { double value; const wchar_t* text; } cases[] = {{255, L"255"}, {-3.4028234663852886e38, L"-3.4028235e+38"}};
    for (const auto& c : cases) {
        dataset->AlterNoDataValue(Variant(c.value));
        EXPECT_EQ(dataset->GetNoDataValueString(), String(c.text));
    }
    EXPECT_EQ(dataset->refreshes, 2);
    EXPECT_EQ(dataset->PixelTypeToString(rstPixelD8), String(L"raw"));
    EXPECT_EQ(dataset->PixelTypeToString(rstPixelUnknown), String(L"unknown"));
    EXPECT_EQ(dataset->GetUOMSymbol(), String(L""));
    dataset->spatialReference = spatialReference(4326);
    EXPECT_EQ(dataset->GetUOMSymbol(), String(L"deg"));
}

// Copies

TEST(BasicRasterDataset, CopiesItselfIntoAnother) {
    const auto source = makeDataset({.columns = 3, .rows = 2, .type = rstPixelS16, .left = 10, .bottom = 20, .wkid = 32632});
    const auto target = makeDataset(
        {.columns = 3, .rows = 2, .type = rstPixelS16, .left = 10, .bottom = 20, .value = [](int, int, int) { return 0.0; }});
    ASSERT_EQ(query<IRasterDatasetImpl>(source)->CopyRasterDataset(target.get()), S_OK);
    EXPECT_EQ(pixels(target.get()), "0 1 2 / 10 11 12");
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    query<IGeoDataset>(target)->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32632);
    EXPECT_EQ(makeObject<TestDataset>(1, rstPixelU8, 1, 1)->CopyRasterDataset(target.get()), S_OK) << "an empty one copies nothing";
    EXPECT_EQ(pixels(target.get()), "0 1 2 / 10 11 12");
}

TEST(BasicRasterDataset, CopiesItselfIntoAFolder) {
    const TemporaryFolder folder;
    const auto dataset = makeObject<TestDataset>(1, rstPixelU8, 3, 2);
    dataset->name = L"../img.001:\"x\"";
    const BString copyFolder(String((folder / "new").c_str()));
    ComPtr<IDataset> copy, again;
    ASSERT_EQ(dataset->CopyTo(copyFolder, 0, &copy), S_OK);
    EXPECT_TRUE(std::filesystem::exists(folder / "new" / "___img_001__x_.tif")) << "nothing in the name leads out of the folder";
    EXPECT_EQ(pixels(query<IUnknown>(copy).get()), "0 1 2 / 10 11 12");
    dataset->testBands[0]->offset = 5;
    ASSERT_EQ(dataset->CopyToWithURI(copyFolder, 1, VARIANT{}, &again), S_OK);
    EXPECT_EQ(pixels(query<IUnknown>(again).get()), "0 1 2 / 10 11 12") << "the one that was there";
}

TEST(BasicRasterDataset, MakesFreeNamesBesideItself) {
    const TemporaryFolder folder;
    const auto dataset = makeObject<TestDataset>();
    dataset->completeName = String((folder / "elevation_2020.tif").c_str());
    const std::string name = dataset->MakeDatasetName().ToUtf8();
    EXPECT_THAT(name, testing::MatchesRegex("z[0-9a-f]+ion_2020.tif"));
    EXPECT_EQ(dataset->GetDirectory(L"/data/x/a.tif"), String(L"data/x"));
}

TEST(BasicRasterDataset, CopiesStatisticsOfItsBands) {
    const auto source = makeObject<TestDataset>(2), target = makeObject<TestDataset>(2);
    ComPtr<IRasterStatistics> statistics, copied;
    HxCreateInstance(CLSID_RasterStatistics, statistics);
    source->testBands[1]->AlterStatistics(statistics.get());
    EXPECT_EQ(source->CopyStatistics(target.get()), S_OK);
    target->testBands[0]->get_Statistics(&copied);
    EXPECT_FALSE(copied);
    target->testBands[1]->get_Statistics(&copied);
    EXPECT_EQ(copied.get(), statistics.get());
}

TEST(BasicRasterDataset, OpensThePlaceOfItsAttributeTable) {
    const TemporaryFolder folder;
    const auto dataset = makeObject<TestDataset>();
    EXPECT_TRUE(dataset->CanVAT());
    EXPECT_FALSE(makeObject<TestDataset>(1, rstPixelF32)->CanVAT());
    EXPECT_FALSE(makeObject<TestDataset>(3)->CanVAT());
    dataset->completeName = String((folder / "dem.img").c_str());
    BString name;
    ComPtr<IWorkspace> workspace;
    ASSERT_EQ(dataset->CreateAttributeTableName(&name, &workspace), S_OK);
    EXPECT_EQ(name, BString(L"dem.img.vat"));
    EXPECT_TRUE(workspace);
    dataset->attributeTable = vat();
    EXPECT_EQ(dataset->SetupVAT(), S_OK);
}

}
