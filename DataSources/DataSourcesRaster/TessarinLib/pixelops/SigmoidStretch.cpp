#include "pixelops/SigmoidStretch.h"
#include <cmath>
#include <limits>
#include "pixelops/ArrayElements.h"

inline namespace tessarin {

namespace {

constexpr int32_t curveCount = 6;
constexpr double curves[curveCount][4] = {
    {-0.05389287046170508, 2.3211148045564367, -3.6228929062924036, 2.322367247623344},
    {0.11399017972314797, 0.2311731883910848, 1.508701741837847, -0.9762187741303662},
    {0.06785758521579147, -0.35432194690871804, 3.4742787296667337, -2.2480627074314046},
    {0.07275770461861923, -1.0526570696704158, 5.47996959734647, -3.545862680635927},
    {0.11450320680534327, -1.789085823052789, 7.364315687233587, -4.7420124305494555},
    {0.135495475928323, -2.287202944009246, 8.700800747355675, -5.613100782317316},
};

double polynomial(const double* c, double t) { return c[0] + c[1] * t + c[2] * t * t + c[3] * t * t * t; }

int32_t rounded(double value, double low, double high) {  // half up, clamped
    value = std::trunc(value + 0.5);
    return int32_t(value > low ? std::min(value, high) : low);
}

int32_t tableSize(rstPixelType type) {
    if (type == rstPixelU8 || type == rstPixelS8) return 256;
    return type == rstPixelU16 || type == rstPixelS16 ? 65536 : 0;
}

HRESULT fillRange(const double* c, int32_t low, int32_t high, ILongArray* table) {
    const double width = double(high) - low + 1;
    for (int64_t value = low; value <= high; ++value)
        RETURN_IF_FAILED(table->Add(rounded(width * polynomial(c, (value - low) / width), 0, width - 1) + low));
    return S_OK;
}

HRESULT makeTable(ILongArray** table, ComPtr<ILongArray>& result) {
    RETURN_IF_FAILED(answer(nullptr, table));
    return HxCreateInstance(CLSID_LongArray, result) < 0 ? E_OUTOFMEMORY : S_OK;
}

}

HRESULT ComputeSigmoidLUT(rstPixelType type, int32_t curve, int32_t low, int32_t high, int32_t full, ILongArray** table) {
    ComPtr<ILongArray> result;
    RETURN_IF_FAILED(makeTable(table, result));
    if (curve < 1 || curve > curveCount) return E_INVALIDARG;
    const double* c = curves[curve - 1];
    if (!full) RETURN_IF_FAILED(fillRange(c, low, high, result.get()));
    else {
        const int32_t size = tableSize(type);
        const double width = double(high) - low + 1;
        for (int32_t value = 0; value < size; ++value) {
            const double level = polynomial(c, (value - low) / width);
            RETURN_IF_FAILED(result->Add(value < low ? 0
                                         : value > high
                                             ? 255
                                             : rounded(size == 256 ? std::trunc(width * level + 0.5) + low : 255 * level, 0, 255)));
        }
    }
    return result.copyTo(table);
}

HRESULT ComputeSigmoidLUT1(rstPixelType type, double* coefficients, int32_t low, int32_t high, int32_t full, ILongArray** table) {
    ComPtr<ILongArray> result;
    RETURN_IF_FAILED(makeTable(table, result));
    if (!coefficients) return E_INVALIDARG;
    if (!full) RETURN_IF_FAILED(fillRange(coefficients, low, high, result.get()));
    else {
        const int32_t size = tableSize(type);
        const double width = double(high) - low + 1, scale = size == 256 ? width : 255;
        const auto levelAt = [&](double value) { return std::trunc(polynomial(coefficients, value / width) * scale + 0.5); };
        // Straight lines precede and follow the curve.
        const double lowStep = low > 1 ? levelAt(low - 1.0) / (low - 1) : 0;
        double lowLevel = 0, highLevel = levelAt(high + 1.0);
        const double highStep = (size - highLevel) / (size - 1.0 - high);
        for (int32_t value = 0; value < size; ++value) {
            double level = 0;
            if (value < low) level = lowLevel, lowLevel += lowStep;
            else if (value <= high) level = levelAt(value);
            else level = highLevel, highLevel += highStep;
            RETURN_IF_FAILED(result->Add(rounded(level, 0, 255)));
        }
    }
    return result.copyTo(table);
}

HRESULT SigmoidStretch::ComputeSigmoidLUTFromHist(rstPixelType newType, int32_t newBandCount, int32_t newCurve, IArray* statsHistograms) {
    type = newType;
    bandCount = newBandCount;
    curve = newCurve;
    if (!statsHistograms) return E_POINTER;
    RETURN_IF_FAILED(statsHistograms->get_Count(&bandCount));
    if (bandCount < 1 || curve < 0 || curve >= curveCount) return E_INVALIDARG;
    const int32_t margin = type == rstPixelU8 || type == rstPixelS8 ? 2 : 3;  // bins at either end that are ignored
    valueMinimum = histogramMinimum = std::numeric_limits<double>::max();
    valueMaximum = histogramMaximum = std::numeric_limits<double>::lowest();

    for (int32_t i = 0; i < bandCount; ++i) {
        ComPtr<IUnknown> element;
        statsHistograms->get_Element(i, &element);
        const auto source = query<IStatsHistogram>(element);
        Variant counts;
        if (!source || source->get_Counts(counts.Out()) < 0 || elementsOf<double>(counts).empty()) return E_INVALIDARG;
        int32_t bins = 0;
        double width = 0, minimum = 0, maximum = 0, mean = 0, deviation = 0, below = 0, above = 0, low = 0, high = 0;
        RETURN_IF_FAILED(source->GetBins(&bins, &width, &minimum, &maximum));
        source->get_Mean(&mean);
        source->get_StandardDeviation(&deviation);
        histogramMinimum = std::min(histogramMinimum, minimum);
        histogramMaximum = std::max(histogramMaximum, maximum);
        double centre = minimum + width / 2;
        for (const double count : elementsOf<double>(counts)) {
            if (centre < mean - deviation - width / 2) below += count;
            else if (centre > mean + deviation + width / 2) above += count;
            centre += width;
        }
        const double tails = below + above > 0 ? below + above : 1;
        ComPtr<IRasterHistogram2> cuts;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterHistogram, cuts));
        RETURN_IF_FAILED(cuts->SetBins(bins, minimum, maximum, counts));
        cuts->put_FirstBin(margin);
        cuts->put_LastBin(bins - margin);
        if (cuts->GetValuesAt(below / tails, above / tails, &low, &high) != S_OK) continue;  // one percent is shared between the two ends
        valueMinimum = std::min(valueMinimum, low);
        valueMaximum = std::max(valueMaximum, high);
    }
    if (valueMinimum > valueMaximum) {  // no band has cells between its margins
        valueMinimum = histogramMinimum;
        valueMaximum = histogramMaximum;
    }
    table.reset();
    return ComputeSigmoidLUT1(type, const_cast<double*>(curves[curve]), saturated<int32_t>(valueMinimum), saturated<int32_t>(valueMaximum),
                              1, &table);
}

HRESULT SigmoidStretch::GetValueMinMax(double* minimum, double* maximum) {
    if (!minimum || !maximum) return E_POINTER;
    *minimum = valueMinimum;
    *maximum = valueMaximum;
    return S_OK;
}

HRESULT SigmoidStretch::GetHistMinMax(double* minimum, double* maximum) {
    if (!minimum || !maximum) return E_POINTER;
    *minimum = histogramMinimum;
    *maximum = histogramMaximum;
    return S_OK;
}

HRESULT SigmoidStretch::GetLUT(ILongArray** copy) {
    if (!copy || !table) return E_POINTER;
    ComPtr<ILongArray> result;
    RETURN_IF_FAILED(makeTable(copy, result));
    const int32_t* values = nullptr;
    int32_t count = 0;
    RETURN_IF_FAILED(table->GetData(&values, &count));
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(result->Add(values[i]));
    return result.copyTo(copy);
}

HRESULT SigmoidStretch::GetSigParam(int32_t row, double* coefficients) {
    if (!coefficients) return E_POINTER;
    if (row < 0 || row >= curveCount) return E_INVALIDARG;
    std::copy_n(curves[row], 4, coefficients);
    return S_OK;
}

}
