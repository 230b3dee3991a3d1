// The records of Capella products, each read from a JSON object.
#pragma once
#include <utility>
#include "sar/foundation/SARUtilString.h"
#include "sar/metadata/MetadataFields.h"
#include "sar/metadata/StateVector.h"

inline namespace tessarin {

namespace MetadataUtil {

// Record types compare their own Type_ with this to decide which members apply. Where the answer
// is no, the key becomes nullptr and the member is not read, rather than being reported as
// missing.
inline bool isNamed(const std::string& text, const char* name) { return SARUtilString::Compare(true, text.c_str(), name) == 0; }

class TESSARIN_API CapellaGeometry : public MetadataNode<Typed> {
    using Rings = std::vector<std::vector<std::pair<double, double>>>;  // latitude and longitude

    // Type is read as plain text and does not influence how readRings() treats the coordinates.
    METADATA_NODE(CapellaGeometry, IJSONObjectEx)
    METADATA(std::string, Type, L"type")
    METADATA_MEMBER(Rings, Coordinates, readRings())

private:
    Rings readRings();
};

// Reads the one key "coefficients" in two shapes, depending on Dimension_, which therefore has to
// be declared above both members. With dimension 2 and [[1, 2], [3, 4]], Coefficients1D gets a
// null key and Coefficients2D becomes {{1, 2}, {3, 4}}. With dimension 1 and [5, 6],
// Coefficients1D becomes {5, 6} and readRows() returns no rows.
class TESSARIN_API CapellaPolynomial : public MetadataNode<Typed> {
    using Rows = std::vector<std::vector<double>>;

    METADATA_NODE(CapellaPolynomial, IJSONObjectEx)
    METADATA(int, Degree, L"degree")
    METADATA(int, Dimension, L"dimension")
    METADATA(std::string, Type, L"type")
    METADATA(std::vector<double>, Coefficients1D, Dimension_ == 1 ? L"coefficients" : nullptr)
    METADATA_MEMBER(Rows, Coefficients2D, readRows())

private:
    Rows readRows();
};

// Serves both the receiving and the transmitting antenna of CapellaCollect. The beam pattern is a
// nested polynomial record with its own type and dimension.
class TESSARIN_API CapellaAntenna : public MetadataNode<Typed> {
    METADATA_NODE(CapellaAntenna, IJSONObjectEx)
    METADATA(double, AzimuthBeamwidth, L"azimuth_beamwidth")
    METADATA(double, ElevationBeamwidth, L"elevation_beamwidth")
    METADATA(double, Gain, L"gain")
    METADATA(Owned<const CapellaPolynomial*>, BeamPattern, L"beam_pattern")
};

class TESSARIN_API CapellaCenterPixel : public MetadataNode<Typed> {
    METADATA_NODE(CapellaCenterPixel, IJSONObjectEx)
    METADATA(double, IncidenceAngle, L"incidence_angle")
    METADATA(double, LookAngle, L"look_angle")
    METADATA(double, SquintAngle, L"squint_angle")
    METADATA(std::string, CenterTime, L"center_time")
    METADATA(std::vector<double>, TargetPosition, L"target_position")
};

// Type_ decides which one of the two descriptions is read, so it must stay the first member. For
// any other type both remain unread, and Type is all that the record tells.
class TESSARIN_API CapellaCoordinateSystem : public MetadataNode<Typed> {
    METADATA_NODE(CapellaCoordinateSystem, IJSONObjectEx)
    METADATA(std::string, Type, L"type")
    METADATA(std::string, Wkt, isNamed(Type_, "wkt") ? L"wkt" : nullptr)
    METADATA(std::vector<double>, LocalTangentPlane, isNamed(Type_, "local_tangent_plane") ? L"local_tangent_plane" : nullptr)
};

class TESSARIN_API CapellaPointing : public MetadataNode<Typed> {
    METADATA_NODE(CapellaPointing, IJSONObjectEx)
    METADATA(std::string, Time, L"time")
    METADATA(std::vector<double>, Attitude, L"attitude")
};

class TESSARIN_API CapellaPrf : public MetadataNode<Typed> {
    // The third argument repeats the property under which CapellaRadar finds the list of these
    // records; the same holds for the other records that have one.
    METADATA_NODE(CapellaPrf, IJSONObjectEx, L"SAR_Product_Prf")
    METADATA(double, Prf, L"prf")
    METADATA(std::vector<std::string>, StartTimestamps, L"start_timestamps")
};

class TESSARIN_API CapellaQuantization : public MetadataNode<Typed> {
    METADATA_NODE(CapellaQuantization, IJSONObjectEx, L"SAR_Product_Quantization")
    METADATA(int, Dpga, L"dpga")
    METADATA(int, SampleBits, L"sample_bits")
    METADATA(std::string, Type, L"type")
};

// The arrangement of lines and samples in time ("slant_plane") or in space; each type has its own members.
class TESSARIN_API CapellaImageGeometry : public MetadataNode<Typed> {
    // Type_ and then SurfaceType_ select the keys, so these two must be declared before the
    // members that depend on them. A "surface" of type "affine" reads geotransform and
    // coordinate_system; one of type "equispace" reads dx, dy, x0, y0 and coordinate_system. The
    // type "geotransform" reads the same two keys as the affine surface, but no surface_type.
    METADATA_NODE(CapellaImageGeometry, IJSONObjectEx, L"SAR_Product_ImageGeometry")
    METADATA(std::string, Type, L"type")
    METADATA(std::string, FirstLineTime, ofSlantPlane(L"first_line_time"))
    METADATA(double, DeltaLineTime, ofSlantPlane(L"delta_line_time"))
    METADATA(double, RangeToFirstSample, ofSlantPlane(L"range_to_first_sample"))
    METADATA(double, DeltaRangeTime, ofSlantPlane(L"delta_range_sample"))  // metres, despite the getter's name
    METADATA(std::string, SurfaceType, ofSurface(L"surface_type"))
    METADATA(double, Dx, ofEqualSpacing(L"dx"))
    METADATA(double, Dy, ofEqualSpacing(L"dy"))
    METADATA(double, X0, ofEqualSpacing(L"x0"))
    METADATA(double, Y0, ofEqualSpacing(L"y0"))
    METADATA(std::vector<double>, GeoTransform,
             isNamed(Type_, "geotransform") || isNamed(SurfaceType_, "affine") ? L"geotransform" : nullptr)
    METADATA(Owned<const CapellaCoordinateSystem*>, CoordinateSystem,
             isNamed(Type_, "geotransform") ? L"coordinate_system" : ofSurface(L"coordinate_system"))
    METADATA(Owned<const CapellaPolynomial*>, DopplerCentroidPolynomial, ofSlantPlane(L"doppler_centroid_polynomial"))

private:
    // Returns the key itself or nullptr, for use as the key argument of a member.
    const wchar_t* ofSlantPlane(const wchar_t* key) const { return isNamed(Type_, "slant_plane") ? key : nullptr; }
    const wchar_t* ofSurface(const wchar_t* key) const { return isNamed(Type_, "surface") ? key : nullptr; }
    // Does not need to test Type_: surface_type is read only for a "surface", so SurfaceType_
    // can't be "equispace" for another type.
    const wchar_t* ofEqualSpacing(const wchar_t* key) const { return isNamed(SurfaceType_, "equispace") ? key : nullptr; }
};

// Fills itself by hand instead of through field macros, because each group of axes is an object
// inside the object and goes to the array that axesOf() names.
class TESSARIN_API CapellaStateVector : public StateVectorNode {
public:
    CapellaStateVector() = default;
    // A constructor can't return the HRESULT of Init. Whoever needs it should construct an empty
    // vector and call Init.
    explicit CapellaStateVector(IJSONObjectEx* object) { Init(object); }
    HRESULT Init(IJSONObjectEx* object);
};

class TESSARIN_API CapellaTerrainModel : public MetadataNode<Typed> {
    // Type is more than a description here: CapellaImage uses it as the key of its map of terrain
    // models.
    METADATA_NODE(CapellaTerrainModel, IJSONObjectEx, L"SAR_Product_TerrainModels")
    METADATA(std::string, Link, L"link")
    METADATA(std::string, Name, L"name")
    METADATA(std::string, Type, L"type")
};

// Holds pulse parameters along with the start timestamps they belong to. If reading the list of
// these records leaves an entry in the status, CapellaRadar skips its separate Prf list.
class TESSARIN_API CapellaTimeVaryingParameters : public MetadataNode<Typed> {
    METADATA_NODE(CapellaTimeVaryingParameters, IJSONObjectEx, L"SAR_Product_TimeVaryingParams")
    METADATA(double, Prf, L"prf")
    METADATA(double, PulseBandwidth, L"pulse_bandwidth")
    METADATA(double, PulseDuration, L"pulse_duration")
    METADATA(int, Rank, L"rank")
    METADATA(std::vector<std::string>, StartTimestamps, L"start_timestamps")
};

class TESSARIN_API CapellaWindow : public MetadataNode<Typed> {
    using ParameterMap = std::map<std::string, Variant>;

    // One type for the azimuth and the range window; only the property read by CapellaImage tells
    // them apart.
    METADATA_NODE(CapellaWindow, IJSONObjectEx)
    METADATA(double, BroadeningFactor, L"broadening_factor")
    METADATA(std::string, Name, L"name")
    METADATA_MEMBER(ParameterMap, Parameters, {})  // no product has any
};

}

}
