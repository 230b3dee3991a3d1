/*
 * Reads an operation's arguments from a property set and turns them into typed values, tables,
 * rasters and lookup tables. The overloads that take a property set only fetch and convert, and
 * mostly answer S_FALSE for a missing value. Those that take just a name work on m_arguments and
 * may open datasets from objects, names, packed values or locations. Rasters made from tables are
 * kept in shapes, and opened names are shared through Get and Add, so repeated reads can reuse
 * them. LoadLUT builds on the table and raster readers to map pixel values to another field.
 */
#include "functions/operations/BasicOperation.h"
#include "functions/Values.h"
#include "functions/templates/RasterValues.h"
#include "objects/property/fields.h"
#include "paths/Opening.h"
#include "paths/SmallUtilities.h"
#include "pixelops/pixelTypes.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

namespace {

constexpr HRESULT TABLE_E_OBJECT_ID = HRESULT(0x80040959);  // an id has more than 32 bits

// Only S_OK counts as found, so other success codes are treated as missing. A null property set is
// allowed and holds nothing.
bool findValue(IPropertySet* properties, const wchar_t* name, Variant& value) {
    return properties && properties->GetProperty(BString(name), value.Out()) == S_OK;
}

// On S_FALSE the output is left untouched, so the caller must start with a null pointer and test
// that pointer afterwards.
template <class T> HRESULT objectValue(IPropertySet* properties, const wchar_t* name, T** value) {
    Variant found;
    if (!value) return E_POINTER;
    if (!findValue(properties, name, found) || found.vt != VT_UNKNOWN) return S_FALSE;
    return answer(query<T>(found.Object()), value);
}

// An object is taken as it is, text is opened as a dataset location, and other types are unpacked.
// An empty value or empty text yields S_OK without a dataset, so success alone does not mean that
// there is an object.
HRESULT openObject(const Variant& value, ComPtr<IUnknown>& object) {
    object = value.Object();
    if (value.vt == VT_UNKNOWN || value.IsEmpty()) return S_OK;
    if (!value.IsText()) return UnpackObject(value, &object);
    if (value.Text().IsEmpty()) return S_OK;
    ComPtr<IDataset> dataset;
    RETURN_IF_FAILED(OpenDatasetFromLocation(value.Text(), &dataset));
    object = query<IUnknown>(dataset);
    return S_OK;
}

// A missing property, one that is not text and an empty text all give the same empty string.
String textOf(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    return findValue(properties, name, value) && value.IsText() ? value.Text() : String();
}

}

HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, IEnvelope** value) {
    return objectValue(properties, name, value);
}
HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, ISpatialReference** value) {
    return objectValue(properties, name, value);
}
HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, IBellmanBlock** value) {
    return objectValue(properties, name, value);
}

// Takes the list either as an object or in packed form. A packed value that cannot be unpacked, or
// that is no array, counts as missing and not as an error.
HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, IArray** value) {
    Variant found;
    ComPtr<IUnknown> object;
    if (!value) return E_POINTER;
    if (!findValue(properties, name, found) || found.IsEmpty()) return S_FALSE;
    if (found.vt == VT_UNKNOWN) return answer(query<IArray>(found.Object()), value);
    if (FAILED(UnpackObject(found, &object))) return S_FALSE;
    const auto list = query<IArray>(object);
    return list ? answer(list, value) : S_FALSE;
}

// If the property is missing or not text, the value keeps what the caller put there, so a default
// can be set beforehand. The number overloads below work the same way.
HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, BString& value) {
    Variant found;
    if (!findValue(properties, name, found) || !found.IsText()) return S_FALSE;
    value = BString(found.bstrVal);
    return S_OK;
}

HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, double& value) {
    Variant found;
    if (!findValue(properties, name, found) || !found.IsNumeric()) return S_FALSE;
    value = double(found);
    return S_OK;
}

HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, int32_t& value) {
    Variant found;
    if (!findValue(properties, name, found) || !found.IsInteger()) return S_FALSE;
    // The conversion fails for a number outside the 32-bit range, so an overflow is reported and
    // not cut off.
    RETURN_IF_FAILED(VariantChangeTypeEx(&found, &found, 0, 0, VT_I4));
    value = found.lVal;
    return S_OK;
}

// S_OK says only that the property exists: a value that is neither integer nor boolean leaves the
// output unchanged. True is the variant with an explicit fallback for that case.
HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, bool& value) {
    Variant found;
    if (!findValue(properties, name, found)) return S_FALSE;
    if (found.IsInteger() || found.vt == VT_BOOL) value = double(found) != 0;
    return S_OK;
}

HRESULT BasicOperation::GetValue(IPropertySet* properties, const wchar_t* name, ILongArray** value) {
    Variant found;
    std::vector<int32_t> numbers;
    ComPtr<ILongArray> list;
    if (!value) return E_POINTER;
    if (!findValue(properties, name, found)) return S_FALSE;
    // Stricter than the other overloads: a property that exists but is not an array of 32-bit
    // integers is an error, not S_FALSE.
    if (found.vt != (VT_ARRAY | VT_I4)) return E_INVALIDARG;
    if (!found.parray) return E_POINTER;
    RETURN_IF_FAILED(takeArray(found, numbers));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_LongArray, list));
    for (const int32_t number : numbers) RETURN_IF_FAILED(list->Add(number));
    // The list is handed out only when complete, so a failed Add leaves the caller's pointer
    // alone.
    return answer(list, value);
}

// The fallback applies both to a missing property and to one of another type, such as text.
bool BasicOperation::True(IPropertySet* properties, const wchar_t* name, bool fallback) {
    Variant found;
    return findValue(properties, name, found) && (found.IsInteger() || found.vt == VT_BOOL) ? double(found) != 0 : fallback;
}

// A null string or null object counts as absent, but a stored 0 or false counts as present,
// because the test is about the value being there and not about what it says.
bool BasicOperation::Exist(IPropertySet* properties, const wchar_t* name) {
    Variant found;
    if (!findValue(properties, name, found) || found.IsEmpty()) return false;
    return found.vt == VT_BSTR ? found.bstrVal != nullptr : found.vt != VT_UNKNOWN || found.punkVal;
}

// A missing argument leaves the variant empty, which openObject turns into S_OK and a null object.
// Each caller decides whether that is an error.
HRESULT BasicOperation::objectOf(const wchar_t* name, ComPtr<IUnknown>& object) {
    Variant value;
    findValue(m_arguments.get(), name, value);
    return openObject(value, object);
}

// Unlike the property set overloads, this one treats a missing argument as an error. An object
// that is a name is replaced by what it opens, looked up first under its complete name.
HRESULT BasicOperation::GetValue(const wchar_t* name, IUnknown** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(objectOf(name, object));
    if (const auto source = query<IName>(object)) {
        BString address;
        RasterUtil::GetCompleteName(source.get(), &address);
        const bool isShared = !address.IsEmpty();  // empty names do not identify a dataset
        // The name object stays alive through source while object is overwritten with the dataset.
        if (!isShared || Get(Variant(address), &object) != S_OK || !object) {
            if (const HRESULT status = source->Open(&object); FAILED(status)) return chain(status, L"Cannot open geodataset: ", address);
            // Stored so that the next read of the same name finds the open dataset and need not
            // open it again.
            if (isShared && object) Add(Variant(address), object.get());
        }
    }
    return object ? answer(object, value) : E_INVALIDARG;
}

HRESULT BasicOperation::GetValue(const wchar_t* name, ITable** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(GetValue(name, &object));
    return queryTo(object, value);
}

// The empty filter lets the overload below look for one in the arguments.
HRESULT BasicOperation::GetValue(const wchar_t* name, IRaster** value) {
    Variant queryFilter;
    return GetValue(name, queryFilter, value);
}

// Tries the object as a raster, then as a raster dataset, then as a table to be converted. An
// empty queryFilter is filled from the property named after the argument plus ".QueryFilter", and
// the caller sees that value too.
HRESULT BasicOperation::GetValue(const wchar_t* name, Variant& queryFilter, IRaster** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(GetValue(name, &object));
    // A ready raster is returned before the filter is looked at, so a filter has no effect on it.
    if (const auto raster = query<IRaster>(object)) return answer(raster, value);
    if (queryFilter.IsEmpty()) findValue(m_arguments.get(), String(name) + L".QueryFilter", queryFilter);

    auto dataset = query<IRasterDataset>(object);
    if (dataset && queryFilter.Object()) {
        ComPtr<IQueryFilterFunctionArguments> arguments;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_QueryFilterFunctionArguments, arguments));
        RETURN_IF_FAILED(arguments->put_RasterDataset(dataset.get()));
        RETURN_IF_FAILED(arguments->put_QueryFilter(query<IQueryFilter>(queryFilter.Object()).get()));
        // The dataset is both input and output: the arguments already hold the original, and the
        // variable then receives the filtered one.
        RETURN_IF_FAILED(computeDataset(CLSID_QueryFilterFunction, query<IUnknown>(arguments).get(), dataset));
    } else if (const auto table = dataset ? nullptr : query<ITable>(object))
        RETURN_IF_FAILED(tableDataset(name, table.get(), queryFilter, dataset));
    if (!dataset) return E_INVALIDARG;
    // CreateFullRaster is preferred; datasets without the newer interface fall back to their
    // default raster.
    const auto dataset2 = query<IRasterDataset2>(dataset);
    return dataset2 ? dataset2->CreateFullRaster(value) : dataset->CreateDefaultRaster(value);
}

HRESULT BasicOperation::computeDataset(const GUID& function, IUnknown* arguments, ComPtr<IRasterDataset>& dataset) {
    ComPtr<IFunctionRasterDataset> functionDataset;
    RETURN_IF_FAILED(CreateFunctionDataset(function, arguments, nullptr, &functionDataset));
    return queryTo(functionDataset, &dataset);
}

// Converts the table on the grid of m_rasterInfo, so it fails if that is not set. The result is
// cached per argument name and reused while the source value and the settings stay the same.
HRESULT BasicOperation::tableDataset(const wchar_t* name, ITable* table, Variant& queryFilter, ComPtr<IRasterDataset>& dataset) {
    ComPtr<IRasterInfo> info;
    ComPtr<ITableToRasterFunctionArguments> arguments;
    if (FAILED(CloneAs(m_rasterInfo.get(), &info)) || !info) return E_INVALIDARG;
    // NoData and pixel type of the operation's description do not apply to the table's values.
    // They are cleared on the clone, which leaves m_rasterInfo unchanged.
    RETURN_IF_FAILED(info->put_NoData(Variant()));
    RETURN_IF_FAILED(info->put_PixelType(rstPixelUnknown));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_TableToRasterFunctionArguments, arguments));
    RETURN_IF_FAILED(arguments->put_RasterInfo(info.get()));

    const BString fieldName(textOf(m_arguments.get(), L"ValueField"));
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    int32_t index = -1;
    VARTYPE type = VT_EMPTY;
    // The field name is passed on only if the table has the field and its type maps to a pixel
    // type. Otherwise it stays unset and no error is raised.
    if (!fieldName.IsEmpty()) table->FindField(fieldName, &index);
    if (index >= 0 && SUCCEEDED(table->get_Fields(&fields)) && SUCCEEDED(fields->get_Field(index, &field))
        && SUCCEEDED(field->get_VarType(&type)) && VTToPixelType(type) != rstPixelUnknown)
        RETURN_IF_FAILED(arguments->put_FieldName(fieldName));
    if (!queryFilter.IsEmpty()) RETURN_IF_FAILED(query<IRasterFunctionArguments>(arguments)->PutValue(L"QueryFilter"_bstr, queryFilter));

    ShapesAsPixels& entry = shapes[name];
    Variant source;
    findValue(m_arguments.get(), name, source);
    // The comparison must come before put_Table, because the stored settings were cloned without a
    // table.
    const bool isSame = entry.dataset && entry.source == source
                        && RasterUtil::CompareObject(entry.settings.get(), query<IUnknown>(arguments).get()) == S_OK;
    if (!isSame) {
        // Clears the old dataset and settings first. If a step below fails, the entry has no
        // dataset and the next call builds it again.
        entry = {source};
        CloneObject(query<IUnknown>(arguments).get(), &entry.settings);
        RETURN_IF_FAILED(arguments->put_Table(table));
        RETURN_IF_FAILED(computeDataset(CLSID_TableToRasterFunction, query<IUnknown>(arguments).get(), entry.dataset));
    }
    dataset = entry.dataset;
    return S_OK;
}

// Uses objectOf and not the IUnknown overload, so a missing argument gives S_FALSE and a null
// result, which describe and snap rely on. The description may belong to an open dataset, so a
// caller must clone it before changing it.
HRESULT BasicOperation::GetValue(const wchar_t* name, IRasterInfo** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(objectOf(name, object));
    if (const auto source = query<IName>(object)) RETURN_IF_FAILED(source->Open(&object));
    if (const auto blocks = query<IRawBlocks>(object)) return blocks->get_RasterInfo(value);
    const auto info = query<IRasterInfo>(object);
    return info ? answer(info, value) : S_FALSE;
}

// Statistics come from the first band only. An object without bands gives S_FALSE, but a missing
// argument is an error.
HRESULT BasicOperation::GetValue(const wchar_t* name, IRasterStatistics** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    ComPtr<IUnknown> object;
    ComPtr<IRasterBand> band;
    RETURN_IF_FAILED(GetValue(name, &object));
    const auto bands = query<IRasterBandCollection>(object);
    return bands && SUCCEEDED(bands->Item(0, &band)) && band ? band->get_Statistics(value) : S_FALSE;
}

// Looks for a field called "Value" and then for a two-part name ending in it, in any case:
// "roads:VALUE" matches, "a:b:Value" has three parts and does not. On S_FALSE the name is still
// "Value", so the result must be checked or the field looked up again.
HRESULT BasicOperation::FindValueFieldName(ITable* table, BString& name) {
    if (!table) return E_INVALIDARG;
    name = BString(L"Value");
    int32_t index = -1, count = 0;
    if (SUCCEEDED(table->FindField(name, &index)) && index >= 0) return S_OK;
    ComPtr<IFields> fields;
    RETURN_IF_FAILED(table->get_Fields(&fields));
    RETURN_IF_FAILED(fields->get_FieldCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IField> field;
        BString fieldName;
        if (FAILED(fields->get_Field(i, &field)) || FAILED(field->get_Name(&fieldName))) continue;
        const DelimitedList parts(fieldName, L':');
        if (parts.Count() != 2 || parts.Item(1).CompareNoCase(L"Value") != 0) continue;
        name = fieldName;
        return S_OK;
    }
    return S_FALSE;
}

// Reads the field named by ValueField, collecting its range and, if lut is given, a map from pixel
// value to field value. S_FALSE means there is nothing to map, as when the field is "Value" itself
// and the pixels already hold it.
HRESULT BasicOperation::LoadLUT(const wchar_t* name, std::map<int32_t, int32_t>** lut, double* minimum, double* maximum) {
    const BString fieldName(textOf(m_arguments.get(), L"ValueField"));
    if (fieldName.IsEmpty() || CompareNoCase(fieldName, L"Value") == 0) return S_FALSE;
    ComPtr<ITable> table;
    BString keyName;
    // Only a raster's attribute table gets a key field. A table passed directly has none, so it
    // can supply the minimum and maximum but no map.
    if (GetValue(name, &table) != S_OK) {
        ComPtr<IRaster> raster;
        GetValue(name, &raster);
        if (const auto owner = query<IRaster2>(raster)) owner->get_AttributeTable(&table);
        if (table) FindValueFieldName(table.get(), keyName);
    }
    int32_t valueIndex = -1, keyIndex = -1;
    if (!table || FAILED(table->FindField(fieldName, &valueIndex)) || valueIndex < 0) return S_FALSE;
    if (!keyName.IsEmpty()) table->FindField(keyName, &keyIndex);
    if (lut && keyIndex < 0) return S_FALSE;

    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<ICursor> rows;
    norvFieldType type{};
    RETURN_IF_FAILED(table->get_Fields(&fields));
    RETURN_IF_FAILED(fields->get_Field(valueIndex, &field));
    RETURN_IF_FAILED(field->get_Type(&type));
    RETURN_IF_FAILED(table->Search(nullptr, VARIANT_TRUE, &rows));
    // The caller owns this map. It is already set when the rows are read, so it has to be deleted
    // even if a later row fails or there are no rows.
    if (lut) *lut = new std::map<int32_t, int32_t>;
    // The bounds start reversed so that the first row replaces them. With no rows they are handed
    // out reversed, and S_FALSE marks that case.
    int32_t smallest = INT32_MAX, largest = -INT32_MAX;
    const auto toLong = [](Variant& value) { return VariantChangeTypeEx(&value, &value, 0, 0, VT_I4); };
    HRESULT result = S_FALSE;
    // The result turns to S_OK only after a row has been fully handled, so an empty table keeps
    // S_FALSE.
    for (ComPtr<IRow> row;; result = S_OK) {
        RETURN_IF_FAILED(rows->NextRow(&row));
        if (!row) break;
        // Key 0 stands in when there is no key column. A key read from the table that is not an
        // integer, such as null, adds no map entry, though its row still counts for the range.
        Variant key(int32_t(0)), value;
        if (keyIndex >= 0) RETURN_IF_FAILED(row->get_Value(keyIndex, key.Out()));
        RETURN_IF_FAILED(row->get_Value(valueIndex, value.Out()));
        const bool hasKey = key.IsInteger();
        if (hasKey) RETURN_IF_FAILED(toLong(key));
        // The key is the default for a value that is neither an integer nor in a text field. With
        // key 7, a value of 42 gives 7 to 42, while a null in a numeric field gives 7 to 7.
        int32_t number = hasKey ? key.lVal : 0;
        if (value.IsInteger()) {
            RETURN_IF_FAILED(toLong(value));
            number = value.lVal;
        }
        else if (type == norvFieldText) {
            // Text cannot be stored in a pixel, so the row's object id stands for it: key 7 in row
            // 12 gives 7 to 12.
            int64_t id = 0;
            RETURN_IF_FAILED(row->get_OID(&id));
            // The round trip through 32 bits detects ids that do not fit: 5000000000 would come
            // back as 705032704, so the load stops instead of mapping to a wrong row.
            if (id != int32_t(id)) { LogOIDConversionError(id); return TABLE_E_OBJECT_ID; }
            number = int32_t(id);
        }
        smallest = std::min(smallest, number);
        largest = std::max(largest, number);
        // If a key occurs in several rows, the last one read wins, while the range covers them
        // all.
        if (lut && hasKey) (**lut)[key.lVal] = number;
    }
    if (minimum) *minimum = smallest;
    if (maximum) *maximum = largest;
    return result;
}

}
