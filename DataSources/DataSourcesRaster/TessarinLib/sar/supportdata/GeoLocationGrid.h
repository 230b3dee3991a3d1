// The tie points of a radar image: image positions for which the product contains the position on the ground, the time and angles.
#pragma once
#include "sar/supportdata/rsd.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

// Lists have one entry per tie point, in the same order. What a satellite family does not provide is empty, null, or 0 and false.
class TESSARIN_API RSD::GeoLocationGrid {
public:
    using Times = std::vector<std::pair<std::string, double>>;  // azimuth as a UTC string, and slant range in seconds

    virtual ~GeoLocationGrid() = default;
    GeoLocationGrid(const GeoLocationGrid&) = delete;
    GeoLocationGrid& operator=(const GeoLocationGrid&) = delete;

    const Times& GetAzimuthSlantRangeTimeVector() const { return times; }
    const Numbers& GetElevationVector() const { return elevationAngles; }
    const Numbers& GetHeightVector() const { return heights; }
    const Numbers& GetImageColumnsVector() const { return imageColumns; }
    const Numbers& GetImageRowsVector() const { return imageRows; }
    const Numbers& GetIncidenceAngleVector() const { return incidenceAngles; }
    const Numbers& GetLatitudeVector() const { return latitudes; }
    const Numbers& GetLongitudeVector() const { return longitudes; }
    const std::vector<size_t>& GetLineVector() const { return lines; }
    const std::vector<size_t>& GetSampleVector() const { return samples; }
    size_t GetNumberOfTiePoints() const { return elevationAngles.size(); }  // of those with an elevation angle
    bool LineSampleInput() const { return lineSampleInput; }  // otherwise positions are rows and columns, which may be fractional
    bool GetSceneRasterDimension(size_t& height, size_t& width) const { return (height = sceneLines) >= 2 && (width = sceneSamples) >= 2; }

    virtual TiePointGeocoding* GetTiePointGeocoding() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridAzimuthTimeMJD() const { return nullptr; }
    virtual bool GetTiePointGridDimension(size_t& rows, size_t& columns) const { rows = columns = 0; return false; }
    virtual TiePointGrid* GetTiePointGridElevationAngle() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridIncidenceAngle() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridLatitude() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridLongitude() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridSlantRangeTime() const { return nullptr; }  // nanoseconds

protected:
    GeoLocationGrid(size_t sceneLines, size_t sceneSamples);  // throws std::invalid_argument below 2

    size_t sceneLines, sceneSamples;
    bool lineSampleInput = true;
    Numbers elevationAngles, heights, imageColumns, imageRows, incidenceAngles, latitudes, longitudes;
    std::vector<size_t> lines, samples;
    Times times;
};

class TESSARIN_API GeoLocationGridICEYE : public RSD::GeoLocationGrid {
public:
    GeoLocationGridICEYE(size_t lines, size_t samples) : GeoLocationGrid(lines, samples) {}  // throws std::invalid_argument below 2
    bool GetTiePointGridDimension(size_t&, size_t&) const override { return false; }
};

class TESSARIN_API GeoLocationGridRCM : public RSD::GeoLocationGrid {
public:
    // Null for fewer than four points.
    static GeoLocationGridRCM* NewGeoLocationGridRCM(const RSD::GeographicInformation::GeoLocationGrid& points, size_t lines,
                                                     size_t samples);

private:
    GeoLocationGridRCM(const RSD::GeographicInformation::GeoLocationGrid& points, size_t lines, size_t samples);
};

// Also provides each quantity for the whole image, on a regular grid.
class TESSARIN_API GeoLocationGridS1 : public RSD::GeoLocationGrid {
public:
    struct TiePoints {  // row by row, each row beginning at sample 0
        RSD::Numbers elevationAngles, heights, incidenceAngles, latitudes, longitudes;
        std::vector<size_t> lines, samples;
        Times times;
    };

    // Null unless the points form a grid of at least two rows and two columns, with a time each.
    static GeoLocationGridS1* NewGeoLocationGridS1(size_t lines, size_t samples, const TiePoints& points);

    struct EvenGrid {
        double sampleSpacing, lineSpacing;  // of the nodes
        size_t lines, samples;              // of the image
        size_t sourceRows, sourceColumns, rows, columns;
    };
    // Values on a regular grid, interpolated between the tie points or extrapolated beyond the outer ones. False if two rows or columns of
    // tie points coincide. Throws std::invalid_argument for sizes below 2 and lists whose lengths do not match.
    static bool GetDataInEvenlySpacingGrid(const EvenGrid& grid, const RSD::Numbers& values, RSD::Numbers& result,
                                           const std::vector<size_t>& lines, const std::vector<size_t>& samples);

    TiePointGeocoding* GetTiePointGeocoding() const override { return geocoding.get(); }
    TiePointGrid* GetTiePointGridAzimuthTimeMJD() const override { return azimuthTime.get(); }
    bool GetTiePointGridDimension(size_t& rows, size_t& columns) const override { rows = gridRows; columns = gridColumns; return true; }
    TiePointGrid* GetTiePointGridElevationAngle() const override { return elevationAngle.get(); }
    TiePointGrid* GetTiePointGridIncidenceAngle() const override { return incidenceAngle.get(); }
    TiePointGrid* GetTiePointGridLatitude() const override { return latitude.get(); }
    TiePointGrid* GetTiePointGridLongitude() const override { return longitude.get(); }
    TiePointGrid* GetTiePointGridSlantRangeTime() const override { return slantRangeTime.get(); }

private:
    GeoLocationGridS1(size_t lines, size_t samples, const TiePoints& points);

    size_t gridRows = 0, gridColumns = 0;
    std::unique_ptr<TiePointGrid> azimuthTime, elevationAngle, incidenceAngle, latitude, longitude, slantRangeTime;
    std::unique_ptr<TiePointGeocoding> geocoding;
};

}
