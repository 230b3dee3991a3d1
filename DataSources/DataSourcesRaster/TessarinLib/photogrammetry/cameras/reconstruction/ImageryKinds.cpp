/*
 * Tells the kind of imagery in a mosaic dataset from its first image, and decides which kinds are
 * supported. The image leads to its geodata transform and that to the sensor transform, whose type
 * separates satellite from frame images. Frame images are then divided by the image type of the
 * dataset, the interior orientation and the camera properties of the image. Whatever cannot be
 * determined on this path stays "UNKNOWN".
 */
#include "photogrammetry/cameras/reconstruction/ImageryKinds.h"
#include <cmath>
#include <limits>
#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "functions/inputs/Footprints.h"
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "util/RasterDB.h"
#include "util/SensorTransforms.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t *unknown = L"UNKNOWN", *satellite = L"SATELLITE", *aerialDigital = L"AERIAL_DIGITAL",
                        *aerialScanned = L"AERIAL_SCANNED", *conventional = L"UAV_CONVENTIONAL", *multispectral = L"UAV_MULTISPECTRAL",
                        *thermal = L"UAV_THERMAL";

// Returns null for a null dataset, one that is not a mosaic dataset, and one without a matching
// item.
ComPtr<IUnknown> firstImage(IDataset* dataset) {
    const auto mosaic = query<IMosaicDataset>(dataset);
    ComPtr<IUnknown> selector, item;
    if (!mosaic || mosaic->get_ItemSelector(&selector) < 0) return {};
    if (const auto items = query<IMosaicItemSelector>(selector); items && items->get_FirstItem(L"Category = 1"_bstr, &item) < 0) return {};
    return item;
}

// A property that is missing or cannot be converted to a boolean counts as not set.
bool isSet(IUnknown* image, const wchar_t* name) {
    Variant value;
    return readItem(query<IRasterKeyProperties>(image).get(), name, value) && ChangeVariantType(&value, &value, 0, VT_BOOL) >= 0 &&
           value.boolVal != VARIANT_FALSE;
}

// Only a scanner rotates an image relative to its film.
bool isRotatedOnFilm(IFrameXform* frame) {
    ComPtr<IGeodataXform> interior;
    Variant coefficients;
    std::vector<double> a;
    frame->get_InteriorOrientation(&interior);
    const auto polynomial = query<IPolynomialXform>(interior);
    // Expects the six terms of a first-order polynomial: a[1] and a[2] are the column and row
    // terms of one film axis, a[4] and a[5] those of the other. Any other form counts as not
    // rotated.
    if (!polynomial || polynomial->get_Coefficients(norvTransformForward, &coefficients) < 0 || coefficients.vt != (VT_ARRAY | VT_R8) ||
        SafeArrayGetDim(coefficients.parray) != 2 || !numbersOf(coefficients, a) || a.size() != 6)
        return false;
    // Compares shares of the sum, so the pixel size does not matter. Terms 1 and 0.5 have shares
    // 2/3 and 1/3 and mix; 1 and 0 do not. A quarter turn leaves one term per axis, so it does not
    // count either.
    const auto mixes = [](double x, double y) {
        const double sum = std::abs(x) + std::abs(y);
        constexpr double tolerance = std::numeric_limits<double>::epsilon();
        return std::abs(x) / sum > tolerance && std::abs(y) / sum > tolerance;
    };
    // Tested first, because `mixes` would divide zero by zero for an axis without terms.
    const bool hasBothAxes = std::abs(a[1]) + std::abs(a[2]) > 0 && std::abs(a[4]) + std::abs(a[5]) > 0;
    return hasBothAxes && (mixes(a[1], a[2]) || mixes(a[4], a[5]));
}

const wchar_t* kindOfFrame(const String& imageType, IUnknown* image, IFrameXform* frame) {
    const auto isType = [&](std::initializer_list<const wchar_t*> names) {
        return std::any_of(names.begin(), names.end(), [&](const wchar_t* name) { return imageType.CompareNoCase(name) == 0; });
    };
    // Comes before the frame camera test, so a rotated image is scanned whatever its type says.
    if (isType({RasterDB::c_value_ScannedAerial, RasterDB::c_RasterType_ScannedAerial}) || isRotatedOnFilm(frame)) return aerialScanned;
    if (isType({RasterDB::c_value_FrameCamera, RasterDB::c_RasterType_FrameCamera})) return aerialDigital;
    // An image with both camera properties is thermal. One with neither is conventional, even if
    // its image type is an unknown text.
    if (isSet(image, L"ThermalCamera")) return thermal;
    return isSet(image, L"MultispectralCamera") ? multispectral : conventional;
}

}

namespace SRUtil {

HRESULT GetDatasetType(IDataset* dataset, wchar_t** kind) {
    if (!kind) return E_POINTER;
    // These values remain if there is no image. The result of `guarded` is not used, so a failure
    // after the image was found gives "UNKNOWN" with S_OK.
    const wchar_t* datasetType = unknown;
    HRESULT result = S_FALSE;
    guarded([&] {
        const auto image = firstImage(dataset);
        if (!image) return;
        result = S_OK;
        ComPtr<IGeodataXform> xform, sensor;
        ComputeGeodataXform(image.get(), &xform);
        if (xform) GetSensorXform(xform.get(), &sensor);
        if (query<IRPCXform>(sensor)) datasetType = satellite;
        else if (const auto frame = query<IFrameXform>(sensor)) {
            Variant type;
            // The image type belongs to the mosaic dataset, while the camera properties are read
            // from the image.
            readItem(query<IRasterKeyProperties>(dataset).get(), L"ImageType", type);
            const bool isText = !type.IsEmpty() && ChangeVariantType(&type, &type, 0, VT_BSTR) >= 0;
            datasetType = kindOfFrame(isText ? type.Text() : String(L""), image.get(), frame.get());
        }
    });
    RETURN_IF_FAILED(answer(datasetType, kind));
    return result;
}

HRESULT IsDatasetTypeSupported(const wchar_t* datasetType, int16_t* supported, wchar_t** message) {
    // Set before the first return, so the caller gets a value for an empty kind too, which yields
    // no message.
    RETURN_IF_FAILED(answer(VARIANT_FALSE, supported));
    if (!datasetType || !*datasetType) return S_FALSE;
    if (CompareNoCase(datasetType, aerialDigital) == 0 || CompareNoCase(datasetType, conventional) == 0) {
        *supported = VARIANT_TRUE;
        return S_OK;
    }
    constexpr uint32_t messageID = 466;
    // A failure to load or return the text replaces S_FALSE.
    if (message)
        if (const HRESULT status = guarded([&] { return answer(RasterUtil::LoadStringW(messageID), message); }); status < 0) return status;
    return S_FALSE;
}

}

}
