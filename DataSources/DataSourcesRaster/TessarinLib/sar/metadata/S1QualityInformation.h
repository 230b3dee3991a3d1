// The quality reports of a Sentinel-1 product.
#pragma once
#include "sar/metadata/MetadataFields.h"

// Lays out the quality part of a Sentinel-1 product as a tree of typed nodes. S1QualityInformation
// sits at the top and reads from the product's support data; its list holds S1QualityData entries,
// which read from JSON objects and hang the Doppler, downlink, image and raw data reports below
// themselves. The classes are tables of rows that tie a value type and a name to a key. Keys are
// plain string literals, so a misspelt one still compiles and shows up only when a product is
// read.
inline namespace tessarin {

namespace MetadataUtil {

// S1QualityData finds this node under the key dopplerCentroidQuality; the DopplerCentroid given
// here is a different name and can't be used to look the node up.
class TESSARIN_API S1DopplerCentroidQuality : public MetadataNode<FromText> {
    METADATA_NODE(S1DopplerCentroidQuality, IJSONObjectEx, L"DopplerCentroid")
    METADATA(bool, DopplerCentroidUncertainFlag, L"dopplerCentroidUncertainFlag")
    METADATA(std::string, DcMethod, L"dcMethod")
};

// Gaps and missing lines are covered for three sources: downlink, instrument and SSB error. A
// source takes four rows, a flag and a count for gaps and a flag and a count for missing lines, so
// a change to one usually concerns its partner too.
class TESSARIN_API S1DownlinkQuality : public MetadataNode<FromText> {
    METADATA_NODE(S1DownlinkQuality, IJSONObjectEx, L"QualityInformation")
    METADATA(bool, DownlinkGapsInInputDataSignificantFlag, L"downlinkGapsInInputDataSignificantFlag")
    METADATA(bool, DownlinkMissingLinesSignificantFlag, L"downlinkMissingLinesSignificantFlag")
    METADATA(bool, InputDataMeanOutsideNominalRangeFlag, L"inputDataMeanOutsideNominalRangeFlag")
    METADATA(bool, InputDataStDevOutsideNominalRangeFlag, L"inputDataStDevOutsideNominalRangeFlag")
    METADATA(bool, InstrumentGapsInInputDataSignificantFlag, L"instrumentGapsInInputDataSignificantFlag")
    METADATA(bool, InstrumentMissingLinesSignificantFlag, L"instrumentMissingLinesSignificantFlag")
    METADATA(bool, InvalidDownlinkParamsFlag, L"invalidDownlinkParamsFlag")
    METADATA(bool, PgProductDerivationFailedFlag, L"pgProductDerivationFailedFlag")
    METADATA(bool, ReplicaReconstructionFailedFlag, L"replicaReconstructionFailedFlag")
    METADATA(bool, SsbErrorGapsInInputDataSignificantFlag, L"ssbErrorGapsInInputDataSignificantFlag")
    METADATA(bool, SsbErrorMissingLinesSignificantFlag, L"ssbErrorMissingLinesSignificantFlag")
    METADATA(double, IInputDataMean, L"iInputDataMean")
    METADATA(double, IInputDataStdDev, L"iInputStdDev")
    METADATA(double, QInputDataMean, L"qInputDataMean")
    METADATA(double, QInputDataStdDev, L"qInputDataStdDev")
    METADATA(double, MeanPgProductAmplitude, L"meanPgProductAmplitude")
    METADATA(double, MeanPgProductPhase, L"meanPgProductPhase")
    METADATA(double, StdDevPgProductAmplitude, L"stdDevPgProductAmplitude")
    METADATA(double, StdDevPgProductPhase, L"stdDevPgProductPhase")
    METADATA(int, NumDownlinkInputDataGaps, L"numDownlinkInputDataGaps")
    METADATA(int, NumDownlinkInputMissingLines, L"numDownlinkInputMissingLines")
    METADATA(int, NumInstrumentInputDataGaps, L"numInstrumentInputDataGaps")
    METADATA(int, NumInstrumentInputMissingLines, L"numInstrumentInputMissingLines")
    METADATA(int, NumSsbErrorInputDataGaps, L"numSsbErrorInputDataGaps")
    METADATA(int, NumSsbErrorInputMissingLines, L"numSsbErrorInputMissingLines")
    METADATA(std::string, ChirpSourceUsed, L"chirpSourceUsed")
    METADATA(std::string, PgSourceUsed, L"pgSourceUsed")
    METADATA(std::string, RrfSpectrumUsed, L"rrfSpectrumUsed")
};

// One complex number, split into its two parts; S1ImageStatistics uses it for both the mean and
// the standard deviation.
class TESSARIN_API S1Statistic : public MetadataNode<FromText> {
    METADATA_NODE(S1Statistic, IJSONObjectEx, L"statistic")
    METADATA(double, Imaginary, L"im")
    METADATA(double, Real, L"re")
};

// Its two members are built by calling readLast instead of naming a key, because a key may occur
// more than once and one node has to be chosen.
class TESSARIN_API S1ImageStatistics : public MetadataNode<FromText> {
    METADATA_NODE(S1ImageStatistics, IJSONObjectEx)
    METADATA_MEMBER(Owned<const S1Statistic*>, OutputDataMean, readLast(L"outputDataMean"))
    METADATA_MEMBER(Owned<const S1Statistic*>, OutputDataStdDev, readLast(L"outputDataStdDev"))

private:
    // The caller takes ownership of the returned pointer; both members above do so by storing it
    // in an Owned. The result is null when no node was read.
    const S1Statistic* readLast(const wchar_t* key) {
        std::unique_ptr<const S1Statistic> last;
        // Moving a node in frees the one held before. With two nodes A and B under the key, A is
        // stored, then destroyed as B arrives, and B is returned.
        readEach<S1Statistic>(key, Optional, [&](auto node) { last = std::move(node); });
        // release() hands the node over without deleting it; get() would return a pointer that
        // dies with the local at the closing brace.
        return last.release();
    }
};

// ImageStatistics has nullptr where the other rows have a key, so code that asks for it must be
// ready for a null pointer.
class TESSARIN_API S1ImageQuality : public MetadataNode<FromText> {
    METADATA_NODE(S1ImageQuality, IJSONObjectEx, L"QualityInformation")
    METADATA(bool, OutputDataMeanOutsideNominalRangeFlag, L"outputDataMeanOutsideNominalRangeFlag")
    METADATA(bool, OutputDataStDevOutsideNominalRangeFlag, L"outputDataStDevOutsideNominalRangeFlag")
    METADATA(Owned<const S1ImageStatistics*>, ImageStatistics, nullptr)  // products have none
};

// Four flags go with four values. The names match except for the gain, where
// IqGainSignificanceFlag belongs to IqGainImbalance.
class TESSARIN_API S1RawDataAnalysisQuality : public MetadataNode<FromText> {
    METADATA_NODE(S1RawDataAnalysisQuality, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(bool, IBiasSignificanceFlag, L"iBiasSignificanceFlag")
    METADATA(bool, IqGainSignificanceFlag, L"iqGainSignificanceFlag")
    METADATA(bool, IqQuadratureDepartureSignificanceFlag, L"iqQuadratureDepartureSignificanceFlag")
    METADATA(bool, QBiasSignificanceFlag, L"qBiasSignificanceFlag")
    METADATA(double, IBias, L"iBias")
    METADATA(double, IqGainImbalance, L"iqGainImbalance")
    METADATA(double, IqQuadratureDeparture, L"iqQuadratureDeparture")
    METADATA(double, QBias, L"qBias")
};

// One entry of the quality list. The four reports are marked Optional one by one, so an entry may
// carry some of them without the others. AzimuthTime stays text, unlike the time of a state
// vector, which is turned into a number of days.
class TESSARIN_API S1QualityData : public MetadataNode<FromText> {
    METADATA_NODE(S1QualityData, IJSONObjectEx, L"QualityInformation")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(Owned<const S1DopplerCentroidQuality*>, S1DopplerCentroidQuality, L"dopplerCentroidQuality", Optional)
    METADATA(Owned<const S1DownlinkQuality*>, S1DownlinkQuality, L"downlinkQuality", Optional)
    METADATA(Owned<const S1ImageQuality*>, ImageQuality, L"imageQuality", Optional)
    METADATA(Owned<const S1RawDataAnalysisQuality*>, S1RawDataAnalysisQuality, L"rawDataAnalysisQuality", Optional)
};

// Unlike the nodes above, this one reads from IRadarSupportData, which is why its keys are full
// property names starting with SAR_Product_.
class TESSARIN_API S1QualityInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1QualityInformation, IRadarSupportData)
    METADATA(double, ProductQualityIndex, L"SAR_Product_ProductQualityIndex")
    METADATA(Owned<std::vector<const S1QualityData*>>, QualityDataList, L"SAR_Product_QualityDataList")
};

}

}
