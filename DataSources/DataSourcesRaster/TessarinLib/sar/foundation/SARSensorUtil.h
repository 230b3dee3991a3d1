// Identifies the satellite that acquired a product.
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

// For unknown sensors, returns -1 or an empty string; never throws. Names that begin with "S1" always give the code SensorS1, not that of a
// single satellite.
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
    // Checks the setting "SensorPlatform", the support data, the input rasters, and finally the parameters `other`, which may be null.
    static SARSysCnst::Sensor GetSARSensorCode(const RSDParameters& parameters, RSDParameters** other);

    static std::string GetSARSensorName(SARSysCnst::Sensor sensor);
    static std::string GetSARSensorName(int code) { return GetSARSensorName(GetSARSensorCode(code)); }
    static std::string GetSARSensorName(IRadarDataset* dataset);  // of its mission, spelled as in SARSysCnst
    static std::string GetSARSensorName(const RSDAppParameters& parameters);  // the result of FindSensorName
    static std::string GetSARSensorName(const RSDParameters& parameters, RSDParameters** other) {
        return GetSARSensorName(GetSARSensorCode(parameters, other));
    }

    // The platform of an operator's input: the setting "SensorPlatform", unchanged; if it is not set, the first known mission among
    // `datasets`, those of `rasters`, and the stored datasets that the rasters are computed from.
    static std::string FindSensorName(const std::map<std::string, std::string>& settings, std::span<IUnknown* const> datasets,
                                      std::span<IUnknown* const> rasters);

    // Writes into the parameters: the platform, the NoData values of its family and, for Capella and Sentinel-1, the product level. If the
    // sensor is unknown, writes nothing and returns false if `required`, otherwise true.
    static bool SetSensorSpecificParameters(RSDParameters& parameters, bool required, IRadarDataset* dataset, RSDParameters** other);
};

}
