// Interpolates between the cells of rasters in two steps: ComputeIndex finds the neighbours of a place, and Resample reads them from any
// raster of that size.
#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/ResamplingRaster.h"

inline namespace tessarin {

class TESSARIN_API IResampler {
public:
    struct Index {  // of one position
        double x = 0, y = 0;
        int64_t rows = 0, columns = 0;
        double floorX = 0, floorY = 0;  // the first neighbour before it was kept inside the raster
        double xWeight = 0, yWeight = 0;  // of the second neighbour
        int64_t xIndices[2] = {}, yIndices[2] = {};  // columns and rows of the neighbours
    };

    explicit IResampler(std::string name);  // throws std::invalid_argument for an empty one
    virtual ~IResampler() = default;
    const std::string& GetName() const { return name; }

    bool ComputeIndexAtPixel(double x, double y, Index* index, int64_t rows, int64_t columns) const {  // pixel centres are whole numbers
        return ComputeIndex(x + 0.5, y + 0.5, index, rows, columns);
    }
    virtual bool ComputeIndex(double x, double y, Index* index, int64_t rows, int64_t columns) const = 0;  // pixel centres lie at halves
    virtual Index* NewIndex() const = 0;  // the caller's
    Index* CreateIndex() const { return NewIndex(); }
    virtual int GetNumberOfNeighbours() const { return 4; }
    virtual bool Resample(const Index& index, const SARUtil::Raster* raster, double* value) const = 0;  // or the raster's NoData value

private:
    std::string name;
};

class TESSARIN_API ResamplerBilinearInterpolation : public IResampler {
public:
    ResamplerBilinearInterpolation();
    bool ComputeIndex(double x, double y, Index* index, int64_t rows, int64_t columns) const override;
    Index* NewIndex() const override { return new Index; }
    bool Resample(const Index& index, const SARUtil::Raster* raster, double* value) const override;
};

class TESSARIN_API ValueRange {
public:
    ValueRange(double maximum, double minimum);  // throws std::invalid_argument when they are the wrong way round
    static ValueRange* NewValueRange(const std::vector<double>& values);  // NaN is skipped; null for fewer than two values, or no number

    double GetMaximum() const { return maximum; }
    double GetMinimum() const { return minimum; }

private:
    double maximum, minimum;
};

}
