/*
 * Builds raster objects from parsed JSON: colormaps, histograms, band statistics, coordinate
 * transforms and typed arrays. The templates at the top fetch one element by index or one member
 * by name, and the public functions are made of them. An element that is malformed or of the wrong
 * kind is mostly skipped, whereas a failing call on an object under construction mostly ends the
 * function with an error. ToGeodataXForm picks one of the four Read...XForm functions by type
 * name, and those share the reading of the spatial reference and the control points.
 */
#include "util/JsonObjects.h"
#include <cfloat>
#include <vector>
#include "util/GeometryTransforms.h"

inline namespace tessarin {

namespace {

// Limits the bin count, which comes straight from the JSON, before memory is reserved for it. The
// largest permitted histogram has 16777216 bins, or 128 MiB of doubles.
constexpr int32_t maxBins = 1 << 24;

// A null array and a failed get_Count both give 0, so a loop up to this count does not run and
// callers can pass the result of arrayAt without testing it.
int32_t countOf(IJSONArray* array) {
    int32_t count = 0;
    return array && SUCCEEDED(array->get_Count(&count)) ? count : 0;
}

// Elements of arrays by index, members of objects by name; false or null if there is none.
template <class Json, class Key> bool read(Json* json, Key key, double& value) {
    // The call can succeed without finding anything, so the flag is tested as well as the HRESULT.
    // The same holds for the three templates below.
    VARIANT_BOOL found = VARIANT_FALSE;
    return SUCCEEDED(json->GetDouble(key, &value, &found)) && found;
}
// The type of `value` selects the overload: a double goes to GetDouble, an int32_t to GetLong.
// Changing the type of a caller's variable therefore changes which JSON getter is used.
template <class Json, class Key> bool read(Json* json, Key key, int32_t& value) {
    VARIANT_BOOL found = VARIANT_FALSE;
    return SUCCEEDED(json->GetLong(key, &value, &found)) && found;
}
// Also serves as a test of kind: histograms and statistics try arrayAt first and objectAt next to
// find out which of two notations an element uses.
template <class Json, class Key> ComPtr<IJSONArray> arrayAt(Json* json, Key key) {
    ComPtr<IJSONArray> value;
    VARIANT_BOOL found = VARIANT_FALSE;
    return SUCCEEDED(json->GetArray(key, &value, &found)) && found ? value : nullptr;
}
template <class Json, class Key> ComPtr<IJSONObject> objectAt(Json* json, Key key) {
    ComPtr<IJSONObject> value;
    VARIANT_BOOL found = VARIANT_FALSE;
    return SUCCEEDED(json->GetObject(key, &value, &found)) && found ? value : nullptr;
}

Variant longArray(const std::vector<int32_t>& values) {
    const SAFEARRAYBOUND bound{uint32_t(values.size()), 0};
    Variant result;
    result.parray = SafeArrayCreate(VT_I4, 1, &bound);
    if (!result.parray) return Variant();
    // Until this line the variant counts as empty, so the return above leaves no array behind that
    // it would have to release.
    result.vt = VT_ARRAY | VT_I4;
    void* data = nullptr;
    SafeArrayAccessData(result.parray, &data);
    std::copy(values.begin(), values.end(), static_cast<int32_t*>(data));
    return result;
}

// Returns null for anything unusable: no counts, a bin count outside 1 to maxBins, too little
// memory or a failed Define. ToRasterHistogram treats all of these alike and skips the element.
ComPtr<IRasterHistogram> histogramFrom(double minimum, double maximum, int32_t bins, IJSONArray* counts) {
    if (!counts || bins < 1 || bins > maxBins) return nullptr;
    std::vector<double> values;
    // Memory that cannot be reserved makes this one histogram unusable instead of sending an
    // exception through functions that report errors as HRESULT.
    try {
        values.resize(size_t(bins));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    // The bin count decides the length, not the list. With 4 bins, the counts [5, 7] become 5, 7,
    // 0, 0, and of six counts the last two are ignored.
    for (int32_t i = 0, valueCount = std::min(bins, countOf(counts)); i < valueCount; ++i) read(counts, i, values[size_t(i)]);
    const auto histogram = createObject<IRasterHistogram2>(CLSID_RasterHistogram);
    return histogram && SUCCEEDED(histogram->Define(bins, minimum, maximum, nullptr, values.data())) ? query<IRasterHistogram>(histogram)
                                                                                                     : nullptr;
}

ComPtr<IRasterStatistics> statisticsFrom(double minimum, double maximum, double mean, double deviation) {
    const auto statistics = createObject<IRasterStatistics>(CLSID_RasterStatistics);
    if (!statistics) return nullptr;
    statistics->put_Minimum(minimum);
    statistics->put_Maximum(maximum);
    statistics->put_Mean(mean);
    statistics->put_StandardDeviation(deviation);
    return statistics;
}

// Null if the member is missing and also if parsing yields nothing; callers cannot tell the two
// apart. A transform then gets no reference, and ControlPairs reads no points.
ComPtr<ISpatialReference> referenceIn(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory) {
    ComPtr<ISpatialReference> reference;
    if (const auto json = objectAt(arguments, L"spatialReference"_bstr))
        JSONHandlerHelpersJOV::ParseSpatialReference(json.get(), converter, factory, &reference);
    return reference;
}

// Elements that are not objects or cannot be converted to a point are skipped. A failed projection
// or a failed AddPoint stops the loop, with the earlier points already in the collection.
HRESULT addPoints(IJSONArray* array, IJSONConverterGeometry* converter, ISpatialReference* reference, IPointCollection* points) {
    for (int32_t i = 0, count = countOf(array); i < count; ++i) {
        const auto json = objectAt(array, i);
        ComPtr<IGeometry> point;
        if (!json || FAILED(converter->ToGeometry(json.get(), norvGeometryPoint, 0, 0, &point)) || !point) continue;
        ComPtr<ISpatialReference> pointReference;
        point->get_SpatialReference(&pointReference);
        // A point without a reference, or with an unknown one, is taken to be in the target
        // reference already: it is only labelled and its coordinates stay as they are. Other
        // points are projected, where S_FALSE counts as a failure too.
        if (!pointReference || query<IUnknownSpatialReference>(pointReference)) point->putref_SpatialReference(reference);
        else if (RasterUtil::Project(point.get(), reference) != S_OK) return E_FAIL;  // a position that cannot be projected
        RETURN_IF_FAILED(points->AddPoint(query<IPoint>(point).get()));
    }
    return S_OK;
}

// Reads the two optional lists of control points while it is constructed. A constructor returns no
// HRESULT, so the first failure is kept in `result`. Callers test that first and isComplete next,
// because missing lists are no failure.
struct ControlPairs {
    ComPtr<IPointCollection> source, target;
    HRESULT result = S_OK;

    ControlPairs(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReference* reference) {
        // Without a reference `result` stays S_OK and both lists stay null. The polynomial reader
        // then turns to coefficients, while the projective reader fails.
        if (!converter || !reference) return;
        // An absent or empty list is passed over here, because ReadPointsArray answers an empty
        // one with E_FAIL. After a failure in the source points the target points are not read, so
        // the first error is kept.
        for (const auto& [name, points] : {std::pair{L"sourcePoints"_bstr, &source}, {L"targetPoints"_bstr, &target}})
            if (const auto array = arrayAt(arguments, name); countOf(array.get()) > 0 && SUCCEEDED(result))
                result = ReadPointsArray(array.get(), converter, reference, points);
    }
    bool isComplete() const { return has(source) && has(target); }
    // The pointer alone is not enough: if addPoints skipped every element, the collection exists
    // but contains no point.
    static bool has(const ComPtr<IPointCollection>& points) {
        int32_t count = 0;
        return points && SUCCEEDED(points->get_PointCount(&count)) && count > 0;
    }
};

// An array of n by 2. It is set by index, since all terms of x precede those of y in memory.
Variant coefficientsFrom(IJSONArray* x, IJSONArray* y, int32_t terms) {
    // A direction lacking one of its lists becomes an empty variant, which is passed on to
    // DefineFromCoefficients as it is.
    if (!x || !y) return Variant();
    const SAFEARRAYBOUND bounds[]{{uint32_t(terms), 0}, {2, 0}};
    Variant result;
    result.parray = SafeArrayCreate(VT_R8, 2, bounds);
    if (!result.parray) return Variant();
    result.vt = VT_ARRAY | VT_R8;
    // `i` counts the terms in the JSON and `next` the rows written. A row is used only if both x
    // and y can be read, so the filled rows stay contiguous. With x [1, 2, 3], y [4, 5] and three
    // terms, the rows are (1, 4) and (2, 5), and the third keeps its initial value.
    for (int32_t i = 0, next = 0; i < terms; ++i) {
        double pair[2]{};
        if (!read(x, i, pair[0]) || !read(y, i, pair[1])) continue;
        for (int32_t axis = 0; axis < 2; ++axis) {
            const int32_t index[]{next, axis};
            SafeArrayPutElement(result.parray, index, &pair[axis]);
        }
        ++next;
    }
    return result;
}

// Common start of the four transform readers. Missing arguments are rejected before the output
// pointer is touched.
HRESULT begin(IJSONObject* arguments, IGeodataXform** xform) {
    if (!arguments) return E_INVALIDARG;
    return answer(nullptr, xform);
}

// The callback decides whether element `i` is added, so the result can be shorter than the JSON
// array, or even empty if no element was suitable. Null means that there were no elements or that
// the collection could not be created.
template <class Array, class Add> ComPtr<Array> collect(IJSONArray* array, const GUID& clsid, Add&& add) {
    const int32_t count = countOf(array);
    if (count < 1) return nullptr;
    auto result = createObject<Array>(clsid);
    for (int32_t i = 0; result && i < count; ++i) add(*result, i);
    return result;
}

// Goes by the variant type the parser reports, and one match is enough. An array with both VT_I4
// and VT_R8 elements therefore satisfies IsArrayLong as well as IsArrayDouble.
bool holds(IJSONArray* array, VARTYPE type) {
    for (int32_t i = 0, count = countOf(array); i < count; ++i) {
        Variant value;
        VARIANT_BOOL found = VARIANT_FALSE;
        if (SUCCEEDED(array->GetValue(i, &value, &found)) && found && value.vt == type) return true;
    }
    return false;
}

// `keepEmpty` is the whole difference between the two public string functions. Elements for which
// GetString finds no text are dropped in either case.
ComPtr<IStringArray> texts(IJSONArray* array, bool keepEmpty) {
    return collect<IStringArray>(array, CLSID_StringArray, [&](IStringArray& result, int32_t i) {
        BString text;
        VARIANT_BOOL found = VARIANT_FALSE;
        if (SUCCEEDED(array->GetString(i, &text, &found)) && found && (keepEmpty || !text.IsEmpty())) result.Add(text);
    });
}

}

// Each entry is an array of a pixel value followed by three colour components. E_FAIL results if
// the input is empty or contains no array at all.
HRESULT ToRasterColormap(IJSONArray* entries, IRasterColormap** colormap) {
    if (!entries) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, colormap));
    const int32_t count = countOf(entries);
    // Both vectors have the length of the input, so a value and its colour share the index of
    // their entry. An entry that is skipped below leaves 0 in both.
    std::vector<int32_t> values(size_t(std::max(count, 0))), colours(values.size());
    bool hasEntries = false;
    for (int32_t i = 0; i < count; ++i) {
        const auto entry = arrayAt(entries, i);
        if (!entry) continue;
        // Set before the length test, so an array that is too short still counts as an entry and a
        // colormap is created.
        hasEntries = true;
        if (countOf(entry.get()) < 4) continue;
        int32_t parts[4]{};
        for (int32_t k = 0; k < 4; ++k) read(entry.get(), k, parts[k]);
        values[size_t(i)] = parts[0];
        // The first component goes to the lowest byte and the top byte is always 0xFF. The entry
        // [7, 255, 128, 0] gives the value 7 and the colour 0xFF0080FF. The mask keeps eight bits
        // of each component, so 256 becomes 0 and cannot spill into its neighbour.
        colours[size_t(i)] = int32_t(0xFF000000u | uint32_t(parts[3] & 0xFF) << 16 | uint32_t(parts[2] & 0xFF) << 8
                                     | uint32_t(parts[1] & 0xFF));
    }
    const auto result = hasEntries ? createObject<IRasterColormap>(CLSID_RasterColormap) : nullptr;
    if (!result) return E_FAIL;
    RETURN_IF_FAILED(result->put_Values(longArray(values)));
    RETURN_IF_FAILED(result->put_Colors(longArray(colours)));
    return result.copyTo(colormap);
}

// Accepts two notations, arrays and objects, even mixed in one list. Unusable elements are
// skipped, so an index in the result can be lower than the index in the JSON.
HRESULT ToRasterHistogram(IJSONArray* histograms, IRasterHistogramArray** result) {
    if (!histograms) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterHistogramArray> list;
    for (int32_t i = 0, count = countOf(histograms); i < count; ++i) {
        double minimum = 0, maximum = 0;
        int32_t bins = 0;
        ComPtr<IJSONArray> counts;
        if (const auto entry = arrayAt(histograms, i)) {
            // In the array notation the bin count stands between the limits: [0, 256, 255, counts]
            // means minimum 0, 256 bins and maximum 255. The statistics below have the maximum in
            // second place.
            if (countOf(entry.get()) < 4 || !read(entry.get(), 0, minimum) || !read(entry.get(), 1, bins) || !read(entry.get(), 2, maximum))
                continue;
            counts = arrayAt(entry.get(), 3);
        } else if (const auto object = objectAt(histograms, i)) {
            if (!read(object.get(), L"min"_bstr, minimum) || !read(object.get(), L"max"_bstr, maximum)
                || !read(object.get(), L"size"_bstr, bins))
                continue;
            counts = arrayAt(object.get(), L"counts"_bstr);
        }
        // An element that is neither an array nor an object arrives here with 0 bins and no
        // counts, which histogramFrom rejects.
        const auto histogram = histogramFrom(minimum, maximum, bins, counts.get());
        if (!histogram) continue;
        // Created with the first usable histogram, so a list that is handed out contains at least
        // one.
        if (!list) list = createObject<IRasterHistogramArray>(CLSID_RasterHistogramArray);
        if (!list) return E_FAIL;
        RETURN_IF_FAILED(list->Add(histogram.get()));
    }
    return list.copyTo(result);
}

HRESULT ToRasterStatistics(IJSONArray* statistics, IArray** objects, IRasterStatisticsArray** typed) {
    if (!statistics) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, objects));
    if (typed) *typed = nullptr;
    ComPtr<IArray> list;
    ComPtr<IRasterStatisticsArray> typedList;
    for (int32_t i = 0, count = countOf(statistics); i < count; ++i) {
        double values[4]{};  // minimum, maximum, mean, standard deviation
        bool isComplete = false;
        if (const auto entry = arrayAt(statistics, i)) {
            // Shorter arrays are rejected before anything is read. In longer ones the elements
            // after the fourth are ignored.
            isComplete = countOf(entry.get()) >= 4;
            for (int32_t k = 0; k < 4 && isComplete; ++k) isComplete = read(entry.get(), k, values[k]);
        } else if (const auto object = objectAt(statistics, i)) {
            const BSTR names[]{L"min"_bstr, L"max"_bstr, L"mean"_bstr, L"standardDeviation"_bstr};
            isComplete = true;
            // Stops at the first member that cannot be read, so a partly filled `values` never
            // reaches statisticsFrom.
            for (int32_t k = 0; k < 4 && isComplete; ++k) isComplete = read(object.get(), names[k], values[k]);
        }
        const auto bandStatistics = isComplete ? statisticsFrom(values[0], values[1], values[2], values[3]) : nullptr;
        if (!bandStatistics) continue;
        // Both lists are created together at the first complete band and filled in step, so equal
        // indices refer to the same statistics object.
        if (!list) {
            list = createObject<IArray>(CLSID_ObjectArray);
            typedList = createObject<IRasterStatisticsArray>(CLSID_RasterStatisticsArray);
            if (!list || !typedList) return E_FAIL;
        }
        RETURN_IF_FAILED(list->Add(bandStatistics.get()));
        RETURN_IF_FAILED(typedList->Add(bandStatistics.get()));
    }
    if (typed) typedList.copyTo(typed);
    return list.copyTo(objects);
}

// An empty array is an error here, unlike an array whose elements are all skipped: that one
// succeeds with an empty collection, which is why ControlPairs counts the points afterwards.
HRESULT ReadPointsArray(IJSONArray* array, IJSONConverterGeometry* converter, ISpatialReference* reference, IPointCollection** points) {
    if (!array || !converter || !reference) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, points));
    if (countOf(array) < 1) return E_FAIL;
    const auto result = createObject<IPointCollection>(CLSID_Multipoint);
    if (!result) return E_FAIL;
    RETURN_IF_FAILED(addPoints(array, converter, reference, result.get()));
    return result.copyTo(points);
}

// The order is required in either case. Control points take precedence: coefficients are looked up
// only if the source or the target points are missing or empty. Control points that are present
// but cannot be read are an error and do not lead to the coefficients.
HRESULT ReadPolynomialXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                            IGeodataXform** xform) {
    RETURN_IF_FAILED(begin(arguments, xform));
    const auto result = createObject<IPolynomialXform>(CLSID_PolynomialXform);
    int32_t order = 0;
    if (!result || !read(arguments, L"polynomialOrder"_bstr, order)) return E_FAIL;
    // Also bounds the number of terms below, and with it the arrays that coefficientsFrom
    // allocates.
    if (order < 1 || order > 3) return E_INVALIDARG;
    const auto reference = referenceIn(arguments, converter, factory);
    if (reference) RETURN_IF_FAILED(result->putref_SpatialReference(reference.get()));
    const ControlPairs pairs(arguments, converter, reference.get());
    RETURN_IF_FAILED(pairs.result);
    if (pairs.isComplete()) {
        RETURN_IF_FAILED(result->DefineFromControlPoints(pairs.source.get(), pairs.target.get(), order));
    } else {
        // Number of terms of a polynomial in two variables: 3 for order 1, 6 for order 2 and 10
        // for order 3.
        const int32_t terms = (order + 1) * (order + 2) / 2;
        // The arrays returned by arrayAt are temporaries, which live until coefficientsFrom has
        // copied their numbers.
        const auto direction = [&](BSTR x, BSTR y) {
            return coefficientsFrom(arrayAt(arguments, x).get(), arrayAt(arguments, y).get(), terms);
        };
        RETURN_IF_FAILED(result->DefineFromCoefficients(direction(L"coeffx"_bstr, L"coeffy"_bstr),
                                                        direction(L"inverseCoeffx"_bstr, L"inverseCoeffy"_bstr), order));
    }
    return query<IGeodataXform>(result).copyTo(xform);
}

// Has no alternative to control points. Since these are read only with a spatial reference,
// arguments without a readable "spatialReference" end in E_FAIL.
HRESULT ReadProjectiveXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                            IGeodataXform** xform) {
    RETURN_IF_FAILED(begin(arguments, xform));
    const auto result = createObject<IProjectiveXform>(CLSID_ProjectiveXform);
    if (!result) return E_FAIL;
    const auto reference = referenceIn(arguments, converter, factory);
    if (reference) RETURN_IF_FAILED(result->putref_SpatialReference(reference.get()));
    const ControlPairs pairs(arguments, converter, reference.get());
    RETURN_IF_FAILED(pairs.result);
    if (!pairs.isComplete()) return E_FAIL;
    RETURN_IF_FAILED(result->DefineFromControlPoints(pairs.source.get(), pairs.target.get()));
    return query<IGeodataXform>(result).copyTo(xform);
}

// The spatial reference is the only argument read, and it is optional.
HRESULT ReadIdentityXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory,
                          IGeodataXform** xform) {
    RETURN_IF_FAILED(begin(arguments, xform));
    const auto result = createObject<IGeodataXform>(CLSID_IdentityXform);
    if (!result) return E_FAIL;
    if (const auto reference = referenceIn(arguments, converter, factory))
        RETURN_IF_FAILED(result->putref_SpatialReference(reference.get()));
    return result.copyTo(xform);
}

HRESULT ReadRPCXForm(IJSONObject* arguments, IJSONConverterGeometry* converter, ISpatialReferenceFactory2* factory, IGeodataXform** xform) {
    RETURN_IF_FAILED(begin(arguments, xform));
    const auto result = createObject<IRPCXform>(CLSID_RPCXform);
    const auto geodataXform = query<IGeodataXform>(result);
    // The creation is not tested separately: this one test stands for both the object and its
    // IGeodataXform interface.
    if (!geodataXform) return E_FAIL;
    if (const auto reference = referenceIn(arguments, converter, factory))
        RETURN_IF_FAILED(geodataXform->putref_SpatialReference(reference.get()));
    if (const auto list = arrayAt(arguments, L"coeff"_bstr)) {
        // The array has 90 elements whatever the length of the JSON list. Without a "coeff" list
        // this block is skipped and the transform is returned without coefficients.
        const SAFEARRAYBOUND bound{90, 0};
        Variant values;
        values.parray = SafeArrayCreate(VT_R8, 1, &bound);
        if (!values.parray) return E_OUTOFMEMORY;
        values.vt = VT_ARRAY | VT_R8;
        // Numbers are packed to the front as in coefficientsFrom. A list of 80 numbers fills the
        // elements 0 to 79, and the last ten keep their initial value.
        for (int32_t i = 0, next = 0; i < 90; ++i)
            if (double value = 0; read(list.get(), i, value)) {
                SafeArrayPutElement(values.parray, &next, &value);
                ++next;
            }
        RETURN_IF_FAILED(result->put_Coefficients(values));
    }
    return geodataXform.copyTo(xform);
}

// Elements without a type name, arguments or a usable transform are skipped, and the others are
// appended in JSON order. If nothing usable remains, the result is E_FAIL.
HRESULT ToGeodataXForm(IJSONArray* transforms, IGeodataXform** xform) {
    if (!transforms) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, xform));
    using Reader = HRESULT(IJSONObject*, IJSONConverterGeometry*, ISpatialReferenceFactory2*, IGeodataXform**);
    // The names are compared without regard to case. A new type needs an entry here and a reader
    // with the same signature.
    static constexpr std::pair<const wchar_t*, Reader*> readers[]{{L"Polynomial", ReadPolynomialXForm},
                                                                  {L"Projective", ReadProjectiveXForm},
                                                                  {L"Identity", ReadIdentityXForm},
                                                                  {L"RPC", ReadRPCXForm}};
    ComPtr<IJSONConverterGeometry> converter;
    ComPtr<ISpatialReferenceFactory2> factory;
    ComPtr<IXformChain> chain;
    const int32_t count = countOf(transforms);
    for (int32_t i = 0; i < count; ++i) {
        const auto element = objectAt(transforms, i);
        if (!element) continue;
        BString type;
        VARIANT_BOOL found = VARIANT_FALSE;
        element->GetString(L"geodataTransform"_bstr, &type, &found);
        const auto arguments = objectAt(element.get(), L"geodataTransformArguments"_bstr);
        if (type.IsEmpty() || !arguments) continue;
        // Created when the first element needs them and then shared by all later ones.
        if (!converter) converter = createObject<IJSONConverterGeometry>(CLSID_JSONConverterGeometry);
        if (!factory) factory = createObject<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment);
        ComPtr<IGeodataXform> step;
        // An unknown name and a failing reader both leave `step` null, since the readers fill
        // their output last. The reader's own HRESULT is not passed on.
        for (const auto& [name, reader] : readers)
            if (CompareNoCase(type, name) == 0) reader(arguments.get(), converter.get(), factory.get(), &step);
        if (!step) continue;
        // `count` is the number of JSON elements, not of usable ones. Two elements of which one is
        // skipped therefore give a chain with a single step, not the bare transform.
        if (count == 1) return step.copyTo(xform);
        if (!chain) chain = createObject<IXformChain>(CLSID_XformChain);
        if (!chain) return E_FAIL;
        RETURN_IF_FAILED(chain->Append(step.get()));
    }
    return chain ? query<IGeodataXform>(chain).copyTo(xform) : E_FAIL;
}

bool IsArrayDouble(IJSONArray* array) { return holds(array, VT_R8); }
bool IsArrayLong(IJSONArray* array) { return holds(array, VT_I4); }
ComPtr<IStringArray> ToStringArray(IJSONArray* array) { return texts(array, false); }
ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array) { return texts(array, true); }

ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array) {  // the largest finite number stands for a missing one
    return collect<IDoubleArray>(array, CLSID_DoubleArray, [&](IDoubleArray& result, int32_t i) {
        // Because `value` starts as DBL_MAX, an element is also dropped if the getter reports
        // success but leaves the variable as it was. ToLongArray does the same with INT32_MAX.
        if (double value = DBL_MAX; read(array, i, value) && value != DBL_MAX) result.Add(value);
    });
}

ComPtr<ILongArray> ToLongArray(IJSONArray* array) {
    return collect<ILongArray>(array, CLSID_LongArray, [&](ILongArray& result, int32_t i) {
        if (int32_t value = INT32_MAX; read(array, i, value) && value != INT32_MAX) result.Add(value);
    });
}

HRESULT GetLong(IJSONObject* object, const wchar_t* key, int32_t* value) {
    int32_t number = 0;
    // The cast makes the template receive a plain BSTR as its key. The temporary BString that owns
    // the characters lives until the whole condition is evaluated.
    if (!object || !read(object, BSTR(BString(key)), number)) return S_FALSE;
    // Tested only after the number was found, so a missing member gives S_FALSE even with a null
    // `value`.
    if (!value) return E_POINTER;
    *value = number;
    return S_OK;
}

}
