#pragma once
#include <string>
#include <vector>
#include "frame/api.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

class CplxRSD;
class RSD;
class RSDParameters;

// What all operators on radar products share: terrain flattening, the search for ships, the alignment of bursts.
class TESSARIN_API SAROperator {
public:
    virtual ~SAROperator() = default;
    SAROperator(const SAROperator&) = delete;
    SAROperator& operator=(const SAROperator&) = delete;

    virtual bool Execute(std::vector<std::string>&) { return Execute(); }  // the texts are not read
    virtual bool Execute() = 0;
    // The support data of one of the images that the operator works on; null when there is none.
    virtual CplxRSD* GetCplxRSD(const char*, const char*, const char*) const { return nullptr; }
    virtual RSD* GetRSD(const char*, const char*, const char*) const = 0;
    virtual bool ValidateSensorSpecificParameters() { return true; }

    std::string GetOperatorID() const { return operatorId; }
    SARSysCnst::Sensor GetSensorCode() const { return sensorCode; }

    // Sets the default NoData values of operators: NaN for input and elevations, -9999 for output.
    static bool SetGenericParameters(RSDParameters& parameters);

protected:
    explicit SAROperator(std::string operatorId);  // throws std::invalid_argument for an empty one

    SARSysCnst::Sensor sensorCode = SARSysCnst::SensorUnsupported;

private:
    std::string operatorId;
};

}
