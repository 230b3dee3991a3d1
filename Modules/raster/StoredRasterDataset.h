#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <vector>
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/PropertyChanges.h"
#include "Modules/raster/StoredRasterBand.h"
#include "raster/raster.h"
#include "raster/BasicRasterDataset.h"

inline namespace tessarin {

class RasterRequest;
struct NativePixels;

// Datasets with pixels of their own: in files, in memory, in geodatabases. A derived class opens or creates the place of the pixels, then
// calls SetBands and Place. Everything that a raster asks for is made here from the native pixels of the store.
class StoredRasterDataset : public Implements<BasicRasterDataset, IRasterDatasetInit, IRasterDatasetEdit, INativeRasterDataset,
                                              IDatasetStatistics, IImageCoordinateMode, ITemporaryDataset> {
public:
    bool answers(const GUID& iid) const;  // ITemporaryDataset only while it is not permanent

    // Reads native pixels of any level, in which the corner is counted too. A block over an edge is filled as far as the dataset goes;
    // every mask bit is written. The block has a plane for each band and may be of any pixel type.
    HRESULT ReadNative(const PixelWindow& corner, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    // Gives the pixels of a raster's bands and their extent as they are at this moment: the dataset may grow while it is read, and must
    // outlive them.
    HRESULT GetNativePixels(const RasterRequest& request, NativePixels& pixels, WKSEnvelope& extent);
    HRESULT WriteNative(int32_t column, int32_t row, std::span<const int32_t> bandIndexes, bool erase, IPixelBlock* block);
    PixelWindow CornerOf(int32_t blockColumn, int32_t blockRow, int32_t level) const;  // of a storage block

    // Load what is stored with the pixels. The bands cache the result, which stays null if there is none.
    virtual void LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics);
    virtual void LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram);
    virtual void LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap);
    virtual bool HasAttributeTable() const;
    virtual HRESULT CommitBands();
    virtual HRESULT BandChanged(int32_t band, uint32_t change);  // a StoredRasterBand::Change was put, and is to be stored

    // To measure bands, ask for the state, read the pixels, and hand the state in with the results: one for each band, from the first on.
    // These are left out when the state is another one by then.
    virtual int64_t PixelState();
    virtual HRESULT StoreMeasured(int64_t state, const std::vector<BandMeasurement>& measured);
    int64_t PixelChanges() const { return pixelChanges; }  // of those that this object shows, or of their NoData values
    void CountPixelChange() { ++pixelChanges; }

    // Around each step that puts a value on the dataset, or stores some. Threads share it: what another one reads of the store meanwhile is
    // older, and does not take their place.
    class MetadataUpdate {
    public:
        explicit MetadataUpdate(StoredRasterDataset& dataset) : dataset(dataset) { ++dataset.updatesBegun; }
        ~MetadataUpdate() { ++dataset.updatesEnded; }
        MetadataUpdate(const MetadataUpdate&) = delete;
        MetadataUpdate& operator=(const MetadataUpdate&) = delete;
    private:
        StoredRasterDataset& dataset;
    };
    uint64_t MetadataVersion() const;  // 0: there is such a step now
    bool IsCurrent(uint64_t version) const { return version != 0 && version == updatesBegun; }  // and there was none since

    // The one without arguments builds the pyramid, the others make the dataset.
    using BasicRasterDataset::Create;
    using IRasterDatasetInit::Create;

    // IRasterDataset3
    HRESULT get_Format(BSTR* result) override;
    HRESULT OpenFromFile(BSTR source) override;
    using BasicRasterDataset::CreateRaster;
    HRESULT CreateFullRaster(IRaster** raster) override;
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;
    HRESULT ReadRasterBlock(IPnt* topLeft, IRaster* asking, IPixelBlock* block) override;
    HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* asking, int32_t mode, IPixelBlock* block) override;
    HRESULT RefreshRasterBlocks() override;
    HRESULT ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* asking, IPixelBlock* block) override;
    HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;

    // IGeoDatasetSchemaEdit2
    HRESULT AlterSpatialReference(ISpatialReference* reference) override;
    HRESULT AlterGeodataXform(IGeodataXform* xform) override;

    // IDataset
    HRESULT get_FullName(IName** fullName) override;
    HRESULT get_Category(BSTR* category) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    using BasicRasterDataset::Delete;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;
    HRESULT put_Workspace(IWorkspace* newWorkspace) override;

    // IRasterPyramid4: all levels, and none
    using BasicRasterDataset::BuildPyramid;
    HRESULT BuildPyramid(IPropertySet* options) override;
    HRESULT DeletePyramid() override;

    // IRasterDatasetEdit, IDatasetStatistics, IImageCoordinateMode, ITemporaryDataset
    HRESULT WriteRaster(IRaster* source, double tolerance) override;
    HRESULT AlterColormap(IRasterColormap* colormap) override;
    HRESULT AlterAttributeTable(ITable* table) override;
    HRESULT ComputeStatistics(int32_t reserved) override;
    HRESULT put_ImageCoordinates(VARIANT_BOOL enabled) override;
    HRESULT get_ImageCoordinates(VARIANT_BOOL* enabled) override;
    HRESULT MakePermanent() override;

    // IRasterDatasetPrivate
    HRESULT get_Permanent(VARIANT_BOOL* result) override;
    HRESULT put_Permanent(VARIANT_BOOL value) override;
    HRESULT get_Changed(VARIANT_BOOL* result) override;
    HRESULT put_Changed(VARIANT_BOOL value) override;

    // IRasterKeyProperties: what is set stays, for bands too
    HRESULT SetProperty(BSTR key, VARIANT value) override;
    HRESULT RemoveProperty(BSTR key) override;
    HRESULT GetBandProperty(BSTR key, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR key, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR key, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

protected:
    // A dataset without a grid takes that of the first raster that writes: the derived class makes room for the pixels and calls Place.
    virtual HRESULT TakeGrid(const RasterRequest& grid);
    virtual void PixelsWritten(std::span<const int32_t> bandIndexes);  // statistics of them are no longer true
    // Writes the pending edits of the bands, then finishes. No band forgets its own before all of that went well.
    HRESULT commitEdits(const std::function<HRESULT()>& finish);
    virtual int32_t FindSlice(const RasterRequest& request) const;  // which slice of multidimensional data a raster shows
    virtual HRESULT StorePlace();  // after the spatial reference or the transform was altered

    void SetBands(const std::vector<BandDescription>& descriptions);  // also the names: equal ones get their number behind them
    // Image to map and the pixel grid in image space. An identity transform means that the native extent is the map extent.
    // Other threads may be reading: a new store comes with the grid that it belongs to. None: the old one stays.
    HRESULT Place(int32_t columns, int32_t rows, IGeodataXform* xform, const WKSEnvelope& native,
                  std::shared_ptr<PixelStore> newStore = nullptr);
    HRESULT PlaceOnMap(int32_t columns, int32_t rows, const WKSEnvelope& box, ISpatialReference* reference,
                       std::shared_ptr<PixelStore> newStore = nullptr);
    // Takes over what others have stored since: the NoData value of each band, and properties. version: the one before these were read.
    // False when something was put here meanwhile.
    bool TakeStored(const std::vector<Variant>& noData, uint64_t version);
    void Forget();  // bands and place: the dataset is closed
    void forgetTable();  // it is opened again where it lies by then

    HRESULT bandProperties(int32_t band, ComPtr<IPropertySet>& properties, bool make);  // the live set; S_FALSE: none

    std::vector<StoredRasterBand*> storedBands;  // those of `bands`, which own them
    std::shared_ptr<PixelStore> store;
    String format;
    bool permanent = true, hasChanges = false, imageCoordinates = false;
    PropertyChanges changedProperties;

private:
    std::atomic<uint64_t> updatesBegun = 1, updatesEnded = 1;
    std::atomic<int64_t> pixelChanges = 1;
    struct Reading { int32_t thread; float row; };
    std::atomic<Reading> lastReading;

    struct NativeGrid {  // of one moment: datasets grow while they are read
        std::shared_ptr<PixelStore> store;
        int32_t width = 0, height = 0;
        WKSEnvelope extent;
    };
    NativeGrid nativeGrid() const;
    bool isFreeOfNoData(const VARIANT& noData, std::span<const int32_t> bandIndexes, IPixelBlock* block) const;
    HRESULT readStored(const NativeGrid& grid, const PixelWindow& corner, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    HRESULT readResampled(const NativeGrid& grid, double column, double row, double cellWidth, double cellHeight, int32_t slice,
                          rstResamplingTypes method, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    HRESULT writeStored(const NativeGrid& grid, int32_t column, int32_t row, std::span<const int32_t> bandIndexes, bool erase,
                        IPixelBlock* block);
    HRESULT propertyAltered(const wchar_t* name, int32_t band = PropertyChanges::ofDataset);
};
}
