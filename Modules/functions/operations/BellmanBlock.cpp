/*
 * Holds a rectangle of pixels together with its position in a larger output, and cuts strips out
 * of it. A block starts empty and gets its pixels from Initialize, from load, or as a strip that
 * GetEdgeStrip copies out of another block. Positions are counted in cells of the whole output, so
 * a strip keeps its true place and not its offset within the block. save and load must agree on
 * one binary layout.
 */
#include <cstring>
#include "objects/pixels/PixelPlane.h"
#include "objects/property/ValueObject.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace {

// Fails by throwing ComError, so Initialize and GetEdgeStrip call it within guarded.
ComPtr<IPixelBlock> makePixels(int32_t width, int32_t height, rstPixelType type) {
    ComPtr<IPixelBlock> pixels;
    if (const HRESULT status = HxCreateInstance(CLSID_PixelBlock, pixels); FAILED(status)) throw ComError(status);
    if (const HRESULT status = query<IPixelBlockInit>(pixels)->Initialize(1, width, height, type); FAILED(status)) throw ComError(status);
    return pixels;
}

// One plane of pixels at a position in the output of a block-wise operation.
class BellmanBlock final : public PersistentObject<BellmanBlock, IBellmanBlock> {
public:
    static constexpr GUID classId = CLSID_BellmanBlock;
    BellmanBlock() = default;
    // The pixels are a counted reference, which a memberwise copy would share between both blocks.
    // They are therefore cloned.
    BellmanBlock(const BellmanBlock& other)
        : column(other.column),
          row(other.row),
          width(other.width),
          height(other.height),
          direction(other.direction),
          pixels(cloneOf(other.pixels)) {}
    BellmanBlock(BellmanBlock&&) = default;
    BellmanBlock& operator=(BellmanBlock&&) = default;

    HRESULT Initialize(int32_t newColumn, int32_t newRow, int32_t newWidth, int32_t newHeight, int32_t value, rstPixelType type) override {
        if (newWidth < 1 || newHeight < 1 || bytesPerPixel(type) == 0) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // The new pixels are filled completely before any member changes, so a failed call
            // leaves the block as it was.
            const auto newPixels = makePixels(newWidth, newHeight, type);
            const PixelPlane plane = planeOf(newPixels.get(), 0);
            if (!plane || !plane.mask) return E_OUTOFMEMORY;
            const bool isNumber = visitElementType(type, [&](auto element) {
                // The value is converted to the pixel type once, and the result is then repeated
                // for every value of the plane.
                Convert(&value, &element, rstPixelS32, plane.type, 1, 0, 1, 1);
                std::fill_n(plane.as<decltype(element)>(), plane.count() * size_t(plane.values), element);
            });
            if (!isNumber)
                std::memset(plane.data, 0, plane.count() * size_t(bytesPerPixel(type)));  // complex and raw pixels are initially 0
            // A set bit marks a valid pixel, so all pixels are valid at first.
            std::memset(plane.mask, 0xFF, plane.maskBytes());
            column = newColumn;
            row = newRow;
            width = newWidth;
            height = newHeight;
            // Stands for a block that is not a strip. GetEdgeStrip stores the caller's edge here
            // instead.
            direction = -1;
            pixels = newPixels;
            return S_OK;
        });
    }

    HRESULT GetExtent(int32_t* left, int32_t* top, int32_t* columns, int32_t* rows) override {
        if (!left || !top || !columns || !rows) return E_POINTER;
        *left = column;
        *top = row;
        *columns = width;
        *rows = height;
        return S_OK;
    }
    HRESULT get_Pixels(IPixelBlock** result) override { return answer(pixels, result); }
    HRESULT get_Direction(int32_t* result) override { return answer(direction, result); }

    HRESULT GetEdgeStrip(int32_t left, int32_t top, int32_t columns, int32_t rows, int32_t edge, IBellmanBlock** strip) override {
        RETURN_IF_FAILED(answer(nullptr, strip));
        // Differences and sums are taken in 64 bits so that they cannot overflow. With column 100
        // and width 50, a strip from 120 with 20 columns has x = 20 and ends at 40, which fits.
        // One from 140 would end at 60 and is refused.
        const int64_t x = int64_t(left) - column, y = int64_t(top) - row;
        if (!pixels || columns < 1 || rows < 1 || x < 0 || y < 0 || x + columns > width || y + rows > height) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            rstPixelType type = rstPixelUnknown;
            RETURN_IF_FAILED(pixels->get_PixelType(0, &type));
            const auto newStrip = makeObject<BellmanBlock>();
            newStrip->pixels = makePixels(columns, rows, type);
            RETURN_IF_FAILED(Subset(int32_t(x), int32_t(y), pixels.get(), newStrip->pixels.get()));
            newStrip->column = left;
            newStrip->row = top;
            newStrip->width = columns;
            newStrip->height = rows;
            newStrip->direction = edge;
            return answer(ComPtr<IBellmanBlock>(newStrip), strip);
        });
    }

    bool equals(const BellmanBlock& other) const {
        return column == other.column && row == other.row && width == other.width && height == other.height && direction == other.direction
               && sameField(pixels, other.pixels);
    }

    // Stored record: version, position, size, direction, pixel type, then pixels and mask as in memory.
    HRESULT save(IStream* stream) const {
        const PixelPlane plane = planeOf(pixels.get(), 0);
        rstPixelType type = rstPixelUnknown;
        if (pixels) RETURN_IF_FAILED(pixels->get_PixelType(0, &type));
        RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
        // load reads these numbers in the same order, so both lists must change together, along
        // with the version.
        for (const int32_t number : {column, row, width, height, direction, int32_t(type)}) RETURN_IF_FAILED(HxStreamWrite(stream, number));
        // A block without pixels ends after the numbers. load recognizes it by a width and height
        // of 0.
        if (!plane) return S_OK;
        // The mask is always part of the record. A plane without one is written as if all its
        // pixels were valid.
        const std::vector<uint8_t> allValid(plane.mask ? 0 : plane.maskBytes(), 0xFF);
        RETURN_IF_FAILED(transfer(plane.count() * size_t(bytesPerPixel(type)), static_cast<uint8_t*>(plane.data),
                                  [&](uint8_t* data, uint32_t size) { return HxStreamWrite(stream, data, size); }));
        return HxStreamWrite(stream, plane.mask ? plane.mask : allValid.data(), uint32_t(plane.maskBytes()));
    }

    HRESULT load(IStream* stream) {
        int16_t version = 0;
        int32_t type = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        for (int32_t* number : {&column, &row, &width, &height, &direction, &type}) RETURN_IF_FAILED(HxStreamRead(stream, *number));
        if (width == 0 && height == 0) return S_OK;
        const auto size = uint64_t(bytesPerPixel(rstPixelType(type)));
        // The size is checked before memory is allocated for it. Dividing the rest of the stream
        // avoids a product that could overflow: 100 by 100 pixels of 4 bytes need 40000 bytes, and
        // with 39999 left the quotient is 9999, which is less than 10000.
        if (width < 1 || height < 1 || size == 0 || uint64_t(width) * uint64_t(height) > HxStreamLeft(stream) / size) return E_FAIL;
        pixels = makePixels(width, height, rstPixelType(type));
        const PixelPlane plane = planeOf(pixels.get(), 0);
        if (!plane || !plane.mask) return E_OUTOFMEMORY;
        const auto read = [&](uint8_t* data, uint32_t count) { return HxStreamRead(stream, data, count, nullptr); };
        RETURN_IF_FAILED(transfer(plane.count() * size_t(size), static_cast<uint8_t*>(plane.data), read));
        return read(plane.mask, uint32_t(plane.maskBytes()));
    }

private:
    template <class Visitor> static HRESULT transfer(size_t size, uint8_t* data, Visitor&& visit) {  // streams have 32-bit lengths
        // A gibibyte fits into the 32-bit length. 2.5 GiB are passed on as 1, 1 and 0.5 GiB, and
        // the first failure ends the transfer.
        constexpr size_t chunk = size_t(1) << 30;
        for (size_t start = 0; start < size; start += chunk) RETURN_IF_FAILED(visit(data + start, uint32_t(std::min(chunk, size - start))));
        return S_OK;
    }

    int32_t column = 0, row = 0, width = 0, height = 0, direction = -1;
    ComPtr<IPixelBlock> pixels;
};

const RegisterClass<BellmanBlock> registration{CLSID_BellmanBlock, L"BellmanBlock"};

}

}
