#include "objects/raster/RasterInfoObject.h"
#include <cmath>

inline namespace tessarin {

static const RegisterClass<RasterInfo> registration{CLSID_RasterInfo, L"RasterInfo"};

auto RasterInfo::state() {
    return std::tie(extent, nativeExtent, reference, nativeReference, cellSize, xform, bandCount, pixelType, noData, blockWidth,
                    blockHeight, firstPyramidLevel, maximumPyramidLevel, packetSize, pyramidLevels, statistics, histograms, colormap,
                    multidimensionalInfo, format, resamplesItself, columns.value, columns.length, columns.cell, rows.value, rows.length,
                    rows.cell);
}

RasterInfo::RasterInfo(const RasterInfo& other) {
    state() = const_cast<RasterInfo&>(other).state();
    attributeTable = other.attributeTable;
    const auto cloneAll = [](auto&... objects) { ((objects = cloneOf(objects)), ...); };
    cloneAll(extent, nativeExtent, reference, nativeReference, cellSize, xform, colormap, multidimensionalInfo);
    for (ComPtr<IRasterStatistics>& element : statistics) element = cloneOf(element);
    for (ComPtr<IRasterHistogram>& element : histograms) element = cloneOf(element);
}

bool RasterInfo::equals(const RasterInfo& other) const {
    return sameFields(const_cast<RasterInfo*>(this)->state(), const_cast<RasterInfo&>(other).state());
}

HRESULT RasterInfo::load(IStream* stream) {
    int16_t version = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    HRESULT result = S_OK;
    std::apply([&](auto&... field) { (void)((result = readField(stream, field), result >= 0) && ...); }, state());
    return result;
}

HRESULT RasterInfo::save(IStream* stream) const {
    HRESULT result = HxStreamWrite(stream, int16_t(1));
    std::apply([&](const auto&... field) { (void)((result >= 0 && (result = writeField(stream, field), result >= 0)) && ...); },
               const_cast<RasterInfo*>(this)->state());
    return result;
}

// Georeferencing and size

HRESULT RasterInfo::get_SpatialReference(ISpatialReference** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    return extent ? extent->get_SpatialReference(result) : reference.copyTo(result);
}

HRESULT RasterInfo::put_SpatialReference(ISpatialReference* value) {
    reference = value;
    return extent ? extent->putref_SpatialReference(value) : S_OK;
}

HRESULT RasterInfo::put_Extent(IEnvelope* value) {
    extent = value;
    ComPtr<ISpatialReference> valueRef;
    if (value && reference && value->get_SpatialReference(&valueRef) == S_OK && !valueRef) value->putref_SpatialReference(reference.get());
    return S_OK;
}

HRESULT RasterInfo::get_Origin(IPoint** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    return extent ? extent->get_LowerLeft(result) : E_PENDING;
}

void RasterInfo::measure(bool across, double& length, double& cell) const {
    double x = NAN, y = NAN;
    length = NAN;
    if (extent) across ? extent->get_Width(&length) : extent->get_Height(&length);
    if (cellSize) cellSize->QueryCoords(&x, &y);
    cell = across ? x : y;
}

// A number that was set applies until extent or cell size change.
HRESULT RasterInfo::count(const Count& storedCount, bool across, int32_t* value) const {
    if (!value) return E_POINTER;
    double length, cell;
    measure(across, length, cell);
    const double cells = length / cell;
    const bool isUnchanged = sameField(length, storedCount.length) && sameField(cell, storedCount.cell);
    *value = (isUnchanged && storedCount.value) || !(cells >= 0 && cells < 2147483647.0) ? storedCount.value : int32_t(std::lround(cells));
    return S_OK;
}

HRESULT RasterInfo::putCount(Count& storedCount, bool across, int32_t value) {
    storedCount.value = value;
    measure(across, storedCount.length, storedCount.cell);
    return S_OK;
}

// Bands

HRESULT RasterInfo::get_NoData(VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    return VariantCopy(value, &noData);
}

HRESULT RasterInfo::put_NoData(VARIANT value) { return guarded([&] { noData = ownedValue(value); }); }

namespace {

template <class T> HRESULT elementOf(const std::vector<ComPtr<T>>& list, int32_t index, T** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    return index >= 0 && size_t(index) < list.size() ? list[size_t(index)].copyTo(result) : S_OK;
}

template <class T> HRESULT putElement(std::vector<ComPtr<T>>& list, int32_t index, T* value) {
    if (index < 0 || index > 1'000'000) return E_INVALIDARG;
    return guarded([&] {
        if (list.size() <= size_t(index)) list.resize(size_t(index) + 1);
        list[size_t(index)] = value;
    });
}

}

HRESULT RasterInfo::get_Statistics(int32_t band, IRasterStatistics** result) { return elementOf(statistics, band, result); }
HRESULT RasterInfo::put_Statistics(int32_t band, IRasterStatistics* value) { return putElement(statistics, band, value); }
HRESULT RasterInfo::get_Histogram(int32_t band, IRasterHistogram** result) { return elementOf(histograms, band, result); }
HRESULT RasterInfo::put_Histogram(int32_t band, IRasterHistogram* value) { return putElement(histograms, band, value); }

HRESULT RasterInfo::ClearStatsHistograms() {
    statistics.clear();
    histograms.clear();
    return S_OK;
}

HRESULT RasterInfo::get_Format(BSTR* value) { return answer(format, value); }

HRESULT RasterInfo::Initialize(IRaster* raster) {
    if (!raster) return E_INVALIDARG;
    ComPtr<IRasterInfoBuilder> builder;
    ComPtr<IRasterInfo> info;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionHelper, builder));
    RETURN_IF_FAILED(builder->Describe(raster));
    RETURN_IF_FAILED(builder->get_RasterInfo(&info));
    const auto cloneable = query<IClone>(info);
    return cloneable ? Assign(cloneable.get()) : E_FAIL;
}

// JSON: numbers as members, objects through the converter

HRESULT RasterInfo::get_TypeName(BSTR* name) { return answer(L"RasterInfo", name); }

namespace {

// The same list of members is used for writing and reading.
struct JsonMembers {
    IJSONObjectEx* json;
    IRasterJSONConverter* converter;
    bool isWriting;

    template <PlainField T> void operator()(BSTR name, T& value) const {
        int32_t number = int32_t(value);
        if (isWriting) json->PutValue(name, Variant(number));
        else if (json->GetLong(name, &number, nullptr) == S_OK) value = T(number);
    }
    template <class T> void operator()(BSTR name, ComPtr<T>& value) const {
        if (isWriting) {
            if (value) converter->WriteObject(json, name, query<IUnknown>(value).get());
            return;
        }
        ComPtr<IJSONObject> member;
        ComPtr<IUnknown> object;
        if (json->GetObject(name, &member, nullptr) == S_OK && converter->ToObject(member.get(), nullptr, &object) == S_OK)
            value = query<T>(object);
    }
};

}

static void visitMembers(RasterInfo& info, const JsonMembers& member) {
    member(L"extent"_bstr, info.extent);
    member(L"spatialReference"_bstr, info.reference);
    member(L"nativeExtent"_bstr, info.nativeExtent);
    member(L"nativeSpatialReference"_bstr, info.nativeReference);
    member(L"cellSize"_bstr, info.cellSize);
    member(L"geodataXform"_bstr, info.xform);
    member(L"bandCount"_bstr, info.bandCount);
    member(L"pixelType"_bstr, info.pixelType);
    member(L"blockWidth"_bstr, info.blockWidth);
    member(L"blockHeight"_bstr, info.blockHeight);
    member(L"firstPyramidLevel"_bstr, info.firstPyramidLevel);
    member(L"maximumPyramidLevel"_bstr, info.maximumPyramidLevel);
    member(L"packetSize"_bstr, info.packetSize);
    member(L"pyramidLevels"_bstr, info.pyramidLevels);
    member(L"colormap"_bstr, info.colormap);
    member(L"multidimensionalInfo"_bstr, info.multidimensionalInfo);
}

HRESULT RasterInfo::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    ComPtr<IRasterJSONConverter> converter;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
    return guarded([&] {
        visitMembers(*this, {json, converter.get(), true});
        int32_t width = 0, height = 0;
        get_Columns(&width);
        get_Rows(&height);
        json->PutValue(L"columns"_bstr, Variant(width));
        json->PutValue(L"rows"_bstr, Variant(height));
        if (!format.IsEmpty()) json->PutString(L"format"_bstr, BString(format));
        std::vector<double> values;
        ComPtr<IJSONArray> list;
        if (!numbersOf(noData, values) || FAILED(HxCreateInstance(CLSID_JSONArray, list))) return;
        for (const double value : values) list->AddValue(Variant(value));
        json->PutArray(L"noData"_bstr, list.get());
    });
}

HRESULT RasterInfo::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    ComPtr<IRasterJSONConverter> converter;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
    return guarded([&] {
        visitMembers(*this, {json, converter.get(), false});
        int32_t number = 0, length = 0;
        if (json->GetLong(L"columns"_bstr, &number, nullptr) == S_OK) put_Columns(number);
        if (json->GetLong(L"rows"_bstr, &number, nullptr) == S_OK) put_Rows(number);
        BString text;
        if (json->GetString(L"format"_bstr, &text, nullptr) == S_OK) format = String(text);
        ComPtr<IJSONArray> list;
        if (json->GetArray(L"noData"_bstr, &list, nullptr) != S_OK || FAILED(list->get_Count(&length)) || length < 1) return;
        std::vector<double> values(static_cast<size_t>(length));
        for (int32_t i = 0; i < length; ++i) list->GetDouble(i, &values[size_t(i)], nullptr);
        noData = length == 1 ? Variant(values[0]) : arrayValue(values);
    });
}

}
