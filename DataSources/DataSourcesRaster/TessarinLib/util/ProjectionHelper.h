// Finds, checks and applies datum transformations.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

class TESSARIN_API ProjectionHelper {
public:
    ProjectionHelper();
    ~ProjectionHelper();
    ProjectionHelper(const ProjectionHelper&) = delete;
    ProjectionHelper& operator=(const ProjectionHelper&) = delete;

    HRESULT InstallTransformations(IGeoTransformationOperationSet* transformations, int16_t global);
    HRESULT FindTransformation(int16_t vertical, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent,
                               ITransformation** transformation, norvTransformDirection* direction);
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, int16_t bothWays, BSTR* message,
                                   const wchar_t* fromLabel, const wchar_t* toLabel);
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
