#include "objects/property/stores.h"
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include "objects/property/ValueObject.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

struct VariantHash {
    size_t operator()(const Variant& value) const { return value.Hash(); }
};

// All objects of one class share the same content, which is never destroyed.
template <class Self> class ObjectStore : public ComObject<Self, IRasterObjectCache> {
    struct Content {
        std::shared_mutex lock;
        std::unordered_map<Variant, ComPtr<IUnknown>, VariantHash> objects;
    };
    static Content& content() {
        static Content& instance = *new Content;
        return instance;
    }
public:
    HRESULT Add(VARIANT key, IUnknown* object) override {
        if (!object) return Remove(key) < 0 ? E_INVALIDARG : S_OK;
        return guarded([&]() -> HRESULT {
            const Variant name = ownedValue(key);
            if (name.vt != VT_BSTR) return E_INVALIDARG;
            ComPtr<IUnknown> oldObject = object;   // after the swap: the old object, kept until the lock is released
            const std::lock_guard guard(content().lock);
            std::swap(content().objects[name], oldObject);
            return S_OK;
        });
    }
    HRESULT Get(VARIANT key, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return guarded([&]() -> HRESULT {
            const Variant name = ownedValue(key);
            const std::shared_lock guard(content().lock);
            const auto found = content().objects.find(name);
            return found == content().objects.end() ? S_FALSE : found->second.copyTo(object);
        });
    }
    HRESULT Remove(VARIANT key) override {
        return guarded([&]() -> HRESULT {
            const Variant name = ownedValue(key);
            if (name.vt != VT_BSTR) return E_INVALIDARG;
            ComPtr<IUnknown> oldObject;
            const std::lock_guard guard(content().lock);
            const auto found = content().objects.find(name);
            if (found == content().objects.end()) return S_FALSE;
            oldObject = std::move(found->second);
            content().objects.erase(found);
            return S_OK;
        });
    }
    HRESULT RemoveAll() override {
        decltype(Content::objects) oldObjects;
        const std::lock_guard guard(content().lock);
        std::swap(content().objects, oldObjects);
        return S_OK;
    }
};

class ObjectCache final : public ObjectStore<ObjectCache> {};
class CommandCache final : public ObjectStore<CommandCache> {};

class SharedPropertyStore final : public ComObject<SharedPropertyStore, ISharedPropertyStore> {
    struct Content {
        std::shared_mutex lock;
        ComPtr<IPropertySet> properties;
    };
    static Content& content() {
        static Content& instance = *new Content;
        return instance;
    }
public:
    HRESULT GetValue(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        const std::shared_lock guard(content().lock);
        if (content().properties) content().properties->GetProperty(name, value);
        return S_OK;
    }
    HRESULT SetValue(BSTR name, VARIANT value) override {
        Variant oldValue;
        const std::lock_guard guard(content().lock);
        ComPtr<IPropertySet>& properties = content().properties;
        if (!properties) RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
        properties->GetProperty(name, oldValue.Out());
        if (value.vt != VT_EMPTY) return properties->SetProperty(name, value);
        properties->RemoveProperty(name);
        return S_OK;
    }
};

const RegisterClass<ObjectCache> objectCache{CLSID_RasterObjectCache, L"RasterObjectCache"};
const RegisterClass<CommandCache> commandCache{CLSID_CommandCache, L"CommandCache"};
const RegisterClass<SharedPropertyStore> sharedPropertyStore{CLSID_SharedPropertyStore, L"SharedPropertyStore"};

}

}
