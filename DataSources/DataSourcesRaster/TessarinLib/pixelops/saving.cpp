/*
 * Copies the pixels of a raster into another raster block by block and, for a dataset, also
 * completes what belongs to them. The overload for datasets sets NoData values and representation
 * types first, then has the pixels copied, and adds pyramids, colormap, attribute table and
 * statistics at the end. The overload without a slice count selects variables and slices on both
 * rasters and calls the one with a slice count for each selection. That one chooses the block
 * size, takes the lock and runs a cursor over the source. The mask is collected during this loop
 * and written to its file after the last block.
 */
#include "pixelops/saving.h"
#include <optional>
#include "frame/AutoLock.h"
#include "frame/ErrorChain.h"
#include "frame/RasterStatusHelper.h"
#include "pixelops/ArrayElements.h"
#include "pixelops/attributeTables.h"
#include "pixelops/noData.h"
#include "raster/BitMask.h"
#include "util/Addresses.h"
#include "util/RasterDB.h"
#include "util/RasterKeyPropertiesHelper.h"
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

namespace {

// Size of the raster and of the blocks copied at a time, both in pixels. The blocks at the right
// and lower edge can be smaller than blockWidth and blockHeight.
struct Grid { int32_t width = 0, height = 0, blockWidth = 0, blockHeight = 0; };

// Gives the target the same columns, rows and extent as the source. copyBlocks depends on this: it
// writes each block at the very corner at which the cursor read it.
void copyGeometry(IRasterProps* source, IRasterProps* target) {
    int32_t width = 0, height = 0;
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    source->get_SpatialReference(&reference);
    source->get_Width(&width);
    source->get_Height(&height);
    source->get_Extent(&extent);
    target->put_SpatialReference(reference.get());
    target->put_Width(width);
    target->put_Height(height);
    target->put_Extent(extent.get());
}

// The first NOFILL item decides, in upper or lower case and with or without spaces. For "nofill =
// 1" the name is cut at the equals sign and trimmed, and " 1" is read as 1. NOFILL without a value
// does not count as a request.
bool leavesOutEmptyBlocks(const String& copyOptions) {
    for (const String& item : DelimitedList(copyOptions, L",;")) {
        const int32_t equals = item.Find(L'=');
        if (item.Left(equals < 0 ? item.Length() : equals).Trim().CompareNoCase(L"NOFILL") == 0)
            return equals >= 0 && item.Mid(equals + 1).AsLong() != 0;
    }
    return false;
}

// Serves two purposes: the widest block by default, and the width above which the blocks of a
// dataset are taken for whole rows.
constexpr int32_t maxBlockWidth = 2048;

// Judged by the block width that the dataset reports. A raster without a dataset, or one whose
// dataset cannot tell its block width, counts as not stored in rows.
bool isStoredInRows(IRaster* raster) {
    ComPtr<IRasterDataset> dataset;
    int32_t columns = 0;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    const auto dataset3 = query<IRasterDataset3>(dataset);
    return dataset3 && dataset3->get_BlockWidth(&columns) == S_OK && columns > maxBlockWidth;
}

// Whole rows if a file is stored in rows: narrower blocks would each unpack or pack the complete rows again. Blocks have many
// rows, since functions that use neighbouring pixels read the rows between two blocks for both.
void layOutBlocks(IRaster* source, IRaster* target, Grid& grid) {
    // About 32 MB for a block of whole rows, but no fewer than 16 and no more than 512 rows. With
    // 20000 columns and 10 bands of 8 bytes, a row takes 1.6 MB, which gives 20 rows. The
    // constants are doubles, so the divisions below neither overflow nor round before the end.
    constexpr double blockBytes = 32 << 20, minRows = 16, maxRows = 512;
    grid.blockWidth = std::min(grid.width, maxBlockWidth);
    grid.blockHeight = std::min(grid.height, int32_t(maxRows));
    if (!isStoredInRows(source) && !isStoredInRows(target)) return;
    int32_t bands = 1;
    rstPixelType type = rstPixelU8;
    if (const auto collection = query<IRasterBandCollection>(source)) collection->get_Count(&bands);
    if (const auto properties = query<IRasterProps>(source)) properties->get_PixelType(&type);
    grid.blockWidth = grid.width;
    grid.blockHeight = std::min(grid.height, int32_t(std::clamp(blockBytes / grid.width / bands / bytesPerPixel(type), minRows, maxRows)));
}

// Clears the invalid pixels of one block in the mask of the whole raster. The mask gets its memory
// with the first block that has invalid pixels. Until then Bits() is null, which SaveAs later
// takes as a sign that no file is needed.
HRESULT addToMask(BitMask& mask, const Grid& grid, IPnt* topLeft, IPixelBlock* block) {
    const auto state = query<IPixelBlockState>(block);
    VARIANT_BOOL hasInvalid = VARIANT_FALSE;
    if (!state || state->get_HasInvalidPixels(&hasInvalid) < 0 || !hasInvalid) return S_OK;
    if (!mask.Bits()) {
        if (!mask.SetSize(grid.width, grid.height)) return E_OUTOFMEMORY;
        // Blocks without invalid pixels return above and never touch the mask, so their part must
        // be valid from the start, including that of blocks copied earlier.
        mask.SetAllValid();
    }
    Variant overallMask;
    RETURN_IF_FAILED(state->get_OverallMask(overallMask.Out()));
    // A span does not own its bytes, so overallMask has to stay alive until the bits have been
    // merged below.
    const std::span<uint8_t> bits = elementsOf<uint8_t>(overallMask);
    double x = 0, y = 0;
    int32_t width = 0, height = 0;
    topLeft->QueryCoords(&x, &y);
    block->get_Width(&width);
    block->get_Height(&height);
    // One bit for each pixel, rounded up to whole bytes: a block of 33 × 7 pixels has 231 bits and
    // needs 29 bytes. The product is formed as size_t, since it could exceed 32 bits.
    if (bits.size() < (size_t(width) * height + 7) / 8) return E_FAIL;
    // The corner comes as doubles and is rounded to the nearest pixel; a negative one becomes 0.
    mask.Intersect(BitMask(width, height, bits.data(), false), std::max(int32_t(x + 0.5), 0), std::max(int32_t(y + 0.5), 0), 0, 0, width,
                   height);
    return S_OK;
}

// The cursor already stands on its first block, so each round handles the current block before it
// moves on. Blocks written before a cancellation or an error stay in the target.
HRESULT copyBlocks(IRasterCursor* cursor, IRasterEdit* target, const Grid& grid, RasterStatusHelper& status, bool skipEmpty,
                   BitMask* mask) {
    for (int32_t number = 1;; ++number) {
        // Positions count from 1 up to the number of blocks given to FireStart. Any answer other
        // than S_OK ends the copy, before the block is fetched.
        if (status.FirePosition(number) != S_OK) return RASTER_E_CANCELLED;
        ComPtr<IPnt> topLeft;
        ComPtr<IPixelBlock> block;
        cursor->get_TopLeft(&topLeft);
        cursor->get_PixelBlock(&block);
        if (!topLeft || !block) return E_FAIL;

        // Stays true if empty blocks are not to be skipped or if the block cannot tell, so in
        // doubt the block is written.
        VARIANT_BOOL hasData = VARIANT_TRUE;
        if (const auto state = skipEmpty ? query<IPixelBlockState>(block) : nullptr) state->get_HasData(&hasData);
        if (hasData)
            if (const HRESULT hr = target->Write(topLeft.get(), block.get()); hr < 0)
                return RasterUtil::ChainError(hr, IRasterEdit::iid, L"SaveAs", L"IRasterEdit::Write()");
        // Also for blocks that were not written: their pixels are missing as well and belong in
        // the mask.
        if (mask) RETURN_IF_FAILED(addToMask(*mask, grid, topLeft.get(), block.get()));

        block.reset();  // frees its memory before the next block, which may have another size
        const HRESULT next = cursor->Next(0);
        if (next < 0) return RasterUtil::ChainError(next, IRasterCursor::iid, L"SaveAs", L"IRasterCursor::Next()");
        // Next() gives S_OK while there is another block, and another success code after the last
        // one. Errors have been handled above.
        if (next != S_OK) return S_OK;
    }
}

HRESULT putItemProperty(IMultidimensionalDatasetItems* items, BSTR name, const Variant& value) {
    ComPtr<IPropertySet> properties;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
    RETURN_IF_FAILED(properties->SetProperty(name, value));
    return items->PutProperties(0, properties.get());
}

// Stores in a transposed dataset where its pixels come from.
void describeSource(IRaster* source, IRaster* target) {
    ComPtr<IRasterDataset> from, to;
    if (const auto raster = query<IRaster2>(source)) raster->get_RasterDataset(&from);
    if (const auto raster = query<IRaster2>(target)) raster->get_RasterDataset(&to);
    // Both datasets must offer this interface; otherwise the target is left without a description.
    // Nothing here can make saving fail, since the results are not passed on.
    const auto sourceItems = query<IMultidimensionalDatasetItems>(from), items = query<IMultidimensionalDatasetItems>(to);
    if (!sourceItems || !items) return;
    BString text;
    if (sourceItems->GetLocation(0, &text) < 0) return;
    const String location(text);
    // The scheme may stand anywhere in the location, and what precedes it is dropped. Web
    // addresses go through WithoutSecrets before they are stored in the target.
    for (const wchar_t* scheme : {L"http://", L"https://"})
        if (const int32_t start = location.FindNoCase(scheme); start >= 0) {
            putItemProperty(items.get(), L"uri"_bstr, Variant(WithoutSecrets(location.Mid(start))));
            return void(putItemProperty(items.get(), L"inline"_bstr, Variant(true)));
        }
    // The 6 skips the characters of the scheme itself, so that only what follows it is stored. A
    // location with none of the three schemes gets the "inline" property alone.
    if (const int32_t start = location.FindNoCase(L"ywq://"); start >= 0)
        putItemProperty(items.get(), L"uri"_bstr, Variant(location.Mid(start + 6)));
    putItemProperty(items.get(), L"inline"_bstr, Variant(true));
}

// Selects one variable with all its slices, since the definition names no dimension values. Both
// rasters get the same definition object. variable has to be a real BSTR in spite of its type,
// because the cast does not add the length that a BSTR carries before its first character.
HRESULT selectVariable(const wchar_t* variable, IMultidimensionalRaster* source, IMultidimensionalRaster* target) {
    ComPtr<IMultidimensionalDefinition> selection;
    ComPtr<IDimensionalDefinition> item;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalDefinition, selection));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DimensionalDefinition, item));
    RETURN_IF_FAILED(item->put_VariableName(const_cast<BSTR>(variable)));
    RETURN_IF_FAILED(selection->Add(item.get()));
    RETURN_IF_FAILED(source->putref_MultidimensionalDefinition(selection.get()));
    return target->putref_MultidimensionalDefinition(selection.get());
}

// Whether any band has a NoData value that its pixels can have. If so, all values are stored: one that the pixels of a band cannot
// have means that the band has none. If not, none is stored: other programs, which store 1 to 4 bits as bytes, would use the nearest
// value that pixels can have instead, and lose these pixels.
bool canPixelsHave(const Variant& noData, IRasterBandCollection& bands, int32_t count) {
    bool result = false;
    for (int32_t i = 0; i < count && !result; ++i) {
        ComPtr<IRasterBand> band;
        rstPixelType type = rstPixelUnknown;
        Variant value;
        bands.Item(i, &band);
        if (const auto properties = query<IRasterProps>(band)) properties->get_PixelType(&type);
        // Types of 1 to 4 bits are tested as bytes. So 255 counts as possible for a band of 1 bit,
        // while -1 does not. The loop ends at the first band that fits.
        result = SUCCEEDED(GetNoDataElement(noData, i, value)) && SUCCEEDED(ChangeType(&value, std::max(type, rstPixelU8)));
    }
    return result;
}

}

// Does nothing if either interface is null, so callers can pass the result of a query unchecked. A
// property that the source lacks, or holds as an empty value, leaves that of the target as it is.
void CopyPacking(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands) {
    for (int32_t band = 0; source && target && band < bands; ++band)
        for (const wchar_t* name :
             {RasterDB::c_name_Scale, RasterDB::c_name_Offset, RasterDB::c_name_Units, RasterDB::c_name_ColorInterpretation}) {
            Variant value;
            const BString key(name);
            if (source->GetBandProperty(key, band, value.Out()) == S_OK && !value.IsEmpty()) target->SetBandProperty(key, band, value);
        }
}

// Does the actual copying, for whatever is selected on the two rasters at the moment. The order
// matters: the pixel type has to be set before blocks are laid out and the cursor is created, and
// the lock has to be held before the first block is read.
HRESULT SaveAs(IRaster* source, IRaster* target, const wchar_t* message, String maskPath, IPnt* blockSize,
               int32_t a, int32_t b, int32_t c, int32_t d, int32_t slices, String copyOptions) {
    const auto sourceProperties = query<IRasterProps>(source), targetProperties = query<IRasterProps>(target);
    const auto edit = query<IRasterEdit>(target);
    if (!sourceProperties || !targetProperties || !edit) return E_INVALIDARG;
    copyGeometry(sourceProperties.get(), targetProperties.get());

    // Puts the pixel type of the source back at every return from here on, failures included. It
    // stays empty for plain pixels, whose type is not changed.
    std::optional<RasterPropertyHelper> restorePixelType;
    if (slices >= 2) {
        restorePixelType.emplace(source, saveRasterPixelType);
        rstPixelType type = rstPixelUnknown;
        sourceProperties->get_PixelType(&type);
        // The low 8 bits keep the type and the bits above them take the number of slices: type
        // code 9 with 3 slices becomes 3 * 256 + 9 = 777. The mask removes a count that the type
        // may already hold.
        RETURN_IF_FAILED(sourceProperties->put_PixelType(rstPixelType(slices << 8 | (type & 0xFF))));
    }

    Grid grid;
    sourceProperties->get_Width(&grid.width);
    sourceProperties->get_Height(&grid.height);
    layOutBlocks(source, target, grid);
    double blockWidth = grid.blockWidth, blockHeight = grid.blockHeight;
    if (blockSize) blockSize->QueryCoords(&blockWidth, &blockHeight);
    // Written as a negation so that NaN is refused too. The upper limit keeps the conversion to
    // int32_t below in range. A raster without columns or rows also ends here if no block size was
    // given, since its default is 0.
    if (!(blockWidth >= 0.5 && blockHeight >= 0.5 && std::max(blockWidth, blockHeight) < 2147483647)) return E_FAIL;
    // Rounds to the nearest whole pixel: 49.6 becomes 50 and 30.4 becomes 30.
    grid.blockWidth = int32_t(blockWidth + 0.5);
    grid.blockHeight = int32_t(blockHeight + 0.5);

    // Checked before the first block is read, which may take long.
    RasterUtil::AutoLock lock;
    if (String path; RasterUtil::AutoLock::IsGDALDataset(target, path) && lock.IsRefused(path))
        return RasterUtil::ChainError(E_PENDING, IRaster::iid, L"SaveAs", RasterUtil::AutoLock::Error(L"READ", target), nullptr);

    ComPtr<IPnt> size;
    ComPtr<IRasterCursorInit> cursorInit;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
    RETURN_IF_FAILED(size->PutCoords(grid.blockWidth, grid.blockHeight));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterCursor, cursorInit));
    RETURN_IF_FAILED(cursorInit->InitializeEx(source, size.get(), a, b, c, d));
    const auto cursor = query<IRasterCursor>(cursorInit);
    if (!cursor) return E_NOINTERFACE;

    BitMask mask;
    {
        // The scope ends the progress display before the target is refreshed and the mask is
        // saved.
        RasterStatusHelper status;
        status.FireMessage(message);
        // Blocks down times blocks across, each rounded up: 1000 rows in blocks of 512 give 999 /
        // 512 + 1 = 2.
        status.FireStart(0, ((grid.height - 1) / grid.blockHeight + 1) * ((grid.width - 1) / grid.blockWidth + 1));
        RETURN_IF_FAILED(copyBlocks(cursor.get(), edit.get(), grid, status, leavesOutEmptyBlocks(copyOptions),
                                    maskPath.IsEmpty() ? nullptr : &mask));
    }
    lock.UnLock();
    RETURN_IF_FAILED(edit->Refresh());
    // Without a single invalid pixel the mask has no bits, no file is written and the result is
    // still S_OK.
    return mask.Bits() && !mask.SaveTo(maskPath) ? E_FAIL : S_OK;
}

// Finds out from the variables and layout of the target which selections to copy and how many
// slices a pixel packs. A target without variables is copied once as plain pixels.
HRESULT SaveAs(IRaster* source, IRaster* target, const wchar_t* message, String maskPath, IPnt* blockSize,
               int32_t a, int32_t b, int32_t c, int32_t d, String copyOptions) {
    const auto copy = [&](int32_t slices) { return SaveAs(source, target, message, maskPath, blockSize, a, b, c, d, slices, copyOptions); };
    const auto from = query<IMultidimensionalRaster2>(source), to = query<IMultidimensionalRaster2>(target);
    ComPtr<IStringArray> variables;
    if (!to || to->get_Variables(&variables) < 0 || !variables) return copy(0);

    int32_t variableCount = 0, rasterCount = 0, layout = -1;  // 1: slice after slice; 2: transposed, all values of a pixel together
    variables->get_Count(&variableCount);
    if (variableCount > 1) {
        if (!from) return E_UNEXPECTED;
        for (int32_t i = 0; i < variableCount; ++i) {
            // Both selections are restored at the end of each round, and also if a step fails, so
            // the next variable starts from the caller's selection.
            const RasterPropertyHelper restoreSource(source, saveRasterAll), restoreTarget(target, saveRasterAll);
            BString variable;
            RETURN_IF_FAILED(variables->get_Element(i, &variable));
            RETURN_IF_FAILED(selectVariable(variable, from.get(), to.get()));
            // Calls itself with one variable selected, to treat its slices below. This ends
            // because the target then lists just that variable.
            RETURN_IF_FAILED(SaveAs(source, target, message, maskPath, blockSize, a, b, c, d, copyOptions));
        }
        return S_OK;
    }

    if (to->get_Layout(&layout) < 0) layout = -1;
    to->get_RasterCount(&rasterCount);
    // With a single slice there is nothing to go through, so it is copied as plain pixels. Only a
    // transposed target refuses it, with S_FALSE and a message.
    if (rasterCount < 2) {
        if (layout != 2) return copy(0);
        BString variable;
        variables->get_Element(0, &variable);
        return RasterUtil::ChainError(S_FALSE, IRaster::iid,
                                      String().Format(L"Cannot build transpose for a single slice variable: %s", variable));
    }
    if (!from) return E_UNEXPECTED;
    int32_t sourceCount = 0, sourceLayout = 0;
    from->get_RasterCount(&sourceCount);
    from->get_Layout(&sourceLayout);

    // One slice after the other if both sides store them that way. sourceLayout remains 0 if the
    // source cannot tell its layout, which leads to the single copy further down.
    if (layout == 1 && (sourceLayout & 1)) {
        ComPtr<IMultidimensionalInfo> info;
        to->get_MultidimensionalInfo(&info);
        const auto info2 = query<IMultidimensionalInfo2>(info);
        ComPtr<IArray> slices;
        // The slices are those of the target. The list is complete before the loop starts to
        // change the selection.
        if (!info2 || info2->GetAllSlices(&slices) < 0 || !slices) return E_UNEXPECTED;
        int32_t count = 0;
        slices->get_Count(&count);
        const RasterPropertyHelper restoreSource(source, saveRasterAll), restoreTarget(target, saveRasterAll);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> slice;
            RETURN_IF_FAILED(slices->get_Element(i, &slice));
            const auto definition = query<IMultidimensionalDefinition>(slice);
            RETURN_IF_FAILED(from->putref_MultidimensionalDefinition(definition.get()));
            RETURN_IF_FAILED(to->putref_MultidimensionalDefinition(definition.get()));
            RETURN_IF_FAILED(copy(0));
        }
        return S_OK;
    }
    // The source is not stored slice after slice here, so its pixels are read with all their
    // slices packed, in one pass.
    if (layout == 1) return copy(sourceCount);
    if (layout != 2) return copy(0);
    // A transposed pixel holds one value for each slice, so source and target must have equally
    // many: 2 slices do not fit into a target with 3.
    if (sourceCount != rasterCount) return E_INVALIDARG;
    describeSource(source, target);
    return copy(rasterCount);
}

HRESULT SaveAs(IRaster* source, IRasterDataset* target, const wchar_t* message, IPropertySet* options, int32_t buildPyramids,
               String maskPath, IPnt* blockSize, int32_t a, int32_t b, int32_t c, int32_t d) {
    const auto dataset = query<IRasterDataset2>(target);
    if (!source || !dataset) return E_INVALIDARG;
    // Comes before CreateFullRaster, so the raster that receives the pixels is made from bands
    // that already have their NoData values.
    RETURN_IF_FAILED(AlterRasterProperties(source, target));
    {
        // Released at the end of this scope, before pyramids, colormap and statistics are added to
        // the dataset.
        ComPtr<IRaster> raster;
        RETURN_IF_FAILED(dataset->CreateFullRaster(&raster));
        // S_FALSE means that nothing was copied, which is a failure for a caller who wants a
        // complete dataset. After a cancellation the steps below are skipped as well.
        if (const HRESULT hr = SaveAs(source, raster.get(), message, maskPath, blockSize, a, b, c, d, String()); hr != S_OK)
            return hr < 0 ? hr : E_FAIL;
    }

    if (const auto bands = buildPyramids ? query<IRasterBandCollection>(target) : nullptr) {
        int32_t count = 0;
        bands->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IRasterBand> band;
            RETURN_IF_FAILED(bands->Item(i, &band));
            VARIANT_BOOL present = VARIANT_FALSE;
            // Existing pyramids are kept. A band that cannot tell whether it has one is treated as
            // having none. If building fails, the dataset still counts as saved.
            if (const auto pyramid = query<IRasterPyramid>(band); pyramid && (pyramid->get_Present(&present) < 0 || !present))
                pyramid->Create();
        }
    }

    if (const auto edit = query<IRasterDatasetEdit>(target)) {
        ComPtr<IRasterColormap> colormap;
        ComPtr<ITable> table;
        if (const auto raster = query<IRaster2>(source)) {
            raster->get_Colormap(&colormap);
            raster->get_AttributeTable(&table);
        }
        if (colormap) RETURN_IF_FAILED(edit->AlterColormap(colormap.get()));
        CopyVAT(table.get(), source, target);
    }

    Variant computeStats;
    if (options) options->GetProperty(L"ComputeStats"_bstr, computeStats.Out());
    BString format;
    target->get_Format(&format);
    // Only a boolean false turns the statistics off; a missing option or a value of another type
    // does not. They come last because they are computed from the saved pixels.
    if ((computeStats.vt != VT_BOOL || computeStats.boolVal) && format != L"GRID" && maskPath.IsEmpty())
        if (const auto statistics = query<IDatasetStatistics>(target)) statistics->ComputeStatistics(0);
    return S_OK;
}

// Has to run after the bands of the target exist, since it sets the values band by band.
HRESULT AlterRasterProperties(IRaster* source, IRasterDataset* target) {
    const auto properties = query<IRasterProps>(source);
    const auto bands = query<IRasterBandCollection>(target);
    if (!properties || !bands) return E_INVALIDARG;

    ComPtr<IRasterColormap> colormap;
    ComPtr<ITable> table;
    if (const auto raster = query<IRaster2>(source)) {
        raster->get_Colormap(&colormap);
        raster->get_AttributeTable(&table);
    }
    // A colormap or an attribute table means that the values are classes. Without either, the
    // first band of the source decides, and if it cannot tell, the values are taken as continuous.
    rstRepresentationType representation = rstRepresentationThematic;
    if (!colormap && !table) {
        ComPtr<IRasterBand> firstBand;
        if (const auto sourceBands = query<IRasterBandCollection>(source)) sourceBands->Item(0, &firstBand);
        if (!firstBand || firstBand->get_RepresentationType(&representation) < 0) representation = rstRepresentationContinuous;
    }

    Variant noData;
    properties->get_NoDataValue(noData.Out());
    int32_t count = 0;
    bands->get_Count(&count);
    // An empty value makes the loop below store none for any band, but it still sets the
    // representation type.
    if (!canPixelsHave(noData, *bands, count)) noData = Variant();
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        RETURN_IF_FAILED(bands->Item(i, &band));
        Variant value;
        GetNoDataElement(noData, i, value);
        if (const auto bandProperties = value.IsNumeric() ? query<IRasterProps>(band) : nullptr) bandProperties->put_NoDataValue(value);
        band->put_RepresentationType(representation);
    }
    // The two temporary pointers live until the call has returned, so get() is valid for its whole
    // duration.
    CopyPacking(query<IRasterKeyProperties>(source).get(), query<IRasterKeyProperties>(target).get(), count);
    return S_OK;
}

HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterDataset* target) {
    const auto properties = query<IRasterKeyProperties>(target);
    if (!source || !properties) return E_INVALIDARG;
    int32_t bandCount = 0;
    if (const auto bands = query<IRasterBandCollection>(target)) bands->get_Count(&bandCount);
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::CopyKeyProperties(source, properties.get(), bandCount, 0));
    VARIANT_BOOL hasSlices = VARIANT_FALSE;  // if so, each variable has its own packing
    if (const auto cube = query<IMultidimensionalDataset>(target)) cube->get_IsMultidimensional(&hasSlices);
    if (!hasSlices) CopyPacking(source, properties.get(), bandCount);
    // Comes after the copy, which can bring these properties over from the source. They would
    // describe pyramids that the target does not have.
    for (const BSTR name : {L"LowCellSize"_bstr, L"HighCellSize"_bstr, L"MaxCellSize"_bstr}) properties->RemoveProperty(name);
    return S_OK;
}

}
