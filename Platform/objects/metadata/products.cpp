/*
 * Looks up the pixel size and focal length of a camera from the make and model that an image
 * carries. FindCamera searches a constant table, then compares the entry with the focal length and
 * the size of the image where these are known. A contradiction gives S_FALSE, just as an unknown
 * camera does. The two objects at the end register the classes.
 */
#include "objects/metadata/products.h"
#include "halvex/text.h"
#include "objects/metadata/SensorProductFinderOptions.h"
#include "objects/metadata/keyProperties.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

// Cameras with a fixed lens: interchangeable and zoom lenses have no single focal length.
struct Camera {
    const wchar_t *make, *model;
    double pixelSize, focalLength;  // in millimetres
    // The longer side comes first, because hasPixels turns upright images before it compares.
    int32_t columns, rows;
};
// The search stops at the first entry with a given make and model, so a second entry for the same
// pair would have no effect.
constexpr Camera cameras[] = {
    {L"DJI", L"FC220", 0.00154, 4.73, 4000, 3000},           {L"DJI", L"FC300S", 0.00156, 3.61, 4000, 3000},
    {L"DJI", L"FC300X", 0.00156, 3.61, 4000, 3000},          {L"DJI", L"FC330", 0.00156, 3.61, 4000, 3000},
    {L"DJI", L"FC6310", 0.00241, 8.8, 5472, 3648},           {L"DJI", L"FC6310R", 0.00241, 8.8, 5472, 3648},
    {L"DJI", L"FC6310S", 0.00241, 8.8, 5472, 3648},          {L"DJI", L"FC6360", 0.003, 5.74, 1600, 1300},
    {L"Hasselblad", L"L1D-20c", 0.00241, 10.26, 5472, 3648}, {L"MicaSense", L"RedEdge", 0.00375, 5.5, 1280, 960},
    {L"MicaSense", L"RedEdge-M", 0.00375, 5.4, 1280, 960},   {L"MicaSense", L"RedEdge-MX", 0.00375, 5.4, 1280, 960},
    {L"MicaSense", L"Altum", 0.00345, 8.0, 2064, 1544},      {L"Parrot", L"Sequoia", 0.00375, 3.98, 1280, 960},
    {L"senseFly", L"S.O.D.A.", 0.0024, 10.6, 5472, 3648},    {L"SONY", L"DSC-RX1", 0.00597, 35.0, 6000, 4000},
    {L"SONY", L"DSC-RX1R", 0.00597, 35.0, 6000, 4000},       {L"SONY", L"DSC-RX1RM2", 0.00451, 35.0, 7952, 5304}};

// Some cameras have further lenses, whose images have the same make and model.
bool hasLens(IRasterKeyProperties* image, const Camera& camera) {
    Variant value;
    double length = 0;
    // A missing focal length contradicts nothing, so the entry is accepted. Both S_FALSE and
    // failures mean missing here.
    if (image->GetProperty(L"EXIF_FocalLength"_bstr, value.Out()) != S_OK) return true;
    if (value.IsNumeric()) length = double(value);
    else ParseDouble(value.Text().Trim(L"()"), &length);  // "(8.8)"
    // Zero, negative and NaN lengths count as unknown. Otherwise 10 % deviation is allowed: for a
    // lens of 8.8 mm, 9.5 passes (0.08), but 24 does not (1.73).
    return !(length > 0) || std::abs(length / camera.focalLength - 1) <= 0.1;
}

// A downsampled image has larger pixels than the sensor. One that was cropped to another aspect ratio keeps one side.
bool hasPixels(IRasterKeyProperties* image, const Camera& camera) {
    ComPtr<IRasterBand> band;
    int32_t columns = 0, rows = 0;
    if (const auto bands = query<IRasterBandCollection>(image)) bands->Item(0, &band);
    const auto size = query<IRasterProps>(band);
    if (size) size->get_Width(&columns), size->get_Height(&rows);
    if (columns < 1 || rows < 1) return true;  // unknown
    if (rows > columns) std::swap(columns, rows);  // the camera was held upright
    // For a sensor of 5472 x 3648, a crop to 5472 x 3078 passes by its columns, while a reduction
    // to 2736 x 1824 matches neither side and is rejected.
    return columns == camera.columns || rows == camera.rows;
}

// Returns nothing that contradicts the metadata of the image itself: callers prefer this result to the metadata.
class CameraDatabase final : public ComObject<CameraDatabase, ICameraDatabase> {
public:
    HRESULT FindCamera(VARIANT dataset, IPropertySet** camera) override {
        // Clears the result first, so that the caller gets null with S_FALSE and with errors.
        RETURN_IF_FAILED(answer(nullptr, camera));
        return guarded([&]() -> HRESULT {
            const auto keys = query<IRasterKeyProperties>(ownedValue(dataset).Object());
            if (!keys) return E_INVALIDARG;
            Variant make, model;
            if (keys->GetProperty(L"EXIF_Make"_bstr, make.Out()) != S_OK || keys->GetProperty(L"EXIF_Model"_bstr, model.Out()) != S_OK)
                return S_FALSE;
            const String makeName = make.Text().Trim(), modelName = model.Text().Trim();
            for (const Camera& entry : cameras) {
                if (makeName.CompareNoCase(entry.make) != 0 || modelName.CompareNoCase(entry.model) != 0) continue;
                // Ends the search instead of trying further entries, since make and model have
                // already settled which camera it is.
                if (!hasLens(keys.get(), entry) || !hasPixels(keys.get(), entry)) return S_FALSE;
                // Handed over only when both values are set; if one fails, the ComPtr releases the
                // incomplete set and the caller keeps null.
                ComPtr<IPropertySet> result;
                RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
                RETURN_IF_FAILED(result->SetProperty(L"pixelsize"_bstr, Variant(entry.pixelSize)));
                RETURN_IF_FAILED(result->SetProperty(L"focallength"_bstr, Variant(entry.focalLength)));
                *camera = result.detach();
                return S_OK;
            }
            return S_FALSE;
        });
    }
};

const RegisterClass<SensorProductFinderOptions> options{CLSID_SensorProductFinderOptions, L"SensorProductFinderOptions"};
const RegisterClass<CameraDatabase> database{CLSID_CameraDatabase, L"CameraDatabase"};

}

}
