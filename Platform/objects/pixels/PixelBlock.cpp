/*
 * Stores planes of pixels of one size and type in a single allocation: first the pixels of all
 * planes, then their masks with one bit per pixel. Initialize has to come first; it lays out the
 * memory and directs the array headers to it, and until then the block has no planes and refuses
 * each plane index. Afterwards callers work on the memory itself through lent arrays, which
 * planeOf turns into plain pointers, or exchange copies. The queries on masks combine whole bytes
 * and treat the unused bits of the last byte separately.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

// The block passed in is replaced only once Initialize has succeeded. The new one holds zeros, and
// all its pixels are valid.
HRESULT makeBlock(int32_t planes, int32_t width, int32_t height, rstPixelType type, ComPtr<IPixelBlock>& block) {
    ComPtr<IPixelBlockInit> init;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, init));
    RETURN_IF_FAILED(init->Initialize(planes, width, height, type));
    block = query<IPixelBlock>(init);
    return block ? S_OK : E_NOINTERFACE;
}

// The view holds bare pointers and no reference to the block, so it must not be used after the
// block is released or initialized again. On failure the view is returned without data.
PixelPlane planeOf(IUnknown* block, int32_t plane) {
    const auto block3 = query<IPixelBlock3>(block);
    PixelPlane view;
    rstPixelType type = rstPixelUnknown;
    if (!block3 || block3->get_PixelType(plane, &type) < 0) return view;
    VARIANT pixels{}, mask{};
    void* data = nullptr;
    // The low 12 bits of vt are the element type. Putting them back into the expected value
    // accepts any element type, but insists on an array passed by reference.
    if (block3->get_PixelDataByRef(plane, &pixels) < 0 || pixels.vt != (VT_BYREF | VT_ARRAY | (pixels.vt & 0xFFF)) || !*pixels.pparray ||
        SafeArrayAccessData(*pixels.pparray, &data) < 0)
        return view;
    view.data = data;
    // The mask is optional: without a usable one the view still has its pixels.
    if (block3->get_MaskByRef(plane, &mask) == S_OK && mask.vt == (VT_BYREF | VT_ARRAY | VT_UI1) && *mask.pparray
        && SafeArrayAccessData(*mask.pparray, &data) >= 0)
        view.mask = static_cast<uint8_t*>(data);
    block3->get_Width(&view.width);
    block3->get_Height(&view.height);
    view.type = elementType(type);
    view.values = valuesPerPixel(type);
    return view;
}

namespace {

constexpr size_t alignment = 64;
// Rounds up to the next multiple of 64: 1 and 64 give 64, 65 gives 128, and 0 stays 0.
constexpr size_t aligned(size_t size) { return (size + alignment - 1) / alignment * alignment; }

// The VARIANT type of a single element; complex numbers use types of the same size.
constexpr VARTYPE valueType(rstPixelType type) {
    // Indexed by the value of rstPixelType, so the order has to follow that enumeration, with an
    // entry for each value up to rstPixelC32.
    constexpr VARTYPE types[] = {VT_UI1, VT_UI1, VT_UI1, VT_UI1, VT_I1,      VT_UI2,  VT_I2, VT_UI4,
                                 VT_I4,  VT_R4,  VT_R8,  VT_CY,  VT_DECIMAL, VT_DATE, VT_UI8};
    return type >= 0 && type <= rstPixelC32 ? types[type] : VARTYPE(VT_UI1);
}

// Memory that only grows. calloc gets large blocks already zeroed from the system, at no cost.
class Buffer {
public:
    Buffer() = default;
    Buffer(Buffer&& other) noexcept : memory(std::exchange(other.memory, nullptr)), capacity(std::exchange(other.capacity, 0)) {}
    // Takes its argument by value and swaps, so the previous memory is freed when the parameter
    // goes out of scope.
    Buffer& operator=(Buffer other) noexcept { std::swap(memory, other.memory); std::swap(capacity, other.capacity); return *this; }
    ~Buffer() { std::free(memory); }
    enum Result { reused, fresh, failed };
    // Contents do not survive growth, as the old memory is freed before the new is requested. The
    // result tells the caller whether the memory is zeroed (fresh) or still holds old contents
    // (reused).
    Result reserve(size_t size) {
        if (memory && size <= capacity) return reused;
        std::free(memory);
        // The additional 64 bytes leave room for data() to move the start up to an aligned
        // address.
        memory = std::calloc(size + alignment, 1);
        capacity = memory ? size : 0;
        return memory ? fresh : failed;
    }
    // Null as long as nothing is reserved, because 0 is already aligned.
    uint8_t* data() const { return reinterpret_cast<uint8_t*>(aligned(reinterpret_cast<uintptr_t>(memory))); }
private:
    void* memory = nullptr;
    size_t capacity = 0;
};

// An array header over memory of the block. When the block changes, it is redirected instead of created again.
class ArrayView {
public:
    ArrayView() = default;
    ArrayView(ArrayView&& other) noexcept : array(std::exchange(other.array, nullptr)) {}
    ArrayView& operator=(ArrayView other) noexcept { std::swap(array, other.array); return *this; }
    ~ArrayView() { SafeArrayDestroy(array); }
    // The number of dimensions counts only when the header is created; redirecting keeps it. One
    // view must therefore be used with the same number each time, as showArrays does with 2 for
    // pixels and 1 for masks.
    bool show(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds, void* data) {
        if (array) return SafeArrayRedirect(array, type, bounds, data) >= 0;
        array = SafeArrayCreateOver(type, dimensions, bounds, data);
        return array != nullptr;
    }
    // Public because lend gives callers the address of this very field.
    SAFEARRAY* array = nullptr;
};

class PixelBlock final : public ValueObject<PixelBlock, IPixelBlock, IPixelBlock3, IPixelBlockInit, IPixelBlockState, IPixelBlockAttachment,
                                            IPixelBlockNoData> {
public:
    PixelBlock() = default;
    // The copy gets memory and array headers of its own, but shares the attached path. An empty
    // block is left at the defaults, since Initialize would refuse 0 planes.
    PixelBlock(const PixelBlock& other) : region(other.region), noData(other.noData), horizonClipping(other.horizonClipping) {
        if (other.planeCount == 0) return;
        if (Initialize(other.planeCount, other.width, other.height, other.type) < 0) throw std::bad_alloc();
        // One copy covers pixels and masks: equal dimensions and type lead to equal strides, and
        // hence to the same layout.
        std::memcpy(buffer.data(), other.buffer.data(), size_t(planeCount) * (pixelStride + maskStride));
    }
    // Moving keeps the headers valid, as they point into heap memory that changes its owner but
    // not its address.
    PixelBlock& operator=(PixelBlock&&) = default;

    // Pixels invalid in both blocks are equal whatever bytes they hold. Valid ones are compared
    // bit by bit, so 0.0 and -0.0 differ, while NaNs with the same bits are equal. The attached
    // path and the NoData value are not compared.
    bool equals(const PixelBlock& other) const {
        if (planeCount != other.planeCount || width != other.width || height != other.height || type != other.type) return false;
        const size_t pixels = size_t(width) * height, bytes = bytesPerPixel(type);
        for (int32_t plane = 0; plane < planeCount; ++plane) {
            const PixelPlane a = view(plane), b = other.view(plane);
            for (size_t pixel = 0; pixel < pixels; ++pixel) {
                if (a.isValid(pixel) != b.isValid(pixel)) return false;
                if (a.isValid(pixel) && std::memcmp(a.as<uint8_t>() + pixel * bytes, b.as<uint8_t>() + pixel * bytes, bytes) != 0)
                    return false;
            }
        }
        return true;
    }

    HRESULT get_Planes(int32_t* planes) override { return answer(planeCount, planes); }
    HRESULT get_Width(int32_t* columns) override { return answer(width, columns); }
    HRESULT get_Height(int32_t* rows) override { return answer(height, rows); }
    // All planes share one type; the index is only checked.
    HRESULT get_PixelType(int32_t plane, rstPixelType* out) override {
        if (!out) return E_POINTER;
        if (!has(plane)) return E_INVALIDARG;
        *out = type;
        return S_OK;
    }
    HRESULT get_BytesPerPixel(int32_t* bytes) override { return answer(bytesPerPixel(type), bytes); }
    // There is nothing to load, as Initialize provides the memory of all planes at once.
    HRESULT PreparePlane(int32_t plane) override { return has(plane) ? S_OK : E_INVALIDARG; }

    HRESULT GetValue(int32_t plane, int32_t column, int32_t row, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        if (!has(plane) || column < 0 || row < 0 || column >= width || row >= height) return E_INVALIDARG;
        const PixelPlane pixels = view(plane);
        const size_t pixel = size_t(row) * width + column;
        // An invalid pixel is reported as VT_EMPTY with S_OK, not as an error.
        if (!pixels.isValid(pixel)) return S_OK;
        const size_t bytes = bytesPerPixel(type);
        const uint8_t* source = pixels.as<uint8_t>() + pixel * bytes;
        const bool isRaw = pixels.type > rstPixelC32;
        if (pixels.values == 1 && !isRaw) {
            value->vt = valueType(pixels.type);
            std::memcpy(value->bytes, source, bytes);
            return S_OK;
        }
        // Raw and packed pixels are returned as arrays: of bytes, or of their elements.
        const bool asBytes = pixels.type > rstPixelF64;
        const VARTYPE element = asBytes ? VARTYPE(VT_UI1) : valueType(pixels.type);
        const SAFEARRAYBOUND bound{uint32_t(asBytes ? bytes : pixels.values), 0};
        SAFEARRAY* list = SafeArrayCreate(element, 1, &bound);
        void* target = nullptr;
        if (!list || SafeArrayAccessData(list, &target) < 0) return E_OUTOFMEMORY;
        std::memcpy(target, source, bytes);
        value->vt = VT_ARRAY | element;
        value->parray = list;
        return S_OK;
    }

    HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) override { return lend(plane, pixelArrays, pixelArrayType(), pixels); }
    HRESULT get_MaskByRef(int32_t plane, VARIANT* mask) override { return lend(plane, maskArrays, VT_UI1, mask); }
    // The copy belongs to the caller. It includes the bytes of invalid pixels, so the mask is
    // needed to tell them apart.
    HRESULT get_PixelData(int32_t plane, VARIANT* pixels) override {
        if (!pixels) return E_POINTER;
        VariantInit(pixels);
        if (!has(plane)) return E_INVALIDARG;
        SAFEARRAY* copy = nullptr;
        RETURN_IF_FAILED(SafeArrayCopy(pixelArrays[plane].array, &copy));
        pixels->vt = VT_ARRAY | pixelArrayType();
        pixels->parray = copy;
        return S_OK;
    }
    // Replaces the pixels of a plane and leaves its mask alone. The element type must match
    // exactly, as nothing is converted. Only the total number of elements is compared, not the
    // shape: a block of 4 x 3 single values also takes a one-dimensional array of 12.
    HRESULT put_PixelData(int32_t plane, VARIANT pixels) override {
        if (!has(plane) || !(pixels.vt & VT_ARRAY) || (pixels.vt & 0xFFF) != pixelArrayType()) return E_INVALIDARG;
        SAFEARRAY* array = pixels.vt & VT_BYREF ? *pixels.pparray : pixels.parray;
        if (!array) return E_INVALIDARG;
        uint64_t elements = 1;
        for (uint32_t dimension = 1; dimension <= SafeArrayGetDim(array); ++dimension) {
            int32_t low = 0, high = -1;
            RETURN_IF_FAILED(SafeArrayGetLBound(array, dimension, &low));
            RETURN_IF_FAILED(SafeArrayGetUBound(array, dimension, &high));
            // Calculated in 64 bits, since the bounds may span more than an int32_t. An empty
            // dimension (0 to -1) contributes 0, which makes the total 0 and the array unsuitable.
            elements *= uint64_t(int64_t(high) - low + 1);
        }
        if (elements != uint64_t(rowElements()) * height) return E_INVALIDARG;
        void* source = nullptr;
        RETURN_IF_FAILED(SafeArrayAccessData(array, &source));
        // A caller may pass back the array it got from get_PixelDataByRef; its changes are in
        // place already, so there is nothing to copy.
        if (source != view(plane).data) std::memmove(view(plane).data, source, size_t(width) * height * bytesPerPixel(type));
        SafeArrayUnaccessData(array);
        return S_OK;
    }

    // Discards the previous contents, even if the size stays the same. Arguments that are refused
    // leave the block as it was; a failure after that leaves it empty.
    HRESULT Initialize(int32_t planes, int32_t columns, int32_t rows, rstPixelType newType) override {
        const int32_t bytes = bytesPerPixel(newType);
        if (planes < 1 || columns < 1 || rows < 1 || bytes == 0) return E_INVALIDARG;
        const uint64_t pixels = uint64_t(columns) * rows;
        uint64_t size = 0;
        // Keeps the pixels of a plane and the bytes of a row within int32_t, which the array
        // bounds rely on. For example, 50000 x 50000 is 2.5 billion pixels and is refused for any
        // type. The limit of 2^48 bytes keeps the rounding below from overflowing.
        if (__builtin_mul_overflow(pixels, uint64_t(bytes), &size) || uint64_t(columns) * bytes > INT32_MAX || pixels > INT32_MAX
            || size > (uint64_t(1) << 48))
            return E_OUTOFMEMORY;
        // For 100 x 100 pixels of 2 bytes, 20000 bytes become a stride of 20032, and the 1250
        // bytes of the mask become 1280. With three planes the masks then start at 60096.
        const size_t newPixelStride = aligned(size), newMaskStride = aligned((pixels + 7) / 8);
        if (__builtin_mul_overflow(newPixelStride + newMaskStride, uint64_t(planes), &size) || size > (uint64_t(1) << 48))
            return E_OUTOFMEMORY;
        const Buffer::Result memory = buffer.reserve(size);
        // The old memory is already freed at this point, so the dimensions must not go on
        // describing it.
        if (memory == Buffer::failed) { empty(); return E_OUTOFMEMORY; }
        planeCount = planes, width = columns, height = rows, type = newType;
        pixelStride = newPixelStride, maskStride = newMaskStride;
        // Fresh memory is zeroed already; reused memory still has the old pixels. The masks need
        // no clearing, as the next step overwrites them.
        if (memory == Buffer::reused) std::memset(buffer.data(), 0, planeCount * pixelStride);
        // Marks all pixels valid. This also sets the unused bits behind the last pixel, which is
        // why queries have to apply lastByte().
        std::memset(buffer.data() + planeCount * pixelStride, 0xFF, planeCount * maskStride);
        // Needed for reused memory too, because the strides, bounds or element type may have
        // changed.
        const HRESULT status = guarded([&]() -> HRESULT { return showArrays(); });
        if (status < 0) empty();
        return status;
    }
    // Unlike after Initialize, all pixels are invalid afterwards, since the masks are zeroed as
    // well. Size, type and lent arrays remain.
    HRESULT Reset() override {
        if (planeCount > 0) std::memset(buffer.data(), 0, planeCount * (pixelStride + maskStride));
        return S_OK;
    }
    HRESULT put_HorizonClipping(int16_t clip) override { horizonClipping = clip; return S_OK; }

    HRESULT get_HasData(VARIANT_BOOL* hasData) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, hasData));
        for (int32_t plane = 0; plane < planeCount && !*hasData; ++plane) {
            const PixelPlane pixels = view(plane);
            // The last byte is tested on its own: its unused bits may be set and would pass for
            // valid pixels.
            const size_t last = pixels.maskBytes() - 1;
            if ((pixels.mask[last] & lastByte()) || std::any_of(pixels.mask, pixels.mask + last, [](uint8_t byte) { return byte != 0; }))
                *hasData = VARIANT_TRUE;
        }
        return S_OK;
    }
    // A pixel counts as invalid only if it is invalid in all planes, because joinMasks combines
    // the masks with OR.
    HRESULT get_HasInvalidPixels(VARIANT_BOOL* hasInvalid) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, hasInvalid));
        if (planeCount == 0) return S_OK;
        // One piece covers 32768 pixels. Working in pieces avoids an allocation and allows an
        // early end.
        uint8_t part[4096];   // the planes' masks, combined piece by piece
        const size_t bytes = (size_t(width) * height + 7) / 8;
        for (size_t start = 0; start < bytes && !*hasInvalid; start += sizeof part) {
            const size_t size = std::min(sizeof part, bytes - start);
            joinMasks(start, size, part);
            // Sets the unused bits, so that they are not mistaken for invalid pixels.
            if (start + size == bytes) part[size - 1] |= uint8_t(~lastByte());
            if (std::any_of(part, part + size, [](uint8_t byte) { return byte != 0xFF; })) *hasInvalid = VARIANT_TRUE;
        }
        return S_OK;
    }
    // A bit is set if the pixel is valid in at least one plane, and unused bits are cleared. A
    // block without planes gives VT_EMPTY and S_OK. The array belongs to the caller.
    HRESULT get_OverallMask(VARIANT* mask) override {
        if (!mask) return E_POINTER;
        VariantInit(mask);
        if (planeCount == 0) return S_OK;
        const SAFEARRAYBOUND bound{uint32_t((size_t(width) * height + 7) / 8), 0};
        SAFEARRAY* bytes = SafeArrayCreate(VT_UI1, 1, &bound);
        void* data = nullptr;
        if (!bytes || SafeArrayAccessData(bytes, &data) < 0) return E_OUTOFMEMORY;
        joinMasks(0, bound.cElements, static_cast<uint8_t*>(data));
        static_cast<uint8_t*>(data)[bound.cElements - 1] &= lastByte();
        mask->vt = VT_ARRAY | VT_UI1;
        mask->parray = bytes;
        return S_OK;
    }

    HRESULT put_Attached(IBGLPath* path) override { region = path; return S_OK; }
    HRESULT get_Attached(IBGLPath** path) override { return region.copyTo(path); }
    HRESULT get_LargestValue(double* value) override { return answer(0.0, value); }
    // Only stores the value: the masks do not change, so pixels equal to it remain valid.
    HRESULT put_NoDataValue(VARIANT value) override { return guarded([&] { noData = ownedValue(value); }); }
    HRESULT get_NoDataValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return VariantCopy(value, &noData);
    }

private:
    bool has(int32_t plane) const { return plane >= 0 && plane < planeCount; }
    // Complex, raw and packed pixels are represented as bytes.
    VARTYPE pixelArrayType() const { return type <= rstPixelF64 ? valueType(type) : VARTYPE(VT_UI1); }
    // Ten columns give 10 elements for a single-valued type, but 80 for a type of 8 bytes that is
    // represented as bytes.
    uint32_t rowElements() const { return uint32_t(width) * (type <= rstPixelF64 ? 1 : bytesPerPixel(type)); }
    // The first pixel of a byte is its highest bit. With 10 pixels, two bits are used in the last
    // byte: 0xFF00 >> 2 ends in 0xC0. Subtracting 1 before the remainder makes 8 pixels give 0xFF
    // and not 0.
    uint8_t lastByte() const { return uint8_t(0xFF00 >> ((size_t(width) * height - 1) % 8 + 1)); }   // its bits that belong to pixels

    PixelPlane view(int32_t plane) const {
        uint8_t* start = buffer.data();
        return {start + plane * pixelStride, start + planeCount * pixelStride + plane * maskStride, width, height, elementType(type),
                valuesPerPixel(type)};
    }
    // start and size are in bytes of the mask. Needs at least one plane, as the mask of plane 0 is
    // the starting point; callers check this.
    void joinMasks(size_t start, size_t size, uint8_t* target) const {
        std::memcpy(target, view(0).mask + start, size);
        for (int32_t plane = 1; plane < planeCount; ++plane) {
            const uint8_t* mask = view(plane).mask + start;
            for (size_t i = 0; i < size; ++i) target[i] |= mask[i];
        }
    }
    HRESULT showArrays() {
        // The lists never shrink, so headers beyond planeCount may point to outdated memory; has()
        // keeps them out of reach. Growing may move the headers, which ends the validity of arrays
        // lent before.
        if (pixelArrays.size() < size_t(planeCount)) pixelArrays.resize(planeCount), maskArrays.resize(planeCount);
        const SAFEARRAYBOUND pixels[] = {{rowElements(), 0}, {uint32_t(height), 0}}, bits{uint32_t((size_t(width) * height + 7) / 8), 0};
        for (int32_t plane = 0; plane < planeCount; ++plane)
            if (!pixelArrays[plane].show(pixelArrayType(), 2, pixels, view(plane).data)
                || !maskArrays[plane].show(VT_UI1, 1, &bits, view(plane).mask))
                return E_OUTOFMEMORY;
        return S_OK;
    }
    // The caller gets a pointer to the header owned by the block and must not destroy it. Writing
    // through it changes the block directly.
    HRESULT lend(int32_t plane, std::vector<ArrayView>& arrays, VARTYPE element, VARIANT* value) {
        if (!value) return E_POINTER;
        VariantInit(value);
        if (!has(plane)) return E_INVALIDARG;
        value->vt = VT_BYREF | VT_ARRAY | element;
        value->pparray = &arrays[plane].array;
        return S_OK;
    }
    // Makes has() refuse all planes, but keeps memory and headers for the next Initialize.
    void empty() { planeCount = width = height = 0; type = rstPixelUnknown; }

    int32_t planeCount = 0, width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;
    // Distance in bytes from one plane to the next, including the padding to 64 bytes.
    size_t pixelStride = 0, maskStride = 0;
    Buffer buffer;   // the planes' pixels, then their masks
    std::vector<ArrayView> pixelArrays, maskArrays;
    ComPtr<IBGLPath> region;
    Variant noData;
    int16_t horizonClipping = 0;
};

const RegisterClass<PixelBlock> registration{CLSID_PixelBlock, L"PixelBlock"};

}

}
