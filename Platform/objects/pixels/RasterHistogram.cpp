/*
 * Keeps counts for bins of equal width between two outer edges, and tells which bin a value falls
 * into, which range a bin covers and where the tails are cut off. SetBins converts its array and
 * leaves checking and storing to Define; load and Deserialize put stored counts through the same
 * check. The bin width is derived from the edges and the number of counts, so methods that use it
 * first turn away an empty histogram.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include "objects/pixels/statistics.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class RasterHistogram final : public RecordObject<RasterHistogram, IRasterHistogram, IRasterHistogram2, IHistogramBinRanges> {
public:
    static constexpr GUID classId = CLSID_RasterHistogram;
    static constexpr const wchar_t* stateNames[] = {L"Minimum", L"Maximum", L"Counts", L"FirstBin", L"LastBin"};
    auto state() { return std::tie(minimum, maximum, counts, firstBin, lastBin); }
    HRESULT load(IStream* stream) {
        const HRESULT result = RecordObject::load(stream);
        return FAILED(result) || areCounts(counts) ? result : E_FAIL;
    }
    // Reads into a temporary object, so that a failure or unusable counts leave this histogram
    // unchanged.
    HRESULT Deserialize(IXMLSerializeData* data) override {
        return guarded([&]() -> HRESULT {
            RasterHistogram newHistogram;
            RETURN_IF_FAILED(newHistogram.RecordObject::Deserialize(data));
            if (!areCounts(newHistogram.counts)) return E_FAIL;
            *this = std::move(newHistogram);
            return S_OK;
        });
    }

    HRESULT get_Counts(VARIANT* values) override {
        if (!values) return E_POINTER;
        VariantInit(values);
        return counts.empty() ? S_OK : guarded([&] { *values = arrayValue(counts).Detach(); });
    }
    HRESULT GetBin(double value, int32_t* bin) override {
        if (!bin) return E_POINTER;
        if (counts.empty()) return E_FAIL;
        // With 5 bins from 0 to 10 the width is 2: 7 gives 3.5 and so bin 3, while 10 gives 5 and
        // is held at the last bin, 4. Values below the minimum go to bin 0. If both edges are
        // equal, the division gives NaN or an infinity, which the next line also turns into bin 0
        // or the last bin.
        const double position = (value - minimum) / width();
        *bin = position > 0 ? int32_t(std::min(position, double(counts.size() - 1))) : 0;
        return S_OK;
    }
    HRESULT GetBins(int32_t* count, double* low, double* high) override {
        if (!count || !low || !high) return E_POINTER;
        *count = int32_t(counts.size());
        *low = minimum;
        *high = maximum;
        return S_OK;
    }
    HRESULT SetBins(int32_t count, double low, double high, VARIANT values) override {
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            if (!numbersOf(values, numbers) || count < 0 || size_t(count) != numbers.size()) return E_INVALIDARG;
            return Define(count, low, high, nullptr, numbers.data());
        });
    }
    HRESULT Define(int32_t count, double low, double high, IUnknown*, const double* values) override {
        // Equal edges are allowed, for pixels that all have one value; NaN edges fail the negated
        // comparison.
        if (count < 1 || !values || !(low <= high) || !areCounts({values, size_t(count)})) return E_INVALIDARG;
        return guarded([&] {
            // The only step that can throw comes first, so the edges are not changed if memory
            // runs out.
            counts.assign(values, values + count);
            minimum = low;
            maximum = high;
            // New counts select all bins again: a range put earlier is lost.
            firstBin = 0;
            lastBin = count - 1;
        });
    }
    HRESULT put_FirstBin(int32_t bin) override { firstBin = bin; return S_OK; }
    HRESULT put_LastBin(int32_t bin) override { lastBin = bin; return S_OK; }

    HRESULT GetValuesAt(double lowPercent, double highPercent, double* low, double* high) override {
        if (!low || !high) return E_POINTER;
        // The setters accept any number, so the range is limited to existing bins here. Without
        // counts, last is -1 and the call fails.
        const int32_t first = std::max(firstBin, 0), last = std::min(lastBin, int32_t(counts.size()) - 1);
        if (first > last) return E_FAIL;
        const double total = std::accumulate(counts.begin() + first, counts.begin() + last + 1, 0.0);
        if (!(total > 0)) return S_FALSE;
        const auto cut = [&](int32_t bin, int32_t end, int32_t step, double percent) {   // the first bin that is not cut off completely
            // Counts 1, 8, 1 from 0 to 30 give 5 and 25 if 5 percent are cut at both ends. At 10
            // percent the outer bins are used up, since 1 is not more than 1, and both results are
            // 15. The check against `end` stops the search at 100 percent.
            double sum = counts[bin];
            while (bin != end && !(sum > total * percent / 100)) sum += counts[bin += step];
            // The centre of the bin, not its edge.
            return minimum + (bin + 0.5) * width();
        };
        *low = cut(first, last, 1, lowPercent);
        *high = cut(last, first, -1, highPercent);
        return S_OK;
    }

    HRESULT get_Count(int32_t* bins) override { return answer(int32_t(counts.size()), bins); }
    // The last bin ends at the stored maximum itself, as the product could differ from it by
    // rounding.
    HRESULT GetRange(int32_t bin, double* low, double* high) override {
        if (!low || !high) return E_POINTER;
        if (bin < 0 || size_t(bin) >= counts.size()) return E_INVALIDARG;
        *low = minimum + bin * width();
        *high = size_t(bin) + 1 == counts.size() ? maximum : minimum + (bin + 1) * width();
        return S_OK;
    }

private:
    // NaN fails the comparison with 0; an infinite count, or a sum that overflows, fails the
    // second test. An empty list passes.
    static bool areCounts(std::span<const double> values) {  // callers divide by their sum
        return std::all_of(values.begin(), values.end(), [](double value) { return value >= 0; })
               && std::isfinite(std::accumulate(values.begin(), values.end(), 0.0));
    }
    double width() const { return (maximum - minimum) / double(counts.size()); }

    double minimum = 0, maximum = 0;   // outer edges
    std::vector<double> counts;
    int32_t firstBin = 0, lastBin = -1;   // the range of bins that GetValuesAt uses
};

const RegisterClass<RasterHistogram> registration{CLSID_RasterHistogram, L"RasterHistogram"};

}

}
