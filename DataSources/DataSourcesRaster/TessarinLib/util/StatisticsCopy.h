// Copying and merging statistics, and names of storage formats.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Copies statistics and histograms to the bands of the target that have none. E_INVALIDARG if the numbers of bands differ.
TESSARIN_API HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target);
// Merges the statistics and histograms of several rasters as if they were one. Either result may be null, but not both.
TESSARIN_API HRESULT AggregateHistogramStatistics(IRasterStatisticsArray* statistics, IRasterHistogramArray* histograms,
                                                  IRasterStatistics** mergedStatistics, IRasterHistogram** mergedHistogram);
// Determines the format by the compression. DeriveRasterFormat (TableNames.h) determines it by a path.
TESSARIN_API HRESULT DeriveFormat(IRasterStorageDef* definition, String& format, String& extension);
// Sets JPEG 2000 compression for the format "JP2"; for all others, the compression is unchanged.
TESSARIN_API HRESULT DeriveCompression(IRasterStorageDef* definition, const wchar_t* format);
TESSARIN_API norvRasterCompressionType ConvertToRasterCompressionType(const wchar_t* name);
TESSARIN_API norvCachedRasterCompressionType ConvertToCachedRasterCompressionType(const wchar_t* name);

namespace RasterUtil {

// Whether the source has statistics that are valid for the target: number of bands, pixel type and NoData value are the same, and the
// target's extent lies in that of the source.
TESSARIN_API bool CanCopyStats(IRasterDataset* source, IRasterDataset* target);

}

}
