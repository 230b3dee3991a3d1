// Identifies the sensor from the parameters of an operator, and sets the parameters that depend on it.
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/parameters.h"

inline namespace tessarin {

namespace {

std::string findName(const std::map<std::string, std::string>& settings, const RSDAppParameters& parameters) {
    std::vector<IUnknown*> datasets, rasters;
    for (const auto& [name, raster] : parameters.inputRastersByName) datasets.push_back(raster.second.get());
    for (const auto& raster : parameters.inputRasters) rasters.push_back(raster.get());
    return SARSensorUtil::FindSensorName(settings, datasets, rasters);
}

}

std::string SARSensorUtil::GetSARSensorName(const RSDAppParameters& parameters) { return findName(parameters.textParameters, parameters); }

SARSysCnst::Sensor SARSensorUtil::GetSARSensorCode(const RSDParameters& parameters, RSDParameters** other) {
    const auto& settings = parameters.appParameters.textParameters;
    const auto setting = settings.find(SARSysCnst::SENSOR_PLATFORM);
    auto sensor = SARSysCnst::SensorUnsupported;
    if (setting != settings.end() && !setting->second.empty()) sensor = GetSARSensorCode(setting->second);
    else if (parameters.supportData) sensor = GetSARSensorCode(parameters.supportData->GetSensorCode());
    if (sensor == SARSysCnst::SensorUnsupported) sensor = GetSARSensorCode(findName({}, parameters.appParameters));
    if (sensor == SARSysCnst::SensorUnsupported && other && *other && *other != &parameters)
        sensor = GetSARSensorCode(GetSARSensorName(GetSARSensorCode(**other, nullptr)));
    return sensor;
}

bool SARSensorUtil::SetSensorSpecificParameters(RSDParameters& parameters, bool required, IRadarDataset* dataset, RSDParameters** other) {
    auto sensor = GetSARSensorCode(parameters, other);
    if (sensor == SARSysCnst::SensorUnsupported) sensor = GetSARSensorCode(dataset);
    if (sensor == SARSysCnst::SensorUnsupported) return !required;
    auto& settings = parameters.appParameters;
    settings.textParameters.try_emplace(SARSysCnst::SENSOR_PLATFORM, GetSARSensorName(sensor));
    settings.noData.SetSensorDefaults(sensor);
    const auto family = SARSysCnst::FamilyOf(sensor);
    if (family == SARSysCnst::FamilyCapella || family == SARSysCnst::FamilySentinel1) settings.productLevel = SARSysCnst::PRODUCT_LEVEL1;
    return true;
}

}
