#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// What is seen of one or more bands: pixels on a grid, in a spatial reference and of a type that can all be chosen (IRasterProps). A raster
// serves one thread at a time: others take rasters of their own over the same dataset.
struct IRaster : IUnknown {
    static constexpr GUID iid = "{AEEC7D31-1533-11D2-8D25-0000F8780535}"_guid;
    // Fills the block from topLeft on, and passes the pixel filter. Pixels that a NoData value or a mask tells as missing come out invalid.
    // These are the stored values: what they stand for is value * Scale + Offset, which IRasterKeyProperties::GetBandProperty tells.
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    // With all bands, of the raster's pixel type. E_PENDING without bands.
    virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) = 0;
    virtual HRESULT CreateCursor(IRasterCursor** cursor) = 0;                  // walks over the raster in blocks of 2048 × 512
    virtual HRESULT get_ResampleMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
};

// The raster's transform and datum transformations, its colours and attribute table, and single pixels. It does not extend IRaster.
struct IRaster2 : IUnknown {
    static constexpr GUID iid = "{0D668D08-92C1-4999-9A77-490790821969}"_guid;
    // From the native space of the bands (IGeoDataset2) to the map; PixelToMap leads there from cells of the raster. The live object, which
    // others share: change a clone.
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    // null keeps the one that it has
    virtual HRESULT put_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* set) = 0;
    virtual HRESULT get_GeoTransformations(IGeoTransformationOperationSet** set) = 0;
    // Table and colours are those of the first band, or null, until others are put on the raster. More than two bands have no table.
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT putref_AttributeTable(ITable* table) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT putref_Colormap(IRasterColormap* colormap) = 0;
    // the one dataset of all bands; null and S_OK when they differ
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    // null or a size of 0: the dataset's blocks, else full width by 128 rows; the given point then gets that size
    virtual HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) = 0;
    virtual HRESULT get_RasterXformer(IRasterXformer** xformer) = 0;
    // The cell that holds the place. On a border it is the one towards the upper left, where GDAL takes the next. Outside the raster its
    // indexes lie outside, too.
    virtual HRESULT MapToPixel(double x, double y, int32_t* column, int32_t* row) = 0;
    virtual HRESULT PixelToMap(int32_t column, int32_t row, double* x, double* y) = 0;   // the pixel's centre
    virtual HRESULT ToPixelColumn(double x, int32_t* column) = 0;              // truncated toward 0, unlike those of MapToPixel
    virtual HRESULT ToPixelRow(double y, int32_t* row) = 0;
    virtual HRESULT ToMapX(int32_t column, double* x) = 0;
    virtual HRESULT ToMapY(int32_t row, double* y) = 0;
    // Without the pixel filter. VT_EMPTY for a pixel that is invalid or lies outside.
    virtual HRESULT GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) = 0;
};

// Single values that are read again and again, and the statistics of all bands. What is altered here changes the bands, and with them the
// dataset.
struct IRaster3 : IUnknown {
    static constexpr GUID iid = "{B4012048-A03D-4DDC-8094-0F277B04F0B3}"_guid;
    // As GetPixelValue. window: an area in map units that is read at once and kept for later calls; may be null.
    virtual HRESULT Sample(int32_t band, int32_t column, int32_t row, IEnvelope* window, VARIANT* value) = 0;
    virtual HRESULT get_Statistics(IRasterStatisticsArray** statistics) = 0;   // one element a band
    virtual HRESULT get_Histograms(IRasterHistogramArray** histograms) = 0;
    virtual HRESULT AlterStatistics(IRasterStatisticsArray* statistics) = 0;
    virtual HRESULT AlterHistograms(IRasterHistogramArray* histograms) = 0;
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;              // of the first band only
};

// Grid, pixel type, NoData value and spatial reference. Answered by rasters, bands and other sources of raw pixels. Of a band only the
// NoData value can be put; all else is E_FAIL.
struct IRasterProps : IUnknown {
    static constexpr GUID iid = "{4B7B1BD0-A705-11D2-8E30-00A0249480F0}"_guid;
    virtual HRESULT get_Width(int32_t* columns) = 0;
    virtual HRESULT put_Width(int32_t columns) = 0;                            // the extent stays, so the cells change
    virtual HRESULT get_Height(int32_t* rows) = 0;
    virtual HRESULT put_Height(int32_t rows) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;                     // -1 until known
    virtual HRESULT put_PixelType(rstPixelType type) = 0;                      // later reads and saves convert
    virtual HRESULT get_MapModel(IUnknown** model) = 0;                        // E_FAIL
    virtual HRESULT put_MapModel(IUnknown* model) = 0;                         // E_FAIL
    // a number, an array with an element a band, or VT_EMPTY for none
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
    // Counts for what the raster reads, and for what is saved from it. To store a value in the dataset itself, put it on the bands.
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    // A new point, both sizes positive. RASTER_E_CELLSIZE without extent or size.
    virtual HRESULT MeanCellSize(IPnt** size) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // Reads then project. Where the old or the new one is unknown, the pixels only get the new label. Null: E_FAIL. E_INVALIDARG when the
    // raster lies beyond what the reference can show.
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    // In any spatial reference. Columns and rows stay, so the cells change; CLSID_ClipFunction cuts whole cells. Null or empty:
    // E_INVALIDARG.
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
};

// What the bands suggest as grid, whatever was put on the raster. Without bands: E_UNEXPECTED.
struct IRasterDefaultProps : IUnknown {
    static constexpr GUID iid = "{E3AFBEE0-2DAD-11D3-A3F6-0004AC1B1D86}"_guid;
    virtual HRESULT get_DefaultPixelWidth(double* width) = 0;                  // of the first band
    virtual HRESULT get_DefaultPixelHeight(double* height) = 0;                // of the first band
    virtual HRESULT get_DefaultUnionExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultIntersectExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultSpatialReference(ISpatialReference** reference) = 0;
    // Forgets the grid, transform and spatial reference that were put on the raster, and takes them from the bands, with square cells.
    virtual HRESULT ResetToDefault() = 0;
};

// A second grid, which tools put and ask for. No read goes by it.
struct IRasterAnalysisProps : IUnknown {
    static constexpr GUID iid = "{93B57143-349D-4671-B07A-1949989278ED}"_guid;
    virtual HRESULT put_PixelWidth(double width) = 0;                          // not above 0: E_INVALIDARG
    virtual HRESULT get_PixelWidth(double* width) = 0;
    virtual HRESULT put_PixelHeight(double height) = 0;
    virtual HRESULT get_PixelHeight(double* height) = 0;
    // the live object
    virtual HRESULT get_AnalysisExtent(IEnvelope** extent) = 0;
    virtual HRESULT putref_AnalysisExtent(IEnvelope* extent) = 0;              // keeps a copy, grown to whole cells
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;           // as IRaster2's
    virtual HRESULT MakePermanent() = 0;                                       // does nothing
};

// Switches for code that makes rasters of its own.
struct IRasterPrivate : IUnknown {
    static constexpr GUID iid = "{31C6C1D4-A295-11D3-ABB8-0008C73FCA1C}"_guid;
    // false: bands that are added leave the grid, the transform and the spatial reference as they are
    virtual HRESULT put_Update(VARIANT_BOOL update) = 0;
    virtual HRESULT get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) = 0;     // always true
    virtual HRESULT get_InnerRaster(IRaster** raster) = 0;                     // the raster itself
    // false: the dataset reads on any grid by itself
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT get_IgnoreXform(VARIANT_BOOL* ignore) = 0;
    // true: bands of several datasets use the raster's transform, not that of each dataset. S_FALSE if the bands' transforms differ.
    virtual HRESULT put_IgnoreXform(VARIANT_BOOL ignore) = 0;
    // Takes from the bands the properties that were not set. takeFirstBand: first sets the reference, size and extent of the first band's
    // native space. S_FALSE without bands.
    virtual HRESULT UpdateDefaultProperties(VARIANT_BOOL takeFirstBand, VARIANT_BOOL squareCells) = 0;
    // An array: each band's own, else one that its pixels hardly have, such as 256 for bytes.
    virtual HRESULT ComputeNoDataValue(VARIANT* value) = 0;
    // Gives a raster with a sensor model as many cells as its image has on the map. S_FALSE for all others.
    virtual HRESULT AdjustCellsize(IPnt** size) = 0;
    // Leads back from the map to the image, for scenes that are to be placed by tie points. The raster then takes any size, extent and
    // spatial reference. S_FALSE when it had no transform.
    virtual HRESULT RemoveGeodataXform() = 0;
    // Whose cells count when those of the bands differ: the largest, unless put.
    virtual HRESULT get_CellsizeType(norvCellsizeType* type) = 0;
    virtual HRESULT put_CellsizeType(norvCellsizeType type) = 0;
    // "ApproximationTolerance" (VT_R8) and "PixelResampler" (VT_UNKNOWN). S_FALSE before the first read through a transform.
    virtual HRESULT get_RasterXFormerProps(IPropertySet** properties) = 0;
};

// Rasters of the library's own kind. All but the last three methods are those of IRasterProps.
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
    virtual HRESULT GetRaster(int32_t band, IRaster** raster) = 0;             // one with this band alone
    virtual HRESULT CopyProperties(IRaster* other) = 0;                        // takes those of the other one, but not its bands
};

// Reading in the background. A raster asks its one dataset. No dataset here can do it: nothing is enabled, and all is up to date.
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
