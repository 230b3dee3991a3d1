#pragma once
#include <initializer_list>
#include <utility>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A raster dataset whose pixels a function computes while they are read.
struct IFunctionRasterDataset : IUnknown {
    static constexpr GUID iid = "{8ACCD1A4-1F81-42A8-AC88-B27564EB84DD}"_guid;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;            // of the bound function; E_PENDING without one
    virtual HRESULT Init(IRasterFunction* function, IUnknown* arguments) = 0;       // binds at once
    virtual HRESULT get_Function(IRasterFunction** function) = 0;      // may be a template
    virtual HRESULT put_Function(IRasterFunction* function) = 0;       // like put_Arguments, binds at the next use
    virtual HRESULT get_Arguments(IUnknown** arguments) = 0;
    virtual HRESULT put_Arguments(IUnknown* arguments) = 0;
    // The live property set, or null. "CatalogPath" (a string), "DataType" and others.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;      // null allowed
    virtual HRESULT get_SourceDatasets(IArray** datasets) = 0;         // all in its function tree; never null after Init
    // Returns the datasets with this "RasterTypeID", among this dataset and those in its function tree.
    virtual HRESULT FindMembers(IUID* rasterType, IArray** members) = 0;
};

// The name of a function raster dataset. It provides the function and its arguments without opening the dataset. Also implements IName,
// IDatasetName, IPersistStream, INativeTypeInfo, IMetadata and IMetadataEdit; the metadata document is stored as "Metadata" in the property
// set.
struct IFunctionRasterDatasetName : IUnknown {
    static constexpr GUID iid = "{5769D656-8973-4D0C-81CB-ACF0AC035AC2}"_guid;
    virtual HRESULT get_Function(IRasterFunction** function) = 0;
    virtual HRESULT put_Function(IRasterFunction* function) = 0;
    virtual HRESULT get_Arguments(IUnknown** arguments) = 0;
    virtual HRESULT put_Arguments(IUnknown* arguments) = 0;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;
    virtual HRESULT get_Path(BSTR* path) = 0;                          // its file (".wvf"); folder = workspace name, file = dataset name
    virtual HRESULT put_Path(BSTR path) = 0;
    virtual HRESULT put_BrowseName(BSTR name) = 0;                     // empty: the file's name without extension, else the function's name
};

struct IFunctionRasterDatasetRefresh : IUnknown {  // recomputes the description of the dataset after its inputs changed
    static constexpr GUID iid = "{6BE94D26-3D8A-4023-A12B-D51F63ED6370}"_guid;
    virtual HRESULT Refresh() = 0;
};
struct ISynchronizedDataset : IUnknown {  // for datasets with their own way to synchronise; not implemented in this library
    static constexpr GUID iid = "{86E377A1-11EE-4081-91F3-F89029863F50}"_guid;
    virtual HRESULT Synchronize() = 0;
};
struct ICacheMaintainedDataset : IUnknown {  // fills and clears the caches of a dataset and of those in its function tree
    static constexpr GUID iid = "{7378066C-4CB5-4DAE-AA10-0501EEB8E866}"_guid;
    virtual HRESULT RefreshCache() = 0;
    virtual HRESULT ClearCache() = 0;
};

inline constexpr GUID CLSID_FunctionRasterDataset = "{D0CC7770-AA1A-4FE3-BD82-1D8BB7B3781F}"_guid;
inline constexpr GUID CLSID_FunctionRasterDatasetName = "{CFDFCBF4-048C-48A8-A016-BFE53A463F28}"_guid;

// Creates arguments with the given values, in that order.
HRESULT CreateFunctionArguments(std::initializer_list<std::pair<const wchar_t*, Variant>> values, IRasterFunctionArguments** arguments);

// Creates a function raster dataset that is bound to a new function of the given class; properties may be null. Fails if Init does; dataset
// is then null.
HRESULT CreateFunctionDataset(const GUID& functionClass, IUnknown* arguments, IPropertySet* properties, IFunctionRasterDataset** dataset);

bool isFunctionFile(const wchar_t* path);  // .wvf and .wvfx, by name only

struct ISelfRewritingPaths : IUnknown {  // for objects that list and rewrite their paths themselves; not implemented in this library
    static constexpr GUID iid = "{0D934BCB-0A64-4BD5-811C-CE49C4384AFA}"_guid;
    virtual HRESULT ReplacePaths(IStringArray* oldPaths, IStringArray* newPaths) = 0;   // S_OK if any path was rewritten, otherwise S_FALSE
    virtual HRESULT ListPaths(IPathQueryOptions* options, IStringArray** paths) = 0;
};
struct IPathQueryOptions : IUnknown {  // which paths a listing returns
    static constexpr GUID iid = "{5C9D5724-EB7A-4F46-A57E-2FDEBD70A5CF}"_guid;
    virtual HRESULT get_MissingOnly(VARIANT_BOOL* missing) = 0;        // only paths that do not exist
    virtual HRESULT put_MissingOnly(VARIANT_BOOL missing) = 0;
    virtual HRESULT get_FoldersOnly(VARIANT_BOOL* folders) = 0;        // folders instead of paths
    virtual HRESULT put_FoldersOnly(VARIANT_BOOL folders) = 0;
};
inline constexpr GUID CLSID_PathQueryOptions = "{3CC5C09C-B6E7-4327-B457-57C049219A2D}"_guid;  // default: all paths

}
