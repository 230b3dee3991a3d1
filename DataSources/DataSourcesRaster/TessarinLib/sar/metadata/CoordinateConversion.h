// Conversion between slant range and ground range of an image at one azimuth time, by one polynomial per direction. Metres and seconds.
#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Setters reject NaN: they return false and keep the old value.
class TESSARIN_API CoordinateConversion {
public:
    virtual ~CoordinateConversion() = default;

    virtual bool AddGR2SRCoefficient(double coefficient);
    virtual bool AddSR2GRCoefficient(double coefficient);
    // Computes the slant-to-ground coefficients by a fit to samples of the reverse conversion, from the ground range origin to `extent`
    // beyond it, `step` apart.
    virtual bool BuildSR2GRCoefficients(double extent, double step);
    virtual std::string GetAzimuthTime() const { return azimuthTime; }
    virtual double GetAzimuthTimeMJD() const { return azimuthTimeMJD; }
    virtual const std::vector<double>& GetGR2SRCoefficients() const { return groundToSlant; }  // powers of (ground range - its origin)
    virtual size_t GetGR2SRCoefficientsVectorSize() const { return groundToSlant.size(); }
    virtual double GetGroundRangeOrigin() const { return groundRangeOrigin; }
    virtual double GetSlantRangeOrigin() const { return slantRangeOrigin; }
    virtual double GetSlantRangeTime() const { return slantRangeTime; }
    virtual const std::vector<double>& GetSR2GRCoefficients() const { return slantToGround; }  // powers of (slant range - its origin)
    virtual size_t GetSR2GRCoefficientsVectorSize() const { return slantToGround.size(); }
    virtual bool IsValid() const;  // complete, with equally many coefficients for both directions
    virtual bool SetAzimuthTime(std::string time);  // a UTC string
    virtual bool SetGroundRangeOrigin(double origin);
    virtual bool SetSlantRangeOrigin(double origin);
    virtual bool SetSlantRangeTime(double time);  // two-way, to the first sample; above 0

protected:
    double groundRangeOrigin = NAN, slantRangeOrigin = NAN, slantRangeTime = NAN, azimuthTimeMJD = NAN;
    std::string azimuthTime;
    std::vector<double> groundToSlant, slantToGround;
};

}
