// Walks over function raster datasets and everything that hangs below them: functions, arguments, variables, names, arrays.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// What a walk does at the nodes. A failure ends the walk and is its answer.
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
