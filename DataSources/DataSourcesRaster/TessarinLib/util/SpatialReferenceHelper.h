#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// The vertical coordinate system of a spatial reference. Most methods return S_FALSE if it has none.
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
    HRESULT GetVerticalDatumTransform(BSTR* name);  // `name` is unchanged: no datum specifies a transformation
    HRESULT GetHeightModel(BSTR* model);  // "ellipsoidal" or "gravity_related_height"
    HRESULT GetHeightModelInfo(BSTR* model, BSTR* name, BSTR* unit);
    HRESULT GetHeightModelFullInfo(int32_t* code, BSTR* authority, BSTR* model, BSTR* name, BSTR* datum, BSTR* unit, double* shift,
                                   int* direction);
    HRESULT GetEllipsoid(BSTR* name);
    HRESULT GetVerticalDirection(int* direction);  // 1, or -1 if values increase downwards
    HRESULT GetVerticalShift(double* shift);  // in the system's own unit
    bool IsVCSSame(ISpatialReference* other);
    bool NeedVerticalProj(ISpatialReference* other);  // whether both have a vertical system, and these differ
    // Whether all known transformations between the two references also transform heights.
    bool SupportVerticalTransformation(ISpatialReference* other, IEnvelope* extent);
    HRESULT GeHVCompositeDatumTransformation(IGeoTransformationOperationSet* set, ISpatialReference* other,
                                             IGeoTransformation** transformation, IHVCompositeDatumTransformation** composite);

    // Converts heights of this reference to metres, positive upwards. factor: metres per unit; null or 0: as the unit specifies.
    HRESULT ConvertToMeter(VARIANT* value, double* factor);
    HRESULT PixelBlockConvertToMeter(IPixelBlock* block, double* factor);
    // Fits a surface to the raster's heights in the target: the coefficients of 1, x, y, xx, xy, yy, xxx, xxy, xyy, yyy. dataExtent: of the
    // valid cells; fullExtent: of all cells; both in the target. S_FALSE if there are fewer than ten heights.
    HRESULT Compute3DTransParamters(IRaster* raster, ComPtr<ISpatialReference> target, IDoubleArray** parameters, IEnvelope** dataExtent,
                                    IEnvelope** fullExtent);
    // Root mean square differences of the cells' coordinates and heights from those in the target; planimetric: x and y together.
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
