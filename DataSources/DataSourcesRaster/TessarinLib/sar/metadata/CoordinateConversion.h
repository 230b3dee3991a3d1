// Slant range and ground range of an image at one azimuth time, each as a polynomial of the other. Metres and seconds.
#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Setters refuse NaN and tell so; what they refuse changes nothing.
class TESSARIN_API CoordinateConversion {
public:
    virtual ~CoordinateConversion() = default;

    virtual bool AddGR2SRCoefficient(double coefficient);
    virtual bool AddSR2GRCoefficient(double coefficient);
    // Derives ground range from slant range, fitted over `extent` from the ground range origin on in samples `step` apart.
    virtual bool BuildSR2GRCoefficients(double extent, double step);
    virtual std::string GetAzimuthTime() const { return azimuthTime; }
    virtual double GetAzimuthTimeMJD() const { return azimuthTimeMJD; }
    virtual const std::vector<double>& GetGR2SRCoefficients() const { return groundToSlant; }  // powers of the ground range less its origin
    virtual size_t GetGR2SRCoefficientsVectorSize() const { return groundToSlant.size(); }
    virtual double GetGroundRangeOrigin() const { return groundRangeOrigin; }
    virtual double GetSlantRangeOrigin() const { return slantRangeOrigin; }
    virtual double GetSlantRangeTime() const { return slantRangeTime; }
    virtual const std::vector<double>& GetSR2GRCoefficients() const { return slantToGround; }  // powers of the slant range less its origin
    virtual size_t GetSR2GRCoefficientsVectorSize() const { return slantToGround.size(); }
    virtual bool IsValid() const;  // complete, with as many coefficients both ways
    virtual bool SetAzimuthTime(std::string time);  // a UTC text
    virtual bool SetGroundRangeOrigin(double origin);
    virtual bool SetSlantRangeOrigin(double origin);
    virtual bool SetSlantRangeTime(double time);  // two ways, to the first sample; above 0

protected:
    double groundRangeOrigin = NAN, slantRangeOrigin = NAN, slantRangeTime = NAN, azimuthTimeMJD = NAN;
    std::string azimuthTime;
    std::vector<double> groundToSlant, slantToGround;
};

}
