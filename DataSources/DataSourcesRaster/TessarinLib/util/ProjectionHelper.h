// Finds, checks and applies datum transformations.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Takes the transformations that were installed, then those of the process, else searches for one. E_PENDING when it cannot work at all.
// A code tells what is missing: 0x8004806A a transformation between the geographic systems, 0x8004806B one of heights, 0x8004806C both.
class TESSARIN_API ProjectionHelper {
public:
    ProjectionHelper();
    ~ProjectionHelper();
    ProjectionHelper(const ProjectionHelper&) = delete;
    ProjectionHelper& operator=(const ProjectionHelper&) = delete;

    // global: for the whole process, until this object goes.
    HRESULT InstallTransformations(IGeoTransformationOperationSet* transformations, int16_t global);
    // vertical: one that changes heights, too. S_OK and null when none fits.
    HRESULT FindTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                               ITransformation** transformation, norvTransformDirection* direction);
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);  // S_OK, or what is missing
    // message: for the user, when something is missing; it and the labels may be null.
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, int16_t bothWays, BSTR* message,
                                   const wchar_t* fromLabel, const wchar_t* toLabel);
    // In place, also where a transformation is missing: then its code is the answer. transformation: null finds one. The flags may be null.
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
