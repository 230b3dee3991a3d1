#pragma once
#include <optional>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/PixelSet.h"

inline namespace tessarin {

struct MaskedBand {
    GDALRasterBand* pixels;
    const PixelSet* present = nullptr;  // the valid pixels; null: those of the band's own mask
};

// A value that no valid pixel has in any of the bands, which are of one integer type: the highest of an unsigned type or the lowest of a
// signed one if it is unused. None if all values are used, and for other types.
std::optional<double> findUnusedValue(const std::vector<MaskedBand>& bands);

bool storeMissingAs(double value, const MaskedBand& band);  // writes it into each missing pixel

}
