/*
 * Reads where each burst of a radar image starts in time and converts between azimuth times, lines
 * of the file and lines of a grid that is regular in time. Initialize runs read, which replaces
 * the whole state and then fills it property by property and burst by burst. The queries work from
 * the start times, the line interval and the lines per burst. They ask has() first, which also
 * guarantees that the interval and lines per burst they divide by are positive.
 */
#include "sar/foundation/S1Bursts.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <locale>
#include <sstream>
#include "sar/foundation/MJD.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/supportdata/SupportData.h"

inline namespace tessarin {

namespace RadarUtil {

namespace {

// The caller's number keeps its earlier value when the property cannot be read.
HRESULT readProperty(IRadarSupportData* data, const wchar_t* name, HRESULT (*convert)(const Variant&, double*), double& number) {
    Variant value;
    RETURN_IF_FAILED(data->GetProperty(BString(name), &value));
    return convert(value, &number);
}

// Reads whole numbers separated by blanks and stops at the first text that is not one, so "-1 -1
// 20" gives three samples. A value that is not text, or has no number at its start, adds no entry
// and is not an error.
HRESULT readSamples(IJSONObject* burst, const wchar_t* name, std::vector<std::vector<int32_t>>& samples) {
    Variant value;
    RETURN_IF_FAILED(burst->GetValue(BString(name), &value, nullptr));
    if (!value.IsText()) return S_OK;
    std::istringstream text(value.Text().ToUtf8());
    // The global locale could otherwise change how digits are grouped and read.
    text.imbue(std::locale::classic());
    std::vector<int32_t> numbers{std::istream_iterator<int32_t>(text), {}};
    if (!numbers.empty()) samples.push_back(std::move(numbers));
    return S_OK;
}

}

HRESULT VariantToTime(const Variant& value, double* seconds) {
    if (!seconds) return E_POINTER;
    return guarded([&]() -> HRESULT {
        double days = 0;
        if (value.IsNumeric()) {
            days = double(value);
        } else if (value.vt == VT_BSTR && value.bstrVal) {
            const auto text = value.Text().ToUtf8();
            const auto end = text.data() + text.size();
            const auto parseResult = std::from_chars(text.data(), end, days);
            // The number must use up the whole text. A date that starts with a year would
            // otherwise be taken for that many days.
            const auto isNumber = parseResult.ec == std::errc() && parseResult.ptr == end;
            if (!text.empty() && !isNumber && !SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(text.c_str(), days)) return E_FAIL;
        } else {
            return E_FAIL;
        }
        // from_chars accepts "inf" and "nan", which would spoil every line computed from the time.
        // A valid 59000.5 days becomes 5097643200 seconds.
        if (!std::isfinite(days)) return E_FAIL;
        *seconds = days * 86400;
        return S_OK;
    });
}

HRESULT VariantToValue(const Variant& value, double* number) {
    if (!number) return E_POINTER;
    return guarded([&]() -> HRESULT {
        if (value.IsNumeric()) *number = double(value);
        else if (value.vt == VT_BSTR && value.bstrVal) *number = StringToValue(value.bstrVal);
        else return E_FAIL;
        return S_OK;
    });
}

S1Bursts::S1Bursts(IUnknown* dataset) {
    if (dataset) Initialize(dataset);
}

HRESULT S1Bursts::Initialize(IUnknown* dataset) {
    return guarded([&] { return read(dataset); });
}

// Assigning a fresh object drops the results of an earlier read, which matters because the vectors
// below are only appended to. A null dataset keeps that constructor from calling Initialize again.
HRESULT S1Bursts::read(IUnknown* dataset) {
    *this = S1Bursts(nullptr);
    ComPtr<IRadarSupportData> data;
    if (FAILED(FindSupportData(dataset, &data)) || !data) return E_INVALIDARG;
    double rows = 0;
    RETURN_IF_FAILED(readProperty(data.get(), L"SAR_Product_Burst_Rows", VariantToValue, rows));
    linesPerBurst = saturated<int32_t>(rows);
    RETURN_IF_FAILED(readProperty(data.get(), L"SAR_Product_FirstLineUtcTime", VariantToTime, firstLineTime));
    RETURN_IF_FAILED(readProperty(data.get(), L"SAR_Product_LastLineUtcTime", VariantToTime, lastLineTime));
    RETURN_IF_FAILED(readProperty(data.get(), L"SAR_Product_AzimuthTimeInterval", VariantToValue, interval));

    Variant list;
    RETURN_IF_FAILED(data->GetProperty(L"SAR_Product_Bursts"_bstr, &list));
    const auto bursts = query<IJSONArray>(list.Object());
    if (!bursts) return E_FAIL;
    RETURN_IF_FAILED(bursts->get_Count(&burstCount));
    // If a burst cannot be read, starts stays shorter than burstCount. has() therefore goes by the
    // size of starts.
    for (int32_t i = 0; i < burstCount; ++i) {
        ComPtr<IJSONObject> burst;
        RETURN_IF_FAILED(bursts->GetObject(i, &burst, nullptr));
        if (!burst) return E_FAIL;
        Variant start;
        double time = 0;
        RETURN_IF_FAILED(burst->GetValue(L"azimuthTime"_bstr, &start, nullptr));
        RETURN_IF_FAILED(VariantToTime(start, &time));
        starts.push_back(time);
        RETURN_IF_FAILED(readSamples(burst.get(), L"firstValidSample", firstValidSamples));
        RETURN_IF_FAILED(readSamples(burst.get(), L"lastValidSample", lastValidSamples));
    }
    return S_OK;
}

HRESULT S1Bursts::Lines(double time, int32_t& burst, std::vector<double>& lines) const {
    if (!has(0)) return E_FAIL;
    int32_t firstBurst = 0;
    if (FAILED(FindBurst(0, time, firstBurst))) return S_FALSE;
    for (auto i = firstBurst; i <= firstBurst + 1; ++i)
        if (double line; has(i) && Line(time, i, line) == S_OK) lines.push_back(line);
    burst = firstBurst;
    return S_OK;
}

// For an existing burst the line is written even with S_FALSE, and then lies outside the lines of
// that burst.
HRESULT S1Bursts::Line(double time, int32_t burst, double& line) const {
    if (!has(burst)) return E_FAIL;
    const auto burstLine = lineInBurst(time, burst);
    line = burstLine + double(burst) * linesPerBurst;
    return burstLine >= 0 && burstLine < linesPerBurst ? S_OK : S_FALSE;
}

// Rounds to the nearest line with halves going up, also below zero: -2.5 gives -2. This keeps the
// spacing even across the reference line. Without a positive interval the result is 0.
int32_t S1Bursts::Line(double time, double referenceTime) const {
    return interval > 0 ? saturated<int32_t>(std::floor((time - referenceTime) / interval + 0.5)) : 0;
}

int32_t S1Bursts::ComputeOverlappingLines(int32_t burst) const {
    if (!has(burst) || starts.size() < 2) return 0;
    const auto first = std::min(burst, int32_t(starts.size()) - 2);
    return Line(starts[first]) + linesPerBurst - Line(starts[first + 1]);
}

// Starting one past a burst already found gives the second burst of an overlap. If the search runs
// out, burst is set to burstCount; if the arguments are refused, it is left alone.
HRESULT S1Bursts::FindBurst(int32_t firstBurst, double time, int32_t& burst) const {
    if (firstBurst < 0 || !has(0)) return E_FAIL;
    for (burst = firstBurst; has(burst); ++burst)
        if (const auto line = lineInBurst(time, burst); line >= 0 && line < linesPerBurst) return S_OK;
    burst = burstCount;
    return E_FAIL;
}

HRESULT S1Bursts::BurstTime(int32_t burst, double& time) const {
    if (!has(burst)) return E_FAIL;
    // The end lies one interval after the last line. A burst from 0 s to 5 s whose successor
    // starts at 4 s hands over at 4.5 s.
    const auto end = starts[burst] + linesPerBurst * interval;
    time = has(burst + 1) ? (end + starts[burst + 1]) / 2 : end;
    return S_OK;
}

HRESULT S1Bursts::Transform(IPointCollection* points) const {
    if (!points) return E_INVALIDARG;
    if (!has(0)) return E_FAIL;
    return guarded([&]() -> HRESULT {
        int32_t count = 0;
        RETURN_IF_FAILED(points->get_PointCount(&count));
        std::vector<WKSPoint> coordinates(count);
        RETURN_IF_FAILED(points->QueryPoints(0, count, coordinates.data()));
        for (auto& point : coordinates) {
            const auto line = saturated<int32_t>(-point.y);
            // Points above or below the image are extrapolated from the first or last burst.
            const auto burst = std::clamp(line / linesPerBurst, 0, int32_t(starts.size()) - 1);
            const auto burstLine = line - double(burst) * linesPerBurst;
            point.y = -((starts[burst] + burstLine * interval - firstLineTime) / interval);
        }
        return points->SetPoints(count, coordinates.data());
    });
}

}

}
