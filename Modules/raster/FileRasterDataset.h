#pragma once
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/SliceStore.h"
#include "Modules/raster/StoredRasterDataset.h"
#include "objects/workspace/FolderPath.h"

inline namespace tessarin {

// A raster file, read and written through GDAL. A new object is closed until it opens or creates a file.
class FileRasterDataset final
    : public ComObject<FileRasterDataset, StoredRasterDataset, IGdalDataset, IRasterDatasetFiles, IPyramidBuilder, IRadarDataset,
                       IMultidimensionalDataset3, IMultidimensionalRasterDataset, IDatasetReplacement>,
      private GdalFile::User {
public:
    ~FileRasterDataset() override;
    bool answers(const GUID& iid) const;
    const std::shared_ptr<SliceStore>& Slices() const { return slices; }  // null: there are none

    // IRasterDatasetInit, IGdalDataset
    using StoredRasterDataset::Create;
    HRESULT Open(IWorkspace* owner, BSTR datasetName) override;
    HRESULT Create(IWorkspace* owner, BSTR datasetName, BSTR datasetFormat, IPoint* lowerLeft, int32_t columns, int32_t rows,
                   double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType pixels, ISpatialReference* reference,
                   VARIANT_BOOL keep, IRasterStorageDef* definition) override;
    HRESULT Open(BSTR path, int32_t options) override;
    HRESULT OpenBytes(VARIANT bytes, IUnknown* reserved, IUnknown* reserved2) override;
    HRESULT GetMetadata(BSTR domain, IPropertySet** items) override;
    HRESULT OpenFromFile(BSTR source) override;

    // StoredRasterDataset
    void LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) override;
    void LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) override;
    void LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) override;
    HRESULT BandChanged(int32_t band, uint32_t change) override;
    bool HasAttributeTable() const override;
    HRESULT GetVAT(ITable** table) override;
    HRESULT AlterAttributeTable(ITable* table) override;
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override;
    HRESULT RefreshRasterBlocks() override;
    HRESULT AlterNoDataValue(VARIANT value) override {  // a new file stores it once it has pixels
        return file && file->IsBlank() ? PutNoDataValue(value) : StoredRasterDataset::AlterNoDataValue(value);
    }
    HRESULT CommitBands() override;
    HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) override;
    HRESULT get_CompressionType(BSTR* text) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT GetProperty(BSTR key, VARIANT* value) override;

    // Pyramids
    HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) override;
    HRESULT Build(int32_t level, rstResamplingTypes method, int32_t compressionType, int32_t compressionQuality, VARIANT_BOOL reserved,
                  int32_t reserved2) override;

    // The file as a whole
    HRESULT get_Files(IStringArray** files) override;
    HRESULT get_FullName(IName** fullName) override;
    HRESULT Copy(BSTR copyName, IWorkspace* target, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    HRESULT Delete(bool throughWorkspace) override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;
    HRESULT Replace(BSTR oldName) override;
    HRESULT Close() override;
    HRESULT Reopen() override;
    HRESULT put_Permanent(VARIANT_BOOL value) override;

    // IRadarDataset
    HRESULT get_SupportData(IRadarSupportData** data) override;
    HRESULT CreateSupportData(IRadarSupportData** data) override;

    // IMultidimensionalDataset3, IMultidimensionalRasterDataset
    HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* newInfo) override;
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override;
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
    using StoredRasterDataset::CreateRasters;
    HRESULT CreateRasters(IArray** rasters) override;

protected:
    HRESULT StoreGeoreferencing() override;
    void PixelsWritten(std::span<const int32_t> bandIndexes) override;
    int32_t FindSlice(const RasterRequest& request) const override;

private:
    void StoreChanges() override;
    void PixelsChanged(std::span<const int32_t> bands) override;
    void FileRenamed() override;
    void ResetAfterFork() override;
    HRESULT storeAll();
    DatasetChanges takeChanges();
    void refreshMetadata();  // adopts what others have stored since the file was opened
    std::vector<Variant> storedNoData(GDALDataset& dataset) const;  // of each band
    static rstResamplingTypes pyramidMethodOf(GDALDataset& dataset);
    void rebuildLevels();
    void restoreChanges(DatasetChanges&& changes);  // marks them as changed again: they could not be stored
    // Read and change the metadata: in the file or its side-car, for multidimensional data always in the latter.
    HRESULT inspect(const std::function<HRESULT(GDALDataset&)>& visit);
    HRESULT alter(const std::function<CPLErr(GDALDataset&)>& edit, ItemStorage storage);
    void inspectBand(int32_t band, const std::function<void(GDALRasterBand*)>& visit);
    GdalFile::Shape sliceShape() const { return {slices->columns, slices->rows, 1, slices->type}; }
    std::recursive_mutex storeMutex;  // if another object opens the file, its thread stores the changes of this object
    String pathBeside(BSTR otherName) const;
    HRESULT moveTo(BSTR otherName, HRESULT (GdalFile::*move)(const String&));
    bool isOneFolder() const;
    HRESULT explainWriteFailure(HRESULT result) const;
    HRESULT openFile(const String& path, std::string& reason);
    HRESULT describe(std::string& reason);
    void readBlockSize(GDALDataset& dataset);
    void setName(const String& path);
    void lookForTable();
    void passNoDataToFile();
    bool opensSlices(const String& path) const;
    HRESULT describeSlices();
    HRESULT storeSlices();

    std::shared_ptr<GdalFile> file;
    workspaces::FolderPath ownFolder;  // the folder of completeName
    std::atomic<int64_t> writesSeen = 0;  // number of writes by other processes when this object last read the file
    String compression, bytesName, storedSupportData;
    std::vector<std::pair<BString, Variant>> radarProperties;  // from radar data; properties that were set take precedence
    bool hasTable = false, canTakeSupportData = false;
    ComPtr<IRadarSupportData> supportData;
    std::vector<String> productFiles;  // of a radar product, whose image GDAL opens as a VRT document
    std::shared_ptr<SliceStore> slices;  // of multidimensional data; `file` then only stores their metadata
    ComPtr<IMultidimensionalInfo> info;
};
}
