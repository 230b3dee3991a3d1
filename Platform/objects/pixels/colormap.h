#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The colours in which the values of a band are displayed. A colour is one number: red in the low byte, then green, blue and opacity
// (0xFF000000 + blue * 65536 + green * 256 + red).
struct IRasterColormap : IUnknown {
    static constexpr GUID iid = "{7E7E6105-FA34-11D1-8D22-0000F8780535}"_guid;
    virtual HRESULT get_Colors(VARIANT* colors) = 0;                           // VT_ARRAY | VT_I4, a copy; VT_EMPTY when there are none
    virtual HRESULT put_Colors(VARIANT colors) = 0;
    // The cell value of each colour. S_FALSE and VT_EMPTY without such a list: colour i then belongs to value i.
    virtual HRESULT get_Values(VARIANT* values) = 0;
    virtual HRESULT put_Values(VARIANT values) = 0;
};
// A name for each colour of a colormap.
struct IRasterColormapClasses : IUnknown {
    static constexpr GUID iid = "{D56B9ACF-18BE-445B-B7A3-C1F803DFF53C}"_guid;
    virtual HRESULT put_ClassNames(IStringArray* names) = 0;
    // null and S_FALSE when there are none
    virtual HRESULT get_ClassNames(IStringArray** names) = 0;
};
// Colours to display instead of those of the colormap. Not implemented in this library.
struct IRasterColormapRemap : IUnknown {
    static constexpr GUID iid = "{9D0F9EC5-1815-4056-99EB-6389E84ACB56}"_guid;
    virtual HRESULT get_RemappedColors(VARIANT* colors) = 0;                   // S_OK if there are any
};
// Initially empty. Implements IRasterColormap, IRasterColormapClasses, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_RasterColormap = "{92195722-5732-11D2-AAAD-00C04FA375FB}"_guid;

// Reads and changes the colormap of a band.
struct IRasterBandColormap : IUnknown {
    static constexpr GUID iid = "{217CA0CC-00D7-47E8-A4A6-D6F054A6BFEB}"_guid;
    virtual HRESULT HasColormap(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT put_Colormap(IRasterColormap* colormap) = 0;
};

}
