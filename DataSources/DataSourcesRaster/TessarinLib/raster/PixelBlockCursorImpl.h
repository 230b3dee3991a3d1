#pragma once
#include "frame/api.h"
#include "platform.h"
#include "raster/RasterScan.h"

inline namespace tessarin {

// Iterates once over a raster, or the raw pixels of a band, block by block, reusing a single pixel block.
class TESSARIN_API PixelBlockCursorImpl {
public:
    PixelBlockCursorImpl() { scan.SetMode(norvScanRows); }
    virtual ~PixelBlockCursorImpl();
    PixelBlockCursorImpl(const PixelBlockCursorImpl&) = delete;
    PixelBlockCursorImpl& operator=(const PixelBlockCursorImpl&) = delete;

    void SetScanMode(norvRasterScanModeEnum mode) { scan.SetMode(mode); }
    RasterScan* Scan() { return &scan; }
    SIZE* GetBlockSize() { return scan.GetBlockSize(); }
    // Attaches the region to the block. After each read, largestValue is raised to the largest value of the block.
    void SetDraftRgn(IBGLPath* region, double* largestValue);
    void SetHorizonClipping(int16_t clip) { horizonClipping = clip; }  // stored in the block, but not used by this library

    HRESULT Create(IRawPixels* pixels, SIZE blockSize);
    HRESULT Create(IRaster* source, const SIZE* blockSize = nullptr);  // null: a block size that suits the raster
    HRESULT UpdateBlockSize(const SIZE* blockSize);  // S_FALSE once the iteration has begun
    // Reads the next block, always into the same object. extent: size of its part inside the raster. S_FALSE and null at the end.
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
