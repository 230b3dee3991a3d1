/*
 * Calibrates blocks with gains or noise levels that the support data holds as sampled JSON lists.
 * Calibrate hands three functions to the base class: one reads the record of a band and expands it
 * to a table per column, one checks that the table exists, and one applies it to the pixels. The
 * base class calls them in this order and caches what the first one returns. Noise tables may also
 * need the gains, so reading them can read the calibration record as well.
 */
#include "sar/calibration/RCMCalibrator.h"
#include <cmath>
#include "sar/calibration/PixelRows.h"
#include "sar/calibration/RecordAccess.h"

inline namespace tessarin {

using namespace records;

namespace {

// Indexed by the radiometric type, so the order must stay 0 beta, 1 sigma, 2 gamma.
constexpr const wchar_t* radiometricNames[] = {L"Beta", L"Sigma", L"Gamma"};

// Sampled values of a record, first to last. A negative step runs from the right edge of the image to the left.
struct Samples {
    std::vector<double> values;
    int32_t first = -1, step = 0, count = 0;

    Samples(IJSONObject* record, const wchar_t* firstName, const String& text) {
        record->GetLong(BString(firstName), &first, nullptr);
        record->GetLong(L"stepSize"_bstr, &step, nullptr);
        record->GetLong(L"numberOfValues"_bstr, &count, nullptr);
        for (const String& item : DelimitedList(text, L' ')) values.push_back(ToDouble(item));
    }

    // One value per column. Limits the number of columns, however many the record declares.
    std::vector<double> Expand(int32_t width) const {
        // A record may declare 2147483647 samples with as large a step. The limit keeps the table
        // at the image width or 65536 entries, whichever is greater.
        const size_t limit = size_t(std::max(width, 65536));
        const bool isBackward = step <= 0;
        // With step -1 the number of samples follows from the first column, and the declared count
        // is ignored: first column 3 means 4 samples. The 64-bit sum is needed because the first
        // column may be 2147483647.
        const int64_t sampleCount = step == -1 ? int64_t(first) + 1 : count, spacing = std::max<int64_t>(1, std::abs(int64_t(step)));
        // Samples that are declared but not listed count as 0.
        const auto valueAt = [&](int64_t i) { return i >= 0 && i < int64_t(values.size()) ? values[size_t(i)] : 0.0; };
        std::vector<double> table;
        for (int64_t i = 0; i < sampleCount && table.size() < limit; ++i) {
            // Columns are filled from left to right, so a backward record is read from its last
            // sample. Values 4 8 16 with step -4 give 16 14 12 10, 8 7 6 5, 4 4 4 4.
            const int64_t sample = isBackward ? sampleCount - 1 - i : i;
            // The last sample to be spread is its own neighbour. Its increment is 0, and its value
            // is repeated.
            const int64_t next = isBackward ? std::max<int64_t>(sample - 1, 0) : std::min(sample + 1, sampleCount - 1);
            double value = valueAt(sample);
            const double increment = (valueAt(next) - value) / double(spacing);
            for (int64_t k = 0; k < spacing && table.size() < limit; ++k, value += increment) table.push_back(value);
        }
        return table;
    }
};

void putTable(IPropertySet* tables, const wchar_t* name, const std::vector<double>& values) {
    const auto array = make<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) check(array->Add(value));
    put(tables, name, Variant(array));
}

// The table entries for the columns of a block; 1 where the table has none.
std::vector<double> columnsOf(IPropertySet* tables, const wchar_t* name, IPnt* topLeft, int32_t columns) {
    const Doubles table(tables, name);
    std::vector<double> values(static_cast<size_t>(columns));
    double left = 0;
    topLeft->get_X(&left);
    // `left` is a column of the calibrator's raster, so a block that starts at column 2 takes its
    // first value from entry 2.
    for (int32_t column = 0; column < columns; ++column) values[size_t(column)] = table.at(truncated<int32_t>(column + left), 1);
    return values;
}

PIXEL_LOOP void divide(double* powers, const double* gains, size_t count, double offset) {
    for (size_t i = 0; i < count; ++i) {
        // The offset is added to the power before the division: amplitude 5 with offset 1 and gain
        // 8 gives 26 / 8 = 3.25. A result of exactly 0 is kept.
        const double result = (powers[i] + offset) / gains[i];
        powers[i] = result < 0 ? minPower : result;
    }
}

PIXEL_LOOP void subtract(double* powers, const double* levels, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const double result = powers[i] - levels[i];
        powers[i] = result < 0 ? minPower : result;
    }
}

}

// Virtual calls in a constructor do not reach overrides in derived classes. The qualified name
// makes that visible.
RCMCalibrator::RCMCalibrator(ComPtr<IRaster> raster) { RCMCalibrator::PutRaster(std::move(raster)); }
RCMCalibrator::RCMCalibrator(ComPtr<IRaster> raster, CalibrationType type) : RCMCalibrator(std::move(raster)) { m_calibrationType = type; }

HRESULT RCMCalibrator::PutRaster(ComPtr<IRaster> raster) {
    return guarded([&] {
        const HRESULT status = TakeRaster(raster);
        // TakeUnit depends on the pixel type that TakeRaster has stored, and is skipped for a null
        // raster, whose S_FALSE is passed on.
        return status == S_OK ? TakeUnit() : status;
    });
}

HRESULT RCMCalibrator::Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, CalibrationType type) {
    PutCalibrationType(type);
    return Calibrate(topLeft, raster, input, output);
}

HRESULT RCMCalibrator::Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output) {
    const bool isNoise = m_calibrationType == RemoveThermalNoise;
    // A record without the list still yields tables, just without the array. The second function
    // then reports E_FAIL for that band, and the other bands are still calibrated.
    const Pass pass{
        [&](const BString& band, IPropertySet** tables) {
            return isNoise ? ReadThermalNoiseMetadata(band, tables) : ReadCalibrationMetadata(band, tables);
        },
        [&](IPropertySet* tables) { return Doubles(tables, isNoise ? L"noiseLevelValues" : L"gains") ? S_OK : E_FAIL; },
        [&](const PixelRows& pixels, IPnt* corner, IPropertySet* tables) {
            return isNoise ? RCMNoiseKernel(pixels, corner, tables) : RCMCalibrateKernel(pixels, corner, tables);
        }};
    return guarded([&] { return CalibratePlanes(topLeft, raster, input, output, pass); });
}

ComPtr<IJSONObject> RCMCalibrator::FindRecord(const wchar_t* prefix, const wchar_t* suffix, const BString& band) const {
    // Builds keys such as SAR_Calibration_Sigma_CalibrationVectors:HH. RadiometricName may be
    // null, so callers have to check the type first.
    return objectOf<IJSONObject>(m_supportData.get(), String(prefix) + RadiometricName(radiometricNames) + suffix + L":" + band);
}

HRESULT RCMCalibrator::ReadCalibrationMetadata(const BString& band, IPropertySet** result) {
    if (!RadiometricName(radiometricNames)) return E_INVALIDARG;
    const auto record = FindRecord(L"SAR_Calibration_", L"_CalibrationVectors", band);
    if (!record) return E_FAIL;
    const auto tables = make<IPropertySet>(CLSID_PropertySet);
    double offset = 0;
    VARIANT_BOOL hasOffset = VARIANT_FALSE;
    record->GetDouble(L"offset"_bstr, &offset, &hasOffset);
    if (hasOffset) put(tables.get(), L"offset", Variant(offset));
    if (const auto gains = memberOf(record.get(), L"gains")) {
        auto table = Samples(record.get(), L"pixelFirstLutValue", *gains).Expand(m_width);
        // With gain 2, the pixel 3 + 4i gives 25 / 4 = 6.25.
        if (IsComplex()) for (double& gain : table) gain *= gain;  // they apply to I and Q, not to the power
        putTable(tables.get(), L"gains", table);
    }
    return tables.copyTo(result);
}

HRESULT RCMCalibrator::ReadThermalNoiseMetadata(const BString& band, IPropertySet** result) {
    if (!RadiometricName(radiometricNames)) return E_INVALIDARG;
    const auto record = FindRecord(L"SAR_Noise_", L"_NoiseVectors", band);
    if (!record) return E_FAIL;
    const auto tables = make<IPropertySet>(CLSID_PropertySet);
    if (const auto levels = memberOf(record.get(), L"noiseLevelValues")) {
        Samples samples(record.get(), L"pixelFirstNoiseValue", *levels);
        // Converted before Expand, so that interpolation is between powers and not between
        // decibels: 0 and 10 with step 2 become 1, 5.5, 10, 10.
        for (double& level : samples.values) level = std::pow(10, level / 10);  // from decibels
        auto table = samples.Expand(m_width);
        // The levels apply to calibrated pixels. For those of the file they are multiplied by the gain.
        ComPtr<IPropertySet> calibration;
        // The gains are already squared here for complex pixels, which suits levels that are
        // subtracted from powers. If the calibration record cannot be read, the levels stay
        // unscaled.
        if ((IsComplex() || m_unit == norvAmplitude) && SUCCEEDED(ReadCalibrationMetadata(band, &calibration))) {
            // Columns beyond the gains use 1 and keep their level.
            const Doubles gains(calibration.get(), L"gains");
            for (size_t column = 0; column < table.size(); ++column) table[column] *= gains.at(int64_t(column), 1);
        }
        putTable(tables.get(), L"noiseLevelValues", table);
    }
    return tables.copyTo(result);
}

HRESULT RCMCalibrator::RCMCalibrateKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables) {
    const auto gains = columnsOf(tables, L"gains", topLeft, pixels.columns);
    double offset = 0;
    // The offset stays 0 for complex pixels, and also if the record has none.
    if (!pixels.isComplex) GetPropertyAsDouble(tables, L"offset", &offset);
    for (int32_t row = 0; row < pixels.rows; ++row)
        pixels.Process(row, [&](int32_t column, size_t count, double* powers) { divide(powers, &gains[size_t(column)], count, offset); });
    return S_OK;
}

HRESULT RCMCalibrator::RCMNoiseKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables) {
    // The levels are looked up once per block and serve each row, as they vary by column only.
    const auto levels = columnsOf(tables, L"noiseLevelValues", topLeft, pixels.columns);
    for (int32_t row = 0; row < pixels.rows; ++row)
        pixels.Process(row, [&](int32_t column, size_t count, double* powers) { subtract(powers, &levels[size_t(column)], count); });
    return S_OK;
}

}
