// Converts the statistics, colours and other properties of a stored band between the engine's records and the objects that callers use.
#pragma once
#include <vector>
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

int32_t EnginePixelType(rstPixelType type);  // 0: not supported
QV_INTERPOLATION_TYPE PyramidInterpolation(rstResamplingTypes method);  // the closest one

ComPtr<IRasterStatistics> StatisticsOf(const PloxRasterBandIO& band);  // null: none
ComPtr<IRasterHistogram> HistogramOf(const PloxRasterBandIO& band);
ComPtr<IRasterColormap> ColormapOf(const PloxRasterBandIO& band);

// Replaces both in the band's record; null removes that one.
void PutStatistics(PloxRasterBandIO& band, IRasterStatistics* statistics, IRasterHistogram* histogram);
// False if the engine's colormap, with a colour for each value from 0 on, cannot represent everything.
bool PutColormap(PloxRasterBandIO& band, IRasterColormap* colormap);

// Properties for which the tables have no field. They are stored with the key properties, in the property set of their band, and hidden
// from callers.
struct BandExtras {
    Variant noData;
    rstRepresentationType representation = rstRepresentationUnknown;
    double cellWidth = 0, cellHeight = 0;  // only for rasters with one column or row, whose stored extent gives no cell size; 0: not set
    int32_t skipFactorX = 1, skipFactorY = 1;  // of the statistics
    ComPtr<IRasterColormap> colormap;  // if the engine's cannot represent everything
    bool hasGrid = true;  // false: a dataset that takes the grid of the first raster that is written
};
// Removes the extras from the key properties and returns them, one for each band. isLine: the raster has one column or row.
std::vector<BandExtras> TakeExtras(IPropertySet* keyProperties, int32_t bands, bool isLine);
std::vector<BandExtras> ExtrasOf(const PloxRasterAttr& raster);  // from its key properties
std::vector<Variant> noDataOf(const std::vector<BandExtras>& bands);
void AddExtras(IPropertySet* keyProperties, const std::vector<BandExtras>& extras);  // throws

}
