// Numbers the segments of a whole raster with the memory of a tile.
#include "analysis/segments/LabelTable.h"
#include "analysis/segments/SegmentAttributes.h"
#include "analysis/segments/SegmentPixels.h"
#include "storage/ScratchTileStore.h"

inline namespace tessarin {

namespace {

struct Neighbours { bool left, top, right, bottom; };

// A tile with a border of one pixel. Segments that extend into a neighbouring tile get a label of the global table, so that they can be
// joined there; others are numbered from -1 downwards.
class TileLabels {
public:
    // width and height include the border. The methods change the block's pixels in place, so the
    // block must outlive this object.
    TileLabels(const PixelPlane& index, LabelTable& global)
        : index(index), labels(index.as<int32_t>()), global(global), width(size_t(index.width)), height(size_t(index.height)) {}

    // Replaces the labels that earlier tiles left in the first row and column by 1, 2, ... Each run of equal labels gets one number.
    void renumberCarried() {
        // The border is walked as one path, so that a run around the corner keeps one number.
        // Labels 7 7 0 7 9 become 1 1 0 2 3; toGlobal later finds that both runs of 7 belong
        // together.
        std::vector<size_t> border;  // from the bottom of the first column up, then along the first row
        for (size_t row = height - 1; row-- > 1;) border.push_back(row * width);
        for (size_t column = 0; column + 1 < width; ++column) border.push_back(column);
        int32_t local = 0, previousLabel = 0;
        for (const size_t pixel : border) {
            const int32_t label = index.isValid(pixel) && labels[pixel] > 0 ? labels[pixel] : 0;
            if (label > 0 && label != previousLabel) ++local;
            previousLabel = label;
            earlierLabels.emplace_back(pixel, label);
            labels[pixel] = label > 0 ? local : 0;
        }
    }

    // The last row and column belong to other tiles. They keep the labels that were stored there earlier.
    void keepOuter() {
        // The upper right corner may already have a label from the row of tiles above, which the
        // next tile needs in its own first row.
        for (size_t column = 0; column < width; ++column) outerLabels.push_back(labels[(height - 1) * width + column]);
        for (size_t row = 0; row < height; ++row) outerLabels.push_back(labels[row * width + width - 1]);
    }
    void restoreOuter() {
        for (size_t column = 0; column < width; ++column) labels[(height - 1) * width + column] = outerLabels[column];
        for (size_t row = 0; row < height; ++row) labels[row * width + width - 1] = outerLabels[width + row];
    }

    // Replaces the tile's own numbers by global labels or negative ones. globalOf is indexed by
    // the tile's numbers, with 0 for those not assigned yet. nextIntra and largestIntra carry over
    // from tile to tile.
    HRESULT toGlobal(int32_t classes, const Neighbours& neighbours, bool interOnly, int32_t& nextIntra, int32_t& largestIntra) {
        std::vector<int32_t> globalOf(static_cast<size_t>(classes)), sizes(static_cast<size_t>(classes));
        for (const auto& [pixel, label] : earlierLabels)
            if (label > 0 && labels[pixel] > 0) {
                int32_t& globalLabel = globalOf[size_t(labels[pixel])];
                // If a segment meets the earlier labels 4 and 9, each representing its class, it
                // first takes 4; the merge then makes 9 point to 4.
                globalLabel = globalLabel == 0 ? global.Find(label) : global.Merge(globalLabel, label);
            }
        const auto share = [&](bool isShared, size_t row, size_t column) {
            const size_t pixel = row * width + column;
            if (isShared && index.isValid(pixel) && labels[pixel] > 0 && globalOf[size_t(labels[pixel])] == 0)
                globalOf[size_t(labels[pixel])] = global.NewLabel();
        };
        const auto& [left, top, right, bottom] = neighbours;
        // A corner pixel also has diagonal neighbours, so a tile on either side is enough. In a
        // tile one pixel wide, corners coincide, but a segment that has a label gets no second
        // one.
        share(top || left, 1, 1), share(top || right, 1, width - 2), share(bottom || left, height - 2, 1),
            share(bottom || right, height - 2, width - 2);
        for (size_t column = 2; column + 2 < width; ++column) share(top, 1, column);
        for (size_t column = 2; column + 2 < width; ++column) share(bottom, height - 2, column);
        for (size_t row = 2; row + 2 < height; ++row) share(left, row, 1);
        for (size_t row = 2; row + 2 < height; ++row) share(right, row, width - 2);
        for (size_t row = 1; row + 1 < height; ++row)
            for (size_t column = 1; column + 1 < width; ++column) {
                const size_t pixel = row * width + column;
                if (!index.isValid(pixel) || labels[pixel] <= 0) continue;
                int32_t& globalLabel = globalOf[size_t(labels[pixel])];
                // Segments still without a label touch no other tile, so their pixel counts are
                // final here. With interOnly they all get -1, but sizes is indexed by the tile's
                // numbers and still counts them separately.
                if (globalLabel == 0) {
                    globalLabel = nextIntra;
                    if (!interOnly && --nextIntra == INT32_MIN) return E_FAIL;
                }
                if (globalLabel < 0) largestIntra = std::max(largestIntra, ++sizes[size_t(labels[pixel])]);
            }
        // Entry 0 is the background and needs no label. The std::min keeps the start valid if the
        // vector is empty.
        if (std::find(globalOf.begin() + std::min(classes, 1), globalOf.end(), 0) != globalOf.end()) return E_FAIL;
        // The first row and column are included because the whole block goes back to the store,
        // where the tile's numbers would otherwise replace the global labels of earlier tiles.
        for (size_t row = 0; row + 1 < height; ++row)
            for (size_t column = 0; column + 1 < width; ++column)
                if (int32_t& label = labels[row * width + column]; label > 0 && index.isValid(row * width + column))
                    label = globalOf[size_t(label)];
        return S_OK;
    }

private:
    const PixelPlane index;
    int32_t* const labels;
    LabelTable& global;
    const size_t width, height;
    // Pixels of the first column and row with their labels before renumbering; 0 for none.
    std::vector<std::pair<size_t, int32_t>> earlierLabels;
    // The last row, then from index `width` on the last column.
    std::vector<int32_t> outerLabels;
};

}

// Works in two passes, since any tile may still join labels of earlier ones. The first keeps
// provisional labels in a temporary raster; the second replaces them by the final identifiers in
// the index raster.
HRESULT SegmentAttributes::CreateIndexRasterFromSegmentRaster(IRaster* segmented, IRaster* index, int32_t& count, double& largest,
                                                              bool interOnly) const {
    if (!segmented || !index) return E_POINTER;
    return guarded([&]() -> HRESULT {
        IndexRasterTiles grid{tileWidth, tileHeight};
        ComPtr<IPixelBlock> segmentBlock, indexBlock;
        RETURN_IF_FAILED(grid.cover(index));
        RETURN_IF_FAILED(grid.createBlock(segmented, segmentBlock, 1));
        RETURN_IF_FAILED(grid.createBlock(index, indexBlock, 1));
        PixelPlane plane;
        const auto shape = rasterobject::shapeOf(segmentBlock.get());
        if (FAILED(indexPlane(indexBlock.get(), plane)) || !plane.mask || shape.type != rstPixelU8 ||
            (shape.planes != 1 && shape.planes != 3 && shape.planes != 4))
            return E_FAIL;
        const auto props = query<IRasterProps>(index);
        const auto edit = query<IRasterEdit>(index);
        if (!props || !edit) return E_FAIL;
        int32_t width = 0, height = 0;
        RETURN_IF_FAILED(props->get_Width(&width));
        RETURN_IF_FAILED(props->get_Height(&height));
        WrensTempRasterDs store;
        AlignedRaster source;
        RETURN_IF_FAILED(store.Init(L"IndexesFromSegments", width, height, std::clamp(std::max(width, height), 2, 512)));
        RETURN_IF_FAILED(source.bind(segmented, index));
        RETURN_IF_FAILED(GetTilingParams(index, grid.x0, grid.y0, grid.columns, grid.rows));

        LabelTable table;
        int32_t nextIntra = -1, largestIntra = 0;
        ComPtr<IPnt> origin;
        RETURN_IF_FAILED(rasterobject::makePnt(0, 0, origin));
        RETURN_IF_FAILED(grid.forEach([&](IPnt*, double x, double y) {
            // The block begins one pixel before the tile, so that its border receives the labels
            // of the tiles above and to the left.
            RETURN_IF_FAILED(origin->PutCoords(grid.x0 + x - 1, grid.y0 + y - 1));
            RETURN_IF_FAILED(source.read(origin.get(), segmentBlock.get()));
            RETURN_IF_FAILED(store.Read(origin.get(), indexBlock.get()));
            RETURN_IF_FAILED(indexPlane(indexBlock.get(), plane));
            TileLabels tile(plane, table);
            // Must precede the labelling, which continues the numbers in the first row and column.
            tile.renumberCarried();
            tile.keepOuter();
            int32_t classes = 0;
            double largestInTile = 0;
            const HRESULT hr = CreateIndexBlockFromSegmentBlock(segmentBlock.get(), indexBlock.get(), classes, largestInTile);
            RETURN_IF_FAILED(hr);
            if (hr == S_FALSE) tile.restoreOuter();
            else {
                // x and y count from the first tile. With 3 columns of 100 pixels, the last has x
                // = 200, and as 300 < 300 is false, it has no right neighbour.
                const Neighbours neighbours{x > 0, y > 0, x + tileWidth < double(grid.columns) * tileWidth,
                                            y + tileHeight < double(grid.rows) * tileHeight};
                RETURN_IF_FAILED(tile.toGlobal(classes, neighbours, interOnly, nextIntra, largestIntra));
            }
            return store.Write(origin.get(), indexBlock.get());
        }));

        const int32_t classes = table.Resolve();
        // Includes identifier 0. With 4 classes and five segments inside tiles, nextIntra is -6
        // and total is 9: the global segments get 1 to 3, and -5 to -1 become 4 to 8.
        const int64_t total = int64_t(classes) - 1 - nextIntra;
        if (total > INT32_MAX) return E_FAIL;
        std::vector<int64_t> sizes(static_cast<size_t>(classes));
        // Without a border, tiles do not overlap and no pixel is counted twice.
        RETURN_IF_FAILED(grid.createBlock(index, indexBlock));
        RETURN_IF_FAILED(grid.forEach([&](IPnt* corner, double, double) {
            RETURN_IF_FAILED(store.Read(corner, indexBlock.get()));
            RETURN_IF_FAILED(indexPlane(indexBlock.get(), plane));
            for (size_t pixel = 0; pixel < plane.count(); ++pixel) {
                if (!plane.isValid(pixel)) continue;
                int32_t& label = plane.as<int32_t>()[pixel];
                if (label < 0 && !interOnly) label = int32_t(label + total);
                else if (label > 0) ++sizes[size_t(label = table.Class(label))];
            }
            return edit->Write(corner, indexBlock.get());
        }));
        RETURN_IF_FAILED(edit->Refresh());
        // Entry 0 stays 0, as background pixels are not counted, so the search begins after it.
        if (std::find(sizes.begin() + 1, sizes.end(), 0) != sizes.end()) return E_FAIL;
        // Segments inside tiles are missing from sizes; their maximum comes from the first pass.
        largest = std::max(double(largestIntra), double(*std::max_element(sizes.begin(), sizes.end())));
        count = int32_t(total);
        return S_OK;
    });
}
}
