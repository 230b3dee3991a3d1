/*
 * Checks how a function ranks the slices of its input and how it combines the multidimensional
 * descriptions of several inputs. Small COM objects supply fixed scores and dimension values, so
 * each test states its data in place. The first test hands scores to QuerySlices through a raster
 * info; the second passes a growing list of inputs to the two combining methods and compares
 * dimensions as text.
 */
#include <gmock/gmock.h>
#include "functions/multidimensional/MultidimensionalFixture.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct SliceFunction : ComObject<SliceFunction, BasicFunction> {
    using BasicFunction::ComputeMultidimensionalInfo, BasicFunction::QuerySlices, BasicFunction::UnionMultidimensionalInfo;
    SliceFunction() : ComObject(norvVeltisVersion(4)) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

struct CubeRaster : ComObject<CubeRaster, BasicRaster> {
    CubeRaster(const ComPtr<IMultidimensionalInfo3>& info, bool ignores) : info(info), ignores(ignores) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override { return ComPtr<IMultidimensionalInfo>(info).copyTo(result); }
    HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) override { return answer(ignores, ignore); }
    HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** result) override { return selection.copyTo(result); }
    const ComPtr<IMultidimensionalInfo3> info;
    const ComPtr<IMultidimensionalDefinition> selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    const bool ignores;
};

// The score is the same whatever definition is passed, so a test decides the ranking by its
// numbers alone.
struct ScoredSlice : ComObject<ScoredSlice, IMultidimensionalSlice> {
    explicit ScoredSlice(float score) : score(score) {}
    HRESULT GetSliceScore(IMultidimensionalDefinition*, float* result) override { return answer(score, result); }
    HRESULT put_SliceIndex(int32_t) override { return E_NOTIMPL; }
    const float score;
};

struct ScoredInfo : ComObject<ScoredInfo, PartialSlices> {  // knows its slices only
    // Exists before the constructor's body appends to it. A slice's index is the position of its
    // score in the list.
    ComPtr<IArray> slices = create<IArray>(CLSID_ObjectArray);
    explicit ScoredInfo(std::initializer_list<float> scores) { for (const float score
                                                                    : scores) slices->Add(makeObject<ScoredSlice>(score).get()); }
    HRESULT GetAllSlices(IArray** result) override { return slices.copyTo(result); }
};

// Joins low and high values with a slash: "1/5" is the low value 1 with the high value 5.
std::string dimension(IMultidimensionalInfo* info, const wchar_t* name, const wchar_t* variable) {
    ComPtr<IDoubleArray> low, high;
    info->GetDimensionValues(BString(name), BString(variable), &low, &high);
    return textOf(low.get()) + "/" + textOf(high.get());
}

}

TEST(InputSlices, ComeInTheOrderOfTheirScores) {
    const auto function = makeObject<SliceFunction>();
    const auto raster = makeObject<CubeRaster>(ComPtr<IMultidimensionalInfo3>(), false);
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    std::vector<int32_t> indexes;
    int32_t count = 0;
    const auto query = [&](std::initializer_list<float> scores) {
        need<IRasterInfoStorage>(info)->put_MultidimensionalInfo(makeObject<ScoredInfo>(scores).get());
        return function->QuerySlices(info.get(), raster.get(), false, indexes, count);
    };
    EXPECT_EQ(query({0.2f, 0.9f, 0.9f, 0, 1.0f, 0.5f}), S_OK);
    // This is not a descending sort: index 0 (0.2) precedes index 2 (0.9). The list fits a rule
    // that puts a score above the best so far in front and appends the others: 0; 1 0; 1 0 2; 4 1
    // 0 2; 4 1 0 2 5. Index 3, with score 0, is left out although the count includes it.
    EXPECT_THAT(indexes, testing::ElementsAre(4, 1, 0, 2, 5));
    EXPECT_EQ(count, 6);
    // Neither score is above 0, so no slice qualifies, and the indexes left by the previous query
    // must be gone.
    EXPECT_EQ(query({0, -1}), S_FALSE);
    EXPECT_TRUE(indexes.empty());
}

TEST(InputSlices, AreMergedAndUnited) {
    const auto function = makeObject<SliceFunction>();
    const auto first = makeObject<CubeRaster>(makeInfo({{L"v", {{L"d", {1, 2, 3}}}}}), false);
    const auto second = makeObject<CubeRaster>(makeInfo({{L"v", {{L"d", {2, 5}}, {L"e", {7}}}}}), false);
    const auto ignored = makeObject<CubeRaster>(makeInfo({{L"v", {{L"d", {-9}}}}}), true);
    const auto plain = makeRaster();
    ComPtr<IMultidimensionalInfo> info;
    BaseArray<IRaster*> inputs;
    inputs.Append(plain.get());
    EXPECT_EQ(function->ComputeMultidimensionalInfo(inputs, nullptr, &info), S_FALSE);
    for (IRaster* const raster : std::initializer_list<IRaster*>{nullptr, first.get(), second.get(), ignored.get()}) inputs.Append(raster);

    ASSERT_EQ(function->UnionMultidimensionalInfo(inputs, &info), S_OK);
    // The values 1 to 3 and 2 to 5 unite to one range. The -9 must not appear, because its raster
    // ignores multidimensional rules.
    EXPECT_EQ(dimension(info.get(), L"d", L"v"), "1/5");
    EXPECT_EQ(dimension(info.get(), L"e", L"v"), "7/7");
    ASSERT_EQ(function->ComputeMultidimensionalInfo(inputs, makeArguments({{L"UnionDimension", Variant(1)}}).get(), &info), S_OK);
    // Here the single values are kept, and the 2 that both inputs have appears once.
    EXPECT_EQ(dimension(info.get(), L"d", L"v"), "1,2,3,5/-");
    // Merging must not write into the description that an input owns.
    EXPECT_EQ(dimension(first->info.get(), L"d", L"v"), "1,2,3/-");

    const auto other = makeObject<CubeRaster>(makeInfo({{L"w", {{L"x", {1}}}}}), false);
    BaseArray<IRaster*> strangers;
    strangers.Append(first.get());
    strangers.Append(other.get());
    // One input has only the variable v, the other only w, so they share nothing that could be
    // merged.
    EXPECT_EQ(function->ComputeMultidimensionalInfo(strangers, nullptr, &info), HRESULT(0x80048048));
}

}
