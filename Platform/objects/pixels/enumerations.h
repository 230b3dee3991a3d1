#pragma once
#include "com/types.h"

inline namespace tessarin {

// Written in XML and JSON by the last part of the name ("U1", "F32"), -1 as "UNKNOWN". Values from 65 up pack several values into one
// pixel: low byte the element type, bits from 8 up the number of values, which lie next to each other (0x309: three 32-bit floats).
enum rstPixelType : int32_t {
    rstPixelUnknown = -1,                                        // not set
    rstPixelU1 = 0, rstPixelU2 = 1, rstPixelU4 = 2,              // 1, 2 and 4 bits; one byte each in blocks
    rstPixelU8 = 3, rstPixelS8 = 4, rstPixelU16 = 5, rstPixelS16 = 6, rstPixelU32 = 7, rstPixelS32 = 8,
    rstPixelF32 = 9, rstPixelF64 = 10,
    rstPixelC64 = 11, rstPixelC128 = 12, rstPixelC16 = 13, rstPixelC32 = 14,   // complex: two floats, doubles, 16-bit, 32-bit integers
    rstPixelD8 = 15, rstPixelD10 = 16, rstPixelD12 = 17, rstPixelD16 = 18,     // raw values of as many bytes
    rstPixelD20 = 19, rstPixelD24 = 20, rstPixelD32 = 21, rstPixelD36 = 22,
};

enum rstResamplingTypes : int32_t {       // written as "RSP_" and the name in the comment
    rstResampleUnknown = -1,
    rstResampleNearest = 0,               // NearestNeighbor
    rstResampleBilinear = 1,              // BilinearInterpolation
    rstResampleCubic = 2,                 // CubicConvolution
    rstResampleMajority = 3, rstResampleBilinearPlus = 4,                      // Majority, BilinearInterpolationPlus
    rstResampleGaussBlur = 5, rstResampleGaussBlurPlus = 6,                    // BilinearGaussBlur, BilinearGaussBlurPlus
    rstResampleAverage = 7, rstResampleMinimum = 8, rstResampleMaximum = 9, rstResampleVectorAverage = 10,
};

// 0: discrete values
enum rstRepresentationType : int32_t { rstRepresentationUnknown = -1, rstRepresentationThematic = 0, rstRepresentationContinuous = 1 };

enum rstMosaicOperatorType : int32_t {
    rstMosaicFirst = 1, rstMosaicLast = 2, rstMosaicMinimum = 3, rstMosaicMaximum = 4,
    rstMosaicMean = 5, rstMosaicBlend = 6, rstMosaicSum = 7, rstMosaicCustom = 64,    // 5, 6 and 64 need an operator object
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

// Which pyramid level serves a scale that lies between two: the next coarser one as soon as the scale, halved until it is at most 2,
// exceeds 1 by more than 0.99, 0.5, 0.99, 0.01, 0.5 for the hints 0 to 4.
enum norvRasterResamplingHint : int32_t {
    norvResamplingHintDefault = 0, norvResamplingHintNearest = 1, norvResamplingHintFiner = 2, norvResamplingHintCoarser = 3,
    // and a read warps as soon as its cells differ from the native ones by a cell over the whole raster
    norvResamplingHintExactCells = 4,
};

enum norvCellsizeType : int32_t {         // how cell sizes are combined; -1 and any other value act as 0
    norvCellsizeFirst = 0, norvCellsizeSmallest = 1, norvCellsizeLargest = 2, norvCellsizeMean = 3, norvCellsizeLast = 4,
};
enum norvRasterCellSizeProjectionEnum : int32_t {                // how a cell size changes its coordinate system
    norvCellSizeByCoordinateSystem = 1, norvCellSizeByArea = 2, norvCellSizeByCentrePoint = 3,    // 3: for elevation grids
};
enum norvRasterScanModeEnum : int32_t {   // order of a block walk; 2 and 5 are stored as 1
    norvScanOver = -1, norvScanRows = 0, norvScanAlternatingRows = 1, norvScanRowPairs = 3, norvScanProgressiveRows = 4,
};
// 2 is the default
enum norvRequestSizeType : int32_t { norvRequestPixels = 1, norvRequestPixelSizeFactor = 2, norvRequestPixelSize = 3 };
// start value; others are stored as they come
enum norvFilterAccessType : int32_t { norvFilterAccessDefault = 0 };
enum norvMissingBandAction : int32_t { norvMissingBandSubstitute = 0, norvMissingBandFail = 1 }; // any value but 1 substitutes a band
enum norvPansharpeningType : int32_t {    // 3 and others have no weights
    norvPansharpenIHS = 0, norvPansharpenBrovey = 1, norvPansharpenNorv = 2, norvPansharpenGramSchmidt = 4,
};
enum norvFlowDirectionType : int32_t { norvFlowAngle = 8, norvFlowSlope = 9 };                   // degrees; other values give 0
// 3: exponent grows with the slope; other values give exponent 0
enum norvFlowPartitionType : int32_t { norvFlowMinimumExponent = 2, norvFlowSlopeExponent = 3 };

// lens distortion; written by name, others "UNKNOWN"
enum norvRasterKonradyType : int32_t { norvRasterKonradyNORV = 1, norvRasterKonradyUSGS = 2 };
enum norvRasterDataType : int32_t {       // written as the last word; others read and write as "Generic"
    norvRasterDataGeneric = 0, norvRasterDataElevation = 2, norvRasterDataThematic = 3, norvRasterDataProcessed = 4,
    norvRasterDataScientific = 7, norvRasterDataTrajectory = 8,
};
enum norvArgStatisticsType : int32_t {
    norvArgMaximum = 0, norvArgMinimum = 1, norvArgMedian = 2, norvArgDuration = 3, norvArgCount = 4,
    norvArgMaximumDimension = 5, norvArgMinimumDimension = 6, norvArgMedianDimension = 7,
};
enum norvRasterArithmeticOperation : int32_t {
    norvRasterPlus = 1, norvRasterMinus = 2, norvRasterMultiply = 3, norvRasterDivide = 4, norvRasterPower = 5, norvRasterMode = 6,
};

}
