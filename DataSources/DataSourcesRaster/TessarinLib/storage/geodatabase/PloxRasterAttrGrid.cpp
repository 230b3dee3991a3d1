// The grids of a stored raster and of its levels.
#include <cmath>
#include "storage/geodatabase/PloxRasterAttr.h"

// Computes the size, extent and tile offsets of a stored raster at any pyramid level from the
// record of its first band. gridOf halves the pixel range of the full raster once per level, and
// both getImageSize and getExtent build on its result. getCellSize supplies the full-resolution
// cell, which getExtent doubles per level.
inline namespace tessarin {

namespace {

// Reads only the first element of the list. A missing, non-numeric, infinite or non-positive value
// gives 0, which getCellSize takes as a cue for its next fallback.
double storedCellSize(IPropertySet* keyProperties, BSTR name) {  // of the first band; 0: none
    Variant list, size;
    if (!keyProperties || keyProperties->GetProperty(L"BandProperties"_bstr, &list) != S_OK) return 0;
    ComPtr<IUnknown> element;
    const auto elements = query<IArray>(list.Object());
    if (!elements || FAILED(elements->get_Element(0, &element))) return 0;
    const auto properties = query<IPropertySet>(element);
    if (!properties || properties->GetProperty(name, &size) != S_OK || !size.IsNumeric()) return 0;
    const double value = double(size);
    return value > 0 && std::isfinite(value) ? value : 0;
}

struct Grid {  // of a level; pixels are relative to the origin of the tile grid
    int32_t column, row, endColumn, endRow;
};

Grid gridOf(const QvRasterBand& band, int32_t level) {
    if (level < 0) throw ComError(E_INVALIDARG);
    Grid grid;
    RasterBand(band).getFirstPixel(grid.column, grid.row);
    grid.endColumn = grid.column + band.width;
    grid.endRow = grid.row + band.height;
    for (int32_t i = 0; i < level; ++i) {
        // The start rounds down and the end up, so a half-covered pixel still counts. Columns 5 to
        // 12 (end excluded) become 2 to 6 and then 1 to 3. The shift also rounds negative starts
        // down: -3 gives -2.
        grid = {grid.column >> 1, grid.row >> 1, (grid.endColumn + 1) >> 1, (grid.endRow + 1) >> 1};
    }
    return grid;
}

// The remainder of a negative number is negative in C++, so the side is added: pixel -1 in tiles
// of 128 gives 127.
int32_t inTile(int32_t pixel, int32_t side) { return (pixel % side + side) % side; }

}

// The extent decides first, then the band's key properties, or the raster's if the band has none.
// A side that is still unknown copies the other one, and 1 is the last resort.
void PloxRasterAttr::getCellSize(double& cellWidth, double& cellHeight) const {
    const QvRasterBand& band = firstBand().record();
    band.extent.getCellSizeCenter(band.width, band.height, cellWidth, cellHeight);
    if (cellWidth > 0 && cellHeight > 0) return;
    ComPtr<IPropertySet> properties;
    firstBand().getKeyProps(&properties);
    if (!properties) properties = keyProperties;
    if (!(cellWidth > 0)) cellWidth = storedCellSize(properties.get(), L"CellWidth"_bstr);
    if (!(cellHeight > 0)) cellHeight = storedCellSize(properties.get(), L"CellHeight"_bstr);
    if (!(cellWidth > 0)) cellWidth = cellHeight > 0 ? cellHeight : 1;
    if (!(cellHeight > 0)) cellHeight = cellWidth;
}

void PloxRasterAttr::getImageSize(int32_t& width, int32_t& height, int32_t& columnOffset, int32_t& rowOffset, int32_t& count,
                                  int32_t level) const {
    const QvRasterBand& band = firstBand().record();
    const Grid grid = gridOf(band, level);
    width = grid.endColumn - grid.column;
    height = grid.endRow - grid.row;
    columnOffset = inTile(grid.column, band.tileWidth);
    rowOffset = inTile(grid.row, band.tileHeight);
    count = bandCount;
}

void PloxRasterAttr::getExtent(QvEnvelope& extent, double& xOffset, double& yOffset, int32_t level, double* cellWidth,
                               double* cellHeight) const {
    const QvRasterBand& band = firstBand().record();
    const Grid grid = gridOf(band, level);
    double cx, cy;
    getCellSize(cx, cy);
    // The corner is taken with the full-resolution cell, before scaling, because levels share this
    // corner but not their pixel centres.
    const double x0 = band.blockOriginX - cx / 2, y0 = band.blockOriginY + cy / 2;  // the grid's corner
    cx = std::ldexp(cx, level);
    cy = std::ldexp(cy, level);
    // Half a pixel is taken off each side to get from edges to centres. With the corner at 0,
    // cells of 20 and columns 2 to 6, x runs from 50 to 110.
    extent = {x0 + (grid.column + 0.5) * cx, y0 - (grid.endRow - 0.5) * cy, x0 + (grid.endColumn - 0.5) * cx, y0 - (grid.row + 0.5) * cy};
    xOffset = inTile(grid.column, band.tileWidth) * cx;
    // Negative because rows run downwards while y grows upwards.
    yOffset = -inTile(grid.row, band.tileHeight) * cy;
    if (cellWidth && cellHeight) {
        *cellWidth = cx;
        *cellHeight = cy;
    }
}

}
