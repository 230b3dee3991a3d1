#pragma once
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/SliceStore.h"

inline namespace tessarin {

std::string textOf(const GDALIHasAttribute& object, const char* name);  // empty: there is no such attribute
// Opens or creates the groups in `path`, returns the innermost one, and leaves only the last name in `path`. Null: GDAL failed.
std::shared_ptr<GDALGroup> makeGroups(std::shared_ptr<GDALGroup> group, std::string& path, bool isZarr);
void putText(GDALIHasAttribute& object, const char* name, const std::string& text);  // unless `text` is empty
void putNoData(GDALMDArray& array, double value, bool isZarr);  // not for complex pixels in Zarr: GDAL could not read the value back

// Creates the dimensions and georeferencing of a new file with slices. It copies from the source files what rasters do not have: names,
// units and calendars of dimensions, and georeferencing that a raster cannot have. Null: a GDAL call failed and reported why.
class SliceAxes {
public:
    using Array = std::shared_ptr<GDALMDArray>;
    using Dimension = std::shared_ptr<GDALDimension>;
    using Dimensions = std::vector<Dimension>;
    using Coordinates = std::vector<std::pair<std::string, Array>>;  // with their names
    struct Grid {
        int32_t columns = 0, rows = 0;
        WKSEnvelope extent{};
        std::optional<OGRSpatialReference> reference;
    };
    struct GridAxes {
        Dimension rows, columns;
        std::string coordinates, mapping;  // names of further arrays with georeferencing
        bool isBottomUp = false;  // the first row is the lowest
    };

    SliceAxes(const std::shared_ptr<GDALGroup>& root, bool isZarr, const Grid& grid,
              const std::vector<std::shared_ptr<SliceStore>>& sources, const std::set<std::string>& variables)
        : root(root), isZarr(isZarr), grid(grid), sources(sources), names(variables) {}

    Array MakeArray(const std::string& path, const Dimensions& dimensions, const GDALExtendedDataType& type,
                    CSLConstList options = nullptr);
    Dimension MakeDimension(const BString& variable, const BString& name, const std::vector<double>& values);
    // E_INVALIDARG: the source file's georeferencing differs between slices, or only applies to its complete grid, not to `grid`.
    HRESULT MakeGridAxes(const BString& variable, GridAxes& gridAxes);
    bool PutReference(GDALMDArray& pixels);  // false: GDAL failed

private:
    std::string freeName(std::string name);
    Array makeNumbers(const std::string& name, const Dimensions& dimensions, const std::vector<double>& values);
    Array makeNames(const std::string& name, const Dimension& dimension, const std::vector<std::string>& members);
    Dimension makeAxis(bool isRows);
    HRESULT copyGridAxes(SliceStore& source, const SliceStore::Variable& variable, GridAxes& gridAxes);
    GridAxes copyArrays(GDALDataset& file, const std::pair<Dimension, Array> (&ofGrid)[2], const Coordinates& coordinates,
                        const Array& mapping);  // ofGrid: rows and columns, with their positions

    const std::shared_ptr<GDALGroup> root;
    const bool isZarr;
    const Grid& grid;
    const std::vector<std::shared_ptr<SliceStore>>& sources;
    std::set<std::string> names;  // of arrays and dimensions
    std::map<std::pair<std::string, std::vector<double>>, Dimension> axes;
    std::string mapping;  // the array with the spatial reference as text; empty: there is none
    // by the names of the source file's row and column dimensions; "": georeferencing of the raster
    std::map<std::string, GridAxes> axesByGrid;
};

}
