// Two overlapping photographs with known orientation as one stereo model: their epipolar images, the projection of ground points into
// these, and the height of the surface that both show.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

struct SearchPlan;
struct WindowSettings;

inline constexpr int32_t levelCount = 7;  // full resolution, and six levels of half the size of the previous one

// The pyramid of one image. A copy starts with empty buffers.
struct LevelPixels {
    std::unique_ptr<uint16_t[]> levels[levelCount];
    LevelPixels() = default;
    LevelPixels(const LevelPixels&) {}
    LevelPixels& operator=(const LevelPixels&) {
        clear();
        return *this;
    }
    void clear() {
        for (auto& level : levels) level.reset();
    }
};

// Whether the buffers are filled. False in a copy, which must fill its own.
struct Readiness {
    VARIANT_BOOL value = VARIANT_FALSE;
    Readiness() = default;
    Readiness(const Readiness&) {}
    Readiness& operator=(const Readiness&) {
        value = VARIANT_FALSE;
        return *this;
    }
};

// Call Create, then GenerateStereoRasterPair; the other functions use their results. side: -1 for the left image, all other values for the
// right one. Not thread-safe.
class TESSARIN_API StereoPair {
public:
    StereoPair() = default;
    StereoPair(const StereoPair&) = default;
    StereoPair& operator=(const StereoPair&) = default;
    virtual ~StereoPair() = default;

    HRESULT Create(IRaster* left, IRaster* right, ISpatialReference* reference);  // the reference is not used
    // Returns new epipolar rasters, in both of which a ground point has the same y. The images are unchanged. reference: of ground
    // coordinates; null: that of the left image. elevation: may be null; otherwise the model keeps it, and heights refer to its datum.
    HRESULT GenerateStereoRasterPair(IRaster** left, IRaster** right, ISpatialReference* reference, IRaster* elevation);

    HRESULT QueryEpipolarXform(IGeodataXform** left, IGeodataXform** right);
    HRESULT QueryGroundToStereoMatrices(double* left, double* right);  // 12 numbers each
    HRESULT QueryInitialPosition(WKSPointZ* position);  // the centre of the overlap, on the ground
    // Always returns S_FALSE: the range is unknown, and all four values are the height of the initial position.
    HRESULT QueryFlightHeightAndZRange(double* flightHeight, double* meanHeight, double* minimumZ, double* maximumZ);
    HRESULT QueryDeltaScaleXYZ(double* scales);  // pixel size on the ground in x and y, height difference per pixel of parallax
    HRESULT QueryTransformationMatrixStatus(int16_t* status);  // -1 while the matrices are valid, else 0
    HRESULT QueryIsADS(int16_t* result);  // -1 when the left image's transform is an IADSXform, else 0
    HRESULT QueryIsRPC(int16_t* result);  // -1 when the left image's transform is an IRPCXform, else 0
    HRESULT QueryAdjustYSeperation(int16_t* adjust);  // 0 when the left image's transform is an IFrameXform, else -1
    HRESULT QueryValidStereoRegion(IEnvelope** region);  // the overlap of both rasters

    // Transform points in place, or leave them unchanged while the matrices are invalid. The z of a stereo point is its ground height.
    HRESULT TransformStereoToGround(int32_t count, WKSPointZ* points, int16_t side);
    HRESULT TransformGroundToStereo(int32_t count, WKSPointZ* points, int16_t side);

    HRESULT SetStereoCorrelationReady(bool ready);  // reads the images now, not at the first snapping; `ready` is ignored

    // order: the side of the second camera on which the first should be (0: west or south, 1: west or north, 2: east or south, 3: east or
    // north). The direction in which the cameras are farther apart decides. Returns -1 if the rasters must be swapped, otherwise 0.
    int16_t Swap(IRaster* first, IRaster* second, int32_t order);

    // Sets z to the height of the elevation raster at the point. E_FAIL, with the point unchanged, if there is no height.
    HRESULT SnapToSurfaceFromDEM(WKSPointZ* point);
    // Sets z to the height of the elevation raster or, if that has none there, to the height at which both images match, searched near the
    // point's z. result: 9999 for a height of the elevation raster, otherwise the correlation times 10000 (9998 instead of 9999); with
    // E_FAIL, 1: no match, 11: outside an image, 13: cancelled. Image points are (column, -row) in the photographs; they are unchanged if
    // the result is 9999.
    HRESULT SnapToSurfaceFromCorrelation(WKSPointZ* point, int32_t* result, ICancelTracker* tracker, bool wantImagePoints,
                                         WKSPoint* leftImagePoint, WKSPoint* rightImagePoint);

private:
    struct Image;      // the fields of one side
    struct Sightline;  // a search along a vertical line (vertical line locus)
    Image left();
    Image right();

    void CleanUpWhenExit();
    HRESULT ComputeInverseTransformationMatrix();
    HRESULT PreparedCorrelation();
    HRESULT openImages();
    void chooseParameters();
    void chooseContrast();
    void openReaders();
    HRESULT readLevels();
    WindowSettings windowSettings() const;
    bool findWindowAffine(const Sightline& line);
    HRESULT loadSearchRegions(const Sightline& line, ICancelTracker* tracker, int32_t& result);
    HRESULT findExactHeight(int32_t steps, double guess, Sightline& line, ICancelTracker* tracker, int32_t& result);
    HRESULT OneLayerVerticalCorrelation(int32_t steps, int32_t level, Sightline& line, int32_t& score);
    HRESULT LastLayerVerticalCorrelation(const SearchPlan& plan, Sightline& line, int32_t& score);

    // The order of the fields is fixed; StereoImages.h groups them by image.
    ComPtr<IRaster> m_leftRaster, m_rightRaster;
    ComPtr<IRasterDataset> m_leftDataset, m_rightDataset;  // function datasets are switched to image coordinates
    ComPtr<ISpatialReference> m_stereoSpatialReference;  // stored, but not used
    ComPtr<IGeodataXform> m_leftEpipolarXform, m_rightEpipolarXform;
    VARIANT_BOOL m_transformationMatrixStatus = VARIANT_FALSE;
    double m_leftGroundToStereo[12]{}, m_rightGroundToStereo[12]{};  // rows of x, y and w
    double m_leftStereoToGround[12]{}, m_rightStereoToGround[12]{};  // the inverse of the first three columns, and the projection centre
    double m_initialPosition[3]{};
    double m_deltaScale[3]{};
    double m_zRangeHalfWidth = 0;

    ComPtr<IRaster> m_leftRawRaster, m_rightRawRaster;  // in the stored columns and rows
    ComPtr<IGeodataXform> m_leftXform, m_rightXform;
    ComPtr<IRasterDataset3> m_leftGdalDataset, m_rightGdalDataset;
    ComPtr<IRaster> m_leftGdalRaster, m_rightGdalRaster;
    double m_windowAffine[4]{};  // from offsets in the left window to those in the right one
    LevelPixels m_leftLevelPixels, m_rightLevelPixels;
    int32_t m_leftLevelWidth[levelCount]{}, m_leftLevelHeight[levelCount]{}, m_rightLevelWidth[levelCount]{},
        m_rightLevelHeight[levelCount]{};
    // The position of each buffer's first pixel in its whole level.
    int32_t m_leftLevelOffsetX[levelCount]{}, m_leftLevelOffsetY[levelCount]{}, m_rightLevelOffsetX[levelCount]{},
        m_rightLevelOffsetY[levelCount]{};
    int32_t m_leftWidth = 0, m_leftHeight = 0, m_rightWidth = 0, m_rightHeight = 0;
    int32_t m_topLevel = 0;
    int32_t m_minScore = 0;
    int32_t m_topLevelSteps = 0;
    int32_t m_halfWindowWidth = 0, m_halfWindowHeight = 0;
    int32_t m_levelSteps = 0;
    int32_t m_bandIndex = 0;
    int32_t m_wideWindowGrowth = 0;
    int32_t m_lateralSearchRadius = 0;
    double m_minContrast = 0, m_minPixelValue = 0;  // the latter is stored, but not used
    VARIANT_BOOL m_resampleRightWindow = VARIANT_FALSE;
    VARIANT_BOOL m_regionalBuffers = VARIANT_FALSE;  // the buffers contain only the surroundings of the last point
    Readiness m_stereoCorrelationReady;
    VARIANT_BOOL m_gdalReadAvailable = VARIANT_FALSE;
    VARIANT_BOOL m_useContrastTest = VARIANT_FALSE;
};

}

}
