/*
 * Supplies the pixels of a band as calibrated rasters and as cached tiles. The constructors take
 * the raster from the band or open it from a path, check it against the band, record its NoData
 * value and, unless it is already calibrated, calibrate it at once. CalibrateData makes one raster
 * for each calibration on first use and keeps it. GetCalibratedRaster and GetTiles both go through
 * it and need the grid to be set. GetTiles reads the tiles that the cache lacks and lends out
 * pointers, which hold until CleanImageTileArray drops them.
 */
#include "sar/foundation/ImageInputStream.h"
#include <algorithm>
#include <cmath>
#include "paths/Opening.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARUtil.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// A raster with the columns and rows of the image: a default raster would have square cells.
HRESULT createFullRaster(IUnknown* dataset, ComPtr<IRaster>& raster) {
    const auto dataset2 = query<IRasterDataset2>(dataset);
    return dataset2 ? dataset2->CreateFullRaster(&raster) : E_NOINTERFACE;
}

ComPtr<IRaster> openRaster(const std::string& path, SARSysCnst::DataCoordinate coordinate) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    if (FAILED(RasterUtil::OpenRasterDataset(String(path.c_str()), &dataset)) || FAILED(createFullRaster(dataset.get(), raster)))
        throw std::runtime_error("Failed to open raster dataset.");
    ImageInputStream::RemoveTransform(raster.get(), coordinate);
    return raster;
}

// Asks the dataset and not the raster, because RemoveTransform may already have taken the
// transform off the raster. An identity transform moves no pixels and counts as none.
bool hasTransform(IRaster* raster) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IGeodataXform> transform;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    if (const auto geoDataset = query<IGeoDataset2>(dataset)) geoDataset->get_GeodataXform(&transform);
    return transform && !query<IIdentityXform>(transform);
}

// True only if all four corner pixels can be read and none holds a number, as when an image lies
// rotated within its extent. For 100 columns and 50 rows these are columns 0 and 99 in rows 0 and
// 49. A failed read counts as a corner that is present.
bool lacksCorners(IRaster* raster, int32_t columns) {
    const auto pixels = query<IRaster2>(raster);
    int32_t rows = 0;
    if (!pixels || FAILED(query<IRasterProps>(raster)->get_Height(&rows))) return false;
    for (const int32_t column : {0, columns - 1})
        for (const int32_t row : {0, rows - 1}) {
            Variant value;
            if (FAILED(pixels->GetPixelValue(0, column, row, value.Out())) || value.IsNumeric()) return false;
        }
    return true;
}

// A file may have a spatial reference without being georeferenced: its extent is then in pixels, from its left edge. An image in its own
// columns and rows may also be roughly georeferenced. Pixels that a function has computed in map coordinates have a transform; once they
// are saved, only the missing corners distinguish them.
bool isOnMap(IRaster* raster) {
    double left = 0, bottom = 0, right = 0, top = 0;
    int32_t columns = 0;
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    const auto properties = query<IRasterProps>(raster);
    if (!properties || FAILED(properties->get_SpatialReference(&reference)) || !IsValidSpatialReference(reference.get())) return false;
    // If the width or extent can't be read, the raster counts as being on the map, so that radar
    // input is refused rather than accepted unchecked.
    if (FAILED(properties->get_Width(&columns)) || FAILED(properties->get_Extent(&extent)) || !extent) return true;
    extent->QueryCoords(&left, &bottom, &right, &top);
    // An extent from -0.5 to 4999.5 with 5000 columns is still in pixels. Any other extent needs a
    // transform or missing corners as further evidence, since rough georeferencing alone changes
    // it too.
    return (std::abs(left) > 0.5 || right - left != columns) && (hasTransform(raster) || lacksCorners(raster, columns));
}

// `arguments` is whatever the function class expects: an arguments object for the calibration, but
// the source raster itself for the identity function.
HRESULT functionRaster(const GUID& functionClass, IUnknown* arguments, ComPtr<IRaster>& raster) {
    ComPtr<IRasterFunction> function;
    ComPtr<IFunctionRasterDataset> dataset;
    RETURN_IF_FAILED(HxCreateInstance(functionClass, function));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
    RETURN_IF_FAILED(dataset->Init(function.get(), arguments));
    return createFullRaster(dataset.get(), raster);
}

HRESULT calibratedRaster(IRaster* source, norvRadarCalibration calibration, ComPtr<IRaster>& raster) {
    ComPtr<IRadarCalibrationFunctionArguments> arguments;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RadarCalibrationFunctionArguments, arguments));
    RETURN_IF_FAILED(arguments->put_CalibrationType(calibration));
    RETURN_IF_FAILED(arguments->put_Raster(source));
    return functionRaster(CLSID_RadarCalibrationFunction, arguments.get(), raster);
}

}

// CalibrateData and CleanImageTileArray test this before they look up a cache entry.
// AreDataCalibrated does not, so it throws for any other calibration.
bool ImageInputStream::IsCalibration(SARSysCnst::RadiometricCalibration calibration) {
    return calibration == SARSysCnst::CalibrationBeta0 || calibration == SARSysCnst::CalibrationDN ||
           calibration == SARSysCnst::CalibrationGamma0 || calibration == SARSysCnst::CalibrationSigma0;
}

// The result is both the calibration type passed to the raster function and the index into
// `calibrations`, so the values must stay distinct and within that array.
norvRadarCalibration ImageInputStream::GetNorvRadarCalibrationFlag(SARSysCnst::RadiometricCalibration calibration) {
    switch (calibration) {
    case SARSysCnst::CalibrationBeta0: return norvRadarCalibration(0);
    case SARSysCnst::CalibrationSigma0: return norvRadarCalibration(1);
    case SARSysCnst::CalibrationGamma0: return norvRadarCalibration(2);
    case SARSysCnst::CalibrationDN: return norvRadarCalibration(3);
    default: throw std::invalid_argument("Invalid input argument.");
    }
}

void ImageInputStream::RemoveTransform(IRaster* raster, SARSysCnst::DataCoordinate coordinate) {
    ComPtr<IGeodataXform> transform;
    const auto raster2 = query<IRaster2>(raster);
    const auto rasterImpl = query<IRasterPrivate>(raster);
    if (raster2 && rasterImpl && SUCCEEDED(raster2->get_GeodataXform(&transform)) && transform && !query<IIdentityXform>(transform))
        rasterImpl->RemoveGeodataXform();
    // This check works after the removal above because isOnMap looks for the transform in the
    // dataset. Only images declared to be in radar geometry are refused.
    require(coordinate != SARSysCnst::CoordinateRadar || !isOnMap(raster), "The image is in map coordinates, not in radar geometry.");
}

ImageInputStream::ImageInputStream(const Band& band, SARSysCnst::RadiometricCalibration calibration)
    : ImageInputStream(band, ComPtr<IRaster>::adopt(band.GetSourceRaster()), band.IsMeasurementDataCalibrated(), calibration) {}

ImageInputStream::ImageInputStream(const Band& band, const std::string& path, bool calibrated,
                                   SARSysCnst::RadiometricCalibration calibration)
    : ImageInputStream(band, openRaster(path, band.GetDataCoordinate()), calibrated, calibration) {}

ImageInputStream::ImageInputStream(const Band& band, ComPtr<IRaster> raster, bool calibrated,
                                   SARSysCnst::RadiometricCalibration calibration)
    : band(band), noData(band.GetNoData()), source(std::move(raster)) {
    require(bool(source), "Missing required input raster object.");
    require(band.IsValidRequestedCalibrationType(calibration), "Invalid input argument(s).");
    // `given` tells CalibrateData that the pixels are already calibrated, so that it passes them
    // through instead of calibrating them again.
    if (calibrated) given = calibration;

    ComPtr<IRasterDataset> dataset;
    if (const auto raster2 = query<IRaster2>(source)) raster2->get_RasterDataset(&dataset);
    if (const auto geoDataset = query<IGeoDataset2>(dataset)) {
        geoDataset->get_GeodataXform(&transform);
        geoDataset->get_SpatialReference(&spatialReference);
    }

    const auto properties = query<IRasterProps>(source);
    const auto bands = query<IRasterBandCollection>(source);
    int32_t width = 0, height = 0, count = 0;
    rstPixelType type = rstPixelUnknown;
    if (!properties || !bands || FAILED(properties->get_Width(&width)) || FAILED(properties->get_Height(&height)) ||
        FAILED(properties->get_PixelType(&type)) || FAILED(bands->get_Count(&count)) || width < 2 || height < 2 || count < 1)
        throw std::runtime_error("Internal system errors encountered.");
    // The pixel type has to match the band's, because takeNoData picks the table for the NoData
    // value by the band's type.
    require(SARUtil::GetPixelDataType(type) == band.GetInputDataType(), "Invalid input argument.");
    require(takeNoData(properties.get(), count - 1), "Invalid input data.");
    grid.samples = uint64_t(width);
    grid.lines = uint64_t(height);
    // For a calibrated source nothing is made here; its raster follows on the first request.
    if (!calibrated && !CalibrateData(calibration)) throw std::runtime_error("Failed to calibrate the input data.");
}

// Returns false for types other than the two floating-point ones, which makes the constructor
// throw. If the raster has no NoData value, the default of the type is recorded. An entry that
// already exists under the key is kept, as try_emplace doesn't overwrite.
bool ImageInputStream::takeNoData(IRasterProps* properties, int32_t bandIndex) {
    double value = NAN;
    Variant variant;
    const char* key = SARSysCnst::NODATA_VALUE_INPUT_PIXEL;
    const bool hasNoData =
        SUCCEEDED(properties->get_NoDataValue(variant.Out())) && SARUtil::ExtractNoDataValueFromVariant(value, variant, size_t(bandIndex));
    if (band.GetInputDataType() == SARSysCnst::DataTypeFloat32) {
        noData.tableFloat.try_emplace(key, hasNoData ? float(value) : SARSysCnst::DEFAULT_FLOAT_NODATA);
    } else if (band.GetInputDataType() == SARSysCnst::DataTypeFloat64) {
        noData.tableDouble.try_emplace(key, hasNoData ? value : SARSysCnst::DEFAULT_DOUBLE_NODATA);
    } else {
        return false;
    }
    return true;
}

// Tells whether the raster has been made yet, without making it. It is therefore false even for a
// source that came calibrated, until CalibrateData has run.
bool ImageInputStream::AreDataCalibrated(SARSysCnst::RadiometricCalibration calibration) const {
    return bool(calibrations[GetNorvRadarCalibrationFlag(calibration)].raster);
}

bool ImageInputStream::CalibrateData(SARSysCnst::RadiometricCalibration calibration) {
    if (!IsCalibration(calibration)) return false;
    auto& raster = of(calibration).raster;
    if (raster) return true;
    const auto status = guarded([&] {
        ComPtr<IRaster> result;
        if (given == SARSysCnst::CalibrationNone) {
            RETURN_IF_FAILED(calibratedRaster(source.get(), GetNorvRadarCalibrationFlag(calibration), result));
        } else {
            // A calibrated source can't be turned into another calibration: with Sigma0 given,
            // Gamma0 fails, while Sigma0 and DN both yield the source's pixels unchanged.
            if (calibration != given && calibration != SARSysCnst::CalibrationDN) return E_INVALIDARG;
            RETURN_IF_FAILED(functionRaster(CLSID_IdentityFunction, source.get(), result));
        }
        // Stored only after success, so a failed attempt leaves the entry empty and a later call
        // tries again.
        raster = result;
        return S_OK;
    });
    return SUCCEEDED(status) && raster;
}

// The copy adds a reference that detach hands to the caller, who must release it. The cached
// raster keeps its own.
IRaster* ImageInputStream::GetCalibratedRaster(SARSysCnst::RadiometricCalibration calibration) {
    return grid.IsSet() && CalibrateData(calibration) ? ComPtr(of(calibration).raster).detach() : nullptr;
}

// Pointers that GetTiles returned for this calibration dangle afterwards. The calibrated raster
// stays, so tiles can be read again without a new calibration.
void ImageInputStream::CleanImageTileArray(SARSysCnst::RadiometricCalibration calibration) {
    if (IsCalibration(calibration)) of(calibration).tiles.clear();
}

// `column` and `row` must lie within the grid, otherwise the unsigned subtractions below would
// wrap around. GetTiles checks this beforehand.
std::unique_ptr<ImageTile> ImageInputStream::readTile(IRaster* raster, uint64_t column, uint64_t row) const {
    const uint64_t x = column * grid.tileWidth, y = row * grid.tileHeight;
    const auto point = createObject<IPnt>(CLSID_Pnt);
    ComPtr<IPixelBlock> block;
    // Tiles at the right and bottom edges are cut to the image: with 1000 samples and a tile width
    // of 256, column 3 starts at 768 and is 232 wide. The point serves first as the block's size
    // and then as its upper left corner.
    point->PutCoords(double(std::min(grid.samples - x, grid.tileWidth)), double(std::min(grid.lines - y, grid.tileHeight)));
    if (FAILED(raster->CreatePixelBlock(point.get(), &block)) || !block) return nullptr;
    point->PutCoords(double(x), double(y));
    if (FAILED(raster->Read(point.get(), block.get()))) return nullptr;
    return std::make_unique<ImageTile>(&band, block.get(), ImageTile::TilePosition{grid.tileWidth, grid.tileHeight, x, y, column, row});
}

bool ImageInputStream::GetTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                                std::vector<ImageTile*>& tiles) {
    // `tiles` must come in empty because a failure clears it, which would discard the caller's
    // entries.
    if (!tiles.empty() || positions.empty() || !grid.IsSet() || !CalibrateData(calibration)) return false;
    auto& cache = of(calibration);
    const auto status = guarded([&] {
        // Creates empty slots on the first call and keeps the tiles already read on later ones.
        // Slots are numbered by row, so the grid must not change while tiles are cached.
        cache.tiles.resize(grid.Columns() * grid.Rows());
        for (const auto& [x, y] : positions) {
            // Positions are pixels, not tile numbers: with tiles of 256 by 256 in 4 columns, pixel
            // (600, 300) lies in column 2 of row 1, which is slot 6.
            const uint64_t column = x / grid.tileWidth, row = y / grid.tileHeight;
            if (column >= grid.Columns() || row >= grid.Rows()) return E_INVALIDARG;
            auto& tile = cache.tiles[row * grid.Columns() + column];
            if (!tile) tile = readTile(cache.raster.get(), column, row);
            if (!tile) return E_FAIL;
            // The results follow the order of `positions`, and two positions in the same tile
            // yield the same pointer twice.
            tiles.push_back(tile.get());
        }
        return S_OK;
    });
    // The caller gets all the tiles or none, but those read before the failure stay cached for the
    // next call.
    if (FAILED(status)) tiles.clear();
    return SUCCEEDED(status);
}

}
