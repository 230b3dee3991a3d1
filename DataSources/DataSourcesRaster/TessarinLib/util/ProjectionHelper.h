// Finds, checks and applies datum transformations.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Uses the transformations installed in this object, then the defaults of the process, and otherwise searches for one. E_PENDING if the
// object could not be initialized. Codes for missing transformations: 0x8004806A between geographic systems, 0x8004806B for heights,
// 0x8004806C for both.
class TESSARIN_API ProjectionHelper {
public:
    ProjectionHelper();
    ~ProjectionHelper();
    ProjectionHelper(const ProjectionHelper&) = delete;
    ProjectionHelper& operator=(const ProjectionHelper&) = delete;

    // global: for the whole process, until this object is destroyed.
    HRESULT InstallTransformations(IGeoTransformationOperationSet* transformations, int16_t global);
    // vertical: searches for a transformation that also transforms heights. S_OK and null if there is no suitable one.
    HRESULT FindTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                               ITransformation** transformation, norvTransformDirection* direction);
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);  // S_OK, or a code from above
    // message: receives a text for the user if a transformation is missing. message and the labels may be null.
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, int16_t bothWays, BSTR* message,
                                   const wchar_t* fromLabel, const wchar_t* toLabel);
    // Projects in place, even if a transformation is missing; the code for this is then returned. If `transformation` is null, a
    // suitable one is searched for. geographicMissing and verticalMissing may be null.
    HRESULT Project(IGeometry* geometry, ISpatialReference* to, ITransformation* transformation, int16_t* geographicMissing,
                    int16_t* verticalMissing);
    HRESULT Project(IGeometry* geometry, ISpatialReference* to, int16_t* geographicMissing, int16_t* verticalMissing);

private:
    HRESULT SetTransformation(norvTransformDirection direction, ITransformation* transformation, int16_t global);
    HRESULT GetTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, int16_t fromDefaults,
                              ITransformation** transformation, norvTransformDirection* direction);
    ComPtr<IUnknown> factory;
    ComPtr<IGeoTransformationOperationSet> own, addedDefaults;
    VARIANT_BOOL useOwn = VARIANT_TRUE, useDefaults = VARIANT_TRUE;
};

}

}
