// Statistics of a band, computed tile by tile: the caller calls StatCalcInit, then StatCalcNextTile until it returns 0. A further pass with
// the same descriptor may follow.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A value, and the number of pixels that have it.
struct StatValueCount { double value, count; };

enum StatCalcMode : int32_t {
    statCalcFinish = -1,  // reads no pixels: computes the histogram of distinctTable, filled by the caller
    statCalcStatistics = 1, statCalcStatisticsAndValues = 2, statCalcValues = 3, statCalcHistogram = 4,
    statCalcCounts = 5,  // always used for bands of up to 16 bits: everything in one pass
};

// Owned by the caller, who zeroes it before the first pass. The four arrays are allocated with new[], and the caller deletes them; each
// pass that fills an array allocates a new one.
struct StatDescriptor {
    int32_t statsDone, hasNoData;
    double noData;
    double minimum, maximum;  // the histogram pass uses the values of the previous pass
    double mean, standardDeviation;
    double sum, sumOfSquares;
    double* valueCounts;      // one entry per bit pattern of the value: 256 or 65,536
    double* histogram;        // 256 bins from minimum to maximum
    double* byteHistogram;    // by value; for 16-bit bands by the high byte
    int32_t distinctCount;    // -1: more than maxTableRange
    StatValueCount* distinctTable;
    double pixelCount;        // number of valid pixels
    int32_t mode, pixelType;
    int32_t width, height, tileWidth, tileHeight, tileColumns, tileRows, tileColumn, tileRow;
    IRasterBand* band;        // borrowed from the caller
    IPixelBlock* block;
    int32_t maxTableRange;
    IUniqueValues* collector; // owned by the caller; required by the modes that list values
};

// Returns the number of tiles, 0 if the band cannot be read.
TESSARIN_API int32_t StatCalcInit(IRasterBand* band, StatDescriptor& descriptor, int32_t mode);
TESSARIN_API int32_t StatCalcNextTile(StatDescriptor& descriptor);  // 1 while tiles remain
TESSARIN_API void StatCalcFinish(StatDescriptor& descriptor);

}
