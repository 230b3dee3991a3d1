// Walks over function raster datasets and everything that hangs below them: functions, arguments, variables, names, arrays.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An operation that a traversal performs at the nodes. If an operation fails, the traversal ends and returns its code; but after E_ABORT,
// ForeachDataset still visits the other elements of lists.
class TESSARIN_API ForeachOperator {
public:
    virtual HRESULT BeforeOperate(IUnknown* node);  // before the children, of datasets and templates only
    virtual HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** children);
    virtual HRESULT Operate(IUnknown* node) = 0;  // after the children; null where a name does not open

protected:
    ~ForeachOperator() = default;
};

TESSARIN_API HRESULT ForeachDataset(IUnknown* root, ForeachOperator* visitor);  // opens the names that it meets
TESSARIN_API HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator* visitor);  // opens nothing; datasets appear as their names too

}
