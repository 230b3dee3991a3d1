// Measurements along a Sentinel-1 image: antenna patterns, ground ranges, Doppler centroids, tie points, bursts and merged swaths.
#pragma once
#include "sar/metadata/MetadataFields.h"

inline namespace tessarin {

namespace MetadataUtil {

// The four lists describe samples of one pattern but are read one by one. A bad number ends only
// the list it stands in, so compare the sizes before using a common index.
class TESSARIN_API S1AntennaPattern : public MetadataNode<FromText> {
    METADATA_NODE(S1AntennaPattern, IJSONObjectEx, L"AntennaPattern")
    METADATA(double, Roll, L"roll")
    METADATA(double, TerrainHeight, L"terrainHeight")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, Swath, L"swath")
    METADATA(std::vector<double>, SlantRangeTime, L"slantRangeTime")
    METADATA(std::vector<double>, ElevationAngle, L"elevationAngle")
    METADATA(std::vector<double>, ElevationPattern, L"elevationPattern")
    METADATA(std::vector<double>, IncidenceAngle, L"incidenceAngle")
};

class TESSARIN_API S1AntennaPatterns : public MetadataNode<FromText> {
    METADATA_NODE(S1AntennaPatterns, IRadarSupportData)
    METADATA(Owned<std::vector<const S1AntennaPattern*>>, AntennaPatternList, L"SAR_Product_AntennaPatternList")
};

// Holds coefficients for both directions between slant and ground range, each list with a length
// of its own. An entry applies to its azimuth time, and S1CoordConversion keeps the entries as a
// plain list without choosing one for a given line.
class TESSARIN_API S1CoordinateConversionEntry : public MetadataNode<FromText> {
    METADATA_NODE(S1CoordinateConversionEntry, IJSONObjectEx, L"CoordinateConversion")
    METADATA(double, Gr0, L"gr0")
    METADATA(double, SlantRangeTime, L"slantRangeTime")
    METADATA(double, Sr0, L"sr0")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::vector<double>, GrsrCoefficients, L"grsrCoefficients")
    METADATA(std::vector<double>, SrgrCoefficients, L"srgrCoefficients")
};

class TESSARIN_API S1CoordConversion : public MetadataNode<FromText> {
    METADATA_NODE(S1CoordConversion, IRadarSupportData)
    METADATA(Owned<std::vector<const S1CoordinateConversionEntry*>>, CoordinateConversionList, L"SAR_Product_CoordinateConversion")
};

// Both numbers fall back to 0 when they are missing, so a zero frequency is not proof of a
// measurement. The status shows whether the key was there.
class TESSARIN_API S1FineDce : public MetadataNode<FromText> {
    METADATA_NODE(S1FineDce, IJSONObjectEx, L"DopplerCentroid")
    METADATA_MEMBER(double, Frequency, readOrZero(L"frequency"))
    METADATA_MEMBER(double, SlantRangeTime, readOrZero(L"slantRangeTime"))
};

// Three numbers fall back to 0. Without "t0", for example, GetT0 returns 0 while the status holds
// "DopplerCentroid:t0" with (false, 0). The list of fine estimates is optional, the polynomials
// are not.
class TESSARIN_API S1DCEstimate : public MetadataNode<FromText> {
    METADATA_NODE(S1DCEstimate, IJSONObjectEx, L"DopplerCentroid")
    METADATA(bool, DataDcRmsErrorAboveThreshold, L"dataDcRmsErrorAboveThreshold")
    METADATA_MEMBER(double, DataDcRmsError, readOrZero(L"dataDcRmsError"))
    METADATA_MEMBER(double, T0, readOrZero(L"t0"))
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, FineDceAzimuthStartTime, L"fineDceAzimuthStartTime")
    METADATA(std::string, FineDceAzimuthStopTime, L"fineDceAzimuthStopTime")
    METADATA(std::vector<double>, GeometryDcPolynomial, L"geometryDcPolynomial")
    METADATA(std::vector<double>, DataDcPolynomial, L"dataDcPolynomial")
    METADATA(Owned<std::vector<const S1FineDce*>>, FineDceList, L"fineDceList", Optional)
};

class TESSARIN_API S1DopplerCentroid : public MetadataNode<FromText> {
    METADATA_NODE(S1DopplerCentroid, IRadarSupportData)
    METADATA(Owned<std::vector<const S1DCEstimate*>>, DCEstimateList, L"SAR_Product_DopplerCentroid")
};

class TESSARIN_API S1GeolocationGridPoint : public MetadataNode<FromText> {
    // Gaps in a grid point are listed under "ImageAnnotation", as for the parts of the image
    // annotation, although the grid is a section of its own.
    METADATA_NODE(S1GeolocationGridPoint, IJSONObjectEx, L"ImageAnnotation")
    METADATA(double, ElevationAngle, L"elevationAngle")
    METADATA(double, Height, L"height")
    METADATA(double, IncidenceAngle, L"incidenceAngle")
    METADATA(double, Latitude, L"latitude")
    METADATA(double, Longitude, L"longitude")
    METADATA(double, SlantRangeTime, L"slantRangeTime")
    METADATA(int, Line, L"line")
    METADATA(int, Pixel, L"pixel")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
};

// The points form one flat list without row or column counts. Use the line and pixel of each point
// to find its place in the image.
class TESSARIN_API S1GeolocationGrid : public MetadataNode<FromText> {
    METADATA_NODE(S1GeolocationGrid, IRadarSupportData)
    METADATA(Owned<std::vector<const S1GeolocationGridPoint*>>, GeolocationGridPointList, L"SAR_Product_GeolocationGridPoints")
};

// Reading a sample list stops at the first bad number: "-1 x 3" keeps only -1 and is marked in the
// status, while "5 6" beside it keeps both. The two lists can thus differ in length. A missing
// azimuthAnxTime becomes 0.
class TESSARIN_API S1Burst : public MetadataNode<FromText> {
    METADATA_NODE(S1Burst, IJSONObjectEx, L"SwathTiming")
    METADATA_MEMBER(double, AzimuthAnxTime, readOrZero(L"azimuthAnxTime"))
    METADATA(int, ByteOffset, L"byteOffset")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
    METADATA(std::string, SensingTime, L"sensingTime")
    METADATA(std::vector<int>, FirstValidSample, L"firstValidSample")
    METADATA(std::vector<int>, LastValidSample, L"lastValidSample")
};

// The burst list may be a JSON array or a text that wraps one in "![CDATA[...]]"; both give the
// same bursts. The size of a burst comes from the product's properties, not from the burst
// records.
class TESSARIN_API S1SwathTiming : public MetadataNode<FromText> {
    METADATA_NODE(S1SwathTiming, IRadarSupportData)
    METADATA(int64_t, LinesPerBurst, L"SAR_Product_Burst_Rows")
    METADATA(int64_t, SamplesPerBurst, L"SAR_Product_Burst_Cols")
    METADATA(Owned<std::vector<const S1Burst*>>, BurstList, L"SAR_Product_Bursts")
};

class TESSARIN_API S1SwathBound : public MetadataNode<FromText> {
    METADATA_NODE(S1SwathBound, IJSONObjectEx, L"SwathMerging")
    METADATA(int, FirstAzimuthLine, L"firstAzimuthLine")
    METADATA(int, FirstRangeSample, L"firstRangeSample")
    METADATA(int, LastAzimuthLine, L"lastAzimuthLine")
    METADATA(int, LastRangeSample, L"lastRangeSample")
    METADATA(std::string, AzimuthTime, L"azimuthTime")
};

// The bounds are optional, so a swath may come without any. Do not take the first one unchecked.
class TESSARIN_API S1SwathMerge : public MetadataNode<FromText> {
    METADATA_NODE(S1SwathMerge, IJSONObjectEx, L"SwathMerging")
    METADATA(std::string, Swath, L"swath")
    METADATA(Owned<std::vector<const S1SwathBound*>>, SwathBounds, L"swathBoundsList", Optional)
};

// Leads from the product to swaths and from each swath to its bounds: the last range sample is
// reached through GetSwathMergeList, GetSwathBounds and GetLastRangeSample.
class TESSARIN_API S1SwathMerging : public MetadataNode<FromText> {
    METADATA_NODE(S1SwathMerging, IRadarSupportData)
    METADATA(Owned<std::vector<const S1SwathMerge*>>, SwathMergeList, L"SAR_Product_SwathMergeList")
};

}

}
