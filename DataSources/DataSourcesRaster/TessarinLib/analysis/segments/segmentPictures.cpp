/*
 * Draws segments into an output raster tile by tile, either as fitted rectangles in random colours
 * or as their rectangularity value. Spatial statistics and rectangles are computed for all
 * segments first, because a single tile may show just a part of a segment. Each tile is then drawn
 * into one reused block and written at the position of its index tile.
 */
#include <cstdlib>
#include <cstring>
#include "analysis/segments/SegmentAttributes.h"
#include "analysis/segments/SegmentPixels.h"

inline namespace tessarin {

HRESULT SegmentAttributes::RenderFittedRectanglesTest(IRaster* index, int32_t segments, IRaster* output, bool showRectangularity) {
    if (!index || !output) return E_POINTER;
    if (gridAlignedTiles) return E_NOTIMPL;
    return guarded([&] {
        IndexRasterTiles grid{tileWidth, tileHeight};
        ComPtr<IPixelBlock> outputBlock;
        RETURN_IF_FAILED(grid.cover(index));
        RETURN_IF_FAILED(grid.createBlock(output, outputBlock));
        const auto shape = rasterobject::shapeOf(outputBlock.get());
        const auto edit = query<IRasterEdit>(output);
        // Rectangularity is a single float band, whereas colours need at least three 8-bit bands.
        if (!edit || (showRectangularity ? shape.type != rstPixelF32 : shape.type != rstPixelU8 || shape.planes < 3)) return E_FAIL;
        // The values are stored in and drawn from the attribute table, so an earlier computation
        // must have created it with enough rows and the rectangular column.
        if (showRectangularity && (NumActiveSegments() < segments || !usedAttributes.UseRectangular())) return E_FAIL;

        std::vector<RectItem> rectangles;
        // Replaces the spatial statistics held by this object.
        RETURN_IF_FAILED(ComputeSpatialStatsTest(index, segments, {}));
        ComputeSegmentRectangles(rectangles);
        std::vector<uint8_t> colours(size_t(segments) * 3);
        for (uint8_t& colour : colours) colour = uint8_t(std::rand() % 256);
        if (showRectangularity) {
            RETURN_IF_FAILED(ComputeSegmentsOverlapWithRectangles(nullptr, index, segments, {}, rectangles));
            ComputeSegmentsRectangular(rectangles);
        }

        const std::vector<int32_t> identity;
        const SegmentRows rows(identity, segments, 0);
        ComPtr<IPnt> corner;
        RETURN_IF_FAILED(rasterobject::makePnt(0, 0, corner));
        RETURN_IF_FAILED(grid.forEachIndexTile(index, [&](const PixelPlane& plane, double x0, double y0) {
            const int32_t bands = showRectangularity ? 1 : 3;
            PixelPlane planes[3];
            for (int32_t band = 0; band < bands; ++band) {
                planes[band] = planeOf(outputBlock.get(), band);
                if (!planes[band].mask) return E_FAIL;
                // The block still holds the previous tile, so all pixels start as invalid and only
                // those drawn below become valid.
                std::memset(planes[band].mask, 0, planes[band].maskBytes());
            }
            forEachSegmentPixel(plane, rows, [&](size_t pixel, size_t row, int32_t x, int32_t y) {
                // Rectangles are tested relative to the position of their segment, hence the
                // subtraction. Segment pixels outside their rectangle stay invalid.
                if (!showRectangularity && !rectangles[row].Contains(x0 + x - spatialStats[row].x, y0 + y - spatialStats[row].y)) return;
                for (int32_t band = 0; band < bands; ++band) {
                    if (showRectangularity) planes[band].as<float>()[pixel] = float(Row(row)[usedAttributes.TableColRectangular()]);
                    else planes[band].as<uint8_t>()[pixel] = colours[row * 3 + size_t(band)];
                    planes[band].setValid(pixel, true);
                }
            });
            RETURN_IF_FAILED(corner->PutCoords(x0, y0));
            return edit->Write(corner.get(), outputBlock.get());
        }));
        return edit->Refresh();
    });
}

}
