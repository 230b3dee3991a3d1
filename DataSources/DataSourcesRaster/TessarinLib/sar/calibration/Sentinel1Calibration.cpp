// Backscatter computed with the calibration vectors of Sentinel-1 products.
#include "sar/calibration/Sentinel1Tables.h"

inline namespace tessarin {

using namespace records;

namespace {

// These names serve twice: with a colon and a key appended they address the support data, and
// alone they address the tables. PutTimes and ReadTimes must be given the same pair.
constexpr const wchar_t *startName = L"SAR_Calibration_StartTime", *stopName = L"SAR_Calibration_StopTime";

// Interpolates the gain itself and squares it afterwards, because the tables apply to amplitudes
// while the pixels are already powers. For gains of 4.5 and 12.5 and muY = 0.5 the gain is 8.5, so
// a power of 17 * 17 becomes 4.
PIXEL_LOOP void divide(double* powers, const double* above, const double* below, size_t count, double muY) {
    for (size_t i = 0; i < count; ++i) {
        const double gain = above[i] * (1 - muY) + below[i] * muY;
        powers[i] /= gain * gain;
    }
}

}

// Flattens the band's vectors into parallel lists, one entry per vector, and one list of gains in
// which the samples of a vector are adjacent. The kernel finds a gain at vector * samples +
// sample, so this order must not change.
HRESULT Sentinel1Calibrator::ReadCalibrationMetadata(const BString& band, IPropertySet** result) {
    // The radiometric type selects from this list: 1 is sigmaNought and 2 is gamma. A type outside
    // it has no name and is refused here.
    const wchar_t* member = RadiometricName({L"betaNought", L"sigmaNought", L"gamma"});
    if (!member) return E_INVALIDARG;
    // PutRaster makes this check only if the calibration type was set before the raster, so it is
    // repeated here.
    if (IsTooOld()) return RASTER_E_OLD_PRODUCT;
    const String key = TableKey(band);
    const auto vectors = objectOf<IJSONArray>(m_supportData.get(), L"SAR_Calibration_CalibrationVectors:" + key);
    if (!vectors) return E_FAIL;

    const auto times = make<IStringArray>(CLSID_StringArray);
    const auto lines = make<ILongArray>(CLSID_LongArray);
    const auto gains = make<IDoubleArray>(CLSID_DoubleArray);
    auto pixels = make<ILongArray>(CLSID_LongArray);  // the same for all vectors
    const int32_t count = countOf(vectors.get());
    for (int32_t i = 0; i < count; ++i) {
        const auto vector = recordAt(vectors.get(), i);
        const String time = memberOf(vector.get(), L"azimuthTime").value_or(L"");
        for (const String& item : DelimitedList(time, L' ')) check(times->Add(BString(item)));
        append(memberOf(vector.get(), L"line").value_or(L""), lines.get());
        append(memberOf(vector.get(), member).value_or(L""), gains.get());
        if (const auto columns = memberOf(vector.get(), L"pixel")) {
            // A new list replaces the former one; appending would give count * columns positions
            // and break the comparison with the number of gains.
            pixels = make<ILongArray>(CLSID_LongArray);
            append(*columns, pixels.get());
        }
    }
    // Only totals are compared: 3 vectors with 4 columns need 3 times, 3 lines and 12 gains. The
    // product is formed in 64 bits so that it cannot overflow.
    int32_t timeCount = 0, lineCount = 0, pixelCount = 0, gainCount = 0, firstPixel = 0, secondPixel = 0;
    times->get_Count(&timeCount);
    lines->get_Count(&lineCount);
    pixels->get_Count(&pixelCount);
    gains->get_Count(&gainCount);
    // If a member is missing somewhere, the lists cannot be matched.
    if (timeCount != count || lineCount != count || gainCount != int64_t(count) * pixelCount) return E_FAIL;
    pixels->get_Element(0, &firstPixel);
    pixels->get_Element(1, &secondPixel);

    const auto tables = make<IPropertySet>(CLSID_PropertySet);
    PutTimes(tables.get(), startName, stopName, band, key);
    put(tables.get(), L"nVectors", Variant(count));
    if (count > 0) put(tables.get(), L"nCalibPixels", Variant(pixelCount));
    put(tables.get(), L"CalibrationAzimuthList", Variant(times));
    put(tables.get(), L"CalibrationLineInfo", Variant(lines));
    put(tables.get(), L"CalibrationPixelValues", Variant(pixels));
    put(tables.get(), L"CalibrationLut", Variant(gains));
    // The first two columns alone determine the step, so the kernel's search by division expects
    // evenly spaced columns. Columns such as "0 0" give a step of 0, which the table check in
    // Calibrate refuses. Subtracting as double avoids integer overflow.
    put(tables.get(), L"CalibrationPixelDiff", Variant(truncated<int32_t>(double(secondPixel) - firstPixel)));
    return tables.copyTo(result);
}

HRESULT Sentinel1Calibrator::GetCalibrationVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index) {
    if (lines.size() >= 2) *index = std::max(positionBefore(lines, row), 0);
    return S_OK;
}

HRESULT Sentinel1Calibrator::GetCurrentCalibrationPixel(int32_t column, int32_t step, int32_t* index) {
    *index = step > 0 ? column / step : 0;
    return S_OK;
}

// Locates the block's columns in the table once, then goes down the rows, keeping the
// column-interpolated gains of the two surrounding vectors and blending them by time.
HRESULT Sentinel1Calibrator::Sentinel1CalibrateKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables) {
    ImageTimes times;
    RETURN_IF_FAILED(ReadTimes(tables, startName, stopName, times));
    const auto vectorTimes = objectOf<IStringArray>(tables, L"CalibrationAzimuthList");
    const Longs lines(tables, L"CalibrationLineInfo"), positions(tables, L"CalibrationPixelValues");
    const Doubles table(tables, L"CalibrationLut");
    const int32_t step = longOf(tables, L"CalibrationPixelDiff").value_or(0), samples = int32_t(positions.size());
    double left = 0, top = 0;
    topLeft->QueryCoords(&left, &top);

    struct TablePosition { int32_t sample; double muX; };  // position of a column in the table
    std::vector<TablePosition> tablePositions(static_cast<size_t>(pixels.columns));
    for (int32_t column = 0; column < pixels.columns; ++column) {
        const double x = column + left;
        int32_t sample = 0;
        GetCurrentCalibrationPixel(truncated<int32_t>(x), step, &sample);
        // The upper limit keeps sample + 1 inside the table, and the lower one must come last
        // because samples - 2 can be negative. Column 160 with samples at 0, 40, 80 and 120 gets
        // sample 2 and muX = 2, an extrapolation.
        sample = std::max(std::min(sample, samples - 2), 0);
        const double leftPixel = positions.at(sample), rightPixel = positions.at(sample + 1);
        tablePositions[size_t(column)] = {sample, (x - leftPixel) / (rightPixel - leftPixel)};
    }

    std::vector<double> gainsAbove(tablePositions.size()), gainsBelow(tablePositions.size());  // the two vectors around a row
    double timeAbove = NAN, timeBelow = NAN;
    // Fills the gains of one vector for all columns of the block and returns the vector's time,
    // NaN if it cannot be read.
    const auto interpolateGains = [&](int64_t vector, std::vector<double>& gains) {
        for (size_t i = 0; i < tablePositions.size(); ++i) {
            const int64_t index = vector * samples + tablePositions[i].sample;
            gains[i] = (1 - tablePositions[i].muX) * table.at(index) + tablePositions[i].muX * table.at(index + 1);
        }
        BString text;
        vectorTimes->get_Element(int32_t(vector), &text);
        return TimeOf(text);
    };
    // No vector has index -1, so the first row always fills both lists.
    int32_t currentVector = -1;
    for (int32_t row = 0; row < pixels.rows; ++row) {
        const int64_t line = int64_t(truncated<int32_t>(top)) + row;
        int32_t vector = 0;
        GetCalibrationVectorIndex(lines, line, &vector);
        if (vector != std::exchange(currentVector, vector)) {
            timeAbove = interpolateGains(vector, gainsAbove);
            // With a single vector this index is past the end: the gains read as 0 and the time is
            // NaN. WeightOfRow then returns 0, and only the gains above count.
            timeBelow = interpolateGains(vector + 1, gainsBelow);
        }
        const double muY = WeightOfRow(times, line, timeAbove, timeBelow);
        // The column counts from the block's left edge, as the gain lists do, so both lists are
        // entered at the same place as the powers.
        pixels.Process(row, [&](int32_t column, size_t count, double* powers) {
            divide(powers, &gainsAbove[size_t(column)], &gainsBelow[size_t(column)], count, muY);
        });
    }
    return S_OK;
}

}
