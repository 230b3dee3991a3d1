/*
 * Models a frame camera: it maps image positions to the ground at a given height and back. toMap
 * goes from pixels through the interior orientation to film micrometres, removes distortion, turns
 * the ray into ground axes and cuts it with the height; toImage takes the same steps in reverse.
 * Both use `plane` and `centre`, so prepare must have succeeded after the last change to the
 * camera or its reference. Distortion holds the lens polynomial and the radius up to which it can
 * be inverted.
 */
#include "Modules/transforms/GroundPlane.h"
#include "Modules/transforms/SensorXform.h"

inline namespace tessarin {

namespace {

// Radial and tangential distortion of film positions, in micrometres from the principal point.
struct Distortion {
    std::array<double, 6> k{};  // k0, k1, k2, k3, p1, p2
    double limit = INFINITY;  // squared radius beyond which the distorted radius decreases again

    // The smallest root of d/dr (r * radial), a cubic in r². Between the turning points of the cubic there is at most one.
    void findLimit() {
        limit = INFINITY;
        // Coefficients of the derivative by powers of r². With k1 = -1e-10 alone it is 1 - 3e-10
        // r², which reaches zero at r² = 3.33e9, a radius of about 57.7 mm.
        const double c0 = 1 + k[0], c1 = 3 * k[1], c2 = 5 * k[2], c3 = 7 * k[3];
        const auto slope = [&](double rr) { return c0 + rr * (c1 + rr * (c2 + rr * c3)); };
        // If the slope is not positive even at the centre, there is no rising part to bound and
        // the limit stays infinite.
        if (!(c0 > 0)) return;
        constexpr double farthest = 1e14;  // ten metres of film
        std::array<double, 3> ends{farthest, farthest, farthest};
        // The turning points solve c1 + 2 c2 u + 3 c3 u² = 0. Giving the root the sign of c2
        // avoids subtracting nearly equal numbers; the second solution follows from the product of
        // both. If c3 is zero or there are no real solutions, the divisions or the root give
        // infinity or NaN, which fail the comparisons below and leave `farthest` in place.
        const double root = std::sqrt(c2 * c2 - 3 * c3 * c1), q = -(c2 + std::copysign(root, c2));
        if (const double end = q / (3 * c3); end > 0 && end < farthest) ends[0] = end;
        if (const double end = c1 / q; end > 0 && end < farthest) ends[1] = end;
        std::sort(ends.begin(), ends.end());
        double low = 0;
        for (double high : ends) {
            // The slope is positive at `low` and monotonic up to `high`, so a positive value here
            // rules out a root between them.
            if (slope(high) > 0) {
                low = high;
                continue;
            }
            // Bisection keeps the slope positive at `low`, so the limit ends on the rising side of
            // the root.
            for (int round = 0; round < 100; ++round) (slope((low + high) / 2) > 0 ? low : high) = (low + high) / 2;
            limit = low;
            return;
        }
    }
    static double squaredRadius(const WKSPoint& film) { return film.x * film.x + film.y * film.y; }

    // With k1 = 1e-10 alone, (10000, 0) has r² = 1e8 and a factor of 1.01, and moves to (10100,
    // 0).
    WKSPoint applied(const WKSPoint& film) const {
        const auto [x, y] = film;
        const double rr = x * x + y * y, radial = 1 + k[0] + rr * (k[1] + rr * (k[2] + rr * k[3]));
        return {x * radial + 2 * k[4] * x * y + k[5] * (rr + 2 * x * x), y * radial + k[4] * (rr + 2 * y * y) + 2 * k[5] * x * y};
    }
    // Finds the position that distortion moves to `film`: Newton's method with finite differences.
    bool undistort(WKSPoint& film) const {
        constexpr double step = 1;  // micrometre
        // The distorted position is a close first guess, as distortion is usually small.
        WKSPoint point = film;
        for (int round = 0; round < 50; ++round) {
            const WKSPoint centre = applied(point), right = applied({point.x + step, point.y}), up = applied({point.x, point.y + step});
            // The Jacobian: xy is the change of the result's x for a step in y, and yx that of its
            // y for a step in x.
            const double xx = (right.x - centre.x) / step, yx = (right.y - centre.y) / step, xy = (up.x - centre.x) / step,
                         yy = (up.y - centre.y) / step;
            const double determinant = xx * yy - xy * yx, dx = film.x - centre.x, dy = film.y - centre.y;
            const WKSPoint move{(dx * yy - dy * xy) / determinant, (dy * xx - dx * yx) / determinant};
            // A singular Jacobian gives infinity or NaN here, and no solution can be reached from
            // it.
            if (!std::isfinite(move.x) || !std::isfinite(move.y)) return false;
            point = {point.x + move.x, point.y + move.y};
            if (std::abs(move.x) + std::abs(move.y) < 1e-6) {
                film = point;
                // Beyond the limit the polynomial takes the same values again, so Newton's method
                // may have found a position on the falling branch. `film` is already overwritten
                // then, and callers must discard it.
                return squaredRadius(point) <= limit;
            }
        }
        return false;
    }
    // Distorts the position where a ray meets the film. False beyond `limit`, where the polynomial would lead back into the image.
    bool distort(WKSPoint& film) const {
        const double rr = squaredRadius(film);
        if (rr > limit) return false;
        const WKSPoint ideal = film;
        film = applied(film);
        // Well inside the limit the costly round trip is skipped. With an infinite limit this
        // holds for any finite position.
        if (rr < limit / 2) return true;
        WKSPoint back = film;  // near the limit, tangential distortion can make the position ambiguous
        return undistort(back) && std::abs(back.x - ideal.x) + std::abs(back.y - ideal.y) < 1e-3;
    }
    bool isNone() const { return k == decltype(k){}; }
};

// The setters store values without combining them, so they may come in any order. What depends on
// several of them is derived in prepare.
class FrameXform final : public SensorXform<FrameXform, IFrameXform, IFrameXform2, ICameraProperties> {
public:
    static constexpr GUID classId = CLSID_FrameXform;

    FrameXform() { correctGeoid = VARIANT_FALSE; }  // flight heights are relative to the ground: camera and ground share one height system

    HRESULT SetRollPitchYaw(double roll, double pitch, double yaw, double headingCorrection, VARIANT_BOOL inDegrees) override {
        const double unit = inDegrees ? M_PI / 180 : 1;
        // The factors act on a ground vector from right to left: yaw, then pitch, then roll. Pitch
        // turns about X and roll about Y, so the film's Y axis lies along the flight direction.
        // The correction is added to the yaw and has the same unit as the angles.
        rotation = turnedAboutY(roll * unit) * turnedAboutX(pitch * unit) * turnedAboutZ(-(yaw + headingCorrection) * unit);
        return S_OK;
    }
    HRESULT SetOmegaPhiKappa(double omega, double phi, double kappa, VARIANT_BOOL inDegrees) override {
        const double unit = inDegrees ? M_PI / 180 : 1;
        // Omega acts first, then phi, then kappa. This and SetRollPitchYaw write the same matrix,
        // so the later call wins, and the angles themselves are not kept.
        rotation = turnedAboutZ(kappa * unit) * turnedAboutY(phi * unit) * turnedAboutX(omega * unit);
        return S_OK;
    }
    HRESULT put_GroundHeight(double height) override { return put_ConstantZ(height); }

    HRESULT putref_CameraPosition(IPoint* centre) override {
        // Cleared first, so that a null point or a failed query leaves no usable camera: one NaN
        // coordinate is enough for hasCamera to be false and for prepare to answer E_PENDING.
        camera = {NAN, NAN, NAN};
        cameraReference = nullptr;
        if (!centre) return S_OK;
        RETURN_IF_FAILED(centre->QueryCoords(&camera.x, &camera.y));
        RETURN_IF_FAILED(centre->get_Z(&camera.z));
        return centre->get_SpatialReference(&cameraReference);
    }
    // Returns a new point, projected from the camera's own reference to that of the transform.
    // Without a camera the result is null and still a success.
    HRESULT get_CameraPosition(IPoint** centre) override {
        RETURN_IF_FAILED(answer(nullptr, centre));
        if (!hasCamera()) return S_OK;
        return guarded([&]() -> HRESULT {
            const auto copy = makePoint(camera.x, camera.y, modelReference().get());
            if (!copy) return E_OUTOFMEMORY;
            RETURN_IF_FAILED(copy->put_Z(camera.z));
            RETURN_IF_FAILED(copy->Project(spatialReference.get()));
            return copy.copyTo(centre);
        });
    }
    HRESULT putref_PrincipalPoint(IPoint* point) override {
        hasPrincipalPoint = point != nullptr;
        principalPoint = {0, 0};
        return point ? point->QueryCoords(&principalPoint.x, &principalPoint.y) : S_OK;
    }
    HRESULT get_PrincipalPoint(IPoint** point) override {
        if (!point) return E_POINTER;
        *point = hasPrincipalPoint ? makePoint(principalPoint.x, principalPoint.y).detach() : nullptr;
        return *point || !hasPrincipalPoint ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT putref_InteriorOrientation(IGeodataXform* newInterior) override {
        interior = newInterior;
        return S_OK;
    }
    HRESULT get_InteriorOrientation(IGeodataXform** out) override { return interior.copyTo(out); }
    HRESULT put_FocalLength(double micrometres) override {
        focalLength = micrometres;
        return S_OK;
    }
    HRESULT get_FocalLength(double* micrometres) override { return answer(focalLength, micrometres); }

    HRESULT get_DistortionCoefficients(VARIANT* coefficients) override {
        if (!coefficients) return E_POINTER;
        VariantInit(coefficients);
        return guarded([&] { *coefficients = arrayValue(distortion.k.data(), distortion.k.size()).Detach(); });
    }
    HRESULT put_DistortionCoefficients(VARIANT coefficients) override {  // fewer than six: the rest are 0
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            // Checked before the reset below, so invalid input leaves the old coefficients in
            // force. Numbers after the sixth are ignored.
            if (!(coefficients.vt & VT_ARRAY) || !numbersOf(coefficients, numbers)) return E_INVALIDARG;
            distortion = {};
            std::copy_n(numbers.begin(), std::min(numbers.size(), distortion.k.size()), distortion.k.begin());
            distortion.findLimit();
            return S_OK;
        });
    }
    HRESULT put_ApplyDistortion(VARIANT_BOOL apply) override {
        applyDistortion = apply != 0;
        return S_OK;
    }
    HRESULT put_DistortionModel(int32_t model) override { return model == 1 ? S_OK : E_INVALIDARG; }  // there is only one
    HRESULT put_DistortionDirection(int32_t direction) override {
        if (direction != 0 && direction != 1) return E_INVALIDARG;
        distortionDirection = direction;
        return S_OK;
    }
    HRESULT get_DistortionDirection(int32_t* direction) override { return answer(distortionDirection, direction); }

    HRESULT put_CameraID(BSTR id) override {
        return guarded([&] { cameraID = id; });
    }
    HRESULT get_CameraID(BSTR* id) override {
        if (!id) return E_POINTER;
        *id = nullptr;
        return guarded([&] { *id = cameraID.ToBSTR(); });
    }

    // Knows one property, the pixel size on the film, which it finds by sending a cell of 1 by 1
    // through the interior orientation. Other names, or a missing interior orientation, give an
    // empty value and S_OK.
    HRESULT GetProperty(BSTR property, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        if (CompareNoCase(property, L"PixelSize") != 0 || !interior) return S_OK;
        double width = 1, height = 1;
        RETURN_IF_FAILED(interior->TransformCellsize(norvTransformForward, &width, &height, nullptr));
        if (width > 0) *value = Variant(width).Detach();
        return S_OK;
    }

    // Derives what toMap and toImage need. The negated comparison also rejects a focal length of
    // NaN. The camera's x and y are moved into the coordinates of `plane`, in which the rays are
    // computed, while its height is kept as it is.
    HRESULT prepare() {
        if (!hasCamera() || !(focalLength > 0) || !interior) return E_PENDING;
        plane = GroundPlane(modelReference().get(), {camera.x, camera.y});
        const WKSPoint nadir = plane.fromGround({camera.x, camera.y});
        centre = {nadir.x, nadir.y, camera.z};
        return S_OK;
    }
    // The camera's reference counts if it is geographic or projected. Otherwise, as when it is
    // missing, the camera is taken to be in the transform's own reference.
    ComPtr<ISpatialReference> modelReference() const {
        const bool hasReference = query<IGeographicCoordinateSystem>(cameraReference) || query<IProjectedCoordinateSystem>(cameraReference);
        return hasReference ? cameraReference : spatialReference;
    }

    bool toMap(WKSPoint& point, double z) const {
        if (interior->Transform(norvTransformForward, 1, &point) < 0) return false;
        WKSPoint film{point.x - principalPoint.x, point.y - principalPoint.y};
        if (isDistorted()) {
            if (distortionDirection == 1) film = distortion.applied(film);
            else if (!distortion.undistort(film)) return false;
        }
        // The transpose of a rotation is its inverse, so this turns the ray from film axes to
        // ground axes. The film lies at -focallength, because the camera looks along negative z.
        const Vector3 ray = transposed(rotation) * Vector3{film.x, film.y, -focalLength};
        // The multiple of the ray that leads from the camera to height z. Without rotation, a
        // camera at 1000, z = 0, a focal length of 100000 and film x = 5000 give -1000 / -100000 =
        // 0.01, so the point lies 50 from the camera.
        const double reach = (z - centre[2]) / ray[2];
        // Written this way round to reject NaN as well as rays that lead away from the height.
        if (!(reach > 0)) return false;  // the ray does not reach the ground
        point = plane.toGround({centre[0] + reach * ray[0], centre[1] + reach * ray[1]});
        return true;
    }
    bool toImage(WKSPoint& point, double z) const {
        const WKSPoint ground = plane.fromGround(point);
        const Vector3 ray = rotation * (Vector3{ground.x, ground.y, z} - centre);
        if (!(ray[2] < 0)) return false;  // behind the camera
        // Undoes the example in toMap: a ray of (50, 0, -1000) gives -100000 * 50 / -1000 = 5000.
        WKSPoint film{-focalLength * ray[0] / ray[2], -focalLength * ray[1] / ray[2]};
        if (isDistorted()) {
            // Direction 0 means that the polynomial leads from ideal to measured positions, so it
            // is applied here and inverted in toMap. Direction 1 swaps the two.
            if (distortionDirection == 0 ? !distortion.distort(film) : !distortion.undistort(film)) return false;
        }
        point = {film.x + principalPoint.x, film.y + principalPoint.y};
        return interior->Transform(norvTransformReverse, 1, &point) >= 0;
    }

    bool sameModel(const FrameXform& other) const {
        const auto numbers = [](const FrameXform& x) {
            return std::tie(x.rotation, x.principalPoint.x, x.principalPoint.y, x.focalLength, x.distortion.k, x.applyDistortion,
                            x.distortionDirection, x.hasPrincipalPoint);
        };
        // The camera's coordinates stay out of the tuple: while unset they are NaN, which == finds
        // unequal even to itself.
        return numbers(*this) == numbers(other) && sameField(camera.x, other.camera.x) && sameField(camera.y, other.camera.y)
               && sameField(camera.z, other.camera.z) && cameraID == other.cameraID && sameField(interior, other.interior)
               && equalReferences(cameraReference.get(), other.cameraReference.get());
    }
    // `plane` and `centre` are not copied, so the copy needs its own prepare before it can
    // transform.
    void copyModel(const FrameXform& other) {
        rotation = other.rotation;
        camera = other.camera;
        cameraReference = other.cameraReference;
        principalPoint = other.principalPoint;
        hasPrincipalPoint = other.hasPrincipalPoint;
        interior = cloneOf(other.interior);
        focalLength = other.focalLength;
        distortion = other.distortion;
        applyDistortion = other.applyDistortion;
        distortionDirection = other.distortionDirection;
        cameraID = other.cameraID;
    }
    HRESULT saveModel(IStream* stream) const {
        HRESULT result = S_OK;
        const_cast<FrameXform*>(this)->eachNumber([&](const double& number) { if (result >= 0) result = HxStreamWrite(stream, number); });
        RETURN_IF_FAILED(result);
        // Packs three settings into one byte: a principal point without applied distortion but
        // with direction 1 gives 1 + 0 + 4 = 5. Direction fits one bit because its setter accepts
        // just 0 and 1.
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(hasPrincipalPoint | applyDistortion << 1 | distortionDirection << 2)));
        RETURN_IF_FAILED(HxStreamWrite(stream, cameraID));
        RETURN_IF_FAILED(SaveObject(cameraReference.get(), stream, 0));
        return SaveObject(interior.get(), stream, 0);
    }
    HRESULT loadModel(IStream* stream) {
        HRESULT result = S_OK;
        uint8_t flags = 0;
        eachNumber([&](double& number) { if (result >= 0) result = HxStreamRead(stream, number); });
        RETURN_IF_FAILED(result);
        // The limit is not in the stream and has to be computed again from the loaded
        // coefficients.
        distortion.findLimit();
        RETURN_IF_FAILED(HxStreamRead(stream, flags));
        hasPrincipalPoint = flags & 1;
        applyDistortion = flags & 2;
        distortionDirection = flags >> 2 & 1;
        RETURN_IF_FAILED(HxStreamRead(stream, cameraID));
        RETURN_IF_FAILED(LoadObject(stream, cameraReference));
        return LoadObject(stream, interior);
    }

private:
    bool hasCamera() const { return std::isfinite(camera.x) && std::isfinite(camera.y) && std::isfinite(camera.z); }
    bool isDistorted() const { return applyDistortion && !distortion.isNone(); }
    // Fixes the order of the 21 numbers in the stream for saveModel and loadModel alike; a change
    // here breaks streams saved earlier.
    template <class Visit> void eachNumber(Visit&& visit) {
        for (Vector3& row : rotation)
            for (double& element : row) visit(element);
        for (double* number : {&camera.x, &camera.y, &camera.z, &principalPoint.x, &principalPoint.y, &focalLength}) visit(*number);
        for (double& coefficient : distortion.k) visit(coefficient);
    }

    Matrix3 rotation{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // from ground axes to those of the film
    WKSPointZ camera{NAN, NAN, NAN};
    ComPtr<ISpatialReference> cameraReference;
    WKSPoint principalPoint{0, 0};
    // Tells a principal point set to (0, 0) from none at all, which matters to the getter and
    // comparison but not to the transformation.
    bool hasPrincipalPoint = false;
    // Leads forward from pixels to film positions in micrometres, the unit of the principal point
    // and focal length.
    ComPtr<IGeodataXform> interior;
    double focalLength = 0;
    Distortion distortion;
    bool applyDistortion = false;
    int32_t distortionDirection = 0;
    String cameraID;

    GroundPlane plane;  // both are set by prepare
    Vector3 centre{};
};

const RegisterClass<FrameXform> registration{CLSID_FrameXform, L"FrameXform"};

}

}
