// Objects packed into variants, streams, files and XML.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT PackObject(IUnknown* object, const wchar_t* path, Variant& result);
TESSARIN_API HRESULT PackObject(IUnknown* object, Variant& result);
TESSARIN_API HRESULT PackObject(IUnknown* object, VARIANT* result);
TESSARIN_API HRESULT PackObject(VARIANT* value);  // in place
TESSARIN_API HRESULT PackObject(IUnknown* object, IMemoryBlobStream** result);
TESSARIN_API HRESULT UnpackObject(const VARIANT& packed, IUnknown** object);
TESSARIN_API HRESULT UnpackObject(const Variant& packed, IUnknown** object);
TESSARIN_API HRESULT UnpackObject(VARIANT* value);  // in place; a value that is no packed object stays
TESSARIN_API HRESULT UnpackObject(IMemoryBlobStream* stream, IUnknown** object);

TESSARIN_API HRESULT SerializeXform(const wchar_t* path, const wchar_t* element, IGeodataXform* xform);
TESSARIN_API HRESULT SerializeXform(IStream* stream, const wchar_t* element, IGeodataXform* xform, int16_t header,
                                    const wchar_t* documentNamespace);
TESSARIN_API HRESULT DeserializeXform(const wchar_t* path, IGeodataXform** xform);
TESSARIN_API HRESULT DeserializeXform(IStream* stream, IGeodataXform** xform);
TESSARIN_API HRESULT DeserializeObject(const wchar_t* xml, IUnknown** object);
TESSARIN_API HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, bool option, const wchar_t* path);  // option: indented
TESSARIN_API HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, const wchar_t* path);
TESSARIN_API HRESULT SaveAsXmlString(IUnknown* object, const wchar_t* element, BSTR* xml);

TESSARIN_API HRESULT SaveRaster(IStream* stream, IRaster* raster, int32_t flag);  // flag: the saved objects are no longer dirty
TESSARIN_API HRESULT LoadRaster(IStream* stream, IRaster** raster);

TESSARIN_API HRESULT CompressBuffer(IMemoryBlobStream* source, IZlibCompression* compressor, VARIANT* result);
TESSARIN_API HRESULT UncompressBuffer(VARIANT packed, IZlibCompression* compressor, IMemoryBlobStream** result);

TESSARIN_API int16_t Get92SaveVersion(IStream* stream, int16_t current);

}
