// Writing pixels and building pyramid levels.
#include <algorithm>
#include <cmath>
#include "Modules/geodatabase/GeodatabaseRasterDataset.h"
#include "Modules/geodatabase/RasterSource.h"
#include "Modules/raster/Raster.h"
#include "Modules/raster/Resampling.h"
#include "frame/frame.h"
#include "storage/geodatabase/tableRows.h"
#include "util/util.h"

// Writes pixels into the stored raster, commits edited tiles and builds pyramid levels.
// WriteRaster either replaces everything through rewrite or places the source on the existing grid
// through mosaic, and AdoptGrid uses rewrite without a source. Both ways read the StoredParts
// first, fill the raster's attribute record, call writeRaster and then put the parts back, because
// the order decides whether names, colours and properties survive. replacePixels runs such an edit
// as one change and reloads the raster afterwards. Without useLock, the public operations end with
// E_PENDING.
inline namespace tessarin {

using namespace rasterRows;

namespace {

HRESULT refuse(HRESULT code, const wchar_t* reason) {
    return RasterUtil::ChainError(code, IRasterDatasetEdit::iid, L"GeodatabaseRasterDataset", reason, nullptr);
}

// Keeps the storage settings of the raster.
void keepStorage(_QV_RasterAttrRecord& record, const PloxRasterAttr& raster) {
    const PloxRasterBandIO& band = *raster.getRasterBand(0);
    const QvRasterBand& storedRecord = band.record();
    record.tileWidth = storedRecord.tileWidth;
    record.tileHeight = storedRecord.tileHeight;
    record.pixelType = band.getPixelType();
    // The compression is held in six bits starting at bit 10. For example, 0x10C00 shifted by 10
    // is 0x43, and the mask leaves 3.
    record.compression = int32_t(storedRecord.bandTypes >> 10 & 0x3F);
    record.compressionQuality = int16_t(raster.getQuality());
    // -1 stands for automatic levels, as it does for the level passed to BuildPyramid.
    record.maxLevel = band.isAutoLevel() ? -1 : band.getMaxLevel();
    record.pyramidInterpolation = band.getInterpolation();
    record.options = band.skipLevel1() ? 1 : 0;
}

bool hasPixels(const PloxRasterAttr& raster) {
    ComPtr<ITable> table;
    raster.getBlkTable(&table);
    const auto tiles = query<ITileRows>(table);
    if (!tiles) throw ComError(E_NOINTERFACE);
    bool found = false;
    for (int32_t i = 0; i < raster.getNumBands() && !found; ++i) {
        const String key = String().Format(L"%08X", uint32_t(raster.getRasterBand(i)->getBandId()));
        // Row keys begin with the band's id in eight hexadecimal digits. G follows F, the highest
        // digit, so for band 26 the range from 0000001A to 0000001AG takes in the keys that
        // continue with such digits. One row is enough, hence S_FALSE.
        check(tiles->Read(key, key + L"G", [&](const TileRow&) { found = true; return S_FALSE; }));
    }
    return found;
}

// A missing colormap on either side counts as equal. Two colormaps that cannot be compared count
// as different.
bool areSameColors(IRasterColormap* colormap1, IRasterColormap* colormap2) {
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto comparable = query<IClone>(colormap1);
    return !colormap1 || !colormap2 || (comparable && SUCCEEDED(comparable->IsEqual(query<IClone>(colormap2).get(), &equal)) && equal);
}

}

HRESULT GeodatabaseRasterDataset::WriteRaster(IRaster* source, double tolerance) {
    // Written as a negation so that NaN is refused too. A tolerance of 0 is allowed and stands for
    // the default of half a cell.
    if (!source || !(tolerance >= 0)) return E_INVALIDARG;
    if (!useLock) return E_PENDING;
    // The edit below reads names, colours and properties from the stored raster and puts them
    // back, so pending changes have to be stored first or older values would return.
    RETURN_IF_FAILED(storeChanges());
    RasterRequest grid;
    RETURN_IF_FAILED(grid.ReadFrom(source));
    if (grid.bands.size() != storedBands.size()) return refuse(E_INVALIDARG, L"The source has a different number of bands.");
    RETURN_IF_FAILED(replacePixels([&](PloxRasterAttr& raster) {
        RasterSource pixels(source, pixelType, grid.columns, grid.rows);
        const QvRasterBand& record = raster.getRasterBand(0)->record();
        double cellWidth, cellHeight;
        raster.getCellSize(cellWidth, cellHeight);
        const auto isNear = [&](double a, double b, double cell) { return std::fabs(a - b) <= 0.05 * cell; };
        // The stored extent runs through the centres of the outer cells, the source's along their
        // edges, hence the half cells. With cells of 10 and a source starting at 0, the first
        // centre is 5, and a stored minimum from 4.5 to 5.5 is accepted.
        const bool isOwnGrid = grid.columns == record.width && grid.rows == record.height
                            && isNear(grid.extent.xmin + cellWidth / 2, record.extent.minX, cellWidth)
                            && isNear(grid.extent.ymax - cellHeight / 2, record.extent.maxY, cellHeight)
                            && isNear(grid.extent.xmax - cellWidth / 2, record.extent.maxX, cellWidth)
                            && isNear(grid.extent.ymin + cellHeight / 2, record.extent.minY, cellHeight);
        // An existing grid is replaced only by an equal one and only while no tiles are stored. In
        // other cases with a grid the source is fitted into it, and a raster without one takes
        // over the source's.
        if (hasGrid && (!isOwnGrid || hasPixels(raster))) return mosaic(raster, grid, tolerance > 0 ? tolerance : 0.5, pixels);
        ComPtr<ISpatialReference> ours, theirs;
        get_SpatialReference(&ours);
        if (const auto properties = query<IRasterProps>(source)) properties->get_SpatialReference(&theirs);
        // The source's reference is adopted only by a raster that has neither a grid nor a valid
        // reference. This precedes rewrite, which stores the reference through putGeoreferencing.
        if (!hasGrid && !IsValidSpatialReference(ours.get()) && IsValidSpatialReference(theirs.get()))
            check(SetMapGrid(0, 0, {0, 0, 0, 0}, theirs.get()));
        rewrite(raster, grid.extent, grid.columns, grid.rows, &pixels);
    }));
    // Reached only after the new pixels are stored; a refused or failed write keeps the
    // statistics.
    for (StoredRasterBand* band : storedBands) band->DropStatistics();
    return S_OK;
}

// Gives the raster its size and position without any pixels, which is possible only once.
HRESULT GeodatabaseRasterDataset::AdoptGrid(const RasterRequest& grid) {
    if (!useLock) return E_PENDING;
    return replacePixels([&](PloxRasterAttr& raster) {
        if (hasGrid) throw ComError(E_PENDING);  // others have given it one meanwhile
        rewrite(raster, grid.extent, grid.columns, grid.rows, nullptr);
    });
}

// The second load also runs after a failure, since rewrite sets hasGrid before the change is
// complete. If both fail, the error of the edit is returned, being the cause.
HRESULT GeodatabaseRasterDataset::replacePixels(const Edit& edit) {
    const HRESULT result = change([&](PloxRasterAttr& raster) {
        loadRaster(false);  // others may have given the raster a grid, or its grid was rolled back
        edit(raster);
    });
    const HRESULT loadStatus = statusOf([&] { loadRaster(false); });  // a failure has rolled back everything
    return FAILED(result) ? result : loadStatus;
}

void GeodatabaseRasterDataset::rewrite(PloxRasterAttr& raster, const WKSEnvelope& box, int32_t columns, int32_t rows,
                                       RasterSource* source) {
    // Read before anything else, because the record and the bands are overwritten below.
    StoredParts parts(raster);
    _QV_RasterAttrRecord& record = *static_cast<_QV_RasterAttrRecord*>(raster);
    keepStorage(record, raster);
    const int32_t bands = int32_t(storedBands.size());
    const double cellWidth = (box.xmax - box.xmin) / columns, cellHeight = (box.ymax - box.ymin) / rows;
    clntRasterAttr::setImageSize(&record, columns, rows, bands);
    // The extent is given between cell centres: 4 columns from 0 to 40 have a width of 10 and run
    // from 5 to 35.
    clntRasterAttr::setExtent(&record, {box.xmin + cellWidth / 2, box.ymin + cellHeight / 2,
                                        box.xmax - cellWidth / 2, box.ymax - cellHeight / 2});
    const QvRasterBand& first = raster.getRasterBand(0)->record();
    if (hasGrid && first.bandFlags & QV_BAND_ORIGIN) clntRasterAttr::setBlockOrigin(&record, first.blockOriginX, first.blockOriginY);
    // Interpolated levels would invent classes: the mean of classes 2 and 4 is class 3.
    if (parts.isThematic()) record.pyramidInterpolation = QV_INTERPOLATION_NEAREST;
    if (source) source->Describe(record, bands);
    // The old NoData values have to go from both places; left in the parts, they would return with
    // putAll.
    if (source && source->LosesNoData()) {
        for (BandExtras& band : parts.extras) band.noData.Clear();
        raster.setNoData({});
    }
    if (columns == 1 || rows == 1) {  // the storage engine reads the cell size of such a raster from the key properties
        std::vector<BandExtras> extras(1);
        extras[0].cellWidth = cellWidth;
        extras[0].cellHeight = cellHeight;
        ComPtr<IPropertySet> properties;
        check(HxCreateInstance(CLSID_PropertySet, properties));
        AddExtras(properties.get(), extras);
        check(raster.setKeyProps(properties.get()));
    }
    record.updateIndicator = 0;
    raster.writeRaster();
    hasGrid = true;
    // Georeferencing and parts are set on the bands that writeRaster has produced. putAll also
    // replaces the provisional key properties of a raster with a single column or row by the
    // complete set.
    putGeoreferencing(raster);
    parts.putAll(raster);
}

// Adds the source's pixels to the existing grid without resampling, so cell size and alignment
// have to match within the tolerance. All checks come before the first alteration of the raster.
void GeodatabaseRasterDataset::mosaic(PloxRasterAttr& raster, const RasterRequest& grid, double tolerance, RasterSource& source) {
    ComPtr<IGeodataXform> xform;
    get_GeodataXform(&xform);
    if (!query<IIdentityXform>(xform))
        throw ComError(refuse(E_INVALIDARG,
                              L"The raster is georeferenced by a transform: pixels in map coordinates cannot be written to its grid."));
    ComPtr<ISpatialReference> ours, theirs;
    ComPtr<IRasterColormap> colormap, theirColormap;
    get_NativeSpatialReference(&ours);
    if (const auto properties = query<IRasterProps>(source.Raster())) properties->get_SpatialReference(&theirs);
    // References are compared only if both are valid; a source without one is taken to lie in the
    // raster's coordinates.
    if (IsValidSpatialReference(ours.get()) && IsValidSpatialReference(theirs.get()) && !IsSameSpatialReference(ours.get(), theirs.get()))
        throw ComError(refuse(E_INVALIDARG,
                              L"The source has a different spatial reference: its pixels would be written to wrong positions."));
    storedBands[0]->get_Colormap(&colormap);
    if (const auto extras = query<IRaster2>(source.Raster())) extras->get_Colormap(&theirColormap);
    if (!areSameColors(colormap.get(), theirColormap.get()))
        throw ComError(refuse(E_INVALIDARG, L"The source has a different colormap."));

    double cellWidth, cellHeight;
    raster.getCellSize(cellWidth, cellHeight);
    const QvRasterBand& band = raster.getRasterBand(0)->record();
    const auto checkCells = [&](double cell, double ownCell, int32_t count) {
        // The deviation is limited per cell and over the whole source. Cells of 10.005 instead of
        // 10 deviate by 0.0005: over 500 columns that adds up to 0.25 cells and passes with a
        // tolerance of 0.5, over 2000 columns it is a whole cell and is refused.
        const double drift = std::fabs(cell / ownCell - 1);
        if (!(drift <= 1e-3) || !(drift * count <= tolerance))
            throw ComError(refuse(RASTER_E_CELLSIZE, L"The source has a different cell size."));
    };
    checkCells(grid.CellWidth(), cellWidth, grid.columns);
    checkCells(grid.CellHeight(), cellHeight, grid.rows);
    // Offset of the source's first cell from the block origin, in cells and between centres. With
    // an origin of 5, cells of 10 and a source starting at 100 it is 10. Rows are counted
    // downwards from the top.
    const double column = (grid.extent.xmin + cellWidth / 2 - band.blockOriginX) / cellWidth;
    const double row = (band.blockOriginY - grid.extent.ymax + cellHeight / 2) / cellHeight;
    // With a tolerance of 0.1, an offset of 10.08 is accepted and 10.2 is not. The default of 0.5
    // accepts any fraction, and the source moves to the nearest cell. The small addition absorbs
    // rounding errors.
    const auto isNear = [&](double cells) { return std::fabs(cells) < 1e9 && std::fabs(cells - std::round(cells)) <= tolerance + 1e-6; };
    if (!isNear(column) || !isNear(row))
        throw ComError(refuse(E_INVALIDARG, L"The source's cells are not aligned with those of the raster."));

    StoredParts parts(raster);
    _QV_RasterAttrRecord& record = *static_cast<_QV_RasterAttrRecord*>(raster);
    keepStorage(record, raster);
    clntRasterAttr::setImageSize(&record, grid.columns, grid.rows, int32_t(storedBands.size()));
    // Computed from the rounded offsets, so the pixels lie exactly on the raster's own cells:
    // 10.08 columns from an origin of 5 with cells of 10 gives 105.
    const double left = band.blockOriginX + std::round(column) * cellWidth, top = band.blockOriginY - std::round(row) * cellHeight;
    clntRasterAttr::setExtent(&record, {left, top - (grid.rows - 1) * cellHeight, left + (grid.columns - 1) * cellWidth, top});
    source.Describe(record, int32_t(storedBands.size()));
    record.updateIndicator = 1;
    // The storage engine accepts no further pixels for a raster with a colormap: this is removed, and restored afterwards, since the source
    // has no other colours.
    for (int32_t i = 0; i < raster.getNumBands(); ++i) raster.getRasterBand(i)->setColormap(nullptr);
    raster.writeRaster();
    parts.putAll(raster);
}

// Stores edited tiles and pending metadata in one transaction, so that either both are kept or
// neither. Without a tile store there are no tiles to write, and the blocks are only refreshed.
HRESULT GeodatabaseRasterDataset::CommitBands() {
    if (!useLock) return E_PENDING;
    const auto tiles = std::dynamic_pointer_cast<TileStore>(lock.copy(store));
    if (!tiles) return RefreshRasterBlocks();
    return statusOf([&] {
        RasterChange transaction(workspace.get());
        check(transaction.begin());
        TileStore::WriteBatch edits(*tiles);
        // The commit is part of the callback, so commitEdits learns of its failure as well.
        // storeChanges begins its own transaction inside the outer one, whose commit has to come
        // last.
        check(commitEdits([&]() -> HRESULT {
            RETURN_IF_FAILED(edits.Store());
            RETURN_IF_FAILED(storeChanges());
            return transaction.commit();
        }));
        loadRaster(false);
    });
}

// Pyramids

HRESULT GeodatabaseRasterDataset::BuildPyramid(int32_t level, rstResamplingTypes method) {
    if (!useLock || !hasGrid) return E_PENDING;
    // -1 asks for automatic levels, 0 and above for a fixed number up to the highest one
    // supported.
    if (level < -1 || level > PloxRasterAttr::highestLevel) return E_INVALIDARG;
    return statusOf([&] {
        // One thematic band is enough to influence the method for the whole raster, since all
        // bands share one interpolation.
        const bool isThematic = std::any_of(storedBands.begin(), storedBands.end(), [](auto* band) { return band->IsThematic(); });
        check(change([&](PloxRasterAttr& raster) {
            for (int32_t i = 0; i < raster.getNumBands(); ++i) {  // whether the raster gets more levels when it grows
                uint32_t& flags = raster.getRasterBand(i)->record().bandFlags;
                // Changes the record in place for each band. A fixed level clears the flag, so
                // that later growth does not add levels nobody asked for.
                flags = level < 0 ? flags | QV_BAND_AUTO_LEVELS : flags & ~QV_BAND_AUTO_LEVELS;
            }
            int32_t levels = level;
            raster.buildPyramid(levels, PyramidInterpolation(methodFor(method, isThematic)), raster.getQuality());
        }));
        loadRaster(false);
    });
}

}
