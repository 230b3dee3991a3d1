#include "objects/property/ValueObject.h"
#include "platform.h"

inline namespace tessarin {

namespace {

// How the slices along one dimension are grouped.
class AggregationDefinition final : public ComObject<AggregationDefinition, IAggregationDefinition> {
public:
    HRESULT put_Dimension(BSTR value) override { dimension = value; return S_OK; }
    HRESULT put_RecurrenceValue(double value) override { recurrence = value; return S_OK; }
    HRESULT put_IntervalValue(double value) override { interval = value; return S_OK; }
    HRESULT put_IntervalUnits(norvTimeUnits value) override { units = value; return S_OK; }
    HRESULT PutRanges(IDoubleArray* low, IDoubleArray* high) override { minimum = low; maximum = high; return S_OK; }
    HRESULT get_Dimension(BSTR* value) override { return answer(dimension, value); }
    HRESULT get_RecurrenceValue(double* value) override { return answer(recurrence, value); }
    HRESULT get_IntervalValue(double* value) override { return answer(interval, value); }
    HRESULT get_IntervalUnits(norvTimeUnits* value) override { return answer(units, value); }
    HRESULT GetRanges(IDoubleArray** low, IDoubleArray** high) override {
        RETURN_IF_FAILED(minimum.copyTo(low));
        return high ? maximum.copyTo(high) : S_OK;
    }

private:
    String dimension;
    double recurrence = NAN, interval = 0;  // no recurrence: NaN
    norvTimeUnits units = norvTimeUnitsUnknown;
    ComPtr<IDoubleArray> minimum, maximum;
};

const RegisterClass<AggregationDefinition> registration{CLSID_AggregationDefinition, L"AggregationDefinition"};

}

}
