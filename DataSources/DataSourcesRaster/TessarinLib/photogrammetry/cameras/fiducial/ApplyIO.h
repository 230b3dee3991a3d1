// A new interior orientation for every frame camera that the functions of a dataset warp with.
#pragma once
#include "frame/api.h"
#include "functions/tree/FunctionTree.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

// At arguments of a geometric function: S_OK when their transform holds the new orientation. The input's own transform serves where they
// have none. S_FALSE where there is no frame camera. To be walked with ForeachDataset; the datasets show it once they are refreshed.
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
