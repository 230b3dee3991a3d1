#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Backscatter coefficients: the radar cross section per unit area.
enum norvRadarCalibration : int32_t {
    norvRadarBetaNought  = 0,  // area in the slant plane
    norvRadarSigmaNought = 1,  // area on the ground
    norvRadarGammaNought = 2,  // area perpendicular to the line of sight
    norvRadarNone        = 3   // no calibration: the product's pixel values
};

// Arguments of the radar calibration function. IRasterFunctionArguments has the same values as "CalibrationType" (VT_I4) and "Raster".
struct IRadarCalibrationFunctionArguments : IUnknown {
    static constexpr GUID iid = "{309CC1BF-7988-4C64-A42D-C55C93520CDB}"_guid;
    virtual HRESULT get_CalibrationType(norvRadarCalibration* type) = 0;     // norvRadarBetaNought by default
    virtual HRESULT put_CalibrationType(norvRadarCalibration type) = 0;      // outside 0 to 3: E_INVALIDARG
    virtual HRESULT get_Raster(IRaster** raster) = 0;
    virtual HRESULT put_Raster(IRaster* raster) = 0;
};

// Converts the pixels of Sentinel-1, RCM, ICEYE and Capella products to calibrated intensities. Bind fails if the raster has no metadata of
// such a product, or if the metadata lack values that the requested type needs.
inline constexpr GUID CLSID_RadarCalibrationFunction          = "{6AB7AC5A-48E6-401F-905C-8A2F7E6B6847}"_guid;
inline constexpr GUID CLSID_RadarCalibrationFunctionArguments = "{999DF70D-F5C5-488D-B5C8-3426B83ED02F}"_guid;

}
