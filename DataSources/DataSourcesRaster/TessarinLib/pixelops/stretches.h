// Display stretches: mappings of a band's values to the output levels 0 to 255.
#pragma once
#include "frame/api.h"
#include "pixelops/ClassifyPixelRect.h"
#include "platform.h"

inline namespace tessarin {

#pragma pack(push, 2)
struct StretchCurve {  // for drawing the stretch; no padding between the fields
    // Input and output level, 0 to 255.
    struct Point { int16_t input, output; };
    int32_t kind;      // 0: the points below; 2: the separate table of 256 output levels
    int16_t count;
    Point points[2];
};
#pragma pack(pop)

// The functions CreateStretch… create a classifier for blocks of the given type, which the caller deletes, or return null if the band has
// no statistics to use.
//
//     summary      receives 3 numbers: minimum of the band, the value where level 128 begins (0 unless equalized), maximum. For
//                  integers, CreateStretchNone returns the range of the type
//     range        2 numbers, may be null: the values to stretch; used by the percent stretch only for a band without a histogram
//     curveTable   receives 256 levels
//     breaks       receives 257 numbers, may be null: where each output level begins, then the upper end
//     noData, background, curve of the default stretch: may be null
extern "C" {
TESSARIN_API ClassifyPixelRect* CreateStretchDefault(rstPixelType type, void* unused, StretchCurve* curve, void* unused2, void* unused3,
                                                     double* noData, double* background);
TESSARIN_API ClassifyPixelRect* CreateStretchNone(rstPixelType type, double* summary, IRasterBand* band, double* noData, double* background,
                                                  double* breaks);
TESSARIN_API ClassifyPixelRect* CreateStretchMinMax(rstPixelType type, double* summary, StretchCurve* curve, void* unused,
                                                    IRasterBand* band, double* range, double* noData, double* background, double* breaks);
TESSARIN_API ClassifyPixelRect* CreateStretchPercentMinMax(rstPixelType type, double* summary, StretchCurve* curve, void* unused,
                                                           IRasterBand* band, double* range, double* lowPercent, double* highPercent,
                                                           double* noData, double* background, double* breaks);
TESSARIN_API ClassifyPixelRect* CreateStretchNStdDev(rstPixelType type, double* summary, StretchCurve* curve, void* unused,
                                                     IRasterBand* band, double deviations, double* noData, double* background,
                                                     double* breaks);
TESSARIN_API ClassifyPixelRect* CreateStretchHistogramEqualize(rstPixelType type, double* summary, StretchCurve* curve, int16_t* curveTable,
                                                               IRasterBand* band, double* noData, double* background, double* breaks);
}

// Clears a display mask whose rows of rowPixels bits occupy whole 32-bit words; `columns` is ignored. mask may be null.
TESSARIN_API void ClearMask(uint8_t* mask, int32_t columns, int32_t rows, int32_t rowPixels);
// Clears the first `columns` bits of each row, rounded up to whole words but not beyond the row, in two such masks. Either may be null.
TESSARIN_API void ClearMaskNoDataBkValue(uint8_t* noDataMask, uint8_t* backgroundMask, int32_t columns, int32_t rows, int32_t rowPixels);

// Converts the histogram to the given number of bins; if it has fewer bins, the last ones of the result stay empty.
TESSARIN_API HRESULT GetHistogram(IRasterHistogram* histogram, double& minimum, double& maximum, int32_t bins, int32_t* counts);
TESSARIN_API HRESULT GetHistogram(IStatsHistogram* histogram, double& minimum, double& maximum, int32_t bins, VARIANT* counts);

}
