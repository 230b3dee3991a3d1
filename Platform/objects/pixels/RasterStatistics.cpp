/*
 * Stores the minimum, maximum, mean and standard deviation of pixels, with the ignored values and
 * skip factors that belong to them. Nothing is computed from pixels here; callers put the numbers
 * one by one. Only validity is derived, from the minimum and maximum, until a caller states it.
 */
#include "objects/pixels/statistics.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class RasterStatistics final : public RecordObject<RasterStatistics, IRasterStatistics> {
public:
    static constexpr GUID classId = CLSID_RasterStatistics;
    static constexpr const wchar_t* stateNames[] = {L"Minimum",       L"Maximum", L"Mean",        L"StandardDeviation",
                                                    L"IgnoredValues", L"IsValid", L"SkipFactorX", L"SkipFactorY"};
    // The order must match stateNames, entry by entry.
    auto state() { return std::tie(minimum, maximum, mean, deviation, ignoredValues, isValid, skipX, skipY); }

    HRESULT get_Minimum(double* value) override { return answer(minimum, value); }
    HRESULT put_Minimum(double value) override { minimum = value; return S_OK; }
    HRESULT get_Maximum(double* value) override { return answer(maximum, value); }
    HRESULT put_Maximum(double value) override { maximum = value; return S_OK; }
    HRESULT get_Mean(double* value) override { return answer(mean, value); }
    HRESULT put_Mean(double value) override { mean = value; return S_OK; }
    HRESULT get_StandardDeviation(double* value) override { return answer(deviation, value); }
    HRESULT put_StandardDeviation(double value) override { deviation = value; return S_OK; }
    HRESULT get_IgnoredValues(VARIANT* values) override {
        if (!values) return E_POINTER;
        VariantInit(values);
        // The caller gets a copy of its own and has to clear it.
        return VariantCopy(values, &ignoredValues);
    }
    HRESULT put_IgnoredValues(VARIANT values) override { return guarded([&] { ignoredValues = ownedValue(values); }); }
    HRESULT get_IsValid(VARIANT_BOOL* valid) override {
        // A new object has minimum 0 and maximum -1 and reports false; after 2 and 9 are put it
        // reports true. Once put_IsValid was called its answer counts, whatever the numbers are,
        // and no setter goes back to the derived one.
        return answer(isValid == unset ? maximum >= minimum : isValid != 0, valid);
    }
    // The comparison is needed: VARIANT_TRUE is -1, which stored as it is would mean unset.
    HRESULT put_IsValid(VARIANT_BOOL valid) override { isValid = valid != 0; return S_OK; }
    HRESULT get_SkipFactorX(int32_t* factor) override { return answer(skipX, factor); }
    HRESULT put_SkipFactorX(int32_t factor) override { return putFactor(skipX, factor); }
    HRESULT get_SkipFactorY(int32_t* factor) override { return answer(skipY, factor); }
    HRESULT put_SkipFactorY(int32_t factor) override { return putFactor(skipY, factor); }

private:
    static constexpr int32_t unset = -1;
    // A factor below 1 is refused and the old one stays.
    static HRESULT putFactor(int32_t& factor, int32_t value) {
        if (value < 1) return E_INVALIDARG;
        factor = value;
        return S_OK;
    }

    double minimum = 0, maximum = -1, mean = 0, deviation = -1;
    Variant ignoredValues;
    int32_t isValid = unset, skipX = 1, skipY = 1;
};

const RegisterClass<RasterStatistics> registration{CLSID_RasterStatistics, L"RasterStatistics"};

}

}
