#pragma once
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

std::string attributeOf(const GDALMDArray& array, const char* name);  // empty: there is none

// The array with the positions along a dimension; null if there is none, or if GDAL returns an array with other dimensions instead, such as
// the positions of all pixels. In that case, the type that GDAL reports for the dimension is wrong, too.
std::shared_ptr<GDALMDArray> positionsAlong(const GDALDimension& dimension);
std::vector<double> valuesOf(const GDALDimension& dimension, const GDALMDArray* axis);  // 0, 1, 2 … without positions
bool findSteps(const std::vector<double>& positions, double& start, double& step);  // false: they are not evenly spaced

// The grid of a multidimensional file: which dimensions are its rows and columns, and the positions along them.
class FileAxes {
public:
    using Array = std::shared_ptr<GDALMDArray>;
    struct Grid {
        size_t x = 0, y = 0;  // the dimensions of columns and rows
        bool isMap = false;  // rows and columns were identified by latitudes and longitudes or the like
        bool isSection = false;  // only rows or only columns were identified that way
        bool hasAxes = false;  // there are positions along rows and along columns
        bool isPlain = false;  // these positions have the same unit: treated as a map if they are evenly spaced
    };
    struct Centres {  // of columns and rows, in map coordinates: as in the file, maybe slightly uneven. Empty: not georeferenced
        std::vector<double> x, y;
    };

    explicit FileAxes(const std::vector<Array>& arrays);
    bool IsAuxiliary(const GDALMDArray& array) const { return helpers.contains(array.GetName()); }  // positions, cell bounds ...
    Array PositionsOf(const GDALDimension& dimension) const { return axes.at(dimension.GetFullName()).positions; }  // null: there are none
    Array Unpacked(const GDALDimension& dimension) const;
    Grid FindGrid(const GDALMDArray& array) const;
    std::shared_ptr<OGRSpatialReference> ReferenceOf(const GDALMDArray& array) const;  // null: the file has none
    bool FindGeoTransform(const GDALMDArray& array, size_t x, size_t y, double* geo, Centres& centres) const;  // false: not evenly spaced
    bool IsBottomUp(const GDALDimension& rows);  // only for rows for which FindGeoTransform returned false

private:
    struct Axis {
        Array positions;
        std::string type;  // as reported by GDAL
    };
    Axis findAxis(const GDALDimension& dimension, const std::set<std::string>& referencedNames) const;
    bool findCell(const GDALDimension& dimension, double& centre, double& size) const;

    const std::vector<Array> allArrays;
    std::vector<Array> latitudes;
    std::set<std::string> helpers;
    std::map<std::string, Axis> axes;  // by dimension; cached because GDAL searches all variables for each
    std::map<std::string, bool> areBottomUp;  // cached because unpacking latitudes takes a while
};

}
