// What a stored band has beside its pixels: between the engine's records and the objects that callers know.
#pragma once
#include <vector>
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

int32_t EnginePixelType(rstPixelType type);  // 0: it has none
QV_INTERPOLATION_TYPE PyramidInterpolation(rstResamplingTypes method);  // the one that comes nearest

ComPtr<IRasterStatistics> StatisticsOf(const PloxRasterBandIO& band);  // null: none
ComPtr<IRasterHistogram> HistogramOf(const PloxRasterBandIO& band);
ComPtr<IRasterColormap> ColormapOf(const PloxRasterBandIO& band);

// Into the record; both null take the statistics away.
void PutStatistics(PloxRasterBandIO& band, IRasterStatistics* statistics, IRasterHistogram* histogram);
// False when the engine's colormap, a colour for each value from 0 on, does not tell all.
bool PutColormap(PloxRasterBandIO& band, IRasterColormap* colormap);

// What the tables have no field for. It lies among the key properties, in the set of its band, and no caller finds it there.
struct BandExtras {
    Variant noData;
    rstRepresentationType representation = rstRepresentationUnknown;
    double cellWidth = 0, cellHeight = 0;  // of a raster of one column or row; 0: the extent tells it
    int32_t skipFactorX = 1, skipFactorY = 1;  // of the statistics
    ComPtr<IRasterColormap> colormap;  // what the engine's does not tell
    bool hasGrid = true;  // false: a dataset that takes the grid of the first raster that is written
};
// Removes them from the key properties. isLine: the raster has one column or row.
std::vector<BandExtras> TakeExtras(IPropertySet* keyProperties, int32_t bands, bool isLine);
std::vector<BandExtras> ExtrasOf(const PloxRasterAttr& raster);  // its properties keep them
std::vector<Variant> noDataOf(const std::vector<BandExtras>& bands);
void AddExtras(IPropertySet* keyProperties, const std::vector<BandExtras>& extras);  // throws

}
