#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Writes LAS 1.2, point format 0, 1 mm steps, little-endian. Reads LAS 1.0 to 1.4, point formats 0 to 5, not compressed.
struct IPointCloud : IUnknown {
    static constexpr GUID iid = "{0D3542D5-63E0-466B-982B-5C84C539C352}"_guid;
    // 1 creates: options "Srs" (text of the coordinate system), "Overwrite", "Rearrange" (points may be stored in another order),
    // "XOffset", "YOffset". 0 opens, options null.
    virtual HRESULT Open(BSTR path, int32_t mode, IPropertySet* options) = 0;
    virtual HRESULT Write(int32_t count, const double* xyz, void* reserved1, void* reserved2,
                          void* reserved3) = 0;  // appends; 24 bytes a point; up to a million a call
    virtual HRESULT Close(VARIANT_BOOL finish) = 0;  // VARIANT_TRUE writes the header; its result stands for the whole file
};
struct IGroundDetection : IUnknown {  // classes 2 (ground) and 1, written into the open file
    static constexpr GUID iid = "{0B9EEF57-460E-43D6-A075-5079482C1336}"_guid;
    virtual HRESULT DetectGround(
        IUnknown* reserved1, IUnknown* reserved2, double reserved3, int32_t method, VARIANT_BOOL reserved4, double distance,
        VARIANT_BOOL reserved5,
        ITrackCancel* tracker) = 0;  // distance in map units; method 0 standard, 1 conservative, 2 aggressive; cancelled: E_ABORT
};
inline constexpr GUID CLSID_PointCloud = "{E32C818B-4F41-45AB-9645-EE94D9214DEF}"_guid; // both

// Takes ground points alone, E_FAIL without any: IGroundDetection goes first. Fills the extent; the ending of `output` chooses the format.
struct IPointCloudToRaster : IUnknown {
    static constexpr GUID iid = "{BC767A64-FDE2-4A61-89AD-10A55B55859C}"_guid;
    virtual HRESULT Run(
        BSTR output, IUnknown* reserved1, IPropertySet* options, double cellWidth, double cellHeight, int32_t reserved2, int32_t reserved3,
        double reserved4, IEnvelope* extent, int32_t reserved5, VARIANT_BOOL reserved6, BSTR interpolation, int32_t reserved7,
        ITrackCancel* tracker,
        IUnknown** result) = 0;  // options "path": the LAS file; callers pass 0, 0, 5.0, 0, VARIANT_TRUE, "NATURAL_NEIGHBOR", 23
};
inline constexpr GUID CLSID_PointCloudToRaster = "{3688D80C-3154-4719-958C-68C7FD9D976D}"_guid;

}
