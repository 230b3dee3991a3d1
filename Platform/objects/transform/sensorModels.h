#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A sensor model of rational polynomials, as satellite images bring it. Its 90 numbers are the offsets of line, sample, latitude, longitude
// and height; their scales; then 20 coefficients each of the line's numerator and denominator and of the sample's. Terms have the order of
// RPC00B: 1, L, P, H, LP, LH, PH, L², P², H², PLH, L³, LP², LH², L²P, P³, PH², L²H, P²H, H³ (L longitude, P latitude, H height). The ground
// is WGS 1984 in degrees, with metres above the ellipsoid; another reference that is put on the transform is projected. Sample is x and
// line is -y, without half a pixel. A constant Z of 0 becomes the height offset.
struct IRPCXform : IUnknown {
    static constexpr GUID iid = "{FBFC2EEA-2177-48E2-B79B-5451FB6FD123}"_guid;
    virtual HRESULT put_Coefficients(VARIANT coefficients) = 0;               // VT_ARRAY | VT_R8 with 90 numbers, else E_INVALIDARG
    virtual HRESULT get_Coefficients(VARIANT* coefficients) = 0;
};

// A mark of sensors that take an image line by line. No class here answers it.
struct IADSXform : IUnknown {
    static constexpr GUID iid = "{6E000040-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
};

// A camera that takes the whole picture at once.
struct IFrameXform : IUnknown {
    static constexpr GUID iid = "{68F50E4B-6E2D-4950-BD52-D9646ACC8A97}"_guid;
    // At 0 the camera looks straight down, the top of the picture to the map's north. Pitch above 0 looks towards the top, roll to the
    // left, and yaw turns the picture clockwise. headingCorrection is added to yaw: where that counts from true north, the direction of
    // true north on the map, clockwise, else 0. CameraUtil::CreateFrameXform puts it itself.
    virtual HRESULT SetRollPitchYaw(double roll, double pitch, double yaw, double headingCorrection, VARIANT_BOOL inDegrees) = 0;
    // Above 0 omega looks to the map's north and phi to its west, and kappa turns the picture anticlockwise.
    virtual HRESULT SetOmegaPhiKappa(double omega, double phi, double kappa, VARIANT_BOOL inDegrees) = 0;
    virtual HRESULT put_GroundHeight(double height) = 0;                      // the constant Z (ISensorXform)
    virtual HRESULT putref_CameraPosition(IPoint* centre) = 0;                // where the projection centre was; Z is its altitude; copied
    virtual HRESULT get_CameraPosition(IPoint** centre) = 0;                  // a copy in the transform's reference; null until it is put
    virtual HRESULT putref_PrincipalPoint(IPoint* point) = 0;                 // in micrometres on the film
    virtual HRESULT get_PrincipalPoint(IPoint** point) = 0;                   // null and S_OK until it is put
    // An IPolynomialXform that leads forward from pixels of the image to micrometres on the film. The object itself, not a copy.
    virtual HRESULT putref_InteriorOrientation(IGeodataXform* interior) = 0;
    virtual HRESULT get_InteriorOrientation(IGeodataXform** interior) = 0;    // the live object
    virtual HRESULT put_FocalLength(double micrometres) = 0;
    virtual HRESULT get_FocalLength(double* micrometres) = 0;
    // k0, k1, k2, k3, p1, p2 for radii in micrometres: VT_ARRAY | VT_R8, all 0 at birth.
    virtual HRESULT get_DistortionCoefficients(VARIANT* coefficients) = 0;
    virtual HRESULT put_DistortionCoefficients(VARIANT coefficients) = 0;
    virtual HRESULT put_ApplyDistortion(VARIANT_BOOL apply) = 0;              // whether the coefficients are used
    virtual HRESULT put_DistortionModel(int32_t model) = 0;                   // 1, the only one: radial and tangential
    virtual HRESULT put_CameraID(BSTR id) = 0;
    virtual HRESULT get_CameraID(BSTR* id) = 0;
};
// Which way the distortion coefficients work.
struct IFrameXform2 : IUnknown {
    static constexpr GUID iid = "{6E000041-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // 1: they correct points that were measured on the film; 0, as at birth: they distort ideal ones
    virtual HRESULT put_DistortionDirection(int32_t direction) = 0;
    virtual HRESULT get_DistortionDirection(int32_t* direction) = 0;
};
// What follows from the values of a camera.
struct ICameraProperties : IUnknown {
    static constexpr GUID iid = "{6E000042-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "PixelSize": micrometres on the film that a pixel takes. VT_EMPTY and S_OK for all else, and while it is unknown.
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
};

// Answers IRPCXform. E_PENDING when it is to move points without coefficients.
inline constexpr GUID CLSID_RPCXform = "{6E000140-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// Implements IFrameXform, IFrameXform2 and ICameraProperties. Transforming points returns E_PENDING until the camera position, focal length
// and interior orientation are set.
inline constexpr GUID CLSID_FrameXform = "{6E000141-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// Transforms ground coordinates to the stereo plane of an image pair (epipolar geometry), in which a ground point has the same y in both
// images. Each image has its own transform; it also implements IGeodataXform and IGeodataXform2.
struct IEpipolarXform : IUnknown {
    static constexpr GUID iid = "{6E000043-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // side: -1 for the left image, 0 for the right. The extents lie in image space. reference: that of the ground; null takes the left
    // image's.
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
    virtual HRESULT get_SourceXform(IGeodataXform** xform) = 0;               // of its own image, as it was given
    // Straight from the image to the stereo plane. It has the reference of the source transform, and so must its raster, or it is projected
    // again.
    virtual HRESULT get_ImageToStereoXform(IGeodataXform** xform) = 0;
    virtual HRESULT get_MatrixStatus(VARIANT_BOOL* valid) = 0;                // true after Initialize
};
inline constexpr GUID CLSID_EpipolarXform = "{6E000150-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

}
