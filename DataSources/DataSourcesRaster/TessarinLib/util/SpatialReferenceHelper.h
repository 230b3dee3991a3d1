#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// What a spatial reference says about heights. Most answers are S_FALSE when it has no vertical coordinate system.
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
    HRESULT GetVerticalDatumTransform(BSTR* name);  // no datum names one: the text stays as it was
    HRESULT GetHeightModel(BSTR* model);  // "ellipsoidal" or "gravity_related_height"
    HRESULT GetHeightModelInfo(BSTR* model, BSTR* name, BSTR* unit);
    HRESULT GetHeightModelFullInfo(int32_t* code, BSTR* authority, BSTR* model, BSTR* name, BSTR* datum, BSTR* unit, double* shift,
                                   int* direction);
    HRESULT GetEllipsoid(BSTR* name);
    HRESULT GetVerticalDirection(int* direction);  // 1, or -1 when values grow downwards
    HRESULT GetVerticalShift(double* shift);  // in the system's own unit
    bool IsVCSSame(ISpatialReference* other);
    bool NeedVerticalProj(ISpatialReference* other);  // both have heights, and not the same
    // Whether all known transformations between them change heights, too.
    bool SupportVerticalTransformation(ISpatialReference* other, IEnvelope* extent);
    HRESULT GeHVCompositeDatumTransformation(IGeoTransformationOperationSet* set, ISpatialReference* other,
                                             IGeoTransformation** transformation, IHVCompositeDatumTransformation** composite);

    // Heights of this reference become metres that grow upwards. factor: how many its unit has; null or 0: as the unit says.
    HRESULT ConvertToMeter(VARIANT* value, double* factor);
    HRESULT PixelBlockConvertToMeter(IPixelBlock* block, double* factor);
    // A surface through the raster's heights in the target: the coefficients of 1, x, y, xx, xy, yy, xxx, xxy, xyy, yyy. The extents are
    // those of the valid cells and of all, also there. S_FALSE: there are fewer than ten heights.
    HRESULT Compute3DTransParamters(IRaster* raster, ComPtr<ISpatialReference> target, IDoubleArray** parameters, IEnvelope** dataExtent,
                                    IEnvelope** fullExtent);
    // By how much coordinates and heights of the raster's cells differ from those that they have in the target (root mean squares);
    // planimetric: x and y together.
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
