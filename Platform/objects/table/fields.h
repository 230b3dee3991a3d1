#pragma once
#include "com/unknown.h"
#include "com/variant.h"
#include "objects/forward.h"

inline namespace tessarin {

// The shapes of a geometry field: their type, z coordinates and spatial reference.
struct IGeometryDef : IUnknown {
    static constexpr GUID iid = "{4B3B7117-D1E7-45D0-BE3A-5235AE941F06}"_guid;
    virtual HRESULT get_GeometryType(norvGeometryType* type) = 0;  // norvGeometryPolygon by default
    virtual HRESULT put_GeometryType(norvGeometryType type) = 0;
    virtual HRESULT get_HasZ(VARIANT_BOOL* has) = 0;
    virtual HRESULT put_HasZ(VARIANT_BOOL has) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
// The spatial reference of a raster field, or of a new raster in a geodatabase.
struct IRasterDef : IUnknown {
    static constexpr GUID iid = "{FBEDFA4E-725B-412B-99FE-65DAEA9270E0}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
inline constexpr GUID CLSID_GeometryDef = "{6D99C961-F46B-4140-B5E2-34757623973B}"_guid;  // also IClone
inline constexpr GUID CLSID_RasterDef   = "{1BC17809-5662-4505-950A-F88093B0F85C}"_guid;  // also IClone

// Describes a field of a table.
struct IField : IUnknown {
    static constexpr GUID iid = "{5AD56DD7-D2E5-4580-BEF6-B288195E58E9}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;  // may be prefixed with the table's name and "." or ":"
    virtual HRESULT get_AliasName(BSTR* name) = 0;  // the field's name unless an alias is set
    virtual HRESULT get_Type(norvFieldType* type) = 0;
    virtual HRESULT get_VarType(VARTYPE* type) = 0;  // VARIANT type of the field's values
    virtual HRESULT get_Length(int32_t* length) = 0;
    virtual HRESULT get_Precision(int32_t* precision) = 0;
    virtual HRESULT get_Scale(int32_t* scale) = 0;
    virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) = 0;
    virtual HRESULT get_Required(VARIANT_BOOL* required) = 0;
    virtual HRESULT get_Editable(VARIANT_BOOL* editable) = 0;  // false: the field is skipped when rows are copied
    virtual HRESULT get_DefaultValue(VARIANT* value) = 0;
    virtual HRESULT get_GeometryDef(IGeometryDef** definition) = 0;
    virtual HRESULT get_RasterDef(IRasterDef** definition) = 0;
};
// Changes a field. Properties that its type does not use, such as the length of a number, are stored without effect.
struct IFieldEdit : IField {
    static constexpr GUID iid = "{300AA631-B207-11D0-BECA-00805F7C4268}"_guid;
    using Extends = IField;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT put_AliasName(BSTR name) = 0;
    virtual HRESULT put_Type(norvFieldType type) = 0;
    virtual HRESULT put_Length(int32_t length) = 0;
    virtual HRESULT put_Precision(int32_t precision) = 0;
    virtual HRESULT put_Scale(int32_t scale) = 0;
    virtual HRESULT put_Required(VARIANT_BOOL required) = 0;
    virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) = 0;
    virtual HRESULT put_DefaultValue(VARIANT value) = 0;
    virtual HRESULT putref_GeometryDef(IGeometryDef* definition) = 0;
    virtual HRESULT putref_RasterDef(IRasterDef* definition) = 0;
    virtual HRESULT put_Editable(VARIANT_BOOL editable) = 0;
};
// Implements IField, IFieldEdit and IClone. By default a nullable and editable text field, not required, with length, precision, scale 0.
inline constexpr GUID CLSID_Field = "{7BE815F5-FF9E-4E77-893E-31309C59993D}"_guid;

// The fields of a table, in order. Both searches are case-insensitive, and return -1 and S_OK if there is no such field.
struct IFields : IUnknown {
    static constexpr GUID iid = "{1120481B-0A4B-4E0B-80DD-4D16E8B6FE2C}"_guid;
    virtual HRESULT get_FieldCount(int32_t* count) = 0;
    virtual HRESULT get_Field(int32_t index, IField** field) = 0;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT FindFieldByAliasName(BSTR name, int32_t* index) = 0;
};
// Adds fields to the list.
struct IFieldsEdit : IFields {
    static constexpr GUID iid = "{D9C3ED52-1569-4606-95B2-B9EBA863FAC7}"_guid;
    using Extends = IFields;
    virtual HRESULT AddField(IField* field) = 0;  // the object itself, not a copy
};
// Implements IFields, IFieldsEdit and IClone (deep).
inline constexpr GUID CLSID_Fields = "{AFF2830D-6B25-4A79-B571-2C24881A2C1A}"_guid;

// Converts names to valid ones for the tables and fields of a workspace: letters, digits and "_", beginning with a letter. Field names of
// dBase tables and grids have at most 10 bytes in UTF-8; table names in folders may contain "."; a name that is in use gets "_1", "_2".
// Without a workspace, the rules of geodatabases apply.
struct IFieldChecker : IUnknown {
    static constexpr GUID iid = "{47DABC83-4F30-45C0-87FB-5AEA9EF11846}"_guid;
    virtual HRESULT putref_Workspace(IWorkspace* workspace) = 0;
    virtual HRESULT get_InvalidCharacters(BSTR* characters) = 0;  // further characters to replace by "_"
    virtual HRESULT put_InvalidCharacters(BSTR characters) = 0;
    virtual HRESULT get_InvalidStartingCharacters(BSTR* characters) = 0;
    virtual HRESULT put_InvalidStartingCharacters(BSTR characters) = 0;
    virtual HRESULT ValidateTableName(BSTR name, BSTR* valid, int32_t* problem) = 0;  // problem: 0 if the name needs no change
    // valid: all fields, in the same order. errors: an IStringArray ("old -> new"), null if there are none.
    virtual HRESULT Validate(IFields* fields, IUnknown** errors, IFields** valid) = 0;
};
inline constexpr GUID CLSID_FieldChecker = "{DA62B2E5-669E-46B8-A243-38164C585B5F}"_guid;

}
