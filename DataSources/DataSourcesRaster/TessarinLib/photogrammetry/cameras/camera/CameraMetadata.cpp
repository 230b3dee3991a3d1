/*
 * Reads position, pixel size, make and model, time and flight identifier of a photograph from its
 * metadata. Small readers reduce a missing or unusable item to one marker: NaN, -1, 0 or false.
 * The public functions test this marker and then fail, or report the gap by a flag or a default
 * value. The position is read from the main file if the dataset is a subdataset.
 */
#include "photogrammetry/cameras/camera/CameraMetadata.h"
#include <cerrno>
#include <cmath>
#include <cwchar>
#include "frame/ScopedHelpers.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace {

bool parseInteger(const wchar_t* text, int base, int32_t& number) {
    wchar_t* end = nullptr;
    // wcstoll sets errno on overflow but does not reset it, so an older error must be cleared
    // first.
    errno = 0;
    const long long value = std::wcstoll(text, &end, base);
    // Text behind the digits is accepted. A value beyond 32 bits fails instead of being cut off,
    // and the number is then unchanged.
    if (end == text || errno == ERANGE || value < INT32_MIN || value > INT32_MAX) return false;
    number = int32_t(value);
    return true;
}

// 0 above sea level, 1 below; -1 if unknown. The item may be a string like "0x01".
int32_t altitudeReference(const Variant& value) {
    int32_t reference = -1;
    if (value.IsNumeric()) return int32_t(value);
    if (value.vt != VT_BSTR) return -1;
    const String text = value.Text();
    // The base is explicit because base 0 would read a leading zero as octal.
    return parseInteger(text, text.BeginsWithNoCase(L"0x") ? 16 : 10, reference) ? reference : -1;
}

int32_t integerItem(IRasterKeyProperties* properties, const wchar_t* name) {
    Variant value;
    // A missing item and one that cannot be converted both give 0, which the callers reject.
    return readItem(properties, name, value) && VariantChangeTypeEx(&value, &value, 0, 0, VT_I4) >= 0 ? value.lVal : 0;
}

bool positiveItem(IRasterKeyProperties* properties, const wchar_t* name, double& number) {
    Variant value;
    // Callers divide by some of these numbers, so 0 does not count as a value. The number may have
    // changed even if the result is false.
    return readItem(properties, name, value) && VariantToDouble(value, number) == S_OK && number > 0;
}

void readSignedAngle(IRasterKeyProperties* properties, const wchar_t* name, const wchar_t* plus, const wchar_t* minus, double& angle,
                     bool* noReference) {
    angle = NAN;
    readPosition(properties, name, angle);
    const String reference = readText(properties, String(name) + L"Ref");
    // A missing item reads as an empty string, which matches neither letter, so the flag becomes
    // true.
    if (noReference) *noReference = reference.CompareNoCase(plus) != 0 && reference.CompareNoCase(minus) != 0;
}
}

namespace CameraUtil {

HRESULT QueryGPSLocation(IDataset* dataset, double& longitude, double& latitude, double& altitude, bool* noLongitudeReference,
                         bool* noLatitudeReference, bool* noAltitudeReference) {
    return guarded([&]() -> HRESULT {
        auto image = query<IRasterDataset>(dataset);
        if (!image) return E_INVALIDARG;
        RETURN_IF_FAILED(useMainFile(image));
        const auto properties = query<IRasterKeyProperties>(image);
        if (!properties) return E_INVALIDARG;
        const LocaleC locale;
        readSignedAngle(properties.get(), L"EXIF_GPSLongitude", L"E", L"W", longitude, noLongitudeReference);
        readSignedAngle(properties.get(), L"EXIF_GPSLatitude", L"N", L"S", latitude, noLatitudeReference);
        Variant height, referenceItem;
        readItem(properties.get(), L"EXIF_GPSAltitudeRef", referenceItem);
        const int32_t reference = altitudeReference(referenceItem);
        // This stays if the height is missing. The sign changes only after a successful read, so
        // the marker cannot become 9999.
        altitude = -9999;
        if (readItem(properties.get(), L"EXIF_GPSAltitude", height) && VariantToDouble(height, altitude) == S_OK && reference == 1)
            altitude = -altitude;
        if (noAltitudeReference) *noAltitudeReference = reference != 0 && reference != 1;
        return S_OK;
    });
}

HRESULT QueryPixelSize(IRasterDataset* dataset, double& width, double& height) {
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        const auto properties = query<IRasterKeyProperties>(dataset);
        if (!properties) return E_INVALIDARG;
        constexpr double micrometres[]{0, 0, 25400, 10000, 1000, 1};  // inch, centimetre, millimetre, micrometre
        const int32_t unit = integerItem(properties.get(), L"EXIF_FocalPlaneResolutionUnit");
        double x = 0, y = 0;
        // A missing unit is 0 and ends here. The range test also keeps the index inside the table.
        if (unit < 2 || unit > 5 || !positiveItem(properties.get(), L"EXIF_FocalPlaneXResolution", x) ||
            !positiveItem(properties.get(), L"EXIF_FocalPlaneYResolution", y))
            return E_FAIL;
        // With 2500 pixels per centimetre, 10000 / 2500 gives 4 micrometres.
        width = micrometres[unit] / x;
        height = micrometres[unit] / y;
        return S_OK;
    });
}

HRESULT EstimatePixelSize(IRasterDataset* dataset, double& size) {
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        const auto properties = query<IRasterKeyProperties>(dataset);
        double focal = 0, focal35 = 0;
        if (!properties || !positiveItem(properties.get(), L"EXIF_FocalLength", focal) ||
            !positiveItem(properties.get(), L"EXIF_FocalLengthIn35mmFilm", focal35))
            return E_INVALIDARG;
        // The sizes are held as double so that their squares cannot overflow: 50000 squared is
        // beyond a 32-bit integer.
        const double width = integerItem(properties.get(), L"EXIF_PixelXDimension"),
                     height = integerItem(properties.get(), L"EXIF_PixelYDimension");
        if (width < 1 || height < 1) return E_INVALIDARG;
        // With 10 mm, an equivalent of 20 mm and 8000 x 6000 pixels, the sensor diagonal is 21.635
        // mm for 10000 pixels, which gives 2.1635 micrometres.
        size = focal / focal35 * 43.27 / std::sqrt(width * width + height * height) * 1000;  // 43.27 mm: the diagonal of 35 mm film
        return S_OK;
    });
}

HRESULT QueryMakeAndModel(IRasterDataset* dataset, wchar_t** make, wchar_t** model) {
    if (!dataset) return E_INVALIDARG;
    if (!make || !model) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const auto properties = query<IRasterKeyProperties>(dataset);
        // Without the item interface both strings are empty, and the result is still S_OK. Both
        // are complete before either output is set.
        BString makeText(readText(properties.get(), L"EXIF_Make")), modelText(readText(properties.get(), L"EXIF_Model"));
        *make = makeText.Detach();
        *model = modelText.Detach();
        return S_OK;
    });
}

HRESULT QueryDateTimeOriginal(IPropertySet* metadata, double* date) {
    if (!metadata) return E_INVALIDARG;
    if (!date) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        Variant value;
        metadata->GetProperty(L"EXIF_DateTimeOriginal"_bstr, &value);
        // A missing item leaves the value empty, so this test covers it along with items of other
        // types.
        if (value.vt != VT_BSTR) return S_FALSE;
        // Colon and blank both separate, so "2021:06:15 10:30:45" gives the six parts.
        const DelimitedList fields(value.Text(), L": ");
        int32_t parts[6]{};
        if (fields.Count() < 6) return S_FALSE;
        for (int i = 0; i < 6; ++i)
            if (!parseInteger(fields.Item(i), 10, parts[i])) return S_FALSE;
        ComPtr<ITime> time;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Time, time));
        // A part that the time object refuses ends the call with its error, before the date is
        // set.
        RETURN_IF_FAILED(time->put_Year(parts[0]));
        RETURN_IF_FAILED(time->put_Month(parts[1]));
        RETURN_IF_FAILED(time->put_Day(parts[2]));
        RETURN_IF_FAILED(time->put_Hour(parts[3]));
        RETURN_IF_FAILED(time->put_Minute(parts[4]));
        RETURN_IF_FAILED(time->put_Second(parts[5]));
        return time->get_Value(date);
    });
}

HRESULT QueryFlightID(IRasterDataset* dataset, wchar_t** id) {
    return guarded([&]() -> HRESULT {
        const auto properties = query<IRasterKeyProperties>(dataset);
        if (!properties) return E_INVALIDARG;
        if (!id) return E_POINTER;
        for (const wchar_t* name : {L"XMP:MicaSense:FlightId", L"XMP:Camera:FlightUUID"}) {
            Variant value;
            if (!readItem(properties.get(), name, value) || value.vt != VT_BSTR) continue;
            const String text = value.Text();
            // The first item that is a string decides: if it is empty, the next name is not tried.
            // An item of another type is passed over.
            return text.IsEmpty() ? E_FAIL : answer(text, id);
        }
        return E_FAIL;
    });
}

}

}
