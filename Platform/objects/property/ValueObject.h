// Base classes of objects with value semantics: cloning, comparing, storing in streams and XML.
#pragma once
#include <tuple>
#include "com/answer.h"
#include "com/stream.h"
#include "com/variant.h"
#include "objects/base/base.h"
#include "objects/property/fields.h"

inline namespace tessarin {

template <class Self> concept copiesByHand = requires(Self& self, const Self& other) { self.copy(other); };

// IClone for a class that has `bool equals(const Self&) const`, and either a deep copy constructor and assignment or a deep `copy(const
// Self&)`.
template <class Self, class... Bases> class ValueObject : public ComObject<Self, Bases..., IClone> {
public:
    using ComObject<Self, Bases..., IClone>::ComObject;

    HRESULT Clone(IClone** copy) override {
        RETURN_IF_FAILED(answer(nullptr, copy));
        return guarded([&] {
            if constexpr (copiesByHand<Self>) {
                auto newObject = makeObject<Self>();
                newObject->copy(self());
                *copy = newObject.detach();
            } else {
                *copy = new Self(self());
            }
        });
    }
    HRESULT Assign(IClone* source) override {
        const Self* other = dynamic_cast<const Self*>(source);
        if (!other) return E_INVALIDARG;
        return guarded([&] {
            if (other == &self()) return;
            if constexpr (copiesByHand<Self>) self().copy(*other);
            else self() = Self(*other);
        });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        *equal = VARIANT_FALSE;
        const Self* same = dynamic_cast<const Self*>(other);
        return guarded([&] { *equal = asVariantBool(same && (same == &self() || self().equals(*same))); });
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
        return answer(other && dynamic_cast<const Self*>(other) == &self(), identical);
    }

protected:
    Self& self() { return static_cast<Self&>(*this); }
};

// Also implements IPersistStream, for a class with `static constexpr GUID classId`, `HRESULT load(IStream*)` and `HRESULT save(IStream*)
// const`. A failed load leaves the object unchanged.
template <class Self, class... Bases> class PersistentObject : public ValueObject<Self, Bases..., IPersistStream> {
public:
    using ValueObject<Self, Bases..., IPersistStream>::ValueObject;

    HRESULT GetClassID(GUID* clsid) override { return answer(Self::classId, clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            Self loaded;
            RETURN_IF_FAILED(loaded.load(stream));
            this->self() = std::move(loaded);
            return S_OK;
        });
    }
    HRESULT Save(IStream* stream, BOOL) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&] { return this->self().save(stream); });
    }
};

// For a class that lists its state once, as a tuple of references and a list of names:
//     auto state() { return std::tie(minimum, maximum); }
//     static constexpr const wchar_t* stateNames[] = {L"Minimum", L"Maximum"};
// Comparison, streams and XML use these lists.
template <class Self, class... Bases> class RecordObject : public PersistentObject<Self, Bases..., IXMLSerialize> {
public:
    using PersistentObject<Self, Bases..., IXMLSerialize>::PersistentObject;

    bool equals(const Self& other) const { return sameFields(fieldsOf(*this), fieldsOf(other)); }
    HRESULT load(IStream* stream) {
        int16_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        HRESULT result = S_OK;
        std::apply([&](auto&... field) { (void)((result = readField(stream, field), result >= 0) && ...); }, this->self().state());
        return result;
    }
    HRESULT save(IStream* stream) const {
        HRESULT result = HxStreamWrite(stream, int16_t(1));
        std::apply([&](const auto&... field) { (void)((result >= 0 && (result = writeField(stream, field), result >= 0)) && ...); },
                   fieldsOf(*this));
        return result;
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&] {
            HRESULT result = S_OK;
            const wchar_t* const* name = Self::stateNames;
            std::apply([&](const auto&... field) { (void)((result = writeField(data, *name++, field), result >= 0) && ...); },
                       this->self().state());
            return result;
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            Self loaded;
            HRESULT result = S_OK;
            const wchar_t* const* name = Self::stateNames;
            std::apply([&](auto&... field) { (void)((result = readField(data, *name++, field), result >= 0) && ...); }, loaded.state());
            if (result >= 0) this->self() = std::move(loaded);
            return result;
        });
    }

private:
    static auto fieldsOf(const RecordObject& object) { return const_cast<RecordObject&>(object).self().state(); }
};

}
