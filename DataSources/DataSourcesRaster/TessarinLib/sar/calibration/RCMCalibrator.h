#pragma once
#include "sar/calibration/RadarCalibrator.h"

inline namespace tessarin {

// Calibrates blocks of RADARSAT Constellation Mission products, whose tables have one entry per column.
class TESSARIN_API RCMCalibrator : public RadarCalibrator {
public:
    RCMCalibrator() = default;
    explicit RCMCalibrator(ComPtr<IRaster> raster);  // calls PutRaster and ignores its errors
    RCMCalibrator(ComPtr<IRaster> raster, CalibrationType type);

    virtual HRESULT PutRaster(ComPtr<IRaster> raster);
    // `input`: a block read at `topLeft` from `raster`, a view of the product, in the pixel type of the calibrator's raster. The results
    // have the pixel type of `output`. `type` also applies to later calls without this argument.
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, CalibrationType type);
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output);

private:
    ComPtr<IJSONObject> FindRecord(const wchar_t* prefix, const wchar_t* suffix, const BString& band) const;
    HRESULT ReadCalibrationMetadata(const BString& band, IPropertySet** tables);
    HRESULT ReadThermalNoiseMetadata(const BString& band, IPropertySet** tables);
    HRESULT RCMCalibrateKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
    HRESULT RCMNoiseKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
};

}
