/*
 * Transforms points with heights through a plane transform, and samples a transform on a grid to
 * obtain control points. If the transform applies a terrain model, the map position depends on the
 * height and the height on the position, so ontoTerrain searches for the height at which the two
 * agree. During this search HeightSettings puts trial heights into the transform and takes them
 * out again, which changes the caller's object for a short time. Results are collected first and
 * copied to the caller's points once the whole call has succeeded.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>
#include "com/factory.h"
#include "objects/geometry/geometry.h"
#include "objects/property/ValueObject.h"
#include "objects/transform/transform.h"

inline namespace tessarin {

namespace {

// A height equal to this value or below it counts as missing.
constexpr double missingHeight = -9999.0;
bool isHeight(double z) { return z > missingHeight; }  // false for NaN

// Restores ApplyDEM and the constant Z at the end of the scope.
class HeightSettings {
public:
    // The pointers are not owned, so the objects must outlive this one. In Transform they are
    // declared before it and therefore released after its destructor has run. Without a raster the
    // terrain counts as not applied, and without a sensor the constant is NaN.
    HeightSettings(IRasterXform* raster, ISensorXform* sensor) : raster(raster), sensor(sensor) {
        if (raster) raster->get_ApplyDEM(&appliesDEM);
        if (sensor) sensor->get_ConstantZ(&constant);
    }
    ~HeightSettings() { restore(); }
    HeightSettings(const HeightSettings&) = delete;
    HeightSettings& operator=(const HeightSettings&) = delete;
    void restore() {
        if (raster) raster->put_ApplyDEM(appliesDEM);
        if (sensor) sensor->put_ConstantZ(constant);
    }
    // The terrain model is switched off as well, so that the transform uses the trial height and
    // not the terrain.
    void hold(double height) {
        if (raster) raster->put_ApplyDEM(VARIANT_FALSE);
        if (sensor) sensor->put_ConstantZ(height);
    }
    bool isApplied() const { return appliesDEM; }
    double constantZ() const { return constant; }
private:
    IRasterXform* raster;
    ISensorXform* sensor;
    VARIANT_BOOL appliesDEM = VARIANT_FALSE;
    double constant = NAN;
};

class Xform3D final : public ComObject<Xform3D, IXform3D, IControlPointGenerator> {
public:
    HRESULT Transform(IGeodataXform* xform, int32_t, int32_t count, WKSPointZ* points) override {
        if (!xform) return E_INVALIDARG;
        if (count <= 0) return S_OK;
        if (!points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            const auto xform2 = query<IGeodataXform2>(xform);
            const auto raster = query<IRasterXform>(xform);
            const auto sensor = query<ISensorXform>(xform);
            HeightSettings settings(raster.get(), sensor.get());
            std::vector<WKSPointZ> results(points, points + count);
            for (WKSPointZ& point : results) {
                // The setting read at the start decides here, not the current one, which changes
                // while ontoTerrain works.
                if (xform2 && settings.isApplied()) RETURN_IF_FAILED(ontoTerrain(xform, xform2.get(), settings, point));
                else {
                    WKSPoint position{point.x, point.y};
                    RETURN_IF_FAILED(xform->Transform(norvTransformForward, 1, &position));
                    // Without terrain, a sensor places points at its constant height; other
                    // transforms leave z as it was.
                    point = {position.x, position.y, sensor ? settings.constantZ() : point.z};
                }
            }
            std::copy(results.begin(), results.end(), points);
            return S_OK;
        });
    }

    HRESULT Sample(IGeodataXform* xform, IEnvelope* mapExtent, int32_t count, IPointCollection* imagePoints,
                   IPointCollection* mapPoints) override {
        if (!xform || !mapExtent || !imagePoints || !mapPoints || count < 1) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            WKSEnvelope box;
            RETURN_IF_FAILED(mapExtent->QueryWKSEnvelope(&box));
            if (box.IsEmpty()) return E_INVALIDARG;
            // The grid is square, so the number of points is the square nearest by root: 10 gives
            // 3 x 3 = 9 points. At least 2 per side are needed, because side - 1 is a divisor
            // below; a count of 1 therefore gives 4 points.
            const int side = std::max(2, int(std::lround(std::sqrt(count))));
            std::vector<WKSPoint> map;
            for (int row = 0; row < side; ++row)
                for (int column = 0; column < side; ++column)
                    map.push_back({std::lerp(box.xmin, box.xmax, double(column) / (side - 1)),
                                   std::lerp(box.ymax, box.ymin, double(row) / (side - 1))});
            std::vector<WKSPoint> image = map;
            // The grid lies on the map, so the image points are found by the reverse
            // transformation. Both lists keep the same order, which makes equal indices a pair.
            RETURN_IF_FAILED(xform->Transform(norvTransformReverse, int32_t(image.size()), image.data()));
            for (size_t i = 0; i < map.size(); ++i) {
                RETURN_IF_FAILED(imagePoints->AddPoint(makePoint(image[i].x, image[i].y).get()));
                RETURN_IF_FAILED(mapPoints->AddPoint(makePoint(map[i].x, map[i].y).get()));
            }
            return S_OK;
        });
    }

private:
    // Iterates along the ray until the terrain there is as high as assumed. On steep terrain this oscillates: then the height at which the
    // ray enters the terrain is found by bisection.
    static HRESULT ontoTerrain(IGeodataXform* xform, IGeodataXform2* xform2, HeightSettings& settings, WKSPointZ& point) {
        constexpr int maxRounds = 20;
        constexpr double nearEnough = 0.01;
        const auto positionAt = [&](double height, WKSPoint& position) {
            position = {point.x, point.y};
            settings.hold(height);
            const HRESULT status = xform->Transform(norvTransformForward, 1, &position);
            // Restored before the status is examined, so that a failure leaves no trial height
            // behind and GetZ below runs with the caller's settings.
            settings.restore();
            return status;
        };
        // Where the sensor has no constant height, the height of the point itself serves as the
        // first guess and as the substitute for missing terrain.
        const double constant = std::isnan(settings.constantZ()) ? point.z : settings.constantZ();
        const auto groundBelow = [&](double height, WKSPoint& position, double& ground) -> HRESULT {
            RETURN_IF_FAILED(positionAt(height, position));
            ground = missingHeight;
            // Outside the terrain model the ground is taken to be at the constant height, so the
            // search can go on.
            if (xform2->GetZ(position.x, position.y, &ground) != S_OK || !isHeight(ground)) ground = constant;
            return S_OK;
        };
        double height = constant, ground = constant, lowest = constant, highest = constant;
        WKSPoint position;
        for (int round = 0; round < maxRounds; ++round) {
            RETURN_IF_FAILED(groundBelow(height, position, ground));
            // From a first guess of 100 with ground at 130, the next round assumes 130; if the
            // ground there is 130.005, the difference is below 0.01 and the point is accepted.
            if (std::abs(ground - height) < nearEnough) {
                point = {position.x, position.y, ground};
                return S_OK;
            }
            // The range of ground heights seen so far bounds the search that follows if the rounds
            // don't converge.
            lowest = std::min(lowest, ground);
            highest = std::max(highest, ground);
            height = ground;
        }

        // Down the ray from above all terrain found so far: the first position below the terrain is the visible one.
        constexpr int steps = 64, halvings = 60;
        // For ground between 100 and 200 the margin is 1.01, so the search runs from 201.01 down
        // to 98.99 in steps of about 1.59.
        const double margin = (highest - lowest) * 0.01 + nearEnough;
        double above = highest + margin, below = above;
        bool isEnclosed = false;
        for (int step = 0; step <= steps && !isEnclosed; ++step) {
            below = std::lerp(highest + margin, lowest - margin, double(step) / steps);
            RETURN_IF_FAILED(groundBelow(below, position, ground));
            isEnclosed = below <= ground;
            if (!isEnclosed) above = below;
        }
        // Bisection needs one height above the terrain and one at or below it. If the first step
        // is already below the terrain, both are equal and there is no such pair.
        if (!isEnclosed || above == below) return E_FAIL;
        // The terrain is crossed between the two heights throughout. A gap of 1.59 falls below
        // 0.01 / 16 after 12 halvings; the fixed limit ends the loop in any case.
        for (int i = 0; i < halvings && above - below > nearEnough / 16; ++i) {
            const double middle = std::midpoint(above, below);
            RETURN_IF_FAILED(groundBelow(middle, position, ground));
            (middle <= ground ? below : above) = middle;
        }
        height = std::midpoint(above, below);
        // The last position belongs to the last height tried, so it is computed anew for the final
        // one.
        RETURN_IF_FAILED(positionAt(height, position));
        point = {position.x, position.y, height};
        return S_OK;
    }
};

const RegisterClass<Xform3D> registration{CLSID_Xform3D, L"Xform3D"};

}

}
