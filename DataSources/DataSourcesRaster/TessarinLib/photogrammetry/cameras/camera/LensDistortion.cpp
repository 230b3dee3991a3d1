/*
 * Recognises certain cameras and describes lens geometry as a property set with a "Model" name and
 * a list of doubles. For datasets, the camera make selects a reader that parses the maker's XMP
 * items and converts them to pixels. For a frame transformation, the values are derived from its
 * interior orientation and distortion coefficients. The three sources order their coefficients
 * differently, but each passes them by name through describe, so the keys and not the positions
 * carry the meaning.
 */
#include "photogrammetry/cameras/camera/LensDistortion.h"
#include <cmath>
#include <vector>
#include "frame/Conversions.h"
#include "frame/ScopedHelpers.h"
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/camera/CameraMetadata.h"

inline namespace tessarin {

namespace {

// IsDatasetRJPEG requires all of these, so adding a name narrows what it accepts.
constexpr const wchar_t* planckConstants[]{L"PlanckR1", L"PlanckB", L"PlanckF", L"PlanckO", L"PlanckR2"};

// The make must match as a whole, but the model need only contain the part, so "RedEdge-M" counts
// as "RedEdge". Case is ignored in both. Any result other than S_OK means no match.
bool isCamera(IRasterDataset* dataset, const wchar_t* maker, const wchar_t* part) {
    BString make, model;
    return CameraUtil::QueryMakeAndModel(dataset, &make, &model) == S_OK && String(make).CompareNoCase(maker) == 0 &&
           String(model).FindNoCase(part) >= 0;
}

using Numbers = std::initializer_list<std::pair<const wchar_t*, double>>;

// Every number is stored as a double next to the text "Model", which tells the reader of the set
// which parameter convention applies.
HRESULT describe(const wchar_t* model, const Numbers& numbers, ComPtr<IPropertySet>& result) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
    put(result.get(), L"Model", model);
    for (const auto& [name, value] : numbers) put(result.get(), name, value);
    return S_OK;
}

HRESULT QueryMicaSenseDistortion(IRasterDataset* dataset, IRasterKeyProperties* metadata, IPropertySet** distortion) {
    double width = 0, height = 0;  // of a pixel
    if (CameraUtil::QueryPixelSize(dataset, width, height) != S_OK) return RASTER_E_PIXEL_SIZE;
    // Brings the pixel size to millimetres, the unit that the focal length is divided in below:
    // 3.75 becomes 0.00375.
    width /= 1000;
    height /= 1000;
    Variant value;
    readItem(metadata, L"XMP:Camera:PerspectiveFocalLength", value);
    const double focal = ToDouble(value, 0);
    // Zero is also what a missing focal length yields, so it gets its own error code before any
    // division.
    if (focal == 0) return RASTER_E_FOCAL_LENGTH;
    // With any other unit, or none, the focal length is taken to be in pixels already and is used
    // undivided.
    const bool inMillimetres = readText(metadata, L"XMP:Camera:PerspectiveFocalLengthUnits").CompareNoCase(L"mm") == 0;
    const DelimitedList point(readText(metadata, L"XMP:Camera:PrincipalPoint"), L", "),
        coefficients(readText(metadata, L"XMP:Camera:PerspectiveDistortion"), L", ");
    // Exact counts are required because the items are picked by position. A list of another length
    // would assign coefficients to the wrong keys.
    if (point.Count() != 2 || coefficients.Count() != 5) return E_FAIL;
    const auto k = [&](int32_t index) { return ToDouble(coefficients.Item(index)); };
    ComPtr<IPropertySet> result;
    // With a pixel of 0.00375 mm, a focal length of 5.4 mm gives fx = 1440. A principal point at
    // 2.4 mm gives 640 - 0.5 = 639.5, as the half pixel moves the origin from the corner of the
    // first pixel to its centre. In this list the three k values come before the two p values,
    // unlike in the DJI data.
    RETURN_IF_FAILED(describe(L"OpenCV Perspective",
                              {{L"fx", inMillimetres ? focal / width : focal},
                               {L"fy", inMillimetres ? focal / height : focal},
                               {L"cx", ToDouble(point.Item(0)) / width - 0.5},
                               {L"cy", ToDouble(point.Item(1)) / height - 0.5},
                               {L"k1", k(0)},
                               {L"k2", k(1)},
                               {L"k3", k(2)},
                               {L"p1", k(3)},
                               {L"p2", k(4)}},
                              result));
    return result.copyTo(distortion);
}

HRESULT QueryDJIDistortion(IRasterKeyProperties* metadata, IPropertySet** distortion) {
    // Yields 0 for an item that is missing or not numeric, which the test for positive values
    // below then rejects.
    const auto pixels = [&](const wchar_t* name) {
        Variant value;
        return readItem(metadata, name, value) && VariantChangeTypeEx(&value, &value, 0, 0, VT_R8) >= 0 ? value.dblVal : 0;
    };
    const double x = pixels(L"XMP:drone-dji:CalibratedOpticalCenterX"), y = pixels(L"XMP:drone-dji:CalibratedOpticalCenterY");
    const DelimitedList fields(readText(metadata, L"XMP:drone-dji:DewarpData"), L";,");  // a date, then the numbers
    // Written as !(x > 0) so that NaN is refused too. Ten fields are the date at index 0 and the
    // nine numbers read at 1 to 9.
    if (!(x > 0) || !(y > 0) || fields.Count() < 10) return E_FAIL;
    const auto d = [&](int32_t index) { return ToDouble(fields.Item(index)); };
    ComPtr<IPropertySet> result;
    // The stored centre is an offset from the calibrated optical centre: with x = 2640 and d(3) =
    // -12.5, cx is 2627.5. Here k3 comes last, after p1 and p2, so the indices can't be shared
    // with the MicaSense reader.
    RETURN_IF_FAILED(describe(L"OpenCV Perspective",
                              {{L"fx", d(1)},
                               {L"fy", d(2)},
                               {L"cx", d(3) + x},
                               {L"cy", d(4) + y},
                               {L"k1", d(5)},
                               {L"k2", d(6)},
                               {L"p1", d(7)},
                               {L"p2", d(8)},
                               {L"k3", d(9)}},
                              result));
    return result.copyTo(distortion);
}

}

namespace CameraUtil {

bool IsDatasetRedEdge(IRasterDataset* dataset) { return isCamera(dataset, L"MicaSense", L"RedEdge"); }
bool IsDatasetAltum(IRasterDataset* dataset) { return isCamera(dataset, L"MicaSense", L"Altum"); }
bool IsDatasetSequoia(IRasterDataset* dataset) { return isCamera(dataset, L"Parrot", L"Sequoia"); }

// True only if every Planck constant is found. The result of guarded is ignored on purpose of the
// bool return: each early exit leaves the answer false.
bool IsDatasetRJPEG(IRasterDataset* dataset) {
    bool hasAllConstants = false;
    guarded([&] {
        ComPtr<IRasterDataset> image = dataset;
        // May replace the image, so the file and its properties are queried afterwards.
        if (useMainFile(image) < 0) return;
        const auto file = query<IGdalDataset>(image);
        const auto properties = query<IRasterKeyProperties>(image);
        ComPtr<IPropertySet> thermal;
        if (file) file->GetMetadata(L"FLIR"_bstr, &thermal);
        // Checks only the source that will be read: the FLIR domain for a GDAL file, the key
        // properties for anything else. The domain uses bare names, while the key properties carry
        // the "FLIR:" prefix.
        if (file ? !thermal : !properties) return;
        hasAllConstants = std::all_of(std::begin(planckConstants), std::end(planckConstants), [&](const wchar_t* name) {
            Variant value;
            return (file ? thermal->GetProperty(BString(name), &value)
                         : properties->GetProperty(BString(String(L"FLIR:") + name), &value)) == S_OK;
        });
    });
    return hasAllConstants;
}

HRESULT QueryDistortionProps(IRasterDataset* dataset, IPropertySet** distortion) {
    return guarded([&]() -> HRESULT {
        const auto metadata = query<IRasterKeyProperties>(dataset);
        if (!metadata) return E_INVALIDARG;
        if (!distortion) return E_POINTER;
        // Stays in force through both readers, whose coefficients are parsed from text with
        // decimal points.
        const LocaleC locale;
        const String make = readText(metadata.get(), L"EXIF_Make");
        // Only this reader also needs the dataset, from which it gets the pixel size. Makes other
        // than these two end in E_FAIL.
        if (make.CompareNoCase(L"MicaSense") == 0) return QueryMicaSenseDistortion(dataset, metadata.get(), distortion);
        return make.CompareNoCase(L"DJI") == 0 ? QueryDJIDistortion(metadata.get(), distortion) : E_FAIL;
    });
}

HRESULT QueryDistortionProps(IFrameXform* frame, IPropertySet** distortion) {
    if (!frame) return E_INVALIDARG;
    if (!distortion) return E_POINTER;
    return guarded([&]() -> HRESULT {
        ComPtr<IPoint> centre;
        ComPtr<IGeodataXform> film;
        frame->get_PrincipalPoint(&centre);
        frame->get_InteriorOrientation(&film);
        const auto polynomial = query<IPolynomialXform>(film);
        // E_PENDING marks a frame whose orientation can't be used: no principal point, or a film
        // transformation that is not a polynomial and so has no coefficients to read.
        if (!centre || !polynomial) return E_PENDING;
        double x = 0, y = 0;
        centre->QueryCoords(&x, &y);

        Variant forward, lensDistortion;
        std::vector<double> a, k;
        RETURN_IF_FAILED(polynomial->get_Coefficients(norvTransformForward, &forward));
        RETURN_IF_FAILED(frame->get_DistortionCoefficients(&lensDistortion));
        // Six is the size of a first-order polynomial, three terms each for x and y. The lens list
        // needs six as well, because indices 1 to 5 are read below.
        if (!numbersOf(forward, a) || a.size() < 6 || !numbersOf(lensDistortion, k) || k.size() < 6) return E_PENDING;
        const size_t rowTerms = a.size() / 2;  // all terms of x come first
        // With six coefficients rowTerms is 3, so a[1] and a[4] are the x and y change per column.
        // Taking the length of that vector makes the step independent of film rotation: 0.003 and
        // 0.004 give 0.005. Terms above the first order are left out.
        const double column = std::hypot(a[1], a[rowTerms + 1]), row = std::hypot(a[2], a[rowTerms + 2]);  // one pixel's step on the film
        ComPtr<IPropertySet> result;
        // The constant term divided by the step is the distance in pixels from the film origin to
        // the image edge, half the width if the origin is in the middle. Multiplying by column +
        // row, twice the mean pixel size, gives the full width in film units. With a[0] = -12 and
        // both steps 0.006, that is 2000 * 0.012 = 24.
        RETURN_IF_FAILED(describe(L"Norv Perspective",
                                  {{L"cx", x},
                                   {L"cy", y},
                                   {L"ps", (column + row) / 2},
                                   {L"w", std::abs(a[0] / column) * (column + row)},
                                   {L"h", std::abs(a[rowTerms] / row) * (column + row)},
                                   {L"k1", k[1]},
                                   {L"k2", k[2]},
                                   {L"k3", k[3]},
                                   {L"p1", k[4]},
                                   {L"p2", k[5]}},
                                  result));
        // Any direction other than 0 is stored as 1. For a frame without IFrameXform2 the key is
        // left out, so readers must allow for its absence.
        if (const auto frame2 = query<IFrameXform2>(frame)) {
            int32_t direction = 0;
            frame2->get_DistortionDirection(&direction);
            put(result.get(), L"dd", direction ? 1.0 : 0.0);
        }
        return result.copyTo(distortion);
    });
}

}

}
