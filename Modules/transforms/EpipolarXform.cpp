/*
 * Converts between ground coordinates and the epipolar plane that a stereo pair shares, for one of
 * its two images. Initialize builds a StereoModel from both images and keeps the matrices of the
 * chosen side, the pair's middle and the source transform. The other transform methods lead to
 * Transform3D, which changes between the source's spatial reference and that of the matrix, and
 * applies the matrix through intoPlane or its inverse ontoGround. A null `source` marks an object
 * that is not initialised yet, for which Transform3D and the matrix getters answer E_PENDING.
 */
#include "Modules/transforms/StereoModel.h"
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

namespace {

// Transforms ground coordinates to the stereo plane, for one image of a pair. Its spatial reference is that of the image's own transform.
class EpipolarXform final : public PlainXform<EpipolarXform, IGeodataXform, IGeodataXform2, IEpipolarXform> {
public:
    static constexpr GUID classId = CLSID_EpipolarXform;
    EpipolarXform() = default;
    // The base part is copied first, here and in the assignment, because copyModel handles just
    // the members declared in this class.
    EpipolarXform(const EpipolarXform& other) : PlainXform(other) { copyModel(other); }
    EpipolarXform& operator=(const EpipolarXform& other) {
        PlainXform::operator=(other);
        copyModel(other);
        return *this;
    }

    HRESULT Initialize(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right, IEnvelope* rightExtent,
                       ISpatialReference* newGround, int16_t side) override {
        if (!left || !leftExtent || !right || !rightExtent) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<ISpatialReference> groundReference = newGround;
            // Without a ground reference the left image's is used, whichever side is asked for.
            if (!groundReference) RETURN_IF_FAILED(left->get_SpatialReference(&groundReference));
            StereoModel model;
            // The model is built in a local variable, so a failure here leaves the previous state
            // untouched.
            RETURN_IF_FAILED(model.build(left, leftExtent, right, rightExtent, groundReference.get()));
            // -1 selects the left image and any other value the right one. The same test must
            // choose `source` below, or matrix and source would belong to different images.
            image = side == -1 ? model.left : model.right;
            middle = model.middle;
            pixelHeight = model.pixelHeight;
            ground = groundReference;
            source = side == -1 ? left : right;
            // The height for points without one is that of the pair's middle, unless the source is
            // a sensor model with a constant height of its own.
            constantZ = middle[2];
            if (const auto sensor = query<ISensorXform>(source)) RETURN_IF_FAILED(sensor->get_ConstantZ(&constantZ));
            return source->get_SpatialReference(&reference);
        });
    }
    HRESULT get_GroundToStereoMatrix(VARIANT* matrix) override { return returnNumbers(image.groundToStereo.data(), 12, matrix); }
    HRESULT get_InitialPosition(VARIANT* position) override { return returnNumbers(middle.data(), 3, position); }
    HRESULT get_XYScale(double* scale) override { return returnNumber(image.pixelSize, scale); }
    HRESULT get_ZScale(double* scale) override { return returnNumber(pixelHeight, scale); }
    HRESULT get_SourceXform(IGeodataXform** xform) override { return source.copyTo(xform); }
    HRESULT get_ImageToStereoXform(IGeodataXform** xform) override {
        RETURN_IF_FAILED(answer(nullptr, xform));
        if (!source) return E_PENDING;
        return guarded([&]() -> HRESULT {
            std::vector<double> coefficients;
            // A projective matrix is defined up to a factor. Dividing by the last element makes
            // that element 1, so the first eight numbers describe the whole matrix. With a last
            // element of 2, a first element of 4 is passed on as 2.
            for (const Vector3& row : image.imageToStereo)
                for (const double element : row) coefficients.push_back(element / image.imageToStereo[2][2]);
            ComPtr<IProjectiveXform> newXform;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ProjectiveXform, newXform));
            RETURN_IF_FAILED(newXform->put_Coefficients(norvTransformForward, arrayValue(coefficients.data(), 8)));
            RETURN_IF_FAILED(newXform->putref_SpatialReference(reference.get()));
            *xform = newXform.detach();
            return S_OK;
        });
    }
    HRESULT get_MatrixStatus(VARIANT_BOOL* valid) override { return answer(bool(source), valid); }

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return answer(!source, identity); }
    // Flat points are transformed at the constant height, and the heights are dropped afterwards.
    // Results are copied back after Transform3D has succeeded, so a failure leaves the caller's
    // points unchanged. A count of zero is a success here, even with a null pointer, whereas
    // Transform3D answers S_FALSE.
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (count <= 0) return S_OK;
        if (!points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            std::vector<WKSPointZ> points3D;
            for (int32_t i = 0; i < count; ++i) points3D.push_back({points[i].x, points[i].y, constantZ});
            RETURN_IF_FAILED(Transform3D(direction, count, points3D.data()));
            for (int32_t i = 0; i < count; ++i) points[i] = {points3D[i].x, points3D[i].y};
            return S_OK;
        });
    }
    ComPtr<ISpatialReference> referenceOf(norvTransformDirection) const { return reference; }

    HRESULT Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (!points || count <= 0) return S_FALSE;
        if (!source) return E_PENDING;
        return guarded([&]() -> HRESULT {
            const bool forward = direction == norvTransformForward;
            Projection projection;
            // The matrix expects coordinates in `ground`, while callers use `reference`. Forward
            // therefore projects before applying the matrix, and reverse projects after undoing
            // it.
            RETURN_IF_FAILED(Projection::find(forward ? reference.get() : ground.get(), forward ? ground.get() : reference.get(), nullptr,
                                              false, projection));
            for (int32_t i = 0; i < count; ++i) {
                WKSPointZ& point = points[i];
                // A missing height is replaced by the constant one, which is also written back to
                // the point. Otherwise z passes through unchanged in both directions, as the
                // projection handles x and y alone.
                const double z = std::isnan(point.z) ? constantZ : point.z;
                WKSPoint position{point.x, point.y};
                if (forward) {
                    projection.project(1, &position);
                    position = intoPlane(position, z);
                } else {
                    position = ontoGround(position, z);
                    projection.project(1, &position);
                }
                point = {position.x, position.y, z};
            }
            return S_OK;
        });
    }
    HRESULT Transform3DPoints(norvTransformDirection direction, IPointCollection* points) override {
        return transform3DPoints(this, direction, points, reference.get());
    }
    HRESULT ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) override {
        return transformFootprint(this, direction, geometry, segments, footprint);
    }
    // No height is offered: S_FALSE leaves the output untouched.
    HRESULT GetZ(double, double, double* z) override { return z ? S_FALSE : E_POINTER; }
    // Hands out this object itself, not a copy.
    HRESULT Simplify(IGeodataXform** simpler) override { return ComPtr<IGeodataXform>(this).copyTo(simpler); }

    bool sameParameters(const EpipolarXform& other) const {
        return image.groundToStereo == other.image.groundToStereo && constantZ == other.constantZ;
    }
    HRESULT saveParameters(IStream* stream) const {
        HRESULT result = S_OK;
        // eachNumber is not const because loading writes through it. The cast is harmless here, as
        // the visitor takes const references. After the first failure the remaining numbers are
        // skipped and that result is returned.
        const_cast<EpipolarXform*>(this)->eachNumber([&](const double& number) {
            if (result >= 0) result = HxStreamWrite(stream, number);
        });
        RETURN_IF_FAILED(result);
        RETURN_IF_FAILED(SaveObject(ground.get(), stream, 0));
        return SaveObject(source.get(), stream, 0);
    }
    // Must read in the order saveParameters writes: the numbers, the ground reference, then the
    // source.
    HRESULT loadParameters(IStream* stream) {
        HRESULT result = S_OK;
        eachNumber([&](double& number) { if (result >= 0) result = HxStreamRead(stream, number); });
        RETURN_IF_FAILED(result);
        RETURN_IF_FAILED(LoadObject(stream, ground));
        return LoadObject(stream, source);
    }

private:
    // Before Initialize the caller gets an empty VARIANT along with E_PENDING.
    HRESULT returnNumbers(const double* numbers, size_t count, VARIANT* out) const {
        if (!out) return E_POINTER;
        VariantInit(out);
        if (!source) return E_PENDING;
        return guarded([&] { *out = arrayValue(numbers, count).Detach(); });
    }
    // Unlike returnNumbers this also stores the number when pending; it is 0 for pixelHeight until
    // Initialize has run.
    HRESULT returnNumber(double number, double* out) const {
        if (!out) return E_POINTER;
        *out = number;
        return source ? S_OK : E_PENDING;
    }
    // Defines the order of the numbers in the stream for both saving and loading. Reordering,
    // adding or removing one makes streams saved earlier unreadable.
    template <class Visit> void eachNumber(Visit&& visit) {
        for (double& number : image.groundToStereo) visit(number);
        for (Vector3& row : image.imageToStereo)
            for (double& number : row) visit(number);
        for (double& number : middle) visit(number);
        for (double* number : {&image.pixelSize, &pixelHeight, &constantZ}) visit(*number);
    }
    void copyModel(const EpipolarXform& other) {
        image = other.image;
        middle = other.middle;
        pixelHeight = other.pixelHeight;
        constantZ = other.constantZ;
        ground = other.ground;
        // The source is cloned, so that a later change to one object's source does not reach the
        // other. The matrices and numbers are plain values.
        source = cloneOf(other.source);
    }

    // The matrix has three rows of four, stored row by row. The third row gives the divisor w: a
    // first row that yields 10 with a w of 2 puts x at 5.
    WKSPoint intoPlane(const WKSPoint& point, double z) const {
        const auto& m = image.groundToStereo;
        const double w = m[8] * point.x + m[9] * point.y + m[10] * z + m[11];
        return {(m[0] * point.x + m[1] * point.y + m[2] * z + m[3]) / w, (m[4] * point.x + m[5] * point.y + m[6] * z + m[7]) / w};
    }
    // Multiplying the equations of intoPlane by w and sorting by the unknown ground x and y leaves
    // two linear equations, a x + b y = c and d x + e y = f, solved by Cramer's rule. Example:
    // rows (2 0 0 4), (0 1 0 0), (0 0 0 1) and plane position (10, 3) give a = 2, c = 6, e = 1, f
    // = 3 and thus ground (3, 3). intoPlane leads back: 2 * 3 + 4 = 10.
    WKSPoint ontoGround(const WKSPoint& plane, double z) const {  // where the ray through the plane reaches that height
        const auto& m = image.groundToStereo;
        const double a = m[0] - plane.x * m[8], b = m[1] - plane.x * m[9], c = plane.x * (m[10] * z + m[11]) - m[2] * z - m[3];
        const double d = m[4] - plane.y * m[8], e = m[5] - plane.y * m[9], f = plane.y * (m[10] * z + m[11]) - m[6] * z - m[7];
        // Zero if the ray runs level and so has no single point at that height.
        const double determinant = a * e - b * d;
        return {(c * e - b * f) / determinant, (a * f - c * d) / determinant};
    }

    StereoImage image;
    // In the ground reference; its third element is a height.
    Vector3 middle{};
    double pixelHeight = 0, constantZ = 0;
    ComPtr<ISpatialReference> ground;  // of the matrix
    ComPtr<IGeodataXform> source;
};

const RegisterClass<EpipolarXform> registration{CLSID_EpipolarXform, L"EpipolarXform"};

}

}
