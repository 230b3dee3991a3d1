// Operations and searches in function trees. Create one on the stack, pass it to ForeachDataset or ForeachDatasetName, and read its members
// afterwards.
#pragma once
#include <memory>
#include "functions/tree/FunctionTree.h"

inline namespace tessarin {

class TESSARIN_API PrintOperator final : public ForeachOperator {  // does nothing
public:
    HRESULT Operate(IUnknown* node) override;
};

// stale: whether a visited function has an outdated cache. Traversals visit the function of a dataset only if it is a template.
class TESSARIN_API IsCacheStaleOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
    bool stale = false;
};
class TESSARIN_API RefreshCacheOperator final : public ForeachOperator {  // acts only on names of function raster datasets
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API ClearCacheOperator final : public ForeachOperator {  // acts only on names of function raster datasets
public:
    HRESULT Operate(IUnknown* node) override;
};
// Fills the caches of datasets that have one; from then on, their bands read from the caches.
class TESSARIN_API GenerateCacheOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
};

TESSARIN_API HRESULT RefreshCache(IUnknown* node);  // of all function raster datasets in the tree
TESSARIN_API HRESULT ClearCache(IUnknown* node);

class TESSARIN_API SynchronizeOperator final : public ForeachOperator {  // binds datasets again; S_FALSE for other nodes
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API RefreshLeafDatasetsOperator final : public ForeachOperator {  // refreshes datasets that read stored ones
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API UpdateLeafFunctionOperator final : public ForeachOperator {  // updates the functions that read stored datasets
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API UpdateLeafRasterInfoPyramidLevels final : public ForeachOperator {  // updates the levels stored in the arguments
public:
    HRESULT Operate(IUnknown* node) override;
};

class TESSARIN_API ResetFullNameOperator final : public ForeachOperator {  // gives each dataset a new path of its own
public:
    HRESULT BeforeOperate(IUnknown* node) override;
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API ChildEventOperator final : public ForeachOperator {  // connects a sink to the first workspace, or disconnects it
public:
    ChildEventOperator(IConnectionHelper* connection, IWorkspaceEvents* sink, bool connect) : connection(connection), sink(sink),
        connect(connect) {}
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IConnectionHelper> connection;
    ComPtr<IWorkspaceEvents> sink;
    bool connect;
};
class TESSARIN_API QuickOpenEnabler final : public ForeachOperator {  // sets the argument "AllowQuickOpen", which no function here reads
public:
    explicit QuickOpenEnabler(int16_t allowQuickOpen = -1) : allowQuickOpen(allowQuickOpen) {}
    HRESULT Operate(IUnknown* node) override;
    int16_t allowQuickOpen;
};

namespace RasterUtil {

class TESSARIN_API FindGdalDatasetOperator final : public ForeachOperator {  // finds the first one, and ends the traversal with E_ABORT
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IGdalDataset> dataset;
};
class TESSARIN_API FindAllGdalDatasetsOperator final : public ForeachOperator {  // a dataset that is visited twice is listed twice
public:
    FindAllGdalDatasetsOperator();
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IArray> datasets;
};
class TESSARIN_API FindMosaicFunctionOperator final : public ForeachOperator {  // the first one ends the traversal with E_ABORT
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IMosaicFunction> function;
    ComPtr<IMosaicFunctionArguments> arguments;
};
class TESSARIN_API SetBasePathOperator final : public ForeachOperator {  // sets the folder to which relative paths refer
public:
    explicit SetBasePathOperator(const wchar_t* path) : basePath(path ? path : L"") {}
    HRESULT Operate(IUnknown* node) override;
    BString basePath;
};
class TESSARIN_API SuffixFunctionName final : public ForeachOperator {  // appends to the name of each function
public:
    explicit SuffixFunctionName(const wchar_t* suffix) : suffix(suffix ? suffix : L"") {}
    HRESULT Operate(IUnknown* node) override;
    String suffix;
};
// Sets "BlockUntrustedModules" for script functions: whether GetAbsoluteModulePath refuses modules outside its trusted folders.
class TESSARIN_API BlockUntrustedModulesOperator final : public ForeachOperator {
public:
    explicit BlockUntrustedModulesOperator(bool block) : block(block) {}
    HRESULT Operate(IUnknown* node) override;
    bool block;
};

// Retains the cached outputs of a tree until this object and all its copies have been destroyed.
class TESSARIN_API RetainCachedOutputTagger final {
public:
    explicit RetainCachedOutputTagger(IUnknown* root);

private:
    std::shared_ptr<void> tags;
};

}

}
