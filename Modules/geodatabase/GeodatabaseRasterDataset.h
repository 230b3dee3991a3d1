// Raster datasets inside geodatabases. A raster is named by the column N of its tables "fras_ras_N", "fras_bnd_N", "fras_blk_N" and
// "fras_aux_N"; its attribute table is "VAT_N".
#pragma once
#include <atomic>
#include <functional>
#include "Modules/geodatabase/TileStore.h"
#include "Modules/geodatabase/bandObjects.h"
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// Each write is one change of the geodatabase, or a part of the transaction that is open: a failure leaves nothing of it. Until it ends,
// others read what was there before, and no other process can write to the geodatabase: it waits for 5 seconds, then it gets
// TABLE_E_LOCKED. A save takes twice the raster's size on the disk until then, and fails without that room. As long as a dataset is open,
// nobody else deletes or renames its raster.
//
// Others may enlarge the raster: the dataset keeps its place until RefreshRasterBlocks or Reopen, and as long as edits are pending.
class GeodatabaseRasterDataset final : public ComObject<GeodatabaseRasterDataset, StoredRasterDataset> {
public:
    ~GeodatabaseRasterDataset() override;
    using StoredRasterDataset::answers;

    // IRasterDatasetInit. Pixels of 2 bits are stored in 4.
    HRESULT Open(IWorkspace* place, BSTR datasetName) override;
    HRESULT Create(IWorkspace* place, BSTR datasetName, BSTR datasetFormat, IPoint* lowerLeft, int32_t columns, int32_t rows,
                   double cellWidth, double cellHeight, int32_t bandNumber, rstPixelType type, ISpatialReference* reference,
                   VARIANT_BOOL keep, IRasterStorageDef* definition) override;
    using StoredRasterDataset::Create;

    // Pixels. A dataset without pixels takes those of the source; one with pixels is mosaicked with the source and grows as needed: invalid
    // pixels of the source change nothing. tolerance: the largest offset of the source's cells from the dataset's grid, in cells; 0: half a
    // cell. E_INVALIDARG if the offset is larger, or if the number of bands, the spatial reference (unless unknown) or the colours differ,
    // RASTER_E_CELLSIZE if the cell size differs.
    HRESULT WriteRaster(IRaster* source, double tolerance) override;
    HRESULT CommitBands() override;
    HRESULT RefreshRasterBlocks() override;  // stores what is pending and takes the raster's present place
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;

    // Pyramids follow every change of pixels. Thematic bands have the nearest pixel in them, whatever the method.
    HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) override;

    // What belongs to the pixels
    void LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) override;
    void LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) override;
    void LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) override;
    HRESULT BandChanged(int32_t band, uint32_t change) override;  // stores it at once
    int64_t PixelState() override;  // 0: others have enlarged the raster, and only a part is shown
    HRESULT StoreMeasured(int64_t state, const std::vector<BandMeasurement>& measured) override;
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
    HRESULT TakeGrid(const RasterRequest& grid) override;
    HRESULT StorePlace() override;

private:
    using Work = std::function<void(PloxRasterAttr& raster)>;
    // What a stored raster has beside its pixels. Writing pixels drops it: it is taken before and put back afterwards.
    struct StoredParts {
        explicit StoredParts(const PloxRasterAttr& raster);
        bool isThematic() const;
        void putProperties(PloxRasterAttr& raster);  // into the first band's record
        void putAll(PloxRasterAttr& raster);  // and stores it
        ComPtr<IPropertySet> properties;  // of the whole raster, without the extras
        std::vector<BandExtras> extras;  // a band each, as the next two
        std::vector<String> names;
        std::vector<quv::RasterColormap> colormaps;  // without entries: none
    };
    // False also when the transaction that made the raster was aborted: the next one of its name is another one.
    bool hasRaster() const { return use && *use; }
    std::unique_ptr<PloxRasterAttr> openStored() const;  // as it is stored now; throws
    HRESULT openTable(ComPtr<ITable>& table) const;  // of attributes, likewise. DATASET_E_MISSING
    void lookForTable();  // others put one on the raster, and take it away
    HRESULT change(const Work& work);  // on the raster as it is stored, as one change
    void show(bool withBands);  // what is stored now; throws
    static TilePlace placeOf(const PloxRasterAttr& raster);
    void showPlace(PloxRasterAttr& raster);
    void setName(const wchar_t* newName);
    HRESULT storeChanges();
    HRESULT storeWithin(RasterChange& whole);  // and commits it
    void putBands(PloxRasterAttr& raster, const std::vector<uint32_t>& changes, const PropertyChanges& properties);
    void putPlace(PloxRasterAttr& raster);
    void writeAnew(PloxRasterAttr& raster, const WKSEnvelope& box, int32_t columns, int32_t rows, class RasterSource* source);
    void mosaic(PloxRasterAttr& raster, const RasterRequest& grid, double tolerance, RasterSource& source);
    HRESULT replacePixels(const Work& work);  // and shows what came of it

    std::shared_ptr<tables::TableLock> use;
    std::shared_ptr<PloxRasterAttr> stored;  // as it was read last; under the lock, as is the next
    ComPtr<IPropertySet> storedProperties;
    std::atomic<int64_t> shownVersion = 0;  // of the geodatabase
    int32_t storing = 0;  // calls that have taken changes and not stored them yet
    std::atomic<bool> hasGrid = false;
    std::atomic<bool> hasTable = false;
};

}
