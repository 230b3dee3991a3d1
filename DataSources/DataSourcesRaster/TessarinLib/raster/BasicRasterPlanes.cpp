/*
 * Presents selected planes of a pixel block under new numbers, in the order of a given list.
 * SetBlock binds the block and the list; later calls that name a plane translate it through
 * SourcePlane and go on to the bound block, so that pixels end up there without a copy in between.
 * While no usable block is bound, the forwarding methods return E_PENDING and the plane count is
 * 0.
 */
#include "raster/BasicRasterPlanes.h"
#include <algorithm>

inline namespace tessarin {

void BlockPlanes::SetBlock(IPixelBlock* newBlock, std::span<const int32_t> newPlanes) {
    // The list is dropped if the block has no IPixelBlock3. Reset relies on this: it uses buffers
    // without a check whenever there are planes.
    block = newBlock;
    buffers = query<IPixelBlock3>(newBlock);
    planes = buffers ? newPlanes : std::span<const int32_t>();
}

HRESULT BlockPlanes::get_Planes(int32_t* count) { return answer(int32_t(planes.size()), count); }

HRESULT BlockPlanes::get_Width(int32_t* columns) { return buffers ? buffers->get_Width(columns) : E_PENDING; }
HRESULT BlockPlanes::get_Height(int32_t* rows) { return buffers ? buffers->get_Height(rows) : E_PENDING; }
HRESULT BlockPlanes::get_BytesPerPixel(int32_t* bytes) { return buffers ? buffers->get_BytesPerPixel(bytes) : E_PENDING; }

// The original block rejects plane -1.
HRESULT BlockPlanes::get_PixelType(int32_t plane, rstPixelType* type) {
    // With the list {4, 7}, plane 1 is plane 7 of the bound block, while plane 2 is past the end
    // and becomes -1.
    return buffers ? buffers->get_PixelType(SourcePlane(plane), type) : E_PENDING;
}
HRESULT BlockPlanes::GetValue(int32_t plane, int32_t column, int32_t row, VARIANT* value) {
    return buffers ? block->GetValue(SourcePlane(plane), column, row, value) : E_PENDING;
}
HRESULT BlockPlanes::PreparePlane(int32_t plane) { return buffers ? buffers->PreparePlane(SourcePlane(plane)) : E_PENDING; }
HRESULT BlockPlanes::get_PixelDataByRef(int32_t plane, VARIANT* pixels) {
    return buffers ? buffers->get_PixelDataByRef(SourcePlane(plane), pixels) : E_PENDING;
}
HRESULT BlockPlanes::get_MaskByRef(int32_t plane, VARIANT* mask) {
    return buffers ? buffers->get_MaskByRef(SourcePlane(plane), mask) : E_PENDING;
}
HRESULT BlockPlanes::get_PixelData(int32_t plane, VARIANT* pixels) {
    return buffers ? buffers->get_PixelData(SourcePlane(plane), pixels) : E_PENDING;
}
HRESULT BlockPlanes::put_PixelData(int32_t plane, VARIANT pixels) {
    return buffers ? buffers->put_PixelData(SourcePlane(plane), pixels) : E_PENDING;
}

HRESULT BlockPlanes::Reset() {
    // Pixel values and the planes outside the list are left alone, and a plane without a mask is
    // skipped.
    for (const int32_t plane : planes)
        if (const PixelPlane view = planeOf(buffers.get(), plane); view.mask) std::fill_n(view.mask, view.maskBytes(), uint8_t(0));
    return S_OK;
}

HRESULT BlockPlanes::get_HasData(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BlockPlanes::get_HasInvalidPixels(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BlockPlanes::get_OverallMask(VARIANT*) { return E_NOTIMPL; }

}
