/*
 * Does the work on single nodes for traversals of function trees. An operator asks the node for
 * the interfaces that it needs and passes over a node that lacks them; Content hides whether
 * function and arguments come from a dataset, a dataset name or a template. The returned code goes
 * to the traversal: the searches for one object stop it with E_ABORT. What an operator has found
 * stays in its members and affects the nodes that follow, so a new search needs a new object.
 * RefreshCache and ClearCache use no operator, but the recursion of CacheWalk, which can also open
 * names.
 */
#include "functions/tree/Visitors.h"
#include "functions/tree/Maintenance.h"
#include "functions/tree/WalkPath.h"
#include "objects/property/ValueObject.h"
#include "paths/Opening.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

// Function and arguments of a dataset, of a dataset name or of a template.
struct Content {
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments;

    template <class T> bool read(const ComPtr<T>& node) {  // false unless both are available
        if (!node) return false;
        const HRESULT functionRead = node->get_Function(&function), argumentsRead = node->get_Arguments(&arguments);
        return functionRead == S_OK && argumentsRead == S_OK;
    }
    // The result of `read` is not kept, so either member can be null after construction, and users
    // have to test the one they need. For a node of another kind both are null.
    explicit Content(IUnknown* node) {
        if (const auto name = query<IFunctionRasterDatasetName>(node)) read(name);
        else if (const auto dataset = query<IFunctionRasterDataset>(node)) read(dataset);
        else read(query<IFunctionTemplate>(node));
    }
    // Lets an operator treat a node that is itself an argument set like one that contains a set.
    IUnknown* argumentsOr(IUnknown* node) const { return arguments ? arguments.get() : node; }
};

template <class T> ComPtr<ILeafFunction> leafOf(const ComPtr<T>& node) {
    ComPtr<IRasterFunction> function;
    return node && node->get_Function(&function) == S_OK ? query<ILeafFunction>(function) : nullptr;
}

HRESULT updateLeaf(const ComPtr<ILeafFunction>& leaf) {
    const auto function = query<IRasterFunction>(leaf);
    return function ? function->Update() : S_FALSE;
}

// The node itself, the dataset that its name identifies, or the one at its path.
ComPtr<IGdalDataset> gdalDatasetAt(IUnknown* node) {
    if (auto dataset = query<IGdalDataset>(node)) return dataset;
    // A name is decided here: if it cannot be opened, the result is null, and the node is not
    // tried as a holder of a path.
    if (query<IRasterDatasetName>(node)) {
        ComPtr<IUnknown> object;
        return OpenDataset(query<IName>(node).get(), &object) == S_OK ? query<IGdalDataset>(object) : nullptr;
    }
    const auto holder = query<IValueHolder>(node);
    Variant path;
    ComPtr<IRasterDataset> rasterDataset;
    if (!holder || holder->get_Value(path.Out()) != S_OK || !path.IsText()) return {};
    return RasterUtil::OpenRasterDataset(path.Text(), &rasterDataset) == S_OK ? query<IGdalDataset>(rasterDataset) : nullptr;
}

HRESULT putFlag(IUnknown* arguments, BSTR name, bool value) {
    const auto values = query<IRasterFunctionArguments>(arguments);
    return values ? values->PutValue(name, Variant(value)) : S_OK;
}

// Applies one operation, given as a pointer to a member function, to the datasets that maintain a
// cache. Every step down goes through `visit`, and so through `path.enter`, which has to see each
// node before its children.
class CacheWalk {
public:
    explicit CacheWalk(HRESULT (ICacheMaintainedDataset::*operation)()) : operation(operation) {}
    HRESULT visit(IUnknown* node) {
        return path.enter(node, [&](IUnknown* child) { return visitNode(child); });
    }

private:
    HRESULT visitNode(IUnknown* node) {
        // The walk ends at such a dataset: its own method is responsible for what lies below, and
        // its result is returned.
        if (const auto dataset = query<ICacheMaintainedDataset>(node)) return (dataset.get()->*operation)();
        if (const auto value = path.inputOf(node)) return visit(value.get());
        if (const auto name = query<IName>(node)) {
            ComPtr<IUnknown> dataset;
            // If the name cannot be opened, control goes on to the objects in the name itself.
            if (OpenDataset(name.get(), &dataset) == S_OK && dataset) return visit(dataset.get());
        }
        const ComPtr<IArray> children = ObjectsIn(node);
        if (!children) return S_FALSE;
        int32_t count = 0;
        children->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)  // a failure does not affect the other children
            if (ComPtr<IUnknown> child; SUCCEEDED(children->get_Element(i, &child)) && child) visit(child.get());
        // S_OK tells that there were children to walk, not that the operation succeeded on them;
        // S_FALSE above tells that there were none.
        return S_OK;
    }

    HRESULT (ICacheMaintainedDataset::* const operation)();
    WalkPath path;
};

}

HRESULT PrintOperator::Operate(IUnknown*) { return S_OK; }

HRESULT IsCacheStaleOperator::Operate(IUnknown* node) {
    // Once one stale cache is found, later nodes are not asked, so a fresh cache cannot reset the
    // result. The traversal itself goes on.
    const auto function = stale ? nullptr : query<IRasterFunction2>(node);
    VARIANT_BOOL isStale = VARIANT_FALSE;
    if (function) stale = function->get_IsCacheStale(&isStale) == S_OK && isStale;
    return S_OK;
}

HRESULT RefreshCacheOperator::Operate(IUnknown* node) {
    ComPtr<IRasterFunction> function;
    if (const auto name = query<IFunctionRasterDatasetName>(node)) name->get_Function(&function);
    const auto function2 = query<IRasterFunction2>(function);
    return function2 ? function2->RefreshCache() : S_OK;
}

HRESULT ClearCacheOperator::Operate(IUnknown* node) {
    const auto name = query<IFunctionRasterDatasetName>(node);
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> arguments;
    if (!name || FAILED(name->get_Function(&function))) return S_OK;
    const auto function2 = query<IRasterFunction2>(function);
    if (!function2) return S_OK;
    name->get_Arguments(&arguments);
    return function2->ClearCache(arguments.get());
}

HRESULT GenerateCacheOperator::Operate(IUnknown* node) {
    const auto dataset = query<IFunctionRasterDataset>(node);
    if (!dataset) return S_OK;
    Content content(node);
    // A dataset may hold a template in place of a function. Its content is then read one level
    // down, so that the tests below see the function and arguments inside the template.
    if (query<IFunctionTemplate>(content.function)) content = Content(content.function.get());
    const auto function2 = query<IRasterFunction2>(content.function);
    // The bands are switched only if the refresh returned S_OK; otherwise they keep their present
    // source.
    if (!query<ICachedFunctionArguments>(content.arguments) || !function2 || function2->RefreshCache() != S_OK) return S_OK;
    ComPtr<IRasterInfo> info;
    const auto bands = query<IRasterBandCollection>(node);
    int32_t count = 0;
    dataset->get_RasterInfo(&info);
    if (bands) bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        if (FAILED(bands->Item(i, &band))) continue;
        // Only bands that support a cache get the raster info of the dataset; the others are
        // passed over.
        if (const auto cachedBand = query<ICachedBand>(band)) cachedBand->put_RasterInfo(info.get());
    }
    return S_OK;
}

HRESULT RefreshCache(IUnknown* node) {
    return guarded([&] { return CacheWalk(&ICacheMaintainedDataset::RefreshCache).visit(node); });
}
HRESULT ClearCache(IUnknown* node) {
    return guarded([&] { return CacheWalk(&ICacheMaintainedDataset::ClearCache).visit(node); });
}

// Nodes that can synchronize themselves do so. For others the dataset is refreshed, its function
// updated and Init called with the same function and arguments. A name is opened first, and
// S_FALSE is returned if that gives no function raster dataset.
HRESULT SynchronizeOperator::Operate(IUnknown* node) {
    if (const auto synchronized = query<ISynchronizedDataset>(node)) return synchronized->Synchronize();
    auto dataset = query<IFunctionRasterDataset>(node);
    const auto name = dataset ? nullptr : query<IFunctionRasterDatasetName>(node);
    if (name) {
        ComPtr<IUnknown> object;
        if (const auto datasetName = query<IName>(node)) datasetName->Open(&object);
        dataset = query<IFunctionRasterDataset>(object);
    }
    if (!dataset) return S_FALSE;
    if (const auto refreshable = query<IFunctionRasterDatasetRefresh>(dataset)) refreshable->Refresh();
    // Read after Refresh, so that Init gets the function and arguments that the refreshed dataset
    // holds.
    const Content content(query<IUnknown>(dataset).get());
    ComPtr<IPropertySet> properties;
    dataset->get_Properties(&properties);
    if (content.function) content.function->Update();
    RETURN_IF_FAILED(dataset->Init(content.function.get(), content.arguments.get()));
    // The work was done on a dataset opened from the name, so its content has to be copied to the
    // name, or the tree would not show it. If Init fails, the name stays as it was.
    if (name) {
        name->put_Function(content.function.get());
        name->put_Arguments(content.arguments.get());
        name->put_Properties(properties.get());
    }
    return S_OK;
}

HRESULT RefreshLeafDatasetsOperator::Operate(IUnknown* node) {
    const auto reader = query<IRasterDataset3>(node);
    // An open dataset with a leaf function reloads its blocks. For a name there is no dataset to
    // reload, so only its leaf function is updated.
    if (reader && leafOf(query<IFunctionRasterDataset>(node))) return reader->RefreshRasterBlocks();
    return updateLeaf(leafOf(query<IFunctionRasterDatasetName>(node)));
}

HRESULT UpdateLeafFunctionOperator::Operate(IUnknown* node) {
    const auto leaf = query<IRasterDataset3>(node) ? leafOf(query<IFunctionRasterDataset>(node)) : nullptr;
    return updateLeaf(leaf ? leaf : leafOf(query<IFunctionRasterDatasetName>(node)));
}

// Copies the pyramid levels from the info that the leaf function reports now to the one kept in
// its arguments. If the function reports levels 0 to 5 and the arguments hold 0 to 3, they hold 0
// to 5 afterwards. Both infos must exist, or the node is passed over with S_FALSE.
HRESULT UpdateLeafRasterInfoPyramidLevels::Operate(IUnknown* node) {
    if (query<IFunctionTemplate>(node)) return S_FALSE;
    const Content content(node);
    const auto arguments = query<ILeafFunction>(content.function) ? query<ILeafFunctionArguments>(content.arguments) : nullptr;
    ComPtr<IRasterInfo> storedInfo, currentInfo;
    int32_t first = 0, highest = 0;
    if (!arguments || arguments->get_RasterInfo(&storedInfo) != S_OK || !storedInfo) return S_FALSE;
    if (content.function->get_RasterInfo(&currentInfo) != S_OK || !currentInfo) return S_FALSE;
    RETURN_IF_FAILED(currentInfo->get_FirstPyramidLevel(&first));
    RETURN_IF_FAILED(storedInfo->put_FirstPyramidLevel(first));
    RETURN_IF_FAILED(currentInfo->get_MaximumPyramidLevel(&highest));
    return storedInfo->put_MaximumPyramidLevel(highest);
}

// Does the same as Operate, so the name is reset in whichever of the two calls a traversal makes.
HRESULT ResetFullNameOperator::BeforeOperate(IUnknown* node) { return Operate(node); }

HRESULT ResetFullNameOperator::Operate(IUnknown* node) {
    ComPtr<IUnknown> nameObject = node;
    ComPtr<IName> fullName;
    BString name;
    const auto dataset = query<IFunctionRasterDataset>(node) ? query<IDataset>(node) : nullptr;
    // For an open dataset the name object to change is its full name; any other node is taken as
    // the name itself.
    if (dataset && dataset->get_FullName(&fullName) == S_OK) nameObject = query<IUnknown>(fullName);
    const auto frdName = query<IFunctionRasterDatasetName>(nameObject);
    const auto datasetName = query<IDatasetName>(nameObject);
    // The order of the tests counts: the path is set first, and the name that becomes the browse
    // name is read after that.
    if (!frdName || !datasetName || frdName->put_Path(BString(GetFRDNameURI(L'x', L'y'))) != S_OK || datasetName->get_Name(&name) != S_OK)
        return S_FALSE;
    return frdName->put_BrowseName(name);
}

HRESULT ChildEventOperator::Operate(IUnknown* node) {
    if (!connection || !query<IRasterDataset>(node) || !query<IConnectionPointContainer>(node)) return S_FALSE;
    VARIANT_BOOL skips = VARIANT_FALSE;
    if (const auto skipEvents = query<IDatasetSkipEvents>(node)) skipEvents->get_SkipEvents(&skips);
    const auto dataset = query<IDataset>(node);
    if (skips || !dataset) return S_FALSE;
    ComPtr<IWorkspace> workspace;
    ComPtr<IUnknown> activeConnection;
    dataset->get_Workspace(&workspace);
    connection->get_Connection(&activeConnection);
    // Nothing to do if the helper is already in the wanted state. When connecting, the first
    // suitable dataset finds no connection and makes one; the next finds it and returns here. When
    // disconnecting, the first one ends the connection and the rest return here.
    if (bool(activeConnection) == connect) return S_OK;
    return connect ? connection->Connect(workspace.get(), sink.get()) : connection->Disconnect(workspace.get());
}

HRESULT QuickOpenEnabler::Operate(IUnknown* node) {
    const auto arguments = query<IRasterFunctionArguments>(node);
    Variant value;
    // Stored as a 16-bit integer, not as a Boolean; the default of -1 has the bits of
    // VARIANT_TRUE.
    value.vt = VT_I2;
    value.iVal = allowQuickOpen;
    return arguments ? arguments->PutValue(L"AllowQuickOpen"_bstr, value) : S_FALSE;
}

namespace RasterUtil {

HRESULT FindGdalDatasetOperator::Operate(IUnknown* node) {
    // A dataset found earlier is kept, so further calls do not search, but return E_ABORT again.
    if (!dataset) dataset = gdalDatasetAt(node);
    return dataset ? E_ABORT : S_OK;
}

FindAllGdalDatasetsOperator::FindAllGdalDatasetsOperator() : datasets(createObject<IArray>(CLSID_ObjectArray)) {}

HRESULT FindAllGdalDatasetsOperator::Operate(IUnknown* node) {
    // Without the array there is nowhere to store results, so no name or path is opened in vain.
    if (const auto found = datasets ? gdalDatasetAt(node) : nullptr) datasets->Add(found.get());
    return S_OK;
}

HRESULT FindMosaicFunctionOperator::Operate(IUnknown* node) {
    const Content content(node);
    const auto foundFunction = query<IMosaicFunction>(content.function);
    const auto foundArguments = query<IMosaicFunctionArguments>(content.arguments);
    // Both parts must match before either member is set, so a caller that finds `function` also
    // finds the arguments that belong to it.
    if (!foundFunction || !foundArguments) return S_OK;
    function = foundFunction;
    arguments = foundArguments;
    return E_ABORT;
}

HRESULT SetBasePathOperator::Operate(IUnknown* node) {
    if (const auto pathSupport = query<IBasePathSupport>(node)) pathSupport->put_BasePath(basePath);
    // The node and its function can each keep a base path, so both are set, independently of each
    // other.
    if (const auto pathSupport = query<IBasePathSupport>(Content(node).function)) pathSupport->put_BasePath(basePath);
    return S_OK;
}

HRESULT SuffixFunctionName::Operate(IUnknown* node) {
    const Content content(node);
    BString name;
    // Appends at every call, without looking for a suffix that is already there: with "_a", two
    // passes turn "Blur" into "Blur_a_a".
    if (content.function && SUCCEEDED(content.function->get_Name(&name))) content.function->put_Name(BString(String(name) + suffix));
    return S_OK;
}

HRESULT BlockUntrustedModulesOperator::Operate(IUnknown* node) {
    const BSTR key = L"BlockUntrustedModules"_bstr;
    if (const auto holder = query<IPropertiesHolder>(node)) {
        ComPtr<IPropertySet> properties;
        holder->get_Properties(&properties);
        // A holder without properties gets a new set. It is handed over only after the flag has
        // been stored in it.
        if (!properties) properties = createObject<IPropertySet>(CLSID_PropertySet);
        if (properties && SUCCEEDED(properties->SetProperty(key, Variant(block)))) holder->put_Properties(properties.get());
        return S_OK;
    }
    const Content content(node);
    IUnknown* const arguments = content.argumentsOr(node);
    // Only argument sets of Python functions get the flag. It is written for false as well as for
    // true, and so replaces an earlier setting.
    if (query<IPythonAdapterFunctionArguments>(arguments)) putFlag(arguments, key, block);
    return S_OK;
}

namespace {

// Marks the cached arguments of a tree while it exists: the constructor walks the tree to put the
// key, the destructor walks it again to remove it. `isTagging` tells Operate which of the two
// walks is running. Copying is forbidden, because the end of a copy would remove the marks too
// early.
struct OutputTags final : ForeachOperator {
    // The walk may start here because `root` and `isTagging` are initialized before the body runs,
    // and because the class is final, so that virtual calls reach its own Operate.
    explicit OutputTags(IUnknown* root) : root(root) { ForeachDatasetName(root, this); }
    OutputTags(const OutputTags&) = delete;
    ~OutputTags() {
        isTagging = false;
        ForeachDatasetName(root.get(), this);
    }
    HRESULT Operate(IUnknown* node) override {
        const BSTR key = L"_RetainCache"_bstr;
        const Content content(node);
        IUnknown* const arguments = content.argumentsOr(node);
        const auto values = query<ICachedFunctionArguments>(arguments) ? query<IRasterFunctionArguments>(arguments) : nullptr;
        if (values && isTagging) values->PutValue(key, Variant(true));
        else if (values) values->Remove(key);
        return S_OK;
    }
    // Keeps the tree alive until the destructor has removed the keys.
    const ComPtr<IUnknown> root;
    bool isTagging = true;
};

}

// The shared pointer to void still remembers how to destroy OutputTags, so the keys are removed
// when the last copy of the tagger goes.
RetainCachedOutputTagger::RetainCachedOutputTagger(IUnknown* root) : tags(std::make_shared<OutputTags>(root)) {}

}

}
