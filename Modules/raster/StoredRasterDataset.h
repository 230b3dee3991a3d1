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

// Base of the datasets that store pixels: in files, in memory, in geodatabases. A derived class opens or creates the storage, then calls
// SetBands and SetGrid. This class produces the blocks that rasters request from the native pixels of the storage.
class StoredRasterDataset : public Implements<BasicRasterDataset, IRasterDatasetInit, IRasterDatasetEdit, INativeRasterDataset,
                                              IDatasetStatistics, IImageCoordinateMode, ITemporaryDataset> {
public:
    bool answers(const GUID& iid) const;  // ITemporaryDataset only while it is not permanent

    // Reads pixels of any level; the corner is in pixels of that level. A block that crosses an edge is filled as far as the dataset
    // extends; every mask bit is written. The block has a plane for each band and may be of any pixel type.
    HRESULT ReadNative(const PixelWindow& corner, std::span<const int32_t> bandIndexes, IPixelBlock* block);
    // Provides access to the pixels of a raster's bands, and their extent, in their current state: the dataset may grow while it is read.
    // The dataset must outlive `pixels`.
    HRESULT GetNativePixels(const RasterRequest& request, NativePixels& pixels, WKSEnvelope& extent);
    HRESULT WriteNative(int32_t column, int32_t row, std::span<const int32_t> bandIndexes, bool erase, IPixelBlock* block);
    PixelWindow CornerOf(int32_t blockColumn, int32_t blockRow, int32_t level) const;  // of a storage block

    // Load what is stored with the pixels. The bands cache the result, which stays null if there is none.
    virtual void LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics);
    virtual void LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram);
    virtual void LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap);
    virtual bool HasAttributeTable() const;
    virtual HRESULT CommitBands();
    virtual HRESULT BandChanged(int32_t band, uint32_t change);  // flags of StoredRasterBand::Change that are to be stored

    // To compute statistics, call PixelState, read the pixels, and pass the state on with the results: one per band, starting with the
    // first. They are discarded if the state has changed by then.
    virtual int64_t PixelState();
    virtual HRESULT StoreStatistics(int64_t state, const std::vector<ComputedStatistics>& results);
    int64_t PixelChanges() const { return pixelChanges; }  // changes of the pixels that this object shows, or of their NoData values
    void CountPixelChange() { ++pixelChanges; }

    // Exists during each step that sets or stores properties of the dataset, on any thread. What other threads read from the storage
    // meanwhile is older, and does not replace these properties.
    class MetadataUpdate {
    public:
        explicit MetadataUpdate(StoredRasterDataset& dataset) : dataset(dataset) { ++dataset.updatesBegun; }
        ~MetadataUpdate() { ++dataset.updatesEnded; }
        MetadataUpdate(const MetadataUpdate&) = delete;
        MetadataUpdate& operator=(const MetadataUpdate&) = delete;
    private:
        StoredRasterDataset& dataset;
    };
    uint64_t MetadataVersion() const;  // 0 while there is a MetadataUpdate
    bool IsCurrent(uint64_t version) const { return version != 0 && version == updatesBegun; }  // no MetadataUpdate has begun since

    // Create() builds the pyramid; the overloads with arguments create the dataset.
    using BasicRasterDataset::Create;
    using IRasterDatasetInit::Create;

    // IRasterDataset3
    HRESULT get_Format(BSTR* result) override;
    HRESULT OpenFromFile(BSTR source) override;
    using BasicRasterDataset::CreateRaster;
    HRESULT CreateFullRaster(IRaster** raster) override;
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;
    HRESULT ReadRasterBlock(IPnt* topLeft, IRaster* raster, IPixelBlock* block) override;
    HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) override;
    HRESULT RefreshRasterBlocks() override;
    HRESULT ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* raster, IPixelBlock* block) override;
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

    // IRasterPyramid4: build all levels, or delete them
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

    // IRasterKeyProperties: stores what is set, for bands too
    HRESULT SetProperty(BSTR key, VARIANT value) override;
    HRESULT RemoveProperty(BSTR key) override;
    HRESULT GetBandProperty(BSTR key, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR key, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR key, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

protected:
    // A dataset without a grid takes that of the first raster that writes to it: the derived class creates the storage and calls SetGrid.
    virtual HRESULT AdoptGrid(const RasterRequest& grid);
    virtual void PixelsWritten(std::span<const int32_t> bandIndexes);  // their statistics are outdated
    // Writes the pending edits of all bands, then calls `finish`. The bands discard their edits only if all of this succeeds.
    HRESULT commitEdits(const std::function<HRESULT()>& finish);
    virtual int32_t FindSlice(const RasterRequest& request) const;  // which slice of multidimensional data a raster shows
    virtual HRESULT StoreGeoreferencing();  // after the spatial reference or the transform was altered

    void SetBands(const std::vector<BandDescription>& descriptions);  // also names them; duplicate names get the band's number appended
    // Sets the transform from image space to map coordinates, and the pixel grid in image space. With an identity transform, the native
    // extent is the map extent. Other threads may be reading: a new store is set together with its grid; null keeps the old one.
    HRESULT SetGrid(int32_t columns, int32_t rows, IGeodataXform* xform, const WKSEnvelope& native,
                    std::shared_ptr<PixelStore> newStore = nullptr);
    HRESULT SetMapGrid(int32_t columns, int32_t rows, const WKSEnvelope& box, ISpatialReference* reference,
                       std::shared_ptr<PixelStore> newStore = nullptr);
    // Adopts what others have stored since: the NoData value of each band, and properties. version: MetadataVersion() before these were
    // read. Returns false if properties were set or stored here meanwhile.
    bool AdoptMetadata(const std::vector<Variant>& noData, uint64_t version);
    void ResetState();  // clears bands, storage and georeferencing: the dataset is closed
    void closeAttributeTable();  // the attribute table is opened again on next use, at its current location

    HRESULT bandProperties(int32_t band, ComPtr<IPropertySet>& properties, bool make);  // the live property set; S_FALSE: none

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

    struct NativeGrid {  // a snapshot: datasets grow while they are read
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
