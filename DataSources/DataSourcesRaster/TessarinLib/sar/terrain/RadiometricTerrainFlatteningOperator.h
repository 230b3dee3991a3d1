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

// Removes the influence of terrain on the brightness of radar images. Pixels on slopes that face the satellite contain more ground, so each
// pixel is divided by that area. In the example, `beta` is a raster of one band: the product's raster, returned to image space by
// RemoveGeodataXform and then calibrated to beta nought. `heights` is a raster in degrees on WGS 1984 (code 4326; others are refused) that
// covers the scene: pixels without a height are missing in the products.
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
//     settings.textParameters["ApplyGeoid"] = "true";  // for heights above mean sea level; without it, they are ellipsoidal
//     settings.applicationSpecificParameters[L"TargetPath"] = L"/data/flat.tif";
//     const std::unique_ptr<RadiometricTerrainFlatteningOperator> flattening(
//         RadiometricTerrainFlatteningOperator::NewRadiometricTerrainFlatteningOperator(parameters, nullptr));
//     if (!flattening) throw CallFailed(E_INVALIDARG);  // says what is needed
//     const bool isWritten = flattening->Execute();  // if not, the thread's newest error information contains the reason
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
    // Null if the product, its bands or its terrain can't be used; the thread's error information then says what is needed. `sensor` may be
    // null; *sensor identifies the sensor if `parameters` do not. The operator takes ownership of *sensor and sets it to null, possibly
    // even on failure.
    static RadiometricTerrainFlatteningOperator* NewRadiometricTerrainFlatteningOperator(RSDParameters& parameters, RSDParameters** sensor);
    ~RadiometricTerrainFlatteningOperator() override;

    using SAROperator::Execute;
    // Flattens the whole image and writes the products listed in requestedOutputProducts as TIFF datasets. Their paths are in
    // applicationSpecificParameters; products without a path are not written. False if one of them can't be written, or if the heights
    // don't reach an image in radar geometry at all.
    // - "TargetPath", which is always needed: "Sigma0", then "Gamma0", which is also written if neither is requested
    // - "SimulatedImageOutputPath": "SimulatedImage"
    // - "GeometricDistortionMasksOutputPath": "ShadowMask"
    // - "LocalIncidentAngleOutputPath": "IncidentAngle"
    // - "GeometricDistortionOutputPath": "ForeshorteningRatio", "IncidentAngle", "LookAngle" and "TerrainSlope", one band each
    bool Execute() override;
    // Like Execute(), but returns the products, sorted by name, instead of writing them. The caller owns a reference to each raster.
    virtual bool Execute(std::vector<std::pair<Band*, IRaster*>>& products);
    // Flattens a block of calibrated pixels, the first of which is at `position`; pixels outside the image are NoData. Always returns gamma
    // nought, then sigma nought if it is among the products. The caller owns the arrays (delete[]); that of a simulated image is null.
    // `results` must be empty.
    virtual bool ComputeTile(const float* pixels, int32_t rows, int32_t columns, IPnt* position,
                             std::vector<std::pair<SARSysCnst::SARProductCode, double*>>& results,
                             const std::vector<SARSysCnst::SARProductCode>* products);

    RSD* GetRSD(const char*, const char*, const char*) const override { return rsd.get(); }
    bool ValidateSensorSpecificParameters() override;
    Band* GetTargetBand(const std::string& name) const;
    bool GetSourceBands(std::vector<Band*>& bands) const;  // owned by the support data
    std::string GetSourceProductType() const;              // its polarisations, such as "DUAL_VH_VV", or "UNKNOWN"
    virtual bool AcceptableRequestedSARProducts(const std::vector<SARSysCnst::SARProductCode>& codes);

    static bool CheckSourceBandNames(const RSD* rsd);
    static bool IsAcceptableInputCalibratedBand(const std::string& name);
    static bool IsValidRTFOutputSARProduct(SARSysCnst::SARProductCode code);

protected:
    RadiometricTerrainFlatteningOperator();
    bool Init(RSDParameters& parameters, RSDParameters** sensor);
    bool Initialize();
    // Sorts the requested products, removes unknown ones, and adds gamma nought if no flattened band remains.
    bool CheckRequestedSARProduct();
    bool InitOutputSARProducts();
    // Computes the factor by which heights should be oversampled, from the cell size of known terrain models; false without pixel spacings.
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
