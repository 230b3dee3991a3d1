#pragma once
#include <span>
#include "sar/calibration/RadarCalibrator.h"

inline namespace tessarin {

// Calibrates blocks of Sentinel-1 products. Their tables are sampled at some lines and columns of the image and interpolated between them.
class TESSARIN_API Sentinel1Calibrator : public RadarCalibrator {
public:
    Sentinel1Calibrator() = default;
    explicit Sentinel1Calibrator(ComPtr<IRaster> raster);  // calls PutRaster and ignores its errors
    Sentinel1Calibrator(ComPtr<IRaster> raster, CalibrationType type);

private:
    struct ImageTimes;
    struct NoiseVector;
    struct NoiseMatrix;
    struct NoisePatch;
    struct Window;

    // Other modules depend on the order of the virtual methods. Times are in days in the first group, and in seconds in the second.
    // GetCalibrationVectorIndex leaves `index` unchanged for fewer than two lines. The GetThermal functions set it to -1 before the first
    // line or pixel, or if there is only one, and to -2 if there are none.
    virtual HRESULT GetTimePoint(const BString& text, double* time);
    virtual HRESULT GetTimeDiff(double a, double b, double* difference);
    virtual HRESULT GetAzTime(double start, double stop, int32_t rowCount, int64_t row, double* time);
    virtual HRESULT GetCalibrationVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index);
    virtual HRESULT GetThermalVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index);
    virtual HRESULT GetCurrentCalibrationPixel(int32_t column, int32_t step, int32_t* index);
    virtual HRESULT GetThermalPixelIndex(int64_t column, std::span<const int32_t> pixels, int32_t* index);
    virtual HRESULT GetMuY(double time, double firstTime, double secondTime, double* muY);

    virtual HRESULT GetSwathStartEndTime(const NoiseMatrix& matrix, const BString& swath, double* start, double* end);
    virtual HRESULT PopulateNoiseAzimuthBlock(IPropertySet* tables, NoiseMatrix& matrix);
    virtual HRESULT BuildNoiseLUTForTOPSGRD(IPropertySet* tables, NoiseMatrix& matrix);
    virtual HRESULT PopulateNoiseMatrixForTOPSGRD(IPropertySet* azimuthVector, const Window& window, NoiseMatrix& matrix);
    virtual HRESULT InterpolNoiseRangeVector(const NoiseVector& vector, int32_t first, int32_t last, std::vector<double>& levels);
    virtual HRESULT InterpolNoiseAzimuthVector(IPropertySet* azimuthVector, int32_t first, int32_t last, std::vector<double>& factors);
    virtual HRESULT ComputeNoiseMatrix(const NoiseMatrix& matrix, int32_t row, int32_t column, std::span<double> levels);

public:
    // `input`: a block read at `topLeft` from `raster`, a view of the product, in the pixel type of the calibrator's raster. The results
    // have the pixel type of `output`. `type` also applies to later calls without this argument.
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, CalibrationType type);
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output);
    virtual HRESULT PutRaster(ComPtr<IRaster> raster);

private:
    bool IsTooOld() const;
    String TableKey(const BString& band) const;  // key of the band's vectors in the support data
    void PutTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, const BString& band, const String& key);
    HRESULT ReadTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, ImageTimes& times) const;
    double TimeOf(const BString& text);  // NaN if it is invalid
    double WeightOfRow(const ImageTimes& times, int64_t row, double firstTime, double secondTime);
    HRESULT InterpolateLevels(IPropertySet* rangeVector, double left, std::vector<double>& levels);

    HRESULT ReadCalibrationMetadata(const BString& band, IPropertySet** tables);
    HRESULT ReadThermalNoiseMetadata(const BString& band, IPropertySet** tables);
    HRESULT Sentinel1CalibrateKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
    HRESULT Sentinel1NoiseKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
    HRESULT RemoveNoiseBetweenVectors(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);  // if there are no azimuth vectors
    static double interpol(int32_t x0, int32_t x1, double y0, double y1, int32_t x);
};

}
