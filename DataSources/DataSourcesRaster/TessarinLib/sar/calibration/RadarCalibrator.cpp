/*
 * Holds what the calibrators share: the state taken from a raster, the caches of tables, and the
 * loop over the planes of a block. A derived class calls TakeRaster and then TakeUnit, and later
 * passes its own steps to CalibratePlanes. That method checks the whole block, converts its corner
 * to the calibrator's raster, and for each band finds the tables, copies the mask and computes the
 * pixels.
 */
#include "sar/calibration/RadarCalibrator.h"
#include "pixelops/pixelTypes.h"
#include "sar/calibration/PixelRows.h"
#include "sar/calibration/RecordAccess.h"
#include "sar/supportdata/SupportData.h"
#include "util/Units.h"

inline namespace tessarin {

RadarCalibrator::RadarCalibrator() { DropTables(); }

HRESULT RadarCalibrator::PutCalibrationType(CalibrationType type) {
    m_calibrationType = type;
    return S_OK;
}

HRESULT RadarCalibrator::PutRadiometricCalibType(int32_t type) {
    // The tables are stored by band name alone, so those of another coefficient have to be
    // dropped. Setting the same type again keeps them.
    if (type != std::exchange(m_radiometricType, type)) RETURN_IF_FAILED(DropTables());
    return m_raster ? S_OK : E_POINTER;
}

// Creates new tables, since copies of this object may use the old ones.
HRESULT RadarCalibrator::DropTables() {
    m_calibrationTables = createObject<IPropertySet>(CLSID_PropertySet);
    m_noiseTables = createObject<IPropertySet>(CLSID_PropertySet);
    return m_calibrationTables && m_noiseTables ? S_OK : E_OUTOFMEMORY;
}

HRESULT RadarCalibrator::TakeRaster(const ComPtr<IRaster>& raster) {
    m_raster = raster;
    RETURN_IF_FAILED(DropTables());
    if (!raster) return S_FALSE;
    // Reset before the steps that can fail, so that after a failure the support data of an earlier
    // raster is not used with the new one.
    m_supportData.reset();
    const auto properties = query<IRasterProps>(raster);
    ComPtr<IEnvelope> extent;
    if (!properties) return E_FAIL;
    RETURN_IF_FAILED(properties->get_PixelType(&m_sourceType));
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryCoords(&m_extent.xmin, &m_extent.ymin, &m_extent.xmax, &m_extent.ymax));
    RETURN_IF_FAILED(properties->get_Width(&m_width));
    RETURN_IF_FAILED(properties->get_Height(&m_height));
    return SUCCEEDED(RadarUtil::FindSupportData(raster.get(), &m_supportData)) && m_supportData ? S_OK : E_FAIL;
}

HRESULT RadarCalibrator::TakeUnit() {
    if (IsComplex()) return S_OK;
    const auto text = records::textOf(query<IRasterKeyProperties>(m_raster).get(), L"Unit");
    // Without a Unit key the current unit is kept, which is amplitude at first.
    const int32_t unit = text ? RasterUtil::StringToNorvUnits(*text) : m_unit;
    if (unit != norvAmplitude && unit != norvIntensity) { m_supportData.reset(); return E_FAIL; }  // so that Calibrate fails as well
    m_unit = unit;
    return S_OK;
}

HRESULT RadarCalibrator::AdjustTLC(IPnt* topLeft, IRaster* raster, IPixelBlock*, IPnt** adjustedCorner) {
    RETURN_IF_FAILED(answer(nullptr, adjustedCorner));
    const auto properties = query<IRasterProps>(raster);
    if (!topLeft || !properties) return E_INVALIDARG;
    ComPtr<IPnt> cell, point;
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    double column = 0, row = 0, width = 0, height = 0;
    RETURN_IF_FAILED(topLeft->QueryCoords(&column, &row));
    RETURN_IF_FAILED(properties->MeanCellSize(&cell));
    RETURN_IF_FAILED(cell->QueryCoords(&width, &height));
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryCoords(&box.xmin, &box.ymin, &box.xmax, &box.ymax));
    // Rows count downwards from the top edge while y grows upwards, hence ymax minus the row. For
    // cells of 10, a view starting at x = 50 and column 3, x is 80. That is column 8 of a raster
    // starting at 0.
    const double x = box.xmin + column * width, y = box.ymax - row * height;
    // Adding 0.5 before truncation gives the nearest column, so 7.9999 from rounding errors still
    // becomes 8.
    const int32_t sourceColumn = truncated<int32_t>((x - m_extent.xmin) / width + 0.5);
    const int32_t sourceRow = truncated<int32_t>((m_extent.ymax - y) / height + 0.5);
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, point));
    RETURN_IF_FAILED(point->PutCoords(sourceColumn, sourceRow));
    return point.copyTo(adjustedCorner);
}

const wchar_t* RadarCalibrator::RadiometricName(const wchar_t* const (&names)[3]) const {
    return m_radiometricType >= 0 && m_radiometricType < 3 ? names[m_radiometricType] : nullptr;
}

HRESULT RadarCalibrator::FindTables(const BString& band, const Pass& pass, ComPtr<IPropertySet>& tables) {
    const auto& cache = m_calibrationType == CalibrateByTable ? m_calibrationTables : m_noiseTables;
    if (!cache) return E_OUTOFMEMORY;
    tables = records::objectOf<IPropertySet>(cache.get(), band);
    if (tables) return S_OK;
    // A failed read stores nothing, so the next block tries again.
    RETURN_IF_FAILED(pass.read(band, &tables));
    return cache->SetProperty(band, Variant(tables));
}

HRESULT RadarCalibrator::CalibratePlanes(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, const Pass& pass) {
    if (!m_raster) return E_POINTER;
    const auto bands = query<IRasterBandCollection>(raster);
    if (!topLeft || !bands || !input || !output) return E_INVALIDARG;
    const bool needsTables = m_calibrationType == CalibrateByTable || m_calibrationType == RemoveThermalNoise;
    if (needsTables && !m_supportData) return E_FAIL;

    struct Plane { PixelPlane from, to; };
    std::vector<Plane> planes;
    int32_t count = 0;
    RETURN_IF_FAILED(output->get_Planes(&count));
    // The planes are all checked before the first is changed, so an unsuitable block leaves the
    // output as it was.
    for (int32_t i = 0; i < count; ++i) {
        const Plane plane{planeOf(input, i), planeOf(output, i)};
        const auto& [from, to] = plane;
        if (!from || !to || !to.mask || from.width != to.width || from.height != to.height) return E_INVALIDARG;
        const bool isSupported = visitElementType(ComplexPartType(m_sourceType), [](auto) {});
        // Pixels are read in the type of the calibrator's raster, whatever type the block reports.
        // A block with fewer bytes per pixel would be read beyond its end.
        if (isSupported && bytesPerPixel(from.type) * from.values < bytesPerPixel(m_sourceType)) return E_INVALIDARG;
        planes.push_back(plane);
    }

    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(AdjustTLC(topLeft, raster, output, &corner));
    HRESULT result = S_OK;
    // Later failures do not replace the first, and successes do not clear it.
    const auto keepFirstFailure = [&](HRESULT status) { if (FAILED(status) && SUCCEEDED(result)) result = status; };
    for (int32_t i = 0; i < count; ++i) {
        const auto& [from, to] = planes[size_t(i)];
        ComPtr<IRasterBand> band;
        ComPtr<IPropertySet> tables;
        BString name;
        // A plane whose band is missing or has no name is left unchanged, and this does not count
        // as a failure.
        if (bands->Item(i, &band) != S_OK || !band || band->get_Bandname(&name) != S_OK || name.IsEmpty()) continue;
        if (needsTables) {
            RETURN_IF_FAILED(FindTables(name, pass, tables));
            if (const HRESULT status = pass.check(tables.get()); FAILED(status)) {
                keepFirstFailure(status);
                continue;
            }
        }
        // The mask must be in place before the pixels are computed, because PixelRows takes the
        // valid pixels from the output's mask. An input without a mask counts as entirely valid.
        if (from.mask) std::copy_n(from.mask, from.maskBytes(), to.mask);
        else std::fill_n(to.mask, to.maskBytes(), uint8_t(0xFF));
        PixelRows pixels;
        if (!pixels.Open(from.data, m_sourceType, m_unit, to)) continue;
        // NoCalibration gets this far without tables: the mask is copied, no pixel is written, and
        // the result is E_FAIL.
        keepFirstFailure(needsTables ? pass.compute(pixels, corner.get(), tables.get()) : E_FAIL);
    }
    return result;
}

}
