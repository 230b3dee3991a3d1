#include <algorithm>
#include "frame/RasterStatusHelper.h"
#include "paths/PathStrings.h"
#include "sar/foundation/ImageInputStream.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/terrain/FlatteningOutputs.h"
#include "sar/terrain/RadiometricTerrainFlatteningOperator.h"
#include "util/Create.h"

inline namespace tessarin {

using namespace TerrainFlattening;

namespace {

constexpr auto beta0 = SARSysCnst::CalibrationBeta0;

// Into the raster of the product. Pixels that the source has not stay invalid.
HRESULT writeTile(const SARProduct& product, ImageTile& source, const ImageTile& target) {
    const auto raster = ComPtr<IRaster>::adopt(product.GetSARProductOutputRaster());
    const auto edit = query<IRasterEdit>(raster);
    const auto point = createObject<IPnt>(CLSID_Pnt);
    const auto read = ComPtr<IPixelBlock>::adopt(source.GetPixelBlock());
    ComPtr<IPixelBlock> block;
    if (!edit || !point || !read) return E_FAIL;
    point->PutCoords(double(target.GetTileWidth()), double(target.GetTileHeight()));
    RETURN_IF_FAILED(raster->CreatePixelBlock(point.get(), &block));
    const PixelPlane from = planeOf(read.get(), 0), to = planeOf(block.get(), 0);
    if (!from || !to || to.count() != target.GetNumberOfSamples()) return E_FAIL;
    const float* pixels = target.GetPixelArrayFloatingPoint32Data();
    visitElementType(to.type, [&](auto element) { std::copy_n(pixels, to.count(), to.as<decltype(element)>()); });
    if (to.mask && from.mask) std::copy_n(from.mask, to.maskBytes(), to.mask);
    else if (to.mask) std::fill_n(to.mask, to.maskBytes(), uint8_t(0xFF));
    point->PutCoords(double(target.GetMinX()), double(target.GetMinY()));
    return edit->Write(point.get(), block.get());
}

// Bands of several products as one raster, each with a name.
class Gathering {
public:
    HRESULT add(const SARProduct& product, const std::string& name) {
        if (!raster) RETURN_IF_FAILED(HxCreateInstance(CLSID_GeneralRaster, raster));
        const auto bands = query<IRasterBandCollection>(raster);
        const auto names = query<IRasterKeyProperties>(raster);
        const auto more = query<IRasterBandCollection>(ComPtr<IRaster>::adopt(product.GetSARProductOutputRaster()));
        int32_t count = 0;
        if (!bands || !names || !more) return E_NOINTERFACE;
        RETURN_IF_FAILED(bands->get_Count(&count));
        RETURN_IF_FAILED(bands->AppendBands(more.get()));
        origin = product.GetSourceBand();
        return names->SetBandProperty(L"BandName"_bstr, count, Variant(String(std::wstring(name.begin(), name.end()))));
    }
    bool empty() const { return !raster; }

    // Where the source lies, the result lies too.
    HRESULT save(const std::wstring& path, bool asBytes = false) const {
        String folder, name;
        ComPtr<IWorkspace> workspace;
        ComPtr<IDataset> saved;
        RETURN_IF_FAILED(SplitPath(path.c_str(), folder, name));
        const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
        if (!factory) return E_FAIL;
        RETURN_IF_FAILED(factory->OpenFromFile(BString(folder), 0, &workspace));
        const auto properties = query<IRasterProps>(raster);
        const auto target = query<ISaveAs>(raster);
        if (!workspace || !properties || !target) return E_FAIL;
        if (asBytes) RETURN_IF_FAILED(properties->put_PixelType(rstPixelU8));
        RETURN_IF_FAILED(target->SaveAs(BString(name), workspace.get(), BString(L"TIFF"), &saved));

        const auto* stream = origin->GetImageInputStream();
        const auto place = query<IGeoDatasetSchemaEdit2>(saved);
        if (!stream || !place) return S_OK;
        if (stream->GetGeodataXform()) RETURN_IF_FAILED(place->AlterGeodataXform(stream->GetGeodataXform().get()));
        if (stream->GetSpatialReference()) RETURN_IF_FAILED(place->AlterSpatialReference(stream->GetSpatialReference().get()));
        return S_OK;
    }

private:
    ComPtr<IRaster> raster;
    const Band* origin = nullptr;
};

}

bool RadiometricTerrainFlatteningOperator::Execute() {
    const auto& paths = rsd->GetApplicationSpecificParameters();
    const auto target = paths.find(L"TargetPath");
    String folder, name;
    ComPtr<IWorkspace> workspace;
    if (target == paths.end() || FAILED(SplitPath(target->second.c_str(), folder, name))) return false;
    const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);  // no hour of work for a folder that is not there
    if (!factory || FAILED(factory->OpenFromFile(BString(folder), 0, &workspace)) || !workspace) return false;
    return flattenImage() && saveProducts();
}

bool RadiometricTerrainFlatteningOperator::Execute(std::vector<std::pair<Band*, IRaster*>>& products) {
    products.clear();
    if (!flattenImage()) return false;
    for (const auto& [name, band] : targetBands) products.emplace_back(band.get(), band->GetSARProductOutputRaster());
    return true;
}

bool RadiometricTerrainFlatteningOperator::flattenImage() {
    const bool inRadarGeometry = rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar;
    int64_t lines = rsd->GetNumberOfLines(), samples = rsd->GetNumberOfSamples();
    if (!inRadarGeometry && !rsd->GetSceneDimension(lines, samples)) return false;
    std::vector<std::pair<size_t, size_t>> origins;
    if (lines < 2 || samples < 2 || !SARUtil::ComputeTileIndices(size_t(lines), size_t(samples), rsd->GetPreferTileSizeColumn(),
                                                                 rsd->GetPreferTileSizeRow(), origins) || origins.empty())
        return false;

    // One tile after the other from the source to the results: a scene has no room in memory several times.
    const auto done = guarded([&] {
        RasterStatusHelper status;
        status.FireStart(0, int32_t(origins.size()));
        for (size_t tile = 0; tile < origins.size(); ++tile) {
            if (!flattenTile(origins[tile])) return E_FAIL;
            VARIANT_BOOL goesOn = VARIANT_TRUE;
            status.FirePosition(int32_t(tile) + 1);
            if (SUCCEEDED(status.FireContinue(&goesOn)) && !goesOn) return E_ABORT;
        }
        return S_OK;
    });
    return SUCCEEDED(done);
}

bool RadiometricTerrainFlatteningOperator::simulate(const TileWindow& window, TileGeometry& geometry) const {
    try {
        const auto margins = ComputeTileOverlapPercentage(scene, window);
        if (!margins) return false;
        switch (rsd->GetInputDataCoordinate()) {
        case SARSysCnst::CoordinateEllipsoid: return IntegrateDEMellipse(scene, window, *margins, geometry);
        case SARSysCnst::CoordinateTerrain: return IntegrateDEMortho(scene, window, *margins, geometry);
        case SARSysCnst::CoordinateRadar: return IntegrateDEMinterp(scene, window, *margins, geometry);
        default: return false;
        }
    } catch (const std::exception&) {
        return false;
    }
}

bool RadiometricTerrainFlatteningOperator::flattenTile(std::pair<uint64_t, uint64_t> origin) {
    std::map<const Band*, ImageTile*> sources;
    for (const auto& [name, target] : targetBands) {
        std::vector<ImageTile*> tiles;
        if (sources.contains(target->GetSourceBand())) continue;
        if (!target->GetImageTiles(beta0, {origin}, tiles)) return false;
        sources[target->GetSourceBand()] = tiles.front();
    }
    const ImageTile& any = *sources.begin()->second;
    const TileWindow window{int32_t(any.GetMinY()), int32_t(any.GetMinX()), int32_t(any.GetTileHeight()), int32_t(any.GetTileWidth())};

    const auto grid = [&](bool wanted, double value) { return wanted ? Grid<double>(window.rows, window.columns, value) : Grid<double>(); };
    const bool hasIncidence = rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar && rsd->GetTiePointGridIncidenceAngle();
    TileGeometry geometry{.illuminatedArea = grid(true, 0),
                          .sigma0Area = grid(scene.sigma0Requested, 0),
                          .layoverShadowMask = Grid<int8_t>(window.rows, window.columns, NoGeometry),
                          .localIncidenceAngleGrid = grid(isRequested("IncidentAngle"), NAN),
                          .referenceIncidenceAngleGrid = grid(!hasIncidence, NAN),
                          .foreshorteningRatioGrid = grid(isRequested("ForeshorteningRatio"), NAN),
                          .terrainSlopeGrid = grid(isRequested("TerrainSlope") || isRequested("ShadowMask"), NAN),
                          .lookAngleGrid = grid(isRequested("LookAngle"), NAN)};
    bool done = simulate(window, geometry);
    for (const auto& [name, target] : targetBands) {
        std::vector<ImageTile*> tiles;
        ImageTile& source = *sources[target->GetSourceBand()];
        done = done && target->GetSARProductImageTiles(SARProduct::GetSARProductCode(name), {origin}, tiles) &&
               fillTarget(geometry, window, name, source, *tiles.front()) && SUCCEEDED(writeTile(*target, source, *tiles.front()));
        target->ClearImageTiles();
    }
    for (const auto& [band, tile] : sources) band->GetImageInputStream()->CleanImageTileArray(beta0);
    return done;
}

bool RadiometricTerrainFlatteningOperator::fillTarget(const TileGeometry& geometry, const TileWindow& window, const std::string& name,
                                                      const ImageTile& source, ImageTile& target) const {
    const auto& angles = geometry.referenceIncidenceAngleGrid;
    switch (SARProduct::GetSARProductCode(name)) {
    case SARSysCnst::ProductGamma0: return OutputNormalizedImage(scene, geometry.illuminatedArea, angles, window, source, target);
    case SARSysCnst::ProductSigma0: return OutputNormalizedImage(scene, geometry.sigma0Area, angles, window, source, target);
    case SARSysCnst::ProductSimulatedImage: return OutputSimulatedArea(scene, geometry.illuminatedArea, angles, window, target);
    case SARSysCnst::ProductShadowMask: return OutputShadowMask(geometry.layoverShadowMask, target);
    case SARSysCnst::ProductIncidentAngle: return OutputDiagnostic(scene, geometry.localIncidenceAngleGrid, target);
    case SARSysCnst::ProductForeshorteningRatio: return OutputDiagnostic(scene, geometry.foreshorteningRatioGrid, target);
    case SARSysCnst::ProductTerrainSlope: return OutputDiagnostic(scene, geometry.terrainSlopeGrid, target);
    case SARSysCnst::ProductLookAngle: return OutputDiagnostic(scene, geometry.lookAngleGrid, target);
    default: return false;
    }
}

bool RadiometricTerrainFlatteningOperator::saveProducts() const {
    const auto& paths = rsd->GetApplicationSpecificParameters();
    bool saved = true;
    const auto save = [&](const Gathering& bands, const wchar_t* key, bool asBytes = false) {
        const auto path = paths.find(key);
        if (path == paths.end() || path->second.empty() || bands.empty()) return;
        saved &= SUCCEEDED(guarded([&] { return bands.save(path->second, asBytes); }));
    };
    Gathering flattened, geometry;
    for (auto entry = targetBands.rbegin(); entry != targetBands.rend(); ++entry)
        if (entry->first.starts_with("Gamma0_") || entry->first.starts_with("Sigma0_"))
            saved &= SUCCEEDED(flattened.add(*entry->second, entry->second->GetPolarization()));
    save(flattened, L"TargetPath");
    for (const auto& [name, band] : targetBands) {
        for (const auto& [product, key] : {std::pair("SimulatedImage", L"SimulatedImageOutputPath"),
                                           {"IncidentAngle", L"LocalIncidentAngleOutputPath"},
                                           {"ShadowMask", L"GeometricDistortionMasksOutputPath"}}) {
            Gathering single;
            if (name != product) continue;
            saved &= SUCCEEDED(single.add(*band, name));
            save(single, key, name == "ShadowMask");
        }
        if (name == "IncidentAngle" || name == "ForeshorteningRatio" || name == "TerrainSlope" || name == "LookAngle")
            saved &= SUCCEEDED(geometry.add(*band, name));
    }
    save(geometry, L"GeometricDistortionOutputPath");
    return saved;
}

bool RadiometricTerrainFlatteningOperator::ComputeTile(const float* pixels, int32_t rows, int32_t columns, IPnt* position,
                                                       std::vector<std::pair<SARSysCnst::SARProductCode, double*>>& results,
                                                       const std::vector<SARSysCnst::SARProductCode>* products) {
    double x = NAN, y = NAN;
    if (!pixels || !position || FAILED(position->QueryCoords(&x, &y)) || !results.empty()) return false;
    if (!(std::abs(x) < 1e9 && std::abs(y) < 1e9)) return false;
    const auto codes = products && !products->empty() ? *products : std::vector{SARSysCnst::ProductGamma0};
    const auto wants = [&](SARSysCnst::SARProductCode code) { return std::find(codes.begin(), codes.end(), code) != codes.end(); };
    if (!AcceptableRequestedSARProducts(codes) || wants(SARSysCnst::ProductForeshorteningRatio) || wants(SARSysCnst::ProductIncidentAngle)
        || wants(SARSysCnst::ProductLookAngle) || wants(SARSysCnst::ProductTerrainSlope))
        return false;

    const TileWindow block{int32_t(std::lround(y)), int32_t(std::lround(x)), rows, columns};
    const TileWindow inside{std::max(block.firstRow, 0), std::max(block.firstColumn, 0), rows + std::min(block.firstRow, 0),
                            columns + std::min(block.firstColumn, 0)};
    if (inside.rows < 2 || inside.columns < 2) return false;
    const bool sigma0 = wants(SARSysCnst::ProductSigma0);
    TileGeometry geometry;
    geometry.illuminatedArea = {inside.rows, inside.columns, 0};
    if (sigma0 || scene.sigma0Requested) geometry.sigma0Area = {inside.rows, inside.columns, 0};
    geometry.layoverShadowMask = {inside.rows, inside.columns, NoGeometry};
    geometry.referenceIncidenceAngleGrid = {inside.rows, inside.columns, NAN};
    if (!simulate(inside, geometry)) return false;
    auto gamma0 = OutputNormalizedImage(scene, pixels, geometry.illuminatedArea, geometry.referenceIncidenceAngleGrid, block);
    auto surface = sigma0 ? OutputNormalizedImage(scene, pixels, geometry.sigma0Area, geometry.referenceIncidenceAngleGrid, block)
                          : nullptr;
    if (!gamma0 || (sigma0 && !surface)) return false;
    results.reserve(3);
    results.emplace_back(SARSysCnst::ProductGamma0, gamma0.release());
    if (sigma0) results.emplace_back(SARSysCnst::ProductSigma0, surface.release());
    if (wants(SARSysCnst::ProductSimulatedImage)) results.emplace_back(SARSysCnst::ProductSimulatedImage, nullptr);
    return true;
}

}
