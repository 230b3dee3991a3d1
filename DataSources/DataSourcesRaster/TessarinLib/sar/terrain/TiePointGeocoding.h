// Converts between image positions and geographic coordinates by grids of latitudes and longitudes; distances on the ground.
#pragma once
#include <optional>
#include <string>
#include "sar/terrain/TiePointGrid.h"

inline namespace tessarin {

// Lines and pixels may be fractions; latitudes and longitudes are degrees on WGS84. Concurrent reads are safe.
class TESSARIN_API TiePointGeocoding {
public:
    // The grids must outlive the object. Throws std::invalid_argument if they differ in size, offset or spacing.
    TiePointGeocoding(const TiePointGrid* latitudes, const TiePointGrid* longitudes);
    virtual ~TiePointGeocoding() = default;

    // Outside the image, return false and NaN.
    virtual bool GetGeoPosition(double line, double pixel, double& latitude, double& longitude) const;
    virtual bool GetPixelPosition(double latitude, double longitude, double& pixel, double& line) const;

    const TiePointGrid* GetLatitudeGrid() const { return latitudes; }
    const TiePointGrid* GetLongitudeGrid() const { return longitudes; }
    std::string GetDatumName() const { return "WGS84"; }
    bool IsCrossingMeridian() const { return crossesMeridian; }  // that of 180 degrees

private:
    const TiePointGrid *latitudes, *longitudes;
    bool crossesMeridian = false;
};

// Like the constructor, but returns null instead of throwing. The caller deletes the object.
TESSARIN_API TiePointGeocoding* NewTiePointGeocoding(const TiePointGrid* latitudes, const TiePointGrid* longitudes);

struct DistanceAndHeading {
    double distance;                       // metres, on a sphere
    double forwardAzimuth, reverseAzimuth;  // from the first point to the second, and back; degrees from 0 to 360
};
// Empty for points that coincide, or if a latitude or longitude is out of range.
TESSARIN_API std::optional<DistanceAndHeading> ComputeDistanceAndHeading(double latitude1, double longitude1, double latitude2,
                                                                         double longitude2);
}
