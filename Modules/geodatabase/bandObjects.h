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

// Replaces the statistics and the histogram in the band's record, or removes the one that is null.
void PutStatistics(PloxRasterBandIO& band, IRasterStatistics* statistics, IRasterHistogram* histogram);
// False if the engine's colormap, which only has a colour for each value from 0 on, cannot represent all of `colormap`.
bool PutColormap(PloxRasterBandIO& band, IRasterColormap* colormap);

// Properties for which the tables have no field. They are stored with the key properties, in the property set of their band, and hidden
// from callers.
struct BandExtras {
    Variant noData;
    rstRepresentationType representation = rstRepresentationUnknown;
    double cellWidth = 0, cellHeight = 0;  // only for rasters with one column or row, whose stored extent gives no cell size; 0: not set
    int32_t skipFactorX = 1, skipFactorY = 1;  // of the statistics
    ComPtr<IRasterColormap> colormap;  // null if the engine's colormap can represent it completely
    bool hasGrid = true;  // false: the dataset has no grid yet, and takes that of the first raster written to it
};
// Removes the extras from the key properties and returns them, one for each band. isLine: the raster has one column or row.
std::vector<BandExtras> TakeExtras(IPropertySet* keyProperties, int32_t bands, bool isLine);
std::vector<BandExtras> ExtrasOf(const PloxRasterAttr& raster);  // from its key properties
std::vector<Variant> noDataOf(const std::vector<BandExtras>& bands);
void AddExtras(IPropertySet* keyProperties, const std::vector<BandExtras>& extras);  // throws

}
