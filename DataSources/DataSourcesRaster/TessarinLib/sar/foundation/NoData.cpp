/*
 * Copies NoData objects and handles the values that belong to a sensor family. The family name
 * serves as a prefix: SetSensorDefaults stores entries under prefix plus generic key, and the
 * getters with a sensor build the same string and pass it to the getters with one argument. These
 * getters therefore find a value only once an entry for that family is in the table. Copying goes
 * through CopyMaps, which reports failure as false, and its callers turn that into an exception.
 */
#include "sar/foundation/NoData.h"
#include "sar/foundation/Require.h"
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

// The prefix of the keys of a sensor's family.
std::string familyName(SARSysCnst::Sensor sensor) {
    const auto family = SARSysCnst::FamilyOf(sensor);
    // Must come before the array access, because the family is the index into SENSOR_FAMILIES.
    require(family != SARSysCnst::FamilyUnsupported, "Nodata values of this sensor not found.");
    return SARSysCnst::SENSOR_FAMILIES[family];
}

// Builds the result from `genericKey`, not from `key`: the comparison ignores case, but the tables
// do not, so the caller's spelling might not be found. A null key is refused here and does not
// select a default.
std::string familyKey(const char* key, const char* genericKey, const char* sensor) {
    require(key && SARUtilString::Compare(true, key, genericKey) == 0, "Nodata value associated with input (key, sensor) not found.");
    return familyName(SARSensorUtil::GetSARSensorCode(sensor)) + genericKey;
}

// Values in `from` win. For example, {a: 1, b: 2} merged with {b: 3} gives {a: 1, b: 3}.
template<class Value> void merge(std::map<std::string, Value, std::less<>>& into, const std::map<std::string, Value, std::less<>>& from) {
    for (const auto& [key, value] : from) into.insert_or_assign(key, value);
}

}

// The tables start empty, so the merge yields an exact copy here, unlike in the assignment.
SARSysCnst::NoData::NoData(const NoData& other) : NoDataDefaults(other), NoDataTables() {
    if (!CopyMaps(other)) throw std::invalid_argument("Invalid input.");
}

SARSysCnst::NoData& SARSysCnst::NoData::operator=(const NoData& other) {
    if (this == &other) return *this;
    // The defaults are replaced, not merged. If the merge then throws, the new defaults and the
    // entries merged so far remain.
    NoDataDefaults::operator=(other);
    if (!CopyMaps(other)) throw std::invalid_argument("Invalid input.");
    return *this;
}

// A table added to NoDataTables also needs a line here, otherwise copies lack its entries.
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
    // The temporary string lives until the end of the full expression, so the pointer stays valid
    // during the lookup.
    return GetNoDataDouble(familyKey(key, NODATA_VALUE_INPUT_DEFAULT_FLOAT64, sensor).c_str());
}

float SARSysCnst::NoData::GetNoDataFloat(const char* key, const char* sensor) const {
    return GetNoDataFloat(familyKey(key, NODATA_VALUE_INPUT_DEFAULT_FLOAT32, sensor).c_str());
}

void SARSysCnst::NoData::SetSensorDefaults(Sensor sensor) {
    // Throws before a table is changed. Sensors of one family share these entries, and a repeated
    // call overwrites them.
    const std::string family = familyName(sensor);
    tableDouble[family + NODATA_VALUE_INPUT_DEFAULT_FLOAT64] = 0;
    tableDouble[family + "DoubleDefaultOutputNoData"] = DEFAULT_DOUBLE_NODATA_SAR_OUTPUT;
    tableFloat[family + NODATA_VALUE_INPUT_DEFAULT_FLOAT32] = 0;
    tableFloat[family + "FloatDefaultOutputNoData"] = DEFAULT_FLOAT_NODATA_SAR_OUTPUT;
}

void SARSysCnst::NoData::throwMissing() { throw std::invalid_argument("Nodata value associated with input key not found."); }

}
