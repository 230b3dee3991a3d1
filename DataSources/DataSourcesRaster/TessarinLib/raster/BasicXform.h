#pragma once
#include <mutex>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base of the sensor models: transforms between image and ground coordinates that need a height. A derived class implements Transform for
// arrays of 2-D points, on which the other methods are based. If ApplyDEM is off, Transform uses the height that get_Z returns. Not
// thread-safe.
class TESSARIN_API BasicXform
    : public Implements<IGeodataXform, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo, IGeodataXformApproximation,
                        ITransformation, IClone, IPersistStream, IDocumentVersionSupportGEN, IXMLVersionSupport> {
public:
    BasicXform();
    virtual ~BasicXform();
    BasicXform(const BasicXform&) = delete;
    BasicXform& operator=(const BasicXform&) = delete;

    // IGeodataXform
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT putref_SpatialReference(ISpatialReference* reference) override;
    HRESULT get_Domains(IGeometryCollection** result) override;
    HRESULT TransformCellsize(norvTransformDirection direction, double* cellWidth, double* cellHeight, IEnvelope* extent) override;
    HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) override;
    HRESULT TransformPoints(norvTransformDirection direction, IPointCollection* points) override;

    // IGeodataXform2
    HRESULT Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) override;
    HRESULT Transform3DPoints(norvTransformDirection direction, IPointCollection* points) override;
    HRESULT ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) override;
    HRESULT GetZ(double x, double y, double* z) override;
    HRESULT Simplify(IGeodataXform** simpler) override;

    // IRasterXform3
    HRESULT get_FullExtent(IEnvelope** extent) override;
    HRESULT put_FullExtent(IEnvelope* extent) override;
    HRESULT Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) override;
    HRESULT Finish() override;
    HRESULT Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) override;
    HRESULT get_ApplyDEM(VARIANT_BOOL* apply) override;
    HRESULT put_ApplyDEM(VARIANT_BOOL apply) override;
    HRESULT get_Rigorious(VARIANT_BOOL* rigorous) override;
    HRESULT put_Rigorious(VARIANT_BOOL rigorous) override;
    HRESULT QueryLongitudeExtent(double* west, double* east) override;
    HRESULT PutLongitudeExtent(double west, double east) override;

    // ISensorXform2
    HRESULT get_ConstantZ(double* z) override;
    HRESULT put_ConstantZ(double z) override;
    HRESULT get_ZFactor(double* factor) override;
    HRESULT put_ZFactor(double factor) override;
    HRESULT get_ZOffset(double* offset) override;
    HRESULT put_ZOffset(double offset) override;
    HRESULT get_DEM(IRaster** result) override;
    HRESULT putref_DEM(IRaster* newDEM) override;
    HRESULT get_RequireDEM(VARIANT_BOOL* required) override;
    HRESULT put_RequireDEM(VARIANT_BOOL required) override;
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override;
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override;
    HRESULT get_MinimumZ(double* z) override;
    HRESULT put_MinimumZ(double z) override;
    HRESULT get_MaximumZ(double* z) override;
    HRESULT put_MaximumZ(double z) override;
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override;
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override;
    HRESULT MapToImage(int32_t count, WKSPointZ* points) override;
    HRESULT GetNearestZ(double x, double y, double* z) override;
    HRESULT Resect(IPointCollection* image, IPointCollection* map) override;

    // IGeodataXformInfo, IGeodataXformApproximation
    HRESULT get_Name(BSTR* text) override;
    HRESULT put_Name(BSTR text) override;
    HRESULT put_Tolerance(double newTolerance) override;
    HRESULT get_Tolerance(double* result) override;
    HRESULT put_GridSize(int32_t size) override;
    HRESULT get_GridSize(int32_t* size) override;
    HRESULT put_RecalculateTolerance(VARIANT_BOOL recalculate) override;
    HRESULT get_RecalculateTolerance(VARIANT_BOOL* recalculate) override;
    HRESULT get_Approximation(VARIANT_BOOL* allowed) override;
    HRESULT put_Approximation(VARIANT_BOOL allowed) override;

    // ITransformation
    HRESULT TransformMValuesFF(norvTransformDirection direction, int32_t count, double* in, double* out) override;
    HRESULT TransformMValuesFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) override;
    HRESULT TransformMValuesIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) override;
    HRESULT TransformMValuesII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) override;
    HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) override;
    HRESULT TransformPointsFI(norvTransformDirection direction, int32_t count, double* in, int32_t* out) override;
    HRESULT TransformPointsIF(norvTransformDirection direction, int32_t count, int32_t* in, double* out) override;
    HRESULT TransformPointsII(norvTransformDirection direction, int32_t count, int32_t* in, int32_t* out) override;

    // IClone, IPersistStream
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;  // compares spatial references; models add their own parameters
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;
    HRESULT IsDirty() override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

    // IDocumentVersionSupportGEN, IXMLVersionSupport
    HRESULT IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) override;
    HRESULT ConvertToSupportedObject(norvVeltisVersion version, IUnknown** object) override;
    HRESULT get_MinNamespaceSupported(BSTR* text) override;

protected:
    virtual double get_Z();  // the constant Z: used if no elevation model is applied, or if a search finds no height in it
    // True if the model requires an elevation model but has none: the transform is then skipped.
    VARIANT_BOOL IsIdentity() const { return requireDEM && !dem ? VARIANT_TRUE : VARIANT_FALSE; }
    HRESULT Equals(IClone* other, VARIANT_BOOL* equal, bool store);  // store false: equal only if `other` is this object
    HRESULT TransformCellsize(norvTransformDirection direction, double x, double y, double& cellWidth, double& cellHeight);  // at a point
    // Transforms the points with `xform`, including their heights if it supports that.
    HRESULT Transform3D(IGeodataXform* xform, norvTransformDirection direction, int32_t count, WKSPointZ* points);

    // Heights at map positions. search: if there is none at the position itself, use a valid cell nearby.
    HRESULT GetZ(double x, double y, bool search, double* z);  // S_FALSE if there is no height
    double GetZ(double x, double y, bool search);  // from the prepared grid, without ZFactor, ZOffset and geoid; -9999.0: none
    // A valid height up to 80 columns and rows away from the cell, otherwise get_Z(). raster null: searches the prepared grid.
    double FindValidElevation(IRaster2* raster, int32_t column, int32_t row, int32_t columns, int32_t rows);
    void InitGeoid();

    ComPtr<ISpatialReference> spatialReference;  // of map space
    ComPtr<IGeometryCollection> domains;
    ComPtr<ISpatialReference> imageSpatialReference;
    ComPtr<IPoint> point;  // for projecting query positions
    ComPtr<IRaster> dem;
    double constantZ = 0.0, zFactor = 1.0, zOffset = 0.0;
    VARIANT_BOOL requireDEM = VARIANT_FALSE, correctGeoid = VARIANT_TRUE, applyDEM = VARIANT_TRUE;

    struct PreparedGrid {  // heights of the elevation model over the area that is being transformed
        double geoidHeight = 0.0;  // at the centre
        double cellWidth = 0.0, cellHeight = 0.0, xmin = 0.0, xmax = 0.0, ymin = 0.0, ymax = 0.0;
        int32_t columns = 0, rows = 0;
        ComPtr<IPixelBlock> block;
        const float* values = nullptr;  // into the block, row by row
        const uint8_t* mask = nullptr;
    } grid;

    String name;
    double minimumZ = -9999.0, maximumZ = -9999.0;
    ComPtr<IXform3D> transformer3D;  // created on first use
    double tolerance = 0.0;
    int32_t gridSize = 32;
    VARIANT_BOOL approximation = VARIANT_TRUE, recalculateTolerance = VARIANT_TRUE;

private:
    PointTransform pointTransform(norvTransformDirection direction);
    ComPtr<ISpatialReference> referenceAfter(norvTransformDirection direction);
    bool hasTransformer3D();
    void setPoint(double x, double y);
    HRESULT areaInMapSpace(IEnvelope* area, ComPtr<IEnvelope>& mapArea);
    HRESULT lookUpElevation(double x, double y, bool search, double* z);
    double aboveEllipsoid(double x, double y, double z);
    bool isPreparedFor(double cellWidth, double cellHeight, const WKSEnvelope& area, double margin) const;
    HRESULT cellSizeOfDEM(IEnvelope* area, double& cellWidth, double& cellHeight);
    HRESULT readGrid(double cellWidth, double cellHeight, IEnvelope* area);

    std::mutex geoidLock;  // protects the next three members
    rq_object* geoidTransformation = nullptr;
    ComPtr<ISpatialReference> geoidSpatialReference;
    bool geoidMissing = false;
};

// Restores ApplyDEM and the constant Z at the end of the scope.
class TESSARIN_API BasicXformHelper {
public:
    BasicXformHelper(VARIANT_BOOL* flag, double* height) : flag(flag), height(height), savedFlag(*flag), savedHeight(*height) {}
    virtual ~BasicXformHelper() { *flag = savedFlag; *height = savedHeight; }
    BasicXformHelper(const BasicXformHelper&) = delete;
    BasicXformHelper& operator=(const BasicXformHelper&) = delete;
private:
    VARIANT_BOOL* flag;
    double* height;
    VARIANT_BOOL savedFlag;
    double savedHeight;
};

}
