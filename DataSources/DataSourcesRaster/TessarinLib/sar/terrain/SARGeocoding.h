// From a point on the ground to the line and the column in which a radar sees it.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/OrbitStateVectors.h"
#include "sar/metadata/CoordinateConversion.h"

inline namespace tessarin {

class TiePointGrid;

// Where the cells of a window of heights lie: the centre of its first cell and the steps to the next row and column, in degrees.
struct TileGeoreferencing {
    double latitude = NAN, longitude = NAN, latitudeStep = NAN, longitudeStep = NAN;
};

// Points are Earth-centred metres, times Modified Julian Dates in days, ranges metres. What cannot be answered is NaN.
// Nothing is kept between calls, so threads may share all arguments.
class TESSARIN_API SARGeocoding {
public:
    SARGeocoding() = delete;

    struct SARGeoCodeingLocalGeometry {
        PosVector groundPoint, sensorPosition;
    };

    // Above 0 while the satellite comes closer.
    static double GetDopplerFrequency(const OrbitStateVector& state, const PosVector& point, double waveLength);
    static double GetDopplerFrequency(const PosVector& point, const PosVector& satellite, const VelVector& velocity, double waveLength);

    // The time at which the satellite passes the point; the orbit needs 8 state vectors. `step` is the required accuracy in days, above 0;
    // GetZeroDopplerTime ignores its sign.
    static double GetZeroDopplerTime(const OrbitStateVectors& orbit, const PosVector& point, double step, double waveLength,
                                     size_t* iterations = nullptr);
    static double GetEarthPointZeroDopplerTimeSecant(const OrbitStateVectors& orbit, const PosVector& point, double step,
                                                     double waveLength);
    // The same from one position and one velocity a line.
    static double GetEarthPointZeroDopplerTimeBinary(const PosVector& point, const std::vector<PosVector*>& positions,
                                                     const std::vector<VelVector*>& velocities, double firstLineTime,
                                                     double lineTimeInterval, double waveLength);
    static double CalculateSlantRange(const OrbitStateVectors& orbit, const PosVector& point, PosVector& satellite, double time);

    // The column of a slant range, counted from near range; -1 outside a ground-range image. Without records always NaN.
    static double ComputeRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                    double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                    size_t samples);
    // Also takes points up to `tolerance` before and after the image and `margin` metres beside it. NaN for those further out, unless they
    // lie beside a slant-range image.
    static double ComputeExtendedRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                            double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                            size_t samples, double tolerance, double margin);
    static double CalculateGroundRange(const std::vector<double>& groundToSlant, double origin, double rangeSpacing, double slantRange,
                                       size_t samples, double margin);
    // The slant range of a ground range, between the records around the time.
    static double CalculateSlantRange(const std::vector<CoordinateConversion*>& records, double groundRange, double time);
    // Where between a and b the polynomial takes the target value, to 1e-4 of it.
    static double ComputeExtendedRangeIndexSecant(const std::vector<double>& coefficients, double a, double b, double target, double step,
                                                  size_t* iterations = nullptr);
    static double ComputeExtendedRangeIndexBinary(const std::vector<double>& coefficients, double a, double b, double target,
                                                  size_t* iterations = nullptr);

    // Two angles in degrees: `local` between the look direction and the normal of the terrain, `projected` between the look direction and
    // that normal within the plane of look direction and vertical. Either of the last two flags asks for the second. The normal comes from
    // the 3 x 3 cells of the window that begin at the point's row and column less the offsets.
    static bool ComputeLocalIncidenceAngle(bool wantsLocal, bool wantsProjected, bool wantsProjectedToo,
                                           const SARGeoCodeingLocalGeometry& geometry, const TileGeoreferencing& georeferencing,
                                           double noData, const double* const* heights, double& local, double& projected, size_t columns,
                                           size_t rows, size_t pointRow, size_t pointColumn, size_t rowOffset, size_t columnOffset);
    // Told by a grid of slant range times; true without one.
    static bool IsNearRangeOnLeft(size_t samples, const TiePointGrid* grid);

private:
    struct Bracket {  // two times with Doppler frequencies of opposite signs
        double frequencyA, timeA, frequencyB, timeB;
    };
    static double GetZeroDopplerTimeSecantAdap(const OrbitStateVectors& orbit, const PosVector& point, const Bracket& bracket, double step,
                                               double waveLength, size_t* iterations);
};

}
