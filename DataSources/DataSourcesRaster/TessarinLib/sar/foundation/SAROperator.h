#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

class CplxRSD;
class RSD;
class RSDParameters;

// Base class of all operators on radar products: terrain flattening, ship detection, coregistration of bursts.
class TESSARIN_API SAROperator {
public:
    virtual ~SAROperator() = default;
    SAROperator(const SAROperator&) = delete;
    SAROperator& operator=(const SAROperator&) = delete;

    virtual bool Execute(std::vector<std::string>&) { return Execute(); }  // the strings are ignored
    virtual bool Execute() = 0;
    // The support data of one image, by polarisation, swath and role; operators on a single image ignore the names. Null if there are none.
    virtual CplxRSD* GetCplxRSD(const char*, const char*, const char*) const { return nullptr; }
    virtual RSD* GetRSD(const char*, const char*, const char*) const = 0;
    virtual bool ValidateSensorSpecificParameters() { return true; }

    std::string GetOperatorID() const { return operatorId; }
    SARSysCnst::Sensor GetSensorCode() const { return sensorCode; }

    // Sets the default NoData values of operators: NaN for input and elevations, -9999 for output.
    static bool SetGenericParameters(RSDParameters& parameters);

protected:
    explicit SAROperator(std::string operatorId);  // throws std::invalid_argument for an empty ID

    SARSysCnst::Sensor sensorCode = SARSysCnst::SensorUnsupported;

private:
    std::string operatorId;
};

}
