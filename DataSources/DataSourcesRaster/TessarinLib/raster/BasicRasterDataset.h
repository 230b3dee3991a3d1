#pragma once
#include "frame/api.h"
#include "platform.h"
#include "raster/ObjectLock.h"
#include "raster/RasterBandCollection.h"

inline namespace tessarin {

// Base of raster datasets. A derived class fills the members when it opens or creates its dataset, and implements the methods that are pure
// virtual here (full name, category, deleting and renaming, changing the georeferencing, reading and writing pixels). It may override the
// other virtual methods.
class TESSARIN_API BasicRasterDataset
    : public Implements<RasterBandCollection, IDataset, IRasterDataset3, IRasterDataset4, IRasterPyramid4, INativeTypeInfo, IMetadata,
                        IMetadataEdit, IGeoDataset2, IGeoDatasetSchemaEdit2, IRasterDatasetImpl, IPixelConversion, IRasterDatasetInfo,
                        IRawBlocks, IRasterDatasetPrivate, IRasterKeyProperties> {
public:
    BasicRasterDataset();
    virtual ~BasicRasterDataset();

    // Methods of this class itself, for derived classes to override.
    virtual HRESULT CreateRaster(int32_t first, int32_t count, IRaster** raster);  // with at most `count` bands, from index `first` on
    virtual HRESULT CreateRaster(int32_t band, IRaster** raster);
    virtual HRESULT get_PixelType(rstPixelType* type);
    virtual HRESULT Synchronize(IPropertySet* document, norvMetadataSyncAction action, int32_t interval);
    virtual HRESULT put_Workspace(IWorkspace* workspace);  // E_NOTIMPL
    virtual HRESULT GetVAT(ITable** table);
    virtual HRESULT PopulateProperties(IXmlPropertySet* document);  // called at the end of Synchronize, to add to the document
    virtual HRESULT Delete(bool really);  // false: does nothing

    bool IsEmpty() const { return width < 2 && height < 2; }
    bool CanVAT() const { return bandCount == 1 && pixelType < rstPixelF32; }

    // IDataset
    HRESULT get_Name(BSTR* text) override;
    HRESULT get_BrowseName(BSTR* text) override;
    HRESULT put_BrowseName(BSTR text) override;
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Subsets(IEnumDataset** subsets) override;
    HRESULT get_Workspace(IWorkspace** result) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;
    HRESULT Copy(BSTR copyName, IWorkspace* target, IDataset** copy) override;
    using IDataset::Delete;

    // IRasterDataset3
    HRESULT get_Format(BSTR* format) override;
    HRESULT get_SensorType(BSTR* type) override;
    HRESULT get_CompressionType(BSTR* type) override;
    HRESULT CreateDefaultRaster(IRaster** raster) override;
    HRESULT get_CompleteName(BSTR* text) override;
    HRESULT CreateRaster(IRaster** raster) override;
    HRESULT CreateFullRaster(IRaster** raster) override;
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override;
    HRESULT get_BlockWidth(int32_t* columns) override;
    HRESULT get_BlockHeight(int32_t* rows) override;
    HRESULT get_MaximumPyramidLevel(int32_t* level) override;
    HRESULT get_FirstPyramidLevel(int32_t* level) override;
    HRESULT get_LODInfos(IRasterLODInfos** infos) override;

    // IRasterDataset4
    HRESULT RenameTo(IName* newName, IDataset** dataset) override;
    HRESULT put_Shared(VARIANT_BOOL shared) override;
    HRESULT get_ItemDescription(IPropertySet** description) override;

    // IRasterPyramid4
    HRESULT get_Present(VARIANT_BOOL* present) override;
    HRESULT put_MinimumSize(IPnt* size) override;
    HRESULT get_MinimumSize(IPnt** size) override;
    HRESULT Create() override;
    HRESULT get_PyramidLevel(int32_t* level) override;
    HRESULT get_PyramidResamplingMethod(rstResamplingTypes* method) override;
    HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) override;
    HRESULT BuildPyramid(IPropertySet* options) override;
    HRESULT DeletePyramid() override;

    // INativeTypeInfo, IMetadata, IMetadataEdit
    HRESULT get_NativeType(INativeType** type) override;
    HRESULT get_Metadata(IPropertySet** document) override;
    HRESULT put_Metadata(IPropertySet* document) override;
    HRESULT Synchronize(norvMetadataSyncAction action, int32_t interval) override;
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override;

    // IGeoDataset2, IGeoDatasetSchemaEdit
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT get_Extent(IEnvelope** result) override;
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** result) override;
    HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) override;

    // IRasterDatasetImpl
    HRESULT CopyRasterDataset(IRasterDataset* target) override;
    HRESULT get_IsGeoreferenced(VARIANT_BOOL* georeferenced) override;
    HRESULT CreateAttributeTableName(BSTR* tableName, IWorkspace** tableWorkspace) override;
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT CanProject(ISpatialReference* target) override;
    HRESULT CopyTo(BSTR folder, int16_t asFunction, IDataset** dataset) override;
    HRESULT CopyToWithURI(BSTR folder, int16_t asFunction, VARIANT uri, IDataset** dataset) override;
    HRESULT BuildAttributeTable(VARIANT_BOOL overwrite) override;
    HRESULT BuildAttributeTableFromUVCM(IUnknown* values) override;
    HRESULT DeleteSelf() override;
    HRESULT CanResample() override;
    HRESULT BuildAttributeTableFromUniqueValues(IUniqueValues* values) override;
    HRESULT MergeAttributeTable(ITable* table) override;
    HRESULT AlterNoDataValue(VARIANT value) override;
    HRESULT get_InnerItem(int32_t index, IUnknown** item) override;

    // IPixelConversion, IRasterDatasetInfo, IRawBlocks
    HRESULT get_PixelConverter(IPixelConverter** converter) override;
    HRESULT putref_PixelConverter(IPixelConverter* converter) override;
    HRESULT get_StorageDef(IRasterStorageDef** definition) override;
    HRESULT get_FileList(IStringArray** files) override;
    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT Flush() override;

    // IRasterDatasetPrivate: all nine methods return E_NOTIMPL
    HRESULT Init(IRasterDataset* dataset, IWorkspace* datasetWorkspace) override;
    HRESULT Inner(IRasterDataset** dataset) override;
    HRESULT InnerItem(int32_t index, IRasterBand** band) override;
    HRESULT Close() override;
    HRESULT Reopen() override;
    HRESULT get_Permanent(VARIANT_BOOL* permanent) override;
    HRESULT put_Permanent(VARIANT_BOOL permanent) override;
    HRESULT get_Changed(VARIANT_BOOL* changed) override;
    HRESULT put_Changed(VARIANT_BOOL changed) override;

    // IRasterKeyProperties
    HRESULT GetProperty(BSTR key, VARIANT* value) override;
    HRESULT SetProperty(BSTR key, VARIANT value) override;
    HRESULT RemoveProperty(BSTR key) override;
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
    HRESULT GetBandProperty(BSTR key, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR key, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR key, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

    // ISaveAs2, ISaveAsImpl
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) override;
    HRESULT SaveAsRasterDataset(BSTR newName, IWorkspace* target, BSTR format, IRasterStorageDef* definition,
                                IRasterDataset** dataset) override;
    HRESULT SaveAsRasterDatasetEx(BSTR newName, IWorkspace* target, BSTR format, IRasterStorageDef* definition, IPropertySet* options,
                                  IRasterDataset** dataset) override;

protected:
    // Returns the block itself if it is large enough, otherwise a larger one with the same pixels at its top left.
    HRESULT AdjustPixeBlock(IPixelBlock* block, int32_t columns, int32_t rows, IPixelBlock** adjustedBlock);
    HRESULT CreateRasters(IMultidimensionalInfo* info, IArray** rasters);  // one full raster per slice
    HRESULT RemoveVariableProperty(const wchar_t* variable, const wchar_t* property);  // empty variable: removes it from all variables
    HRESULT PutFunctionTemplates(IArray* templates);
    HRESULT GetFunctionTemplates(IArray** templates);  // S_FALSE: there are none
    HRESULT EstimateABPP(int32_t* bits);  // actual bits per pixel; S_FALSE and 0 if the statistics do not determine them

    String GetDirectory(const FileSystemPath& path) const;  // without drive, server and leading separators
    String MakeDatasetName() const;  // an unused file name in this dataset's folder; empty if none was found

    // Copying data other than pixels to a new dataset. What the target does not support is skipped.
    HRESULT CopyVAT(IRasterDataset* target);
    HRESULT CopyMetadata(IRasterDataset* target);
    HRESULT CopyStatistics(IRasterDataset* target);
    HRESULT CopyEstimatedStatsHistograms(IRasterDataset* target);
    HRESULT SetupVAT();  // must be called after attributeTable was set

    // Parts of the metadata document.
    HRESULT UpdateBBoxInfo(IXmlPropertySet* document);
    HRESULT UpdateBandProps(IXmlPropertySet* document, int32_t bitsPerValue, String unit);
    // axis: "002" for columns, "001" for rows
    HRESULT UpdateAxisDimension(IXmlPropertySet* document, const wchar_t* axis, int32_t size, double resolution, const wchar_t* unit);
    String GetNoDataValueString();
    String GetSourceTypeString(rstRepresentationType type) const;
    String PixelTypeToString(rstPixelType type) const;
    String GetUOMSymbol() const;  // unit of the map coordinates

    ComPtr<IWorkspace> workspace;
    ComPtr<IUnknown> ownerObject;  // for derived classes
    BString completeName{L""}, name{L""}, browseName{L""};
    ComPtr<IPnt> minimumSize;  // smaller rasters need no pyramids
    rstResamplingTypes pyramidResamplingMethod = rstResampleUnknown;
    int32_t pyramidLevel = 0, maximumPyramidLevel = 30, firstPyramidLevel = 1;  // levels built; highest and first level that can be read
    int32_t bandCount = 0;
    double spareFactorX = 1.0, spareFactorY = 1.0;  // for derived classes
    int32_t blockWidth = 0, blockHeight = 0;
    ComPtr<ISpatialReference> spatialReference;
    ComPtr<IGeodataXform> geodataXform;
    ComPtr<IEnvelope> extent, nativeExtent;  // in map and in image space
    ComPtr<ITable> attributeTable;
    ComPtr<IRasterFormatRegistration> formatCatalogue;
    ComPtr<IAttributeTableRegistry> tableRegistry;
    ComPtr<IPixelConverter> pixelConverter;
    ComPtr<IPropertySet> metadata;  // a clone of the last document that was set
    ComPtr<IPropertySet> propertySet, itemDescription;  // created on first use
    mutable ObjectLock lock;

private:
    HRESULT createNativeRaster(IRaster** raster);  // all bands; in image space unless the transform is an identity
    HRESULT makePropertySet(ComPtr<IPropertySet>& properties);
    ComPtr<IRasterBand> bandAt(int32_t index) const;  // null if the index is out of range
    template <class I> ComPtr<I> fullNameAs();
};
}
