// Creates the operator from its settings and the metadata of its images.
#include "sar/spectraldiversity/SpectralDiversityOperator.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARProduct.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/spectraldiversity/BurstPixels.h"

// Builds a ready operator or none at all: NewSpectralDiversityOperator deletes the object again if
// any part of Init fails. Init goes through the sub-swaths in map order, reads the settings from
// the first one only, and lets MetadataInit open the images of each. Once all are loaded, the
// source images and their containers are made. The lookups share complexData, which MetadataInit
// fills and GetCplxRSD searches by sub-swath, polarisation and role.
inline namespace tessarin {

namespace {

constexpr const char* referenceRole = "reference";

// Returns a pointer into the map, or null if the key is absent. Unlike operator[], it adds no
// empty entry, so it also works on const maps.
template<typename Map> auto* find(const Map& map, const std::string& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

}

SpectralDiversityOperator::Parameters::~Parameters() {
    for (auto& [polarization, roles] : supportDataByRole)
        for (auto& [role, supportData] : roles) SARSupportData::DeleteSARSupportData(&supportData);
}

double SpectralDiversityOperator::WeightFunction::GetWeight(CplxRSD::WeightFunction kind, double coherence, double threshold, bool* ok) {
    const bool isKnown = kind >= CplxRSD::WeightSquareRoot && kind <= CplxRSD::WeightQuadratic;
    const bool isInRange = coherence >= 0 && coherence <= 1 && threshold > 1e-16;
    // An unknown kind with valid numbers clears *ok but returns 0, whereas numbers out of range
    // return NaN. A NaN coherence fails the comparisons and so counts as out of range.
    if (ok) *ok = isKnown && isInRange;
    if (!isInRange) return NAN;
    if (!isKnown || !(coherence > threshold)) return 0;
    // With a threshold of 0.3, a coherence of 0.25 has already returned 0. A coherence of 0.49
    // gives 0.49 for linear, 1 for none, 0.2401 for quadratic and 0.7 for the square root, which
    // is the default case.
    switch (kind) {
    case CplxRSD::WeightLinear: return coherence;
    case CplxRSD::WeightNone: return 1;
    case CplxRSD::WeightQuadratic: return coherence * coherence;
    default: return std::sqrt(coherence);
    }
}

SpectralDiversityOperator::SpectralDiversityOperator() : SAROperator(SARSysCnst::SAR_OPERATOR_ESD) {}
SpectralDiversityOperator::~SpectralDiversityOperator() = default;

SpectralDiversityOperator* SpectralDiversityOperator::NewSpectralDiversityOperator(const ParameterSets& parameters) {
    SpectralDiversityOperator* instance = nullptr;
    // The pointer is assigned before Init runs, so that the code below can delete an object whose
    // Init failed.
    if (orNull([&] { return (instance = new SpectralDiversityOperator)->Init(parameters); })) return instance;
    DeleteSpectralDiversityOperator(&instance);
    return nullptr;
}

bool SpectralDiversityOperator::DeleteSpectralDiversityOperator(SpectralDiversityOperator** instance) {
    // The caller's pointer is cleared before the object is destroyed. A null object is accepted,
    // since deleting null does nothing.
    if (instance) delete std::exchange(*instance, nullptr);
    return true;
}

bool SpectralDiversityOperator::SetESDGenericParameters(Parameters& parameters) {
    try {
        auto& texts = parameters.appParameters.textParameters;
        // These three entries replace whatever the caller had set for them, so that neither
        // calibration nor terrain data is requested.
        texts[SARSysCnst::MEASUREMENT_DATA_CALIBRATION_REQUIRED] = "false";
        texts[SARSysCnst::REQUESTED_CALIBRATION_TYPE] = "Not Applicable";
        texts[SARSysCnst::REQUIRED_TERRAIN_DATA] = "false";
        return SetGenericParameters(parameters);
    } catch (...) {
        return false;
    }
}

bool SpectralDiversityOperator::Init(const ParameterSets& sets) {
    if (initialized || sets.empty()) return false;
    for (const auto& [swath, parameters] : sets)
        if (!parameters || swath.empty() || !Init(*parameters, swath)) return false;
    return initialized = ConstructSourceMetadata() && ConstructTargetMetadata();
}

bool SpectralDiversityOperator::Init(const RSD::Parameters& parameters, const std::string& swath) {
    // The sets hold pointers to the base class, so an object of another parameter type is
    // possible; it gives null here and is rejected.
    const auto* parameters2 = dynamic_cast<const Parameters*>(&parameters);
    if (!parameters2 || parameters2->appParameters.inputRastersByName.size() < 2 || parameters2->supportDataByRole.empty()) return false;
    // SetOperatorProcessParameters fails when called twice, so later sub-swaths skip it and go
    // straight to their metadata.
    return (settingsRead || SetOperatorProcessParameters(parameters2->appParameters)) && MetadataInit(*parameters2, swath);
}

bool SpectralDiversityOperator::SetOperatorProcessParameters(const RSD::AppParameters& parameters) {
    if (settingsRead) return false;
    settings.Read(parameters);
    // A supplied shift counts as known from the start.
    azimuthShiftKnown = settings.azimuthShiftSupplied;
    rangeShiftKnown = settings.rangeShiftSupplied;
    return settingsRead = true;
}

bool SpectralDiversityOperator::MetadataInit(const Parameters& parameters, const std::string& swath) {
    const auto& supportData = parameters.supportDataByRole;
    // A sub-swath can be loaded only once. The settings may not ask for more polarisations than
    // there are: two in the settings need support data for at least two.
    if (swath.empty() || complexData.contains(swath) || supportData.empty() || settings.polarizations.size() > supportData.size())
        return false;
    RSD::AppParameters appParameters = parameters.appParameters;
    auto& auxiliaryObject = const_cast<Parameters&>(parameters).auxiliaryObject;
    std::map<std::string, std::map<std::string, std::unique_ptr<CplxRSD>>> swathData;
    const CplxRSD* firstData = nullptr;
    for (const auto& [polarization, roles] : supportData) {
        if (polarization.empty()) return false;
        for (const auto& [role, image] : roles) {
            if (role.empty() || !image) return false;
            // The parameters were copied above because the role changes for each image, and the
            // caller's object has to keep its own value.
            appParameters.datasetIdentifier = role;
            auto& data = swathData[polarization][role];
            // The factory gets the address of a raw pointer. What is left in it after the call
            // goes back to its owner, and is offered again with the next image.
            auto* rawObject = auxiliaryObject.release();
            data.reset(CplxRSDFactory::NewCplxRSD(*image, appParameters, &rawObject));
            auxiliaryObject.reset(rawObject);
            if (!data || data->GetNumberOfSubswath() != 1 || data->GetSubswathInfo(0)->GetSubswathName() != swath) return false;
            if (!firstData) firstData = data.get();
            if (const auto* raster = find(appParameters.inputRastersByName, polarization + "_" + role))
                rasters[swath + "_" + polarization + "_" + role] = query<IRaster>(raster->second);
        }
    }
    if (!firstData) return false;
    const auto* bursts = firstData->GetSubswathInfo(0);
    // The registration window must fit into a burst of the first image. A supplied range shift
    // makes this test unnecessary.
    if (!settings.rangeShiftSupplied &&
        (bursts->GetLinesPerBurst() < settings.windowHeight || bursts->GetSamplesPerBurst() < settings.windowWidth))
        return false;
    if (complexData.empty()) sensorCode = firstData->GetSensorCode();
    date = firstData->GetRSD()->GetStartTime().substr(0, 10);
    // Stored only after every image has passed, so a sub-swath that fails above leaves no entry in
    // complexData.
    complexData[swath] = std::move(swathData);
    return true;
}

CplxRSD* SpectralDiversityOperator::GetCplxRSD(const char* polarization, const char* swath, const char* role) const {
    if (!polarization || !swath) return nullptr;
    const auto* polarizations = find(complexData, swath);
    const auto* roles = polarizations ? find(*polarizations, polarization) : nullptr;
    // A null role and an empty one both mean the reference image.
    const auto* data = roles ? find(*roles, role && *role ? role : referenceRole) : nullptr;
    return data ? data->get() : nullptr;
}

RSD* SpectralDiversityOperator::GetRSD(const char* polarization, const char* swath, const char* role) const {
    const CplxRSD* data = GetCplxRSD(polarization, swath, role);
    return data ? data->GetRSD() : nullptr;
}

uint64_t SpectralDiversityOperator::GetNumberOfBursts(const std::string& role, const std::string& polarization,
                                                      const std::string& swath) const {
    const CplxRSD* data = GetCplxRSD(polarization.c_str(), swath.c_str(), role.c_str());
    int subswath = -1;
    // Zero also stands for an image that is not loaded or a sub-swath name that does not suit the
    // sensor.
    if (!data || !SARUtil::IsValidSwathCode(swath, data->GetSensorCode(), &subswath) || subswath < 0) return 0;
    return data->GetNumberOfBursts(0);  // its only sub-swath
}

bool SpectralDiversityOperator::SetTileDimension(uint64_t height, uint64_t width) {
    if (height < 5 || width < 5) return false;
    // The flag keeps SetTargetImages from replacing the height with that of a burst, so call this
    // before Execute. A rejected size leaves the old one in place.
    tileHeight = height; tileWidth = width; return tileSizeSet = true;
}

}
