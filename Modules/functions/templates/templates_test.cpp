/*
 * Tests function templates, the variables inside them and the raster array: how they are bound,
 * stored, loaded and refused. Small helpers build a template from a function and its arguments,
 * and computed() binds it through a function dataset and returns the pixels as text to compare.
 * Many inputs are one row with two bands, so a wrong band, order or source shows at once in that
 * text. Other tests build templates that contain themselves, multiply or come from broken text,
 * and expect an error code instead of an endless walk. The storing tests also check that a failed
 * save leaves the existing file as it was.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <csignal>
#include <fstream>
#include "Modules/testing/testing.h"
#include "functions/functions.h"
#include "paths/paths.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Expected from binding a template that has no function, contains itself or unfolds into too many
// functions.
constexpr HRESULT invalidTemplate = HRESULT(0x800481C8);

// The default is a dataset variable, so tests for plain settings have to pass false.
ComPtr<IUnknown> variable(const wchar_t* name, const Variant& value = {}, bool isDataset = true) {
    return query<IUnknown>(makeVariable(name, value, isDataset));
}
ComPtr<IUnknown> valuesOf(NamedValues values) { return query<IUnknown>(makeArguments(values)); }

// Takes a function object instead of a class id, so a template can itself be the function. Null
// arguments are allowed and leave the function with what is given on binding.
ComPtr<IFunctionTemplate> makeTemplate(const ComPtr<IRasterFunction>& function, const ComPtr<IUnknown>& arguments) {
    const auto newTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    newTemplate->put_Function(function.get());
    newTemplate->put_Arguments(arguments.get());
    return newTemplate;
}

// Reads bands of any input under "Raster".
ComPtr<IFunctionTemplate> extract(std::initializer_list<int32_t> bands, const ComPtr<IUnknown>& raster) {
    return makeTemplate(create<IRasterFunction>(CLSID_ExtractBandFunction),
                        valuesOf({{L"Raster", Variant(raster)}, {L"Bands", longs(bands)}}));
}

// The given object may be a dataset, a set of arguments or null, as Init passes it on to the
// function's binding.
std::string computed(const ComPtr<IRasterFunction>& function, IUnknown* given) {
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    check(dataset->Init(function.get(), given));
    return pixels(dataset.get());
}
// Accepts any interface of the function. For a pointer that already is an IRasterFunction the
// overload above is the better match, so the call inside does not recurse.
template <class T> std::string computed(const ComPtr<T>& object, IUnknown* given) {
    return computed(query<IRasterFunction>(object), given);
}

std::string jsonOf(const ComPtr<IFunctionTemplate>& one) {
    ComPtr<IJSONObject> json;
    BString text;
    check(query<IRasterFunctionTemplate>(one)->ToJSON(&json));
    check(json->ToText(0, &text));
    return String(text).ToUtf8();
}

std::string bytesOf(IUnknown* object) {
    ComPtr<IObjectStream> stream;
    void* data = nullptr;
    int32_t size = 0;
    check(CreateMemoryStream(nullptr, &stream, 1));
    check(SaveObject(object, stream.get(), 0));
    check(query<IMemoryBlobStream>(stream)->GetMemory(&data, &size));
    // The string copies the bytes, since the memory belongs to the stream and goes away with it at
    // the end of this function. The explicit size keeps zero bytes.
    return {static_cast<char*>(data), size_t(size)};
}

const RasterSpec twoBands{.columns = 3, .rows = 1, .bands = 2};  // 0 1 2 | 100 101 102

}

TEST(RasterFunctionTemplate, ComputesFromWhatItIsBoundTo) {
    const auto input = makeDataset(twoBands), other = makeDataset({.columns = 3, .rows = 1, .values = {7, 8, 9}});
    const auto raster = variable(L"Raster");
    // The inner template swaps the bands to 100 101 102 | 0 1 2, and the outer one takes the
    // second of them, so the chain yields 0 1 2.
    const auto one = extract({1}, raster), chain = extract({1}, query<IUnknown>(extract({1, 0}, raster)));
    const std::string before = jsonOf(chain);
    EXPECT_EQ(computed(one, input.get()), "100 101 102");
    // Two names differ only in case, and the exact spelling has to win although the other one
    // comes first.
    EXPECT_EQ(computed(one, valuesOf({{L"raster", Variant(other)}, {L"Raster", Variant(input)}}).get()), "100 101 102");
    EXPECT_EQ(computed(chain, input.get()), "0 1 2") << "a template inside of a template";
    // The wrapper already fixes "Raster" to the input, so the dataset given on binding is not
    // used. Otherwise the result would come from 7 8 9.
    EXPECT_EQ(computed(makeTemplate(query<IRasterFunction>(one), valuesOf({{L"Raster", Variant(input)}})), other.get()), "100 101 102");
    EXPECT_EQ(computed(makeTemplate(create<IRasterFunction>(CLSID_IdentityFunction), nullptr), other.get()), "7 8 9");
    // Binding must not write the given values into the template, or its next use would start from
    // them.
    EXPECT_EQ(jsonOf(chain), before);
}

// Both folders hold an a.tif, but the one in "other" has a single pixel. The nested arguments come
// first and have that folder as their base path, so the test fails if their folder is applied to
// the path beside them, or if the path inside the variable is resolved against no folder.
TEST(RasterFunctionTemplate, ReadsRelativePathsFromTheFolderOfTheirArguments) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "other");
    makeFile(folder / "a.tif", twoBands);
    makeFile(folder / "other/a.tif", {.columns = 1, .rows = 1});
    const auto empty = makeArguments({}), arguments = makeArguments({{L"Empty", Variant(empty)},
                                                                     {L"Raster", Variant(variable(L"Image", Variant(L"a.tif")))}});
    check(need<IBasePathSupport>(empty)->put_BasePath(BString(String((folder / "other").c_str()))));
    check(need<IBasePathSupport>(arguments)->put_BasePath(BString(String(folder.path().c_str()))));
    EXPECT_EQ(computed(makeTemplate(create<IRasterFunction>(CLSID_IdentityFunction), query<IUnknown>(arguments)), nullptr),
              "0 1 2 | 100 101 102");
}

TEST(RasterFunctionTemplate, IsNoInputOfAFunction) {
    // Clears the error information of this thread, so that the text checked below cannot stem from
    // an earlier call.
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(create<IRasterFunction>(CLSID_IdentityFunction)->Bind(extract({0}, variable(L"Raster")).get()), RASTER_E_OPEN);
    EXPECT_THAT(CallFailed(RASTER_E_OPEN).what(), testing::HasSubstr("bind the template itself"));
}

TEST(RasterFunctionTemplate, LooksForVariablesByNameAndAlias) {
    const auto input = makeDataset(twoBands);
    const auto named = variable(L"Image");
    ComPtr<IStringArray> aliases;
    query<IRasterFunctionVariable>(named)->get_Aliases(&aliases);
    aliases->Add(L"Picture"_bstr);
    const auto open = variable(L"Image");
    // The first four cases find the input by name, by alias, inside a given variable, and by alias
    // after the name led to a variable without a value. The next two use the default, which in the
    // second is a variable "Raster" that a bare dataset can fill. The last three fail: a bare
    // dataset does not answer to "Image", an open variable has nothing to offer, and null gives
    // nothing at all.
    const struct { ComPtr<IUnknown> raster, given; HRESULT result; } cases[] = {
        {named, valuesOf({{L"Image", Variant(input)}}), S_OK},
        {named, valuesOf({{L"Picture", Variant(input)}}), S_OK},
        {named, valuesOf({{L"Image", Variant(variable(L"x", Variant(input)))}}), S_OK},
        {named, valuesOf({{L"Image", Variant(open)}, {L"Picture", Variant(input)}}), S_OK},
        {variable(L"Image", Variant(input)), valuesOf({}), S_OK},
        {variable(L"Image", Variant(variable(L"Raster"))), query<IUnknown>(input), S_OK},
        {named, query<IUnknown>(input), E_INVALIDARG},
        {named, valuesOf({{L"Image", Variant(open)}}), E_INVALIDARG},
        {named, nullptr, E_INVALIDARG}};
    for (const auto& c : cases) {
        const auto function = query<IRasterFunction>(extract({0}, c.raster));
        SetErrorInfo(0, nullptr);
        // The pointer difference is the index of the case and tells which one failed.
        EXPECT_EQ(function->Bind(c.given.get()), c.result) << &c - cases;
        VARIANT_BOOL valid = VARIANT_FALSE;
        function->get_Valid(&valid);
        // The function must report itself valid exactly when binding succeeded.
        EXPECT_EQ(valid != VARIANT_FALSE, c.result == S_OK) << &c - cases;
        if (c.result == S_OK) continue;
        ComPtr<IErrorInfo> error;
        BString message;
        GetErrorInfo(0, &error);
        ASSERT_TRUE(error);
        error->GetDescription(&message);
        // A failed binding has to name the variable that found no value.
        EXPECT_THAT(String(message).ToUtf8(), testing::HasSubstr("Image"));
    }
}

// With "Top" at 100 the values 0 1 2 stretch to 0 50 100. Without it the variable is left out,
// rather than failing as a dataset variable would, and the function uses its own maximum of 255:
// the middle value is then 127.5, rounded to 128.
TEST(RasterFunctionTemplate, LeavesOpenSettingsToTheFunction) {
    const auto input = makeDataset({.columns = 3, .rows = 1, .values = {0, 1, 2}});
    const auto top = variable(L"Top", {}, false);
    const auto stretch = makeTemplate(create<IRasterFunction>(CLSID_StretchFunction),
                                      valuesOf({{L"Raster", Variant(variable(L"Raster"))}, {L"OutputMaximum", Variant(top)}}));
    EXPECT_EQ(computed(stretch, valuesOf({{L"Raster", Variant(input)}, {L"Top", Variant(100)}}).get()), "0 50 100");
    EXPECT_EQ(computed(stretch, input.get()), "0 128 255");
}

TEST(RasterFunctionTemplate, ComputesTheSameAfterEveryWayOfStoring) {
    const TemporaryFolder folder;
    const auto input = makeDataset(twoBands);
    const auto file = makeFile(folder / "a.tif", twoBands);
    // The input is once an open variable and once a file stored within the template. File and
    // dataset hold the same pixels, so one expected text serves both.
    for (const auto& raster : {variable(L"Raster"), query<IUnknown>(file)}) {
        const auto one = extract({1}, query<IUnknown>(extract({1, 0}, raster)));
        // The letter outside ASCII shows whether each format keeps the encoding of the name.
        query<IRasterFunction>(one)->put_Name(L"Käse"_bstr);
        for (const wchar_t* format : {L"XML", L"JSON", L"Binary"}) {
            const String path = String816((folder / "one.rft.").string()) + String(format).MakeLower();
            ASSERT_EQ(RasterUtil::SaveRasterFunction(query<IRasterFunction>(one).get(), format, path), S_OK) << path.ToUtf8();
            ComPtr<IRasterFunction> loaded;
            ComPtr<IRasterFunctionArguments> arguments;
            ASSERT_EQ(RasterUtil::LoadRasterFunction(path, &loaded, &arguments), S_OK) << path.ToUtf8();
            // Fills the open variable of the first case. In the second the innermost input is
            // already the file.
            arguments->PutValue(L"Raster"_bstr, Variant(input));
            BString name;
            loaded->get_Name(&name);
            EXPECT_EQ(name, BString(L"Käse"));
            EXPECT_EQ(computed(loaded, arguments.get()), "0 1 2") << path.ToUtf8();
        }
    }
}

TEST(RasterFunctionTemplate, RefusesToBeAPartOfItself) {
    const TemporaryFolder folder;
    const auto input = makeDataset(twoBands);
    // A new template has no function yet and is refused in the same way.
    EXPECT_EQ(create<IRasterFunction>(CLSID_RasterFunctionTemplate)->Bind(input.get()), invalidTemplate);
    const auto asFunction = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    // This template is its own function. The other one below reaches itself through a list in its
    // arguments, and twice, so a walk without a check would also branch at each level.
    asFunction->put_Function(query<IRasterFunction>(asFunction).get());
    const auto asArgument = extract({0}, variable(L"Raster"));
    const auto list = create<IArray>(CLSID_RasterArray);
    list->Add(asArgument.get());
    list->Add(asArgument.get());
    ComPtr<IUnknown> arguments;
    asArgument->get_Arguments(&arguments);
    query<IRasterFunctionArguments>(arguments)->PutValue(L"Raster"_bstr, Variant(list));
    for (const auto& one : {asFunction, asArgument}) {
        ComPtr<IJSONObject> json;
        EXPECT_EQ(query<IRasterFunction>(one)->Bind(input.get()), invalidTemplate);
        // Both text formats write nested objects in place, so a template inside itself would have
        // no end. They must report failure.
        EXPECT_TRUE(FAILED(query<IRasterFunctionTemplate>(one)->ToJSON(&json)));
        EXPECT_TRUE(FAILED(query<IRasterFunctionTemplateFile>(one)->SaveXMLFile(BString(String((folder / "a.rft.xml").c_str())))));
        // The binary form can refer back to an object already written, so storing succeeds here
        // and the copy contains itself too. Its binding has to be refused just the same.
        const auto copy = stored(one);
        EXPECT_EQ(query<IRasterFunction>(copy)->Bind(input.get()), invalidTemplate);
        // Objects that hold each other by counted references are not released on their own.
        // Emptying the copy here, and the originals after the loop, breaks these circles.
        copy->put_Function(nullptr);
        copy->put_Arguments(nullptr);
    }
    asFunction->put_Function(nullptr);
    list->RemoveAll();
}

TEST(RasterFunctionTemplate, RefusesToMultiplyWithoutEnd) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "a thousand datasets on top of each other: too many for the sanitizer's memory";
#endif
    // Every round uses the previous template both as function and as input, which doubles the
    // number of applications. After 40 rounds that is 2 to the power of 40, over a trillion,
    // though just 41 templates exist. Binding has to notice this and give up early.
    auto one = query<IRasterFunction>(extract({0}, variable(L"Raster")));
    for (int i = 0; i < 40; ++i)  // each applies the last one twice
        one = query<IRasterFunction>(makeTemplate(one, valuesOf({{L"Raster", Variant(one)}})));
    const auto input = makeDataset(twoBands);
    EXPECT_EQ(one->Bind(input.get()), invalidTemplate);

    // traversals end, whatever they find
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    ComPtr<IArray> sources;
    // The function and its arguments are set one by one, as Init would bind the template, which
    // has just been refused.
    check(dataset->put_Function(one.get()));
    check(dataset->put_Arguments(input.get()));
    EXPECT_EQ(dataset->get_SourceDatasets(&sources), S_OK);
    // The results of these two calls are left open; what counts is that they return.
    QueryMemberDatasetNames(dataset.get(), 0, create<ISet>(CLSID_Set).get());
    Simplify(dataset.get());
}

TEST(RasterFunctionTemplate, RefusesBrokenTexts) {
    const std::string valid = jsonOf(extract({0}, variable(L"Raster")));
    std::string deep, deepXml;
    // Each JSON round opens two objects, so the text is 10,000 levels deep and unclosed. A reader
    // that recurses without a limit could run out of stack before it notices the missing end.
    for (int i = 0; i < 5000; ++i) {
        deep += R"({"function":{"$type":"RasterFunctionTemplate","arguments":)";
        deepXml += "<Function xsi:type='norv:RasterFunctionTemplate'>";
    }
    std::string nested = R"({"$type":"IdentityFunction"})";
    // In contrast, 120 levels are well-formed and must load, so a limit on depth may not be set
    // below that.
    for (int i = 0; i < 120; ++i) nested = R"({"$type":"RasterFunctionTemplate","function":)" + nested + "}";
    const std::string start = "<T xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xmlns:norv='urn:norv:10' "
                              "xsi:type='norv:RasterFunctionTemplate'>";
    const std::string broken[] = {"{}",
                                  R"({"function":null})",
                                  R"({"function":5})",
                                  R"({"function":[]})",
                                  R"({"function":{}})",
                                  R"({"function":"NoSuchFunction"})",
                                  R"({"function":{"$type":"PropertySet"}})",
                                  R"({"function":{"$type":"NoSuchFunction"}})",
                                  R"({"function":{"$type":"RasterFunctionTemplate"}})",
                                  R"({"function":{"$object":"AAAA"}})",
                                  R"({"function":"Identity","arguments":7})",
                                  R"({"function":"IdentityFunction","arguments":[1]})",
                                  R"({"function":"IdentityFunction","arguments":{"$type":"NoSuchArguments"}})",
                                  deep,
                                  valid.substr(0, valid.size() - 2),
                                  "<T/>",
                                  "<a><b/>",
                                  start + "</T>",
                                  start + "<Function>Identity</Function></T>",
                                  start + "<Function xsi:type='norv:PropertySet'/></T>",
                                  start + "<Function xsi:type='xs:int'>5</Function></T>",
                                  start + "<PixelType>nonsense</PixelType></T>",
                                  start + deepXml};
    for (const std::string& text : broken) {
        const String wide = String816(std::string_view(text));
        const auto one = create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
        const auto json = create<IJSONObject>(CLSID_JSONObject);
        HRESULT result = E_FAIL;
        // The first character selects the format. If the JSON parser already rejects the text, the
        // result keeps its initial E_FAIL, which counts as a refusal too.
        if (text[0] == '<') result = query<IRasterFunctionTemplateFile>(one)->LoadXML(BString(wide));
        else if (json->Parse(BString(wide)) == S_OK) result = one->FromJSON(json.get(), nullptr);
        EXPECT_TRUE(FAILED(result)) << text.substr(0, 200);
        ComPtr<IRasterFunction> function;
        query<IFunctionTemplate>(one)->get_Function(&function);
        // A failed load must not leave a half-read function behind in the template.
        EXPECT_FALSE(function) << text.substr(0, 200);
    }
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    ASSERT_EQ(json->Parse(BString(String816(std::string_view(nested)))), S_OK);
    const auto one = create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    ASSERT_EQ(one->FromJSON(json.get(), nullptr), S_OK);
    EXPECT_EQ(computed(one, makeDataset(twoBands).get()), "0 1 2 | 100 101 102");
    EXPECT_TRUE(FAILED(query<IRasterFunctionTemplateFile>(one)->LoadXMLFile(L"/no/such.rft.xml"_bstr)));
}

TEST(RasterFunctionTemplate, OpensPathsUnderEveryName) {
    // Stands in for a function whose input has a name other than "Raster", so the template cannot
    // rely on that name to tell which paths to open.
    struct SecondInput : ComObject<SecondInput, BasicFunction> {  // returns the input under "Second"
        SecondInput() : ComObject(norvVeltisVersion(4)) {}
        // The answer is the id under which the class is registered below, so that an instance
        // created from it is a SecondInput again.
        HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_IdentityFunction, clsid); }
        HRESULT Bind(IUnknown* arguments) override {
            Variant second;
            ComPtr<IRaster> raster;
            RETURN_IF_FAILED(query<IRasterFunctionArguments>(arguments)->GetValue(L"Second"_bstr, second.Out()));
            // Takes the argument as an object. A path still in text form would give none, so this
            // works only if the template has opened the dataset before binding the function.
            RETURN_IF_FAILED(Open(second.Object().get(), &raster));
            return m_helper->BindInput(raster.get());
        }
    };
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", twoBands);
    const RegisterClass<SecondInput> registration(CLSID_IdentityFunction);
    const Variant path(String((folder / "a.tif").c_str()));
    // The path arrives in two ways: among the given arguments, or as the default of the variable
    // with nothing given.
    const auto withoutDefault = makeTemplate(makeObject<SecondInput>(), valuesOf({{L"Second", Variant(variable(L"Image"))}}));
    const auto withDefault = makeTemplate(makeObject<SecondInput>(), valuesOf({{L"Second", Variant(variable(L"Image", path))}}));
    EXPECT_EQ(computed(withoutDefault, valuesOf({{L"Image", path}}).get()), "0 1 2 | 100 101 102");
    EXPECT_EQ(computed(withDefault, nullptr), "0 1 2 | 100 101 102");
}

// A raster that lives in memory cannot be stored. The refusal must come through from each level
// that holds it: the variable, the arguments around that variable, arguments with the raster
// itself, and the template around them.
TEST(RasterFunctionTemplate, RefusesToStoreWithoutItsRaster) {
    const Variant raster(makeRaster());
    const auto held = variable(L"Image", raster), arguments = valuesOf({{L"Raster", Variant(held)}});
    const auto functionTemplate = query<IUnknown>(makeTemplate(create<IRasterFunction>(CLSID_IdentityFunction), arguments));
    const TemporaryFolder folder;
    for (const auto& object : {held, arguments, valuesOf({{L"Raster", raster}}), functionTemplate}) {
        ComPtr<IObjectStream> stream;
        BString text;
        check(CreateMemoryStream(nullptr, &stream, 1));
        EXPECT_EQ(SaveObject(object.get(), stream.get(), 0), E_NOINTERFACE);
        EXPECT_LT(SaveAsXmlString(object.get(), L"Object", &text), 0);
    }
    EXPECT_LT(need<IRasterFunctionTemplateFile>(functionTemplate)->SaveXMLFile(BString(String((folder / "a.rft.xml").c_str()))), 0);
}

TEST(RasterFunctionTemplate, StaysInItsFileWhenAnotherIsNotSaved) {
    const TemporaryFolder folder;
    const std::string path = folder / "kept.rft";
    // Two reasons for a failed save: this template holds a raster and is refused for its content,
    // while the large one can be stored but exceeds the size limit set below.
    const auto live = makeTemplate(create<IRasterFunction>(CLSID_IdentityFunction), valuesOf({{L"Raster", Variant(makeRaster())}}));
    const auto large = makeTemplate(create<IRasterFunction>(CLSID_IdentityFunction),
                                    valuesOf({{L"Note", Variant(String(std::wstring(100000, L'a')))}}));
    for (const wchar_t* format : {L"XML", L"JSON", L"Binary"}) {
        SCOPED_TRACE(String(format).ToUtf8());
        std::ofstream(path) << "old";
        EXPECT_LT(RasterUtil::SaveRasterFunction(query<IRasterFunction>(live).get(), format, String(path.c_str())), 0);
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // Exceeding the limit raises SIGXFSZ, which ends the process by default. When it is
        // ignored, the write fails with an error that the save can report.
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        // Lowers only the soft limit to 2000 bytes. The hard limit stays, since an ordinary
        // process could not raise it again. The text of 100,000 letters is far beyond this in each
        // format.
        const rlimit full{2000, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        EXPECT_LT(RasterUtil::SaveRasterFunction(query<IRasterFunction>(large).get(), format, String(path.c_str())), 0);
        // Limit and handler apply to the whole process, so they are restored before the checks and
        // before the last save, which has to succeed.
        setrlimit(RLIMIT_FSIZE, &limit);
        std::signal(SIGXFSZ, handler);
        std::string kept;
        std::getline(std::ifstream(path), kept);
        EXPECT_EQ(kept, "old");
        // The kept file must be the only entry, so a failed save may not leave a partial file
        // beside it.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
        EXPECT_EQ(RasterUtil::SaveRasterFunction(query<IRasterFunction>(large).get(), format, String(path.c_str())), S_OK);
    }
}

TEST(RasterFunctionVariable, SurvivesStoring) {
    const auto raster = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    BString name;
    Variant value;
    // Starts as true so that a getter which writes nothing is noticed, since a new variable must
    // answer false.
    VARIANT_BOOL isDataset = VARIANT_TRUE;
    ComPtr<IStringArray> aliases;
    raster->get_Name(&name);
    raster->get_Value(value.Out());
    raster->get_IsDataset(&isDataset);
    EXPECT_TRUE(name.IsEmpty() && value.IsEmpty() && !isDataset);
    raster->get_Aliases(&aliases);
    aliases->Add(L"@Field.Raster"_bstr);
    raster->put_Name(L"Image"_bstr);
    raster->put_IsDataset(VARIANT_TRUE);
    // The value is itself a variable, so storing has to carry a nested object along with name,
    // alias and mark.
    raster->put_Value(Variant(variable(L"Inner", Variant(2.5), false)));
    EXPECT_TRUE(areEqual(query<IUnknown>(raster), query<IUnknown>(stored(raster))));
}

TEST(RasterFunctionVariable, NeverStandsForItself) {
    const auto first = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    const auto second = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    EXPECT_EQ(first->put_Value(Variant(first)), E_INVALIDARG);
    EXPECT_EQ(first->put_Value(Variant(second)), S_OK);
    // First already leads to second, so this assignment would close the circle: the walk from
    // first arrives at second.
    EXPECT_EQ(second->put_Value(Variant(first)), E_INVALIDARG);
    const std::string inner = bytesOf(second.get());
    std::string bytes = bytesOf(first.get());
    // The saved form of first contains that of second unchanged. Replacing this part makes a
    // stream in which first is its own value, a state that put_Value refuses to create.
    ASSERT_NE(bytes.find(inner), std::string::npos);
    // The length is explicit because the text contains zero bytes, at which a plain conversion
    // would stop.
    bytes.replace(bytes.find(inner), inner.size(), std::string("\2\0\0\0\0", 5));  // "the first object of this stream"
    const auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    check(stream->ImportMemory(bytes.data(), int32_t(bytes.size())));
    ComPtr<IUnknown> loaded;
    // Loading fills the fields without put_Value, so Load has to find the cycle by itself.
    EXPECT_TRUE(FAILED(LoadObject(stream.get(), loaded)));
}

TEST(RasterArray, SurvivesStoring) {
    const auto rasters = create<IArray>(CLSID_RasterArray);
    rasters->Add(variable(L"a").get());
    rasters->Add(nullptr);
    rasters->Add(variable(L"b").get());
    rasters->Remove(0);
    // After the removal the array holds null and b, so the valid indexes are 0 and 1, and 2 is
    // just past the end.
    EXPECT_EQ(query<IArrayReplace>(rasters)->Replace(2, nullptr), E_INVALIDARG);
    const auto copy = stored(rasters);
    EXPECT_TRUE(query<IRasterArray>(copy));
    // The null entry has to keep its place in the stored copy.
    EXPECT_TRUE(areEqual(query<IUnknown>(rasters), query<IUnknown>(copy)));
}

}
