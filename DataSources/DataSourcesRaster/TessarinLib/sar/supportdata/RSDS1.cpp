/*
 * Fills the support data of a Sentinel-1 product from its parsed metadata tree and later derives
 * Beta0 bands from the source bands. LoadMetadata drives the loading: it checks that the tree has
 * the parts it needs, then passes them to private loaders that write into members shared with the
 * base class. Their order matters, because some loaders read what earlier ones stored. Most
 * loaders stop at the first bad entry and make the whole load fail, while antenna patterns and
 * swath parameters may be missing. CalibrateInputData runs separately and relies on the
 * measurement files, the source bands and the "calibrated" flag being in place.
 */
#include "sar/supportdata/RSDS1.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/AntennaPatternS1.h"

inline namespace tessarin {

namespace {

// Ties the Sentinel-1 family to the loader for this class during static initialization, so no
// other code here has to refer to the constant. The constructor of RSDS1 is protected, which is
// why the factory is a friend.
const RSDFactory::Family family{SARSysCnst::FamilySentinel1, &RSDFactory::Load<RSDS1>};

// For values where zero and negative numbers are legitimate, such as heights and longitudes, so
// that a sign test cannot stand in for the NaN test.
bool anyNaN(std::initializer_list<double> values) {
    return std::any_of(values.begin(), values.end(), [](double value) { return std::isnan(value); });
}

}

// A false result can leave the object partly filled, since the loaders append to members as they
// go and nothing is rolled back.
bool RSDS1::LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) {
    if (!RSD::LoadMetadata(supportData, appParameters, parameters)) return false;
    SetDefaultParameters();
    // The cast gives null both for absent metadata and for metadata of another kind, so the one
    // test of tree below covers both.
    const auto* tree = dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(supportData.GetAbstractMetadata(nullptr));
    // The loaders dereference these sections without testing them again. Swath timing is left out
    // because it is optional and has its own test further down.
    if (!tree || !tree->GetAdsHeader() || !tree->GetAntennaPattern() || !tree->GetCoordinateConversion() || !tree->GetDopplerCentroid() ||
        !tree->GetGeneralAnnotation() || !tree->GetGeolocationGrid() || !tree->GetImageAnnotation() || !tree->GetManifest())
        return false;
    const auto& general = *tree->GetGeneralAnnotation();
    const auto* image = tree->GetImageAnnotation()->GetImageInformation();
    const auto* processing = tree->GetImageAnnotation()->GetProcessingInformation();
    if (!image || !processing || !general.GetProductInfo()) return false;

    // Has to run before loadGrid, which needs the number of lines and samples taken from the image
    // information.
    loadValues(*tree);
    azimuthPixelSpacings = image->GetAzimuthPixelSpacing();
    rangePixelSpacings = image->GetRangePixelSpacing();
    // NaN fails the comparison and so counts as a bad spacing. An empty list passes, because
    // all_of is true when there is nothing to test.
    const auto areSpacings = [](const Numbers& list) {
        return std::all_of(list.begin(), list.end(), [](double spacing) { return spacing > tiny; });
    };
    // Evaluated from left to right, ending at the first failure. The polarization list has to be
    // populated here, before loadSwathParameters builds its key from it.
    if (!loadConversions(*tree->GetCoordinateConversion()) || !areSpacings(azimuthPixelSpacings) || !areSpacings(rangePixelSpacings) ||
        !loadOrbit(general) || !PopulatePolarizationList(tree->GetAdsHeader()->GetPolarizations()) ||
        !loadGrid(*tree->GetGeolocationGrid()) || !loadTerrainHeights(general))
        return false;
    // Without swath timing, or with zero lines per burst, the burst members keep their defaults
    // and loading goes on. A burst time that cannot be parsed does fail the load.
    if (const auto* timing = tree->GetSwathTiming(); timing && timing->GetLinesPerBurst() > 0)
        for (const auto* burst : timing->GetBurstList()) {
            UTCTime start;
            if (!start.Set(burst->GetAzimuthTime())) return false;
            // Set inside the loop so that linesPerBurst changes only when there is at least one
            // burst to go with it.
            linesPerBurst = timing->GetLinesPerBurst();
            burstTimes.push_back(start.mjd);
        }
    measurementFileNames = tree->GetAdsHeader()->GetImages();
    loadAntennaPatterns(*tree->GetAntennaPattern());
    loadSwathParameters(*processing);  // optional: without them, the number of looks is unknown
    for (const auto* downlink : general.GetDownlinkInformation()) {
        // Written as a negation so that NaN ends the list as well as zero or a negative value.
        // With frequencies 1700, 0 and 1650, only the 1700 is kept, and the load still succeeds.
        if (!(downlink->GetPrf() > 0)) break;
        pulseRepetitionFrequencies.emplace_back(downlink->GetSwath(), downlink->GetPrf());
    }
    // Source bands are set up only if measurement data is required, and only once the data links
    // have succeeded.
    return SetupDataLinks(appParameters) && (!requiredMeasurementData || SetSourceBands("-"));
}

// Copies single values. The caller must already have checked that the header, manifest, image,
// processing and product information exist.
void RSDS1::loadValues(const MetadataUtil::Sentinel1Metadata& tree) {
    const auto& header = *tree.GetAdsHeader();
    const auto& manifest = *tree.GetManifest();
    const auto& image = *tree.GetImageAnnotation()->GetImageInformation();
    const auto& processing = *tree.GetImageAnnotation()->GetProcessingInformation();
    const auto& product = *tree.GetGeneralAnnotation()->GetProductInfo();

    SetAbsoluteOrbitNumber(header.GetAbsoluteOrbitNumber());
    SetAcquisitionMode(header.GetMode());
    // A constant rather than a value from the product: the Sentinel-1 radar looks to the right of
    // its flight direction.
    SetAntennaPointingDirection("Right");
    SetAscendingNodeTime(manifest.GetAscendingNodeTime());
    SetAzimuthFrequency(image.GetAzimuthFrequency());
    SetNumberOfLines(image.GetNumberOfLines());
    SetNumberOfSamples(image.GetNumberOfSamples());
    SetPixelValue(image.GetPixelValue());
    SetProductType(header.GetProductType());
    SetRangeSamplingRate(product.GetRangeSamplingRate());
    SetReferenceRange(processing.GetReferenceRange());
    SetSatellitePassDirection(product.GetPass());
    SetStartAndEndTimes(header.GetStartTime(), header.GetStopTime());
    azimuthTimeIntervalSeconds = image.GetAzimuthTimeInterval();
    azimuthSteeringRate = product.GetAzimuthSteeringRate();
    incidenceAngleMidSwath = image.GetIncidenceAngleMidSwath();
    missionId = header.GetMissionID();
    orbitCycle = manifest.GetCycleNumber();
    outputPixels = image.GetOutputPixels();
    platformHeading = product.GetPlatformHeading();
    productName = header.GetFileName();
    productRootFolder = tree.GetProductRootFolder();
    radarFrequency = product.GetRadarFrequency();
    relativeOrbit = manifest.GetRelativeOrbitNumberStart();
    slantRangeTime = image.GetSlantRangeTime();
    sliceNumber = image.GetSliceNumber();
    swath = header.GetSwath();
    zeroDopplerMinusAcqTime = image.GetZeroDopMinusAcqTime();
    // The identifier is text in the header. Unless it converts to a positive integer,
    // missionDataTakeId keeps the value it had.
    int dataTake = 0;
    if (SARUtilString::ToInteger(header.GetMissionDataTakeID().c_str(), dataTake) && dataTake > 0) missionDataTakeId = dataTake;

    // Flags are stored by name, so code that looks one up has to use exactly this spelling. All
    // come from the processing information except "calibrated", which starts from
    // measurementDataCalibrated and is set to true by CalibrateInputData.
    for (const auto& [name, value] : std::initializer_list<std::pair<const char*, bool>>{
             {"antennaAzimuthElementPatternApplied", processing.GetAntennaAzimuthElementPatternApplied()},
             {"antennaAzimuthPatternApplied", processing.GetAntennaAzimuthPatternApplied()},
             {"antennaElevationPatternApplied", processing.GetAntennaElevationPatternApplied()},
             {"attitudeDataFileUsed", processing.GetAttitudeDataFileUsed()},
             {"bistaticDelayCorrectionApplied", processing.GetBistaticDelayCorrectionApplied()},
             {"detectionPerformed", processing.GetDetectionPerformed()},
             {"orbitDataFileUsed", processing.GetOrbitDataFileUsed()},
             {"calibrated", measurementDataCalibrated},
             {"rangeSpreadingLossCompensationApplied", processing.GetRangeSpreadingLossCompensationApplied()},
             {"rawDataAnalysisUsed", processing.GetRawDataAnalysisUsed()},
             {"srgrConversionApplied", processing.GetSrgrConversionApplied()},
             {"thermalNoiseCorrectionPerformed", processing.GetThermalNoiseCorrectionPerformed()}})
        processingFlags[name] = value;
}

// An empty list is accepted. Otherwise each conversion is checked before it is stored, so an
// invalid one never enters coordinateConversions.
bool RSDS1::loadConversions(const MetadataUtil::S1CoordConversion& from) {
    for (const auto* entry : from.GetCoordinateConversionList()) {
        std::unique_ptr<CoordinateConversion> conversion(NewCoordinateConversion());
        conversion->SetAzimuthTime(entry->GetAzimuthTime());
        conversion->SetGroundRangeOrigin(entry->GetGr0());
        conversion->SetSlantRangeTime(entry->GetSlantRangeTime());
        conversion->SetSlantRangeOrigin(entry->GetSr0());
        // Coefficients are added in the order of the product. The names swap style on the way:
        // grsr, ground to slant range, goes to GR2SR, and srgr goes to SR2GR.
        for (double coefficient : entry->GetGrsrCoefficients()) conversion->AddGR2SRCoefficient(coefficient);
        for (double coefficient : entry->GetSrgrCoefficients()) conversion->AddSR2GRCoefficient(coefficient);
        if (!conversion->IsValid()) return false;
        // The pointer is released only after push_back has returned. If push_back throws, the
        // unique_ptr still deletes the conversion.
        coordinateConversions.push_back(conversion.get());
        conversion.release();
    }
    return true;
}

bool RSDS1::loadOrbit(const MetadataUtil::S1GeneralAnnotation& from) {
    for (const auto* entry : from.GetOrbitList()) {
        // Position and velocity go in as x, y, z triples after the time. A null result means that
        // the state vector could not be made, and it ends the load.
        auto* vector =
            OrbitStateVector::NewOrbitStateVector(entry->GetTimeMJD(), entry->GetPositionX(), entry->GetPositionY(), entry->GetPositionZ(),
                                                  entry->GetVelocityX(), entry->GetVelocityY(), entry->GetVelocityZ());
        if (!vector) return false;
        orbitList.push_back(vector);
    }
    return true;
}

// Collects the tie points as parallel vectors: the entries at one index in all of them describe
// the same point, so every point must add to each vector or to none. That is why a point is
// checked completely before its first push_back.
bool RSDS1::loadGrid(const MetadataUtil::S1GeolocationGrid& from) {
    GeoLocationGridS1::TiePoints points;
    for (const auto* point : from.GetGeolocationGridPointList()) {
        // The negated comparison rejects a NaN slant range time too. Line and pixel must not be
        // negative because they are cast to size_t below, where -1 would become a huge index.
        if (anyNaN({point->GetElevationAngle(), point->GetHeight(), point->GetIncidenceAngle(), point->GetLatitude(),
                    point->GetLongitude()}) ||
            point->GetAzimuthTime().empty() || !(point->GetSlantRangeTime() > 0) || point->GetLine() < 0 || point->GetPixel() < 0)
            return false;
        points.elevationAngles.push_back(point->GetElevationAngle());
        points.heights.push_back(point->GetHeight());
        points.incidenceAngles.push_back(point->GetIncidenceAngle());
        points.latitudes.push_back(point->GetLatitude());
        points.longitudes.push_back(point->GetLongitude());
        points.lines.push_back(size_t(point->GetLine()));
        points.samples.push_back(size_t(point->GetPixel()));
        points.times.emplace_back(point->GetAzimuthTime(), point->GetSlantRangeTime());
    }
    // A grid needs an image of at least 2 by 2. The test also keeps negative sizes away from the
    // casts in the next statement.
    if (numberOfLines < 2 || numberOfSamples < 2) return false;
    grid.reset(GeoLocationGridS1::NewGeoLocationGridS1(size_t(numberOfLines), size_t(numberOfSamples), points));
    return grid != nullptr;
}

// Heights are keyed by the text of their azimuth time, so if a time occurs twice, the later height
// replaces the earlier one.
bool RSDS1::loadTerrainHeights(const MetadataUtil::S1GeneralAnnotation& from) {
    for (const auto* height : from.GetTerrainHeights()) {
        if (height->GetAzimuthTime().empty() || std::isnan(height->GetValue())) return false;
        terrainHeightInputs[height->GetAzimuthTime()] = height->GetValue();
    }
    return true;
}

void RSDS1::loadAntennaPatterns(const MetadataUtil::S1AntennaPatterns& from) {
    for (const auto* entry : from.GetAntennaPatternList()) {
        AntennaPattern* pattern = AntennaPatternS1::NewAntennaPatternS1(
            {entry->GetSwath(), entry->GetAzimuthTime(), entry->GetRoll(), entry->GetTerrainHeight(), entry->GetElevationAngle(),
             entry->GetIncidenceAngle(), entry->GetSlantRangeTime(), entry->GetElevationPattern()});
        // A pattern that could not be created is skipped, and one that is not accepted is deleted
        // here, since nobody else has taken it. Neither case fails the load.
        if (pattern && !AddAntennaPattern(&pattern)) delete pattern;
    }
}

// Stores parameters per swath and then per polarization key. After a failure, the entries stored
// before the bad one remain, and LoadMetadata carries on regardless.
bool RSDS1::loadSwathParameters(const MetadataUtil::S1ProcessingInformation& from) {
    if (polarizationList.empty()) return false;
    // Cleared first so that a repeated call does not append to the old key. The polarizations VV
    // and VH, in that order, give "VV_VH".
    swathProcessingParamsKey.clear();
    for (const auto& polarization : polarizationList)
        swathProcessingParamsKey += (swathProcessingParamsKey.empty() ? "" : "_") + polarization;
    for (const auto* entry : from.GetSwathProcParams()) {
        const auto *azimuth = entry->GetAzimuthProcessing(), *range = entry->GetRangeProcessing();
        if (!azimuth || !range || !SARUtil::IsValidSwathCode(entry->GetSwath(), sensorCode, nullptr)) return false;
        const auto found = swathProcessingParams.find(entry->GetSwath());
        // The first entry for a swath and key wins, and later duplicates are ignored. A swath
        // already present under another key still gets this one added.
        if (found != swathProcessingParams.end() && found->second.contains(swathProcessingParamsKey)) continue;

        auto parameters = std::make_unique<SwathProcParams>();
        parameters->SetBand(swathProcessingParamsKey);
        parameters->SetProcessorScalingFactor(entry->GetProcessorScalingFactor());
        parameters->SetSensorCode(sensorCode);
        parameters->SetSwath(entry->GetSwath());
        parameters->SetLookBandWidth(azimuth->GetLookBandwidth(), range->GetLookBandwidth());
        parameters->SetLookOverlap(azimuth->GetLookOverlap(), range->GetLookOverlap());
        parameters->SetProcessingBandWidth(azimuth->GetProcessingBandwidth(), range->GetProcessingBandwidth());
        // Looks are set only when both directions have a positive count, which also keeps negative
        // counts from wrapping in the cast to size_t.
        if (azimuth->GetNumberOfLooks() > 0 && range->GetNumberOfLooks() > 0)
            parameters->SetNumberOfLooks(size_t(azimuth->GetNumberOfLooks()), size_t(range->GetNumberOfLooks()));
        parameters->SetTotalBandWidth(azimuth->GetTotalBandwidth(), range->GetTotalBandwidth());
        parameters->SetWindowCoefficients(azimuth->GetWindowCoefficient(), range->GetWindowCoefficient());
        parameters->SetWindowType(azimuth->GetWindowType(), range->GetWindowType());
        // Validated before the move, so the map does not receive parameters that failed.
        if (!parameters->Validate()) return false;
        swathProcessingParams[entry->GetSwath()][swathProcessingParamsKey] = std::move(parameters);
    }
    return true;
}

// Does nothing and reports success if source bands exist already. Otherwise it needs input that is
// not yet calibrated, measurement files, candidate bands and a request for Beta0; other
// calibration types are refused.
bool RSDS1::CalibrateInputData() {
    if (!sourceBands.empty()) return true;
    if (hasFlag("calibrated", true) || measurementFiles.empty() || allSourceBands.empty()) return false;
    ownsSourceBands = true;
    if (requestedCalibrationType != SARSysCnst::CalibrationBeta0) return false;
    for (const auto& [polarization, file] : measurementFiles) {
        // Matches a measurement to its band by file name. An empty name matches nothing, so such a
        // measurement ends in failure.
        const auto found = std::find_if(allSourceBands.begin(), allSourceBands.end(), [&, &name = file](const auto& entry) {
            return !name.empty() && SARUtilString::Compare(true, entry.first, name) == 0;
        });
        const Band* source = found == allSourceBands.end() ? nullptr : found->second.band.get();
        if (!source) return false;
        // Held by a smart pointer so that the raster reference is given up on every way out of the
        // loop body, including the early returns and exceptions.
        const auto raster = ComPtr<IRaster>::adopt(source->GetSourceRaster());
        if (!raster) return false;
        // For swath IW1 and polarization VV, the name is the prefix followed by "IW1_VV". It
        // serves both as the root name of the band and as the key it is stored under.
        const std::string name = SARSysCnst::BAND_NAME_PREFIX + swath + SARSysCnst::DELIMITER_UNDERSCORE + source->GetPolarization();
        try {
            // The description is copied from the source band apart from the name and the unit; the
            // calibration type and radar coordinates are passed separately. Designated
            // initializers must follow the declaration order of the fields, so a new field has to
            // go in its proper place.
            auto band = std::make_unique<Band>(
                SARBandDescription{
                    .noData = source->GetNoData(),
                    .inputDataType = source->GetInputDataType(),
                    .outputDataType = source->GetOutputDataType(),
                    .azimuthPixelSpacing = source->GetAzimuthPixelSpacing(),
                    .rangePixelSpacing = source->GetRangePixelSpacing(),
                    .sensor = source->GetSensorCode(),
                    .bandRootName = name,
                    .measurementFileName = source->GetMeasurementFileName(),
                    .polarization = source->GetPolarization(),
                    .productType = source->GetProductType(),
                    .startTime = source->GetStartTime(),
                    .stopTime = source->GetStopTime(),
                    .swath = source->GetSwath(),
                    .unit = "intensity",
                    .missionTakeId = source->GetMissionTakeID(),
                    .numberOfLines = source->GetNumOfLines(),
                    .numberOfSamples = source->GetNumOfSamples(),
                    .sliceNumber = source->GetSliceNumber(),
                    .tiePointGeocoding = source->GetTiePointGeocoding(),
                },
                raster.get(), false, SARSysCnst::CalibrationBeta0, SARSysCnst::CoordinateRadar);
            uint64_t tileWidth = 0, tileHeight = 0;
            source->GetTileDimension(tileWidth, tileHeight);
            if (!band->SetSourceBand(source)) return false;
            // The tile size of the source is a fallback, applied only if the new band has none by
            // this point.
            if (!band->IsTileDimensionSet() && !band->SetTileDimension(tileWidth, tileHeight)) return false;
            // Ownership is handed over last, after all checks, so that a band failing any of them
            // is still deleted by its unique_ptr.
            putSourceBand(name, band.release());
        } catch (const std::exception&) {
            return false;
        }
    }
    // The assignment doubles as the return value, true, and is reached only when every measurement
    // has its band.
    return processingFlags["calibrated"] = true;
}

// Maps each name to itself: four polarizations with two units give eight source names such as
// "VV_Intensity", and four calibrated names such as "Beta0_VV". The polarization comes first in
// the former and last in the latter.
bool RSDS1::SetValidSourceBandInformation() {
    validSourceBandNames.clear();
    validCalibratedBandNames.clear();
    // The loop variable is a std::string, not a const char*, because the names are joined with +
    // below.
    for (const std::string polarization : {"HH", "HV", "VH", "VV"}) {
        for (const char* unit : {"_Amplitude", "_Intensity"}) validSourceBandNames[polarization + unit] = polarization + unit;
        validCalibratedBandNames["Beta0_" + polarization] = "Beta0_" + polarization;
    }
    return true;
}

}
