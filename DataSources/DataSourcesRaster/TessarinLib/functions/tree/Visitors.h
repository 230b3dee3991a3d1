// What is done, or looked for, at the nodes of function trees. Made on the stack, handed to ForeachDataset or ForeachDatasetName, asked
// afterwards.
#pragma once
#include <memory>
#include "functions/tree/FunctionTree.h"

inline namespace tessarin {

class TESSARIN_API PrintOperator final : public ForeachOperator {  // does nothing
public:
    HRESULT Operate(IUnknown* node) override;
};

// Whether a function that Operate was given has a cache that is out of date. Walks give it the templates of datasets, not their functions.
class TESSARIN_API IsCacheStaleOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
    bool stale = false;
};
class TESSARIN_API RefreshCacheOperator final : public ForeachOperator {  // of names
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API ClearCacheOperator final : public ForeachOperator {  // of names
public:
    HRESULT Operate(IUnknown* node) override;
};
// Fills the caches of datasets that have one; their bands read them from then on.
class TESSARIN_API GenerateCacheOperator final : public ForeachOperator {
public:
    HRESULT Operate(IUnknown* node) override;
};

TESSARIN_API HRESULT RefreshCache(IUnknown* node);  // of all function raster datasets in the tree
TESSARIN_API HRESULT ClearCache(IUnknown* node);

class TESSARIN_API SynchronizeOperator final : public ForeachOperator {  // binds anew; S_FALSE where there is no dataset
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API RefreshLeafDatasetsOperator final : public ForeachOperator {  // what reads stored datasets
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API UpdateLeafFunctionOperator final : public ForeachOperator {  // updates the functions that read stored datasets
public:
    HRESULT Operate(IUnknown* node) override;
};
class TESSARIN_API UpdateLeafRasterInfoPyramidLevels final : public ForeachOperator {  // into the description that the arguments keep
public:
    HRESULT Operate(IUnknown* node) override;
};

class TESSARIN_API ResetFullNameOperator final : public ForeachOperator {  // a new path of its own for each dataset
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
class TESSARIN_API QuickOpenEnabler final : public ForeachOperator {  // puts the argument "AllowQuickOpen", which no function here reads
public:
    explicit QuickOpenEnabler(int16_t allowQuickOpen = -1) : allowQuickOpen(allowQuickOpen) {}
    HRESULT Operate(IUnknown* node) override;
    int16_t allowQuickOpen;
};

namespace RasterUtil {

class TESSARIN_API FindGdalDatasetOperator final : public ForeachOperator {  // the first one ends the walk with E_ABORT
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IGdalDataset> dataset;
};
class TESSARIN_API FindAllGdalDatasetsOperator final : public ForeachOperator {  // one that is met twice is there twice
public:
    FindAllGdalDatasetsOperator();
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IArray> datasets;
};
class TESSARIN_API FindMosaicFunctionOperator final : public ForeachOperator {  // the first one ends the walk with E_ABORT
public:
    HRESULT Operate(IUnknown* node) override;
    ComPtr<IMosaicFunction> function;
    ComPtr<IMosaicFunctionArguments> arguments;
};
class TESSARIN_API SetBasePathOperator final : public ForeachOperator {  // puts the folder that relative paths count from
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
// Puts "BlockUntrustedModules" on script functions: whether GetAbsoluteModulePath refuses modules from elsewhere.
class TESSARIN_API BlockUntrustedModulesOperator final : public ForeachOperator {
public:
    explicit BlockUntrustedModulesOperator(bool block) : block(block) {}
    HRESULT Operate(IUnknown* node) override;
    bool block;
};

// Keeps the cached outputs of a tree while it lives, or one of its copies does.
class TESSARIN_API RetainCachedOutputTagger final {
public:
    explicit RetainCachedOutputTagger(IUnknown* root);

private:
    std::shared_ptr<void> tags;
};

}

}
