/*
 * Gathers an image's metadata into a new property set from several sources: GDAL metadata domains,
 * the raster's key properties and the XMP packet. Two routes share the helpers. QueryEXIFMetadata
 * accepts function rasters, adds the raster's size and converts selected tags to numbers, while
 * QueryMetadata accepts only file datasets, leaves values as stored and adds the FLIR domain.
 * Sources are read in a fixed order because the same tag can come from a domain and then again
 * from the key properties. Missing items are skipped, and the caller's pointer is filled only as
 * the last step.
 */
#include "photogrammetry/cameras/camera/ImageMetadata.h"
#include "frame/ScopedHelpers.h"
#include "functions/Values.h"
#include "functions/tree/Visitors.h"
#include "objects/property/fields.h"
#include "paths/Opening.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace {

// How copyPhotoItems treats a value: Stored passes it on unchanged, Number makes it a double and
// Integer a VT_I4.
enum class Form { Stored, Number, Integer };

// Tags that QueryEXIFMetadata reads from the key properties. An entry without a form is Stored, so
// a new numeric tag must name its form to be converted.
constexpr struct { const wchar_t* name; Form form = Form::Stored; } photoItems[]{{L"EXIF_DateTimeOriginal"},
                                                                                 {L"EXIF_FocalLength", Form::Number},
                                                                                 {L"EXIF_FocalLengthIn35mmFilm", Form::Number},
                                                                                 {L"EXIF_PixelXDimension", Form::Integer},
                                                                                 {L"EXIF_PixelYDimension", Form::Integer},
                                                                                 {L"EXIF_FocalPlaneResolutionUnit"},
                                                                                 {L"EXIF_FocalPlaneXResolution", Form::Number},
                                                                                 {L"EXIF_FocalPlaneYResolution", Form::Number},
                                                                                 {L"EXIF_Model"},
                                                                                 {L"EXIF_Make"},
                                                                                 {L"EXIF_BlackLevelRepeatDim"},
                                                                                 {L"EXIF_BlackLevel"},
                                                                                 {L"EXIF_GPSImgDirection", Form::Number},
                                                                                 {L"EXIF_GPSImgDirectionRef"},
                                                                                 {L"EXIF_Orientation"}};
// Tags that QueryMetadata reads from the key properties, with no conversion. Focal lengths are
// absent here, so in that route they come only from the metadata domains.
constexpr const wchar_t* cameraItems[]{L"EXIF_Model",          L"EXIF_Make",       L"EXIF_PixelXDimension", L"EXIF_PixelYDimension",
                                       L"EXIF_BlackLevelRepeatDim", L"EXIF_BlackLevel", L"EXIF_BitsPerSample"};

// Keeps the prefix from being doubled: callers turn "FocalLength" into "EXIF_FocalLength" but
// leave "EXIF_FocalLength" as it is. Case is ignored.
bool isExif(const String& name) { return name.BeginsWithNoCase(L"EXIF_"); }

// Calls take(name, value) for each metadata item of the domain, which may be missing.
template <class Take> void eachItem(IGdalDataset* file, const wchar_t* domain, const Take& take) {
    ComPtr<IPropertySet> items;
    Variant names, values;
    // The upper bound of a SAFEARRAY is inclusive, hence the <= in the loop below. An empty array
    // has the bound -1, so the loop then does not run.
    int32_t last = -1;
    if (file->GetMetadata(BString(domain), &items) < 0 || !items || items->GetAllProperties(&names, &values) < 0 || !names.Array() ||
        !values.Array() || SafeArrayGetUBound(names.Array(), 1, &last) < 0)
        return;
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        // Names and values are parallel arrays, but the bound comes from names alone. If values
        // were shorter, the read would fail and the item would be skipped. Both variables are
        // declared inside the loop because SafeArrayGetElement hands out a copy that must be
        // released on each round.
        if (SafeArrayGetElement(names.Array(), &i, &name) >= 0 && SafeArrayGetElement(values.Array(), &i, &value) >= 0)
            take(String(name), value);
    }
}

void copyPhotoItems(IRasterKeyProperties* properties, IPropertySet* metadata) {
    for (const auto& [name, form] : photoItems) {
        Variant value;
        double number = 0;
        if (!readItem(properties, name, value)) continue;
        if (form == Form::Number) {
            // A value that can't be converted is skipped, not reported, so whatever the EXIF
            // domain has already put under this name stays in the set.
            if (VariantToDouble(value, number) != S_OK) continue;
            value = Variant(number);
        } else if (form == Form::Integer && ChangeVariantType(&value, &value, 0, VT_I4) < 0) continue;
        put(metadata, name, value);
    }
}

// The domain "xml:XMP" holds one property of the same name whose text is the whole XML packet. A
// missing or unparsable packet adds nothing and is no error for the caller.
void copyPacket(IGdalDataset* file, IPropertySet* metadata) {
    ComPtr<IPropertySet> items;
    Variant packet;
    XmlDocument document;
    if (file->GetMetadata(L"xml:XMP"_bstr, &items) < 0 || !items || items->GetProperty(L"xml:XMP"_bstr, &packet) < 0 ||
        packet.vt != VT_BSTR || !document.Load(packet.Text()))
        return;
    for (const XmlNode& description : document.Select(L"/x:xmpmeta/rdf:RDF/rdf:Description")) {
        // XMP lets a simple property be written as an attribute of rdf:Description or as a child
        // element. Both forms give the same key, for example "XMP:Camera:PrincipalPoint", so
        // readers need not know which one the camera used.
        for (const auto& [name, text] : description.Attributes()) put(metadata, String(L"XMP:") + name, Variant(text));
        for (const XmlNode& child : description.Children()) put(metadata, String(L"XMP:") + child.Name(), Variant(child.Text()));
    }
}

// A dataset that is itself a GDAL file is returned directly. Otherwise the function tree is walked
// with the finder, and the caller must check for null in case there is no file in it.
ComPtr<IGdalDataset> firstFile(IRasterDataset* dataset) {
    if (const auto file = query<IGdalDataset>(dataset)) return file;
    RasterUtil::FindGdalDatasetOperator finder;
    ForeachDataset(dataset, &finder);
    return finder.dataset;
}

}

namespace CameraUtil {

HRESULT QueryEXIFMetadata(IRasterDataset* dataset, IPropertySet** metadata) {
    return guarded([&]() -> HRESULT {
        // Lives until the lambda returns, so it also covers the number conversions in
        // copyPhotoItems.
        const LocaleC locale;
        const auto file = dataset ? firstFile(dataset) : nullptr;
        const auto dataset2 = query<IRasterDataset2>(dataset);
        if (!file || !dataset2) return E_INVALIDARG;
        if (!metadata) return E_POINTER;
        const auto result = createObject<IPropertySet>(CLSID_PropertySet);
        if (!result) return E_OUTOFMEMORY;

        ComPtr<IRaster> raster;
        int32_t columns = 0, rows = 0, bands = 0;
        RETURN_IF_FAILED(dataset2->CreateFullRaster(&raster));
        // Width and height stay 0 if the raster doesn't offer IRasterProps, as does the band count
        // below without its interface. The keys are put in any case.
        if (const auto size = query<IRasterProps>(raster)) size->get_Width(&columns), size->get_Height(&rows);
        if (const auto collection = query<IRasterBandCollection>(dataset)) collection->get_Count(&bands);
        put(result.get(), L"width", columns);
        put(result.get(), L"height", rows);
        put(result.get(), L"planes", bands);
        eachItem(file.get(), L"EXIF", [&](const String& name, const Variant& value) {
            put(result.get(), isExif(name) ? name : String(L"EXIF_") + name, value);
        });
        // Must follow the EXIF domain: both can supply a tag such as EXIF_FocalLength, and the
        // converted number has to be put after the stored value.
        copyPhotoItems(query<IRasterKeyProperties>(dataset).get(), result.get());
        copyPacket(file.get(), result.get());
        // Nothing is written to the caller's pointer before this point, so an earlier failure
        // leaves it untouched.
        return result.copyTo(metadata);
    });
}

HRESULT QueryMetadata(IRasterDataset* dataset, IPropertySet** metadata) {
    return guarded([&]() -> HRESULT {
        // A reference of its own, because useMainFile may replace the dataset it is given. The
        // interfaces used for reading are therefore queried only after that call, although the
        // file check comes before it.
        ComPtr<IRasterDataset> image = dataset;
        if (!query<IGdalDataset>(image)) return E_INVALIDARG;
        RETURN_IF_FAILED(useMainFile(image));
        const auto file = query<IGdalDataset>(image);
        const auto properties = query<IRasterKeyProperties>(image);
        if (!file || !properties) return E_INVALIDARG;
        if (!metadata) return E_POINTER;
        const auto result = createObject<IPropertySet>(CLSID_PropertySet);
        if (!result) return E_FAIL;
        // Unlike QueryEXIFMetadata, this adds no prefix: items whose names don't already begin
        // with "EXIF_" are dropped.
        for (const wchar_t* domain : {L"", L"EXIF"})
            eachItem(file.get(), domain, [&](const String& name, const Variant& value) {
                if (isExif(name)) put(result.get(), name, value);
            });
        // Read after the domains, so where both have a tag, the value from the key properties is
        // put second.
        for (const wchar_t* name : cameraItems)
            if (Variant value; readItem(properties.get(), name, value)) put(result.get(), name, value);
        copyPacket(file.get(), result.get());
        // "PlanckR1" becomes "FLIR:PlanckR1", the form in which IsDatasetRJPEG looks for it among
        // key properties.
        eachItem(file.get(), L"FLIR", [&](const String& name, const Variant& value) {
            put(result.get(), isExif(name) ? name : String(L"FLIR:") + name, value);
        });
        return result.copyTo(metadata);
    });
}

HRESULT QueryMetadata(const wchar_t* path, IPropertySet** metadata) {
    if (!path) return E_INVALIDARG;
    if (!metadata) return E_POINTER;
    return guarded([&]() -> HRESULT {
        ComPtr<IRasterDataset> dataset;
        // Has to be set before the dataset is opened below, since the JPEG driver needs it to read
        // the FLIR domain. If the configuration object can't be created, the image is still
        // opened.
        if (const auto options = createObject<IGdalConfiguration>(CLSID_GdalConfiguration))
            options->SetOption(L"JPEG_READ_FLIR"_bstr, L"YES"_bstr);
        RETURN_IF_FAILED(RasterUtil::OpenRasterDataset(path, &dataset));
        return QueryMetadata(dataset.get(), metadata);
    });
}

}

}
