// The fields of a stereo pair, sorted by image.
#pragma once
#include "photogrammetry/cameras/stereo/HeightSearch.h"
#include "photogrammetry/cameras/stereo/StereoPair.h"

inline namespace tessarin {

namespace NORV {

// Holds references into a StereoPair, so code for one side can be written once, and writing
// through it changes the pair; it must not outlive that pair. left() and right() fill it by
// position: a new field needs the same place in all three lists, because swapped neighbours of one
// type, such as levelWidth and levelHeight, would still compile.
struct StereoPair::Image {
    int16_t side;
    ComPtr<IRaster>& raster;
    ComPtr<IRasterDataset>& dataset;
    ComPtr<IGeodataXform>& epipolarXform;
    double (&groundToStereo)[12];
    double (&stereoToGround)[12];
    ComPtr<IRaster>& rawRaster;
    ComPtr<IGeodataXform>& xform;
    ComPtr<IRasterDataset3>& gdalDataset;
    ComPtr<IRaster>& gdalRaster;
    LevelPixels& levelPixels;
    int32_t (&levelWidth)[levelCount];
    int32_t (&levelHeight)[levelCount];
    int32_t (&levelOffsetX)[levelCount];
    int32_t (&levelOffsetY)[levelCount];
    int32_t& width;
    int32_t& height;

    // The pixel pointer is borrowed from levelPixels: it is null until that level is filled and
    // dangles once the level is reset. The level is not checked and must lie in 0 to levelCount -
    // 1.
    ImageRegion region(int32_t level) const {
        return {levelPixels.levels[level].get(),
                levelWidth[level],
                levelHeight[level],
                levelWidth[level],
                levelOffsetX[level],
                levelOffsetY[level]};
    }
};

inline StereoPair::Image StereoPair::left() {
    return {-1,
            m_leftRaster,
            m_leftDataset,
            m_leftEpipolarXform,
            m_leftGroundToStereo,
            m_leftStereoToGround,
            m_leftRawRaster,
            m_leftXform,
            m_leftGdalDataset,
            m_leftGdalRaster,
            m_leftLevelPixels,
            m_leftLevelWidth,
            m_leftLevelHeight,
            m_leftLevelOffsetX,
            m_leftLevelOffsetY,
            m_leftWidth,
            m_leftHeight};
}
inline StereoPair::Image StereoPair::right() {
    return {0,
            m_rightRaster,
            m_rightDataset,
            m_rightEpipolarXform,
            m_rightGroundToStereo,
            m_rightStereoToGround,
            m_rightRawRaster,
            m_rightXform,
            m_rightGdalDataset,
            m_rightGdalRaster,
            m_rightLevelPixels,
            m_rightLevelWidth,
            m_rightLevelHeight,
            m_rightLevelOffsetX,
            m_rightLevelOffsetY,
            m_rightWidth,
            m_rightHeight};
}

// Gives null for a null transform, and also when the transform supplies no reference, since the
// HRESULT is dropped.
inline ComPtr<ISpatialReference> referenceOf(IGeodataXform* xform) {
    ComPtr<ISpatialReference> reference;
    if (xform) xform->get_SpatialReference(&reference);
    return reference;
}

}

}
