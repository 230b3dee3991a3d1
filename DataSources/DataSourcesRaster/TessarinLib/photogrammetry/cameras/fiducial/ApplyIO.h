// Sets a new interior orientation in all frame cameras that the functions of a dataset use.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

// Pass an object to ForeachDataset, then refresh the datasets. For the arguments of a geometric function, Operate returns S_OK if it has
// replaced the interior orientation in their transform, and S_FALSE if this transform contains no frame camera. Arguments without a
// transform get the transform of their input raster. Only CLSID_GeometricFunctionArguments are changed, not the arguments that
// CreateFunctionArguments creates.
class TESSARIN_API ApplyIO final : public ForeachOperator {
public:
    explicit ApplyIO(IGeodataXform* interior) : interior(interior) {}
    HRESULT Operate(IUnknown* node) override;

private:
    HRESULT Adjust(IGeodataXform* xform) const;
    ComPtr<IGeodataXform> interior;
};

}

}
