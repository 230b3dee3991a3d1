// Downlink information of Sentinel-1: pulse parameters, sampling windows and counts of transmission errors. Records stored as one string
// have spaces between their items; one with too few items keeps its defaults.
#pragma once
#include "sar/metadata/MetadataFields.h"

inline namespace tessarin {

namespace MetadataUtil {

// In the example, "BAQ 5 Bit" is NoiseFormat: three of the seven items. Since its length can vary,
// the items after it have to be located from the end of the text, not by a fixed index.
class TESSARIN_API S1DataFormat : public AbstractMetadataNode {  // "256 FDBAQ BAQ 5 Bit Decimation 0.35"
public:
    S1DataFormat() = default;
    explicit S1DataFormat(const std::string& text);
    // NaN marks a bit rate that wasn't read. The integer next to it starts at 0, which can't be
    // told apart from a stored 0.
    METADATA_MEMBER(double, MeanBitRate, SARSysCnst::DOUBLE_NAN)
    METADATA_MEMBER(int, BaqBlockLength, 0)
    METADATA_MEMBER(std::string, CalibrationFormat, {})
    METADATA_MEMBER(std::string, EchoFormat, {})
    METADATA_MEMBER(std::string, NoiseFormat, {})  // all items between the other two formats
};

// The mode may contain spaces: "Normal Pointing" takes two of the six items in the example,
// between the time and the three flags. A flag that is false can also mean that the text was too
// short, in which case AzimuthTime is empty too.
class TESSARIN_API S1PointingStatusList : public AbstractMetadataNode {  // "2019-01-01T00:00:00 Normal Pointing false false false"
public:
    S1PointingStatusList() = default;
    explicit S1PointingStatusList(const std::string& text);
    METADATA_MEMBER(bool, RollErrorFlag, false)
    METADATA_MEMBER(bool, PitchErrorFlat, false)
    METADATA_MEMBER(bool, YawErrorFlag, false)
    METADATA_MEMBER(std::string, AzimuthTime, {})
    METADATA_MEMBER(std::string, AOCSOpMode, {})
};

// The example gives a bandwidth of 5.659e+07, a sampling frequency of 6.43e+07 and a filter length
// of 36.
class TESSARIN_API S1RangeDecimation : public AbstractMetadataNode {  // "5.659e+07 6.43e+07 36"
public:
    S1RangeDecimation() = default;
    explicit S1RangeDecimation(const std::string& text);
    METADATA_MEMBER(double, DecimationFilterBandwidth, SARSysCnst::DOUBLE_NAN)
    METADATA_MEMBER(double, SamplingFrequencyAfterDecimation, SARSysCnst::DOUBLE_NAN)
    METADATA_MEMBER(int, FilterLength, 0)
};

// An entry applies until the next one starts: with entries at 10:00:00 and 10:00:05, a line sensed
// at 10:00:07 takes the second value.
class TESSARIN_API S1Sw : public AbstractMetadataNode {  // length or start of a sampling window, valid from AzimuthTime on
public:
    S1Sw() = default;
    // The time comes first in the pair and the value second; both are strings, so swapping them
    // would still compile.
    explicit S1Sw(std::pair<std::string, std::string> timeAndValue);
    METADATA_MEMBER(double, Value, SARSysCnst::DOUBLE_NAN)
    METADATA_MEMBER(std::string, AzimuthTime, {})
};

// Settings of the radar for one swath. Plain numbers are read by key, while grouped records arrive
// as one string and are split by the constructors of the small classes above.
class TESSARIN_API S1DownlinkValues : public MetadataNode<FromText> {
    METADATA_NODE(S1DownlinkValues, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(double, PRI, L"pri")
    METADATA(double, RXGain, L"rxGain")
    METADATA(double, TxPulseLength, L"txPulseLength")
    METADATA(double, TxPulseStartFrequency, L"txPulseStartFrequency")
    METADATA(double, TxPulseRampRate, L"txPulseRampRate")
    METADATA(int, DataTakeID, L"dataTakeId")
    METADATA(int, ECCNumber, L"eccNumber")
    METADATA(int, InstrumentConfigID, L"instrumentConfigId")
    METADATA(int, Rank, L"rank")
    METADATA(int, RXChannelID, L"rxChannelId")
    METADATA(int, SwathNumber, L"swathNumber")
    METADATA_MEMBER(Owned<const S1DataFormat*>, DataFormat, readItems<S1DataFormat>(L"dataFormat"))
    METADATA_MEMBER(Owned<const S1PointingStatusList*>, PointingStatusList, readItems<S1PointingStatusList>(L"pointingStatusList"))
    METADATA_MEMBER(Owned<const S1RangeDecimation*>, RangeDecimation, readItems<S1RangeDecimation>(L"rangeDecimation"))
    METADATA_MEMBER(Owned<std::vector<const S1Sw*>>, SwlList, readWindows(L"swlList"))
    METADATA_MEMBER(Owned<std::vector<const S1Sw*>>, SwstList, readWindows(L"swstList"))

private:
    // Builds a record from a single string. The caller owns the returned pointer; here the Owned
    // members take it over.
    template <class Node> const Node* readItems(const wchar_t* key) {
        const Node* node = nullptr;
        attempt(key, Optional, nullptr, [&](auto* from, int16_t& found) {
            std::string text;
            const HRESULT result = TryGetValueFromString(from, key, text, found);
            // Depends on the result of the call, not on found. A null pointer therefore means a
            // failed read, whereas a text with too few items still gives a record, filled with
            // defaults.
            if (SUCCEEDED(result)) node = new Node(text);
            return result;
        });
        return node;
    }
    // A list is all or nothing: three times with only two values give no windows at all, not two.
    Owned<std::vector<const S1Sw*>> readWindows(const wchar_t* key);  // empty if a time has no value
};

// Error counters, one for each checked field of the downlink. The keys are independent of the
// getters: GetNumErrorAzimuthBeamAddress reads "numErrAzimuthBeamAddress". A counter of 0 is a
// statement about the data, so don't use it in place of a missing record.
class TESSARIN_API S1BitErrorCount : public MetadataNode<FromText> {
    METADATA_NODE(S1BitErrorCount, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(int, NumErrorAzimuthBeamAddress, L"numErrAzimuthBeamAddress")
    METADATA(int, NumErrBaqBlockLength, L"numErrBaqBlockLength")
    METADATA(int, NumErrBaqMode, L"numErrBaqMode")
    METADATA(int, NumErrCalibrationBeamAddress, L"numErrCalibrationBeamAddress")
    METADATA(int, NumErrCalMode, L"numErrCalMode")
    METADATA(int, NumErrCalType, L"numErrCalType")
    METADATA(int, NumErrDataTakeId, L"numErrDataTakeId")
    METADATA(int, NumErrEccNumber, L"numErrEccNumber")
    METADATA(int, NumErrElevationBeamAddress, L"numErrElevationBeamAddress")
    METADATA(int, NumErrInstrumentConfigId, L"numErrInstrumentConfigId")
    METADATA(int, NumErrNumberOfQuads, L"numErrNumberOfQuads")
    METADATA(int, NumErrPacketCount, L"numErrPacketCount")
    METADATA(int, NumErrPolarisation, L"numErrPolarisation")
    METADATA(int, NumErrPri, L"numErrPri")
    METADATA(int, NumErrPriCount, L"numErrPriCount")
    METADATA(int, NumErrRangeDecimation, L"numErrRangeDecimation")
    METADATA(int, NumErrRank, L"numErrRank")
    METADATA(int, NumErrRxGain, L"numErrRxGain")
    METADATA(int, NumErrRxChannelId, L"numErrRxChannelId")
    METADATA(int, NumErrSasTestMode, L"numErrSasTestMode")
    METADATA(int, NumErrSignalType, L"numErrSignalType")
    METADATA(int, NumErrSsbErrorFlag, L"numErrSsbErrorFlag")
    METADATA(int, NumErrSwapFlag, L"numErrSwapFlag")
    METADATA(int, NumErrSwathNumber, L"numErrSwathNumber")
    METADATA(int, NumErrSwl, L"numErrSwl")
    METADATA(int, NumErrSwst, L"numErrSwst")
    METADATA(int, NumErrSyncMarker, L"numErrSyncMarker")
    METADATA(int, NumErrTempComp, L"numErrTempComp")
    METADATA(int, NumErrTestMode, L"numErrTestMode")
    METADATA(int, NumErrTxPulseNumber, L"numErrTxPulseNumber")
    METADATA(int, NumErrTxPulseStartFrequency, L"numErrTxPulseStartFrequency")
    METADATA(int, NumErrTxRampRate, L"numErrTxRampRate")
    METADATA(int, NumIspHeaderErrors, L"numIspHeaderErrors")
};

// Top record for one swath, which owns the error counts and the settings. Both are Optional, so
// check the pointers first. Prf has its own key and isn't computed from the PRI in DownlinkValues,
// so it can be read without that part. Times stay text.
class TESSARIN_API S1DownlinkInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1DownlinkInformation, IJSONObjectEx, L"GeneralAnnotation")
    METADATA(double, Prf, L"prf")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, FirstLineSensingTime, L"firstLineSensingTime")
    METADATA(std::string, LastLineSensingTime, L"lastLineSensingTime")
    METADATA(std::string, Swath, L"swath")
    METADATA(Owned<const S1BitErrorCount*>, BitErrorCount, L"bitErrorCount", Optional)
    METADATA(Owned<const S1DownlinkValues*>, DownlinkValues, L"downlinkValues", Optional)
};

}

}
