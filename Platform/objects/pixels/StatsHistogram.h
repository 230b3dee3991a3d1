#pragma once
#include "objects/pixels/PixelTally.h"
#include "objects/pixels/statistics.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

// Statistics and histogram of one band. Both objects are created when counting is complete; the getters return them, not copies.
class StatsHistogram final : public RecordObject<StatsHistogram, IStatsHistogram, IStatsHistogramResult> {
public:
    static constexpr GUID classId = CLSID_StatsHistogram;
    static constexpr const wchar_t* stateNames[] = {L"Statistics", L"Histogram", L"CountScale"};
    auto state() { return std::tie(statistics, histogram, countScale); }

    StatsHistogram() = default;
    StatsHistogram(const StatsHistogram& other);
    StatsHistogram& operator=(StatsHistogram&&) = default;

    // Creates both objects from counted pixels. skipX, skipY: the skip factors (IRasterStatistics). scale: the count scale.
    HRESULT take(const PixelSummary& summary, const Variant& ignoredValues, int32_t skipX, int32_t skipY, double scale);

    HRESULT get_HasStatistics(VARIANT_BOOL* has) override;
    HRESULT get_HasHistogram(VARIANT_BOOL* has) override;
    HRESULT get_Minimum(double* minimum) override;
    HRESULT get_Maximum(double* maximum) override;
    HRESULT get_Mean(double* mean) override;
    HRESULT get_StandardDeviation(double* deviation) override;
    HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) override;
    HRESULT get_Counts(VARIANT* counts) override;
    HRESULT GetBins(int32_t* count, double* width, double* minimum, double* maximum) override;
    HRESULT get_CountScale(double* scale) override;
    HRESULT SetUp(int32_t bins, double spacing, double low, double high) override;
    HRESULT Add(double value, double count) override;
    HRESULT Complete() override;
    HRESULT get_Statistics(IRasterStatistics** statistics) override;
    HRESULT get_Histogram(IRasterHistogram** histogram) override;

private:
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    double countScale = 1;
    PixelSummary sums;   // used between SetUp and Complete; `deviation` is then the sum of squared differences
};

}
