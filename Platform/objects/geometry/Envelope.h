/*
 * Declares a rectangle whose own state is four coordinates and a flag; the spatial reference comes
 * from its base. Single sides are read and written inline, straight in the box, while operations
 * on the whole box are implemented in the source file. Width and height are computed on request,
 * so they follow each change of a side.
 */
#pragma once
#include "objects/geometry/Shape.h"

inline namespace tessarin {

class Envelope final : public ComObject<Envelope, Shape<Envelope, IEnvelope, IArea, IRelationalTest, IGeometryTopology, IFilterFlag>> {
public:
    static constexpr GUID classId = CLSID_Envelope;
    /* Starts as the empty box, which Union replaces with the first box that isn't empty. */
    Envelope() = default;
    Envelope(const WKSEnvelope& coordinates, ISpatialReference* newReference);

    HRESULT get_GeometryType(norvGeometryType* type) override;
    HRESULT get_Envelope(IEnvelope** copy) override;
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override;

    HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) override;
    HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) override;
    HRESULT QueryWKSEnvelope(WKSEnvelope* coordinates) override;
    HRESULT get_XMin(double* value) override { return answer(box.xmin, value); }
    HRESULT put_XMin(double value) override { return store(box.xmin, value); }
    HRESULT get_YMin(double* value) override { return answer(box.ymin, value); }
    HRESULT put_YMin(double value) override { return store(box.ymin, value); }
    HRESULT get_XMax(double* value) override { return answer(box.xmax, value); }
    HRESULT put_XMax(double value) override { return store(box.xmax, value); }
    HRESULT get_YMax(double* value) override { return answer(box.ymax, value); }
    HRESULT put_YMax(double value) override { return store(box.ymax, value); }
    /* Negative while the sides are swapped, and NaN for an empty box. */
    HRESULT get_Width(double* width) override { return answer(box.xmax - box.xmin, width); }
    HRESULT get_Height(double* height) override { return answer(box.ymax - box.ymin, height); }
    HRESULT get_LowerLeft(IPoint** corner) override;
    HRESULT put_LowerLeft(IPoint* corner) override;
    HRESULT get_UpperRight(IPoint** corner) override;
    HRESULT put_UpperRight(IPoint* corner) override;
    HRESULT Union(IEnvelope* other) override;
    /* Changes this box, unlike the overload with a dimension, which returns its result through a
       pointer. */
    HRESULT Intersect(IEnvelope* other) override;
    HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) override;
    HRESULT Move(double dx, double dy) override;
    HRESULT ProjectOutline(double maximumDeviation, int32_t segmentsPerSide, ISpatialReference* target, norvTransformDirection direction,
                           ITransformation* transformation, IGeometryCollection** parts) override;

    HRESULT get_Area(double* area) override;
    HRESULT get_Centroid(IPoint** centroid) override;
    HRESULT Contains(IGeometry* other, VARIANT_BOOL* contained) override;
    HRESULT get_IsSimple(VARIANT_BOOL* simple) override;
    HRESULT get_IsKnownSimple(VARIANT_BOOL* known) override;
    HRESULT Simplify() override;
    HRESULT Intersect(IGeometry* other, int32_t dimension, IGeometry** result) override;
    HRESULT get_FilterFlag(VARIANT_BOOL* flag) override;
    HRESULT put_FilterFlag(VARIANT_BOOL flag) override;

    /* From here on, the methods belong to no COM interface; Multipoint defines the first four as
       well. */
    void apply(const Projection& projection, const Densification&);
    bool sameShape(const Envelope& other) const;
    HRESULT writeShape(IStream* stream) const;
    HRESULT readShape(IStream* stream);
    /* A box has no heights, so there is nothing to drop and none is defined. */
    void dropHeights() {}
    bool allHeightsDefined() const { return false; }

private:
    /* Does not sort. To move a range from 0..10 to 20..30, a caller sets the minimum to 20 and
       then the maximum to 30; sorting in between would give 10..20 and finally 10..30. */
    static HRESULT store(double& coordinate, double value) {
        coordinate = value;
        return S_OK;
    }

    /* Empty if any coordinate is NaN. */
    WKSEnvelope box;
    /* Saved with the box, but ignored by sameShape. */
    bool filterFlag = false;
};

}
