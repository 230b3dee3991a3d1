// Pending edits of a band: what was written since the last commit, in small tiles, and the steps for undoing it.
#include "Modules/raster/RasterEditStore.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>
#include <deque>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>
#include "raster/BasicRasterHelpers.h"
#include "raster/ObjectLock.h"

inline namespace tessarin {

using rasterobject::pixelAt;

namespace {

// Has to stay 16 as long as the masks in Tile are uint16_t, with one bit for each column.
constexpr int32_t side = 16;  // of a tile: edits are often single pixels

// The pixels are stored row by row: column 3 of row 2 is at 2 * 16 + 3 = 35. A bit in valid means
// something only where the same bit in edited is set; an edited pixel that is not valid is a
// pending missing value.
struct Tile {
    std::vector<uint8_t> pixels;
    uint16_t edited[side] = {}, valid[side] = {};  // one row of pixels each, bit i for column i
};
using TilePointer = std::shared_ptr<const Tile>;  // shared with the steps before
using Tiles = std::unordered_map<uint64_t, TilePointer>;

// The row is in the upper half, so that sorted keys go through the tiles row by row and from left
// to right, which boxesOf relies on. Column 2 of row 1 gives 0x100000002.
uint64_t keyOf(int32_t column, int32_t row) { return uint64_t(uint32_t(row)) << 32 | uint32_t(column); }  // of a tile

// Copies the edits of a tile to a plane. Both corners are in pixels of the band.
void overlay(const Tile& tile, int32_t tileX, int32_t tileY, const PixelPlane& plane, int32_t left, int32_t top) {
    const size_t pixelSize = size_t(bytesPerPixel(plane.type)) * size_t(plane.values);
    // The part that both have in common, in pixels of the tile. For a tile at row 16 and a plane
    // of 4 rows from row 20 this is rows 4 to 7. If they do not meet, the end is not after the
    // start and nothing is copied.
    const int32_t firstRow = std::max(top - tileY, 0), endRow = std::min(top + plane.height - tileY, side),
                  firstColumn = std::max(left - tileX, 0), endColumn = std::min(left + plane.width - tileX, side);
    for (int32_t row = firstRow; row < endRow; ++row)
        for (int32_t column = firstColumn; column < endColumn; ++column) {
            // Pixels without an edit are left alone, so that what the plane already holds shows
            // through.
            if (!(tile.edited[row] >> column & 1)) continue;
            const size_t pixel = size_t(tileY + row - top) * size_t(plane.width) + size_t(tileX + column - left);
            std::memcpy(plane.as<uint8_t>() + pixel * pixelSize, &tile.pixels[size_t(row * side + column) * pixelSize], pixelSize);
            if (!plane.mask) continue;
            // Masks of planes begin with the highest bit, unlike those of tiles: pixel 10 is bit
            // 0x20 of byte 1.
            const auto bit = uint8_t(0x80 >> pixel % 8);
            plane.mask[pixel / 8] = uint8_t(tile.valid[row] >> column & 1 ? plane.mask[pixel / 8] | bit : plane.mask[pixel / 8] & ~bit);
        }
}

struct Box { int32_t left, top, right, bottom; };  // of pixels; right and bottom are exclusive

// All edited pixels and no others, in boxes that are each within one row of tiles.
std::vector<Box> boxesOf(const std::map<uint64_t, TilePointer>& tiles) {
    std::vector<Box> boxes;
    for (const auto& [key, tile] : tiles) {
        const int32_t tileX = int32_t(uint32_t(key)) * side, tileY = int32_t(key >> 32) * side;
        // The edited pixels that are not in a box yet. Each box takes its pixels out of this copy,
        // so none is in two boxes.
        uint16_t rest[side];
        std::copy(std::begin(tile->edited), std::end(tile->edited), rest);
        for (int32_t top = 0; top < side; ++top)
            while (rest[top]) {
                // The first run of edited pixels in the row: for the bits 0110 first is 1, width
                // is 2 and run is 0110 again.
                const int32_t first = std::countr_zero(rest[top]), width = std::countr_one(uint16_t(rest[top] >> first));
                const auto run = uint16_t(((1 << width) - 1) << first);
                int32_t bottom = top;
                // Extends the run downwards while the whole of it is edited. Row top itself
                // matches at the first turn, so the outer loop always gets ahead.
                for (; bottom < side && (rest[bottom] & run) == run; ++bottom) rest[bottom] = uint16_t(rest[bottom] & ~run);
                const Box box{tileX + first, tileY + top, tileX + first + width, tileY + bottom};
                // A box that continues the last one to the right with the same rows is joined to
                // it. An edit of 40 by 16 pixels from the corner of a tile gives boxes 16, 16 and
                // 8 wide, and so a single one 40 wide.
                Box* const last = boxes.empty() ? nullptr : &boxes.back();
                if (last && last->right == box.left && last->top == box.top && last->bottom == box.bottom) last->right = box.right;
                else boxes.push_back(box);
            }
    }
    return boxes;
}

// The map of tiles is the current state, and a step holds only the tiles that it changed, so undo
// and redo exchange pointers instead of pixels. A tile that a step holds is not modified any more:
// the next step to write there makes its own copy.
class RasterEditStore final : public ComObject<RasterEditStore, IRasterEditStore, IRasterTransaction2, IPendingEdits> {
public:
    HRESULT Init(IRasterBand* newBand, int32_t) override;  // called again when the band has grown
    HRESULT Overlay(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;
    // Takes no lock, hence the atomic flags. While a commit runs the answer is no and Write
    // refuses: an edit is either in the copy that Store takes or not accepted at all, so
    // FinishCommit discards none that came later.
    int32_t IsOpen(int32_t) override { return open && !committing; }

    HRESULT put_UndoLevels(int32_t newLevels) override;
    HRESULT Commit() override {
        // FinishCommit has to run after a failure too, as it clears the flag that the next Store
        // waits for. The error of storing takes precedence.
        const HRESULT storeStatus = Store(), finishStatus = FinishCommit(SUCCEEDED(storeStatus));
        return FAILED(storeStatus) ? storeStatus : finishStatus;
    }
    HRESULT Store() override;
    HRESULT FinishCommit(bool areStored) override;
    HRESULT Start() override;
    HRESULT End() override { open = false; return S_OK; }
    HRESULT Undo(int32_t count, int32_t* done) override;
    HRESULT get_UndoLevels(int32_t* result) override { return answer(levels, result); }
    HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) override;
    HRESULT GetDirtyExtent(IEnvelope** extent) override;

private:
    struct Step { Tiles others; };  // tiles as they were before the step, or, once undone, after it; null: no tile
    size_t pixelSize() const { return size_t(bytesPerPixel(type)); }
    Tile& tileFor(uint64_t key);
    std::pair<int32_t, int32_t> cornerOf(IPnt* topLeft, const PixelPlane& plane) const;
    void swap(Step& step);
    void drop();
    HRESULT write(const std::map<uint64_t, TilePointer>& edited) const;
    // Calls visit(tile, its column and row of pixels) for every tile with edits under a rectangle of pixels.
    template <class Visit> void visitTiles(int32_t x1, int32_t y1, int32_t x2, int32_t y2, Visit&& visit) const;

    IRasterBand* band = nullptr;  // owns this store
    int32_t width = 0, height = 0, levels = 0;
    rstPixelType type = rstPixelUnknown;
    Tiles tiles;
    // The newest step is at the back. Undo and redo work there, while steps beyond the number of
    // levels leave at the front.
    std::deque<Step> steps, undoneSteps;
    int32_t settledSteps = 0;  // steps that can no longer be undone, still pending
    std::atomic<bool> open = false, committing = false;
    bool hasMoved = false;  // by undo or redo since the open step began: the next edit begins another one
    // Has to be recursive, because Write and FinishCommit call Start while they hold it.
    mutable ObjectLock lock;
};

const RegisterClass<RasterEditStore> registration{CLSID_RasterEditStore, L"RasterEditStore"};

template <class Visit> void RasterEditStore::visitTiles(int32_t x1, int32_t y1, int32_t x2, int32_t y2, Visit&& visit) const {
    // Both corners are inclusive and are limited to the raster, so the divisions below see no
    // negative numbers.
    x1 = std::max(x1, 0), y1 = std::max(y1, 0), x2 = std::min(x2, width - 1), y2 = std::min(y2, height - 1);
    if (x1 > x2 || y1 > y2) return;
    const int32_t left = x1 / side, top = y1 / side, right = x2 / side, bottom = y2 / side;
    // Goes through the tiles that exist if the rectangle covers more places than that. All of a
    // raster of 10000 by 10000 pixels has 625 * 625 = 390625 places, often for a handful of tiles.
    // The order of visits differs between the two ways, so a visitor must not depend on it.
    if (int64_t(right - left + 1) * (bottom - top + 1) > int64_t(tiles.size())) {
        for (const auto& [key, tile] : tiles) {
            const int32_t column = int32_t(uint32_t(key)), row = int32_t(key >> 32);
            if (column >= left && column <= right && row >= top && row <= bottom) visit(*tile, column * side, row * side);
        }
        return;
    }
    for (int32_t row = top; row <= bottom; ++row)
        for (int32_t column = left; column <= right; ++column)
            if (const auto found = tiles.find(keyOf(column, row)); found != tiles.end()) visit(*found->second, column * side, row * side);
}

HRESULT RasterEditStore::Init(IRasterBand* newBand, int32_t) {
    const auto props = query<IRasterProps>(newBand);
    int32_t columns = 0, rows = 0;
    rstPixelType newType = rstPixelUnknown;
    if (!props) return E_INVALIDARG;
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    RETURN_IF_FAILED(props->get_PixelType(&newType));
    // Nothing has been changed before this, so a band that cannot tell its size or type leaves the
    // store as it was.
    std::lock_guard guard(lock);
    if (columns != width || rows != height) undoneSteps.clear();  // they are relative to another corner
    if (!band) type = newType;  // edits keep theirs
    band = newBand;
    width = columns;
    height = rows;
    return S_OK;
}

// The open step's own copy of a tile; the previous one is kept for undo.
Tile& RasterEditStore::tileFor(uint64_t key) {
    TilePointer& current = tiles[key];
    // Only the first write of a step to a tile is recorded, because emplace keeps an entry that
    // exists. Later writes would otherwise replace the state to return to. A null pointer is
    // recorded for a tile that did not exist.
    const bool isFirst = steps.empty() || steps.back().others.emplace(key, current).second;
    if (isFirst || !current) {
        auto newTile = current ? std::make_shared<Tile>(*current) : std::make_shared<Tile>();
        newTile->pixels.resize(side * side * pixelSize());
        current = newTile;
    }
    // Casting is allowed since the tile was created as non-const above, and by now it belongs to
    // the open step alone. Store shares tiles too, but writes are refused until its commit is
    // finished.
    return const_cast<Tile&>(*current);
}

// The corner of a block. Blocks that are farther away are moved next to the raster.
std::pair<int32_t, int32_t> RasterEditStore::cornerOf(IPnt* topLeft, const PixelPlane& plane) const {
    double x = 0, y = 0;
    topLeft->QueryCoords(&x, &y);
    // The limits keep left + plane.width from overflowing without bringing any pixel into view. On
    // a raster 40 wide, a block 10 wide at x = 1e12 gets the corner 40, and one far to the left
    // gets -10; both lie just outside. Rounding down puts -0.5 into column -1, not 0.
    return {std::clamp(pixelAt(std::floor(x)), -plane.width, width), std::clamp(pixelAt(std::floor(y)), -plane.height, height)};
}

HRESULT RasterEditStore::Write(IPnt* topLeft, IPixelBlock* block) {
    std::lock_guard guard(lock);
    const PixelPlane plane = planeOf(block, 0);
    // Only the size of a pixel is compared. The bytes are copied as they are, so the caller has to
    // supply them in the band's own type.
    if (!topLeft || !plane || size_t(bytesPerPixel(plane.type)) * size_t(plane.values) != pixelSize()) return E_INVALIDARG;
    if (!IsOpen(0)) return E_PENDING;
    // After an undo the last step in the list is an older one, and writing to it would mix this
    // edit with its own. Start begins a new step and forgets the undone ones, which no longer fit
    // the pixels.
    if (hasMoved) RETURN_IF_FAILED(Start());
    const auto [left, top] = cornerOf(topLeft, plane);
    const int32_t x1 = std::max(left, 0), y1 = std::max(top, 0), x2 = std::min(left + plane.width, width),
                  y2 = std::min(top + plane.height, height);
    for (int32_t y = y1; y < y2; ++y)
        for (int32_t x = x1; x < x2;) {
            Tile& tile = tileFor(keyOf(x / side, y / side));
            // Each turn copies the pixels up to the edge of the tile: columns 10 to 39 are copied
            // as 10 to 15, 16 to 31 and 32 to 39.
            const int32_t row = y % side, end = std::min(x2, (x / side + 1) * side);
            const size_t from = size_t(y - top) * size_t(plane.width) + size_t(x - left);
            std::memcpy(&tile.pixels[size_t(row * side + x % side) * pixelSize()], plane.as<uint8_t>() + from * pixelSize(),
                        size_t(end - x) * pixelSize());
            for (int32_t i = x; i < end; ++i) {
                const auto bit = uint16_t(1 << i % side);
                tile.edited[row] |= bit;
                tile.valid[row] = uint16_t(plane.isValid(from + size_t(i - x)) ? tile.valid[row] | bit : tile.valid[row] & ~bit);
            }
            x = end;
        }
    return S_OK;
}

HRESULT RasterEditStore::Overlay(IPnt* topLeft, IPixelBlock* block) {
    std::lock_guard guard(lock);
    const PixelPlane plane = planeOf(block, 0);
    if (!topLeft || !plane || size_t(bytesPerPixel(plane.type)) * size_t(plane.values) != pixelSize()) return E_INVALIDARG;
    const auto [left, top] = cornerOf(topLeft, plane);
    visitTiles(left, top, left + plane.width - 1, top + plane.height - 1,
               [&](const Tile& tile, int32_t tileX, int32_t tileY) { overlay(tile, tileX, tileY, plane, left, top); });
    return S_OK;
}

HRESULT RasterEditStore::Start() {
    std::lock_guard guard(lock);
    if (levels < 1) return E_PENDING;
    // Undone steps hold tiles that belong to the state before the new edits, so they cannot be
    // redone after them.
    undoneSteps.clear();
    steps.emplace_back();
    // The oldest step only loses its way back: its edits remain in the tiles and are committed
    // with the others. With two levels, the third Start leaves two steps and one settled.
    if (steps.size() > size_t(levels)) steps.pop_front(), ++settledSteps;
    open = true;
    hasMoved = false;
    return S_OK;
}

void RasterEditStore::swap(Step& step) {
    for (auto& [key, other] : step.others) {
        // The exchange makes the step its own opposite, so that the same function serves undo and
        // redo. A tile that did not exist on the other side comes back as null and is removed,
        // since visitors dereference every tile they find.
        TilePointer& current = tiles[key];
        std::swap(current, other);
        if (!current) tiles.erase(key);
    }
}

HRESULT RasterEditStore::Undo(int32_t count, int32_t* done) {
    std::lock_guard guard(lock);
    int32_t steppedOver = 0;
    // A positive count undoes, a negative one redoes, and zero moves nothing but tells how many
    // steps are held, including the settled ones.
    if (count == 0) steppedOver = int32_t(steps.size()) + settledSteps;  // how many are held
    std::deque<Step>&from = count > 0 ? steps : undoneSteps, &to = count > 0 ? undoneSteps : steps;
    // Having fewer steps than requested is no error; done tells how many were taken. The step
    // undone last is at the back of the other list and is therefore the first to be redone.
    for (; steppedOver < std::abs(count) && !from.empty(); ++steppedOver) {
        hasMoved = true;
        swap(from.back());
        to.push_back(std::move(from.back()));
        from.pop_back();
    }
    if (done) *done = steppedOver;
    return S_OK;
}

// The caller holds the lock. The number of levels is kept, so Start can begin a new step right
// away.
void RasterEditStore::drop() {
    tiles.clear();
    steps.clear();
    undoneSteps.clear();
    settledSteps = 0;
    open = false;
}

HRESULT RasterEditStore::put_UndoLevels(int32_t newLevels) {
    if (newLevels < 0) return E_INVALIDARG;
    std::lock_guard guard(lock);
    levels = newLevels;
    // Zero levels discard the pending edits. A lower number above zero keeps them all and only
    // settles the oldest steps.
    if (!levels) drop();
    for (; steps.size() > size_t(levels); ++settledSteps) steps.pop_front();
    return S_OK;
}

// Unlocked until FinishCommit is called: others are notified of the new pixels, and may query whether edits are pending.
HRESULT RasterEditStore::Store() {
    while (committing.exchange(true)) committing.wait(true);  // one after the other
    return guarded([&]() -> HRESULT {
        std::unique_lock guard(lock);
        // Sorted by key, as boxesOf needs it to join neighbouring tiles. Only pointers are copied.
        const std::map<uint64_t, TilePointer> edited(tiles.begin(), tiles.end());  // another thread may undo some meanwhile
        guard.unlock();
        return write(edited);
    });
}

HRESULT RasterEditStore::FinishCommit(bool areStored) {
    const std::lock_guard guard(lock);
    // Has to be determined before drop, which clears both. A caller that commits in the middle of
    // a step can then go on writing without another Start.
    const bool restarts = areStored && open && !tiles.empty();
    if (areStored) drop();
    const HRESULT result = restarts ? Start() : S_OK;
    // Cleared only after the edits are dropped, so that a commit waiting in Store does not write
    // them again. Waking one is enough, as it wakes the next when it finishes.
    committing = false;
    committing.notify_one();
    return result;
}

HRESULT RasterEditStore::write(const std::map<uint64_t, TilePointer>& edited) const {
    const auto pixels = query<IRawPixels>(band);
    ComPtr<IPnt> corner;
    ComPtr<IPixelBlockInit> block;
    if (!pixels) return E_PENDING;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
    // The blocks contain edited pixels only. Writing whole tiles would also put back neighbours
    // that were never edited, over whatever has been stored there since.
    for (const Box& box : boxesOf(edited)) {
        RETURN_IF_FAILED(block->Initialize(1, box.right - box.left, box.bottom - box.top, type));
        const auto pixelBlock = query<IPixelBlock>(block);
        const PixelPlane plane = planeOf(pixelBlock.get(), 0);
        const int32_t row = box.top / side;
        // A box may span several tiles but only one row of them: columns 10 to 39 need the tiles
        // 0, 1 and 2. All of them exist, because the boxes were made from the same map.
        for (int32_t column = box.left / side; column * side < box.right; ++column)
            overlay(*edited.at(keyOf(column, row)), column * side, row * side, plane, box.left, box.top);
        corner->PutCoords(box.left, box.top);
        // The boxes before a failure are already written. The edits stay pending, so the next
        // commit writes these again with the same pixels.
        RETURN_IF_FAILED(pixels->Write(corner.get(), pixelBlock.get()));
    }
    return S_OK;
}

HRESULT RasterEditStore::IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) {
    std::lock_guard guard(lock);
    bool found = false;
    visitTiles(x1, y1, x2, y2, [&](const Tile& tile, int32_t tileX, int32_t tileY) {
        // A visited tile need not have an edit under the rectangle, so its pixels are checked. For
        // columns 20 to 25 and a tile at 16 these are its columns 4 to 9.
        for (int32_t row = std::max(y1 - tileY, 0); !found && row <= std::min(y2 - tileY, side - 1); ++row)
            for (int32_t column = std::max(x1 - tileX, 0); !found && column <= std::min(x2 - tileX, side - 1); ++column)
                found = tile.edited[row] >> column & 1;
    });
    if (dirty) *dirty = found ? VARIANT_TRUE : VARIANT_FALSE;
    return found ? S_OK : S_FALSE;
}

HRESULT RasterEditStore::GetDirtyExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    std::lock_guard guard(lock);
    // Begins as an empty box; x2 is still -1 if there are no edits.
    int32_t x1 = width, y1 = height, x2 = -1, y2 = -1;
    visitTiles(0, 0, width - 1, height - 1, [&](const Tile& tile, int32_t tileX, int32_t tileY) {
        for (int32_t row = 0; row < side; ++row)
            for (int32_t column = 0; tile.edited[row] >> column; ++column)
                if (tile.edited[row] >> column & 1)
                    x1 = std::min(x1, tileX + column), x2 = std::max(x2, tileX + column), y1 = std::min(y1, tileY + row),
                    y2 = std::max(y2, tileY + row);
    });
    const auto geoDataset = query<IGeoDataset2>(band);
    ComPtr<IEnvelope> envelope;
    if (x2 < 0 || !geoDataset || geoDataset->get_NativeExtent(&envelope) < 0 || !envelope) return S_FALSE;
    WKSEnvelope box;
    envelope->QueryWKSEnvelope(&box);
    const double cellWidth = (box.xmax - box.xmin) / width, cellHeight = (box.ymax - box.ymin) / height;
    // Rows count downwards from ymax, and the last column and row are inclusive, hence the + 1.
    // For edits at (15, 15) and (16, 16) in 40 by 40 cells of size 1 from the origin, y goes from
    // 40 - 17 = 23 to 40 - 15 = 25.
    envelope->PutCoords(box.xmin + x1 * cellWidth, box.ymax - (y2 + 1) * cellHeight, box.xmin + (x2 + 1) * cellWidth,
                        box.ymax - y1 * cellHeight);
    ComPtr<IGeodataXform> xform;
    geoDataset->get_GeodataXform(&xform);
    if (xform) RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, envelope.get()));
    *result = envelope.detach();
    return S_OK;
}

}

}
