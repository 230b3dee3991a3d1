/*
 * Picks one camera or one orientation out of loaded property sets and works out the UTM zone for a
 * position. The lookups answer S_FALSE when nothing fits and keep errors for unusable arguments.
 * The functions for a photograph, a dataset and a stereo pair each reduce their input to one
 * longitude and latitude and pass it to the overload for a position, which gets the zone from
 * ComputeUTMZone and wraps it into 1 to 60.
 */
#include "photogrammetry/cameras/camera/CameraLookup.h"
#include <cmath>
#include "frame/ScopedHelpers.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace {

// A value that is not a string reads as empty, which isAccepted takes as unknown.
String textOf(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    return properties->GetProperty(BString(name), &value) == S_OK && value.vt == VT_BSTR ? value.Text() : String(L"");
}

bool areSame(const String& a, const wchar_t* b) { return a.CompareNoCase(b) == 0; }

bool isAccepted(IPropertySet* camera, const String& id, const String& make, const String& model) {
    const String cameraID = textOf(camera, L"cameraid");
    // Two known identifiers settle it alone: if they differ, equal make and model do not help.
    if (!id.IsEmpty() && !cameraID.IsEmpty()) return areSame(cameraID, id);
    if (make.IsEmpty() || model.IsEmpty()) return true;
    const String cameraMake = textOf(camera, L"make"), cameraModel = textOf(camera, L"model");
    return cameraMake.IsEmpty() || cameraModel.IsEmpty() || (areSame(cameraMake, make) && areSame(cameraModel, model));
}

bool centreOf(IEnvelope* extent, WKSPoint& centre) {
    WKSEnvelope box{};
    if (!extent || extent->QueryWKSEnvelope(&box) != S_OK) return false;
    centre = {(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2};
    return true;
}

// The centre of a satellite image, in degrees.
HRESULT centreOnGround(IGeodataXform* xform, IEnvelope* extent, WKSPoint& centre) {
    if (!query<IRPCXform>(xform) && !query<IADSXform>(xform)) return E_INVALIDARG;
    if (!centreOf(extent, centre)) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    extent->get_SpatialReference(&reference);
    // An extent in degrees already gives the answer. Otherwise the transformation replaces the
    // centre in place by its ground position.
    return query<IGeographicCoordinateSystem>(reference) ? S_OK : xform->Transform(norvTransformForward, 1, &centre);
}

// The result is at least -180 and less than 180: 190 becomes -170, and 180 becomes -180.
double normalized(double longitude) { return longitude - 360 * std::floor((longitude + 180) / 360); }

}

namespace CameraUtil {

HRESULT GetCameraProperties(IPropertySet* cameras, const wchar_t* id, const wchar_t* make, const wchar_t* model, IPropertySet** camera) {
    if (!cameras) return E_INVALIDARG;
    if (!camera) return E_POINTER;
    return guarded([&]() -> HRESULT {
        Variant list;
        // Without "cameras", the set is itself the only camera.
        if (cameras->GetProperty(L"cameras"_bstr, &list) != S_OK)
            return isAccepted(cameras, id, make, model) ? queryTo(cameras, camera) : S_FALSE;
        const auto array = query<IVariantArray>(list.Object());
        int32_t count = 0;
        // Make and model are not used to choose from a list. An empty list is an error too, not
        // S_FALSE.
        if (String(id).IsEmpty() || !array || array->get_Count(&count) < 0 || count < 1) return E_INVALIDARG;
        for (int32_t i = 0; i < count; ++i) {
            Variant element;
            array->get_Element(i, &element);
            const auto candidate = query<IPropertySet>(element.Object());
            if (candidate && areSame(textOf(candidate.get(), L"cameraid"), id)) return candidate.copyTo(camera);
        }
        return S_FALSE;
    });
}

HRESULT GetOrientation(IPropertySet* orientations, const wchar_t* imagePath, IPropertySet** orientation) {
    if (!orientations || !imagePath) return E_INVALIDARG;
    if (!orientation) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto findEntry = [&](const String& key) {
            Variant value;
            if (orientations->GetProperty(BString(key), &value) != S_OK) return false;
            query<IPropertySet>(value.Object()).copyTo(orientation);
            return true;
        };
        const FileSystemPath path(imagePath);
        const String name = path.GetBaseName();
        // The most exact key goes first, so an entry for the full path wins over one for the bare
        // name.
        if (findEntry(path.Text()) || findEntry(path.GetFile()) || findEntry(name)) return S_OK;
        int32_t start = name.Length();
        while (start > 0 && name[start - 1] >= L'0' && name[start - 1] <= L'9') --start;
        // A name of digits only was already looked up as a whole, and its zeros are not stripped:
        // "0042.JPG" does not find "42".
        if (start == 0 || start == name.Length()) return S_FALSE;
        const String digits = name.Mid(start);
        // The number stays text, so a long one cannot overflow. At least one digit is kept: "0042"
        // becomes "42", and "000" becomes "0".
        int32_t zeros = 0;
        while (zeros + 1 < digits.Length() && digits[zeros] == L'0') ++zeros;
        return findEntry(digits) || findEntry(digits.Mid(zeros)) ? S_OK : S_FALSE;
    });
}

HRESULT ComputeUTMZone(double longitude, double latitude, int32_t& zone) {
    zone = 0;
    // The comparisons are negated so that NaN fails as well. The zone is then 0.
    if (!(std::abs(longitude) <= 360) || !(std::abs(latitude) <= 90)) return E_FAIL;
    // Longitude 8.25 gives floor(188.25 / 6) + 1 = 32, and 200 gives 64.
    zone = int32_t(std::floor((longitude + 180) / 6)) + 1;
    // Zone 32 is wider to the west here: longitude 4 would otherwise be in zone 31.
    if (latitude >= 56 && latitude < 64 && longitude >= 3 && longitude < 12) zone = 32;  // Norway
    if (latitude >= 72 && latitude < 84 && longitude >= 0 && longitude < 42)
        zone = longitude < 9 ? 31 : longitude < 21 ? 33 : longitude < 33 ? 35 : 37;  // Svalbard
    return S_OK;
}

HRESULT CreateUTMZoneSpatialReference(double longitude, double latitude, ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return guarded([&]() -> HRESULT {
        int32_t zone = 0;
        RETURN_IF_FAILED(ComputeUTMZone(longitude, latitude, zone));
        // Brings 61 back to 1 and 64 to 4. The inner + 60 is for longitudes below -180, where the
        // remainder is negative: -1 becomes 59.
        zone = ((zone - 1) % 60 + 60) % 60 + 1;
        ComPtr<ISpatialReferenceFactory> factory;
        ComPtr<IProjectedCoordinateSystem> system;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory));
        // The EPSG codes are 32601 to 32660 for the northern zones and 32701 to 32760 for the
        // southern ones. The equator counts as north.
        RETURN_IF_FAILED(factory->CreateProjectedCoordinateSystem((latitude >= 0 ? 32600 : 32700) + zone, &system));
        return queryTo(system, reference);
    });
}

HRESULT CreateUTMZoneSpatialReference(const wchar_t* imagePath, ISpatialReference** reference) {
    if (!imagePath) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IGdalDataset> image;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, image));
        RETURN_IF_FAILED(image->Open(BString(imagePath), 0));
        const LocaleC locale;
        const auto properties = query<IRasterKeyProperties>(image);
        // NaN marks a missing item, because 0 is a valid angle and readPosition does not touch the
        // value then.
        double longitude = NAN, latitude = NAN;
        readPosition(properties.get(), L"EXIF_GPSLongitude", longitude);
        readPosition(properties.get(), L"EXIF_GPSLatitude", latitude);
        return std::isnan(longitude) || std::isnan(latitude) ? E_INVALIDARG : CreateUTMZoneSpatialReference(longitude, latitude, reference);
    });
}

HRESULT CreateUTMZoneSpatialReference(IGeoDataset* dataset, ISpatialReference** reference) {
    if (!dataset) return E_INVALIDARG;
    ComPtr<ISpatialReference> datasetReference;
    ComPtr<IEnvelope> extent;
    WKSPoint centre;
    dataset->get_SpatialReference(&datasetReference);
    dataset->get_Extent(&extent);
    if (!query<IGeographicCoordinateSystem>(datasetReference) || !centreOf(extent.get(), centre)) return E_INVALIDARG;
    return CreateUTMZoneSpatialReference(centre.x, centre.y, reference);
}

HRESULT CreateStereoSpatialReferenceUTM(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right, IEnvelope* rightExtent,
                                        ISpatialReference** reference) {
    return guarded([&]() -> HRESULT {
        WKSPoint a, b;
        RETURN_IF_FAILED(centreOnGround(left, leftExtent, a));
        RETURN_IF_FAILED(centreOnGround(right, rightExtent, b));
        // Centres at 179.25 and -177.75 differ by -357, which becomes 3. The midpoint 180.75
        // becomes -179.25, in zone 1.
        const double difference = normalized(b.x - a.x);  // across the 180th meridian if that is shorter
        return CreateUTMZoneSpatialReference(normalized(a.x + difference / 2), (a.y + b.y) / 2, reference);
    });
}
}

}
