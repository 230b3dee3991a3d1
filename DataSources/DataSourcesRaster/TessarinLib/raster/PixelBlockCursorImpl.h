#pragma once
#include "frame/api.h"
#include "platform.h"
#include "raster/RasterScan.h"

inline namespace tessarin {

// Walks a raster, or the raw pixels of a band, block by block through one pixel block. Each object walks once.
class TESSARIN_API PixelBlockCursorImpl {
public:
    PixelBlockCursorImpl() { scan.SetMode(norvScanRows); }
    virtual ~PixelBlockCursorImpl();
    PixelBlockCursorImpl(const PixelBlockCursorImpl&) = delete;
    PixelBlockCursorImpl& operator=(const PixelBlockCursorImpl&) = delete;

    void SetScanMode(norvRasterScanModeEnum mode) { scan.SetMode(mode); }
    RasterScan* Scan() { return &scan; }
    SIZE* GetBlockSize() { return scan.GetBlockSize(); }
    // The block gets the region, and tells a value after each read; largestValue grows to the highest of them.
    void SetDraftRgn(IBGLPath* region, double* largestValue);
    void SetHorizonClipping(int16_t clip) { horizonClipping = clip; }  // kept by the block for those who read into it

    HRESULT Create(IRawPixels* pixels, SIZE blockSize);
    HRESULT Create(IRaster* source, const SIZE* blockSize = nullptr);  // without a size: one that suits the raster
    HRESULT UpdateBlockSize(const SIZE* blockSize);  // S_FALSE once the walk has begun
    // The same block every time, read; extent is its valid part. S_FALSE and null at the end.
    HRESULT GetNext(IPixelBlock** result, POINT& topLeft, SIZE& extent);

protected:
    void Finish();

private:
    HRESULT StartScan(IUnknown* source);
    HRESULT CreateBlock();
    SIZE ChooseBlockSize(int32_t preferredWidth, int32_t preferredHeight);

    bool finished = true;
    RasterScan scan;
    ComPtr<IPixelBlock> block;
    ComPtr<IPnt> point;
    ComPtr<IRaster> raster;
    ComPtr<IRawPixels> rawPixels;
    int16_t savedBlockWalk = 0;
    ComPtr<IBGLPath> draftRegion;
    double* draftValue = nullptr;
    int16_t horizonClipping = 0;
};

}
