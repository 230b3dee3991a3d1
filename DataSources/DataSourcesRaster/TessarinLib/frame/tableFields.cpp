/*
 * Defines how RasterUtil::FieldInfo is copied and, for MosaicDB, the tables that describe fields
 * by type, name, alias and length. Each table ends with the entry `last`, so its end can be found
 * without a count. The helpers text, date and number fill the slots that entries of one type
 * share; entries that fit no helper are written out in full.
 */
#include "frame/TableFieldProperties.h"

inline namespace tessarin {

namespace RasterUtil {

// A member added to FieldInfo needs a line here and in operator=. Left out here, it would get its
// default in a copy; left out there, it would keep its old value.
FieldInfo::FieldInfo(const FieldInfo& other)
    : index(other.index), name(other.name), kind(other.kind), target(other.target), flags(other.flags) {}

FieldInfo& FieldInfo::operator=(const FieldInfo& other) {
    index = other.index;
    name = other.name;
    kind = other.kind;
    target = other.target;
    flags = other.flags;
    return *this;
}

}

namespace MosaicDB {

using Field = RasterUtil::TableFieldProperties;

static Variant null() {
    Variant value;
    value.vt = VT_NULL;
    return value;
}
// The null name marks the end of a table. The type cannot, since c_Fields_Thumbnail has a blob
// too. This must stay above the tables: objects of one source file are initialized in the order of
// their definitions, and each table copies it.
static const Field last{norvFieldBlob, nullptr, nullptr, VARIANT_TRUE, VARIANT_TRUE, 0, 0, 0, Variant(int32_t(0)), nullptr};

// `extra` goes into the final slot, which date and number leave null; only c_Fields_Dimensions
// passes one.
static Field text(const wchar_t* name, const wchar_t* alias, VARIANT_BOOL required, int32_t length, const wchar_t* extra = nullptr) {
    return {norvFieldText, name, alias, VARIANT_TRUE, required, length, 0, 0, null(), extra};
}
static Field date(const wchar_t* name, const wchar_t* alias) {
    return {norvFieldDate, name, alias, VARIANT_TRUE, VARIANT_FALSE, 50, 0, 0, null(), nullptr};
}
static Field number(const wchar_t* name, const wchar_t* alias, VARIANT_BOOL required = VARIANT_FALSE) {
    return {norvFieldDouble, name, alias, VARIANT_TRUE, required, 0, 20, 9, null(), nullptr};
}

// The only named entry with a newly constructed Variant; the others use null(), which sets
// VT_NULL.
const Field c_Fields_Thumbnail[]{{norvFieldBlob, L"Thumbnail", L"", VARIANT_TRUE, VARIANT_TRUE, 0, 0, 0, Variant(), nullptr}, last};
const Field c_Fields_StereoID[]{text(L"StereoID", L"", VARIANT_TRUE, 50), last};
// SOrder is written out because it is an integer, with 20 and 0 where number puts 20 and 9.
const Field c_Fields_SeamlineOrdering[]{{norvFieldInteger, L"SOrder", L"", VARIANT_TRUE, VARIANT_TRUE, 0, 20, 0, null(), nullptr},
                                        number(L"SLevelPS", L"", VARIANT_TRUE),
                                        last};
const Field c_Fields_ColorCorrectionSubsetIndex[]{{norvFieldInteger, L"SubsetIndex", L"Subset Index", VARIANT_TRUE, VARIANT_FALSE, 0, 0, 0,
                                                   null(), nullptr},
                                                  last};
const Field c_Fields_SeamlineRule[]{{norvFieldBlob, L"SeamlineRule", L"Seamline Rule", VARIANT_TRUE, VARIANT_FALSE, 0, 0, 0, null(),
                                     nullptr},
                                    last};
const Field c_Fields_ViewID[]{text(L"VID", L"VID", VARIANT_FALSE, 40), last};
const Field c_Fields_StdTime[]{date(L"StdTime", L"Standard Time"), last};
const Field c_Fields_StdZ[]{number(L"StdZ", L"Standard Z"), last};
const Field c_Fields_StdPressure[]{number(L"StdPressure", L"Standard Pressure"), last};
const Field c_Fields_StdTemperature[]{number(L"StdTemperature", L"Standard Temperature"), last};
const Field c_Fields_StdTime_Max[]{date(L"StdTime_Max", L"Standard Time Maximum"), last};
const Field c_Fields_StdZ_Max[]{number(L"StdZ_Max", L"Standard Z Maximum"), last};
const Field c_Fields_StdPressure_Max[]{number(L"StdPressure_Max", L"Standard Pressure Maximum"), last};
const Field c_Fields_StdTemperature_Max[]{number(L"StdTemperature_Max", L"Standard Temperature Maximum"), last};
const Field c_Fields_Dimensions[]{text(L"Dimensions", L"Dimensions", VARIANT_FALSE, 50, L"Dimensions"), last};

}

}
