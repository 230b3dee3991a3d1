#include "objects/property/ValueObject.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

class ValueHolder final : public RecordObject<ValueHolder, IValueHolder> {
public:
    static constexpr GUID classId = CLSID_ValueHolder;
    static constexpr const wchar_t* stateNames[] = {L"Value"};
    auto state() { return std::tie(value); }

    ValueHolder() = default;
    ValueHolder(const ValueHolder& other) : RecordObject(), value(deepCopy(other.value)) {}
    ValueHolder& operator=(ValueHolder&&) = default;

    HRESULT get_Value(VARIANT* out) override {
        if (!out) return E_POINTER;
        VariantInit(out);
        return VariantCopy(out, &value);
    }
    HRESULT put_Value(VARIANT newValue) override { return guarded([&] { value = ownedValue(newValue); }); }

private:
    Variant value;
};

const RegisterClass<ValueHolder> registration{CLSID_ValueHolder, L"ValueHolder"};

}

}
