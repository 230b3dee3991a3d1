/*
 * Implements the COM objects for fields, lists of fields and the geometry and raster definitions
 * they refer to, and converts between them and plain FieldInfo values. describe turns objects into
 * values, makeField and makeFields turn values into objects. Definitions are copied on the way, so
 * that a change on one side does not show on the other. A list made from values creates its field
 * objects only when a caller needs them, and until then answers searches by name from the values.
 */
#include <memory>
#include <mutex>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/spatialref.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/copies.h"

inline namespace tessarin {

namespace tables {
namespace {

class GeometryDef final : public ValueObject<GeometryDef, IGeometryDef> {
public:
    norvGeometryType type = norvGeometryPolygon;
    bool hasZ = false;
    ComPtr<ISpatialReference> reference;

    // The spatial reference is an object of its own, so it is copied too; otherwise both
    // definitions would change with it. The setter, in contrast, shares the caller's object.
    void copy(const GeometryDef& other) { type = other.type; hasZ = other.hasZ; reference = copyOf(other.reference); }
    bool equals(const GeometryDef& other) const {
        return type == other.type && hasZ == other.hasZ && sameValue(reference, other.reference);
    }

    HRESULT get_GeometryType(norvGeometryType* value) override { return answer(type, value); }
    HRESULT put_GeometryType(norvGeometryType value) override { type = value; return S_OK; }
    HRESULT get_HasZ(VARIANT_BOOL* has) override { return answer(hasZ, has); }
    HRESULT put_HasZ(VARIANT_BOOL has) override { hasZ = has; return S_OK; }
    HRESULT get_SpatialReference(ISpatialReference** value) override { return reference.copyTo(value); }
    HRESULT putref_SpatialReference(ISpatialReference* value) override { reference = value; return S_OK; }
};
const RegisterClass<GeometryDef> registerGeometryDef{CLSID_GeometryDef, L"GeometryDef"};

class RasterDef final : public ValueObject<RasterDef, IRasterDef> {
public:
    ComPtr<ISpatialReference> reference;

    void copy(const RasterDef& other) { reference = copyOf(other.reference); }
    bool equals(const RasterDef& other) const { return sameValue(reference, other.reference); }

    HRESULT get_SpatialReference(ISpatialReference** value) override { return reference.copyTo(value); }
    HRESULT putref_SpatialReference(ISpatialReference* value) override { reference = value; return S_OK; }
};
const RegisterClass<RasterDef> registerRasterDef{CLSID_RasterDef, L"RasterDef"};

class Field final : public ValueObject<Field, IFieldEdit> {
public:
    FieldInfo info;

    void copy(const Field& other) {
        info = other.info;
        // The assignment above copies only the pointers to the definitions, so both fields would
        // still share them without these two lines.
        info.geometry = copyOf(info.geometry);
        info.raster = copyOf(info.raster);
    }
    // Definitions are compared by value, not by address. isDay and isLong do not count; the
    // methods of this class do not expose them either.
    bool equals(const Field& other) const {
        const FieldInfo& a = info;
        const FieldInfo& b = other.info;
        return a.name == b.name && a.alias == b.alias && a.type == b.type && a.length == b.length && a.precision == b.precision
               && a.scale == b.scale && a.nullable == b.nullable && a.required == b.required && a.editable == b.editable
               && a.defaultValue == b.defaultValue && sameValue(a.geometry, b.geometry) && sameValue(a.raster, b.raster);
    }

    HRESULT get_Name(BSTR* name) override { return answer(info.name, name); }
    // A field without an alias answers with its name, so its alias follows when the field is
    // renamed. describe relies on this when it drops an alias that equals the name.
    HRESULT get_AliasName(BSTR* name) override { return answer(info.alias.IsEmpty() ? info.name : info.alias, name); }
    HRESULT get_Type(norvFieldType* type) override { return answer(info.type, type); }
    HRESULT get_VarType(VARTYPE* type) override { return answer(variantType(info.type), type); }
    HRESULT get_Length(int32_t* length) override { return answer(info.length, length); }
    HRESULT get_Precision(int32_t* precision) override { return answer(info.precision, precision); }
    HRESULT get_Scale(int32_t* scale) override { return answer(info.scale, scale); }
    HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return answer(info.nullable, nullable); }
    HRESULT get_Required(VARIANT_BOOL* required) override { return answer(info.required, required); }
    HRESULT get_Editable(VARIANT_BOOL* editable) override { return answer(info.editable, editable); }
    HRESULT get_DefaultValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        // VariantCopy first clears its target, which must therefore be a valid VARIANT, and the
        // caller's may be uninitialized.
        VariantInit(value);
        return VariantCopy(value, &info.defaultValue);
    }
    HRESULT get_GeometryDef(IGeometryDef** definition) override { return info.geometry.copyTo(definition); }
    HRESULT get_RasterDef(IRasterDef** definition) override { return info.raster.copyTo(definition); }

    HRESULT put_Name(BSTR name) override { info.name = name; return S_OK; }
    HRESULT put_AliasName(BSTR name) override { info.alias = name; return S_OK; }
    HRESULT put_Type(norvFieldType type) override { info.type = type; return S_OK; }
    HRESULT put_Length(int32_t length) override { info.length = length; return S_OK; }
    HRESULT put_Precision(int32_t precision) override { info.precision = precision; return S_OK; }
    HRESULT put_Scale(int32_t scale) override { info.scale = scale; return S_OK; }
    HRESULT put_Required(VARIANT_BOOL required) override { info.required = required; return S_OK; }
    HRESULT put_IsNullable(VARIANT_BOOL nullable) override { info.nullable = nullable; return S_OK; }
    HRESULT put_DefaultValue(VARIANT value) override { return guarded([&] { info.defaultValue = Variant(value); return S_OK; }); }
    HRESULT putref_GeometryDef(IGeometryDef* definition) override { info.geometry = definition; return S_OK; }
    HRESULT putref_RasterDef(IRasterDef* definition) override { info.raster = definition; return S_OK; }
    HRESULT put_Editable(VARIANT_BOOL editable) override { info.editable = editable; return S_OK; }
};
const RegisterClass<Field> registerField{CLSID_Field, L"Field"};

// Is in one of two states: either fieldInfos holds the values and fields is empty, or fieldInfos
// is null and fields holds the objects. list() makes the change, which is final, so code that
// needs or changes objects has to go through it.
class Fields final : public ValueObject<Fields, IFieldsEdit> {
public:
    explicit Fields(std::shared_ptr<const FieldInfos> fieldInfos = {}) : fieldInfos(std::move(fieldInfos)) {}

    void copy(const Fields& other) {
        std::vector<ComPtr<IField>> copies;
        for (const auto& field : other.list()) copies.push_back(copyOf(field));
        list().swap(copies);
    }
    bool equals(const Fields& other) const {
        const auto &fieldList = list(), &otherList = other.list();
        // With both ends given, lists of different lengths are unequal. The order of the fields
        // counts as well.
        return std::equal(fieldList.begin(), fieldList.end(), otherList.begin(), otherList.end(),
                          [](const auto& a, const auto& b) { return sameValue(a, b); });
    }

    HRESULT get_FieldCount(int32_t* count) override { return guarded([&] { return answer(list().size(), count); }); }
    HRESULT get_Field(int32_t index, IField** field) override {
        RETURN_IF_FAILED(answer(nullptr, field));
        return guarded([&] { return index < 0 || size_t(index) >= list().size() ? E_INVALIDARG : list()[size_t(index)].copyTo(field); });
    }
    HRESULT FindField(BSTR name, int32_t* index) override {
        std::shared_ptr<const FieldInfos> infos;
        {
            // Holds the lock only to take a share in the values. They then stay alive during the
            // search even if another thread converts the list. The lock must be released before
            // find, which locks the same mutex again in list().
            const std::lock_guard guard(mutex);
            infos = fieldInfos;
        }
        return infos ? answer(findField(*infos, name), index) : find(name, index, &IField::get_Name);
    }
    // Needs the objects, because the name that stands in for a missing alias comes from
    // get_AliasName.
    HRESULT FindFieldByAliasName(BSTR name, int32_t* index) override { return find(name, index, &IField::get_AliasName); }
    HRESULT AddField(IField* field) override {
        if (!field) return E_INVALIDARG;
        // list() converts the values first, so the new field comes after them. The field itself is
        // stored, not a copy, so the caller's later changes to it show in the list.
        return guarded([&] { list().emplace_back(field); return S_OK; });
    }

private:
    // The lock makes threads that come here at the same time convert the values only once. The
    // objects are collected in a local vector, so if creating one throws, the values are still
    // there and the next call starts again.
    std::vector<ComPtr<IField>>& list() const {
        const std::lock_guard guard(mutex);
        if (fieldInfos) {
            std::vector<ComPtr<IField>> newFields;
            for (const FieldInfo& info : *fieldInfos) newFields.push_back(makeField(info));
            fields.swap(newFields);
            fieldInfos.reset();
        }
        return fields;
    }
    // The index doubles as the end condition: it starts at -1, and the loop stops at the first
    // match. As in findField, case is ignored, so both ways of searching agree.
    HRESULT find(const wchar_t* searchedName, int32_t* index, HRESULT (IField::*getName)(BSTR*)) const {
        RETURN_IF_FAILED(answer(-1, index));
        return guarded([&] {
            const auto& fieldList = list();
            for (size_t i = 0; i < fieldList.size() && *index < 0; ++i) {
                BString name;
                (fieldList[i].get()->*getName)(&name);
                if (CompareNoCase(name, searchedName) == 0) *index = int32_t(i);
            }
        });
    }

    mutable std::mutex mutex;
    mutable std::shared_ptr<const FieldInfos> fieldInfos;  // converted when objects are needed: most callers only need the index of a field
    mutable std::vector<ComPtr<IField>> fields;
};
const RegisterClass<Fields> registerFields{CLSID_Fields, L"Fields"};

}

VARTYPE variantType(norvFieldType type) {
    switch (type) {
        case norvFieldSmallInteger: return VT_I2;
        // An object ID is presented as a 32-bit integer, like a plain integer field.
        case norvFieldInteger: case norvFieldObjectId: return VT_I4;
        case norvFieldSingle: return VT_R4;
        case norvFieldDouble: return VT_R8;
        case norvFieldText: return VT_BSTR;
        case norvFieldDate: return VT_DATE;
        default: return VT_UNKNOWN;
    }
}

// The field must not be null. Fields of this class hand over their values directly, including
// isDay and isLong, which IField cannot convey. Other implementations are asked property by
// property, and the flags start with the defaults of FieldInfo.
FieldInfo describe(IField* field) {
    FieldInfo info;
    if (auto* fieldImpl = dynamic_cast<Field*>(field)) info = fieldImpl->info;
    else {
        BString name, alias;
        VARIANT_BOOL nullable = VARIANT_TRUE, required = VARIANT_FALSE, editable = VARIANT_TRUE;
        field->get_Name(&name);
        field->get_AliasName(&alias);
        field->get_Type(&info.type);
        field->get_Length(&info.length);
        field->get_Precision(&info.precision);
        field->get_Scale(&info.scale);
        field->get_IsNullable(&nullable);
        field->get_Required(&required);
        field->get_Editable(&editable);
        field->get_DefaultValue(info.defaultValue.Out());
        field->get_GeometryDef(&info.geometry);
        field->get_RasterDef(&info.raster);
        info.name = name;
        // An alias equal to the name is stored as none, so that it does not keep the old name when
        // the field is renamed.
        info.alias = alias == name ? String() : String(alias);
        info.nullable = nullable;
        info.required = required;
        info.editable = editable;
    }
    info.geometry = copyOf(info.geometry);
    info.raster = copyOf(info.raster);
    return info;
}

// Null gives an empty list. Fields that cannot be fetched are left out, so later ones then have a
// smaller index here than in the object.
FieldInfos describe(IFields* fields) {
    FieldInfos infos;
    int32_t count = 0;
    if (fields) fields->get_FieldCount(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IField> field;
        if (fields->get_Field(i, &field) == S_OK && field) infos.push_back(describe(field.get()));
    }
    return infos;
}

// Copies the definitions because the same values may serve several lists, whose fields could
// otherwise change each other's definitions.
ComPtr<IField> makeField(const FieldInfo& info) {
    auto field = makeObject<Field>();
    field->info = info;
    field->info.geometry = copyOf(info.geometry);
    field->info.raster = copyOf(info.raster);
    return field;
}

// Copies the values, so the caller may change its own afterwards, unlike with the overload below.
ComPtr<IFields> makeFields(const FieldInfos& infos) {
    return makeFields(std::make_shared<const FieldInfos>(infos));
}
// Copies nothing, so many lists can be made cheaply from one set of values.
ComPtr<IFields> makeFields(std::shared_ptr<const FieldInfos> infos) { return makeObject<Fields>(std::move(infos)); }

// The reference is shared with the caller, not copied, and the type is converted without a check
// of its range.
ComPtr<IGeometryDef> makeGeometryDef(int32_t type, bool hasZ, ISpatialReference* reference) {
    auto definition = makeObject<GeometryDef>();
    definition->type = norvGeometryType(type);
    definition->hasZ = hasZ;
    definition->reference = reference;
    return definition;
}

// Of several names that differ only in case, the first one is found.
int32_t findField(const FieldInfos& infos, const wchar_t* name) {
    for (size_t i = 0; i < infos.size(); ++i)
        if (CompareNoCase(infos[i].name, name) == 0) return int32_t(i);
    return -1;
}

}

}
