#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IRasterDataset : IUnknown {
    static constexpr GUID iid = "{7ACA3D01-0629-11D2-8D24-0000F8780535}"_guid;
    // "TIFF", "GRID", "Cache/JPEG", …; some callers compare exactly
    virtual HRESULT get_Format(BSTR* format) = 0;
    virtual HRESULT get_SensorType(BSTR* type) = 0;
    virtual HRESULT get_CompressionType(BSTR* type) = 0;                       // "Unknown" when not told
    virtual HRESULT CreateDefaultRaster(IRaster** raster) = 0;                 // at most the first three bands
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;                            // CanCopy and Copy are the functions of IDataset
    virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** dataset) = 0;
    // opens a closed dataset object: a path, or the XML text of an MRF dataset; E_FAIL
    virtual HRESULT OpenFromFile(BSTR source) = 0;
    // full path, URL or subdataset name; also asked through IDataset's object
    virtual HRESULT get_CompleteName(BSTR* name) = 0;
};

struct IRasterDataset2 : IRasterDataset {
    static constexpr GUID iid = "{76AA6A59-25B4-4F26-9079-7A634759FED9}"_guid;
    using Extends = IRasterDataset;
    // WITHOUT bands, with the dataset's pixel type; the caller appends bands
    virtual HRESULT CreateRaster(IRaster** raster) = 0;
    // all bands, native size and extent, transform; preferred wherever offered
    virtual HRESULT CreateFullRaster(IRaster** raster) = 0;
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
};

// The road of every pixel between a raster and its dataset.
struct IRasterDataset3 : IRasterDataset2 {
    static constexpr GUID iid = "{2C046294-251C-43B4-8CFF-D80C24DEC088}"_guid;
    using Extends = IRasterDataset2;
    virtual HRESULT get_BlockWidth(int32_t* width) = 0;
    virtual HRESULT get_BlockHeight(int32_t* height) = 0;
    virtual HRESULT get_MaximumPyramidLevel(int32_t* level) = 0;
    virtual HRESULT get_FirstPyramidLevel(int32_t* level) = 0;
    virtual HRESULT get_LODInfos(IRasterLODInfos** infos) = 0;                 // null unless the levels are not powers of two
    virtual HRESULT get_IsEditable(VARIANT_BOOL* editable) = 0;
    // Corner and block are in the asking raster's pixel space: its extent, cell size and bands. The pixel type is the block's.
    virtual HRESULT ReadRasterBlock(IPnt* topLeft, IRaster* asking, IPixelBlock* block) = 0;
    // 1 writes pixels and masks, 2 erases
    virtual HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* asking, int32_t mode, IPixelBlock* block) = 0;
    // flushes; later reads see the stored pixels, new arguments, new key properties. Forked processes see what is stored, not what waits
    virtual HRESULT RefreshRasterBlocks() = 0;
    // Level 1 is half size; the corner counts that level's pixels; only the bands and the multidimensional definition of the asking raster
    // matter.
    virtual HRESULT ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* asking, IPixelBlock* block) = 0;
};

struct IRasterDataset4 : IUnknown {
    static constexpr GUID iid = "{08823C49-2DE4-4E9A-A77E-D90C1C4FDDB2}"_guid;
    virtual HRESULT RenameTo(IName* name, IDataset** dataset) = 0;             // E_NOTIMPL in the base
    virtual HRESULT put_Shared(VARIANT_BOOL shared) = 0;                       // E_NOTIMPL in the base
    virtual HRESULT get_ItemDescription(IPropertySet** description) = 0;
};

struct IRasterLODInfos : IUnknown {
    static constexpr GUID iid = "{F782FBDD-7D00-41EA-9E41-B816F774F121}"_guid;
    virtual HRESULT LevelFor(double cellWidth, double cellHeight, int32_t* level) = 0;    // S_OK when a level fits; the caller presets -1
    virtual HRESULT CellSize(int32_t level, double* width, double* height) = 0;
};

// What the library asks of a dataset beyond IRasterDataset.
struct IRasterDatasetImpl : IUnknown {
    static constexpr GUID iid = "{38D0C7E1-18CB-49B2-B197-03E4F069EA10}"_guid;
    virtual HRESULT CopyRasterDataset(IRasterDataset* target) = 0;
    // S_FALSE and false for a picture without map position; the pointer may be null
    virtual HRESULT get_IsGeoreferenced(VARIANT_BOOL* georeferenced) = 0;
    virtual HRESULT CreateAttributeTableName(BSTR* name, IWorkspace** workspace) = 0;   // name in and out
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT CanProject(ISpatialReference* target) = 0;                 // S_OK when the dataset projects by itself
    virtual HRESULT CopyTo(BSTR folder, int16_t asFunction, IDataset** dataset) = 0;
    virtual HRESULT CopyToWithURI(BSTR folder, int16_t asFunction, VARIANT uri, IDataset** dataset) = 0;
    virtual HRESULT BuildAttributeTable(VARIANT_BOOL overwrite) = 0;           // the four table builders: E_NOTIMPL in the base
    virtual HRESULT BuildAttributeTableFromUVCM(IUnknown* values) = 0;
    virtual HRESULT DeleteSelf() = 0;
    virtual HRESULT CanResample() = 0;
    virtual HRESULT BuildAttributeTableFromUniqueValues(IUniqueValues* values) = 0;
    virtual HRESULT MergeAttributeTable(ITable* table) = 0;
    virtual HRESULT AlterNoDataValue(VARIANT value) = 0;
    // of a dataset made of others: item 0 is the raster dataset to take statistics from;
    virtual HRESULT get_InnerItem(int32_t index, IUnknown** item) = 0;
};                                                                             // E_NOTIMPL in the base

// Dataset change interface. The base answers E_NOTIMPL to all nine.
struct IRasterDatasetPrivate : IUnknown {
    static constexpr GUID iid = "{83370E8D-9F6B-11D2-9F35-00C04F8ED1D7}"_guid;
    virtual HRESULT Init(IRasterDataset* dataset, IWorkspace* workspace) = 0;
    virtual HRESULT Inner(IRasterDataset** dataset) = 0;
    virtual HRESULT InnerItem(int32_t index, IRasterBand** band) = 0;
    virtual HRESULT Close() = 0;                                               // releases the file; the object stays
    virtual HRESULT Reopen() = 0;
    virtual HRESULT get_Permanent(VARIANT_BOOL* permanent) = 0;
    virtual HRESULT put_Permanent(VARIANT_BOOL permanent) = 0;
    virtual HRESULT get_Changed(VARIANT_BOOL* changed) = 0;
    // true after a band's statistics, histogram or colormap changed; every concrete dataset
    virtual HRESULT put_Changed(VARIANT_BOOL changed) = 0;
};                                                                             // answers S_OK, or the change is refused with E_UNEXPECTED
// put_Workspace (IWorkspace*), the twelfth of the family, is a virtual operation of BasicRasterDataset itself.

// Changes what belongs to the stored dataset.
struct IRasterDatasetEdit : IUnknown {
    static constexpr GUID iid = "{24217915-7F69-4317-B0E0-908400E578C4}"_guid;
    // all pixels of the source, with the library's SaveAs between rasters (progress, cancelling); tolerance 0.0
    virtual HRESULT WriteRaster(IRaster* source, double tolerance) = 0;
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;              // a failure ends a save
    virtual HRESULT AlterAttributeTable(ITable* table) = 0;                    // stores a copy as the dataset's value attribute table
};

struct IRasterDatasetInfo : IUnknown {
    static constexpr GUID iid = "{DAF2B3D5-B3B6-45A1-90B2-234AB9B4866E}"_guid;
    virtual HRESULT get_StorageDef(IRasterStorageDef** definition) = 0;
    virtual HRESULT get_FileList(IStringArray** files) = 0;                    // the complete name alone
};

struct IRasterDatasetFiles : IUnknown {
    static constexpr GUID iid = "{681DCDF0-A80B-402F-842A-DE2421B82C2C}"_guid;
    // all files behind the dataset, side-cars included, main file first
    virtual HRESULT get_Files(IStringArray** files) = 0;
};

struct IRasterDatasetExtentUpdate : IUnknown {
    static constexpr GUID iid = "{ADD783B5-A2B3-4319-9B23-1FB7FA0875AA}"_guid;
    // brings derived data up to date after a commit; the envelope may be null
    virtual HRESULT Update(IEnvelope* dirtyExtent, int32_t reserved) = 0;
};

// A dataset whose parts have several resolutions. Without the interface the cell size is 0.
struct IMultiresolutionDataset : IUnknown {
    static constexpr GUID iid = "{CD075F9E-617A-4B50-8FF8-BA20A2A0E3DF}"_guid;
    virtual HRESULT put_CellSize(double size) = 0;                             // -1.0 for the span of a save
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_CellSize(double* current, double* statistics) = 0;     // the second is the cell size of the statistics
};

// Temporary-dataset interface: answered by datasets whose files go with the last object on them.
struct ITemporaryDataset : IUnknown {
    static constexpr GUID iid = "{256C7D49-C61B-4210-A701-783443839EB5}"_guid;
    virtual HRESULT MakePermanent() = 0;                                       // the files then outlive the object
};

// Marks. Only their presence counts.
struct IMapCacheDataset : IUnknown {                                           // a tile cache: the default cursor walks its blocks
    static constexpr GUID iid = "{189CF994-1EB9-4363-A755-270EE3509578}"_guid;
};
// native-dataset interface: stored in its own format, not computed from others
struct INativeRasterDataset : IUnknown {
    static constexpr GUID iid = "{5C51CB03-E2D8-4866-80CD-CE6C6917CF25}"_guid;
};
struct IRasterDatasetName : IUnknown {                                         // the name of a stored raster dataset, opened through IName
    static constexpr GUID iid = "{3699EEB8-AC57-4C1A-9B22-71C2DCA5436C}"_guid;
};

// The value of a raster field of a table.
struct IRasterFieldValue : IUnknown {
    static constexpr GUID iid = "{6B2D0243-7100-4E3F-AA02-5EC12DAF6980}"_guid;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;           // may be null
    virtual HRESULT get_Raster(IRaster** raster) = 0;
};

// One source of a raster: the items of the list of IRasterSources.
struct IRasterSourceItem : IUnknown {
    static constexpr GUID iid = "{2656CD96-E0D0-44E7-BABD-791495796742}"_guid;
    virtual HRESULT get_DatasetName(IName** name) = 0;
};

}
