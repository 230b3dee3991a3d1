// Statistics between datasets, and names of storage formats.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Band by band, where the target has none. E_INVALIDARG for another number of bands.
TESSARIN_API HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target);
// Of several rasters as if they were one. Either result may be null, but not both.
TESSARIN_API HRESULT AggregateHistogramStatistics(IRasterStatisticsArray* statistics, IRasterHistogramArray* histograms,
                                                  IRasterStatistics** mergedStatistics, IRasterHistogram** mergedHistogram);
// The format for a compression. DeriveRasterFormat (TableNames.h) tells it by a path.
TESSARIN_API HRESULT DeriveFormat(IRasterStorageDef* definition, String& format, String& extension);
// Puts JPEG 2000 for the format "JP2"; all others keep the compression that is there.
TESSARIN_API HRESULT DeriveCompression(IRasterStorageDef* definition, const wchar_t* format);
TESSARIN_API norvRasterCompressionType ConvertToRasterCompressionType(const wchar_t* name);
TESSARIN_API norvCachedRasterCompressionType ConvertToCachedRasterCompressionType(const wchar_t* name);

namespace RasterUtil {

// Whether the source has statistics that hold for the target: bands, pixel type and NoData value are the same, and its extent lies in that
// of the source.
TESSARIN_API bool CanCopyStats(IRasterDataset* source, IRasterDataset* target);

}

}
