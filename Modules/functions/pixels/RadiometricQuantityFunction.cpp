/*
 * Passes pixels through unchanged as long as the requested radiometric quantity is the stored one,
 * and refuses to read otherwise. The quantity is looked up in the bound arguments on each use
 * rather than kept at bind time, so reads and property queries follow a changed argument at once.
 */
#include "Modules/functions/pixels/PixelFunction.h"

inline namespace tessarin {

namespace {

constexpr int32_t asStored = 0;  // the one quantity that can be computed
constexpr const wchar_t *quantityName = L"RadiometricQuantityType", *supportedName = L"SupportedRadiometricQuantityType";

// Returns its input as the quantity that the arguments specify at present: callers change it without a refresh.
class RadiometricQuantityFunction final : public StoredByClass<RadiometricQuantityFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_RadiometricQuantityFunction;
    using PixelFunction::Read;

    // Failing is deliberate: returning stored pixels under another quantity's name would give
    // wrong values unnoticed.
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        return quantity() == asStored ? PixelFunction::Read(topLeft, grid, block) : E_NOTIMPL;
    }
    // Names compare without regard to case. Other names and null pointers go on to the base class.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        const bool isCurrent = name && CompareNoCase(name, quantityName) == 0;
        if (!value || !name || (!isCurrent && CompareNoCase(name, supportedName) != 0)) return PixelFunction::GetProperty(name, value);
        return guarded([&] { *value = Variant(isCurrent ? quantity() : asStored).Detach(); });
    }
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override {
        return guarded([&]() -> HRESULT {
            // Both properties are defined again before the base class lists them, so that the list
            // shows the present quantity.
            RETURN_IF_FAILED(DefineRasterKeyProperty(BString(quantityName), Variant(quantity())));
            RETURN_IF_FAILED(DefineRasterKeyProperty(BString(supportedName), Variant(asStored)));
            return PixelFunction::GetAllProperties(names, values);
        });
    }

private:
    // Without arguments, or without this value among them, the quantity counts as stored.
    int32_t quantity() const {
        Variant value;
        const auto arguments = query<IRasterFunctionArguments>(m_arguments);
        return arguments && arguments->GetValue(L"OutputRadiometricQuantityType"_bstr, value.Out()) == S_OK ? int32_t(value) : asStored;
    }
};

const RegisterClass<RadiometricQuantityFunction> registration{CLSID_RadiometricQuantityFunction, L"RadiometricQuantityFunction"};

}

}
