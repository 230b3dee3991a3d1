#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Colours are packed: red in the low byte, then green, blue, opacity (0xFF000000 + blue * 65536 + green * 256 + red).
struct IRasterColormap : IUnknown {
    static constexpr GUID iid = "{7E7E6105-FA34-11D1-8D22-0000F8780535}"_guid;
    virtual HRESULT get_Colors(VARIANT* colors) = 0;                           // VT_ARRAY | VT_I4, a copy; VT_EMPTY when there are none
    virtual HRESULT put_Colors(VARIANT colors) = 0;
    // value list: cell value of each colour; S_FALSE and VT_EMPTY without one:
    virtual HRESULT get_Values(VARIANT* values) = 0;
    virtual HRESULT put_Values(VARIANT values) = 0;                            // entry i then is cell value i
};
struct IRasterColormapClasses : IUnknown {                                     // class names
    static constexpr GUID iid = "{D56B9ACF-18BE-445B-B7A3-C1F803DFF53C}"_guid;
    virtual HRESULT put_ClassNames(IStringArray* names) = 0;
    // in the order of the colours; null, S_FALSE when there are none
    virtual HRESULT get_ClassNames(IStringArray** names) = 0;
};
struct IRasterColormapRemap : IUnknown {                                       // remapping interface
    static constexpr GUID iid = "{9D0F9EC5-1815-4056-99EB-6389E84ACB56}"_guid;
    virtual HRESULT get_RemappedColors(VARIANT* colors) = 0;                   // S_OK when a remapping exists
};
// Colormap, RasterColormap object, new colormap (not the engine's class of that name in Platform/quv). Empty at birth. Answers the first
// two, IClone, IPersistStream, IXMLSerialize.
inline constexpr GUID CLSID_RasterColormap = "{92195722-5732-11D2-AAAD-00C04FA375FB}"_guid;

struct IRasterBandColormap : IUnknown {                                        // the first two are the functions of IRasterBand
    static constexpr GUID iid = "{217CA0CC-00D7-47E8-A4A6-D6F054A6BFEB}"_guid;
    virtual HRESULT HasColormap(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT put_Colormap(IRasterColormap* colormap) = 0;
};

}
