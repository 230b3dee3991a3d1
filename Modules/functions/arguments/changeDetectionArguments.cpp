/*
 * Gives the CCDC and LandTrendr regressions typed access to arguments that are stored by name. The
 * getters hand a name and a default to a shared reader, which tells a missing argument from one
 * that is present but unusable. Band lists and the composite date have rules of their own. Both
 * classes are registered under their CLSIDs, so that they can be created and loaded without
 * knowledge of the C++ types.
 */
#include "Modules/functions/pixels/RasterFunctionArguments.h"

inline namespace tessarin {

namespace {

// A value that is present but cannot be converted is refused: the default value would silently change the results.
template <class Self, class... Interfaces> class ChangeDetectionArguments
    : public StoredByClass<Self, BasicFunctionArguments, Interfaces...> {
public:
    HRESULT Resolve(IRow* row, IPropertySet* values) override { return ResolveFields(this, row, values); }

protected:
    // T is deduced from the output pointer alone, so a literal such as 5 or VARIANT_TRUE is
    // converted to the type of the argument instead of causing a conflict.
    template <class T> HRESULT read(const wchar_t* name, T* value, std::type_identity_t<T> fallback) {
        if (!value) return E_POINTER;
        const HRESULT status = this->GetValue(name, value, fallback);
        // A success code other than S_OK is accepted only if the argument is not set, and then the
        // fallback stands. MaxSegments set to the text "many" therefore gives E_INVALIDARG and not
        // 5.
        return FAILED(status) ? status : status != S_OK && isSet(name) ? E_INVALIDARG : S_OK;
    }
    bool isSet(const wchar_t* name) {
        Variant value;
        // A stored but empty value counts as not set, so the default applies to it.
        return this->GetDereferencedValue(name, &value) == S_OK && !value.IsEmpty();
    }
};

class CCDCFunctionArguments final : public ChangeDetectionArguments<CCDCFunctionArguments, ICCDCFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_CCDCFunctionArguments;

    HRESULT get_ModelBands(ILongArray** bands) override { return readBands(L"ModelBands", bands); }
    HRESULT get_TmaskBands(ILongArray** bands) override {
        if (!bands) return E_POINTER;
        Variant value;
        GetDereferencedValue(L"TmaskBands", &value);
        // An absent value, the exact text "[]" and a JSON array object may all stand for a list
        // without bands. This matters only if readBands finds no usable list.
        const bool isEmptyList = value.IsText() ? String(value.bstrVal) == L"[]" : value.IsEmpty() || query<IJSONArray>(value.Object());
        if (const HRESULT status = readBands(L"TmaskBands", bands); status == S_OK || !isEmptyList) return status;
        ComPtr<ILongArray> emptyArray;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_LongArray, emptyArray));
        // The caller gets an empty array and S_OK, so it need not handle a null pointer.
        return emptyArray.copyTo(bands);
    }
    HRESULT get_UpdateInterval(double* years) override { return read(L"UpdateInterval", years, 0.5); }
    HRESULT get_ChangeProbability(double* probability) override { return read(L"ChangeProbability", probability, 0.99); }
    HRESULT get_ConsecutiveAnomalies(int32_t* count) override { return read(L"ConsecutiveAnomalies", count, 6); }

private:
    HRESULT readBands(const wchar_t* name, ILongArray** bands) {
        if (!bands) return E_POINTER;
        const HRESULT status = GetValue(name, bands, nullptr);
        // There is no default for bands: a null array after a successful call is an error. This
        // makes ModelBands a required argument.
        return FAILED(status) ? status : *bands ? S_OK : E_INVALIDARG;
    }
};

class LandTrendrFunctionArguments final : public ChangeDetectionArguments<LandTrendrFunctionArguments, ILandTrendrFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_LandTrendrFunctionArguments;

    HRESULT get_CompositeDate(BSTR* monthAndDay) override {
        if (!monthAndDay) return E_POINTER;
        const HRESULT status = GetValue(L"CompositeDate", monthAndDay, L"06-30");
        // Other success codes become S_OK here, without the check that read makes, so callers see
        // no difference between a stored date and the default.
        return FAILED(status) ? status : S_OK;
    }
    HRESULT get_MaxSegments(int32_t* count) override { return read(L"MaxSegments", count, 5); }
    HRESULT get_SpikeThreshold(double* threshold) override { return read(L"SpikeThreshold", threshold, 0.9); }
    HRESULT get_MinObservations(int32_t* count) override { return read(L"MinObservations", count, 6); }
    HRESULT get_VertexCountOvershoot(int32_t* count) override { return read(L"VertexCountOvershoot", count, 3); }
    HRESULT get_PreventOneYearRecovery(VARIANT_BOOL* prevent) override { return read(L"PreventOneYearRecovery", prevent, VARIANT_TRUE); }
    HRESULT get_RecoveryThreshold(double* threshold) override { return read(L"RecoveryThreshold", threshold, 0.25); }
    HRESULT get_PValueThreshold(double* threshold) override { return read(L"PValueThreshold", threshold, 0.1); }
    HRESULT get_BestModelProportion(double* proportion) override { return read(L"BestModelProportion", proportion, 1.25); }
    HRESULT get_RecoveryIncreasing(VARIANT_BOOL* increasing) override { return read(L"RecoveryIncreasing", increasing, VARIANT_FALSE); }
};

const RegisterClass<CCDCFunctionArguments> ccdc{CLSID_CCDCFunctionArguments, L"CCDCFunctionArguments"};
const RegisterClass<LandTrendrFunctionArguments> landTrendr{CLSID_LandTrendrFunctionArguments, L"LandTrendrFunctionArguments"};

}

}
