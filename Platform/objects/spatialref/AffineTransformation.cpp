/*
 * Maps points between two rectangles by shifting and scaling x and y independently, without
 * rotation. DefineFromEnvelopes derives one Axis per direction, TransformPointsFF applies both to
 * each point, and save and load keep their six numbers. Until it is defined, the transformation
 * changes nothing.
 */
#include "com/factory.h"
#include "objects/geometry/geometry.h"
#include "objects/property/ValueObject.h"
#include "objects/spatialref/PointsOnly.h"
#include "objects/spatialref/environment.h"

inline namespace tessarin {

namespace {

class AffineTransformation final : public PointsOnly<PersistentObject<AffineTransformation, IAffineTransformation>> {
public:
    static constexpr GUID classId = CLSID_AffineTransformation;

    HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) override {
        if (!from || !to) return E_INVALIDARG;
        WKSEnvelope a, b;
        RETURN_IF_FAILED(from->QueryWKSEnvelope(&a));
        RETURN_IF_FAILED(to->QueryWKSEnvelope(&b));
        // A source without width would divide by zero here, and a target without width would give
        // a scale of 0, by which the reverse direction divides. NaN fails these comparisons too.
        // The previous transformation is kept on failure.
        const auto hasArea = [](const WKSEnvelope& box) { return box.xmax > box.xmin && box.ymax > box.ymin; };
        if (!hasArea(a) || !hasArea(b)) return E_INVALIDARG;
        x = {a.xmin, b.xmin, (b.xmax - b.xmin) / (a.xmax - a.xmin)};
        y = {a.ymin, b.ymin, (b.ymax - b.ymin) / (a.ymax - a.ymin)};
        return S_OK;
    }
    // The arrays hold x and y in turn, 2 * count numbers. They may be the same array, since each
    // number is read before its place is written.
    HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) override {
        if (count > 0 && (!in || !out)) return E_POINTER;
        for (int32_t i = 0; i < count; ++i) {
            out[2 * i] = x.transform(direction, in[2 * i]);
            out[2 * i + 1] = y.transform(direction, in[2 * i + 1]);
        }
        return S_OK;
    }

    // Compares the stored numbers, not their effect: axes {0, 0, 1} and {5, 5, 1} both change
    // nothing but are not equal.
    bool equals(const AffineTransformation& other) const { return x == other.x && y == other.y; }
    // load has to read the numbers in this same order, as the record has no version or labels.
    HRESULT save(IStream* stream) const {
        for (const double value : {x.from, x.to, x.scale, y.from, y.to, y.scale}) RETURN_IF_FAILED(HxStreamWrite(stream, value));
        return S_OK;
    }
    HRESULT load(IStream* stream) {
        for (double* value : {&x.from, &x.to, &x.scale, &y.from, &y.to, &y.scale}) RETURN_IF_FAILED(HxStreamRead(stream, *value));
        return S_OK;
    }

private:
    struct Axis {
        double from = 0, to = 0, scale = 1;
        // From 0..10 to 100..300 the scale is 20: forward, 5 becomes 100 + 5 * 20 = 200, and back,
        // 200 becomes 0 + 100 / 20 = 5. Any direction other than forward is taken as reverse.
        double transform(norvTransformDirection direction, double value) const {
            return direction == norvTransformForward ? to + (value - from) * scale : from + (value - to) / scale;
        }
        bool operator==(const Axis&) const = default;
    } x, y;
};

const RegisterClass<AffineTransformation> registration{CLSID_AffineTransformation, L"AffineTransformation"};

}

}
