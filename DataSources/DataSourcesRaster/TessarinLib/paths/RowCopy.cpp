#include "paths/RowCopy.h"
#include "frame/frame.h"
#include "objects/table/storedValues.h"
#include "util/GeometryTransforms.h"

inline namespace tessarin {

namespace {


bool isEditable(IFields* fields, int32_t index) {
    ComPtr<IField> field;
    VARIANT_BOOL editable = VARIANT_FALSE;
    return SUCCEEDED(fields->get_Field(index, &field)) && field && SUCCEEDED(field->get_Editable(&editable)) && editable;
}

// The grid of the raster to which the shapes belong; without one, an image whose origin is the centre of its first pixel.
struct PixelGrid {
    ComPtr<ISpatialReference> reference;
    double left = -0.5, top = 0.5, cellWidth = 1, cellHeight = 1;

    explicit PixelGrid(IPropertySet* options) {
        Variant value;
        if (!options || options->GetProperty(L"RasterInfo"_bstr, &value) != S_OK) return;
        const auto info = query<IRasterInfo>(value.Object());
        if (!info) return;
        ComPtr<IEnvelope> extent;
        ComPtr<IPnt> cell;
        WKSEnvelope box;
        info->get_SpatialReference(&reference);
        if (SUCCEEDED(info->get_Extent(&extent)) && extent && SUCCEEDED(extent->QueryWKSEnvelope(&box))) {
            left = box.xmin;
            top = box.ymax;
        }
        if (SUCCEEDED(info->get_CellSize(&cell)) && cell) cell->QueryCoords(&cellWidth, &cellHeight);
    }

    Variant toJsonBlob(IGeometry* shape) const {  // pixel positions as JSON, in a blob
        if (cellWidth != 0) RasterUtil::Transform(left, top, cellWidth, cellHeight, norvTransformReverse, shape);
        const auto converter = createObject<IJSONConverterGeometry>(CLSID_JSONConverterGeometry);
        const auto writer = createObject<IJSONWriter>(CLSID_JSONWriter);
        const auto blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
        ComPtr<IJSONObject> json;
        if (!converter || !writer || !blob || FAILED(converter->ToJSON(shape, &json)) || !json || FAILED(writer->put_Stream(blob.get()))
            || FAILED(json->Write(writer.get())))
            return Variant();
        return Variant(blob);
    }
};

bool lacksHeights(IField* field) {
    ComPtr<IGeometryDef> definition;
    VARIANT_BOOL hasHeights = VARIANT_TRUE;
    return field && SUCCEEDED(field->get_GeometryDef(&definition)) && definition && SUCCEEDED(definition->get_HasZ(&hasHeights))
           && !hasHeights;
}

HRESULT projectShape(IGeometry* shape, ISpatialReference* sourceReference, ISpatialReference* targetReference, IField* field) {
    RETURN_IF_FAILED(shape->putref_SpatialReference(sourceReference));
    if (targetReference) RETURN_IF_FAILED(shape->Project(targetReference));
    const auto heights = query<IZAwareGeometry>(shape);
    VARIANT_BOOL isAware = VARIANT_FALSE;
    if (heights && SUCCEEDED(heights->get_ZAware(&isAware)) && isAware && lacksHeights(field)) {
        heights->DropZs();
        heights->put_ZAware(VARIANT_FALSE);
    }
    return S_OK;
}

String textOption(IPropertySet* options, const wchar_t* name) {
    Variant value;
    return options && options->GetProperty(BString(name), &value) == S_OK && value.IsText() ? value.Text() : String();
}

struct Column {  // of the target
    ComPtr<IField> field;
    BString name;
    int32_t sourceIndex;
    bool wantsShape;  // as pixel positions
    Variant constant;
    Variant missing;  // for rows without a value: the buffer still contains that of the previous row
};

Variant missingValue(IField* field, IRowBuffer* row, int32_t index) {
    VARIANT null{};
    null.vt = VT_NULL;
    VARIANT_BOOL isNullable = VARIANT_TRUE;
    Variant defaultValue;
    if (field) field->get_IsNullable(&isNullable);
    if (!isNullable) row->get_Value(index, &defaultValue);  // a new row has the field's default
    return defaultValue.IsEmpty() ? Variant(null) : defaultValue;
}

}

HRESULT CopyRowToRecord(IRow* row, IFields* fields, IRecord* record) {
    if (!row || !fields || !record) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(fields->get_FieldCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        RETURN_IF_FAILED(row->get_Value(i, &value));
        RETURN_IF_FAILED(record->AppendValue(value));
    }
    return S_OK;
}

HRESULT CopyRecordToRowBuffer(IRecord* record, IFields* fields, IRowBuffer* row) {
    if (!record || !fields || !row) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(fields->get_FieldCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        if (!isEditable(fields, i)) continue;
        RETURN_IF_FAILED(record->get_Value(i, &value));
        RETURN_IF_FAILED(row->put_Value(i, value));
    }
    return S_OK;
}

namespace RasterUtil {

HRESULT CopyRows(ICursor* source, ITable* target) { return CopyRows(source, nullptr, target); }

HRESULT CopyRows(ICursor* source, IPropertySet* options, ITable* target) {
    if (!source || !target) return E_INVALIDARG;
    ComPtr<IFields> sourceFields, targetFields;
    int32_t count = 0;
    RETURN_IF_FAILED(source->get_Fields(&sourceFields));
    RETURN_IF_FAILED(target->get_Fields(&targetFields));
    RETURN_IF_FAILED(targetFields->get_FieldCount(&count));
    const String caption = textOption(options, L"Caption");
    BaseArray<int32_t> fieldMap;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IField> field;
        BString name;
        int32_t index = -1;
        if (SUCCEEDED(targetFields->get_Field(i, &field)) && field && SUCCEEDED(field->get_Name(&name)))
            sourceFields->FindField(!caption.IsEmpty() && caption.CompareNoCase(name) == 0 ? L"Caption"_bstr : BSTR(name), &index);
        fieldMap.Append(index >= 0 && isEditable(targetFields.get(), i) ? index : -1);
    }
    ComPtr<ISpatialReference> reference;
    ComPtr<ICursor> inserter;
    ComPtr<IRowBuffer> row;
    if (const auto geoDataset = query<IGeoDataset>(target)) geoDataset->get_SpatialReference(&reference);
    RETURN_IF_FAILED(target->Insert(VARIANT_TRUE, &inserter));
    RETURN_IF_FAILED(target->CreateRowBuffer(&row));
    return CopyRows(source, row.get(), reference.get(), options, fieldMap, inserter.get());
}

HRESULT CopyRows(ICursor* source, IRowBuffer* row, ISpatialReference* reference, IPropertySet* options, BaseArray<int32_t>& fieldMap,
                 ICursor* target) {
    if (!source || !target || !row) return E_INVALIDARG;
    RasterStatusHelper status(nullptr);
    ComPtr<IFields> fields;
    RETURN_IF_FAILED(target->get_Fields(&fields));
    const PixelGrid grid(options);
    std::vector<Column> columns;
    for (int32_t i = 0; i < fieldMap.Count(); ++i) {
        Column column{nullptr, {}, fieldMap[i], false, {}, {}};
        fields->get_Field(i, &column.field);
        if (column.field) column.field->get_Name(&column.name);
        column.missing = missingValue(column.field.get(), row, i);
        if (column.sourceIndex < 0 && options) {
            column.wantsShape = CompareNoCase(column.name, L"IShape") == 0;
            options->GetProperty(column.name, &column.constant);
        }
        columns.push_back(std::move(column));
    }

    const auto storedValues = query<IStoredValues>(row);
    for (ComPtr<IRow> from;;) {
        RETURN_IF_FAILED(source->NextRow(&from));
        if (!from) return S_OK;
        VARIANT_BOOL goOn = VARIANT_TRUE;
        status.FireContinue(&goOn);
        if (!goOn) return RASTER_E_CANCELLED;
        ComPtr<IGeometry> shape;
        for (int32_t i = 0; i < fieldMap.Count(); ++i) {
            const Column& column = columns[size_t(i)];
            if (column.sourceIndex < 0 && !options) continue;
            if (column.sourceIndex >= 0 && storedValues && storedValues->TakeValue(i, from.get(), column.sourceIndex) == S_OK) continue;
            Variant value;
            if (column.sourceIndex < 0) value = column.wantsShape && shape ? grid.toJsonBlob(shape.get()) : column.constant;
            else {
                RETURN_IF_FAILED(from->get_Value(column.sourceIndex, &value));
                if (const auto geometry = grid.reference ? query<IGeometry>(value.Object()) : nullptr) {
                    RETURN_IF_FAILED(CloneAs(geometry.get(), &shape));
                    RETURN_IF_FAILED(projectShape(geometry.get(), grid.reference.get(), reference, column.field.get()));
                }
            }
            if (value.IsEmpty() && column.sourceIndex < 0 && !column.wantsShape) continue;  // no row has a value here
            HRESULT writeStatus = row->put_Value(i, value.IsEmpty() || value.vt == VT_NULL ? column.missing : value);
            if (writeStatus == TABLE_E_VALUE_REFUSED) writeStatus = row->put_Value(i, column.missing);
            if (FAILED(writeStatus) && writeStatus != TABLE_E_VALUE_REFUSED) return writeStatus;
        }
        RETURN_IF_FAILED(target->InsertRow(row, nullptr));
    }
}

HRESULT ConstructRecordSetFromJSON(const wchar_t* text, IRecordSet** records) {
    if (!text || !records) return E_POINTER;
    if (!*text || String(text).Trim()[0] != L'{') return S_FALSE;
    const auto json = createObject<IJSONObject>(CLSID_JSONObject);
    const auto converter = createObject<IRecordSetConverter>(CLSID_RecordSetConverter);
    if (!json || !converter) return E_FAIL;
    ComPtr<IRecordSet> recordSet;
    RETURN_IF_FAILED(json->Parse(BString(text)));
    RETURN_IF_FAILED(converter->ReadRecordSet(json.get(), &recordSet));
    return recordSet ? recordSet.copyTo(records) : S_FALSE;
}

HRESULT JSONToPropertySet(IJSONObject* object, IPropertySet** properties) {
    if (!object) return E_INVALIDARG;
    if (!properties) return E_POINTER;
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    int32_t count = 0;
    if (!set) return E_FAIL;
    RETURN_IF_FAILED(object->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (SUCCEEDED(object->GetMember(i, &name, &value))) RETURN_IF_FAILED(set->SetProperty(name, value));
    }
    return set.copyTo(properties);
}

}

}
