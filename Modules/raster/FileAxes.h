#pragma once
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

std::string attributeOf(const GDALMDArray& array, const char* name);  // empty: there is none

// The array with the positions along a dimension; null when there is none. GDAL may name one that lies otherwise, such as the places of
// pixels, and then tells a wrong kind of dimension.
std::shared_ptr<GDALMDArray> positionsAlong(const GDALDimension& dimension);
std::vector<double> valuesOf(const GDALDimension& dimension, const GDALMDArray* axis);  // 0, 1, 2 … where it tells none
bool findSteps(const std::vector<double>& positions, double& start, double& step);  // false: they are no even ones

// Where the pixels of a multidimensional file lie: which dimensions are rows and columns, and the positions along them.
class FileAxes {
public:
    using Array = std::shared_ptr<GDALMDArray>;
    struct Grid {
        size_t x = 0, y = 0;  // the dimensions of columns and rows
        bool isMap = false;  // latitudes and longitudes tell them, or such
        bool isSection = false;  // only one of them is told
        bool hasAxes = false;  // there are positions along both
        bool isPlain = false;  // these are of one kind: a map that says no more, if they are even
    };
    struct Centres {  // of columns and rows on the map, as the file has them: near those of even cells. Empty: it tells no place
        std::vector<double> x, y;
    };

    explicit FileAxes(const std::vector<Array>& arrays);
    bool IsAuxiliary(const GDALMDArray& array) const { return helpers.contains(array.GetName()); }  // positions, limits of cells ...
    Array Of(const GDALDimension& dimension) const { return axes.at(dimension.GetFullName()).positions; }  // null: there are none
    Array Unpacked(const GDALDimension& dimension) const;
    Grid FindGrid(const GDALMDArray& array) const;
    std::shared_ptr<OGRSpatialReference> ReferenceOf(const GDALMDArray& array) const;  // null: the file names none
    bool FindPlace(const GDALMDArray& array, size_t x, size_t y, double* geo, Centres& centres) const;  // false: not on even steps
    bool IsBottomUp(const GDALDimension& rows);  // of those without a place

private:
    struct Axis {
        Array positions;
        std::string kind;  // as GDAL tells it
    };
    Axis findAxis(const GDALDimension& dimension, const std::set<std::string>& named) const;
    bool findCell(const GDALDimension& dimension, double& centre, double& size) const;

    const std::vector<Array> all;
    std::vector<Array> latitudes;
    std::set<std::string> helpers;
    std::map<std::string, Axis> axes;  // by dimensions: GDAL looks through all variables for one
    std::map<std::string, bool> areBottomUp;  // to unpack latitudes takes a while
};

}
