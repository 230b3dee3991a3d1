// The orbit of a radar satellite: time-stamped positions and velocities, and interpolation between them. Times are Modified Julian Dates in
// days. Positions (metres) and velocities (m/s) are in an Earth-centred, Earth-fixed frame.
#pragma once
#include <memory>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class TESSARIN_API OrbitStateVector {
public:
    // Null if an argument is NaN, or if the time is negative.
    static OrbitStateVector* NewOrbitStateVector(double time, double x, double y, double z, double vx, double vy, double vz);
    static OrbitStateVector* NewOrbitStateVector(const OrbitStateVector& other);
    static bool DeleteOrbitStateVector(OrbitStateVector** vector);
    static bool DeleteOrbitStateVectorList(std::vector<OrbitStateVector*>& list);
    virtual ~OrbitStateVector() = default;

    double GetTimeMJD() const { return time; }
    const PosVector& GetPosition() const { return position; }
    const VelVector& GetVelocity() const { return velocity; }
    bool GetPositionVector(double& x, double& y, double& z) const { return position.Get(x, y, z); }
    bool GetVelocityVector(double& vx, double& vy, double& vz) const;
    bool IsValid() const { return time >= 0 && position.IsValid() && velocity.IsValid(); }

protected:
    OrbitStateVector(double time, const PosVector& position, const VelVector& velocity);
    OrbitStateVector(const OrbitStateVector&) = default;

private:
    double time;
    PosVector position;
    VelVector velocity;
};

// Interpolates between the eight vectors around a time, and extrapolates outside the orbit. Concurrent reads are safe.
class TESSARIN_API OrbitStateVectors {
public:
    // Copy the list, except vectors that are not later than the one before. Null if fewer than eight remain, or if an argument is invalid.
    static OrbitStateVectors* NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list);
    static OrbitStateVectors* NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list, size_t numberOfLines);
    static OrbitStateVectors* NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list, double timeFirstLineMJD,
                                                   double lineTimeIntervalMJD, size_t numberOfLines);
    virtual ~OrbitStateVectors();
    OrbitStateVectors(const OrbitStateVectors&) = delete;
    OrbitStateVectors& operator=(const OrbitStateVectors&) = delete;

    size_t GetNumberOfOrbitStateVectors() const { return vectors.size(); }
    const OrbitStateVector* GetOrbitStateVector(size_t index) const { return index < vectors.size() ? vectors[index] : nullptr; }

    // For an invalid time, return false and NaN.
    bool GetPosition(double time, PosVector& position) const;
    bool GetVelocity(double time, VelVector& velocity) const;
    bool RetrievePositionVelocity(double time, PositionVelocity& state) const;
    bool RetrievePositionVelocity(double time, PosVector& position, VelVector& velocity) const;

    // The mean time between vectors; NaN for fewer than eight.
    static double ComputeImagingDuration(const std::vector<OrbitStateVector*>& list);

    // Keep the vectors from `margin` intervals before `start` to `margin` intervals after `end`, but at least two, and extrapolate missing
    // ones. A list that cannot be extended is left unchanged.
    bool EnhanceOrbitStateVectors(double start, double end, int margin);
    static bool EnhanceOrbitStateVectorsInPlace(std::vector<OrbitStateVector*>& list, double start, double end, int margin);

    bool DEBUG_DumpOrbitStateVectorsToCsv(const std::string& path) const { return DEBUG_DumpOrbitStateVectorsToCsv(vectors, path); }
    static bool DEBUG_DumpOrbitStateVectorsToCsv(const std::vector<OrbitStateVector*>& list, const std::string& path);

protected:
    explicit OrbitStateVectors(const std::vector<OrbitStateVector*>& list);  // throws std::invalid_argument
    static bool RemoveRedundantStateVectors(const std::vector<OrbitStateVector*>& in, std::vector<OrbitStateVector*>& out);

private:
    struct Window;
    Window windowAt(double time) const;

    std::vector<OrbitStateVector*> vectors;  // in ascending order of time
    double inverseInterval = NAN;  // of the mean time between them
};

// Four series of samples that describe an orbit. They are stored and copied, but not used by this library.
class TESSARIN_API Orbit {
public:
    // Null if a series is missing or empty. takeOwnership: takes ownership of the arrays, from new[], and sets the pointers to null.
    static Orbit* NewOrbit(double** first, double** second, double** third, double** fourth, size_t count, bool takeOwnership);
    static Orbit* NewOrbit(const Orbit& other);
    static bool DeleteOrbit(Orbit** orbit);

private:
    Orbit() = default;
    ~Orbit() = default;

    std::unique_ptr<double[]> samples[4];
    size_t count = 0;
};

}
