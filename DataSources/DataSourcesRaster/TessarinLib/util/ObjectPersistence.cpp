/*
 * Stores COM objects and restores them: as byte arrays, binary files, XML, or a raster record
 * within a larger stream. PackObject and UnpackObject are counterparts that agree on the variant
 * type, a byte array for the object itself and a string for the path of a file. SaveRaster and
 * LoadRaster must keep the same sequence of fields, and CompressBuffer and UncompressBuffer the
 * same two lengths in front of the data. Most functions go through a few helpers that connect an
 * object stream or an XML serializer to a carrier stream.
 */
#include "util/ObjectPersistence.h"
#include <climits>
#include "paths/CloudFiles.h"
#include "paths/CloudRecognition.h"
#include "paths/FileAdapter.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

namespace {

constexpr HRESULT noMemory = HRESULT(0x80040365);

// Null if the object stream cannot be created or does not accept the carrier; saveInto and
// loadFrom turn both into E_FAIL.
ComPtr<IObjectStream> objectStreamOver(IStream* carrier) {
    auto stream = createObject<IObjectStream>(CLSID_ObjectStream);
    return stream && SUCCEEDED(stream->putref_Stream(carrier)) ? stream : nullptr;
}

HRESULT saveInto(IStream* carrier, IUnknown* object) {
    const auto stream = objectStreamOver(carrier);
    return stream ? SaveObject(object, stream.get(), 1) : E_FAIL;
}

HRESULT loadFrom(IStream* carrier, IUnknown** object) {
    const auto stream = objectStreamOver(carrier);
    return stream ? LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(object)) : E_FAIL;
}

// `blob` and `bytes` are two interfaces of one object: the object is written through the first and
// exported as a variant through the second.
HRESULT packBytes(IUnknown* object, VARIANT* result) {
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto bytes = query<IBlobBytes>(blob);
    if (!bytes) return E_FAIL;
    RETURN_IF_FAILED(saveInto(blob.get(), object));
    return bytes->Export(result);
}

HRESULT readXml(IStream* stream, IUnknown** object) {
    if (!object) return E_POINTER;
    if (!stream) return E_INVALIDARG;
    const auto reader = createObject<IXMLReader>(CLSID_XMLReader);
    const auto serializer = createObject<IXMLSerializer>(CLSID_XMLSerializer);
    if (!reader || !serializer) return E_FAIL;
    RETURN_IF_FAILED(reader->put_Stream(stream));
    ComPtr<IUnknown> xmlObject;
    RETURN_IF_FAILED(serializer->ReadObject(reader.get(), &xmlObject));
    // SerializeXform wraps an object that cannot write itself as XML in a holder. It is unwrapped
    // here, so callers receive the inner object either way.
    if (const auto holder = query<IXMLHolder>(xmlObject)) return holder->get_Object(object);
    return xmlObject.copyTo(object);
}

// Writes the XML to a document in memory and leaves the destination to the caller, a file or a
// string. `document` is assigned before the other steps, so it can be set even if the function
// fails.
HRESULT documentOf(IUnknown* object, const wchar_t* element, bool indented, ComPtr<IXMLStream>& document) {
    document = createObject<IXMLStream>(CLSID_XMLStream);
    const auto writer = createObject<IXMLWriter>(CLSID_XMLWriter);
    const auto serializer = createObject<IXMLSerializer>(CLSID_XMLSerializer);
    if (!document || !writer || !serializer) return E_FAIL;
    RETURN_IF_FAILED(writer->put_Stream(query<IStream>(document).get()));
    ComPtr<IUnknown> xmlObject;
    RETURN_IF_FAILED(ConvertFunctionArgument(object, VARIANT_TRUE, &xmlObject));
    // Indentation is optional: a serializer without this interface writes without it, but a
    // failing Indent is an error.
    if (indented)
        if (const auto option = query<IXMLSerializerOption>(serializer)) RETURN_IF_FAILED(option->Indent());
    return serializer->WriteObject(writer.get(), nullptr, BString(element), L""_bstr, xmlObject.get());
}

// Deletes the file on every way out of the scope. An empty path means that nothing was downloaded.
// A copy would delete the same file, so the struct should stay a local variable.
struct TemporaryFile {
    BString path;
    ~TemporaryFile() { if (!path.IsEmpty()) DeleteFileW(path); }
};

ComPtr<IZlibCompression> orNew(IZlibCompression* compressor) {
    return compressor ? ComPtr<IZlibCompression>(compressor) : createObject<IZlibCompression>(CLSID_ZlibCompression);
}

// Each setting is copied only if it can be read, so the target keeps its own value for the others.
void copyHeightSettings(ISensorXform* from, ISensorXform* to) {
    ComPtr<IRaster> elevation;
    double factor = 1, offset = 0, constant = 0;
    VARIANT_BOOL geoid = VARIANT_FALSE;
    if (SUCCEEDED(from->get_DEM(&elevation))) to->putref_DEM(elevation.get());
    if (SUCCEEDED(from->get_ZFactor(&factor))) to->put_ZFactor(factor);
    if (SUCCEEDED(from->get_ZOffset(&offset))) to->put_ZOffset(offset);
    if (SUCCEEDED(from->get_ConstantZ(&constant))) to->put_ConstantZ(constant);
    if (SUCCEEDED(from->get_CorrectGeoid(&geoid))) to->put_CorrectGeoid(geoid);
}

}

// Without a path the variant receives the bytes of the object. With one, the object goes to that
// file and the variant receives only the path, so the file must still exist when UnpackObject is
// called.
HRESULT PackObject(IUnknown* object, const wchar_t* path, Variant& result) {
    result.Clear();
    if (!path || !*path) return packBytes(object, &result);
    const auto file = createObject<IFileStream>(CLSID_FileStream);
    if (!file) return E_FAIL;
    RETURN_IF_FAILED(file->Open(BString(path), 2));
    RETURN_IF_FAILED(saveInto(query<IStream>(file).get(), object));
    // Set only after saving has succeeded. After a failure the variant remains empty, as it was
    // cleared at the start.
    result = Variant(path);
    return S_OK;
}

HRESULT PackObject(IUnknown* object, Variant& result) { return PackObject(object, nullptr, result); }
HRESULT PackObject(IUnknown* object, VARIANT* result) { return result ? packBytes(object, result) : E_POINTER; }

// Replaces an object by its bytes in place. Values of other types and null objects are left as
// they are, with S_OK, so it can be applied to any variant.
HRESULT PackObject(VARIANT* value) {
    if (!value) return E_POINTER;
    if (value->vt != VT_UNKNOWN || !value->punkVal) return S_OK;
    // A plain VARIANT without a destructor: the assignment at the end hands its array over to
    // `value`, so it must not be cleared here.
    VARIANT packed{};
    RETURN_IF_FAILED(packBytes(value->punkVal, &packed));  // leaves `value` unchanged if the object cannot be packed
    VariantClear(value);
    *value = packed;
    return S_OK;
}

HRESULT PackObject(IUnknown* object, IMemoryBlobStream** result) {
    if (!result) return E_POINTER;
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    if (!blob) return E_FAIL;
    RETURN_IF_FAILED(saveInto(blob.get(), object));
    return blob.copyTo(result);
}

// The variant type tells how the object was packed. An object that was not packed at all is handed
// on as the same instance, not as a copy.
HRESULT UnpackObject(const VARIANT& packed, IUnknown** object) {
    if (!object) return E_POINTER;
    switch (packed.vt) {
        case VT_UNKNOWN: return ComPtr<IUnknown>(packed.punkVal).copyTo(object);
        case VT_BSTR: {
            const auto file = createObject<IFileStream>(CLSID_FileStream);
            if (!file) return E_FAIL;
            RETURN_IF_FAILED(file->Open(packed.bstrVal, 1));
            return loadFrom(query<IStream>(file).get(), object);
        }
        case VT_ARRAY | VT_UI1: {
            const auto bytes = createObject<IBlobBytes>(CLSID_MemoryBlobStream);
            if (!bytes) return E_FAIL;
            RETURN_IF_FAILED(bytes->Import(&packed));
            return loadFrom(query<IStream>(bytes).get(), object);
        }
        default: return E_INVALIDARG;
    }
}

HRESULT UnpackObject(const Variant& packed, IUnknown** object) { return UnpackObject(static_cast<const VARIANT&>(packed), object); }

// Counterpart of the in-place PackObject, but lenient: a value that cannot be unpacked, such as a
// string that is no path to a stored object, stays unchanged and the result is still S_OK. Callers
// have to look at the type to see whether an object came out.
HRESULT UnpackObject(VARIANT* value) {
    if (!value) return E_POINTER;
    if (value->vt == VT_UNKNOWN) return S_OK;
    ComPtr<IUnknown> object;
    if (FAILED(UnpackObject(*value, &object)) || !object) return S_OK;
    // The old content is released only now that the new object exists. `detach` passes the
    // reference to the variant without another AddRef.
    VariantClear(value);
    value->vt = VT_UNKNOWN;
    value->punkVal = object.detach();
    return S_OK;
}

HRESULT UnpackObject(IMemoryBlobStream* stream, IUnknown** object) { return object ? loadFrom(stream, object) : E_POINTER; }

HRESULT SerializeXform(const wchar_t* path, const wchar_t* element, IGeodataXform* xform) {
    const auto document = createObject<IXMLStream>(CLSID_XMLStream);
    if (!document) return E_FAIL;
    RETURN_IF_FAILED(SerializeXform(query<IStream>(document).get(), element, xform, VARIANT_TRUE, nullptr));
    return document->SaveFile(BString(path));  // keeps the old file until the new one is complete
}

// Writes to a stream provided by the caller. The overload with a path uses it with a header and
// without a namespace.
HRESULT SerializeXform(IStream* stream, const wchar_t* element, IGeodataXform* xform, int16_t header, const wchar_t* documentNamespace) {
    const auto writer = createObject<IXMLWriter>(CLSID_XMLWriter);
    const auto serializer = createObject<IXMLSerializer>(CLSID_XMLSerializer);
    const auto options = createObject<IPropertySet>(CLSID_PropertySet);
    if (!writer || !serializer || !options) return E_FAIL;
    RETURN_IF_FAILED(writer->put_Stream(stream));
    RETURN_IF_FAILED(writer->put_Header(header));
    ComPtr<IUnknown> xmlObject = xform;
    // A transform that does not implement IXMLSerialize is put in a holder, which readXml removes
    // again on reading. A null transform is passed to the serializer as it is.
    if (xform && !query<IXMLSerialize>(xform)) {
        const auto holder = createObject<IXMLHolder>(CLSID_XMLHolder);
        if (!holder) return E_FAIL;
        RETURN_IF_FAILED(holder->put_Object(xform));
        xmlObject = holder;
    }
    RETURN_IF_FAILED(serializer->WriteObject(writer.get(), options.get(), BString(element), BString(documentNamespace), xmlObject.get()));
    return S_OK;
}

// Returns S_FALSE and leaves `xform` untouched if the file starts with the tag tested below.
// SUCCEEDED is true for that as well, so callers must compare with S_OK before they use the
// transform.
HRESULT DeserializeXform(const wchar_t* path, IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    RasterUtil::FileAdapter file(path);
    if (!file.Open(1)) return OBJECT_E_FILE;
    // One byte more than is read, so the text ends in a zero. The tag has exactly 12 characters,
    // and a shorter file cannot match.
    char start[13]{};
    const int32_t count = file.Read(start, 12);
    file.Close();
    if (count == 12 && CompareNoCase(String816(start), L"<PAMDataset>") == 0) return S_FALSE;

    const auto document = createObject<IXMLStream>(CLSID_XMLStream);
    if (!document) return E_FAIL;
    // Declared here so that it outlives the reading in the return statement; the downloaded copy
    // is deleted after that.
    TemporaryFile download;
    if (RasterUtil::IsCloudStorage(path)) RETURN_IF_FAILED(RasterUtil::DownloadCloudFileToTemp(path, &download.path));
    RETURN_IF_FAILED(document->LoadFile(download.path.IsEmpty() ? BString(path) : download.path));
    RETURN_IF_FAILED(document->Reset());
    return DeserializeXform(query<IStream>(document).get(), xform);
}

HRESULT DeserializeXform(IStream* stream, IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(readXml(stream, &object));
    // E_NOINTERFACE covers both cases: the XML contained no object, or one that is not a
    // transform.
    return object ? object->QueryInterface(IGeodataXform::iid, reinterpret_cast<void**>(xform)) : E_NOINTERFACE;
}

HRESULT DeserializeObject(const wchar_t* xml, IUnknown** object) {
    if (!object) return E_POINTER;
    if (!xml) return E_INVALIDARG;
    const auto document = createObject<IXMLStream>(CLSID_XMLStream);
    if (!document) return E_FAIL;
    RETURN_IF_FAILED(document->LoadText(BString(xml)));
    return readXml(query<IStream>(document).get(), object);
}

HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, bool option, const wchar_t* path) {
    ComPtr<IXMLStream> document;
    RETURN_IF_FAILED(documentOf(object, element, option, document));
    return document->SaveFile(BString(path));
}

HRESULT SaveAsXmlFile(IUnknown* object, const wchar_t* element, const wchar_t* path) { return SaveAsXmlFile(object, element, false, path); }

HRESULT SaveAsXmlString(IUnknown* object, const wchar_t* element, BSTR* xml) {
    ComPtr<IXMLStream> document;
    RETURN_IF_FAILED(documentOf(object, element, false, document));
    return document->SaveText(xml);
}

// Writes the dataset name, the number of bands, the band names, the transform and the extent, in
// this order. Pixels are not stored: LoadRaster opens the dataset again by its name.
HRESULT SaveRaster(IStream* stream, IRaster* raster, int32_t flag) {
    if (!stream) return S_FALSE;
    const auto properties = query<IRaster2>(raster);
    ComPtr<IRasterDataset> dataset;
    if (properties) properties->get_RasterDataset(&dataset);
    // Must precede the saving of the name, because a temporary dataset might be gone when the name
    // is opened later.
    if (const auto temporary = query<ITemporaryDataset>(dataset)) temporary->MakePermanent();
    ComPtr<IName> name;
    if (const auto dataset2 = query<IDataset>(dataset)) dataset2->get_FullName(&name);
    RETURN_IF_FAILED(SaveObject(name.get(), stream, flag));
    // The record ends after a null name. LoadRaster stops at the same point and returns S_FALSE.
    if (!name) return S_OK;

    int32_t count = 0;
    const auto bands = query<IRasterBandCollection>(raster);
    if (bands) bands->get_Count(&count);
    RETURN_IF_FAILED(HxStreamWrite(stream, count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        BString bandName;
        RETURN_IF_FAILED(bands->Item(i, &band));
        RETURN_IF_FAILED(band->get_Bandname(&bandName));
        RETURN_IF_FAILED(String(bandName).Write(stream));
    }
    ComPtr<IGeodataXform> xform;
    ComPtr<IEnvelope> extent;
    // `properties` cannot be null here, since the name was obtained through it.
    properties->get_GeodataXform(&xform);
    RETURN_IF_FAILED(SaveObject(xform.get(), stream, flag));
    if (const auto grid = query<IRasterProps>(raster)) grid->get_Extent(&extent);
    return SaveObject(extent.get(), stream, flag);
}

// S_FALSE with a null raster means that there is nothing to restore or that the dataset could not
// be opened. In the latter case the record has been read completely, so the caller can go on with
// whatever follows in the stream.
HRESULT LoadRaster(IStream* stream, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    if (!stream) return S_FALSE;
    ComPtr<IUnknown> nameObject, datasetObject;
    RETURN_IF_FAILED(LoadObject(stream, IUnknown::iid, nullptr, reinterpret_cast<void**>(&nameObject)));
    const auto name = query<IName>(nameObject);
    if (!name) return S_FALSE;
    name->Open(&datasetObject);  // if that fails, the record is still read to its end
    int32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    ComPtr<IRaster> result;
    if (const auto dataset = query<IRasterDataset2>(datasetObject)) dataset->CreateRaster(&result);
    const auto source = query<IRasterBandCollection>(datasetObject), target = query<IRasterBandCollection>(result);
    for (int32_t i = 0; i < count; ++i) {  // ends with the stream, whatever count a damaged record gives
        String bandName;
        RETURN_IF_FAILED(bandName.Read(stream));
        ComPtr<IRasterBand> band;
        // The name has been read by now even if there is no raster to add the band to; otherwise
        // the transform would be read from the wrong position. A band that no longer exists in the
        // dataset is left out.
        if (source && target && SUCCEEDED(source->get_BandByName(BString(bandName), &band)) && band)
            RETURN_IF_FAILED(target->AppendBand(band.get()));
    }
    ComPtr<IGeodataXform> xform;
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(LoadObject(stream, xform));
    RETURN_IF_FAILED(LoadObject(stream, extent));
    // Tested only after the last field, for the same reason.
    if (!result) return S_FALSE;

    if (const auto raster2 = query<IRaster2>(result); xform && raster2) {
        ComPtr<IGeodataXform> imageXform;
        raster2->get_GeodataXform(&imageXform);
        if (const auto sensor = query<ISensorXform>(imageXform)) {  // the image's own sensor model takes precedence over the stored one
            // Only the elevation source, factor, offset, constant height and geoid setting are
            // taken from the stored model.
            if (const auto storedSensor = query<ISensorXform>(xform)) copyHeightSettings(storedSensor.get(), sensor.get());
        } else {
            RETURN_IF_FAILED(raster2->put_GeodataXform(xform.get()));
            // The extent is restored only together with the stored transform. If the image keeps
            // its own sensor model, the stored extent is ignored.
            if (const auto grid = query<IRasterProps>(result); grid && extent) RETURN_IF_FAILED(grid->put_Extent(extent.get()));
        }
    }
    return result.copyTo(raster);
}

// The result holds the original length, the compressed length and the compressed bytes. 1000 bytes
// that shrink to 300 give an array of 308.
HRESULT CompressBuffer(IMemoryBlobStream* source, IZlibCompression* compressor, VARIANT* result) {
    if (!result) return E_POINTER;
    if (!source) return E_INVALIDARG;
    const auto zlib = orNew(compressor);
    if (!zlib) return E_FAIL;
    void* data = nullptr;
    int32_t size = 0, length = 0;
    RETURN_IF_FAILED(source->GetMemory(&data, &size));
    // GetBound gives the space needed in the worst case. The buffer is allocated for that, as the
    // final size is not known beforehand.
    if (size < 0 || FAILED(zlib->GetBound(size, &length)) || length < 1) return E_INVALIDARG;
    std::vector<uint8_t> packed;
    try {
        packed.resize(size_t(length));
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
    // `length` goes in as the capacity of the buffer and comes back as the number of bytes used;
    // only these are written below.
    RETURN_IF_FAILED(zlib->Compress(static_cast<const uint8_t*>(data), size, packed.data(), &length));
    const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto bytes = query<IBlobBytes>(blob);
    if (!bytes) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(HxStreamWrite(blob.get(), uint32_t(size)));
    RETURN_IF_FAILED(HxStreamWrite(blob.get(), uint32_t(length)));
    RETURN_IF_FAILED(HxStreamWrite(blob.get(), packed.data(), uint32_t(length)));
    return bytes->Export(result);
}

// Fails unless exactly the recorded number of bytes comes out. `result` is assigned only after
// that check.
HRESULT UncompressBuffer(VARIANT packed, IZlibCompression* compressor, IMemoryBlobStream** result) {
    if (packed.vt == VT_EMPTY) return E_INVALIDARG;
    if (!result) return E_POINTER;
    const auto source = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream),
               target = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto bytes = query<IBlobBytes>(source);
    const auto zlib = orNew(compressor);
    if (!bytes || !target || !zlib) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(bytes->Import(&packed));
    // Both lengths come from the data and are checked before memory is reserved. The divisor
    // leaves some margin: 900 compressed bytes that claim to hold 1100000 are rejected, since
    // 1100000 / 1100 is 1000.
    uint32_t length = 0, packedLength = 0;
    RETURN_IF_FAILED(HxStreamRead(source.get(), length));
    RETURN_IF_FAILED(HxStreamRead(source.get(), packedLength));
    // zlib compresses by a factor of 1032 at most.
    if (length > INT_MAX || packedLength > HxStreamLeft(source.get()) || length / 1100 > packedLength) return E_FAIL;
    void* data = nullptr;
    int32_t size = 0, unpackedLength = int32_t(length);
    RETURN_IF_FAILED(source->GetMemory(&data, &size));
    // At least one byte, because malloc(0) may return null, which would look like a lack of memory
    // for an empty buffer.
    void* const block = std::malloc(std::max<size_t>(length, 1));
    if (!block) return noMemory;
    // From here on `target` holds the block, so the error returns below do not free it. It is
    // filled afterwards through the pointer kept here.
    RETURN_IF_FAILED(target->TakeMemory(block, int32_t(length)));
    // The compressed bytes start after the two lengths, at offset 8.
    if (FAILED(zlib->Uncompress(static_cast<const uint8_t*>(data) + 2 * sizeof(uint32_t), int32_t(packedLength),
                                static_cast<uint8_t*>(block), &unpackedLength)))
        return E_FAIL;
    // A stream that ends early can uncompress without an error, so the length is compared as well.
    return uint32_t(unpackedLength) == length ? target.copyTo(result) : E_FAIL;
}

int16_t Get92SaveVersion(IStream* stream, int16_t current) {
    // The stream's document version decides which of the two entries is returned: -1 or the
    // caller's current version.
    const int16_t table[]{-1, current};
    return HxStreamGetSaveVersion(HxStreamGetDocumentVersion(stream), 2, table);
}

}
