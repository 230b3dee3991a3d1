// Finds the line and column in which a radar sees a ground point.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/OrbitStateVectors.h"
#include "sar/metadata/CoordinateConversion.h"

inline namespace tessarin {

class TiePointGrid;

// Georeferencing of a window of heights: the centre of its first cell, and the steps to the next row and column, in degrees.
struct TileGeoreferencing {
    double latitude = NAN, longitude = NAN, latitudeStep = NAN, longitudeStep = NAN;
};

// Points are Earth-centred coordinates in metres, times are Modified Julian Dates in days, ranges are in metres. NaN if there is no result.
// Nothing is kept between calls, so threads may share all arguments.
class TESSARIN_API SARGeocoding {
public:
    SARGeocoding() = delete;

    struct SARGeoCodeingLocalGeometry {
        PosVector groundPoint, sensorPosition;
    };

    // Positive while the satellite approaches.
    static double GetDopplerFrequency(const OrbitStateVector& state, const PosVector& point, double waveLength);
    static double GetDopplerFrequency(const PosVector& point, const PosVector& satellite, const VelVector& velocity, double waveLength);

    // The time at which the satellite passes the point; the orbit needs 8 state vectors. `step` is the required accuracy in days, above 0;
    // GetZeroDopplerTime ignores its sign.
    static double GetZeroDopplerTime(const OrbitStateVectors& orbit, const PosVector& point, double step, double waveLength,
                                     size_t* iterations = nullptr);
    static double GetEarthPointZeroDopplerTimeSecant(const OrbitStateVectors& orbit, const PosVector& point, double step,
                                                     double waveLength);
    // Also the time at which the satellite passes the point, but computed from its position and velocity at each line.
    static double GetEarthPointZeroDopplerTimeBinary(const PosVector& point, const std::vector<PosVector*>& positions,
                                                     const std::vector<VelVector*>& velocities, double firstLineTime,
                                                     double lineTimeInterval, double waveLength);
    static double CalculateSlantRange(const OrbitStateVectors& orbit, const PosVector& point, PosVector& satellite, double time);

    // The column of a slant range, numbered from near range; -1 outside a ground-range image. Always NaN without records.
    static double ComputeRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                    double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                    size_t samples);
    // Like ComputeRangeIndex, but also accepts points up to `tolerance` days before and after the image and `margin` metres beside it. NaN
    // for points further out, except for those beside a slant-range image.
    static double ComputeExtendedRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                            double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                            size_t samples, double tolerance, double margin);
    static double CalculateGroundRange(const std::vector<double>& groundToSlant, double origin, double rangeSpacing, double slantRange,
                                       size_t samples, double margin);
    // Converts a ground range to a slant range, interpolated between the records around the time.
    static double CalculateSlantRange(const std::vector<CoordinateConversion*>& records, double groundRange, double time);
    // The position between a and b at which the polynomial has the target value, to within 1e-4 of it.
    static double ComputeExtendedRangeIndexSecant(const std::vector<double>& coefficients, double a, double b, double target, double step,
                                                  size_t* iterations = nullptr);
    static double ComputeExtendedRangeIndexBinary(const std::vector<double>& coefficients, double a, double b, double target,
                                                  size_t* iterations = nullptr);

    // Two angles in degrees: `local` between the look direction and the terrain normal, `projected` between the look direction and the
    // projection of that normal onto the plane of look direction and vertical. wantsProjected or wantsProjectedToo requests `projected`.
    // The normal is computed from the 3 x 3 cells of the window that begin at the point's row and column minus the offsets.
    static bool ComputeLocalIncidenceAngle(bool wantsLocal, bool wantsProjected, bool wantsProjectedToo,
                                           const SARGeoCodeingLocalGeometry& geometry, const TileGeoreferencing& georeferencing,
                                           double noData, const double* const* heights, double& local, double& projected, size_t columns,
                                           size_t rows, size_t pointRow, size_t pointColumn, size_t rowOffset, size_t columnOffset);
    // Determined from a grid of slant range times; true if `grid` is null.
    static bool IsNearRangeOnLeft(size_t samples, const TiePointGrid* grid);

private:
    struct Bracket {  // two times with Doppler frequencies of opposite signs
        double frequencyA, timeA, frequencyB, timeB;
    };
    static double GetZeroDopplerTimeSecantAdap(const OrbitStateVectors& orbit, const PosVector& point, const Bracket& bracket, double step,
                                               double waveLength, size_t* iterations);
};

}
