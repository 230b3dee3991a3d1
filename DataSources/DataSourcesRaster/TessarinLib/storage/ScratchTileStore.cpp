/*
 * Keeps a temporary raster as one file per square tile, grouped in one folder per tile row. Write
 * and Read both go through forEachTile, which clips the block to the raster and hands each touched
 * tile to a visitor. Write loads a tile, copies the block's part into it and stores it again; Read
 * copies from the tile into the block. Init has to succeed first: without it the raster is 0 by 0,
 * so each block lies outside and no tile is touched.
 */
#include "storage/ScratchTileStore.h"
#include <algorithm>
#include <cerrno>
#include <random>
#include <sys/stat.h>
#include "pixelops/copying.h"
#include "raster/BasicRasterHelpers.h"
#include "storage/clearing.h"

inline namespace tessarin {

using rasterobject::shapeOf;

namespace {

// SafeArrayDestroy refuses an array that is still locked, so each successful SafeArrayAccessData
// needs its SafeArrayUnaccessData before the owner goes out of scope.
struct SafeArrayOwner {
    SAFEARRAY* array = nullptr;
    ~SafeArrayOwner() { if (array) SafeArrayDestroy(array); }
};

constexpr int32_t spareBytes = 3;  // the converter may read that far beyond its input

}

HRESULT WrensTempRasterDs::Init(const String& prefix, int32_t newWidth, int32_t newHeight, int32_t newTileSize) {
    if (prefix.IsEmpty() || newWidth < 1 || newHeight < 1 || newTileSize < 2) return E_FAIL;
    return guarded([&] {
        Clear();
        std::random_device random;
        for (int32_t attempt = 0; attempt < 10; ++attempt) {
            const String candidate = GetTempPath() + L"\\" + prefix + String().Format(L"_%d\\", int32_t(random() % 10000));
            // Creating the folder is also the test whether the name is free, so two processes
            // cannot pick the same one. A taken name leads to another random number; other errors
            // end the search.
            if (mkdir(HostPath(candidate).c_str(), 0700) != 0) {  // never a folder of another process
                if (errno == EEXIST) continue;
                return E_FAIL;
            }
            // Set only once the folder has been created here, because Clear deletes whatever this
            // names.
            folder = candidate;
            width = newWidth, height = newHeight, tileSize = newTileSize;
            return S_OK;
        }
        return E_FAIL;
    });
}

void WrensTempRasterDs::Clear() {
    if (!folder.IsEmpty()) File::DeleteDirectory(folder);
    // With an empty name a second Clear deletes nothing, and with a size of 0 later blocks fall
    // outside the raster.
    folder = String();
    width = height = tileSize = 0;
}

HRESULT WrensTempRasterDs::readTile(int32_t row, int32_t column, IPixelBlock* tile) {
    File file(rowFolder(row) + String().Format(L"%d.bin", column));
    // Only a missing file means an unwritten tile. If other errors did too, Write would start from
    // an empty tile and replace the stored pixels.
    if (!file.Open(1, 1, 0, 0, 0)) return errno == ENOENT ? S_FALSE : E_FAIL;
    const int64_t length = file.GetLength64();
    // Keeps the length plus the spare bytes within int32_t.
    if (length < 0 || length > INT32_MAX - spareBytes) return E_FAIL;
    const SAFEARRAYBOUND bound{uint32_t(length + spareBytes), 0};
    SafeArrayOwner bytes{SafeArrayCreate(VT_UI1, 1, &bound)};
    void* data = nullptr;
    if (!bytes.array || FAILED(SafeArrayAccessData(bytes.array, &data))) return E_OUTOFMEMORY;
    const bool isComplete = file.Read(data, int32_t(length)) == length;
    SafeArrayUnaccessData(bytes.array);
    if (!isComplete) return E_FAIL;
    ComPtr<IPixelBlockBytes> converter;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlockBytes, converter));
    const HRESULT hr = converter->Import(bytes.array, tile);
    return hr == E_INVALIDARG ? E_FAIL : hr;  // written with other planes or another type
}

HRESULT WrensTempRasterDs::writeTile(int32_t row, int32_t column, IPixelBlock* tile) {
    const String rowPath = rowFolder(row);
    // Creating the folder fails for the second tile of a row, since it exists by then; that is no
    // error.
    if (!CreateDirectoryW(rowPath) && !FileSystemPath(rowPath).IsDirectory()) return E_FAIL;
    ComPtr<IPixelBlockBytes> converter;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlockBytes, converter));
    SafeArrayOwner bytes;
    RETURN_IF_FAILED(converter->Export(tile, 0, &bytes.array));
    void* data = nullptr;
    int32_t lastIndex = -1;
    // The upper bound is the last index, not the count: 10 bytes give 9, hence the + 1 below.
    RETURN_IF_FAILED(SafeArrayGetUBound(bytes.array, 1, &lastIndex));
    RETURN_IF_FAILED(SafeArrayAccessData(bytes.array, &data));
    const String path = rowPath + String().Format(L"%d.bin", column), newPath = path + L".new";
    File file(newPath);
    const bool isWritten = file.Create(1, 0) && file.Write(data, lastIndex + 1) == lastIndex + 1;
    SafeArrayUnaccessData(bytes.array);
    // Close stands first so that the file is closed even after a failed write, and an error on
    // closing counts too.
    if (!file.Close() || !isWritten) {
        DeleteFileW(newPath);
        return E_FAIL;
    }
    // A file that replaces another one, or is truncated first, is flushed to disk at once: scratch data need not wait for that.
    DeleteFileW(path);
    return MoveFileW(newPath, path) ? S_OK : E_FAIL;
}

// Calls visit(row, column, tile, x, y) for each tile that the block touches, (x, y) being the block's corner in the tile.
template <class Visit> HRESULT WrensTempRasterDs::forEachTile(IPnt* origin, IPixelBlock* block, const Visit& visit) {
    const auto shape = shapeOf(block);
    double left = 0, top = 0;
    RETURN_IF_FAILED(origin->QueryCoords(&left, &top));
    // Saturated and then widened to 64 bits, so that adding the block's size cannot overflow.
    const int64_t x = saturated<int32_t>(left), y = saturated<int32_t>(top);
    const int64_t x0 = std::max<int64_t>(x, 0), y0 = std::max<int64_t>(y, 0), x1 = std::min<int64_t>(x + shape.width, width),
                  y1 = std::min<int64_t>(y + shape.height, height);
    if (x0 >= x1 || y0 >= y1) return S_OK;
    if (!isStorable(shape.type)) return E_NOTIMPL;
    ComPtr<IPixelBlock> tile;
    // One block serves all tiles in turn and still holds the previous tile, so a visitor must fill
    // or clear it before use.
    RETURN_IF_FAILED(makeBlock(shape.planes, tileSize, tileSize, shape.type, tile));
    // With tiles of 3 pixels, a block 3 wide at x = 1 ends before 4 and touches columns 0 and 1.
    // The visitor gets x = 1 for the first and 1 - 3 = -2 for the second.
    for (int32_t row = int32_t(y0 / tileSize); int64_t(row) * tileSize < y1; ++row)
        for (int32_t column = int32_t(x0 / tileSize); int64_t(column) * tileSize < x1; ++column)
            RETURN_IF_FAILED(visit(row, column, tile.get(), int32_t(x - int64_t(column) * tileSize), int32_t(y - int64_t(row) * tileSize)));
    return S_OK;
}

HRESULT WrensTempRasterDs::Write(IPnt* origin, IPixelBlock* block) {
    if (!origin || !block) return E_POINTER;
    return guarded([&] {
        return forEachTile(origin, block, [&](int32_t row, int32_t column, IPixelBlock* tile, int32_t x, int32_t y) {
            const HRESULT hr = readTile(row, column, tile);
            RETURN_IF_FAILED(hr);
            if (hr == S_FALSE) clearBlock(tile);
            // Clipped at the edge of the raster.
            const int64_t columns = width - int64_t(column) * tileSize - std::max(x, 0),
                          rows = height - int64_t(row) * tileSize - std::max(y, 0);
            // In a raster 7 wide with tiles of 3, column 2 starts at 6, so a block at x = 6 may
            // fill 7 - 6 - 0 = 1 column of it.
            RETURN_IF_FAILED(Copy(x, y, int32_t(columns), int32_t(rows), nullptr, block, tile));
            return writeTile(row, column, tile);
        });
    });
}

HRESULT WrensTempRasterDs::Read(IPnt* origin, IPixelBlock* block) {
    if (!origin || !block) return E_POINTER;
    return guarded([&] {
        // Pixels outside the raster or in unwritten tiles are not copied below and keep this
        // state.
        clearBlock(block);
        return forEachTile(origin, block, [&](int32_t row, int32_t column, IPixelBlock* tile, int32_t x, int32_t y) {
            const HRESULT hr = readTile(row, column, tile);
            // The offsets change sign because the block is now the target: (-x, -y) is the tile's
            // corner as seen from the block.
            return hr == S_OK ? Copy(-x, -y, {}, false, tile, block) : FAILED(hr) ? hr : S_OK;
        });
    });
}

}
