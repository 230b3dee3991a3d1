#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ITiePoint : IUnknown {  // both in image coordinates (column, -row)
    static constexpr GUID iid = "{6C00001C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_BandPoint(IPoint** point) = 0;
    virtual HRESULT get_ReferencePoint(IPoint** point) = 0;
};
struct ITiePointMatcher : IUnknown {
    static constexpr GUID iid = "{6C00001D-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT put_Setting(int32_t value) = 0;  // 2, before the parameters
    // "ScaleRatioThreshold" 0.0, "SampleBlockSize", "SampleBlockCount" 1, "MinimumMatchBlocks" 1, "CorrelatorName",
    // "ComputeStatsHistograms" true,
    // "MatchPointDensity" 200, "SearchRadius" 64, "FrameCamera" 1, "Similarity" "LOW", "MEDIUM" or "HIGH". Unknown names: S_FALSE.
    virtual HRESULT PutParameter(BSTR name, VARIANT value) = 0;
    virtual HRESULT Match(IRaster* band, IRaster* reference, IArray** tiePoints) = 0;  // of ITiePoint; empty when nothing matches
    // 1, 0.5: takes outliers out of both lists, in place
    virtual HRESULT Filter(IPointCollection* band, IPointCollection* reference, int32_t mode, double tolerance) = 0;
};
inline constexpr GUID CLSID_TiePointMatcher = "{6C00001E-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

}
