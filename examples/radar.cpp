// Terrain flattening of a radar scene: hills are no longer brighter on the side that faces the satellite. The result is georeferenced.
//     radar product heights [polarisation]     product: the folder of a Sentinel-1 or RCM product in ground range; heights: an elevation
//     model that covers it; polarisation: VV by default
#include "sample.h"
#include "sar/terrain/RadiometricTerrainFlatteningOperator.h"

// The band of one polarisation as beta nought (backscatter in the slant plane), which the flattening needs.
ComPtr<IRaster> calibrate(const ComPtr<IRasterDataset>& product, const BString& polarisation) {
    const auto image = fullRaster(product);
    const auto bands = need<IRasterBandCollection>(image);
    ComPtr<IRasterBand> band;
    check(bands->get_BandByName(polarisation, &band));
    check(bands->Clear());
    check(bands->AppendBand(band.get()));
    check(need<IRasterPrivate>(image)->RemoveGeodataXform());  // the flattening needs image coordinates, not map coordinates
    return fullRaster(computed(CLSID_RadarCalibrationFunction,
                               {{L"Raster", Variant(image)}, {L"CalibrationType", Variant(int32_t(norvRadarBetaNought))}}));
}

void flatten(const ComPtr<IRasterDataset>& product, const std::string& polarisation, const ComPtr<IRaster>& heights, const fs::path& path) {
    RadiometricTerrainFlatteningOperator::Parameters parameters;
    RadiometricTerrainFlatteningOperator::SetRTFGenericParameters(parameters);
    parameters.supportData = SARSupportDataFactory::NewSARSupportData(product.get(), polarisation.c_str(), nullptr, nullptr);
    auto& settings = parameters.appParameters;
    settings.productLevel = "Level-1";
    settings.numericParameters["PixelDataType"] = rstPixelF32;
    settings.textParameters["MeasurementDataCalibrated"] = "true";
    settings.requestedPolarizations = {polarisation};
    settings.inputRasters = {calibrate(product, String816(polarisation))};
    settings.demRasters = {heights};
    settings.textParameters["ApplyGeoid"] = "true";  // elevation models have heights above mean sea level
    settings.applicationSpecificParameters[L"TargetPath"] = path.wstring();
    const std::unique_ptr<RadiometricTerrainFlatteningOperator> operation(
        RadiometricTerrainFlatteningOperator::NewRadiometricTerrainFlatteningOperator(parameters, nullptr));
    if (operation && operation->Execute()) return;
    BString reason;
    create<IErrorMessages>(CLSID_ErrorChain)->get_Message(0, &reason);
    throw std::runtime_error(String(reason).ToUtf8());
}

int main(int count, char** arguments) {
    if (count < 3) { std::fprintf(stderr, "radar product heights [polarisation]\n"); return 1; }
    try {
        const ResultFolder results("radar");
        const auto terrain = openRaster(arguments[2]);
        const auto heights = fullRaster(projected(terrain, referenceOf(4326)));  // the flattening only accepts geographic coordinates
        flatten(openRaster(arguments[1]), count > 3 ? arguments[3] : "VV", heights, results.path / "flattened.tif");

        // The flattened image still has the radar's rows and columns; the transformation to map coordinates is stored with it. This
        // transformation ignores the terrain: hilltops are displaced slightly towards the satellite.
        const auto flattened = openRaster(results.path / "flattened.tif");
        const fs::path path = results.path / "radar.tif";
        const auto output = fullRaster(save(projected(flattened, referenceOf(terrain)), path, L"COG", norvCompressionDeflate));
        check(need<IDataset>(flattened)->Delete());
        std::printf("%s has a mean backscatter (gamma nought) of %.3f\n", path.c_str(), statisticsOf(output, 0).mean);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "radar: %s\n", error.what());
        return 1;
    }
}
