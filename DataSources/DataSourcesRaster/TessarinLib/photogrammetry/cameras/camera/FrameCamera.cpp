/*
 * Builds the transform that takes the pixels of a photograph to the ground. The second public
 * function only finds the camera's horizontal position and the height of the ground, then hands
 * both to the first one as a point with a Z. The first one works out the camera's height and
 * attitude, then the interior geometry: image size, pixel size, focal length and distortion. Its
 * helpers share a Sources structure and take the first source that yields a usable value. The
 * database camera has to be looked up before the pixel size and the focal length are asked for.
 * Film measures are in micrometres inside the transform, but in millimetres in the camera's
 * properties.
 */
#include "photogrammetry/cameras/camera/FrameCamera.h"
#include <cmath>
#include <vector>
#include "frame/Conversions.h"
#include "frame/ErrorChain.h"
#include "frame/ScopedHelpers.h"
#include "functions/Values.h"
#include "objects/property/fields.h"
#include "objects/spatialref/Projection.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/camera/CameraLookup.h"
#include "photogrammetry/cameras/camera/CameraMetadata.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

// Resource numbers of two message formats. The first is filled with a name as text and the second
// with a height as a double, so their placeholders must fit these types.
constexpr uint32_t wrongReferenceText = 312, lowAltitudeText = 313;

// Records the error under the transform's interface, so that a caller can fetch the description
// with GetErrorInfo. Callers return its result directly.
HRESULT addError(HRESULT code, const wchar_t* message = nullptr) {
    return RasterUtil::ChainError(nullptr, -1, code, IFrameXform::iid, L"::CreateFrameXform", message, nullptr);
}

// The fallback is returned for a null set, a missing property and one that is not read as a
// number. Callers pass NAN where 0 is a real value, as for a longitude, and keep 0 where it can
// stand for unknown, as for a focal length.
double numberOf(IPropertySet* properties, const wchar_t* name, double fallback = 0) {
    double number = fallback;
    return properties && GetPropertyAsDouble(properties, name, &number) == S_OK ? number : fallback;
}

// The value is converted in place, so an identifier stored as a number is found too. Whatever is
// missing or has no text form becomes an empty string.
String textOf(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    const bool found = properties && properties->GetProperty(BString(name), &value) == S_OK &&
                       VariantChangeTypeEx(&value, &value, 0, 0, VT_BSTR) >= 0;
    return found ? value.Text() : String(L"");
}

// A true VARIANT_BOOL is -1, not 1, hence the comparison with 0. A missing property is false, as
// is a value that is neither a Boolean nor an integer.
bool isTrue(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    if (!properties || properties->GetProperty(BString(name), &value) != S_OK) return false;
    return value.vt == VT_BOOL ? value.boolVal != 0 : value.IsInteger() && double(value) != 0;
}

// Inputs of the functions below.
struct Sources {
    ComPtr<IRasterDataset> image;
    ComPtr<IRasterKeyProperties> metadata;
    ComPtr<IPropertySet> orientation, camera, databaseCamera;  // any may be null; the last is from the built-in camera database
    // Held by reference, so the callback must outlive this structure. An empty function means that
    // nobody wants the reports.
    const CameraUtil::CameraWarning& warn;

    void report(const wchar_t* format, double value) const {
        if (warn) warn(FormatString(format, value));
    }
    String metadataText(const wchar_t* name) const {
        Variant value;
        return readItem(metadata.get(), name, value) && VariantChangeTypeEx(&value, &value, 0, 0, VT_BSTR) >= 0 ? value.Text()
                                                                                                                : String(L"");
    }
};

// Zero or less in either member means that the size is still unknown.
struct ImageSize { int32_t columns = 0, rows = 0; };

// Asks the dataset first, then the metadata, then the camera's properties, and moves on only while
// a side is not positive. The dataset comes first because the camera may describe a picture of
// another size than the one at hand.
ImageSize imageSize(const Sources& sources) {
    ImageSize size;
    queryImageSize(sources.image.get(), size.columns, size.rows);
    const auto isKnown = [&] { return size.columns > 0 && size.rows > 0; };
    if (!isKnown())
        if (const String columns = sources.metadataText(L"EXIF_PixelXDimension"); !columns.IsEmpty()) {
            // The rows are read only if there are columns, so a lone height in the metadata is not
            // used.
            size.columns = columns.AsLong();
            if (const String rows = sources.metadataText(L"EXIF_PixelYDimension"); !rows.IsEmpty()) size.rows = rows.AsLong();
        }
    if (!isKnown())
        for (const auto& [name, count] : {std::pair{L"columns", &size.columns}, std::pair{L"rows", &size.rows}}) {
            // Each side is replaced on its own, and one that the camera does not give keeps its
            // earlier value. The caller rejects a size that is still incomplete.
            Variant value;
            if (sources.camera && sources.camera->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty() &&
                VariantChangeTypeEx(&value, &value, 0, 0, VT_I4) >= 0)
                *count = value.lVal;
        }
    return size;
}

// The properties hold millimetres: 0.0044 becomes 4.4. A pixel size of 0 counts as unknown and
// lets the next source answer. Only the two values taken from the image are reported, since they
// are less certain than a description of the camera.
double pixelSize(const Sources& sources) {  // micrometres; 0 if unknown
    for (const auto& set : {sources.camera, sources.databaseCamera})
        if (const double size = numberOf(set.get(), L"pixelsize") * 1000; size > 0) return size;
    // The height of a pixel is queried but not used: the caller applies the one size to both
    // directions, so pixels are taken to be square.
    double size = 0, height = 0;
    if (CameraUtil::QueryPixelSize(sources.image.get(), size, height) == S_OK && size > 0) {
        sources.report(
            L"Cannot query pixel size from input camera properties or built-in camera database. Use value queried from image Exif data: %.3f µm.",
            size);
        return size;
    }
    if (CameraUtil::EstimatePixelSize(sources.image.get(), size) == S_OK && size > 0) {
        sources.report(
            L"Cannot query pixel size from input camera properties or built-in camera database. Use value estimated from image Exif data: %.3f µm.",
            size);
        return size;
    }
    return 0;
}

// Unlike pixelSize, this keeps the unit of the properties, and the caller multiplies by 1000.
double focalLength(const Sources& sources) {  // millimetres; 0 if unknown
    for (const auto& set : {sources.camera, sources.databaseCamera})
        if (const double length = numberOf(set.get(), L"focallength"); length > 0) return length;
    Variant value;
    double length = 0;
    // Written as !(length > 0) so that NaN is refused as well as zero and negative lengths.
    if (!readItem(sources.metadata.get(), L"EXIF_FocalLength", value) || VariantToDouble(value, length) != S_OK || !(length > 0)) return 0;
    sources.report(
        L"Cannot query focal length from input camera properties or built-in camera database. Use value queried from image Exif data: %.3f mm.",
        length);
    return length;
}

// Yaw is measured from true north; omega, phi and kappa from grid north. Both directions are in degrees clockwise from the plane's y axis.
HRESULT setAttitude(IFrameXform* frame, IPropertySet* orientation, double trueNorth, double mapNorth) {
    // Roll, pitch and yaw count only if all three are present. Otherwise omega, phi and kappa are
    // used, with 0 for a missing one, so an empty orientation gives a camera that looks straight
    // down with its top towards grid north.
    double roll = 0, pitch = 0, yaw = 0;
    if (orientation && GetPropertyAsDouble(orientation, L"roll", &roll) == S_OK &&
        GetPropertyAsDouble(orientation, L"pitch", &pitch) == S_OK && GetPropertyAsDouble(orientation, L"yaw", &yaw) == S_OK)
        return frame->SetRollPitchYaw(roll, pitch, yaw, trueNorth, VARIANT_TRUE);
    constexpr double degree = M_PI / 180;
    double m[9];  // as roll, pitch and yaw, which can be measured from any direction
    rotationFromAngles(numberOf(orientation, L"omega") * degree, numberOf(orientation, L"phi") * degree,
                       numberOf(orientation, L"kappa") * degree, m);
    // With omega and phi 0, a kappa of -30 degrees becomes a yaw of 30, because kappa counts the
    // other way round. The hypotenuse is never negative, which keeps the pitch between -90 and 90
    // degrees. These angles are in radians, as is the direction of north here, so the last
    // argument differs from the call above.
    return frame->SetRollPitchYaw(std::atan2(-m[2], m[8]), std::atan2(m[5], std::hypot(m[3], m[4])), std::atan2(m[3], m[4]),
                                  mapNorth * degree, VARIANT_FALSE);
}

// The camera's height, with the same datum as the ground's.
double cameraHeight(const Sources& sources, double ground, double flightHeight) {
    // NAN marks an altitude that is not given, since 0 is a valid one at the coast.
    double altitude = numberOf(sources.orientation.get(), L"alt", NAN);
    if (std::isnan(altitude)) {
        double longitude, latitude;
        // QueryGPSLocation can succeed without an altitude and then returns -9999, which must not
        // be taken for a height.
        if (CameraUtil::QueryGPSLocation(query<IDataset>(sources.image).get(), longitude, latitude, altitude) < 0 || altitude == -9999)
            altitude = NAN;
    }
    // With the ground at 450 and a flight height of 100 this is 550. An altitude of 120 measured
    // from the ground gives 570 below, while without that flag it is used as it stands.
    if (std::isnan(altitude)) return flightHeight + ground;
    return isTrue(sources.orientation.get(), L"IsAltitudeFlightHeight") ? altitude + ground : altitude;
}

// Starts from the coefficients the transform already has, so that any beyond the sixth survive.
// The first six are overwritten, with 0 for those the camera does not give.
HRESULT setDistortion(IFrameXform* frame, IPropertySet* camera) {
    Variant array;
    std::vector<double> numbers;
    RETURN_IF_FAILED(frame->get_DistortionCoefficients(&array));
    numbersOf(array, numbers);
    numbers.resize(std::max<size_t>(numbers.size(), 6));
    // The factors follow from the power of the radius each term is multiplied by. A radius in
    // micrometres is 1000 times as large, so k1, which goes with its square, shrinks by 1e6: 2e-3
    // becomes 2e-9.
    constexpr struct {
        const wchar_t* name;
        double unit;
    } coefficients[]{{L"k0", 1}, {L"k1", 1e-6}, {L"k2", 1e-12}, {L"k3", 1e-18}, {L"p1", 1e-3}, {L"p2", 1e-3}};
    for (int i = 0; i < 6; ++i)
        numbers[i] = numberOf(camera, coefficients[i].name) * coefficients[i].unit;  // from millimetres to micrometres
    RETURN_IF_FAILED(frame->put_ApplyDistortion(VARIANT_TRUE));
    RETURN_IF_FAILED(frame->put_DistortionModel(1));
    RETURN_IF_FAILED(frame->put_DistortionCoefficients(arrayValue(numbers)));
    // The direction can be set only through the newer interface. A transform without it keeps its
    // own direction, and that is no error.
    const auto frame2 = query<IFrameXform2>(frame);
    return frame2 ? frame2->put_DistortionDirection(1) : S_OK;
}

// An identifier in the orientation wins. Otherwise the serial numbers are joined, so that one body
// with two lenses makes two cameras: body A1 without a lens number gives "A1_Unknown". A lens
// number without a body gives an empty identifier.
String cameraID(const Sources& sources) {
    if (const String id = textOf(sources.orientation.get(), L"cameraid"); !id.IsEmpty()) return id;
    const String body = sources.metadataText(L"EXIF_BodySerialNumber"), lens = sources.metadataText(L"EXIF_LensSerialNumber");
    return body.IsEmpty() ? body : body + L"_" + (lens.IsEmpty() ? String(L"Unknown") : lens);
}

// A photograph that already has map coordinates is first transformed back to its pixels.
HRESULT prependPixelXform(IRasterDataset* image, IEnvelope* pixels, IFrameXform* frame, IGeodataXform** xform) {
    ComPtr<IEnvelope> extent;  // the native one, even if an earlier camera georeferences the image
    if (const auto dataset = query<IGeoDataset2>(image)) dataset->get_NativeExtent(&extent);
    if (!extent) return E_FAIL;
    ComPtr<IPolynomialXform> affine;
    ComPtr<ITransformationXform> container;
    ComPtr<IXformChain> chain;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, affine));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_TransformationXform, container));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_XformChain, chain));
    // Maps the extent onto the pixels edge by edge. For 400 x 300 cells of 2 m from (1000, 2000),
    // the top left corner (1000, 2600) becomes (-0.5, 0.5).
    RETURN_IF_FAILED(affine->DefineFromEnvelopes(extent.get(), pixels));
    RETURN_IF_FAILED(container->putref_Transformation(query<ITransformation>(affine).get()));
    // The order matters: the frame transform expects pixels, so the step from map coordinates to
    // pixels has to come first.
    RETURN_IF_FAILED(chain->Append(query<IGeodataXform>(container).get()));
    RETURN_IF_FAILED(chain->Append(query<IGeodataXform>(frame).get()));
    return queryTo(chain, xform);
}

// Uses the current extent, not the native one, so the result is on the ground if a transform
// already places the image there. Returns null if there is no usable extent, and carries no
// height.
ComPtr<IPoint> centreOf(IRasterDataset* image) {
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    WKSEnvelope box{};
    if (const auto dataset = query<IGeoDataset>(image)) dataset->get_Extent(&extent);
    if (!extent || extent->QueryWKSEnvelope(&box) != S_OK) return nullptr;
    extent->get_SpatialReference(&reference);
    return makePoint((box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2, reference.get());
}

// A vector one metre to the north, in map coordinates; (0, 1) if it cannot be computed.
WKSPoint metreNorth(IPoint* position, ISpatialReference* degrees) {
    ComPtr<ISpatialReference> map;
    Projection intoDegrees;
    WKSPoint point;
    position->get_SpatialReference(&map);
    position->QueryCoords(&point.x, &point.y);
    // Only a projected map can be turned or stretched against true north here. Geographic
    // coordinates get (0, 1), which placeCamera reads as true to scale with north at the top.
    if (!query<IProjectedCoordinateSystem>(map) || Projection::find(map.get(), degrees, nullptr, false, intoDegrees) < 0) return {0, 1};
    intoDegrees.project(1, &point);
    // At latitude 47.5 the step is 0.001 degrees, about 111 m, and starts at 47.499. At -33.5 both
    // step and length are negative, so the quotients below still point north.
    const double step = std::copysign(1e-3, point.y), length = step * 111200;  // metres; steps towards the equator, never over a pole
    WKSPoint ends[]{{point.x, point.y - step}, point};
    if (intoDegrees.reversed().project(2, ends) < 2) return {0, 1};
    // The length of this vector is the number of map units in a metre: about 1.48 for Mercator at
    // latitude 47.5 and 3.28 for feet.
    return {(ends[1].x - ends[0].x) / length, (ends[1].y - ends[0].y) / length};
}

// WGS 84 longitude and latitude, the coordinates in which GPS positions are given.
HRESULT makeDegrees(ComPtr<ISpatialReference>& degrees) {
    ComPtr<ISpatialReferenceFactory> factory;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory));
    return factory->CreateSpatialReference(4326, &degrees);
}

// Heights are in metres. If the map units are not (feet, or Mercator far from the equator), the camera is placed in a local ground plane
// with true north at the top, and its image is projected.
HRESULT placeCamera(IFrameXform* frame, IPoint* position, IPropertySet* orientation) {
    ComPtr<ISpatialReference> degrees;
    ComPtr<IPoint> cameraPosition;
    RETURN_IF_FAILED(makeDegrees(degrees));
    // Project changes a point in place. The copy keeps the caller's point in its own coordinates.
    RETURN_IF_FAILED(CloneAs(position, &cameraPosition));
    const WKSPoint metre = metreNorth(position, degrees.get());
    // With x before y, atan2 yields the angle clockwise from the y axis, as setAttitude expects.
    const double north = std::atan2(metre.x, metre.y) * 180 / M_PI;
    // Two percent leaves room for the scale error of ordinary metric projections and for the
    // rounded length of a degree, yet excludes feet and Mercator at middle latitudes.
    const bool isTrueToScale = std::abs(std::hypot(metre.x, metre.y) - 1) < 0.02;
    if (!isTrueToScale) RETURN_IF_FAILED(cameraPosition->Project(degrees.get()));
    // One of the two directions is 0 in either case. If true north lies 3 degrees clockwise from
    // the map's y axis, then in the local plane, where true north is up, grid north lies at -3.
    RETURN_IF_FAILED(setAttitude(frame, orientation, isTrueToScale ? north : 0, isTrueToScale ? 0 : -north));
    return frame->putref_CameraPosition(cameraPosition.get());
}

}

namespace CameraUtil {

HRESULT CreateFrameXform(IRasterDataset* image, IPoint* centre, double flightHeight, IPropertySet* cameras, IPropertySet* orientation,
                         IGeodataXform** xform, const CameraWarning& warn) {
    if (!image) return E_INVALIDARG;
    if (!xform) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        ComPtr<IFrameXform> frame;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_FrameXform, frame));

        Sources sources{.image = image,
                        .metadata = query<IRasterKeyProperties>(image),
                        .orientation = orientation,
                        .camera = {},
                        .databaseCamera = {},
                        .warn = warn};
        BString make, model;
        QueryMakeAndModel(image, &make, &model);
        GetCameraProperties(cameras, textOf(orientation, L"cameraid"), make, model, &sources.camera);

        // This is the caller's own point, not a copy, which is how the camera's height gets back
        // to the caller.
        const ComPtr<IPoint> position = centre ? ComPtr<IPoint>(centre) : centreOf(image);
        if (!position) return addError(RASTER_E_CAMERA_LOCATION);
        ComPtr<ISpatialReference> reference;
        double ground = 0;
        position->get_SpatialReference(&reference);
        // A centre computed from the extent has no ground height, and a point without a Z may
        // yield NaN. Both count as ground at 0.
        if (!centre || position->get_Z(&ground) < 0 || std::isnan(ground)) ground = 0;
        RETURN_IF_FAILED(query<IGeodataXform>(frame)->putref_SpatialReference(reference.get()));
        RETURN_IF_FAILED(frame->put_GroundHeight(ground));

        // The limit applies to the height above the ground, not to the altitude. A camera exactly
        // at the limit passes, and a limit of 0 or none switches the test off.
        const double height = cameraHeight(sources, ground, flightHeight), minFlightHeight = numberOf(orientation, L"MinimumFlightHeight");
        if (minFlightHeight > 0 && height - ground < minFlightHeight)
            return addError(E_FAIL, FormatString(RasterUtil::LoadStringW(lowAltitudeText), height - ground));
        // From here on the point's Z is the camera's height, even if a later step fails. A caller
        // who uses the point again must first set the ground height anew.
        RETURN_IF_FAILED(position->put_Z(height));
        RETURN_IF_FAILED(placeCamera(frame.get(), position.get(), orientation));

        ComPtr<ICameraDatabase> database;
        // The database is optional. If it cannot be created, its camera stays null and the
        // metadata answer instead.
        if (HxCreateInstance(CLSID_CameraDatabase, database) >= 0) database->FindCamera(Variant(image), &sources.databaseCamera);
        RETURN_IF_FAILED(frame->putref_PrincipalPoint(
            makePoint(numberOf(sources.camera.get(), L"x0") * 1000, numberOf(sources.camera.get(), L"y0") * 1000).get()));

        const auto [columns, rows] = imageSize(sources);
        if (columns <= 0 || rows <= 0) return addError(RASTER_E_IMAGE_SIZE);
        const double size = pixelSize(sources);
        if (!(size > 0)) return addError(RASTER_E_PIXEL_SIZE);
        // Pixel centres have whole coordinates and y points up, so the image starts half a pixel
        // outside (0, 0). The film is centred on the origin: 400 x 300 pixels of 10 µm reach from
        // -2000 to 2000 and from -1500 to 1500.
        const auto pixels = makeEnvelope(-0.5, 0.5 - rows, columns - 0.5, 0.5),
                   film = makeEnvelope(-columns * size / 2, -rows * size / 2, columns * size / 2, rows * size / 2);
        ComPtr<IPolynomialXform> interior;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, interior));
        RETURN_IF_FAILED(interior->DefineFromEnvelopes(pixels.get(), film.get()));
        RETURN_IF_FAILED(frame->putref_InteriorOrientation(interior.get()));

        const double focal = focalLength(sources);
        if (!(focal > 0)) return addError(RASTER_E_FOCAL_LENGTH);
        RETURN_IF_FAILED(frame->put_FocalLength(focal * 1000));
        RETURN_IF_FAILED(setDistortion(frame.get(), sources.camera.get()));
        RETURN_IF_FAILED(frame->put_CameraID(BString(cameraID(sources))));

        VARIANT_BOOL isGeoreferenced = VARIANT_FALSE;
        if (const auto datasetImpl = query<IRasterDatasetImpl>(image)) datasetImpl->get_IsGeoreferenced(&isGeoreferenced);
        // Without georeferencing the image's coordinates are its pixels already, and the frame
        // transform is returned alone.
        return isGeoreferenced ? prependPixelXform(image, pixels.get(), frame.get(), xform) : queryTo(frame, xform);
    });
}

HRESULT CreateFrameXform(IRasterDataset* image, ISpatialReference* target, double flightHeight, IPropertySet* cameras,
                         IPropertySet* orientation, IElevation* elevation, IGeodataXform** xform) {
    if (!image) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        ComPtr<ISpatialReference> degrees;
        RETURN_IF_FAILED(makeDegrees(degrees));

        const auto metadata = query<IRasterKeyProperties>(image);
        // Longitude and latitude fall back to the metadata separately. NAN marks the missing one,
        // since 0 is a valid coordinate.
        double x = numberOf(orientation, L"lon", NAN), y = numberOf(orientation, L"lat", NAN);
        if (std::isnan(x)) readPosition(metadata.get(), L"EXIF_GPSLongitude", x);
        if (std::isnan(y)) readPosition(metadata.get(), L"EXIF_GPSLatitude", y);
        if (std::isnan(x) || std::isnan(y)) return RASTER_E_CAMERA_LOCATION;
        // The size of the numbers decides what they are: (8.25, 47.5) is taken as degrees,
        // (500000, 5200000) as coordinates of the target.
        const auto position = makePoint(x, y, std::abs(x) <= 360 && std::abs(y) <= 90 ? degrees.get() : target);

        double ground = numberOf(orientation, L"z", NAN);
        if (std::isnan(ground) && elevation) {
            ComPtr<IPoint> copy;  // an elevation source transforms the point to its own coordinates
            RETURN_IF_FAILED(CloneAs(position.get(), &copy));
            // Outside its area the source has no height, and the ground is then set to 0 below.
            if (elevation->GetZ(copy.get(), &ground) != S_OK) ground = NAN;
        }
        RETURN_IF_FAILED(position->put_Z(std::isnan(ground) ? 0 : ground));
        if (target) {
            VARIANT_BOOL isEmpty = VARIANT_FALSE;
            const HRESULT status = position->Project(target);
            // Projecting a point outside the area of the target may succeed and leave the point
            // empty, so both are checked.
            position->get_IsEmpty(&isEmpty);
            if (status < 0 || isEmpty) {
                BString name;
                target->get_Name(&name);
                return addError(E_FAIL, FormatString(RasterUtil::LoadStringW(wrongReferenceText), static_cast<const wchar_t*>(name)));
            }
        }
        // The position's Z now holds the ground height that the other function reads from it. No
        // callback is passed, so values taken from the metadata are not reported.
        return CreateFrameXform(image, position.get(), flightHeight, cameras, orientation, xform);
    });
}
}

}
