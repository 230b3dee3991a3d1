/*
 * Relates calendar years, the slices of a raster and the observations of a pixel.
 * GetLandTrendrYearRange and GetLandTrendrYearValues derive one time per slice from the metadata;
 * PopulateYearlyData then picks one observation per year, and CalculateFittingRange turns vertices
 * among those years back into slices. The link between them is yearSliceIndex, the slice of each
 * year that has an observation. Slices and observations must ascend in time, with at most one
 * slice per year.
 */
#include "analysis/change/LandTrendrYears.h"
#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include "frame/ErrorChain.h"
#include "util/TimeValues.h"

inline namespace tessarin {

namespace RasterUtil {

namespace {

constexpr double earliestTime = -657434;  // 1 January of the year 100

struct SliceValues {
    std::vector<double> starts, ends;  // of the same length; equal for single values
};

// Without separate ends, `ends` repeats `starts`. Lists of different lengths are refused, because
// the callers read both at the same index.
HRESULT readValues(IMultidimensionalInfo* info, const wchar_t* dimension, SliceValues& values) {
    ComPtr<IDoubleArray> starts, ends;
    if (!info || FAILED(info->GetDimensionValues(BString(dimension), L"*"_bstr, &starts, &ends)) || !starts) return E_INVALIDARG;
    const double* data = nullptr;
    int32_t count = 0;
    RETURN_IF_FAILED(starts->GetData(&data, &count));
    values.starts.assign(data, data + count);
    values.ends = values.starts;
    if (!ends) return S_OK;
    int32_t endCount = 0;
    RETURN_IF_FAILED(ends->GetData(&data, &endCount));
    if (endCount != count) return E_INVALIDARG;
    values.ends.assign(data, data + count);
    return S_OK;
}

// The search starts at index 1, so that the minus sign of a negative year is not taken for the
// separator. Without a dash, `year` keeps its former value.
void readYear(double time, int32_t& year) {
    const String text = TimeToString(time);
    const int32_t dash = text.Find(L'-', 1);
    if (dash > 0) year = int32_t(std::wcstol(text.Left(dash), nullptr, 10));
}

// A time belongs to the year if start <= time < next, so midnight on 1 January counts for the new
// year only.
struct YearDates { double start, next, target; };

// Caches dates: parsing them takes longer than everything else for a pixel, and the next pixel has the same years.
class YearCalendar {
public:
    // Must precede find. Another date empties the cache, because the stored targets depend on it.
    // The raw text is kept beside the dashed one so that an unchanged date is recognised without
    // converting it.
    void setTarget(const wchar_t* text) {
        if (monthAndDay == text) return;
        years.clear();
        monthAndDay = text;
        dashedDate = text;
        std::replace_if(dashedDate.begin(), dashedDate.end(), [](wchar_t c) { return c == L'/' || c == L'\\'; }, L'-');
    }
    HRESULT find(int32_t year, YearDates& dates) {
        if (std::count(dashedDate.begin(), dashedDate.end(), L'-') != 1) return E_INVALIDARG;  // month and day
        if (const auto entry = years.find(year); entry != years.end()) { dates = entry->second; return S_OK; }
        const auto parse = [](int64_t year, const std::wstring& day, double& date) {
            return StringToTime((std::to_wstring(year) + L"-" + day).c_str(), &date);
        };
        RETURN_IF_FAILED(parse(year, L"01-01", dates.start));
        RETURN_IF_FAILED(parse(int64_t(year) + 1, L"01-01", dates.next));
        RETURN_IF_FAILED(parse(year, dashedDate, dates.target));
        // A year gets here only after its three dates have been parsed, so failures are not
        // cached. The limit bounds the memory; emptying the cache costs no more than parsing
        // again.
        if (years.size() >= 10000) years.clear();
        years.emplace(year, dates);
        return S_OK;
    }

private:
    std::wstring monthAndDay, dashedDate;
    std::unordered_map<int32_t, YearDates> years;
};

bool isEmpty(const wchar_t* text) { return !text || !*text; }

}

HRESULT GetLandTrendrYearRange(IMultidimensionalInfo* info, int32_t& startYear, int32_t& endYear, std::vector<double>& sliceTimes,
                               const wchar_t* dimension) {
    if (!info || isEmpty(dimension)) return E_POINTER;
    return guarded([&] {
        SliceValues values;
        if (FAILED(readValues(info, dimension, values)) || values.starts.empty()) return E_INVALIDARG;
        sliceTimes.resize(values.starts.size());
        // A range stands for its middle: 100 to 110 gives 105. With a start before the year 100
        // the middle would say little, so the end alone is used.
        for (size_t i = 0; i < sliceTimes.size(); ++i)
            sliceTimes[i] = values.starts[i] >= earliestTime ? (values.starts[i] + values.ends[i]) / 2 : values.ends[i];
        readYear(sliceTimes.front(), startYear);
        readYear(sliceTimes.back(), endYear);
        // The years come from the first and the last slice, which relies on their order. A series
        // within a single year is refused.
        return startYear < endYear ? S_OK : E_INVALIDARG;
    });
}

HRESULT GetLandTrendrYearValues(IRaster* raster, IMultidimensionalInfo* info, const wchar_t* compositeDate, int32_t minCount,
                                std::vector<double>& sliceTimes, IDoubleArray** dimensionValues, const wchar_t* dimension) {
    RETURN_IF_FAILED(answer(nullptr, dimensionValues));
    if (!raster || !info || isEmpty(compositeDate) || isEmpty(dimension)) return E_POINTER;
    return guarded([&] {
        SliceValues values;
        if (FAILED(readValues(info, dimension, values))) return E_INVALIDARG;
        const int32_t count = int32_t(values.starts.size());
        if (count < minCount) return ChainError(RASTER_E_FEW_POINTS, IRasterFunction::iid, L"LandTrendrFunction");
        sliceTimes.resize(size_t(count));
        const auto info2 = query<IMultidimensionalInfo2>(info);
        ComPtr<IArray> slices;
        int32_t sliceCount = 0;
        if (!info2 || FAILED(info2->GetAllSlices(&slices)) || !slices || FAILED(slices->get_Count(&sliceCount))) return E_FAIL;
        const auto raster2 = query<IMultidimensionalRaster2>(raster);
        if (sliceCount != count || !raster2) return E_INVALIDARG;

        const ComPtr<IDoubleArray> newTimes = createObject<IDoubleArray>(CLSID_DoubleArray);  // the dataset's own list must keep its values
        if (!newTimes) return E_FAIL;
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            RETURN_IF_FAILED(slices->get_Element(i, &element));
            const auto slice = query<IMultidimensionalDefinition>(element);
            if (!slice) return E_FAIL;
            // Must come before the calls below, which ask the raster about the slice set here. The
            // definition set last is not reset afterwards.
            RETURN_IF_FAILED(raster2->putref_MultidimensionalDefinition(slice.get()));
            int32_t rasters = 0;
            RETURN_IF_FAILED(raster2->get_RasterCount(&rasters));
            if (rasters == 0) return E_UNEXPECTED;
            double value = 0, &time = sliceTimes[size_t(i)];
            // A single raster keeps its own date: for a range from 100 to 110, the new list gets
            // 100 and sliceTimes gets 105. Several rasters form a composite, and both lists get
            // the composite date in the year of the slice's middle.
            if (rasters == 1) {
                ComPtr<IMultidimensionalInfo> sliceInfo;
                SliceValues sliceValues;
                if (FAILED(raster2->get_MultidimensionalInfo(&sliceInfo)) || FAILED(readValues(sliceInfo.get(), dimension, sliceValues)))
                    return E_INVALIDARG;
                if (sliceValues.starts.size() != 1) return E_UNEXPECTED;
                value = sliceValues.starts[0];
                time = (value + sliceValues.ends[0]) / 2;
            } else {
                int32_t year = 0;
                readYear((values.starts[size_t(i)] + values.ends[size_t(i)]) / 2, year);
                RETURN_IF_FAILED(StringToTime((std::to_wstring(year) + L"-" + compositeDate).c_str(), &value));
                time = value;
            }
            RETURN_IF_FAILED(newTimes->Add(value));
        }
        return newTimes.copyTo(dimensionValues);
    });
}

HRESULT PopulateYearlyData(const Observations& observations, int32_t startYear, int32_t endYear, const std::vector<double>& sliceTimes,
                           const wchar_t* compositeDate, std::vector<std::vector<double>>& yearlyValues, std::vector<double>& yearlyTimes,
                           std::vector<int32_t>& yearSliceIndex) {
    if (observations.empty()) return E_FAIL;
    if (!compositeDate) return E_POINTER;
    yearlyValues.clear();
    yearlyTimes.clear();
    yearSliceIndex.clear();
    // One per thread, so it needs no lock and its dates last from one pixel to the next.
    thread_local YearCalendar calendar;
    calendar.setTarget(compositeDate);
    auto sample = observations.begin();
    size_t slice = 0;
    for (int64_t year = startYear; slice < sliceTimes.size() && sample != observations.end() && year <= endYear; ++year) {
        YearDates dates;
        RETURN_IF_FAILED(calendar.find(int32_t(year), dates));
        const double time = sliceTimes[slice];
        if (time < dates.start) return E_INVALIDARG;  // a second slice in one year
        // This year has no slice; the current slice waits for a later year.
        if (!(time < dates.next)) continue;
        while (sample != observations.end() && sample->first < dates.start) ++sample;  // skips observations of years without a slice
        // The observation nearest to the target date represents the year. Of two equally near, the
        // earlier wins: with a target of 180, times 170 and 190 give 170.
        auto best = observations.end();
        for (; sample != observations.end() && sample->first >= dates.start && sample->first < dates.next; ++sample)
            if (best == observations.end() || std::abs(sample->first - dates.target) < std::abs(best->first - dates.target)) best = sample;
        if (best != observations.end()) {
            yearlyValues.push_back(best->second);
            yearlyTimes.push_back(time);
            yearSliceIndex.push_back(int32_t(slice));
        }
        // The slice is used up even without an observation, but then leaves no entry. With slices
        // 0, 1 and 2 and nothing in the year of slice 1, yearSliceIndex becomes 0, 2.
        ++slice;
    }
    return S_OK;
}

HRESULT CalculateFittingRange(const std::vector<int32_t>& yearSliceIndex, const std::vector<int32_t>& vertices, int32_t start, int32_t end,
                              int32_t sliceCount, int32_t& firstSlice, int32_t& lastSlice) {
    const int64_t yearCount = int64_t(yearSliceIndex.size()), count = int64_t(vertices.size());
    if (yearCount < 2 || start < 0 || start >= count || end < 0 || end >= count) return E_FAIL;
    const int32_t first = vertices[size_t(start)], last = vertices[size_t(end)];
    // The last condition keeps the access to the year after `last` within yearSliceIndex.
    if (first < 0 || first >= last || last >= yearCount || (end + 1 < count && last + 1 >= yearCount)) return E_FAIL;
    firstSlice = start == 0 ? 0 : yearSliceIndex[size_t(first)];
    // With yearSliceIndex 0, 1, 4, 5, a segment that ends at year 1, with more vertices after it,
    // ends at slice 4 - 1 = 3. The next segment starts at slice 1, so neighbours overlap. The
    // outermost segments reach slice 0 and sliceCount - 1, even if those slices have no
    // observation.
    lastSlice = end + 1 == count ? sliceCount - 1 : yearSliceIndex[size_t(last) + 1] - 1;
    return S_OK;
}
}

}
