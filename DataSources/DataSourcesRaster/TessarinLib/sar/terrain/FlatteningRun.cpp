// Flattens a whole image tile by tile, and writes its products.
#include <algorithm>
#include "frame/RasterStatusHelper.h"
#include "paths/PathStrings.h"
#include "sar/foundation/ImageInputStream.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/terrain/FlatteningOutputs.h"
#include "sar/terrain/GroundHeights.h"
#include "sar/terrain/RadiometricTerrainFlatteningOperator.h"
#include "util/CellSizes.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace TerrainFlattening;

namespace {

constexpr auto beta0 = SARSysCnst::CalibrationBeta0;

// A tile has at least two pixels on each side, including the last one.
int64_t tileSizeOf(int64_t pixels, size_t preferred) {
    // Needs at least 2 pixels, or the limits of clamp would be reversed; cutIntoTiles checks that
    // first. For 1025 pixels and a preferred size of 512, one pixel would remain, so the size
    // becomes 511 and the last tile gets 3.
    int64_t size = std::clamp<int64_t>(int64_t(preferred), 2, pixels);
    while (size > 2 && pixels % size == 1) --size;
    return size;
}

// Whether the terrain model reaches the ground that an image in radar geometry shows, with heights or without.
bool reachesGround(const Scene& scene, const std::vector<TileWindow>& tiles) {
    // Stops at the first tile with heights, so an image that the terrain model covers only in part
    // is accepted.
    return std::ranges::any_of(
        tiles, [&](const TileWindow& tile) { return !readHeights(scene, groundOf(scene, tile, tile.firstRow)).heights.empty(); });
}

// The mask holds one bit per pixel. Bytes of 0xFF mean eight valid pixels and are skipped, which
// makes the usual case quick; the last byte may stand for fewer than eight. The NaN written here
// is what OutputNormalizedImage recognizes as missing.
void blankInvalid(const PixelPlane& plane, auto* pixels) {
    for (size_t byte = 0; plane.mask && byte < plane.maskBytes(); ++byte)
        for (size_t pixel = byte * 8; plane.mask[byte] != 0xFF && pixel < std::min(plane.count(), byte * 8 + 8); ++pixel)
            if (!plane.isValid(pixel)) pixels[pixel] = NAN;
}

// A source may contain the NoData value of the results without declaring it.
void copyNoData(const PixelPlane& from, double noData, std::vector<float>& pixels) {
    visitElementType(from.type, [&](auto element) {
        const auto* source = from.as<decltype(element)>();
        // Expects a source block with at least as many pixels as the results, in the same order.
        // If noData is NaN, no pixel compares equal and nothing is copied.
        for (size_t pixel = 0; pixel < pixels.size(); ++pixel)
            if (double(source[pixel]) == noData) pixels[pixel] = float(noData);
    });
}

// Whether a call succeeded. A failure without error information is reported by its code.
bool succeeded(HRESULT status) {
    ERRORINFO newest{};
    const auto errors = createObject<IErrorRecords>(CLSID_ErrorChain);
    // A newest record with the same code already describes this failure, probably in more detail,
    // so nothing is added. One with another code belongs to something else and doesn't count.
    if (FAILED(status) && (FAILED(errors->GetBasicErrorInfo(0, &newest)) || newest.hrError != status))
        RasterUtil::ChainError(status, IRaster::iid, L"Radar");
    return SUCCEEDED(status);
}

// Checks the size and the single value per pixel of the block that the raster delivers, since
// callers index it as rows times columns without further tests. `plane` describes the pixels of
// `block`, so the two must be kept together.
HRESULT createBlock(IRaster* raster, int32_t columns, int32_t rows, ComPtr<IPixelBlock>& block, PixelPlane& plane) {
    const auto size = createObject<IPnt>(CLSID_Pnt);
    size->PutCoords(columns, rows);
    RETURN_IF_FAILED(raster->CreatePixelBlock(size.get(), &block));
    plane = planeOf(block.get(), 0);
    return plane && plane.values == 1 && plane.count() == size_t(columns) * size_t(rows) ? S_OK : E_FAIL;
}

// Bands of several products as one raster, each with a name.
class BandStack {
public:
    HRESULT add(const SARProduct& product, const std::string& name) {
        // Created with the first band, so that empty() can tell whether anything was added.
        if (!raster) RETURN_IF_FAILED(HxCreateInstance(CLSID_GeneralRaster, raster));
        const auto bands = query<IRasterBandCollection>(raster);
        const auto names = query<IRasterKeyProperties>(raster);
        const auto newBands = query<IRasterBandCollection>(ComPtr<IRaster>::adopt(product.GetSARProductOutputRaster()));
        int32_t count = 0;
        ComPtr<IRasterBand> band;
        if (!bands || !names || !newBands) return E_NOINTERFACE;
        // The count before appending is the index of the new band: with two bands present, the new
        // one is number 2, counted from 0.
        RETURN_IF_FAILED(bands->get_Count(&count));
        RETURN_IF_FAILED(bands->AppendBands(newBands.get()));
        RETURN_IF_FAILED(newBands->Item(0, &band));
        RETURN_IF_FAILED(ShowStoredPixels(band.get(), raster.get()));  // by default, square cells would repeat oblong ones
        // The band added last supplies the georeferencing for the whole stack in save().
        sourceBand = product.GetSourceBand();
        return names->SetBandProperty(L"BandName"_bstr, count, Variant(String(std::wstring(name.begin(), name.end()))));
    }
    bool empty() const { return !raster; }

    // The result has the georeferencing of the source.
    HRESULT save(const std::wstring& path, bool asBytes = false) const {
        String folder, name;
        ComPtr<IWorkspace> workspace;
        ComPtr<IDataset> dataset;
        RETURN_IF_FAILED(SplitPath(path.c_str(), folder, name));
        const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
        if (!factory) return E_FAIL;
        RETURN_IF_FAILED(factory->OpenFromFile(BString(folder), 0, &workspace));
        const auto properties = query<IRasterProps>(raster);
        const auto saveAs = query<ISaveAs>(raster);
        if (!workspace || !properties || !saveAs) return E_FAIL;
        // Must precede SaveAs, which writes the pixels in the type set by then.
        if (asBytes) RETURN_IF_FAILED(properties->put_PixelType(rstPixelU8));
        RETURN_IF_FAILED(saveAs->SaveAs(BString(name), workspace.get(), BString(L"TIFF"), &dataset));

        const auto* stream = sourceBand->GetImageInputStream();
        const auto schemaEdit = query<IGeoDatasetSchemaEdit2>(dataset);
        // The pixels are already saved at this point. Without a stream or an editable dataset the
        // file stays as it is, and that counts as success.
        if (!stream || !schemaEdit) return S_OK;
        if (stream->GetGeodataXform()) RETURN_IF_FAILED(schemaEdit->AlterGeodataXform(stream->GetGeodataXform().get()));
        // otherwise the transform contains it
        if (const auto reference = stream->GetSpatialReference(); IsValidSpatialReference(reference.get()))
            RETURN_IF_FAILED(schemaEdit->AlterSpatialReference(reference.get()));
        return S_OK;
    }

private:
    ComPtr<IRaster> raster;
    const Band* sourceBand = nullptr;
};

}

bool RadiometricTerrainFlatteningOperator::Execute() {
    return orNull([&] {
        const auto& paths = rsd->GetApplicationSpecificParameters();
        const auto target = paths.find(L"TargetPath");
        String folder, name;
        ComPtr<IWorkspace> workspace;
        require(target != paths.end() && SUCCEEDED(SplitPath(target->second.c_str(), folder, name)), "TargetPath is missing or invalid.");
        const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);  // finds a missing folder before the long work
        require(factory && SUCCEEDED(factory->OpenFromFile(BString(folder), 0, &workspace)) && workspace,
                "The folder of TargetPath cannot be opened.");
        for (const auto& [name, band] : targetBands) band->UnlinkScratchFile();  // nobody else opens them
        // Products are saved only after all tiles have succeeded, so a failed or cancelled run
        // doesn't reach the target paths.
        return flattenImage() && saveProducts();
    });
}

bool RadiometricTerrainFlatteningOperator::Execute(std::vector<std::pair<Band*, IRaster*>>& products) {
    // Cleared first, so that a failure leaves an empty list rather than the results of an earlier
    // call.
    products.clear();
    if (!orNull([&] { return flattenImage(); })) return false;
    // The Band pointers are borrowed from targetBands and must not be deleted or used after it.
    // The scratch files stay linked here, unlike in the other Execute, because the caller goes on
    // to use the rasters.
    for (const auto& [name, band] : targetBands) products.emplace_back(band.get(), band->GetSARProductOutputRaster());
    return true;
}

bool RadiometricTerrainFlatteningOperator::cutIntoTiles(std::vector<TileWindow>& tiles) const {
    int64_t lines = rsd->GetNumberOfLines(), samples = rsd->GetNumberOfSamples();
    // Images in map coordinates take their size from the scene, and those in radar geometry keep
    // the lines and samples of the source.
    if (rsd->GetInputDataCoordinate() != SARSysCnst::CoordinateRadar && !rsd->GetSceneDimension(lines, samples)) return false;
    if (lines < 2 || samples < 2) return false;
    const int64_t columns = tileSizeOf(samples, rsd->GetPreferTileSizeColumn());
    const int64_t burst = rsd->GetLinesPerBurst();  // lines of two bursts don't follow each other in time
    // A tile then spans exactly one burst, whatever the preferred row count.
    const int64_t rows = burst >= 2 ? burst : tileSizeOf(lines, rsd->GetPreferTileSizeRow());
    // Tiles are listed row by row, and those at the end are trimmed to the image: 1025 samples in
    // steps of 511 give widths of 511, 511 and 3.
    for (int64_t row = 0; row < lines; row += rows)
        for (int64_t column = 0; column < samples; column += columns)
            tiles.push_back({int32_t(row), int32_t(column), int32_t(std::min(rows, lines - row)),
                             int32_t(std::min(columns, samples - column))});
    return true;
}

// Processes one tile after the other from the source to the results: a scene does not fit into memory several times. While the bands of a
// tile are written, the terrain of the next one is simulated.
bool RadiometricTerrainFlatteningOperator::flattenImage() {
    std::vector<TileWindow> tiles;
    std::vector<Band*> sources;
    RasterUtil::ClearErrors();  // an older error could be mistaken for the reason of a failure
    // The tiles must exist before the check of the terrain below, which goes through them.
    require(cutIntoTiles(tiles) && GetSourceBands(sources));
    if (rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar)
        require(reachesGround(scene, tiles), "The terrain model does not cover the image.");
    const auto status = guarded([&] {
        // Two buffers take turns: in one pass, tile `next` is simulated into one while tile `next
        // - 1` is written from the other. Their indices differ by one, so modulo 2 they never
        // coincide.
        TileGeometry geometries[2];
        RasterStatusHelper progress;
        progress.FireStart(0, int32_t(tiles.size()));
        // Runs one pass more than there are tiles. With 3 tiles, pass 0 only simulates tile 0,
        // passes 1 and 2 write the previous tile and simulate their own, and pass 3 only writes
        // tile 2.
        for (size_t next = 0; next <= tiles.size(); ++next) {
            // Item 0 simulates, and each further item writes the products of one source band.
            // writeTile picks the targets that belong to its band, so two items don't write to the
            // same product. The pass must be complete before the next one starts, as that reuses
            // the buffer just written.
            RETURN_IF_FAILED(runWorkers(1 + int64_t(sources.size()), usefulWorkers(), [&](int64_t item, int32_t) {
                if (item > 0) return next > 0 ? writeTile(sources[size_t(item - 1)], tiles[next - 1], geometries[(next - 1) % 2]) : S_OK;
                if (next == tiles.size()) return S_OK;
                prepare(tiles[next], geometries[next % 2]);
                return simulate(tiles[next], geometries[next % 2]) ? S_OK : E_INVALIDARG;
            }));
            VARIANT_BOOL shouldContinue = VARIANT_TRUE;
            if (next > 0) progress.FirePosition(int32_t(next));
            // Cancelling takes effect between two passes. If the question itself fails, the work
            // goes on.
            if (SUCCEEDED(progress.FireContinue(&shouldContinue)) && !shouldContinue) return E_ABORT;
        }
        return S_OK;
    });
    return succeeded(status);
}

// Expects grids already sized for the window, by prepare() or as in ComputeTile. The margins say
// how far the integration has to look beyond the tile, and the coordinate system of the image
// decides which of the three integrations fills the grids.
bool RadiometricTerrainFlatteningOperator::simulate(const TileWindow& window, TileGeometry& geometry) const {
    return orNull([&] {
        const auto margins = ComputeTileOverlapPercentage(scene, window);
        if (!margins) return false;
        switch (rsd->GetInputDataCoordinate()) {
        case SARSysCnst::CoordinateEllipsoid: return IntegrateDEMellipse(scene, window, *margins, geometry);
        case SARSysCnst::CoordinateTerrain: return IntegrateDEMortho(scene, window, *margins, geometry);
        case SARSysCnst::CoordinateRadar: return IntegrateDEMinterp(scene, window, *margins, geometry);
        default: return false;
        }
    });
}

void RadiometricTerrainFlatteningOperator::prepare(const TileWindow& window, TileGeometry& geometry) const {
    // The geometries are reused for later tiles, so each requested grid has to be reset here.
    // Areas start at 0 because facets are added up in them, while angles and ratios start at NaN,
    // which becomes NoData where no facet sets them.
    const auto start = [&](auto& grid, bool requested, auto value) {
        if (requested) grid.reset(window.rows, window.columns, value);
    };
    // The same condition under which NormalizedArea reads its angles from the tie points. Change
    // both together: if the grid were left out without tie points, IsUsable would refuse the tile.
    const bool hasIncidence = rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar && rsd->GetTiePointGridIncidenceAngle();
    start(geometry.illuminatedArea, true, 0.0);
    start(geometry.sigma0Area, scene.sigma0Requested, 0.0);
    start(geometry.layoverShadowMask, isRequested("ShadowMask"), int8_t(NoGeometry));
    start(geometry.localIncidenceAngleGrid, isRequested("IncidentAngle"), double(NAN));
    start(geometry.referenceIncidenceAngleGrid, !hasIncidence, double(NAN));
    start(geometry.foreshorteningRatioGrid, isRequested("ForeshorteningRatio"), double(NAN));
    start(geometry.terrainSlopeGrid, isRequested("TerrainSlope") || isRequested("ShadowMask"), double(NAN));
    start(geometry.lookAngleGrid, isRequested("LookAngle"), double(NAN));
}

// Writes all products of one band, some rows at a time, which stay in the processor's cache. Pixels missing in the source stay invalid.
HRESULT RadiometricTerrainFlatteningOperator::writeTile(Band* band, const TileWindow& window, const TileGeometry& geometry) const {
    constexpr int32_t rowsAtOnce = 32;
    // `name` refers to the key in targetBands, which must not change while the targets are in use.
    struct Target {
        const std::string& name;
        ComPtr<IRaster> raster;
        ComPtr<IPixelBlock> block;
        PixelPlane plane;
    };
    std::vector<Target> targets;
    for (const auto& [name, product] : targetBands)
        if (product->GetSourceBand() == band)
            targets.push_back({name, ComPtr<IRaster>::adopt(product->GetSARProductOutputRaster()), {}, {}});
    // A source band without products is no error, and skipping it here saves reading its pixels.
    if (targets.empty()) return S_OK;

    const auto source = ComPtr<IRaster>::adopt(band->GetBandRaster(beta0));
    const auto point = createObject<IPnt>(CLSID_Pnt);
    ComPtr<IPixelBlock> block;
    PixelPlane from;
    std::vector<float> pixels;
    if (!source) return E_FAIL;
    for (int32_t row = 0, rows = 0; row < window.rows; row += rows) {
        // Blocks are created anew only when the number of rows changes. A tile of 100 rows is
        // written as 32, 32, 32 and 4, so this happens at row 0 and at row 96.
        if (rows != std::min(rowsAtOnce, window.rows - row)) {
            rows = std::min(rowsAtOnce, window.rows - row);
            RETURN_IF_FAILED(createBlock(source.get(), window.columns, rows, block, from));
            for (Target& target : targets)
                RETURN_IF_FAILED(createBlock(target.raster.get(), window.columns, rows, target.block, target.plane));
        }
        // The position is given in the whole image and serves both for reading the source and for
        // writing each target.
        point->PutCoords(window.firstColumn, window.firstRow + row);
        RETURN_IF_FAILED(source->Read(point.get(), block.get()));
        // Has to happen before fillTarget, which sees only the pixel values and not the mask.
        if (from.type == rstPixelF32) blankInvalid(from, from.as<float>());
        for (const Target& target : targets) {
            const PixelPlane& to = target.plane;
            // The zeros matter: OutputSimulatedArea leaves pixels with a negligible area
            // unchanged, and they end up as 0.
            pixels.assign(to.count(), 0);
            if (!fillTarget(geometry, window, target.name, row, from, pixels)) return E_FAIL;
            const bool isMask = SARProduct::GetSARProductCode(target.name) == SARSysCnst::ProductShadowMask;
            // Comes after fillTarget, so that it overrides what was calculated for such pixels.
            // The shadow mask is excluded because its pixels are classes.
            if (!isMask) copyNoData(from, scene.outputNoData, pixels);
            visitElementType(to.type, [&](auto element) { std::copy(pixels.begin(), pixels.end(), to.as<decltype(element)>()); });
            // Source and target blocks have the same number of pixels, as createBlock verifies, so
            // the bits correspond. Without a mask in the source, all pixels are marked valid.
            if (to.mask && from.mask) std::copy_n(from.mask, to.maskBytes(), to.mask);
            else if (to.mask) std::fill_n(to.mask, to.maskBytes(), uint8_t(0xFF));
            const auto edit = query<IRasterEdit>(target.raster);
            if (!edit) return E_NOINTERFACE;
            RETURN_IF_FAILED(edit->Write(point.get(), target.block.get()));
        }
    }
    return S_OK;
}

// Chooses the grid and the conversion for a product by its name. An unknown name gives false, as
// does a diagnostic whose grid wasn't prepared, since the size check refuses an empty grid.
// writeTile then reports a failure and the run ends.
bool RadiometricTerrainFlatteningOperator::fillTarget(const TileGeometry& geometry, const TileWindow& window, const std::string& name,
                                                      int32_t firstRow, const PixelPlane& source, std::span<float> target) const {
    const auto& angles = geometry.referenceIncidenceAngleGrid;
    // Backscatter is accepted as 32 or 64 bit floating point, the two types for which
    // OutputNormalizedImage is instantiated. Any other pixel type counts as failure.
    const auto normalize = [&](const Grid<double>& area) {
        if (source.type == rstPixelF32)
            return OutputNormalizedImage(scene, area, angles, window, firstRow, std::span<const float>(source.as<float>(), source.count()),
                                         target);
        return source.type == rstPixelF64 && OutputNormalizedImage(scene, area, angles, window, firstRow,
                                                                   std::span<const double>(source.as<double>(), source.count()), target);
    };
    switch (SARProduct::GetSARProductCode(name)) {
    case SARSysCnst::ProductGamma0: return normalize(geometry.illuminatedArea);
    case SARSysCnst::ProductSigma0: return normalize(geometry.sigma0Area);
    case SARSysCnst::ProductSimulatedImage: return OutputSimulatedArea(scene, geometry.illuminatedArea, angles, window, firstRow, target);
    case SARSysCnst::ProductShadowMask: return OutputShadowMask(geometry.layoverShadowMask, firstRow, target);
    case SARSysCnst::ProductIncidentAngle: return OutputDiagnostic(scene, geometry.localIncidenceAngleGrid, firstRow, target);
    case SARSysCnst::ProductForeshorteningRatio: return OutputDiagnostic(scene, geometry.foreshorteningRatioGrid, firstRow, target);
    case SARSysCnst::ProductTerrainSlope: return OutputDiagnostic(scene, geometry.terrainSlopeGrid, firstRow, target);
    case SARSysCnst::ProductLookAngle: return OutputDiagnostic(scene, geometry.lookAngleGrid, firstRow, target);
    default: return false;
    }
}

bool RadiometricTerrainFlatteningOperator::saveProducts() const {
    const auto& paths = rsd->GetApplicationSpecificParameters();
    // Collects the outcome instead of returning at the first error, so one file that can't be
    // written doesn't prevent the others. `&=` evaluates its right side in any case, which `&&`
    // would not.
    bool allSaved = true;
    const auto save = [&](const BandStack& bands, const wchar_t* key, bool asBytes = false) {
        const auto path = paths.find(key);
        // A missing or empty path means that this file isn't wanted, which is no error.
        if (path == paths.end() || path->second.empty() || bands.empty()) return;
        allSaved &= succeeded(guarded([&] { return bands.save(path->second, asBytes); }));
    };
    BandStack flattenedBands, geometryBands;
    // Bands are appended from the last entry of targetBands to the first, so the last matching
    // entry becomes the first band of the file. Reversing the loop would change the order that
    // readers of the file see.
    for (auto entry = targetBands.rbegin(); entry != targetBands.rend(); ++entry)
        if (entry->first.starts_with("Gamma0_") || entry->first.starts_with("Sigma0_"))
            allSaved &= succeeded(flattenedBands.add(*entry->second, entry->second->GetPolarization()));
    save(flattenedBands, L"TargetPath");
    for (const auto& [name, band] : targetBands) {
        // These products get a file of their own with one band. The mask is the one that is saved
        // as bytes, since it consists of small class numbers.
        for (const auto& [product, key] : {std::pair("SimulatedImage", L"SimulatedImageOutputPath"),
                                           {"IncidentAngle", L"LocalIncidentAngleOutputPath"},
                                           {"ShadowMask", L"GeometricDistortionMasksOutputPath"}}) {
            BandStack stack;
            if (name != product) continue;
            allSaved &= succeeded(stack.add(*band, name));
            save(stack, key, name == "ShadowMask");
        }
        // The incidence angle thus appears twice: in its own file, and together with the other
        // three in the raster saved after the loop.
        if (name == "IncidentAngle" || name == "ForeshorteningRatio" || name == "TerrainSlope" || name == "LookAngle")
            allSaved &= succeeded(geometryBands.add(*band, name));
    }
    save(geometryBands, L"GeometricDistortionOutputPath");
    return allSaved;
}

// Flattens a single block in memory, without scratch files or tiles. The caller receives the
// arrays and has to free them with delete[]. Each covers the whole block, including a part before
// the image, which contains NoData.
bool RadiometricTerrainFlatteningOperator::ComputeTile(const float* pixels, int32_t rows, int32_t columns, IPnt* position,
                                                       std::vector<std::pair<SARSysCnst::SARProductCode, double*>>& results,
                                                       const std::vector<SARSysCnst::SARProductCode>* products) {
    double x = NAN, y = NAN;
    if (!pixels || !position || FAILED(position->QueryCoords(&x, &y)) || !results.empty()) return false;
    // Rejects NaN and infinity too, and keeps the rounded position within int32_t.
    if (!(std::abs(x) < 1e9 && std::abs(y) < 1e9)) return false;
    // Without a list of products, gamma nought is calculated.
    const auto codes = products && !products->empty() ? *products : std::vector{SARSysCnst::ProductGamma0};
    const auto has = [&](SARSysCnst::SARProductCode code) { return std::find(codes.begin(), codes.end(), code) != codes.end(); };
    // The diagnostic grids aren't allocated below, so requests for them are refused before any
    // work is done.
    if (!AcceptableRequestedSARProducts(codes) || has(SARSysCnst::ProductForeshorteningRatio) || has(SARSysCnst::ProductIncidentAngle)
        || has(SARSysCnst::ProductLookAngle) || has(SARSysCnst::ProductTerrainSlope))
        return false;

    const TileWindow block{int32_t(std::lround(y)), int32_t(std::lround(x)), rows, columns};
    // Cuts off what lies above or left of the image: a block of 100 rows from row -3 becomes a
    // tile of 97 rows from row 0. `block` keeps the original position, from which
    // OutputNormalizedImage works out the same offset.
    const TileWindow tile{std::max(block.firstRow, 0), std::max(block.firstColumn, 0), rows + std::min(block.firstRow, 0),
                          columns + std::min(block.firstColumn, 0)};
    if (tile.rows < 2 || tile.columns < 2) return false;
    const bool sigma0 = has(SARSysCnst::ProductSigma0);
    TileGeometry geometry;
    geometry.illuminatedArea = {tile.rows, tile.columns, 0};
    // Also needed if the scene asks for it, even when this call doesn't return sigma nought.
    if (sigma0 || scene.sigma0Requested) geometry.sigma0Area = {tile.rows, tile.columns, 0};
    geometry.layoverShadowMask = {tile.rows, tile.columns, NoGeometry};
    geometry.referenceIncidenceAngleGrid = {tile.rows, tile.columns, NAN};
    if (!simulate(tile, geometry)) return false;
    auto gamma0 = OutputNormalizedImage(scene, pixels, geometry.illuminatedArea, geometry.referenceIncidenceAngleGrid, block);
    auto surface = sigma0 ? OutputNormalizedImage(scene, pixels, geometry.sigma0Area, geometry.referenceIncidenceAngleGrid, block)
                          : nullptr;
    if (!gamma0 || (sigma0 && !surface)) return false;
    // Reserves room for all three possible entries before the first release(). Otherwise a failing
    // allocation in emplace_back could lose an array that no longer has an owner.
    results.reserve(3);
    // Gamma nought is returned even if it wasn't in the list.
    results.emplace_back(SARSysCnst::ProductGamma0, gamma0.release());
    if (sigma0) results.emplace_back(SARSysCnst::ProductSigma0, surface.release());
    // Listed with a null pointer, so callers must check before reading the pixels of this product.
    if (has(SARSysCnst::ProductSimulatedImage)) results.emplace_back(SARSysCnst::ProductSimulatedImage, nullptr);
    return true;
}

}
