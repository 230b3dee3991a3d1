// Acquisition and processing parameters of the image of a Sentinel-1 product, and the contents of its manifest.
#pragma once
#include "sar/metadata/MetadataFields.h"

inline namespace tessarin {

namespace MetadataUtil {

// The times stay texts as the product writes them, so a malformed time is not noticed while
// reading.
class TESSARIN_API S1Slice : public MetadataNode<FromText> {
    METADATA_NODE(S1Slice, IJSONObjectEx, L"ImageAnnotation")
    METADATA(int, SliceNumber, L"sliceNumber")
    METADATA(std::string, SensingStartTime, L"sensingStartTime")
    METADATA(std::string, SensingStopTime, L"sensingStopTime")
};

// GetNumberOfInputSamples and GetNumberOfInputLines are swapped: each returns what the product calls the other.
class TESSARIN_API S1InputDimensions : public MetadataNode<FromText> {
    // For {"numberOfInputLines": "1500"} GetNumberOfInputSamples returns 1500. The status uses the
    // product's keys, so an entry for "numberOfInputLines" concerns GetNumberOfInputSamples.
    // Callers that already allow for the swap would break if the keys were exchanged.
    METADATA_NODE(S1InputDimensions, IJSONObjectEx, L"ImageAnnotation")
    METADATA(int, NumberOfInputSamples, L"numberOfInputLines")
    METADATA(int, NumberOfInputLines, L"numberOfInputSamples")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, Swath, L"swath")
};

// Serves both the azimuth and the range direction. Its status entries look the same for both, so
// the direction is known only from the pointer in S1SwathProcParams through which the object was
// reached.
class TESSARIN_API S1ProcParam : public MetadataNode<FromText> {
    METADATA_NODE(S1ProcParam, IJSONObjectEx, L"ImageAnnotation")
    METADATA(double, LookBandwidth, L"lookBandwidth")
    METADATA(double, LookOverlap, L"lookOverlap")
    METADATA(double, ProcessingBandwidth, L"processingBandwidth")
    METADATA(double, TotalBandwidth, L"totalBandwidth")
    METADATA(double, WindowCoefficient, L"windowCoefficient")
    METADATA(int, NumberOfLooks, L"numberOfLooks")
    METADATA(std::string, WindowType, L"windowType")
};

// The two directions are optional and independent. A record with only "azimuthProcessing" has a
// null range pointer and no status entry for it, whereas a missing scaling factor is listed as
// "ImageAnnotation:processorScalingFactor".
class TESSARIN_API S1SwathProcParams : public MetadataNode<FromText> {
    METADATA_NODE(S1SwathProcParams, IJSONObjectEx, L"ImageAnnotation")
    METADATA(double, ProcessorScalingFactor, L"processorScalingFactor")
    METADATA(std::string, Swath, L"swath")
    METADATA(Owned<const S1ProcParam*>, AzimuthProcessing, L"azimuthProcessing", Optional)
    METADATA(Owned<const S1ProcParam*>, RangeProcessing, L"rangeProcessing", Optional)
};

// Lines come from the product's rows and samples from its columns. A value that is present but
// unreadable, such as "x" for the rows, is recorded in the status as (false, 1); the count is 0
// for a key that is missing.
class TESSARIN_API S1ImageInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1ImageInformation, IRadarSupportData)
    METADATA(double, AzimuthFrequency, L"SAR_Product_AzimuthFrequency")
    METADATA(double, AzimuthTimeInterval, L"SAR_Product_AzimuthTimeInterval")
    METADATA(double, IncidenceAngleMidSwath, L"SAR_Product_IncidenceAngleMidSwath")
    METADATA(double, SlantRangeTime, L"SAR_Product_SlantRangeTime")
    METADATA(double, ZeroDopMinusAcqTime, L"SAR_Product_ZeroDopMinusAcqTime")
    METADATA(int, NumberOfLines, L"SAR_Product_Rows")
    METADATA(int, NumberOfSamples, L"SAR_Product_Cols")
    METADATA(int, SliceNumber, L"SAR_Product_SliceNumber")
    METADATA(std::string, AnchorTime, L"SAR_Product_AnchorTime")
    METADATA(std::string, AscendingNodeTime, L"SAR_Product_AscendingNodeTime")
    METADATA(std::string, OutputPixels, L"SAR_Product_OutputPixels")
    METADATA(std::string, PixelValue, L"SAR_Product_PixelValue")
    METADATA(std::string, ProductComposition, L"SAR_Product_ProductComposition")
    METADATA(std::string, ProductFirstLineUtcTime, L"SAR_Product_FirstLineUtcTime")
    METADATA(std::string, ProductLastLineUtcTime, L"SAR_Product_LastLineUtcTime")
    METADATA_MEMBER(std::vector<double>, AzimuthPixelSpacing, readSpacing(L"SAR_Product_AzimuthPixelSpacing"))
    METADATA_MEMBER(std::vector<double>, RangePixelSpacing, readSpacing(L"SAR_Product_RangePixelSpacing"))
    METADATA(Owned<std::vector<const S1Slice*>>, Slices, L"SAR_Product_Slices")

private:
    // Runs while the two spacing members are being initialised, so it may use what the base class
    // provides but must not touch fields declared after them. The text "13.9" gives {13.9, 13.9};
    // of several numbers only the first counts.
    std::vector<double> readSpacing(const wchar_t* key) {  // twice the same number, as for two polarisations
        // Optional keeps a product without this spacing from getting a status entry.
        auto spacing = read<std::vector<double>>(key, Optional);
        // An empty list has no front(), so it is left alone and callers get an empty vector. Check
        // the size before taking an element.
        if (!spacing.empty()) spacing.assign(2, spacing.front());
        return spacing;
    }
};

// Input dimensions and swath parameters come from separate arrays, and nothing here lines them up.
// Entries of both carry a swath name, which is what to match them by, not their position. Flags
// accept upper case: "TRUE" is true.
class TESSARIN_API S1ProcessingInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1ProcessingInformation, IRadarSupportData)
    METADATA(bool, AntennaAzimuthElementPatternApplied, L"SAR_Product_AntennaAzimuthElementPatternApplied")
    METADATA(bool, AntennaAzimuthPatternApplied, L"SAR_Product_AntennaAzimuthPatternApplied")
    METADATA(bool, AntennaElevationPatternApplied, L"SAR_Product_AntennaElevationPatternApplied")
    METADATA(bool, AttitudeDataFileUsed, L"SAR_Product_AttitudeDataFileUsed")
    METADATA(bool, BistaticDelayCorrectionApplied, L"SAR_Product_BistaticDelayCorrectionApplied")
    METADATA(bool, DetectionPerformed, L"SAR_Product_DetectionPerformed")
    METADATA(bool, OrbitDataFileUsed, L"SAR_Product_OrbitDataFileUsed")
    METADATA(bool, RangeSpreadingLossCompensationApplied, L"SAR_Product_RangeSpreadingLossCompensationApplied")
    METADATA(bool, RawDataAnalysisUsed, L"SAR_Product_RawDataAnalysisUsed")
    METADATA(bool, RxVariationCorrectionApplied, L"SAR_Product_RxVariationCorrectionApplied")
    METADATA(bool, SrgrConversionApplied, L"SAR_Product_SrgrConversionApplied")
    METADATA(bool, ThermalNoiseCorrectionPerformed, L"SAR_Product_ThermalNoiseCorrectionPerformed")
    METADATA(double, ReferenceRange, L"SAR_Product_ReferenceRange")
    METADATA(double, EllipsoidSemiMajorAxis, L"SAR_Product_EllipsoidSemiMajorAxis")
    METADATA(double, EllipsoidSemiMinorAxis, L"SAR_Product_EllipsoidSemiMinorAxis")
    METADATA(std::string, ApplicationLutId, L"SAR_Product_ApplicationLutId")
    METADATA(std::string, AttitudeSource, L"SAR_Product_AttitudeSource")
    METADATA(std::string, ChirpSource, L"SAR_Product_ChirpSource")
    METADATA(std::string, DcInputData, L"SAR_Product_DcInputData")
    METADATA(std::string, DcMethod, L"SAR_Product_DcMethod")
    METADATA(std::string, EllipsoidName, L"SAR_Product_EllipsoidName")
    METADATA(std::string, OrbitSource, L"SAR_Product_OrbitSource")
    METADATA(std::string, PgSource, L"SAR_Product_PgSource")
    METADATA(std::string, RrfSpectrum, nullptr)  // not in products
    METADATA(std::string, TopsFilterConvention, L"SAR_Product_TopsFilterConvention")
    METADATA(Owned<std::vector<const S1InputDimensions*>>, InputDimensions, L"SAR_Product_InputDimensionsList")
    METADATA(Owned<std::vector<const S1SwathProcParams*>>, SwathProcParams, L"SAR_Product_SwathProcParamsList")
};

// Reads no property itself. Both parts are built from the same properties as this object and keep
// their own status, so a bad row count is found in the status of the image information and not in
// this one.
class TESSARIN_API S1ImageAnnotation : public MetadataNode<FromText> {
    METADATA_NODE(S1ImageAnnotation, IRadarSupportData)
    METADATA_MEMBER(Owned<const S1ImageInformation*>, ImageInformation, readPart<S1ImageInformation>())
    METADATA_MEMBER(Owned<const S1ProcessingInformation*>, ProcessingInformation, readPart<S1ProcessingInformation>())
};

// Some properties here are read a second time elsewhere: the ascending node time by
// S1ImageInformation, the pass by S1ProductInformation and the polarisations by S1AdsHeader. If
// such a key changes, change it in both places, or the two getters will disagree.
class TESSARIN_API S1Manifest : public MetadataNode<FromText> {
    METADATA_NODE(S1Manifest, IRadarSupportData)
    METADATA(int, CycleNumber, L"SAR_Product_CycleNumber")
    METADATA(int, OrbitNumberStart, L"SAR_Product_OrbitNumberStart")
    METADATA(int, OrbitNumberStop, L"SAR_Product_OrbitNumberStop")
    METADATA(int, RelativeOrbitNumberStart, L"SAR_Product_RelOrbitNumberStart")
    METADATA(int, RelativeOrbitNumberStop, L"SAR_Product_RelOrbitNumberStop")
    METADATA(std::string, AscendingNodeTime, L"SAR_Product_AscendingNodeTime")
    METADATA(std::string, Pass, L"SAR_Product_Pass")
    METADATA(std::vector<std::string>, Polarization, L"SAR_Product_Polarisations")
};

// Belongs to S1GeneralAnnotation, which creates it from its own properties; S1ImageAnnotation does
// not contain it. A missing pass is recorded in this object's status as "SAR_Product_Pass".
class TESSARIN_API S1ProductInformation : public MetadataNode<FromText> {
    METADATA_NODE(S1ProductInformation, IRadarSupportData)
    METADATA(double, AzimuthSteeringRate, L"SAR_Product_AzimuthSteeringRate")
    METADATA(double, PlatformHeading, L"SAR_Product_PlatformHeading")
    METADATA(double, RadarFrequency, L"SAR_Product_RadarFrequency")
    METADATA(double, RangeSamplingRate, L"SAR_Product_RangeSamplingRate")
    METADATA(std::string, Pass, L"SAR_Product_Pass")
    METADATA(std::string, Projection, L"SAR_Product_Projection")
    METADATA(std::string, TimelinessCategory, L"SAR_Product_TimelinessCategory")
};

}

}
