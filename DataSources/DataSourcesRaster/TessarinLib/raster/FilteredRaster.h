// Georeferencing of a raster, and its pixel filter, which is applied when pixels are read.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base of BasicRaster, which adds the bands and everything that changes them.
class TESSARIN_API FilteredRaster
    : public Implements<IRaster, IRaster2, IRaster3, IGeoDataset2, IPixelOperation, IRasterResamplingControl, IElevation> {
public:
    FilteredRaster();
    virtual ~FilteredRaster();
    FilteredRaster(const FilteredRaster&) = delete;
    FilteredRaster& operator=(const FilteredRaster&) = delete;

    // IRaster
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override;
    HRESULT CreateCursor(IRasterCursor** cursor) override;
    HRESULT get_ResampleMethod(rstResamplingTypes* method) override;
    HRESULT put_ResampleMethod(rstResamplingTypes method) override;

    // IRaster2
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT put_GeodataXform(IGeodataXform* xform) override;
    HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* set) override;
    HRESULT get_GeoTransformations(IGeoTransformationOperationSet** set) override;
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT putref_AttributeTable(ITable* table) override;
    HRESULT get_Colormap(IRasterColormap** colormap) override;
    HRESULT putref_Colormap(IRasterColormap* colormap) override;
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;
    HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) override;
    HRESULT get_RasterXformer(IRasterXformer** xformer) override;
    HRESULT MapToPixel(double x, double y, int32_t* column, int32_t* row) override;
    HRESULT PixelToMap(int32_t column, int32_t row, double* x, double* y) override;
    HRESULT ToPixelColumn(double x, int32_t* column) override;
    HRESULT ToPixelRow(double y, int32_t* row) override;
    HRESULT ToMapX(int32_t column, double* x) override;
    HRESULT ToMapY(int32_t row, double* y) override;
    HRESULT GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) override;

    // IRaster3
    HRESULT Sample(int32_t band, int32_t column, int32_t row, IEnvelope* window, VARIANT* value) override;
    HRESULT get_Statistics(IRasterStatisticsArray** statistics) override;
    HRESULT get_Histograms(IRasterHistogramArray** histograms) override;
    HRESULT AlterStatistics(IRasterStatisticsArray* statistics) override;
    HRESULT AlterHistograms(IRasterHistogramArray* histograms) override;
    HRESULT AlterColormap(IRasterColormap* colormap) override;

    // IGeoDataset2
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** extent) override;

    // IPixelOperation, IRasterResamplingControl, IElevation
    HRESULT get_PixelFilter(IPixelFilter** filter) override;
    HRESULT putref_PixelFilter(IPixelFilter* filter) override;
    HRESULT get_ResamplingHint(norvRasterResamplingHint* hint) override;
    HRESULT put_ResamplingHint(norvRasterResamplingHint hint) override;
    HRESULT GetZ(IPoint* point, double* z) override;

    struct PixelChange { ~PixelChange(); };  // at the end of its scope, all rasters discard their cached pixel values

protected:
    // Called before pixels are read and before a property is returned or changed, so that a derived raster can update itself.
    virtual HRESULT EvaluateSelf();
    virtual HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) = 0;  // without the pixel filter
    virtual HRESULT MeanCellSize(double* width, double* height) = 0;
    virtual HRESULT Columns(int32_t* columns) = 0;
    virtual HRESULT Rows(int32_t* rows) = 0;
    // The NoData value by reference: a number, an array with one element per band, or VT_EMPTY. Not copied, as every read calls this.
    virtual const VARIANT& GetNoData() = 0;
    virtual HRESULT InitializeXformer();

    HRESULT Invalidate();  // to be called after changes of the grid, the pixel type or the NoData value
    void DropPixelCache();
    HRESULT UpdatePixelMapXform();
    // Uses the raster's datum transformations. If coordinates are the same in the envelope's reference and in `target`, only the reference
    // is replaced.
    HRESULT Project(IEnvelope* envelope, ISpatialReference* target);
    HRESULT GetFilter(int32_t index, IPixelFilter** filter);  // the pixel filter; if it is a collection, its filter at `index`

    ComPtr<ISpatialReference> spatialReference;
    ComPtr<IEnvelope> extent;
    ComPtr<IEnvelope> nativeExtent;  // cache: the extent in image space
    ComPtr<IGeodataXform> geodataXform;  // never changed in place: bands, datasets and clones share it
    ComPtr<IGeoTransformationOperationSet> geoTransformations;
    rstResamplingTypes resampleMethod = rstResampleNearest;
    ComPtr<IPixelFilter> pixelFilter;
    bool filterDirty = true;  // the filter must be bound and prepared again
    ComPtr<ITable> attributeTable;
    ComPtr<IRasterColormap> colormap;
    ComPtr<IRasterXformer> rasterXformer;
    bool xformerDirty = true;  // the transformer must be reset
    ComPtr<IPnt> scratchPnt;
    ComPtr<IPixelBlock> pixelCache;  // pixels around the last single value that was read
    double originX = 0, originY = 0;
    double cellWidth = -1, cellHeight = -1;  // 0 or less: origin and cell size must be recomputed
    int32_t cacheColumn = -1, cacheRow = -1;
    ComPtr<IRasterFormatRegistration> formatCatalogue;  // created on first use
    norvRasterResamplingHint resamplingHint = norvResamplingHintDefault;

private:
    HRESULT ReadFiltered(IPnt* topLeft, IPixelBlock* block);
    bool IsCached(int32_t column, int32_t row) const;
    HRESULT ReadCache(int32_t column, int32_t row, int32_t width, int32_t height);

    int32_t cachedColumns = 0, cachedRows = 0;  // size of pixelCache
    uint32_t cacheRevision = 0;
    ComPtr<IPixelBlock> filterBlock;  // last input of the filter, kept for the next block of that size
};
}
