#include <mutex>
#include "objects/function/function.h"
#include "objects/json/converters.h"
#include "objects/property/NameTable.h"
#include "objects/property/ValueObject.h"
#include "objects/property/arrays.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

using Entries = NameTable<Variant, true>;

class PropertySet final : public PersistentObject<PropertySet, IPropertySet2, IXMLSerialize, IJSONRasterSerialize, IFunctionProperties> {
public:
    static constexpr GUID classId = CLSID_PropertySet;

    PropertySet() = default;
    PropertySet(const PropertySet& other) : PersistentObject(), entries(other.copyOfEntries()) {
        for (auto& entry : entries) entry.value = deepCopy(entry.value);
    }
    PropertySet& operator=(PropertySet&& other) {  // the old values are destroyed with the other set
        const std::lock_guard guard(mutex);
        std::swap(entries, other.entries);
        return *this;
    }
    bool equals(const PropertySet& other) const { return matches(other, false); }

    HRESULT get_Count(int32_t* count) override {
        if (!count) return E_POINTER;
        const std::lock_guard guard(mutex);
        *count = int32_t(entries.size());
        return S_OK;
    }
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        const std::lock_guard guard(mutex);
        const Variant* found = entries.find(name);
        return found ? VariantCopy(value, found) : E_FAIL;
    }
    HRESULT GetProperties(VARIANT names, VARIANT* values) override {
        if (!values) return E_POINTER;
        VariantInit(values);
        return guarded([&]() -> HRESULT {
            std::vector<String> requestedNames;
            if (takeArray(ownedValue(names), requestedNames) < 0) return E_INVALIDARG;
            std::vector<const Variant*> foundValues;
            static const Variant emptyValue;
            const std::lock_guard guard(mutex);
            for (const String& name : requestedNames) {
                const Variant* value = entries.find(name);
                foundValues.push_back(value ? value : &emptyValue);
            }
            *values = valueArray(foundValues).Detach();
            return S_OK;
        });
    }
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
        if (!names || !values) return E_POINTER;
        VariantInit(names);
        VariantInit(values);
        return guarded([&] {
            const std::lock_guard guard(mutex);
            if (entries.size() == 0) return;
            std::vector<String> texts;
            std::vector<const Variant*> entryValues;
            for (const auto& entry : entries) texts.emplace_back(entry.name), entryValues.push_back(&entry.value);
            Variant copies = valueArray(entryValues);
            *names = arrayValue(texts).Detach();
            *values = copies.Detach();
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override { return guarded([&] { set(name, ownedValue(value)); }); }
    HRESULT SetProperties(VARIANT names, VARIANT values) override {
        return guarded([&]() -> HRESULT {
            std::vector<String> keys;
            const Variant copy = ownedValue(values);
            void* data = nullptr;
            if (takeArray(ownedValue(names), keys) < 0 || copy.vt != (VT_ARRAY | VT_VARIANT) || SafeArrayAccessData(copy.parray, &data) < 0)
                return E_INVALIDARG;
            int32_t low = 0, high = -1;
            SafeArrayGetLBound(copy.parray, 1, &low);
            SafeArrayGetUBound(copy.parray, 1, &high);
            if (SafeArrayGetDim(copy.parray) != 1 || size_t(int64_t(high) - low + 1) != keys.size()) return E_INVALIDARG;
            for (size_t i = 0; i < keys.size(); ++i) set(keys[i], ownedValue(static_cast<const VARIANT*>(data)[i]));
            return S_OK;
        });
    }
    HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) override { return compare(other, equal, false); }
    HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* equal) override { return compare(other, equal, true); }
    using PersistentObject::IsEqual;
    HRESULT RemoveProperty(BSTR name) override {
        return guarded([&] {
            Variant oldValue;
            const std::lock_guard guard(mutex);
            const int32_t index = entries.indexOf(name);
            if (index >= 0) oldValue = entries.erase(size_t(index));
            return index < 0 ? S_FALSE : S_OK;
        });
    }

    HRESULT load(IStream* stream) {
        int16_t version = 0;
        uint32_t count = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, count));
        for (uint32_t i = 0; i < count; ++i) {
            String name;
            Variant value;
            RETURN_IF_FAILED(HxStreamRead(stream, name));
            RETURN_IF_FAILED(value.Read(stream, false));
            entries.set(name, std::move(value));
        }
        return S_OK;
    }
    HRESULT save(IStream* stream) const {
        const Entries snapshot = copyOfEntries();
        RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
        RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(snapshot.size())));
        for (const auto& entry : snapshot) {
            RETURN_IF_FAILED(HxStreamWrite(stream, String(entry.name)));
            RETURN_IF_FAILED(writeValue(stream, entry.value));
        }
        return S_OK;
    }

    // Property names may be invalid as names of elements: each is stored as a "Key", followed by the "Value".
    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            for (const Entries snapshot = copyOfEntries(); const auto& entry : snapshot) {
                RETURN_IF_FAILED(data->AddString(L"Key"_bstr, entry.name));
                RETURN_IF_FAILED(data->AddValue(L"Value"_bstr, persistableForm(entry.value)));
            }
            return S_OK;
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            PropertySet newSet;
            int32_t count = 0;
            RETURN_IF_FAILED(data->get_Count(&count));
            if (count % 2 != 0) return E_FAIL;
            for (int32_t i = 0; i < count; i += 2) {
                BString name;
                Variant value;
                RETURN_IF_FAILED(data->GetString(i, &name));
                RETURN_IF_FAILED(data->GetValue(i + 1, value.Out()));
                newSet.entries.set(name, std::move(value));
            }
            *this = std::move(newSet);
            return S_OK;
        });
    }

    HRESULT get_TypeName(BSTR* name) override {
        if (!name) return E_POINTER;
        *name = SysAllocString(L"PropertySet");
        return *name ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
        if (!json) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IRasterJSONConverter> converter;
            for (const Entries snapshot = copyOfEntries(); const auto& entry : snapshot) {
                if (entry.value.vt != VT_UNKNOWN || !entry.value.punkVal) {
                    RETURN_IF_FAILED(json->PutValue(entry.name, entry.value));
                    continue;
                }
                if (!converter) RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
                RETURN_IF_FAILED(converter->WriteObject(json, entry.name, entry.value.punkVal));
            }
            return S_OK;
        });
    }
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
        if (!json) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            PropertySet newSet;
            ComPtr<IRasterJSONConverter> converter;
            int32_t count = 0;
            RETURN_IF_FAILED(json->get_Count(&count));
            for (int32_t i = 0; i < count; ++i) {
                BString name;
                Variant value;
                RETURN_IF_FAILED(json->GetMember(i, &name, value.Out()));
                if (const auto member = query<IJSONObject>(value.Object())) {   // stays JSON unless it specifies its type
                    if (!converter) RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
                    ComPtr<IUnknown> object;
                    if (converter->ToObject(member.get(), nullptr, &object) == S_OK) value = Variant(object);
                }
                newSet.entries.set(name, std::move(value));
            }
            *this = std::move(newSet);
            return S_OK;
        });
    }

private:
    static Variant valueArray(const std::vector<const Variant*>& values) {
        const SAFEARRAYBOUND bound{uint32_t(values.size()), 0};
        Variant result;
        result.parray = SafeArrayCreate(VT_VARIANT, 1, &bound);
        if (!result.parray) throw std::bad_alloc();
        result.vt = VT_ARRAY | VT_VARIANT;
        void* data = nullptr;
        SafeArrayAccessData(result.parray, &data);
        for (size_t i = 0; i < values.size(); ++i)
            if (const HRESULT status = VariantCopy(static_cast<VARIANT*>(data) + i, values[i]); status < 0) throw ComError(status);
        return result;
    }
    bool matches(const PropertySet& other, bool anyCase) const {
        const Entries mine = copyOfEntries(), theirs = other.copyOfEntries();
        if (mine.size() != theirs.size()) return false;
        for (const auto& entry : mine) {
            const Variant* match = theirs.find(entry.name);
            if (!match || !sameValue(entry.value, *match, anyCase)) return false;
        }
        return true;
    }
    HRESULT compare(IPropertySet* other, VARIANT_BOOL* equal, bool anyCase) {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, equal));
        if (!other) return S_OK;
        return guarded([&]() -> HRESULT {
            if (const PropertySet* otherSet = dynamic_cast<PropertySet*>(other)) {
                *equal = asVariantBool(matches(*otherSet, anyCase));
                return S_OK;
            }
            int32_t count = 0;
            RETURN_IF_FAILED(other->get_Count(&count));
            const Entries snapshot = copyOfEntries();
            if (size_t(count) != snapshot.size()) return S_OK;
            for (const auto& entry : snapshot) {
                Variant value;
                if (other->GetProperty(entry.name, value.Out()) != S_OK || !sameValue(entry.value, value, anyCase)) return S_OK;
            }
            *equal = VARIANT_TRUE;
            return S_OK;
        });
    }

    void set(const wchar_t* name, Variant value) {
        Variant oldValue;  // destroyed after the lock is released, since its destructor may call other objects
        const std::lock_guard guard(mutex);
        oldValue = entries.set(name, std::move(value));
    }
    Entries copyOfEntries() const {
        const std::lock_guard guard(mutex);
        return entries;
    }

    mutable std::mutex mutex;  // callers may read a dataset's property set while others write to it
    Entries entries;
};

const RegisterClass<PropertySet> registration{CLSID_PropertySet, L"PropertySet"};

}

}
