#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Selects the attributes of segments to compute, and determines their columns in the table from the numbers of bands: size, a colour per
// band of the segmented raster, mean and standard deviation per band of the extra raster, compactness, rectangularity. The size column
// always exists. If there are columns of standard deviations, those of means exist, too.
class TESSARIN_API UsedAttributes {
public:
    void Init(bool value) { useSize = useColor = useMean = useSigma = useCompactness = useRectangular = value; }
    void InitToDefault() { Init(false), useColor = useMean = true; }
    bool AnySelected() const { return useSize || useColor || useMean || useSigma || useCompactness || useRectangular; }
    void SetBandNumbers(int32_t segmentationBands, int32_t extraBands) { numSegmBands = segmentationBands, numExtraBands = extraBands; }

    bool UseSize() const { return useSize; }
    void UseSize(bool use) { useSize = use; }
    bool UseColor() const { return useColor; }
    void UseColor(bool use) { useColor = use; }
    bool UseMean() const { return useMean; }
    void UseMean(bool use) { useMean = use; }
    bool UseSigma() const { return useSigma; }
    void UseSigma(bool use) { useSigma = use; }
    bool UseCompactness() const { return useCompactness; }
    void UseCompactness(bool use) { useCompactness = use; }
    bool UseRectangular() const { return useRectangular; }
    void UseRectangular(bool use) { useRectangular = use; }
    int32_t NumSegmColorBands() const { return numSegmBands; }
    int32_t NumExtraBands() const { return numExtraBands; }

    int32_t TableColSize() const { return 0; }
    int32_t TableColColor() const { return 1; }
    int32_t TableColMean() const { return TableColColor() + (useColor ? numSegmBands : 0); }
    int32_t TableColSigma() const { return TableColMean() + (useMean || useSigma ? numExtraBands : 0); }
    int32_t TableColCompactness() const { return TableColSigma() + (useSigma ? numExtraBands : 0); }
    int32_t TableColRectangular() const { return TableColCompactness() + (useCompactness ? 1 : 0); }
    int32_t TableNumCols() const { return TableColRectangular() + (useRectangular ? 1 : 0); }
    void GetActiveTableCols(std::vector<int32_t>& columns) const;  // columns of the selected attributes, ascending
    int32_t NumActiveCols() const;

    // Computes the range of values of each active column from the ranges of the bands, and sets the band numbers to the lengths of the
    // lists.
    using Ranges = std::vector<std::pair<double, double>>;
    void ComputeMinMaxRanges(const Ranges& segmentationRanges, const Ranges& extraRanges, double largestSegment, Ranges& ranges);

    HRESULT WriteToJson(IJSONWriter* writer) const;  // into the object that the caller opened
    HRESULT ReadFromJson(IJSONObject* json);  // E_FAIL without band numbers, or when nothing is selected

private:
    bool useSize = false, useColor = false, useMean = false, useSigma = false, useCompactness = false, useRectangular = false;
    int32_t numSegmBands = 0, numExtraBands = 0;
};

}
