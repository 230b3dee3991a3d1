// The metadata of an ICEYE product.
#pragma once
#include "sar/metadata/MetadataFields.h"
#include "sar/metadata/StateVector.h"

inline namespace tessarin {

namespace MetadataUtil {

// One coefficient of a polynomial, with its number stored beside its value. The incidence angle,
// Doppler centroid and Doppler rate records all hold lists of these. Nothing here sorts a list by
// Number, so code that needs a certain order should look at it instead of trusting the position.
class TESSARIN_API ICEYECoefficient : public MetadataNode<FromText> {
    METADATA_NODE(ICEYECoefficient, IJSONObjectEx)
    METADATA(double, Value, L"value")
    METADATA(int, Number, L"number")
};

// Counterpart of the Capella state vector, with a reader of its own because the axes of an ICEYE
// vector are texts that must be converted, where Capella's are read as numbers. Both write into
// the arrays that axesOf() of the common base hands out.
class TESSARIN_API ICEYEStateVector : public StateVectorNode {
public:
    ICEYEStateVector() = default;
    // The HRESULT of Init is not available from here; call Init on an empty vector to get it. Init
    // fails, for example, when an axis is not text.
    explicit ICEYEStateVector(IJSONObjectEx* object) { Init(object); }
    HRESULT Init(IJSONObjectEx* object);
};

// One conversion record, valid for its azimuth time. It has the coefficients from ground to slant
// range and both origins, but none for the way back;
// CoordinateConversion::BuildSR2GRCoefficients() computes such coefficients from the same kind of
// input.
class TESSARIN_API ICEYECoordinateConversionEntry : public MetadataNode<FromText> {
    // The keys are in camel case here, unlike the underscored names in the other ICEYE records,
    // and must match the JSON. The node name also lacks the "SAR_Product_" prefix that the list's
    // property carries in ICEYECoordConversion.
    METADATA_NODE(ICEYECoordinateConversionEntry, IJSONObjectEx, L"CoordinateConversion")
    METADATA(double, Gr0, L"gr0")
    METADATA(double, SlantRangeTime, L"slantRangeTime")
    METADATA(double, Sr0, L"sr0")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::vector<double>, GrsrCoefficients, L"grsrCoefficients")
};

// Wraps the list of conversion records in a node that takes the product's properties. It can be
// filled on construction, as ICEYEMetadata does through readPart, or later by Init, which returns
// E_FAIL as soon as the status holds anything, even if part of the list was read.
class TESSARIN_API ICEYECoordConversion : public MetadataNode<FromText> {
    METADATA_NODE(ICEYECoordConversion, IRadarSupportData)
    METADATA(Owned<std::vector<const ICEYECoordinateConversionEntry*>>, CoordinateConversionList, L"SAR_Product_CoordinateConversion")

    HRESULT Init(IRadarSupportData* properties);  // reads everything again
};

// A polynomial for the incidence angle, with the ground range origin and the zero Doppler time
// stored next to it. ICEYEMetadata holds a single record of this kind, not a list.
class TESSARIN_API ICEYEIncidenceAngleCoefficients : public MetadataNode<FromText> {
    METADATA_NODE(ICEYEIncidenceAngleCoefficients, IJSONObjectEx)
    METADATA(double, GroundRangeOrigin, L"ground_range_origin")
    METADATA(std::string, ZeroDopplerTime, L"zero_doppler_time")
    METADATA(Owned<std::vector<const ICEYECoefficient*>>, Coefficients, L"coefficients")
};

class TESSARIN_API ICEYEDopplerCentroidCoefficients : public MetadataNode<FromText> {
    // ICEYEMetadata holds a list of these, each with its own zero Doppler time and reference pixel
    // time. A reader that copies the plural key of the two sibling records would find no
    // coefficients here.
    METADATA_NODE(ICEYEDopplerCentroidCoefficients, IJSONObjectEx, L"SAR_Product_DopplerCentroidCoefficients")
    METADATA(double, ReferencePixelTime, L"reference_pixel_time")
    METADATA(int, Number, L"number")
    METADATA(std::string, ZeroDopplerTime, L"zero_doppler_time")
    METADATA(Owned<std::vector<const ICEYECoefficient*>>, Coefficients, L"coefficient")  // this key alone is singular
};

// Similar to a Doppler centroid record, but ICEYEMetadata holds just one, and it has neither a
// number nor a zero Doppler time.
class TESSARIN_API ICEYEDopplerRate : public MetadataNode<FromText> {
    METADATA_NODE(ICEYEDopplerRate, IJSONObjectEx)
    METADATA(double, ReferencePixelTime, L"reference_pixel_time")
    METADATA(Owned<std::vector<const ICEYECoefficient*>>, Coefficients, L"coefficients")
};

// Root of the ICEYE tree, flatter than Capella's: most values are direct fields, and only the
// coordinate conversions form a part that reads the properties itself. Getters often keep another
// name than the property: FirstPixelTime reads "SAR_Product_SlantRangeTime", CarrierFrequency
// "SAR_Product_RadarFrequency", NumAzSamples "SAR_Product_Rows" and NumRgSamples
// "SAR_Product_Cols". Search by key to see which products share a property.
class TESSARIN_API ICEYEMetadata : public MetadataRoot<ICEYEMetadata, FromText> {
    // Types can differ from Capella's for the same property: AzimuthLooks and RangeLooks are int
    // here and double there. StartTime and ZeroDopplerStartTime are separate properties, the
    // latter read from "SAR_Product_FirstLineUtcTime"; the stop times are split the same way.
    // Counts such as NumDCEstimates are read on their own and not compared with the length of the
    // lists, so loops should use the size of the list.
    METADATA_ROOT(ICEYEMetadata, "ICEYE")
    METADATA(bool, AntElevCorrFlag, L"SAR_Product_AntElevCorrFlag")
    METADATA(bool, RangeSpreadCompFlag, L"SAR_Product_RangeSpreadCompFlag")
    METADATA(double, AcquisitionPrf, L"SAR_Product_AcquisitionPrf")
    METADATA(double, AvgSceneHeight, L"SAR_Product_AvgSceneHeight")
    METADATA(double, AzimuthLookBandwidth, L"SAR_Product_AzimuthLookBandwidth")
    METADATA(double, AzimuthLookOverlap, L"SAR_Product_AzimuthLookOverlap")
    METADATA(double, AzimuthSpacing, L"SAR_Product_AzimuthPixelSpacing")
    METADATA(double, AzimuthTimeInterval, L"SAR_Product_AzimuthTimeInterval")
    METADATA(double, CalibrationFactor, L"SAR_Product_CalibrationFactor")
    METADATA(double, CarrierFrequency, L"SAR_Product_RadarFrequency")
    METADATA(double, ChirpDuration, L"SAR_Product_ChirpDuration")
    METADATA(double, FirstPixelTime, L"SAR_Product_SlantRangeTime")
    METADATA(double, Heading, L"SAR_Product_Heading")
    METADATA(double, IncidenceCenter, L"SAR_Product_IncidenceCenter")
    METADATA(double, IncidenceFar, L"SAR_Product_IncidenceFar")
    METADATA(double, IncidenceNear, L"SAR_Product_IncidenceNear")
    METADATA(double, MeanEarthRadius, L"SAR_Product_MeanEarthRadius")
    METADATA(double, MeanOrbitAltitude, L"SAR_Product_MeanOrbitAltitude")
    METADATA(double, ProcessingPrf, L"SAR_Product_ProcessingPrf")
    METADATA(double, SatelliteLookAngle, L"SAR_Product_LookAngle")
    METADATA(double, RangeSamplingRate, L"SAR_Product_RangeSamplingRate")
    METADATA(double, RangeSpacing, L"SAR_Product_RangePixelSpacing")
    METADATA(double, SlantRangeToFirstPixel, L"SAR_Product_SlantRangeToFirstPixel")
    METADATA(double, TropoRangeDelay, L"SAR_Product_TropoRangeDelay")
    METADATA(int, AzimuthLooks, L"SAR_Product_AzimuthLooks")
    METADATA(int, ChirpBandwidth, L"SAR_Product_ChirpBandwidth")
    METADATA(int, DcEstimatePolygonOrder, L"SAR_Product_DcEstimatePolyOrder")
    METADATA(int, DopplerRatePolyOrder, L"SAR_Product_DopplerRatePolyOrder")
    METADATA(int, NumAzSamples, L"SAR_Product_Rows")
    METADATA(int, NumDCEstimates, L"SAR_Product_NumberOfDCEstimations")
    METADATA(int, NumRgSamples, L"SAR_Product_Cols")
    METADATA(int, OrbitAbsoluteNumber, L"SAR_Product_AbsoluteOrbitNumber")
    METADATA(int, OrbitRelativeNumber, L"SAR_Product_RelativeOrbitNumber")
    METADATA(int, OrbitRepeatCycle, L"SAR_Product_OrbitRepeatCycle")
    METADATA(int, RangeLookBandwidth, L"SAR_Product_RangeLookBandwidth")
    METADATA(int, RangeLookOverlap, L"SAR_Product_RangeLookOverlap")
    METADATA(int, RangeLooks, L"SAR_Product_RangeLooks")
    METADATA(int, TotalProcessingBandwidthAzimuth, L"SAR_Product_TotalProcessedBandwidthAzimuth")
    METADATA(std::string, AcquisitionMode, L"SAR_Product_AcquisitionMode")
    METADATA(std::string, DataOrientation, L"SAR_Product_DataOrientation")
    METADATA(std::string, GcpTerrainModel, L"SAR_Product_GcpTerrainModel")
    METADATA(std::string, GeoRefSystem, L"SAR_Product_GeoRefSystem")
    METADATA(std::string, LookSide, L"SAR_Product_LookSide")
    METADATA(std::string, OrbitDirection, L"SAR_Product_OrbitDirection")
    METADATA(std::string, OrbitProcessingLevel, L"SAR_Product_OrbitProcessingLevel")
    METADATA(std::string, Polarization, L"SAR_Product_Polarisation")
    METADATA(std::string, ProcessingTime, L"SAR_Product_ProcessingTime")
    METADATA(std::string, ProcessorVersion, L"SAR_Product_ProcessorVersion")
    METADATA(std::string, ProductFile, L"SAR_Product_ProductFile")
    METADATA(std::string, ProductName, L"SAR_Product_ProductName")
    METADATA(std::string, ProductLevel, L"SAR_Product_ProductLevel")
    METADATA(std::string, ProductType, L"SAR_Product_ProductType")
    METADATA(std::string, SamplePrecision, L"SAR_Product_SamplePrecision")
    METADATA(std::string, SatelliteName, L"SAR_Product_MissionId")
    METADATA(std::string, SpecVersion, L"SAR_Product_SpecVersion")
    METADATA(std::string, StartTime, L"SAR_Product_StartTime")
    METADATA(std::string, StopTime, L"SAR_Product_StopTime")
    METADATA(std::string, WindowFunctionRange, L"SAR_Product_WindowFunctionRange")
    METADATA(std::string, WindowFunctionAzimuth, L"SAR_Product_WindowFunctionAzimuth")
    METADATA(std::string, ZeroDopplerStartTime, L"SAR_Product_FirstLineUtcTime")
    METADATA(std::string, ZeroDopplerStopTime, L"SAR_Product_LastLineUtcTime")
    METADATA(std::vector<double>, CoordCenter, L"SAR_Product_CoordCenter")
    METADATA(std::vector<double>, CoordFirstNear, L"SAR_Product_CoordFirstNear")
    METADATA(std::vector<double>, CoordFirstFar, L"SAR_Product_CoordFirstFar")
    METADATA(std::vector<double>, CoordLastNear, L"SAR_Product_CoordLastNear")
    METADATA(std::vector<double>, CoordLastFar, L"SAR_Product_CoordLastFar")
    METADATA(Owned<std::vector<const ICEYEStateVector*>>, StateVectors, L"SAR_Product_OrbitStateVectors")
    METADATA_MEMBER(Owned<const ICEYECoordConversion*>, CoordinateConversion, readPart<ICEYECoordConversion>())
    METADATA(Owned<const ICEYEDopplerRate*>, DopplerRate, L"SAR_Product_DopplerRate")
    METADATA(Owned<const ICEYEIncidenceAngleCoefficients*>, IncidenceAngleCoefficients, L"SAR_Product_IncidenceAngleCoefficients")
    METADATA(Owned<std::vector<const ICEYEDopplerCentroidCoefficients*>>, DopplerCentroidCoefficients,
             L"SAR_Product_DopplerCentroidCoefficients")
};

}

}
