/*
 * Checks the conversion of JSON members to argument properties, from whole objects down to single
 * values, arrays, variables and tables. Each test parses a small JSON text, passes it to one of
 * the methods of a TestArguments object and reads the property back. Results of many types are
 * compared through short descriptions, such as the elements of an array or the kind of an object.
 * Tables that must open are written to a temporary folder first.
 */
#include <gtest/gtest.h>
#include "functions/arguments/TestArguments.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The result code is ignored: a property that was never stored shows up as an empty value, which
// several tests rely on.
Variant valueOf(const ComPtr<TestArguments>& arguments, const wchar_t* name) {
    Variant value;
    arguments->GetProperty(BString(name), &value);
    return value;
}

// The value is inserted as raw JSON, so a text has to bring its own quotes.
String variable(const wchar_t* value) {
    return L"{\"v\": {\"$type\": \"RasterFunctionVariable\", \"name\": \"v\", \"value\": " + String(value) + L"}}";
}

// Typed arrays are described by their elements, other objects by a fixed word. The first matching
// interface decides, so the specific collections must be tested before the general IArray.
std::string kindOf(const Variant& value) {
    const auto object = value.Object();
    if (!object) return value.IsEmpty() ? "empty" : value.vt == VT_R8 ? "double" : value.vt == VT_I4 ? "long" : "other";
    if (query<ILongArray>(object) || query<IDoubleArray>(object) || query<IStringArray>(object)) return elements(object.get());
    if (query<IRasterColormap>(object)) return "colormap";
    if (query<IRasterStatisticsArray>(object)) return "statistics";
    if (query<IRasterHistogramArray>(object)) return "histograms";
    if (query<IGeodataXform>(object)) return "transform";
    if (query<IPnt>(object)) return "pixel point";
    if (query<IPolygon>(object)) return "polygon";
    if (query<IEnvelope>(object)) return "envelope";
    if (query<IArray>(object)) return "objects";
    return query<IJSONObject>(object) ? "JSON" : "unknown";
}

}

TEST(ValuesFromJson, WholeObjects) {
    const auto arguments = makeObject<TestArguments>();
    // Covers each path through FromJSON: a raster list, a number, an array, an object without a
    // known type, and one that the converter recognises by its "$type".
    const auto json = jsonOf(LR"({"Raster": {"rasters": [1, 2]}, "Count": 3, "List": [1, 2, 3], "Some": {"a": 1},
        "Point": {"$type": "Point", "x": 1, "y": 2}})");
    // The mapper can be null because a raster list is stored without consulting it.
    ASSERT_EQ(arguments->FromJSON(json.get(), L"Raster", nullptr, 0, 0), S_OK);
    EXPECT_TRUE(query<IJSONObject>(valueOf(arguments, L"Raster").Object()));
    EXPECT_EQ(valueOf(arguments, L"Count"), Variant(3));
    EXPECT_EQ(valueOf(arguments, L"List"), Variant(L"[1,2,3]"));
    EXPECT_EQ(valueOf(arguments, L"Some"), Variant(L"{\"a\":1}"));
    EXPECT_TRUE(query<IPoint>(valueOf(arguments, L"Point").Object()));
    EXPECT_EQ(arguments->FromJSON(nullptr, L"Raster", nullptr, 0, 0), E_INVALIDARG);
}

TEST(ValuesFromJson, RasterValues) {
    const auto arguments = makeObject<TestArguments>();
    const auto json = jsonOf(LR"({"Raster": {"rasters": []}})");
    // There is no member "Input", so the fourth argument, 1, allows the value to come from
    // "Raster" instead.
    ASSERT_EQ(arguments->UpdateRasterValue(L"Input", json.get(), nullptr, 1, 0, 0), S_OK);
    EXPECT_TRUE(query<IJSONObject>(valueOf(arguments, L"Input").Object()));
    // Starts at -1 so that a failing get_Count cannot pass for the expected 0.
    int32_t left = -1;
    json->get_Count(&left);
    EXPECT_EQ(left, 0);
    // The first call removed "Raster", so this one finds nothing and must create a variable named
    // after the key.
    ASSERT_EQ(arguments->UpdateRasterValue(L"Second", json.get(), nullptr, 1, 0, 0), S_OK);
    const auto placeholder = query<IRasterFunctionVariable>(valueOf(arguments, L"Second").Object());
    BString name;
    ASSERT_TRUE(placeholder);
    placeholder->get_Name(&name);
    EXPECT_EQ(name, L"Second");
}

TEST(ValuesFromJson, SingleMembers) {
    const auto json = jsonOf(LR"({"text": "12", "word": "twelve", "number": 1.5, "longs": [1, 2.5, 3], "texts": ["a", "b"]})");
    // A failed conversion and a missing member look alike: S_FALSE and no property. As VT_BOOL,
    // 1.5 is true because it is not zero.
    const struct { const wchar_t* name; VARTYPE type; HRESULT result; Variant expected; } cases[] = {
        {L"text", VT_I4, S_OK, Variant(12)}, {L"word", VT_I4, S_FALSE, Variant()}, {L"missing", VT_I4, S_FALSE, Variant()},
        {L"number", VT_BSTR, S_OK, Variant(L"1.5")}, {L"number", VT_BOOL, S_OK, Variant(true)}, {L"number", VT_R8, S_OK, Variant(1.5)}};
    for (const auto& test : cases) {
        // New arguments for each case, since "number" occurs three times and an earlier result
        // could hide a missing one.
        const auto arguments = makeObject<TestArguments>();
        EXPECT_EQ(arguments->UpdateValue(test.name, json.get(), test.type), test.result) << String(test.name).ToUtf8();
        EXPECT_EQ(valueOf(arguments, test.name), test.expected) << String(test.name).ToUtf8();
    }
    // As longs, the fraction 2.5 is left out rather than rounded, which leaves "1 3". The
    // description "-" stands for no array at all; UpdateArray still returns S_OK then.
    const struct { const wchar_t* name; VARTYPE type; const char* expected;
    } arrays[] = {{L"longs", VT_I4, "1 3"},
                  {L"longs", VT_R8, "1 2.5 3"},
                  {L"texts", VT_BSTR, "'a' 'b'"},
                  {L"number", VT_R8, "-"},
                  {L"missing", VT_R8, "-"}};
    for (const auto& test : arrays) {
        const auto arguments = makeObject<TestArguments>();
        EXPECT_EQ(arguments->UpdateArray(test.name, json.get(), test.type), S_OK);
        EXPECT_EQ(elements(valueOf(arguments, test.name).Object().get()), test.expected);
    }
}

TEST(ValuesFromJson, ValuesOfVariables) {
    // VT_EMPTY requests no element type, so the content alone decides what an array becomes. With
    // VT_I4, the colormap entry [[7, 255, 128, 0]] ends as a long array without elements, because
    // a typed array was made and the colormap is never tried; [] gives no array and so an empty
    // value.
    const struct { const wchar_t* json; VARTYPE type; const char* expected; bool asStatisticsArray = false; } cases[] = {
        {L"3", VT_R8, "double"}, {L"3", VT_UNKNOWN, "long"}, {L"[1, 2]", VT_I4, "1 2"}, {L"[1, 2.5]", VT_R8, "1 2.5"},
        {L"[\"a\"]", VT_BSTR, "'a'"}, {L"[]", VT_I4, "empty"},
        {L"[[7, 255, 128, 0]]", VT_EMPTY, "colormap"}, {L"[[7, 255, 128, 0]]", VT_I4, ""},
        {L"[{\"min\": 0, \"max\": 9, \"mean\": 4, \"standardDeviation\": 2}]", VT_EMPTY, "objects"},
        {L"[{\"min\": 0, \"max\": 9, \"mean\": 4, \"standardDeviation\": 2}]", VT_EMPTY, "statistics", true},
        {L"[{\"min\": 0, \"max\": 9, \"size\": 2, \"counts\": [4, 5]}]", VT_EMPTY, "histograms"},
        {L"[{\"geodataTransform\": \"Identity\", \"geodataTransformArguments\": {}}]", VT_EMPTY, "transform"},
        {L"{\"x\": 3, \"y\": 4}", VT_EMPTY, "pixel point"},
        {L"{\"type\": \"Polygon\", \"coordinates\": [[[0, 0], [0, 1], [1, 1], [0, 0]]]}", VT_EMPTY, "polygon"},
        {L"{\"xmin\": 0, \"ymin\": 0, \"xmax\": 1, \"ymax\": 1}", VT_EMPTY, "envelope"}, {L"{\"a\": 1}", VT_EMPTY, "JSON"}};
    for (const auto& test : cases) {
        const auto arguments = makeObject<TestArguments>();
        // The JSON has only the member "v", so the search under "value" fails first, and the
        // result must still be stored as "value".
        EXPECT_EQ(arguments->TryUpdateValueFromJSON(L"value", L"v", jsonOf(variable(test.json)).get(), test.type, test.asStatisticsArray),
                  S_OK);
        // The property holds the variable itself; the converted value has to be read from it.
        const auto stored = query<IRasterFunctionVariable>(valueOf(arguments, L"value").Object());
        Variant value;
        ASSERT_TRUE(stored);
        stored->get_Value(&value);
        EXPECT_EQ(kindOf(value), test.expected) << String(test.json).ToUtf8();
    }
    const auto arguments = makeObject<TestArguments>();
    // A plain number is not an object, so nothing is stored although the call succeeds.
    EXPECT_EQ(arguments->TryUpdateValueFromJSON(L"v", L"v", jsonOf(L"{\"v\": 3}").get(), VT_R8, false), S_OK);
    EXPECT_TRUE(valueOf(arguments, L"v").IsEmpty());
}

TEST(ValuesFromJson, Tables) {
    const TemporaryFolder folder;
    makeTable(openTableFolder(folder.path()).get(), L"classes", {{L"Class", norvFieldText}}, {{L"water"}});
    const String path((folder / "classes.dbf").c_str());
    const String quoted = L"\"" + path + L"\"", location = L"{\"uri\": " + quoted + L"}";
    // The three ways to name a table that gets opened: an object with a location, a variable whose
    // value is a text, and a variable whose value is such an object.
    for (const String& json : {L"{\"v\": " + location + L"}", variable(quoted), variable(location)}) {
        const auto arguments = makeObject<TestArguments>();
        ASSERT_EQ(arguments->UpdateTableValue(L"v", jsonOf(json).get()), S_OK);
        const auto table = query<ITable>(valueOf(arguments, L"v").Object());
        ASSERT_TRUE(table) << json.ToUtf8();
        EXPECT_EQ(rows(table.get(), {L"Class"}), "water");
    }
    // A plain text is stored unopened, so the file need not exist. For the object, opening fails
    // and the bare location is left. A missing member stores nothing.
    const struct { const wchar_t* json; Variant expected;
    } cases[] = {{L"{\"v\": \"a.dbf\"}", Variant(L"a.dbf")},
                 {L"{\"v\": {\"url\": \"/no/such.dbf\"}}", Variant(L"/no/such.dbf")},
                 {L"{}", Variant()}};
    for (const auto& test : cases) {
        const auto arguments = makeObject<TestArguments>();
        // An empty expected value marks the case without a member, the only one that returns
        // S_FALSE.
        EXPECT_EQ(arguments->UpdateTableValue(L"v", jsonOf(test.json).get()), test.expected.IsEmpty() ? S_FALSE : S_OK);
        EXPECT_EQ(valueOf(arguments, L"v"), test.expected);
    }
}

}
