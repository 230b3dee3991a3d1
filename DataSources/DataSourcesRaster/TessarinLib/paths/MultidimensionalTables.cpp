/*
 * Derives a description of variables and dimensions from the rows of a table and, in the other
 * direction, creates the fields that such a description needs. Reading finds the field positions
 * once, then passes each accepted row to the aggregation once per dimension, which registers
 * variables and dimensions when they first appear. Field type and the presence of ranges are kept
 * as properties of a dimension, and creating fields reads them back. Both directions share the
 * "_Max" suffix for upper bounds. The remaining functions get the same kind of description from a
 * raster or dataset.
 */
#include "paths/MultidimensionalTables.h"
#include "functions/Values.h"
#include "paths/TableSchema.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t* rasterField = L"Raster";

// A missing field gives -1, which the functions below take as "not present" and not as an error.
int32_t fieldIndex(IFields* fields, const wchar_t* name) {
    int32_t index = -1;
    return fields && RasterUtil::FindField(fields, name, &index) == S_OK ? index : -1;
}

HRESULT addField(IFieldsEdit* fields, const wchar_t* name, norvFieldType type) {
    const auto field = createObject<IFieldEdit>(CLSID_Field);
    if (!field) return E_FAIL;
    field->put_Name(BString(name));
    field->put_AliasName(BString(name));
    field->put_Type(type);
    field->put_Length(0);
    field->put_Precision(20);
    field->put_Scale(14);
    return fields->AddField(field.get());
}

// On failure, including an empty or null field, the value is left as it was; the aggregation
// relies on this for its upper bound.
bool numberAt(IRowBuffer* row, int32_t index, double& value) {
    Variant fieldValue;
    if (index < 0 || FAILED(row->get_Value(index, &fieldValue)) || fieldValue.IsEmpty() || fieldValue.vt == VT_NULL
        || FAILED(ChangeVariantType(&fieldValue, &fieldValue, 0, VT_R8)))
        return false;
    value = fieldValue.dblVal;
    return true;
}

HRESULT addDimension(IRowBuffer* row, const wchar_t* dimension, BSTR variable, int32_t minimumIndex, bool hasRanges,
                     IMultidimensionalInfo* info) {
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    norvFieldType type{};
    if (!properties) return E_FAIL;
    properties->SetProperty(BString(RasterDB::c_name_MdInfo_Dimension_HasRanges), Variant(hasRanges));
    if (FAILED(row->get_Fields(&fields)) || !fields) return S_FALSE;
    // The type is recorded from the minimum field, so that AddFields can later create a field of
    // the same type.
    if (minimumIndex >= 0 && SUCCEEDED(fields->get_Field(minimumIndex, &field)) && field && SUCCEEDED(field->get_Type(&type))) {
        properties->SetProperty(BString(RasterDB::c_name_MdInfo_Dimension_FieldType), Variant(int32_t(type)));
        // A date field under another name is mapped to the standard time: for a field "Acquired"
        // the map holds that name under the key c_name_StdTime.
        if (type == norvFieldDate && CompareNoCase(dimension, RasterDB::c_name_StdTime) != 0)
            if (const auto renames = createObject<IPropertySet>(CLSID_PropertySet)) {
                renames->SetProperty(BString(RasterDB::c_name_StdTime), Variant(dimension));
                properties->SetProperty(L"RenameDimensionMap"_bstr, Variant(renames));
            }
    }
    return info->AddVariableDimension(BString(dimension), variable, properties.get());
}

// A row is rejected only by the parser's own test. Without a parser, a raster field or a readable
// raster value, the row is kept.
bool acceptsRaster(IRasterQueryParser* parser, IRow* row, int32_t index) {
    Variant value;
    if (!parser || index < 0 || FAILED(row->get_Value(index, &value))) return true;
    const auto field = query<IRasterFieldValue>(value.Object());
    if (!field) return true;
    ComPtr<IRaster> raster;
    field->get_Raster(&raster);
    return parser->Test(raster.get()) == S_OK;
}

// Accepts a dataset or a raster, from which it takes the dataset. Null if neither leads to a
// multidimensional dataset.
ComPtr<IMultidimensionalDataset> datasetOf(IUnknown* object) {
    ComPtr<IRasterDataset> dataset = query<IRasterDataset>(object);
    if (const auto raster = query<IRaster2>(object); raster && !dataset) raster->get_RasterDataset(&dataset);
    return query<IMultidimensionalDataset>(dataset);
}

}

namespace RasterUtil {

HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, const wchar_t* variableField, const wchar_t* dimensionFields,
                                    IMultidimensionalInfo** result) {
    if (!table || !result || !variableField || !*variableField) return E_INVALIDARG;
    String names(dimensionFields);
    // Without dimension fields the object identifier serves as the only dimension, so each row has
    // a value of its own.
    if (names.IsEmpty()) {
        BString identifier;
        table->get_OIDFieldName(&identifier);
        names = String(identifier);
    }
    ComPtr<IFields> fields;
    table->get_Fields(&fields);
    const int32_t variableIndex = fieldIndex(fields.get(), variableField);
    struct Dimension { String name; int32_t minimum, maximum; };
    std::vector<Dimension> dimensions;
    for (const String& name : DelimitedList(names, L",", true)) {
        const int32_t index = fieldIndex(fields.get(), name);
        // A missing dimension field ends the whole computation, but a missing maximum does not:
        // "Depth" without "Depth_Max" gets the index -1 and is treated as single values.
        if (index < 0) return S_FALSE;
        dimensions.push_back({name, index, fieldIndex(fields.get(), name + L"_Max")});
    }
    if (dimensions.empty()) return S_FALSE;

    ComPtr<IRasterQueryParser> parser;
    const int32_t rasterIndex = fieldIndex(fields.get(), rasterField);
    // The raster column is needed only for the parser's test. Adding it changes the caller's
    // filter, and has to happen before the search so that the rows carry the column.
    if (filter && rasterIndex >= 0 && CreateRasterQueryParser(filter, &parser) == S_OK) filter->AddField(BString(rasterField));
    ComPtr<ICursor> rows;
    if (FAILED(table->Search(filter, VARIANT_FALSE, &rows)) || !rows) return S_FALSE;
    const auto info = createObject<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    if (!info) return E_FAIL;
    for (ComPtr<IRow> row;;) {
        RETURN_IF_FAILED(rows->NextRow(&row));
        // The end of the cursor shows as a null row, not as a failure.
        if (!row) break;
        if (!acceptsRaster(parser.get(), row.get(), rasterIndex)) continue;
        // A row that yields S_FALSE, such as one with an empty variable name, does not stop the
        // loop; only failures do.
        for (const Dimension& dimension : dimensions)
            RETURN_IF_FAILED(AggregateMultidimensionalInfo(row.get(), variableField, dimension.name, variableIndex, dimension.minimum,
                                                           dimension.maximum, info.get()));
    }
    int16_t isEmpty = VARIANT_FALSE;
    info->IsEmptyInfo(&isEmpty);
    // With S_FALSE the result pointer is left untouched.
    return isEmpty ? S_FALSE : query<IMultidimensionalInfo>(info).copyTo(result);
}

HRESULT AggregateMultidimensionalInfo(IRowBuffer* row, const wchar_t* variableField, const wchar_t* dimension, int32_t variableIndex,
                                      int32_t minimumIndex, int32_t maximumIndex, IMultidimensionalInfo* info) {
    if (!row || !variableField || !dimension || !info) return E_INVALIDARG;
    // The name of the field itself is the variable unless the row supplies one: with the field
    // "Variable" missing or null in the row, the variable is called "Variable". An empty text in
    // the row is different, and skips the row.
    String name(variableField);
    Variant value;
    if (variableIndex >= 0 && SUCCEEDED(row->get_Value(variableIndex, &value)) && !value.IsEmpty() && value.vt != VT_NULL
        && SUCCEEDED(ChangeVariantType(&value, &value, 0, VT_BSTR)))
        name = value.Text();
    if (name.IsEmpty() || !*dimension) return S_FALSE;
    const BString variable(name), dimensionName(dimension);
    ComPtr<IPropertySet> description, properties;
    // The variable has to exist before a dimension is attached to it. The dimension is looked up
    // for this variable, so the same dimension is added separately for each one.
    if (FAILED(info->GetVariableInfo(variable, &description)) || !description) RETURN_IF_FAILED(info->AddVariable(variable, nullptr));
    if (info->GetDimensionInfo(dimensionName, variable, &properties) != S_OK)
        if (const HRESULT status = addDimension(row, dimension, variable, minimumIndex, maximumIndex >= 0, info); status != S_OK)
            return status;
    double lower = 0, upper = 0;
    // A row without a value still leaves its variable and dimension registered.
    if (!numberAt(row, minimumIndex, lower)) return S_OK;
    // Set first, because numberAt may leave it unchanged: 10 with a maximum of 20 gives 10 to 20,
    // and 10 with a null maximum gives 10 to 10.
    upper = lower;
    numberAt(row, maximumIndex, upper);
    RETURN_IF_FAILED(info->AddDimensionValue(dimensionName, variable, lower, upper));
    return S_OK;
}

HRESULT AddFields(IMultidimensionalInfo* info, IFields* fields) {
    if (!info) return S_FALSE;
    const auto edit = query<IFieldsEdit>(fields);
    if (!edit) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    int32_t count = 0;
    if (FAILED(info->GetDimensionNames(L""_bstr, &names)) || !names || FAILED(names->get_Count(&count)) || count == 0) return S_FALSE;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant storedType;
        ComPtr<IPropertySet> properties;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        info->GetDimensionInfo(name, L""_bstr, &properties);
        // The name decides only as a default; a stored type that converts to an integer of 0 or
        // more replaces it.
        norvFieldType type = CompareNoCase(name, RasterDB::c_name_StdTime) == 0 ? norvFieldDate : norvFieldDouble;
        if (properties && properties->GetProperty(BString(RasterDB::c_name_MdInfo_Dimension_FieldType), &storedType) == S_OK
            && !storedType.IsEmpty() && SUCCEEDED(ChangeVariantType(&storedType, &storedType, 0, VT_I4)) && storedType.lVal >= 0)
            type = norvFieldType(storedType.lVal);
        RETURN_IF_FAILED(addField(edit.get(), name, type));
        // The upper bound gets the same type as the lower one, under the name that
        // ComputeMultidimensionalInfo looks for.
        if (bool hasRanges = false;
            GetPropertyAsBool(properties.get(), RasterDB::c_name_MdInfo_Dimension_HasRanges, &hasRanges) == S_OK && hasRanges)
            RETURN_IF_FAILED(addField(edit.get(), String(name) + L"_Max", type));
    }
    return S_OK;
}

// The query travels as a text property of the filter. S_FALSE means that there is none, and the
// output is then not written.
HRESULT CreateRasterQueryParser(IQueryFilter* filter, IRasterQueryParser** parser) {
    ComPtr<IPropertySet> properties;
    Variant text;
    const auto extras = query<IQueryFilterExtras>(filter);
    if (!extras || FAILED(extras->get_Properties(&properties)) || !properties
        || properties->GetProperty(L"_raster_query"_bstr, &text) != S_OK || text.vt != VT_BSTR)
        return S_FALSE;
    const auto result = createObject<IRasterQueryParser>(CLSID_RasterQueryParser);
    if (!result) return E_FAIL;
    result->Parse(text.bstrVal);
    return result.copyTo(parser);
}

bool IsMultidimensionalRaster(IUnknown* object) {
    VARIANT_BOOL isMultidimensional = VARIANT_FALSE;
    const auto dataset = datasetOf(object);
    return dataset && SUCCEEDED(dataset->get_IsMultidimensional(&isMultidimensional)) && isMultidimensional == VARIANT_TRUE;
}

HRESULT GetMultidimensionalInfo(IUnknown* object, IMultidimensionalInfo** info) {
    RETURN_IF_FAILED(answer(nullptr, info));
    if (!IsMultidimensionalRaster(object)) return E_INVALIDARG;
    if (const auto raster = query<IMultidimensionalRaster2>(object)) {  // limited to the raster's selection
        ComPtr<IMultidimensionalDefinition> definition;
        raster->get_MultidimensionalDefinition(&definition);
        // A raster with a definition of its own answers for itself; without one, the description
        // comes from its dataset.
        if (definition) return raster->get_MultidimensionalInfo(info);
    }
    const auto dataset = datasetOf(object);
    return dataset ? dataset->get_MultidimensionalInfo(info) : E_FAIL;
}

}

}
