// Products of positions that compilers can inline, for loops over whole terrains.
#pragma once
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

inline double dot(const PosVector& a, const PosVector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline double length(const PosVector& a) { return std::sqrt(dot(a, a)); }
inline PosVector cross(const PosVector& a, const PosVector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

}
