// Statistics of a band, tile by tile at the caller's pace: StatCalcInit, then StatCalcNextTile until it answers 0. A further pass over the
// same descriptor may follow.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// How many pixels have a value.
struct StatValueCount { double value, count; };

enum StatCalcMode : int32_t {
    statCalcFinish = -1,  // nothing to read: the histogram of a table that the caller filled
    statCalcStatistics = 1, statCalcStatisticsAndValues = 2, statCalcValues = 3, statCalcHistogram = 4,
    statCalcCounts = 5,  // what 8- and 16-bit bands always get: everything in one pass
};

// The caller's record, zeroed before the first pass. The four arrays come from new[] and are the caller's to delete; each pass that fills
// one makes a new one.
struct StatDescriptor {
    int32_t statsDone, hasNoData;
    double noData;
    double minimum, maximum;  // the histogram pass takes them from the pass before
    double mean, standardDeviation;
    double sum, sumOfSquares;
    double* valueCounts;      // by the value's bits, 256 or 65,536
    double* histogram;        // 256 bins from minimum to maximum
    double* byteHistogram;    // by value, of 16-bit bands by the high byte
    int32_t distinctCount;    // -1: more than maxTableRange
    StatValueCount* distinctTable;
    double pixelCount;        // valid ones
    int32_t mode, pixelType;
    int32_t width, height, tileWidth, tileHeight, tileColumns, tileRows, tileColumn, tileRow;
    IRasterBand* band;        // lent by the caller
    IPixelBlock* block;
    int32_t maxTableRange;
    IUniqueValues* collector; // the caller's; needed by the modes that list values
};

// Answers the number of tiles, 0 when the band cannot be read.
TESSARIN_API int32_t StatCalcInit(IRasterBand* band, StatDescriptor& descriptor, int32_t mode);
TESSARIN_API int32_t StatCalcNextTile(StatDescriptor& descriptor);  // 1 while tiles remain
TESSARIN_API void StatCalcFinish(StatDescriptor& descriptor);

}
