#pragma once
#include <cmath>
#include <memory>
#include <vector>
#include "com/variant.h"
#include "halvex/String.h"
#include "objects/table/fields.h"
#include "objects/workspace/codes.h"

inline namespace tessarin {

namespace tables {

// The properties of a field, without an IField object.
struct FieldInfo {
    String name, alias;
    norvFieldType type = norvFieldText;
    int32_t length = 0, precision = 0, scale = 0;
    bool nullable = true, required = false, editable = true;
    bool isDay = false;  // a date whose column stores no time of day
    bool isLong = false;  // its column stores 64-bit integers
    Variant defaultValue;
    ComPtr<IGeometryDef> geometry;
    ComPtr<IRasterDef> raster;
};
using FieldInfos = std::vector<FieldInfo>;

// Whether doubles cannot represent all integers of this magnitude (2^53 and above). Smaller integers in fields of doubles are converted to
// doubles, because SQL truncates the quotient of two integers.
inline bool exceedsDoublePrecision(int64_t value) { return std::fabs(double(value)) >= 0x1p53; }

FieldInfo describe(IField* field);  // copies the geometry and raster definitions
FieldInfos describe(IFields* fields);
ComPtr<IField> makeField(const FieldInfo& info);
ComPtr<IFields> makeFields(const FieldInfos& infos);
ComPtr<IFields> makeFields(std::shared_ptr<const FieldInfos> infos);  // infos must not change afterwards
ComPtr<IGeometryDef> makeGeometryDef(int32_t type, bool hasZ, ISpatialReference* reference);
VARTYPE variantType(norvFieldType type);
int32_t findField(const FieldInfos& infos, const wchar_t* name);  // case-insensitive; -1 if absent

}

}
