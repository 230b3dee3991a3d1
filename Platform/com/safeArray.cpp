/*
 * Implements arrays whose header either owns a zeroed, aligned block or wraps memory that belongs
 * to someone else; a null block marks the second kind. Both kinds are built by one helper that
 * checks type, bounds and size. Single elements are located by elementAt and then copied and
 * released according to their type, so that strings, objects and VARIANTs in the array have their
 * own copy or reference.
 */
#include "com/safeArray.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

inline namespace tessarin {

namespace {

constexpr size_t Alignment = 64;

// Zeroed memory for a value. calloc knows which large blocks are already zero.
void* allocateAligned(size_t size, void*& block) {
    // The extra bytes leave room for rounding up: a block at 0x1010 gives data at 0x1040. The
    // caller keeps both addresses, since only the block can be passed to free. Size 0 still
    // allocates, so an empty array has a block too.
    block = size <= SIZE_MAX - Alignment ? std::calloc(size + Alignment, 1) : nullptr;
    const auto address = reinterpret_cast<uintptr_t>(block);
    return block ? reinterpret_cast<void*>((address + Alignment - 1) / Alignment * Alignment) : nullptr;
}

// Only for types with owning elements: whatever is neither a string nor a VARIANT is treated as an
// object pointer. A string or object slot keeps its old pointer, so the caller must overwrite or
// free it afterwards.
void clearElement(VARTYPE type, void* element) {
    if (type == VT_BSTR) SysFreeString(*static_cast<BSTR*>(element));
    else if (type == VT_VARIANT) VariantClear(static_cast<VARIANT*>(element));
    else if (IUnknown* object = *static_cast<IUnknown**>(element)) object->Release();
}

HRESULT copyElement(VARTYPE type, const void* from, void* to, size_t size) {
    if (type == VT_BSTR) {
        const BSTR text = *static_cast<const BSTR*>(from), copy = SysAllocString(text);
        *static_cast<BSTR*>(to) = copy;
        // A null string is a valid element and is copied as null; only a missing copy of a real
        // string means that memory ran out.
        return text && !copy ? E_OUTOFMEMORY : S_OK;
    }
    if (type == VT_VARIANT) {
        // The target may be raw memory, such as the local buffer in SafeArrayPutElement, so it has
        // to become a valid VARIANT first.
        VariantInit(static_cast<VARIANT*>(to));
        return VariantCopy(static_cast<VARIANT*>(to), static_cast<const VARIANT*>(from));
    }
    std::memcpy(to, from, size);
    if (type == VT_UNKNOWN || type == VT_DISPATCH) {
        if (IUnknown* object = *static_cast<IUnknown**>(to)) object->AddRef();
    }
    return S_OK;
}

// The first dimension varies fastest. Null outside the bounds.
uint8_t* elementAt(const SAFEARRAY& array, const int32_t* indexes) {
    // For 4-byte elements in 3 by 2, both dimensions starting at 0, the indexes {1, 1} give 1 * 4
    // + 1 * 12 = 16 bytes. indexes must hold one value for each dimension.
    size_t offset = 0, step = array.elementSize;
    for (size_t d = 0; d < array.bounds.size(); ++d) {
        // In 64 bits, because the distance between an index and a negative lower bound can exceed
        // int32_t.
        const int64_t index = int64_t(indexes[d]) - array.bounds[d].lLbound;
        if (index < 0 || index >= array.bounds[d].cElements) return nullptr;
        offset += size_t(index) * step;
        step *= array.bounds[d].cElements;
    }
    return static_cast<uint8_t*>(array.data) + offset;
}

// False if the number of bytes overflows.
bool countElements(size_t elementSize, uint32_t dimensions, const SAFEARRAYBOUND* bounds, size_t& count) {
    count = 1;
    for (uint32_t d = 0; d < dimensions; ++d) {
        if (__builtin_mul_overflow(count, size_t(bounds[d].cElements), &count)) return false;
    }
    // The size itself is dropped; the check lets the other functions multiply count by elementSize
    // without testing again.
    size_t size = 0;
    return !__builtin_mul_overflow(count, elementSize, &size);
}

SAFEARRAY* create(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds, void* data) {
    const size_t elementSize = VariantValueSize(type);
    size_t count = 0;
    if (!elementSize || !dimensions || !bounds || !countElements(elementSize, dimensions, bounds, count)) return nullptr;
    try {
        std::unique_ptr<SAFEARRAY> array(
            new SAFEARRAY{type, elementSize, count, std::vector<SAFEARRAYBOUND>(bounds, bounds + dimensions), data});
        // block stays null if data was given. Zeroed memory already holds valid elements: null
        // strings, null objects and empty VARIANTs.
        if (!data && !(array->data = allocateAligned(count * elementSize, array->block))) return nullptr;
        return array.release();
    } catch (const std::bad_alloc&) { return nullptr; }
}

}

bool HasOwningElements(VARTYPE type) { return type == VT_BSTR || type == VT_VARIANT || type == VT_UNKNOWN || type == VT_DISPATCH; }

size_t VariantValueSize(VARTYPE type) {
    switch (type) {
    case VT_I1: case VT_UI1: return 1;
    case VT_I2: case VT_UI2: case VT_BOOL: return 2;
    case VT_I4: case VT_UI4: case VT_INT: case VT_UINT: case VT_R4: return 4;
    // Strings and objects are stored as pointers, so 8 assumes a 64-bit platform.
    case VT_I8: case VT_UI8: case VT_R8: case VT_CY: case VT_DATE: case VT_BSTR: case VT_UNKNOWN: case VT_DISPATCH: return 8;
    case VT_DECIMAL: return 16;
    case VT_VARIANT: return sizeof(VARIANT);
    default: return 0;
    }
}

SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
    return create(type, dimensions, bounds, nullptr);
}

SAFEARRAY* SafeArrayCreateOver(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds, void* data) {
    // Null must be refused here, because create takes it as the request to allocate.
    return data ? create(type, dimensions, bounds, data) : nullptr;
}

HRESULT SafeArrayRedirect(SAFEARRAY* array, VARTYPE type, const SAFEARRAYBOUND* bounds, void* data) {
    if (!bounds || !data) return E_POINTER;
    const size_t elementSize = VariantValueSize(type);
    size_t count = 0;
    // All checks come before the first change, so a refused call leaves the array as it was. An
    // array with its own block is refused, as its data must keep pointing into that block. The
    // number of dimensions stays, and bounds must have as many entries.
    if (!array || array->block || !elementSize || !countElements(elementSize, uint32_t(array->bounds.size()), bounds, count))
        return E_INVALIDARG;
    std::copy_n(bounds, array->bounds.size(), array->bounds.begin());
    array->type = type;
    array->elementSize = elementSize;
    array->count = count;
    array->data = data;
    return S_OK;
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
    if (!array) return S_OK;
    if (array->block) {  // the elements of a wrapped array belong to their owner
        if (HasOwningElements(array->type)) {
            for (size_t i = 0; i < array->count; ++i)
                clearElement(array->type, static_cast<uint8_t*>(array->data) + i * array->elementSize);
        }
        std::free(array->block);
    }
    delete array;
    return S_OK;
}

HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** copy) {
    if (!copy) return E_POINTER;
    *copy = nullptr;
    if (!array) return S_OK;
    // The copy owns its memory even if the source only wraps its data.
    SAFEARRAY* result = SafeArrayCreate(array->type, uint32_t(array->bounds.size()), array->bounds.data());
    if (!result) return E_OUTOFMEMORY;
    if (!HasOwningElements(array->type)) std::memcpy(result->data, array->data, array->count * array->elementSize);
    else for (size_t offset = 0; offset < array->count * array->elementSize; offset += array->elementSize) {
        const HRESULT status = copyElement(array->type, static_cast<uint8_t*>(array->data) + offset,
                                           static_cast<uint8_t*>(result->data) + offset, array->elementSize);
        if (SUCCEEDED(status)) continue;
        // Elements not reached yet are still zero, so destroying the partial copy releases just
        // what was copied so far.
        SafeArrayDestroy(result);
        return status;
    }
    *copy = result;
    return S_OK;
}

HRESULT SafeArrayGetVartype(SAFEARRAY* array, VARTYPE* type) {
    if (!type) return E_POINTER;
    if (!array) return E_INVALIDARG;
    *type = array->type;
    return S_OK;
}

uint32_t SafeArrayGetDim(SAFEARRAY* array) { return array ? uint32_t(array->bounds.size()) : 0; }

HRESULT SafeArrayGetLBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound) {
    if (!bound) return E_POINTER;
    if (!array) return E_INVALIDARG;
    if (dimension < 1 || dimension > array->bounds.size()) return DISP_E_BADINDEX;
    *bound = array->bounds[dimension - 1].lLbound;
    return S_OK;
}

HRESULT SafeArrayGetUBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound) {
    // Also checks the arguments and stores the lower bound, from which the upper one follows: 1
    // with 5 elements gives 5, and 0 with no elements gives -1. Unsigned arithmetic avoids signed
    // overflow on the way.
    RETURN_IF_FAILED(SafeArrayGetLBound(array, dimension, bound));
    *bound = int32_t(uint32_t(*bound) + array->bounds[dimension - 1].cElements - 1);
    return S_OK;
}

HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indexes, void* element) {
    if (!element || !indexes) return E_POINTER;
    if (!array) return E_INVALIDARG;
    const uint8_t* slot = elementAt(*array, indexes);
    // The caller receives its own copy or reference and must release it. What element held before
    // is overwritten without being released.
    return slot ? copyElement(array->type, slot, element, array->elementSize) : DISP_E_BADINDEX;
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* indexes, const void* element) {
    if (!indexes) return E_POINTER;
    if (!array) return E_INVALIDARG;
    uint8_t* slot = elementAt(*array, indexes);
    if (!slot) return DISP_E_BADINDEX;
    // For these types element is the string or object pointer itself, and null is a valid value;
    // for others it is the address of the value. Taking the address of element below gives
    // copyElement the same form in both cases.
    const bool passedAsIs = array->type == VT_BSTR || array->type == VT_UNKNOWN || array->type == VT_DISPATCH;
    if (!element && !passedAsIs) return E_POINTER;
    uint8_t copy[sizeof(VARIANT)];
    // Copied before the old element is cleared: a failure leaves the array unchanged, and an
    // element can be replaced by itself even if the slot holds its last reference.
    RETURN_IF_FAILED(copyElement(array->type, passedAsIs ? static_cast<const void*>(&element) : element, copy, array->elementSize));
    if (HasOwningElements(array->type)) clearElement(array->type, slot);
    // Moves the bytes and with them the ownership, so the local copy must not be cleared.
    std::memcpy(slot, copy, array->elementSize);
    return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
    if (!data) return E_POINTER;
    *data = array ? array->data : nullptr;
    return array ? S_OK : E_INVALIDARG;
}

HRESULT SafeArrayUnaccessData(SAFEARRAY* array) { return array ? S_OK : E_INVALIDARG; }

}
