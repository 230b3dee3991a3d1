#include "photogrammetry/cameras/fiducial/RawImage.h"
#include <cstring>
#include "paths/Opening.h"
#include "paths/PathStrings.h"
#include "pixelops/conversion.h"
#include "util/CellSizes.h"

inline namespace tessarin {

namespace {

struct ImageSpace {
    ComPtr<ISpatialReference> reference;
    WKSEnvelope extent;
    WKSPoint cellSize{1, 1};
};

bool findImageSpace(IRasterDataset* dataset, ImageSpace& space) {
    const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper);
    if (!helper || helper->put_IncludePlainImages(VARIANT_FALSE) < 0 || helper->putref_RasterDataset(dataset) < 0 ||
        helper->get_SpatialReference(&space.reference) != S_OK)
        return false;
    const auto system = query<IImageCoordinateSystem>(space.reference);
    ComPtr<IEnvelope> extent;
    if (!system || system->get_Extent(&extent) < 0 || !extent || extent->QueryWKSEnvelope(&space.extent) != S_OK) return false;
    ComPtr<IPnt> size;
    WKSPoint cell{};
    if (system->get_CellSize(&size) >= 0 && size && size->QueryCoords(&cell.x, &cell.y) >= 0 && cell.x > 0 && cell.y > 0)
        space.cellSize = cell;
    return true;
}

HRESULT showImageSpace(IRaster* raster, const ImageSpace& space) {
    const auto [left, bottom, right, top] = space.extent;
    const auto& cell = space.cellSize;
    const int32_t columns = saturated<int32_t>((right - left) / cell.x + 0.5), rows = saturated<int32_t>((top - bottom) / cell.y + 0.5);
    ComPtr<IGeodataXform> identity;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, identity));
    RETURN_IF_FAILED(identity->putref_SpatialReference(space.reference.get()));
    const auto raster2 = query<IRaster2>(raster);
    const auto grid = query<IRasterProps>(raster);
    if (!raster2 || !grid) return E_FAIL;
    RETURN_IF_FAILED(raster2->put_GeodataXform(identity.get()));
    RETURN_IF_FAILED(grid->put_Width(columns));
    RETURN_IF_FAILED(grid->put_Height(rows));
    const auto extent = makeEnvelope(left, top - rows * cell.y, left + columns * cell.x, top, space.reference.get());
    return extent ? grid->put_Extent(extent.get()) : E_OUTOFMEMORY;
}

template <class Target>
HRESULT scale(const void* source, Target* target, rstPixelType type, int32_t count, double maximum, double minimum) {
    if (!(minimum < maximum) || type < rstPixelU1 || type > rstPixelS32) return E_FAIL;
    if (count < 1) return S_OK;
    if (!source || !target) return E_FAIL;
    constexpr double largest = std::numeric_limits<Target>::max();
    visitElementType(type, [&](auto element) {
        const auto* values = static_cast<const decltype(element)*>(source);
        for (int32_t i = 0; i < count; ++i)
            target[i] = Target(saturated<int64_t>((double(values[i]) - minimum) * largest / (maximum - minimum) + 0.5));
    });
    return S_OK;
}

ComPtr<IPixelBlock> newBlock(int32_t columns, int32_t rows, rstPixelType type) {
    const auto block = createObject<IPixelBlockInit>(CLSID_PixelBlock);
    return block && block->Initialize(1, columns, rows, type) >= 0 ? query<IPixelBlock>(block) : nullptr;
}

// A new dataset with the block's pixels, and its raster.
HRESULT stage(IWorkspace* workspace, const String& path, IPixelBlock* block, IEnvelope* extent, ComPtr<IRaster>& raster) {
    WKSEnvelope box;
    int32_t columns = 0, rows = 0, planes = 0;
    rstPixelType type = rstPixelUnknown;
    ComPtr<ISpatialReference> reference;
    ComPtr<IRasterDataset> dataset;
    const auto files = query<IFileRasterWorkspace>(workspace);
    if (!files || extent->QueryWKSEnvelope(&box) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(block->get_Width(&columns));
    RETURN_IF_FAILED(block->get_Height(&rows));
    RETURN_IF_FAILED(block->get_Planes(&planes));
    RETURN_IF_FAILED(block->get_PixelType(0, &type));
    RETURN_IF_FAILED(extent->get_SpatialReference(&reference));
    RETURN_IF_FAILED(files->CreateRasterDataset(BString(path), L"TIFF"_bstr, makePoint(box.xmin, box.ymin, reference.get()).get(), columns,
                                                rows, (box.xmax - box.xmin) / columns, (box.ymax - box.ymin) / rows, planes, type,
                                                reference.get(), VARIANT_TRUE, &dataset));
    const auto dataset2 = query<IRasterDataset2>(dataset);
    if (!dataset2) return E_FAIL;
    RETURN_IF_FAILED(dataset2->CreateFullRaster(&raster));
    const auto grid = query<IRasterProps>(raster);
    const auto edit = query<IRasterEdit>(raster);
    const auto corner = createObject<IPnt>(CLSID_Pnt);
    if (!grid || !edit || !corner) return E_FAIL;
    RETURN_IF_FAILED(grid->put_PixelType(type));
    if (reference) RETURN_IF_FAILED(grid->put_SpatialReference(reference.get()));
    RETURN_IF_FAILED(edit->Write(corner.get(), block));
    return edit->Refresh();
}

}

HRESULT Convert2RawImageRaster(IRaster* source, IRaster** raw) {
    if (!source || !raw) return E_FAIL;
    *raw = nullptr;
    return guarded([&]() -> HRESULT {
        ComPtr<IRaster> copy, raster;
        ComPtr<IRasterDataset> dataset;
        ComPtr<IRasterBand> band;
        CloneAs<IRaster>(source, &copy);
        const auto raster2 = query<IRaster2>(copy);
        if (!raster2 || raster2->get_RasterDataset(&dataset) < 0 || !dataset || dataset->CreateDefaultRaster(&raster) < 0 || !raster)
            return E_FAIL;
        RETURN_IF_FAILED(query<IRasterBandCollection>(raster)->Item(0, &band));
        RETURN_IF_FAILED(ShowStoredPixels(band.get(), raster.get()));
        if (ImageSpace space; findImageSpace(dataset.get(), space)) RETURN_IF_FAILED(showImageSpace(raster.get(), space));
        return raster.copyTo(raw);
    });
}

HRESULT Convert2ImageReaderRaster(IUnknown* source, IRaster** fullRaster, IUnknown** reader) {
    if (!source || !reader) return E_FAIL;
    *reader = nullptr;
    return guarded([&]() -> HRESULT {
        const auto functionDataset = query<IFunctionRasterDataset>(source);
        if (!functionDataset) return S_OK;
        ComPtr<IArray> datasets;
        int32_t count = 0;
        if (functionDataset->get_SourceDatasets(&datasets) < 0 || !datasets || datasets->get_Count(&count) < 0 || count < 1) return E_FAIL;
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> dataset;
            datasets->get_Element(i, &dataset);
            if (!query<IGdalDataset>(dataset)) continue;
            const auto dataset2 = query<IRasterDataset2>(dataset);
            if (!dataset2) return E_FAIL;
            if (fullRaster) RETURN_IF_FAILED(dataset2->CreateFullRaster(fullRaster));
            return queryTo(query<IRasterDataset3>(dataset), reader);
        }
        return S_OK;
    });
}

HRESULT LinearScalingToWORD(const void* source, uint16_t* target, rstPixelType type, int32_t count, double maximum, double minimum) {
    return scale(source, target, type, count, maximum, minimum);
}
HRESULT LinearScalingToBYTE(const void* source, uint8_t* target, rstPixelType type, int32_t count, double maximum, double minimum) {
    return scale(source, target, type, count, maximum, minimum);
}

bool WriteRawBlock2RasterFile(BString path, const void* values, int32_t columns, int32_t rows, rstPixelType type) {
    if (path.IsEmpty() || !values || columns < 3 || rows < 3) return false;
    return guarded([&]() -> HRESULT {
        const auto sourceBlock = newBlock(columns, rows, rstPixelU32), targetBlock = newBlock(columns, rows, type);
        const PixelPlane from = planeOf(sourceBlock.get(), 0);
        if (!from || !targetBlock) return E_FAIL;
        std::memcpy(from.data, values, from.count() * sizeof(uint32_t));
        RETURN_IF_FAILED(Convert(query<IPixelBlock3>(sourceBlock).get(), query<IPixelBlock3>(targetBlock).get(), 0));
        const auto reference = createObject<ISpatialReference>(CLSID_UnknownCoordinateSystem);
        const auto extent = makeEnvelope(-0.5, -0.5, columns - 0.5, rows - 0.5, reference.get());
        return SaveToRasterTiffFile(targetBlock.get(), extent.get(), path) ? S_OK : E_FAIL;
    }) == S_OK;
}

bool SaveToRasterTiffFile(IPixelBlock* block, IEnvelope* extent, BString path) {
    if (!block || !extent || path.IsEmpty()) return false;
    return guarded([&]() -> HRESULT {
        const FileSystemPath file(path);
        const String folder = file.GetPath(false), name = file.GetBaseName() + L"_Fidu.tif";
        ComPtr<IWorkspace> workspace;
        ComPtr<IRaster> raster;
        RETURN_IF_FAILED(CreateRasterWorkspace(path, &workspace));
        RETURN_IF_FAILED(stage(workspace.get(), folder.IsEmpty() ? name : AppendFile(folder, name), block, extent, raster));
        const auto saver = query<ISaveAs>(raster);
        ComPtr<IDataset> savedDataset;
        return saver ? saver->SaveAs(path, workspace.get(), L"TIFF"_bstr, &savedDataset) : E_FAIL;
    }) == S_OK;
}

}
