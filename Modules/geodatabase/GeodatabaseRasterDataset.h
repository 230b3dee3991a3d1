// Raster datasets in geodatabases. A raster named N is stored in the tables "fras_ras_N", "fras_bnd_N", "fras_blk_N" and "fras_aux_N";
// its attribute table is "VAT_N".
#pragma once
#include <atomic>
#include <functional>
#include "Modules/geodatabase/TileStore.h"
#include "Modules/geodatabase/bandObjects.h"
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// Each write is a transaction of the geodatabase, or a savepoint in the open one: a failed write is rolled back completely. Until the
// transaction ends, others read the previous state, and other processes cannot write to the geodatabase: they wait for 5 seconds, then get
// TABLE_E_LOCKED. A saved raster takes twice its size on disk until the transaction ends; without that space, saving fails. While a
// dataset is open, nobody else can delete or rename its raster.
//
// Others may enlarge the raster: the dataset keeps its extent until RefreshRasterBlocks or Reopen, and even then while edits are pending.
class GeodatabaseRasterDataset final : public ComObject<GeodatabaseRasterDataset, StoredRasterDataset> {
public:
    ~GeodatabaseRasterDataset() override;
    using StoredRasterDataset::answers;

    // IRasterDatasetInit. 2-bit pixels are stored with 4 bits.
    HRESULT Open(IWorkspace* owner, BSTR datasetName) override;
    HRESULT Create(IWorkspace* owner, BSTR datasetName, BSTR datasetFormat, IPoint* lowerLeft, int32_t columns, int32_t rows,
                   double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType type, ISpatialReference* reference,
                   VARIANT_BOOL isPermanent, IRasterStorageDef* definition) override;
    using StoredRasterDataset::Create;

    // Pixels. A dataset without pixels takes those of the source; one with pixels is mosaicked with the source and grows as needed: invalid
    // pixels of the source change nothing. tolerance: the largest offset of the source's cells from the dataset's grid, in cells; 0: half a
    // cell. E_INVALIDARG if the offset is larger, or if the number of bands, the spatial reference (unless unknown) or the colours differ,
    // RASTER_E_CELLSIZE if the cell size differs.
    HRESULT WriteRaster(IRaster* source, double tolerance) override;
    HRESULT CommitBands() override;
    HRESULT RefreshRasterBlocks() override;  // stores changed properties and adopts the raster's current extent
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;

    // Pyramids are updated with each change of pixels. Those of thematic bands use the nearest pixel, whatever the method.
    HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) override;

    // Statistics, colours and other properties
    void LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) override;
    void LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) override;
    void LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) override;
    HRESULT BandChanged(int32_t band, uint32_t change) override;  // stores the change at once
    int64_t PixelState() override;  // 0: others have enlarged the raster, of which this dataset only shows a part
    HRESULT StoreStatistics(int64_t state, const std::vector<ComputedStatistics>& measured) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT get_CompressionType(BSTR* text) override;
    HRESULT get_StorageDef(IRasterStorageDef** definition) override;
    bool HasAttributeTable() const override;
    HRESULT GetVAT(ITable** table) override;
    HRESULT AlterAttributeTable(ITable* table) override;
    HRESULT CreateAttributeTableName(BSTR* tableName, IWorkspace** tableWorkspace) override;

    // The raster as a whole
    HRESULT get_FullName(IName** fullName) override;
    HRESULT Copy(BSTR copyName, IWorkspace* target, IDataset** copy) override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;  // TABLE_E_LOCKED while another object or process has it open, as for Delete
    HRESULT Close() override;
    HRESULT Reopen() override;

protected:
    HRESULT AdoptGrid(const RasterRequest& grid) override;
    HRESULT StoreGeoreferencing() override;

private:
    using Edit = std::function<void(PloxRasterAttr& raster)>;
    // Properties of a stored raster. Writing a raster's pixels deletes them: they are read before and restored afterwards.
    struct StoredParts {
        explicit StoredParts(const PloxRasterAttr& raster);
        bool isThematic() const;
        void putProperties(PloxRasterAttr& raster);  // into the first band's record
        void putAll(PloxRasterAttr& raster);  // writes all of these, and stores the records
        ComPtr<IPropertySet> properties;  // of the whole raster, without the extras
        std::vector<BandExtras> extras;  // one per band, like the next two
        std::vector<String> names;
        std::vector<quv::RasterColormap> colormaps;  // without entries: none
    };
    // Also false if the transaction that created the raster was aborted: a later raster of the same name is a different one.
    bool hasRaster() const { return useLock && *useLock; }
    std::unique_ptr<PloxRasterAttr> openRaster() const;  // as it is stored now; throws
    HRESULT openTable(ComPtr<ITable>& table) const;  // the attribute table, as it is stored now; DATASET_E_MISSING if there is none
    void lookForTable();  // others may add or remove the attribute table
    HRESULT change(const Edit& edit);  // runs `edit` on the stored raster, atomically
    void loadRaster(bool withBands);  // adopts what is stored now; throws
    static StoredGrid storedGridOf(const PloxRasterAttr& raster);
    void loadGeoreferencing(PloxRasterAttr& raster);
    void setName(const wchar_t* newName);
    HRESULT storeChanges();
    HRESULT storeWithin(RasterChange& transaction);  // stores pending changes, and commits `transaction`
    void putBands(PloxRasterAttr& raster, const std::vector<uint32_t>& changes, const PropertyChanges& properties);
    void putGeoreferencing(PloxRasterAttr& raster);
    void rewrite(PloxRasterAttr& raster, const WKSEnvelope& box, int32_t columns, int32_t rows, class RasterSource* source);
    void mosaic(PloxRasterAttr& raster, const RasterRequest& grid, double tolerance, RasterSource& source);
    HRESULT replacePixels(const Edit& edit);  // like `change`, then adopts the result

    std::shared_ptr<tables::TableLock> useLock;
    std::shared_ptr<PloxRasterAttr> storedRaster;  // as last read; protected by `lock`, like the next one
    ComPtr<IPropertySet> storedProperties;
    std::atomic<int64_t> adoptedVersion = 0;  // of the geodatabase
    int32_t activeStores = 0;  // calls that have taken changes and not stored them yet
    std::atomic<bool> hasGrid = false;
    std::atomic<bool> hasTable = false;
};

}
