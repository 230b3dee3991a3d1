#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// A field to be added to a table. Templates are arrays of these, terminated by a record without a name.
struct TESSARIN_API TableFieldProperties {
    norvFieldType fieldType{};
    const wchar_t* name = nullptr;
    const wchar_t* aliasName = nullptr;
    VARIANT_BOOL isNullable = VARIANT_FALSE, required = VARIANT_FALSE;
    int32_t length = 0, precision = 0, scale = 0;
    Variant defaultValue;
    const wchar_t* extraText = nullptr;
};

// A field of a table and its values. Copies are made without the values.
struct TESSARIN_API FieldInfo {
    int32_t index = -1;
    BString name;
    int32_t kind = 1, target = -1;
    StringArray values;
    int32_t flags = 0;

    FieldInfo() = default;
    FieldInfo(const FieldInfo& other);
    FieldInfo& operator=(const FieldInfo& other);
};

}

namespace MosaicDB {

inline constexpr const wchar_t* c_xml_type_DimensionalDefinition = L"DimensionalDefinition";

// The fields that mosaic datasets add to their tables.
TESSARIN_API extern const RasterUtil::TableFieldProperties c_Fields_Thumbnail[2], c_Fields_StereoID[2], c_Fields_SeamlineOrdering[3],
    c_Fields_ColorCorrectionSubsetIndex[2], c_Fields_SeamlineRule[2], c_Fields_ViewID[2], c_Fields_StdTime[2], c_Fields_StdZ[2],
    c_Fields_StdPressure[2], c_Fields_StdTemperature[2], c_Fields_StdTime_Max[2], c_Fields_StdZ_Max[2], c_Fields_StdPressure_Max[2],
    c_Fields_StdTemperature_Max[2], c_Fields_Dimensions[2];
}

}
