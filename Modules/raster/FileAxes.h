#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

std::string attributeOf(const GDALMDArray& array, const char* name);  // empty: there is none

// Null: there are none. GDAL also names arrays that lie otherwise, such as the places of pixels, and tells a wrong kind of dimension then.
std::shared_ptr<GDALMDArray> positionsAlong(const GDALDimension& dimension);
std::vector<double> valuesOf(const GDALDimension& dimension, const GDALMDArray* axis);  // 0, 1, 2 … where it tells none
bool findSteps(const std::vector<double>& positions, double& start, double& step);  // false: they are no even ones

// Where the pixels of a multidimensional file lie: which dimensions are rows and columns, and the positions along them.
class FileAxes {
public:
    using Array = std::shared_ptr<GDALMDArray>;
    struct Centres {  // of columns and rows on the map, as the file has them: near those of even cells. Empty: it tells no place
        std::vector<double> x, y;
    };

    explicit FileAxes(const std::vector<Array>& arrays);
    Array Of(const GDALDimension& dimension);
    Array Unpacked(const GDALDimension& dimension);
    void FindGrid(const GDALMDArray& array, size_t& x, size_t& y);  // the dimensions of columns and rows
    bool FindPlace(const GDALMDArray& array, size_t x, size_t y, double* geo, Centres& centres);  // false: not on even steps
    bool BeginInSouth(const GDALDimension& rows);  // of those without a place

private:
    bool findCell(const GDALDimension& dimension, double& centre, double& size);

    const std::vector<Array> all;
    std::vector<Array> latitudes;
    std::map<std::string, Array> known;  // GDAL looks through all variables for those along a dimension
    std::map<std::string, bool> areUpwards;  // to unpack latitudes takes a while
};

}
