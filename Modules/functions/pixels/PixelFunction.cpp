/*
 * Binds a function to one input raster, describes its output and reads input pixels for derived
 * classes. Bind opens the input, records its band count and pixel type, lets define change the
 * live description, and applies a requested output type last. readInput later relies on the
 * recorded bands and type to choose the block it reads into. The remaining functions are tools for
 * define and openInput: they set the extent, cell size, NoData value or choice of bands.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include <cmath>
#include "objects/property/ValueObject.h"
#include "pixelops/noData.h"
#include "raster/BasicRasterHelpers.h"
#include "util/RasterInputs.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

// The extra reference keeps the arguments alive until the end, even if binding releases the one
// that the caller relied on. A failure can occur after the base class or the helper has taken its
// input, so both are unbound again.
HRESULT PixelFunction::Bind(IUnknown* arguments) {
    const ComPtr<IUnknown> keptArguments = arguments;
    const HRESULT result = guarded([&] { return bind(arguments); });
    if (SUCCEEDED(result)) return S_OK;
    BasicFunction::Bind(nullptr);
    if (m_helper) m_helper->BindInput(nullptr);
    return result;
}

// The local copy is needed because Bind replaces the member it is called with. Without arguments
// there is nothing to refresh, which is no error.
HRESULT PixelFunction::Update() {
    const ComPtr<IUnknown> arguments = m_arguments;
    return arguments ? Bind(arguments.get()) : S_OK;
}

// Accepts either an argument set or the input itself. Anything that is not an argument set is
// stored as the Raster argument, so openInput and define see the same form in both cases.
HRESULT PixelFunction::bind(IUnknown* arguments) {
    RETURN_IF_FAILED(BasicFunction::Bind(arguments));
    ComPtr<IRasterFunctionArguments> preparedArguments;
    if (query<IRasterFunctionArguments>(arguments)) RETURN_IF_FAILED(PrepareArguments(arguments, &preparedArguments));
    const auto values = makeObject<RasterFunctionArguments>(query<IPropertySet>(preparedArguments).get());
    values->put_BasePath(BasePathOf(preparedArguments.get()));
    if (!preparedArguments && arguments) RETURN_IF_FAILED(values->PutValue(L"Raster"_bstr, Variant(arguments)));

    ComPtr<IRaster> input;
    ComPtr<IRasterInfo> info;
    RETURN_IF_FAILED(openInput(*values, input));
    if (!m_helper) return E_FAIL;
    RETURN_IF_FAILED(m_helper->BindInput(input.get()));
    RETURN_IF_FAILED(get_RasterInfo(&info));
    // Recorded before define runs, because define may change the description to that of the output
    // while readInput still needs the shape of the input.
    info->get_BandCount(&inputBands);
    info->get_PixelType(&inputType);
    RETURN_IF_FAILED(define(*values, info.get()));
    return putPixelType(info.get());
}

// Only the error differs by case: a function template gets its own message, other failures report
// the path, if there is one, with the original status.
HRESULT PixelFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    const HRESULT status = Open(values.asUnknown(), &input);
    if (SUCCEEDED(status)) return S_OK;
    if (values.object<IFunctionTemplate>(L"Raster"))
        return ChainBindError(RASTER_E_OPEN, L"A template cannot be used as input: bind the template itself.", nullptr, true);
    Variant path;
    values.get_Path(&path);
    return ChainParamBindError(L"Raster", values.asUnknown(), norvDatasetTypeRaster, status, path.Text());
}

HRESULT PixelFunction::define(RasterFunctionArguments&, IRasterInfo*) { return S_OK; }

// Runs after define, so a pixel type set on the function overrides the one that define chose.
// Colormap and statistics describe the old values and are dropped with them.
HRESULT PixelFunction::putPixelType(IRasterInfo* info) {
    rstPixelType type = rstPixelUnknown;
    info->get_PixelType(&type);
    if (m_pixelType == rstPixelUnknown || m_pixelType == type) return S_OK;
    if (!visitElementType(m_pixelType, [](auto) {})) return invalid(L"PixelType");
    RETURN_IF_FAILED(info->put_PixelType(m_pixelType));
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(info));
    return moveNoDataOutOfRange(info);
}

HRESULT PixelFunction::moveNoDataOutOfRange(IRasterInfo* info) {
    Variant noData;
    rstPixelType type = rstPixelUnknown;
    info->get_NoData(noData.Out());
    info->get_PixelType(&type);
    if (noData.IsEmpty()) return S_OK;
    // The new value must not fit the pixel type: 32767 + 1 = 32768 for signed 16-bit pixels. For
    // both 32-bit integer types it is 4294967296, held as a double because no 32-bit integer can
    // store it. Other types keep their value.
    if (type == rstPixelS16) noData = Variant(int32_t(INT16_MAX) + 1);
    else if (type == rstPixelU32 || type == rstPixelS32) noData = Variant(double(UINT32_MAX) + 1);
    else return S_OK;
    return info->put_NoData(noData);
}

HRESULT PixelFunction::putMapExtent(IRasterInfo* info, IEnvelope* extent) {
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> nativeExtent;
    ComPtr<IPnt> cellSize;
    WKSEnvelope box;
    double cellWidth = 0, cellHeight = 0;
    if (!extent) return invalid(L"Raster");  // it has no bands
    extent->get_SpatialReference(&reference);
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    info->get_CellSize(&cellSize);
    if (cellSize) cellSize->QueryCoords(&cellWidth, &cellHeight);
    RETURN_IF_FAILED(FitLongitudes(box, cellWidth, reference));  // pixels read on these cells must use the same range of longitudes
    // The reference goes back into the caller's extent before the clone is made, so that both
    // extents and the native reference agree.
    RETURN_IF_FAILED(extent->putref_SpatialReference(reference.get()));
    RETURN_IF_FAILED(CloneAs(extent, &nativeExtent));
    // With the identity transform, native and map coordinates are the same, which is why the
    // native extent is a plain copy of the extent.
    const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform);
    if (!identity) return E_FAIL;
    identity->putref_SpatialReference(reference.get());
    RETURN_IF_FAILED(info->put_Extent(extent));
    RETURN_IF_FAILED(info->put_NativeExtent(nativeExtent.get()));
    RETURN_IF_FAILED(info->put_NativeSpatialReference(reference.get()));
    return info->put_GeodataXform(identity.get());
}

HRESULT PixelFunction::putSquareCells(IRasterProps* raster, double cell) {
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    // With cells of 100, a length of 1010 gives floor(10.9) = 10 cells and 1030 gives floor(11.1)
    // = 11. The extent then becomes 1000 or 1100 long, moving its right and lower edges. Very
    // short lengths still get one cell.
    const auto cells = [cell](double length) { return std::max(std::floor(length / cell + 0.8), 1.0); };  // a fifth of a cell adds another
    const double columns = cells(box.xmax - box.xmin), rows = cells(box.ymax - box.ymin);
    // Written as negations so that NaN fails too. This must precede the casts to int32_t below,
    // which are undefined for values out of range.
    if (!(cell > 0) || !(columns < INT32_MAX) || !(rows < INT32_MAX)) return E_INVALIDARG;
    RETURN_IF_FAILED(extent->PutCoords(box.xmin, box.ymax - rows * cell, box.xmin + columns * cell, box.ymax));
    RETURN_IF_FAILED(raster->put_Width(int32_t(columns)));
    RETURN_IF_FAILED(raster->put_Height(int32_t(rows)));
    return raster->put_Extent(extent.get());
}

// Call this from define, after bind has recorded the input type: changing that type here is what
// makes readInput request magnitudes later.
HRESULT PixelFunction::makeNumeric(IRasterInfo* info) {
    inputType = ConvertComplexPixelType(inputType);
    if (!visitElementType(inputType, [](auto) {})) return invalid(L"Raster");
    RETURN_IF_FAILED(info->put_PixelType(inputType));
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(info));
    return moveNoDataOutOfRange(info);
}

// The result may be the caller's block or the kept one. The kept block is overwritten by the next
// read that needs it, so its pixels must be used before then.
HRESULT PixelFunction::readInput(IPnt* topLeft, IRaster* grid, IPixelBlock* block, IPixelBlock** pixels) {
    if (!m_arguments) return E_PENDING;
    const rasterobject::BlockShape blockShape = rasterobject::shapeOf(block);
    const rasterobject::BlockShape inputShape{inputBands, blockShape.width, blockShape.height, inputType};
    ComPtr<IPixelBlock> target = block;
    if (inputShape != blockShape) {
        RETURN_IF_FAILED(rasterobject::reuseBlock(inputShape, inputPixels));
        target = inputPixels;
    }
    RETURN_IF_FAILED(BasicFunction::Read(topLeft, grid, target.get()));
    return target.copyTo(pixels);
}

// Works on a clone: appends the chosen bands behind the existing ones, then removes the old ones.
// With four bands and indexes 3 and 1, the copies land at 4 and 5 and end up as bands 0 and 1.
HRESULT chooseBands(IRaster* raster, std::span<const double> indexes, ComPtr<IRaster>& result) {
    ComPtr<IGeodataXform> xform;
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0, count = 0;
    const auto rasterImpl = query<IRasterImpl>(raster);
    if (!rasterImpl) return E_NOINTERFACE;
    RETURN_IF_FAILED(CloneAs(raster, &result));
    const auto props = query<IRasterProps>(result);
    const auto raster2 = query<IRaster2>(result);
    const auto bands = query<IRasterBandCollection>(result);
    RETURN_IF_FAILED(props->get_Extent(&extent));
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    RETURN_IF_FAILED(raster2->get_GeodataXform(&xform));
    RETURN_IF_FAILED(raster2->put_GeodataXform(xform.get()));  // properties that were set are kept if the bands change
    RETURN_IF_FAILED(props->put_Extent(extent.get()));
    RETURN_IF_FAILED(props->put_Width(columns));
    RETURN_IF_FAILED(props->put_Height(rows));

    BaseArray<VARIANT> noDataValues;  // as set on the raster: appended bands bring their own
    RETURN_IF_FAILED(bands->get_Count(&count));
    for (const double index : indexes) {
        ComPtr<IRaster> bandRaster;
        ComPtr<IRasterBand> band;
        Variant noData;
        VARIANT value{};  // a number, if any
        // The count stays that of the original bands, so appended ones cannot be chosen. NaN fails
        // the check, and a fraction is cut off by the cast.
        if (!(index >= 0 && index < count)) return E_INVALIDARG;
        RETURN_IF_FAILED(bands->Item(int32_t(index), &band));
        RETURN_IF_FAILED(bands->AppendBand(band.get()));
        // Asks the source raster, whose bands do not change during the loop.
        RETURN_IF_FAILED(rasterImpl->GetRaster(int32_t(index), &bandRaster));
        RETURN_IF_FAILED(query<IRasterProps>(bandRaster)->get_NoDataValue(noData.Out()));
        RETURN_IF_FAILED(GetNoDataElement(noData, 0, value));
        noDataValues.Append(value);
    }
    // Removing from the last original band down to 0 keeps the remaining indexes valid.
    for (; count > 0; --count) RETURN_IF_FAILED(bands->Remove(count - 1));
    Variant noData;
    VARTYPE type = VT_EMPTY;
    rstPixelType pixelType = rstPixelUnknown;
    RETURN_IF_FAILED(props->get_PixelType(&pixelType));
    RETURN_IF_FAILED(MakeNoData(noDataValues, type, *noData.Out(), pixelType));
    return props->put_NoDataValue(noData);
}

}
