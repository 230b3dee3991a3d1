#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A view of one or more bands: pixels on a grid, in a spatial reference and of a type that can all be set (IRasterProps). Not thread-safe:
// each thread needs its own raster over the dataset.
struct IRaster : IUnknown {
    static constexpr GUID iid = "{AEEC7D31-1533-11D2-8D25-0000F8780535}"_guid;
    // Fills the block from topLeft on, and applies the pixel filter. Missing pixels, by NoData value or mask, are returned as invalid.
    // Values are not scaled: the physical value is value * Scale + Offset (IRasterKeyProperties::GetBandProperty returns both).
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    // The block has a plane for each band, and the raster's pixel type. E_PENDING without bands.
    virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) = 0;
    virtual HRESULT CreateCursor(IRasterCursor** cursor) = 0;                  // iterates over the raster in blocks of 2048 × 512
    virtual HRESULT get_ResampleMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
};

// The raster's transform and datum transformations, its colours and attribute table, and single pixels. It does not extend IRaster.
struct IRaster2 : IUnknown {
    static constexpr GUID iid = "{0D668D08-92C1-4999-9A77-490790821969}"_guid;
    // The transform from the native space of the bands (IGeoDataset2) to map coordinates; use PixelToMap for cells of the raster. The live
    // object, which is shared: change a clone.
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    // null keeps the present transform
    virtual HRESULT put_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* set) = 0;
    virtual HRESULT get_GeoTransformations(IGeoTransformationOperationSet** set) = 0;
    // Unless set on the raster, table and colormap are those of the first band, or null; with more than two bands, the table is null.
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT putref_AttributeTable(ITable* table) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT putref_Colormap(IRasterColormap* colormap) = 0;
    // null and S_OK if the bands belong to several datasets
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    // blockSize null or 0: the dataset's block size, or full width by 128 rows if it has none; a given point is then set to that size
    virtual HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) = 0;
    virtual HRESULT get_RasterXformer(IRasterXformer** xformer) = 0;
    // The cell that contains the position. On a border between cells, this is the left or upper one; GDAL uses the right or lower one.
    // Positions outside the raster give indexes outside it.
    virtual HRESULT MapToPixel(double x, double y, int32_t* column, int32_t* row) = 0;
    virtual HRESULT PixelToMap(int32_t column, int32_t row, double* x, double* y) = 0;   // the pixel's centre
    virtual HRESULT ToPixelColumn(double x, int32_t* column) = 0;              // rounded toward 0, unlike the result of MapToPixel
    virtual HRESULT ToPixelRow(double y, int32_t* row) = 0;
    virtual HRESULT ToMapX(int32_t column, double* x) = 0;
    virtual HRESULT ToMapY(int32_t row, double* y) = 0;
    // Without the pixel filter. VT_EMPTY for a pixel that is invalid or lies outside.
    virtual HRESULT GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) = 0;
};

// Repeated reads of single values, and the statistics of all bands. The Alter methods change the bands, and with them the dataset.
struct IRaster3 : IUnknown {
    static constexpr GUID iid = "{B4012048-A03D-4DDC-8094-0F277B04F0B3}"_guid;
    // Like GetPixelValue. window: an area in map units that is read at once and cached for later calls; may be null.
    virtual HRESULT Sample(int32_t band, int32_t column, int32_t row, IEnvelope* window, VARIANT* value) = 0;
    virtual HRESULT get_Statistics(IRasterStatisticsArray** statistics) = 0;   // one element per band
    virtual HRESULT get_Histograms(IRasterHistogramArray** histograms) = 0;
    virtual HRESULT AlterStatistics(IRasterStatisticsArray* statistics) = 0;
    virtual HRESULT AlterHistograms(IRasterHistogramArray* histograms) = 0;
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;              // of the first band only
};

// Grid, pixel type, NoData value and spatial reference. Implemented by rasters, bands and other sources of raw pixels. For a band, only the
// NoData value can be set; all other setters return E_FAIL.
struct IRasterProps : IUnknown {
    static constexpr GUID iid = "{4B7B1BD0-A705-11D2-8E30-00A0249480F0}"_guid;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT put_Width(int32_t columns) = 0;                            // keeps the extent, so the cell size changes
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT put_Height(int32_t rows) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;                     // -1 until known
    virtual HRESULT put_PixelType(rstPixelType type) = 0;                      // later reads and saves convert the pixels
    virtual HRESULT get_MapModel(IUnknown** model) = 0;                        // E_FAIL
    virtual HRESULT put_MapModel(IUnknown* model) = 0;                         // E_FAIL
    // a number, an array with one element per band, or VT_EMPTY for none
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
    // Applies to what the raster reads, and to what is saved from it. To store a value in the dataset itself, set it on the bands.
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    // A new point, both sizes positive. RASTER_E_CELLSIZE if the raster has no extent, columns or rows.
    virtual HRESULT MeanCellSize(IPnt** size) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // Later reads project the pixels. If the old or the new reference is unknown, the coordinates are unchanged and only the reference is
    // replaced. E_FAIL for null; E_INVALIDARG if the raster is outside the area that the reference can represent.
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    // extent: in any spatial reference. Keeps columns and rows, so the cell size changes; CLSID_ClipFunction clips to whole cells instead.
    // E_INVALIDARG if the extent is null or empty.
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
};

// The default grid that results from the bands, whatever was set on the raster. Without bands: E_UNEXPECTED.
struct IRasterDefaultProps : IUnknown {
    static constexpr GUID iid = "{E3AFBEE0-2DAD-11D3-A3F6-0004AC1B1D86}"_guid;
    virtual HRESULT get_DefaultPixelWidth(double* width) = 0;                  // of the first band
    virtual HRESULT get_DefaultPixelHeight(double* height) = 0;                // of the first band
    virtual HRESULT get_DefaultUnionExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultIntersectExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultSpatialReference(ISpatialReference** reference) = 0;
    // Discards the grid, transform and spatial reference that were set on the raster, and takes those of the bands, with square cells.
    virtual HRESULT ResetToDefault() = 0;
};

// A second grid that tools may set and query. Reading pixels ignores it.
struct IRasterAnalysisProps : IUnknown {
    static constexpr GUID iid = "{93B57143-349D-4671-B07A-1949989278ED}"_guid;
    virtual HRESULT put_PixelWidth(double width) = 0;                          // E_INVALIDARG unless above 0
    virtual HRESULT get_PixelWidth(double* width) = 0;
    virtual HRESULT put_PixelHeight(double height) = 0;
    virtual HRESULT get_PixelHeight(double* height) = 0;
    // the live object
    virtual HRESULT get_AnalysisExtent(IEnvelope** extent) = 0;
    virtual HRESULT putref_AnalysisExtent(IEnvelope* extent) = 0;              // keeps a copy, extended to whole cells
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;           // as in IRaster2
    virtual HRESULT MakePermanent() = 0;                                       // does nothing
};

// Settings for code that creates rasters.
struct IRasterPrivate : IUnknown {
    static constexpr GUID iid = "{31C6C1D4-A295-11D3-ABB8-0008C73FCA1C}"_guid;
    // false: adding bands does not change the grid, the transform and the spatial reference
    virtual HRESULT put_Update(VARIANT_BOOL update) = 0;
    virtual HRESULT get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) = 0;     // always true
    virtual HRESULT get_InnerRaster(IRaster** raster) = 0;                     // the raster itself
    // Set it to false if the dataset reads on any grid by itself.
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT get_IgnoreXform(VARIANT_BOOL* ignore) = 0;
    // true: bands of several datasets use the raster's transform, not that of each dataset. S_FALSE if the bands' transforms differ.
    virtual HRESULT put_IgnoreXform(VARIANT_BOOL ignore) = 0;
    // Takes from the bands the properties that were not set. takeFirstBand: first sets spatial reference, size and extent of the raster to
    // those of the first band in native space. S_FALSE without bands.
    virtual HRESULT UpdateDefaultProperties(VARIANT_BOOL takeFirstBand, VARIANT_BOOL squareCells) = 0;
    // An array: the NoData value of each band, or one that its pixels are unlikely to have, such as 256 for bytes.
    virtual HRESULT ComputeNoDataValue(VARIANT* value) = 0;
    // Sets columns and rows of a raster with a sensor model to match the resolution of its image in map coordinates. size: receives that
    // resolution; null and S_FALSE for all other rasters, and if it cannot be computed.
    virtual HRESULT AdjustCellsize(IPnt** size) = 0;
    // Changes the raster from map coordinates back to image space, for scenes that are to be georeferenced by tie points. The raster then
    // accepts any size, extent and spatial reference. S_FALSE if it had no transform.
    virtual HRESULT RemoveGeodataXform() = 0;
    // Which cell size is used if those of the bands differ: the largest, unless set.
    virtual HRESULT get_CellsizeType(norvCellsizeType* type) = 0;
    virtual HRESULT put_CellsizeType(norvCellsizeType type) = 0;
    // "ApproximationTolerance" (VT_R8) and "PixelResampler" (VT_UNKNOWN). S_FALSE before the first read through a transform.
    virtual HRESULT get_RasterXFormerProps(IPropertySet** properties) = 0;
};

// Implemented by this library's own rasters. All methods except the last three are those of IRasterProps.
struct IRasterImpl : IUnknown {
    static constexpr GUID iid = "{662EA9C5-AF91-47A0-8DCA-3CB1DABCF9A6}"_guid;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT put_Width(int32_t columns) = 0;
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT put_Height(int32_t rows) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    virtual HRESULT MeanCellSize(IPnt** size) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT GetRaster(int32_t band, IRaster** raster) = 0;             // a new raster with this band alone
    virtual HRESULT CopyProperties(IRaster* other) = 0;                        // copies the properties of `other`, but not its bands
};

// Asynchronous reading. A raster forwards the calls to its dataset, if it has only one. The datasets of this library do not support it:
// Enabled is then false, Updated and Completed are true.
struct IRasterAsynchronousIO : IUnknown {
    static constexpr GUID iid = "{BCDBA8A0-B319-480F-A548-0F275444BBDF}"_guid;
    virtual HRESULT Start() = 0;
    virtual HRESULT Finish() = 0;
    virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_Updated(VARIANT_BOOL* updated) = 0;
    virtual HRESULT get_Completed(VARIANT_BOOL* completed) = 0;
};

}
