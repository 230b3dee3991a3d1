/*
 * Serves terrain heights in degrees of latitude and longitude from one or more rasters, called
 * tiles. The constructor checks the rasters and fixes their order; after that, most calls take a
 * tile index, which FindDEMRasterTile can supply, while GetElevation reads the first tile. Reads
 * of single pixels go through the shared rasters one thread at a time, whereas
 * GetElevationsOnEnvelope locks only to make a clone. Cells without data keep what the caller's
 * array held, so fill it beforehand to recognise gaps. The factory turns a list or a path into a
 * model, which its caller must delete.
 */
#include "sar/terrain/TerrainModel.h"
#include <cmath>
#include <stdexcept>
#include <string_view>
#include "paths/Opening.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

[[noreturn]] void refuse(const char* reason) { throw std::invalid_argument(reason); }

// The limits themselves pass. NaN fails both comparisons, so callers need no separate test for it.
bool isPosition(double latitude, double longitude) { return std::abs(latitude) <= 90 && std::abs(longitude) <= 180; }

bool isOnWGS84(IRasterProps* properties) {
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    // Both tests are needed: a projected system fails the query, and degrees on another datum fail
    // the code.
    return SUCCEEDED(properties->get_SpatialReference(&reference)) && query<IGeographicCoordinateSystem>(reference) &&
           SUCCEEDED(reference->get_FactoryCode(&code)) && code == 4326;
}

}

// Null entries are skipped and take no index: from the list null, A, B, tile 0 is A and tile 1 is
// B.
TerrainModel::TerrainModel(std::vector<ComPtr<IRaster>> rasters) : ITerrainModel("NORV", SARSysCnst::INTERPOLATION_METHOD_BILINEAR) {
    for (const auto& raster : rasters) {
        if (!raster) continue;
        Tile tile{raster, {}};
        const auto properties = query<IRasterProps>(raster);
        if (!properties || !isOnWGS84(properties.get())) refuse("ERROR: Invalid terrain model coordinate system.");
        if (FAILED(properties->get_Extent(&tile.extent)) || !tile.extent ||
            FAILED(raster->put_ResampleMethod(GetDEMResamplingTypeCode(nullptr))))
            refuse("ERROR: Invalid input terrain data.");
        tiles.push_back(tile);
    }
    // Also reached if every entry was null. GetElevation and the next line rely on a first tile.
    if (tiles.empty()) refuse("ERROR: Invalid input terrain data.");
    first = std::make_unique<SARUtil::ResamplingRaster>(tiles.front().raster.get());
}

// The edges don't count as inside, and longitudes above 180 aren't wrapped as they are in
// GetElevation.
bool TerrainModel::IsInside(double latitude, double longitude, IEnvelope* extent) const {
    double west = NAN, south = NAN, east = NAN, north = NAN;
    return isPosition(latitude, longitude) && extent && SUCCEEDED(extent->QueryCoords(&west, &south, &east, &north)) && west < longitude &&
           longitude < east && south < latitude && latitude < north;
}

bool TerrainModel::GetElevation(double latitude, double longitude, double& height) const {
    double spare = NAN;
    return GetElevation(latitude, longitude, height, spare);
}

bool TerrainModel::GetElevation(double latitude, double longitude, double& height, double& spare) const {
    // Set before any check, so that an early return leaves the no-data value and not an old
    // height.
    height = GetNodataValue();
    spare = NAN;
    // Accepts longitudes counted from 0 to 360: 190 becomes -170. One turn at most is taken off,
    // so 541 becomes 181 and is rejected.
    if (longitude > 180) longitude -= 360;
    if (!isPosition(latitude, longitude)) return false;
    const std::lock_guard guard(reading);
    const auto status = guarded([&] {
        int32_t column = 0, row = 0;
        IResampler::Index index;
        const auto raster = query<IRaster2>(tiles.front().raster);
        if (!raster) return E_NOINTERFACE;
        RETURN_IF_FAILED(raster->MapToPixel(longitude, latitude, &column, &row));
        double value = NAN;
        if (!resampler.ComputeIndexAtPixel(column, row, &index, int64_t(first->GetNumberOfRows()), int64_t(first->GetNumberOfColumns())) ||
            !resampler.Resample(index, first.get(), &value))
            return E_FAIL;
        height = value;
        return S_OK;
    });
    // Resampling can succeed and still yield no data, so the value is tested as well as the
    // status.
    return SUCCEEDED(status) && !std::isnan(height) && height != GetNodataValue();
}

// The height is input and output: a failed conversion replaces it with NaN, so keep a copy if the
// original is still needed.
bool TerrainModel::ConvertToEllipsoidalHeight(double latitude, double longitude, double& height, const char* geoid) const {
    height = OrthometricToEllipsoidalHeight(latitude, longitude, height, geoid);
    return !std::isnan(height);
}

bool TerrainModel::GetElevationsOnEnvelope(IEnvelope* extent, double** heights, size_t index, size_t columns, size_t rows,
                                           bool applyGeoid) const {
    const Tile& tile = tiles.at(index);
    return SUCCEEDED(guarded([&] {
        ComPtr<IRaster> raster;
        std::unique_lock guard(reading);  // Clone also computes properties of the original
        // The extent, size and pixel type set below would otherwise change the shared raster under
        // the other methods. The slow read also runs on the clone, without the lock.
        RETURN_IF_FAILED(CloneAs(tile.raster.get(), &raster));
        guard.unlock();
        const auto properties = query<IRasterProps>(raster);
        const auto raster2 = query<IRaster2>(raster);
        if (!properties || !raster2) return E_NOINTERFACE;
        if (extent) {
            double west = 0, south = 0, east = 0, north = 0, width = 0, height = 0;
            if (!GetDEMCellSize(index, width, height)) return E_FAIL;
            RETURN_IF_FAILED(extent->QueryCoords(&west, &south, &east, &north));
            const auto shiftedExtent = createObject<IEnvelope>(CLSID_Envelope);
            // Moves the window half a tile cell west and north without resizing it. With cells of
            // 0.5 degrees, west 10 and north 50 become 9.75 and 50.25, so a first output cell of
            // that size is centred on 10, 50, the corner asked for.
            RETURN_IF_FAILED(shiftedExtent->PutCoords(west - width / 2, south + height / 2, east - width / 2, north + height / 2));
            RETURN_IF_FAILED(properties->put_Extent(shiftedExtent.get()));
        }
        RETURN_IF_FAILED(properties->put_PixelType(rstPixelF32));
        RETURN_IF_FAILED(properties->put_Width(int32_t(columns)));
        RETURN_IF_FAILED(properties->put_Height(int32_t(rows)));
        RETURN_IF_FAILED(raster->put_ResampleMethod(GetDEMResamplingTypeCode(nullptr)));
        const auto point = createObject<IPnt>(CLSID_Pnt);
        ComPtr<IPixelBlock> block;
        point->PutCoords(double(columns), double(rows));
        RETURN_IF_FAILED(raster->CreatePixelBlock(point.get(), &block));
        // The same object gave the block size above and now gives the pixel at which reading
        // starts.
        point->PutCoords(0, 0);
        RETURN_IF_FAILED(raster->Read(point.get(), block.get()));
        const PixelPlane plane = planeOf(block.get(), 0);
        // The loop relies on this: the cast needs floats, and the count keeps the row index below
        // `rows`. If `columns` is 0, the count must be 0 too, so the division is never reached.
        if (!plane || plane.type != rstPixelF32 || plane.count() != rows * columns) return E_FAIL;
        for (size_t pixel = 0; pixel < plane.count(); ++pixel) {
            double height = plane.as<float>()[pixel];
            // Written as a negation so that NaN is skipped too.
            if (!plane.isValid(pixel) || !(std::abs(height) <= 1e20)) continue;
            if (applyGeoid) {
                double x = NAN, y = NAN;
                // Asks the clone, whose pixels follow the shifted window. With 5 columns, pixel 7
                // is column 2, row 1.
                raster2->PixelToMap(int32_t(pixel % columns), int32_t(pixel / columns), &x, &y);
                ConvertToEllipsoidalHeight(y, x, height, nullptr);
            }
            heights[pixel / columns][pixel % columns] = height;
        }
        return S_OK;
    }));
}

// Takes the value of the cell at each position, without the resampling used for an envelope. The
// lock is held for the whole grid. True means that the raster could be queried, even if no height
// was found.
bool TerrainModel::GetElevationsAtPositions(const double* const* latitudes, const double* const* longitudes, double** heights, size_t index,
                                            size_t columns, size_t rows, bool applyGeoid) const {
    const auto raster = query<IRaster2>(tiles.at(index).raster);
    if (!raster) return false;
    const std::lock_guard guard(reading);
    for (size_t row = 0; row < rows; ++row)
        for (size_t column = 0; column < columns; ++column) {
            const double latitude = latitudes[row][column], longitude = longitudes[row][column];
            int32_t x = 0, y = 0;
            Variant value;
            double height = NAN;
            if (!isPosition(latitude, longitude) || FAILED(raster->MapToPixel(longitude, latitude, &x, &y)) ||
                FAILED(raster->GetPixelValue(0, x, y, value.Out())) || !SARUtil::ExtractNoDataValueFromVariant(height, value, 0))
                continue;
            if (applyGeoid) ConvertToEllipsoidalHeight(latitude, longitude, height, nullptr);
            // Also false for NaN, so a failed geoid conversion leaves the caller's value in place.
            if (std::abs(height) < 1e20) heights[row][column] = height;
        }
    return true;
}

bool TerrainModel::GetLongitudeSeconds(double longitude, double& seconds) const {
    // Runs from 0 to 1296000; longitude 10 gives 190 * 3600 = 684000.
    seconds = std::abs(longitude) <= 180 ? (longitude + 180) * 3600 : NAN;
    return !std::isnan(seconds);
}

bool TerrainModel::GetLatitudeSeconds(double latitude, double& seconds) const {
    // Latitude 50 gives 36000. North of 60 the result is negative, yet still valid: 70 gives
    // -36000.
    seconds = std::abs(latitude) <= 90 ? (60 - latitude) * 3600 : NAN;
    return !std::isnan(seconds);
}

// Where tiles overlap, the first in the list wins. The index after a failure makes the methods
// that take one throw, so check the result first.
bool TerrainModel::FindDEMRasterTile(double latitude, double longitude, size_t& index) const {
    for (index = 0; index < tiles.size(); ++index)
        if (IsInside(latitude, longitude, tiles[index].extent.get())) return true;
    index = size_t(-1);
    return false;
}

// The size is in degrees, since the constructor admits only rasters on WGS84.
bool TerrainModel::GetDEMCellSize(size_t index, double& width, double& height) const {
    ComPtr<IPnt> size;
    const auto properties = query<IRasterProps>(tiles.at(index).raster);
    return properties && SUCCEEDED(properties->MeanCellSize(&size)) && size && SUCCEEDED(size->QueryCoords(&width, &height));
}

ITerrainModel* TerrainModelFactory::NewTerrainModel(std::vector<ComPtr<IRaster>>& rasters, const char*, const char* kind) {
    const std::string_view name = kind ? kind : "";
    if (name != "DEFAULT" && name != "NORV") return nullptr;
    return orNull([&] {
        auto* model = new TerrainModel(rasters);
        // Emptied only once the model exists, so a caller whose rasters were refused still has
        // them.
        rasters.clear();
        return model;
    });
}

// The dataset supplies one default raster, so a model made from a path has just tile 0.
ITerrainModel* TerrainModelFactory::NewTerrainModel(const char* path, const char* interpolationMethod, const char* kind) {
    ComPtr<IRasterDataset> dataset;
    std::vector<ComPtr<IRaster>> rasters(1);
    if (!path || !*path || FAILED(RasterUtil::OpenRasterDataset(SARUtilString::ToWString(path).c_str(), &dataset)) || !dataset ||
        FAILED(dataset->CreateDefaultRaster(&rasters.front())))
        return nullptr;
    return NewTerrainModel(rasters, interpolationMethod, kind);
}

bool TerrainModelFactory::DeleteTerrainModel(ITerrainModel** model) {
    if (!model || !*model) return true;
    // A model of another type is left alone, and the caller keeps its pointer.
    if ((*model)->GetTerrainModelType() != 4) return false;
    delete std::exchange(*model, nullptr);
    return true;
}

}
