#pragma once
#include "Modules/transforms/Matrix3.h"
#include "platform.h"

inline namespace tessarin {

// A pinhole camera in ground coordinates: (x, y) w = axes (X - centre), w above 0 in front of the camera.
struct Pinhole {
    Matrix3 axes{};
    Vector3 centre{};
};

// One image of a stereo pair, and its transformations to the common plane.
struct StereoImage {
    std::array<double, 12> groundToStereo{};  // row by row: numerators of x and y, then their denominator
    Matrix3 imageToStereo{};
    double pixelSize = 0;                     // on the ground, in ground units
};

// Two overlapping images, rectified to a common plane whose rows run along the baseline: a ground point has the same y in both. The scale
// of the plane is approximately that of the ground, and its origin is the centre of the overlap.
struct StereoModel {
    StereoImage left, right;
    Vector3 middle{};        // of the overlap on the ground
    double pixelHeight = 0;  // height difference that shifts the images by one pixel relative to each other

    // Ground coordinates are those of `reference`. E_FAIL without overlap or baseline.
    HRESULT build(IGeodataXform* leftXform, IEnvelope* leftExtent, IGeodataXform* rightXform, IEnvelope* rightExtent,
                  ISpatialReference* reference);
};

// Finds the sensor model in chains and wrappers, or returns the transform itself; null if none of them implements T.
template <class T> ComPtr<T> findSensor(IGeodataXform* xform) {
    if (const auto chain = query<IXformChain>(xform)) {
        int32_t count = 0;
        chain->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IGeodataXform> member;
            chain->get_Item(i, &member);
            if (auto found = findSensor<T>(member.get())) return found;
        }
        return nullptr;
    }
    if (const auto wrapper = query<IXformWrapper>(xform)) {
        ComPtr<IGeodataXform> inner;
        wrapper->get_Xform(&inner);
        return inner ? findSensor<T>(inner.get()) : nullptr;
    }
    return query<T>(xform);
}

}
