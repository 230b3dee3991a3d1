#pragma once
#include <cstring>
#include <span>
#include "Modules/functions/pixels/PointFunction.h"
#include "Modules/functions/pixels/RasterFunctionArguments.h"
#include "pixelops/pixelops.h"
#include "raster/raster.h"

inline namespace tessarin {

// Base of the functions that compute their pixels from one input. A derived class turns the description of the input into that of its
// output; what it reads is the input, unless it overrides Read. One that also looks at neighbours must not answer IPointFunction: it has an
// `answers` of its own, with PixelFunction::answers(iid) && iid != IPointFunction::iid.
class PixelFunction : public Implements<BasicFunction, IPointFunction> {
public:
    using Implements::Implements;
    using BasicFunction::Read;
    bool answers(const GUID& iid) const { return iid != IRasterFunctionImpl::iid; }  // walks that look for statistics go on to the input
    HRESULT Bind(IUnknown* arguments) override;  // a function that cannot be bound is bound to nothing
    HRESULT Update() override;
    HRESULT get_InputRaster(IUnknown** raster) override { return m_helper ? m_helper->get_InputRaster(raster) : E_FAIL; }

protected:
    // The raster to read. Null: the function needs none.
    virtual HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input);
    // The live description: of the input, if there is one.
    virtual HRESULT define(RasterFunctionArguments& values, IRasterInfo* info);

    HRESULT invalid(const wchar_t* parameter) { return ChainParamBindError(parameter, E_INVALIDARG, nullptr); }
    // The output lies on the map, whatever transform led the input there.
    HRESULT place(IRasterInfo* info, IEnvelope* extent);
    // Cells of that size over the whole extent, from its upper left corner.
    static HRESULT putSquareCells(IRasterProps* raster, double cell);
    // Pixels are computed as numbers: complex ones count with their magnitude, and no statistics of the input hold any more.
    HRESULT makeNumeric(IRasterInfo* info);
    // Computed pixels may take any value of their type, so that only the mask tells which are invalid: the NoData value moves out of the
    // type.
    static HRESULT moveNoDataOutOfRange(IRasterInfo* info);
    // Every band of the input as numbers of its own type, on the cells that the block covers: in the block itself where that holds just
    // these, else in one that is kept for the next read.
    HRESULT readInput(IPnt* topLeft, IRaster* grid, IPixelBlock* block, IPixelBlock** pixels);

private:
    HRESULT bind(IUnknown* arguments);
    HRESULT putPixelType(IRasterInfo* info);

    int32_t inputBands = 0;
    rstPixelType inputType = rstPixelUnknown;
    ComPtr<IPixelBlock> inputPixels;
};

// The raster with some of its bands in place of all, so that no other is ever read. What was put on it stays as it is.
HRESULT chooseBands(IRaster* raster, std::span<const double> indexes, ComPtr<IRaster>& chosen);

// Computes a plane through floating-point numbers, piece by piece in the nearest cache: compute(first, count, numbers) fills in one piece.
// They then take the plane's type, rounded and limited to it.
template <class Number, class Compute> HRESULT computePixels(const PixelPlane& plane, Compute&& compute) {
    constexpr size_t piece = 2048;
    alignas(64) Number numbers[piece];
    constexpr rstPixelType type = sizeof(Number) == 4 ? rstPixelF32 : rstPixelF64;
    const size_t count = plane.count() * size_t(plane.values), size = size_t(bytesPerPixel(plane.type));
    for (size_t first = 0; first < count; first += piece) {
        const size_t length = std::min(piece, count - first);
        compute(first, length, numbers);
        if (plane.type < rstPixelU8) {  // a byte a pixel, of which only some bits count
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

inline bool isShortInteger(rstPixelType type) { return elementType(type) <= rstPixelS16; }  // single precision computes them exactly enough

}
