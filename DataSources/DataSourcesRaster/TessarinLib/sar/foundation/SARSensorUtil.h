// Which satellite made a product.
#pragma once
#include <map>
#include <span>
#include <string>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

class RSDAppParameters;
class RSDParameters;

// Answers -1 and an empty text for what is no known sensor, and never throws. A name that begins with "S1" is the family
// SensorS1, whichever satellite follows.
class TESSARIN_API SARSensorUtil {
public:
    SARSensorUtil() = delete;

    static SARSysCnst::Sensor IsSupportedSARSensor(const char* name);
    static bool IsSupportedSARSensor(SARSysCnst::Sensor sensor) { return SARSysCnst::FamilyOf(sensor) != SARSysCnst::FamilyUnsupported; }

    static SARSysCnst::Sensor GetSARSensorCode(const char* name) { return IsSupportedSARSensor(name); }
    static SARSysCnst::Sensor GetSARSensorCode(const std::string& name) { return IsSupportedSARSensor(name.c_str()); }
    static SARSysCnst::Sensor GetSARSensorCode(int code);
    static SARSysCnst::Sensor GetSARSensorCode(IRadarDataset* dataset);
    static SARSysCnst::Sensor GetSARSensorCode(const RSDAppParameters& parameters) {
        return GetSARSensorCode(GetSARSensorName(parameters));
    }
    // Asks the setting "SensorPlatform", the support data, the input, and at last the other parameters, which may be null.
    static SARSysCnst::Sensor GetSARSensorCode(const RSDParameters& parameters, RSDParameters** other);

    static std::string GetSARSensorName(SARSysCnst::Sensor sensor);
    static std::string GetSARSensorName(int code) { return GetSARSensorName(GetSARSensorCode(code)); }
    static std::string GetSARSensorName(IRadarDataset* dataset);  // of its mission, as the names above have it
    static std::string GetSARSensorName(const RSDAppParameters& parameters);  // as FindSensorName
    static std::string GetSARSensorName(const RSDParameters& parameters, RSDParameters** other) {
        return GetSARSensorName(GetSARSensorCode(parameters, other));
    }

    // The platform of an operator's input: the setting "SensorPlatform" as it stands, or else the first known mission among the
    // named datasets, the datasets of the rasters, and the stored datasets behind these.
    static std::string FindSensorName(const std::map<std::string, std::string>& settings, std::span<IUnknown* const> named,
                                      std::span<IUnknown* const> rasters);

    // Writes into the parameters: the platform, the NoData values of its family and, for Capella and Sentinel-1, the product level. If the
    // sensor is unknown, writes nothing and returns false if `required`, otherwise true.
    static bool SetSensorSpecificParameters(RSDParameters& parameters, bool required, IRadarDataset* dataset, RSDParameters** other);
};

}
