#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A sensor model with rational polynomial coefficients (RPC), as supplied with satellite images. Its 90 numbers are the offsets of line,
// sample, latitude, longitude and height; their scales; then 20 coefficients each of the line's numerator and denominator and of the
// sample's. Terms have the order of RPC00B: 1, L, P, H, LP, LH, PH, L², P², H², PLH, L³, LP², LH², L²P, P³, PH², L²H, P²H, H³ (L longitude,
// P latitude, H height). Ground coordinates are WGS 1984 in degrees, with ellipsoidal heights in metres; if another reference is set on the
// transform, they are projected. Sample is x and line is -y, without a half-pixel offset. A constant Z of 0 is replaced by the height
// offset.
struct IRPCXform : IUnknown {
    static constexpr GUID iid = "{FBFC2EEA-2177-48E2-B79B-5451FB6FD123}"_guid;
    virtual HRESULT put_Coefficients(VARIANT coefficients) = 0;               // VT_ARRAY | VT_R8 with 90 numbers, otherwise E_INVALIDARG
    virtual HRESULT get_Coefficients(VARIANT* coefficients) = 0;
};

// A marker interface of sensors that take an image line by line (pushbroom). Not implemented in this library.
struct IADSXform : IUnknown {
    static constexpr GUID iid = "{6E000040-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
};

// A frame camera, which takes the whole image at once.
struct IFrameXform : IUnknown {
    static constexpr GUID iid = "{68F50E4B-6E2D-4950-BD52-D9646ACC8A97}"_guid;
    // With all angles 0 the camera looks straight down, and the top of the image points to grid north. Positive pitch tilts the view
    // towards the top, positive roll to the left, and positive yaw rotates the image clockwise. headingCorrection is added to yaw: if yaw
    // is measured from true north, the clockwise angle from grid north to true north, otherwise 0. CameraUtil::CreateFrameXform determines
    // this angle.
    virtual HRESULT SetRollPitchYaw(double roll, double pitch, double yaw, double headingCorrection, VARIANT_BOOL inDegrees) = 0;
    // Positive omega tilts the view to grid north, positive phi to grid west, and positive kappa rotates the image anticlockwise.
    virtual HRESULT SetOmegaPhiKappa(double omega, double phi, double kappa, VARIANT_BOOL inDegrees) = 0;
    virtual HRESULT put_GroundHeight(double height) = 0;                      // the constant Z (ISensorXform)
    virtual HRESULT putref_CameraPosition(IPoint* centre) = 0;                // the projection centre; Z is its altitude; copied
    virtual HRESULT get_CameraPosition(IPoint** centre) = 0;                  // a copy in the transform's reference; null until set
    virtual HRESULT putref_PrincipalPoint(IPoint* point) = 0;                 // in micrometres on the film
    virtual HRESULT get_PrincipalPoint(IPoint** point) = 0;                   // null and S_OK until set
    // An IPolynomialXform that transforms forward from image pixels to micrometres on the film. Not copied.
    virtual HRESULT putref_InteriorOrientation(IGeodataXform* interior) = 0;
    virtual HRESULT get_InteriorOrientation(IGeodataXform** interior) = 0;    // the live object
    virtual HRESULT put_FocalLength(double micrometres) = 0;
    virtual HRESULT get_FocalLength(double* micrometres) = 0;
    // k0, k1, k2, k3, p1, p2 for radii in micrometres: VT_ARRAY | VT_R8, all 0 by default.
    virtual HRESULT get_DistortionCoefficients(VARIANT* coefficients) = 0;
    virtual HRESULT put_DistortionCoefficients(VARIANT coefficients) = 0;
    virtual HRESULT put_ApplyDistortion(VARIANT_BOOL apply) = 0;              // whether the coefficients are used; false by default
    virtual HRESULT put_DistortionModel(int32_t model) = 0;                   // 1, the only one: radial and tangential
    virtual HRESULT put_CameraID(BSTR id) = 0;
    virtual HRESULT get_CameraID(BSTR* id) = 0;
};
// The direction in which the distortion coefficients apply.
struct IFrameXform2 : IUnknown {
    static constexpr GUID iid = "{6E000041-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // 1: they correct points measured on the film; 0, the default: they distort ideal points
    virtual HRESULT put_DistortionDirection(int32_t direction) = 0;
    virtual HRESULT get_DistortionDirection(int32_t* direction) = 0;
};
// Properties derived from the parameters of a camera.
struct ICameraProperties : IUnknown {
    static constexpr GUID iid = "{6E000042-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "PixelSize": the size of a pixel on the film, in micrometres. VT_EMPTY and S_OK for other names, and if the size is unknown.
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
};

// Implements IRPCXform. Transforming points returns E_PENDING until the coefficients are set.
inline constexpr GUID CLSID_RPCXform = "{6E000140-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// Implements IFrameXform, IFrameXform2 and ICameraProperties. Transforming points returns E_PENDING until the camera position, focal length
// and interior orientation are set.
inline constexpr GUID CLSID_FrameXform = "{6E000141-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Transforms ground coordinates to the stereo plane of an image pair (epipolar geometry), in which a ground point has the same y in both
// images. Each image has its own transform; it also implements IGeodataXform and IGeodataXform2.
struct IEpipolarXform : IUnknown {
    static constexpr GUID iid = "{6E000043-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // side: -1 for the left image, 0 for the right. The extents are in image space. reference: that of ground coordinates; null: that of
    // the left image.
    virtual HRESULT Initialize(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right, IEnvelope* rightExtent,
                               ISpatialReference* reference, int16_t side) = 0;
    // 12 numbers (VT_ARRAY | VT_R8), row by row: w = m8 X + m9 Y + m10 Z + m11, x = (m0 X + m1 Y + m2 Z + m3) / w, y = (m4 X + m5 Y + m6 Z
    // + m7) / w.
    virtual HRESULT get_GroundToStereoMatrix(VARIANT* matrix) = 0;
    // 3 numbers: the centre of the overlap on the ground, where the search for heights begins
    virtual HRESULT get_InitialPosition(VARIANT* position) = 0;
    virtual HRESULT get_XYScale(double* scale) = 0;                           // size of an image pixel in the stereo plane, in ground units
    // the height difference that shifts the two images by one pixel against each other; above 0
    virtual HRESULT get_ZScale(double* scale) = 0;
    virtual HRESULT get_SourceXform(IGeodataXform** xform) = 0;               // the transform given for this image
    // A projective transform from the image directly to the stereo plane, with the reference of the source transform. A raster that uses it
    // must have the same reference, otherwise it is projected again.
    virtual HRESULT get_ImageToStereoXform(IGeodataXform** xform) = 0;
    virtual HRESULT get_MatrixStatus(VARIANT_BOOL* valid) = 0;                // true after Initialize
};
inline constexpr GUID CLSID_EpipolarXform = "{6E000150-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

}
