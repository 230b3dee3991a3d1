#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A LAS file of points. Writes LAS 1.2, point format 0, in steps of 0.001 units (degrees: 1e-7); reads LAS 1.0 to 1.4. Compressed files
// (.laz) are refused with E_NOTIMPL.
struct IPointCloud : IUnknown {
    static constexpr GUID iid = "{0D3542D5-63E0-466B-982B-5C84C539C352}"_guid;
    // mode 0 opens a file, 1 creates one. The options, all for new files: "Srs" (the coordinate system as WKT, not as a code), "Overwrite"
    // (VT_BOOL), "XOffset", "YOffset". Points more than 2,147,483 units (degrees: 214) from these offsets are refused, so most northings
    // need a YOffset, and many eastings in feet an XOffset.
    virtual HRESULT Open(BSTR path, int32_t mode, IPropertySet* options) = 0;
    // Appends points of three doubles each.
    virtual HRESULT Write(int32_t count, const double* xyz, void* reserved1, void* reserved2, void* reserved3) = 0;
    virtual HRESULT Close(VARIANT_BOOL finish) = 0;  // completes a new file, and reports earlier failures, too; VARIANT_FALSE deletes it
};
// Classifies the points of the open file as 2 (ground) or 1 (all others), and stores these classes in it.
struct IGroundDetection : IUnknown {
    static constexpr GUID iid = "{0B9EEF57-460E-43D6-A075-5079482C1336}"_guid;
    // distance: about how far ground points may be above or below the ground surface, in map units, or in metres if these are degrees.
    // method: 0 standard, 1 conservative, 2 aggressive. E_ABORT if cancelled.
    virtual HRESULT DetectGround(IUnknown* reserved1, IUnknown* reserved2, double reserved3, int32_t method, VARIANT_BOOL reserved4,
                                 double distance, VARIANT_BOOL reserved5, ITrackCancel* tracker) = 0;
};
inline constexpr GUID CLSID_PointCloud = "{E32C818B-4F41-45AB-9645-EE94D9214DEF}"_guid;  // implements IPointCloud and IGroundDetection

// Creates an elevation raster from the ground points of a LAS file, which IGroundDetection classifies. E_FAIL if the file has none.
struct IPointCloudToRaster : IUnknown {
    static constexpr GUID iid = "{BC767A64-FDE2-4A61-89AD-10A55B55859C}"_guid;
    // Covers the extent with cells of this size. Every cell gets a height: interpolated linearly in the triangles between ground points,
    // outside of them that of the nearest point. The file extension of output determines the format. The option "path" is the LAS file.
    // interpolation is null or "NATURAL_NEIGHBOR". result, which may be null, receives the dataset. Reserved parameters are ignored.
    virtual HRESULT Run(BSTR output, IUnknown* reserved1, IPropertySet* options, double cellWidth, double cellHeight, int32_t reserved2,
                        int32_t reserved3, double reserved4, IEnvelope* extent, int32_t reserved5, VARIANT_BOOL reserved6,
                        BSTR interpolation, int32_t reserved7, ITrackCancel* tracker, IUnknown** result) = 0;
};
inline constexpr GUID CLSID_PointCloudToRaster = "{3688D80C-3154-4719-958C-68C7FD9D976D}"_guid;

}
