#pragma once
#include <functional>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

enum CalibrationType : int32_t { CalibrateByTable = 0, RemoveThermalNoise = 1, NoCalibration = 2 };

class PixelRows;

// Base class of the calibrators of all sensors. Holds a raster of the product, its support data, the kind of calibration, and a table per
// band, created on first use. Copies share the tables. Once the tables of all bands exist, blocks may be calibrated concurrently.
class TESSARIN_API RadarCalibrator {
public:
    RadarCalibrator();
    RadarCalibrator(const RadarCalibrator&) = default;
    RadarCalibrator& operator=(const RadarCalibrator&) = default;
    virtual ~RadarCalibrator() = default;
    virtual HRESULT PutCalibrationType(CalibrationType type);

    // The backscatter coefficient to compute: 0 beta, 1 sigma, 2 gamma nought. E_POINTER without a raster, but the type is set anyway.
    HRESULT PutRadiometricCalibType(int32_t type);

protected:
    // Converts a block's corner in `raster`, another view of the product with the same cell size, to a position in the calibrator's raster.
    HRESULT AdjustTLC(IPnt* topLeft, IRaster* raster, IPixelBlock* block, IPnt** adjustedCorner);

    // The two steps of PutRaster. TakeRaster: S_FALSE for null, E_FAIL without support data. TakeUnit: E_FAIL unless the pixels are
    // complex, amplitudes or intensities.
    HRESULT TakeRaster(const ComPtr<IRaster>& raster);
    HRESULT TakeUnit();

    // The steps that depend on the sensor. `check` fails for tables that are unusable for all pixels.
    struct Pass {
        std::function<HRESULT(const BString& band, IPropertySet** tables)> read;
        std::function<HRESULT(IPropertySet* tables)> check;
        std::function<HRESULT(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables)> compute;
    };
    // Calibrates each plane of a block with the tables of its band. If a plane fails, the others are still calibrated, and the first
    // failure is returned. If tables cannot be read, returns immediately.
    HRESULT CalibratePlanes(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, const Pass& pass);

    const wchar_t* RadiometricName(const wchar_t* const (&names)[3]) const;  // null for an invalid type
    bool IsComplex() const { return m_sourceType >= rstPixelC64; }

    int32_t m_radiometricType = 0;
    ComPtr<IPropertySet> m_calibrationTables, m_noiseTables;  // by band name
    WKSEnvelope m_extent{};
    int32_t m_width = 0, m_height = 0;
    ComPtr<IRaster> m_raster;
    ComPtr<IRadarSupportData> m_supportData;
    rstPixelType m_sourceType = rstPixelUnknown;
    CalibrationType m_calibrationType = NoCalibration;
    int32_t m_unit = norvAmplitude;

private:
    HRESULT DropTables();
    HRESULT FindTables(const BString& band, const Pass& pass, ComPtr<IPropertySet>& tables);
};

// A number, a string and a list of strings, for programs outside this project.
class TESSARIN_API MultiPartStringList {
public:
    MultiPartStringList() = default;
    MultiPartStringList(const MultiPartStringList&) = default;
    MultiPartStringList& operator=(const MultiPartStringList&) = default;
    virtual ~MultiPartStringList() = default;

    int32_t number = 0;
    String text;
    std::vector<String> parts;
};

}
