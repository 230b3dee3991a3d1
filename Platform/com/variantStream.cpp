/*
 * Saves values to a stream and restores them, each as a type code followed by its data.
 * Variant::Write and Variant::Read handle the type and pass the rest to the value or array
 * helpers, which call back into them for VT_VARIANT elements, so nested arrays recurse. The write
 * and read helpers mirror each other field by field and must change together. Reading distrusts
 * the stream: it checks types, dimensions, sizes and nesting depth before relying on them.
 */
#include <cstring>
#include "com/safeArray.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

namespace {

// Also sizes the bounds buffer on the stack of readArray, which is why the dimension count is
// checked before any bound is read.
constexpr uint32_t MaxDimensions = 16;
constexpr int DeepestNesting = 200;  // values in arrays in values: corrupt data must not exhaust the stack

// `value` is the address of the slot, not the string or object itself, so the same code serves a
// Variant's union and an array element.
HRESULT writeValue(IStream* stream, VARTYPE type, const void* value, bool skipObjects) {
    switch (type) {
    case VT_EMPTY: case VT_NULL: return S_OK;
    case VT_BSTR: return String(*static_cast<const BSTR*>(value)).Write(stream);
    case VT_VARIANT: return static_cast<const Variant*>(value)->Write(stream, skipObjects);
    // A skipped object is still written, as null, so the reader finds a record in its place.
    case VT_UNKNOWN: case VT_DISPATCH: return SaveObject(skipObjects ? nullptr : *static_cast<IUnknown* const*>(value), stream, 0);
    default:
        if (const size_t size = VariantValueSize(type)) return HxStreamWrite(stream, value, uint32_t(size));
        return E_INVALIDARG;
    }
}

HRESULT readValue(IStream* stream, VARTYPE type, void* value, bool skipObjects) {  // into zeroed memory
    switch (type) {
    case VT_EMPTY: case VT_NULL: return S_OK;
    case VT_BSTR: {
        String text;
        RETURN_IF_FAILED(text.Read(stream));
        // A null String leaves the zeroed slot null instead of turning it into an empty string.
        if (!text.IsNull()) *static_cast<BSTR*>(value) = text.ToBSTR();
        return S_OK;
    }
    case VT_VARIANT: return static_cast<Variant*>(value)->Read(stream, skipObjects);
    case VT_UNKNOWN: case VT_DISPATCH: {
        ComPtr<IUnknown> object;
        // Loaded even when objects are skipped, because that is what moves the stream past the
        // object's data.
        RETURN_IF_FAILED(LoadObject(stream, object));
        if (!skipObjects) *static_cast<IUnknown**>(value) = object.detach();
        return S_OK;
    }
    default:
        if (const size_t size = VariantValueSize(type)) return HxStreamRead(stream, value, uint32_t(size), nullptr);
        return E_FAIL;
    }
}

HRESULT writeArray(IStream* stream, const SAFEARRAY* array, bool skipObjects) {
    // A null array is stored as zero dimensions, for which readArray returns success and leaves
    // the pointer null.
    RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(array ? array->bounds.size() : 0)));
    if (!array) return S_OK;
    for (const SAFEARRAYBOUND& bound : array->bounds) {
        RETURN_IF_FAILED(HxStreamWrite(stream, bound.cElements));
        RETURN_IF_FAILED(HxStreamWrite(stream, bound.lLbound));
    }
    const auto* data = static_cast<const uint8_t*>(array->data);
    const size_t size = array->count * array->elementSize;
    // The stream call takes a 32-bit size, so large arrays go in pieces: 2.5 GiB is written as 1,
    // 1 and 0.5 GiB.
    constexpr size_t Largest = 1 << 30;
    if (!HasOwningElements(array->type)) {
        for (size_t offset = 0; offset < size; offset += Largest)
            RETURN_IF_FAILED(HxStreamWrite(stream, data + offset, uint32_t(std::min(size - offset, Largest))));
    } else
        for (size_t offset = 0; offset < size; offset += array->elementSize)
            RETURN_IF_FAILED(writeValue(stream, array->type, data + offset, skipObjects));
    return S_OK;
}

HRESULT readArray(IStream* stream, VARTYPE type, SAFEARRAY** result, bool skipObjects) {
    uint32_t dimensions = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, dimensions));
    if (dimensions == 0) return S_OK;
    const size_t elementSize = VariantValueSize(type);
    if (dimensions > MaxDimensions || !elementSize) return E_FAIL;
    SAFEARRAYBOUND bounds[MaxDimensions];
    size_t size = HasOwningElements(type) ? 1 : elementSize;  // the minimum size of an element in the stream
    for (uint32_t d = 0; d < dimensions; ++d) {
        RETURN_IF_FAILED(HxStreamRead(stream, bounds[d].cElements));
        RETURN_IF_FAILED(HxStreamRead(stream, bounds[d].lLbound));
        // Without the overflow check, three counts of 0xFFFFFFFF would wrap around and could pass
        // the size test below.
        if (__builtin_mul_overflow(size, size_t(bounds[d].cElements), &size)) return E_FAIL;
    }
    // Refuses bounds that the rest of the stream cannot fill before any memory is allocated: 2 x 3
    // doubles need 48 more bytes.
    if (size > HxStreamLeft(stream)) return E_FAIL;

    SAFEARRAY* array = SafeArrayCreate(type, dimensions, bounds);
    if (!array) return E_OUTOFMEMORY;
    *result = array;  // the caller frees it, also when the rest fails
    auto* data = static_cast<uint8_t*>(array->data);
    constexpr size_t Largest = 1 << 30;
    if (!HasOwningElements(type)) {
        for (size_t offset = 0; offset < size; offset += Largest)
            RETURN_IF_FAILED(HxStreamRead(stream, data + offset, uint32_t(std::min(size - offset, Largest)), nullptr));
    }
    else for (size_t i = 0; i < array->count; ++i) RETURN_IF_FAILED(readValue(stream, type, data + i * elementSize, skipObjects));
    return S_OK;
}

}

HRESULT Variant::Write(IStream* stream, bool skipObjects) const {
    if (vt & VT_ARRAY) {  // an array held by reference is stored with its elements
        RETURN_IF_FAILED(HxStreamWrite(stream, VARTYPE(vt & ~VT_BYREF)));
        return writeArray(stream, Array(), skipObjects);
    }
    // Refused before the type is written, so the stream gets no half record.
    if (vt & VT_BYREF) return E_INVALIDARG;
    RETURN_IF_FAILED(HxStreamWrite(stream, vt));
    return writeValue(stream, vt, bytes, skipObjects);
}

HRESULT Variant::Read(IStream* stream, bool skipObjects) {
    thread_local int depth = 0;
    // The destructor lowers the count on every way out, including the early returns. Level 200 is
    // still read, level 201 fails.
    struct Level { Level() { ++depth; } ~Level() { --depth; } } level;
    if (depth > DeepestNesting) return E_FAIL;

    // Reading into a local keeps *this unchanged on failure, and its destructor frees whatever had
    // been read by then.
    Variant value;
    RETURN_IF_FAILED(HxStreamRead(stream, value.vt));
    const VARTYPE type = value.vt;
    // A stored reference would be a meaningless address, and VT_VARIANT would make readValue build
    // a 24-byte VARIANT in the 16-byte union.
    if (type & VT_BYREF || type == VT_VARIANT) { value.vt = VT_EMPTY; return E_FAIL; }
    const HRESULT status = type & VT_ARRAY ? readArray(stream, type & ~VT_ARRAY, &value.parray, skipObjects)
                                           : readValue(stream, type, value.bytes, skipObjects);
    RETURN_IF_FAILED(status);
    *this = std::move(value);
    return S_OK;
}

}
