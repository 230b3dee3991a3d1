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

std::string textOf(const GDALIHasAttribute& on, const char* name);  // empty: there is none
// Makes the groups that a path names, and leaves its last name in it. Null: GDAL has refused.
std::shared_ptr<GDALGroup> makeGroups(std::shared_ptr<GDALGroup> group, std::string& path, bool isZarr);
void putText(GDALIHasAttribute& on, const char* name, const std::string& text);  // unless it is empty
void putNoData(GDALMDArray& array, double value, bool isZarr);  // not of complex pixels in Zarr: GDAL could not read them back

// The dimensions of a new file with slices. What the files below the raster tell of them goes along: names, units and calendars, and places
// that no raster tells. Null: GDAL has refused a step, and said why.
class SliceAxes {
public:
    using Array = std::shared_ptr<GDALMDArray>;
    using Dimension = std::shared_ptr<GDALDimension>;
    using Dimensions = std::vector<Dimension>;
    using Coordinates = std::vector<std::pair<std::string, Array>>;  // by names
    struct Grid {
        int32_t columns = 0, rows = 0;
        WKSEnvelope extent{};
        std::optional<OGRSpatialReference> reference;
    };
    struct Place {
        Dimension rows, columns;
        std::string coordinates, mapping;  // further arrays that tell it
        bool isBottomUp = false;  // the first row is the lowest
    };

    SliceAxes(const std::shared_ptr<GDALGroup>& root, bool isZarr, const Grid& grid,
              const std::vector<std::shared_ptr<SliceStore>>& sources, const std::set<std::string>& variables)
        : root(root), isZarr(isZarr), grid(grid), sources(sources), names(variables) {}

    Array MakeArray(const std::string& path, const Dimensions& dimensions, const GDALExtendedDataType& type,
                    CSLConstList options = nullptr);
    Dimension MakeDimension(const BString& variable, const BString& name, const std::vector<double>& values);
    // E_INVALIDARG: the source file's georeferencing differs between slices, or only applies to its complete grid, not to `grid`.
    HRESULT MakePlace(const BString& variable, Place& place);
    bool PutReference(GDALMDArray& pixels);  // false: GDAL failed

private:
    std::string freeName(std::string name);
    Array makeNumbers(const std::string& name, const Dimensions& dimensions, const std::vector<double>& values);
    Array makeNames(const std::string& name, const Dimension& dimension, const std::vector<std::string>& members);
    Dimension makeAxis(bool isRows);
    HRESULT copyPlace(SliceStore& source, const SliceStore::Variable& variable, Place& place);
    Place copyArrays(GDALDataset& file, const std::pair<Dimension, Array> (&ofGrid)[2], const Coordinates& coordinates,
                     const Array& mapping);  // ofGrid: rows and columns, with their positions

    const std::shared_ptr<GDALGroup> root;
    const bool isZarr;
    const Grid& grid;
    const std::vector<std::shared_ptr<SliceStore>>& sources;
    std::set<std::string> names;  // of arrays and dimensions
    std::map<std::pair<std::string, std::vector<double>>, Dimension> made;
    std::string mapping;  // the array that tells the reference as text; empty: none does
    std::map<std::string, Place> places;  // by the dimensions of the file that tells them; "": the raster does
};

}
