/*
 * Builds selection and aggregation objects from JSON text. Members parses the text and hands out
 * its members leniently: a missing text is empty and a missing array has no elements. For a
 * selection, DefinitionReader reads the variables, lets chooseAdder check the members and store
 * them in fields, and then runs the chosen function once per variable; these functions share the
 * field `variable`, so it must be set before each run. For an aggregation, putRanges or
 * putIntervals fills an object that already has its dimension. Results reach the caller after the
 * last step has succeeded.
 */
#include "functions/multidimensional/JsonDefinitions.h"
#include "frame/Conversions.h"
#include "functions/Values.h"
#include "paths/ObjectGraph.h"
#include "paths/Opening.h"
#include "util/JsonObjects.h"
#include "util/TimeValues.h"
#include "util/Units.h"

inline namespace tessarin {

namespace {

constexpr wchar_t rangeSign = L'\x2014';  // between the two ends of a range
using Texts = std::vector<String>;

// The members of the JSON object in a string.
class Members {
public:
    // Must succeed before the other methods are called, since they use the object created here. A
    // result of Parse other than S_OK, even another success code, becomes E_INVALIDARG, so "[" is
    // reported as an invalid argument.
    HRESULT read(const wchar_t* text) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, json));
        return json->Parse(BString(text)) == S_OK ? S_OK : E_INVALIDARG;
    }
    // A missing member and an empty one both give an empty string; callers test IsEmpty() and
    // cannot tell the two apart.
    String text(BSTR name) const {
        BString value;
        VARIANT_BOOL found = VARIANT_FALSE;
        return json->GetString(name, &value, &found) == S_OK ? String(value) : String(L"");
    }
    bool is(BSTR name, const wchar_t* value) const { return text(name).CompareNoCase(value) == 0; }
    // Accepts a number as well as a text that ParseDouble can read. On failure `value` keeps what
    // it held, so callers must check the result.
    bool number(BSTR name, double& value) const {
        Variant found;
        double parsedNumber = 0;
        if (json->GetValue(name, found.Out(), nullptr) != S_OK || found.IsEmpty()) return false;
        if (found.IsText() ? !ParseDouble(found.Text(), &parsedNumber) : FAILED(ChangeVariantType(&found, &found, 0, VT_R8))) return false;
        value = found.IsText() ? parsedNumber : found.dblVal;
        return true;
    }
    // Dropping empty elements shifts the later ones: ["0","","10"] becomes two texts, with "10" at
    // index 1. Callers compare the sizes of parallel lists after this step, not the lengths in the
    // JSON.
    Texts texts(BSTR name) const {  // without the empty ones
        ComPtr<IJSONArray> array;
        json->GetArray(name, &array, nullptr);
        return textsOf(array ? ToStringArray(array.get()).get() : nullptr);
    }
    // A null array gives an empty list, and elements that cannot be read are skipped like empty
    // ones.
    static Texts textsOf(IStringArray* array) {
        int32_t count = 0;
        Texts result;
        if (array) array->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)
            if (BString text; SUCCEEDED(array->get_Element(i, &text)) && !text.IsEmpty()) result.emplace_back(text);
        return result;
    }

private:
    ComPtr<IJSONObject> json;
};

// Decides whether a unit of time is required and read; for other dimensions, units in the JSON are
// ignored.
bool isTime(const String& dimension) { return dimension.CompareNoCase(L"StdTime") == 0; }

// With no values it still creates a list, which putRanges relies on to get empty lists that it
// fills itself.
HRESULT listOf(std::initializer_list<double> values, ComPtr<IDoubleArray>& list) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, list));
    for (const double value : values) RETURN_IF_FAILED(list->Add(value));
    return S_OK;
}

HRESULT readTarget(const String& target, ComPtr<IMultidimensionalInfo3>& info) {  // target: the path or the XML of a dataset
    ComPtr<IRasterDataset> dataset;
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    if (target.IsEmpty()) return E_INVALIDARG;
    // The tag may stand anywhere in the text, so an XML declaration before it does no harm. Any
    // other text is opened as a path.
    if (target.Find(L"<XmlRasterDataset") >= 0) {
        ComPtr<IXMLSerializer> serializer;
        ComPtr<IUnknown> object, openedObject;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_XMLSerializer, serializer));
        RETURN_IF_FAILED(serializer->LoadFromText(BString(target), nullptr, nullptr, &object));
        // The deserialized object may be a mere reference to the real one, which has to be fetched
        // before asking for a dataset.
        if (const auto reference = query<IObjectReference>(object)) RETURN_IF_FAILED(reference->get_Object(&object));
        dataset = query<IRasterDataset>(object);
        // An object that is not a dataset may still be a name that opens one.
        if (const auto name = dataset ? nullptr : query<IName>(object)) {
            RETURN_IF_FAILED(name->Open(&openedObject));
            dataset = query<IRasterDataset>(openedObject);
        }
    }
    else RasterUtil::OpenRasterDataset(target, &dataset);
    // Failures to open a path or to get the information are not returned here; they leave the
    // pointers null and end as E_INVALIDARG below.
    if (const auto source = query<IMultidimensionalDataset>(dataset)) source->get_MultidimensionalInfo(&multidimensionalInfo);
    info = query<IMultidimensionalInfo3>(multidimensionalInfo);
    return info ? S_OK : E_INVALIDARG;
}

// Reads one JSON text for one use: the fields filled by chooseAdder are not reset. The information
// object is held by reference and must outlive the reader.
class DefinitionReader {
public:
    explicit DefinitionReader(IMultidimensionalInfo3& info) : info(info) {}

    HRESULT read(const wchar_t* text, ComPtr<IMultidimensionalDefinition>& result) {
        RETURN_IF_FAILED(json.read(text));
        Texts variables = json.texts(L"variables"_bstr);
        // No usable variable name means all variables of the data. A list such as ["","temp"]
        // still counts as given and selects temp alone.
        if (variables.empty()) {
            ComPtr<IStringArray> names;
            info.GetVariableNames(&names);
            variables = Members::textsOf(names.get());
        }
        const auto add = chooseAdder();
        // `failure` carries the error of an unreadable target raster; in the other cases it is
        // S_OK and missing members are reported as E_INVALIDARG.
        if (variables.empty() || !add) return FAILED(failure) ? failure : E_INVALIDARG;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalDefinition, definition));
        for (const String& name : variables) {
            // has, parse and add read this field, so the same dimension can be parsed differently
            // for different variables.
            variable = BString(name);
            RETURN_IF_FAILED((this->*add)());
        }
        result = definition;
        return S_OK;
    }

private:
    using Adder = HRESULT (DefinitionReader::*)();

    // Also fills the fields that the returned function reads, so it has to run before that
    // function. The checks here are what allow addValues and addRanges to index their lists in
    // parallel.
    Adder chooseAdder() {  // the function that adds a variable; null if members are missing
        const auto is = [&](const wchar_t* type) { return json.is(L"definitionType"_bstr, type); };
        if (is(L"BY_VALUES")) {
            dimensions = json.texts(L"dimensions"_bstr);
            minimum = json.texts(L"values"_bstr);
            // The same dimension may occur repeatedly: dimensions ["D","D"] with values
            // ["5","10—20"] adds two items for D.
            return !dimensions.empty() && dimensions.size() == minimum.size() ? &DefinitionReader::addValues : nullptr;
        }
        if (is(L"BY_RANGES")) {
            dimensions = json.texts(L"dimensions"_bstr);
            minimum = json.texts(L"minValues"_bstr);
            maximum = json.texts(L"maxValues"_bstr);
            const bool isComplete = !dimensions.empty() && dimensions.size() == minimum.size() && dimensions.size() == maximum.size();
            return isComplete ? &DefinitionReader::addRanges : nullptr;
        }
        if (is(L"BY_TARGET_RASTER")) {
            failure = readTarget(json.text(L"target"_bstr), target);
            return SUCCEEDED(failure) ? &DefinitionReader::addTarget : nullptr;
        }
        const bool isInterval = is(L"BY_INTERVAL");
        // A missing or unknown definitionType ends here and selects whole variables.
        if (!isInterval && !is(L"BY_ITERATION")) return &DefinitionReader::addWhole;
        dimension = json.text(L"dimension"_bstr);
        start = json.text(L"startValue"_bstr);
        end = json.text(L"endValue"_bstr);
        // Units are looked up for StdTime alone; for Depth the name stays empty and `units` stays
        // norvTimeUnitsUnknown.
        const String unitName = isTime(dimension) ? json.text(L"units"_bstr) : String(L"");
        if (!json.number(L"stepValue"_bstr, step) || (isTime(dimension) && unitName.IsEmpty())) return nullptr;
        if (!unitName.IsEmpty()) units = RasterUtil::StringToTimeUnits(unitName);
        if (!isInterval) return &DefinitionReader::addIteration;
        // An interval needs both ends and a step other than 0. A step of -10 from 0 to 20 passes
        // this check and is turned down by generate.
        return !dimension.IsEmpty() && !start.IsEmpty() && !end.IsEmpty() && step != 0 ? &DefinitionReader::addInterval : nullptr;
    }

    // Looks the property up for the current variable. Any result but S_OK from GetPropertyAsBool
    // counts as false.
    bool has(const String& ofDimension, const wchar_t* property) const {
        ComPtr<IPropertySet> properties;
        bool value = false;
        info.GetDimensionInfo(BString(ofDimension), variable, &properties);
        return GetPropertyAsBool(properties.get(), property, &value) == S_OK && value;
    }

    // Converts a string to a value of the dimension. Fails if it cannot be parsed, so that no other value is selected.
    HRESULT parse(const String& ofDimension, const String& text, double& value) const {
        value = 0;
        // An empty text is 0 rather than an error, so an iteration without startValue begins at 0.
        return text.IsEmpty() ? S_OK : info.ParseDimensionValue(BString(ofDimension), variable, BString(text), &value);
    }
    // Recurring dimensions bypass ParseDimensionValue and take the text as a plain number. At
    // least one digit is required there, so that a word is rejected instead of being taken for a
    // number.
    HRESULT convert(const String& ofDimension, const String& text, double& value) const {
        if (!has(ofDimension, L"Recurring")) return parse(ofDimension, text, value);
        value = ToDouble(text);
        return text.IsEmpty() || wcspbrk(text, L"0123456789") ? S_OK : E_INVALIDARG;
    }

    // The other functions end here, and it attaches the current variable. Null lists are passed on
    // as they are, which addWhole uses to set no limits.
    HRESULT add(const String& ofDimension, IDoubleArray* low, IDoubleArray* high, IPropertySet* properties) {
        ComPtr<IDimensionalDefinition> item;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_DimensionalDefinition, item));
        RETURN_IF_FAILED(item->put_VariableName(variable));
        RETURN_IF_FAILED(item->put_DimensionName(BString(ofDimension)));
        RETURN_IF_FAILED(item->put_MinimumValues(low));
        RETURN_IF_FAILED(item->put_MaximumValues(high));
        if (properties) RETURN_IF_FAILED(item->put_Properties(properties));
        return definition->Add(item.get());
    }
    HRESULT add(const String& ofDimension, double low, double high, IPropertySet* properties) {
        ComPtr<IDoubleArray> lowest, highest;
        RETURN_IF_FAILED(listOf({low}, lowest));
        RETURN_IF_FAILED(listOf({high}, highest));
        return add(ofDimension, lowest.get(), highest.get(), properties);
    }

    // A value is a single number or two ends joined by rangeSign: "5" gives 5/5 and "10—20" gives
    // 10/20. With any other number of parts only the first counts, so "1—2—3" gives 1/1.
    HRESULT addValues() {
        for (size_t i = 0; i < dimensions.size(); ++i) {
            const DelimitedList ends(minimum[i], rangeSign);
            double low = 0, high = 0;
            ComPtr<IPropertySet> properties;
            Variant isSlice;
            // The flag is stored as a 16-bit integer of -1, not as VT_BOOL; readers that compare
            // the type depend on this.
            isSlice.vt = VT_I2;
            isSlice.iVal = -1;
            if (ends.Count() > 0) RETURN_IF_FAILED(convert(dimensions[i], ends.Item(0), low));
            high = low;
            if (ends.Count() == 2) RETURN_IF_FAILED(convert(dimensions[i], ends.Item(1), high));
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
            RETURN_IF_FAILED(properties->SetProperty(L"IsSlice"_bstr, isSlice));
            RETURN_IF_FAILED(add(dimensions[i], low, high, properties.get()));
        }
        return S_OK;
    }

    HRESULT addRanges() {
        for (size_t i = 0; i < dimensions.size(); ++i) {
            double low = 0, high = 0;
            RETURN_IF_FAILED(convert(dimensions[i], minimum[i], low));
            RETURN_IF_FAILED(convert(dimensions[i], maximum[i], high));
            RETURN_IF_FAILED(add(dimensions[i], low, high, nullptr));
        }
        return S_OK;
    }

    // Uses the step and units left by chooseAdder. A caller passes either an end with a length of
    // -1, or a length with NAN as the end.
    HRESULT generate(double from, double to, double length, bool ranges, ComPtr<IDoubleArray>& low, ComPtr<IDoubleArray>& high) const {
        RETURN_IF_FAILED(info.GenerateDimensionValues(BString(dimension), from, to, length, step, units, ranges ? -1 : 0, &low, &high));
        return low ? S_OK : E_INVALIDARG;  // an item without values would select the whole dimension
    }

    HRESULT addIteration() {
        double first = 0, last = 0;
        ComPtr<IDoubleArray> low, high;
        RETURN_IF_FAILED(convert(dimension, start, first));
        // Without an endValue the start is used again, which makes the length 0.
        RETURN_IF_FAILED(convert(dimension, end.IsEmpty() ? start : end, last));
        // endValue closes the first range, not the whole series, hence NAN as the end. With start
        // 0, end 5 and step 10 the length is 5, and depths from 0 to 30 give 0,10,20,30 as
        // minimums and 5,15,25,35 as maximums.
        RETURN_IF_FAILED(generate(first, NAN, last - first, false, low, high));
        return add(dimension, low.get(), high.get(), nullptr);
    }

    HRESULT addInterval() {
        const DelimitedList first(start, rangeSign), last(end, rangeSign);
        ComPtr<IDoubleArray> low, high, unused;
        double from = 0, to = 0;
        // Pairs of ends are used only if both texts have two parts and the dimension has ranges.
        // Otherwise the texts are parsed whole and one list serves as minimum and maximum: 0 to 20
        // by 10 gives 0,10,20 for both.
        if (first.Count() != 2 || last.Count() != 2 || !has(dimension, L"HasRanges")) {
            RETURN_IF_FAILED(parse(dimension, start, from));
            RETURN_IF_FAILED(parse(dimension, end, to));
            RETURN_IF_FAILED(generate(from, to, -1, false, low, unused));
            return add(dimension, low.get(), low.get(), nullptr);
        }
        // The lower and upper ends run as two separate series. From "0—5" to "20—25" by 10, side 0
        // goes from 0 to 20 and side 1 from 5 to 25, giving 0,10,20 and 5,15,25.
        for (const int32_t side : {0, 1}) {
            RETURN_IF_FAILED(parse(dimension, first.Item(side), from));
            RETURN_IF_FAILED(parse(dimension, last.Item(side), to));
            RETURN_IF_FAILED(generate(from, to, -1, true, side == 0 ? low : high, unused));
        }
        return add(dimension, low.get(), high.get(), nullptr);
    }

    HRESULT addTarget() {
        ComPtr<IArray> slices;
        HRESULT result = S_OK;
        target->GetVariableSlices(variable, 0, &slices);
        // A variable for which the target returns no slices adds nothing and is not an error.
        if (slices) eachElement(slices.get(), [&](int32_t, IUnknown* element) {
            const auto slice = query<IMultidimensionalDefinition>(element);
            int32_t count = 0;
            if (slice) slice->get_Count(&count);
            // The callback returns nothing and so cannot end the visit; testing `result` keeps the
            // first failure and stops further copying.
            for (int32_t i = 0; i < count && SUCCEEDED(result); ++i) result = addCopy(*slice, i);
        });
        return result;
    }
    // The lists are cloned so that the new definition does not share them with the target's
    // slices. Properties of the item are not carried over.
    HRESULT addCopy(IMultidimensionalDefinition& slice, int32_t index) {
        ComPtr<IDimensionalDefinition> item;
        ComPtr<IDoubleArray> low, high, lowCopy, highCopy;
        BString name;
        RETURN_IF_FAILED(slice.get_Item(index, &item));
        item->get_DimensionName(&name);
        item->get_MinimumValues(&low);
        item->get_MaximumValues(&high);
        if (low) RETURN_IF_FAILED(CloneAs(low.get(), &lowCopy));
        if (high) RETURN_IF_FAILED(CloneAs(high.get(), &highCopy));
        return add(name, lowCopy.get(), highCopy.get(), nullptr);
    }

    HRESULT addWhole() { return add(L"", nullptr, nullptr, nullptr); }

    IMultidimensionalInfo3& info;
    Members json;
    ComPtr<IMultidimensionalDefinition> definition;
    BString variable;  // the one that is being added
    HRESULT failure = S_OK;

    // Parallel lists, one entry per dimension item. For BY_VALUES `minimum` holds the unsplit
    // values and `maximum` stays empty.
    Texts dimensions, minimum, maximum;
    String dimension, start, end;
    double step = 0;
    norvTimeUnits units = norvTimeUnitsUnknown;
    ComPtr<IMultidimensionalInfo3> target;
};

// With neither interval type, an interval of 0 and unknown units are stored, and the definition
// names just its dimension.
HRESULT putIntervals(const Members& json, const String& dimension, IAggregationDefinition& definition) {
    constexpr const wchar_t* recurring = L"RECURRING_";
    double interval = 0;
    norvTimeUnits units = norvTimeUnitsUnknown;
    if (json.is(L"definitionType"_bstr, L"INTERVAL_KEYWORD")) {
        String keyword = json.text(L"intervalKeyword"_bstr);
        if (keyword.IsEmpty()) return E_INVALIDARG;
        // "RECURRING_MONTHLY" loses its first 10 characters and leaves "MONTHLY" for the units.
        // The recurrence value is set in this case alone; otherwise it keeps its initial state.
        if (keyword.FindNoCase(recurring) >= 0) {
            RETURN_IF_FAILED(definition.put_RecurrenceValue(0));
            keyword = keyword.Mid(int32_t(wcslen(recurring)));
        }
        // A keyword names one whole unit, so "MONTHLY" means an interval of 1 in the units of that
        // name.
        interval = 1;
        units = RasterUtil::StringToTimeUnits(keyword);
    }
    else if (json.is(L"definitionType"_bstr, L"INTERVAL_VALUE")) {
        const String name = isTime(dimension) ? json.text(L"intervalUnits"_bstr) : String(L"");
        if (!json.number(L"intervalValue"_bstr, interval) || (isTime(dimension) && name.IsEmpty())) return E_INVALIDARG;
        if (!name.IsEmpty()) units = RasterUtil::StringToTimeUnits(name);
    }
    RETURN_IF_FAILED(definition.put_IntervalValue(interval));
    return definition.put_IntervalUnits(units);
}

HRESULT putRanges(const Members& json, const String& dimension, IAggregationDefinition& definition) {
    const Texts minimum = json.texts(L"minValues"_bstr), maximum = json.texts(L"maxValues"_bstr);
    // No information object is at hand to parse values, so times are tried with StringToTime and
    // whatever that rejects is read as a number.
    const auto convert = [&](const String& text) {
        double value = 0;
        return isTime(dimension) && SUCCEEDED(StringToTime(text, &value)) ? value : ToDouble(text);
    };
    ComPtr<IDoubleArray> low, high;
    // Compares the lists without their empty elements: ["0","","10"] matches ["5","12.5"] and
    // gives the ranges 0 to 5 and 10 to 12.5.
    if (minimum.empty() || minimum.size() != maximum.size()) return E_INVALIDARG;
    RETURN_IF_FAILED(listOf({}, low));
    RETURN_IF_FAILED(listOf({}, high));
    for (size_t i = 0; i < minimum.size(); ++i) {
        RETURN_IF_FAILED(low->Add(convert(minimum[i])));
        RETURN_IF_FAILED(high->Add(convert(maximum[i])));
    }
    return definition.PutRanges(low.get(), high.get());
}

}

HRESULT ToMultidimensionalDefinition(const wchar_t* json, IMultidimensionalInfo3* info, IMultidimensionalDefinition** definition) {
    RETURN_IF_FAILED(answer(nullptr, definition));
    // A missing information object has its own code, so callers can tell it from invalid JSON,
    // which gives E_INVALIDARG.
    if (!info) return E_PENDING;
    return guarded([&]() -> HRESULT {
        ComPtr<IMultidimensionalDefinition> result;
        RETURN_IF_FAILED(DefinitionReader(*info).read(json, result));
        return result.copyTo(definition);
    });
}

HRESULT ToAggregationDefinition(const wchar_t* json, IAggregationDefinition** definition) {
    RETURN_IF_FAILED(answer(nullptr, definition));
    return guarded([&]() -> HRESULT {
        Members members;
        ComPtr<IAggregationDefinition> result;
        RETURN_IF_FAILED(members.read(json));
        const String dimension = members.text(L"dimension"_bstr);
        if (dimension.IsEmpty()) return E_INVALIDARG;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_AggregationDefinition, result));
        RETURN_IF_FAILED(result->put_Dimension(BString(dimension)));
        const bool hasRanges = members.is(L"definitionType"_bstr, L"INTERVAL_RANGES");
        // Types other than INTERVAL_RANGES, a missing one included, go to putIntervals, which
        // accepts them.
        RETURN_IF_FAILED(hasRanges ? putRanges(members, dimension, *result.get()) : putIntervals(members, dimension, *result.get()));
        return result.copyTo(definition);
    });
}

}
