/*
 * Converts COM objects to JSON and back. Writing goes through write(), which unwraps value
 * holders, turns string and number arrays into plain lists, and gives other objects a JSON object
 * with their members or, if they have no JSON form, their base64 data. Reading goes through
 * read(), which finds the class by its type name, creates it and fills it by the same interface
 * that wrote it. Both directions call themselves for nested objects, and Level limits how deep and
 * how often.
 */
#include "com/nesting.h"
#include "halvex/text.h"
#include "objects/function/arguments.h"
#include "objects/function/function.h"
#include "objects/function/template.h"
#include "objects/geometry/geometry.h"
#include "objects/json/converters.h"
#include "objects/json/json.h"
#include "objects/property/ValueObject.h"
#include "objects/property/base64.h"
#include "objects/property/propertySet.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

namespace {

// Writing and reading share these names, so changing one makes JSON written earlier unreadable.
// "$type" names the class, "$object" holds a whole object as base64, and "values" the elements of
// an array.
constexpr BSTR typeMember = L"$type"_bstr, objectMember = L"$object"_bstr, valuesMember = L"values"_bstr;

// One instance lives in each running call of write() and ToObject(). The depth falls again when a
// call ends, but the number of objects keeps growing until the outermost call is over.
class Level {   // objects that contain themselves would be written for ever
public:
    Level() {
        // Depth 0 means a new outermost call, which starts counting afresh, even after an earlier
        // conversion has failed at the limit.
        objects = depth == 0 ? 1 : objects + 1;
        // Has to throw before depth is raised: no destructor runs for an object whose constructor
        // throws, so the count would stay too high on this thread.
        if (depth == NestingLimit || objects > maxObjects) throw ComError(E_FAIL);
        ++depth;
    }
    ~Level() { --depth; }
private:
    // Depth alone does not catch these: 20 such lists are only 20 deep but take 2^20 - 1 = 1048575
    // visits.
    static constexpr int maxObjects = 200000;  // lists that each hold the next one twice are practically endless, too
    // Separate for each thread, so conversions running at the same time do not use up each other's
    // limits.
    static inline thread_local int depth = 0, objects = 0;
};

template <class T> HRESULT newObject(ComPtr<T>& object) {
    // The class follows from the interface asked for: an array for IJSONArray, an object for
    // IJSONObject and IJSONObjectEx.
    return HxCreateInstance(std::same_as<T, IJSONArray> ? CLSID_JSONArray : CLSID_JSONObject, object);
}

BString typeNameOf(IUnknown* object) {
    BString name;
    // The result is not checked, because a failure that leaves the name empty leads on to the
    // class name below. If that cannot be had either, the empty string makes write() leave out
    // "$type".
    if (const auto serializer = query<IJSONRasterSerialize>(object)) serializer->get_TypeName(&name);
    if (!name.IsEmpty()) return name;
    GUID clsid{};
    const auto persist = query<IPersist>(object);
    return persist && persist->GetClassID(&clsid) >= 0 ? BString(ClassName(clsid)) : BString();
}

// Adds to what the target already holds, such as a "$type" put there by write(). At the first
// failure it stops, and the members copied so far remain.
HRESULT addMembers(IJSONObject* from, IJSONObject* to) {
    int32_t count = 0;
    RETURN_IF_FAILED(from->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(from->GetMember(i, &name, value.Out()));
        RETURN_IF_FAILED(to->PutValue(name, value));
    }
    return S_OK;
}

// Writes an object as a JSON value. Only nested objects specify their type: callers know that of the outermost one.
HRESULT write(IUnknown* object, bool isNested, Variant& value);

HRESULT writeValue(const Variant& value, Variant& jsonValue) {
    // IDispatch derives from IUnknown and both pointers share the same storage in the VARIANT, so
    // punkVal serves for either type. Objects met here are nested ones and therefore get a
    // "$type".
    if (value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) return write(value.punkVal, true, jsonValue);
    jsonValue = value;
    return S_OK;
}

// Writes the elements of any kind of array; S_FALSE if the object is not an array.
HRESULT writeElements(IUnknown* object, IJSONArray* list) {
    // writeEach refers to this variable, so each branch below has to set it before calling
    // writeEach.
    int32_t count = 0;
    // Fetches, converts and appends one element at a time and stops at the first failure; the list
    // then holds only the elements before it.
    const auto writeEach = [&](auto&& getElement) -> HRESULT {
        for (int32_t i = 0; i < count; ++i) {
            Variant value, jsonValue;
            RETURN_IF_FAILED(getElement(i, value));
            RETURN_IF_FAILED(writeValue(value, jsonValue));
            RETURN_IF_FAILED(list->AddValue(jsonValue));
        }
        return S_OK;
    };
    // The first interface that fits decides, so an object with several of them is written only
    // once, as the earliest kind in this order.
    if (const auto texts = query<IStringArray>(object)) {
        RETURN_IF_FAILED(texts->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) {
            value.vt = VT_BSTR;
            // Set to null so that the Variant does not hold a random pointer as its string if
            // get_Element fails.
            value.bstrVal = nullptr;
            return texts->get_Element(i, &value.bstrVal);
        });
    }
    if (const auto numbers = query<ILongArray>(object)) {
        RETURN_IF_FAILED(numbers->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) { value.vt = VT_I4; return numbers->get_Element(i, &value.lVal); });
    }
    if (const auto numbers = query<IDoubleArray>(object)) {
        RETURN_IF_FAILED(numbers->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) { value.vt = VT_R8; return numbers->get_Element(i, &value.dblVal); });
    }
    if (const auto values = query<IVariantArray>(object)) {
        RETURN_IF_FAILED(values->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) { return values->get_Element(i, value.Out()); });
    }
    // Wraps the element in a Variant, so that writeEach passes it on to write() like an object
    // from a variant array.
    const auto readObject = [](auto&& getElement, Variant& value) {
        ComPtr<IUnknown> elementObject;
        const HRESULT result = getElement(elementObject);
        value = Variant(elementObject);
        return result;
    };
    if (const auto objects = query<IArray>(object)) {
        RETURN_IF_FAILED(objects->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) {
            return readObject([&](ComPtr<IUnknown>& element) { return objects->get_Element(i, &element); }, value);
        });
    }
    if (const auto records = query<IPropertySetArray>(object)) {
        RETURN_IF_FAILED(records->get_Count(&count));
        return writeEach([&](int32_t i, Variant& value) {
            return readObject([&](ComPtr<IUnknown>& element) {
                ComPtr<IPropertySet> record;
                const HRESULT result = records->get_Element(i, &record);
                element = query<IUnknown>(record);
                return result;
            }, value);
        });
    }
    // This is a success code, which RETURN_IF_FAILED lets through; callers that need to know have
    // to compare with S_OK or S_FALSE.
    return S_FALSE;
}

// Fills json by the first interface that fits. read() tests for template, variable, serializer and
// geometry in the same order, so an object with more than one of them is read back the way it was
// written; keep the two in step. Returns S_FALSE, with nothing added, for an object that has none
// of these and is not an array.
HRESULT writeMembers(IUnknown* object, IJSONObjectEx* json) {
    if (const auto functionTemplate = query<IRasterFunctionTemplate>(object)) {
        ComPtr<IJSONObject> templateJson;
        RETURN_IF_FAILED(functionTemplate->ToJSON(&templateJson));
        return templateJson ? addMembers(templateJson.get(), json) : E_FAIL;
    }
    if (const auto variable = query<IRasterFunctionVariable>(object)) {
        BString name;
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        ComPtr<IStringArray> aliases;
        Variant value, jsonValue, names;
        RETURN_IF_FAILED(variable->get_Name(&name));
        RETURN_IF_FAILED(variable->get_IsDataset(&isDataset));
        RETURN_IF_FAILED(variable->get_Aliases(&aliases));
        RETURN_IF_FAILED(variable->get_Value(value.Out()));
        // The variable's value and aliases are both converted before the first member is put. A
        // plain string array comes back as a bare list, which is what readVariable() asks for with
        // GetArray.
        RETURN_IF_FAILED(write(query<IUnknown>(aliases).get(), true, names));
        RETURN_IF_FAILED(writeValue(value, jsonValue));
        RETURN_IF_FAILED(json->PutString(L"name"_bstr, name));
        RETURN_IF_FAILED(json->PutValue(L"isDataset"_bstr, Variant(isDataset != 0)));
        RETURN_IF_FAILED(json->PutValue(L"aliases"_bstr, names));
        return json->PutValue(L"value"_bstr, jsonValue);
    }
    // Writes straight into json, next to a "$type" that may already be there.
    if (const auto serializer = query<IJSONRasterSerialize>(object)) return serializer->SerializeJSONObject(nullptr, json);
    if (const auto geometry = query<IGeometry>(object)) {
        ComPtr<IJSONConverterGeometry> converter;
        ComPtr<IJSONObject> geometryJson;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONConverterGeometry, converter));
        RETURN_IF_FAILED(converter->ToJSON(geometry.get(), &geometryJson));
        return addMembers(geometryJson.get(), json);
    }
    ComPtr<IJSONArray> list;
    RETURN_IF_FAILED(newObject(list));
    const HRESULT result = writeElements(object, list.get());
    // Nothing is put unless all elements could be written; S_FALSE and errors go on to write().
    return result == S_OK ? json->PutArray(valuesMember, list.get()) : result;
}

// Leaves an empty value for a null object. Otherwise the result may be a JSON object, a bare list
// or, from a value holder, a plain value such as a number, so callers cannot count on an object.
HRESULT write(IUnknown* object, bool isNested, Variant& value) {
    const Level level;
    value = Variant();
    if (!object) return S_OK;
    // Existing JSON is passed on by reference, without a copy and without a "$type".
    if (query<IJSONObject>(object) || query<IJSONArray>(object)) { value = Variant(object); return S_OK; }
    // The same four interfaces that writeMembers() tries before arrays. They take precedence, so
    // an array or value holder that also has its own JSON form is written in that form.
    const bool hasOwnForm = query<IRasterFunctionTemplate>(object) || query<IRasterFunctionVariable>(object)
                            || query<IJSONRasterSerialize>(object) || query<IGeometry>(object);
    if (!hasOwnForm) {
        // The content takes the place of the holder, so reading gives back the content and not a
        // holder.
        if (const auto holder = query<IValueHolder>(object)) {
            Variant content;
            RETURN_IF_FAILED(holder->get_Value(content.Out()));
            return writeValue(content, value);
        }
        // A bare list is enough for strings and numbers. Other arrays become an object with
        // "$type" and "values", since their class could not be told from the elements.
        if (query<IStringArray>(object) || query<ILongArray>(object) || query<IDoubleArray>(object)) {
            ComPtr<IJSONArray> list;
            RETURN_IF_FAILED(newObject(list));
            RETURN_IF_FAILED(writeElements(object, list.get()));
            value = Variant(list); return S_OK;
        }
    }
    ComPtr<IJSONObjectEx> json;
    RETURN_IF_FAILED(newObject(json));
    // Without "$type", ToObject() needs the type name from its caller, or it fails.
    if (isNested) {
        const BString name = typeNameOf(object);
        if (!name.IsEmpty()) RETURN_IF_FAILED(json->PutString(typeMember, name));
    }
    const HRESULT result = writeMembers(object, json.get());
    if (result < 0) return result;
    // hasOwnForm is tested too because an object's own serializer may also return S_FALSE, and
    // what it wrote has to be kept.
    if (result == S_FALSE && !hasOwnForm) {   // neither an array nor an object with a JSON form
        if (const auto dataset = query<IDataset>(object)) {
            ComPtr<IName> name;
            // A dataset is represented by its name object. A name that is itself a dataset is
            // refused, as it could lead back here again and again.
            if (dataset->get_FullName(&name) < 0 || !name || query<IDataset>(name)) return E_NOINTERFACE;
            return write(query<IUnknown>(name).get(), isNested, value);
        }
        std::string bytes;
        RETURN_IF_FAILED(objectToBase64(object, bytes));
        // A fresh object drops the "$type" put above: the base64 form stands alone, and read()
        // looks for it first.
        RETURN_IF_FAILED(newObject(json));
        RETURN_IF_FAILED(json->PutString(objectMember, BString(String816(std::string_view(bytes)))));
    }
    value = Variant(json);
    return S_OK;
}

// Fills an array with the elements in "values".
HRESULT readElements(IUnknown* target, IJSONObject* json, IRasterJSONConverter* converter) {
    ComPtr<IJSONArray> list;
    int32_t count = 0;
    if (json->GetArray(valuesMember, &list, nullptr) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(list->get_Count(&count));
    // Queried once, before the loop; each element then goes to the first of these that the target
    // supports.
    const auto values = query<IVariantArray>(target);
    const auto objects = query<IArray>(target);
    const auto records = query<IPropertySetArray>(target);
    const auto texts = query<IStringArray>(target);
    const auto longs = query<ILongArray>(target);
    const auto doubles = query<IDoubleArray>(target);
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        RETURN_IF_FAILED(list->GetValue(i, value.Out(), nullptr));
        // An element that is a JSON object becomes a real object if its "$type" or "$object"
        // allows it. If that fails, it stays JSON, which a variant array can still hold.
        if (const auto member = query<IJSONObject>(value.Object())) {
            ComPtr<IUnknown> object;
            if (converter->ToObject(member.get(), nullptr, &object) == S_OK) value = Variant(object);
        }
        const auto object = value.Object();
        if (values) { RETURN_IF_FAILED(values->Add(value)); }
        else if (objects) {
            // JSON null adds a null element, while text or a number in an array of objects is an
            // error.
            if (!object && value.vt != VT_NULL) return E_FAIL;
            RETURN_IF_FAILED(objects->Add(object.get()));
        }
        else if (records) {
            const auto record = query<IPropertySet>(object);
            if (!record && value.vt != VT_NULL) return E_FAIL;
            RETURN_IF_FAILED(records->Add(record.get()));
        }
        else if (texts) {
            if (value.vt != VT_BSTR) return E_FAIL;
            RETURN_IF_FAILED(texts->Add(value.bstrVal));
        }
        else if (longs) {
            // Only 32-bit integers pass here; nothing is rounded or cut off.
            if (value.vt != VT_I4) return E_FAIL;
            RETURN_IF_FAILED(longs->Add(value.lVal));
        }
        else if (doubles) {
            // Takes integers as well, so 2 is added as 2.0.
            if (!value.IsNumeric()) return E_FAIL;
            RETURN_IF_FAILED(doubles->Add(double(value)));
        }
        else return E_NOINTERFACE;
    }
    return S_OK;
}

// Finds the function class for a type name. An unknown name, or a class that cannot be created, is
// answered with S_FALSE and a null function, not with an error.
class FunctionTemplateMapper final : public ComObject<FunctionTemplateMapper, IRasterFunctionTemplateMapper> {
public:
    HRESULT CreateFunction(BSTR typeName, IRasterFunction** function) override {
        RETURN_IF_FAILED(answer(nullptr, function));
        GUID clsid{};
        // "None" is no registered class name but stands for the identity function, in upper or
        // lower case, so it is handled before the lookup.
        if (CompareNoCase(typeName, L"None") == 0) clsid = CLSID_IdentityFunction;
        else if (!typeName || !*typeName || CLSIDFromProgID(typeName, &clsid) < 0) return S_FALSE;
        ComPtr<IRasterFunction> newFunction;
        if (HxCreateInstance(clsid, newFunction) < 0) return S_FALSE;
        *function = newFunction.detach();
        return S_OK;
    }
};

// Holds no state between calls. The work runs inside guarded because write() and Level can throw,
// while COM callers expect a result code.
class RasterJSONConverter final : public ComObject<RasterJSONConverter, IRasterJSONConverter> {
public:
    HRESULT WriteObject(IJSONObjectEx* json, BSTR key, IUnknown* object) override {
        if (!json) return E_INVALIDARG;
        // Without an object no member is added, not even a null one.
        if (!object) return S_OK;
        return guarded([&]() -> HRESULT {
            Variant value;
            RETURN_IF_FAILED(write(object, true, value));
            return json->PutValue(key, value);
        });
    }

    HRESULT ToJSON(IUnknown* object, IJSONObject** json) override {
        RETURN_IF_FAILED(answer(nullptr, json));
        if (!object) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            Variant value;
            RETURN_IF_FAILED(write(object, false, value));
            auto result = query<IJSONObject>(value.Object());
            // The JSON must be an object at the top, so a string array with "a" and "b" becomes
            // {"values":["a","b"]}, the form that readElements() takes.
            if (!result) {   // a plain value or list
                RETURN_IF_FAILED(newObject(result));
                RETURN_IF_FAILED(result->PutValue(valuesMember, value));
            }
            *json = result.detach();
            return S_OK;
        });
    }

    // typeName may be null if the JSON has a "$type". Elements and variable values come back
    // through this method, so Level also counts nested JSON.
    HRESULT ToObject(IJSONObject* json, BSTR typeName, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        if (!json) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            const Level level;
            ComPtr<IUnknown> result;
            RETURN_IF_FAILED(this->read(json, typeName, result));
            // read() can succeed without an object, for instance when the geometry converter
            // delivers no shape.
            if (!result) return E_FAIL;
            *object = result.detach();
            return S_OK;
        });
    }

    // Accepted without effect: no conversion here depends on it.
    HRESULT put_TemplateMode(VARIANT_BOOL) override { return S_OK; }
    HRESULT get_FunctionTemplateMapper(IUnknown** mapper) override {
        RETURN_IF_FAILED(answer(nullptr, mapper));
        return guarded([&] { *mapper = query<IUnknown>(makeObject<FunctionTemplateMapper>()).detach(); });
    }

private:
    HRESULT read(IJSONObject* json, const wchar_t* expectedType, ComPtr<IUnknown>& object) {
        BString type, bytes;
        // Tested before any type, because write() puts no "$type" next to "$object".
        if (json->GetString(objectMember, &bytes, nullptr) == S_OK) return objectFromBase64(bytes, object);
        json->GetString(typeMember, &type, nullptr);
        const bool isExpected = expectedType && *expectedType;
        // Without "$type" the caller has to name the type; if both are given they must agree,
        // apart from case. "$type" alone is enough.
        if (type.IsEmpty() ? !isExpected : isExpected && CompareNoCase(type, expectedType) != 0) return E_FAIL;
        GUID clsid{};
        if (CLSIDFromProgID(type.IsEmpty() ? expectedType : static_cast<const wchar_t*>(type), &clsid) < 0) return REGDB_E_CLASSNOTREG;
        ComPtr<IUnknown> target;
        RETURN_IF_FAILED(HxCreateInstance(clsid, target));

        ComPtr<IClone> copy;
        // Works on a clone, because removing "$type" below would otherwise change the caller's
        // JSON.
        RETURN_IF_FAILED(query<IClone>(json) ? query<IClone>(json)->Clone(&copy) : E_INVALIDARG);
        const auto content = query<IJSONObjectEx>(copy);
        if (!content) return E_INVALIDARG;
        // Leaves the members that the object itself wrote, without the one added by write().
        content->Remove(typeMember);

        HRESULT result = E_NOINTERFACE;
        if (const auto functionTemplate = query<IRasterFunctionTemplate>(target)) {
            result = functionTemplate->FromJSON(content.get(), makeObject<FunctionTemplateMapper>().get());
            // For a template, a success code other than S_OK counts as failure too.
            if (result > 0) result = E_FAIL;
        }
        else if (const auto variable = query<IRasterFunctionVariable>(target)) result = readVariable(content.get(), variable.get());
        else if (const auto target2 = query<IJSONRasterSerialize>(target)) result = target2->DeserializeJSONObject(nullptr, content.get());
        else if (const auto geometry = query<IGeometry>(target)) {
            // The object created above only tells which type of geometry is wanted. The converter
            // makes a new one, which takes its place as the result.
            norvGeometryType geometryType{};
            ComPtr<IJSONConverterGeometry> converter;
            ComPtr<IGeometry> shape;
            RETURN_IF_FAILED(geometry->get_GeometryType(&geometryType));
            RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONConverterGeometry, converter));
            result = converter->ToGeometry(content.get(), geometryType, 0, 0, &shape);
            target = query<IUnknown>(shape);
        }
        else result = readElements(target.get(), content.get(), this);
        if (result < 0) return result;
        object = target;
        return S_OK;
    }

    HRESULT readVariable(IJSONObject* json, IRasterFunctionVariable* variable) {
        BString name;
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        ComPtr<IJSONArray> names;
        ComPtr<IStringArray> aliases;
        Variant value;
        // The results are ignored on purpose: a missing member leaves the empty name, false or the
        // empty value set above.
        json->GetString(L"name"_bstr, &name, nullptr);
        json->GetBoolean(L"isDataset"_bstr, &isDataset, nullptr);
        json->GetValue(L"value"_bstr, value.Out(), nullptr);
        // Undoes the writing of an empty value, which has no JSON form other than null.
        if (value.vt == VT_NULL) value = Variant();
        // As in readElements(), an object that cannot be converted stays JSON.
        if (const auto member = query<IJSONObject>(value.Object())) {
            ComPtr<IUnknown> object;
            if (ToObject(member.get(), nullptr, &object) == S_OK) value = Variant(object);
        }
        RETURN_IF_FAILED(variable->put_Name(name));
        RETURN_IF_FAILED(variable->put_IsDataset(isDataset));
        RETURN_IF_FAILED(variable->put_Value(value));
        // Aliases are optional: without them, or without a list to put them in, the variable is
        // complete. They are added to the list the variable already has.
        if (json->GetArray(L"aliases"_bstr, &names, nullptr) != S_OK || variable->get_Aliases(&aliases) < 0 || !aliases) return S_OK;
        int32_t count = 0;
        RETURN_IF_FAILED(names->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            BString alias;
            // An element that cannot be had as a string is skipped, without failing the whole
            // variable.
            if (names->GetString(i, &alias, nullptr) == S_OK) RETURN_IF_FAILED(aliases->Add(alias));
        }
        return S_OK;
    }
};

const RegisterClass<RasterJSONConverter> registration{CLSID_RasterJSONConverter, L"RasterJSONConverter"};

}

}
