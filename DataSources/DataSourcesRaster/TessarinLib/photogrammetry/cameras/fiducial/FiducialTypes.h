// Fiducial marks on scanned film: their positions on the frame, their templates, and the table that contains the templates of each camera.
#pragma once
#include <vector>
#include "frame/api.h"
#include "objects/property/fields.h"
#include "photogrammetry/cameras/fiducial/FiducialCorrelation.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

class FiducialTemplateCollection;

// Fields of a template table.
inline constexpr const wchar_t *c_Field_FiducialPhoto = L"FiducialPhoto", *c_Field_CameraID = L"CameraID",
                               *c_Field_FiducialPosition = L"FiducialPosition", *c_Field_PixelSize = L"ScanPixelSize",
                               *c_Field_CenterRow = L"CenterRow", *c_Field_CenterColumn = L"CenterColumn", *c_Field_Width = L"Width",
                               *c_Field_Height = L"Height", *c_Field_IsSymmetry = L"IsSymmetry";

// The directions of the film's axes in the scanned image; each is rotated counter-clockwise by 90 degrees from the previous one.
enum tagFCSID : int32_t { FCS_NoChange = 0, FCS_XRightYUp = 1, FCS_XUpYLeft = 2, FCS_XLeftYDown = 3, FCS_XDownYRight = 4 };
inline constexpr const wchar_t *c_str_FCS_NoChange = L"NO_CHANGE", *c_str_FCS_XRightYUp = L"X_RIGHT_Y_UP",
                               *c_str_FCS_XUpYLeft = L"X_UP_Y_LEFT", *c_str_FCS_XLeftYDown = L"X_LEFT_Y_DOWN",
                               *c_str_FCS_XDownYRight = L"X_DOWN_Y_RIGHT";

// Positions on the frame.
inline constexpr const wchar_t *c_str_FP_RightMiddle = L"RM", *c_str_FP_UpperRight = L"UR", *c_str_FP_UpMiddle = L"UM",
                               *c_str_FP_UpperLeft = L"UL", *c_str_FP_LeftMiddle = L"LM", *c_str_FP_LowerLeft = L"LL",
                               *c_str_FP_BottomMiddle = L"BM", *c_str_FP_LowerRight = L"LR";

// The positions counter-clockwise from the right, in steps of 45 degrees: the index is the location ID. Odd indexes are corners.
struct FramePosition { const wchar_t* code; int32_t bit; };
inline constexpr FramePosition framePositions[]{{c_str_FP_RightMiddle, 64}, {c_str_FP_UpperRight, 4}, {c_str_FP_UpMiddle, 32},
                                                {c_str_FP_UpperLeft, 2},    {c_str_FP_LeftMiddle, 16}, {c_str_FP_LowerLeft, 1},
                                                {c_str_FP_BottomMiddle, 128}, {c_str_FP_LowerRight, 8}};
inline constexpr int32_t positionCount = 8, cornerPositions = 0x0F, sidePositions = 0xF0;

TESSARIN_API int32_t locationOf(const wchar_t* code);  // case-insensitive; -1 for unknown codes

// Adds to `found` the templates of a camera (null or empty: of all cameras) at the positions of a bit mask. S_FALSE if `found` is still
// empty.
HRESULT findTemplates(const FiducialTemplateCollection& from, int32_t positions, const wchar_t* cameraID,
                      FiducialTemplateCollection* found);

// A reference whose copies refer to clones of the object, so that each copy can be used in a thread of its own.
template <class T> class CloningReference : public ComPtr<T> {
public:
    CloningReference() = default;
    CloningReference(const CloningReference& other) : ComPtr<T>(cloneOf<T>(other)) {}
    CloningReference(CloningReference&&) noexcept = default;
    CloningReference& operator=(const CloningReference& other) { return *this = cloneOf<T>(other); }
    CloningReference& operator=(CloningReference&&) noexcept = default;
    CloningReference& operator=(ComPtr<T> object) noexcept {
        ComPtr<T>::operator=(std::move(object));
        return *this;
    }
};

// An image chip: the part of a scanned photograph around one mark. Positions are columns and rows of the photograph. TemplatePreparation
// reads the pixels; GetRefinePixelBlock, GetCoarsePixelBlock and GetFiducialBias call it.
class TESSARIN_API FiducialTemplate {
public:
    FiducialTemplate() = default;
    // Creates an empty template if an argument is invalid. Pixel size in micrometres. If width or height is 0, both become 2.1 millimetres
    // on the film.
    FiducialTemplate(IRaster* photo, WKSPoint centre, int32_t width, int32_t height, const wchar_t* cameraID, const wchar_t* position,
                     double pixelSize, int32_t fcs, bool allowAutoCentring);
    FiducialTemplate(const FiducialTemplate&) = default;
    FiducialTemplate(FiducialTemplate&&) noexcept = default;
    FiducialTemplate& operator=(const FiducialTemplate&) = default;
    FiducialTemplate& operator=(FiducialTemplate&&) noexcept = default;
    virtual ~FiducialTemplate() = default;

    HRESULT SetTemplateImage(IRaster* photo);
    HRESULT SetFiducialCenter(WKSPoint newCentre, bool allowAutoCentring);
    HRESULT GetFiducialCenter(WKSPoint* out) const;
    HRESULT GetlocalFiducialCenter(WKSPoint* out) const;  // in the chip; E_FAIL before it is prepared
    // If width or height is 0, both become 2.1 millimetres on the film, or 105 pixels if the pixel size is unknown.
    HRESULT SetTemplateSize(int32_t newWidth, int32_t newHeight);
    HRESULT GetTemplateSize(int32_t* widthOut, int32_t* heightOut) const;
    HRESULT SetTemplateLocaID(int32_t newLocation);  // values other than 0 to 7 are ignored
    HRESULT SetTemplateFCS(int32_t newFcs);  // values other than 0 to 4 are ignored
    HRESULT SetCameraID(const wchar_t* id);
    HRESULT GetCameraID(wchar_t** id) const;  // a new BSTR, null when unset
    HRESULT SetFiducialPosition(const wchar_t* code);
    HRESULT GetFiducialPosition(wchar_t** code) const;  // a new BSTR, null when unset
    void SetPixelSizeInMicron(double size) { pixelSize = size; }
    bool GetAutoCenterDone() const { return isCentred; }

    bool TemplatePreparation();
    IPixelBlock* GetRefinePixelBlock(double* size);  // owned by this object; null if the template cannot be prepared
    IPixelBlock* GetCoarsePixelBlock(double* size);  // always null: the search itself reduces the images
    bool GetFiducialBias(int32_t& x, int32_t& y);  // 1: the mark is in the first third of the chip, 2: in the last, 0: between

    int32_t location() const { return locationID; }
    int32_t fcs() const { return axes; }
    String photoName() const;  // empty if the photo has no name
    const PixelBuffer& pixels() const { return chip; }  // of the first band; empty before the template is prepared

private:
    void useDefaultSize();

    CloningReference<IRaster> raster;
    WKSPoint centre{0, 0}, localCentre{0, 0}, origin{0, 0};
    int32_t width = 0, height = 0, locationID = -1, axes = 0;
    bool isPrepared = false, mayCentre = true, isCentred = false;
    BString cameraID, position;
    double pixelSize = 0, preparedPixelSize = 0;
    CloningReference<IPixelBlock> block;
    PixelBuffer chip;
};

// The templates in a table.
class TESSARIN_API FiducialTemplateCollection {
public:
    // Unusable rows are skipped. E_INVALIDARG if one of the fields for photo, camera, position and pixel size is missing.
    HRESULT Read(ITable* table, IQueryFilter* filter);
    int32_t Count() const { return int32_t(templates.size()); }
    HRESULT AddTemplate(FiducialTemplate* newTemplate);
    HRESULT GetTemplate(int32_t index, FiducialTemplate* copy) const;
    HRESULT GetCornerTemplates(const wchar_t* cameraID, FiducialTemplateCollection* found) const;
    HRESULT GetMiddleTemplates(const wchar_t* cameraID, FiducialTemplateCollection* found) const;

private:
    friend HRESULT findTemplates(const FiducialTemplateCollection&, int32_t, const wchar_t*, FiducialTemplateCollection*);
    std::vector<FiducialTemplate> templates;
};

}

}
