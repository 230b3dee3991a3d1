/*
 * Sensor model that maps ground to image by ratios of cubic polynomials in normalised longitude,
 * latitude and height. The 90 coefficients are the whole model: they arrive through
 * put_Coefficients, copyModel or loadModel, and named pointers into the array pick out offsets,
 * scales and polynomials. SensorXform calls prepare first, then toImage, which evaluates the
 * ratios directly, or toMap, which inverts them step by step with the derivatives from Ratio.
 */
#include <array>
#include "Modules/transforms/SensorXform.h"

inline namespace tessarin {

namespace {

using Terms = std::array<double, 20>;

// The terms of the four polynomials, and their derivatives with respect to longitude and latitude.
struct CubicTerms {
    // The three lists run in the same order as the coefficients, so an entry must be at the same
    // index in all of them. Index 10, for instance, is P * L * H, with derivatives P * H by
    // longitude and L * H by latitude.
    Terms value, byLongitude, byLatitude;
    CubicTerms(double L, double P, double H)
        : value{1,         L,         P,         H,         L * P,     L * H,     P * H,     L * L,     P * P,     H * H,
                P * L * H, L * L * L, L * P * P, L * H * H, L * L * P, P * P * P, P * H * H, L * L * H, P * P * H, H * H * H},
          byLongitude{0, 1, 0, 0, P, H, 0, 2 * L, 0, 0, P * H, 3 * L * L, P * P, H * H, 2 * L * P, 0, 0, 2 * L * H, 0, 0},
          byLatitude{0, 0, 1, 0, L, 0, H, 0, 2 * P, 0, L * H, 0, 2 * L * P, 0, L * L, 3 * P * P, H * H, 0, 2 * P * H, 0} {}
};

double sum(const double* coefficients, const Terms& terms) {
    double total = 0;
    for (size_t i = 0; i < terms.size(); ++i) total += coefficients[i] * terms[i];
    return total;
}

struct Ratio {
    double value, byLongitude, byLatitude;
    Ratio(const double* numerator, const double* denominator, const CubicTerms& terms) {
        const double top = sum(numerator, terms.value), bottom = sum(denominator, terms.value);
        value = top / bottom;
        // Quotient rule, with the ratio already divided out: (N / D)' = (N' - N / D * D') / D.
        byLongitude = (sum(numerator, terms.byLongitude) - value * sum(denominator, terms.byLongitude)) / bottom;
        byLatitude = (sum(numerator, terms.byLatitude) - value * sum(denominator, terms.byLatitude)) / bottom;
    }
};

class RPCXform final : public SensorXform<RPCXform, IRPCXform> {
public:
    static constexpr GUID classId = CLSID_RPCXform;

    // Two separate objects: spatialReference is the one callers see and may replace, while the
    // polynomials stay tied to wgs84.
    RPCXform() : wgs84(newGeographic()) { spatialReference = newGeographic(); }

    HRESULT put_Coefficients(VARIANT newCoefficients) override {
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            // Accepts just an array of doubles, direct or by reference, with exactly 90 elements;
            // otherwise the old model stays as it was.
            if ((newCoefficients.vt & ~VT_BYREF) != (VT_ARRAY | VT_R8) || !numbersOf(newCoefficients, numbers)
                || numbers.size() != coefficients.size())
                return E_INVALIDARG;
            std::copy(numbers.begin(), numbers.end(), coefficients.begin());
            isDefined = true;
            // A height of 0 counts as not set and becomes the height offset, the middle of the
            // model's range. loadModel bypasses this, so a stored height of 0 comes back as 0.
            if (constantZ == 0) constantZ = coefficients[4];
            return S_OK;
        });
    }
    HRESULT get_Coefficients(VARIANT* out) override {
        if (!out) return E_POINTER;
        VariantInit(out);
        if (!isDefined) return E_PENDING;
        return guarded([&] { *out = arrayValue(coefficients.data(), coefficients.size()).Detach(); });
    }

    HRESULT prepare() const { return isDefined ? S_OK : E_PENDING; }
    ComPtr<ISpatialReference> modelReference() const { return wgs84; }

    bool toImage(WKSPoint& point, double z) const {
        // The remainder brings the difference in longitude into -180 to 180, so a scene across the
        // date line works: 179 against an offset of -179 gives -2, not 358.
        const CubicTerms terms(std::remainder(point.x - longitude.offset(), 360) / longitude.scale(),
                               (point.y - latitude.offset()) / latitude.scale(), (z - height.offset()) / height.scale());
        const double y = line.offset() + line.scale() * sum(lineTop, terms.value) / sum(lineBottom, terms.value);
        const double x = sample.offset() + sample.scale() * sum(sampleTop, terms.value) / sum(sampleBottom, terms.value);
        point = {x, -y};
        // A denominator of 0 ends up here as infinity or NaN and is reported as not visible.
        return std::isfinite(x) && std::isfinite(y);
    }

    bool toMap(WKSPoint& point, double z) const {  // Newton's method from the centre of the scene
        const double aimLine = (-point.y - line.offset()) / line.scale(), aimSample = (point.x - sample.offset()) / sample.scale(),
                     H = (z - height.offset()) / height.scale();
        // In normalised coordinates 0 is the offset, so the search begins at the centre.
        double L = 0, P = 0;
        for (int round = 0; round < 30; ++round) {
            const CubicTerms terms(L, P, H);
            const Ratio row(lineTop, lineBottom, terms), column(sampleTop, sampleBottom, terms);
            // Each round solves two linear equations for the steps in L and P by Cramer's rule. A
            // determinant of 0 makes the steps infinite or NaN, which is caught below.
            const double determinant = row.byLongitude * column.byLatitude - row.byLatitude * column.byLongitude;
            const double dRow = aimLine - row.value, dColumn = aimSample - column.value;
            const double dL = (dRow * column.byLatitude - dColumn * row.byLatitude) / determinant,
                         dP = (dColumn * row.byLongitude - dRow * column.byLongitude) / determinant;
            if (!std::isfinite(dL) || !std::isfinite(dP)) return false;
            L += dL;
            P += dP;
            // Tested before the limit on rounds, so that convergence in the last round still
            // counts. The second test gives up on a search that runs far out of the scene, where
            // normalised values are usually within -1 to 1.
            if (std::abs(dL) + std::abs(dP) < 1e-13) break;
            if (round == 29 || std::abs(L) + std::abs(P) > 1000) return false;
        }
        point = {longitude.offset() + L * longitude.scale(), latitude.offset() + P * latitude.scale()};
        return true;
    }

    bool sameModel(const RPCXform& other) const { return isDefined == other.isDefined && coefficients == other.coefficients; }
    // Copies the values alone; the pointers declared at the end of the class must go on pointing
    // into this object's own array.
    void copyModel(const RPCXform& other) {
        coefficients = other.coefficients;
        isDefined = other.isDefined;
    }
    // Writes all coefficients even if none were set. loadModel reads in the same order, so the two
    // must change together.
    HRESULT saveModel(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(isDefined)));
        for (const double coefficient : coefficients) RETURN_IF_FAILED(HxStreamWrite(stream, coefficient));
        return S_OK;
    }
    HRESULT loadModel(IStream* stream) {
        uint8_t defined = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, defined));
        isDefined = defined != 0;
        // A failure here leaves a half-filled model, which SensorXform::Load tolerates because it
        // reads into a new object and copies that after success.
        for (double& coefficient : coefficients) RETURN_IF_FAILED(HxStreamRead(stream, coefficient));
        return S_OK;
    }

private:
    // Returns null if the factory or the reference cannot be created. 4326 is the EPSG code of WGS
    // 84 longitude and latitude.
    static ComPtr<ISpatialReference> newGeographic() {
        ComPtr<ISpatialReferenceFactory> factory;
        ComPtr<ISpatialReference> reference;
        if (HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory) >= 0) factory->CreateSpatialReference(4326, &reference);
        return reference;
    }

    // Layout: 0 to 4 offsets and 5 to 9 scales, both in the order line, sample, latitude,
    // longitude, height; then four polynomials of 20 coefficients from 10, 30, 50 and 70.
    std::array<double, 90> coefficients{};
    bool isDefined = false;
    const ComPtr<ISpatialReference> wgs84;

    // A scale lies five places after its offset: latitude has its offset at 2 and its scale at 7.
    struct Normalisation {  // offset and scale of one coordinate
        const double* at;
        double offset() const { return at[0]; }
        double scale() const { return at[5]; }
    };
    const Normalisation line{&coefficients[0]}, sample{&coefficients[1]}, latitude{&coefficients[2]}, longitude{&coefficients[3]},
        height{&coefficients[4]};
    const double *const lineTop = &coefficients[10], *const lineBottom = &coefficients[30], *const sampleTop = &coefficients[50],
                        *const sampleBottom = &coefficients[70];
};

const RegisterClass<RPCXform> registration{CLSID_RPCXform, L"RPCXform"};

}

}
