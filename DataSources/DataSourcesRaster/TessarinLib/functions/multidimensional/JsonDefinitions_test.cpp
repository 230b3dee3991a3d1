/*
 * Checks the conversion of JSON to selections and aggregations by turning the resulting objects
 * into short texts and comparing these with expected ones. `define` and `aggregate` do the
 * conversion and the formatting, and report errors as "invalid" or "failed", so good and bad input
 * fit into the same tables. The data comes from makeInfo and is built in memory, without a raster.
 * To cover a new case, add a pair of JSON and expected text.
 */
#include <gmock/gmock.h>
#include "functions/multidimensional/MultidimensionalFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// "temp D 5/5 slice; temp D 10/20 slice"
std::string define(const char* json, IMultidimensionalInfo3* info) {
    ComPtr<IMultidimensionalDefinition> definition;
    std::string text;
    int32_t count = 0;
    const HRESULT result = ToMultidimensionalDefinition(String816(json), info, &definition);
    // "invalid" also demands that the output is still null, so a partly built definition returned
    // along with an error would show up as "failed".
    if (result == E_INVALIDARG && !definition) return "invalid";
    // Success codes other than S_OK count as failures too.
    if (result != S_OK) return "failed";
    definition->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> item;
        ComPtr<IDoubleArray> low, high;
        ComPtr<IPropertySet> properties;
        BString variable, dimension;
        Variant isSlice;
        check(definition->get_Item(i, &item));
        item->get_VariableName(&variable);
        item->get_DimensionName(&dimension);
        item->get_MinimumValues(&low);
        item->get_MaximumValues(&high);
        item->get_Properties(&properties);
        if (properties) properties->GetProperty(L"IsSlice"_bstr, isSlice.Out());
        // Items appear as variable, dimension, minimums and maximums. A null list prints as "-",
        // so a wholly selected variable reads "temp  -/-", with two spaces around its empty
        // dimension name.
        text += (i ? "; " : "") + String(variable).ToUtf8() + " " + String(dimension).ToUtf8() + " " + textOf(low.get()) + "/"
                + textOf(high.get());
        // Compares the type as well as the value, so a flag stored as VT_BOOL would not be
        // printed.
        if (isSlice.vt == VT_I2 && isSlice.iVal == -1) text += " slice";
    }
    return text;
}

std::string aggregate(const char* json) {
    ComPtr<IAggregationDefinition> definition;
    ComPtr<IDoubleArray> low, high;
    BString dimension;
    double recurrence = 0, interval = 0;
    norvTimeUnits units = norvTimeUnitsUnknown;
    // Unlike define, this does not look at the output pointer after an error.
    if (const HRESULT result = ToAggregationDefinition(String816(json), &definition); result != S_OK)
        return result == E_INVALIDARG ? "invalid" : "failed";
    definition->get_Dimension(&dimension);
    definition->get_RecurrenceValue(&recurrence);
    definition->get_IntervalValue(&interval);
    definition->get_IntervalUnits(&units);
    definition->GetRanges(&low, &high);
    // A recurrence of NaN means that none was set; the value 0 stored for a recurring keyword
    // therefore prints as "recurring". Units appear as their enumeration number, so a change of
    // the enumeration changes the expected texts.
    return String().Format(L"%s %s%lg units %d ", dimension, std::isnan(recurrence) ? L"" : L"recurring ", interval,
                           int32_t(units)).ToUtf8()
           + textOf(low.get()) + "/" + textOf(high.get());
}

}

TEST(JsonDefinitions, SelectValues) {
    // D is recurring and exists for temp alone, while both variables have Depth. Cases that name
    // no variables therefore show one item for temp and one for wind.
    const auto info = makeInfo({{L"temp", {{L"D", {5, 10, 20}, {{L"Recurring", true}}}, {L"Depth", {0, 10, 20, 30}}}},
                                {L"wind", {{L"Depth", {0, 25}}}}});
    // Covers the types in mixed case, lists of unequal length, values with one, two and three
    // parts, text that is no number, and missing steps or units. The iteration ends its first
    // range at 5, which lies between two depths, to show that the maximums come from the length
    // and not from the data.
    const std::pair<const char*, const char*> cases[] =
        {{R"({"variables":["","temp"],"definitionType":"by_values","dimensions":["D","D"],"values":["5","10—20"]})",
          "temp D 5/5 slice; temp D 10/20 slice"},
         {R"({"variables":["temp"],"definitionType":"BY_VALUES","dimensions":["D","D"],"values":["5"]})", "invalid"},
         {R"({"variables":["temp"],"definitionType":"BY_VALUES","dimensions":["Depth"],"values":["1—2—3"]})", "temp Depth 1/1 slice"},
         {R"({"variables":["temp"],"definitionType":"BY_VALUES","dimensions":["Depth"],"values":["deep"]})", "invalid"},
         {R"({"definitionType":"BY_RANGES","dimensions":["Depth"],"minValues":["0"],"maxValues":["15.5"]})",
          "temp Depth 0/15.5; wind Depth 0/15.5"},
         {R"({"variables":["temp"],"definitionType":"BY_ITERATION","dimension":"Depth","startValue":"0","endValue":"5","stepValue":10})",
          "temp Depth 0,10,20,30/5,15,25,35"},
         {R"({"variables":["temp"],"definitionType":"BY_ITERATION","dimension":"Depth","startValue":"0"})", "invalid"},
         {R"({"variables":["temp"],"definitionType":"BY_ITERATION","dimension":"StdTime","startValue":"0","stepValue":1})", "invalid"},
         {R"({"variables":["temp"],"definitionType":"BY_INTERVAL","dimension":"Depth","startValue":"0","endValue":"20","stepValue":10})",
          "temp Depth 0,10,20/0,10,20"},
         {R"({"variables":["temp"],"definitionType":"BY_INTERVAL","dimension":"Depth","startValue":"0","endValue":"20","stepValue":-10})",
          "invalid"},
         {R"({"variables":["temp"],"definitionType":"BY_INTERVAL","dimension":"Depth","startValue":"0","endValue":"20","stepValue":0})",
          "invalid"},
         {R"({"definitionType":"BY_TARGET_RASTER","target":"/nowhere/a.tif"})", "invalid"},
         {"{}", "temp  -/-; wind  -/-"},
         {"[", "invalid"}};
    for (const auto& [json, expected] : cases) EXPECT_EQ(define(json, info.get()), expected) << json;
    ComPtr<IMultidimensionalDefinition> definition;
    // Valid JSON is used here, so the code can only come from the missing information object.
    EXPECT_EQ(ToMultidimensionalDefinition(L"{}", nullptr, &definition), E_PENDING);
}

TEST(JsonDefinitions, SelectRangesByTheirEnds) {
    // Depth has the ranges 0 to 5, 10 to 15 and 20 to 25. HasRanges must be set, or the ends would
    // be parsed as single values.
    const auto info = makeInfo({{L"temp", {{L"Depth", {0, 10, 20}, {{L"HasRanges", true}}, {5, 15, 25}}}}});
    EXPECT_EQ(define(R"({"definitionType":"BY_INTERVAL","dimension":"Depth","startValue":"0—5","endValue":"20—25","stepValue":10})",
                     info.get()),
              "temp Depth 0,10,20/5,15,25");
}

TEST(JsonDefinitions, GroupSlices) {
    // The pairs with and without "RECURRING_" must differ in nothing but the recurrence. "days" is
    // ignored for Depth and gives units 0, but gives units 5 for StdTime, where leaving it out is
    // invalid.
    const std::pair<const char*, const char*> cases[] =
        {{R"({"dimension":"StdTime","definitionType":"interval_keyword","intervalKeyword":"RECURRING_MONTHLY"})",
          "StdTime recurring 1 units 7 -/-"},
         {R"({"dimension":"StdTime","definitionType":"INTERVAL_KEYWORD","intervalKeyword":"MONTHLY"})", "StdTime 1 units 7 -/-"},
         {R"({"dimension":"Depth","definitionType":"INTERVAL_VALUE","intervalValue":0,"intervalUnits":"days"})", "Depth 0 units 0 -/-"},
         {R"({"dimension":"StdTime","definitionType":"INTERVAL_VALUE","intervalValue":2,"intervalUnits":"days"})", "StdTime 2 units 5 -/-"},
         {R"({"dimension":"StdTime","definitionType":"INTERVAL_VALUE","intervalValue":2})", "invalid"},
         {R"({"dimension":"Depth","definitionType":"INTERVAL_VALUE"})", "invalid"},
         {R"({"dimension":"Depth","definitionType":"INTERVAL_RANGES","minValues":["0","","10"],"maxValues":["5","12.5"]})",
          "Depth 0 units 0 0,10/5,12.5"},
         {R"({"dimension":"Depth","definitionType":"INTERVAL_RANGES","minValues":["0","10"],"maxValues":["5"]})", "invalid"},
         {R"({"dimension":"Depth"})", "Depth 0 units 0 -/-"},
         {"{}", "invalid"}};
    for (const auto& [json, expected] : cases) EXPECT_EQ(aggregate(json), expected) << json;
}

}
