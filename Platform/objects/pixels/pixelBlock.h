#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A pixel position, block size or cell size. Fractions and negative numbers are kept.
struct IPnt : IUnknown {
    static constexpr GUID iid = "{55614793-3490-11D3-A627-0008C7D3AF56}"_guid;
    virtual HRESULT get_X(double* x) = 0;
    virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;
    virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
};

// Initially (0, 0). Implements IPnt, IClone and IPersistStream.
inline constexpr GUID CLSID_Pnt = "{064087E4-09B9-4892-A893-FCA89BB171D1}"_guid;

// A rectangle of pixels with a plane for each band. Each pixel of a plane is valid or not. E_INVALIDARG if a plane or pixel does not exist.
struct IPixelBlock : IUnknown {
    static constexpr GUID iid = "{169BAFE0-40F6-11D2-9CFA-00A0249480F0}"_guid;
    virtual HRESULT get_Planes(int32_t* planes) = 0;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    // The VARIANT type depends on the pixel type (F32: VT_R4); VT_EMPTY for an invalid pixel.
    virtual HRESULT GetValue(int32_t plane, int32_t column, int32_t row, VARIANT* value) = 0;
};

// The arrays of a block, for reading or changing many pixels; planeOf (PixelPlane.h) returns them as plain pointers. The first four methods
// are those of IPixelBlock.
struct IPixelBlock3 : IUnknown {
    static constexpr GUID iid = "{256797C9-E96C-441D-B89E-2E388F5A1A3F}"_guid;
    virtual HRESULT get_Planes(int32_t* planes) = 0;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    virtual HRESULT get_BytesPerPixel(int32_t* bytes) = 0;                     // of plane 0, all values of a packed pixel included
    // To be called before copying to a part of the plane: the plane's arrays are then writable and keep their content.
    virtual HRESULT PreparePlane(int32_t plane) = 0;
    // The live array of all pixels. Complex, raw and packed pixels are returned as bytes (VT_UI1).
    virtual HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) = 0;
    // The live mask (VT_UI1), one bit per pixel, starting at the highest bit of each byte. S_FALSE and VT_EMPTY for third-party blocks
    // without a mask: all pixels are then valid.
    virtual HRESULT get_MaskByRef(int32_t plane, VARIANT* mask) = 0;
    virtual HRESULT get_PixelData(int32_t plane, VARIANT* pixels) = 0;         // a copy, VT_ARRAY
    // pixels: width × height values of the plane's type, which are copied; may be the block's own array. The mask is unchanged.
    virtual HRESULT put_PixelData(int32_t plane, VARIANT pixels) = 0;
};

// Sets the planes, size and pixel type of a block.
struct IPixelBlockInit : IUnknown {
    static constexpr GUID iid = "{019C1631-44DB-4687-BC0E-9328C6E55BBF}"_guid;
    // All pixels become 0 and valid. A block can be initialised again at any time. E_INVALIDARG for a number below 1 or an unknown type,
    // E_OUTOFMEMORY if the block is too large.
    virtual HRESULT Initialize(int32_t planes, int32_t width, int32_t height, rstPixelType type) = 0;
    virtual HRESULT Reset() = 0;                                               // all pixels become 0 and invalid
    virtual HRESULT put_HorizonClipping(int16_t clip) = 0;                     // stored but not used by this library
};

// Methods for a block as a whole.
struct IPixelBlockState : IUnknown {
    static constexpr GUID iid = "{7007286C-BE43-4C88-8DB6-B6EE88BAD01B}"_guid;
    virtual HRESULT Reset() = 0;                                               // all pixels become 0 and invalid
    virtual HRESULT get_HasData(VARIANT_BOOL* has) = 0;                        // some plane has a valid pixel
    virtual HRESULT get_HasInvalidPixels(VARIANT_BOOL* has) = 0;               // some pixel is invalid in all planes
    // A copy of the mask (VT_ARRAY | VT_UI1) with the pixels that are valid in any plane.
    virtual HRESULT get_OverallMask(VARIANT* mask) = 0;
};

// A region attached to a block, for code that reads pixels into the block.
struct IPixelBlockAttachment : IUnknown {
    static constexpr GUID iid = "{6F5A1AAA-A69F-4AC5-8015-3ED522B9B440}"_guid;
    virtual HRESULT put_Attached(IBGLPath* region) = 0;                        // may be null
    virtual HRESULT get_Attached(IBGLPath** region) = 0;
    virtual HRESULT Reset() = 0;                                               // all pixels become 0 and invalid; the region stays
    // the largest value of the last read; always 0 in this library
    virtual HRESULT get_LargestValue(double* value) = 0;
};

// A region of pixels. Not implemented in this library.
struct IBGLPath : IUnknown {
    static constexpr GUID iid = "{96D23255-37E9-4C8D-8897-7FAA1FA3528D}"_guid;
    // The affine transformation x' = a x + b y + c, y' = d x + e y + f: (1, 0, -10, 0, 1, -20) shifts by (-10, -20).
    virtual HRESULT Transform(double a, double b, double c, double d, double e, double f) = 0;
};

// The NoData value of a block, initially VT_EMPTY. It is only stored: the masks determine which pixels are valid.
struct IPixelBlockNoData : IUnknown {
    static constexpr GUID iid = "{4915B871-AC65-4152-9BB0-5A6832E70B62}"_guid;
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
};

// Implements IPixelBlock, IPixelBlock3, IPixelBlockInit, IPixelBlockState, IPixelBlockAttachment, IPixelBlockNoData and IClone (deep).
// bytesPerPixel (PixelPlane.h) returns the size of its pixels.
inline constexpr GUID CLSID_PixelBlock = "{AB1B6868-B08C-443A-B7EF-F6B2FDEC434C}"_guid;

// Compresses a block with pixels and masks to bytes (zlib), and decompresses it.
struct IPixelBlockBytes : IUnknown {
    static constexpr GUID iid = "{2E425349-5996-4966-B0E5-7DA0EACABF73}"_guid;
    // VT_UI1; the caller destroys the array. The tolerance is ignored: the compression is lossless.
    virtual HRESULT Export(IPixelBlock* block, double tolerance, SAFEARRAY** bytes) = 0;
    // S_FALSE for an empty array. E_INVALIDARG if the bytes are damaged, or if the planes, size or pixel type of the block differ; the
    // block is then unchanged. Bytes after the end of the data are ignored.
    virtual HRESULT Import(SAFEARRAY* bytes, IPixelBlock* block) = 0;
};
inline constexpr GUID CLSID_PixelBlockBytes = "{5369EC50-E5DA-4F8C-BB45-9BBA1AC04E47}"_guid;

}
