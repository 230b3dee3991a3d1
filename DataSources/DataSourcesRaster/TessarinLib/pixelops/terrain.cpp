#include "pixelops/terrain.h"
#include <vector>
#include "paths/ScopedDataSources.h"
#include "pixelops/conversion.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

constexpr int32_t blockSize = 1024;

struct Surface {
    ComPtr<IRaster> raster;
    ComPtr<IEnvelope> extent;
    int32_t width = 0, height = 0;
    double xmin = 0, ymin = 0, xmax = 0, ymax = 0;
    double cellWidth() const { return (xmax - xmin) / width; }
    double cellHeight() const { return (ymax - ymin) / height; }

    HRESULT open(IUnknown* input) {
        raster = query<IRaster>(input);
        if (const auto dataset2 = raster ? nullptr : query<IRasterDataset2>(input)) dataset2->CreateFullRaster(&raster);
        else if (const auto dataset = raster ? nullptr : query<IRasterDataset>(input)) dataset->CreateDefaultRaster(&raster);
        const auto properties = query<IRasterProps>(raster);
        if (!properties || properties->get_Width(&width) < 0 || properties->get_Height(&height) < 0 || width < 1 || height < 1)
            return E_INVALIDARG;
        RETURN_IF_FAILED(properties->get_Extent(&extent));
        return extent ? extent->QueryCoords(&xmin, &ymin, &xmax, &ymax) : E_FAIL;
    }
};

HRESULT describeReference(IRaster* raster, BString& text) {
    ComPtr<ISpatialReference> reference;
    if (const auto properties = query<IRasterProps>(raster)) properties->get_SpatialReference(&reference);
    if (!reference) RETURN_IF_FAILED(HxCreateInstance(CLSID_UnknownCoordinateSystem, reference));
    const auto writer = query<ISpatialReferenceExport>(reference);
    int32_t bytes = 0;
    return writer ? writer->Export(&text, &bytes) : E_NOINTERFACE;
}

HRESULT createCloud(const Surface& surface, const FileSystemPath& path, ComPtr<IPointCloud>& cloud) {
    BString reference;
    RETURN_IF_FAILED(describeReference(surface.raster.get(), reference));
    ComPtr<IPropertySet> options;
    if (HxCreateInstance(CLSID_PropertySet, options) < 0 || HxCreateInstance(CLSID_PointCloud, cloud) < 0) return E_OUTOFMEMORY;
    options->SetProperty(L"Srs"_bstr, Variant(static_cast<const wchar_t*>(reference)));
    options->SetProperty(L"Overwrite"_bstr, Variant(true));
    options->SetProperty(L"Rearrange"_bstr, Variant(true));
    options->SetProperty(L"XOffset"_bstr, Variant((surface.xmin + surface.xmax) / 2));
    options->SetProperty(L"YOffset"_bstr, Variant((surface.ymin + surface.ymax) / 2));
    return cloud->Open(BString(path), 1, options.get());
}

// Every valid cell of the first band as a point in its centre.
HRESULT writePoints(const Surface& surface, const FileSystemPath& path, ITrackCancel* tracker) {
    ComPtr<IPointCloud> cloud;
    RETURN_IF_FAILED(createCloud(surface, path, cloud));
    ComPtr<IPnt> corner;
    ComPtr<IPixelBlock> block;
    ComPtr<IPixelBlockInit> heights;
    if (HxCreateInstance(CLSID_Pnt, corner) < 0 || HxCreateInstance(CLSID_PixelBlock, heights) < 0) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(corner->PutCoords(blockSize, blockSize));
    RETURN_IF_FAILED(surface.raster->CreatePixelBlock(corner.get(), &block));
    int32_t bandCount = 0;
    block->get_Planes(&bandCount);
    RETURN_IF_FAILED(heights->Initialize(bandCount, blockSize, blockSize, rstPixelF64));
    const auto pixels = query<IPixelBlock3>(block), values = query<IPixelBlock3>(heights);
    if (!pixels || !values) return E_NOINTERFACE;
    std::vector<int32_t> firstBand(bandCount);
    firstBand[0] = 1;

    std::vector<WKSPointZ> points;
    points.reserve(size_t(blockSize) * blockSize);
    const double cellWidth = surface.cellWidth(), cellHeight = surface.cellHeight();
    for (int32_t top = 0; top < surface.height; top += blockSize)
        for (int32_t left = 0; left < surface.width; left += blockSize) {
            if (isCancelled(tracker)) return E_ABORT;
            RETURN_IF_FAILED(corner->PutCoords(left, top));
            RETURN_IF_FAILED(surface.raster->Read(corner.get(), block.get()));
            RETURN_IF_FAILED(Convert(pixels.get(), firstBand.data(), values.get(), 0));
            const PixelPlane plane = planeOf(values.get(), 0);
            points.clear();
            for (int32_t row = 0; row < std::min(surface.height - top, blockSize); ++row)
                for (int32_t column = 0; column < std::min(surface.width - left, blockSize); ++column)
                    if (const size_t cell = size_t(row) * blockSize + column; plane.isValid(cell))
                        points.push_back({surface.xmin + (left + column + 0.5) * cellWidth, surface.ymax - (top + row + 0.5) * cellHeight,
                                          plane.as<double>()[cell]});
            RETURN_IF_FAILED(
                cloud->Write(int32_t(points.size()), reinterpret_cast<const double*>(points.data()), nullptr, nullptr, nullptr));
        }
    return cloud->Close(VARIANT_TRUE);
}

HRESULT detectGround(const FileSystemPath& path, int32_t method, double distance, ITrackCancel* tracker) {
    ComPtr<IPointCloud> cloud;
    if (HxCreateInstance(CLSID_PointCloud, cloud) < 0) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(cloud->Open(BString(path), 0, nullptr));
    const auto detection = query<IGroundDetection>(cloud);
    return detection ? detection->DetectGround(nullptr, nullptr, 0.0, method, VARIANT_FALSE, distance, VARIANT_FALSE, tracker)
                     : E_NOINTERFACE;
}

HRESULT interpolateGround(const Surface& surface, const FileSystemPath& path, const wchar_t* output, ITrackCancel* tracker) {
    ComPtr<IPropertySet> options;
    ComPtr<IPointCloudToRaster> tool;
    ComPtr<IUnknown> result;
    if (HxCreateInstance(CLSID_PropertySet, options) < 0 || HxCreateInstance(CLSID_PointCloudToRaster, tool) < 0) return E_OUTOFMEMORY;
    options->SetProperty(L"path"_bstr, Variant(static_cast<const wchar_t*>(path)));
    return tool->Run(const_cast<BSTR>(output), nullptr, options.get(), surface.cellWidth(), surface.cellHeight(), 0, 0, 5.0,
                     surface.extent.get(), 0, VARIANT_TRUE, L"NATURAL_NEIGHBOR"_bstr, 23, tracker, &result);
}

}

HRESULT DTMUtil::DSMToDTM(IUnknown* input, const wchar_t* output, IPropertySet* parameters, ITrackCancel* tracker) {
    if (!input || !output) return E_INVALIDARG;
    Surface surface;
    RETURN_IF_FAILED(surface.open(input));
    ComPtr<IPnt> cell;
    double cellWidth = 0, cellHeight = 0;
    RETURN_IF_FAILED(query<IRasterProps>(surface.raster)->MeanCellSize(&cell));
    cell->QueryCoords(&cellWidth, &cellHeight);
    double cellSize = (cellWidth + cellHeight) / 2;
    ComPtr<ISpatialReference> reference;
    query<IRasterProps>(surface.raster)->get_SpatialReference(&reference);
    // Cells in degrees say little about heights. Those of more than 20 m show mountains, but no houses.
    if (const double metres = ConvertUnits(cellSize, norvDecimalDegrees, norvMeters);
        query<IGeographicCoordinateSystem>(reference) && metres > 20)
        cellSize = metres;

    RasterUtil::ScratchFileHelper points, index;  // both are deleted at the end of this call
    wchar_t folder[512] = L"";
    if (!GetUserTempDir(folder, 512)) return E_FAIL;
    points.path = FileSystemPath(folder);
    points.path.AppendFile(GetUniqueName() + L".las");
    index.path = points.path;
    index.path.SetExtension(L"lasx");
    RETURN_IF_FAILED(writePoints(surface, points.path, tracker));

    Variant method, number;
    if (parameters) parameters->GetProperty(L"GroundDetectionMethod"_bstr, method.Out());
    if (!method.IsEmpty()) RETURN_IF_FAILED(VariantChangeTypeEx(&number, &method, LOCALE_USER_DEFAULT, 0, VT_I4));
    RETURN_IF_FAILED(detectGround(points.path, number.lVal, std::max(3 * cellSize, 0.5), tracker));
    return interpolateGround(surface, points.path, output, tracker);
}

}
