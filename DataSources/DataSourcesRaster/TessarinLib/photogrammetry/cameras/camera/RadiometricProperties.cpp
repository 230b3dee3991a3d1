/*
 * Collects the metadata for radiometric processing of a 16-bit image into one property set, and
 * reads or changes the quantity that a dataset delivers. QueryRadiometricProps opens an
 * ItemSource, checks the pixel type, copies the band items and then adds the items for the camera
 * kind it recognises; for other cameras the band items are all it returns. Optional items that are
 * absent are left out instead of causing an error. Changing the quantity type goes through
 * RadiometricQuantityTypeOperator, which is applied to the function tree.
 */
#include "photogrammetry/cameras/camera/RadiometricProperties.h"
#include "frame/ScopedHelpers.h"
#include "functions/Values.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/camera/CameraMetadata.h"
#include "photogrammetry/cameras/camera/ImageMetadata.h"
#include "photogrammetry/cameras/camera/LensDistortion.h"
#include "photogrammetry/cameras/camera/MultispectralCamera.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

// key is the name in the returned property set, source the name under which the dataset stores the
// item.
struct Item { const wchar_t *key, *source; };
// Read one by one in copyMultispectralItems, since the exposure time among them is validated and
// converted.
constexpr Item sensorItems[]{{L"BlackLevel", L"EXIF_BlackLevel"},
                             {L"ISOSpeed", L"EXIF_ISOSpeed"},
                             {L"ExposureTime", L"EXIF_ExposureTime"},
                             {L"VignettingCenter", L"XMP:Camera:VignettingCenter"},
                             {L"VignettingPolynomial", L"XMP:Camera:VignettingPolynomial"},
                             {L"VignettingPolynomial2DName", L"XMP:Camera:VignettingPolynomial2DName"},
                             {L"VignettingPolynomial2D", L"XMP:Camera:VignettingPolynomial2D"},
                             {L"RadiometricCalibration", L"XMP:MicaSense:RadiometricCalibration"}};
// Copied unchanged. The panel items have no metadata prefix, so their key and source are the same.
constexpr Item lightItems[]{{L"DateTimeOriginal", L"EXIF_DateTimeOriginal"},
                            {L"SubSecTime", L"EXIF_SubSecTime"},
                            {L"DLSYaw", L"XMP:DLS:Yaw"},
                            {L"DLSPitch", L"XMP:DLS:Pitch"},
                            {L"DLSRoll", L"XMP:DLS:Roll"},
                            {L"DLSSpectralIrradiance", L"XMP:DLS:SpectralIrradiance"},
                            {L"PanelReflectance", L"PanelReflectance"},
                            {L"PanelReflectanceFactor", L"PanelReflectanceFactor"}};
// Names in the result; the source has "FLIR:" in front, so "FLIR:PlanckB" is returned as
// "PlanckB".
constexpr const wchar_t* thermalItems[]{L"PlanckR1",
                                        L"PlanckB",
                                        L"PlanckF",
                                        L"PlanckO",
                                        L"PlanckR2",
                                        L"Emissivity",
                                        L"ObjectDistance",
                                        L"ReflectedApparentTemperature",
                                        L"AtmosphericTemperature",
                                        L"IRWindowTemperature",
                                        L"IRWindowTransmission",
                                        L"RelativeHumidity",
                                        L"AtmosphericTransAlpha1",
                                        L"AtmosphericTransAlpha2",
                                        L"AtmosphericTransBeta1",
                                        L"AtmosphericTransBeta2",
                                        L"AtmosphericTransX"};

// Reads metadata items of a file, or key properties of other datasets.
class ItemSource {
public:
    // Must succeed before read or copy is called. A dataset that is a GDAL dataset gets its
    // metadata loaded here once, and a failure of that fails the whole call; for others metadata
    // stays null.
    HRESULT open(IRasterDataset* dataset) {
        properties = query<IRasterKeyProperties>(dataset);
        if (!properties) return E_INVALIDARG;
        return query<IGdalDataset>(dataset) ? CameraUtil::QueryMetadata(dataset, &metadata) : S_OK;
    }
    // A null metadata set selects the key properties. An item that exists but is empty counts as
    // missing.
    bool read(const wchar_t* name, Variant& value) const {
        if (!metadata) return readItem(properties.get(), name, value);
        return metadata->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty();
    }
    // Leaves the key out of the target if the source lacks the item, so readers of the result must
    // expect gaps.
    void copy(const wchar_t* source, const wchar_t* key, IPropertySet* target) const {
        if (Variant value; read(source, value)) put(target, key, value);
    }

private:
    ComPtr<IRasterKeyProperties> properties;
    ComPtr<IPropertySet> metadata;
};

struct ImageForm { int32_t columns = 0, rows = 0, bands = 0; rstPixelType type = rstPixelUnknown; };

// Accepts 16-bit unsigned pixels only. The type starts as unknown, so a pixel type that could not
// be read is rejected too.
HRESULT readForm(IRasterDataset* dataset, ImageForm& form) {
    ComPtr<IRasterInfo> info;
    const auto source = query<IRawBlocks>(dataset);
    if (!source || source->get_RasterInfo(&info) < 0 || !info) return E_INVALIDARG;
    info->get_Columns(&form.columns);
    info->get_Rows(&form.rows);
    info->get_BandCount(&form.bands);
    info->get_PixelType(&form.type);
    return form.type == rstPixelU16 ? S_OK : RASTER_E_PIXELTYPE;
}

// The keys carry no band index, so with several bands a later value takes the place of an earlier
// one, item by item: if band 1 has a name but no wavelengths, its name stands beside the
// wavelengths of band 0.
String copyBandItems(IRasterKeyProperties* properties, int32_t bands, IPropertySet* target) {  // returns the last band's name
    String bandName;
    for (int32_t band = 0; band < bands; ++band)
        for (const wchar_t* name : {RasterDB::c_name_BandName, RasterDB::c_name_WavelengthMin, RasterDB::c_name_WavelengthMax}) {
            Variant value;
            if (properties->GetBandProperty(BString(name), band, &value) != S_OK || value.IsEmpty()) continue;
            put(target, name, value);
            // Compares addresses, which works because name is taken from the list of these very
            // constants.
            if (name == RasterDB::c_name_BandName && value.vt == VT_BSTR) bandName = value.Text();
        }
    return bandName;
}

HRESULT copyMultispectralItems(IRasterDataset* dataset, const ItemSource& source, const ImageForm& form, IPropertySet* target) {
    // Can be a constant because readForm has already rejected other pixel types.
    put(target, L"BitsPerSample", 16);
    for (const auto& [key, name] : sensorItems) {
        Variant value;
        if (!source.read(name, value)) continue;
        // The string_view compares the text; == on two pointers would compare addresses.
        if (name == std::wstring_view(L"EXIF_ExposureTime")) {
            double seconds = 0;
            // A missing exposure time is skipped above, but one that is present and unusable fails
            // the whole query. The negated comparison also catches NaN, which seconds <= 0 would
            // let through.
            if (VariantToDouble(value, seconds) != S_OK || !(seconds > 0)) return E_FAIL;
            value = Variant(seconds);
        }
        put(target, key, value);
    }
    put(target, L"ImageWidth", form.columns);
    put(target, L"ImageHeight", form.rows);
    double longitude = 0, latitude = 0, altitude = 0;
    // The three coordinates are stored together or not at all, and an image without a position is
    // not an error.
    if (CameraUtil::QueryGPSLocation(query<IDataset>(dataset).get(), longitude, latitude, altitude) >= 0) {
        put(target, L"GPSLongitude", longitude);
        put(target, L"GPSLatitude", latitude);
        put(target, L"GPSAltitude", altitude);
    }
    for (const auto& [key, name] : lightItems) source.copy(name, key, target);
    return S_OK;
}

// Shared by the two getters below. A property that is absent or cannot be converted to an integer
// gives E_FAIL and leaves *type as it was.
HRESULT readType(IRasterDataset* dataset, const wchar_t* name, int32_t* type) {
    return guarded([&]() -> HRESULT {
        const auto properties = query<IRasterKeyProperties>(dataset);
        Variant value;
        if (!properties) return E_INVALIDARG;
        if (!type) return E_POINTER;
        // Converts in place, so that lVal is the valid member whatever type the property was
        // stored as.
        if (properties->GetProperty(BString(name), &value) != S_OK || ChangeVariantType(&value, &value, 0, VT_I4) < 0) return E_FAIL;
        *type = value.lVal;
        return S_OK;
    });
}

}

namespace CameraUtil {

// The result is built in a local pointer and handed over at the end, so a failure halfway leaves
// *properties untouched.
HRESULT QueryRadiometricProps(IRasterDataset* dataset, IPropertySet** properties) {
    if (!properties) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        ItemSource source;
        ImageForm form;
        RETURN_IF_FAILED(source.open(dataset));
        RETURN_IF_FAILED(readForm(dataset, form));
        ComPtr<IPropertySet> result;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
        // Runs before the camera is known, because the band name decides below how much is copied.
        const String bandName = copyBandItems(query<IRasterKeyProperties>(dataset).get(), form.bands, result.get());
        const bool isRedEdge = IsDatasetRedEdge(dataset);
        if (isRedEdge || IsDatasetAltum(dataset)) {
            put(result.get(), L"Model", isRedEdge ? L"RedEdge" : L"Altum");
            // For a thermal band the result holds just the model and the band items. Case is
            // ignored, and a band without a name counts as not thermal.
            if (bandName.CompareNoCase(RasterDB::c_band_Thermal) != 0)
                RETURN_IF_FAILED(copyMultispectralItems(dataset, source, form, result.get()));
        } else if (IsDatasetRJPEG(dataset)) {
            put(result.get(), L"Model", L"RJPEG");
            // Reached only if neither RedEdge nor Altum matched.
            for (const wchar_t* name : thermalItems) source.copy(String(L"FLIR:") + name, name, result.get());
        }
        return result.copyTo(properties);
    });
}

HRESULT GetRadiometricQuantityType(IRasterDataset* dataset, int32_t* type) { return readType(dataset, L"RadiometricQuantityType", type); }
HRESULT GetSupportedRadiometricQuantityType(IRasterDataset* dataset, int32_t* type) {
    return readType(dataset, L"SupportedRadiometricQuantityType", type);
}

// Does not compare the type with the supported one; a caller that depends on this has to ask
// GetSupportedRadiometricQuantityType first.
HRESULT ChangeRadiometricQuantityType(IRasterDataset* dataset, int32_t type) {
    if (!dataset) return E_INVALIDARG;
    int32_t currentType = 0;
    // A dataset without the property counts as type 0, so a request for 0 then returns S_OK
    // without walking the tree.
    if (GetRadiometricQuantityType(dataset, &currentType) != S_OK) currentType = 0;
    if (currentType == type) return S_OK;
    RadiometricQuantityTypeOperator change(type);
    return ForeachDataset(dataset, &change);
}

}

}
