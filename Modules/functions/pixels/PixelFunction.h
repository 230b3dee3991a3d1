#pragma once
#include <cstring>
#include <span>
#include "Modules/functions/pixels/PointFunction.h"
#include "Modules/functions/pixels/RasterFunctionArguments.h"
#include "pixelops/pixelops.h"
#include "raster/raster.h"

inline namespace tessarin {

// Base class of functions that compute their pixels from one input. A derived class changes the description of the input to that of its
// output; Read returns the input's pixels unless it is overridden. A function that also reads neighbouring pixels must not implement
// IPointFunction: it defines its own `answers` with PixelFunction::answers(iid) && iid != IPointFunction::iid.
class PixelFunction : public Implements<BasicFunction, IPointFunction> {
public:
    using Implements::Implements;
    using BasicFunction::Read;
    bool answers(const GUID& iid) const { return iid != IRasterFunctionImpl::iid; }  // PreComputeStatsHistogram continues with the input
    HRESULT Bind(IUnknown* arguments) override;  // after a failure, no arguments are bound
    HRESULT Update() override;
    HRESULT get_InputRaster(IUnknown** raster) override { return m_helper ? m_helper->get_InputRaster(raster) : E_FAIL; }

protected:
    // Opens the input raster. `input` may stay null if the function needs none.
    virtual HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input);
    // Describes the output. info: the live description, initially that of the input, if there is one.
    virtual HRESULT define(RasterFunctionArguments& values, IRasterInfo* info);

    HRESULT invalid(const wchar_t* parameter) { return ChainParamBindError(parameter, E_INVALIDARG, nullptr); }
    // Georeferences the output by this extent in map coordinates, whatever the transform of the input.
    HRESULT putMapExtent(IRasterInfo* info, IEnvelope* extent);
    // Sets square cells of this size for the whole extent, starting at its upper left corner.
    static HRESULT putSquareCells(IRasterProps* raster, double cell);
    // For outputs computed from pixel values: complex pixels are read as their magnitude, and the input's statistics are removed.
    HRESULT makeNumeric(IRasterInfo* info);
    // Computed pixels may have any value of their type, so only the mask identifies invalid ones: the NoData value is moved out of the
    // type's range.
    static HRESULT moveNoDataOutOfRange(IRasterInfo* info);
    // Reads every band of the input in its own pixel type, on the cells that the block covers: into the block itself if its bands and type
    // match, otherwise into one that is kept for the next read.
    HRESULT readInput(IPnt* topLeft, IRaster* grid, IPixelBlock* block, IPixelBlock** pixels);

private:
    HRESULT bind(IUnknown* arguments);
    HRESULT putPixelType(IRasterInfo* info);

    int32_t inputBands = 0;
    rstPixelType inputType = rstPixelUnknown;
    ComPtr<IPixelBlock> inputPixels;
};

// Copies the raster with only some of its bands, so that no others are ever read. Properties that were set on the raster are kept.
HRESULT chooseBands(IRaster* raster, std::span<const double> indexes, ComPtr<IRaster>& result);

// Computes a plane in floating-point numbers, in pieces that fit into the nearest cache: compute(first, count, numbers) fills one piece.
// The numbers are then converted to the plane's type, rounded and clamped to its range.
template <class Number, class Compute> HRESULT computePixels(const PixelPlane& plane, Compute&& compute) {
    constexpr size_t piece = 2048;
    alignas(64) Number numbers[piece];
    constexpr rstPixelType type = sizeof(Number) == 4 ? rstPixelF32 : rstPixelF64;
    const size_t count = plane.count() * size_t(plane.values), size = size_t(bytesPerPixel(plane.type));
    for (size_t first = 0; first < count; first += piece) {
        const size_t length = std::min(piece, count - first);
        compute(first, length, numbers);
        if (plane.type < rstPixelU8) {  // one byte per pixel, of which only some bits are used
            const Number largest = Number((1 << (1 << plane.type)) - 1);
            for (size_t i = 0; i < length; ++i) numbers[i] = std::min(numbers[i], largest);
        }
        RETURN_IF_FAILED(Convert(numbers, plane.as<uint8_t>() + first * size, type, plane.type, int32_t(length), 0, 1, 1));
    }
    return S_OK;
}

inline void copyMask(const PixelPlane& from, const PixelPlane& to) {
    if (!to.mask || to.mask == from.mask) return;
    if (from.mask) std::memcpy(to.mask, from.mask, from.maskBytes());
    else std::memset(to.mask, 0xFF, to.maskBytes());
}

inline bool isShortInteger(rstPixelType type) { return elementType(type) <= rstPixelS16; }  // single precision is exact enough for them

}
