// Heights for interpolation, from a window in memory or directly from a raster.
#pragma once
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SARUtil.h"

inline namespace tessarin {

class SARUtil::Raster {
public:
    virtual ~Raster() = default;
    // The value in the first band; `spare` is set to NaN. For a missing pixel or a position outside, returns false and the NoData value.
    virtual bool GetPixelValue(int column, int row, double* value, double* spare) const = 0;
    virtual bool GetMapValue(double y, double x, double* value, double* spare) const = 0;
    // Uses EGM96, the only supported geoid; its name may be null.
    virtual bool OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, double* out, const char* geoid) const = 0;
    virtual size_t GetNumberOfRows() const = 0;
    virtual bool EllipsoidalToOrthometricHeight(double latitude, double longitude, double height, double* out, const char* geoid) const = 0;
    virtual double GetNoDataValue() const = 0;
    // Needs a raster in degrees with heights above the geoid. NaN pixels are treated as sea (0 m). False for pixels with the NoData value.
    virtual bool GetEllipsoidalHeight(int column, int row, double* height) const = 0;
    // out[i][j] for each row index i and column index j: ellipsoidal heights of a raster, or the unchanged samples of a window.
    // `allValid`: whether all these cells have a height; cells without one get NaN or the NoData value.
    virtual bool GetValues(bool* allValid, const size_t* rowIndices, const size_t* columnIndices, double** out, size_t rowCount,
                           size_t columnCount) const = 0;
    virtual size_t GetNumberOfColumns() const = 0;
    virtual bool SetNoDataValue(double value) = 0;
};

class TESSARIN_API SARUtil::ResamplingRaster : public SARUtil::Raster {
public:
    // Takes ownership of the rows and their array, both from new[]. At least 3 x 3.
    ResamplingRaster(double noData, double**& samples, size_t rows, size_t columns);
    explicit ResamplingRaster(IRaster* raster);  // at least 2 x 2
    ResamplingRaster(const ResamplingRaster&) = delete;
    ResamplingRaster& operator=(const ResamplingRaster&) = delete;
    ~ResamplingRaster() override;

    bool GetPixelValue(int column, int row, double* value, double* spare) const override;
    bool GetMapValue(double y, double x, double* value, double* spare) const override;
    bool OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, double* out, const char* geoid) const override;
    size_t GetNumberOfRows() const override { return rows; }
    bool EllipsoidalToOrthometricHeight(double latitude, double longitude, double height, double* out, const char* geoid) const override;
    double GetNoDataValue() const override { return noData; }
    bool GetEllipsoidalHeight(int column, int row, double* height) const override;
    bool GetValues(bool* allValid, const size_t* rowIndices, const size_t* columnIndices, double** out, size_t rowCount,
                   size_t columnCount) const override;
    size_t GetNumberOfColumns() const override { return columns; }
    bool SetNoDataValue(double value) override { noData = value; return true; }

private:
    double noData = NAN;
    double** samples = nullptr;
    ComPtr<IRaster2> raster;
    size_t rows = 0, columns = 0;
};

}
