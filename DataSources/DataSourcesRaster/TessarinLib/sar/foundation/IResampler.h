// Interpolates between the cells of rasters in two steps: ComputeIndex finds the neighbouring cells of a position, and Resample
// interpolates between their values, in any raster with the same numbers of rows and columns.
#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/ResamplingRaster.h"

inline namespace tessarin {

class TESSARIN_API IResampler {
public:
    struct Index {  // a position, its neighbouring cells and their weights
        double x = 0, y = 0;
        int64_t rows = 0, columns = 0;
        double floorX = 0, floorY = 0;  // column and row of the first neighbour, not clamped to the raster
        double xWeight = 0, yWeight = 0;  // of the second neighbour in each direction
        int64_t xIndices[2] = {}, yIndices[2] = {};  // columns and rows of the neighbours, clamped to the raster
    };

    explicit IResampler(std::string name);  // throws std::invalid_argument for an empty name
    virtual ~IResampler() = default;
    const std::string& GetName() const { return name; }

    bool ComputeIndexAtPixel(double x, double y, Index* index, int64_t rows, int64_t columns) const {  // pixel centres at integers
        return ComputeIndex(x + 0.5, y + 0.5, index, rows, columns);
    }
    virtual bool ComputeIndex(double x, double y, Index* index, int64_t rows, int64_t columns) const = 0;  // pixel centres at n + 0.5
    virtual Index* NewIndex() const = 0;  // owned by the caller
    Index* CreateIndex() const { return NewIndex(); }
    virtual int GetNumberOfNeighbours() const { return 4; }
    virtual bool Resample(const Index& index, const SARUtil::Raster* raster, double* value) const = 0;  // on failure: the NoData value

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
    ValueRange(double maximum, double minimum);  // throws std::invalid_argument if minimum > maximum
    static ValueRange* NewValueRange(const std::vector<double>& values);  // ignores NaN; null for fewer than two values, or if all are NaN

    double GetMaximum() const { return maximum; }
    double GetMinimum() const { return minimum; }

private:
    double maximum, minimum;
};

}
