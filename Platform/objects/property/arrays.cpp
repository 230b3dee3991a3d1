#include "objects/property/arrays.h"
#include <unordered_set>
#include "objects/property/ValueObject.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

// The differences between lists of strings, numbers and variants.
template <class Element> struct ElementRules {
    static Element toElement(Element value) { return value; }
    static HRESULT copyElement(const Element& element, Element* target) { *target = element; return S_OK; }
    static HRESULT write(IXMLSerializeData* data, const Element& element) { return data->AddValue(L"Item"_bstr, Variant(element)); }
    static Element fromXml(const Variant& value) { return Element(value); }
};
template <> struct ElementRules<BString> {
    static BString toElement(BSTR text) { return BString(text ? text : L""); }
    static HRESULT copyElement(const BString& element, BSTR* target) {
        BSTR copy = SysAllocString(element);
        if (!copy) return E_OUTOFMEMORY;
        *target = copy;
        return S_OK;
    }
    static HRESULT write(IXMLSerializeData* data, const BString& element) { return data->AddString(L"Item"_bstr, element); }
    // an empty element has no type
    static BString fromXml(const Variant& value) { return value.IsText() ? BString(value.bstrVal) : BString(L""); }
};
template <> struct ElementRules<Variant> {
    static Variant toElement(const VARIANT& value) { return ownedValue(value); }
    static HRESULT copyElement(const Variant& element, VARIANT* target) {
        VARIANT copy{};
        RETURN_IF_FAILED(VariantCopy(&copy, &element));
        *target = copy;
        return S_OK;
    }
    static HRESULT write(IXMLSerializeData* data, const Variant& element) { return data->AddValue(L"Item"_bstr, persistableForm(element)); }
    static Variant fromXml(const Variant& value) { return value; }
};

// Plain: the type of an element in the interface; Element: that in which it is stored.
template <class Self, class Interface, class Plain, class Element> class ListOf : public PersistentObject<Self, Interface, IXMLSerialize> {
    using Rules = ElementRules<Element>;
public:
    ListOf() = default;
    ListOf(const ListOf& other) : PersistentObject<Self, Interface, IXMLSerialize>(), elements(other.elements) {
        if constexpr (std::same_as<Element, Variant>) for (Variant& element : elements) element = deepCopy(element);
    }
    ListOf& operator=(ListOf&&) = default;
    bool equals(const Self& other) const {
        return std::equal(elements.begin(), elements.end(), other.elements.begin(), other.elements.end(),
                          [](const Element& a, const Element& b) {
                              if constexpr (std::same_as<Element, BString>) return a == b;
                              else return sameField(a, b);
                          });
    }

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(elements.size()), count); }
    HRESULT get_Element(int32_t index, Plain* value) override {
        if (!value) return E_POINTER;
        return has(index) ? Rules::copyElement(elements[index], value) : E_INVALIDARG;
    }
    HRESULT put_Element(int32_t index, Plain value) override {
        if (!has(index)) return E_INVALIDARG;
        return guarded([&] { Element newElement = Rules::toElement(value); std::swap(elements[index], newElement); });
    }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        return guarded([&] {
            [[maybe_unused]] const Element oldElement = std::move(elements[index]);
            elements.erase(elements.begin() + index);
        });
    }
    HRESULT RemoveAll() override {
        const auto oldElements = std::exchange(elements, {});
        return S_OK;
    }
    HRESULT Add(Plain value) override { return guarded([&] { elements.push_back(Rules::toElement(value)); }); }

    HRESULT load(IStream* stream) {
        if constexpr (!std::same_as<Element, BString>) return readField(stream, elements);
        else {
            std::vector<String> texts;
            RETURN_IF_FAILED(readField(stream, texts));
            elements.assign(texts.begin(), texts.end());
            return S_OK;
        }
    }
    HRESULT save(IStream* stream) const {
        if constexpr (!std::same_as<Element, BString>) return writeField(stream, elements);
        else return writeField(stream, std::vector<String>(elements.begin(), elements.end()));
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            for (const Element& element : elements) RETURN_IF_FAILED(Rules::write(data, element));
            return S_OK;
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            int32_t count = 0;
            RETURN_IF_FAILED(data->get_Count(&count));
            std::vector<Element> newElements;
            for (int32_t i = 0; i < count; ++i) {
                Variant value;
                RETURN_IF_FAILED(data->GetValue(i, value.Out()));
                newElements.push_back(Rules::fromXml(value));
            }
            elements = std::move(newElements);
            return S_OK;
        });
    }

protected:
    HRESULT lend(const Element** values, int32_t* count) const {
        if (!values || !count) return E_POINTER;
        *values = elements.data();
        *count = int32_t(elements.size());
        return S_OK;
    }

private:
    bool has(int32_t index) const { return index >= 0 && size_t(index) < elements.size(); }
    std::vector<Element> elements;
};

class TextList final : public ListOf<TextList, IStringArray, BSTR, BString> {
public:
    static constexpr GUID classId = CLSID_StringArray;
};
class LongList final : public ListOf<LongList, ILongArray, int32_t, int32_t> {
public:
    static constexpr GUID classId = CLSID_LongArray;
    HRESULT GetData(const int32_t** values, int32_t* count) override { return lend(values, count); }
};
class DoubleList final : public ListOf<DoubleList, IDoubleArray, double, double> {
public:
    static constexpr GUID classId = CLSID_DoubleArray;
    HRESULT GetData(const double** values, int32_t* count) override { return lend(values, count); }
};
class VariantList final : public ListOf<VariantList, IVariantArray, VARIANT, Variant> {
public:
    static constexpr GUID classId = CLSID_VariantArray;
};

// Lists of objects. T is the interface under which they are kept.
template <class Self, class T, class... Interfaces> class ObjectListOf : public PersistentObject<Self, Interfaces..., IXMLSerialize> {
public:
    ObjectListOf() = default;
    ObjectListOf(const ObjectListOf& other) : PersistentObject<Self, Interfaces..., IXMLSerialize>(), elements(other.elements) {
        for (ComPtr<T>& element : elements) element = query<T>(deepCopy(query<IUnknown>(element).get()));
    }
    ObjectListOf& operator=(ObjectListOf&&) = default;
    bool equals(const Self& other) const { return sameField(elements, other.elements); }

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(elements.size()), count); }
    HRESULT get_Element(int32_t index, T** element) override {
        RETURN_IF_FAILED(answer(nullptr, element));
        return has(index) ? elements[index].copyTo(element) : E_INVALIDARG;
    }
    HRESULT Add(T* element) override { return guarded([&] { elements.emplace_back(element); }); }

    HRESULT load(IStream* stream) { return readField(stream, elements); }
    HRESULT save(IStream* stream) const { return writeField(stream, elements); }
    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            for (const ComPtr<T>& element : elements) RETURN_IF_FAILED(writeField(data, L"Item", element));
            return S_OK;
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            int32_t count = 0;
            RETURN_IF_FAILED(data->get_Count(&count));
            std::vector<ComPtr<T>> newElements;
            for (int32_t i = 0; i < count; ++i) {
                ComPtr<IUnknown> object;
                RETURN_IF_FAILED(data->GetObject(i, nullptr, nullptr, &object));
                newElements.push_back(query<T>(object));
                if (object && !newElements.back()) return E_FAIL;
            }
            elements = std::move(newElements);
            return S_OK;
        });
    }

protected:
    bool has(int32_t index) const { return index >= 0 && size_t(index) < elements.size(); }
    std::vector<ComPtr<T>> elements;
};

template <class Self, class... Further> class AnyObjectList : public ObjectListOf<Self, IUnknown, IArray, IArrayReplace, Further...> {
public:
    HRESULT Remove(int32_t index) override {
        if (!this->has(index)) return E_INVALIDARG;
        const ComPtr<IUnknown> oldElement = std::move(this->elements[index]);
        this->elements.erase(this->elements.begin() + index);
        return S_OK;
    }
    HRESULT RemoveAll() override {
        const auto oldElements = std::exchange(this->elements, {});
        return S_OK;
    }
    HRESULT Replace(int32_t index, IUnknown* element) override {
        if (!this->has(index)) return E_INVALIDARG;
        this->elements[index] = element;
        return S_OK;
    }
};

class ObjectList final : public AnyObjectList<ObjectList> {
public:
    static constexpr GUID classId = CLSID_ObjectArray;
};
class PersistableList final : public AnyObjectList<PersistableList, IPersistableArray> {
public:
    static constexpr GUID classId = CLSID_PersistableArray;
    HRESULT Fill(IArray* source) override {
        if (!source) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            int32_t count = 0;
            RETURN_IF_FAILED(source->get_Count(&count));
            std::vector<ComPtr<IUnknown>> newElements(count);
            for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(source->get_Element(i, &newElements[i]));
            std::swap(elements, newElements);
            return S_OK;
        });
    }
};
class RecordList final : public ObjectListOf<RecordList, IPropertySet, IPropertySetArray> {
public:
    static constexpr GUID classId = CLSID_PropertySetArray;
};

class ObjectSet final : public ComObject<ObjectSet, ISet> {
public:
    HRESULT Add(IUnknown* object) override {
        const auto identity = query<IUnknown>(object);
        if (!identity) return E_INVALIDARG;
        return guarded([&] {
            if (!identities.insert(identity.get()).second) return;
            try { objects.push_back(identity); }
            catch (...) { identities.erase(identity.get()); throw; }
        });
    }
    HRESULT Reset() override { next = 0; return S_OK; }
    HRESULT Next(IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return next < objects.size() ? objects[next++].copyTo(object) : S_FALSE;
    }
private:
    std::vector<ComPtr<IUnknown>> objects;
    std::unordered_set<IUnknown*> identities;
    size_t next = 0;
};

const RegisterClass<TextList> textList{CLSID_StringArray, L"ArrayOfString"};
const RegisterClass<LongList> longList{CLSID_LongArray, L"ArrayOfLong"};
const RegisterClass<DoubleList> doubleList{CLSID_DoubleArray, L"ArrayOfDouble"};
const RegisterClass<VariantList> variantList{CLSID_VariantArray, L"ArrayOfAnyType"};
const RegisterClass<ObjectList> objectList{CLSID_ObjectArray, L"ArrayOfObject"};
const RegisterClass<PersistableList> persistableList{CLSID_PersistableArray, L"ArrayOfPersistable"};
const RegisterClass<RecordList> recordList{CLSID_PropertySetArray, L"ArrayOfPropertySet"};
const RegisterClass<ObjectSet> objectSet{CLSID_Set, L"Set"};

}

}
