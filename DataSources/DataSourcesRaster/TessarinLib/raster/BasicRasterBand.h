#pragma once
#include "frame/api.h"
#include "platform.h"
#include "raster/ObjectLock.h"

inline namespace tessarin {

// Base of the bands of raster datasets. A derived class fills the members when it opens its band, and implements IUnknown (AddRef
// and Release call InternalAddRef and InternalRelease), the four Basic methods that transfer pixels, and the pure virtual methods.
class TESSARIN_API BasicRasterBand
    : public Implements<IDataset, IRasterBand, IRasterProps, IRasterDataset, IRawPixels, IRawBlocks, IGeoDataset2, INativeTypeInfo,
                        IRasterMaskPrivate, IRasterPyramid, IRasterBandImpl, IRasterBandColormap, IRasterTransaction2,
                        IMultidimensionalDataset3, IMultidimensionalRasterDataset, IMultidimensionalRasterBandEdit> {
public:
    BasicRasterBand();
    virtual ~BasicRasterBand();

    // The first reference belongs to the dataset; each further one also adds a reference to the dataset.
    virtual uint32_t InternalAddRef();
    virtual uint32_t InternalRelease();

    virtual HRESULT AlterStatistics(IRasterStatistics* newStatistics);
    virtual HRESULT AlterHistogram(IRasterHistogram* newHistogram);

    // Pixels have the band's own type and native resolution. Storage blocks are addressed by block column, block row and level.
    virtual HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block);
    virtual HRESULT WriteBasic(IPnt* topLeft, IPixelBlock* block);
    virtual HRESULT ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block);
    virtual HRESULT WriteBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block);

    // Each loads its member once. An override locks `lock`, fills the member if it is still empty, then calls the base class.
    virtual HRESULT InitializeStats();
    virtual HRESULT InitializeHistogram();
    virtual HRESULT InitializeColormap();

    bool IsEmpty() const { return width < 2 && height < 2; }

    // IDataset
    HRESULT get_Name(BSTR* text) override;
    HRESULT get_BrowseName(BSTR* text) override;
    HRESULT put_BrowseName(BSTR text) override;
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Subsets(IEnumDataset** subsets) override;
    HRESULT get_Workspace(IWorkspace** workspace) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;

    // IRasterBand
    HRESULT HasStatistics(VARIANT_BOOL* has) override;
    HRESULT HasColormap(VARIANT_BOOL* has) override;
    HRESULT get_Statistics(IRasterStatistics** result) override;
    HRESULT get_Histogram(IRasterHistogram** result) override;
    HRESULT get_Colormap(IRasterColormap** result) override;
    HRESULT get_ContrastTable(IUnknown** table) override;
    HRESULT put_ContrastTable(IUnknown* table) override;
    HRESULT get_DescriptorTable(IUnknown** table) override;
    HRESULT get_ClassNames(IStringArray** names) override;
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;
    HRESULT get_RepresentationType(rstRepresentationType* type) override;
    HRESULT put_RepresentationType(rstRepresentationType type) override;
    HRESULT get_Bandname(BSTR* text) override;
    HRESULT put_DirectlyOpened(VARIANT_BOOL direct) override;
    HRESULT get_DirectlyOpened(VARIANT_BOOL* direct) override;

    // IRasterProps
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
    HRESULT get_Extent(IEnvelope** result) override;
    HRESULT put_Extent(IEnvelope* newExtent) override;

    // IRasterDataset
    HRESULT CreateDefaultRaster(IRaster** raster) override;

    // IRawPixels, IRawBlocks
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override;
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT AcquireCache(IUnknown** cache) override;
    HRESULT ReturnCache(IUnknown* cache, int32_t* count) override;
    HRESULT get_NumCacheRefs(int32_t* count) override;
    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT Flush() override;

    // IGeoDataset2, INativeTypeInfo
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** result) override;
    HRESULT get_NativeType(INativeType** type) override;

    // IRasterMaskPrivate, IRasterPyramid
    HRESULT putref_Mask(IPolygon* newMask) override;
    HRESULT get_Mask(IPolygon** result) override;
    HRESULT putref_Domain(IPolygon* newDomain) override;
    HRESULT get_Domain(IPolygon** result) override;
    HRESULT get_Present(VARIANT_BOOL* present) override;
    HRESULT put_MinimumSize(IPnt* size) override;
    HRESULT get_MinimumSize(IPnt** size) override;
    HRESULT Create() override;

    // IRasterBandImpl, IRasterBandColormap
    HRESULT HasHistogram(VARIANT_BOOL* has) override;
    HRESULT Refresh() override;
    HRESULT CreateStatistics(IRasterStatistics** result) override;
    HRESULT get_DisplayName(BSTR* text) override;
    HRESULT put_DisplayName(BSTR text) override;
    HRESULT HasUniqueValues(VARIANT_BOOL* has) override;
    HRESULT ComputeUniqueValues(IUniqueValues** values) override;
    HRESULT get_BandIndex(int32_t* index) override;
    HRESULT get_StatsHistogram(IStatsHistogram** estimate) override;
    HRESULT putref_StatsHistogram(IUnknown* estimate) override;
    HRESULT ComputeNoDataValue(VARIANT* value) override;
    HRESULT get_AnalysisStatsHistogram(IStatsHistogram** estimate) override;
    HRESULT putref_AnalysisStatsHistogram(IUnknown* estimate) override;
    HRESULT put_Colormap(IRasterColormap* newColormap) override;

    // IRasterTransaction2
    HRESULT put_UndoLevels(int32_t levels) override;
    HRESULT Commit() override;
    HRESULT Start() override;
    HRESULT End() override;
    HRESULT Undo(int32_t steps, int32_t* done) override;
    HRESULT get_UndoLevels(int32_t* levels) override;
    HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) override;
    HRESULT GetDirtyExtent(IEnvelope** result) override;

    // IMultidimensionalDataset3, IMultidimensionalRasterDataset: forwarded to the dataset, E_NOTIMPL without one
    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) override;
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override;
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override;
    HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, BSTR* whereClause) override;
    HRESULT RenameVariable(BSTR oldName, BSTR newName, IPropertySet* properties) override;
    HRESULT RemoveVariable(BSTR variable) override;
    HRESULT AddDimension(BSTR dimension, BSTR variable, double value, IPropertySet* properties) override;
    HRESULT AddDimension(BSTR dimension, BSTR variable, double minimum, double maximum, IPropertySet* properties) override;
    HRESULT AppendSlices(IMultidimensionalDataset2* source, IStringArray* variables) override;
    HRESULT PutVariableAttributes(BSTR variable, IPropertySet* attributes) override;
    HRESULT ReplaceSlices(IMultidimensionalDataset2* source, IStringArray* variables) override;
    HRESULT AppendVariables(IMultidimensionalDataset2* source) override;
    HRESULT RemoveDimension() override;
    HRESULT CreateRasters(IArray** rasters) override;  // the dataset's rasters, each reduced to this band

    // IMultidimensionalRasterBandEdit
    HRESULT get_Statistics(BSTR variable, IRasterStatistics** result) override;
    HRESULT get_Histogram(BSTR variable, IRasterHistogram** result) override;
    HRESULT get_Colormap(BSTR variable, IRasterColormap** result) override;
    HRESULT AlterStatistics(BSTR variable, IRasterStatistics* newStatistics) override;
    HRESULT AlterHistogram(BSTR variable, IRasterHistogram* newHistogram) override;
    HRESULT AlterColormap(BSTR variable, IRasterColormap* newColormap) override;

protected:
    // Bits of `flags`. part: the member was loaded; part << 8: it is the band's own, not that of a variable, and takes precedence unless a
    // variable is named.
    enum Part : uint32_t { statisticsPart = 1, histogramPart = 2, colormapPart = 4 };

    static double Round(double value);  // half up
    void SetNoData(double value);
    // Returns the block itself if it has the band's pixel type, otherwise a new one of its size. type: receives the type of `block`.
    HRESULT PreparePixelBlock(IPixelBlock* block, rstPixelType* type, IPixelBlock** bandBlock);
    HRESULT GetVariableProperty(const wchar_t* variable, const wchar_t* property, IUnknown* fallback, IUnknown** object);
    HRESULT Dirty(uint32_t parts);  // discards parts that were loaded from a variable, and marks the dataset as changed

    ComPtr<IUnknown> ownerObject;  // for derived classes
    String name, browseName;
    ComPtr<IRasterColormap> colormap;
    ComPtr<IRasterHistogram> histogram;
    ComPtr<IRasterStatistics> statistics;
    rstRepresentationType representationType = rstRepresentationUnknown;
    int32_t width = 0, height = 0;
    Variant noData;
    rstPixelType pixelType = rstPixelUnknown;
    ComPtr<IGeodataXform> geodataXform;
    ComPtr<IEnvelope> extent, nativeExtent;  // in map and in image space
    IRasterDataset* rasterDataset = nullptr;  // the owner; not reference-counted
    ReferenceCount refCount;
    ComPtr<IPolygon> domain, mask;
    VARIANT_BOOL directlyOpened = VARIANT_FALSE;
    int32_t cacheRefs = 0;
    int32_t undoLevels = 0;
    ComPtr<IRasterTransaction2> transaction;  // set while undoLevels is above 0
    String displayName;
    ComPtr<IUniqueValues> uniqueValues;
    ComPtr<IStatsHistogram> statsHistogram, analysisStatsHistogram;
    uint32_t flags = 0;
    mutable ObjectLock lock;  // protects every member that can be replaced

private:
    template <class T> HRESULT loadOnce(uint32_t part, ComPtr<T>& member, HRESULT (BasicRasterBand::*getter)(BSTR, T**));
    template <class T> HRESULT replaceOwn(uint32_t part, ComPtr<T>& member, T* object);
    template <class T>
    HRESULT choose(uint32_t part, const wchar_t* variable, const ComPtr<T>& variableItem, HRESULT (BasicRasterBand::*get)(T**), T** result);
    template <class Array, class T> HRESULT findInVariable(const wchar_t* variable, const wchar_t* property, ComPtr<T>& found);
    template <class Array, class T>
    HRESULT storeInVariable(const wchar_t* variable, const wchar_t* property, const GUID& arrayClass, uint32_t part, T* object);
    HRESULT variableProperties(const wchar_t* variable, bool toChange, ComPtr<IPropertySet>& properties);
    HRESULT finishRead(HRESULT status, rstPixelType type, IPixelBlock* bandBlock, IPixelBlock* block);
    HRESULT prepareWrite(IPixelBlock* block, ComPtr<IPixelBlock>& bandBlock);
    ComPtr<IRasterEditStore> pendingEdits() const;  // empty when there are none
};
}
