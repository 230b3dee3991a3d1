// An argument class like those of functions, which exposes the typed getters to the tests.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/arguments/BasicFunctionArguments.h"

inline namespace tessarin {

inline constexpr GUID CLSID_TestArguments = "{5B0C2B8C-1E0D-4F4E-9A77-0C7D54F1A6E3}"_guid;

// The using declarations make inherited getters callable from tests. Without them, overloads
// declared in this class would also hide the inherited ones of the same name.
class TestArguments final : public ComObject<TestArguments, BasicFunctionArguments> {
public:
    TestArguments() : ComObject(norvVeltisVersion(4)) {}
    using BasicFunctionArguments::FromJSON;
    using BasicFunctionArguments::GetDereferencedValue;
    using BasicFunctionArguments::GetValue;
    using BasicFunctionArguments::SerializeJSONObject;
    using BasicFunctionArguments::TryUpdateValueFromJSON;
    using BasicFunctionArguments::UpdateArray;
    using BasicFunctionArguments::UpdateRasterValue;
    using BasicFunctionArguments::UpdateTableValue;
    using BasicFunctionArguments::UpdateValue;

    HRESULT GetClassID(GUID* clsid) override { *clsid = CLSID_TestArguments; return S_OK; }
    // The one-parameter form in the base class answers E_NOTIMPL, so a class with an XML form has
    // to override it and pass on its type name.
    HRESULT Serialize(IXMLSerializeData* data) override { return BasicFunctionArguments::Serialize(data, L"TestArguments"_bstr); }
    void put(const wchar_t* name, const Variant& value) { testing_support::check(PutValue(BString(name), value)); }
};

inline ComPtr<IJSONObject> jsonOf(const wchar_t* text) {
    auto json = testing_support::create<IJSONObject>(CLSID_JSONObject);
    testing_support::check(json->Parse(BString(text)));
    return json;
}

// The elements of an array of any kind, such as "3 5"; "-" for null.
inline std::string elements(IUnknown* array) {
    std::string text;
    int32_t count = 0;
    // The separator depends on the text so far being empty. That works because each element adds
    // at least one character: even an empty string is written as ''.
    const auto append = [&](const Variant& value) {
        Variant written;
        testing_support::check(VariantChangeTypeEx(&written, &value, 0, 0, VT_BSTR));
        text += (text.empty() ? "" : " ") + written.Text().ToUtf8();
    };
    if (const auto longs = query<ILongArray>(array)) {
        longs->get_Count(&count);
        for (int32_t i = 0, value = 0; i < count; ++i) longs->get_Element(i, &value), append(Variant(value));
    } else if (const auto doubles = query<IDoubleArray>(array)) {
        doubles->get_Count(&count);
        double value = 0;
        for (int32_t i = 0; i < count; ++i) doubles->get_Element(i, &value), append(Variant(value));
    } else if (const auto texts = query<IStringArray>(array)) {
        // Quotes keep the text '7' apart from the number 7 and make empty strings visible.
        texts->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString value;
            texts->get_Element(i, &value);
            append(Variant(L"'" + String(value) + L"'"));
        }
    }
    // An object of none of the three kinds gives the empty string, just as an empty array does;
    // only null gives "-".
    return array ? text : "-";
}

}
