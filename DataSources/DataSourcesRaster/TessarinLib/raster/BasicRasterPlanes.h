#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

// Presents some planes of a pixel block as a block of their own: reading into it fills the original block.
class BlockPlanes : public ComObject<BlockPlanes, IPixelBlock, IPixelBlock3, IPixelBlockState> {
public:
    // `planes` must stay valid until the next call; block null: no planes
    void SetBlock(IPixelBlock* block, std::span<const int32_t> planes);

    // IPixelBlock, IPixelBlock3
    HRESULT get_Planes(int32_t* count) override;
    HRESULT get_Width(int32_t* columns) override;
    HRESULT get_Height(int32_t* rows) override;
    HRESULT get_PixelType(int32_t plane, rstPixelType* type) override;
    HRESULT GetValue(int32_t plane, int32_t column, int32_t row, VARIANT* value) override;
    HRESULT get_BytesPerPixel(int32_t* bytes) override;
    HRESULT PreparePlane(int32_t plane) override;
    HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) override;
    HRESULT get_MaskByRef(int32_t plane, VARIANT* mask) override;
    HRESULT get_PixelData(int32_t plane, VARIANT* pixels) override;
    HRESULT put_PixelData(int32_t plane, VARIANT pixels) override;

    // IPixelBlockState: only Reset is implemented, since readers use no other method.
    HRESULT Reset() override;
    HRESULT get_HasData(VARIANT_BOOL* has) override;
    HRESULT get_HasInvalidPixels(VARIANT_BOOL* has) override;
    HRESULT get_OverallMask(VARIANT* mask) override;

private:
    int32_t SourcePlane(int32_t plane) const { return plane >= 0 && size_t(plane) < planes.size() ? planes[size_t(plane)] : -1; }
    ComPtr<IPixelBlock> block;
    ComPtr<IPixelBlock3> buffers;
    std::span<const int32_t> planes;
};

}
