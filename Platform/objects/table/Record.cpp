/*
 * Turns a JSON object into a record set that lives only in memory. ReadRecordSet reads the
 * "fields" array first, because readRecord then walks that finished list for each feature and adds
 * one value per field. A value's index in a record therefore equals its field's index in the set.
 * Attribute values are looked up by field name and shapes come from the feature's "geometry", with
 * fieldTypeOf, readShape and fieldValue doing the conversions. Both the records and the converter
 * are registered under their class ids.
 */
#include <vector>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/geometry/geometry.h"
#include "objects/json/converters.h"
#include "objects/json/json.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/filters.h"

inline namespace tessarin {

namespace tables {
namespace {

class Record final : public ComObject<Record, IRecord> {
public:
    std::vector<Variant> values;

    HRESULT get_Value(int32_t index, VARIANT* value) override {
        if (!value) return E_POINTER;
        // The output is emptied before the index is checked, so the caller may clear it after a
        // failure too.
        VariantInit(value);
        if (index < 0 || size_t(index) >= values.size()) return E_INVALIDARG;
        return VariantCopy(value, &values[index]);
    }
    HRESULT AppendValue(VARIANT value) override { return guarded([&] { values.emplace_back(value); return S_OK; }); }
};
const RegisterClass<Record> registerRecord{CLSID_Record, L"Record"};

class RecordSet final : public ComObject<RecordSet, IRecordSet> {
public:
    FieldInfos fields;
    std::vector<ComPtr<IRecord>> records;

    HRESULT get_Fields(IFields** list) override {
        if (!list) return E_POINTER;
        return guarded([&] { return makeFields(fields).copyTo(list); });
    }
    HRESULT get_RecordCount(int32_t* count) override { return answer(records.size(), count); }
    HRESULT get_Record(int32_t index, IRecord** record) override {
        RETURN_IF_FAILED(answer(nullptr, record));
        if (index < 0 || size_t(index) >= records.size()) return E_INVALIDARG;
        return records[index].copyTo(record);
    }
};

// "Integer", also after any prefix that ends in "FieldType"
norvFieldType fieldTypeOf(String name) {
    // The 9 is the length of "FieldType". In "xFieldTypeDouble" it is found at 1, and Mid(10)
    // leaves "Double". A name without it is compared as it is.
    if (const int32_t prefix = name.FindNoCase(L"FieldType"); prefix >= 0) name = name.Mid(prefix + 9);
    static constexpr struct { const wchar_t* name; norvFieldType type;
    } names[] = {{L"SmallInteger", norvFieldSmallInteger},
                 {L"Integer", norvFieldInteger},
                 {L"Single", norvFieldSingle},
                 {L"Double", norvFieldDouble},
                 {L"Date", norvFieldDate},
                 {L"OID", norvFieldObjectId},
                 {L"Geometry", norvFieldGeometry},
                 {L"Blob", norvFieldBlob},
                 {L"Raster", norvFieldRaster}};
    // Whole names are compared, without regard to case, so "Integer" cannot match "SmallInteger"
    // and the order of the table does not matter.
    for (const auto& entry : names)
        if (name.CompareNoCase(entry.name) == 0) return entry.type;
    // An unknown type name is no error: the field is read as text.
    return norvFieldText;
}

// The type of a shape is evident from its JSON, but the converter must be given one.
ComPtr<IGeometry> readShape(IJSONObject* json) {
    ComPtr<IJSONConverterGeometry> converter;
    ComPtr<IGeometry> shape;
    if (FAILED(HxCreateInstance(CLSID_JSONConverterGeometry, converter))) return {};
    // The types are tried in this order and the first that yields a shape wins. A refused type
    // only leads to the next one, and null is returned after the last.
    for (const auto type : {norvGeometryPolygon, norvGeometryPoint, norvGeometryPolyline, norvGeometryMultipoint, norvGeometryEnvelope})
        if (converter->ToGeometry(json, type, 0, 0, &shape) == S_OK && shape) return shape;
    return {};
}

// Timestamps in JSON are milliseconds since 1970.
Variant fieldValue(const Variant& value, norvFieldType type) {
    // A date that is not a number, such as a string or null, passes through unchanged.
    if (type != norvFieldDate || !value.IsNumeric()) return value;
    Variant date;
    date.vt = VT_DATE;
    // A VT_DATE counts days from 30 December 1899, on which scale 1 January 1970 is day 25569; a
    // day has 86400000 milliseconds. So 43200000 becomes 0.5 + 25569 = 25569.5, noon on that first
    // day.
    date.date = double(value) / 86400000.0 + 25569.0;
    return date;
}

class RecordSetConverter final : public ComObject<RecordSetConverter, IRecordSetConverter> {
public:
    HRESULT ReadRecordSet(IJSONObject* json, IRecordSet** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        if (!json) return E_INVALIDARG;
        ComPtr<IJSONArray> fields, features;
        // Both arrays are required. Without either, the caller gets S_FALSE and a null result
        // rather than an error.
        if (json->GetArray(L"fields"_bstr, &fields, nullptr) != S_OK || json->GetArray(L"features"_bstr, &features, nullptr) != S_OK)
            return S_FALSE;
        return guarded([&] {
            auto set = makeObject<RecordSet>();
            // This must come before the features are read, since the field list decides how many
            // values a record gets and in which order.
            readFields(fields.get(), set->fields);
            int32_t count = 0;
            features->get_Count(&count);
            for (int32_t i = 0; i < count; ++i) {
                ComPtr<IJSONObject> feature;
                // An entry that is not an object is skipped, so a record's index can be lower than
                // the index of its feature.
                if (features->GetObject(i, &feature, nullptr) == S_OK) set->records.push_back(readRecord(feature.get(), set->fields));
            }
            *result = set.detach();
            return S_OK;
        });
    }

private:
    static void readFields(IJSONArray* json, FieldInfos& fields) {
        int32_t count = 0;
        json->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IJSONObject> jsonField;
            BString name, type, alias;
            // A field without a name is dropped, because its values could not be looked up. Type
            // and alias are optional.
            if (json->GetObject(i, &jsonField, nullptr) != S_OK || jsonField->GetString(L"name"_bstr, &name, nullptr) != S_OK) continue;
            jsonField->GetString(L"type"_bstr, &type, nullptr);
            jsonField->GetString(L"alias"_bstr, &alias, nullptr);
            FieldInfo field;
            field.name = name;
            field.alias = alias;
            field.type = fieldTypeOf(String(type));
            jsonField->GetLong(L"length"_bstr, &field.length, nullptr);
            fields.push_back(field);
        }
    }
    static ComPtr<IRecord> readRecord(IJSONObject* feature, const FieldInfos& fields) {
        auto record = makeObject<Record>();
        ComPtr<IJSONObject> attributes, shape;
        feature->GetObject(L"attributes"_bstr, &attributes, nullptr);
        feature->GetObject(L"geometry"_bstr, &shape, nullptr);
        // A value is added for each field even when nothing was found for it. Leaving one out
        // would shift the later values to the wrong fields.
        for (const FieldInfo& field : fields) {
            Variant value;
            if (field.type == norvFieldGeometry) {
                // The field's name plays no part here: a geometry field takes the feature's shape.
                // A missing or unreadable shape leaves the value empty.
                if (shape) if (auto geometry = readShape(shape.get())) value = Variant(geometry);
            } else if (attributes) {
                Variant attribute;
                if (attributes->GetValue(BString(field.name), attribute.Out(), nullptr) == S_OK) value = fieldValue(attribute, field.type);
            }
            record->values.push_back(std::move(value));
        }
        return record;
    }
};
const RegisterClass<RecordSetConverter> registerConverter{CLSID_RecordSetConverter, L"RecordSetConverter"};

}
}

}
