#include <cwctype>
#include <mutex>
#include "halvex/text.h"
#include "objects/json/json.h"
#include "objects/property/ValueObject.h"
#include "objects/property/base64.h"
#include "objects/property/propertySet.h"
#include "objects/radar/supportData.h"

inline namespace tessarin {

namespace {

constexpr BSTR objectMember = L"$object"_bstr;   // a value without JSON form, as the bytes of a value holder

bool hasJsonForm(const Variant& value) {
    if (value.vt == VT_UNKNOWN) return query<IJSONObject>(value.punkVal) || query<IJSONArray>(value.punkVal);
    return value.vt == VT_BSTR || value.vt == VT_I4 || value.vt == VT_BOOL || value.vt == VT_NULL
           || (value.vt == VT_R8 && value.dblVal - value.dblVal == 0);
}

const RegisterClass<RadarSupportData> registration{CLSID_RadarSupportData, L"RadarSupportData"};

}

HRESULT RadarSupportData::GetProperty(BSTR name, VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    const std::shared_lock guard(lock);
    const Variant* found = values.find(name);
    return found ? VariantCopy(value, found) : E_FAIL;
}
HRESULT RadarSupportData::SetProperty(BSTR name, VARIANT value) {
    return guarded([&] {
        Variant newValue = ownedValue(value), oldValue;   // the old value is destroyed after the lock is released
        const std::lock_guard guard(lock);
        oldValue = values.set(name, std::move(newValue));
    });
}
HRESULT RadarSupportData::GetPropertyNames(IStringArray** names) {
    RETURN_IF_FAILED(answer(nullptr, names));
    ComPtr<IStringArray> list;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
    const std::shared_lock guard(lock);
    for (const auto& entry : values) RETURN_IF_FAILED(list->Add(entry.name));
    *names = list.detach();
    return S_OK;
}

void RadarSupportData::SetText(const wchar_t* name, const String& value) {
    std::wstring text;
    for (const wchar_t* character = value; *character; ++character) {
        if (!std::iswspace(*character)) text += *character;
        else if (!text.empty() && text.back() != L' ') text += L' ';
    }
    if (!text.empty() && text.back() == L' ') text.pop_back();
    SetProperty(const_cast<BSTR>(name), Variant(text.c_str()));
}

HRESULT RadarSupportData::SetJSON(const wchar_t* name, const String& text) {
    ComPtr<IJSONObject> object;
    ComPtr<IJSONArray> array;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, object));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONArray, array));
    const BString source(text);
    if (object->Parse(source) == S_OK) return SetProperty(const_cast<BSTR>(name), Variant(object));
    return array->Parse(source) == S_OK ? SetProperty(const_cast<BSTR>(name), Variant(array)) : E_INVALIDARG;
}

String RadarSupportData::Save() const {
    ComPtr<IJSONObject> json;
    const auto check = [](HRESULT result) { if (result < 0) throw ComError(result); };
    check(HxCreateInstance(CLSID_JSONObject, json));
    const std::shared_lock guard(lock);
    for (const auto& entry : values) {
        if (hasJsonForm(entry.value)) {
            check(json->PutValue(entry.name, entry.value));
            continue;
        }
        ComPtr<IValueHolder> holder;
        ComPtr<IJSONObject> member;
        std::string bytes;
        check(HxCreateInstance(CLSID_ValueHolder, holder));
        check(holder->put_Value(entry.value));
        check(objectToBase64(holder.get(), bytes));
        check(json->AddNewObject(entry.name, &member));
        check(member->PutString(objectMember, BString(String816(std::string_view(bytes)))));
    }
    BString text;
    check(json->ToText(0, &text));
    return String(text);
}

HRESULT RadarSupportData::Load(const String& text) {
    return guarded([&]() -> HRESULT {
        ComPtr<IJSONObject> json;
        int32_t count = 0;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, json));
        RETURN_IF_FAILED(json->Parse(BString(text)));
        RETURN_IF_FAILED(json->get_Count(&count));
        NameTable<Variant, false> newValues;
        for (int32_t i = 0; i < count; ++i) {
            BString name, bytes;
            Variant value;
            RETURN_IF_FAILED(json->GetMember(i, &name, value.Out()));
            const auto member = query<IJSONObject>(value.Object());
            if (member && member->GetString(objectMember, &bytes, nullptr) == S_OK) {
                ComPtr<IUnknown> object;
                RETURN_IF_FAILED(objectFromBase64(bytes, object));
                const auto holder = query<IValueHolder>(object);
                if (!holder) return E_INVALIDARG;
                RETURN_IF_FAILED(holder->get_Value(value.Out()));
            }
            newValues.set(name, std::move(value));
        }
        const std::lock_guard guard(lock);
        std::swap(values, newValues);
        return S_OK;
    });
}

}
