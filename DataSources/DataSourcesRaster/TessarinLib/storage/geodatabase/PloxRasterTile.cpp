/*
 * Builds the text keys that identify stored tiles, and the key ranges that cover a span of columns
 * in one row.
 */
#include "storage/geodatabase/PloxRasterTile.h"
#include <algorithm>
#include <cstring>

inline namespace tessarin {

namespace {

void appendHexDigits(std::wstring& text, uint32_t value, int digits) {
    for (int digit = digits - 1; digit >= 0; --digit) text += L"0123456789ABCDEF"[value >> (4 * digit) & 15];
}

void appendNumber(std::wstring& text, int32_t value) {
    if (value < 0) text += L'-';
    // Subtracting as unsigned also works for the smallest int32_t, whose negation would overflow.
    // Column -10 becomes "-000A".
    appendHexDigits(text, value < 0 ? 0u - uint32_t(value) : uint32_t(value), 4);
}

}

PloxRasterTile::PloxRasterTile() : tile{} { std::memcpy(tile.tag, "TiE", 4); }
PloxRasterTile::~PloxRasterTile() { std::memcpy(tile.tag, "eIt", 4); }

void PloxRasterTile::copy(const _QV_RasterTileRecord* other) {
    tile = *other;
    std::memcpy(tile.tag, "TiE", 4);
}

String PloxRasterTile::generateKey(int32_t bandId, int32_t level, int32_t row, int32_t column) {
    std::wstring key;
    // Two signed numbers of 5 characters after 8 + 2 digits make 20 at most. Band 5, level 1, row
    // 2, column -10 give "00000005010002-000A".
    key.reserve(20);
    appendHexDigits(key, uint32_t(bandId), 8);
    appendHexDigits(key, uint32_t(level), 2);
    appendNumber(key, row);
    appendNumber(key, column);
    return String(key);
}

bool PloxRasterTile::isStorable(int32_t level, int32_t row, int32_t column) {
    const auto fits = [](int32_t number) { return number >= -0xFFFF && number <= 0xFFFF; };
    return level >= 0 && level <= 255 && fits(row) && fits(column);
}

std::vector<PloxRasterTile::KeyRange> PloxRasterTile::keyRanges(int32_t bandId, int32_t level, int32_t row, int32_t minColumn,
                                                                int32_t maxColumn) {
    std::vector<KeyRange> ranges;
    const auto key = [&](int32_t column) { return generateKey(bandId, level, row, column); };
    // Columns -3 to 2 give the ranges -1 to -3 and 0 to 2. The negative one starts at its largest
    // column, because "-0001" sorts before "-0003". A reversed span gives no range.
    if (minColumn < 0 && minColumn <= maxColumn) ranges.push_back({key(std::min(maxColumn, -1)), key(minColumn)});
    if (maxColumn >= 0 && minColumn <= maxColumn) ranges.push_back({key(std::max(minColumn, 0)), key(maxColumn)});
    return ranges;
}

}
