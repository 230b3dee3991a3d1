#pragma once
#include <span>
#include "sar/calibration/RadarCalibrator.h"

inline namespace tessarin {

// Calibrates blocks of Sentinel-1 products. Their tables are sampled at some lines and columns of the image and interpolated between them.
class TESSARIN_API Sentinel1Calibrator : public RadarCalibrator {
public:
    Sentinel1Calibrator() = default;
    explicit Sentinel1Calibrator(ComPtr<IRaster> raster);  // ask PutRaster for its result
    Sentinel1Calibrator(ComPtr<IRaster> raster, CalibrationType type);

private:
    struct ImageTimes;
    struct NoiseVector;
    struct NoiseMatrix;
    struct NoisePatch;
    struct Window;

    // Other modules are built against the order of the virtual operations. Times of the first group are days, those of the second seconds.
    virtual HRESULT GetTimePoint(const BString& text, double* time);
    virtual HRESULT GetTimeDiff(double a, double b, double* difference);
    virtual HRESULT GetAzTime(double start, double stop, int32_t rowCount, int64_t row, double* time);
    virtual HRESULT GetCalibrationVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index);  // untouched below two vectors
    virtual HRESULT GetThermalVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index);  // -1 before the first, -2 for none
    virtual HRESULT GetCurrentCalibrationPixel(int32_t column, int32_t step, int32_t* index);
    virtual HRESULT GetThermalPixelIndex(int64_t column, std::span<const int32_t> pixels, int32_t* index);  // as for vectors
    virtual HRESULT GetMuY(double time, double first, double second, double* muY);

    virtual HRESULT GetSwathStartEndTime(const NoiseMatrix& matrix, const BString& swath, double* start, double* end);
    virtual HRESULT PopulateNoiseAzimuthBlock(IPropertySet* tables, NoiseMatrix& matrix);
    virtual HRESULT BuildNoiseLUTForTOPSGRD(IPropertySet* tables, NoiseMatrix& matrix);
    virtual HRESULT PopulateNoiseMatrixForTOPSGRD(IPropertySet* azimuthVector, const Window& window, NoiseMatrix& matrix);
    virtual HRESULT InterpolNoiseRangeVector(const NoiseVector& vector, int32_t first, int32_t last, std::vector<double>& levels);
    virtual HRESULT InterpolNoiseAzimuthVector(IPropertySet* azimuthVector, int32_t first, int32_t last, std::vector<double>& factors);
    virtual HRESULT ComputeNoiseMatrix(const NoiseMatrix& matrix, int32_t row, int32_t column, std::span<double> levels);

public:
    // The block as read from a view of the product, in the pixel type of the calibrator's raster, to results in the type of the output. The
    // type stays for later calls.
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output, CalibrationType type);
    virtual HRESULT Calibrate(IPnt* topLeft, IRaster* raster, IPixelBlock* input, IPixelBlock* output);
    virtual HRESULT PutRaster(ComPtr<IRaster> raster);

private:
    bool IsTooOld() const;
    String TableKey(const BString& band) const;  // under which the band's vectors are stored
    void PutTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, const BString& band, const String& key);
    HRESULT ReadTimes(IPropertySet* tables, const wchar_t* startName, const wchar_t* stopName, ImageTimes& times) const;
    double TimeOf(const BString& text);  // NaN when it is none
    double WeightOfRow(const ImageTimes& times, int64_t row, double first, double second);
    HRESULT InterpolateLevels(IPropertySet* rangeVector, double left, std::vector<double>& levels);

    HRESULT ReadCalibrationMetadata(const BString& band, IPropertySet** tables);
    HRESULT ReadThermalNoiseMetadata(const BString& band, IPropertySet** tables);
    HRESULT Sentinel1CalibrateKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
    HRESULT Sentinel1NoiseKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);
    HRESULT RemoveNoiseBetweenVectors(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables);  // where no azimuth vectors exist
    static double interpol(int32_t x0, int32_t x1, double y0, double y1, int32_t x);
};

}
