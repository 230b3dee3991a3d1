#pragma once
#include <functional>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

enum CalibrationType : int32_t { CalibrateByTable = 0, RemoveThermalNoise = 1, NoCalibration = 2 };

class PixelRows;

// What the calibrators of all sensors hold: a raster of the product, its support data, what is wanted, and a table a band, made when the
// band is met for the first time. Copies share the tables. Once those of all bands exist, blocks may be calibrated side by side.
class TESSARIN_API RadarCalibrator {
public:
    RadarCalibrator();
    RadarCalibrator(const RadarCalibrator&) = default;
    RadarCalibrator& operator=(const RadarCalibrator&) = default;
    virtual ~RadarCalibrator() = default;
    virtual HRESULT PutCalibrationType(CalibrationType type);

    // Which backscatter comes out: 0 beta, 1 sigma, 2 gamma nought. E_POINTER without a raster, and the type is kept all the same.
    HRESULT PutRadiometricCalibType(int32_t type);

protected:
    // Turns a block's corner in `raster`, another view of the product with the same cell size, into a place in the calibrator's raster.
    HRESULT AdjustTLC(IPnt* topLeft, IRaster* raster, IPixelBlock* block, IPnt** adjusted);

    // The two steps of PutRaster. TakeRaster: S_FALSE for null, E_FAIL without support data. TakeUnit: E_FAIL unless the pixels are
    // complex, amplitudes or intensities.
    HRESULT TakeRaster(const ComPtr<IRaster>& raster);
    HRESULT TakeUnit();

    // What a sensor has of its own. Tables that cannot serve any pixel fail the check.
    struct Pass {
        std::function<HRESULT(const BString& band, IPropertySet** tables)> read;
        std::function<HRESULT(IPropertySet* tables)> check;
        std::function<HRESULT(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables)> compute;
    };
    // Every plane of a block by its band's tables. The first failure is answered after the last plane, but one of reading tables at once.
    HRESULT CalibratePlanes(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, const Pass& pass);

    const wchar_t* RadiometricName(const wchar_t* const (&names)[3]) const;  // null when the type is none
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

// A number, a text and a list of texts, for programs outside this project.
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
