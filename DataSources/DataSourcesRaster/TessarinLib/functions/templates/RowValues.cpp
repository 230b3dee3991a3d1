#include "functions/templates/RowValues.h"
#include "functions/templates/FieldExpressions.h"
#include "functions/templates/RasterValues.h"
#include "util/DatasetNames.h"

inline namespace tessarin {

namespace {

constexpr int32_t deepestField = 32;  // fields may refer to other fields, and even to themselves
constexpr int32_t maxItems = 100000;  // each may name several others

// The string in the field, or the reference itself if it is an expression.
HRESULT readText(IRow* row, const wchar_t* reference, int32_t arithmetic, String& text) {
    const HRESULT result = GetFieldText(row, reference, text);
    if (SUCCEEDED(result) || !IsValueExpression(reference, arithmetic)) return result;
    text = reference;
    return S_OK;
}

HRESULT readNumbers(IRow* row, const wchar_t* reference, const wchar_t* delimiters, std::vector<double>& numbers) {
    Variant value;
    double number = 0;
    const HRESULT result = ReadReferencedField(row, reference, value);
    if (SUCCEEDED(result) && TryGetNumber(value, number)) { numbers = {number}; return S_OK; }
    if (FAILED(result) && !IsValueExpression(reference, 1)) return result;
    const String text = SUCCEEDED(result) ? VariantToFieldText(value) : String(reference);
    if (!delimiters) { numbers = {EvaluateFieldExpression(row, text)}; return S_OK; }
    for (const String& item : DelimitedList(text, delimiters)) numbers.push_back(EvaluateFieldExpression(row, item));
    return S_OK;
}

HRESULT addTexts(IRow* row, const wchar_t* reference, int32_t depth, int32_t& itemsRead, IStringArray* texts) {
    String text;
    RETURN_IF_FAILED(readText(row, reference, 0, text));
    for (const String& item : DelimitedList(text, L';')) {
        if (depth == deepestField || ++itemsRead > maxItems) return E_INVALIDARG;
        RETURN_IF_FAILED(IsFieldReferenceInRow(row, item) ? addTexts(row, item, depth + 1, itemsRead, texts) : texts->Add(BString(item)));
    }
    return S_OK;
}

// Opens an item of a list of datasets, and its band if it specifies one. `location` is set even if that fails.
HRESULT openItem(IRow* row, const wchar_t* item, int32_t depth, String& location, ComPtr<IUnknown>& object) {
    const DelimitedList parts(item, L'|');
    location = parts.Count() > 0 ? parts.Item(0) : String(L"");
    if (IsFieldReferenceInRow(row, location)) {
        String text;
        if (depth == deepestField) return E_INVALIDARG;
        RETURN_IF_FAILED(GetFieldText(row, location, text));
        RETURN_IF_FAILED(openItem(row, text, depth + 1, location, object));
        object = query<IUnknown>(query<IDataset>(object));
    }
    else {
        ComPtr<IDataset> dataset;
        RETURN_IF_FAILED(OpenDatasetFromLocation(location, &dataset));
        object = query<IUnknown>(dataset);
    }
    if (!object) return E_FAIL;
    const int32_t band = parts.Count() > 1 ? parts.Item(1).AsLong() : -1;
    if (band < 1) return S_OK;

    ComPtr<IRasterInfo> info;
    ComPtr<IRasterBand> found;
    int32_t count = 0;
    const auto bands = query<IRasterBandCollection>(object);
    if (GetDatasetRasterInfo(object.get(), &info) == S_OK && info) info->get_BandCount(&count);
    if (count < 1 || !bands) return E_INVALIDARG;
    RETURN_IF_FAILED(bands->Item(std::min(band, count) - 1, &found));
    object = query<IUnknown>(found);
    return S_OK;
}

HRESULT nameOf(const String& location, ComPtr<IUnknown>& name) {
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    if (!opener) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(opener->CreateName(BString(location), &name));
    return name ? S_OK : E_FAIL;
}

HRESULT readDataset(IRow* row, const wchar_t* reference, ComPtr<IUnknown>& dataset) {
    Variant value;
    String location, text;
    const HRESULT result = ReadReferencedField(row, reference, value);
    if (FAILED(result) && !IsValueExpression(reference, 0)) return result;
    if (SUCCEEDED(result) && value.vt == VT_UNKNOWN) {
        dataset = value.Object();
        const auto field = query<IRasterFieldValue>(dataset);
        ComPtr<IRasterDataset> rasterDataset;
        if (field) field->get_RasterDataset(&rasterDataset);
        if (field) dataset = query<IUnknown>(rasterDataset);
        return S_OK;
    }
    return openItem(row, SUCCEEDED(result) ? VariantToFieldText(value) : String(reference), 0, location, dataset);
}

// "location|id", where the location may be a field that contains such a string. The outermost id applies.
HRESULT findShape(IRow* row, const wchar_t* reference, String& location, int32_t& id) {
    RETURN_IF_FAILED(readText(row, reference, 0, location));
    for (int32_t depth = 0; depth < deepestField; ++depth) {
        const DelimitedList parts(location, L'|');
        if (parts.Count() > 1 && id < 0) id = parts.Item(1).AsLong();
        location = parts.Count() > 0 ? parts.Item(0) : String(L"");
        if (!IsFieldReferenceInRow(row, location)) return S_OK;
        RETURN_IF_FAILED(GetFieldText(row, String(location), location));
    }
    return E_INVALIDARG;
}

HRESULT shapeOf(IFeatureClass* features, int32_t id, bool envelopeOnly, IGeometry** geometry) {
    ComPtr<IFeature> feature;
    ComPtr<IGeometry> shape;
    ComPtr<IEnvelope> box;
    if (!features) return E_INVALIDARG;
    RETURN_IF_FAILED(features->GetFeature(id, &feature));
    RETURN_IF_FAILED(feature->get_Shape(&shape));
    if (!envelopeOnly || !shape) return shape.copyTo(geometry);
    RETURN_IF_FAILED(shape->get_Envelope(&box));
    return queryTo(box, geometry);
}

// Returns an object, or null if reading it fails.
template <class T, class Read> HRESULT returnObject(T** out, Read&& read) {
    RETURN_IF_FAILED(answer(nullptr, out));
    return guarded([&]() -> HRESULT {
        ComPtr<T> result;
        const HRESULT status = read(result);
        return FAILED(status) ? status : (result.copyTo(out), status);
    });
}

template <class T> HRESULT create(const GUID& clsid, ComPtr<T>& object) { return SUCCEEDED(HxCreateInstance(clsid, object)) ? S_OK
                                                                         : E_OUTOFMEMORY; }

}

HRESULT GetBoolean(IRow* row, const wchar_t* reference, VARIANT_BOOL* value) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, value));
    return guarded([&]() -> HRESULT {
        String text;
        RETURN_IF_FAILED(GetFieldText(row, reference, text));
        for (const wchar_t* yes : {L"y", L"t", L"1", L"true"})
            if (text.CompareNoCase(yes) == 0) *value = VARIANT_TRUE;
        return S_OK;
    });
}

HRESULT GetLong(IRow* row, const wchar_t* reference, int32_t* value) {
    double number = 0;
    if (!value) return E_POINTER;
    RETURN_IF_FAILED(GetDouble(row, reference, &number));
    return answer(saturated<int32_t>(number), value);
}

HRESULT GetDouble(IRow* row, const wchar_t* reference, double* value) {
    if (!value) return E_POINTER;
    return guarded([&]() -> HRESULT {
        std::vector<double> numbers;
        RETURN_IF_FAILED(readNumbers(row, reference, nullptr, numbers));
        return answer(numbers[0], value);
    });
}

HRESULT GetString(IRow* row, const wchar_t* reference, BSTR* text) {
    if (!text) return E_POINTER;
    *text = nullptr;
    return guarded([&]() -> HRESULT {
        String fieldText;
        RETURN_IF_FAILED(GetFieldText(row, reference, fieldText));
        return answer(fieldText, text);
    });
}

HRESULT GetLongArray(IRow* row, const wchar_t* reference, int32_t offset, ILongArray** values) {
    return returnObject(values, [&](ComPtr<ILongArray>& array) -> HRESULT {
        std::vector<double> numbers;
        RETURN_IF_FAILED(readNumbers(row, reference, L";|", numbers));
        RETURN_IF_FAILED(create(CLSID_LongArray, array));
        for (const double number : numbers) RETURN_IF_FAILED(array->Add(saturated<int32_t>(std::trunc(number) + offset)));
        return S_OK;
    });
}

HRESULT GetDoubleArray(IRow* row, const wchar_t* reference, IDoubleArray** values) {
    return returnObject(values, [&](ComPtr<IDoubleArray>& array) -> HRESULT {
        std::vector<double> numbers;
        RETURN_IF_FAILED(readNumbers(row, reference, L";|", numbers));
        RETURN_IF_FAILED(create(CLSID_DoubleArray, array));
        for (const double number : numbers) RETURN_IF_FAILED(array->Add(number));
        return S_OK;
    });
}

HRESULT GetStringArray(IRow* row, const wchar_t* reference, IStringArray** texts) {
    return returnObject(texts, [&](ComPtr<IStringArray>& array) -> HRESULT {
        int32_t itemsRead = 0;
        RETURN_IF_FAILED(create(CLSID_StringArray, array));
        return addTexts(row, reference, 0, itemsRead, array.get());
    });
}

HRESULT GetDataset(IRow* row, const wchar_t* reference, IUnknown** datasetOrBand) {
    return returnObject(datasetOrBand, [&](ComPtr<IUnknown>& dataset) { return readDataset(row, reference, dataset); });
}

HRESULT GetDatasets(IRow* row, const wchar_t* reference, IArray** datasets) {
    return returnObject(datasets, [&](ComPtr<IArray>& array) -> HRESULT {
        String text, location;
        RETURN_IF_FAILED(readText(row, reference, 0, text));
        RETURN_IF_FAILED(create(CLSID_ObjectArray, array));
        for (const String& item : DelimitedList(text, L';')) {
            ComPtr<IUnknown> dataset;
            if (FAILED(openItem(row, item, 0, location, dataset))) RETURN_IF_FAILED(nameOf(location, dataset));
            RETURN_IF_FAILED(array->Add(dataset.get()));
        }
        return S_OK;
    });
}

HRESULT GetRasterInfo(IRow* row, const wchar_t* reference, IRasterInfo** info) {
    return returnObject(info, [&](ComPtr<IRasterInfo>& found) -> HRESULT {
        ComPtr<IUnknown> dataset;
        RETURN_IF_FAILED(readDataset(row, reference, dataset));
        return GetDatasetRasterInfo(dataset.get(), &found);
    });
}

HRESULT GetGeodataTransform(IRow* row, const wchar_t* reference, IGeodataXform** xform) {
    return returnObject(xform, [&](ComPtr<IGeodataXform>& found) -> HRESULT {
        ComPtr<IRasterInfo> info;
        RETURN_IF_FAILED(GetRasterInfo(row, reference, &info));
        return info ? info->get_GeodataXform(&found) : E_FAIL;
    });
}

HRESULT GetDatasetRasterInfo(IUnknown* dataset, IRasterInfo** info) {
    return returnObject(info, [&](ComPtr<IRasterInfo>& found) -> HRESULT {
        const auto builder = query<IRasterInfoBuilder>(createObject<IUnknown>(CLSID_RasterFunctionHelper));
        if (!builder) return E_OUTOFMEMORY;
        const HRESULT status = builder->Describe(dataset);
        return status == S_OK ? builder->get_RasterInfo(&found) : status;
    });
}

HRESULT GetGeometry(IRow* row, const wchar_t* reference, int32_t envelopeOnly, IGeometry** geometry) {
    return returnObject(geometry, [&](ComPtr<IGeometry>& found) -> HRESULT {
        String location;
        int32_t id = -1;
        ComPtr<IDataset> dataset;
        ComPtr<IEnvelope> extent;
        RETURN_IF_FAILED(findShape(row, reference, location, id));
        RETURN_IF_FAILED(OpenDatasetFromLocation(location, &dataset));
        if (id >= 0) return shapeOf(query<IFeatureClass>(dataset).get(), id, envelopeOnly != 0, &found);
        const auto geoDataset = query<IGeoDataset>(dataset);
        if (!geoDataset) return E_INVALIDARG;
        RETURN_IF_FAILED(geoDataset->get_Extent(&extent));
        found = query<IGeometry>(extent);
        return S_OK;
    });
}

HRESULT GetStatistics(IRow* row, const wchar_t* reference, IArray** statistics) {
    if (!statistics) return E_POINTER;
    return guarded([&]() -> HRESULT {
        std::vector<double> numbers;
        ComPtr<IArray> array;
        RETURN_IF_FAILED(readNumbers(row, reference, L";|", numbers));
        if (numbers.size() < 4) return S_FALSE;
        RETURN_IF_FAILED(create(CLSID_ObjectArray, array));
        for (size_t i = 0; i + 4 <= numbers.size(); i += 4) {
            ComPtr<IRasterStatistics> band;
            RETURN_IF_FAILED(create(CLSID_RasterStatistics, band));
            RETURN_IF_FAILED(band->put_Minimum(numbers[i]));
            RETURN_IF_FAILED(band->put_Maximum(numbers[i + 1]));
            RETURN_IF_FAILED(band->put_Mean(numbers[i + 2]));
            RETURN_IF_FAILED(band->put_StandardDeviation(numbers[i + 3]));
            RETURN_IF_FAILED(array->Add(band.get()));
        }
        return array.copyTo(statistics);
    });
}

HRESULT GetCacheWorkspaceName(IRow* row, const wchar_t* reference, IUnknown** name) {
    return returnObject(name, [&](ComPtr<IUnknown>& found) -> HRESULT {
        String text;
        ComPtr<IName> location;
        RETURN_IF_FAILED(GetFieldText(row, reference, text));
        const HRESULT result = ConvertCachePathToLocation(text, &location);
        found = query<IUnknown>(location);
        return result;
    });
}

}
