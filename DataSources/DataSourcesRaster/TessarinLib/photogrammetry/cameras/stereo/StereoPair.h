// Two overlapping photographs with known orientation as one stereo model: their pictures turned into one plane, ground points in them, and
// the height of the surface that both show.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

struct SearchPlan;
struct WindowSettings;

inline constexpr int32_t levelCount = 7;  // full resolution, and six times half of the level before

// The buffers of one image. A copy starts without them.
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

// Whether the buffers are filled. A copy has none, so it has to prepare them itself.
struct Readiness {
    VARIANT_BOOL value = VARIANT_FALSE;
    Readiness() = default;
    Readiness(const Readiness&) {}
    Readiness& operator=(const Readiness&) {
        value = VARIANT_FALSE;
        return *this;
    }
};

// Create, then GenerateStereoRasterPair; everything else reads what these two leave. A side of -1 is the left image, all others the right
// one. One thread at a time.
class TESSARIN_API StereoPair {
public:
    StereoPair() = default;
    StereoPair(const StereoPair&) = default;
    StereoPair& operator=(const StereoPair&) = default;
    virtual ~StereoPair() = default;

    HRESULT Create(IRaster* left, IRaster* right, ISpatialReference* reference);  // the reference is not used
    // New rasters over one plane, in which a ground point has the same y in both. With an elevation raster the model keeps it, and heights
    // count from its zero. The images stay as they are. reference: of the ground; null takes the left image's.
    HRESULT GenerateStereoRasterPair(IRaster** left, IRaster** right, ISpatialReference* reference, IRaster* elevation);

    HRESULT QueryEpipolarXform(IGeodataXform** left, IGeodataXform** right);
    HRESULT QueryGroundToStereoMatrices(double* left, double* right);  // 12 numbers each
    HRESULT QueryInitialPosition(WKSPointZ* position);  // the middle of the overlap, on the ground
    // Answers S_FALSE: no range is known, and all four are the height of that position.
    HRESULT QueryFlightHeightAndZRange(double* flightHeight, double* meanHeight, double* minimumZ, double* maximumZ);
    HRESULT QueryDeltaScaleXYZ(double* scales);  // a pixel's size on the ground, twice, and the height that moves the images by one
    HRESULT QueryTransformationMatrixStatus(int16_t* status);  // -1 while the matrices are valid, else 0
    HRESULT QueryIsADS(int16_t* is);  // -1 when the left image's transform is an IADSXform, else 0
    HRESULT QueryIsRPC(int16_t* is);  // -1 when the left image's transform is an IRPCXform, else 0
    HRESULT QueryAdjustYSeperation(int16_t* adjust);  // 0 when the left image's transform is an IFrameXform, else -1
    HRESULT QueryValidStereoRegion(IEnvelope** region);  // that both rasters cover

    // Turn points in place; while the matrices are not valid, they stay as they are. The z of a stereo point is its height on the ground.
    HRESULT TransformStereoToGround(int32_t count, WKSPointZ* points, int16_t side);
    HRESULT TransformGroundToStereo(int32_t count, WKSPointZ* points, int16_t side);

    HRESULT SetStereoCorrelationReady(bool ready);  // reads the images now, not at the first snapping; `ready` changes nothing

    // -1 when the rasters should change places for this order, else 0. The first lies west (0, 1) or east (2, 3) of the second; where they
    // were taken along a meridian, south (0, 2) or north (1, 3).
    int16_t Swap(IRaster* first, IRaster* second, int32_t order);

    // The height of the elevation model under the point; E_FAIL, and the point untouched, without one.
    HRESULT SnapToSurfaceFromDEM(WKSPointZ* point);
    // The height at which both images show the same, searched about the point's own. The result is 9999 for a height from the elevation
    // model, else the correlation times 10000, which is never 9999; with E_FAIL 1 for no match, 11 outside an image, 13 cancelled. Image
    // points are (column, -row) in the photographs; with 9999 they stay as they were.
    HRESULT SnapToSurfaceFromCorrelation(WKSPointZ* point, int32_t* result, ICancelTracker* tracker, bool wantImagePoints,
                                         WKSPoint* leftImagePoint, WKSPoint* rightImagePoint);

private:
    struct Image;      // the fields of one side
    struct Sightline;  // a search along one vertical line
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

    // The order is fixed; StereoImages.h sorts these fields by image.
    ComPtr<IRaster> m_leftRaster, m_rightRaster;
    ComPtr<IRasterDataset> m_leftDataset, m_rightDataset;  // those of functions in image coordinates
    ComPtr<ISpatialReference> m_stereoSpatialReference;  // kept, but not used
    ComPtr<IGeodataXform> m_leftEpipolarXform, m_rightEpipolarXform;
    VARIANT_BOOL m_transformationMatrixStatus = VARIANT_FALSE;
    double m_leftGroundToStereo[12]{}, m_rightGroundToStereo[12]{};  // rows of x, y and w
    double m_leftStereoToGround[12]{}, m_rightStereoToGround[12]{};  // the inverse of the first three columns, and the projection centre
    double m_initialPosition[3]{};
    double m_deltaScale[3]{};
    double m_zRangeHalfWidth = 0;

    ComPtr<IRaster> m_leftRawRaster, m_rightRawRaster;  // over the stored columns and rows
    ComPtr<IGeodataXform> m_leftXform, m_rightXform;
    ComPtr<IRasterDataset3> m_leftGdalDataset, m_rightGdalDataset;
    ComPtr<IRaster> m_leftGdalRaster, m_rightGdalRaster;
    double m_windowAffine[4]{};  // from offsets in the left window to those in the right one
    LevelPixels m_leftLevelPixels, m_rightLevelPixels;
    int32_t m_leftLevelWidth[levelCount]{}, m_leftLevelHeight[levelCount]{}, m_rightLevelWidth[levelCount]{},
        m_rightLevelHeight[levelCount]{};
    // Where each buffer's first pixel lies in its whole level.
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
    double m_minContrast = 0, m_minPixelValue = 0;  // the latter is kept, but not used
    VARIANT_BOOL m_resampleRightWindow = VARIANT_FALSE;
    VARIANT_BOOL m_regionalBuffers = VARIANT_FALSE;  // the buffers hold only what lies around the last point
    Readiness m_stereoCorrelationReady;
    VARIANT_BOOL m_gdalReadAvailable = VARIANT_FALSE;
    VARIANT_BOOL m_useContrastTest = VARIANT_FALSE;
};

}

}
