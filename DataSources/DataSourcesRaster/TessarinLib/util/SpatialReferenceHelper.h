// What a spatial reference says about heights. Most answers are S_FALSE when it has no vertical coordinate system.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

class TESSARIN_API SpatialReferenceHelper {
public:
    explicit SpatialReferenceHelper(ISpatialReference* reference);
    SpatialReferenceHelper(const SpatialReferenceHelper&) = default;
    SpatialReferenceHelper& operator=(const SpatialReferenceHelper&) = default;
    virtual ~SpatialReferenceHelper();

    bool HasVertical();
    HRESULT GetVerticalCS(IVerticalCoordinateSystem** vertical);
    HRESULT PutVerticalCS(IVerticalCoordinateSystem* vertical);
    HRESULT GetVerticalWKID(int32_t* code);
    HRESULT GetVerticalAuthority(BSTR* authority);
    HRESULT GetVerticalCSName(BSTR* name);
    HRESULT GetVerticalUnitName(BSTR* name);
    HRESULT GetVerticalUnit(BSTR* name, double* metersPerUnit);
    HRESULT GetVerticalDatumName(BSTR* name);
    HRESULT GetVerticalDatumTransform(BSTR* name);
    HRESULT GetHeightModel(BSTR* model);
    HRESULT GetHeightModelInfo(BSTR* model, BSTR* name, BSTR* unit);
    HRESULT GetHeightModelFullInfo(int32_t* code, BSTR* authority, BSTR* model, BSTR* name, BSTR* datum, BSTR* unit, double* shift,
                                   int* direction);
    HRESULT GetEllipsoid(BSTR* name);
    HRESULT GetVerticalDirection(int* direction);
    HRESULT GetVerticalShift(double* shift);
    bool IsVCSSame(ISpatialReference* other);
    bool NeedVerticalProj(ISpatialReference* other);
    bool SupportVerticalTransformation(ISpatialReference* other, IEnvelope* extent);
    HRESULT GeHVCompositeDatumTransformation(IGeoTransformationOperationSet* set, ISpatialReference* other,
                                             IGeoTransformation** transformation, IHVCompositeDatumTransformation** composite);

    HRESULT ConvertToMeter(VARIANT* value, double* factor);
    HRESULT PixelBlockConvertToMeter(IPixelBlock* block, double* factor);
    HRESULT Compute3DTransParamters(IRaster* raster, ComPtr<ISpatialReference> target, IDoubleArray** parameters, IEnvelope** dataExtent,
                                    IEnvelope** fullExtent);
    HRESULT ComputeVerticalProjectionAccuracy(IRaster* raster, ComPtr<ISpatialReference> target, double* x, double* y, double* planimetric,
                                              double* height);

private:
    HRESULT LinearUnitToString(ILinearUnit* unit, BSTR* name);
    HRESULT ComputeNodataEdgeWith(unsigned char* mask, int32_t width, int32_t height, int32_t** edge);
    HRESULT ComputeNodataEdgeWith(IRaster* raster, int32_t** edge);
    HRESULT ProjectSamples(IRaster* raster, ISpatialReference* target, IGeometry* samples);
    ComPtr<ISpatialReference> reference;
    ComPtr<IVerticalCoordinateSystem> vertical;
};

}

}
