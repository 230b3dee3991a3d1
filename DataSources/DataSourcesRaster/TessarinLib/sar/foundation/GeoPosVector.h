#pragma once
#include <cmath>
#include <stdexcept>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Latitude and longitude in degrees, initially NaN.
class GeoPosVector {
public:
    GeoPosVector() = default;
    GeoPosVector(double latitude, double longitude) : latitude(latitude), longitude(longitude) {
        if (std::abs(latitude) > 90 || std::abs(longitude) > 180) throw std::invalid_argument("ERROR: Invalid input argument(s).");
    }

    bool Set(double newLatitude, double newLongitude) {  // false, without a change, if a value is out of range
        if (!(std::abs(newLatitude) <= 90 && std::abs(newLongitude) <= 180)) return false;
        latitude = newLatitude;
        longitude = newLongitude;
        return true;
    }
    void Get(double& outLatitude, double& outLongitude) const {
        outLatitude = latitude;
        outLongitude = longitude;
    }
    bool IsValid() const { return std::abs(latitude) <= 90 && std::abs(longitude) <= 180; }

    // Converts degrees to -180..180. Beyond 360 degrees in either direction the fraction of a degree is dropped.
    static double NormalizeLongitude(double longitude) {
        if (std::abs(longitude) > 360) longitude = std::fmod(std::trunc(longitude), 360);
        if (longitude < -180) return longitude + 360;
        return longitude > 180 ? longitude - 360 : longitude;
    }

private:
    double latitude = NAN, longitude = NAN;
};

}
