#pragma once
#include <memory>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

struct FileAxes;

// Multidimensional data in a file: variables on one grid, each with a slice for every combination of its other dimensions. Read only.
class SliceStore final : public PixelStore {
public:
    // S_FALSE: one image is all there is.
    static HRESULT Open(const std::shared_ptr<GdalFile>& file, std::shared_ptr<SliceStore>& store);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    int32_t FindLevel(int32_t level) const override;

    int32_t FindSlice(IMultidimensionalDefinition* definition) const;  // the first one selected; -1: none
    HRESULT MakeInfo(ComPtr<IMultidimensionalInfo>& info) const;

    int32_t columns = 0, rows = 0, blockColumns = 0, blockRows = 0;
    rstPixelType type = rstPixelUnknown;
    Variant noData;  // empty unless all variables have the same
    GdalPlace place;

private:
    struct Dimension {
        BString name;
        std::vector<double> values;
        bool isTime = false;
        size_t index = 0;  // among those of the array
        bool isRising = false;
    };
    struct Variable {
        std::string path;  // within the file
        BString name;
        std::vector<Dimension> dimensions;  // without rows and columns
        size_t x = 0, y = 0;
        bool isUpwards = false;  // the first row is the lowest
        Variant noData;
        std::vector<double> otherNoData;
        double least = 0, most = 0;  // of what counts as data
        int32_t firstSlice = 0, slices = 1;
        ComPtr<IPropertySet> properties;
    };

    void collect(const GDALGroup& group, std::vector<std::shared_ptr<GDALMDArray>>& arrays) const;
    HRESULT add(const std::shared_ptr<GDALMDArray>& array, FileAxes& axes);
    HRESULT readPlane(GDALMDArray& array, const Variable& variable, const PixelWindow& window, const PixelPlane& plane, int32_t x,
                      int32_t y) const;

    std::shared_ptr<GdalFile> file;
    std::string format;
    std::vector<Variable> variables;
};

}
