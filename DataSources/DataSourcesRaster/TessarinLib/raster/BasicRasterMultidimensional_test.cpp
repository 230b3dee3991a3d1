#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

class Definition : public ComObject<Definition, IMultidimensionalDefinition, ISingleRasterDefinition> {
public:
    explicit Definition(int32_t slice = -1) : slice(slice) {}
    HRESULT get_Count(int32_t* count) override { *count = 0; return S_OK; }
    HRESULT get_Item(int32_t, IDimensionalDefinition**) override { return E_NOTIMPL; }
    HRESULT Add(IDimensionalDefinition*) override { return E_NOTIMPL; }
    HRESULT get_SliceIndex(int32_t* index) override { *index = slice; return S_OK; }
    int32_t slice;
};

// Information about `count` slices; narrowed, about one.
class Info : public ComObject<Info, testing_support::PartialSlices, IClone> {
public:
    explicit Info(int32_t count) : count(count) {}
    HRESULT GetAllSlices(IArray** result) override {
        ComPtr<IArray> slices;
        HxCreateInstance(CLSID_ObjectArray, slices);
        for (int32_t i = 0; i < count; ++i) slices->Add(makeObject<Definition>(i)->asUnknown());
        return slices.copyTo(result);
    }
    HRESULT Narrow(IMultidimensionalDefinition*, IMultidimensionalInfo** narrowed) override {
        return ComPtr<IMultidimensionalInfo>(makeObject<Info>(1)).copyTo(narrowed);
    }
    HRESULT get_RasterCount(int32_t* result) override { *result = count; return S_OK; }
    HRESULT get_Layout(int32_t* result) override { *result = layout; return S_OK; }
    HRESULT put_Layout(int32_t value) override { layout = value; return S_OK; }
    HRESULT Clone(IClone** copy) override { return ComPtr<IClone>(makeObject<Info>(count)).copyTo(copy); }

    HRESULT Assign(IClone*) override { return E_NOTIMPL; }
    HRESULT IsEqual(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    int32_t count, layout = 1;
};

class Dataset : public ComObject<Dataset, testing_support::PartialDataset, IMultidimensionalDataset> {
public:
    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* value) override { info = value; return S_OK; }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override { ++asked; return info.copyTo(result); }
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override { *is = info ? VARIANT_TRUE : VARIANT_FALSE; return S_OK; }
    HRESULT ConstructQueryExpression(IMultidimensionalDefinition*, BSTR*) override { return E_NOTIMPL; }
    ComPtr<IMultidimensionalInfo> info;
    int32_t asked = 0;
};

class SlicedRaster : public ComObject<SlicedRaster, BasicRaster> {
public:
    explicit SlicedRaster(IRasterDataset* dataset) : dataset(dataset) {
        AppendBands(query<IRasterBandCollection>(makeDataset({.type = rstPixelF32})).get());
    }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_RasterDataset(IRasterDataset** result) override { return dataset.copyTo(result); }
    using BasicRaster::CopyMultidimensionalInfo;
    ComPtr<IRasterDataset> dataset;
};

int32_t countOf(const ComPtr<SlicedRaster>& raster) {
    int32_t count = -1;
    raster->get_RasterCount(&count);
    return count;
}

}

TEST(BasicRasterMultidimensional, ShowsWhatItsDefinitionSelects) {
    const auto dataset = makeObject<Dataset>();
    dataset->info = makeObject<Info>(3);
    const auto raster = makeObject<SlicedRaster>(dataset.get());
    EXPECT_EQ(countOf(raster), 3);
    EXPECT_EQ(countOf(raster), 3);
    EXPECT_EQ(dataset->asked, 1);  // remembered

    ComPtr<IMultidimensionalDefinition> slice;
    EXPECT_EQ(raster->get_Slice(2, &slice), S_OK);
    EXPECT_EQ(raster->get_Slice(3, &slice), S_FALSE);
    ASSERT_EQ(raster->putref_MultidimensionalDefinition(makeObject<Definition>().get()), S_OK);
    EXPECT_EQ(countOf(raster), 1);
    EXPECT_EQ(raster->get_Slice(2, &slice), S_FALSE);

    ComPtr<IArray> rasters;
    raster->putref_MultidimensionalDefinition(nullptr);
    ASSERT_EQ(raster->CreateRasters(&rasters), S_OK);
    ComPtr<IUnknown> last;
    ASSERT_EQ(rasters->get_Element(2, &last), S_OK);
    ASSERT_EQ(query<IMultidimensionalRaster>(last)->get_MultidimensionalDefinition(&slice), S_OK);
    int32_t index = -1;
    query<ISingleRasterDefinition>(slice)->get_SliceIndex(&index);
    EXPECT_EQ(index, 2);
}

TEST(BasicRasterMultidimensional, PacksValuesIntoPixels) {
    const auto dataset = makeObject<Dataset>();
    dataset->info = makeObject<Info>(4);
    const auto raster = makeObject<SlicedRaster>(dataset.get());
    const struct { int32_t values; int32_t type; } cases[] = {{3, 0x309}, {1, rstPixelF32}, {0, 0x409}};
    for (const auto& c : cases) {
        ComPtr<IPixelBlock> block;
        rstPixelType type = rstPixelUnknown;
        ASSERT_EQ(raster->CreatePixelBlock(2, 2, c.values, &block), S_OK);
        block->get_PixelType(0, &type);
        EXPECT_EQ(type, c.type) << c.values;
    }
}

TEST(BasicRasterMultidimensional, IsPlainWithoutInformation) {
    const auto plain = makeObject<Dataset>(), target = makeObject<Dataset>();
    const auto raster = makeObject<SlicedRaster>(plain.get());
    VARIANT_BOOL is = VARIANT_TRUE;
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IMultidimensionalDefinition> slice;
    EXPECT_EQ(raster->get_IsMultidimensional(&is), S_OK);
    EXPECT_EQ(is, VARIANT_FALSE);
    EXPECT_EQ(raster->get_MultidimensionalInfo(&info), S_FALSE);
    EXPECT_EQ(raster->get_Slice(0, &slice), E_FAIL);
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, target.get()), S_OK);
    EXPECT_FALSE(target->info);

    plain->info = makeObject<Info>(2);
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, target.get()), S_OK);
    int32_t layout = 0;
    query<IMultidimensionalInfo3>(target->info)->get_Layout(&layout);
    EXPECT_EQ(layout, 2);
    EXPECT_EQ(raster->CopyMultidimensionalInfo(2, makeDataset().get()), E_INVALIDARG);
}

}
