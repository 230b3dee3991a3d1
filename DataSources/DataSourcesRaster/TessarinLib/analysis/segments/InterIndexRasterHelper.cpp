/*
 * Connects a segmented raster with its companion raster, which holds the index between segments. A
 * caller derives the companion's path from that of the segmented raster, opens it and writes or
 * reads three figures kept as key properties of its dataset. Two more methods convert between
 * pixel positions and map coordinates, where rows count downwards from the upper edge while y
 * grows upwards. The methods are const and share nothing but the property keys.
 */
#include "analysis/segments/InterIndexRasterHelper.h"
#include <cmath>
#include "paths/CloudRecognition.h"
#include "paths/Opening.h"

inline namespace tessarin {

namespace {

// AddInfo writes under these names and GetInfo looks for them, so rasters already written become
// unreadable if a name changes.
constexpr BSTR tileSizeKey = L"InterIndexTileSizeUsed"_bstr, countKey = L"InterIndexNumInterSegm"_bstr,
               largestKey = L"InterIndexLargestSegmSize"_bstr;

// The properties belong to the dataset behind the raster, not to the raster object. Callers must
// test for null and report E_FAIL.
ComPtr<IRasterKeyProperties> propertiesOf(IRaster* raster) {
    ComPtr<IRasterDataset> dataset;
    if (const auto source = query<IRaster2>(raster)) source->get_RasterDataset(&dataset);
    return query<IRasterKeyProperties>(dataset);
}

HRESULT readExtent(IRaster* raster, IRasterProps& props, WKSEnvelope& box) {
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(props.get_Extent(&extent));
    return raster && extent ? extent->QueryCoords(&box.xmin, &box.ymin, &box.xmax, &box.ymax) : E_FAIL;
}

}

// seg.tif becomes seg_interIndex.tif in the same folder. A web or cloud path keeps its text up to
// the last slash, whatever the extension. Any other name gets the suffix at its very end, so seg
// becomes seg_interIndex and seg.dat becomes seg.dat_interIndex.
void InterIndexRasterHelper::CreateInterIndexFnFromSegmFn(const String& segmented, String& companion) const {
    const FileSystemPath path(segmented);
    const String extension = path.GetExtension(), name = path.GetBaseName() + L"_interIndex" + extension;
    if (segmented.BeginsWithNoCase(L"http://") || segmented.BeginsWithNoCase(L"https://") || RasterUtil::IsCloudStorage(segmented)) {
        companion = segmented.Left(segmented.ReverseFind(L'/') + 1) + name;
        return;
    }
    for (const wchar_t* const imageExtension : {L".tif", L".tiff", L".png", L".bmp", L".vrk", L".mrf", L".img"})
        if (extension.CompareNoCase(imageExtension) == 0) {
            companion = path.GetPath(true) + name;
            return;
        }
    companion = segmented + L"_interIndex";
}

HRESULT InterIndexRasterHelper::OpenRaster(const String& path, IRaster** raster) const {
    RETURN_IF_FAILED(answer(nullptr, raster));
    ComPtr<IRasterDataset> dataset;
    RETURN_IF_FAILED(RasterUtil::OpenRasterDataset(path, &dataset));
    const auto source = query<IRasterDataset2>(dataset);
    return source ? source->CreateFullRaster(raster) : E_FAIL;
}

// Stops at the first property that can't be set; those before it stay written. GetInfo accepts a
// raster only if it finds all three.
HRESULT InterIndexRasterHelper::AddInfo(IRaster* raster, int32_t tileSize, int32_t interSegments, double largestSegment) const {
    const auto properties = propertiesOf(raster);
    if (!properties) return E_FAIL;
    RETURN_IF_FAILED(properties->SetProperty(tileSizeKey, Variant(tileSize)));
    RETURN_IF_FAILED(properties->SetProperty(countKey, Variant(interSegments)));
    return properties->SetProperty(largestKey, Variant(largestSegment));
}

// The results may be partly overwritten even on failure, so use them only after S_OK.
HRESULT InterIndexRasterHelper::GetInfo(IRaster* raster, int32_t& tileSize, int32_t& interSegments, double& largestSegment) const {
    const auto properties = propertiesOf(raster);
    if (!properties) return E_FAIL;
    Variant size, count, largest;
    RETURN_IF_FAILED(properties->GetProperty(tileSizeKey, size.Out()));
    RETURN_IF_FAILED(properties->GetProperty(countKey, count.Out()));
    RETURN_IF_FAILED(properties->GetProperty(largestKey, largest.Out()));
    const HRESULT hr = guarded([&] {
        // Emptiness is tested before conversion because an empty value converts to 0, and 0 is a
        // valid number of segments. A tile size must be at least 1.
        if (size.IsEmpty() || (tileSize = int32_t(size)) < 1 || count.IsEmpty() || (interSegments = int32_t(count)) < 0) return E_FAIL;
        // Other types, an empty value included, become -1 and are refused by the next line.
        largestSegment = largest.vt == VT_R8 || largest.vt == VT_BSTR ? double(largest) : -1;
        return largestSegment >= 0 ? S_OK : E_FAIL;
    });
    return FAILED(hr) ? E_FAIL : S_OK;
}

// With 100 rows and columns over 0 to 1000, a cell measures 10. A block of 10 by 10 at (20, 20)
// then covers x 200 to 300 and y 700 to 800. The result isn't clipped: a block that reaches over
// the edge gives an extent beyond the raster's.
HRESULT InterIndexRasterHelper::ComputeBlockExtent(IPnt* origin, IRaster* raster, IPixelBlock* block, double& xmin, double& xmax,
                                                   double& ymin, double& ymax) const {
    if (!origin || !raster || !block) return E_POINTER;
    const auto props = query<IRasterProps>(raster);
    int32_t columns = 0, rows = 0, width = 0, height = 0;
    double x = 0, y = 0;
    WKSEnvelope box;
    if (!props) return E_FAIL;
    RETURN_IF_FAILED(readExtent(raster, *props, box));
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    RETURN_IF_FAILED(block->get_Width(&width));
    RETURN_IF_FAILED(block->get_Height(&height));
    RETURN_IF_FAILED(origin->QueryCoords(&x, &y));
    if (columns <= 0 || rows <= 0) return E_FAIL;
    const double cellWidth = (box.xmax - box.xmin) / columns, cellHeight = (box.ymax - box.ymin) / rows;
    xmin = box.xmin + cellWidth * x;
    xmax = box.xmin + cellWidth * (x + width);
    ymin = box.ymax - cellHeight * (y + height);
    ymax = box.ymax - cellHeight * y;
    return S_OK;
}

// Only the upper left corner of the envelope counts. An envelope left of or above the raster gives
// negative positions.
HRESULT InterIndexRasterHelper::ComputePosition(IEnvelope* envelope, IRaster* raster, IPnt* position) const {
    if (!envelope || !raster || !position) return E_POINTER;
    const auto props = query<IRasterProps>(raster);
    WKSEnvelope box, target;
    ComPtr<IPnt> cell;
    double cellWidth = 0, cellHeight = 0;
    if (!props) return E_FAIL;
    RETURN_IF_FAILED(readExtent(raster, *props, box));
    RETURN_IF_FAILED(props->MeanCellSize(&cell));
    RETURN_IF_FAILED(cell->QueryCoords(&cellWidth, &cellHeight));
    RETURN_IF_FAILED(envelope->QueryCoords(&target.xmin, &target.ymin, &target.xmax, &target.ymax));
    // Rounds to the nearest cell edge, since coordinates are rarely exact: 19.9999 cells from the
    // edge is column 20, where plain truncation would give 19.
    return position->PutCoords(std::floor((target.xmin - box.xmin) / cellWidth + 0.5),
                               std::floor((box.ymax - target.ymax) / cellHeight + 0.5));
}

}
