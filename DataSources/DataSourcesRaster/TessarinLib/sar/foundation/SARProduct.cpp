/*
 * Makes the output band of a radar product from a source band and hands out its tiles. The
 * constructor derives from the product name which input the product needs, checks the source, sets
 * up the tile grid and creates the output raster, in memory or in a scratch file. Tiles are cached
 * by product code and position. A code must be registered with AddValidOutputSARProduct before
 * GetSARProductImageTiles gives tiles for it, and ClearImageTiles drops the tiles but keeps the
 * codes.
 */
#include "sar/foundation/SARProduct.h"
#include <algorithm>
#include <unistd.h>
#include "os/fileLocks.h"
#include "paths/PathStrings.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARUtil.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

bool isIn(const std::string& text, std::initializer_list<const char*> texts) {
    return std::find(texts.begin(), texts.end(), text) != texts.end();
}

// Creates the dataset in memory or, if `file` is not empty, in that file, which is deleted with the dataset.
HRESULT createDataset(const String& name, const String& file, const WKSPoint& lowerLeft, const WKSPoint& cell, int32_t samples,
                      int32_t lines, rstPixelType type, ComPtr<IRasterDatasetInit>& dataset) {
    ComPtr<ISpatialReference> reference;
    ComPtr<IRasterStorageDef> storage;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UnknownCoordinateSystem, reference));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStorageDef, storage));
    RETURN_IF_FAILED(storage->put_Tiled(VARIANT_TRUE));  // pixels are written in tiles
    RETURN_IF_FAILED(storage->put_CreationOptions(L"SPARSE_OK=TRUE"_bstr));  // nothing to fill if the operation is cancelled
    // A dataset in memory is created under the name of the band, one on disk under its path.
    const bool inMemory = file.IsEmpty();
    RETURN_IF_FAILED(HxCreateInstance(inMemory ? CLSID_MemoryRasterDataset : CLSID_GdalRasterDataset, dataset));
    return dataset->Create(nullptr, BString(inMemory ? name : file), inMemory ? L"MEM"_bstr : L"TIFF"_bstr,
                           makePoint(lowerLeft.x, lowerLeft.y).get(), samples, lines, cell.x, cell.y, 1, type, reference.get(),
                           VARIANT_FALSE, storage.get());
}

// The output has the cell size and the lower left corner of the source. Georeferencing is known only when the result is saved.
HRESULT createOutput(IRaster* source, const std::string& name, const String& file, uint64_t samples, uint64_t lines, const Variant& noData,
                     ComPtr<IRaster>& output) {
    const auto properties = query<IRasterProps>(source);
    const auto raster2 = query<IRaster2>(source);
    if (!properties || !raster2) return E_NOINTERFACE;
    rstPixelType type = rstPixelUnknown;
    ComPtr<IPnt> size;
    // Starting with NaN exposes a call that succeeds without setting its values; the sum tested
    // below is NaN if any of the four is.
    WKSPoint centre{NAN, NAN}, cell{NAN, NAN};
    RETURN_IF_FAILED(properties->get_PixelType(&type));
    RETURN_IF_FAILED(properties->MeanCellSize(&size));
    RETURN_IF_FAILED(size->QueryCoords(&cell.x, &cell.y));
    // Gives the centre of the lower left pixel, while the dataset is created from its corner, half
    // a cell away. A centre at (105, 205) with cells of 10 gives the corner (100, 200).
    RETURN_IF_FAILED(raster2->PixelToMap(0, int32_t(lines) - 1, &centre.x, &centre.y));
    if (std::isnan(centre.x + centre.y + cell.x + cell.y)) return E_FAIL;

    // Widens character by character, which is enough for ASCII names.
    const String title(std::wstring(name.begin(), name.end()));
    ComPtr<IRasterDatasetInit> dataset;
    ComPtr<IRasterBand> band;
    RETURN_IF_FAILED(createDataset(title, file, {centre.x - cell.x / 2, centre.y - cell.y / 2}, cell, int32_t(samples), int32_t(lines),
                                   type, dataset));
    const auto dataset2 = query<IRasterDataset2>(dataset);
    const auto keyProperties = query<IRasterKeyProperties>(dataset);
    const auto bands = query<IRasterBandCollection>(dataset);
    if (!dataset2 || !keyProperties || !bands) return E_NOINTERFACE;
    RETURN_IF_FAILED(keyProperties->SetBandProperty(L"BandName"_bstr, 0, Variant(title)));
    RETURN_IF_FAILED(bands->Item(0, &band));
    // An empty variant means that the band gets no NoData value.
    if (!noData.IsEmpty()) RETURN_IF_FAILED(query<IRasterProps>(band)->put_NoDataValue(noData));
    return dataset2->CreateFullRaster(&output);
}

}

SARProduct::SARProduct(Band* from, const SARSysCnst::NoData& noData, SARSysCnst::DataType type, const std::string& operatorName,
                       const std::string& productName, const std::string& unit)
    : Band(from, Output), source(from) {
    // InitOutputRaster uses requiredInput to choose the raster of the source, so it must be set
    // before that call.
    requiredInput = GetRequiredSARInputProductCode(GetSARProductCode(productName));
    const auto sourceProduct = GetSARProductCode(*source);
    // Both ends must be known: the product must be one that can be made from some input, and the
    // source band must be recognisable from its name or its calibration.
    require(requiredInput != SARSysCnst::ProductInvalid && sourceProduct != SARSysCnst::ProductInvalid);
    require(!source->GetBandName().empty() && IsSupportedDataType(type) && IsValidUnit(unit));
    description.inputDataType = type;
    description.unit = unit;
    description.noData = noData;
    bandName = description.bandRootName = productName;
    calibrated = sourceProduct == SARSysCnst::ProductBeta0;

    uint64_t tileWidth = 0, tileHeight = 0;
    source->GetTileDimension(tileWidth, tileHeight);
    // Products of spectral diversity return without an output raster. Their grid is set only for
    // tiles of more than two pixels each way, and GetSARProductImageTiles needs the grid to be
    // set.
    if (SARUtil::GetSAROperatorCode(operatorName) == SARSysCnst::OperatorSpectralDiversity) {
        if (tileWidth > 2 && tileHeight > 2 && tiles.Set(tileWidth, tileHeight)) SetDefaultPreferredTileSize(tileWidth, tileHeight);
        return;
    }
    tiles.Set(tileWidth, tileHeight);
    InitOutputRaster();
}

// Runs from the constructor, so failure is reported by an exception. It needs requiredInput, the
// tile grid's source and the description to be in place.
void SARProduct::InitOutputRaster() {
    // 67108864 pixels. An image of 8192 by 8192 is just kept in memory; a larger one goes to a
    // file in the temporary folder.
    constexpr uint64_t maxPixelsInMemory = 64 << 20;  // a scene has up to ten products
    if (description.numberOfSamples * description.numberOfLines > maxPixelsInMemory)
        scratchFile = AppendFile(GetTempPath(), GetUniqueName() + L".tif");
    // adopt takes over the reference that GetBandRaster returns. An uncalibrated or complex input
    // asks for CalibrationNone.
    sourceRaster = ComPtr<IRaster>::adopt(source->GetBandRaster(GetCalibrationType(requiredInput)));
    const auto status = guarded([&] {
        if (!sourceRaster) return E_FAIL;
        Variant noDataValue;  // a mask classifies every pixel
        if (GetSARProductCode(bandName) != SARSysCnst::ProductShadowMask) noDataValue = description.noData.GetNoDataDoubleOutput(nullptr);
        return createOutput(sourceRaster.get(), bandName, scratchFile, description.numberOfSamples, description.numberOfLines, noDataValue,
                            outputRaster);
    });
    if (FAILED(status) || !outputRaster) throw std::runtime_error("Required resources to initialize SAR output product not found.");
}

// On POSIX systems the data of an open file outlives its name until the last descriptor is closed,
// so the space is freed even if the process ends early.
void SARProduct::UnlinkScratchFile() {
    const std::string path = HostPath(scratchFile);
    if (IsBeingWritten(path)) unlink(path.c_str());  // a closed file needs its name to be reopened
}

// Looks for the product anywhere in the name, with exact case, so "Beta0_VV" gives ProductBeta0.
// An empty name gives ProductNone, which is not the same as the ProductInvalid of an unknown one.
SARSysCnst::SARProductCode SARProduct::GetSARProductCode(const std::string& name) {
    if (name.empty()) return SARSysCnst::ProductNone;
    // These prefixes are tested before the product names. "i_Beta0" is therefore invalid and not
    // beta0, while "i_VV_ESD" gives spectral diversity.
    for (const char* part : {"i_", "rl_", "im_", "q_"})
        if (name.starts_with(part)) return name.ends_with("_ESD") ? SARSysCnst::ProductSpectralDiversity : SARSysCnst::ProductInvalid;
    for (const auto& [product, code] :
         {std::pair("Beta0", SARSysCnst::ProductBeta0), {"ForeshorteningRatio", SARSysCnst::ProductForeshorteningRatio},
          {"Gamma0", SARSysCnst::ProductGamma0}, {"IncidentAngle", SARSysCnst::ProductIncidentAngle},
          {"LookAngle", SARSysCnst::ProductLookAngle}, {"ShadowMask", SARSysCnst::ProductShadowMask},
          {"Sigma0", SARSysCnst::ProductSigma0}, {"SimulatedImage", SARSysCnst::ProductSimulatedImage},
          {"TerrainSlope", SARSysCnst::ProductTerrainSlope}})
        if (name.find(product) != std::string::npos) return code;
    return SARSysCnst::ProductInvalid;
}

// Falls back to the calibration and polarisation only if the band name is unknown. An empty band
// name gives ProductNone without a second attempt.
SARSysCnst::SARProductCode SARProduct::GetSARProductCode(const Band& band) {
    const auto code = GetSARProductCode(band.GetBandName());
    return code == SARSysCnst::ProductInvalid ? GetSARProductCode(band.GetBandCalibrationTypeAndPolarization()) : code;
}

// Products form a chain: uncalibrated data gives beta0, and beta0 gives the others. The range
// depends on the order of the enumerators, so a code inserted between its two ends counts as made
// from beta0.
SARSysCnst::SARProductCode SARProduct::GetRequiredSARInputProductCode(SARSysCnst::SARProductCode code) {
    if (code == SARSysCnst::ProductBeta0) return SARSysCnst::ProductUncalibrated;
    if (code == SARSysCnst::ProductSpectralDiversity) return SARSysCnst::ProductComplex;
    return code >= SARSysCnst::ProductForeshorteningRatio && code <= SARSysCnst::ProductTerrainSlope ? SARSysCnst::ProductBeta0
                                                                                                      : SARSysCnst::ProductInvalid;
}

// Codes without a calibration of their own, among them ProductUncalibrated and ProductComplex,
// give CalibrationNone.
SARSysCnst::RadiometricCalibration SARProduct::GetCalibrationType(SARSysCnst::SARProductCode code) {
    switch (code) {
    case SARSysCnst::ProductBeta0: return SARSysCnst::CalibrationBeta0;
    case SARSysCnst::ProductGamma0: return SARSysCnst::CalibrationGamma0;
    case SARSysCnst::ProductSigma0: return SARSysCnst::CalibrationSigma0;
    default: return SARSysCnst::CalibrationNone;
    }
}

// Registers the code with an empty list of tiles. The result is also false if the code was
// registered before, and its tiles are then kept.
bool SARProduct::AddValidOutputSARProduct(SARSysCnst::SARProductCode code) {
    return code != SARSysCnst::ProductInvalid && code != SARSysCnst::ProductNone && cache.try_emplace(code).second;
}

// A range test, so it depends on the order of the enumerators of DataType.
bool SARProduct::IsSupportedDataType(SARSysCnst::DataType type) const {
    return type >= SARSysCnst::DataTypeComplexInt16 && type <= SARSysCnst::DataTypeUInt8;
}

bool SARProduct::IsValidUnit(const std::string& unit) const {
    return isIn(unit, {"amplitude", "imaginary", "inphase", "intensity", "quadrature", "Ratio", "real"});
}

// These tiles come from the source band and not from the cache of this product. The list must be
// empty on entry.
bool SARProduct::GetImageTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                               std::vector<ImageTile*>& imageTiles) {
    return imageTiles.empty() && !positions.empty() && source->GetImageTiles(calibration, positions, imageTiles);
}

// Positions are pixel coordinates, and the result has one entry for each, in the same order. The
// cache owns the tiles, so the pointers are valid only until ClearImageTiles or the end of the
// product. Positions in the same tile give the same pointer, and each is counted.
bool SARProduct::GetSARProductImageTiles(SARSysCnst::SARProductCode code, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                                         std::vector<ImageTile*>& imageTiles, size_t* count) {
    if (count) *count = 0;
    const auto product = cache.find(code);
    if (positions.empty() || !imageTiles.empty() || product == cache.end() || !tiles.IsSet()) return false;

    size_t foundCount = 0;
    const auto status = guarded([&] {
        auto& productTiles = product->second;
        // Makes one empty slot per tile on first use or after ClearImageTiles. At full size it
        // changes nothing, so existing tiles stay where they are.
        productTiles.resize(tiles.Columns() * tiles.Rows());
        for (const auto& [x, y] : positions) {
            // With tiles of 256 pixels, (300, 700) is in column 1 and row 2. In a grid of 4
            // columns that is slot 2 * 4 + 1 = 9.
            const uint64_t column = x / tiles.tileWidth, row = y / tiles.tileHeight;
            if (column >= tiles.Columns() || row >= tiles.Rows()) {
                // The null entry keeps the list in step with the positions; it is not counted.
                imageTiles.push_back(nullptr);
                continue;
            }
            auto& tile = productTiles[row * tiles.Columns() + column];
            // Tiles are created when first asked for and reused afterwards.
            if (!tile) {
                const uint64_t left = column * tiles.tileWidth, top = row * tiles.tileHeight;
                const ImageTile::TilePosition position{tiles.tileWidth, tiles.tileHeight, left, top, column, row};
                // Tiles at the right and lower edges are cut to the image. With 1000 samples, the
                // tile that starts at 768 is 232 wide instead of 256.
                tile = std::make_unique<ImageTile>(this, description.inputDataType, position, std::min(tiles.lines - top, tiles.tileHeight),
                                                   std::min(tiles.samples - left, tiles.tileWidth));
            }
            imageTiles.push_back(tile.get());
            ++foundCount;
        }
        // If every position is outside the grid the call fails, and the list of nulls is cleared
        // below.
        return foundCount ? S_OK : E_INVALIDARG;
    });
    if (FAILED(status)) imageTiles.clear();
    if (count && SUCCEEDED(status)) *count = foundCount;
    return SUCCEEDED(status);
}

// Keeps the codes, so products need not be registered again. Pointers handed out earlier become
// invalid.
void SARProduct::ClearImageTiles() {
    for (auto& [code, productTiles] : cache) productTiles.clear();
}

}
