/*
 * Two pixel filters that invalidate pixels in place: they clear bits in the mask of each plane and
 * leave the pixel values alone. One decides by the value of a pixel, the other by the map position
 * of its centre. The first needs only its ranges. The second combines its clip extent with state
 * from earlier calls: Prepare supplies the raster's geometry, PrepareBlock the position of the
 * next block, and Filter reads both. Neither makes an invalid pixel valid again.
 */
#include "objects/pixels/filters.h"
#include "com/factory.h"
#include "objects/geometry/geometry.h"
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/PixelTally.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

// Both filters process single pixels.
HRESULT singlePixel(int32_t* first, int32_t* second, int32_t value) {
    if (!first || !second) return E_POINTER;
    *first = *second = value;
    return S_OK;
}

class ValueRangeFilter final : public ComObject<ValueRangeFilter, IPixelFilter, IValueRanges> {
public:
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { return singlePixel(columns, rows, 1); }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return singlePixel(column, row, 0); }
    HRESULT AddRange(double low, double high) override {
        // Negated so that NaN bounds are rejected too. Equal bounds pass and match a single value.
        if (!(low <= high)) return E_INVALIDARG;
        return guarded([&] { ranges.push_back({low, high}); });
    }
    HRESULT Filter(IPixelBlock* block) override {
        if (!block) return E_INVALIDARG;
        int32_t planes = 0;
        RETURN_IF_FAILED(block->get_Planes(&planes));
        // Without ranges no plane is examined, so the block needs neither a mask nor a supported
        // type. An error in a later plane leaves the earlier ones already filtered.
        for (int32_t index = 0; index < planes && !ranges.empty(); ++index) {
            const PixelPlane plane = planeOf(block, index);
            if (!plane || !plane.mask) return E_INVALIDARG;
            if (plane.values != 1 || !visitElementType(plane.type, [&](auto element) { filter<decltype(element)>(plane); }))
                return E_NOTIMPL;
        }
        return S_OK;
    }

private:
    struct Range { double low, high; };
    template <class T> void filter(const PixelPlane& plane) const {
        const T* pixels = plane.as<T>();
        std::vector<Range> storedRanges = ranges;
        // Converted per plane, since planes may differ in type. Pixels are compared as double: a
        // 32-bit float 0.1 widens to about 0.1000000015 and would exceed an unconverted upper
        // bound of 0.1.
        for (Range& range : storedRanges) range = {asStored(range.low, plane.type), asStored(range.high, plane.type)};
        for (size_t start = 0; start < plane.count(); start += 8) {
            const size_t length = std::min<size_t>(8, plane.count() - start);
            // One mask byte covers eight pixels, the first in the highest bit: pixel 10 is bit 5
            // of byte 1, so a match there gives 0xDF. Unused bits of a short last group stay 1 and
            // leave the mask as it was.
            uint8_t outside = 0xFF;
            for (size_t i = 0; i < length; ++i) {
                const double value = double(pixels[start + i]);
                bool inside = false;
                for (const Range& range : storedRanges) inside |= value >= range.low && value <= range.high;
                outside = uint8_t(outside & ~(inside << (7 - i)));
            }
            plane.mask[start / 8] &= outside;
        }
    }
    std::vector<Range> ranges;
};

class ClipFilter final : public ValueObject<ClipFilter, IPixelFilter, IPixelFilterPreparation, IClipFilter> {
public:
    ClipFilter() = default;
    // The envelope is cloned, so that changing the extent of one filter does not affect its copy.
    ClipFilter(const ClipFilter& other)
        : ValueObject(),
          mode(other.mode),
          clip(cloneOf(other.clip)),
          columns(other.columns),
          rows(other.rows),
          raster(other.raster),
          left(other.left),
          top(other.top) {}
    ClipFilter& operator=(ClipFilter&&) = default;
    // Compares the settings only; raster geometry and block position are left out.
    bool equals(const ClipFilter& other) const { return mode == other.mode && sameField(clip, other.clip); }

    HRESULT put_Mode(int32_t newMode) override { mode = newMode; return S_OK; }
    HRESULT put_Extent(IEnvelope* extent) override {
        if (!extent) return E_INVALIDARG;
        return guarded([&] { clip = cloneOf(ComPtr<IEnvelope>(extent)); });
    }
    HRESULT GetSize(int32_t* width, int32_t* height) override { return singlePixel(width, height, 1); }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return singlePixel(column, row, 0); }
    HRESULT Prepare(int32_t width, int32_t height, IEnvelope* extent) override {
        if (!extent || width < 1 || height < 1) return E_INVALIDARG;
        // Queried first, so that a failure leaves the previous columns and rows in place.
        RETURN_IF_FAILED(extent->QueryWKSEnvelope(&raster));
        columns = width;
        rows = height;
        return S_OK;
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t, int32_t) override { return topLeft ? topLeft->QueryCoords(&left, &top) : E_INVALIDARG; }

    HRESULT Filter(IPixelBlock* block) override {
        if (!block) return E_INVALIDARG;
        // Tested before the geometry, so an inactive filter succeeds even without Prepare.
        if (mode != 1 || !clip) return S_OK;
        WKSEnvelope box;
        RETURN_IF_FAILED(clip->QueryWKSEnvelope(&box));
        if (columns < 1 || raster.IsEmpty()) return E_UNEXPECTED;
        const double cellWidth = (raster.xmax - raster.xmin) / columns, cellHeight = (raster.ymax - raster.ymin) / rows;
        int32_t planes = 0;
        RETURN_IF_FAILED(block->get_Planes(&planes));
        for (int32_t index = 0; index < planes; ++index) {
            const PixelPlane plane = planeOf(block, index);
            if (!plane || !plane.mask) return E_INVALIDARG;
            for (int32_t row = 0; row < plane.height; ++row) {
                // Rows count down from ymax: with y from 0 to 100 in 10 rows, row 0 of a block at
                // top 2 has its centre at 100 - 2.5 * 10 = 75.
                const double y = raster.ymax - (top + row + 0.5) * cellHeight;
                const bool inRows = y >= box.ymin && y <= box.ymax;
                for (int32_t column = 0; column < plane.width; ++column) {
                    const double x = raster.xmin + (left + column + 0.5) * cellWidth;
                    const size_t pixel = size_t(row) * plane.width + column;
                    if (!(inRows && x >= box.xmin && x <= box.xmax)) plane.setValid(pixel, false);
                }
            }
        }
        return S_OK;
    }

private:
    int32_t mode = 0;
    ComPtr<IEnvelope> clip;
    int32_t columns = 0, rows = 0;   // of the raster
    WKSEnvelope raster;
    // Overwritten by each PrepareBlock, so a block must be filtered before the next one is
    // prepared.
    double left = 0, top = 0;   // of the block about to be filtered, in pixels
};

const RegisterClass<ValueRangeFilter> valueRangeFilter{CLSID_ValueRangeFilter, L"ValueRangeFilter"};
const RegisterClass<ClipFilter> clipFilter{CLSID_ClipFilter, L"ClipFilter"};

}

}
