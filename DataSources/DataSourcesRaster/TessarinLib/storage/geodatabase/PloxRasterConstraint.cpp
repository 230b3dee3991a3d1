/*
 * Holds the choice of bands and tiles for a reader; band numbers are checked before they are
 * stored, an envelope is taken as given.
 */
#include "storage/geodatabase/PloxRasterConstraint.h"
#include <algorithm>
#include <cstring>

inline namespace tessarin {

PloxRasterConstraint::PloxRasterConstraint(const PloxRasterConstraint* other) {
    if (!other) throw ComError(E_POINTER);
    *this = *other;
}

PloxRasterConstraint::~PloxRasterConstraint() { std::memcpy(tag, "rTf", 4); }

void PloxRasterConstraint::setBands(int32_t count, const int32_t* numbers) {
    if (!numbers && count > 0) throw ComError(E_POINTER);
    if (!numbers || count < 1) throw ComError(E_INVALIDARG);
    // Duplicates are found in a sorted copy because the caller's order must survive: {3, 1, 2} is
    // kept as it is, {3, 1, 3} sorts to {1, 3, 3} and is refused. The old list stays until all
    // checks have passed.
    std::vector<int32_t> newBands(numbers, numbers + count), sorted = newBands;
    std::sort(sorted.begin(), sorted.end());
    if (sorted.front() < 1 || std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end()) throw ComError(E_INVALIDARG);
    bands = std::move(newBands);
}

void PloxRasterConstraint::setEnvelope(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow) {
    envelope = {minColumn, minRow, maxColumn, maxRow};
    limited = true;
}

void PloxRasterConstraint::getEnvelope(int32_t& minColumn, int32_t& minRow, int32_t& maxColumn, int32_t& maxRow) const {
    minColumn = envelope.minColumn;
    minRow = envelope.minRow;
    maxColumn = envelope.maxColumn;
    maxRow = envelope.maxRow;
}

}
