#pragma once
#include <vector>
#include "frame/api.h"
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

// Selects the tiles of a raster to read: a level, some bands or all, a range of tiles or all. Failures are thrown as ComError.
class TESSARIN_API PloxRasterConstraint {
public:
    PloxRasterConstraint() = default;
    explicit PloxRasterConstraint(const PloxRasterConstraint* other);
    virtual ~PloxRasterConstraint();
    PloxRasterConstraint(const PloxRasterConstraint&) = default;
    PloxRasterConstraint& operator=(const PloxRasterConstraint&) = default;

    // Sequence numbers from 1, in the order of reading; E_INVALIDARG for duplicates.
    void setBands(int32_t count, const int32_t* numbers);
    const std::vector<int32_t>& getBands() const { return bands; }  // empty: all
    // Tile columns and rows, inclusive, counted from the band's first tile at the level.
    void setEnvelope(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow);
    void getEnvelope(int32_t& minColumn, int32_t& minRow, int32_t& maxColumn, int32_t& maxRow) const;
    bool hasEnvelope() const { return limited; }

    int32_t level = 0;
    int32_t extra = 0;  // for the caller's use, copied with the rest

private:
    char tag[4] = {'F', 't', 'R', 0};  // the destructor changes it to "rTf"
    std::vector<int32_t> bands;
    bool limited = false;
    IntEnvelope envelope{0, 0, 0, 0};
};

}
