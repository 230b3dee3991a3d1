/*
 * Checks how raster inputs are read, how arguments are dereferenced and searched for variables,
 * and whether a template survives the way to JSON and back. Most inputs are written as JSON and
 * pass through fromJson and rasterValue. The describe functions turn the resulting object tree
 * into a short text, so that a whole structure can be compared with one string. A change to that
 * text therefore affects the expectations of several tests.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Declared ahead because the two overloads call each other: a variable or holder contains a value,
// and a value may contain an object.
std::string describe(const Variant& value);

template <class Array> std::string numbersOf(const char* kind, Array* array) {
    std::string text = kind;
    int32_t count = 0;
    array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        // get_Element writes through this pointer, so the type must match the array: int32_t for
        // ILongArray, double otherwise.
        std::conditional_t<std::same_as<Array, ILongArray>, int32_t, double> value{};
        array->get_Element(i, &value);
        text += " " + String().Format(L"%lg", double(value)).ToUtf8();
    }
    return text;
}

// The first interface that matches decides the text. A template is named without its contents,
// while variables, holders and arrays are followed down, so they must not contain themselves.
std::string describe(IUnknown* object) {
    if (query<IFunctionTemplate>(object)) return "template";
    if (const auto variable = query<IRasterFunctionVariable>(object)) {
        BString name;
        Variant value;
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        variable->get_Name(&name);
        variable->get_Value(value.Out());
        variable->get_IsDataset(&isDataset);
        // "raster variable" shows the dataset flag. It tells the variables of CreateRasterValue
        // from those made for numbered placeholders: in a list, "$b" gives "raster variable b",
        // but "$2" gives "variable $2".
        return (isDataset ? "raster variable " : "variable ") + String(name).ToUtf8() + (value.IsEmpty() ? "" : " = " + describe(value));
    }
    if (const auto holder = query<IValueHolder>(object)) {
        Variant value;
        holder->get_Value(value.Out());
        return "holder of " + describe(value);
    }
    if (const auto numbers = query<IDoubleArray>(object)) return numbersOf("doubles", numbers.get());
    if (const auto numbers = query<ILongArray>(object)) return numbersOf("longs", numbers.get());
    if (const auto array = query<IArray>(object)) {
        std::string text;
        int32_t count = 0;
        array->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            array->get_Element(i, &element);
            text += (i ? ", " : "") + describe(element.get());
        }
        return "[" + text + "]";
    }
    return query<IRasterDataset>(object) ? "dataset" : "object";
}

std::string describe(const Variant& value) {
    if (value.vt == VT_UNKNOWN) return describe(value.punkVal);
    if (value.IsText()) return "'" + value.Text().ToUtf8() + "'";
    if (value.IsNumeric()) return String().Format(L"%lg", double(value)).ToUtf8();
    // Besides single values, only an array of doubles is described, the form that numbersIn builds
    // for several numbers.
    if (value.vt != (VT_ARRAY | VT_R8)) return "nothing";
    int32_t last = -1;
    void* data = nullptr;
    std::string text;
    SafeArrayGetUBound(value.parray, 1, &last);
    SafeArrayAccessData(value.parray, &data);
    // The upper bound is inclusive: three numbers give last = 2. If it cannot be read, last stays
    // -1 and the text is "()".
    for (int32_t i = 0; i <= last; ++i) text += (i ? " " : "") + String().Format(L"%lg", static_cast<double*>(data)[i]).ToUtf8();
    return "(" + text + ")";
}

// The text becomes a member of an object, so that a bare number, string or list can be parsed as
// well and is returned with the type the JSON reader gives it.
Variant fromJson(const std::string& text) {  // of any type
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    check(json->Parse(BString(String816("{\"value\": " + text + "}"))));
    Variant value;
    json->GetValue(L"value"_bstr, value.Out(), nullptr);
    return value;
}

// S_FALSE and errors other than E_FAIL have a text of their own, so they cannot pass for an
// expected "failure".
std::string rasterValue(const Variant& value, bool lists, bool scalars) {
    Variant result;
    const HRESULT status = GetRasterValue(value, nullptr, lists, scalars, &result);
    return status == S_OK ? describe(result) : status == E_FAIL ? "failure" : "other status";
}

}

TEST(RasterValues, EveryShapeOfInput) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif");
    const std::string path = (folder / "a.tif").string(), url = "{\"url\": \"" + path + "\"}";
    // JSON of a variable "v"; `value` is inserted as it is, so strings must bring their own
    // quotes.
    const auto variable = [](const std::string& value) {
        return "{\"$type\": \"RasterFunctionVariable\", \"name\": \"v\", \"value\": " + value + "}";
    };
    // `lists` and `scalars` are passed on as listsBecomeArrays and takesScalars.
    struct Case { std::string json; bool lists, scalars; std::string expected; };
    // The same input appears with different flags where these decide: [1, 2.5] gives doubles with
    // scalars alone, but an array of two holders when lists become arrays too. "1 2,5 -3e2" shows
    // the decimal comma and the exponent. The failing "/missing.tif" differs by its place: as
    // plain text it is kept, as a bare location it fails, and inside a variable its JSON remains
    // as the value.
    for (const Case& test : std::vector<Case>{
             {"\"$$\"", false, false, "raster variable Raster"},
             {"\"$dem\"", false, true, "raster variable dem"},
             {"\"$1\"", false, false, "'$1'"},
             {"\"$\"", false, false, "raster variable "},
             {"\"" + path + "\"", false, true, "dataset"},
             {"\"/missing.tif\"", false, false, "'/missing.tif'"},
             {"\"/missing.tif\"", false, true, "'/missing.tif'"},  // no constant zero
             {"2.5", false, true, "2.5"},
             {"2.5", false, false, "raster variable Raster"},
             {"\"1 2,5 -3e2\"", false, true, "holder of (1 2.5 -300)"},
             {"\"7\"", false, true, "holder of 7"},
             {"\" \"", false, true, "holder of 0"},
             {"\"1 2\"", false, false, "'1 2'"},
             {"[1, 2.5]", false, true, "doubles 1 2.5"},
             {"[1, 2]", false, true, "longs 1 2"},
             {"[\"a\"]", false, true, "failure"},
             {"[1, 2]", false, false, "failure"},
             {"[1, 2.5]", true, true, "[holder of 1, holder of 2.5]"},
             {"[]", true, false, "[variable $$]"},
             {"[\"" + path + "\", \"$b\", \"$2\", \"/missing.tif\"]", true, false, "[dataset, raster variable b, variable $2, object]"},
             {"[\"lost.xyz\", \"no place\", \"" + path + "\"]", true, false, "[object, object, dataset]"},  // each keeps its place
             {url, false, false, "dataset"},
             {"{\"Raster\": " + url + "}", false, false, "dataset"},
             {"{\"Raster\": {\"Raster\": " + url + "}}", false, false, "failure"},
             {"{\"uri\": \"/missing.tif\"}", false, false, "failure"},
             {"{\"function\": \"Identity\", \"a\": 1}", false, false, "failure"},
             {"{\"function\": \"None\", \"arguments\": {\"Raster\": \"$$\"}}", false, false, "template"},
             {variable("\"" + path + "\""), false, false, "variable v = dataset"},
             {variable(url), false, false, "variable v = dataset"},
             {variable("{\"url\": \"/missing.tif\"}"), false, false, "variable v = object"},
             {variable("{\"url\": \"HTTP:///x/FeatureServer/0\"}"), false, false, "failure"},
             {variable("3"), false, false, "variable v = 3"}})
        EXPECT_EQ(rasterValue(fromJson(test.json), test.lists, test.scalars), test.expected) << test.json << test.lists << test.scalars;

    const auto dataset = openDataset(folder / "a.tif");
    // readContent takes an object for a list only if it has IRasterArray, so the class matters
    // here.
    const auto rasters = create<IArray>(CLSID_RasterArray);
    rasters->Add(dataset.get());
    struct ObjectCase { Variant value; bool lists, scalars; const char* expected; };
    // These inputs are objects from the start and skip the JSON reading. Scalars and the dataset
    // stay in their variable, the empty variable comes back marked as a dataset, and the property
    // set, which is no raster, is replaced by the default variable.
    for (const ObjectCase& test : std::vector<ObjectCase>{
             {Variant(makeVariable(L"v", Variant(makeHolder(2)))), false, true, "variable v = holder of 2"},
             {Variant(makeVariable(L"v", Variant(2.5))), false, true, "variable v = 2.5"},
             {Variant(makeVariable(L"v")), false, true, "raster variable v"},
             {Variant(makeVariable(L"v", Variant(dataset))), false, false, "variable v = dataset"},
             {Variant(dataset), false, false, "dataset"},
             {Variant(rasters), true, false, "[dataset]"},
             {Variant(create<IPropertySet>(CLSID_PropertySet)), false, false, "raster variable Raster"}})
        EXPECT_EQ(rasterValue(test.value, test.lists, test.scalars), test.expected);
}

// One raster that cannot be read, below templates that are tried again and again.
TEST(RasterValues, DeepJsonComesToAnEnd) {
    std::string json = "{\"uri\": \"/missing.tif\"}";
    // If every level is tried as two types and each try reads the level below, 60 levels come to
    // about 2^60 reads. The limit on failures in JsonAttempt cuts this short.
    for (int level = 0; level < 60; ++level)
        json = "{\"$type\": \"RasterFunctionTemplate\", \"function\": \"None\", \"arguments\": "
               "{\"$type\": \"RasterFunctionArguments\", \"Raster\": " + json + "}}";
    // The result is not compared: the test passes as soon as the call returns.
    rasterValue(fromJson(json), false, false);
}

TEST(RasterValues, LongListsAreReadWhole) {
    std::string list;
    // 10500 elements are far more than the 1000 failures that JsonAttempt allows, so this also
    // shows that readable elements do not count towards the limit.
    for (int i = 0; i < 10500; ++i) list += (i ? "," : "") + std::string("{\"function\": \"None\"}");
    Variant result, rasters;
    int32_t count = 0;
    // The list is the value of a variable, so it is fillVariable that converts it; the rasters are
    // then read back from the variable.
    GetRasterValue(fromJson("{\"$type\": \"RasterFunctionVariable\", \"value\": [" + list + "]}"), nullptr, true, false, &result);
    need<IRasterFunctionVariable>(result.Object())->get_Value(rasters.Out());
    need<IArray>(rasters.Object())->get_Count(&count);
    EXPECT_EQ(count, 10500);
}

TEST(ArgumentValues, Dereferenced) {
    const auto variable = makeVariable(L"v", Variant(3.5));
    const auto arguments = makeArguments({{L"Number", Variant(2)}, {L"Variable", Variant(variable)}, {L"Object", Variant(makeHolder(1))}});
    Variant value;
    // Starts with a value that no argument has, so the comparison with 2 proves that the number
    // was written.
    double number = -1;
    ComPtr<IUnknown> object;
    EXPECT_EQ(GetDereferencedValue(L"Missing", arguments.get(), value.Out()), S_FALSE);
    EXPECT_EQ(GetDereferencedValue(L"Variable", arguments.get(), value.Out()), S_OK);
    EXPECT_EQ(value, Variant(3.5));
    // An argument of the wrong kind gives S_FALSE like a missing one, not an error: a holder is
    // not unpacked into a double, and a number is no object.
    EXPECT_EQ(TryGetValueAsDouble(arguments.get(), L"Object", &number), S_FALSE);
    EXPECT_EQ(TryGetValueAsDouble(arguments.get(), L"Number", &number), S_OK);
    EXPECT_EQ(number, 2);
    EXPECT_EQ(TryGetValueAsObject(arguments.get(), L"Number", &object), S_FALSE);
    EXPECT_EQ(TryGetValueAsObject(arguments.get(), L"Object", &object), S_OK);
    EXPECT_EQ(describe(object.get()), "holder of 1");
}

TEST(ArgumentValues, FindsVariablesOuterFirst) {
    // `inner` can be reached in two ways, through the value of `outer` and through the array in
    // "B".
    const auto inner = makeVariable(L"inner"), outer = makeVariable(L"outer", Variant(inner));
    const auto arguments = makeArguments({{L"A", Variant(outer)}, {L"B", Variant(makeArray({query<IUnknown>(inner)}))}});
    arguments->PutValue(L"C"_bstr, Variant(arguments));  // the traversal ends nevertheless
    const auto variables = makeArray({});
    ASSERT_EQ(QueryVariables(makeTemplate(CLSID_IdentityFunction, arguments.get()).get(), variables.get()), S_OK);
    // `outer` comes before the variable inside it, and `inner` is listed twice because it is found
    // once on each way; duplicates are kept.
    EXPECT_EQ(describe(variables.get()), "[variable outer = variable inner, variable inner, variable inner]");
    EXPECT_EQ(QueryVariables(nullptr, variables.get()), S_FALSE);
    // The arguments hold a reference to themselves through "C". Reference counting alone would
    // never release them, so the cycle is broken here.
    arguments->RemoveAll();
}

TEST(TemplateJson, ReadsWhatItWrote) {
    // The variable "dem" is the part to look for afterwards: it can only be found in the loaded
    // template if the arguments were written and read too.
    const auto original = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(makeVariable(L"dem"))}}).get());
    ComPtr<IJSONObject> json;
    ComPtr<IRasterFunctionTemplate> loaded;
    ASSERT_EQ(SerializeRasterFunctionTemplate(query<IRasterFunctionTemplate>(original).get(), &json), S_OK);
    ASSERT_EQ(DeserializeRasterFunctionTemplate(json.get(), &loaded), S_OK);
    const auto variables = makeArray({});
    QueryVariables(loaded.get(), variables.get());
    EXPECT_EQ(describe(variables.get()), "[variable dem]");
    json->Remove(L"function"_bstr);
    // Any error code will do, but S_FALSE will not, since it is positive.
    EXPECT_LT(DeserializeRasterFunctionTemplate(json.get(), &loaded), 0);
}

}
