// NoData values: the sample values that mark missing samples.
#pragma once
#include <map>
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

// The values that a null key selects. Integer types have one default, whereas double and float
// have separate ones for input, output, elevations and elevation output. These four start out
// equal, but changing one leaves the others as they are.
struct NoDataDefaults {
    char defaultChar = SARSysCnst::DEFAULT_CHAR_NODATA;
    double defaultDouble = SARSysCnst::DEFAULT_DOUBLE_NODATA;
    double defaultDoubleDEM = SARSysCnst::DEFAULT_DOUBLE_NODATA;
    double defaultDoubleDEMOutput = SARSysCnst::DEFAULT_DOUBLE_NODATA;
    double defaultDoubleOutput = SARSysCnst::DEFAULT_DOUBLE_NODATA;
    float defaultFloat = SARSysCnst::DEFAULT_FLOAT_NODATA;
    float defaultFloatDEM = SARSysCnst::DEFAULT_FLOAT_NODATA;
    float defaultFloatDEMOutput = SARSysCnst::DEFAULT_FLOAT_NODATA;
    float defaultFloatOutput = SARSysCnst::DEFAULT_FLOAT_NODATA;
    // Has the same C++ type as defaultInt32, but its own constant and its own table. The same
    // holds for Short and Int16, UChar and UInt8, UInt and UInt32, and UShort and UInt16: a change
    // to one of a pair does not show in the other.
    int32_t defaultInt = SARSysCnst::DEFAULT_INT_NODATA;
    int16_t defaultInt16 = SARSysCnst::DEFAULT_INT16_NODATA;
    int32_t defaultInt32 = SARSysCnst::DEFAULT_INT32_NODATA;
    int64_t defaultInt64 = SARSysCnst::DEFAULT_INT64_NODATA;
    int8_t defaultInt8 = SARSysCnst::DEFAULT_INT8_NODATA;
    int16_t defaultShort = SARSysCnst::DEFAULT_SHORT_NODATA;
    uint16_t defaultUInt16 = SARSysCnst::DEFAULT_UINT16_NODATA;
    uint32_t defaultUInt32 = SARSysCnst::DEFAULT_UINT32_NODATA;
    uint64_t defaultUInt64 = SARSysCnst::DEFAULT_UINT64_NODATA;
    uint8_t defaultUInt8 = SARSysCnst::DEFAULT_UINT8_NODATA;
    uint8_t defaultUChar = SARSysCnst::DEFAULT_UCHAR_NODATA;
    uint32_t defaultUInt = SARSysCnst::DEFAULT_UINT_NODATA;
    uint16_t defaultUShort = SARSysCnst::DEFAULT_USHORT_NODATA;
};

// Named NoData values; keys are case-sensitive. There is one table per type, which input, output and elevations share.
struct NoDataTables {
    // The transparent comparator std::less<> lets `find` compare a `const char*` directly, without
    // building a std::string for each lookup.
    template<typename Value> using Table = std::map<std::string, Value, std::less<>>;

    Table<char> tableChar;
    Table<double> tableDouble;
    Table<float> tableFloat;
    Table<int32_t> tableInt;
    Table<int16_t> tableInt16;
    Table<int32_t> tableInt32;
    Table<int64_t> tableInt64;
    Table<int8_t> tableInt8;
    Table<int16_t> tableShort;
    Table<uint16_t> tableUInt16;
    Table<uint32_t> tableUInt32;
    Table<uint64_t> tableUInt64;
    Table<uint8_t> tableUInt8;
    // Separate from tableUInt8 despite the equal type: a key stored in one is not found through
    // the getters of the other.
    Table<uint8_t> tableUChar;
    Table<uint32_t> tableUInt;
    Table<uint16_t> tableUShort;
};

// A null key selects the default of the type and use, any other key a named value. For a key that is not in the table, getters throw
// std::invalid_argument and tests return false. With a known or null key, floating-point tests also return true for NaN.
class TESSARIN_API SARSysCnst::NoData : public NoDataDefaults, public NoDataTables {
public:
    // Starts with the constants of SARSysCnst and empty tables, so a key that is not null counts
    // as missing until an entry is added, for instance by SetSensorDefaults.
    NoData() = default;
    // Declaring the copy operations suppresses the implicit move operations, so a std::move of a
    // NoData object copies or merges as well.
    NoData(const NoData& other);
    NoData& operator=(const NoData& other);  // merges the tables: keys that `other` lacks stay

    // The getters differ only in the table and the default that they pass to `get`. Both must have
    // the same value type, or the template argument cannot be deduced. The compiler does not
    // notice a mix-up between types of equal width, such as tableInt with defaultInt32.
    char GetNoDataChar(const char* key) const { return get(tableChar, defaultChar, key); }
    double GetNoDataDouble(const char* key) const { return get(tableDouble, defaultDouble, key); }
    // The use (input, output or elevation) matters for a null key only. With a named key, the four
    // double getters read the same entry and return the same value; the float getters behave
    // likewise.
    double GetNoDataDoubleDEM(const char* key) const { return get(tableDouble, defaultDoubleDEM, key); }
    double GetNoDataDoubleDEMOutput(const char* key) const { return get(tableDouble, defaultDoubleDEMOutput, key); }
    double GetNoDataDoubleOutput(const char* key) const { return get(tableDouble, defaultDoubleOutput, key); }
    float GetNoDataFloat(const char* key) const { return get(tableFloat, defaultFloat, key); }
    float GetNoDataFloatDEM(const char* key) const { return get(tableFloat, defaultFloatDEM, key); }
    float GetNoDataFloatDEMOutput(const char* key) const { return get(tableFloat, defaultFloatDEMOutput, key); }
    float GetNoDataFloatOutput(const char* key) const { return get(tableFloat, defaultFloatOutput, key); }
    int32_t GetNoDataInt(const char* key) const { return get(tableInt, defaultInt, key); }
    int16_t GetNoDataInt16(const char* key) const { return get(tableInt16, defaultInt16, key); }
    int32_t GetNoDataInt32(const char* key) const { return get(tableInt32, defaultInt32, key); }
    int64_t GetNoDataInt64(const char* key) const { return get(tableInt64, defaultInt64, key); }
    int8_t GetNoDataInt8(const char* key) const { return get(tableInt8, defaultInt8, key); }
    int16_t GetNoDataShort(const char* key) const { return get(tableShort, defaultShort, key); }
    uint8_t GetNoDataUChar(const char* key) const { return get(tableUChar, defaultUChar, key); }
    uint32_t GetNoDataUInt(const char* key) const { return get(tableUInt, defaultUInt, key); }
    uint16_t GetNoDataUInt16(const char* key) const { return get(tableUInt16, defaultUInt16, key); }
    uint32_t GetNoDataUInt32(const char* key) const { return get(tableUInt32, defaultUInt32, key); }
    uint64_t GetNoDataUInt64(const char* key) const { return get(tableUInt64, defaultUInt64, key); }
    uint8_t GetNoDataUInt8(const char* key) const { return get(tableUInt8, defaultUInt8, key); }
    uint16_t GetNoDataUShort(const char* key) const { return get(tableUShort, defaultUShort, key); }

    // The input value that SetSensorDefaults has set for the sensor's family. `key` must be "DoubleDefaultInputNoData" or
    // "FloatDefaultInputNoData", respectively (case-insensitive).
    double GetNoDataDouble(const char* key, const char* sensor) const;
    float GetNoDataFloat(const char* key, const char* sensor) const;

    // Sets the named values of the sensor's family: 0 for its images, -9999 for results. Throws std::invalid_argument for unknown sensors.
    void SetSensorDefaults(Sensor sensor);

    // Tests compare exactly, without a tolerance. For integer types the NaN part of the test is
    // never true, so equality alone decides.
    bool IsNoDataChar(char value, const char* key) const { return is(tableChar, defaultChar, value, key); }
    // A float argument is widened, which does not restore lost digits: 0.1f does not equal a
    // stored double of 0.1. Whole numbers such as -9999 are exact in both types and do match.
    bool IsNoDataDouble(double value, const char* key) const { return is(tableDouble, defaultDouble, value, key); }
    // The type of `value` picks the overload, and with it the table and the default: a float is
    // looked up in tableFloat, a double in tableDouble. An integer argument is ambiguous between
    // the two and does not compile, so it needs a cast.
    bool IsNoDataDEM(double value, const char* key) const { return is(tableDouble, defaultDoubleDEM, value, key); }
    bool IsNoDataDEM(float value, const char* key) const { return is(tableFloat, defaultFloatDEM, value, key); }
    bool IsNoDataDEMOutput(double value, const char* key) const { return is(tableDouble, defaultDoubleDEMOutput, value, key); }
    bool IsNoDataDEMOutput(float value, const char* key) const { return is(tableFloat, defaultFloatDEMOutput, value, key); }
    bool IsNoDataOutput(double value, const char* key) const { return is(tableDouble, defaultDoubleOutput, value, key); }
    bool IsNoDataOutput(float value, const char* key) const { return is(tableFloat, defaultFloatOutput, value, key); }
    bool IsNoDataFloat(float value, const char* key) const { return is(tableFloat, defaultFloat, value, key); }
    bool IsNoDataInt(int32_t value, const char* key) const { return is(tableInt, defaultInt, value, key); }
    bool IsNoDataInt16(int16_t value, const char* key) const { return is(tableInt16, defaultInt16, value, key); }
    bool IsNoDataInt32(int32_t value, const char* key) const { return is(tableInt32, defaultInt32, value, key); }
    bool IsNoDataInt64(int64_t value, const char* key) const { return is(tableInt64, defaultInt64, value, key); }
    bool IsNoDataInt8(int8_t value, const char* key) const { return is(tableInt8, defaultInt8, value, key); }
    bool IsNoDataShort(int16_t value, const char* key) const { return is(tableShort, defaultShort, value, key); }
    bool IsNoDataUChar(uint8_t value, const char* key) const { return is(tableUChar, defaultUChar, value, key); }
    bool IsNoDataUInt(uint32_t value, const char* key) const { return is(tableUInt, defaultUInt, value, key); }
    bool IsNoDataUInt16(uint16_t value, const char* key) const { return is(tableUInt16, defaultUInt16, value, key); }
    bool IsNoDataUInt32(uint32_t value, const char* key) const { return is(tableUInt32, defaultUInt32, value, key); }
    bool IsNoDataUInt64(uint64_t value, const char* key) const { return is(tableUInt64, defaultUInt64, value, key); }
    bool IsNoDataUInt8(uint8_t value, const char* key) const { return is(tableUInt8, defaultUInt8, value, key); }
    bool IsNoDataUShort(uint16_t value, const char* key) const { return is(tableUShort, defaultUShort, value, key); }

private:
    // Must not return: `get` dereferences the iterator right after this call, and for a missing
    // key that would be the end iterator.
    [[noreturn]] static void throwMissing();

    template<typename Value> static Value get(const Table<Value>& table, Value fallback, const char* key) {
        // Has to come before the lookup, because comparing a std::string with a null `const char*`
        // is undefined.
        if (!key) return fallback;
        auto found = table.find(key);
        if (found == table.end()) throwMissing();
        return found->second;
    }
    // `fallback` ends up as the reference value: it stays the default for a null key and is
    // replaced by the table's entry for a known key.
    template<typename Value> static bool is(const Table<Value>& table, Value fallback, Value value, const char* key) {
        if (key) {
            auto found = table.find(key);
            if (found == table.end()) return false;
            fallback = found->second;
        }
        // Only NaN differs from itself. The second test is needed because NaN equals nothing, not
        // even a reference value that is NaN itself. With a reference of -9999, the values -9999
        // and NaN give true, and 0 gives false.
        return value == fallback || value != value;
    }

    // Returns false instead of throwing. Entries merged before the failure stay.
    bool CopyMaps(const NoData& other);
};

}
