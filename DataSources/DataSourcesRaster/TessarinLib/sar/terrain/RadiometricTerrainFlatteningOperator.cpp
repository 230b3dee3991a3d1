/*
 * Prepares radiometric terrain flattening: it checks the product and the elevation data, and
 * collects in `scene` what the computation needs. The factory method calls Init, which creates the
 * RSD, and Initialize then runs the checks in a fixed order, each building on the results of
 * earlier ones. The requested products are cleaned up first, and the list that results decides
 * which target bands exist. Any check that returns false ends the setup, and the factory method
 * then raises its message about the required input.
 */
#include "sar/terrain/RadiometricTerrainFlatteningOperator.h"
#include <algorithm>
#include <set>
#include "sar/foundation/OrNull.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/terrain/MapImage.h"

inline namespace tessarin {

namespace {

constexpr const char *flatteningName = SARSysCnst::SAR_OPERATOR_RTF, *bilinear = SARSysCnst::INTERPOLATION_METHOD_BILINEAR;
constexpr const char* productNames[] = {"ForeshorteningRatio", "Gamma0", "IncidentAngle", "LookAngle", "ShadowMask", "Sigma0",
                                        "SimulatedImage", "TerrainSlope"};

// The polarisation that a band's name indicates: that of the first string that it contains.
constexpr std::pair<const char*, const char*> polarizationMarks[] = {
    {"C22", "C2"}, {"C33", "C3"}, {"_HH", "HH"}, {"_HV", "HV"}, {"LCH", "LCHCP"}, {"LCV", "LCHCP"}, {"LH", "LCHCP"}, {"RCH", "RCHCP"},
    {"RCV", "RCHCP"}, {"RH", "RCHCP"}, {"T33", "T3"}, {"_VH", "VH"}, {"_VV", "VV"}, {"_CH", "CH"}, {"_CV", "CV"}};

bool containsAny(const std::string& text, std::initializer_list<const char*> parts) {
    return std::any_of(parts.begin(), parts.end(), [&](const char* part) { return text.find(part) != std::string::npos; });
}

// Such products get one target band for each polarisation, while the others describe only the
// terrain and are made once.
bool isFlattened(const std::string& product) { return containsAny(product, {"Gamma0", "Sigma0"}); }

// Extends the range by that of a raster: from its stored statistics or, if they are unusable, from all pixels.
HRESULT addHeightRange(IRaster* raster, double& lowest, double& highest) {
    const auto bands = query<IRasterBandCollection>(raster);
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    double minimum = NAN, maximum = NAN;
    if (!bands) return E_NOINTERFACE;
    RETURN_IF_FAILED(bands->Item(0, &band));
    // One unusable end is enough to reject the statistics and scan the pixels instead.
    if (SUCCEEDED(band->get_Statistics(&statistics)) && statistics && SUCCEEDED(statistics->get_Minimum(&minimum)) &&
        SUCCEEDED(statistics->get_Maximum(&maximum)) && TerrainFlattening::isHeight(minimum) && TerrainFlattening::isHeight(maximum)) {
        lowest = std::min(lowest, minimum);
        highest = std::max(highest, maximum);
        return S_OK;
    }

    constexpr int32_t rowsAtOnce = 256;
    int32_t columns = 0, rows = 0;
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_NOINTERFACE;
    RETURN_IF_FAILED(properties->get_Width(&columns));
    RETURN_IF_FAILED(properties->get_Height(&rows));
    const auto point = createObject<IPnt>(CLSID_Pnt);
    // Reading in strips limits the memory to 256 rows at a time: a raster of 1000 rows is read as
    // 256, 256, 256 and 232.
    for (int32_t row = 0; row < rows; row += rowsAtOnce) {
        ComPtr<IPixelBlock> block;
        point->PutCoords(columns, std::min(rowsAtOnce, rows - row));
        RETURN_IF_FAILED(raster->CreatePixelBlock(point.get(), &block));
        // The same point object held the block size above and now holds the upper left corner to
        // read from.
        point->PutCoords(0, row);
        RETURN_IF_FAILED(raster->Read(point.get(), block.get()));
        const PixelPlane plane = planeOf(block.get(), 0);
        // The argument carries only its type, which selects the pointer type for the pixels.
        visitElementType(plane.type, [&](auto element) {
            const auto* pixels = plane.as<decltype(element)>();
            for (size_t pixel = 0; pixel < plane.count(); ++pixel) {
                const double value = double(pixels[pixel * size_t(plane.values)]);
                // A raster without any valid height leaves the range as it was, which
                // readTerrainFacts detects once all tiles are done.
                if (!TerrainFlattening::isHeight(value) || !plane.isValid(pixel)) continue;
                lowest = std::min(lowest, value);
                highest = std::max(highest, value);
            }
        });
    }
    return S_OK;
}

}

RadiometricTerrainFlatteningOperator::Parameters::Parameters() : RSDParameters(flatteningName) {}
RadiometricTerrainFlatteningOperator::RadiometricTerrainFlatteningOperator() : SAROperator(flatteningName) {}
RadiometricTerrainFlatteningOperator::~RadiometricTerrainFlatteningOperator() = default;

bool RadiometricTerrainFlatteningOperator::SetRTFGenericParameters(Parameters& parameters) {
    auto& settings = parameters.appParameters;
    // The keys start with the sensor family, so each family gets its own entry for both
    // precisions.
    for (const std::string family : SARSysCnst::SENSOR_FAMILIES) {
        settings.noData.tableDouble[family + SARSysCnst::NODATA_VALUE_INPUT_DEFAULT_FLOAT64] = -9999;
        settings.noData.tableFloat[family + SARSysCnst::NODATA_VALUE_INPUT_DEFAULT_FLOAT32] = -9999;
    }
    // The first entry is spelled out as std::pair because the type of the whole list is deduced
    // from it; the inner braces alone have none. Values that the caller set under these keys are
    // overwritten.
    for (const auto& [key, value] : {std::pair("DEMInterpolationMethod", bilinear), {"MeasurementDataCalibrationRequired", "true"},
                                     {"RequestedCalibrationType", "Beta0"}, {"RequiredMeasurementData", "true"},
                                     {"RequiredTerrainData", "true"}, {"SupportedUncalibratedInput", "false"}})
        settings.textParameters[key] = value;
    return SetGenericParameters(parameters);
}

RadiometricTerrainFlatteningOperator* RadiometricTerrainFlatteningOperator::NewRadiometricTerrainFlatteningOperator(
    RSDParameters& parameters, RSDParameters** sensor) {
    return orNull([&] {
        // If Init fails, the unique_ptr destroys the incomplete operator; on success, release
        // hands it to the caller, who then owns it.
        std::unique_ptr<RadiometricTerrainFlatteningOperator> newOperator(new RadiometricTerrainFlatteningOperator);
        require(newOperator->Init(parameters, sensor),
                "Terrain flattening needs the product's complete support data, heights in degrees on WGS 1984, and for each of the "
                "requestedPolarizations a raster of one band in image space, calibrated to beta nought, with the settings productLevel, "
                "PixelDataType and MeasurementDataCalibrated.");
        return newOperator.release();
    });
}

bool RadiometricTerrainFlatteningOperator::Init(RSDParameters& parameters, RSDParameters** sensor) {
    // Only the parameter class of this operator is accepted, not just any RSDParameters, and
    // supportData is dereferenced on the next line.
    if (!dynamic_cast<Parameters*>(&parameters) || !parameters.supportData) return false;
    rsd.reset(RSDFactory::NewRSD(*parameters.supportData, parameters.appParameters, sensor));
    return rsd && Initialize();
}

bool RadiometricTerrainFlatteningOperator::Initialize() {
    if (!rsd || !rsd->Initialized() || !CheckSourceBandNames(rsd.get())) return false;
    sensorCode = rsd->GetSensorCode();
    // An unsupported elevation model is not an error: the name UNKNOWN makes
    // ComputOverSamplingFactor keep its default factor. This has to happen before that call.
    if (!rsd->GetSupportedDEMs().contains(rsd->GetDEMName())) rsd->SetDEMName("UNKNOWN");
    rsd->SetDEMInterpolationMethod(bilinear);
    resampler = std::make_unique<ResamplerBilinearInterpolation>();
    if (!InitOutputSARProducts() || !readTerrainFacts() || !ValidateSensorSpecificParameters()) return false;

    // Stricter than InitOutputSARProducts, which skips bands of other calibrations: here a single
    // null or wrongly calibrated band refuses the whole product.
    const auto& validNames = rsd->GetValidCalibratedBandNames();
    for (const auto& [name, band] : rsd->GetSourceBands())
        if (!band || !validNames.contains(band->GetBandCalibrationTypeAndPolarization())) return false;

    // The scene only borrows these two objects, so neither may be replaced or destroyed while the
    // scene is in use.
    scene.rsd = rsd.get();
    scene.resampler = resampler.get();
    scene.outputNoData = rsd->GetNoData().GetNoDataDoubleOutput(nullptr);
    // A negative overlap counts as not set and becomes 0.1, whereas 0 is kept as a real choice.
    scene.baseOverlap = rsd->GetBaseTileOverlap() >= 0 ? rsd->GetBaseTileOverlap() : 0.1;
    scene.pixelArea = rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar
                          ? rsd->GetRangePixelSpacing() * rsd->GetAzimuthPixelSpacing()
                          : TerrainFlattening::mapPixelArea(*rsd);  // the metadata contain the spacing or resolution before projection
    // Written as a negation so that NaN is refused as well as zero and negative areas, before the
    // division below.
    if (!(scene.pixelArea > 0)) return false;
    scene.pixelAreaInverse = 1 / scene.pixelArea;
    if (GetSourceProductType() == "UNKNOWN" || !ComputOverSamplingFactor()) return false;

    const auto* orbit = rsd->GetOrbitStateVectors();
    if (!orbit) return false;
    // Line times run backwards in images whose first line is the last in time, so the two are
    // sorted before the comparison with the orbit.
    const auto [first, last] = std::minmax({rsd->GetTimeFirstLineMJD(), rsd->GetTimeLastLineMJD()});
    const size_t count = orbit->GetNumberOfOrbitStateVectors();
    // The orbit is used as it is if it has at least 8 vectors that enclose all lines. Testing the
    // count first also keeps count - 1 from wrapping around for an empty orbit.
    const bool covers = count >= 8 && orbit->GetOrbitStateVector(0)->GetTimeMJD() <= first &&
                        orbit->GetOrbitStateVector(count - 1)->GetTimeMJD() >= last;
    // Otherwise the result depends on whether the RSD can improve the orbit for this period.
    return covers || rsd->EnhanceOrbitStateVectors(first, last, 10);
}

// Finds how much finer than the elevation grid the terrain is sampled. For a 30 m grid and pixels
// of 10 m by 14 m, the factor is round(30 / 10) = 3, times the multiplier of the RSD. If the grid
// is not coarser than the finest pixel spacing, or its name is not in the table, the default takes
// the place of the 3.
bool RadiometricTerrainFlatteningOperator::ComputOverSamplingFactor() {
    constexpr std::pair<const char*, double> spacings[] = {{"SRTM 3 Sec", 90}, {"SRTM 1 Sec HGT", 30}, {"SRTM 1 Sec Grid", 30},
                                                           {"ASTER 1 Sec GDEM", 30}, {"ACE30", 1000}, {"ACE2_5Min", 10000}};
    if (!rsd) return false;
    const double defaultFactor = rsd->GetDefaultDEMOverSamplingFactor();
    demOverSamplingFactor = defaultFactor > 0 ? defaultFactor : 1.5;
    const std::string& terrain = rsd->GetDEMName();
    // Without a known grid the spacings don't matter, so they aren't checked, and the multiplier
    // isn't applied either.
    if (terrain.empty() || terrain == "UNKNOWN") return true;
    const auto [finest, coarsest] = std::minmax({rsd->GetAzimuthPixelSpacing(), rsd->GetRangePixelSpacing()});
    if (!(finest > 0 && coarsest > 0)) return false;
    for (const auto& [name, spacing] : spacings)
        if (terrain.find(name) != std::string::npos && spacing > finest) {
            demOverSamplingFactor = std::round(spacing / finest);
            break;
        }
    demOverSamplingFactor *= rsd->GetDEMOverSamplingMultiplier();
    return true;
}

bool RadiometricTerrainFlatteningOperator::readTerrainFacts() {
    const auto* terrain = rsd->GetTerrainModel();
    IRaster* heights = terrain ? terrain->GetDEMRasterTile(0) : nullptr;
    if (!heights) return false;
    // A trial conversion at latitude and longitude 0 shows whether the geoid can be used: the
    // result isn't finite if its data are missing. It is tried only if the geoid is to be applied.
    require(!rsd->GetApplyGeoid() || std::isfinite(ITerrainModel::OrthometricToEllipsoidalHeight(0, 0, 0, nullptr)),
            "ApplyGeoid needs the geoid EGM96, but it is missing from PROJ's data (egm96_15.gtx).");
    // The first tile supplies the no-data value for the whole dataset, while the height range
    // below spans all tiles.
    scene.demNoData = SARUtil::ResamplingRaster(heights).GetNoDataValue();
    // The range starts inverted, so that the first height sets both ends. If no tile has a height,
    // lowest stays above highest and the method returns false.
    double lowest = INFINITY, highest = -INFINITY;
    const HRESULT status = guarded([&]() -> HRESULT {
        for (int32_t index = 0; index < terrain->GetNumOfRasterTilesInDEMDataset(); ++index)
            RETURN_IF_FAILED(addHeightRange(terrain->GetDEMRasterTile(size_t(index)), lowest, highest));
        return S_OK;
    });
    require(SUCCEEDED(status), "The heights can't be read.");
    scene.demMinHeight = lowest;
    scene.demMaxHeight = highest;
    return lowest <= highest;
}

bool RadiometricTerrainFlatteningOperator::ValidateSensorSpecificParameters() {
    if (!rsd) return false;
    // Only Sentinel-1 has further conditions; all other sensors pass here.
    if (rsd->GetSensorCode() != SARSysCnst::SensorS1 && rsd->GetSensorCode() != SARSysCnst::SensorSentinel1) return true;
    bool corrected = false;
    // The metadata must both contain the flag and set it to true: a missing flag counts as not
    // corrected.
    return rsd->GetProcessingFlag(corrected, "bistaticDelayCorrectionApplied") && corrected &&
           SARUtilString::Compare(true, rsd->GetOperatorName(), flatteningName) == 0;
}

bool RadiometricTerrainFlatteningOperator::CheckSourceBandNames(const RSD* rsd) {
    if (!rsd || rsd->GetSourceBandNames().empty()) return false;
    const auto family = SARSysCnst::FamilyOf(rsd->GetSensorCode());
    const auto& names = rsd->GetSourceBandNames();
    // Every name must contain one of the marks for its sensor family, so one unsuitable band
    // refuses the product. An unsupported family reaches the return below and is refused for any
    // name.
    return std::all_of(names.begin(), names.end(), [&](const std::string& name) {
        switch (family) {
        case SARSysCnst::FamilyCapella: return containsAny(name, {"HH_Amplitude", "VV_Amplitude"});
        case SARSysCnst::FamilyICEYE: return containsAny(name, {"VV_Amplitude"});
        case SARSysCnst::FamilyRCM: return !name.empty();
        case SARSysCnst::FamilySentinel1:
            return containsAny(name, {"HH_Amplitude", "HV_Amplitude", "VH_Amplitude", "VV_Amplitude", "HH_Intensity", "HV_Intensity",
                                      "VH_Intensity", "VV_Intensity"});
        case SARSysCnst::FamilyUnsupported: break;
        }
        return false;
    });
}

// Derives the polarisation type from the band names alone. UNKNOWN makes Initialize fail, so a new
// combination of bands has to be added here before it can be processed.
std::string RadiometricTerrainFlatteningOperator::GetSourceProductType() const {
    if (!rsd) return "UNKNOWN";
    std::set<std::string> polarizations;
    const auto& names = rsd->GetSourceBandNames();
    for (const auto& name : names) {
        if (containsAny(name, {"C44"})) return "C4";
        if (containsAny(name, {"T44"})) return "T4";
        // The order of the table matters, since only the first mark found in a name counts. The
        // set then merges bands that share a polarisation.
        const auto found = std::find_if(std::begin(polarizationMarks), std::end(polarizationMarks),
                                        [&](const auto& entry) { return name.find(entry.first) != std::string::npos; });
        if (found != std::end(polarizationMarks)) polarizations.insert(found->second);
    }
    const auto has = [&](const char* polarization) { return polarizations.contains(polarization); };
    // One bit for each linear polarisation: HH and HV give 8 + 4 = 12, VH and VV give 2 + 1 = 3,
    // and all four give 15. A sum not listed below, such as 13 for HH, HV and VV, ends as UNKNOWN.
    const int linear = has("HH") * 8 + has("HV") * 4 + has("VH") * 2 + has("VV");
    if (has("C2")) return "C2";
    if (has("C3")) return "C3";
    if (linear == 9) return "DUAL_HH_VV";
    if (linear == 3) return "DUAL_VH_VV";
    if (linear == 12) return "DUAL_HH_HV";
    if (linear == 15) return "FULL";
    if (has("CH") && has("CV")) return "DUAL_CH_CV";  // transmitted circular, received linear
    for (const char* polarization : {"LCHCP", "RCHCP", "T3"})
        if (has(polarization)) return polarization;
    // A single band is named after its own polarisation, for example VV; several bands that fit no
    // combination above are refused.
    return names.size() == 1 && !polarizations.empty() ? *polarizations.begin() : "UNKNOWN";
}

bool RadiometricTerrainFlatteningOperator::CheckRequestedSARProduct() {
    if (!rsd) return false;
    // The set drops duplicates and sorts the names, and names that aren't products are ignored
    // without an error.
    std::set<std::string> validNames;
    for (const auto& name : rsd->GetRequestedOutputProducts())
        if (std::find(std::begin(productNames), std::end(productNames), name) != std::end(productNames)) validNames.insert(name);
    std::vector<std::string> products(validNames.begin(), validNames.end());
    // At least one flattened product is always made: a request for TerrainSlope alone becomes
    // TerrainSlope and Gamma0.
    if (std::none_of(products.begin(), products.end(), isFlattened)) products.push_back("Gamma0");
    // The cleaned list replaces the request in the RSD, because isRequested and
    // InitOutputSARProducts read it from there.
    rsd->SetRequestedOutputProducts(std::move(products));
    scene.gamma0Requested = isRequested("Gamma0");
    scene.sigma0Requested = isRequested("Sigma0");
    return true;
}

bool RadiometricTerrainFlatteningOperator::isRequested(const char* product) const {
    const auto& products = rsd->GetRequestedOutputProducts();
    return std::find(products.begin(), products.end(), product) != products.end();
}

// Creates the target bands. HH and HV bands with the products Gamma0 and TerrainSlope give
// Gamma0_HH, Gamma0_HV and TerrainSlope. targetBands must be empty at the start, since a name that
// is already filled counts as a duplicate.
bool RadiometricTerrainFlatteningOperator::InitOutputSARProducts() {
    if (!rsd->Initialized() || !CheckRequestedSARProduct()) return false;
    bool isFirstBand = true;
    for (const auto& [key, band] : rsd->GetSourceBands()) {
        // This relies on the order of the band type enumeration: types after DetectedIntensity are
        // refused.
        if (!band || band->GetBandType() > Band::DetectedIntensity) return false;
        // Either name may show the calibration. A band that is skipped here doesn't count as the
        // first, so the terrain products are attached to the first acceptable band.
        if (!IsAcceptableInputCalibratedBand(band->GetBandName()) &&
            !IsAcceptableInputCalibratedBand(band->GetBandCalibrationTypeAndPolarization()))
            continue;
        for (const auto& product : rsd->GetRequestedOutputProducts()) {
            const bool flattened = isFlattened(product);
            if (!flattened && !isFirstBand) continue;
            const std::string name = flattened ? product + "_" + band->GetPolarization() : product;
            // The lookup adds an empty entry for a new name, so a non-null pointer means that an
            // earlier band made it.
            auto& target = targetBands[name];
            if (target) return false;  // two bands of one polarisation
            target = std::make_unique<SARProduct>(band, rsd->GetNoData(), SARSysCnst::DataTypeFloat32, flatteningName, name,
                                                  flattened ? "intensity" : "Ratio");
            if (!target->AddValidOutputSARProduct(SARProduct::GetSARProductCode(product))) return false;
        }
        isFirstBand = false;
    }
    // Empty if every band was skipped for its calibration.
    return !targetBands.empty();
}

// The band still belongs to this operator. An unknown name gives null and, unlike a lookup with
// [], adds no entry.
Band* RadiometricTerrainFlatteningOperator::GetTargetBand(const std::string& name) const {
    const auto found = targetBands.find(name);
    return found == targetBands.end() ? nullptr : found->second.get();
}

bool RadiometricTerrainFlatteningOperator::GetSourceBands(std::vector<Band*>& bands) const {
    // The caller must pass an empty vector; one with contents is refused and left unchanged.
    if (!rsd || rsd->GetSourceBandNames().empty() || !bands.empty()) return false;
    for (const auto& [key, band] : rsd->GetSourceBands())
        if (band) bands.push_back(band);
    return !bands.empty();
}

bool RadiometricTerrainFlatteningOperator::IsAcceptableInputCalibratedBand(const std::string& name) {
    // A part of the name is enough, so Beta0_HH passes, as do elements of covariance and coherency
    // matrices up to index 3.
    return containsAny(name, {"Beta0", "C11", "C12", "C13", "C22", "C23", "C33", "T11", "T12", "T13", "T22", "T23", "T33"});
}

bool RadiometricTerrainFlatteningOperator::IsValidRTFOutputSARProduct(SARSysCnst::SARProductCode code) {
    // This depends on the numbering of the codes: those of all products of this operator must lie
    // between these two, with no others among them.
    return code >= SARSysCnst::ProductForeshorteningRatio && code <= SARSysCnst::ProductTerrainSlope;
}

bool RadiometricTerrainFlatteningOperator::AcceptableRequestedSARProducts(const std::vector<SARSysCnst::SARProductCode>& codes) {
    // The test for an empty list is needed because all_of is true when there is nothing to check.
    return !codes.empty() && std::all_of(codes.begin(), codes.end(), IsValidRTFOutputSARProduct);
}

}
