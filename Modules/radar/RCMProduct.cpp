#include <cstring>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductTables.h"

inline namespace tessarin {

namespace {

constexpr const char *byBeam = "beam value=.", *byPole = "pole value=.", *byBeamAndPole = "beam pole value=.";
constexpr const char* burstMap = "pole numberOfEntries numberOfBeams burstAttributes=.[burstAttributes beam burst topLeftLine topLeftPixel bottomRightLine bottomRightPixel]";

constexpr RadarProperty productProperties[]{
    {RadarProperty::Text, L"SAR_Product_ProductID", "productId"},
    {RadarProperty::Text, L"SAR_Product_DocumentID", "documentIdentifier"},
    {RadarProperty::Text, L"SAR_Product_ProductAnnotation", "productAnnotation"},
    {RadarProperty::Repeated, L"SAR_Product_ProductApplication", "productApplication", "productApplication=."},
    {RadarProperty::Repeated, L"SAR_Product_DopplerCentroid", "dopplerCentroid",
     "pole numberOfEstimates dopplerCentroidEstimate=.[dopplerCentroidEstimate burst timeOfDopplerCentroidEstimate dopplerAmbiguity dopplerCentroidReferenceTime "
     "dopplerCentroidCoefficients dopplerCentroidConfidence]"},
    {RadarProperty::Repeated, L"SAR_Product_DopplerRate", "dopplerRate",
     "pole numberOfEstimates dopplerRateEstimate=.[dopplerRateEstimate burst timeOfDopplerRateEstimate dopplerRateReferenceTime dopplerRateCoefficients]"},
    {RadarProperty::Repeated, L"SAR_Product_GRDBurstMap", "grdBurstMap", burstMap},
    {RadarProperty::Record, L"SAR_Product_MLCBurstMap", "mlcBurstMap", burstMap},
    {RadarProperty::Text, L"SAR_Product_Classification", "securityAttributes/securityClassification"},
    {RadarProperty::Flag, L"SAR_Product_SpecialHandlingRequired", "securityAttributes/specialHandlingRequired"},
    {RadarProperty::Text, L"SAR_Product_SpecialHandlingInstructions", "securityAttributes/specialHandlingInstructions"},
};

constexpr RadarProperty sourceProperties[]{  // sourceAttributes
    {RadarProperty::Text, L"SAR_Product_MissionId", "satellite"},
    {RadarProperty::Text, L"SAR_Product_Sensor", "sensor"},
    {RadarProperty::Text, L"SAR_Product_BeamMode", "beamMode"},
    {RadarProperty::Whole, L"SAR_Product_BeamModeDefinitionID", "beamModeDefinitionId"},
    {RadarProperty::Whole, L"SAR_Product_BeamModeVersion", "beamModeVersion"},
    {RadarProperty::Text, L"SAR_Product_BeamModeMnemonic", "beamModeMnemonic"},
    {RadarProperty::Text, L"SAR_Product_PolarizationDataMode", "polarizationDataMode"},
    {RadarProperty::Text, L"SAR_Product_DownlinkSegmentID", "downlinkSegmentId"},
    {RadarProperty::Text, L"SAR_Product_FacilityID", "inputDatasetFacilityId"},
    {RadarProperty::Text, L"SAR_Product_StartTime", "rawDataStartTime"},

    {RadarProperty::Text, L"SAR_Product_AcquisitionType", "radarParameters/acquisitionType"},
    {RadarProperty::Text, L"SAR_Product_Beams", "radarParameters/beams"},
    {RadarProperty::Text, L"SAR_Product_Polarizations", "radarParameters/polarizations"},
    {RadarProperty::Text, L"SAR_Product_Pulses", "radarParameters/pulses"},
    {RadarProperty::Text, L"SAR_Product_RadarFrequency", "radarParameters/radarCenterFrequency"},
    {RadarProperty::Text, L"SAR_Product_AntennaPointing", "radarParameters/antennaPointing"},
    {RadarProperty::Repeated, L"SAR_Product_AdcSamplingRate", "radarParameters/adcSamplingRate", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_PulseBandwidth", "radarParameters/pulseBandwidth", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_PulseLength", "radarParameters/pulseLength", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_Rank", "radarParameters/rank", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_SamplesPerEchoLine", "radarParameters/samplesPerEchoLine", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_PulsesReceivedPerDwell", "radarParameters/pulsesReceivedPerDwell", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_NumberOfPulseIntervalsPerDwell", "radarParameters/numberOfPulseIntervalsPerDwell", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_SettableGain", "radarParameters/settableGain", byBeamAndPole},
    {RadarProperty::Repeated, L"SAR_Product_SamplingWindowStartTimeFirstRawLine", "radarParameters/samplingWindowStartTimeFirstRawLine", byBeamAndPole},
    {RadarProperty::Repeated, L"SAR_Product_SamplingWindowStartTimeLastRawLine", "radarParameters/samplingWindowStartTimeLastRawLine", byBeamAndPole},
    {RadarProperty::Repeated, L"SAR_Product_NumberOfSwstChanges", "radarParameters/numberOfSwstChanges", byBeamAndPole},
    {RadarProperty::Repeated, L"SAR_Product_PrfInformation", "radarParameters/prfInformation", "beam pole burst rawLine pulseRepetitionFrequency"},
    {RadarProperty::Whole, L"SAR_Product_RawBitsPerSample", "radarParameters/rawBitsPerSample"},
    {RadarProperty::Flag, L"SAR_Product_SteppedReceiveMode", "radarParameters/steppedReceiveMode"},
    {RadarProperty::Text, L"SAR_Product_ZeroDopplerSteeringFlag", "radarParameters/zeroDopplerSteeringFlag"},
    {RadarProperty::Text, L"SAR_Product_SatOrientationRefFrame", "radarParameters/satOrientationRefFrame"},
    {RadarProperty::Text, L"SAR_Product_BurstDelay", "radarParameters/burstDelay"},
    {RadarProperty::Text, L"SAR_Product_StepSizeInAntennaPointing", "radarParameters/stepSizeInAntennaPointing"},
    {RadarProperty::Whole, L"SAR_Product_NumPRIsPerPointingStep", "radarParameters/numPRIsPerPointingStep"},
    {RadarProperty::Whole, L"SAR_Product_TotalNumberOfPointingSteps", "radarParameters/totalNumberOfPointingSteps"},

    {RadarProperty::Whole, L"SAR_Product_NumberOfInputDataGaps", "rawDataAttributes/numberOfInputDataGaps"},
    {RadarProperty::Whole, L"SAR_Product_GapSize", "rawDataAttributes/gapSize"},
    {RadarProperty::Repeated, L"SAR_Product_NumberOfMissingLines", "rawDataAttributes/numberOfMissingLines", byPole},
    {RadarProperty::Repeated, L"SAR_Product_RawDataAnalysis", "rawDataAttributes/rawDataAnalysis",
     "beam pole bias:Real bias:Imaginary standardDeviation:Real standardDeviation:Imaginary rawDataHistogram:Real rawDataHistogram:Imaginary gainImbalance phaseOrthogonality"},

    {RadarProperty::Text, L"SAR_Product_PassDirection", "orbitAndAttitude/orbitInformation/passDirection"},
    {RadarProperty::Text, L"SAR_Product_OrbitDataSource", "orbitAndAttitude/orbitInformation/orbitDataSource"},
    {RadarProperty::Text, L"SAR_Product_OrbitDataFileName", "orbitAndAttitude/orbitInformation/orbitDataFileName"},
    {RadarProperty::Flag, L"SAR_Product_WithinOrbitTube", "orbitAndAttitude/orbitInformation/withinOrbitTube"},
    {RadarProperty::Records, L"SAR_Product_OrbitStateVectors", "orbitAndAttitude/orbitInformation/stateVector",
     "time=timeStamp position=.{x=xPosition y=yPosition z=zPosition} velocity=.{x=xVelocity y=yVelocity z=zVelocity}"},
    {RadarProperty::Text, L"SAR_Product_AttitudeDataSource", "orbitAndAttitude/attitudeInformation/attitudeDataSource"},
    {RadarProperty::Flag, L"SAR_Product_AttitudeOffsetsApplied", "orbitAndAttitude/attitudeInformation/attitudeOffsetsApplied"},
    {RadarProperty::Records, L"SAR_Product_Attitudes", "orbitAndAttitude/attitudeInformation/attitudeAngles", "timeStamp yaw roll pitch"},
};

constexpr RadarProperty generationProperties[]{  // imageGenerationParameters
    {RadarProperty::Text, L"SAR_Product_ProductType", "generalProcessingInformation/productType"},
    {RadarProperty::Text, L"SAR_Product_Polarisations", "generalProcessingInformation/polarizationsInProduct"},
    {RadarProperty::Text, L"SAR_Product_ProcessingFacility", "generalProcessingInformation/processingFacility"},
    {RadarProperty::Text, L"SAR_Product_ProcessingTime", "generalProcessingInformation/processingTime"},
    {RadarProperty::Text, L"SAR_Product_SoftwareVersion", "generalProcessingInformation/softwareVersion"},
    {RadarProperty::Text, L"SAR_Product_ProcessingMode", "generalProcessingInformation/processingMode"},
    {RadarProperty::Text, L"SAR_Product_ProcessingPriority", "generalProcessingInformation/processingPriority"},

    {RadarProperty::Text, L"SAR_Product_FirstLineUtcTime", "sarProcessingInformation/zeroDopplerTimeFirstLine"},
    {RadarProperty::Text, L"SAR_Product_LastLineUtcTime", "sarProcessingInformation/zeroDopplerTimeLastLine"},
    {RadarProperty::Repeated, L"SAR_Product_NumberOfLinesProcessed", "sarProcessingInformation/numberOfLinesProcessed", byPole},
    {RadarProperty::Text, L"SAR_Product_LutApplied", "sarProcessingInformation/lutApplied"},
    {RadarProperty::Text, L"SAR_Product_DopplerSource", "sarProcessingInformation/dopplerSource"},
    {RadarProperty::Text, L"SAR_Product_RangeReferenceFunctionSource", "sarProcessingInformation/rangeReferenceFunctionSource"},
    {RadarProperty::Flag, L"SAR_Product_AtmosphericCorrection", "sarProcessingInformation/atmosphericCorrection"},
    {RadarProperty::Text, L"SAR_Product_AtmosphericPropagationDelay", "sarProcessingInformation/atmosphericPropagationDelay"},
    {RadarProperty::Flag, L"SAR_Product_BistaticCorrectionApplied", "sarProcessingInformation/bistaticCorrectionApplied"},
    {RadarProperty::Flag, L"SAR_Product_ElevationPatternCorrection", "sarProcessingInformation/elevationPatternCorrection"},
    {RadarProperty::Flag, L"SAR_Product_InterPolarizationCorrection", "sarProcessingInformation/interPolarizationCorrection"},
    {RadarProperty::Flag, L"SAR_Product_PerPolarizationScaling", "sarProcessingInformation/perPolarizationScaling"},
    {RadarProperty::Flag, L"SAR_Product_PulseDependentGainCorrection", "sarProcessingInformation/pulseDependentGainCorrection"},
    {RadarProperty::Flag, L"SAR_Product_RadiometricSmoothingPerformed", "sarProcessingInformation/radiometricSmoothingPerformed"},
    {RadarProperty::Flag, L"SAR_Product_RangeSpreadingLossCorrection", "sarProcessingInformation/rangeSpreadingLossCorrection"},
    {RadarProperty::Flag, L"SAR_Product_RawDataCorrection", "sarProcessingInformation/rawDataCorrection"},
    {RadarProperty::Flag, L"SAR_Product_ReceiverSettableGainCorrection", "sarProcessingInformation/receiverSettableGainCorrection"},
    {RadarProperty::Flag, L"SAR_Product_SpotlightRadiometricCorrection", "sarProcessingInformation/spotlightRadiometricCorrection"},
    {RadarProperty::Flag, L"SAR_Product_ThermalNoiseCorrectionPerformed", "sarProcessingInformation/noiseSubtractionPerformed"},
    {RadarProperty::Flag, L"SAR_Product_EstimatedRollAngleUsed", "sarProcessingInformation/estimatedRollAngleUsed"},
    {RadarProperty::Text, L"SAR_Product_EstimatedRollAngle", "sarProcessingInformation/estimatedRollAngle"},
    {RadarProperty::Text, L"SAR_Product_EstimatedTecValue", "sarProcessingInformation/estimatedTecValue"},
    {RadarProperty::Text, L"SAR_Product_TecMapFileUsed", "sarProcessingInformation/tecMapFileUsed"},
    {RadarProperty::Text, L"SAR_Product_SatelliteHeight", "sarProcessingInformation/satelliteHeight"},
    {RadarProperty::First, L"SAR_Product_ScalarLookWeights", "sarProcessingInformation/scalarLookWeights"},
    {RadarProperty::Whole, L"SAR_Product_NumberOfAzimuthLooks", "sarProcessingInformation/numberOfAzimuthLooks"},
    {RadarProperty::Whole, L"SAR_Product_NumberOfRangeLooks", "sarProcessingInformation/numberOfRangeLooks"},
    {RadarProperty::Text, L"SAR_Product_RangeLookBandwidth", "sarProcessingInformation/rangeLookBandwidth"},
    {RadarProperty::Text, L"SAR_Product_TotalProcessedRangeBandwidth", "sarProcessingInformation/totalProcessedRangeBandwidth"},
    {RadarProperty::Repeated, L"SAR_Product_AzimuthLookBandwidth", "sarProcessingInformation/azimuthLookBandwidth", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_TotalProcessedAzimuthBandwidth", "sarProcessingInformation/totalProcessedAzimuthBandwidth", byBeam},
    {RadarProperty::Flag, L"SAR_Product_PerBeamNumberOfRangeLooksUsed", "sarProcessingInformation/perBeamNumberOfRangeLooksUsed"},
    {RadarProperty::Repeated, L"SAR_Product_PerBeamNumberOfRangeLooks", "sarProcessingInformation/perBeamNumberOfRangeLooks", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_PerBeamRangeLookBandwidths", "sarProcessingInformation/perBeamRangeLookBandwidths", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_PerBeamTotalProcessedRangeBandwidths", "sarProcessingInformation/perBeamTotalProcessedRangeBandwidths", byBeam},
    {RadarProperty::Repeated, L"SAR_Product_AzimuthWindow", "sarProcessingInformation/azimuthWindow", "beam windowName windowCoefficient"},
    {RadarProperty::Text, L"SAR_Product_RangeWindowName", "sarProcessingInformation/rangeWindow/windowName"},
    {RadarProperty::Text, L"SAR_Product_RangeWindowCoefficient", "sarProcessingInformation/rangeWindow/windowCoefficient"},
    {RadarProperty::Text, L"SAR_Product_TxRxCorrCentreElevAngle", "sarProcessingInformation/txRxCorrCentreElevAngle"},

    {RadarProperty::Repeated, L"SAR_Product_Chirp", "chirp",
     "pole pulse chirpPower amplitudeCoefficients phaseCoefficients replicaQualityValid=chirpQuality/replicaQualityValid "
     "crossCorrelationWidth=chirpQuality/crossCorrelationWidth sideLobeLevel=chirpQuality/sideLobeLevel integratedSideLobeRatio=chirpQuality/integratedSideLobeRatio "
     "crossCorrelationPeakLoc=chirpQuality/crossCorrelationPeakLoc"},
    {RadarProperty::Repeated, L"SAR_Product_CoordinateConversion", "slantRangeToGroundRange",
     "azimuthTime=zeroDopplerAzimuthTime slantRangeTime=slantRangeTimeToFirstRangeSample gr0=groundRangeOrigin grsrCoefficients=groundToSlantRangeCoefficients"},
    {RadarProperty::Repeated, L"SAR_Product_DynamicProcessingParameterFile", "dynamicProcessingParameterFile", "file=."},
    {RadarProperty::Text, L"SAR_Product_DopplerAnomalyFileName", "dopplerAnomalyFileName"},
    {RadarProperty::Record, L"SAR_Product_HyperFitPhaseErrorCorr", "hyperFitPhaseErrorCorr", "midAcquisitionTime hyperFitPhaseErrorCorrCoefficients"},
};

#define TESSARIN_CORNER(name) \
    name "{latitude=geodeticCoordinate/latitude longitude=geodeticCoordinate/longitude height=geodeticCoordinate/height " \
         "latitude:units=geodeticCoordinate/latitude/@units longitude:units=geodeticCoordinate/longitude/@units height:units=geodeticCoordinate/height/@units " \
         "easting=mapCoordinate/easting northing=mapCoordinate/northing easting:units=mapCoordinate/easting/@units northing:units=mapCoordinate/northing/@units} "

constexpr RadarProperty referenceProperties[]{  // imageReferenceAttributes
    {RadarProperty::Text, L"SAR_Product_ProductFormat", "productFormat"},
    {RadarProperty::Text, L"SAR_Product_OutputMediaInterleaving", "outputMediaInterleaving"},
    {RadarProperty::Repeated, L"SAR_Product_LookupTableFileName", "lookupTableFileName", "pole sarCalibrationType value=."},
    {RadarProperty::Repeated, L"SAR_Product_NoiseLevelFileName", "noiseLevelFileName", byPole},
    {RadarProperty::Text, L"SAR_Product_IncidenceAngleFileName", "incidenceAngleFileName"},
    {RadarProperty::Text, L"SAR_Product_CompactPoleGainImbalanceFileName", "compactPoleGainImbalanceFileName"},
    {RadarProperty::Text, L"SAR_Product_SampleType", "rasterAttributes/sampleType"},
    {RadarProperty::Text, L"SAR_Product_DataType", "rasterAttributes/dataType"},
    {RadarProperty::Repeated, L"SAR_Product_BitsPerSample", "rasterAttributes/bitsPerSample", "dataStream #value=."},
    {RadarProperty::Text, L"SAR_Product_RangePixelSpacing", "rasterAttributes/sampledPixelSpacing"},
    {RadarProperty::Text, L"SAR_Product_SampledLineSpacing", "rasterAttributes/sampledLineSpacing"},
    {RadarProperty::Text, L"SAR_Product_SampledPixelSpacingTime", "rasterAttributes/sampledPixelSpacingTime"},
    {RadarProperty::Text, L"SAR_Product_SampledLineSpacingTime", "rasterAttributes/sampledLineSpacingTime"},
    {RadarProperty::Text, L"SAR_Product_AzimuthTimeInterval", "rasterAttributes/sampledLineSpacingTime"},
    {RadarProperty::Text, L"SAR_Product_LineTimeOrdering", "rasterAttributes/lineTimeOrdering"},
    {RadarProperty::Text, L"SAR_Product_PixelTimeOrdering", "rasterAttributes/pixelTimeOrdering"},
    {RadarProperty::Text, L"SAR_Product_EllipsoidName", "geographicInformation/ellipsoidParameters/ellipsoidName"},
    {RadarProperty::Text, L"SAR_Product_SemiMajorAxis", "geographicInformation/ellipsoidParameters/semiMajorAxis"},
    {RadarProperty::Text, L"SAR_Product_SemiMinorAxis", "geographicInformation/ellipsoidParameters/semiMinorAxis"},
    {RadarProperty::Text, L"SAR_Product_DatumShiftParameters", "geographicInformation/ellipsoidParameters/datumShiftParameters"},
    {RadarProperty::Text, L"SAR_Product_GeodeticTerrainHeight", "geographicInformation/ellipsoidParameters/geodeticTerrainHeight"},
    {RadarProperty::Records, L"SAR_Product_GeolocationGridPoints", "geographicInformation/geolocationGrid/imageTiePoint",
     "line=imageCoordinate/line pixel=imageCoordinate/pixel latitude=geodeticCoordinate/latitude longitude=geodeticCoordinate/longitude height=geodeticCoordinate/height"},
    {RadarProperty::Record, L"SAR_Product_MapProjection", "geographicInformation/mapProjection",
     "mapProjectionDescriptor mapProjectionOrientation productOrientation resamplingKernel elevationCorrection baseElevation satelliteHeading "
     "utmProjectionParameters{utmZone hemisphere mapOriginFalseEasting mapOriginFalseNorthing} "
     "nspProjectionParameters{zone mapOriginFalseEasting mapOriginFalseNorthing centerOfProjectionLongitude centerOfProjectionLatitude standardParallels1 standardParallels2} "
     "positioningInformation{" TESSARIN_CORNER("upperLeftCorner") TESSARIN_CORNER("upperRightCorner") TESSARIN_CORNER("lowerRightCorner") TESSARIN_CORNER("lowerLeftCorner") "}"},
    {RadarProperty::Record, L"SAR_Product_RationalFunctions", "geographicInformation/rationalFunctions",
     "biasError randomError lineFitQuality pixelFitQuality lineOffset pixelOffset latitudeOffset longitudeOffset heightOffset lineScale pixelScale latitudeScale longitudeScale "
     "heightScale lineNumeratorCoefficients lineDenominatorCoefficients pixelNumeratorCoefficients pixelDenominatorCoefficients"},
};
#undef TESSARIN_CORNER

void writeCorrections(RadarSupportData& data, const pugi::xml_node& product) {
    const pugi::xml_node processing = FindElement(product, "imageGenerationParameters/sarProcessingInformation");
    for (const char* part : {"TxCorrAmplitude", "TxCorrPhase", "RxCorrAmplitude", "RxCorrPhase"})
        for (const char* index : {"11", "12", "21", "22"}) {
            const std::string name = std::string(part) + index;
            std::string element = name;
            element[0] = name[0] == 'T' ? 't' : 'r';
            if (FindElement(processing, element)) WriteText(data, L"SAR_Product_" + std::wstring(name.begin(), name.end()), RadarProperty::First, TextAt(processing, element));
        }
}

// Elements that differ by an attribute get names of their own: "mean:HH".
void nameByAttribute(const pugi::xml_node& parent, const char* attribute) {
    for (pugi::xml_node child : parent.children())
        if (const char* value = child.attribute(attribute).value(); *value) child.set_name((std::string(child.name()) + ":" + value).c_str());
}

void writeImages(RadarSupportData& data, const pugi::xml_node& scene, const DelimitedList& polarisations) {
    std::string members = "beam sampleType pixelOffset lineOffset numLines samplesPerLine incAngNearRng incAngFarRng slantRangeNearEdge slantRangeFarEdge";
    for (const pugi::xml_node& image : scene.children("imageAttributes")) nameByAttribute(image, "pole");
    for (const String& pole : polarisations)
        for (const std::string name : {"ipdf", "mean", "sigma"}) {
            const std::string fullName = name + ":" + pole.ToUtf8();
            members += " " + fullName;
            if (!FindElement(scene, "imageAttributes/" + fullName)) members += "=" + name;  // one for all polarisations
        }
    WriteText(data, L"SAR_Product_NumberOfEntries", RadarProperty::Whole, TextAt(scene, "numberOfEntries"));
    WriteRecords(data, L"SAR_Product_ImageAttributes", scene, "imageAttributes", members.c_str());
}

void checkCount(const pugi::xml_node& table, size_t values) {
    if (TextAt(table, "numberOfValues") != std::to_string(values)) throw ComError(RASTER_E_OPEN);
}

void writeTables(RadarSupportData& data, const std::string& folder, const String& pole) {
    const std::string band = pole.ToUtf8();
    const auto write = [&](const std::wstring& name, const pugi::xml_node& table, const char* members, const char* values) {
        checkCount(table, CountItems(TextAt(table, values)));
        if (FAILED(data.SetJSON((name + L":").append(pole).c_str(), MakeRecord(table, ParseMembers(members)).JSON()))) throw ComError(RASTER_E_OPEN);
    };
    for (const char* kind : {"Beta", "Sigma", "Gamma"})
        if (const std::string path = folder + "/lut" + kind + "_" + band + ".xml"; ProductFileExists(path)) {
            const auto document = ReadProductXml(path);
            write(L"SAR_Calibration_" + std::wstring(kind, kind + std::strlen(kind)) + L"_CalibrationVectors", document->document_element(),
                  "#pixelFirstLutValue #stepSize #numberOfValues %offset gains", "gains");
        }
    if (const std::string path = folder + "/noiseLevels_" + band + ".xml"; ProductFileExists(path)) {
        const auto document = ReadProductXml(path);
        for (const pugi::xml_node& table : document->document_element().children("referenceNoiseLevel"))
            if (const std::string type = TextAt(table, "sarCalibrationType"), kind = type.substr(0, type.find(' ')); kind == "Beta" || kind == "Sigma" || kind == "Gamma")
                write(L"SAR_Noise_" + std::wstring(kind.begin(), kind.end()) + L"_NoiseVectors", table,
                      "#pixelFirstNoiseValue #stepSize #numberOfValues noiseLevelValues", "noiseLevelValues");
    }
}

std::vector<ImageBand> bandsOf(const std::string& folder, const pugi::xml_node& image, const DelimitedList& polarisations, bool isComplex) {
    std::vector<ImageBand> bands;
    for (const String& pole : polarisations) {
        const std::string name = pole.ToUtf8();
        const std::string path = TextAt(image, "ipdf:" + name), file = PathInside(folder, "metadata", path.empty() ? TextAt(image, "ipdf") : path);
        const int32_t streams = isComplex ? 2 : 1, first = path.empty() ? streams * int32_t(bands.size()) + 1 : 1;
        bands.push_back({name, file, first, isComplex ? file : std::string(), first + 1});
    }
    return bands;
}

std::vector<TiePoint> tiePoints(const pugi::xml_node& product) {
    std::vector<TiePoint> points;
    for (const pugi::xml_node& point : FindElement(product, "imageReferenceAttributes/geographicInformation/geolocationGrid").children("imageTiePoint")) {
        const auto number = [&](const char* path) { return FindElement(point, path).text().as_double(); };
        points.push_back({number("imageCoordinate/pixel") + 0.5, number("imageCoordinate/line") + 0.5, number("geodeticCoordinate/longitude"),
                          number("geodeticCoordinate/latitude"), number("geodeticCoordinate/height")});
    }
    return points;
}

}

HRESULT ReadRCMProduct(const String& name, RadarImage& image) {
    return guarded([&] {
        std::string folder = HostPath(name);
        while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
        if (EndsWith(folder, "/product.xml")) folder = FolderOf(FolderOf(folder));
        else if (EndsWith(folder, "manifest.safe")) folder = FolderOf(folder);
        const auto document = ReadProductXml(folder + "/metadata/product.xml");
        const pugi::xml_node product = document->document_element(), scene = product.child("sceneAttributes"), first = scene.child("imageAttributes");
        const String type(TextAt(product, "imageGenerationParameters/generalProcessingInformation/productType").c_str());
        const String poles(TextAt(product, "imageGenerationParameters/generalProcessingInformation/polarizationsInProduct").c_str());
        const DelimitedList polarisations(poles, L" ");
        const bool isComplex = TextAt(product, "imageReferenceAttributes/rasterAttributes/sampleType") == "Complex";
        if (!first || !polarisations.Count()) throw ComError(RASTER_E_OPEN);
        for (const String& pole : polarisations)  // they become parts of file names
            if (pole.Length() != 2 || pole[0] < L'A' || pole[0] > L'Z' || pole[1] < L'A' || pole[1] > L'Z') throw ComError(RASTER_E_OPEN);

        const auto data = makeObject<RadarSupportData>();
        for (const pugi::xml_node& analysis : FindElement(product, "sourceAttributes/rawDataAttributes").children("rawDataAnalysis")) nameByAttribute(analysis, "dataStream");
        WriteProperties(*data, product, productProperties);
        WriteProperties(*data, product.child("sourceAttributes"), sourceProperties);
        WriteProperties(*data, product.child("imageGenerationParameters"), generationProperties);
        WriteProperties(*data, product.child("imageReferenceAttributes"), referenceProperties);
        writeCorrections(*data, product);
        writeImages(*data, scene, polarisations);

        const std::string tables = folder + "/metadata/calibration";
        if (const std::string path = tables + "/incidenceAngles.xml"; ProductFileExists(path)) {
            const auto angles = ReadProductXml(path);
            const pugi::xml_node root = angles->document_element();
            const auto list = root.children("angles");
            checkCount(root, size_t(std::distance(list.begin(), list.end())));
            if (FAILED(data->SetJSON(L"SAR_IncidenceAngles", MakeRecord(root, ParseMembers("pixelFirstAnglesValue stepSize numberOfValues angles=.[angles value=. units]")).JSON())))
                throw ComError(RASTER_E_OPEN);
        }
        for (const String& pole : polarisations) {
            WriteText(*data, (std::wstring(L"SAR_Product_Rows:") + std::wstring(pole)), RadarProperty::Whole, TextAt(first, "numLines"));
            WriteText(*data, (std::wstring(L"SAR_Product_Cols:") + std::wstring(pole)), RadarProperty::Whole, TextAt(first, "samplesPerLine"));
            writeTables(*data, tables, pole);
        }
        image = {RadarMission::RCM, MakeImageSource(bandsOf(folder, first, polarisations, isComplex), tiePoints(product)), String(), type, isComplex ? String() : String(L"Amplitude"), data};
    });
}

}
