// Statistics between datasets, and names of storage formats.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target);
TESSARIN_API HRESULT AggregateHistogramStatistics(IRasterStatisticsArray* statistics, IRasterHistogramArray* histograms,
                                                  IRasterStatistics** mergedStatistics, IRasterHistogram** mergedHistogram);
// The format for a compression. DeriveRasterFormat (TableNames.h) tells it by a path.
TESSARIN_API HRESULT DeriveFormat(IRasterStorageDef* definition, String& format, String& extension);
TESSARIN_API HRESULT DeriveCompression(IRasterStorageDef* definition, const wchar_t* format);
TESSARIN_API norvRasterCompressionType ConvertToRasterCompressionType(const wchar_t* name);
TESSARIN_API norvCachedRasterCompressionType ConvertToCachedRasterCompressionType(const wchar_t* name);

namespace RasterUtil {

TESSARIN_API bool CanCopyStats(IRasterDataset* source, IRasterDataset* target);

}

}
