#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A raster as stored in a file or geodatabase, or computed by functions. CreateFullRaster of IRasterDataset2 creates a raster to read it
// with.
struct IRasterDataset : IUnknown {
    static constexpr GUID iid = "{7ACA3D01-0629-11D2-8D24-0000F8780535}"_guid;
    // the format name, spelt like this: "TIFF", "GRID", "Cache/JPEG", …
    virtual HRESULT get_Format(BSTR* format) = 0;
    virtual HRESULT get_SensorType(BSTR* type) = 0;                            // always empty here
    virtual HRESULT get_CompressionType(BSTR* type) = 0;                       // "Unknown" if the dataset does not provide it
    virtual HRESULT CreateDefaultRaster(IRaster** raster) = 0;                 // at most the first three bands
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;                            // this and Copy are also in IDataset
    virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** dataset) = 0;
    // Opens `source` in this object: a path, or an MRF dataset as XML. E_FAIL if it cannot be opened.
    virtual HRESULT OpenFromFile(BSTR source) = 0;
    // full path, URL, or name of a subdataset
    virtual HRESULT get_CompleteName(BSTR* name) = 0;
};

// Creates rasters for reading a dataset: over all of its bands, or over selected ones.
struct IRasterDataset2 : IRasterDataset {
    static constexpr GUID iid = "{76AA6A59-25B4-4F26-9079-7A634759FED9}"_guid;
    using Extends = IRasterDataset;
    // A raster without bands, of the dataset's pixel type: add the wanted bands to it.
    virtual HRESULT CreateRaster(IRaster** raster) = 0;
    // All bands at native size and extent.
    virtual HRESULT CreateFullRaster(IRaster** raster) = 0;
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
};

// The pixels of a dataset in blocks, as rasters read and write them.
struct IRasterDataset3 : IRasterDataset2 {
    static constexpr GUID iid = "{2C046294-251C-43B4-8CFF-D80C24DEC088}"_guid;
    using Extends = IRasterDataset2;
    virtual HRESULT get_BlockWidth(int32_t* width) = 0;
    virtual HRESULT get_BlockHeight(int32_t* height) = 0;
    // The levels that can be read, built or not: 1 to 30 in this library. IRasterPyramid2 returns how many are built.
    virtual HRESULT get_MaximumPyramidLevel(int32_t* level) = 0;
    virtual HRESULT get_FirstPyramidLevel(int32_t* level) = 0;
    virtual HRESULT get_LODInfos(IRasterLODInfos** infos) = 0;                 // null: each level is half as large as the one before
    virtual HRESULT get_IsEditable(VARIANT_BOOL* editable) = 0;
    // topLeft is in pixels of `raster`, whose extent, cell size and bands apply. The block determines the pixel type.
    virtual HRESULT ReadRasterBlock(IPnt* topLeft, IRaster* raster, IPixelBlock* block) = 0;
    // mode: 1 writes pixels and masks, 2 erases all pixels that the block covers
    virtual HRESULT WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) = 0;
    // Stores all changes except edits that wait for Commit. Later reads return the changed pixels, and use new arguments and key properties
    // of functions. Forked processes see only what is stored.
    virtual HRESULT RefreshRasterBlocks() = 0;
    // Level 1 is half size, and topLeft is in pixels of the level. Of `raster`, only the bands and the selected slices are used.
    virtual HRESULT ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* raster, IPixelBlock* block) = 0;
};

// Methods that only some datasets support.
struct IRasterDataset4 : IUnknown {
    static constexpr GUID iid = "{08823C49-2DE4-4E9A-A77E-D90C1C4FDDB2}"_guid;
    virtual HRESULT RenameTo(IName* name, IDataset** dataset) = 0;             // E_NOTIMPL here
    virtual HRESULT put_Shared(VARIANT_BOOL shared) = 0;                       // E_NOTIMPL here
    virtual HRESULT get_ItemDescription(IPropertySet** description) = 0;       // the dataset's metadata at the time of the first call
};

// The cell sizes of pyramid levels, for datasets where they do not double from level to level. Not implemented in this library.
struct IRasterLODInfos : IUnknown {
    static constexpr GUID iid = "{F782FBDD-7D00-41EA-9E41-B816F774F121}"_guid;
    virtual HRESULT LevelFor(double cellWidth, double cellHeight, int32_t* level) = 0;   // S_OK when a level fits
    virtual HRESULT CellSize(int32_t level, double* width, double* height) = 0;
};

// Methods of datasets that the library uses besides IRasterDataset.
struct IRasterDatasetImpl : IUnknown {
    static constexpr GUID iid = "{38D0C7E1-18CB-49B2-B197-03E4F069EA10}"_guid;
    // Writes pixels, georeferencing, attribute table, metadata and statistics to the target.
    virtual HRESULT CopyRasterDataset(IRasterDataset* target) = 0;
    // S_FALSE and false for an image without georeferencing; the pointer may be null
    virtual HRESULT get_IsGeoreferenced(VARIANT_BOOL* georeferenced) = 0;
    // name: in, a path, or empty for the dataset's path with ".vat" appended; out, the table's name in the workspace. Geodatabases ignore
    // the input.
    virtual HRESULT CreateAttributeTableName(BSTR* name, IWorkspace** workspace) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT CanProject(ISpatialReference* target) = 0;                 // S_OK if the dataset itself can project to `target`
    // Copies the dataset to the folder, and creates the folder if only its last part is missing. An existing raster of the same name is
    // returned unchanged. asFunction: the new copy is returned as a function raster dataset.
    virtual HRESULT CopyTo(BSTR folder, int16_t asFunction, IDataset** dataset) = 0;
    // Like CopyTo, but ignores asFunction and uri.
    virtual HRESULT CopyToWithURI(BSTR folder, int16_t asFunction, VARIANT uri, IDataset** dataset) = 0;
    virtual HRESULT BuildAttributeTable(VARIANT_BOOL overwrite) = 0;           // E_NOTIMPL here
    virtual HRESULT BuildAttributeTableFromUVCM(IUnknown* values) = 0;         // E_NOTIMPL here
    // Deletes the files of a dataset on files. Has no effect on other datasets, and returns S_OK.
    virtual HRESULT DeleteSelf() = 0;
    virtual HRESULT CanResample() = 0;                                         // S_OK if the dataset itself resamples to any requested grid
    virtual HRESULT BuildAttributeTableFromUniqueValues(IUniqueValues* values) = 0;   // E_NOTIMPL here
    virtual HRESULT MergeAttributeTable(ITable* table) = 0;                    // E_NOTIMPL here
    virtual HRESULT AlterNoDataValue(VARIANT value) = 0;                       // stores it at once; computed datasets: E_NOTIMPL
    // Index 0 of a dataset that is composed of others: the raster dataset that has its statistics. Function raster datasets return
    // themselves, all other datasets of this library E_NOTIMPL.
    virtual HRESULT get_InnerItem(int32_t index, IUnknown** item) = 0;
};

// Opens and closes the files of a dataset, and determines whether they are permanent.
struct IRasterDatasetPrivate : IUnknown {
    static constexpr GUID iid = "{83370E8D-9F6B-11D2-9F35-00C04F8ED1D7}"_guid;
    virtual HRESULT Init(IRasterDataset* dataset, IWorkspace* workspace) = 0;  // E_NOTIMPL here
    virtual HRESULT Inner(IRasterDataset** dataset) = 0;                       // E_NOTIMPL here
    virtual HRESULT InnerItem(int32_t index, IRasterBand** band) = 0;          // E_NOTIMPL here
    virtual HRESULT Close() = 0;                                               // closes the files; the object remains
    virtual HRESULT Reopen() = 0;
    virtual HRESULT get_Permanent(VARIANT_BOOL* permanent) = 0;
    virtual HRESULT put_Permanent(VARIANT_BOOL permanent) = 0;
    // true while changes to the statistics, histogram, colours or key properties are not stored yet
    virtual HRESULT get_Changed(VARIANT_BOOL* changed) = 0;
    virtual HRESULT put_Changed(VARIANT_BOOL changed) = 0;
};

// Changes pixels, colours and attribute table of a stored dataset.
struct IRasterDatasetEdit : IUnknown {
    static constexpr GUID iid = "{24217915-7F69-4317-B0E0-908400E578C4}"_guid;
    // Writes the source's pixels; those outside the dataset are ignored. The source must have the dataset's cells and spatial reference,
    // otherwise E_INVALIDARG; in a geodatabase, RASTER_E_CELLSIZE if the cell size differs. Reports progress and can be cancelled, like a
    // save. In a geodatabase, invalid pixels of the source change nothing, the raster grows as needed, and tolerance is the largest allowed
    // offset between the cells of source and dataset, in cells; 0 stands for half a cell.
    virtual HRESULT WriteRaster(IRaster* source, double tolerance) = 0;
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;              // of the first band, which becomes thematic; null removes it
    // Stores a copy; datasets in memory keep the table itself. null removes it. E_NOTIMPL unless the dataset has one band, of integers.
    virtual HRESULT AlterAttributeTable(ITable* table) = 0;
};

// How a dataset is stored.
struct IRasterDatasetInfo : IUnknown {
    static constexpr GUID iid = "{DAF2B3D5-B3B6-45A1-90B2-234AB9B4866E}"_guid;
    virtual HRESULT get_StorageDef(IRasterStorageDef** definition) = 0;
    // Only the complete name; for a function raster dataset, the complete names of all stored datasets in its function tree.
    virtual HRESULT get_FileList(IStringArray** files) = 0;
};

// All files of a dataset. Implemented only by datasets on files.
struct IRasterDatasetFiles : IUnknown {
    static constexpr GUID iid = "{681DCDF0-A80B-402F-842A-DE2421B82C2C}"_guid;
    // the main file first, then those that belong to it
    virtual HRESULT get_Files(IStringArray** files) = 0;
};

// Updates derived third-party data after a Commit. Not implemented in this library.
struct IRasterDatasetExtentUpdate : IUnknown {
    static constexpr GUID iid = "{ADD783B5-A2B3-4319-9B23-1FB7FA0875AA}"_guid;
    // the envelope may be null
    virtual HRESULT Update(IEnvelope* dirtyExtent, int32_t reserved) = 0;
};

// A dataset whose parts have several resolutions. Not implemented in this library.
struct IMultiresolutionDataset : IUnknown {
    static constexpr GUID iid = "{CD075F9E-617A-4B50-8FF8-BA20A2A0E3DF}"_guid;
    virtual HRESULT put_CellSize(double size) = 0;                             // -1 while the dataset is saved
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_CellSize(double* current, double* statistics) = 0;     // statistics: the cell size for which they were computed
};

// A dataset whose files are deleted with the last object that uses it.
struct ITemporaryDataset : IUnknown {
    static constexpr GUID iid = "{256C7D49-C61B-4210-A701-783443839EB5}"_guid;
    virtual HRESULT MakePermanent() = 0;                                       // keeps the files
};

// A marker interface of tile caches: cursors read them tile by tile. Not implemented in this library.
struct IMapCacheDataset : IUnknown {
    static constexpr GUID iid = "{189CF994-1EB9-4363-A755-270EE3509578}"_guid;
};
// A marker interface of datasets that are stored in a format of their own, not computed from others.
struct INativeRasterDataset : IUnknown {
    static constexpr GUID iid = "{5C51CB03-E2D8-4866-80CD-CE6C6917CF25}"_guid;
};
// A marker interface of the names of stored raster datasets, which IName opens.
struct IRasterDatasetName : IUnknown {
    static constexpr GUID iid = "{3699EEB8-AC57-4C1A-9B22-71C2DCA5436C}"_guid;
};

// The value of a raster field in a table.
struct IRasterFieldValue : IUnknown {
    static constexpr GUID iid = "{6B2D0243-7100-4E3F-AA02-5EC12DAF6980}"_guid;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;           // may be null
    virtual HRESULT get_Raster(IRaster** raster) = 0;
};

// One of the datasets from which a raster is composed (IRasterSources, pixels/access.h).
struct IRasterSourceItem : IUnknown {
    static constexpr GUID iid = "{2656CD96-E0D0-44E7-BABD-791495796742}"_guid;
    virtual HRESULT get_DatasetName(IName** name) = 0;
};

}
