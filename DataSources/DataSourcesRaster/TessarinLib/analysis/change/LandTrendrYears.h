// What LandTrendr needs of time: the years and slices of a raster, one observation a year, and the slices of a segment.
#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

using Observations = std::vector<std::pair<double, std::vector<double>>>;  // time and a value a band, ascending in time

// Times are days since 30 December 1899. The information must be of one variable: narrow it first where a dataset has several, since each
// has slices of its own. Gives the middle of each slice. E_INVALIDARG when all lie in one year.
TESSARIN_API HRESULT GetLandTrendrYearRange(IMultidimensionalInfo* info, int32_t& startYear, int32_t& endYear,
                                            std::vector<double>& sliceTimes, const wchar_t* dimension);

// Slices that stand for several rasters are dated at the composite date ("07-01") of their year. Leaves the last slice selected in the
// raster.
TESSARIN_API HRESULT GetLandTrendrYearValues(IRaster* raster, IMultidimensionalInfo* info, const wchar_t* compositeDate, int32_t minCount,
                                             std::vector<double>& sliceTimes, IDoubleArray** dimensionValues, const wchar_t* dimension);

// Of each year the observation nearest to the composite date, under the time and the number of the year's slice. Years without either are
// left out. E_INVALIDARG when a year before the last one has two slices.
TESSARIN_API HRESULT PopulateYearlyData(const Observations& observations, int32_t startYear, int32_t endYear,
                                        const std::vector<double>& sliceTimes, const wchar_t* compositeDate,
                                        std::vector<std::vector<double>>& yearlyValues, std::vector<double>& yearlyTimes,
                                        std::vector<int32_t>& yearSliceIndex);

// Start and end count vertices. Neighbouring segments share the slices at their common vertex.
TESSARIN_API HRESULT CalculateFittingRange(const std::vector<int32_t>& yearSliceIndex, const std::vector<int32_t>& vertices, int32_t start,
                                           int32_t end, int32_t sliceCount, int32_t& firstSlice, int32_t& lastSlice);
}

}
