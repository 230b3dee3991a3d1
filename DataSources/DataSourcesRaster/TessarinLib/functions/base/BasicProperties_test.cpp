/*
 * Tests BasicProperties through a minimal derived class that adds only a class id and a type name.
 * One test reads values in types other than the stored one, one shows when copies stop sharing
 * their values, and one sends an object with a nested property set through a stream and through
 * XML.
 */
#include "functions/base/BasicProperties.h"
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr GUID classOfSettings = "{0C2F7A85-6E1B-4D39-9A54-B3E8F1C7D206}"_guid;

class Settings : public ComObject<Settings, BasicProperties> {
public:
    Settings() : ComObject(norvVeltisVersion(4), L"") {}
    using BasicProperties::Save;
    HRESULT GetClassID(GUID* clsid) override { *clsid = classOfSettings; return S_OK; }
    // The override hides the overload with the type name, so the base class has to be named.
    HRESULT Serialize(IXMLSerializeData* data) override { return BasicProperties::Serialize(data, L"TestSettings"_bstr); }
};
const RegisterClass<Settings> registration{classOfSettings, L"TestSettings"};

}

TEST(BasicProperties, ConvertsWhatIsAskedFor) {
    const auto settings = makeObject<Settings>();
    settings->PutValue(L"twelve"_bstr, Variant(L"12"));
    settings->PutValue(L"word"_bstr, Variant(L"abc"));
    settings->PutValue(L"zero"_bstr, Variant(0));
    struct Case { const wchar_t* name; HRESULT found; int32_t number; };
    // The results separate a fallback from a stored value: "abc" is no number and gives -7, as a
    // missing name does, while a stored 0 counts as found.
    for (const Case& test : {Case{L"twelve", S_OK, 12}, {L"word", S_FALSE, -7}, {L"zero", S_OK, 0}, {L"missing", S_FALSE, -7}}) {
        int32_t number = 1;
        EXPECT_EQ(settings->GetValue(BString(test.name), &number, -7), test.found);
        EXPECT_EQ(number, test.number);
    }
    int16_t flag = 3;
    EXPECT_EQ(settings->GetValue(L"zero"_bstr, &flag, int16_t(-1)), S_OK);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(settings->GetValue(L"twelve"_bstr, &flag, int16_t(0)), S_OK);
    // The text "12" is converted to a truth value, which is -1 and not 12.
    EXPECT_EQ(flag, VARIANT_TRUE);
    BString text;
    EXPECT_EQ(settings->GetValue(L"zero"_bstr, &text, L"x"), S_OK);
    EXPECT_EQ(text, L"0");
    // A null fallback has to arrive as a null string.
    EXPECT_EQ(settings->GetValue(L"missing"_bstr, &text, nullptr), S_FALSE);
    EXPECT_TRUE(text.IsNull());
    ComPtr<IUnknown> object;
    EXPECT_EQ(settings->GetValue(L"twelve"_bstr, &object), S_FALSE);
}

TEST(BasicProperties, CopiesShareValuesUntilRemoval) {
    const auto settings = makeObject<Settings>();
    // Copied while still empty. The copy can find the value put below only because both use the
    // same set.
    const auto copy = makeObject<Settings>(*settings);
    settings->PutValue(L"a"_bstr, Variant(1));
    settings->RemoveAll();
    int32_t number = 0;
    EXPECT_EQ(copy->GetValue(L"a"_bstr, &number, 0), S_OK);
    EXPECT_EQ(settings->GetValue(L"a"_bstr, &number, 0), S_FALSE);
}

TEST(BasicProperties, SurvivesStreamsAndXml) {
    const auto settings = makeObject<Settings>();
    const auto inner = createObject<IPropertySet>(CLSID_PropertySet);
    inner->SetProperty(L"depth"_bstr, Variant(2.5));
    settings->PutValue(L"count"_bstr, Variant(3));
    settings->PutValue(L"inner"_bstr, Variant(inner));
    BString xml;
    ComPtr<IUnknown> fromXml;
    ASSERT_EQ(SaveAsXmlString(query<IUnknown>(settings).get(), L"Settings", &xml), S_OK);
    ASSERT_EQ(DeserializeObject(xml, &fromXml), S_OK);
    // Runs the same checks on the object from the stream and on the one from XML.
    for (const auto& object : {query<IUnknown>(stored(query<IPersistStream>(settings))), fromXml}) {
        // The cast shows that loading has created the registered class and not just some object
        // with the same interfaces.
        auto* loaded = dynamic_cast<Settings*>(need<IPersistStream>(object).get());
        ASSERT_TRUE(loaded);
        int32_t count = 0;
        ComPtr<IUnknown> innerValue;
        EXPECT_EQ(loaded->GetValue(L"count"_bstr, &count, 0), S_OK);
        EXPECT_EQ(count, 3);
        ASSERT_EQ(loaded->GetValue(L"inner"_bstr, &innerValue), S_OK);
        // Loading creates a new inner set, so comparing the pointers would fail.
        EXPECT_TRUE(areEqual(innerValue, inner));
    }
}

}
