#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Pixel position, block size or cell size. Fractions and negative numbers are kept: readers round as each says.
struct IPnt : IUnknown {
    static constexpr GUID iid = "{55614793-3490-11D3-A627-0008C7D3AF56}"_guid;
    virtual HRESULT get_X(double* x) = 0;
    virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;
    virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;                         // changes the object in place
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
};

// Pixel point. (0, 0) at birth; adds IClone, IPersistStream.
inline constexpr GUID CLSID_Pnt = "{064087E4-09B9-4892-A893-FCA89BB171D1}"_guid;

struct IPixelBlock : IUnknown {
    static constexpr GUID iid = "{169BAFE0-40F6-11D2-9CFA-00A0249480F0}"_guid;
    virtual HRESULT get_Planes(int32_t* planes) = 0;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;      // E_INVALIDARG outside the planes; so below
    // in the VARIANT type of the pixel type, as NoData
    virtual HRESULT GetValue(int32_t plane, int32_t column, int32_t row, VARIANT* value) = 0;
};                                                                             // values are; VT_EMPTY for an invalid pixel

// The buffers. Does not extend IPixelBlock, but repeats its first four operations: one function answers both.
struct IPixelBlock3 : IUnknown {
    static constexpr GUID iid = "{256797C9-E96C-441D-B89E-2E388F5A1A3F}"_guid;
    virtual HRESULT get_Planes(int32_t* planes) = 0;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    virtual HRESULT get_BytesPerPixel(int32_t* bytes) = 0;                     // of plane 0, all values of a packed pixel included
    // before a partial copy into the plane: afterwards its arrays are writable, their content is kept
    virtual HRESULT PreparePlane(int32_t plane) = 0;
    // the live pixel array; complex, raw and packed pixels come as VT_UI1
    virtual HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) = 0;
    // the live validity mask, VT_UI1; S_FALSE and VT_EMPTY when a block of another maker has none: then every pixel is valid
    virtual HRESULT get_MaskByRef(int32_t plane, VARIANT* mask) = 0;
    virtual HRESULT get_PixelData(int32_t plane, VARIANT* pixels) = 0;         // a copy, VT_ARRAY
    // width × height values of the plane's type, copied; the mask stays.
    virtual HRESULT put_PixelData(int32_t plane, VARIANT pixels) = 0;
// The block's own array (put back after a change in place) is fine
};

struct IPixelBlockInit : IUnknown {                                            // pixel block initialisation
    static constexpr GUID iid = "{019C1631-44DB-4687-BC0E-9328C6E55BBF}"_guid;
    // any type, packed ones included; again and again on one block. A count below 1: E_INVALIDARG; too large: E_OUTOFMEMORY
    virtual HRESULT Initialize(int32_t planes, int32_t width, int32_t height, rstPixelType type) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT put_HorizonClipping(int16_t clip) = 0;                     // kept for the readers of the block
};

// The block as a whole; Laid out like IPixelBlockInit.
struct IPixelBlockState : IUnknown {
    static constexpr GUID iid = "{7007286C-BE43-4C88-8DB6-B6EE88BAD01B}"_guid;
    virtual HRESULT Reset() = 0;                                               // the same function; runs before every fill with NoData
    virtual HRESULT get_HasData(VARIANT_BOOL* has) = 0;                        // some pixel is valid in some plane
    virtual HRESULT get_HasInvalidPixels(VARIANT_BOOL* has) = 0;               // some pixel is invalid in every plane
    // a copy, VT_ARRAY | VT_UI1: valid in any plane. Mask files are made of it
    virtual HRESULT get_OverallMask(VARIANT* mask) = 0;
};

// Pixel block attachment interface.
struct IPixelBlockAttachment : IUnknown {
    static constexpr GUID iid = "{6F5A1AAA-A69F-4AC5-8015-3ED522B9B440}"_guid;
    virtual HRESULT put_Attached(IBGLPath* region) = 0;                        // null allowed
    virtual HRESULT get_Attached(IBGLPath** region) = 0;
    virtual HRESULT Reset() = 0;                                               // the same function again; the attached region stays
    // reported by the last read; 0.0 when the reader reports none
    virtual HRESULT get_LargestValue(double* value) = 0;
};

// Draft region attached to a block.
struct IBGLPath : IUnknown {
    static constexpr GUID iid = "{96D23255-37E9-4C8D-8897-7FAA1FA3528D}"_guid;
    // affine map; (1, 0, -ox, 0, 1, -oy) shifts by (-ox, -oy)
    virtual HRESULT Transform(double a, double b, double c, double d, double e, double f) = 0;
};

// Pixel block NoData, put on an output block before it is filled. VT_EMPTY at birth; kept, changes no pixel.
struct IPixelBlockNoData : IUnknown {
    static constexpr GUID iid = "{4915B871-AC65-4152-9BB0-5A6832E70B62}"_guid;
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
};

// Pixel block; Answers all interfaces above but IPnt and IBGLPath, and IClone (deep).
// Bytes of a pixel by type code: 0 to 4 one; 5, 6 two; 7, 8, 9, 13 four; 10, 11, 14, 15 eight; 12 sixteen; 16 to 22 as named.
inline constexpr GUID CLSID_PixelBlock = "{AB1B6868-B08C-443A-B7EF-F6B2FDEC434C}"_guid;

// Pixel-block byte converter: all planes with pixels and masks as bytes (zlib). Content is checked against the block and the length.
struct IPixelBlockBytes : IUnknown {
    static constexpr GUID iid = "{2E425349-5996-4966-B0E5-7DA0EACABF73}"_guid;
    // VT_UI1, the caller destroys it; tolerance 0.0: nothing is lost
    virtual HRESULT Export(IPixelBlock* block, double tolerance, SAFEARRAY** bytes) = 0;
    // bytes after the end are ignored (files are read with 3 spare ones); S_FALSE when
    virtual HRESULT Import(SAFEARRAY* bytes, IPixelBlock* block) = 0;
// there is nothing in them; E_INVALIDARG when they do not fit the block, which then stays as it was
};
inline constexpr GUID CLSID_PixelBlockBytes = "{5369EC50-E5DA-4F8C-BB45-9BBA1AC04E47}"_guid;

}
