#pragma once
#include <complex>
#include "sar/supportdata/records.h"

inline namespace tessarin {

// The antenna's elevation pattern of one Sentinel-1 swath at one time.
class TESSARIN_API AntennaPatternS1 : public RSDRecords::AntennaPattern {
public:
    struct Values {
        std::string swath, azimuthTime;  // a UTC string
        double roll = NAN, terrainHeight = NAN;  // degrees (NaN is treated as 0), metres
        RSDRecords::Numbers elevationAngles, incidenceAngles, slantRangeTimes;
        RSDRecords::Numbers elevationPattern;  // for each angle, a real and an imaginary part, or only the magnitude
    };
    static AntennaPatternS1* NewAntennaPatternS1(const Values& values);  // null for invalid values

    double GetRoll() const { return roll; }
    double GetTerrainHeight() const { return terrainHeight; }
    const RSDRecords::Numbers& GetElevationAngleArray() const { return elevationAngles; }
    const RSDRecords::Numbers& GetIncidenceAngleArray() const { return incidenceAngles; }
    const RSDRecords::Numbers& GetSlantRangeTimeArray() const { return slantRangeTimes; }
    const std::vector<std::complex<double>>& GetElevationPatternArray() const { return elevationPattern; }
    bool SetRoll(double degrees) { return !std::isnan(degrees) && (roll = degrees, true); }
    bool SetTerrainHeight(double metres) { return !std::isnan(metres) && (terrainHeight = metres, true); }

protected:
    bool check() override;

private:
    double roll = NAN, terrainHeight = NAN;
    RSDRecords::Numbers elevationAngles, incidenceAngles, slantRangeTimes;
    std::vector<std::complex<double>> elevationPattern;
};

}
