// Objects packed into variants, streams, files and XML.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Packs the object as bytes (VT_ARRAY | VT_UI1). With a path, the bytes are written to that file, and the result is the path.
TESSARIN_API HRESULT PackObject(IUnknown* object, const wchar_t* path, Variant& result);
TESSARIN_API HRESULT PackObject(IUnknown* object, Variant& result);
TESSARIN_API HRESULT PackObject(IUnknown* object, VARIANT* result);
TESSARIN_API HRESULT PackObject(VARIANT* value);  // in place; a value that is not an object is unchanged
TESSARIN_API HRESULT PackObject(IUnknown* object, IMemoryBlobStream** result);
// packed: bytes, the path of a file with such bytes, or an object, which is returned unchanged. E_INVALIDARG for other types.
TESSARIN_API HRESULT UnpackObject(const VARIANT& packed, IUnknown** object);
TESSARIN_API HRESULT UnpackObject(const Variant& packed, IUnknown** object);
TESSARIN_API HRESULT UnpackObject(VARIANT* value);  // in place; a value that is not a packed object is unchanged
TESSARIN_API HRESULT UnpackObject(IMemoryBlobStream* stream, IUnknown** object);

// Transforms as XML documents. element: the name of the root; header: whether to write an XML declaration; the namespace may be null.
TESSARIN_API HRESULT SerializeXform(const wchar_t* path, const wchar_t* element, IGeodataXform* xform);
TESSARIN_API HRESULT SerializeXform(IStream* stream, const wchar_t* element, IGeodataXform* xform, int16_t header,
                                    const wchar_t* documentNamespace);
// S_FALSE for a GDAL side-car file (.aux.xml), which contains no transform. OBJECT_E_FILE: the file cannot be opened.
TESSARIN_API HRESULT DeserializeXform(const wchar_t* path, IGeodataXform** xform);
TESSARIN_API HRESULT DeserializeXform(IStream* stream, IGeodataXform** xform);
TESSARIN_API HRESULT DeserializeObject(const wchar_t* xml, IUnknown** object);  // from the text of a document
TESSARIN_API HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, bool option, const wchar_t* path);  // option: indented
TESSARIN_API HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, const wchar_t* path);
TESSARIN_API HRESULT SaveAsXmlString(IUnknown* object, const wchar_t* element, BSTR* xml);

// Saves which dataset and bands a raster shows, its transform and its extent, but no pixels. A temporary dataset becomes a permanent one.
// flag: if not 0, the saved objects are then no longer dirty.
TESSARIN_API HRESULT SaveRaster(IStream* stream, IRaster* raster, int32_t flag);
// S_FALSE and null if the dataset can no longer be opened.
TESSARIN_API HRESULT LoadRaster(IStream* stream, IRaster** raster);

// Returns the compressed bytes (VT_ARRAY | VT_UI1). If compressor is null, a new one is used.
TESSARIN_API HRESULT CompressBuffer(IMemoryBlobStream* source, IZlibCompression* compressor, VARIANT* result);
// packed: the result of CompressBuffer. If compressor is null, a new one is used.
TESSARIN_API HRESULT UncompressBuffer(VARIANT packed, IZlibCompression* compressor, IMemoryBlobStream** result);

// The record version to write: current, or -1 for a stream of the oldest document version, which cannot contain such objects.
TESSARIN_API int16_t Get92SaveVersion(IStream* stream, int16_t current);

}
