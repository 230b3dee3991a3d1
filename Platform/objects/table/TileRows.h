#pragma once
#include <functional>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct TileRow {  // a tile of a band, as stored in the table
    int32_t bandId, level, row, column;
    const uint8_t* data;  // as stored, encoded; valid only during the call of the visitor
    int32_t length;
};
using TileVisitor = std::function<HRESULT(const TileRow& tile)>;  // S_FALSE ends the reading; so does a failure, which Read returns

// Reads the tiles of a raster, on any number of threads at the same time. Implemented by the tables "fras_blk_...".
struct ITileRows : IUnknown {
    static constexpr GUID iid = "{A46F9B64-8995-4D6C-98ED-7CF9290B0015}"_guid;
    // Reads every tile whose "block_key" is between both keys, inclusive, in the order of the keys. S_OK also if there is none, or if the
    // visitor ended the reading. Writers are not blocked: threads that take part in a change see what was written in it, all others the
    // last committed state. The visitor may read further tiles, but must not write.
    virtual HRESULT Read(const wchar_t* firstKey, const wchar_t* lastKey, const TileVisitor& visitor) = 0;
};

}
