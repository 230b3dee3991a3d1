#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <deque>
#include <set>
#include <cpl_port.h>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductTables.h"
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

constexpr const char* swathBounds =
    "swath swathBoundsList[swathBounds azimuthTime firstAzimuthLine firstRangeSample lastAzimuthLine lastRangeSample]";

constexpr RadarProperty annotationProperties[]{
    {RadarProperty::Text, L"SAR_Product_MissionId", "adsHeader/missionId"},
    {RadarProperty::Text, L"SAR_Product_ProductType", "adsHeader/productType"},
    {RadarProperty::Text, L"SAR_Product_Mode", "adsHeader/mode"},
    {RadarProperty::Text, L"SAR_Product_Swath", "adsHeader/swath"},
    {RadarProperty::Text, L"SAR_Product_StartTime", "adsHeader/startTime"},
    {RadarProperty::Text, L"SAR_Product_StopTime", "adsHeader/stopTime"},
    {RadarProperty::Whole, L"SAR_Product_AbsoluteOrbitNumber", "adsHeader/absoluteOrbitNumber"},
    {RadarProperty::Whole, L"SAR_Product_MissionDataTakeId", "adsHeader/missionDataTakeId"},
    {RadarProperty::Text, L"SAR_Product_ImageNumber", "adsHeader/imageNumber"},

    {RadarProperty::Whole, L"SAR_Product_Rows", "imageAnnotation/imageInformation/numberOfLines"},
    {RadarProperty::Whole, L"SAR_Product_Cols", "imageAnnotation/imageInformation/numberOfSamples"},
    {RadarProperty::Text, L"SAR_Product_PixelValue", "imageAnnotation/imageInformation/pixelValue"},
    {RadarProperty::Text, L"SAR_Product_OutputPixels", "imageAnnotation/imageInformation/outputPixels"},
    {RadarProperty::Text, L"SAR_Product_FirstLineUtcTime", "imageAnnotation/imageInformation/productFirstLineUtcTime"},
    {RadarProperty::Text, L"SAR_Product_LastLineUtcTime", "imageAnnotation/imageInformation/productLastLineUtcTime"},
    {RadarProperty::Text, L"SAR_Product_AzimuthTimeInterval", "imageAnnotation/imageInformation/azimuthTimeInterval"},
    {RadarProperty::Text, L"SAR_Product_AzimuthFrequency", "imageAnnotation/imageInformation/azimuthFrequency"},
    {RadarProperty::Text, L"SAR_Product_AzimuthPixelSpacing", "imageAnnotation/imageInformation/azimuthPixelSpacing"},
    {RadarProperty::Text, L"SAR_Product_RangePixelSpacing", "imageAnnotation/imageInformation/rangePixelSpacing"},
    {RadarProperty::Text, L"SAR_Product_IncidenceAngleMidSwath", "imageAnnotation/imageInformation/incidenceAngleMidSwath"},
    {RadarProperty::Text, L"SAR_Product_SlantRangeTime", "imageAnnotation/imageInformation/slantRangeTime"},
    {RadarProperty::Text, L"SAR_Product_ZeroDopMinusAcqTime", "imageAnnotation/imageInformation/zeroDopMinusAcqTime"},
    {RadarProperty::Text, L"SAR_Product_AscendingNodeTime", "imageAnnotation/imageInformation/ascendingNodeTime"},
    {RadarProperty::Text, L"SAR_Product_AnchorTime", "imageAnnotation/imageInformation/anchorTime"},
    {RadarProperty::Text, L"SAR_Product_ProductComposition", "imageAnnotation/imageInformation/productComposition"},
    {RadarProperty::Whole, L"SAR_Product_SliceNumber", "imageAnnotation/imageInformation/sliceNumber"},
    {RadarProperty::Records, L"SAR_Product_Slices", "imageAnnotation/imageInformation/sliceList/slice",
     "sliceNumber sensingStartTime sensingStopTime"},

    {RadarProperty::Flag, L"SAR_Product_AntennaAzimuthElementPatternApplied",
     "imageAnnotation/processingInformation/antennaAzimuthElementPatternApplied"},
    {RadarProperty::Flag, L"SAR_Product_AntennaAzimuthPatternApplied",
     "imageAnnotation/processingInformation/antennaAzimuthPatternApplied"},
    {RadarProperty::Flag, L"SAR_Product_AntennaElevationPatternApplied",
     "imageAnnotation/processingInformation/antennaElevationPatternApplied"},
    {RadarProperty::Flag, L"SAR_Product_AttitudeDataFileUsed", "imageAnnotation/processingInformation/attitudeDataFileUsed"},
    {RadarProperty::Flag, L"SAR_Product_BistaticDelayCorrectionApplied",
     "imageAnnotation/processingInformation/bistaticDelayCorrectionApplied"},
    {RadarProperty::Flag, L"SAR_Product_DetectionPerformed", "imageAnnotation/processingInformation/detectionPerformed"},
    {RadarProperty::Flag, L"SAR_Product_OrbitDataFileUsed", "imageAnnotation/processingInformation/orbitDataFileUsed"},
    {RadarProperty::Flag, L"SAR_Product_RangeSpreadingLossCompensationApplied",
     "imageAnnotation/processingInformation/rangeSpreadingLossCompensationApplied"},
    {RadarProperty::Flag, L"SAR_Product_RawDataAnalysisUsed", "imageAnnotation/processingInformation/rawDataAnalysisUsed"},
    {RadarProperty::Flag, L"SAR_Product_RxVariationCorrectionApplied",
     "imageAnnotation/processingInformation/rxVariationCorrectionApplied"},
    {RadarProperty::Flag, L"SAR_Product_SrgrConversionApplied", "imageAnnotation/processingInformation/srgrConversionApplied"},
    {RadarProperty::Flag, L"SAR_Product_ThermalNoiseCorrectionPerformed",
     "imageAnnotation/processingInformation/thermalNoiseCorrectionPerformed"},
    {RadarProperty::Text, L"SAR_Product_ReferenceRange", "imageAnnotation/processingInformation/referenceRange"},
    {RadarProperty::Text, L"SAR_Product_EllipsoidName", "imageAnnotation/processingInformation/ellipsoidName"},
    {RadarProperty::Text, L"SAR_Product_EllipsoidSemiMajorAxis", "imageAnnotation/processingInformation/ellipsoidSemiMajorAxis"},
    {RadarProperty::Text, L"SAR_Product_EllipsoidSemiMinorAxis", "imageAnnotation/processingInformation/ellipsoidSemiMinorAxis"},
    {RadarProperty::Text, L"SAR_Product_ApplicationLutId", "imageAnnotation/processingInformation/applicationLutId"},
    {RadarProperty::Text, L"SAR_Product_AttitudeSource", "imageAnnotation/processingInformation/attitudeSource"},
    {RadarProperty::Text, L"SAR_Product_OrbitSource", "imageAnnotation/processingInformation/orbitSource"},
    {RadarProperty::Text, L"SAR_Product_ChirpSource", "imageAnnotation/processingInformation/chirpSource"},
    {RadarProperty::Text, L"SAR_Product_PgSource", "imageAnnotation/processingInformation/pgSource"},
    {RadarProperty::Text, L"SAR_Product_DcInputData", "imageAnnotation/processingInformation/dcInputData"},
    {RadarProperty::Text, L"SAR_Product_DcMethod", "imageAnnotation/processingInformation/dcMethod"},
    {RadarProperty::Text, L"SAR_Product_TopsFilterConvention", "imageAnnotation/processingInformation/topsFilterConvention"},
    {RadarProperty::Records, L"SAR_Product_InputDimensionsList",
     "imageAnnotation/processingInformation/inputDimensionsList/inputDimensions",
     "azimuthTime swath numberOfInputSamples numberOfInputLines"},
    {RadarProperty::Records, L"SAR_Product_SwathProcParamsList",
     "imageAnnotation/processingInformation/swathProcParamsList/swathProcParams",
     "swath processorScalingFactor azimuthProcessing{windowType windowCoefficient totalBandwidth processingBandwidth lookBandwidth numberOfLooks lookOverlap} "
     "rangeProcessing{windowType windowCoefficient totalBandwidth processingBandwidth lookBandwidth numberOfLooks lookOverlap}"},

    {RadarProperty::Text, L"SAR_Product_Pass", "generalAnnotation/productInformation/pass"},
    {RadarProperty::Text, L"SAR_Product_PlatformHeading", "generalAnnotation/productInformation/platformHeading"},
    {RadarProperty::Text, L"SAR_Product_RadarFrequency", "generalAnnotation/productInformation/radarFrequency"},
    {RadarProperty::Text, L"SAR_Product_RangeSamplingRate", "generalAnnotation/productInformation/rangeSamplingRate"},
    {RadarProperty::Text, L"SAR_Product_AzimuthSteeringRate", "generalAnnotation/productInformation/azimuthSteeringRate"},
    {RadarProperty::Text, L"SAR_Product_Projection", "generalAnnotation/productInformation/projection"},
    {RadarProperty::Text, L"SAR_Product_TimelinessCategory", "generalAnnotation/productInformation/timelinessCategory"},
    {RadarProperty::Records, L"SAR_Product_Attitudes", "generalAnnotation/attitudeList/attitude",
     "time frame q0 q1 q2 q3 wx wy wz roll pitch yaw"},
    {RadarProperty::Records, L"SAR_Product_AzimuthFmRates", "generalAnnotation/azimuthFmRateList/azimuthFmRate",
     "azimuthTime t0 azimuthFmRatePolynomial"},
    {RadarProperty::Records, L"SAR_Product_DownlinkInformationList", "generalAnnotation/downlinkInformationList/downlinkInformation",
     "swath azimuthTime firstLineSensingTime lastLineSensingTime prf "
     "bitErrorCount{numErrSyncMarker numErrDataTakeId numErrEccNumber numErrTestMode numErrRxChannelId numErrInstrumentConfigId numErrPacketCount numErrPriCount "
     "numErrSsbErrorFlag numErrBaqMode numErrBaqBlockLength numErrRangeDecimation numErrRxGain numErrTxRampRate numErrTxPulseStartFrequency numErrRank numErrPri "
     "numErrSwst numErrSwl numErrPolarisation numErrTempComp numErrElevationBeamAddress numErrAzimuthBeamAddress numErrSasTestMode numErrCalType "
     "numErrCalibrationBeamAddress numErrCalMode numErrTxPulseNumber numErrSignalType numErrSwapFlag numErrSwathNumber numErrNumberOfQuads numIspHeaderErrors} "
     "downlinkValues{pri rank dataTakeId eccNumber rxChannelId instrumentConfigId rxGain txPulseLength txPulseStartFrequency txPulseRampRate swathNumber dataFormat "
     "rangeDecimation swlList swstList pointingStatusList=pointingStatusList/pointingStatus} noisePowerCorrectionFactor numberOfNoiseLines"},
    {RadarProperty::Records, L"SAR_Product_OrbitStateVectors", "generalAnnotation/orbitList/orbit", "time position{x y z} velocity{x y z}"},
    {RadarProperty::Records, L"SAR_Product_RawDataAnalysisList", "generalAnnotation/rawDataAnalysisList/rawDataAnalysis",
     "azimuthTime iBias qBias iqQuadratureDeparture iqGainImbalance support{iBiasLowerBound iBiasUpperBound qBiasLowerBound qBiasUpperBound iqGainLowerBound "
     "iqGainUpperBound iqQuadratureDepartureLowerBound iqQuadratureDepartureUpperBound iBiasUsedForCorrection qBiasUsedForCorrection iqGainImbalanceUsedForCorrection "
     "iqQuadratureDepartureUsedForCorrection}"},
    {RadarProperty::Records, L"SAR_Product_ReplicaInformationList", "generalAnnotation/replicaInformationList/replicaInformation",
     "swath referenceReplica{azimuthTime chirpSource pgSource amplitudeCoefficients phaseCoefficients timeDelay} replicaList[replica azimuthTime crossCorrelationBandwidth "
     "crossCorrelationPslr crossCorrelationIslr crossCorrelationPeakLocation reconstructedReplicaValidFlag pgProductAmplitude pgProductPhase modelPgProductAmplitude "
     "modelPgProductPhase relativePgProductValidFlag absolutePgProductValidFlag internalTimeDelay]"},
    {RadarProperty::Records, L"SAR_Product_TerrainHeights", "generalAnnotation/terrainHeightList/terrainHeight", "azimuthTime value"},

    {RadarProperty::Text, L"SAR_Product_ProductQualityIndex", "qualityInformation/productQualityIndex"},
    {RadarProperty::Records, L"SAR_Product_QualityDataList", "qualityInformation/qualityDataList/qualityData",
     "azimuthTime downlinkQuality{iInputDataMean qInputDataMean inputDataMeanOutsideNominalRangeFlag iInputStdDev=iInputDataStdDev qInputDataStdDev "
     "inputDataStDevOutsideNominalRangeFlag numDownlinkInputDataGaps downlinkGapsInInputDataSignificantFlag numDownlinkInputMissingLines "
     "downlinkMissingLinesSignificantFlag numInstrumentInputDataGaps instrumentGapsInInputDataSignificantFlag numInstrumentInputMissingLines "
     "instrumentMissingLinesSignificantFlag numSsbErrorInputDataGaps ssbErrorGapsInInputDataSignificantFlag numSsbErrorInputMissingLines "
     "ssbErrorMissingLinesSignificantFlag chirpSourceUsed pgSourceUsed rrfSpectrumUsed replicaReconstructionFailedFlag meanPgProductAmplitude stdDevPgProductAmplitude "
     "meanPgProductPhase stdDevPgProductPhase pgProductDerivationFailedFlag invalidDownlinkParamsFlag} "
     "rawDataAnalysisQuality{iBias iBiasSignificanceFlag qBias qBiasSignificanceFlag iqGainImbalance iqGainSignificanceFlag iqQuadratureDeparture "
     "iqQuadratureDepartureSignificanceFlag} dopplerCentroidQuality{dcMethod dopplerCentroidUncertainFlag} "
     "imageQuality{outputDataMeanOutsideNominalRangeFlag outputDataStDevOutsideNominalRangeFlag}"},
    {RadarProperty::Records, L"SAR_Product_DopplerCentroid", "dopplerCentroid/dcEstimateList/dcEstimate",
     "azimuthTime t0 geometryDcPolynomial dataDcPolynomial dataDcRmsError dataDcRmsErrorAboveThreshold fineDceAzimuthStartTime fineDceAzimuthStopTime "
     "fineDceList[fineDce slantRangeTime frequency]"},
    {RadarProperty::Records, L"SAR_Product_AntennaPatternList", "antennaPattern/antennaPatternList/antennaPattern",
     "swath azimuthTime slantRangeTime elevationAngle elevationPattern incidenceAngle terrainHeight roll"},
    {RadarProperty::Whole, L"SAR_Product_Burst_Rows", "swathTiming/linesPerBurst"},
    {RadarProperty::Whole, L"SAR_Product_Burst_Cols", "swathTiming/samplesPerBurst"},
    {RadarProperty::Records, L"SAR_Product_Bursts", "swathTiming/burstList/burst",
     "azimuthTime azimuthAnxTime sensingTime byteOffset firstValidSample lastValidSample"},
    {RadarProperty::Records, L"SAR_Product_GeolocationGridPoints", "geolocationGrid/geolocationGridPointList/geolocationGridPoint",
     "azimuthTime slantRangeTime line pixel latitude longitude height incidenceAngle elevationAngle"},
    {RadarProperty::Records, L"SAR_Product_CoordinateConversion", "coordinateConversion/coordinateConversionList/coordinateConversion",
     "azimuthTime slantRangeTime sr0 srgrCoefficients gr0 grsrCoefficients"},
    {RadarProperty::Records, L"SAR_Product_SwathMergeList", "swathMerging/swathMergeList/swathMerge", swathBounds},
};

// The parts of a name: a product, and optionally one of its swaths or bands.
struct Request {
    std::string folder, swath, polarisation;
};

// One image of the product. Its files share the name.
struct Image {
    std::string file, swath, polarisation;
    int number = 0;
};

Request parseName(const String& name) {
    constexpr std::string_view prefix = "SENTINEL1_CALIB:UNCALIB:";
    std::string text = name.ToUtf8();
    Request request;
    if (text.starts_with(prefix)) {
        text.erase(0, prefix.size());
        const auto lastPart = [&text] {
            const size_t colon = text.rfind(':');
            if (colon == text.npos || text.find('/', colon) != text.npos) return std::string();
            const std::string part = text.substr(colon + 1);
            text.erase(colon);
            return part;
        };
        std::string part = lastPart();
        if (part == "AMPLITUDE" || part == "COMPLEX") part = lastPart();
        const size_t gap = part.find('_');
        request.swath = part.substr(0, gap);
        if (gap != part.npos) request.polarisation = part.substr(gap + 1);
    }
    text = HostPath(String(text.c_str()));
    while (text.size() > 1 && text.back() == '/') text.pop_back();
    request.folder = EQUAL(FileOf(text).c_str(), "manifest.safe") ? FolderOf(text) : text;
    return request;
}

// Names of annotation files contain all this: s1a-iw1-slc-vv-<start>-<stop>-<orbit>-<data take>-<number>.xml, or <number>-cog.xml
std::vector<Image> imagesOf(const Request& request) {
    std::vector<Image> images;
    for (const std::string& file : FilesIn(request.folder + "/annotation", ".xml")) {
        const DelimitedList parts(String(file.c_str()), L"-.", false);
        if (parts.Count() < 6) continue;
        const auto part = [&](int32_t index) { return String(parts.Item(index)).MakeUpper().ToUtf8(); };
        const int32_t number = parts.Count() - (part(parts.Count() - 2) == "COG" ? 3 : 2);
        images.push_back({WithoutExtension(file), part(1), part(3), parts.Item(number).AsLong()});
    }
    std::stable_sort(images.begin(), images.end(), [](const Image& a, const Image& b) { return a.number < b.number; });
    const std::string swath = !request.swath.empty() || images.empty() ? request.swath : images[0].swath;
    std::set<std::string> seenPolarisations;
    std::erase_if(images, [&](const Image& image) {
        return !EQUAL(image.swath.c_str(), swath.c_str())
               || (!request.polarisation.empty() && !EQUAL(image.polarisation.c_str(), request.polarisation.c_str()))
               || !seenPolarisations.insert(image.polarisation).second;  // wave mode has many images of one swath
    });
    if (images.empty()) throw ComError(RASTER_E_OPEN);
    return images;
}

double secondsOf(const std::string& time) {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0;
    double second = 0;
    if (std::sscanf(time.c_str(), "%d-%d-%dT%d:%d:%lf", &year, &month, &day, &hour, &minute, &second) != 6) return NAN;
    const std::chrono::sys_days date = std::chrono::year(year) / std::max(month, 0) / std::max(day, 0);
    return double(date.time_since_epoch().count()) * 86400 + hour * 3600 + minute * 60 + second;
}

// Older products have the three coefficients one by one, and the noise of a downlink record in a list of its own.
void joinParts(const pugi::xml_node& annotation) {
    const pugi::xml_node general = annotation.child("generalAnnotation");
    for (pugi::xml_node rate : general.child("azimuthFmRateList").children("azimuthFmRate"))
        if (!rate.child("azimuthFmRatePolynomial") && rate.child("c0"))
            rate.append_child("azimuthFmRatePolynomial")
                .text()
                .set((TextAt(rate, "c0") + " " + TextAt(rate, "c1") + " " + TextAt(rate, "c2")).c_str());

    for (pugi::xml_node record : general.child("downlinkInformationList").children("downlinkInformation")) {
        const double time = secondsOf(TextAt(record, "azimuthTime"));
        pugi::xml_node nearestNoise;
        double distance = INFINITY;
        for (const pugi::xml_node& noise : general.child("noiseList").children("noise")) {
            const double apart = std::abs(secondsOf(TextAt(noise, "azimuthTime")) - time);
            if (TextAt(noise, "swath") != TextAt(record, "swath") || !(apart < distance)) continue;
            nearestNoise = noise;
            distance = apart;
        }
        for (const char* name : {"noisePowerCorrectionFactor", "numberOfNoiseLines"})
            if (const pugi::xml_node value = nearestNoise.child(name)) record.append_copy(value);
    }
}

void writeManifest(RadarSupportData& data, const pugi::xml_document& manifest) {
    std::deque<pugi::xml_node> level{manifest};  // the outermost software created the product
    for (bool found = false; !found && !level.empty(); level.pop_front()) {
        for (const pugi::xml_node& child : level.front().children()) {
            if (localName(child.name()) == "software" && std::string_view(child.attribute("name").value()) == "Sentinel-1 IPF" && !found) {
                std::string version = child.attribute("version").value();
                while (version.size() > 1 && version[0] == '0' && version[1] != '.') version.erase(0, 1);
                data.SetText(L"SAR_Product_Version", String(version.c_str()));
                found = true;
            }
            level.push_back(child);
        }
    }
    const pugi::xml_node orbit = manifest.find_node([](const pugi::xml_node& node) { return localName(node.name()) == "orbitReference"; });
    for (const pugi::xml_node& child : orbit.children()) {
        const std::string_view name = localName(child.name()), type = child.attribute("type").value();
        const wchar_t* const end = type == "start" ? L"Start" : L"Stop";
        if (name == "cycleNumber") WriteText(data, L"SAR_Product_CycleNumber", RadarProperty::Whole, child.child_value());
        else if (name == "orbitNumber")
            WriteText(data, std::wstring(L"SAR_Product_OrbitNumber") + end, RadarProperty::Whole, child.child_value());
        else if (name == "relativeOrbitNumber")
            WriteText(data, std::wstring(L"SAR_Product_RelOrbitNumber") + end, RadarProperty::Whole, child.child_value());
    }
}

// Values are looked up by position: each position needs one.
void checkTable(const pugi::xml_node& list, const char* element, const char* positions, std::initializer_list<const char*> values) {
    for (const pugi::xml_node& entry : list.children(element))
        for (const char* name : values)
            if (CountItems(entry.child(positions).child_value()) != CountItems(entry.child(name).child_value()))
                throw ComError(RASTER_E_OPEN);
}

void writeBand(RadarSupportData& data, const std::string& folder, const Image& image, const pugi::xml_node& annotation,
               const std::wstring& band, const std::wstring& key) {
    WriteText(data, L"SAR_Product_Rows:" + band, RadarProperty::Whole,
              TextAt(annotation, "imageAnnotation/imageInformation/numberOfLines"));
    WriteText(data, L"SAR_Product_Cols:" + band, RadarProperty::Whole,
              TextAt(annotation, "imageAnnotation/imageInformation/numberOfSamples"));
    const std::string prefix = folder + "/annotation/calibration/";
    if (const std::string path = prefix + "calibration-" + image.file + ".xml"; ProductFileExists(path)) {
        const auto document = ReadProductXml(path);
        const pugi::xml_node root = document->document_element(), vectors = root.child("calibrationVectorList");
        checkTable(vectors, "calibrationVector", "pixel", {"betaNought", "sigmaNought", "gamma"});
        data.SetText((L"SAR_Calibration_StartTime:" + key).c_str(), String(TextAt(root, "adsHeader/startTime").c_str()));
        data.SetText((L"SAR_Calibration_StopTime:" + key).c_str(), String(TextAt(root, "adsHeader/stopTime").c_str()));
        WriteRecords(data, L"SAR_Calibration_CalibrationVectors:" + key, vectors, "calibrationVector",
                     "azimuthTime line pixel betaNought sigmaNought gamma");
    }
    if (const std::string path = prefix + "noise-" + image.file + ".xml"; ProductFileExists(path)) {
        const auto document = ReadProductXml(path);
        const pugi::xml_node root = document->document_element(), ranges = root.child("noiseRangeVectorList"),
                             lines = root.child("noiseAzimuthVectorList");
        checkTable(root.child("noiseVectorList"), "noiseVector", "pixel", {"noiseLut"});
        checkTable(ranges, "noiseRangeVector", "pixel", {"noiseRangeLut"});
        checkTable(lines, "noiseAzimuthVector", "line", {"noiseAzimuthLut"});
        data.SetText((L"SAR_Noise_StartTime:" + key).c_str(), String(TextAt(root, "adsHeader/startTime").c_str()));
        data.SetText((L"SAR_Noise_StopTime:" + key).c_str(), String(TextAt(root, "adsHeader/stopTime").c_str()));
        WriteRecords(data, L"SAR_Noise_NoiseVectors:" + key, root.child("noiseVectorList"), "noiseVector",
                     "azimuthTime line pixel noiseLut");
        WriteRecords(data, L"SAR_Noise_NoiseRangeVectors:" + key, ranges, "noiseRangeVector", "azimuthTime line pixel noiseRangeLut");
        WriteRecords(data, L"SAR_Noise_NoiseAzimuthVectors:" + key, lines, "noiseAzimuthVector",
                     "swath firstAzimuthLine firstRangeSample lastAzimuthLine lastRangeSample line noiseAzimuthLut");
        if (ranges)
            WriteRecords(data, L"SAR_Product_SwathMergeList:" + key, FindElement(annotation, "swathMerging/swathMergeList"), "swathMerge",
                         swathBounds);
    }
}

std::vector<TiePoint> tiePoints(const pugi::xml_node& annotation) {
    std::vector<TiePoint> points;
    for (const pugi::xml_node& point :
         FindElement(annotation, "geolocationGrid/geolocationGridPointList").children("geolocationGridPoint")) {
        const auto number = [&](const char* name) { return point.child(name).text().as_double(); };
        points.push_back({number("pixel") + 0.5, number("line") + 0.5, number("longitude"), number("latitude"), number("height")});
    }
    return points;
}

}

HRESULT ReadSentinel1Product(const String& name, RadarImage& image) {
    return guarded([&] {
        const Request request = parseName(name);
        const auto data = makeObject<RadarSupportData>();
        const std::vector<Image> images = imagesOf(request);
        std::vector<ImageBand> bands;
        std::vector<TiePoint> points;
        std::string polarisations, type, swath;
        for (const Image& bandImage : images) {
            const auto document = ReadProductXml(request.folder + "/annotation/" + bandImage.file + ".xml");
            const pugi::xml_node annotation = document->document_element();
            if (bands.empty()) {
                type = TextAt(annotation, "adsHeader/productType");
                swath = TextAt(annotation, "adsHeader/swath");
                points = tiePoints(annotation);
                joinParts(annotation);
                WriteProperties(*data, annotation, annotationProperties);
                const std::string mode = TextAt(annotation, "adsHeader/mode");
                if (mode.size() == 2 && mode[0] == 'S' && mode[1] >= '1' && mode[1] <= '6') data->SetText(L"SAR_Product_Mode", L"SM");
                writeManifest(*data, *ReadProductXml(request.folder + "/manifest.safe"));
            }
            const std::wstring band(String(bandImage.polarisation.c_str()));
            const std::wstring key = type == "SLC" ? std::wstring(String((swath + "-" + type + "-").c_str())) + band : band;
            writeBand(*data, request.folder, bandImage, annotation, band, key);
            polarisations += bandImage.polarisation + " ";
            bands.push_back({bandImage.polarisation, request.folder + "/measurement/" + bandImage.file + ".tiff"});
        }
        data->SetText(L"SAR_Product_Polarisations", String(polarisations.c_str()));
        image = {RadarMission::Sentinel1,
                 MakeImageSource(bands, points),
                 String(swath.c_str()),
                 String(type.c_str()),
                 type == "SLC" ? String() : String(L"Amplitude"),
                 data};
    });
}

}
