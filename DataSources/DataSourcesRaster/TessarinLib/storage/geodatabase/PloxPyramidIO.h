#pragma once
#include "frame/api.h"
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

// Deletes the tiles of a band over a region. Failures are thrown as ComError.
class TESSARIN_API PloxPyramidIO {
public:
    explicit PloxPyramidIO(ITable* blockTable) : blockTable(blockTable) {}
    virtual ~PloxPyramidIO();

    int32_t bandId = 0;
    void deleteRegion(int32_t firstLevel, int32_t lastLevel, IntEnvelope tiles);  // tiles: range at firstLevel, in stored tile numbers

private:
    const ComPtr<ITable> blockTable;
};

}
