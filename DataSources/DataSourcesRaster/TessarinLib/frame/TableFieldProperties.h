#pragma once
#include "frame/api.h"
#include "platform.h"

namespace RasterUtil {

// A field to be added to a table. Templates are arrays of these, closed by a record without a name.
struct TESSARIN_API TableFieldProperties {
    norvFieldType fieldType{};
    const wchar_t* name = nullptr;
    const wchar_t* aliasName = nullptr;
    VARIANT_BOOL isNullable = VARIANT_FALSE, required = VARIANT_FALSE;
    int32_t length = 0, precision = 0, scale = 0;
    Variant defaultValue;
    const wchar_t* extraText = nullptr;
};

}
