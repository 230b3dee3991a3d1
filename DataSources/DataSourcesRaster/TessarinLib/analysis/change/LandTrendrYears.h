// Times for LandTrendr: the years and slices of a raster, one observation per year, and the slices of a segment.
#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

using Observations = std::vector<std::pair<double, std::vector<double>>>;  // time and a value per band, ascending in time

// Times are days since 30 December 1899. `info` must describe a single variable: if a dataset has several, select one first, since each has
// slices of its own. sliceTimes receives the centre of each slice. E_INVALIDARG if all slices are in one year.
TESSARIN_API HRESULT GetLandTrendrYearRange(IMultidimensionalInfo* info, int32_t& startYear, int32_t& endYear,
                                            std::vector<double>& sliceTimes, const wchar_t* dimension);

// Returns the centre (sliceTimes) and the start (dimensionValues) of each slice; for slices with several rasters, both are the composite
// date ("07-01") of their year. RASTER_E_FEW_POINTS for fewer than minCount slices. The last slice stays selected in the raster.
TESSARIN_API HRESULT GetLandTrendrYearValues(IRaster* raster, IMultidimensionalInfo* info, const wchar_t* compositeDate, int32_t minCount,
                                             std::vector<double>& sliceTimes, IDoubleArray** dimensionValues, const wchar_t* dimension);

// For each year, the observation closest to the composite date, with the time and the index of the year's slice. Years without an
// observation or a slice are skipped. E_INVALIDARG if a year before the last one has two slices.
TESSARIN_API HRESULT PopulateYearlyData(const Observations& observations, int32_t startYear, int32_t endYear,
                                        const std::vector<double>& sliceTimes, const wchar_t* compositeDate,
                                        std::vector<std::vector<double>>& yearlyValues, std::vector<double>& yearlyTimes,
                                        std::vector<int32_t>& yearSliceIndex);

// The slices of the trend from vertices[start] to vertices[end]. Neighbouring segments share the slices at their common vertex.
TESSARIN_API HRESULT CalculateFittingRange(const std::vector<int32_t>& yearSliceIndex, const std::vector<int32_t>& vertices, int32_t start,
                                           int32_t end, int32_t sliceCount, int32_t& firstSlice, int32_t& lastSlice);
}

}
