/*
 * Exercises the converters between objects and JSON by comparing texts, result codes and objects
 * that went to JSON and back. Objects come from create, pass through a converter, and are then
 * written again or compared with the first ones. Where a call must fail, the tests also look at
 * the output pointer, which has to stay null. The tests share no state, as each creates its own
 * converter and input.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// Gives an empty string for a null object or null text, so a failed conversion shows up as a
// mismatch instead of building a wstring from a null pointer.
std::wstring textOf(const ComPtr<IJSONObject>& json) {
    BString text;
    if (json) json->ToText(0, &text);
    return std::wstring(text.IsNull() ? L"" : static_cast<const wchar_t*>(text));
}
// Uses EXPECT because ASSERT needs a function that returns void. After a failure the result may be
// null, which textOf accepts.
ComPtr<IJSONObject> written(IUnknown* object) {
    ComPtr<IJSONObject> json;
    EXPECT_EQ(create<IRasterJSONConverter>(CLSID_RasterJSONConverter)->ToJSON(object, &json), S_OK);
    return json;
}

TEST(RasterJSONConverter, TellsTypesOnlyInside) {
    const auto set = create<IPropertySet>(CLSID_PropertySet), inner = create<IPropertySet>(CLSID_PropertySet);
    const auto numbers = create<IDoubleArray>(CLSID_DoubleArray);
    const auto objects = create<IArray>(CLSID_ObjectArray);
    const auto holder = create<IValueHolder>(CLSID_ValueHolder);
    const auto time = create<ITime>(CLSID_Time);
    numbers->Add(1);
    holder->put_Value(Variant(L"held"));
    inner->SetProperty(L"a"_bstr, Variant(int32_t(1)));
    objects->Add(inner.get());
    objects->Add(nullptr);
    const std::pair<const wchar_t*, Variant> values[] = {{L"numbers", numbers},
                                                         {L"objects", objects},
                                                         {L"holder", holder},
                                                         {L"none", Variant(static_cast<IUnknown*>(nullptr))}};
    for (const auto& [name, value] : values) set->SetProperty(const_cast<BSTR>(name), value);
    const auto json = written(set.get());
    // The outermost set has no "$type", while the set inside the array has one, since nothing else
    // would tell a reader its class. The array of doubles becomes a plain list, the holder is
    // replaced by the value it holds, and null stays null both as element and as property.
    EXPECT_EQ(
        textOf(json),
        LR"({"numbers":[1.0],"objects":{"$type":"ArrayOfObject","values":[{"$type":"PropertySet","a":1},null]},"holder":"held","none":null})");

    // Added after the comparison of texts, so only its way there and back is checked, not how it
    // is encoded.
    set->SetProperty(L"time"_bstr, Variant(time));   // has no JSON form of its own
    const auto converter = create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    ComPtr<IUnknown> read;
    // The type has to be passed here because ToJSON leaves it out for the outermost object.
    ASSERT_EQ(converter->ToObject(written(set.get()).get(), L"PropertySet"_bstr, &read), S_OK);
    Variant list, back;
    query<IPropertySet>(read)->GetProperty(L"objects"_bstr, list.Out());
    query<IPropertySet>(read)->GetProperty(L"time"_bstr, back.Out());
    EXPECT_TRUE(query<ITime>(back.Object()));
    ComPtr<IUnknown> element;
    ASSERT_TRUE(query<IArray>(list.Object()));
    query<IArray>(list.Object())->get_Element(0, &element);
    VARIANT_BOOL equal = 0;
    inner->IsEqual(query<IPropertySet>(element).get(), &equal);
    EXPECT_TRUE(equal);
}

TEST(RasterJSONConverter, FailsOnWhatContainsItself) {
    const auto list = create<IArray>(CLSID_ObjectArray);
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    list->Add(set.get());
    set->SetProperty(L"list"_bstr, Variant(list));
    ComPtr<IJSONObject> json;
    EXPECT_EQ(create<IRasterJSONConverter>(CLSID_RasterJSONConverter)->ToJSON(list.get(), &json), E_FAIL);
    // Ends the first cycle, list to set to list, so that the next case tests only a list that
    // directly contains itself.
    list->RemoveAll();
    list->Add(list.get());
    EXPECT_EQ(create<IRasterJSONConverter>(CLSID_RasterJSONConverter)->ToJSON(list.get(), &json), E_FAIL);
    EXPECT_FALSE(json);
    // Breaks the cycle again: objects that hold counted references to themselves would never be
    // released.
    list->RemoveAll();
}

TEST(RasterJSONConverter, ReadsOnlyWhatItKnows) {
    const auto converter = create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    struct Case { const wchar_t *json, *type; HRESULT expected; };
    // Without a type in either place nothing can be created, and an empty type name counts as none
    // given. Type names match regardless of case, and the unknown member "$x" is tolerated. An
    // empty object suffices for a property set but not for an envelope.
    for (const Case& test : {Case{L"{}", nullptr, E_FAIL},
                             {LR"({"$type":"PropertySet"})", L"Envelope", E_FAIL},
                             {LR"({"$type":"NoSuchClass"})", nullptr, REGDB_E_CLASSNOTREG},
                             {L"{}", L"propertyset", S_OK},
                             {LR"({"$type":"PropertySet","$x":1})", L"", S_OK},
                             {LR"({"$object":"AQ=="})", nullptr, E_FAIL},
                             {L"{}", L"Envelope", E_FAIL}}) {
        const auto json = create<IJSONObject>(CLSID_JSONObject);
        json->Parse(const_cast<BSTR>(test.json));
        // Kept to show that ToObject leaves its input unchanged, also when it fails.
        const std::wstring before = textOf(json);
        ComPtr<IUnknown> object;
        EXPECT_EQ(converter->ToObject(json.get(), const_cast<BSTR>(test.type), &object), test.expected) << test.json;
        EXPECT_EQ(bool(object), test.expected == S_OK);
        EXPECT_EQ(textOf(json), before);
    }
}

TEST(JSONConverterGeometry, BringsBackShapesAndTheirReference) {
    const auto converter = create<IJSONConverterGeometry>(CLSID_JSONConverterGeometry);
    struct Case { norvGeometryType type; const wchar_t* json; };
    // The last ymax is 3.0000000000000004, the next double above 3. It needs 17 significant
    // digits, so writing it with fewer would bring back another number.
    for (const Case& test : {Case{norvGeometryPoint, LR"({"x":1.5,"y":2.5})"},
                             {norvGeometryPoint, LR"({"x":1.5,"y":2.5,"z":-3.0,"spatialReference":{"wkid":4326}})"},
                             {norvGeometryEnvelope, LR"({"xmin":0.0,"ymin":1.0,"xmax":2.0,"ymax":0.30000000000000004e1})"},
                             {norvGeometryPolygon, LR"({"type":"Polygon","coordinates":[[[0.0,0.0],[0.0,1.1],[1.0,1.0],[0.0,0.0]]]})"}}) {
        const auto json = create<IJSONObject>(CLSID_JSONObject);
        ASSERT_EQ(json->Parse(const_cast<BSTR>(test.json)), S_OK);
        ComPtr<IGeometry> shape, again, other;
        ASSERT_EQ(converter->ToGeometry(json.get(), test.type, 0, 0, &shape), S_OK) << test.json;
        ComPtr<IJSONObject> back;
        ASSERT_EQ(converter->ToJSON(shape.get(), &back), S_OK);
        ASSERT_EQ(converter->ToGeometry(back.get(), test.type, 0, 0, &again), S_OK) << textOf(back).c_str();
        VARIANT_BOOL equal = 0;
        // Compares the shapes rather than the texts, because the same number can be spelled in
        // several ways.
        query<IClone>(shape)->IsEqual(query<IClone>(again).get(), &equal);
        EXPECT_TRUE(equal) << textOf(back).c_str();
        // None of the cases is a polyline, so asking for one must fail for each and leave the
        // pointer null.
        EXPECT_EQ(converter->ToGeometry(json.get(), norvGeometryPolyline, 0, 0, &other), E_FAIL);
        EXPECT_FALSE(other);
    }
}

TEST(JSONRasterReader, SaysWhenThereIsNoRaster) {
    const auto reader = create<IJSONRasterReader>(CLSID_JSONRasterReader);
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    // S_FALSE is a success code, so a caller that checks only for failure would miss that nothing
    // was opened. IRaster is not available from the reader in that state.
    EXPECT_EQ(reader->Read(json.get()), S_FALSE);
    EXPECT_FALSE(query<IRaster>(reader));
}

}

}
