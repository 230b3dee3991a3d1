// The platform and the instrument of a Sentinel-1 product over time: orbit, attitude, noise, pulses and terrain heights.
#pragma once
#include "sar/metadata/S1DownlinkInformation.h"
#include "sar/metadata/S1ImageAnnotation.h"
#include "sar/metadata/StateVector.h"

inline namespace tessarin {

namespace MetadataUtil {

// An entry without any values still becomes an object. For {} the missing yaw shows up in the
// status, so look there before using an angle.
class TESSARIN_API S1Attitude : public MetadataNode<FromText> {
    // The text given here is put before a field's key in the status, so a missing yaw is listed as
    // "SAR_Product_Attitudes:yaw". Code that looks up status entries depends on it.
    METADATA_NODE(S1Attitude, IJSONObjectEx, L"SAR_Product_Attitudes")
    METADATA(double, Pitch, L"pitch")
    METADATA(double, Q0, L"q0")
    METADATA(double, Q1, L"q1")
    METADATA(double, Q2, L"q2")
    METADATA(double, Q3, L"q3")
    METADATA(double, Roll, L"roll")
    METADATA(double, WX, L"wx")
    METADATA(double, WY, L"wy")
    METADATA(double, WZ, L"wz")
    METADATA(double, Yaw, L"yaw")
    METADATA(std::string, Frame, L"frame")
    METADATA(std::string, Time, L"time")
};

// T0 goes through readOrZero, so 0 can mean either a real zero or a record without "t0". The
// status tells the two apart.
class TESSARIN_API S1AzimuthFmRate : public MetadataNode<FromText> {
    METADATA_NODE(S1AzimuthFmRate, IJSONObjectEx, L"GeneralAnnotation")
    METADATA_MEMBER(double, T0, readOrZero(L"t0"))
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::vector<double>, AzimuthFmRatePolynomial, L"azimuthFmRatePolynomial")
};

// Its keys are looked up in a downlink record, because S1GeneralAnnotation builds the noise list
// from the downlink array. A downlink record without noise values therefore still gives an
// S1Noise, with the gaps listed in its status.
class TESSARIN_API S1Noise : public MetadataNode<FromText> {
    METADATA_NODE(S1Noise, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(double, NoisePowerCorrectionFactor, L"noisePowerCorrectionFactor")
    METADATA(int, NumberOfNoiseLines, L"numberOfNoiseLines")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, Swath, L"swath")
};

// Unlike the other types here it builds on StateVectorNode. Its time may be a text or a number of
// days, key case does not matter, and a missing coordinate is NaN without an entry in the status.
class TESSARIN_API S1Orbit : public StateVectorNode {
public:
    S1Orbit() = default;
    // A constructor cannot return the HRESULT of Init, so it is dropped here. Callers who need it
    // should default-construct the orbit and call Init themselves.
    explicit S1Orbit(IJSONObjectEx* object) { Init(object); }
    // The object has to stay alive only during the call: the tests release the JSON at the end of
    // the statement and read the values afterwards.
    HRESULT Init(IJSONObjectEx* object);
    std::string GetFrame() const { return {}; }  // not stored
};

class TESSARIN_API S1Support : public MetadataNode<FromText> {
    METADATA_NODE(S1Support, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(double, IBiasLowerBound, L"iBiasLowerBound")
    METADATA(double, IBiasUpperBound, L"iBiasUpperBound")
    METADATA(double, IBiasUsedForCorrection, L"iBiasUsedForCorrection")
    METADATA(double, IqGainImbalanceUsedForCorrection, L"iqGainImbalanceUsedForCorrection")
    METADATA(double, IqGainLowerBound, L"iqGainLowerBound")
    METADATA(double, IqGainUpperBound, L"iqGainUpperBound")
    METADATA(double, IqQuadratureDepartureLowerBound, L"iqQuadratureDepartureLowerBound")
    METADATA(double, IqQuadratureDepartureUpperBound, L"iqQuadratureDepartureUpperBound")
    METADATA(double, IqQuadratureDepartureUsedForCorrection, L"iqQuadratureDepartureUsedForCorrection")
    METADATA(double, QBiasLowerBound, L"qBiasLowerBound")
    METADATA(double, QBiasUpperBound, L"qBiasUpperBound")
    METADATA(double, QBiasUsedForCorrection, L"qBiasUsedForCorrection")
};

// Support is optional. By the same rule as the optional parts of S1SwathProcParams, a record
// without it has a null pointer and no status entry, so test the pointer before use.
class TESSARIN_API S1RawDataAnalysis : public MetadataNode<FromText> {
    METADATA_NODE(S1RawDataAnalysis, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(double, IBias, L"iBias")
    METADATA(double, QBias, L"qBias")
    METADATA(double, IqQuadratureDeparture, L"iqQuadratureDeparture")
    METADATA(double, IqGainImbalance, L"iqGainImbalance")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(Owned<const S1Support*>, Support, L"support", Optional)
};

// The two coefficient lists are read independently of each other, so their lengths can differ.
// Compare the sizes before walking through both with one index.
class TESSARIN_API S1ReferenceReplica : public MetadataNode<FromText> {
    METADATA_NODE(S1ReferenceReplica, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, ChirpSource, L"chirpSource")
    METADATA(std::string, PgSource, L"pgSource")
    METADATA(double, TimeDelay, L"timeDelay")
    METADATA(std::vector<double>, AmplitudeCoefficients, L"amplitudeCoefficients")
    METADATA(std::vector<double>, PhaseCoefficients, L"phaseCoefficients")
};

// A flag reads as false when its text is "1", so false alone does not prove that the product says
// false.
class TESSARIN_API S1Replica : public MetadataNode<FromText> {
    METADATA_NODE(S1Replica, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(bool, ReconstructedReplicaValidFlag, L"reconstructedReplicaValidFlag")
    METADATA(bool, RelativePgProductValidFlag, L"relativePgProductValidFlag")
    METADATA(bool, AbsolutePgProductValidFlag, L"absolutePgProductValidFlag")
    METADATA(double, CrossCorrelationBandwidth, L"crossCorrelationBandwidth")
    METADATA(double, CrossCorrelationPslr, L"crossCorrelationPslr")
    METADATA(double, CrossCorrelationIslr, L"crossCorrelationIslr")
    METADATA(double, CrossCorrelationPeakLocation, L"crossCorrelationPeakLocation")
    METADATA(double, InternalTimeDelay, L"internalTimeDelay")
    METADATA(double, PgProductAmplitude, L"pgProductAmplitude")
    METADATA(double, PgProductPhase, L"pgProductPhase")
    METADATA(double, ModelPgProductAmplitude, L"modelPgProductAmplitude")
    METADATA(double, ModelPgProductPhase, L"modelPgProductPhase")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
};

// Empty records in "replicaList" are kept: [{...}, {}] gives two replicas, so positions in the
// list match those in the product.
class TESSARIN_API S1ReplicaInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1ReplicaInformation, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(std::string, Swath, L"swath")
    METADATA(Owned<const S1ReferenceReplica*>, S1ReferenceReplica, L"referenceReplica", Optional)
    METADATA(Owned<std::vector<const S1Replica*>>, ReplicaList, L"replicaList", Optional)
};

class TESSARIN_API S1TerrainHeight : public MetadataNode<FromText> {
    // Status entries of a terrain height begin with "AntennaPattern", not with "GeneralAnnotation"
    // as for most of its neighbours; a missing height is "AntennaPattern:value".
    METADATA_NODE(S1TerrainHeight, IJSONObjectEx, L"AntennaPattern")
    METADATA(double, Value, L"value")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
};

// Downlink information and noise are two views of one array, so entry i of both lists comes from
// the same record. One record with swath "IW1" and no noise fields gives a noise entry with that
// swath and three missing fields.
class TESSARIN_API S1GeneralAnnotation : public MetadataNode<FromText> {
    // Without a prefix the status uses the full property names. Gaps in ProductInfo or in a list
    // entry are recorded in the status of that object, not here.
    METADATA_NODE(S1GeneralAnnotation, IRadarSupportData)
    METADATA_MEMBER(Owned<const S1ProductInformation*>, ProductInfo, readPart<S1ProductInformation>())
    METADATA(Owned<std::vector<const S1Attitude*>>, AttitudeList, L"SAR_Product_Attitudes")
    METADATA(Owned<std::vector<const S1AzimuthFmRate*>>, AzimuthFmRates, L"SAR_Product_AzimuthFmRates")
    METADATA(Owned<std::vector<const S1DownlinkInformation*>>, DownlinkInformation, L"SAR_Product_DownlinkInformationList")
    // In products, each downlink record contains the noise record nearest to it.
    METADATA(Owned<std::vector<const S1Noise*>>, NoiseList, L"SAR_Product_DownlinkInformationList")
    METADATA(Owned<std::vector<const S1Orbit*>>, OrbitList, L"SAR_Product_OrbitStateVectors")
    METADATA(Owned<std::vector<const S1RawDataAnalysis*>>, RawDataAnalysisList, L"SAR_Product_RawDataAnalysisList")
    METADATA(Owned<std::vector<const S1ReplicaInformation*>>, ReplicaInformationList, L"SAR_Product_ReplicaInformationList")
    METADATA(Owned<std::vector<const S1TerrainHeight*>>, TerrainHeights, L"SAR_Product_TerrainHeights")
};

}

}
