#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ITiePoint : IUnknown {  // corresponding points of two images, in image coordinates (column, -row)
    static constexpr GUID iid = "{6C00001C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_BandPoint(IPoint** point) = 0;
    virtual HRESULT get_ReferencePoint(IPoint** point) = 0;
};
struct ITiePointMatcher : IUnknown {  // finds corresponding points in two images of the same scene
    static constexpr GUID iid = "{6C00001D-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT put_Setting(int32_t value) = 0;  // must be 2
    // "MatchPointDensity": the approximate number of tie points, 200 by default; "SearchRadius": in pixels, 64 by default; "Similarity":
    // "LOW", "MEDIUM" (the default) or "HIGH". "ScaleRatioThreshold", "SampleBlockSize", "SampleBlockCount", "MinimumMatchBlocks",
    // "CorrelatorName", "ComputeStatsHistograms" and "FrameCamera" have no effect. Unknown names: S_FALSE.
    virtual HRESULT PutParameter(BSTR name, VARIANT value) = 0;
    virtual HRESULT Match(IRaster* band, IRaster* reference, IArray** tiePoints) = 0;  // a list of ITiePoint; empty if nothing matches
    // Removes outliers from both lists, in place: fits a homography (least median of squares), and removes pairs that are outliers by this
    // method and whose residual also exceeds the tolerance, in pixels. mode must be 1.
    virtual HRESULT Filter(IPointCollection* band, IPointCollection* reference, int32_t mode, double tolerance) = 0;
};
inline constexpr GUID CLSID_TiePointMatcher = "{6C00001E-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

}
