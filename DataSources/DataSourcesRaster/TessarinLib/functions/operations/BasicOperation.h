#pragma once
#include <map>
#include "frame/CommandBases.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base class of operations that compute a raster block by block, and process a block again if its neighbours have changed. A host calls
// Operate once per pass and block, from any number of processes: between the calls, blocks are stored in files. The passes are
// "Initialization", which creates the blocks, "Assignment" and the passes of the derived class, "Cumulative", "Completion", which writes
// the blocks to the output, and "Done". Not thread-safe.
//
// A stored operation contains its name, its arguments and the description of the output. Loading takes corner, cell size and band count
// from that description; a derived class sets its operation type in the constructor, and opens its datasets again through the
// arguments. Copies share all objects.
class TESSARIN_API BasicOperation : public Implements<BasicDocumentVersionSupport, IBellmanOperation, IPersistStream> {
public:
    explicit BasicOperation(norvVeltisVersion oldest);

    // IBellmanOperation
    HRESULT get_Name(BSTR* name) override;
    HRESULT put_Name(BSTR name) override;
    HRESULT Bind(IPropertySet* arguments) override;  // clears the lists of datasets
    HRESULT Operate(IPropertySet* pass, int32_t parameter, VARIANT* result) override;
    HRESULT get_OperationType(norvBellmanOperationType* type) override;
    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT get_InputDatasets(IArray** datasets) override;
    HRESULT get_Datasets(IArray** datasets) override;
    HRESULT get_Arguments(IPropertySet** arguments) override;

    // IPersistStream; Save fails if the arguments contain a raster that cannot be stored
    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

protected:
    // The work of the derived class. Iterate and Assign return S_OK if the block has changed and must be saved; after other success codes,
    // an existing file stays unchanged. strips: changed edges of neighbouring blocks; may be null. changes: eight counters of changed cells
    // near the block's edges, see ComputeChangeInfo. Complete writes a finished block with SaveAs. SaveAs calls CopyToOutput, which copies
    // one band of the block's pixels, from cell (x, y) inside the border, into the only plane of the output.
    virtual HRESULT Initialize(IPropertySet* pass, IBellmanBlock** block) = 0;  // for the Initialization pass; may leave `block` null
    virtual HRESULT Iterate(IPropertySet* pass, IBellmanBlock* block, IArray* strips, int32_t* changes, IPropertySet* result) = 0;
    virtual HRESULT Finish(IPropertySet* pass, IPropertySet* result);
    virtual HRESULT Complete(IPropertySet* pass, IBellmanBlock* block, IArray* statsHistograms) = 0;  // statsHistograms may be null
    virtual HRESULT CopyToOutput(IPixelBlock* pixels, IPixelBlock* output, int32_t band, int32_t x, int32_t y) = 0;
    virtual HRESULT MakeBlock(IPropertySet* pass, IBellmanBlock** block) = 0;  // for a block without a file, whose neighbours have changed
    virtual HRESULT Clean(IPropertySet* pass, IPropertySet* result);
    virtual HRESULT Cumulative(IPropertySet* pass, IPropertySet* result);
    virtual HRESULT Assign(IPropertySet* pass, IBellmanBlock* block, int32_t* changes, IPropertySet* result);
    virtual HRESULT InitializeHistogramInfo(IRasterCalcStatsHistogramImpl* calculator, int32_t band);
    // Combine the given extent or cell size with those of the input datasets. rule: "MINOF" for the intersection and the smallest cells,
    // "MAXOF" for the union and the largest cells, "DEFAULT" for the union and the smallest cells.
    virtual HRESULT AccumulateExtent(IEnvelope* extent, double cellWidth, double cellHeight, BString& rule);
    virtual HRESULT AccumulateCellsize(IPnt* cellSize, BString& rule);
    virtual HRESULT get_NoData(VARIANT* value);  // of the output: one value, or one per band; S_FALSE: none
    virtual HRESULT Write(IRaster* raster, int32_t column, int32_t row, IPixelBlock* block);  // waits while another process writes

    // Blocks, their files and their edge strips. A border of one cell makes neighbours share the two outermost columns and rows.
    HRESULT LoadBlock(const wchar_t* path, IBellmanBlock** block);
    HRESULT SaveBlock(const wchar_t* path, IBellmanBlock* block);  // the old file is kept until the new one is complete
    HRESULT CreateBlock(IPropertySet* properties, int32_t value, rstPixelType type, int32_t border, IBellmanBlock** block);
    // Counts the changed cell (column, row) for each neighbour that shares it; for diagonal neighbours only if `corners` is true.
    HRESULT ComputeChangeInfo(int32_t* changes, int32_t column, int32_t row, int32_t width, int32_t height, bool corners);
    HRESULT GenerateChangeBlocks(IBellmanBlock* block, const int32_t* changes, IArray** strips);  // one per changed edge; S_FALSE: none
    static bool IsEmpty(IEnvelope* extent);
    static bool IsEmpty(IPnt* point);
    bool Contain(int32_t column, int32_t row, double x, double y) const;  // whether the map point is in that output cell or on its edge
    HRESULT Expand(IGeoDataset* dataset, double cellWidth, double cellHeight, IEnvelope* extent);  // for points: half a cell on each side

    // Read pixels on the grid of the output. Cells of the block outside the output remain unchanged.
    HRESULT Read(IRaster* raster, int32_t column, int32_t row, bool mask, IPixelBlock* block);
    HRESULT Read(IRaster* raster, int32_t column, int32_t row, IPixelBlock* block) { return Read(raster, column, row, true, block); }
    HRESULT Read(IRaster* raster, int32_t column, int32_t row, int32_t width, int32_t height, bool mask, IPixelBlock** block);
    HRESULT Read(IRaster* raster, int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock** block) {
        return Read(raster, column, row, width, height, true, block);
    }
    HRESULT Mask(int32_t column, int32_t row, IPixelBlock* block) { return MaskImpl(L"SA.MASK", column, row, block); }  // S_FALSE: no mask
    HRESULT PostMask(int32_t column, int32_t row, IPixelBlock* block) { return MaskImpl(L"SA.POSTMASK", column, row, block); }
    HRESULT MaskImpl(const wchar_t* name, int32_t column, int32_t row, IPixelBlock* block);
    // Writes one band of a block with a border of one cell; E_INVALIDARG unless the cells inside the border begin at the corner of a tile
    // of the output. Other bands remain unchanged. If the raster has a single band, that one is written.
    HRESULT SaveAs(IBellmanBlock* block, int32_t band, IRaster* raster, IArray* statsHistograms);
    HRESULT ComputeStatsHistogram(IPixelBlock* pixels, int32_t band, IStatsHistogram** result);
    HRESULT PutMinimumMaximum(double minimum, double maximum);  // of every band of the output
    HRESULT QueryMinimumMaximum(double* minimum, double* maximum);  // S_FALSE: not known
    HRESULT ComputePixelType(double minimum, double maximum, rstPixelType& type);  // the smallest integer type that holds both
    uint32_t StandardEstimatedTempMB(rstPixelType type);  // size of all block files of a run, in millions of bytes
    uint32_t StandardActualTempMB(rstPixelType type, uint64_t cells);

    // Values of a property set, which may be null. S_FALSE, with `value` unchanged, if the value is missing or has another type.
    // Exceptions: for an object without the requested interface, S_OK and null; for a value of another type, the overload for bool returns
    // S_OK with `value` unchanged, and that for ILongArray returns E_INVALIDARG.
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, IEnvelope** value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, ISpatialReference** value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, IBellmanBlock** value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, IArray** value);  // also if packed (PackObject)
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, BString& value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, double& value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, int32_t& value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, bool& value);
    HRESULT GetValue(IPropertySet* properties, const wchar_t* name, ILongArray** value);
    static bool True(IPropertySet* properties, const wchar_t* name, bool fallback);
    static bool Exist(IPropertySet* properties, const wchar_t* name);

    // Arguments as objects: datasets, names and paths are opened, tables rasterised on the grid of the output. The shapes of a table are
    // read once until Bind or the end of the run, unless the argument, the grid, the field or the filter changes.
    HRESULT GetValue(const wchar_t* name, IUnknown** value);
    HRESULT GetValue(const wchar_t* name, ITable** value);
    HRESULT GetValue(const wchar_t* name, Variant& queryFilter, IRaster** value);  // queryFilter: if empty, receives "<name>.QueryFilter"
    HRESULT GetValue(const wchar_t* name, IRaster** value);
    HRESULT GetValue(const wchar_t* name, IRasterInfo** value);  // S_FALSE: there is none
    HRESULT GetValue(const wchar_t* name, IRasterStatistics** value);  // of the first band
    HRESULT FindValueFieldName(ITable* table, BString& name);  // "Value" or "table:Value"; S_FALSE: there is no such field
    // Maps the values of a raster to the integers in the field that the argument "ValueField" names, or to object IDs if the field contains
    // strings, and returns the smallest and largest of these. All three pointers may be null. Set *lut to null before the call, and delete
    // it afterwards, whatever the result. S_FALSE: the raster's own values apply.
    HRESULT LoadLUT(const wchar_t* name, std::map<int32_t, int32_t>** lut, double* minimum, double* maximum);

    // Describes the output: like the input (may be null), but with the extent and cell size of the argument "RasterInfo" if given. If the
    // input has no description, that argument alone applies. The settings of the analysis environment are then applied ("SA.CELLSIZE" and
    // others). The description always has one band; operations with more bands pass their number to CreateDataset. An object given as
    // "RasterInfo" or "SA.EXTENT" may itself become a part of the description.
    HRESULT Define(IDataset* input, rstPixelType type, IRasterInfo** info);

    // OpenDataset opens the dataset that the argument `name` specifies, CreateDataset creates the output at the location that it specifies.
    // S_FALSE: there is no such argument. Afterwards the argument contains the dataset's name. Without a band count, the output has as many
    // bands as its description. All processes can write a new output concurrently; E_NOTIMPL for a format that can only be written as a
    // whole, unless one block covers the output.
    HRESULT OpenDataset(const wchar_t* name, IDataset** dataset);
    HRESULT CreateDataset(const wchar_t* name, rstPixelType type, int32_t bandCount, IPropertySet* keyProperties, IDataset** dataset);
    HRESULT CreateDataset(const wchar_t* name, rstPixelType type, IPropertySet* keyProperties, IDataset** dataset) {
        return CreateDataset(name, type, 0, keyProperties, dataset);
    }

    HRESULT Get(const Variant& key, IUnknown** object) { return CommandCache::Get(key, object); }
    HRESULT Add(const Variant& key, IUnknown* object) { return CommandCache::Add(key, object); }
    static HRESULT chain(HRESULT failure, const wchar_t* message = nullptr, const wchar_t* detail = nullptr);  // reports and returns it

    // Keys of messages in results.
    static const BString& s_bsMessagesKey();
    static const BString& s_bsMessageTextsKey();
    static const BString& s_bsMessageSeveritiesKey();

    uint64_t m_cellsSaved = 0, m_workerSeconds = 0, m_requestSeconds = 0;  // of the whole run, set by the Cumulative pass
    ComPtr<ILog> m_log;  // of this call
    String m_name;  // also the name of the folder with the block files
    String m_pass;
    norvBellmanOperationType m_operationType = norvBellmanDefault;
    ComPtr<IPropertySet> m_arguments;
    ComPtr<IRasterInfo> m_rasterInfo;  // of the output, as returned by Define
    ComPtr<IArray> m_inputDatasets, m_datasets;
    ComPtr<IPixelBlock> m_maskBlock;  // the last mask that this call read
    ComPtr<ICloudPathClassifier> m_createHelper;  // these three are created only if needed
    ComPtr<ITransformationHolder> m_transformations;
    ComPtr<IDatasetOpener> m_datasetOpener;
    int32_t m_passParameter = 0;  // of this call of Operate
    int32_t m_bandCount = 1;
    double m_originX = 0, m_originY = 0;  // upper left corner of the output
    double m_cellWidth = 0, m_cellHeight = 0;
    int32_t m_writePatience = 60000;  // milliseconds that Write waits for its turn

private:
    HRESULT runPass(IPropertySet* pass, IPropertySet* result);
    HRESULT startBlock(IPropertySet* pass, IPropertySet* result, ComPtr<IBellmanBlock>& block, String& path);
    HRESULT processBlock(IPropertySet* pass, IPropertySet* result, ComPtr<IBellmanBlock>& block, const wchar_t* path);
    HRESULT blockFolder(IPropertySet* pass, String& folder);
    void log(int32_t code, const wchar_t* text, const wchar_t* subject);
    bool isLogging() const;

    HRESULT objectOf(const wchar_t* name, ComPtr<IUnknown>& object);
    HRESULT computeDataset(const GUID& function, IUnknown* arguments, ComPtr<IRasterDataset>& dataset);
    HRESULT tableDataset(const wchar_t* name, ITable* table, Variant& queryFilter, ComPtr<IRasterDataset>& dataset);

    HRESULT describe(IDataset* input, rstPixelType type, ISpatialReference* outputReference, ComPtr<IRasterInfo>& info);
    HRESULT putCellSize(IPnt* cellSize);
    HRESULT putExtent(ISpatialReference* outputReference, IPnt* cellSize, ComPtr<IEnvelope>& extent);
    HRESULT snap(ISpatialReference* outputReference, IEnvelope* extent);

    IDatasetOpener* datasetOpener();
    HRESULT makeOutput(const wchar_t* location, rstPixelType type, int32_t bandCount, ComPtr<IDataset>& dataset);
    HRESULT openOutputWorkspace(const String& location, String& name, ComPtr<IWorkspace>& workspace);
    HRESULT putNoData(IRasterDataset* dataset, rstPixelType type, int32_t bandCount);

    struct ShapesAsPixels {
        Variant source;  // the argument
        ComPtr<IUnknown> settings = {};  // a copy of the other settings that determine the pixels: grid, field and filter
        ComPtr<IRasterDataset> dataset = {};
    };
    std::map<String, ShapesAsPixels> shapes;  // of tables, by the argument's name
    String maskName;  // of the mask block
    int32_t maskColumn = 0, maskRow = 0;
};

}
