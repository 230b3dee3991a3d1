#pragma once
#include <functional>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct TileRow {  // a tile of a band, as the table holds it
    int32_t bandId, level, row, column;
    const uint8_t* data;  // as stored, encoded; lent for the call of the visitor
    int32_t length;
};
using TileVisitor = std::function<HRESULT(const TileRow& tile)>;  // S_FALSE ends the reading, a failure ends it and is passed on

// Reads the tiles of a raster, at the same time on as many threads as like to. Answered by tables "fras_blk_...".
struct ITileRows : IUnknown {
    static constexpr GUID iid = "{A46F9B64-8995-4D6C-98ED-7CF9290B0015}"_guid;
    // Every tile whose "block_key" lies between both keys, these included, in the order of the keys. S_OK too when there is none, or when
    // the visitor ended it. No lock keeps anybody from writing: a thread that takes part in a change finds what was written in it, all
    // others the last finished state. The visitor may read further tiles, but writes nothing.
    virtual HRESULT Read(const wchar_t* firstKey, const wchar_t* lastKey, const TileVisitor& visitor) = 0;
};

}
