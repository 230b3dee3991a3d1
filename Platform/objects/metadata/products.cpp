#include "objects/metadata/products.h"
#include "halvex/text.h"
#include "objects/metadata/SensorProductFinderOptions.h"
#include "objects/metadata/keyProperties.h"
#include "objects/property/propertySet.h"

inline namespace tessarin {

namespace {

// Cameras with a fixed lens: interchangeable and zoom lenses have no one focal length.
struct Camera { const wchar_t *make, *model; double pixelSize, focalLength; };   // in millimetres
constexpr Camera cameras[] = {{L"DJI", L"FC220", 0.00154, 4.73},           {L"DJI", L"FC300S", 0.00156, 3.61},
                              {L"DJI", L"FC300X", 0.00156, 3.61},          {L"DJI", L"FC330", 0.00156, 3.61},
                              {L"DJI", L"FC6310", 0.00241, 8.8},           {L"DJI", L"FC6310R", 0.00241, 8.8},
                              {L"DJI", L"FC6310S", 0.00241, 8.8},          {L"DJI", L"FC6360", 0.003, 5.74},
                              {L"Hasselblad", L"L1D-20c", 0.00241, 10.26}, {L"MicaSense", L"RedEdge", 0.00375, 5.5},
                              {L"MicaSense", L"RedEdge-M", 0.00375, 5.4},  {L"MicaSense", L"RedEdge-MX", 0.00375, 5.4},
                              {L"MicaSense", L"Altum", 0.00345, 8.0},      {L"Parrot", L"Sequoia", 0.00375, 3.98},
                              {L"senseFly", L"S.O.D.A.", 0.0024, 10.6},    {L"SONY", L"DSC-RX1", 0.00597, 35.0},
                              {L"SONY", L"DSC-RX1R", 0.00597, 35.0},       {L"SONY", L"DSC-RX1RM2", 0.00451, 35.0}};

class CameraDatabase final : public ComObject<CameraDatabase, ICameraDatabase> {
public:
    HRESULT FindCamera(VARIANT dataset, IPropertySet** camera) override {
        if (!camera) return E_POINTER;
        *camera = nullptr;
        return guarded([&]() -> HRESULT {
            const auto keys = query<IRasterKeyProperties>(keptValue(dataset).Object());
            if (!keys) return E_INVALIDARG;
            Variant make, model;
            if (keys->GetProperty(L"EXIF_Make"_bstr, make.Out()) != S_OK || keys->GetProperty(L"EXIF_Model"_bstr, model.Out()) != S_OK)
                return S_FALSE;
            const String makeName = make.Text().Trim(), modelName = model.Text().Trim();
            for (const Camera& known : cameras) {
                if (makeName.CompareNoCase(known.make) != 0 || modelName.CompareNoCase(known.model) != 0) continue;
                ComPtr<IPropertySet> found;
                RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, found));
                RETURN_IF_FAILED(found->SetProperty(L"pixelsize"_bstr, Variant(known.pixelSize)));
                RETURN_IF_FAILED(found->SetProperty(L"focallength"_bstr, Variant(known.focalLength)));
                *camera = found.detach();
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
