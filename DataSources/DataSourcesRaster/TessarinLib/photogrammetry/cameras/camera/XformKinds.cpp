/*
 * Tells kinds of transforms apart by the interfaces they offer, and takes wrappers and chains
 * apart one level at a time.
 */
#include "photogrammetry/cameras/camera/XformKinds.h"
#include "functions/inputs/Footprints.h"
#include "util/SensorTransforms.h"

inline namespace tessarin {

bool isNoXform(IGeodataXform* xform) { return !xform || query<IIdentityXform>(xform); }

ComPtr<IGeodataXform> unwrapped(IGeodataXform* xform) {
    const auto wrapper = query<IXformWrapper>(xform);
    ComPtr<IGeodataXform> inner;
    if (!wrapper) return xform;
    wrapper->get_Xform(&inner);
    return inner;
}

std::vector<ComPtr<IGeodataXform>> stepsOf(IGeodataXform* xform) {
    const auto chain = query<IXformChain>(xform);
    int32_t count = 0;
    if (!chain && xform) return {xform};
    if (!chain || chain->get_Count(&count) < 0) return {};
    // An item that cannot be fetched stays null at its place, so that indices still agree with
    // those of the chain.
    std::vector<ComPtr<IGeodataXform>> steps(count);
    for (int32_t i = 0; i < count; ++i) chain->get_Item(i, &steps[i]);
    return steps;
}

ComPtr<IFrameXform> FindFrameXform(IRasterDataset* dataset) {
    ComPtr<IGeodataXform> xform, sensor;
    // Both calls must return exactly S_OK; other success codes such as S_FALSE also count as no
    // frame camera.
    return ComputeGeodataXform(dataset, &xform) == S_OK && GetSensorXform(xform.get(), &sensor) == S_OK ? query<IFrameXform>(sensor)
                                                                                                        : nullptr;
}

}
