/*
 * Checks the typed getters against the forms in which an argument may be given: plain values,
 * text, JSON, arrays and objects, also inside variables and behind references. The helpers turn
 * the result of each getter into a short text, and `answers` joins these into one line per value,
 * so that a table of expected lines covers many combinations. Separate tests deal with mosaic
 * operators, objects read from JSON, geometries and tables.
 */
#include <gtest/gtest.h>
#include "functions/arguments/TestArguments.h"
#include "util/ArrayConversions.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

template <class T> std::string arrayOf(HRESULT result, const ComPtr<T>& array) {
    // One comparison checks both directions: S_OK must come with an array and S_FALSE with null.
    EXPECT_EQ(result, array ? S_OK : S_FALSE);
    return elements(query<IUnknown>(array).get());
}

// The type of `none` selects the overload under test. "no default" appears when the getter returns
// something other than S_OK without writing the fallback.
template <class T> std::string numberOf(TestArguments& arguments, T none) {
    T value{};
    std::ostringstream text;
    if (arguments.GetValue(L"value", &value, none) == S_OK) text << value;
    else text << (value == none ? "-" : "no default");
    return text.str();
}

std::string textOf(TestArguments& arguments) {
    BString text;
    // If the getter reports no text but returns something other than the fallback, that text shows
    // up in quotes and the comparison fails.
    return arguments.GetValue(L"value", &text, L"-") == S_OK || text != L"-" ? '"' + String(text).ToUtf8() + '"' : "-";
}

std::string pointOf(TestArguments& arguments) {
    ComPtr<IPnt> point;
    double x = 0, y = 0;
    std::ostringstream text;
    if (arguments.GetValue(L"value", &point) != S_OK) return "-";
    check(point->QueryCoords(&x, &y));
    text << x << ' ' << y;
    return text.str();
}

// What the getters make of one value: longs (counted from 1), doubles, texts | double | long | flag | text | point.
std::string answers(const Variant& value) {
    const auto arguments = makeObject<TestArguments>();
    arguments->put(L"value", value);
    // The base for the longs only; this is why 30 reads 29 in the first column and 30 in the
    // others.
    arguments->put(L"first", Variant(1));
    ComPtr<ILongArray> longs;
    ComPtr<IDoubleArray> doubles;
    ComPtr<IStringArray> texts;
    std::string result = arrayOf(arguments->GetValue(L"value", &longs, L"first"), longs);
    result += " | " + arrayOf(arguments->GetValue(L"value", &doubles), doubles);
    result += " | " + arrayOf(arguments->GetValue(L"value", &texts), texts);
    result += " | " + numberOf(*arguments, -99.5) + " | " + numberOf(*arguments, -99) + " | " + numberOf(*arguments, int16_t(7));
    return result + " | " + textOf(*arguments) + " | " + pointOf(*arguments);
}

template <class T> Variant list(const GUID& clsid, std::initializer_list<double> values) {
    const auto array = create<T>(clsid);
    for (const double value : values) array->Add(value);
    return Variant(array);
}

Variant variableOf(const Variant& value) {
    const auto variable = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    check(variable->put_Value(value));
    return Variant(variable);
}

Variant referenceTo(const Variant& value) {
    const auto holder = create<IXMLHolder>(CLSID_XMLHolder);
    // Reads the object pointer directly, so only values that hold an object may be passed.
    check(holder->put_Object(value.punkVal));
    return Variant(holder);
}

}

TEST(TypedValues, TakeEveryForm) {
    const auto json = create<IJSONArray>(CLSID_JSONArray);
    // Mixed elements show that each kind of array takes only what it can read: with base 1 the
    // longs keep just 2, the doubles 3 and 5.5, and the texts take all three.
    check(json->Parse(L"[3, 5.5, \"a\"]"_bstr));
    // In the first column the base is subtracted from numbers and JSON but not from array objects:
    // "7" gives 6, while a long array of 3 and 5 stays as it is. INT32_MIN stays at the limit
    // instead of overflowing. 1e300 fits no long, yet it still counts as a true flag. The doubles
    // 2.9 and -2.9 lose their fractions toward zero.
    const struct { Variant value; const char* expected; } cases[] = {
        {Variant(), "- | - | - | - | - | - | - | -"},
        {Variant(30), "29 | 30 | '30' | 30 | 30 | -1 | - | 30 30"},
        {Variant(0.0), "-1 | 0 | '0' | 0 | 0 | 0 | - | 0 0"},
        {Variant(INT32_MIN), "-2147483648 | -2147483648 | '-2147483648' | -2.14748e+09 | -2147483648 | -1 | - | -2.14748e+09 -2.14748e+09"},
        {Variant(1e300), "- | 1E+300 | '1E+300' | 1e+300 | - | -1 | - | 1e+300 1e+300"},
        {Variant(true), "-2 | -1 | '-1' | -1 | -1 | -1 | - | -1 -1"},
        {Variant(L"7"), "6 | 7 | '7' | 7 | 7 | -1 | \"7\" | 7 7"},
        {Variant(L"water"), "- | - | 'water' | - | - | - | \"water\" | -"},
        {Variant(L" [10, 20]"), "9 19 | 10 20 | '10' '20' | - | - | - | \" [10, 20]\" | 10 20"},
        {Variant(L"[\"a\", \"\", \"b\"]"), " |  | 'a' '' 'b' | - | - | - | \"[\"a\", \"\", \"b\"]\" | -"},
        {Variant(L"[]"), "- | - | - | - | - | - | \"[]\" | -"},
        {Variant(L"{\"x\": 10, \"y\": 20}"), "- | - | '{\"x\": 10, \"y\": 20}' | - | - | - | \"{\"x\": 10, \"y\": 20}\" | 10 20"},
        {Variant(L"{\"x\": 10, \"y\": 0}"), "- | - | '{\"x\": 10, \"y\": 0}' | - | - | - | \"{\"x\": 10, \"y\": 0}\" | -"},
        {Variant(json), "2 | 3 5.5 | '3' '5.5' 'a' | - | - | - | - | 3 5.5"},
        {Variant(jsonOf(L"{\"x\": 2, \"y\": 3}")), "- | - | - | - | - | - | - | 2 3"},
        {list<ILongArray>(CLSID_LongArray, {3, 5}), "3 5 | 3 5 | - | - | - | - | - | 3 5"},
        {list<IDoubleArray>(CLSID_DoubleArray, {2.9, -2.9}), "2 -2 | 2.9 -2.9 | - | - | - | - | - | 2.9 -2.9"},
        {Variant(makePoint(4, 5)), "- | - | - | - | - | - | - | 4 5"},
        {Variant(makePnt(0, 6)), "- | - | - | - | - | - | - | 0 6"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(answers(test.value), test.expected);
        // Wrapping a value in a variable must not change any of the answers.
        EXPECT_EQ(answers(variableOf(test.value)), test.expected) << "in a variable";
        if (test.value.vt == VT_UNKNOWN) { EXPECT_EQ(answers(referenceTo(test.value)), test.expected) << "behind a reference"; }
    }
}

TEST(TypedValues, ReferencesAreResolvedOnce) {
    const auto arguments = makeObject<TestArguments>();
    const Variant target = list<ILongArray>(CLSID_LongArray, {1});
    arguments->put(L"value", referenceTo(target));
    Variant first, stored;
    EXPECT_EQ(arguments->GetDereferencedValue(L"value", &first), S_OK);
    EXPECT_EQ(arguments->GetProperty(L"value"_bstr, &stored), S_OK);
    EXPECT_EQ(first, target);
    // The first lookup has put the target in place of the reference, so a plain GetProperty now
    // finds the target itself.
    EXPECT_EQ(stored, target);
    EXPECT_EQ(arguments->GetDereferencedValue(L"missing", &first), S_FALSE);
    // A missing name leaves the caller's variant as it was.
    EXPECT_EQ(first, target);
}

TEST(TypedValues, Operators) {
    const struct { Variant value; HRESULT result; int32_t expected; } cases[] = {
        {Variant(L"mean"), S_OK, 5}, {Variant(L"MT_CUSTOM"), S_OK, 64}, {Variant(L"nonsense"), S_OK, 1}, {Variant(3), S_OK, 3},
        {Variant(), S_FALSE, 1}, {Variant(makePnt(1, 1)), E_INVALIDARG, 1}};
    for (const auto& test : cases) {
        const auto arguments = makeObject<TestArguments>();
        // Starts with a value that no case expects, so a 1 in the result shows that the getter
        // wrote its default.
        auto type = rstMosaicOperatorType(9);
        arguments->put(L"value", test.value);
        EXPECT_EQ(arguments->GetValue(L"value", &type), test.result) << test.expected;
        EXPECT_EQ(type, test.expected);
    }
}

// The objects themselves and their JSON, as text and parsed.
TEST(TypedValues, ObjectsFromJson) {
    const auto converter = create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    const auto dataset = makeDataset({.columns = 5, .rows = 2});
    const auto builder = create<IRasterInfoBuilder>(CLSID_RasterFunctionHelper);
    ComPtr<IRasterInfo> info;
    check(builder->Describe(dataset.get()));
    check(builder->get_RasterInfo(&info));
    const auto envelope = create<IEnvelope>(CLSID_Envelope);
    envelope->PutCoords(1, 2, 3, 4);
    const auto dimensions = create<IMultidimensionalInfo>(CLSID_MultidimensionalInfo);

    const auto arguments = makeObject<TestArguments>();
    const auto each = [&](IUnknown* object, auto&& examine) {
        ComPtr<IJSONObject> json;
        BString text;
        check(converter->ToJSON(object, &json));
        check(json->ToText(0, &text));
        // The same object is given as itself, as parsed JSON and as JSON text, and the getter must
        // find it in each form.
        for (const Variant& form : {Variant(object), Variant(json), Variant(text)}) {
            arguments->put(L"value", form);
            SCOPED_TRACE(form.vt);
            examine();
        }
    };
    each(info.get(), [&] {
        ComPtr<IRasterInfo> found;
        // A failed ASSERT_EQ leaves only this lambda, so the remaining forms are still examined.
        ASSERT_EQ(arguments->GetValue(L"value", &found), S_OK);
        int32_t width = 0;
        found->get_Columns(&width);
        EXPECT_EQ(width, 5);
    });
    each(envelope.get(), [&] {
        ComPtr<IEnvelope> found;
        ASSERT_EQ(arguments->GetValue(L"value", &found), S_OK);
        EXPECT_EQ(extentText(found.get()), "1 2 3 4");
    });
    each(dimensions.get(), [&] {
        ComPtr<IMultidimensionalInfo> found;
        EXPECT_EQ(arguments->GetValue(L"value", &found), S_OK);
    });
    arguments->put(L"value", Variant(makePnt(1, 1)));
    ComPtr<IEnvelope> noEnvelope;
    ComPtr<IRasterInfo> noInfo;
    // The same unsuitable object is reported in two ways: as missing by the getter for envelopes,
    // and as E_NOINTERFACE by the one for raster information.
    EXPECT_EQ(arguments->GetValue(L"value", &noEnvelope), S_FALSE);
    EXPECT_EQ(arguments->GetValue(L"value", &noInfo), E_NOINTERFACE);
    EXPECT_EQ(arguments->GetValue(L"missing", &noInfo), S_FALSE);
}

TEST(TypedValues, Geometries) {
    // In the first case only the polygon is kept; the point and the number 3 are skipped. An array
    // whose elements all fail still gives S_OK with no geometries, whereas an empty array gives
    // S_FALSE.
    const struct { const wchar_t* json; HRESULT result; int32_t count; } cases[] = {
        {LR"([{"type": "Polygon", "coordinates": [[[0, 0], [0, 1], [1, 1], [0, 0]]]}, {"x": 1, "y": 2}, 3])", S_OK, 1},
        {L"[{\"a\": 1}]", S_OK, 0}, {L"[]", S_FALSE, 0}, {L"x", S_FALSE, 0}};
    for (const auto& test : cases) {
        const auto arguments = makeObject<TestArguments>();
        ComPtr<IGeometryArray> found;
        int32_t count = 0;
        arguments->put(L"value", Variant(test.json));
        EXPECT_EQ(arguments->GetValue(L"value", &found), test.result);
        if (found) found->get_Count(&count);
        EXPECT_EQ(count, test.count);
    }
}

TEST(TypedValues, Tables) {
    const TemporaryFolder folder;
    const auto table = makeTable(openTableFolder(folder.path()).get(), L"classes", {{L"Class", norvFieldText}}, {{L"water"}});
    ComPtr<IName> name;
    check(need<IDataset>(table)->get_FullName(&name));
    const auto arguments = makeObject<TestArguments>();
    const String path((folder / "classes.dbf").c_str());
    // The table is given as an object, as a name, as a name within two nested variables and as a
    // path; each must lead to the same row.
    for (const Variant& form : {Variant(table), Variant(name), variableOf(variableOf(Variant(name))), Variant(path)}) {
        ComPtr<ITable> found;
        arguments->put(L"value", form);
        ASSERT_EQ(arguments->GetValue(L"value", &found), S_OK);
        EXPECT_EQ(rows(found.get(), {L"Class"}), "water");
    }
    ComPtr<ITable> none;
    // Unlike the other getters, this one treats a missing value as an error.
    EXPECT_EQ(arguments->GetValue(L"missing", &none), E_FAIL);
    arguments->put(L"value", Variant(String((folder / "no.dbf").c_str())));
    EXPECT_LT(arguments->GetValue(L"value", &none), 0);
}

}
