#pragma once
#include "Modules/transforms/Matrix3.h"
#include "platform.h"

inline namespace tessarin {

// A pinhole camera over ground coordinates: (x, y) w = axes (X - centre), w above 0 before the camera.
struct Pinhole {
    Matrix3 axes{};
    Vector3 centre{};
};

// One image of a stereo pair as it lies in the common plane.
struct StereoImage {
    std::array<double, 12> groundToStereo{};  // row by row: numerators of x and y, then their denominator
    Matrix3 imageToStereo{};
    double pixelSize = 0;                     // on the ground, in ground units
};

// Two overlapping images, turned into one plane whose rows run along the baseline: a ground point has the same y in both. Sizes in the
// plane are about those on the ground, and the middle of the overlap is its origin.
struct StereoModel {
    StereoImage left, right;
    Vector3 middle{};        // of the overlap on the ground
    double pixelHeight = 0;  // that shifts the images by one pixel against each other

    // Ground coordinates are those of `reference`. E_FAIL without overlap or baseline.
    HRESULT build(IGeodataXform* leftXform, IEnvelope* leftExtent, IGeodataXform* rightXform, IEnvelope* rightExtent,
                  ISpatialReference* reference);
};

// A sensor model inside chains and wrappers, or the transform itself; empty when there is none that answers T.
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
