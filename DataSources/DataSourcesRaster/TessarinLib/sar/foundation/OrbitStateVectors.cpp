/*
 * Stores a satellite's orbit and interpolates positions and velocities from it. The constructor of
 * OrbitStateVectors copies the usable vectors of a list; windowAt then selects up to eight of them
 * around a time and computes weights, which the position and velocity methods apply. windowAt
 * depends on strictly ascending times and on `inverseInterval`, which has to be recomputed
 * whenever the vectors change. The lists hold owning raw pointers, released by
 * DeleteOrbitStateVectorList. Factories return null on failure, mostly by wrapping throwing code
 * in orNull.
 */
#include "sar/foundation/OrbitStateVectors.h"
#include <algorithm>
#include <fstream>
#include <iomanip>
#include <locale>
#include <stdexcept>
#include "sar/foundation/OrNull.h"
#include "sar/foundation/OrbitExtension.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

constexpr auto invalidArguments = "Invalid input argument(s).";
// Eight vectors define a polynomial of degree seven. This is also the minimum that the constructor
// of OrbitStateVectors accepts.
constexpr size_t windowLength = 8;

}

OrbitStateVector::OrbitStateVector(double time, const PosVector& position, const VelVector& velocity)
    : time(time), position(position), velocity(velocity) {
    // A NaN time fails too, since `time >= 0` is false for NaN.
    if (!IsValid()) throw std::invalid_argument(invalidArguments);
}

OrbitStateVector* OrbitStateVector::NewOrbitStateVector(double time, double x, double y, double z, double vx, double vy, double vz) {
    return orNull([&] { return new OrbitStateVector(time, {x, y, z}, {vx, vy, vz}); });
}

OrbitStateVector* OrbitStateVector::NewOrbitStateVector(const OrbitStateVector& other) {
    // Needs no validation: `other` passed it in its constructor, and there are no setters.
    return orNull([&] { return new OrbitStateVector(other); });
}

bool OrbitStateVector::DeleteOrbitStateVector(OrbitStateVector** vector) {
    // Sets the caller's pointer to null, so a second call deletes nothing.
    if (vector) delete std::exchange(*vector, nullptr);
    return true;
}

bool OrbitStateVector::DeleteOrbitStateVectorList(std::vector<OrbitStateVector*>& list) {
    for (const auto vector : list) delete vector;
    list.clear();
    return true;
}

bool OrbitStateVector::GetVelocityVector(double& vx, double& vy, double& vz) const {
    vx = velocity.vx;
    vy = velocity.vy;
    vz = velocity.vz;
    // The components are written even if the result is false.
    return velocity.IsValid();
}

OrbitStateVectors::OrbitStateVectors(const std::vector<OrbitStateVector*>& list) {
    // On failure the function leaves `vectors` empty. This matters because the destructor does not
    // run when a constructor throws, so copies left in the list would leak.
    if (!RemoveRedundantStateVectors(list, vectors)) throw std::invalid_argument(invalidArguments);
    inverseInterval = 1 / ComputeImagingDuration(vectors);
}

OrbitStateVectors::~OrbitStateVectors() { OrbitStateVector::DeleteOrbitStateVectorList(vectors); }

OrbitStateVectors* OrbitStateVectors::NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list) {
    return orNull([&] { return new OrbitStateVectors(list); });
}

OrbitStateVectors* OrbitStateVectors::NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list, size_t numberOfLines) {
    // The number of lines is only checked, not stored. The same goes for the times in the overload
    // below, whose comparisons also refuse NaN.
    return numberOfLines >= 2 ? NewOrbitStateVectors(list) : nullptr;
}

OrbitStateVectors* OrbitStateVectors::NewOrbitStateVectors(const std::vector<OrbitStateVector*>& list, double timeFirstLineMJD,
                                                           double lineTimeIntervalMJD, size_t numberOfLines) {
    return timeFirstLineMJD >= 0 && lineTimeIntervalMJD > 1e-16 ? NewOrbitStateVectors(list, numberOfLines) : nullptr;
}

double OrbitStateVectors::ComputeImagingDuration(const std::vector<OrbitStateVector*>& list) {
    if (list.size() < windowLength || !list.front() || !list.back()) return NAN;
    // Divides by the number of gaps, not of vectors: nine vectors over 80 s give 80 / 8 = 10 s,
    // expressed in days. Only the first and last vectors are read.
    return (list.back()->GetTimeMJD() - list.front()->GetTimeMJD()) / double(list.size() - 1);
}

bool OrbitStateVectors::RemoveRedundantStateVectors(const std::vector<OrbitStateVector*>& in, std::vector<OrbitStateVector*>& out) {
    if (!out.empty() || in.size() < windowLength || std::count(in.begin(), in.end(), nullptr)) return false;
    // With the space reserved, push_back below cannot throw and leak the copy just made.
    out.reserve(in.size());
    for (const auto vector : in) {
        // Compares with the last vector kept, not with the previous one in the list: times 1, 2,
        // 2, 1.5, 3 become 1, 2, 3. Equal times would make a denominator in windowAt zero.
        if (!out.empty() && vector->GetTimeMJD() <= out.back()->GetTimeMJD()) continue;
        const auto copy = OrbitStateVector::NewOrbitStateVector(*vector);
        if (!copy) break;
        out.push_back(copy);
    }
    if (out.size() >= windowLength) return true;
    OrbitStateVector::DeleteOrbitStateVectorList(out);
    return false;
}

// The vectors around a time, each with its weight in the Lagrange polynomial through them.
struct OrbitStateVectors::Window {
    // Points into the orbit's own list, so a window must not outlive a change to it.
    const OrbitStateVector* const* vectors;
    size_t count;
    double weights[windowLength];
};

OrbitStateVectors::Window OrbitStateVectors::windowAt(double time) const {
    size_t start = 0;
    // Places the time between the fourth and fifth vectors of the window. With vectors every 10 s
    // and a time 72 s after the first, 7.2 - 3 = 4.2 gives index 4, so the window covers 40 to 110
    // s. Near the start the value is negative, which size_t cannot hold, hence the saturating
    // conversion; the upper limit keeps eight vectors available. Uneven spacing only shifts the
    // window, as the weights use the actual times.
    if (vectors.size() > windowLength)
        start = std::min(saturated<size_t>((time - vectors[0]->GetTimeMJD()) * inverseInterval - 3), vectors.size() - windowLength);
    Window window{vectors.data() + start, std::min(vectors.size(), windowLength), {}};
    double times[windowLength]{}, distances[windowLength]{};
    for (size_t i = 0; i < window.count; ++i) {
        times[i] = window.vectors[i]->GetTimeMJD();
        distances[i] = time - times[i];
    }
    // Weight i is the product of (time - t[j]) / (t[i] - t[j]) over the other vectors. With just
    // two vectors at 0 and 10 and a time of 4, the weights are 0.6 and 0.4. At the exact time of a
    // vector, its weight is 1 and the others are 0, so stored states are reproduced.
    for (size_t i = 0; i < window.count; ++i) {
        double numerator = 1, denominator = 1;
        for (size_t j = 0; j < window.count; ++j)
            if (j != i) {
                numerator *= distances[j];
                denominator *= times[i] - times[j];
            }
        window.weights[i] = numerator / denominator;
    }
    return window;
}

bool OrbitStateVectors::GetPosition(double time, PosVector& position) const {
    position.Reset();
    // Written as a negation so that NaN is refused as well.
    if (!(time > 0)) return false;
    const auto window = windowAt(time);
    PosVector sum(0, 0, 0);
    for (size_t i = 0; i < window.count; ++i) sum = sum + window.vectors[i]->GetPosition() * window.weights[i];
    if (sum.IsValid()) position = sum;
    return sum.IsValid();
}

bool OrbitStateVectors::GetVelocity(double time, VelVector& velocity) const {
    PosVector position;
    // Also fails if the interpolated position is invalid, although the position is discarded.
    return RetrievePositionVelocity(time, position, velocity);
}

// Velocities are interpolated with the same weights as positions, not derived from them. Both
// outputs are reset first and set only if both sums are valid, so a caller never gets one without
// the other.
bool OrbitStateVectors::RetrievePositionVelocity(double time, PosVector& position, VelVector& velocity) const {
    position = {};
    velocity = {};
    if (!(time >= 0)) return false;
    const auto window = windowAt(time);
    PosVector positionSum(0, 0, 0);
    VelVector velocitySum{0, 0, 0};
    for (size_t i = 0; i < window.count; ++i) {
        const auto weight = window.weights[i];
        const auto& v = window.vectors[i]->GetVelocity();
        positionSum = positionSum + window.vectors[i]->GetPosition() * weight;
        velocitySum = {velocitySum.vx + v.vx * weight, velocitySum.vy + v.vy * weight, velocitySum.vz + v.vz * weight};
    }
    if (!positionSum.IsValid() || !velocitySum.IsValid()) return false;
    position = positionSum;
    velocity = velocitySum;
    return true;
}

bool OrbitStateVectors::RetrievePositionVelocity(double time, PositionVelocity& state) const {
    PosVector position;
    VelVector velocity;
    const auto found = RetrievePositionVelocity(time, position, velocity);
    // Copied even on failure, so that `state` then holds the reset values instead of old ones.
    state = {{position.x, position.y, position.z}, {velocity.vx, velocity.vy, velocity.vz}};
    return found;
}

bool OrbitStateVectors::EnhanceOrbitStateVectors(double start, double end, int margin) {
    if (!EnhanceOrbitStateVectorsInPlace(vectors, start, end, margin)) return false;
    const auto interval = ComputeImagingDuration(vectors);
    // windowAt uses this to find its index, so it must match the new list.
    inverseInterval = 1 / interval;
    // Trimming can leave fewer than eight vectors. The interval is then NaN and the result false,
    // although the shorter list is already in place; windowAt uses all of its vectors and does not
    // need the interval.
    return interval > 1e-16;
}

bool OrbitStateVectors::EnhanceOrbitStateVectorsInPlace(std::vector<OrbitStateVector*>& list, double start, double end, int margin) {
    if (list.empty() || std::count(list.begin(), list.end(), nullptr)) return false;
    std::vector<OrbitStateVector*> newList;
    try {
        std::vector<OrbitState> states;
        for (const auto vector : list) {
            const auto& p = vector->GetPosition();
            const auto& v = vector->GetVelocity();
            states.push_back({vector->GetTimeMJD(), p.x, p.y, p.z, v.vx, v.vy, v.vz});
        }
        states = extendOrbit(std::move(states), start, end, margin);
        // Reserving first means that the loop cannot throw, so the handler below never drops
        // pointers to vectors already created.
        newList.reserve(states.size());
        for (const auto& s : states) newList.push_back(OrbitStateVector::NewOrbitStateVector(s[0], s[1], s[2], s[3], s[4], s[5], s[6]));
    } catch (const std::exception&) {
        newList.clear();
    }
    // An entry is null if a state is invalid, for example when extrapolation leads to a negative
    // time. One such entry rejects the new list.
    const auto complete = !newList.empty() && !std::count(newList.begin(), newList.end(), nullptr);
    if (complete) list.swap(newList);
    // After the swap `newList` holds the old vectors, otherwise the incomplete new ones. Either
    // way they are no longer needed.
    OrbitStateVector::DeleteOrbitStateVectorList(newList);
    return complete;
}

bool OrbitStateVectors::DEBUG_DumpOrbitStateVectorsToCsv(const std::vector<OrbitStateVector*>& list, const std::string& path) {
    std::ofstream file(HostPath(SARUtilString::ToWString(path.c_str()).c_str()));
    // The classic locale ensures a decimal point; a decimal comma would split a number into two
    // columns.
    file.imbue(std::locale::classic());
    file << std::setprecision(16) << "i,tMJD,dtSec,x,y,z,vx,vy,vz\n";
    for (size_t i = 0; i < list.size(); ++i) {
        // Skipped entries leave gaps in column `i`, which is the index in the list.
        if (!list[i]) continue;
        const auto time = list[i]->GetTimeMJD();
        const auto& p = list[i]->GetPosition();
        const auto& v = list[i]->GetVelocity();
        // The second time is in seconds since the first entry: half a day gives 43200. It is NaN
        // if that entry is null.
        file << i << ',' << time << ',' << (list[0] ? (time - list[0]->GetTimeMJD()) * 86400 : NAN);
        for (const auto value : {p.x, p.y, p.z, v.vx, v.vy, v.vz}) file << ',' << value;
        file << '\n';
    }
    // Closing flushes the buffer, so the state tested next includes errors of the last write as
    // well as a failed opening.
    file.close();
    return bool(file);
}

Orbit* Orbit::NewOrbit(double** first, double** second, double** third, double** fourth, size_t count, bool takeOwnership) {
    double** const series[] = {first, second, third, fourth};
    if (count == 0 || std::any_of(std::begin(series), std::end(series), [](auto array) { return !array || !*array; })) return nullptr;
    Orbit source;
    source.count = count;
    // `source` only borrows the caller's arrays here. They must be released before it goes out of
    // scope, or its destructor would delete them.
    for (int i = 0; i < 4; ++i) source.samples[i].reset(*series[i]);
    const auto orbit = takeOwnership ? new (std::nothrow) Orbit : NewOrbit(source);
    if (takeOwnership && orbit) {
        // Hands the arrays to the new orbit and leaves `source` with null pointers. If the
        // allocation failed, this is skipped and the caller keeps the arrays.
        std::swap(orbit->samples, source.samples);
        orbit->count = count;
        for (const auto array : series) *array = nullptr;
    }
    // Gives up borrowed arrays without deleting them; after the swap there is nothing left to
    // release.
    for (auto& array : source.samples) array.release();
    return orbit;
}

Orbit* Orbit::NewOrbit(const Orbit& other) {
    return orNull([&] {
        // std::default_delete cannot call the private destructor, so the deleter goes through
        // DeleteOrbit. It frees a partly filled copy if a later allocation throws.
        struct Delete { void operator()(Orbit* orbit) const { DeleteOrbit(&orbit); } };
        std::unique_ptr<Orbit, Delete> copy(new Orbit);
        copy->count = other.count;
        for (int i = 0; i < 4; ++i) {
            copy->samples[i].reset(new double[other.count]);
            std::copy_n(other.samples[i].get(), other.count, copy->samples[i].get());
        }
        return copy.release();
    });
}

bool Orbit::DeleteOrbit(Orbit** orbit) {
    if (orbit) delete std::exchange(*orbit, nullptr);
    return true;
}

}
