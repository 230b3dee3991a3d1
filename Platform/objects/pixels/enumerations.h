#pragma once
#include "com/types.h"

inline namespace tessarin {

// The type of a pixel. Functions write the last part of the name to XML and JSON ("U1", "F32"), and "UNKNOWN" for -1. From 65 up, a pixel
// packs several values: the low byte is the type of each, the higher bits are their number (0x309: three 32-bit floats).
enum rstPixelType : int32_t {
    rstPixelUnknown = -1,
    rstPixelU1 = 0, rstPixelU2 = 1, rstPixelU4 = 2,              // U1, U2 and U4: 1, 2 and 4 bits; one byte each in blocks
    rstPixelU8 = 3, rstPixelS8 = 4, rstPixelU16 = 5, rstPixelS16 = 6, rstPixelU32 = 7, rstPixelS32 = 8,
    rstPixelF32 = 9, rstPixelF64 = 10,
    rstPixelC64 = 11, rstPixelC128 = 12, rstPixelC16 = 13, rstPixelC32 = 14,   // complex: 2 floats, 2 doubles, 2 int16_t, 2 int32_t
    rstPixelD8 = 15, rstPixelD10 = 16, rstPixelD12 = 17, rstPixelD16 = 18,     // D8 to D36: raw values of 8 to 36 bytes
    rstPixelD20 = 19, rstPixelD24 = 20, rstPixelD32 = 21, rstPixelD36 = 22,
};

enum rstResamplingTypes : int32_t {       // how pixels are resampled; written as "RSP_" and the name in the comment
    rstResampleUnknown = -1,
    rstResampleNearest = 0,               // NearestNeighbor
    rstResampleBilinear = 1,              // BilinearInterpolation
    rstResampleCubic = 2,                 // CubicConvolution
    rstResampleMajority = 3,              // Majority
    rstResampleBilinearPlus = 4,          // BilinearInterpolationPlus
    rstResampleGaussBlur = 5,             // BilinearGaussBlur
    rstResampleGaussBlurPlus = 6,         // BilinearGaussBlurPlus
    rstResampleAverage = 7, rstResampleMinimum = 8, rstResampleMaximum = 9, rstResampleVectorAverage = 10,
};

// thematic: the values are classes; continuous: they are measurements
enum rstRepresentationType : int32_t { rstRepresentationUnknown = -1, rstRepresentationThematic = 0, rstRepresentationContinuous = 1 };

enum rstMosaicOperatorType : int32_t {    // how overlapping pixels are merged
    rstMosaicFirst = 1, rstMosaicLast = 2, rstMosaicMinimum = 3, rstMosaicMaximum = 4,
    rstMosaicMean = 5, rstMosaicBlend = 6, rstMosaicSum = 7, rstMosaicCustom = 64,    // mean, blend and custom need an operator object
};

enum norvRasterCompressionType : int32_t {
    norvCompressionNone = 0, norvCompressionLZ77 = 1, norvCompressionJPEG = 2, norvCompressionJPEG2000 = 4, norvCompressionPackBits = 5,
    norvCompressionLZW = 6, norvCompressionRLE = 7, norvCompressionCCITTG3 = 8, norvCompressionCCITTG4 = 9, norvCompressionCCITTRLE = 10,
    norvCompressionJPEGYCbCr = 11, norvCompressionLERC = 12, norvCompressionDeflate = 13,
};
enum norvCachedRasterCompressionType : int32_t {
    norvCachedCompressionNone = 0,
    norvCachedCompressionDefault = 1,
    norvCachedCompressionLossy = 2
};

// Which pyramid level is read for a cell size between those of two levels. The coarser level is used if the cell size exceeds that of the
// finer level by more than 99 % (Default, Finer), 50 % (Nearest, ExactCells) or 1 % (Coarser).
enum norvRasterResamplingHint : int32_t {
    norvResamplingHintDefault = 0, norvResamplingHintNearest = 1, norvResamplingHintFiner = 2, norvResamplingHintCoarser = 3,
    // like Nearest, but also resamples if the differences from the native cell size add up to a cell or more over the raster
    norvResamplingHintExactCells = 4,
};

enum norvCellsizeType : int32_t {         // which of several cell sizes is used; unknown codes act as 0
    norvCellsizeFirst = 0, norvCellsizeSmallest = 1, norvCellsizeLargest = 2, norvCellsizeMean = 3, norvCellsizeLast = 4,
};
enum norvRasterCellSizeProjectionEnum : int32_t {                // how a cell size is converted to another coordinate system
    norvCellSizeByCoordinateSystem = 1, norvCellSizeByArea = 2, norvCellSizeByCentrePoint = 3,    // 3: for elevation grids
};
enum norvRasterScanModeEnum : int32_t {   // the order in which RasterScan visits blocks; 2 and 5 are treated as 1
    // norvScanOver: no block is left
    norvScanOver = -1, norvScanRows = 0, norvScanAlternatingRows = 1, norvScanRowPairs = 3, norvScanProgressiveRows = 4,
};
// Result of ConvertToRequestSizeType (paths/CreationOptions.h), which returns norvRequestPixelSizeFactor for unknown keywords.
enum norvRequestSizeType : int32_t { norvRequestPixels = 1, norvRequestPixelSizeFactor = 2, norvRequestPixelSize = 3 };
// The value of IFilterAccess. Filters store any number, but do not use it.
enum norvFilterAccessType : int32_t { norvFilterAccessDefault = 0 };
enum norvMissingBandAction : int32_t { norvMissingBandSubstitute = 0, norvMissingBandFail = 1 };   // any other code acts as 0
enum norvPansharpeningType : int32_t {    // pansharpening method; there are no weights for any other code
    norvPansharpenIHS = 0, norvPansharpenBrovey = 1, norvPansharpenNorv = 2, norvPansharpenGramSchmidt = 4,
};
enum norvFlowDirectionType : int32_t { norvFlowAngle = 8, norvFlowSlope = 9 };   // D-infinity result: the angle in degrees, or the slope
// exponent of the slope in multiple flow direction: 1.1, or from 1.1 (slope 0) to 10 (slope 1 or more); unknown codes: 0
enum norvFlowPartitionType : int32_t { norvFlowMinimumExponent = 2, norvFlowSlopeExponent = 3 };

// the formula for lens distortion; written to XML as the whole identifier, others as "UNKNOWN"
enum norvRasterKonradyType : int32_t { norvRasterKonradyNORV = 1, norvRasterKonradyUSGS = 2 };
enum norvRasterDataType : int32_t {       // type of a sensor product; written as the last word ("Elevation"), others as "Generic"
    norvRasterDataGeneric = 0, norvRasterDataElevation = 2, norvRasterDataThematic = 3, norvRasterDataProcessed = 4,
    norvRasterDataScientific = 7, norvRasterDataTrajectory = 8,
};
enum norvArgStatisticsType : int32_t {    // what is computed from the values of a pixel over time
    norvArgMaximum = 0, norvArgMinimum = 1, norvArgMedian = 2, norvArgDuration = 3, norvArgCount = 4,
    norvArgMaximumDimension = 5, norvArgMinimumDimension = 6, norvArgMedianDimension = 7,
};
enum norvRasterArithmeticOperation : int32_t {   // the operators of computed bands
    norvRasterPlus = 1, norvRasterMinus = 2, norvRasterMultiply = 3, norvRasterDivide = 4, norvRasterPower = 5, norvRasterMode = 6,
};

}
