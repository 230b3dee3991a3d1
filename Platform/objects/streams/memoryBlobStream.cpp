/*
 * Keeps a growing block of bytes in memory and offers it as a stream, as a raw pointer, as a byte
 * array in a VARIANT and as a storable, cloneable object. The block comes from malloc or realloc,
 * belongs to the object and is freed by it. Write extends it through reserve, while Load, Import,
 * Assign and ImportMemory replace it as a whole through TakeMemory. size never exceeds capacity or
 * INT32_MAX, which is why it can be cast to int32_t; position is independent and may lie beyond
 * size.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include "com/factory.h"
#include "objects/base/base.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

namespace {

class MemoryBlobStream final : public ComObject<MemoryBlobStream, IMemoryBlobStream, IBlobBytes, IPersistStream, IClone> {
public:
    ~MemoryBlobStream() override { std::free(data); }

    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        if (read) *read = 0;
        if (!buffer && count) return E_POINTER;
        const uint32_t available = position < size ? uint32_t(std::min<uint64_t>(count, size - position)) : 0;
        // data may still be null when nothing is available, so memcpy is not called then.
        if (available) std::memcpy(buffer, data + position, available);
        position += available;
        if (read) *read = available;
        return S_OK;
    }

    HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) override {
        if (written) *written = 0;
        if (!count) return S_OK;
        if (!buffer) return E_POINTER;
        const uint64_t end = position + count;
        // Seek accepts positions far beyond this limit, so the limit is enforced here, before any
        // memory is requested.
        if (end > INT32_MAX) return STG_E_MEDIUMFULL;
        RETURN_IF_FAILED(reserve(end));
        // Fills the gap that a Seek beyond the end has left, since realloc does not clear new
        // memory. With size 2 and position 5, writing one byte clears bytes 2 to 4 and makes size
        // 6.
        if (position > size) std::memset(data + size, 0, position - size);
        std::memcpy(data + position, buffer, count);
        position = end;
        size = std::max(size, end);
        if (written) *written = count;
        return S_OK;
    }

    HRESULT Seek(int64_t move, uint32_t origin, uint64_t* newPosition) override {
        const int64_t start = origin == 0 ? 0 : origin == 1 ? int64_t(position) : int64_t(size);
        if (origin > 2 || move < -start || move > INT64_MAX - start) return E_INVALIDARG;
        position = uint64_t(start + move);
        if (newPosition) *newPosition = position;
        return S_OK;
    }

    HRESULT GetMemory(void** memory, int32_t* length) override {
        // The caller gets a pointer into the block itself, not a copy. It becomes invalid when a
        // Write has to enlarge the block, when the content is replaced, or when the object is
        // destroyed.
        if (!memory || !length) return E_POINTER;
        *memory = size ? data : nullptr;
        *length = int32_t(size);
        return S_OK;
    }

    HRESULT ImportMemory(const void* memory, int32_t length) override {
        if (length < 0 || (length && !memory)) return E_INVALIDARG;
        // The copy is complete before TakeMemory frees the old block. So a failed allocation keeps
        // the old content, and memory may even point into the present block, as when an object is
        // assigned to itself.
        void* copy = length ? std::malloc(size_t(length)) : nullptr;
        if (length && !copy) return E_OUTOFMEMORY;
        if (length) std::memcpy(copy, memory, size_t(length));
        return TakeMemory(copy, length);
    }

    HRESULT TakeMemory(void* memory, int32_t length) override {
        if (length < 0 || (length && !memory)) return E_INVALIDARG;
        // From here on the object owns the block and will pass it to realloc or free, so it must
        // come from malloc. When the call fails, the block still belongs to the caller.
        std::free(std::exchange(data, static_cast<uint8_t*>(memory)));
        size = capacity = uint64_t(length);
        position = 0;
        return S_OK;
    }

    HRESULT Export(VARIANT* bytes) override {
        if (!bytes) return E_POINTER;
        *bytes = {};
        const SAFEARRAYBOUND bound{uint32_t(size), 0};
        SAFEARRAY* array = SafeArrayCreate(VT_UI1, 1, &bound);
        if (!array) return E_OUTOFMEMORY;
        void* target = nullptr;
        SafeArrayAccessData(array, &target);
        if (size) std::memcpy(target, data, size);
        bytes->vt = VT_ARRAY | VT_UI1;
        bytes->parray = array;
        return S_OK;
    }

    HRESULT Import(const VARIANT* bytes) override {
        if (!bytes) return E_POINTER;
        if ((bytes->vt & ~VT_BYREF) != (VT_ARRAY | VT_UI1)) return E_INVALIDARG;
        SAFEARRAY* array = bytes->vt & VT_BYREF ? *bytes->pparray : bytes->parray;
        void* source = nullptr;
        int32_t low = 0, high = -1;
        if (SafeArrayGetDim(array) != 1 || FAILED(SafeArrayAccessData(array, &source))) return E_INVALIDARG;
        SafeArrayGetLBound(array, 1, &low);
        SafeArrayGetUBound(array, 1, &high);
        // Both bounds are inclusive, and the lower one need not be 0: bounds 1 to 3 give 3 bytes,
        // and bounds 0 to -1 give none. The subtraction is done in 64 bits because it can exceed
        // the range of int32_t.
        const int64_t length = int64_t(high) - low + 1;
        return length > INT32_MAX ? STG_E_MEDIUMFULL : ImportMemory(source, int32_t(length));
    }

    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_MemoryBlobStream, clsid); }
    // Changes are not tracked, so the object reports itself as changed every time.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Save(IStream* stream, BOOL) override {
        // The length goes first because Load needs it to know where the bytes end. The whole
        // content is stored, wherever position stands.
        RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(size)));
        return HxStreamWrite(stream, data, uint32_t(size));
    }
    HRESULT Load(IStream* stream) override {
        int32_t length = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, length));
        // Checked before the allocation, so that a damaged length cannot request a huge block: a
        // length of 1000000 with 10 bytes left fails here.
        if (length < 0 || uint64_t(length) > HxStreamLeft(stream)) return E_FAIL;
        void* content = length ? std::malloc(size_t(length)) : nullptr;
        if (length && !content) return E_OUTOFMEMORY;
        // Reads into a separate block, so a failed read leaves the present content untouched.
        if (const HRESULT hr = HxStreamRead(stream, content, uint32_t(length), nullptr); FAILED(hr)) {
            std::free(content);
            return hr;
        }
        return TakeMemory(content, length);
    }

    HRESULT Clone(IClone** copy) override {
        RETURN_IF_FAILED(answer(nullptr, copy));
        ComPtr<MemoryBlobStream> newBlob = makeObject<MemoryBlobStream>();
        RETURN_IF_FAILED(newBlob->ImportMemory(data, int32_t(size)));
        *copy = newBlob.detach();
        return S_OK;
    }
    HRESULT Assign(IClone* source) override {
        const auto* other = dynamic_cast<MemoryBlobStream*>(source);
        // A source of another class gives a null pointer in the cast and is refused.
        return other ? ImportMemory(other->data, int32_t(other->size)) : E_INVALIDARG;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        const auto* blob = dynamic_cast<MemoryBlobStream*>(other);
        return answer(blob && blob->size == size && (!size || std::memcmp(blob->data, data, size) == 0), equal);
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override { return answer(sameObject(other, this), identical); }

private:
    HRESULT reserve(uint64_t requiredSize) {
        if (requiredSize <= capacity) return S_OK;
        // Grows by half, so that many small writes cause few reallocations: a first write of 100
        // bytes gives 256, and a need for 257 then gives 384. The cap cannot fall below
        // requiredSize, because Write has already refused anything larger than INT32_MAX.
        const uint64_t newCapacity = std::min<uint64_t>(std::max<uint64_t>({requiredSize, capacity + capacity / 2, 256}), INT32_MAX);
        void* block = std::realloc(data, newCapacity);
        if (!block) return E_OUTOFMEMORY;
        // Assigned only on success, because a failed realloc leaves the old block valid and still
        // owned.
        data = static_cast<uint8_t*>(block);
        capacity = newCapacity;
        return S_OK;
    }

    uint8_t* data = nullptr;
    uint64_t size = 0, capacity = 0, position = 0;
};

const RegisterClass<MemoryBlobStream> registration{CLSID_MemoryBlobStream, L"MemoryBlobStream"};

}

}
