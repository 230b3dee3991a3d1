/*
 * Builds small infos, definitions and slices from literal specifications, runs them through the
 * COM interfaces and compares the outcome as text or as plain numbers. The helpers at the top turn
 * specifications into objects and objects back into text, so that a failed comparison shows the
 * whole content. Several tests start from ocean, which builds a new info on each call, so changes
 * made by one test do not reach another. Besides the info itself, the tests cover scoring,
 * filtering and intersecting of definitions, saving to streams and JSON, and the cache.
 */
#include <gtest/gtest.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "paths/MultidimensionalDefinitions.h"
#include "paths/Slices.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

using Values = std::vector<double>;
ComPtr<IDoubleArray> list(const Values& values) {
    const auto array = create<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) array->Add(value);
    return array;
}
// A null array gives an empty list, because data and count then keep their initial null and 0.
// Tests rely on that to expect "no maximum".
Values valuesOf(const ComPtr<IDoubleArray>& array) {
    const double* data = nullptr;
    int32_t count = 0;
    if (array) array->GetData(&data, &count);
    return Values(data, data + count);
}

// An empty minimum or maximum is not set on the definition at all, which differs from setting an
// empty list.
struct Item { const wchar_t *variable, *dimension; Values minimum, maximum; bool isSlice = false; };
ComPtr<IDimensionalDefinition> item(const Item& spec) {
    const auto result = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    result->put_VariableName(const_cast<BSTR>(spec.variable));
    result->put_DimensionName(const_cast<BSTR>(spec.dimension));
    if (!spec.minimum.empty()) result->put_MinimumValues(list(spec.minimum).get());
    if (!spec.maximum.empty()) result->put_MaximumValues(list(spec.maximum).get());
    if (spec.isSlice) {
        const auto properties = create<IPropertySet>(CLSID_PropertySet);
        properties->SetProperty(L"IsSlice"_bstr, Variant(true));
        result->put_Properties(properties.get());
    }
    return result;
}
ComPtr<IMultidimensionalDefinition> definition(const std::vector<Item>& items) {
    const auto result = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    for (const Item& each : items) result->Add(item(each).get());
    return result;
}

struct DimensionSpec { const wchar_t* name; Values minimum, maximum; };
// Variables and dimensions are added in the order given, and the slice numbers expected by the
// tests depend on that order.
ComPtr<IMultidimensionalInfo3> information(const std::vector<std::pair<const wchar_t*, std::vector<DimensionSpec>>>& variables) {
    const auto info = create<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    for (const auto& [variable, dimensions] : variables) {
        const BSTR name = const_cast<BSTR>(variable);
        EXPECT_EQ(info->AddVariable(name, nullptr), S_OK);
        for (const auto& [dimension, minimum, maximum] : dimensions) {
            EXPECT_EQ(info->AddVariableDimension(const_cast<BSTR>(dimension), name, nullptr), S_OK);
            // An empty maximum is passed as null, so the dimension holds single values and
            // describe prints them without a dash.
            EXPECT_EQ(info->SetDimensionValues(const_cast<BSTR>(dimension), name, list(minimum).get(),
                                               maximum.empty() ? nullptr : list(maximum).get()),
                      S_OK);
        }
    }
    return info;
}
// "temp(StdTime 1 2, Depth 0) wind()"
std::string describe(IMultidimensionalInfo* info) {
    std::string text;
    ComPtr<IStringArray> variables;
    int32_t count = 0;
    info->GetVariableNames(&variables);
    variables->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString variable;
        ComPtr<IStringArray> dimensions;
        int32_t dimensionCount = 0;
        variables->get_Element(i, &variable);
        info->GetDimensionNames(variable, &dimensions);
        dimensions->get_Count(&dimensionCount);
        text += (i ? " " : "") + String(variable).ToUtf8() + "(";
        for (int32_t j = 0; j < dimensionCount; ++j) {
            BString dimension;
            ComPtr<IDoubleArray> minimum, maximum;
            dimensions->get_Element(j, &dimension);
            info->GetDimensionValues(dimension, variable, &minimum, &maximum);
            text += (j ? ", " : "") + String(dimension).ToUtf8();
            const Values lower = valuesOf(minimum), upper = valuesOf(maximum);
            // The upper value is printed whenever a maximum list exists, even if it equals the
            // lower one. "1-1" and "1" thus tell a range of no width from a single value.
            for (size_t k = 0; k < lower.size(); ++k)
                text += String().Format(L" %g", lower[k]).ToUtf8() + (maximum ? String().Format(L"-%g", upper[k]).ToUtf8() : "");
        }
        text += ")";
    }
    return text;
}
// A function and not an object, so every call gives a fresh info. It has 3 * 2 slices for temp, 1
// for wind and 1 for land, which has no dimensions.
const auto ocean = [] {
    return information({{L"temp", {{L"StdTime", {40000, 40031, 40059}, {}}, {L"Depth", {0, 10}, {}}}},
                        {L"wind", {{L"StdTime", {40000}, {}}}},
                        {L"land", {}}});
};

TEST(MultidimensionalInfo, ListsSlicesWithTheLastDimensionFastest) {
    const auto info = ocean();
    ComPtr<IArray> slices;
    int32_t count = 0, listed = 0, index = -1;
    ASSERT_EQ(info->GetAllSlices(&slices), S_OK);
    info->get_RasterCount(&count);
    slices->get_Count(&listed);
    EXPECT_EQ(count, 8);
    EXPECT_EQ(listed, 8);
    ComPtr<IUnknown> fourth, last;
    // Position 3 is 1 * 2 + 1, hence the second time, 40031, and the second depth, 10.
    slices->get_Element(3, &fourth);
    slices->get_Element(7, &last);
    ComPtr<IDimensionalDefinition> time, depth, land;
    query<IMultidimensionalDefinition>(fourth)->get_Item(0, &time);
    query<IMultidimensionalDefinition>(fourth)->get_Item(1, &depth);
    // land has no dimensions, but its slice still has an item 0, which carries the variable name.
    query<IMultidimensionalDefinition>(last)->get_Item(0, &land);
    ComPtr<IDoubleArray> values;
    time->get_MinimumValues(&values);
    EXPECT_EQ(valuesOf(values), Values{40031});
    depth->get_MinimumValues(&values);
    EXPECT_EQ(valuesOf(values), Values{10});
    BString name;
    land->get_VariableName(&name);
    EXPECT_EQ(name, L"land");
    EXPECT_EQ(query<ISingleRasterDefinition>(fourth)->get_SliceIndex(&index), S_OK);
    EXPECT_EQ(index, 3);
    ASSERT_EQ(info->GetVariableSlices(L"wind"_bstr, 0, &slices), S_OK);
    slices->get_Element(0, &last);
    query<ISingleRasterDefinition>(last)->get_SliceIndex(&index);
    // The six slices of temp come first, so the only one of wind has index 6 although it is the
    // only one in this list.
    EXPECT_EQ(index, 6);
    // Every slice selects itself alone.
    for (int32_t i = 0; i < 8; ++i) {
        ComPtr<IMultidimensionalInfo> narrowed;
        info->GetAllSlices(&slices);
        slices->get_Element(i, &last);
        // wind and temp share the time 40000, so only the variable name tells their slices apart.
        // The slice of land has no values at all and is kept by its name alone.
        ASSERT_EQ(info->Narrow(query<IMultidimensionalDefinition>(last).get(), &narrowed), S_OK);
        query<IMultidimensionalInfo3>(narrowed)->get_RasterCount(&count);
        EXPECT_EQ(count, 1) << describe(narrowed.get());
    }
}

TEST(MultidimensionalInfo, RefusesToListTooManySlices) {
    // 250 to the power of 8 is about 1.5e19, more than a signed 64-bit number holds. The count
    // must therefore be limited while it is multiplied, and the refusal must come before any slice
    // is made.
    const Values values(250);
    std::vector<DimensionSpec> dimensions;
    for (const wchar_t* name : {L"a", L"b", L"c", L"d", L"e", L"f", L"g", L"h"}) dimensions.push_back({name, values, {}});
    ComPtr<IArray> slices;
    EXPECT_EQ(information({{L"v", dimensions}})->GetAllSlices(&slices), E_OUTOFMEMORY);
}

TEST(MultidimensionalInfo, NarrowsToWhatIsSelected) {
    struct Case { std::vector<Item> items; const char* left; };
    // Without selections everything stays. The range 40010 to 40040 leaves 40031 in temp, takes
    // the only value from wind and so removes it, and does not touch land, which has no time.
    // Naming a variable removes the others, even where a second selection applies to all
    // variables. The selection of "height" does no harm in the last case, because wind has no
    // dimension left without a selection.
    for (const Case& test : {Case{{}, "temp(StdTime 40000 40031 40059, Depth 0 10) wind(StdTime 40000) land()"},
                             {{{L"*", L"StdTime", {40010}, {40040}}}, "temp(StdTime 40031, Depth 0 10) land()"},
                             {{{L"temp", L"Depth", {10}, {}}}, "temp(StdTime 40000 40031 40059, Depth 10)"},
                             {{{L"wind", L"", {}, {}}, {L"", L"StdTime", {40000, 40059}, {}}}, "wind(StdTime 40000)"},
                             {{{L"temp", L"depth", {5}, {6}}}, ""},
                             {{{L"", L"time", {40031}, {}}}, ""},  // it has another name
                             {{{L"wind", L"StdTime", {40000}, {}}, {L"wind", L"height", {2}, {}}}, "wind(StdTime 40000)"}}) {
        ComPtr<IMultidimensionalInfo> narrowed;
        ASSERT_EQ(ocean()->Narrow(definition(test.items).get(), &narrowed), S_OK);
        EXPECT_EQ(describe(narrowed.get()), test.left);
    }
    ComPtr<IMultidimensionalInfo> narrowed;
    // The exact name wins over one that differs only in case, so "T" is not selected along with
    // "t".
    ASSERT_EQ(information({{L"T", {}}, {L"t", {}}})->Narrow(definition({{L"t", L"", {}, {}}}).get(), &narrowed), S_OK);
    EXPECT_EQ(describe(narrowed.get()), "t()");
}

TEST(MultidimensionalInfo, KeepsAddedValuesAscendingAndOnce) {
    const auto info = create<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    info->AddVariable(L"v"_bstr, nullptr);
    // The dimension is not added beforehand; the first value has to create it. 5 and 1 come twice
    // and must be kept once.
    for (const double value : {5.0, 1.0, 3.0, 5.0, 1.0}) ASSERT_EQ(info->AddDimensionValue(L"Depth"_bstr, L"v"_bstr, value, value), S_OK);
    EXPECT_EQ(describe(info.get()), "v(Depth 1 3 5)");
    // The first real range turns the whole dimension into ranges, so the single values become 1-1,
    // 3-3 and 5-5. 3-3 and 3-4 count as different, while the second 3-4 is a repetition.
    info->AddDimensionValue(L"Depth"_bstr, L"v"_bstr, 3, 4);
    info->AddDimensionValue(L"Depth"_bstr, L"v"_bstr, 3, 4);
    EXPECT_EQ(describe(info.get()), "v(Depth 1-1 3-3 3-4 5-5)");
    EXPECT_EQ(info->AddDimensionValue(L"Depth"_bstr, L"none"_bstr, 3, 4), E_INVALIDARG);

    const auto depths = list({1, 9});  // as minimum and maximum of both variables
    info->AddVariable(L"w"_bstr, nullptr);
    info->AddVariableDimension(L"Depth"_bstr, L"w"_bstr, nullptr);
    // A null variable name addresses every variable that has the dimension. One list object is
    // passed in both roles and for both variables.
    info->SetDimensionValues(L"Depth"_bstr, nullptr, depths.get(), depths.get());
    info->AddDimensionValue(L"Depth"_bstr, nullptr, 5, 7);
    // Only w may gain 8-8. If the variables still shared the list passed in above, the value would
    // show up in v as well.
    info->AddDimensionValue(L"Depth"_bstr, L"w"_bstr, 8, 8);
    EXPECT_EQ(describe(info.get()), "v(Depth 1-1 5-7 9-9) w(Depth 1-1 5-7 8-8 9-9)");
}

TEST(MultidimensionalInfo, MergesByNames) {
    // The name is in capitals to show that variables are matched without regard to case.
    const auto other = information({{L"TEMP", {{L"StdTime", {40031, 40090}, {}}, {L"Height", {2}, {}}}}});
    struct Case { int16_t match, unite; const char* merged; };
    // In the first case StdTime keeps the common 40031, Depth stays as only ours has it, and
    // Height is added as only the other has it. In the last case wind has no namesake and is
    // merged with TEMP, the first variable, while land shares no dimension with it and is dropped.
    for (const Case& test :
         {Case{-1, 0, "temp(StdTime 40031, Depth 0 10, Height 2)"},
          {-1, -1, "temp(StdTime 40000 40031 40059 40090, Depth 0 10, Height 2)"},
          {0, -1, "temp(StdTime 40000 40031 40059 40090, Depth 0 10, Height 2) wind(StdTime 40000 40031 40090, Height 2)"}}) {
        const auto info = ocean();
        ASSERT_EQ(info->MergeInfo(other.get(), test.match, test.unite), S_OK);
        EXPECT_EQ(describe(info.get()), test.merged);
    }
    const auto info = ocean();
    // Neither temp nor wind has the time 1, and land has no dimension to share, so no variable is
    // left although the call itself succeeds.
    info->MergeInfo(information({{L"temp", {{L"StdTime", {1}, {}}}}}).get(), 0, 0);
    int16_t empty = 0;
    info->IsEmptyInfo(&empty);
    EXPECT_TRUE(empty);
}

TEST(MultidimensionalInfo, GeneratesValuesByTheCalendar) {
    const auto info = ocean();
    const double january31 = 44227;   // 2021
    // An empty maximum here means that the maxima are expected to equal the minima.
    struct Case { double start, end, length, step; norvTimeUnits units; Values minimum, maximum; };
    // The monthly case goes from 31 January to 28 February, 31 March and 30 April, which are 28,
    // 59 and 89 days later. The weekly case has no end, so it runs up to 40059, the last time in
    // ocean: steps of 4 * 7 days give 40056 as the last value, and a length of 5 gives the maxima.
    for (const Case& test :
         {Case{0, 1, -1, 0.1, norvTimeUnitsUnknown, {0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1}, {}},
          {january31, january31 + 90, -1, 1, norvTimeUnitsMonths, {january31, january31 + 28, january31 + 59, january31 + 89}, {}},
          {40000, NAN, 5, 4, norvTimeUnitsWeeks, {40000, 40028, 40056}, {40005, 40033, 40061}}}) {
        ComPtr<IDoubleArray> minimum, maximum;
        ASSERT_EQ(info->GenerateDimensionValues(L"StdTime"_bstr, test.start, test.end, test.length, test.step, test.units, 0, &minimum,
                                                &maximum),
                  S_OK);
        const Values lower = valuesOf(minimum), upper = valuesOf(maximum);
        // Has to stop the test on a difference, because the loop below indexes both lists with one
        // counter.
        ASSERT_EQ(lower.size(), test.minimum.size());
        for (size_t i = 0; i < lower.size(); ++i) {
            EXPECT_NEAR(lower[i], test.minimum[i], 1e-9);
            EXPECT_NEAR(upper[i], test.maximum.empty() ? test.minimum[i] : test.maximum[i], 1e-9);
        }
    }
    ComPtr<IDoubleArray> minimum, maximum;
    // The last step is positive, but would need 1e12 values to get from 0 to 1, far above the
    // limit.
    for (const double step : {0.0, -1.0, double(NAN), 1e-12})
        EXPECT_EQ(info->GenerateDimensionValues(L"x"_bstr, 0, 1, -1, step, norvTimeUnitsUnknown, 0, &minimum, &maximum), E_INVALIDARG);
}

TEST(MultidimensionalInfo, SurvivesStreamsAndJSON) {
    const auto info = ocean();
    ComPtr<IPropertySet> description, global;
    info->GetVariableInfo(L"temp"_bstr, &description);
    description->SetProperty(L"Unit"_bstr, Variant(L"K"));
    info->get_GlobalProperties(&global);
    global->SetProperty(L"RasterType"_bstr, Variant(L"NetCDF"));
    ComPtr<IObjectStream> stream;
    CreateMemoryStream(nullptr, &stream, 1);
    ASSERT_EQ(stream->SaveObject(info.get()), S_OK);
    // Saving leaves the position behind the data, so the stream has to be rewound before loading.
    stream->Seek(0, 0, nullptr);
    ComPtr<IUnknown> loaded, read;
    ASSERT_EQ(stream->LoadObject(IUnknown::iid, reinterpret_cast<void**>(&loaded)), S_OK);
    const auto converter = create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    ComPtr<IJSONObject> json;
    ASSERT_EQ(converter->ToJSON(info.get(), &json), S_OK);
    ASSERT_EQ(converter->ToObject(json.get(), L"MultidimensionalInfo"_bstr, &read), S_OK);
    // The copy from the stream and the one from JSON have to pass the same comparison with the
    // original.
    for (const auto& copy : {loaded, read}) {
        VARIANT_BOOL equal = 0;
        query<IClone>(info)->IsEqual(query<IClone>(copy).get(), &equal);
        EXPECT_TRUE(equal);
    }
}

TEST(MultidimensionalDefinition, ScoresSlices) {
    const auto slice = definition({{L"temp", L"StdTime", {40031}, {}, true}, {L"temp", L"Depth", {10}, {}, true}});
    struct Case { std::vector<Item> selection; float score; };
    // The expected scores are the mean over the selected dimensions: 1 for an exact value, 0.5 for
    // a range around it. In the last case Depth gives 1 and StdTime 0.5, hence 0.75. A miss in one
    // dimension makes the whole score 0, as does a dimension that the slice does not have.
    for (const Case& test : {Case{{}, 1},
                             {{{L"*", L"stdtime", {40031}, {}}}, 1},
                             {{{L"temp", L"", {}, {}}}, 1},
                             {{{L"wind", L"", {}, {}}}, 0},
                             {{{L"", L"Depth", {0}, {20}}}, 0.5f},
                             {{{L"", L"Depth", {10}, {}}, {L"", L"StdTime", {1}, {2}}}, 0},
                             {{{L"", L"Height", {10}, {}}}, 0},
                             {{{L"", L"Depth", {0, 10}, {}}, {L"", L"StdTime", {40000}, {40100}}}, 0.75f}}) {
        // Starts with a value that no case expects, so a score that was never written is noticed.
        float score = -1;
        ASSERT_EQ(query<IMultidimensionalSlice>(slice)->GetSliceScore(definition(test.selection).get(), &score), S_OK);
        EXPECT_EQ(score, test.score);
    }
}

// Names and first values: "temp 40031 10"
std::string nameOf(IUnknown* slice) {
    const auto items = need<IMultidimensionalDefinition>(slice);
    std::string text;
    int32_t count = 0;
    items->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> each;
        ComPtr<IDoubleArray> values;
        BString variable;
        items->get_Item(i, &each);
        each->get_VariableName(&variable);
        each->get_MinimumValues(&values);
        // The variable is taken from the first item only, since all items of a slice name the same
        // one.
        if (i == 0) text = String(variable).ToUtf8();
        for (const double value : valuesOf(values)) text += String().Format(L" %g", value).ToUtf8();
    }
    return text;
}
std::vector<std::string> namesOf(IArray* slices) {
    std::vector<std::string> names;
    int32_t count = 0;
    // A null array counts as an empty list, so a filter that finds nothing may leave its output
    // null.
    if (slices) slices->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> slice;
        slices->get_Element(i, &slice);
        names.push_back(nameOf(slice.get()));
    }
    return names;
}

// Months end where the next ones begin.
TEST(Slices, AreChosenAlikeInEveryWay) {
    const auto info = information({{L"temp", {{L"StdTime", {40000, 40031, 40059}, {40031, 40059, 40090}}, {L"Depth", {0, 10}, {}}}},
                                   {L"land", {}}});
    ComPtr<IArray> all;
    ASSERT_EQ(info->GetAllSlices(&all), S_OK);
    // Holds six names for temp and "land" as the last, which is why the case for all of temp can
    // use every element but the last.
    const auto every = namesOf(all.get());
    using Names = std::vector<std::string>;
    // Ranges that only touch do not match: 40031 to 40059 selects just the month with these
    // bounds, neither the one ending at 40031 nor the one beginning at 40059. The single time
    // 40040 selects the month around it. A single depth 5 matches nothing, because the depths are
    // the single values 0 and 10.
    const struct { std::vector<Item> request; Names chosen; bool showsMasks = false; } cases[] = {
        {{}, every},
        {{{L"temp", L"StdTime", {40031}, {40059}}}, {"temp 40031 0", "temp 40031 10"}},
        {{{L"temp", L"StdTime", {40031}, {40090}}, {L"temp", L"Depth", {10}, {}}}, {"temp 40031 10", "temp 40059 10"}},
        {{{L"temp", L"StdTime", {40040}, {}}, {L"temp", L"Depth", {5}, {20}}}, {"temp 40031 10"}},
        {{{L"temp", L"", {}, {}}}, {every.begin(), every.end() - 1}},
        {{{L"land", L"", {}, {}}}, {"land"}},
        {{{L"temp", L"Depth", {5}, {}}}, {}},
        {{{L"snow", L"", {}, {}}}, {}},
        {{{L"", L"StdTime", {40059}, {40090}}}, {"temp 40059 0", "temp 40059 10"}, true}};
    for (const auto& [items, chosen, showsMasks] : cases) {
        SCOPED_TRACE(testing::PrintToString(chosen));
        const auto request = definition(items);
        ComPtr<IArray> filtered, left;
        ComPtr<IMultidimensionalInfo> narrowed;
        std::vector<int> indexes;
        // Finding nothing is reported as S_FALSE and not as an error.
        EXPECT_EQ(RasterUtil::FilterSlices(all.get(), request.get(), &filtered), chosen.empty() ? S_FALSE : S_OK);
        EXPECT_EQ(namesOf(filtered.get()), chosen);
        RasterUtil::FilterSliceIndexes(all.get(), request.get(), indexes);
        // The order in which the indexes arrive is not part of what is tested; sorted, they can be
        // compared with the names in slice order.
        std::ranges::sort(indexes);
        Names byIndex;
        for (const int index : indexes) byIndex.push_back(every[size_t(index)]);
        EXPECT_EQ(byIndex, chosen);
        ASSERT_EQ(info->Narrow(request.get(), &narrowed), S_OK);
        need<IMultidimensionalInfo2>(narrowed)->GetAllSlices(&left);
        auto names = namesOf(left.get());
        // land has no StdTime, so Narrow keeps it for a selection that names no variable, while
        // the two filters leave it out. It is the last variable and can therefore be taken off the
        // end before the comparison.
        if (showsMasks) {  // they match every date
            ASSERT_FALSE(names.empty());
            EXPECT_EQ(names.back(), "land");
            names.pop_back();
        }
        EXPECT_EQ(names, chosen);
    }
}

TEST(Slices, BecomeRanges) {
    const auto info = ocean();
    ComPtr<IArray> all;
    ComPtr<IUnknown> slice;
    ComPtr<IMultidimensionalInfo> narrowed;
    ASSERT_EQ(info->GetAllSlices(&all), S_OK);
    // Slice 1 has the first time, 40000, and the second depth, 10.
    ASSERT_EQ(all->get_Element(1, &slice), S_OK);
    const auto changed = need<IMultidimensionalDefinition>(slice);
    ComPtr<IDimensionalDefinition> time, depth;
    ComPtr<IPropertySet> properties;
    changed->get_Item(0, &time);
    changed->get_Item(1, &depth);
    time->get_Properties(&properties);
    // UpdateDefinition is to change the time item only, which is checked at the end through this
    // common set.
    depth->put_Properties(properties.get());  // both share them
    ASSERT_EQ(RasterUtil::UpdateDefinition(changed.get(), L"StdTime", L"temp", 40010, 40070), S_OK);
    ASSERT_EQ(info->Narrow(changed.get(), &narrowed), S_OK);
    // The new range holds 40031 and 40059 but no longer 40000, the time of the slice itself. Depth
    // 10 has to stay selected.
    EXPECT_EQ(describe(narrowed.get()), "temp(StdTime 40031 40059, Depth 10)");
    int32_t index = -1;
    // With a range in place of one value, the definition no longer stands for a single slice, so
    // its index is gone.
    EXPECT_EQ(need<ISingleRasterDefinition>(slice)->get_SliceIndex(&index), S_FALSE);
    Variant isSlice;
    // The mark must still be there, because the depth item uses the same set and remains a slice
    // value.
    EXPECT_EQ(properties->GetProperty(L"IsSlice"_bstr, isSlice.Out()), S_OK);
}

TEST(DimensionalDefinition, IntersectsWithAnother) {
    struct Case { Item a, b; HRESULT expected; Values minimum, maximum; };
    // Expected when the variables or the dimensions differ. Equal names without a common value
    // give E_FAIL instead.
    constexpr HRESULT nothingShared = HRESULT(0x80048048);
    // "*" and an empty name fit any variable, and "depth" fits "Depth". The range 5 to 25 cuts 0
    // to 10 and 20 to 30 down to 5 to 10 and 20 to 25. Ranges that touch at 10 have that single
    // value in common, and then no maximum is expected.
    for (const Case& test : {Case{{L"*", L"Depth", {0, 20}, {10, 30}}, {L"temp", L"depth", {5}, {25}}, S_OK, {5, 20}, {10, 25}},
                             {{L"a", L"Depth", {0}, {}}, {L"b", L"Depth", {0}, {}}, nothingShared, {}, {}},
                             {{L"", L"Depth", {0}, {}}, {L"", L"StdTime", {0}, {}}, nothingShared, {}, {}},
                             {{L"", L"Depth", {0}, {}}, {L"", L"Depth", {1}, {}}, E_FAIL, {}, {}},
                             {{L"", L"Depth", {0}, {10}}, {L"", L"Depth", {10}, {20}}, S_OK, {10}, {}},
                             {{L"", L"Depth", {0, 1, 2}, {}}, {L"", L"Depth", {2, 1}, {}}, S_OK, {1, 2}, {}}}) {
        ComPtr<IDimensionalDefinition> common;
        EXPECT_EQ(query<IDimensionalIntersection>(item(test.a))->Intersect(item(test.b).get(), &common), test.expected);
        // The output must be null for every result other than S_OK.
        ASSERT_EQ(bool(common), test.expected == S_OK);
        if (!common) continue;
        ComPtr<IDoubleArray> minimum, maximum;
        common->get_MinimumValues(&minimum);
        common->get_MaximumValues(&maximum);
        EXPECT_EQ(valuesOf(minimum), test.minimum);
        EXPECT_EQ(valuesOf(maximum), test.maximum);
    }
}

TEST(MultidimensionalDefinition, EqualContentSavesEqualBytes) {
    const auto bytesOf = [](const ComPtr<IMultidimensionalDefinition>& each) {
        ComPtr<IObjectStream> stream;
        CreateMemoryStream(nullptr, &stream, 1);
        EXPECT_EQ(stream->SaveObject(each.get()), S_OK);
        void* data = nullptr;
        int32_t size = 0;
        query<IMemoryBlobStream>(stream)->GetMemory(&data, &size);
        // Built with an explicit size, because the saved bytes may contain zeros.
        return std::string(static_cast<char*>(data), size);
    };
    // Both end up with the same numbers, the first from two separate lists and the second from one
    // list that is set as maximum as well. The saved bytes must not depend on that difference.
    const auto first = definition({{L"v", L"Depth", {1, 2}, {1, 2}, true}}), second = definition({{L"v", L"Depth", {1, 2}, {}, true}});
    ComPtr<IDimensionalDefinition> shared;
    ComPtr<IDoubleArray> values;
    second->get_Item(0, &shared);
    shared->get_MinimumValues(&values);
    shared->put_MaximumValues(values.get());   // one list is used as both
    EXPECT_EQ(bytesOf(first), bytesOf(second));
    // The slice index belongs to the content, so setting it has to change the bytes.
    query<IMultidimensionalSlice>(second)->put_SliceIndex(4);
    EXPECT_NE(bytesOf(first), bytesOf(second));
}

TEST(MultidimensionalInfoCache, HoldsNothingUntilAdded) {
    const auto cache = create<IMultidimensionalInfoCache>(CLSID_MultidimensionalInfoCache);
    ComPtr<IMemoryBlobStream> blob;
    // The entries outlive the cache object, so this has to be a path that no test here adds.
    EXPECT_EQ(cache->Lookup(Variant(L"/none.nc"), &blob), S_FALSE);
    EXPECT_FALSE(blob);
    ASSERT_EQ(cache->Add(Variant(L"/a.nc"), ocean().get()), S_OK);
    // Looks the path up through a second cache object, which finds it only because the entries are
    // shared.
    EXPECT_EQ(create<IMultidimensionalInfoCache>(CLSID_MultidimensionalInfoCache)->Lookup(Variant(L"/a.nc"), &blob), S_OK);
    EXPECT_TRUE(blob);
}

}

}
