#pragma once
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SAROperator.h"
#include "sar/foundation/SARProduct.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

// Takes the brightness of hills out of radar images. A slope that faces the satellite shows it more ground in a pixel, so each pixel is
// divided by that area. Below, `beta` is a raster of one band: RemoveGeodataXform has led the product's raster back to the image, and then
// it was calibrated to beta nought. `heights` is a raster in degrees on WGS 1984 (code 4326; others are refused), and covers the scene:
// pixels without a height are missing in the products.
//
//     RadiometricTerrainFlatteningOperator::Parameters parameters;
//     RadiometricTerrainFlatteningOperator::SetRTFGenericParameters(parameters);
//     parameters.supportData = SARSupportDataFactory::NewSARSupportData(product.get(), "VV", nullptr, nullptr);
//     auto& settings = parameters.appParameters;
//     settings.productLevel = "Level-1";
//     settings.numericParameters["PixelDataType"] = rstPixelF32;
//     settings.textParameters["MeasurementDataCalibrated"] = "true";
//     settings.requestedPolarizations = {"VV"};
//     settings.inputRasters = {beta};
//     settings.demRasters = {heights};
//     settings.textParameters["ApplyGeoid"] = "true";  // for heights above the sea; without it they are above the ellipsoid
//     settings.applicationSpecificParameters[L"TargetPath"] = L"/data/flat.tif";
//     const std::unique_ptr<RadiometricTerrainFlatteningOperator> flattening(
//         RadiometricTerrainFlatteningOperator::NewRadiometricTerrainFlatteningOperator(parameters, nullptr));
//     if (!flattening) throw CallFailed(E_INVALIDARG);  // says what is needed
//     const bool isWritten = flattening->Execute();  // if not, the thread's newest error information tells why
class TESSARIN_API RadiometricTerrainFlatteningOperator : public SAROperator {
public:
    using OverlapPercentage = TerrainFlattening::OverlapPercentage;
    static constexpr double c_threshold = TerrainFlattening::areaThreshold;

    class TESSARIN_API Parameters : public RSDParameters {
    public:
        Parameters();
    };

    // Fills new parameters with the defaults.
    static bool SetRTFGenericParameters(Parameters& parameters);
    // Null when the product, its bands or its terrain can't be used; the thread's error information then says what is needed. The second
    // argument goes to RSDFactory::NewRSD.
    static RadiometricTerrainFlatteningOperator* NewRadiometricTerrainFlatteningOperator(RSDParameters& parameters, RSDParameters** sensor);
    ~RadiometricTerrainFlatteningOperator() override;

    using SAROperator::Execute;
    // Flattens the whole image and writes the products that requestedOutputProducts names as TIFF datasets. Their paths stand in
    // applicationSpecificParameters; what has none is left out. False when one of them can't be written, and when the heights miss an image
    // in radar geometry altogether.
    // - "TargetPath", which is always needed: "Sigma0", then "Gamma0", which also comes when neither is named
    // - "SimulatedImageOutputPath": "SimulatedImage"
    // - "GeometricDistortionMasksOutputPath": "ShadowMask"
    // - "LocalIncidentAngleOutputPath": "IncidentAngle"
    // - "GeometricDistortionOutputPath": "ForeshorteningRatio", "IncidentAngle", "LookAngle" and "TerrainSlope", each a band
    bool Execute() override;
    // Hands the products out instead, in the order of their names, with a reference to each raster for the caller.
    virtual bool Execute(std::vector<std::pair<Band*, IRaster*>>& products);
    // Flattens a block of calibrated pixels whose first one lies at `position`; what lies outside the image is NoData. Gamma nought always
    // comes, then sigma nought when it is among the products. The arrays are new[] and the caller's; null stands for a simulated image.
    // `results` must be empty.
    virtual bool ComputeTile(const float* pixels, int32_t rows, int32_t columns, IPnt* position,
                             std::vector<std::pair<SARSysCnst::SARProductCode, double*>>& results,
                             const std::vector<SARSysCnst::SARProductCode>* products);

    RSD* GetRSD(const char*, const char*, const char*) const override { return rsd.get(); }
    bool ValidateSensorSpecificParameters() override;
    Band* GetTargetBand(const std::string& name) const;
    bool GetSourceBands(std::vector<Band*>& bands) const;  // they stay with the support data
    std::string GetSourceProductType() const;              // its polarisations, such as "DUAL_VH_VV", or "UNKNOWN"
    virtual bool AcceptableRequestedSARProducts(const std::vector<SARSysCnst::SARProductCode>& codes);

    static bool CheckSourceBandNames(const RSD* rsd);
    static bool IsAcceptableInputCalibratedBand(const std::string& name);
    static bool IsValidRTFOutputSARProduct(SARSysCnst::SARProductCode code);

protected:
    RadiometricTerrainFlatteningOperator();
    bool Init(RSDParameters& parameters, RSDParameters** sensor);
    bool Initialize();
    // Sorts what was asked for, leaves out what is no product, and adds gamma nought when no flattened band is among the rest.
    bool CheckRequestedSARProduct();
    bool InitOutputSARProducts();
    // How much denser than the terrain its heights should be read, from the spacing of the terrain's kind; false without pixel spacings.
    // The stages don't use it, but derived operators may.
    bool ComputOverSamplingFactor();

    struct DeleteRSD {
        void operator()(RSD* rsd) const { RSDFactory::DeleteRSD(&rsd); }
    };
    std::unique_ptr<RSD, DeleteRSD> rsd;
    TerrainFlattening::Scene scene;
    double demOverSamplingFactor = 1;

private:
    bool readTerrainFacts();
    bool isRequested(const char* product) const;
    bool flattenImage();
    bool cutIntoTiles(std::vector<TerrainFlattening::TileWindow>& tiles) const;
    void prepare(const TerrainFlattening::TileWindow& window, TerrainFlattening::TileGeometry& geometry) const;
    HRESULT writeTile(Band* band, const TerrainFlattening::TileWindow& window, const TerrainFlattening::TileGeometry& geometry) const;
    bool fillTarget(const TerrainFlattening::TileGeometry& geometry, const TerrainFlattening::TileWindow& window, const std::string& name,
                    int32_t firstRow, const PixelPlane& source, std::span<float> target) const;
    bool simulate(const TerrainFlattening::TileWindow& window, TerrainFlattening::TileGeometry& geometry) const;
    bool saveProducts() const;

    std::unique_ptr<IResampler> resampler;
    std::map<std::string, std::unique_ptr<SARProduct>> targetBands;  // last: they refer to the bands of the support data
};

}
