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

// What a field says about itself, without an object around it.
struct FieldInfo {
    String name, alias;
    norvFieldType type = norvFieldText;
    int32_t length = 0, precision = 0, scale = 0;
    bool nullable = true, required = false, editable = true;
    bool isDay = false;  // a date whose column takes no time of day
    bool isLong = false;  // its column takes whole numbers of 64 bits
    Variant defaultValue;
    ComPtr<IGeometryDef> geometry;
    ComPtr<IRasterDef> raster;
};
using FieldInfos = std::vector<FieldInfo>;

// Real numbers of this size skip whole ones. Smaller ones are given as what their field says: queries divide integers without a fraction.
inline bool isBeyondReal(int64_t value) { return std::fabs(double(value)) >= 0x1p53; }

FieldInfo describe(IField* field);  // with copies of the two definitions
FieldInfos describe(IFields* fields);
ComPtr<IField> makeField(const FieldInfo& info);
ComPtr<IFields> makeFields(const FieldInfos& infos);
ComPtr<IFields> makeFields(std::shared_ptr<const FieldInfos> infos);  // not changed any more
ComPtr<IGeometryDef> makeGeometryDef(int32_t type, bool hasZ, ISpatialReference* reference);
VARTYPE variantType(norvFieldType type);
int32_t findField(const FieldInfos& infos, const wchar_t* name);  // any letter case; -1 when absent

}

}
