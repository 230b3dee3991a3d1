/*
 * Sets up a Sentinel-1 calibrator, selects between calibration and noise removal, and turns image
 * rows into times. PutRaster takes the product; Calibrate then passes functions that read, check
 * and apply a band's tables to CalibratePlanes. PutTimes stores the image's start and stop in
 * those tables, ReadTimes gets them back for the kernels, and WeightOfRow places a row between two
 * vectors. Invalid times travel as NaN until one of these steps deals with them.
 */
#include "sar/calibration/Sentinel1Tables.h"
#include "util/TimeValues.h"

inline namespace tessarin {

using namespace records;

Sentinel1Calibrator::Sentinel1Calibrator(ComPtr<IRaster> raster) { Sentinel1Calibrator::PutRaster(std::move(raster)); }
// The type is stored after PutRaster has run, so the version check there does not see it;
// ReadCalibrationMetadata catches old products later.
Sentinel1Calibrator::Sentinel1Calibrator(ComPtr<IRaster> raster, CalibrationType type) : Sentinel1Calibrator(std::move(raster)) {
    m_calibrationType = type;
}

HRESULT Sentinel1Calibrator::PutRaster(ComPtr<IRaster> raster) {
    return guarded([&]() -> HRESULT {
        // Compares with S_OK instead of using FAILED, so that S_FALSE also ends the call before
        // the support data are used.
        if (const HRESULT status = TakeRaster(raster); status != S_OK) return status;
        return m_calibrationType == CalibrateByTable && IsTooOld() ? RASTER_E_OLD_PRODUCT : TakeUnit();
    });
}

HRESULT Sentinel1Calibrator::Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, CalibrationType type) {
    PutCalibrationType(type);
    return Calibrate(topLeft, raster, input, output);
}

HRESULT Sentinel1Calibrator::Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output) {
    const bool isNoise = m_calibrationType == RemoveThermalNoise;
    // The functions capture locals by reference, so the pass must not outlive this call. Only
    // calibration tables are checked: their column step must be positive because the kernel
    // divides by it.
    const Pass pass{
        [&](const BString& band, IPropertySet** tables) {
            return isNoise ? ReadThermalNoiseMetadata(band, tables) : ReadCalibrationMetadata(band, tables);
        },
        [&](IPropertySet* tables) { return isNoise || longOf(tables, L"CalibrationPixelDiff").value_or(0) > 0 ? S_OK : E_FAIL; },
        [&](const PixelRows& pixels, IPnt* corner, IPropertySet* tables) {
            return isNoise ? Sentinel1NoiseKernel(pixels, corner, tables) : Sentinel1CalibrateKernel(pixels, corner, tables);
        }};
    return guarded([&] { return CalibratePlanes(topLeft, raster, input, output, pass); });
}

// A version that is missing or not stored as text does not count as too old.
bool Sentinel1Calibrator::IsTooOld() const {
    const auto version = textOf(m_supportData.get(), L"SAR_Product_Version");
    return version && ToDouble(*version) < 2.34;
}

// SLC products have vectors for each swath, so their key is like "IW1-slc-VV"; others use the band
// alone. An SLC product without a swath throws, which ends in the guarded call of Calibrate.
String Sentinel1Calibrator::TableKey(const BString& band) const {
    const auto properties = query<IRasterKeyProperties>(m_raster);
    const auto type = textOf(properties.get(), L"Product Type");
    if (!type || type->CompareNoCase(L"SLC") != 0) return String(band);
    const auto swath = textOf(properties.get(), L"Swath");
    if (!swath) throw ComError(E_FAIL);
    return String().Format(L"%s-%s-%s", *swath, *type, band);
}

// Rows are looked up by band, times by the vectors' key. A missing row count is left out, and
// ReadTimes then uses the raster's height; a missing time is stored as NaN, which makes ReadTimes
// fail.
void Sentinel1Calibrator::PutTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, const BString& band,
                                   const String& key) {
    const auto rows = textOf(m_supportData.get(), L"SAR_Product_Rows:" + String(band));
    if (rows) put(tables, L"SAR_Product_Rows", Variant(rows->AsLong()));
    for (const wchar_t* name : {startName, stopName}) {
        const auto text = textOf(m_supportData.get(), String(name) + L":" + key);
        put(tables, name, Variant(text ? TimeOf(BString(*text)) : NAN));
    }
}

HRESULT Sentinel1Calibrator::ReadTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, ImageTimes& times) const {
    GetPropertyAsDouble(tables, startName, &times.start);
    GetPropertyAsDouble(tables, stopName, &times.stop);
    times.rows = longOf(tables, L"SAR_Product_Rows").value_or(0);
    if (times.rows < 1) times.rows = m_height;
    return std::isnan(times.start) || std::isnan(times.stop) ? E_FAIL : S_OK;
}

double Sentinel1Calibrator::TimeOf(const BString& text) {
    double time = NAN;
    return SUCCEEDED(GetTimePoint(text, &time)) ? time : NAN;
}

// Ignores the status of both steps: if a vector's time is NaN, muY stays 0 and the first vector
// alone counts. With 11 rows over ten days, row 2 between vectors at days 0 and 4 gives 0.5.
double Sentinel1Calibrator::WeightOfRow(const ImageTimes& times, int64_t row, double firstTime, double secondTime) {
    double time = 0, muY = 0;
    GetAzTime(times.start, times.stop, times.rows, row, &time);
    GetMuY(time, firstTime, secondTime, &muY);
    return muY;
}

HRESULT Sentinel1Calibrator::GetTimePoint(const BString& text, double* time) { return StringToTime(text, time); }

HRESULT Sentinel1Calibrator::GetTimeDiff(double a, double b, double* difference) {
    *difference = a - b;
    return S_OK;
}

// The first row is at start and the last at stop, so there are rowCount - 1 intervals; a single
// row has none and would divide by zero.
HRESULT Sentinel1Calibrator::GetAzTime(double start, double stop, int32_t rowCount, int64_t row, double* time) {
    double duration = 0;
    RETURN_IF_FAILED(GetTimeDiff(stop, start, &duration));
    *time = rowCount == 1 ? start : start + duration / (rowCount - 1.0) * double(row);
    return S_OK;
}

// The weight is not limited to 0..1, so rows outside the two times are extrapolated. On NaN it
// returns before touching `muY`, and WeightOfRow relies on that.
HRESULT Sentinel1Calibrator::GetMuY(double time, double firstTime, double secondTime, double* muY) {
    double elapsedTime = 0, interval = 0;
    if (std::isnan(firstTime) || std::isnan(secondTime)) return E_INVALIDARG;
    RETURN_IF_FAILED(GetTimeDiff(time, firstTime, &elapsedTime));
    RETURN_IF_FAILED(GetTimeDiff(secondTime, firstTime, &interval));
    *muY = elapsedTime / interval;
    return S_OK;
}

// Converts to double before subtracting, so that distant positions cannot overflow. x0 and x1 must
// differ; an x outside them is extrapolated.
double Sentinel1Calibrator::interpol(int32_t x0, int32_t x1, double y0, double y1, int32_t x) {
    return (double(x) - x0) / (double(x1) - x0) * (y1 - y0) + y0;
}

}
