// A new interior orientation for every frame camera that the functions of a dataset warp with.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

// Hand it to ForeachDataset; the datasets show the new orientation once they are refreshed. For the arguments of a geometric function,
// Operate answers S_OK when their transform holds it, and S_FALSE where there is no frame camera. Arguments without a transform take that
// of their input. They must be CLSID_GeometricFunctionArguments: functions with those of CreateFunctionArguments stay as they are.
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
