/*
 * Turns map coordinates into pixel and tile numbers and back. A distance from the centre of the
 * tile grid's first cell is divided by the cell size and rounded to a pixel, which a flooring
 * division turns into a tile; higher levels are right shifts of that number. Columns grow with x,
 * but rows grow downwards, so their distances are origin minus y. RasterBand does this with its
 * own copy of a band's record.
 */
#include "quv/quv.h"
#include <algorithm>
#include <cfloat>
#include <cmath>

inline namespace tessarin {

namespace quv {

namespace {

// Converting a double that is out of range is undefined, so large values stop at the limits of
// int32_t. A NaN fails both comparisons and differs from itself, which gives 0.
int32_t toInt(double value) {
    return value >= INT32_MAX ? INT32_MAX : value <= INT32_MIN ? INT32_MIN : value == value ? int32_t(value) : 0;
}

int32_t pixelAt(double distance, double cell) { return cell > 0 ? toInt(std::floor(distance / cell + 0.5)) : 0; }

// The built-in division cuts towards 0, which would put pixel -1 into tile 0. With tiles of 128,
// -1 leaves a remainder and becomes tile -1, while -128 leaves none and keeps its quotient -1.
int32_t floorDivide(int32_t value, int32_t divisor) {
    if (divisor <= 0) return 0;
    const int32_t quotient = value / divisor;
    return value % divisor < 0 ? quotient - 1 : quotient;
}

// 5 and 6 become 2 and 3, then 1 and 1: two halvings. -1 stays -1 however far it is shifted, so it
// never meets 0.
int32_t halvings(int32_t first, int32_t last) {  // until both numbers are equal; 32 if they never are
    int32_t levels = 0;
    while (levels < 32 && (int64_t(first) >> levels) != (int64_t(last) >> levels)) ++levels;
    return levels;
}

}

bool QvEnvelope::isEmpty() const { return !(minX <= maxX && minY <= maxY); }

void QvEnvelope::getCellSizeCenter(int32_t width, int32_t height, double& cx, double& cy) const {
    cx = (maxX - minX) / std::max(width - 1, 1);
    cy = (maxY - minY) / std::max(height - 1, 1);
}

void QvEnvelope::getCellSizeCorner(int32_t width, int32_t height, double& cx, double& cy) const {
    cx = (maxX - minX) / std::max(width, 1);
    cy = (maxY - minY) / std::max(height, 1);
}

void QvEnvelope::toCellCorner(int32_t width, int32_t height) {
    double cx, cy;
    getCellSizeCenter(width, height, cx, cy);
    *this = {minX - cx / 2, minY - cy / 2, maxX + cx / 2, maxY + cy / 2};
}

void QvEnvelope::toCellCenter(int32_t width, int32_t height) {
    double cx, cy;
    getCellSizeCorner(width, height, cx, cy);
    *this = {minX + cx / 2, minY + cy / 2, maxX - cx / 2, maxY - cy / 2};
}

QvEnvelope QvEnvelope::getByCenter(int32_t, int32_t) const { return *this; }

bool IntEnvelope::isEmpty() const { return minColumn > maxColumn || minRow > maxRow; }

IntEnvelope IntEnvelope::getByLevel(int32_t levels) const {
    const int32_t shift = std::clamp(levels, 0, 31);
    return {minColumn >> shift, minRow >> shift, maxColumn >> shift, maxRow >> shift};
}

std::vector<IntEnvelope> IntEnvelope::split() const {
    std::vector<IntEnvelope> parts;
    for (const bool lowerRows : {false, true}) {
        for (const bool rightColumns : {false, true}) {
            // {-1, -1, 5, 0} gives columns -1 to -1 and 0 to 5, each with rows -1 and 0: four
            // parts. A side that the range does not reach gets a minimum above its maximum and is
            // dropped.
            const IntEnvelope part{rightColumns ? std::max(minColumn, 0) : minColumn, lowerRows ? std::max(minRow, 0) : minRow,
                                   rightColumns ? maxColumn : std::min(maxColumn, -1), lowerRows ? maxRow : std::min(maxRow, -1)};
            if (!part.isEmpty()) parts.push_back(part);
        }
    }
    return parts;
}

IntEnvelope IntEnvelope::square() const {
    const int32_t levels = std::max(halvings(minColumn, maxColumn), halvings(minRow, maxRow));
    if (isEmpty() || levels > 30) return *this;
    // At this level minimum and maximum lie in the same tile, so the minimum alone gives the
    // square: {5, 0, 6, 0} needs 2 levels, 5 >> 2 is 1, and the result covers columns 4 to 7 and
    // rows 0 to 3.
    const int64_t side = int64_t(1) << levels, column = minColumn >> levels, row = minRow >> levels;
    return {int32_t(column * side), int32_t(row * side), int32_t((column + 1) * side - 1), int32_t((row + 1) * side - 1)};
}

bool IntEnvelope::intersects(const IntEnvelope& other) const {
    // Empty ranges must be ruled out first: {1, 1, 0, 0} would pass the comparisons with {0, 0, 5,
    // 5}.
    return !isEmpty() && !other.isEmpty() && minColumn <= other.maxColumn && other.minColumn <= maxColumn
        && minRow <= other.maxRow && other.minRow <= maxRow;
}

bool IntEnvelope::contains(int32_t column, int32_t row) const {
    return column >= minColumn && column <= maxColumn && row >= minRow && row <= maxRow;
}

bool RasterMisc::cellSizeEqual(double a, double b, double coordinate) {
    return std::fabs(a - b) <= 1e-6 * std::max(std::fabs(a), std::fabs(b)) + 4 * DBL_EPSILON * std::fabs(coordinate);
}

void RasterBand::rebind(const QvRasterBand& band) {
    copy = band;
    copy.clearObjects();
}

void RasterBand::getFirstPixel(int32_t& column, int32_t& row) const {
    column = row = 0;
    if (copy.extent.isEmpty()) return;
    double cx, cy;
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    column = pixelAt(copy.extent.minX - copy.blockOriginX, cx);
    row = pixelAt(copy.blockOriginY - copy.extent.maxY, cy);
}

IntEnvelope RasterBand::getBlockExtentByLevel(int32_t level) const {
    if (copy.width < 1 || copy.height < 1 || copy.tileWidth < 1 || copy.tileHeight < 1) return {1, 1, 0, 0};
    int32_t column, row;
    getFirstPixel(column, row);
    // The last tile follows from the pixel count, not from the maximum of the extent: first pixel
    // -128 and width 384 end at pixel 255, so tiles of 128 run from -1 to 1.
    return IntEnvelope{floorDivide(column, copy.tileWidth), floorDivide(row, copy.tileHeight),
                       floorDivide(column + copy.width - 1, copy.tileWidth),
                       floorDivide(row + copy.height - 1, copy.tileHeight)}.getByLevel(level);
}

IntEnvelope RasterBand::getBlockExtentByLevel(const QvEnvelope& region, int32_t level) const {
    if (region.isEmpty()) return {1, 1, 0, 0};
    double cx, cy;
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    return IntEnvelope{floorDivide(pixelAt(region.minX - copy.blockOriginX, cx), copy.tileWidth),
                       floorDivide(pixelAt(copy.blockOriginY - region.maxY, cy), copy.tileHeight),
                       floorDivide(pixelAt(region.maxX - copy.blockOriginX, cx), copy.tileWidth),
                       floorDivide(pixelAt(copy.blockOriginY - region.minY, cy), copy.tileHeight)}.getByLevel(level);
}

void RasterBand::GetTileOrigin(double& x, double& y) const {
    const IntEnvelope tiles = getBlockExtentByLevel(0);
    double cx, cy;
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    x = copy.blockOriginX + double(tiles.minColumn) * copy.tileWidth * cx;
    y = copy.blockOriginY - double(tiles.minRow) * copy.tileHeight * cy;
}

QvEnvelope RasterBand::unionsCorner(const QvEnvelope& region) const {
    if (copy.extent.isEmpty()) return region;
    QvEnvelope bandCorner = copy.extent;
    // The region is in corner form; without this step the union would fall half a cell short
    // wherever the band reaches further.
    bandCorner.toCellCorner(copy.width, copy.height);
    return {std::min(bandCorner.minX, region.minX), std::min(bandCorner.minY, region.minY), std::max(bandCorner.maxX, region.maxX),
            std::max(bandCorner.maxY, region.maxY)};
}

bool RasterBand::isOriginMovedCorner(const QvEnvelope& region) const {
    double cx, cy;  // anything within half a cell is a matter of rounding
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    // A region in corner form that starts exactly with the origin cell already lies half a cell
    // before that cell's centre, so a full cell here leaves the same tolerance as half a cell in
    // isOriginMoved().
    return region.minX < copy.blockOriginX - cx || region.maxY > copy.blockOriginY + cy;
}

bool RasterBand::isOriginMoved(const QvEnvelope& region) const {
    double cx, cy;
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    return region.minX < copy.blockOriginX - cx / 2 || region.maxY > copy.blockOriginY + cy / 2;
}

bool RasterBand::equals(const QvEnvelope& region) const {
    double cx, cy;
    copy.extent.getCellSizeCenter(copy.width, copy.height, cx, cy);
    const auto same = [](double a, double b, double cell) {
        return std::fabs(a - b) <= 1e-6 * cell + 4 * DBL_EPSILON * std::max(std::fabs(a), std::fabs(b));
    };
    return same(copy.extent.minX, region.minX, cx) && same(copy.extent.maxX, region.maxX, cx)
        && same(copy.extent.minY, region.minY, cy) && same(copy.extent.maxY, region.maxY, cy);
}

IntEnvelope RasterBand::GetBlockExtent(const QvEnvelope& corner, double originX, double originY, double cellX, double cellY,
                                       int32_t tileWidth, int32_t tileHeight) {
    // Half a cell inwards leads from the corners to the centres of the outer cells. For corners 0
    // to 128, origin 0.5 and cell size 1, the right end is pixel 127 in tile 0; without it, pixel
    // 128 would add tile 1.
    return {floorDivide(pixelAt(corner.minX + cellX / 2 - originX, cellX), tileWidth),
            floorDivide(pixelAt(originY - corner.maxY + cellY / 2, cellY), tileHeight),
            floorDivide(pixelAt(corner.maxX - cellX / 2 - originX, cellX), tileWidth),
            floorDivide(pixelAt(originY - corner.minY - cellY / 2, cellY), tileHeight)};
}

void RasterBand::GetBlockOffsetXY(double xDistance, double yDistance, int32_t tileWidth, int32_t tileHeight, double cellX, double cellY,
                                  int32_t& pixelColumn, int32_t& pixelRow, int32_t& tileColumn, int32_t& tileRow) {
    pixelColumn = pixelAt(xDistance, cellX);
    pixelRow = pixelAt(yDistance, cellY);
    tileColumn = floorDivide(pixelColumn, tileWidth);
    tileRow = floorDivide(pixelRow, tileHeight);
}

}

}
