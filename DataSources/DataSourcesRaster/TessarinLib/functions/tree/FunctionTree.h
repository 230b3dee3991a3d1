// Traversal of function raster datasets and all objects in their function trees: functions, arguments, variables, names, arrays.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An operation that a traversal performs at the nodes. If an operation fails, the traversal ends and returns its code. Exception: after
// E_ABORT for an element of an array, ForeachDataset still visits the array's other elements.
class TESSARIN_API ForeachOperator {
public:
    virtual HRESULT BeforeOperate(IUnknown* node);  // before the children, only for datasets and templates
    virtual HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** children);
    virtual HRESULT Operate(IUnknown* node) = 0;  // after the children; node is null for a name that cannot be opened

protected:
    ~ForeachOperator() = default;
};

TESSARIN_API HRESULT ForeachDataset(IUnknown* root, ForeachOperator* visitor);  // opens names
TESSARIN_API HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator* visitor);  // opens nothing; BeforeOperate gets dataset names

}
