/*
 * Provides a named placeholder for function arguments, which carries a default value, further
 * names and a mark for datasets. The fields go to the base class as one tuple, and the overrides
 * here add checks around storing it. A value can itself be a variable, so both setting and loading
 * one walk that chain to keep it free of cycles. A value that holds a raster is refused on saving.
 */
#include "functions/Values.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class RasterFunctionVariable final : public RecordObject<RasterFunctionVariable, IRasterFunctionVariable> {
public:
    static constexpr GUID classId = CLSID_RasterFunctionVariable;
    static constexpr const wchar_t* stateNames[] = {L"Name", L"Value", L"Aliases", L"IsDataset"};
    // The order must match stateNames, as names and fields are paired by position.
    auto state() { return std::tie(name, value, aliases, isDataset); }

    RasterFunctionVariable() {
        if (FAILED(HxCreateInstance(CLSID_StringArray, aliases))) throw std::bad_alloc();
    }
    // Value and alias list are cloned, so adding an alias to the copy leaves the original alone.
    RasterFunctionVariable(const RasterFunctionVariable& other)
        : RecordObject(), name(other.name), value(deepCopy(other.value)), aliases(cloneOf(other.aliases)), isDataset(other.isDataset) {}
    RasterFunctionVariable& operator=(RasterFunctionVariable&&) = default;

    HRESULT get_Name(BSTR* text) override { return answer(name, text); }
    HRESULT put_Name(BSTR text) override { return guarded([&] { name = text ? text : L""; }); }
    HRESULT get_Value(VARIANT* copy) override {
        if (!copy) return E_POINTER;
        // VariantCopy clears its target first, so a VARIANT the caller left uninitialised must be
        // made empty before.
        VariantInit(copy);
        return VariantCopy(copy, &value);
    }
    HRESULT put_Value(VARIANT newValue) override {
        return guarded([&]() -> HRESULT {
            Variant copy = ownedValue(newValue);
            if (wouldFormCycle(copy)) return E_INVALIDARG;
            // Swapping after the check keeps the old value when the new one is refused.
            std::swap(value, copy);
            return S_OK;
        });
    }
    HRESULT get_Aliases(IStringArray** names) override { return aliases.copyTo(names); }
    HRESULT get_IsDataset(VARIANT_BOOL* dataset) override { return answer(isDataset, dataset); }
    HRESULT put_IsDataset(VARIANT_BOOL dataset) override { isDataset = dataset != VARIANT_FALSE; return S_OK; }

    HRESULT load(IStream* stream) {
        RETURN_IF_FAILED(RecordObject::load(stream));
        // The constructor guarantees a list of aliases, so a stream that yields none is refused.
        return aliases ? S_OK : E_FAIL;
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return HoldsRaster(value.Object().get()) ? E_NOINTERFACE : RecordObject::Save(stream, clearDirty);
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        return HoldsRaster(value.Object().get()) ? E_NOINTERFACE : RecordObject::Serialize(data);
    }
    HRESULT Load(IStream* stream) override {
        RETURN_IF_FAILED(RecordObject::Load(stream));
        if (!wouldFormCycle(value)) return S_OK;
        // A stream can refer back to this object without passing put_Value. Clearing the value
        // breaks the circle of references, which would otherwise keep its objects alive.
        value.Clear();
        return E_FAIL;
    }

private:
    // Callers follow a chain of variables to its last value, so it must not be a cycle.
    bool wouldFormCycle(const Variant& start) {
        auto next = query<IRasterFunctionVariable>(start.Object());
        // If A already holds B, giving A to B walks from A to B, meets this object and stops there
        // with next set.
        while (next && !sameObject(next.get(), asUnknown())) {
            Variant content;
            next->get_Value(content.Out());
            next = query<IRasterFunctionVariable>(content.Object());
        }
        return bool(next);
    }

    String name = L"";
    Variant value;
    ComPtr<IStringArray> aliases;
    bool isDataset = false;
};

const RegisterClass<RasterFunctionVariable> registration{CLSID_RasterFunctionVariable, L"RasterFunctionVariable"};

}

}
