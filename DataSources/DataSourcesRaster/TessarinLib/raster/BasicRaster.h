// The raster object: bands of one or more datasets on the raster's own grid, read, edited and saved block by block.
#pragma once
#include <vector>
#include "raster/FilteredRaster.h"
#include "raster/RasterBandCollection.h"

inline namespace tessarin {

// Base of all rasters. A derived class adds IUnknown (through ComObject) and GetClassID, and may override the virtual methods.
// An object may be used by one thread at a time, but several objects may share the same bands.
class TESSARIN_API BasicRaster
    : public Implements<FilteredRaster, RasterBandCollection, IRasterProps, IRasterEdit, IRasterDefaultProps, IRasterAnalysisProps,
                        IRawBlocks, IRasterPrivate, IRasterImpl, IRasterAsynchronousIO, IClone, IPersist, IRasterKeyProperties,
                        IMultidimensionalRaster2, ITransactionalRasterEdit> {
public:
    BasicRaster();
    ~BasicRaster() override;

    // IRaster, IRaster2, IRaster3
    using FilteredRaster::Read;
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override;
    HRESULT CreateCursor(IRasterCursor** cursor) override;
    HRESULT put_GeodataXform(IGeodataXform* xform) override;
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT putref_AttributeTable(ITable* table) override;
    HRESULT get_Colormap(IRasterColormap** colormap) override;
    HRESULT putref_Colormap(IRasterColormap* colormap) override;
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;  // also belongs to IRasterAnalysisProps
    HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) override;
    HRESULT get_Statistics(IRasterStatisticsArray** statistics) override;
    HRESULT get_Histograms(IRasterHistogramArray** histograms) override;
    HRESULT AlterStatistics(IRasterStatisticsArray* statistics) override;
    HRESULT AlterHistograms(IRasterHistogramArray* histograms) override;
    HRESULT AlterColormap(IRasterColormap* colormap) override;

    // IRasterBandCollection
    HRESULT Add(IRasterBand* band, int32_t index) override;
    HRESULT Clear() override;
    HRESULT Remove(int32_t index) override;
    HRESULT AppendBands(IRasterBandCollection* other) override;
    using RasterBandCollection::get_BandIndex;

    // ISaveAs2, ISaveAsImpl
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) override;
    HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                IRasterDataset** dataset) override;
    HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition, IPropertySet* options,
                                  IRasterDataset** dataset) override;

    // IRasterProps; several of these methods also belong to IRasterImpl and IGeoDataset
    HRESULT get_Width(int32_t* columns) override;
    HRESULT put_Width(int32_t columns) override;
    HRESULT get_Height(int32_t* rows) override;
    HRESULT put_Height(int32_t rows) override;
    HRESULT get_PixelType(rstPixelType* type) override;
    HRESULT put_PixelType(rstPixelType type) override;
    HRESULT get_MapModel(IUnknown** model) override;
    HRESULT put_MapModel(IUnknown* model) override;
    HRESULT get_NoDataValue(VARIANT* value) override;
    HRESULT put_NoDataValue(VARIANT value) override;
    HRESULT MeanCellSize(IPnt** size) override;
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override;
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT put_SpatialReference(ISpatialReference* reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;
    HRESULT put_Extent(IEnvelope* extent) override;

    // IRasterImpl
    HRESULT get_BandCount(int32_t* count) override;
    HRESULT GetRaster(int32_t band, IRaster** raster) override;
    HRESULT CopyProperties(IRaster* other) override;

    // IRasterEdit
    HRESULT CanEdit(VARIANT_BOOL* can) override;
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Erase(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Refresh() override;

    // IRasterDefaultProps
    HRESULT get_DefaultPixelWidth(double* width) override;
    HRESULT get_DefaultPixelHeight(double* height) override;
    HRESULT get_DefaultUnionExtent(IEnvelope** extent) override;
    HRESULT get_DefaultIntersectExtent(IEnvelope** extent) override;
    HRESULT get_DefaultSpatialReference(ISpatialReference** reference) override;
    HRESULT ResetToDefault() override;

    // IRasterAnalysisProps
    HRESULT put_PixelWidth(double width) override;
    HRESULT get_PixelWidth(double* width) override;
    HRESULT put_PixelHeight(double height) override;
    HRESULT get_PixelHeight(double* height) override;
    HRESULT get_AnalysisExtent(IEnvelope** extent) override;
    HRESULT putref_AnalysisExtent(IEnvelope* extent) override;
    HRESULT MakePermanent() override;

    // IRawBlocks
    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT Flush() override;

    // IRasterPrivate
    HRESULT put_Update(VARIANT_BOOL update) override;
    HRESULT get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) override;
    HRESULT get_InnerRaster(IRaster** raster) override;
    HRESULT put_Resampling(VARIANT_BOOL resampling) override;
    HRESULT get_Resampling(VARIANT_BOOL* resampling) override;
    HRESULT get_IgnoreXform(VARIANT_BOOL* ignore) override;
    HRESULT put_IgnoreXform(VARIANT_BOOL ignore) override;
    HRESULT UpdateDefaultProperties(VARIANT_BOOL takeFirstBand, VARIANT_BOOL squareCells) override;
    HRESULT ComputeNoDataValue(VARIANT* value) override;
    HRESULT AdjustCellsize(IPnt** size) override;
    HRESULT RemoveGeodataXform() override;
    HRESULT get_CellsizeType(norvCellsizeType* type) override;
    HRESULT put_CellsizeType(norvCellsizeType type) override;
    HRESULT get_RasterXFormerProps(IPropertySet** properties) override;

    // IRasterAsynchronousIO
    HRESULT Start() override;
    HRESULT Finish() override;
    HRESULT get_Enabled(VARIANT_BOOL* enabled) override;
    HRESULT put_Enabled(VARIANT_BOOL enabled) override;
    HRESULT get_Updated(VARIANT_BOOL* updated) override;
    HRESULT get_Completed(VARIANT_BOOL* completed) override;

    // IClone
    HRESULT Clone(IClone** copy) override;
    HRESULT Assign(IClone* source) override;
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;

    // IRasterKeyProperties
    HRESULT GetProperty(BSTR name, VARIANT* value) override;
    HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT RemoveProperty(BSTR name) override;
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

    // IMultidimensionalRaster2
    HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) override;
    HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) override;
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override;
    HRESULT get_Rasters(IEnumRaster** rasters) override;
    HRESULT CreateRasters(IArray** rasters) override;
    HRESULT get_RasterCount(int32_t* count) override;
    HRESULT get_Layout(int32_t* layout) override;
    HRESULT CreatePixelBlock(int32_t width, int32_t height, int32_t values, IPixelBlock** block) override;
    HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) override;
    HRESULT put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) override;
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override;
    HRESULT get_Variables(IStringArray** names) override;
    HRESULT get_Slice(int32_t index, IMultidimensionalDefinition** slice) override;

    // ITransactionalRasterEdit
    HRESULT Enable(int32_t undoLevels) override;
    HRESULT Disable() override;
    HRESULT Begin() override;
    HRESULT End() override;
    HRESULT SetPixelValue(int32_t column, int32_t row, VARIANT value) override;
    HRESULT CopyFrom(IRaster* source) override;
    HRESULT get_IsEnabled(VARIANT_BOOL* enabled) override;
    HRESULT get_UndoLevels(int32_t* levels) override;
    HRESULT Undo(int32_t steps, int32_t* done) override;
    HRESULT Redo(int32_t steps, int32_t* done) override;
    HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) override;
    HRESULT GetDirtyExtent(IEnvelope** extent) override;
    HRESULT Commit() override;
    HRESULT Discard() override;

    // How a block with this upper left corner is read. S_OK: through the raster transformer; S_FALSE: directly by the dataset.
    HRESULT UseXF(IPnt* topLeft);
    static bool IsEmptyExtent(IEnvelope* extent);  // null is treated as empty

protected:
    // Called by FilteredRaster
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT MeanCellSize(double* width, double* height) override;
    HRESULT Columns(int32_t* columns) override;
    HRESULT Rows(int32_t* rows) override;
    const VARIANT& GetNoData() override;  // get_NoDataValue returns a copy; rasters that compute their own value can override this
    HRESULT InitializeXformer() override;

    // For derived rasters to override
    virtual HRESULT get_BandIndex(IRasterBand* band, int32_t* index);
    virtual HRESULT CreateRaster(int32_t band, IRaster** raster);  // a raster over that one band, with this raster's settings
    virtual HRESULT Error(HRESULT hr, const wchar_t* message);  // returns hr
    virtual HRESULT Update();  // called after bands were added or removed
    virtual HRESULT UpdateAnalysisProps();
    virtual HRESULT GetSpatialReference(ISpatialReference** reference);
    virtual HRESULT GetExtent(IEnvelope** extent);  // a copy
    virtual HRESULT GetAnalysisExtent(IEnvelope** extent);  // the live object
    virtual HRESULT GetPixelSize(double* width, double* height);  // cell size for analysis; either pointer may be null
    virtual HRESULT GetDefaultSpatialReference(ISpatialReference** reference);
    virtual HRESULT GetDefaultPixelSize(double* width, double* height);  // either pointer may be null
    virtual HRESULT GetDefaultUnionExtent(IEnvelope** extent);
    virtual HRESULT GetDefaultIntersectExtent(IEnvelope** extent);

    HRESULT Error(HRESULT hr);  // with the library's message for the code

    // Reading
    HRESULT FindRasterDatasets();  // returns the number of datasets that the bands belong to, or a failure
    HRESULT EmptyDatasets();
    bool HasForeignXform() const;
    HRESULT CommitDataset(int32_t index);
    HRESULT Read(IPnt* topLeft, int32_t dataset, IPixelBlock* block);  // reads the planes of the bands that belong to one dataset
    HRESULT Transpose(IPnt* topLeft, IPixelBlock* block);  // fills packed pixels slice by slice
    HRESULT ReadExternal(IPnt* topLeft, IPixelBlock* block);
    HRESULT ReadEdit(IPnt* topLeft, IPixelBlock* block);  // with the bands' pending edits; S_FALSE: the block must be read from the dataset
    HRESULT WriteExternal(IPnt* topLeft, IPixelBlock* block);

    // column, row: position of the raster's upper left corner in pixels of a band. scaleX, scaleY: band pixels per raster cell.
    struct BandGrid { double column = 0, row = 0, scaleX = 1, scaleY = 1; };
    HRESULT FindOnBand(int32_t band, BandGrid& grid);  // S_FALSE: cannot be determined
    // corners: receives the position of the raster's upper left corner for a window of cells that must match the band's pixels one to one,
    // or two positions if the window crosses the longitude at which the band begins. E_INVALIDARG if the pixels are resampled.
    HRESULT FindCornersOnBand(int32_t band, int32_t column, int32_t row, int32_t columns, int32_t rows, std::vector<WKSPoint>& corners);
    HRESULT CreatePixelBlock(int32_t width, int32_t height, rstPixelType type, IPixelBlock** block);  // a plane for each band
    HRESULT PreparePixelBlock(IPixelBlock* block, IPixelBlock** onePlane);  // the block; a new one-plane block if it has several planes
    // Converts the pixels; E_INVALIDARG if the sizes differ.
    HRESULT CopyPixelBlock(IPixelBlock* from, int32_t fromPlane, IPixelBlock* to, int32_t toPlane);

    // Bands
    HRESULT AddBasic(IRasterBand* band, int32_t index);  // does not call Update
    HRESULT InitializeVATandColormap();
    ComPtr<ITable> FindTable();
    HRESULT CopyVATandColormapandXform(IRaster* target);
    HRESULT CopyFirstBandExtent(IEnvelope** extent);
    using RasterBandCollection::ComputeNoDataValue;

    // Grid. Unlike the public setters, these Put methods do not prevent the value from being recomputed.
    HRESULT PutSpatialReference(ISpatialReference* reference);
    HRESULT PutExtent(IEnvelope* extent);
    HRESULT IsProjection(IGeodataXform* xform);  // S_OK if the datasets can apply the transform themselves
    HRESULT PutPixelWidth(double width);
    HRESULT PutPixelHeight(double height);
    HRESULT PutAnalysisExtent(IEnvelope* extent);
    HRESULT AdjustAnalysisExtent();  // rounds the analysis extent to whole cells; S_FALSE if it or the cell size is not set yet
    HRESULT AdjustExtent();  // makes the cells square

    // Saving
    HRESULT Contains(IWorkspace* workspace);  // S_OK if the workspace contains, or may contain, data of the raster
    HRESULT Contains(IWorkspace* workspace, IFunctionRasterDataset* dataset);
    HRESULT CopyMultidimensionalInfo(int32_t layout, IRasterDataset* target);

    ComPtr<IEnvelope> analysisExtent;
    double analysisCellWidth = 0, analysisCellHeight = 0;
    // True if the caller set the property.
    bool xformSet = false, extentSet = false, sizeSet = false, analysisCellSizeSet = false, analysisExtentSet = false;
    bool colormapSet = false, tableSet = false;
    bool xformerBindPending = true;  // the transformer must be bound to this raster again
    VARIANT_BOOL update = VARIANT_TRUE;  // adding and removing bands recomputes the defaults
    VARIANT_BOOL useAnalysisProps = VARIANT_FALSE;  // for derived rasters; not set in this library
    VARIANT_BOOL resampling = VARIANT_TRUE;  // reads that are not aligned with the dataset's grid use the transformer
    VARIANT_BOOL xformFinerCells = VARIANT_FALSE;  // if `resampling` is off, cells smaller than the native ones still use the transformer
    VARIANT_BOOL ignoreXform = VARIANT_FALSE;
    VARIANT_BOOL ignoreMultidimensionalRules = VARIANT_FALSE;
    double nativeXMin = 0, nativeYMin = 0, nativeXMax = 0, nativeYMax = 0;  // extent of the first band in native space
    double nativeCellWidth = 0, nativeCellHeight = 0;
    BaseArray<IRasterDataset*> datasets;  // distinct ones in band order; the bands keep them alive
    BaseArray<ComPtr<IRaster>> subRasters;  // one per dataset, if the bands belong to several
    Variant noData;  // VT_NULL: must be computed from the values of the bands
    int32_t firstPyramidLevel = 1, maximumPyramidLevel = 30;
    ComPtr<IRasterLODInfos> lodInfos;
    ComPtr<IRaster> externalIO;  // reads and writes blocks if the dataset cannot
    ComPtr<IRasterAsynchronousIO> datasetAsyncIO;  // null if the bands belong to several datasets
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    ComPtr<IMultidimensionalDefinition> multidimensionalDefinition;
    bool areSlicesJoined = false;  // multidimensionalDefinition was taken from added bands; Clear resets it
    ComPtr<IArray> slices;
    norvCellsizeType cellsizeType = norvCellsizeLargest;
    int32_t undoLevels = 0;  // 0: edits are not kept in transactions
    int32_t editBandCount = 0;  // bands with an open transaction

private:
    struct SavedProperties;
    struct SaveTarget;
    HRESULT SaveInGeodatabase(SaveTarget& target, BSTR name, IRasterDataset** result);
    HRESULT SaveAsFile(SaveTarget& target, BSTR name, BSTR format, IRasterDataset** result);
    HRESULT SaveByWriter(const SaveTarget& target, IRasterFormatFactory* factory, IRasterDataset** result);
    HRESULT SaveDirectly(SaveTarget& target, bool withMask, IRasterDataset** result);
    HRESULT SaveCloudOptimized(SaveTarget& target, IRasterDataset** result);
    HRESULT CreateTarget(const SaveTarget& target, const String& name, const wchar_t* format, bool permanent,
                         ComPtr<IRasterDataset>& dataset);
    HRESULT Generate(IGenerateRasterHelper* helper, IRasterDataset* dataset);
    HRESULT Complete(const SaveTarget& target, IGenerateRasterHelper* helper, IRasterDataset* dataset);
    void FitToGrid();

    struct SubRasterState;  // properties that were last passed to a sub-raster
    HRESULT ReadDataset(IPnt* topLeft, int32_t layout, IPixelBlock* block, IPixelBlock3* pixels);
    HRESULT MakeSubRaster(int32_t dataset);
    HRESULT UpdateSubRaster(int32_t dataset);
    HRESULT MakeExternalIO();
    HRESULT JoinSlices(IRasterBandCollection* other);
    void BandsChanged(int32_t index);
    void DropVATandColormap();
    void DropXform();  // does nothing if the caller set the transform
    HRESULT TakeXformFromBands();
    void UpdateNativeGrid();
    void UniteBandExtents(ISpatialReference* reference);
    void ChooseSize(ISpatialReference* reference);
    HRESULT FindBandProperties(int32_t band, ComPtr<IRasterKeyProperties>& properties, int32_t* index);
    HRESULT CombineBandExtents(HRESULT (IEnvelope::*combine)(IEnvelope*), IEnvelope** result);
    bool datasetWritesAll = false;  // there is one dataset, which writes every pixel and mask bit of a block
    std::vector<std::vector<int32_t>> bandsOfDataset;  // one list of band indexes per dataset
    std::vector<SubRasterState> subRasterStates;
    ComPtr<class BlockPlanes> ownPlanes;  // gives a sub-raster access to its planes of the caller's block
    ComPtr<IPixelBlock> transferBlock;  // for copying pixels from a sub-raster to the caller's block
    uint32_t noDataRevision = 0;  // counts changes of the NoData value
};
}
