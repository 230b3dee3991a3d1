#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

using Names = SARSysCnst;

// In the order of SARSysCnst::Sensor.
constexpr const char* sensorNames[] = {
    Names::SENSOR_CAPELLA, Names::SENSOR_CAPELLA_RADAR_2, Names::SENSOR_CAPELLA_RADAR_3, Names::SENSOR_CAPELLA_RADAR_4,
    Names::SENSOR_CAPELLA_RADAR_5, Names::SENSOR_CAPELLA_RADAR_6, Names::SENSOR_CAPELLA_RADAR_7, Names::SENSOR_CAPELLA_RADAR_8,
    Names::SENSOR_ICEYE, Names::SENSOR_ICEYE_CONSTELLATION, Names::SENSOR_ICEYE_X, Names::SENSOR_ICEYE_X1, Names::SENSOR_ICEYE_X2,
    Names::SENSOR_ICEYE_X3, Names::SENSOR_ICEYE_X4, Names::SENSOR_ICEYE_X5, Names::SENSOR_ICEYE_X6, Names::SENSOR_ICEYE_X7,
    Names::SENSOR_ICEYE_X8, Names::SENSOR_ICEYE_X9, Names::SENSOR_ICEYE_X10, Names::SENSOR_ICEYE_X11, Names::SENSOR_ICEYE_X12,
    Names::SENSOR_ICEYE_X13, Names::SENSOR_ICEYE_X14, Names::SENSOR_ICEYE_X15, Names::SENSOR_ICEYE_X16, Names::SENSOR_ICEYE_XY,
    Names::SENSOR_RCM, Names::SENSOR_RCM1, Names::SENSOR_RCM2, Names::SENSOR_RCM3,
    Names::SENSOR_S1, Names::SENSOR_SENTINEL1, Names::SENSOR_S1A, Names::SENSOR_S1B, Names::SENSOR_S1C
};
static_assert(std::size(sensorNames) == SARSysCnst::SensorS1C + 1);

int findName(const char* name, int end) {
    for (int code = 0; code < end; ++code)
        if (SARUtilString::Compare(true, name, sensorNames[code]) == 0) return code;
    return -1;
}

std::string missionOf(IRadarDataset* dataset) {
    ComPtr<IRadarSupportData> data;
    Variant mission;
    if (!dataset || FAILED(dataset->get_SupportData(&data)) || !data) return {};
    if (FAILED(data->GetProperty(const_cast<BSTR>(SARSysCnst::WC_IRSD_KEY_SAR_PRODUCT_MISSION_ID), mission.Out()))) return {};
    return mission.vt == VT_BSTR ? SARUtilString::ToString(mission.bstrVal) : std::string();
}

}

SARSysCnst::Sensor SARSensorUtil::IsSupportedSARSensor(const char* name) {
    if (!name || !*name) return SARSysCnst::SensorUnsupported;
    if (std::string_view(name).starts_with(SARSysCnst::SENSOR_S1)) return SARSysCnst::SensorS1;
    if (SARUtilString::Compare(true, name, SARSysCnst::SENSOR_SENTINEL1) == 0) return SARSysCnst::SensorSentinel1;
    return SARSysCnst::Sensor(findName(name, SARSysCnst::SensorS1));
}

SARSysCnst::Sensor SARSensorUtil::GetSARSensorCode(int code) {
    const auto sensor = SARSysCnst::Sensor(code);
    return IsSupportedSARSensor(sensor) ? sensor : SARSysCnst::SensorUnsupported;
}

SARSysCnst::Sensor SARSensorUtil::GetSARSensorCode(IRadarDataset* dataset) { return GetSARSensorCode(GetSARSensorName(dataset)); }

std::string SARSensorUtil::GetSARSensorName(SARSysCnst::Sensor sensor) {
    return IsSupportedSARSensor(sensor) ? sensorNames[sensor] : std::string();
}

std::string SARSensorUtil::GetSARSensorName(IRadarDataset* dataset) {
    try {
        const std::string mission = missionOf(dataset);
        return GetSARSensorName(SARSysCnst::Sensor(findName(mission.c_str(), std::size(sensorNames))));
    }
    catch (...) {
        return {};
    }
}

std::string SARSensorUtil::FindSensorName(const std::map<std::string, std::string>& settings, std::span<IUnknown* const> datasets,
                                          std::span<IUnknown* const> rasters) {
    try {
        if (const auto setting = settings.find(SARSysCnst::SENSOR_PLATFORM); setting != settings.end() && !setting->second.empty())
            return setting->second;

        std::vector<ComPtr<IUnknown>> candidates(datasets.begin(), datasets.end());
        const size_t first = candidates.size();
        for (IUnknown* object : rasters)
            if (const auto raster = query<IRaster2>(object)) {
                ComPtr<IRasterDataset> dataset;
                if (SUCCEEDED(raster->get_RasterDataset(&dataset)) && dataset) candidates.push_back(dataset);
            }
        for (size_t i = first, end = candidates.size(); i < end; ++i) {
            ComPtr<IRasterDataset> native;
            if (SARUtil::GetNativeRasterDataset(query<IRasterDataset>(candidates[i]).get(), &native)) candidates.push_back(native);
        }
        for (const auto& candidate : candidates) {
            const std::string name = GetSARSensorName(query<IRadarDataset>(candidate).get());
            if (!name.empty()) return name;
        }
    }
    catch (...) {
    }
    return {};
}

}
