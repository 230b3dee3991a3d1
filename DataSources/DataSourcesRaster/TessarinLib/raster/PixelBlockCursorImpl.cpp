/*
 * Walks once over a raster or the raw pixels of a band. Create passes the source's size to the
 * scan and settles the block size; the first GetNext creates the pixel block, and every call
 * advances the scan and reads into that same block. Once the block exists, a new source or block
 * size is refused. For a raster, Create also turns on the source's block walk, and Finish puts the
 * former setting back at the end, before another source is taken or on destruction.
 */
#include "raster/PixelBlockCursorImpl.h"

#include <algorithm>
#include "frame/frame.h"

inline namespace tessarin {

namespace {

constexpr int32_t pixelBudget = 0x20000;  // of one block

int32_t roundUpTo4(int32_t value) { return (value + 3) & ~3; }

}

PixelBlockCursorImpl::~PixelBlockCursorImpl() { Finish(); }

void PixelBlockCursorImpl::SetDraftRgn(IBGLPath* region, double* largestValue) {
    draftRegion = region;
    draftValue = largestValue;
}

HRESULT PixelBlockCursorImpl::StartScan(IUnknown* source) {
    const auto properties = query<IRasterProps>(source);
    // The query yields nothing for a null source as well as for one without the interface, so the
    // two are told apart here.
    if (!properties) return source ? E_NOINTERFACE : E_INVALIDARG;
    SIZE size{};
    RETURN_IF_FAILED(properties->get_Width(&size.cx));
    RETURN_IF_FAILED(properties->get_Height(&size.cy));
    scan.SetSize(size);
    return S_OK;
}

HRESULT PixelBlockCursorImpl::Create(IRawPixels* pixels, SIZE blockSize) {
    if (block) return E_FAIL;
    if (blockSize.cx < 1 || blockSize.cy < 1) return E_INVALIDARG;
    RETURN_IF_FAILED(StartScan(pixels));
    // Must come before the raster is replaced, as Finish restores the block walk through that
    // member. StartScan comes earlier still, so that a refused source leaves the present one in
    // place.
    Finish();
    scan.SetBlockSize(blockSize);
    raster.reset();
    rawPixels = pixels;
    finished = false;
    return S_OK;
}

HRESULT PixelBlockCursorImpl::Create(IRaster* source, const SIZE* blockSize) {
    if (block) return E_FAIL;
    RETURN_IF_FAILED(StartScan(source));
    Finish();
    int32_t preferredWidth = 256, preferredHeight = 256;
    if (const auto preferredBlock = query<IPreferredBlock>(source)) {
        // The setting must be saved before it is overwritten, since Finish writes it back.
        preferredBlock->get_BlockWalk(&savedBlockWalk);
        preferredBlock->put_BlockWalk(VARIANT_TRUE);
        preferredBlock->GetPreferredBlock(&preferredWidth, &preferredHeight);
    }
    if (blockSize) *scan.GetBlockSize() = *blockSize;
    // A size given by the caller comes first, then one the scan already has; otherwise a size is
    // chosen.
    scan.SetBlockSize(scan.HasBlockSize() ? *scan.GetBlockSize() : ChooseBlockSize(preferredWidth, preferredHeight));
    raster = source;
    finished = false;
    return S_OK;
}

SIZE PixelBlockCursorImpl::ChooseBlockSize(int32_t preferredWidth, int32_t preferredHeight) {
    const int32_t width = std::max(1, scan.GetSize()->cx), height = std::max(1, scan.GetSize()->cy);
    if (preferredHeight == 1 || width <= preferredWidth) {  // whole rows
        // For 101 × 5000 pixels this gives 104 columns and 131072 / 104 = 1260 rows. The rounded
        // width may reach beyond the raster; the extent from GetNext tells which part is inside.
        const int32_t columns = roundUpTo4(width);
        return {columns, std::min(std::max(1, pixelBudget / columns), height)};
    }
    const int32_t rows = width < 256 && height > 256 ? std::max(1, pixelBudget / width) : 256;
    // A low raster gets wider blocks instead: with 1000 × 100 pixels the budget allows 1310
    // columns, which are then limited to the width of 1000.
    const int32_t columns = height < rows && width > 256 ? std::max(1, pixelBudget / height) : 256;
    return {roundUpTo4(std::min(columns, width)), std::min(rows, height)};
}

HRESULT PixelBlockCursorImpl::UpdateBlockSize(const SIZE* blockSize) {
    if (!blockSize) return E_POINTER;
    if (block) return S_FALSE;
    if (blockSize->cx < 1 || blockSize->cy < 1) return E_INVALIDARG;
    scan.SetBlockSize(*blockSize);
    return S_OK;
}

HRESULT PixelBlockCursorImpl::CreateBlock() {
    if (!point) RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, point));
    const SIZE size = *scan.GetBlockSize();
    point->PutCoords(size.cx, size.cy);
    // The raster is asked first, because creating a cursor for a raster does not clear raw pixels
    // from an earlier Create.
    RETURN_IF_FAILED(raster      ? raster->CreatePixelBlock(point.get(), &block)
                     : rawPixels ? rawPixels->CreatePixelBlock(point.get(), &block)
                                 : E_FAIL);
    if (const auto attachment = query<IPixelBlockAttachment>(block)) attachment->put_Attached(draftRegion.get());
    if (const auto settings = query<IPixelBlockInit>(block)) settings->put_HorizonClipping(horizonClipping);
    return S_OK;
}

HRESULT PixelBlockCursorImpl::GetNext(IPixelBlock** result, POINT& topLeft, SIZE& extent) {
    RETURN_IF_FAILED(answer(nullptr, result));
    // Also the answer of a cursor that has not been given a source.
    if (finished) return S_FALSE;
    if (!block) RETURN_IF_FAILED(CreateBlock());
    const auto attachment = query<IPixelBlockAttachment>(block);
    if (attachment) attachment->Reset();
    if (!scan.ScanBlock(topLeft, extent)) {
        // Does nothing for raw pixels, so further calls ask the scan again and rely on it to
        // report the end once more.
        Finish();
        return S_FALSE;
    }

    // The title is built on request, which may be after the caller's variables have changed; hence
    // the copies of corner and size.
    const RasterProfile profile(RasterProfile::Node, L"PixelBlockCursorImpl::GetNext", __LINE__, [topLeft, extent] {
        return L"PixelBlockCursorImpl::GetNext (X=" + std::to_wstring(topLeft.x) + L", Y=" + std::to_wstring(topLeft.y) + L", CX="
               + std::to_wstring(extent.cx) + L", CY=" + std::to_wstring(extent.cy) + L")";
    });
    point->PutCoords(topLeft.x, topLeft.y);
    RETURN_IF_FAILED(raster ? raster->Read(point.get(), block.get()) : rawPixels->Read(point.get(), block.get()));
    double largest;
    if (draftValue && attachment && SUCCEEDED(attachment->get_LargestValue(&largest))) *draftValue = std::max(*draftValue, largest);
    return block.copyTo(result);
}

void PixelBlockCursorImpl::Finish() {
    // Makes repeated calls harmless: after the end of the walk, the destructor does not write the
    // old setting a second time.
    if (finished || !raster) return;
    finished = true;
    if (const auto preferredBlock = query<IPreferredBlock>(raster)) preferredBlock->put_BlockWalk(savedBlockWalk);
}

}
