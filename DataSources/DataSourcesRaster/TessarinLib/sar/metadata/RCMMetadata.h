// The metadata of a product of the RADARSAT Constellation Mission.
#pragma once
#include "sar/metadata/RCMRecords.h"

inline namespace tessarin {

namespace MetadataUtil {

// Spacing, ordering and number format of the image raster. Like the other sections, it reads its
// keys from the one flat property set of the product, so moving a field to another section changes
// the getters but not the data it needs.
class TESSARIN_API RCMRasterAttributes : public RCMNode {
    // Field and key names differ in places: SampledPixelSpacing comes from
    // SAR_Product_RangePixelSpacing. In BitsPerSample, {"dataStream": "Real", "value": 16} gives
    // 16 under "Real", while a record without dataStream is dropped without a note in the status.
    METADATA_NODE(RCMRasterAttributes, IRadarSupportData)
    METADATA(double, SampledLineSpacing, L"SAR_Product_SampledLineSpacing")
    METADATA(double, SampledLineSpacingTime, L"SAR_Product_SampledLineSpacingTime")
    METADATA(double, SampledPixelSpacing, L"SAR_Product_RangePixelSpacing")
    METADATA(double, SampledPixelSpacingTime, L"SAR_Product_SampledPixelSpacingTime")
    METADATA(std::string, DataType, L"SAR_Product_DataType")
    METADATA(std::string, LineTimeOrdering, L"SAR_Product_LineTimeOrdering")
    METADATA(std::string, PixelTimeOrdering, L"SAR_Product_PixelTimeOrdering")
    METADATA(std::string, SampleType, L"SAR_Product_SampleType")
    METADATA_MEMBER(ByText<int>, BitsPerSample, readTable<ByText<int>>(L"SAR_Product_BitsPerSample", L"dataStream"))
};

// Where, when and with what software the product was made. ProcessingTime is kept as text and is
// not parsed here.
class TESSARIN_API RCMGeneralProcessingInformation : public RCMNode {
    // An absent Optional property leaves no entry in the status, whereas the absence of the others
    // is noted there. PolarizationsInProduct uses the key spelled with an s,
    // RCMRadarParameters::Polarizations the one with a z. Property keys must match exactly, so
    // these are two separate values and the spellings must stay as they are.
    METADATA_NODE(RCMGeneralProcessingInformation, IRadarSupportData)
    METADATA(std::string, ProcessingFacility, L"SAR_Product_ProcessingFacility")
    METADATA(std::string, ProcessingMode, L"SAR_Product_ProcessingMode", Optional)
    METADATA(std::string, ProcessingPriority, L"SAR_Product_ProcessingPriority", Optional)
    METADATA(std::string, ProcessingTime, L"SAR_Product_ProcessingTime")
    METADATA(std::string, ProductType, L"SAR_Product_ProductType")
    METADATA(std::string, SoftwareVersion, L"SAR_Product_SoftwareVersion")
    METADATA(std::vector<std::string>, PolarizationsInProduct, L"SAR_Product_Polarisations")
};

// Corrections, looks, bandwidths and windows of the processing. Its tables of numbers go through
// readEveryValue instead of readTable, so a gap in a record shows as an entry and in the status,
// not as a row that is silently gone.
class TESSARIN_API RCMSarProcessingInformation : public RCMNode {
    // Not a plain METADATA field, since the property may hold a number instead of text: 0.5 and
    // "0.5" both give 0.5.
    double readInterval();
    // Also reads records that lack a member, and notes that in the status. A missing key is empty, a missing value NaN or 0.
    template <class Value> ByText<Value> readEveryValue(const wchar_t* key, const wchar_t* member = L"beam") {
        // One entry per distinct name, so the table can be smaller than the list of records.
        ByText<Value> values;
        readEach<RCMRecord>(key, Required, [&](auto record) {
            std::string name;
            // The start value survives a failed read. An int has no NaN, so a missing count is 0,
            // and only the status tells it from a real 0.
            Value value = std::is_same_v<Value, double> ? Value(SARSysCnst::DOUBLE_NAN) : Value();
            int16_t found = 0;
            // A failed name is noted under key and member, such as
            // SAR_Product_AzimuthLookBandwidth:beam, a failed value under the key alone. The
            // number is 0 for an absent member and 1 for one that cannot be parsed, because
            // `found` is -1 then.
            if (!record->read(member, name, found)) set_status(key, member, false, found ? 1 : 0);
            // For an int table, {"beam": "a", "value": "x"} sets the status to false and 1, and
            // still stores 0 under "a".
            if (!record->read(L"value", value, found)) set_status(key, false, found ? 1 : 0);
            // The last record of a name wins, even if its value failed: 5 followed by a record
            // without a value ends as NaN. Records without a name share the empty key, so they
            // replace each other too.
            values[name] = value;
        });
        return values;
    }

    // Some keys have other names than their fields: NoiseSubtractionPerformed comes from
    // ThermalNoiseCorrectionPerformed, and ZeroDopplerTimeFirstLine from FirstLineUtcTime.
    // AzimuthWindow holds one window per beam, the last one given for it. RangeWindow is a single
    // node, which reads its own keys from the same properties.
    METADATA_NODE(RCMSarProcessingInformation, IRadarSupportData)
    METADATA(bool, AtmosphericCorrection, L"SAR_Product_AtmosphericCorrection")
    METADATA(bool, BistaticCorrectionApplied, L"SAR_Product_BistaticCorrectionApplied")
    METADATA(bool, ElevationPatternCorrection, L"SAR_Product_ElevationPatternCorrection")
    METADATA(bool, EstimatedRollAngleUsed, L"SAR_Product_EstimatedRollAngleUsed")
    METADATA(bool, InterPolarizationCorrection, L"SAR_Product_InterPolarizationCorrection", Optional)
    METADATA(bool, NoiseSubtractionPerformed, L"SAR_Product_ThermalNoiseCorrectionPerformed", Optional)
    METADATA(bool, PerBeamNumberOfRangeLooksUsed, L"SAR_Product_PerBeamNumberOfRangeLooksUsed", Optional)
    METADATA(bool, PerPolarizationScaling, L"SAR_Product_PerPolarizationScaling")
    METADATA(bool, PulseDependentGainCorrection, L"SAR_Product_PulseDependentGainCorrection")
    METADATA(bool, RadiometricSmoothingPerformed, L"SAR_Product_RadiometricSmoothingPerformed", Optional)
    METADATA(bool, RangeSpreadingLossCorrection, L"SAR_Product_RangeSpreadingLossCorrection")
    METADATA(bool, RawDataCorrection, L"SAR_Product_RawDataCorrection")
    METADATA(bool, ReceiverSettableGainCorrection, L"SAR_Product_ReceiverSettableGainCorrection")
    METADATA(bool, SpotlightRadiometricCorrection, L"SAR_Product_SpotlightRadiometricCorrection", Optional)
    METADATA(double, AtmosphericPropagationDelay, L"SAR_Product_AtmosphericPropagationDelay")
    METADATA_MEMBER(double, AzimuthTimeInterval, readInterval())
    METADATA(double, EstimatedRollAngle, L"SAR_Product_EstimatedRollAngle", Optional)
    METADATA(double, EstimatedTecValue, L"SAR_Product_EstimatedTecValue", Optional)
    METADATA(double, RangeLookBandwidth, L"SAR_Product_RangeLookBandwidth")
    METADATA(double, RxCorrAmplitude11, L"SAR_Product_RxCorrAmplitude11", Optional)
    METADATA(double, RxCorrAmplitude12, L"SAR_Product_RxCorrAmplitude12", Optional)
    METADATA(double, RxCorrAmplitude21, L"SAR_Product_RxCorrAmplitude21", Optional)
    METADATA(double, RxCorrAmplitude22, L"SAR_Product_RxCorrAmplitude22", Optional)
    METADATA(double, RxCorrPhase11, L"SAR_Product_RxCorrPhase11", Optional)
    METADATA(double, RxCorrPhase12, L"SAR_Product_RxCorrPhase12", Optional)
    METADATA(double, RxCorrPhase21, L"SAR_Product_RxCorrPhase21", Optional)
    METADATA(double, RxCorrPhase22, L"SAR_Product_RxCorrPhase22", Optional)
    METADATA(double, SatelliteHeight, L"SAR_Product_SatelliteHeight")
    METADATA(double, ScalarLookWeights, L"SAR_Product_ScalarLookWeights")
    METADATA(double, TotalProcessedRangeBandwidth, L"SAR_Product_TotalProcessedRangeBandwidth")
    METADATA(double, TxRxCorrCentreElevAngle, L"SAR_Product_TxRxCorrCentreElevAngle", Optional)
    METADATA(double, TxCorrAmplitude11, L"SAR_Product_TxCorrAmplitude11", Optional)
    METADATA(double, TxCorrAmplitude12, L"SAR_Product_TxCorrAmplitude12", Optional)
    METADATA(double, TxCorrAmplitude21, L"SAR_Product_TxCorrAmplitude21", Optional)
    METADATA(double, TxCorrAmplitude22, L"SAR_Product_TxCorrAmplitude22", Optional)
    METADATA(double, TxCorrPhase11, L"SAR_Product_TxCorrPhase11", Optional)
    METADATA(double, TxCorrPhase12, L"SAR_Product_TxCorrPhase12", Optional)
    METADATA(double, TxCorrPhase21, L"SAR_Product_TxCorrPhase21", Optional)
    METADATA(double, TxCorrPhase22, L"SAR_Product_TxCorrPhase22", Optional)
    METADATA(int, NumberOfAzimuthLooks, L"SAR_Product_NumberOfAzimuthLooks")
    METADATA(int, NumberOfRangeLooks, L"SAR_Product_NumberOfRangeLooks")
    METADATA(std::string, DopplerSource, L"SAR_Product_DopplerSource")
    METADATA(std::string, LutApplied, L"SAR_Product_LutApplied")
    METADATA(std::string, RangeReferenceFunctionSource, L"SAR_Product_RangeReferenceFunctionSource")
    METADATA(std::string, TecMapFileUsed, L"SAR_Product_TecMapFileUsed", Optional)
    METADATA(std::string, ZeroDopplerTimeFirstLine, L"SAR_Product_FirstLineUtcTime")
    METADATA(std::string, ZeroDopplerTimeLastLine, L"SAR_Product_LastLineUtcTime")
    METADATA_MEMBER(ByText<double>, AzimuthLookBandwidth, readEveryValue<double>(L"SAR_Product_AzimuthLookBandwidth"))
    METADATA_MEMBER(ByText<double>, PerBeamRangeLookBandwidths, readEveryValue<double>(L"SAR_Product_PerBeamRangeLookBandwidths"))
    METADATA_MEMBER(ByText<double>, TotalProcessedAzimuthBandwidth,
                    readEveryValue<double>(L"SAR_Product_TotalProcessedAzimuthBandwidth"))
    METADATA_MEMBER(ByText<double>, PerBeamTotalProcessedRangeBandwidths,
                    readEveryValue<double>(L"SAR_Product_PerBeamTotalProcessedRangeBandwidths"))
    METADATA_MEMBER(ByText<int>, NumberOfLinesProcessed, readEveryValue<int>(L"SAR_Product_NumberOfLinesProcessed", L"pole"))
    METADATA_MEMBER(ByText<int>, PerBeamNumberOfRangeLooks, readEveryValue<int>(L"SAR_Product_PerBeamNumberOfRangeLooks"))
    METADATA_MEMBER(Owned<ByText<const RCMWindow*>>, AzimuthWindow,
                    readByName<RCMWindow>(L"SAR_Product_AzimuthWindow", &RCMWindow::GetBeam))
    METADATA_MEMBER(Owned<const RCMWindow*>, RangeWindow, readPart<RCMWindow>())
};

// Joins the general and the SAR processing sections with the records used to form the image:
// chirps, ground range conversions and parameter files.
class TESSARIN_API RCMImageGenerationParameters : public RCMNode {
    // A later chirp of the same polarisation and pulse replaces the earlier one. The sign of the
    // pulse is part of the key, so pulse -2 of HH is filed under "HH:-2".
    Owned<ByText<const RCMChirp*>> readChirps();

    // The conversions are a vector, so no record replaces another. The chirps are sorted by the
    // text of their key, not by number: "HH:10" comes before "HH:2". The getter of
    // HyperFitPhaseErrorCorrection returns null for a product without one.
    METADATA_NODE(RCMImageGenerationParameters, IRadarSupportData)
    METADATA_MEMBER(Owned<const RCMGeneralProcessingInformation*>, GeneralProcessingInformation,
                    readPart<RCMGeneralProcessingInformation>())
    METADATA_MEMBER(Owned<const RCMSarProcessingInformation*>, SarProcessingInformation, readPart<RCMSarProcessingInformation>())
    METADATA(Owned<const RCMHyperFitPhaseErrorCorr*>, HyperFitPhaseErrorCorrection, L"SAR_Product_HyperFitPhaseErrorCorr", Optional)
    METADATA(std::string, DopplerAnomalyFileName, L"SAR_Product_DopplerAnomalyFileName", Optional)
    METADATA(Owned<std::vector<const RCMSlantRangeToGroundRange*>>, SlantRangeToGroundRange, L"SAR_Product_CoordinateConversion")
    METADATA_MEMBER(Owned<ByText<const RCMChirp*>>, Chirp, readChirps())  // by polarisation and pulse: "HH:250030"
    METADATA_MEMBER(std::vector<std::string>, DynamicProcessingParameterFile,
                    readTexts(L"SAR_Product_DynamicProcessingParameterFile", L"file", Required))
};

// Files that accompany the image, with its raster and geographic sections. The getters of type
// Files return pointers, because the optional may be empty; callers must test them before use.
class TESSARIN_API RCMImageReferenceAttributes : public RCMNode {
    using Files = std::optional<ByText<std::string>>;
    // Null if no record has polarisation, calibration type and value together. A map that is
    // returned therefore has at least one entry.
    Files readLookupTableFiles();
    // Null only if the list yields no record at all. Records that lack a member still give a map,
    // which may be empty, so callers must expect both cases.
    Files readNoiseLevelFiles();

    METADATA_NODE(RCMImageReferenceAttributes, IRadarSupportData)
    METADATA(std::string, CompactPoleGainImbalanceFileName, L"SAR_Product_CompactPoleGainImbalanceFileName", Optional)
    METADATA(std::string, IncidenceAngleFileName, L"SAR_Product_IncidenceAngleFileName", Optional)
    METADATA(std::string, OutputMediaInterleaving, L"SAR_Product_OutputMediaInterleaving")
    METADATA(std::string, ProductFormat, L"SAR_Product_ProductFormat")
    METADATA_MEMBER(Owned<const RCMRasterAttributes*>, RasterAttributes, readPart<RCMRasterAttributes>())
    METADATA_MEMBER(Owned<const RCMGeographicInformation*>, GeographicInformation, readPart<RCMGeographicInformation>())
    METADATA_MEMBER(Files, LookupTableFileName, readLookupTableFiles())  // by polarisation and calibration: "HH:Beta Nought"
    METADATA_MEMBER(Files, NoiseLevelFileName, readNoiseLevelFiles())    // by polarisation
};

// Read from one JSON object instead of the properties of the product, so the member names carry no
// prefix and are case-insensitive. The object may be null: RCMMetadata::readIncidenceAngles passes
// null for a product without angles, and the fields are then noted as absent.
class TESSARIN_API RCMIncidenceAngles : public RCMNode {
    using Angles = std::vector<std::pair<double, std::string>>;
    // Gives one pair for each record, in their order; {"units": "deg"} becomes NaN with "deg".
    // Dropping such a record would shift the angles after it.
    Angles readAngles();

    // NumberOfValues comes from its own member and is not compared with the size of Angles, so use
    // the size to bound a loop. StepSize is signed and may be -1.
    METADATA_NODE(RCMIncidenceAngles, IJSONObjectEx)
    METADATA(int, NumberOfValues, L"numberOfValues")
    METADATA(int, PixelFirstAnglesValue, L"pixelFirstAnglesValue")
    METADATA(int, StepSize, L"stepSize")
    METADATA_MEMBER(Angles, Angles, readAngles())  // with their units
};

// NumberOfEntries is a separate property, not the length of ImageAttributes, and nothing here
// checks that they agree.
class TESSARIN_API RCMSceneAttributes : public RCMNode {
    METADATA_NODE(RCMSceneAttributes, IRadarSupportData)
    METADATA(int, NumberOfEntries, L"SAR_Product_NumberOfEntries")
    METADATA(Owned<std::vector<const RCMImageAttribute*>>, ImageAttributes, L"SAR_Product_ImageAttributes")
};

// Classification is the one Required field, so the absence of the others is not reported.
// DeclassificationDate comes from the key SAR_Product_Declassification and stays text.
class TESSARIN_API RCMSecurityAttributes : public RCMNode {
    METADATA_NODE(RCMSecurityAttributes, IRadarSupportData)
    METADATA(std::string, Classification, L"SAR_Product_Classification")
    METADATA(std::string, DeclassificationDate, L"SAR_Product_Declassification", Optional)
    METADATA(bool, SpecialHandlingRequired, L"SAR_Product_SpecialHandlingRequired", Optional)
    METADATA(std::string, SpecialHandlingInstructions, L"SAR_Product_SpecialHandlingInstructions", Optional)
};

// Source and direction of the orbit, with its state vectors. These are held in a vector, not by
// key, so two with the same time do not replace each other.
class TESSARIN_API RCMOrbitInformation : public RCMNode {
    METADATA_NODE(RCMOrbitInformation, IRadarSupportData)
    METADATA(bool, WithinOrbitTube, L"SAR_Product_WithinOrbitTube")
    METADATA(std::string, OrbitDataFileName, L"SAR_Product_OrbitDataFileName")
    METADATA(std::string, OrbitDataSource, L"SAR_Product_OrbitDataSource")
    METADATA(std::string, PassDirection, L"SAR_Product_PassDirection")
    METADATA(Owned<std::vector<const RCMStateVector*>>, StateVectors, L"SAR_Product_OrbitStateVectors")
};

// Counterpart of RCMOrbitInformation for the attitude. The records of AttitudeAngles come from the
// key SAR_Product_Attitudes, whose name differs from the field.
class TESSARIN_API RCMAttitudeInformation : public RCMNode {
    METADATA_NODE(RCMAttitudeInformation, IRadarSupportData)
    METADATA(bool, AttitudeOffsetsApplied, L"SAR_Product_AttitudeOffsetsApplied")
    METADATA(std::string, AttitudeDataSource, L"SAR_Product_AttitudeDataSource")
    METADATA(Owned<std::vector<const RCMAttitudeAngles*>>, AttitudeAngles, L"SAR_Product_Attitudes")
};

// Groups two sections and reads no property of its own. What they lack is noted in their own
// status, so a check of the whole tree has to visit each node.
class TESSARIN_API RCMOrbitAndAttitude : public RCMNode {
    METADATA_NODE(RCMOrbitAndAttitude, IRadarSupportData)
    METADATA_MEMBER(Owned<const RCMAttitudeInformation*>, AttitudeInformation, readPart<RCMAttitudeInformation>())
    METADATA_MEMBER(Owned<const RCMOrbitInformation*>, OrbitInformation, readPart<RCMOrbitInformation>())
};

// Settings of the radar, mostly by beam. The numeric tables go through readTable: a record without
// one of its keys or a readable value is left out, with no note in the status, and the last value
// of a repeated key stays.
class TESSARIN_API RCMRadarParameters : public RCMNode {
    // By beam, polarisation and burst. Polarisation and burst are empty unless both are given.
    using PulseFrequencies = Owned<std::map<std::pair<std::string, std::pair<std::string, std::string>>, const RCMPrfInformation*>>;
    // A record needs at least a beam. One with a polarisation but no burst is filed under the beam
    // alone, where it replaces another such record. Empty strings sort first, so the entry of a
    // beam alone precedes those with polarisation and burst.
    PulseFrequencies readPulseFrequencies();

    // BY_BEAM and BY_BEAM_AND_POLE form the property key from the field name: Rank reads
    // SAR_Product_Rank. Renaming such a field therefore changes which property is read, whereas
    // METADATA fields have their key written out. A number that cannot be parsed is 0 and is told
    // apart by the status: "four" for RawBitsPerSample gives 0, with false and 1.
    METADATA_NODE(RCMRadarParameters, IRadarSupportData)
    METADATA(bool, SteppedReceiveMode, L"SAR_Product_SteppedReceiveMode")
    METADATA(double, BurstDelay, L"SAR_Product_BurstDelay", Optional)
    METADATA(double, RadarCenterFrequency, L"SAR_Product_RadarFrequency")
    METADATA(double, StepSizeInAntennaPointing, L"SAR_Product_StepSizeInAntennaPointing", Optional)
    METADATA(int, NumPRIsPerPointingStep, L"SAR_Product_NumPRIsPerPointingStep", Optional)
    METADATA(int, TotalNumberOfPointingSteps, L"SAR_Product_TotalNumberOfPointingSteps", Optional)
    METADATA(int, RawBitsPerSample, L"SAR_Product_RawBitsPerSample")
    METADATA(std::string, AcquisitionType, L"SAR_Product_AcquisitionType")
    METADATA(std::string, AntennaPointing, L"SAR_Product_AntennaPointing")
    METADATA(std::string, SatOrientationRefFrame, L"SAR_Product_SatOrientationRefFrame")
    METADATA(std::string, ZeroDopplerSteeringFlag, L"SAR_Product_ZeroDopplerSteeringFlag")
    METADATA(std::vector<std::string>, Beams, L"SAR_Product_Beams")
    METADATA(std::vector<int>, Pulses, L"SAR_Product_Pulses")
    METADATA(std::vector<std::string>, Polarizations, L"SAR_Product_Polarizations")

#define BY_BEAM(Type, Name) METADATA_MEMBER(ByText<Type>, Name, readTable<ByText<Type>>(L"SAR_Product_" #Name, L"beam"))
#define BY_BEAM_AND_POLE(Type, Name) \
    METADATA_MEMBER(ByBeamAndPole<Type>, Name, readTable<ByBeamAndPole<Type>>(L"SAR_Product_" #Name, L"beam", L"pole"))
    BY_BEAM(double, AdcSamplingRate)
    BY_BEAM(double, PulseBandwidth)
    BY_BEAM(double, PulseLength)
    BY_BEAM(int, SamplesPerEchoLine)
    BY_BEAM_AND_POLE(double, SettableGain)
    BY_BEAM_AND_POLE(double, SamplingWindowStartTimeFirstRawLine)
    BY_BEAM_AND_POLE(double, SamplingWindowStartTimeLastRawLine)
    BY_BEAM_AND_POLE(int, NumberOfSwstChanges)
    METADATA_MEMBER(PulseFrequencies, PrfInformation, readPulseFrequencies())
    BY_BEAM(int, PulsesReceivedPerDwell)
    BY_BEAM(int, NumberOfPulseIntervalsPerDwell)
    BY_BEAM(int, Rank)
#undef BY_BEAM
#undef BY_BEAM_AND_POLE
};

// Gaps and missing lines of the raw data, and its statistics. The counts of missing lines are by
// polarisation alone, the analyses by beam and polarisation.
class TESSARIN_API RCMRawDataAttributes : public RCMNode {
    using Analyses = Owned<ByBeamAndPole<const RCMRawDataAnalysis*>>;
    // Leaves out a record without beam or polarisation, as it has no complete key. For a repeated
    // pair the later node replaces the earlier one, which is deleted.
    Analyses readAnalyses();

    METADATA_NODE(RCMRawDataAttributes, IRadarSupportData)
    METADATA(int, NumberOfInputDataGaps, L"SAR_Product_NumberOfInputDataGaps")
    METADATA(int, GapSize, L"SAR_Product_GapSize")
    METADATA_MEMBER(ByText<int>, NumberOfMissingLines, readTable<ByText<int>>(L"SAR_Product_NumberOfMissingLines", L"pole"))
    METADATA_MEMBER(Analyses, RawDataAnalysis, readAnalyses())
};

// Origin of the data: beam mode, satellite and raw data, with the orbit, radar and raw data
// sections below it. Of the plain fields, BeamModeDefinitionId is the one whose absence is
// reported.
class TESSARIN_API RCMSourceAttributes : public RCMNode {
    // The definition ID needs 64 bits, as a value such as 4294967295 does not fit an int.
    // RawDataStartTime is the unparsed text of SAR_Product_StartTime.
    METADATA_NODE(RCMSourceAttributes, IRadarSupportData)
    METADATA(int64_t, BeamModeDefinitionId, L"SAR_Product_BeamModeDefinitionID")
    METADATA(int, BeamModeVersion, L"SAR_Product_BeamModeVersion", Optional)
    METADATA(std::string, BeamMode, L"SAR_Product_BeamMode", Optional)
    METADATA(std::string, BeamModeMnemonic, L"SAR_Product_BeamModeMnemonic", Optional)
    METADATA(std::string, DownlinkSegmentId, L"SAR_Product_DownlinkSegmentID", Optional)
    METADATA(std::string, InputDatasetFacilityId, L"SAR_Product_FacilityID", Optional)
    METADATA(std::string, PolarizationDataMode, L"SAR_Product_PolarizationDataMode", Optional)
    METADATA(std::string, RawDataStartTime, L"SAR_Product_StartTime", Optional)
    METADATA(std::string, MissionID, L"SAR_Product_MissionId", Optional)
    METADATA(std::string, Sensor, L"SAR_Product_Sensor", Optional)
    METADATA_MEMBER(Owned<const RCMOrbitAndAttitude*>, OrbitAndAttitude, readPart<RCMOrbitAndAttitude>())
    METADATA_MEMBER(Owned<const RCMRadarParameters*>, RadarParameters, readPart<RCMRadarParameters>())
    METADATA_MEMBER(Owned<const RCMRawDataAttributes*>, RawDataAttributes, readPart<RCMRawDataAttributes>())
};

// Root of the tree, from which each section is reached by its getter. RCMFields wraps MetadataRoot
// here instead of MetadataNode, which gives the root the same list helpers as the sections. Its
// status covers its own fields, not those of the sections.
class TESSARIN_API RCMMetadata : public RCMFields<MetadataRoot<RCMMetadata, FromText>> {
    using BurstMaps = std::optional<Owned<ByText<const RCMGRDBurstMap*>>>;
    // Keeps the first map of a polarisation, whereas the Doppler fields keep the last. The getter
    // returns null for a product without burst maps.
    BurstMaps readBurstMaps();
    // Gives a node even for a product without angles, so test its status or its list, not the
    // pointer. A tree without a source returns null.
    Owned<const RCMIncidenceAngles*> readIncidenceAngles();

    // "RCM" is the sensor name that the root returns, with or without a source. MLCBurstMap uses
    // the node type of the GRD burst maps, but is one object and not a table by polarisation.
    METADATA_ROOT(RCMMetadata, "RCM")
    METADATA(std::string, DocumentID, L"SAR_Product_DocumentID")
    METADATA(std::string, ProductID, L"SAR_Product_ProductID")
    METADATA(std::string, ProductAnnotation, L"SAR_Product_ProductAnnotation", Optional)
    METADATA_MEMBER(std::vector<std::string>, ProductApplication,
                    readTexts(L"SAR_Product_ProductApplication", L"productApplication", Optional))
    // By polarisation, like the burst maps.
    METADATA_MEMBER(Owned<ByText<const RCMDopplerCentroid*>>, DopplerCentroid,
                    readByName<RCMDopplerCentroid>(L"SAR_Product_DopplerCentroid", &RCMDopplerCentroid::GetPole))
    METADATA_MEMBER(Owned<ByText<const RCMDopplerRate*>>, DopplerRate,
                    readByName<RCMDopplerRate>(L"SAR_Product_DopplerRate", &RCMDopplerRate::GetPole))
    METADATA_MEMBER(BurstMaps, GRDBurstMap, readBurstMaps())
    METADATA(Owned<const RCMGRDBurstMap*>, MLCBurstMap, L"SAR_Product_MLCBurstMap", Optional)
    METADATA_MEMBER(Owned<const RCMImageGenerationParameters*>, ImageGenerationParameters, readPart<RCMImageGenerationParameters>())
    METADATA_MEMBER(Owned<const RCMImageReferenceAttributes*>, ImageReferenceAttributes, readPart<RCMImageReferenceAttributes>())
    METADATA_MEMBER(Owned<const RCMSceneAttributes*>, SceneAttributes, readPart<RCMSceneAttributes>())
    METADATA_MEMBER(Owned<const RCMSecurityAttributes*>, SecurityAttributes, readPart<RCMSecurityAttributes>())
    METADATA_MEMBER(Owned<const RCMSourceAttributes*>, SourceAttributes, readPart<RCMSourceAttributes>())
    METADATA_MEMBER(Owned<const RCMIncidenceAngles*>, IncidenceAngles, readIncidenceAngles())
};

}

}
