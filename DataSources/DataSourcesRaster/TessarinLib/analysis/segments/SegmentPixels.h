// Iterates over the tiles of index rasters, and maps pixels to the rows of their segments.
#pragma once
#include <vector>
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

// Maps identifiers to rows; -1 for an identifier without a row.
class SegmentRows {
public:
    SegmentRows(const std::vector<int32_t>& mapper, int32_t segments, int32_t lowest = 1)
        : mapper(mapper), segments(segments), lowest(lowest) {
        if (mapper.empty()) end = segments;
        else if (mapper.size() == 2 && segments > 2) first = mapper[0], end = mapper[1];
        else isList = true;
    }
    int32_t operator()(int32_t identifier) const {
        if (identifier < lowest) return -1;
        if (!isList) {
            const int64_t row = int64_t(identifier) - first;
            return row >= 0 && identifier < end && row < segments ? int32_t(row) : -1;
        }
        if (identifier < 0 || size_t(identifier) >= mapper.size()) return -1;
        const int32_t row = mapper[size_t(identifier)];
        return row < segments ? row : -1;
    }

private:
    const std::vector<int32_t>& mapper;
    const int32_t segments, lowest;
    int32_t first = 0, end = 0;
    bool isList = false;
};

// Calls visit(pixel, row, x, y) for each valid pixel of a segment with a row. Without a mask, no pixel is valid.
template <class Visit> void forEachSegmentPixel(const PixelPlane& index, const SegmentRows& rows, const Visit& visit) {
    if (!index.mask) return;
    const int32_t* const identifiers = index.as<int32_t>();
    size_t pixel = 0;
    for (int32_t y = 0; y < index.height; ++y)
        for (int32_t x = 0; x < index.width; ++x, ++pixel)
            if (index.isValid(pixel))
                if (const int32_t row = rows(identifiers[pixel]); row >= 0) visit(pixel, size_t(row), x, y);
}

inline HRESULT indexPlane(IPixelBlock* block, PixelPlane& plane) {
    if (!block) return E_POINTER;
    plane = planeOf(block, 0);
    return plane && plane.type == rstPixelS32 && plane.values == 1 ? S_OK : E_FAIL;
}

struct IndexRasterTiles {
    int32_t width = 0, height = 0, columns = 0, rows = 0;  // pixels of a tile; tiles
    double x0 = 0, y0 = 0;  // pixel at which the first tile begins

    HRESULT cover(IRaster* raster) {
        const auto props = query<IRasterProps>(raster);
        int32_t rasterWidth = 0, rasterHeight = 0;
        if (!props) return E_FAIL;
        if (width < 1 || height < 1) return E_INVALIDARG;
        RETURN_IF_FAILED(props->get_Width(&rasterWidth));
        RETURN_IF_FAILED(props->get_Height(&rasterHeight));
        columns = int32_t((int64_t(rasterWidth) - 1 + width) / width);
        rows = int32_t((int64_t(rasterHeight) - 1 + height) / height);
        return S_OK;
    }

    // Calls visit(corner, x, y) for each tile, row by row; x and y are pixels from the first tile on. All calls get the same corner object.
    template <class Visit> HRESULT forEach(const Visit& visit) const {
        ComPtr<IPnt> corner;
        RETURN_IF_FAILED(rasterobject::makePnt(0, 0, corner));
        for (int32_t row = 0; row < rows; ++row)
            for (int32_t column = 0; column < columns; ++column) {
                const double x = double(column) * width, y = double(row) * height;
                RETURN_IF_FAILED(corner->PutCoords(x0 + x, y0 + y));
                RETURN_IF_FAILED(visit(corner.get(), x, y));
            }
        return S_OK;
    }

    // Calls visit(pixels, x, y) for each tile of an index raster; x and y are pixels from the first tile on.
    template <class Visit> HRESULT forEachIndexTile(IRaster* index, const Visit& visit) const {
        ComPtr<IPixelBlock> block;
        RETURN_IF_FAILED(createBlock(index, block));
        return forEach([&](IPnt* corner, double x, double y) {
            PixelPlane plane;
            RETURN_IF_FAILED(index->Read(corner, block.get()));
            RETURN_IF_FAILED(indexPlane(block.get(), plane));
            return visit(plane, x, y);
        });
    }

    HRESULT createBlock(IRaster* raster, ComPtr<IPixelBlock>& block, int32_t border = 0) const {
        ComPtr<IPnt> size;
        RETURN_IF_FAILED(rasterobject::makePnt(double(width) + 2 * border, double(height) + 2 * border, size));
        return raster->CreatePixelBlock(size.get(), &block);
    }
};

// Reads another raster on the grid of the index raster, by nearest neighbour, since colours of segments must not mix.
class AlignedRaster {
public:
    HRESULT bind(IRaster* raster, IRaster* indexRaster) {
        grid = indexRaster;
        if (FAILED(HxCreateInstance(CLSID_RasterFunctionHelper, helper))) return E_FAIL;
        RETURN_IF_FAILED(helper->put_ReadOption(4));  // nearest neighbour, whatever the grid's method
        return helper->BindInput(raster);
    }
    HRESULT read(IPnt* corner, IPixelBlock* block) const { return helper->Read(corner, nullptr, grid, block); }

private:
    ComPtr<IRasterFunctionHelper> helper;
    IRaster* grid = nullptr;
};

}
