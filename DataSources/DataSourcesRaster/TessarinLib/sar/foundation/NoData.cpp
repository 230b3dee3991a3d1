#include "sar/foundation/NoData.h"
#include <stdexcept>
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

using Names = SARSysCnst;

struct FamilyKeys {
    const char *inputDouble, *outputDouble, *inputFloat, *outputFloat;
};

const FamilyKeys& keysOf(SARSysCnst::Sensor sensor) {
    static constexpr FamilyKeys capella{Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT64_CAPELLA,
                                        Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_CAPELLA,
                                        Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT32_CAPELLA,
                                        Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_CAPELLA};
    static constexpr FamilyKeys iceye{Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT64_ICEYE, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_ICEYE,
                                      Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT32_ICEYE, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_ICEYE};
    static constexpr FamilyKeys rcm{Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT64_RCM, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_RCM,
                                    Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT32_RCM, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_RCM};
    static constexpr FamilyKeys sentinel1{Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT64_S1, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_S1,
                                          Names::NODATA_VALUE_INPUT_DEFAULT_FLOAT32_S1, Names::NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_S1};
    switch (SARSysCnst::FamilyOf(sensor)) {
    case SARSysCnst::FamilyCapella: return capella;
    case SARSysCnst::FamilyICEYE: return iceye;
    case SARSysCnst::FamilyRCM: return rcm;
    case SARSysCnst::FamilySentinel1: return sentinel1;
    case SARSysCnst::FamilyUnsupported: break;
    }
    throw std::invalid_argument("Nodata values of this sensor not found.");
}

const FamilyKeys& needKeys(const char* key, const char* genericKey, const char* sensor) {
    if (!key || SARUtilString::Compare(true, key, genericKey) != 0)
        throw std::invalid_argument("Nodata value associated with input (key, sensor) not found.");
    return keysOf(SARSensorUtil::GetSARSensorCode(sensor));
}

template<class Value> void merge(std::map<std::string, Value, std::less<>>& into, const std::map<std::string, Value, std::less<>>& from) {
    for (const auto& [key, value] : from) into.insert_or_assign(key, value);
}

}

SARSysCnst::NoData::NoData(const NoData& other) : NoDataDefaults(other), NoDataTables() {
    if (!CopyMaps(other)) throw std::invalid_argument("Invalid input.");
}

SARSysCnst::NoData& SARSysCnst::NoData::operator=(const NoData& other) {
    if (this == &other) return *this;
    NoDataDefaults::operator=(other);
    if (!CopyMaps(other)) throw std::invalid_argument("Invalid input.");
    return *this;
}

bool SARSysCnst::NoData::CopyMaps(const NoData& other) {
    try {
        merge(tableChar, other.tableChar);
        merge(tableDouble, other.tableDouble);
        merge(tableFloat, other.tableFloat);
        merge(tableInt, other.tableInt);
        merge(tableInt16, other.tableInt16);
        merge(tableInt32, other.tableInt32);
        merge(tableInt64, other.tableInt64);
        merge(tableInt8, other.tableInt8);
        merge(tableShort, other.tableShort);
        merge(tableUInt16, other.tableUInt16);
        merge(tableUInt32, other.tableUInt32);
        merge(tableUInt64, other.tableUInt64);
        merge(tableUInt8, other.tableUInt8);
        merge(tableUChar, other.tableUChar);
        merge(tableUInt, other.tableUInt);
        merge(tableUShort, other.tableUShort);
        return true;
    }
    catch (...) {
        return false;
    }
}

double SARSysCnst::NoData::GetNoDataDouble(const char* key, const char* sensor) const {
    return GetNoDataDouble(needKeys(key, NODATA_VALUE_INPUT_DEFAULT_FLOAT64, sensor).inputDouble);
}

float SARSysCnst::NoData::GetNoDataFloat(const char* key, const char* sensor) const {
    return GetNoDataFloat(needKeys(key, NODATA_VALUE_INPUT_DEFAULT_FLOAT32, sensor).inputFloat);
}

void SARSysCnst::NoData::SetSensorDefaults(Sensor sensor) {
    const FamilyKeys& keys = keysOf(sensor);
    tableDouble[keys.inputDouble] = 0;
    tableDouble[keys.outputDouble] = DEFAULT_DOUBLE_NODATA_SAR_OUTPUT;
    tableFloat[keys.inputFloat] = 0;
    tableFloat[keys.outputFloat] = DEFAULT_FLOAT_NODATA_SAR_OUTPUT;
}

void SARSysCnst::NoData::throwMissing() { throw std::invalid_argument("Nodata value associated with input key not found."); }

}
