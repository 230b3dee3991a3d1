#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>
#include "sar/detection/DetectionMasks.h"
#include "sar/foundation/SAROperator.h"
#include "sar/supportdata/parameters.h"

inline namespace tessarin {

namespace TerrainFlattening { class MapImage; }

// Detects the ships in a radar scene and geolocates them. Intensities are passed as arrays, metadata are read from the product.
class TESSARIN_API ShipDetectionOperator : public SAROperator {
public:
    using Corners = std::vector<std::pair<double, double>>;  // latitudes and longitudes in degrees

    struct TESSARIN_API Parameters : RSDParameters {
        Parameters() : RSDParameters(SARSysCnst::SAR_OPERATOR_SHIP_DETECTION) {}
    };

    ~ShipDetectionOperator() override;

    // Null if the parameters belong to another operator or their product can't be used. For images in map coordinates, the parameters must
    // include the input rasters, from which positions are computed. `sensor` may be null; *sensor identifies the sensor if `parameters` do
    // not. The operator takes ownership of *sensor and sets it to null, possibly even on failure. Deleting sets the pointer to null.
    static ShipDetectionOperator* NewShipDetectionOperator(RSDParameters& parameters, RSDParameters** sensor);
    static bool DeleteShipDetectionOperator(ShipDetectionOperator** shipDetection);
    static bool SetShipDetectionGenericParameters(Parameters& parameters);

    using SAROperator::Execute;
    bool Execute() override { return false; }  // the work is in FindShips
    RSD* GetRSD(const char*, const char*, const char*) const override { return rsd.get(); }

    // Channels, mask and boxMask must have the same size; each channel's name must end in its polarisation. Distances are in metres. Ships
    // are ignored if the diagonal of their box is shorter than minShipSize. If several channels show a ship as one island each, one side of
    // its box must exceed minShipSize, too. Searches the valid pixels of the mask, except for those within borderDistance of invalid ones.
    // On return, the mask is 1 on ships, including ignored ones, and 0 elsewhere; boxMask has frames of value 10 around the ships that are
    // not ignored. The corners of the boxes of these ships are appended to boxCorners, clockwise in the image from the upper left. They are
    // computed for ellipsoidal height 0: where the sea is 50 m above the ellipsoid, the ship is 40 to 180 m away from them.
    // GetPixelPosition with height 0 returns the pixel of a corner, and findOnGround (sar/terrain/ImagePosition.h) its position at sea
    // level. False if a corner cannot be geolocated.
    bool FindShips(const std::vector<ShipDetectionUtil::TwoDimDoubleArray>& channels, ShipDetectionUtil::TwoDimCharArray& mask,
                   ShipDetectionUtil::TwoDimCharArray& boxMask, signed char validValue, signed char excludedValue, signed char reservedFlag,
                   double minShipSize, double maxShipSize, double borderDistance, const std::vector<std::string>& channelNames,
                   std::vector<Corners>& boxCorners) const;
    // Computes the fractional line and sample of a ground point; both are NaN if it returns false. Points outside the image get values
    // below 0 or past the last one, so that cells of a grid cover the image up to its edges.
    bool GetPixelPosition(double height, double latitude, double longitude, double& azimuthIndex, double& rangeIndex) const;

protected:
    struct Release {
        void operator()(RSD* data) const;
    };

    ShipDetectionOperator();
    bool Init(RSDParameters& parameters, RSDParameters** sensor);
    bool getBboxLatLonCorners(const ShipDetectionUtil::DataUtilities::bbox& box, Corners& corners) const;

    std::unique_ptr<RSD, Release> rsd;
    bool isOnMap = false;  // then orbit and ranges cannot locate pixels
    std::unique_ptr<TerrainFlattening::MapImage> mapImage;

private:
    bool geolocate(double line, double pixel, double& latitude, double& longitude) const;
    void logAmbiguities(const ShipDetectionUtil::Boxes& boxes) const;
};

}
