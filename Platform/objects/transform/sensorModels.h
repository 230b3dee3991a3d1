#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IRPCXform : IUnknown {                     // rational polynomial sensor model
    static constexpr GUID iid = "{FBFC2EEA-2177-48E2-B79B-5451FB6FD123}"_guid;
    virtual HRESULT put_Coefficients(VARIANT coefficients) = 0;   // VT_ARRAY | VT_R8, 90 doubles; anything else E_INVALIDARG
    virtual HRESULT get_Coefficients(VARIANT* coefficients) = 0;
};
// The 90 values: offsets of line, sample, latitude, longitude, height; their scales; then 20 each of line numerator, line denominator,
// sample numerator, sample denominator, terms in RPC00B order: 1, L, P, H, LP, LH, PH, L², P², H², PLH, L³, LP², LH², L²P, P³, PH², L²H,
// P²H, H³ (L longitude, P latitude, H height). Ground is WGS 1984 degrees and ellipsoidal metres: the reference at birth; another one put
// on the transform is projected to and from. Sample = x and line = -y, without a half pixel. A constant Z that is still 0 becomes the
// height offset when coefficients are put.
struct IADSXform : IUnknown {                     // mark of push-broom line sensors
    static constexpr GUID iid = "{6E000040-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
};

// A camera that takes the whole picture at once. The bands of a multispectral camera are those with a frame transform.
struct IFrameXform : IUnknown {
    static constexpr GUID iid = "{68F50E4B-6E2D-4950-BD52-D9646ACC8A97}"_guid;
    // callers pass 0.0 and true
    virtual HRESULT SetRollPitchYaw(double roll, double pitch, double yaw, double headingCorrection, VARIANT_BOOL inDegrees) = 0;
    // callers pass true
    virtual HRESULT SetOmegaPhiKappa(double omega, double phi, double kappa, VARIANT_BOOL inDegrees) = 0;
    virtual HRESULT put_GroundHeight(double height) = 0;                      // the constant Z
    virtual HRESULT putref_CameraPosition(IPoint* centre) = 0;                // projection centre, Z = altitude; copied
    virtual HRESULT get_CameraPosition(IPoint** centre) = 0;                  // a copy, in the transform's reference; null when not set
    virtual HRESULT putref_PrincipalPoint(IPoint* point) = 0;                 // film micrometres
    virtual HRESULT get_PrincipalPoint(IPoint** point) = 0;                   // S_OK and null when not set (callers answer E_PENDING)
    // an IPolynomialXform: forward = image pixels to film micrometres; held, not copied
    virtual HRESULT putref_InteriorOrientation(IGeodataXform* interior) = 0;
    virtual HRESULT get_InteriorOrientation(IGeodataXform** interior) = 0;    // live
    virtual HRESULT put_FocalLength(double micrometres) = 0;
    virtual HRESULT get_FocalLength(double* micrometres) = 0;
    // VT_ARRAY | VT_R8, at least 6: k0, k1, k2, k3, p1, p2 for radii in micrometres; zeros at birth, never empty
    virtual HRESULT get_DistortionCoefficients(VARIANT* coefficients) = 0;
    virtual HRESULT put_DistortionCoefficients(VARIANT coefficients) = 0;
    virtual HRESULT put_ApplyDistortion(VARIANT_BOOL apply) = 0;              // given -1
    virtual HRESULT put_DistortionModel(int32_t model) = 0;                   // and 1 (radial and tangential, below), in this order
    virtual HRESULT put_CameraID(BSTR id) = 0;                                // also when empty
    virtual HRESULT get_CameraID(BSTR* id) = 0;
};
struct IFrameXform2 : IUnknown {  // which way the distortion coefficients work
    static constexpr GUID iid = "{6E000041-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "dd": 1 = the coefficients correct measured film points, 0 = they distort ideal ones; 0 at birth
    virtual HRESULT put_DistortionDirection(int32_t direction) = 0;
    virtual HRESULT get_DistortionDirection(int32_t* direction) = 0;
};
struct ICameraProperties : IUnknown {  // what follows from the values of a camera
    static constexpr GUID iid = "{6E000042-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    // "PixelSize": film micrometres per pixel from the interior orientation; VT_EMPTY and S_OK when unknown
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
};

// IRPCXform; without coefficients Transform answers E_PENDING
inline constexpr GUID CLSID_RPCXform = "{6E000140-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
// IFrameXform, IFrameXform2, ICameraProperties; without centre, focal length or interior orientation Transform answers E_PENDING
inline constexpr GUID CLSID_FrameXform = "{6E000141-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

// answers IGeodataXform too: forward = ground to stereo image plane; appended to the chain of a frame image
struct IEpipolarXform : IUnknown {
    static constexpr GUID iid = "{6E000043-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT Initialize(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right, IEnvelope* rightExtent,
                               // -1 left, 0 right; extents in image space; a failure ends the raster generation
                               ISpatialReference* reference /* or null */, int16_t side) = 0;
    // VT_ARRAY | VT_R8, exactly 12: m0..m11 row by row: w = m8 X + m9 Y + m10 Z + m11, x = (m0 X + m1 Y + m2 Z + m3)/w, y = (m4 X + … +
    // m7)/w
    virtual HRESULT get_GroundToStereoMatrix(VARIANT* matrix) = 0;
    // exactly 3 doubles: centre of the overlap on the ground; z starts the height search
    virtual HRESULT get_InitialPosition(VARIANT* position) = 0;
    virtual HRESULT get_XYScale(double* scale) = 0;                        // ground size of a stereo pixel
    // height that shifts the images by one pixel against each other; above 0 (10 times it is the coarse height unit)
    virtual HRESULT get_ZScale(double* scale) = 0;
    virtual HRESULT get_SourceXform(IGeodataXform** xform) = 0;            // geodata transform of its own image, as given
    // straight from image to stereo plane, for RPC and push-broom images; labelled with the source transform's reference: callers put that
    // on its raster, and no projection may follow
    virtual HRESULT get_ImageToStereoXform(IGeodataXform** xform) = 0;
    virtual HRESULT get_MatrixStatus(VARIANT_BOOL* valid) = 0;             // -1 when the matrix is valid
};
inline constexpr GUID CLSID_EpipolarXform = "{6E000150-1FB0-492E-BAB1-4151B6C88A8C}"_guid;

}
