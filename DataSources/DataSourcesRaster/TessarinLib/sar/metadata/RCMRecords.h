// Records in the metadata of products of the RADARSAT Constellation Mission.
#pragma once
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/RCMFields.h"

inline namespace tessarin {

namespace MetadataUtil {

// Reads the member of an object, or the property of the product that is named like the getter.
#define METADATA_EITHER(Type, Name, member, ...) METADATA(Type, Name, either(member, L"SAR_Product_" #Name) __VA_OPT__(, ) __VA_ARGS__)

// Records that exist once for each polarisation, or once for all of them.
class TESSARIN_API RCMPerPole : public RCMNode {
protected:
    using Fields = RCMPerPole;
    using RCMNode::RCMNode;
    // Runs while the base is constructed, so Pole is set before the members of a derived record
    // are read.
    std::string readPole();

    METADATA_MEMBER(std::string, Pole, readPole())  // "All Polarizations" if there is none
};

// One estimate in the list of RCMDopplerCentroid. The reference time is a number while the time of
// the estimate stays text, so the two can't be compared without parsing. The coefficients keep
// their stored order.
class TESSARIN_API RCMDopplerCentroidEstimate : public RCMNode {
    METADATA_NODE(RCMDopplerCentroidEstimate, IJSONObjectEx, L"SAR_Product_DopplerCentroidEstimate")
    METADATA(double, DopplerCentroidConfidence, L"dopplerCentroidConfidence")
    METADATA(double, DopplerCentroidReferenceTime, L"dopplerCentroidReferenceTime")
    METADATA(int, Burst, L"burst")
    METADATA(int, DopplerAmbiguity, L"dopplerAmbiguity")
    METADATA(std::string, TimeOfDopplerCentroidEstimate, L"timeOfDopplerCentroidEstimate")
    METADATA(std::vector<double>, DopplerCentroidCoefficients, L"dopplerCentroidCoefficients")
};

// The estimates for one polarisation, or for all of them if Pole holds the fallback text.
// NumberOfEstimates is read from its own member and isn't compared with the list here, so loops
// should go by the size of the vector.
class TESSARIN_API RCMDopplerCentroid : public RCMPerPole {
    METADATA_NODE(RCMDopplerCentroid, IJSONObjectEx)
    METADATA(int, NumberOfEstimates, L"numberOfEstimates")
    METADATA(Owned<std::vector<const RCMDopplerCentroidEstimate*>>, DopplerCentroidEstimate, L"dopplerCentroidEstimate")
};

// Counterpart of RCMDopplerCentroidEstimate for the Doppler rate. Burst is Optional here but not
// there, so code shared by both can't count on a burst number in a rate estimate.
class TESSARIN_API RCMDopplerRateEstimate : public RCMNode {
    METADATA_NODE(RCMDopplerRateEstimate, IJSONObjectEx, L"SAR_Product_DopplerRateEstimate")
    METADATA(double, DopplerRateReferenceTime, L"dopplerRateReferenceTime")
    METADATA(int, Burst, L"burst", Optional)
    METADATA(std::string, TimeOfDopplerRateEstimate, L"timeOfDopplerRateEstimate")
    METADATA(std::vector<double>, DopplerRateCoefficients, L"dopplerRateCoefficients")
};

// Built like RCMDopplerCentroid. The getter is plural but the key is the singular
// "dopplerRateEstimate"; the key has to match the metadata, the getter name doesn't.
class TESSARIN_API RCMDopplerRate : public RCMPerPole {
    METADATA_NODE(RCMDopplerRate, IJSONObjectEx)
    METADATA(int, NumberOfEstimates, L"numberOfEstimates")
    METADATA(Owned<std::vector<const RCMDopplerRateEstimate*>>, DopplerRateEstimates, L"dopplerRateEstimate")
};

// Position of one burst in the image, given by two opposite corners. BottomRightPixel is Optional
// while the other three corner values aren't, so a width computed from the pixels needs a check
// first. GetBeam supplies the key under which readBursts files the record.
class TESSARIN_API RCMBurstAttribute : public RCMNode {
    METADATA_NODE(RCMBurstAttribute, IJSONObjectEx, L"SAR_Product_BurstAttributes")
    METADATA(int, BottomRightLine, L"bottomRightLine")
    METADATA(int, BottomRightPixel, L"bottomRightPixel", Optional)
    METADATA(int, Burst, L"burst")
    METADATA(int, TopLeftLine, L"topLeftLine")
    METADATA(int, TopLeftPixel, L"topLeftPixel")
    METADATA(std::string, Beam, L"beam")
};

// Groups the bursts of an image by beam. The map owns the burst records, so pointers taken from it
// are valid only as long as their owner lives.
class TESSARIN_API RCMGRDBurstMap : public RCMPerPole {
    using Bursts = Owned<ByText<std::vector<const RCMBurstAttribute*>>>;
    // Bursts of one beam stay in the order in which they were read. If three entries have the
    // beams A, B and A, the result holds two bursts under A and one under B, and the place in the
    // vector isn't the burst number; use GetBurst for that.
    Bursts readBursts();

    // NumberOfBeams and NumberOfEntries are read as stored, not counted from the map. In the
    // example of two bursts under A and one under B, the map has two keys but three entries in
    // all.
    METADATA_NODE(RCMGRDBurstMap, IJSONObjectEx)
    METADATA(int, NumberOfBeams, L"numberOfBeams")
    METADATA(int, NumberOfEntries, L"numberOfEntries")
    METADATA_MEMBER(Bursts, BurstAttributes, readBursts())  // by beam
};

// Quality figures that lie directly in the chirp object, next to its coefficients. That is why
// this type names the same property as RCMChirp and why RCMChirp gets it with readPart, without a
// key of its own.
class TESSARIN_API RCMChirpQuality : public RCMNode {
    METADATA_NODE(RCMChirpQuality, IJSONObjectEx, L"SAR_Product_Chirp")
    METADATA(bool, ReplicaQualityValid, L"replicaQualityValid")
    METADATA(double, CrossCorrelationPeakLoc, L"crossCorrelationPeakLoc")
    METADATA(double, CrossCorrelationWidth, L"crossCorrelationWidth")
    METADATA(double, IntegratedSideLobeRatio, L"integratedSideLobeRatio")
    METADATA(double, SideLobeLevel, L"sideLobeLevel")
};

// One chirp with its amplitude and phase coefficients. Pole is an ordinary field here, not the one
// of RCMPerPole, so there is no "All Polarizations" fallback.
class TESSARIN_API RCMChirp : public RCMNode {
    METADATA_NODE(RCMChirp, IJSONObjectEx, L"SAR_Product_Chirp")
    METADATA(double, ChirpPower, L"chirpPower")
    METADATA(int, Pulse, L"pulse")
    METADATA(std::string, Pole, L"pole")
    METADATA(std::vector<double>, AmplitudeCoefficients, L"amplitudeCoefficients")
    METADATA(std::vector<double>, PhaseCoefficients, L"phaseCoefficients")
    METADATA_MEMBER(Owned<const RCMChirpQuality*>, ChirpQuality, readPart<RCMChirpQuality>())
};

// Coefficients for converting between the two range geometries, valid for one azimuth time. They
// lead from ground range to slant range, the opposite direction to the class name, as their getter
// says. Several getters differ from their keys, such as GroundRangeOrigin, which is read from
// "gr0".
class TESSARIN_API RCMSlantRangeToGroundRange : public RCMNode {
    METADATA_NODE(RCMSlantRangeToGroundRange, IJSONObjectEx, L"SAR_Product_CoordinateConversion")
    METADATA(double, SlantRangeTimeToFirstRangeSample, L"slantRangeTime")
    METADATA(double, GroundRangeOrigin, L"gr0")
    METADATA(std::string, ZeroDopplerAzimuthTime, L"azimuthTime")
    METADATA(std::vector<double>, GroundToSlantRangeCoefficients, L"grsrCoefficients")
};

class TESSARIN_API RCMHyperFitPhaseErrorCorr : public RCMNode {
    METADATA_NODE(RCMHyperFitPhaseErrorCorr, IJSONObjectEx)
    METADATA(std::string, MidAcquisitionTime, L"midAcquisitionTime", Optional)
};

// Pulse repetition frequency from a given raw line on. Burst and Pole are Optional, so neither can
// serve as a sure key for looking up an entry; Beam and RawLine aren't marked so.
class TESSARIN_API RCMPrfInformation : public RCMNode {
    METADATA_NODE(RCMPrfInformation, IJSONObjectEx)
    METADATA(double, PulseRepetitionFrequency, L"pulseRepetitionFrequency")
    METADATA(int, Burst, L"burst", Optional)
    METADATA(int, RawLine, L"rawLine")
    METADATA(std::string, Beam, L"beam")
    METADATA(std::string, Pole, L"pole", Optional)
};

// The window function applied to the spectrum of the image: in azimuth one per beam, in range a single one, which is read from the
// properties of the product.
class TESSARIN_API RCMWindow : public RCMNode {
    // Constructor for the azimuth case, where each window is an object of its own. The next
    // constructor takes the product instead, and either then picks the second of its two
    // arguments.
    METADATA_NODE(RCMWindow, IJSONObjectEx, L"ImageGenerationParameters")
    explicit RCMWindow(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    // The need depends on the source too: an azimuth window must name its beam, but the single
    // range window belongs to no beam, so its absence there is no error.
    METADATA(std::string, Beam, L"beam", either(Required, Optional))
    METADATA(double, WindowCoefficient, either(L"windowCoefficient", L"SAR_Product_RangeWindowCoefficient"))
    METADATA(std::string, WindowName, either(L"windowName", L"SAR_Product_RangeWindowName"))
};

// Statistics of the raw data, with separate values for the imaginary and the real channel.
class TESSARIN_API RCMRawDataAnalysis : public RCMNode {
    // Joins two flat members into one map, so that "bias:Imaginary" and "bias:Real" become the
    // entries "Imaginary" and "Real" of Bias. Both keys are set whatever read returns, so finding
    // a key doesn't prove that the metadata had a value.
    template <class Value> ByText<Value> readChannels(const wchar_t* imaginary, const wchar_t* real) {
        ByText<Value> channels;
        channels["Imaginary"] = read<Value>(imaginary);
        channels["Real"] = read<Value>(real);
        return channels;
    }

    METADATA_NODE(RCMRawDataAnalysis, IJSONObjectEx, L"SAR_Product_RawDataAnalysis")
    METADATA_MEMBER(ByText<double>, Bias, readChannels<double>(L"bias:Imaginary", L"bias:Real"))
    METADATA_MEMBER(ByText<std::vector<double>>, RawDataHistogram,
                    readChannels<std::vector<double>>(L"rawDataHistogram:Imaginary", L"rawDataHistogram:Real"))
    METADATA_MEMBER(ByText<double>, StdDev, readChannels<double>(L"standardDeviation:Imaginary", L"standardDeviation:Real"))
    METADATA(double, GainImbalance, L"gainImbalance")
    METADATA(double, PhaseOrthogonality, L"phaseOrthogonality")
};

// One image of a scene. Its statistics are stored by polarisation, as three numbers: the first two for complex images, the third for
// detected ones; the others are NaN.
class TESSARIN_API RCMImageAttribute : public RCMNode {
public:
    // Leaves the three statistics maps empty; Init can fill them later from an object, but it
    // doesn't touch the scalar fields.
    RCMImageAttribute() = default;
    explicit RCMImageAttribute(IJSONObjectEx* object) : Fields(object, L"SAR_Product_ImageAttributes") {
        endReading();
        // Walks the object a second time, because keys such as "mean:HH" contain the polarisation
        // and can't be listed as fixed METADATA keys. It has to run in the body, after the
        // initialisers have set up the maps it fills.
        Init(object);
    }
    // Ignores members that aren't text and prefixes other than "ipdf", "mean" and "sigma". A
    // repeated call overwrites entries of the same polarisation and keeps the others. A sigma text
    // that can't be split gives E_INVALIDARG, while such a mean text is accepted.
    HRESULT Init(IJSONObjectEx* object);  // reads the statistics

    METADATA(double, IncAngFarRng, L"incAngFarRng")
    METADATA(double, IncAngNearRng, L"incAngNearRng")
    METADATA(double, SlantRangeFarEdge, L"slantRangeFarEdge")
    METADATA(double, SlantRangeNearEdge, L"slantRangeNearEdge")
    METADATA(int, LineOffset, L"lineOffset")
    METADATA(int, NumLines, L"numLines")
    METADATA(int, PixelOffset, L"pixelOffset")
    METADATA(int, SamplesPerLine, L"samplesPerLine")
    METADATA(std::string, Beam, L"beam", Optional)
    METADATA(std::string, SampleType, L"sampleType")
    METADATA_MEMBER(ByText<std::string>, Ipdf, {})  // image files
    METADATA_MEMBER(ByText<std::vector<double>>, Mean, {})
    METADATA_MEMBER(ByText<std::vector<double>>, Sigma, {})
};

// Ties a place in the image to a place on the ground. Line and Pixel are doubles, unlike the
// integer offsets of RCMImageAttribute, so a fractional position isn't cut off.
class TESSARIN_API RCMImageTiePoint : public RCMNode {
    METADATA_NODE(RCMImageTiePoint, IJSONObjectEx)
    METADATA(double, Height, L"height")
    METADATA(double, Latitude, L"latitude")
    METADATA(double, Longitude, L"longitude")
    METADATA(double, Line, L"line")
    METADATA(double, Pixel, L"pixel")
};

// Reads from the product, not from an object, because the points are an array property of the
// product itself. RCMGeographicInformation::readGrid creates it only after finding that array.
class TESSARIN_API RCMGeolocationGrid : public RCMNode {
    METADATA_NODE(RCMGeolocationGrid, IRadarSupportData)
    METADATA(Owned<std::vector<const RCMImageTiePoint*>>, ImageTiePoints, L"SAR_Product_GeolocationGridPoints")
};

// Each value is a separate property of the product, so there is no enclosing object to fetch;
// readPart builds this record from the source of its parent.
class TESSARIN_API RCMEllipsoidParameters : public RCMNode {
    METADATA_NODE(RCMEllipsoidParameters, IRadarSupportData)
    METADATA(std::string, EllipsoidName, L"SAR_Product_EllipsoidName")
    METADATA(double, GeodeticTerrainHeight, L"SAR_Product_GeodeticTerrainHeight")
    METADATA(double, SemiMajorAxis, L"SAR_Product_SemiMajorAxis")
    METADATA(double, SemiMinorAxis, L"SAR_Product_SemiMinorAxis")
    METADATA(std::vector<double>, DatumShiftParameters, L"SAR_Product_DatumShiftParameters")
};

// Geodetic half of a map tie point. The units lie beside the values under keys like "height:units"
// and are kept as text; nothing is converted here, so read them together with the numbers.
class TESSARIN_API RCMGeodeticCoordinate : public RCMNode {
    METADATA_NODE(RCMGeodeticCoordinate, IJSONObjectEx, L"GeodeticCoordinate")
    METADATA(double, Height, L"height")
    METADATA(double, Latitude, L"latitude")
    METADATA(double, Longitude, L"longitude")
    METADATA(std::string, HeightUnits, L"height:units")
    METADATA(std::string, LatitudeUnits, L"latitude:units")
    METADATA(std::string, LongitudeUnits, L"longitude:units")
};

// Map half of the same tie point. Its keys don't overlap with those of RCMGeodeticCoordinate, so
// both can be read from one object.
class TESSARIN_API RCMMapCoordinate : public RCMNode {
    METADATA_NODE(RCMMapCoordinate, IJSONObjectEx, L"MapCoordinate")
    METADATA(double, Easting, L"easting")
    METADATA(double, Northing, L"northing")
    METADATA(std::string, EastingUnits, L"easting:units")
    METADATA(std::string, NorthingUnits, L"northing:units")
};

// Splits one flat corner object into its geodetic and its map coordinates; both parts read from
// the object given to this node.
class TESSARIN_API RCMMapTiePoint : public RCMNode {
    METADATA_NODE(RCMMapTiePoint, IJSONObjectEx)
    METADATA_MEMBER(Owned<const RCMGeodeticCoordinate*>, GeodeticCoordinate, readPart<RCMGeodeticCoordinate>())
    METADATA_MEMBER(Owned<const RCMMapCoordinate*>, MapCoordinate, readPart<RCMMapCoordinate>())
};

// Corners of a map-projected image, read either from the "positioningInformation" object or from
// four properties of the product.
class TESSARIN_API RCMPositioningInformation : public RCMNode {
    using Corner = Owned<const RCMMapTiePoint*>;
    // Takes both names because they differ in word order: METADATA_EITHER would derive
    // "SAR_Product_UpperLeftCorner" from the getter, but the property is
    // "SAR_Product_CornerUpperLeft". The result is null if the corner is missing, so test it
    // before use.
    Corner readCorner(const wchar_t* member, const wchar_t* property);

    METADATA_NODE(RCMPositioningInformation, IJSONObjectEx)
    explicit RCMPositioningInformation(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    METADATA_MEMBER(Corner, UpperLeftCorner, readCorner(L"upperLeftCorner", L"SAR_Product_CornerUpperLeft"))
    METADATA_MEMBER(Corner, UpperRightCorner, readCorner(L"upperRightCorner", L"SAR_Product_CornerUpperRight"))
    METADATA_MEMBER(Corner, LowerRightCorner, readCorner(L"lowerRightCorner", L"SAR_Product_CornerLowerRight"))
    METADATA_MEMBER(Corner, LowerLeftCorner, readCorner(L"lowerLeftCorner", L"SAR_Product_CornerLowerLeft"))
};

// UTM parameters from an object or from the product. Both names are spelled out since the
// properties carry an extra "Utm": without it, the false easting would have the same derived name
// here and in RCMNspProjectionParameters.
class TESSARIN_API RCMUtmProjectionParameters : public RCMNode {
    METADATA_NODE(RCMUtmProjectionParameters, IJSONObjectEx)
    explicit RCMUtmProjectionParameters(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    METADATA(int, UtmZone, either(L"utmZone", L"SAR_Product_UtmZone"))
    METADATA(double, MapOriginFalseEasting, either(L"mapOriginFalseEasting", L"SAR_Product_UtmMapOriginFalseEasting"))
    METADATA(double, MapOriginFalseNorthing, either(L"mapOriginFalseNorthing", L"SAR_Product_UtmMapOriginFalseNorthing"))
    METADATA(std::string, Hemisphere, either(L"hemisphere", L"SAR_Product_UtmHemisphere"))
};

// Same scheme as RCMUtmProjectionParameters, with names of its own for the shared terms: Zone
// comes from "zone" or "SAR_Product_NspZone", not from the UTM zone.
class TESSARIN_API RCMNspProjectionParameters : public RCMNode {
    METADATA_NODE(RCMNspProjectionParameters, IJSONObjectEx)
    explicit RCMNspProjectionParameters(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    METADATA(double, CenterOfProjectionLatitude, either(L"centerOfProjectionLatitude", L"SAR_Product_CenterOfProjectionLatitude"))
    METADATA(double, CenterOfProjectionLongitude, either(L"centerOfProjectionLongitude", L"SAR_Product_CenterOfProjectionLongitude"))
    METADATA(double, MapOriginFalseEasting, either(L"mapOriginFalseEasting", L"SAR_Product_NspMapOriginFalseEasting"))
    METADATA(double, MapOriginFalseNorthing, either(L"mapOriginFalseNorthing", L"SAR_Product_NspOriginFalseNorthing"))
    METADATA(double, StandardParallels1, either(L"standardParallels1", L"SAR_Product_StandardParallels1"))
    METADATA(double, StandardParallels2, either(L"standardParallels2", L"SAR_Product_StandardParallels2"))
    METADATA(int, Zone, either(L"zone", L"SAR_Product_NspZone"))
};

// Map projection from one nested object or from flat properties of the product. The constructor
// used decides the form for the whole tree, including the sections.
class TESSARIN_API RCMMapProjection : public RCMNode {
    template <class Node> Owned<const Node*> readSection(const wchar_t* member, Need need = Required) {
        // In an object, a section is a nested member and is fetched by key. Among the properties
        // there is nothing to fetch, so the section is built on the same source and looks up its
        // own properties; member and need have no effect in that case.
        return either(true, false) ? read<Owned<const Node*>>(member, need) : readPart<Node>();
    }

    METADATA_NODE(RCMMapProjection, IJSONObjectEx)
    explicit RCMMapProjection(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    // The macro derives the property from the getter: BaseElevation is read from "baseElevation"
    // or "SAR_Product_BaseElevation". Renaming a getter in this list therefore changes which
    // property is read.
    METADATA_EITHER(double, BaseElevation, L"baseElevation", Optional)
    METADATA_EITHER(double, MapProjectionOrientation, L"mapProjectionOrientation")
    METADATA_EITHER(double, SatelliteHeading, L"satelliteHeading")
    METADATA_EITHER(std::string, ElevationCorrection, L"elevationCorrection")
    METADATA_EITHER(std::string, MapProjectionDescriptor, L"mapProjectionDescriptor")
    METADATA_EITHER(std::string, ProductOrientation, L"productOrientation")
    METADATA_EITHER(std::string, ResamplingKernel, L"resamplingKernel")
    METADATA_MEMBER(Owned<const RCMPositioningInformation*>, PositioningInformation,
                    readSection<RCMPositioningInformation>(L"positioningInformation"))
    METADATA_MEMBER(Owned<const RCMUtmProjectionParameters*>, UtmProjectionParameters,
                    readSection<RCMUtmProjectionParameters>(L"utmProjectionParameters", Optional))
    METADATA_MEMBER(Owned<const RCMNspProjectionParameters*>, NspProjectionParameters,
                    readSection<RCMNspProjectionParameters>(L"nspProjectionParameters", Optional))
};

// Coefficients of two quotients, one for the line and one for the pixel, each with a numerator and
// a denominator vector. The vectors are read independently and their lengths aren't compared here.
// Offsets and scales of lines and pixels are integers, those of ground coordinates doubles.
class TESSARIN_API RCMRationalFunctions : public RCMNode {
    METADATA_NODE(RCMRationalFunctions, IJSONObjectEx)
    explicit RCMRationalFunctions(IRadarSupportData* properties) : Fields(properties) { endReading(); }
    METADATA_EITHER(double, BiasError, L"biasError")
    METADATA_EITHER(double, HeightOffset, L"heightOffset")
    METADATA_EITHER(double, HeightScale, L"heightScale")
    METADATA_EITHER(double, LatitudeOffset, L"latitudeOffset")
    METADATA_EITHER(double, LatitudeScale, L"latitudeScale")
    METADATA_EITHER(double, LineFitQuality, L"lineFitQuality")
    METADATA_EITHER(int, LineOffset, L"lineOffset")
    METADATA_EITHER(int, LineScale, L"lineScale")
    METADATA_EITHER(double, LongitudeOffset, L"longitudeOffset")
    METADATA_EITHER(double, LongitudeScale, L"longitudeScale")
    METADATA_EITHER(double, PixelFitQuality, L"pixelFitQuality")
    METADATA_EITHER(int, PixelOffset, L"pixelOffset")
    METADATA_EITHER(int, PixelScale, L"pixelScale")
    METADATA_EITHER(double, RandomError, L"randomError")
    METADATA_EITHER(std::vector<double>, LineNumeratorCoefficients, L"lineNumeratorCoefficients")
    METADATA_EITHER(std::vector<double>, LineDenominatorCoefficients, L"lineDenominatorCoefficients")
    METADATA_EITHER(std::vector<double>, PixelNumeratorCoefficients, L"pixelNumeratorCoefficients")
    METADATA_EITHER(std::vector<double>, PixelDenominatorCoefficients, L"pixelDenominatorCoefficients")
};

#undef METADATA_EITHER

// Gathers what places the image on the ground. MapProjection and RationalFunctions are Optional
// and the grid can be null, so test each before following it.
class TESSARIN_API RCMGeographicInformation : public RCMNode {
    Owned<const RCMGeolocationGrid*> readGrid();

    METADATA_NODE(RCMGeographicInformation, IRadarSupportData)
    METADATA_MEMBER(Owned<const RCMEllipsoidParameters*>, EllipsoidParameters, readPart<RCMEllipsoidParameters>())
    METADATA_MEMBER(Owned<const RCMGeolocationGrid*>, GeolocationGrid, readGrid())  // null for map-projected products
    METADATA(Owned<const RCMMapProjection*>, MapProjection, L"SAR_Product_MapProjection", Optional)
    METADATA(Owned<const RCMRationalFunctions*>, RationalFunctions, L"SAR_Product_RationalFunctions", Optional)
};

using RCMStateVector = ICEYEStateVector;

// Attitude at one moment. The time stays text and the angles are passed on as stored, without
// conversion.
class TESSARIN_API RCMAttitudeAngles : public RCMNode {
    METADATA_NODE(RCMAttitudeAngles, IJSONObjectEx, L"SAR_Product_Attitudes")
    METADATA(double, Pitch, L"pitch")
    METADATA(double, Roll, L"roll")
    METADATA(double, Yaw, L"yaw")
    METADATA(std::string, TimeStamp, L"timeStamp")
};

}

}
