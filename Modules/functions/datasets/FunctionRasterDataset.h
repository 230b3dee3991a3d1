#pragma once
#include <optional>
#include <span>
#include <vector>
#include "Modules/functions/datasets/ComputingLock.h"
#include "Modules/functions/datasets/FunctionRasterBand.h"
#include "Modules/functions/datasets/FunctionRasterDatasetName.h"
#include "Modules/functions/pixels/MapArea.h"
#include "Modules/raster/BlockSampler.h"
#include "Modules/raster/StoredRasterDataset.h"
#include "raster/BasicRasterDataset.h"

inline namespace tessarin {

class RasterRequest;

// A dataset's claim to a function object, which computes for one dataset at a time.
class FunctionClaim {
public:
    FunctionClaim() = default;
    FunctionClaim(const FunctionClaim&) = delete;
    ~FunctionClaim() { release(); }
    bool take(IRasterFunction* function);  // releases the previously claimed function; false if another dataset has claimed `function`
    void release();

private:
    ComPtr<IUnknown> claimedFunction;
};

// A dataset whose pixels are computed by a raster function on reading. Setters only store: the function is bound by the next call that
// needs it. If another dataset already uses the same function object, as datasets opened from one name do, this dataset uses a copy.
// Pixels are in map coordinates, on the grid that the function describes; a sensor model that the function passes on is returned as the
// dataset's transform, but not applied. Only while image coordinates are on, bands and blocks are in image space, on their own grid.
class FunctionRasterDataset final
    : public ComObject<FunctionRasterDataset, BasicRasterDataset, IFunctionRasterDataset, IFunctionRasterDatasetRefresh,
                       ICacheMaintainedDataset, IBasePathSupport, IPersistStream, IImageCoordinateMode, IMultidimensionalDataset,
                       IMultidimensionalRasterDataset, IComputedPixels> {
public:
    static constexpr BSTR copyFormat = L"TIFF"_bstr;  // of copies, unless the caller specifies a format

    bool answers(const GUID& iid) const;  // the multidimensional interfaces only for multidimensional data

    void CopyDefinition(const FunctionRasterDatasetName& content);
    HRESULT EnsureBound();  // binds the function if necessary; E_PENDING without one
    ComPtr<IRasterInfo> Output();  // the live description; empty when the function cannot be bound
    HRESULT PrepareRaster(IRaster* raster) const;  // turns off the raster's resampling: the function itself resamples and projects

    struct Cells {
        ComPtr<IGeodataXform> xform;
        ComPtr<IEnvelope> extent;
        int32_t width = 0, height = 0;
    };
    std::optional<Cells> ImageCells();  // empty while image coordinates are off

    // Read computed pixels of some bands on the grid of a level (0: the dataset's own), from topLeft on or a whole storage block.
    HRESULT ReadNative(IPnt* topLeft, int32_t level, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    HRESULT ReadNativeBlock(int32_t blockColumn, int32_t blockRow, int32_t level, std::span<const int32_t> bandIndexes, IPixelBlock* block);

    // IComputedPixels
    HRESULT GetNativePixels(IRaster* raster, NativePixels& pixels, WKSEnvelope& box, ComPtr<IGeodataXform>& xform) override;

    // IFunctionRasterDataset, IFunctionRasterDatasetRefresh, ICacheMaintainedDataset
    using BasicRasterDataset::Init;
    HRESULT get_RasterInfo(IRasterInfo** result) override;  // also the method of IRawBlocks
    HRESULT Init(IRasterFunction* function, IUnknown* arguments) override;
    HRESULT get_Function(IRasterFunction** function) override;
    HRESULT put_Function(IRasterFunction* function) override;
    HRESULT get_Arguments(IUnknown** arguments) override;
    HRESULT put_Arguments(IUnknown* arguments) override;
    HRESULT get_Properties(IPropertySet** properties) override;
    HRESULT put_Properties(IPropertySet* properties) override;
    HRESULT get_SourceDatasets(IArray** datasets) override;
    HRESULT FindMembers(IUID* rasterType, IArray** members) override;
    HRESULT Refresh() override;
    HRESULT RefreshCache() override;
    HRESULT ClearCache() override;

    // IBasePathSupport, IImageCoordinateMode
    HRESULT get_BasePath(BSTR* folder) override;
    HRESULT put_BasePath(BSTR folder) override;
    HRESULT put_ImageCoordinates(VARIANT_BOOL enabled) override;
    HRESULT get_ImageCoordinates(VARIANT_BOOL* enabled) override;

    // IPersistStream: the content of a ".wvf" file
    HRESULT GetClassID(GUID* clsid) override;
    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

    // IMultidimensionalDataset, IMultidimensionalRasterDataset
    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) override;
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override;
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override;
    HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, BSTR* whereClause) override;
    using BasicRasterDataset::CreateRasters;
    HRESULT CreateRasters(IArray** rasters) override;

    // IDataset
    HRESULT get_Name(BSTR* text) override;
    HRESULT get_BrowseName(BSTR* text) override;
    HRESULT put_BrowseName(BSTR text) override;
    HRESULT get_FullName(IName** fullName) override;
    HRESULT get_Category(BSTR* category) override;
    HRESULT get_Workspace(IWorkspace** result) override;  // the folder of its file
    HRESULT get_PropertySet(IPropertySet** result) override;
    HRESULT Copy(BSTR copyName, IWorkspace* target, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    using BasicRasterDataset::Delete;
    HRESULT Delete() override;  // deletes its file, but not the sources
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;

    // IRasterBandCollection
    HRESULT get_Count(int32_t* count) override;
    HRESULT Item(int32_t index, IRasterBand** band) override;
    HRESULT get_BandIndex(BSTR bandName, int32_t* index) override;

    // IRasterDataset3
    HRESULT OpenFromFile(BSTR path) override;
    HRESULT get_CompleteName(BSTR* text) override;
    using BasicRasterDataset::CreateRaster;
    HRESULT CreateRaster(int32_t first, int32_t count, IRaster** raster) override;
    HRESULT CreateFullRaster(IRaster** raster) override;
    HRESULT get_PixelType(rstPixelType* type) override;
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override;
    HRESULT get_BlockWidth(int32_t* columns) override;
    HRESULT get_BlockHeight(int32_t* rows) override;
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;
    HRESULT ReadRasterBlock(IPnt* topLeft, IRaster* raster, IPixelBlock* block) override;
    HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) override;
    HRESULT RefreshRasterBlocks() override;
    HRESULT ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* raster, IPixelBlock* block) override;

    // IRawBlocks, IRasterDatasetInfo, IRasterDatasetPrivate
    using BasicRasterDataset::CreatePixelBlock;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT get_StorageDef(IRasterStorageDef** definition) override;
    HRESULT get_FileList(IStringArray** files) override;
    HRESULT put_Changed(VARIANT_BOOL changed) override;

    // IGeoDataset2, IGeoDatasetSchemaEdit2: as described by the function
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT get_Extent(IEnvelope** result) override;
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** result) override;
    HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) override;
    HRESULT AlterSpatialReference(ISpatialReference* reference) override;
    HRESULT AlterGeodataXform(IGeodataXform* xform) override;

    // IRasterDatasetImpl, metadata
    HRESULT CopyRasterDataset(IRasterDataset* target) override;
    HRESULT get_IsGeoreferenced(VARIANT_BOOL* georeferenced) override;
    HRESULT CanProject(ISpatialReference* target) override;
    HRESULT CanResample() override;
    HRESULT AlterNoDataValue(VARIANT value) override;
    HRESULT get_InnerItem(int32_t index, IUnknown** item) override;
    HRESULT GetVAT(ITable** table) override;
    using BasicRasterDataset::Synchronize;
    HRESULT Synchronize(IPropertySet* document, norvMetadataSyncAction action, int32_t interval) override;

    // IRasterKeyProperties: from the property set, then from the function
    HRESULT GetProperty(BSTR key, VARIANT* value) override;
    HRESULT SetProperty(BSTR key, VARIANT value) override;
    HRESULT RemoveProperty(BSTR key) override;
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
    HRESULT GetBandProperty(BSTR key, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR key, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR key, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

private:
    HRESULT bind();
    HRESULT describe();
    HRESULT describeBands(IGeodataXform* xform, IEnvelope* gridExtent);
    HRESULT describeVariables();
    void fitBands(int32_t count);
    String nameOfBand(int32_t band);
    ComPtr<IMultidimensionalInfo> cubeInfo() const;
    // Property of the first variable, which functions also return if the input has several; empty: none.
    Variant firstVariableProperty(BSTR name) const;

    HRESULT read(IPnt* topLeft, IRaster* outputGrid, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    HRESULT clip(IPnt* topLeft, IRaster* outputGrid, IPixelBlock* block);
    bool masksByValue(const RasterRequest& request, std::span<const int32_t> bandIndexes) const;
    ComPtr<IRasterXformer> findResampler(IPnt* topLeft, IRaster* raster, IPixelBlock* block);
    HRESULT nativeGrid(int32_t level, IRaster** result);
    HRESULT makeGrid(const Cells& cells, ComPtr<IRaster>& result);
    HRESULT readMasked(IPnt* topLeft, IRaster* outputGrid, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    HRESULT findSource();
    HRESULT prepareSource(IRaster2* raster);
    HRESULT fillEdges(IPnt* topLeft, IRaster* raster, IPixelBlock* block);

    ComPtr<IPropertySet> bandProperties(int32_t band, bool make);
    template <class Visit> HRESULT eachDataset(Visit&& visit);  // this dataset, then all in its function tree
    template <class OfFunction, class OfDataset> HRESULT maintainCaches(OfFunction&& ofFunction, OfDataset&& ofDataset);

    // Held during a read, a bind or a refresh: a function serves one caller at a time, unless it implements IConcurrentFunction.
    ComputingLock computing;
    ComPtr<FunctionRasterDatasetName> content = makeObject<FunctionRasterDatasetName>();  // its full name
    ComPtr<IRasterInfo> output;  // the live description of the bound function; empty while unbound
    FunctionClaim claim;  // to the content's function
    uint32_t boundRevision = 0;  // `content->revision` when the function was bound
    bool isBinding = false, imageCoordinates = false;
    String basePath;
    std::vector<FunctionRasterBand*> allBands;  // by index; `bands` owns the first ones, retiredBands the others
    std::vector<ComPtr<IRasterBand>> retiredBands;  // beyond the present count, highest first: rasters may still hold them
    OpenedInputs inputs;
    ComPtr<IArray> sources;  // cached until the next binding
    std::optional<Cells> image;  // cached until the next binding
    ComPtr<IRaster> grid;  // the native grid of the level gridLevel, as a raster without bands
    int32_t gridLevel = -1;
    struct Source {  // the stored pixels that the functions read, if they compute each pixel only from the one at its position
        ComPtr<StoredRasterDataset> dataset;  // empty: there are none, or several on different cells
        ComPtr<IRaster> raster;  // with all bands
        ComPtr<ISpatialReference> mapReference;  // spatial reference of the last requesting raster
        ComPtr<IGeodataXform> toMap;
    };
    std::optional<Source> source;  // cached until the next binding
    // Whether source cells were cut by the edge of a clip in another spatial reference, or by the source's own edge on coarser levels.
    // Never reset: another thread may bind during a read.
    bool hasCutCells = false;
    MapArea area;  // the extent
    ComPtr<IPixelBlock> wholeBlock;  // the function's output, for blocks with other bands or another pixel type
};
}
