/*
 * Sends argument lists through their stream, XML and JSON forms and compares what comes back. The
 * tests also cover values with extra properties, renamed and omitted JSON keys, damaged XML and
 * lists that contain themselves. The stream tests load through the class registrations below, and
 * asArguments turns a loaded object back into the test class so that its getters can be called.
 */
#include <gtest/gtest.h>
#include "functions/arguments/TestArguments.h"
#include "objects/property/ValueObject.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Loading creates objects from the class id in the record, so the class must be registered before
// the tests run.
const RegisterClass<TestArguments> registration{CLSID_TestArguments, L"TestArguments"};

// A value with a note that its own record leaves out.
class NotedValue final : public PersistentObject<NotedValue, IValueProperties> {
public:
    static constexpr GUID classId = "{A0F9E5B4-62B4-4F0F-8C3C-8E2E7C6B7D11}"_guid;
    String note;
    bool equals(const NotedValue& other) const { return note == other.note; }
    HRESULT load(IStream*) { return S_OK; }
    HRESULT save(IStream*) const { return S_OK; }
    // An empty note sets nothing, which leaves the count at 0 and makes Save remove the entry
    // instead of writing it.
    HRESULT FillProperties(IPropertySet* properties) override {
        return note.IsEmpty() ? S_OK : properties->SetProperty(L"Note"_bstr, Variant(note));
    }
    // A missing note clears the current one, and a null set counts as one without a note.
    HRESULT TakeProperties(IPropertySet* properties) override {
        Variant value;
        if (properties) properties->GetProperty(L"Note"_bstr, &value);
        note = value.IsText() ? value.Text() : String(L""); return S_OK;
    }
};
const RegisterClass<NotedValue> notedRegistration{NotedValue::classId, L"NotedValue"};

int32_t countOf(IPropertySet* set) {
    // Starts at -1 so that a failed get_Count cannot pass for an empty set.
    int32_t count = -1;
    set->get_Count(&count);
    return count;
}

String noteIn(TestArguments& arguments) {
    ComPtr<IUnknown> value;
    arguments.GetValue(L"value", &value);
    // The cast to a reference throws if the loaded object is of another class, so a wrong type
    // cannot go unnoticed.
    return dynamic_cast<NotedValue&>(*need<IValueProperties>(value)).note;
}

ComPtr<TestArguments> asArguments(const ComPtr<IUnknown>& object) {
    return ComPtr<TestArguments>(dynamic_cast<TestArguments*>(need<IRasterFunctionArguments2>(object).get()));
}

}

TEST(StoringArguments, StreamXmlAndJson) {
    const TemporaryFolder folder;
    const auto arguments = makeObject<TestArguments>();
    const auto weights = create<IDoubleArray>(CLSID_DoubleArray), empty = create<IDoubleArray>(CLSID_DoubleArray);
    const auto names = create<IStringArray>(CLSID_StringArray);
    weights->Add(0.25);
    // Values such as 1e-9 and 0.1 show whether the text forms keep enough digits.
    weights->Add(1e-9);
    names->Add(L"a, \"b\""_bstr);
    // Together the two strings hold characters that need care in JSON or XML: a comma, quotes,
    // "<", a letter outside ASCII and a character beyond the Basic Multilingual Plane.
    names->Add(L"\x00E4<\x1F30D"_bstr);
    arguments->put(L"Raster", Variant(makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .values = {7, 8}})));
    arguments->put(L"Weights", Variant(weights));
    arguments->put(L"Names", Variant(names));
    arguments->put(L"Count", Variant(-3));
    arguments->put(L"Scale", Variant(0.1));
    // Contains both opening brackets but parses as neither form, so it must stay a plain string.
    arguments->put(L"Unit", Variant(L"{m} [not JSON"));
    // The point is wrapped in a variable, and the getter for points must still find it after each
    // round trip.
    const auto variable = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    check(variable->put_Value(Variant(makePnt(2, 3))));
    arguments->put(L"Size", Variant(variable));

    BString xml;
    ComPtr<IUnknown> fromXml;
    ComPtr<IJSONObject> json;
    ASSERT_EQ(SaveAsXmlString(arguments->asUnknown(), L"Arguments", &xml), S_OK);
    ASSERT_EQ(DeserializeObject(xml, &fromXml), S_OK);
    ASSERT_EQ(arguments->ToJSON(&json), S_OK);
    const auto fromJson = makeObject<TestArguments>();
    ASSERT_EQ(static_cast<IRasterFunctionArguments2*>(fromJson.get())->FromJSON(json.get(), nullptr), S_OK);

    const struct { const char* way; ComPtr<TestArguments> copy; } cases[] = {
        {"stream", asArguments(stored(ComPtr<IUnknown>(arguments->asUnknown())))}, {"XML", asArguments(fromXml)}, {"JSON", fromJson}};
    for (const auto& [way, copy] : cases) {
        SCOPED_TRACE(way);
        ComPtr<IUnknown> raster, opened;
        ComPtr<IDoubleArray> numbers;
        ComPtr<IStringArray> texts;
        BString unit;
        ComPtr<IPnt> size;
        double scale = 0, x = 0, y = 0;
        int32_t count = 0;
        ASSERT_EQ(copy->GetValue(L"Raster", &raster), S_OK);
        // A raster may come back as a name instead of an open dataset, so it is opened before the
        // pixels are compared.
        if (const auto name = query<IName>(raster)) check(name->Open(&opened));
        EXPECT_EQ(pixels((opened ? opened : raster).get()), "7 8");
        EXPECT_EQ(copy->GetValue(L"Weights", &numbers), S_OK);
        EXPECT_EQ(elements(numbers.get()), elements(weights.get()));
        EXPECT_EQ(copy->GetValue(L"Names", &texts), S_OK);
        EXPECT_EQ(elements(texts.get()), elements(names.get()));
        EXPECT_EQ(copy->GetValue(L"Scale", &scale, 0.0), S_OK);
        EXPECT_EQ(scale, 0.1);
        EXPECT_EQ(copy->GetValue(L"Count", &count, 0), S_OK);
        EXPECT_EQ(count, -3);
        EXPECT_EQ(copy->GetValue(L"Unit", &unit, nullptr), S_OK);
        EXPECT_EQ(unit, L"{m} [not JSON");
        EXPECT_EQ(copy->GetValue(L"Size", &size), S_OK);
        if (size) size->QueryCoords(&x, &y);
        // If no size was found, x / y is 0 / 0, which is NaN and equals nothing, so the check
        // fails as it should.
        EXPECT_EQ(x / y, 2.0 / 3);
        // Seven values were put in; none may be lost, and none of them adds an entry for extra
        // properties.
        EXPECT_EQ(countOf(copy.get()), 7);
    }
}

TEST(StoringArguments, ExtraPropertiesGoIntoTheRecordOnly) {
    const auto arguments = makeObject<TestArguments>();
    const auto value = makeObject<NotedValue>();
    value->note = L"calibrated";
    arguments->put(L"value", Variant(value->asUnknown()));
    const auto first = asArguments(stored(ComPtr<IUnknown>(arguments->asUnknown())));
    // The entry for the note was written to the record only; the list that was saved still holds
    // its single value.
    EXPECT_EQ(countOf(arguments.get()), 1);
    EXPECT_EQ(noteIn(*first), L"calibrated");
    const auto second = asArguments(stored(ComPtr<IUnknown>(first->asUnknown())));
    EXPECT_EQ(noteIn(*second), L"calibrated");
    // The loaded list already holds "__value". Saving it again must replace that entry, not add
    // another.
    EXPECT_EQ(countOf(second.get()), countOf(first.get()));
    // The new value has no note, but "__value" from the earlier one is still in the list. If Save
    // kept it, loading would give "calibrated" to the wrong value.
    second->put(L"value", Variant(makeObject<NotedValue>()->asUnknown()));
    EXPECT_EQ(noteIn(*asArguments(stored(ComPtr<IUnknown>(second->asUnknown())))), L"");
}

TEST(StoringArguments, XmlWithMoreNamesThanValues) {
    const auto arguments = makeObject<TestArguments>();
    arguments->put(L"a", Variant(1));
    arguments->put(L"b", Variant(L"last"));
    BString xml;
    ASSERT_EQ(SaveAsXmlString(arguments->asUnknown(), L"Arguments", &xml), S_OK);
    String text(xml);
    // `end` is where the text "last" begins and `start` is the "<" of the tag before it. The next
    // line cuts from there through the closing tag, so the names "a" and "b" remain with only one
    // value.
    const int32_t end = text.Find(L"last"), start = text.Left(end).ReverseFind(L'<');
    text = text.Left(start) + text.Mid(text.Find(L"</", end) + int32_t(wcslen(L"</Item>")));
    ComPtr<IUnknown> loaded;
    ASSERT_EQ(DeserializeObject(text, &loaded), S_OK) << text.ToUtf8();
    // The name left without a value is dropped, and loading still succeeds.
    EXPECT_EQ(countOf(asArguments(loaded).get()), 1);
}

TEST(StoringArguments, JsonKeys) {
    const auto arguments = makeObject<TestArguments>();
    const auto keys = create<IPropertySet>(CLSID_PropertySet);
    const auto json = create<IJSONObjectEx>(CLSID_JSONObject);
    arguments->put(L"Bands", Variant(L"[1,2]"));
    arguments->put(L"Hidden", Variant(1));
    arguments->put(L"Other", Variant(L"{broken"));
    arguments->put(L"Empty", Variant());
    keys->SetProperty(L"Bands"_bstr, Variant(L"bandIds"));
    keys->SetProperty(L"Hidden"_bstr, Variant(L""));
    ASSERT_EQ(arguments->SerializeJSONObject(json.get(), keys.get()), S_OK);
    BString text;
    check(json->ToText(0, &text));
    // "Bands" is renamed and its text becomes a real array. "Hidden" is mapped to an empty key and
    // "Empty" has no value, so both are left out. "Other" is not in the map and does not parse, so
    // it keeps its name and stays a string.
    EXPECT_EQ(text, L"{\"bandIds\":[1,2],\"Other\":\"{broken\"}");
}

TEST(StoringArguments, ListsThatContainThemselvesEnd) {
    const auto arguments = makeObject<TestArguments>();
    arguments->put(L"self", Variant(arguments->asUnknown()));
    const auto copy = asArguments(stored(ComPtr<IUnknown>(arguments->asUnknown())));
    ComPtr<IUnknown> inner;
    EXPECT_EQ(copy->GetValue(L"self", &inner), S_OK);
    // The stream refers back to an object it has already written, so the loop is restored: the
    // inner list is the loaded list itself.
    EXPECT_TRUE(sameObject(inner.get(), copy->asUnknown()));
    BString xml;
    ComPtr<IJSONObject> json;
    // XML and JSON have to end with an error here instead of descending without end.
    EXPECT_LT(SaveAsXmlString(arguments->asUnknown(), L"Arguments", &xml), 0);
    EXPECT_LT(arguments->ToJSON(&json), 0);
    // Each list holds a reference to itself, so its count would not reach zero without this.
    copy->RemoveAll();
    arguments->RemoveAll();
}

TEST(StoringArguments, RecordsThatAreTheirOwnList) {
    ComPtr<IObjectStream> stream;
    ComPtr<IUnknown> loaded;
    check(CreateMemoryStream(nullptr, &stream, 1));
    check(HxStreamWrite(stream.get(), uint8_t(1)));  // a new object
    check(HxStreamWrite(stream.get(), CLSID_TestArguments));
    check(HxStreamWrite(stream.get(), int16_t(1)));
    // Where the record should hold its set of values, it points back to the arguments object that
    // is still being loaded. Loading must fail rather than use the object as its own list.
    check(HxStreamWrite(stream.get(), uint8_t(2)));  // the first object again
    check(HxStreamWrite(stream.get(), uint32_t(0)));
    check(stream->Seek(0, 0, nullptr));
    EXPECT_EQ(LoadObject(stream.get(), loaded), E_FAIL);
}

}
