/*
 * Holds JSON documents in memory as objects and arrays of Value variants. Text enters through
 * parse, where Builder assembles the tree from parser events, and VARIANTs enter through
 * Value::from. Shared typed getters read the values, and the two Value::write methods walk the
 * tree to produce text or calls to an IJSONWriter. Nested containers are held by reference and
 * shared until deepCopy duplicates them. Because the walks are recursive, Builder limits the
 * nesting, and put and add refuse a value that is too deep or contains its own target.
 */
#include "objects/json/JsonDocument.h"
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>
#include "com/nesting.h"
#include "halvex/text.h"

inline namespace tessarin {

namespace json_document {

namespace {

constexpr size_t maxDepth = NestingLimit;

// The unchecked cast relies on what Value::from and Builder store: containers created here, or a
// parsed copy of a foreign one. Storing any other implementation of the interface would break it.
const Object& objectOf(const ComPtr<IJSONObject>& object) { return static_cast<const Object&>(*object); }
const Array& arrayOf(const ComPtr<IJSONArray>& array) { return static_cast<const Array&>(*array); }

// Builds the document from the parser's events. Each value is added to the innermost open container.
class Builder {
public:
    using number_integer_t = nlohmann::json::number_integer_t;
    using number_unsigned_t = nlohmann::json::number_unsigned_t;
    using number_float_t = nlohmann::json::number_float_t;
    using string_t = nlohmann::json::string_t;
    using binary_t = nlohmann::json::binary_t;

    Value root;

    bool null() { return add(Value()); }
    bool boolean(bool value) { return add(Value(value)); }
    bool number_integer(number_integer_t value) { return addInteger(value); }
    bool number_unsigned(number_unsigned_t value) { return addInteger(value); }
    // The parser reports fractions and exponents here, but also integers too large for 64 bits.
    // Those have neither a point nor an e, so their text is kept: 123456789012345678901 is written
    // back digit for digit, although its double is rounded.
    bool number_float(number_float_t value, const string_t& text) {
        const bool isInteger = text.find_first_of(".eE") == string_t::npos;
        return add(Value(Number{value, isInteger ? text : string_t()}));
    }
    bool string(string_t& text) { return add(Value(BString(String816(std::string_view(text))))); }
    // JSON text has no binary values, but the parser's handler interface requires the method.
    bool binary(binary_t&) { return false; }
    bool start_object(size_t) { return start(Value(ComPtr<IJSONObject>(makeObject<Object>()))); }
    bool start_array(size_t) { return start(Value(ComPtr<IJSONArray>(makeObject<Array>()))); }
    bool key(string_t& text) { name = BString(String816(std::string_view(text))); return true; }
    bool end_object() { openContainers.pop_back(); return true; }
    bool end_array() { openContainers.pop_back(); return true; }
    // Returning false ends the parse, so that bad text shows up as the result of sax_parse and not
    // as an exception.
    template <class Exception> bool parse_error(size_t, const std::string&, const Exception&) { return false; }

private:
    // Integers that fit 32 bits become int32_t, and larger ones a Number with the exact digits
    // beside the double: 2147483647 is the last of the first kind, 2147483648 the first of the
    // second. The lower bound is skipped for unsigned types, where INT32_MIN would convert to a
    // huge number and fail every small value.
    template <class T> bool addInteger(T value) {
        if (value <= T(INT32_MAX) && (std::is_unsigned_v<T> || value >= T(INT32_MIN))) return add(Value(int32_t(value)));
        return add(Value(Number{double(value), std::to_string(value)}));
    }
    // With no container open the value is the root itself, so parse also accepts a plain value
    // such as 5. Object::Parse and Array::Parse then turn it down.
    bool add(Value value) {
        if (openContainers.empty()) root = std::move(value);
        else if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&openContainers.back().content))
            const_cast<Object&>(objectOf(*object)).members.set(name, std::move(value));
        else const_cast<Array&>(arrayOf(std::get<ComPtr<IJSONArray>>(openContainers.back().content))).elements.push_back(std::move(value));
        return true;
    }
    bool start(Value container) {
        // Returning false here rejects the whole text, so no more than maxDepth containers are
        // ever open.
        if (openContainers.size() >= maxDepth) return false;
        // Parent and stack refer to the same container, so what is added through the stack later
        // appears in the tree. Adding comes before pushing, or the container would be added to
        // itself.
        add(container);
        openContainers.push_back(std::move(container));
        return true;
    }
    std::vector<Value> openContainers;
    // The latest key. One field is enough for all levels, because a nested object is added to its
    // parent under this name before its own keys overwrite it.
    BString name;
};

// The tree is built aside in Builder and moved over at the end, so a failure leaves root as it
// was.
bool parse(const wchar_t* text, Value& root) {
    if (!text) return false;
    if (*text == 0xFEFF) ++text;
    const std::string bytes = String816Helper::convert(text);
    Builder builder;
    if (!nlohmann::json::sax_parse(bytes, &builder)) return false;
    root = std::move(builder.root);
    return true;
}

bool isContainer(const Value& value) {
    return std::holds_alternative<ComPtr<IJSONObject>>(value.content) || std::holds_alternative<ComPtr<IJSONArray>>(value.content);
}

// The nesting depth of a value, 0 for plain ones; more than `maxDepth` if it contains the unwanted object or array.
size_t depthOf(const Value& value, const void* unwanted, size_t level = 0) {
    // One level past the limit is enough for the callers' comparison, and stopping there bounds
    // the recursion.
    if (level > maxDepth) return level;
    size_t depth = level;
    const auto visit = [&](const Value& child) { depth = std::max(depth, depthOf(child, unwanted, level + 1)); };
    if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&value.content)) {
        if (object->get() == unwanted) return maxDepth + 1;
        // An empty container already counts as a level: 5 has depth 0, [] has 1 and [[5]] has 2.
        depth = level + 1;
        // Plain members are skipped, as they add nothing to the level just counted.
        for (const auto& member : objectOf(*object).members) if (isContainer(member.value)) visit(member.value);
    }
    else if (const auto* array = std::get_if<ComPtr<IJSONArray>>(&value.content)) {
        if (array->get() == unwanted) return maxDepth + 1;
        depth = level + 1;
        for (const Value& element : arrayOf(*array).elements) if (isContainer(element)) visit(element);
    }
    return depth;
}

// The flag is optional, and callers that pass null for it can tell the two cases apart by S_OK and
// S_FALSE.
HRESULT returnFound(bool isFound, VARIANT_BOOL* found) {
    if (found) *found = isFound ? VARIANT_TRUE : VARIANT_FALSE;
    return isFound ? S_OK : S_FALSE;
}

// The typed getters of objects and arrays. value is null if there is no such member or element.
HRESULT readValue(const Value* value, VARIANT* target, VARIANT_BOOL* found) {
    // As in the other getters below, the target is written only if a value was found. A caller can
    // therefore set a default first, as numberOf in the geometry converter does with NaN.
    if (!target) return E_POINTER;
    return guarded([&] {
        if (value) *target = value->toVariant().Detach();
        return returnFound(value, found);
    });
}
// Numbers and booleans are found too, in the form isText gives them, whereas null and containers
// are not.
HRESULT readString(const Value* value, BSTR* target, VARIANT_BOOL* found) {
    if (!target) return E_POINTER;
    return guarded([&] {
        BString text;
        const bool isFound = value && value->isText(text);
        if (isFound) *target = text.Detach();
        return returnFound(isFound, found);
    });
}
// Unlike readString this converts nothing: the number 1 or the text "true" counts as not found.
HRESULT readBoolean(const Value* value, VARIANT_BOOL* target, VARIANT_BOOL* found) {
    if (!target) return E_POINTER;
    const bool* boolean = value ? std::get_if<bool>(&value->content) : nullptr;
    if (boolean) *target = *boolean ? VARIANT_TRUE : VARIANT_FALSE;
    return returnFound(boolean, found);
}
HRESULT readLong(const Value* value, int32_t* target, VARIANT_BOOL* found) {
    return target ? returnFound(value && value->isLong(*target), found) : E_POINTER;
}
HRESULT readDouble(const Value* value, double* target, VARIANT_BOOL* found) {
    return target ? returnFound(value && value->isDouble(*target), found) : E_POINTER;
}
template <class T> HRESULT readContainer(const Value* value, T** target, VARIANT_BOOL* found) {
    if (!target) return E_POINTER;
    const auto* container = value ? std::get_if<ComPtr<T>>(&value->content) : nullptr;
    // The caller receives the stored container, not a copy, so changes made to it appear in this
    // document.
    if (container) container->copyTo(target);
    return returnFound(container, found);
}

HRESULT textOf(const Value& value, int32_t indentation, bool escape, BSTR* text) {
    if (!text) return E_POINTER;
    *text = nullptr;
    return guarded([&] {
        JsonText jsonText(indentation, escape);
        value.write(nullptr, jsonText);
        *text = String816(std::string_view(jsonText.take())).ToBSTR();
        // A null result here means the string could not be allocated; throwing hands this to
        // guarded like the other failures.
        if (!*text) throw std::bad_alloc();
    });
}

// A temporary value that refers to an object or array.
template <class T, class Self> Value asValue(const Self* self) { return Value(ComPtr<T>(const_cast<Self*>(self))); }

}

// Unwraps references and arrays by recursion and reduces plain types to the few kinds a Value
// holds; types without a counterpart give E_INVALIDARG. Objects and arrays of this implementation
// are stored by reference, so the caller and the document go on sharing them.
HRESULT Value::from(const VARIANT& value, Value& result) {
    // A variant reference is followed only if it does not lead to another one, so a variant that
    // points to itself cannot cause endless recursion.
    if (value.vt == (VT_BYREF | VT_VARIANT)) return value.pvarVal->vt == value.vt ? E_INVALIDARG : from(*value.pvarVal, result);
    if (value.vt & VT_ARRAY) {
        const auto array = makeObject<Array>();
        RETURN_IF_FAILED(eachElement(value, [&](const VARIANT& element) {
            Value jsonElement;
            const HRESULT status = from(element, jsonElement);
            if (status >= 0) array->elements.push_back(std::move(jsonElement));
            return status;
        }));
        // Assigned only after the elements were converted, so a failing one does not leave a
        // partial array in result.
        result = Value(ComPtr<IJSONArray>(array));
        return S_OK;
    }
    if (value.vt & VT_BYREF) return from(ownedValue(value), result);
    const auto fromInteger = [&](auto number) {
        // The sign selects the 64-bit type for the comparison, which keeps large unsigned numbers
        // from turning negative. Thus -5 becomes an int32_t, while 3000000000 becomes a Number
        // with its digits.
        if (number >= decltype(number)(0) ? uint64_t(number) <= INT32_MAX : int64_t(number) >= INT32_MIN) result = Value(int32_t(number));
        else result = Value(Number{double(number), std::to_string(number)});
        return S_OK;
    };
    const auto fromFloat = [&](auto number) {
        // JSON has no notation for NaN or infinity, so they become null.
        if (!std::isfinite(number)) result = Value();
        else {
            const std::string text = numberText(number);   // a float is converted by its shortest text: 0.1f to 0.1
            double decimal = 0;
            std::from_chars(text.data(), text.data() + text.size(), decimal);
            // The digits stay empty, which tells the writers to make the text from the double.
            result = Value(Number{decimal, {}});
        }
        return S_OK;
    };
    switch (value.vt) {
        case VT_EMPTY: case VT_NULL: result = Value(); return S_OK;
        case VT_I1: return fromInteger(value.cVal);
        case VT_UI1: return fromInteger(value.bVal);
        case VT_I2: return fromInteger(value.iVal);
        case VT_UI2: return fromInteger(value.uiVal);
        case VT_I4: case VT_INT: return fromInteger(value.lVal);
        case VT_UI4: case VT_UINT: return fromInteger(value.ulVal);
        case VT_I8: return fromInteger(value.llVal);
        case VT_UI8: return fromInteger(value.ullVal);
        case VT_R4: return fromFloat(value.fltVal);
        // A date is a double that counts days and is stored as that plain number, so it does not
        // come back as a date.
        case VT_R8: case VT_DATE: return fromFloat(value.dblVal);
        case VT_BOOL: result = Value(value.boolVal != 0); return S_OK;
        // By convention a null BSTR is an empty string, so it must not become a JSON null.
        case VT_BSTR: result = Value(BString(value.bstrVal ? value.bstrVal : L"")); return S_OK;
        case VT_UNKNOWN: {
            if (!value.punkVal) { result = Value(); return S_OK; }
            if (const auto object = query<IJSONObject>(value.punkVal)) {
                if (dynamic_cast<Object*>(object.get())) { result = Value(object); return S_OK; }
                BString text;   // a third-party object is copied
                RETURN_IF_FAILED(object->ToText(0, &text));
                return parse(text, result) ? S_OK : E_INVALIDARG;
            }
            if (const auto array = query<IJSONArray>(value.punkVal)) {
                if (dynamic_cast<Array*>(array.get())) { result = Value(array); return S_OK; }
                BString text;
                RETURN_IF_FAILED(array->ToText(0, &text));
                return parse(text, result) ? S_OK : E_INVALIDARG;
            }
            return E_INVALIDARG;
        }
        default: return E_INVALIDARG;
    }
}

Variant Value::toVariant() const {
    struct Convert {
        Variant operator()(std::nullptr_t) const { Variant none; none.vt = VT_NULL; return none; }
        Variant operator()(bool value) const { return Variant(value); }
        Variant operator()(int32_t value) const { return Variant(value); }
        // Only the double is handed over, so integers beyond 53 bits can lose their last digits:
        // 9007199254740993 arrives as 9007199254740992. GetString still gives all of them.
        Variant operator()(const Number& number) const { return Variant(number.value); }
        Variant operator()(const BString& text) const { return Variant(static_cast<const wchar_t*>(text)); }
        // Containers travel as IUnknown because that is the form Value::from accepts, so a value
        // read here can be put into another document.
        Variant operator()(const ComPtr<IJSONObject>& object) const { return Variant(query<IUnknown>(object)); }
        Variant operator()(const ComPtr<IJSONArray>& array) const { return Variant(query<IUnknown>(array)); }
    };
    return std::visit(Convert(), content);
}

// Gives the plain values other than null as text, preferring a number's kept digits over its
// double. For null, objects and arrays it answers false and leaves the argument alone.
bool Value::isText(BString& text) const {
    if (const auto* string = std::get_if<BString>(&content)) text = *string;
    else if (const auto* boolean = std::get_if<bool>(&content)) text = BString(*boolean ? L"true" : L"false");
    else if (const auto* number = std::get_if<int32_t>(&content)) text = BString(std::to_wstring(*number).c_str());
    else if (const auto* number = std::get_if<Number>(&content))
        text = BString(String816(number->digits.empty() ? numberText(number->value) : number->digits));
    else return false;
    return true;
}
bool Value::isLong(int32_t& value) const {
    if (const auto* number = std::get_if<int32_t>(&content)) { value = *number; return true; }
    const auto* number = std::get_if<Number>(&content);
    // The range is tested before the cast, which would be undefined outside int32_t, and in a form
    // that NaN fails. So 7.0 is read as 7, but 7.5 and 3000000000 are refused.
    if (!number || !(number->value >= INT32_MIN && number->value <= INT32_MAX) || number->value != std::trunc(number->value)) return false;
    value = int32_t(number->value);
    return true;
}
bool Value::isDouble(double& value) const {
    if (const auto* number = std::get_if<int32_t>(&content)) { value = *number; return true; }
    if (const auto* number = std::get_if<Number>(&content)) { value = number->value; return true; }
    return false;
}

// The copy constructors of Object and Array call this again for their children, so the whole tree
// is duplicated and shares no container with the source.
const Value Value::deepCopy() const {
    if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&content))
        return Value(ComPtr<IJSONObject>(makeObject<Object>(objectOf(*object))));
    if (const auto* array = std::get_if<ComPtr<IJSONArray>>(&content)) return Value(ComPtr<IJSONArray>(makeObject<Array>(arrayOf(*array))));
    return *this;
}
bool Value::equals(const Value& other) const {
    double a = 0, b = 0;
    // Numbers must be of the same stored kind as well as equal: a parsed 1 is an int32_t and a
    // parsed 1.0 a Number, so they differ.
    if (isDouble(a)) return other.isDouble(b) && a == b && content.index() == other.content.index();
    if (content.index() != other.content.index()) return false;
    if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&content))
        return objectOf(*object).equals(objectOf(std::get<ComPtr<IJSONObject>>(other.content)));
    if (const auto* array = std::get_if<ComPtr<IJSONArray>>(&content))
        return arrayOf(*array).equals(arrayOf(std::get<ComPtr<IJSONArray>>(other.content)));
    if (const auto* text = std::get_if<BString>(&content)) return *text == std::get<BString>(other.content);
    if (const auto* boolean = std::get_if<bool>(&content)) return *boolean == std::get<bool>(other.content);
    // Only null is left, and the equal index already shows that both values are null.
    return true;
}

void Value::write(const wchar_t* name, JsonText& text) const {
    // put and add examine only the value being added, so a tree can still grow deeper through its
    // inner containers. This check ends the recursion with an error in that case.
    if (text.depth() > maxDepth) throw ComError(E_FAIL);
    if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&content)) {
        text.begin(name, '{');
        for (const auto& member : objectOf(*object).members) member.value.write(member.name, text);
        text.end('{');
    }
    else if (const auto* array = std::get_if<ComPtr<IJSONArray>>(&content)) {
        text.begin(name, '[');
        for (const Value& element : arrayOf(*array).elements) element.write(nullptr, text);
        text.end('[');
    }
    else if (const auto* string = std::get_if<BString>(&content)) text.text(name, *string);
    else if (const auto* number = std::get_if<Number>(&content))
        text.literal(name, number->digits.empty() ? numberText(number->value) : number->digits);
    else if (const auto* number = std::get_if<int32_t>(&content)) text.literal(name, std::to_string(*number));
    else if (const auto* boolean = std::get_if<bool>(&content)) text.literal(name, *boolean ? "true" : "false");
    else text.literal(name, "null");
}

// Replays the tree as calls to the writer, with a null label for array elements. The first failing
// call ends the walk, and containers begun by then are not ended.
HRESULT Value::write(const wchar_t* name, IJSONWriter* writer) const {
    const BSTR label = const_cast<BSTR>(name);
    if (const auto* object = std::get_if<ComPtr<IJSONObject>>(&content)) {
        RETURN_IF_FAILED(writer->BeginObject(label));
        for (const auto& member : objectOf(*object).members) RETURN_IF_FAILED(member.value.write(member.name, writer));
        return writer->EndObject();
    }
    if (const auto* array = std::get_if<ComPtr<IJSONArray>>(&content)) {
        RETURN_IF_FAILED(writer->BeginArray(label));
        for (const Value& element : arrayOf(*array).elements) RETURN_IF_FAILED(element.write(nullptr, writer));
        return writer->EndArray();
    }
    // Since plain values go out as VARIANTs, a large integer reaches the writer as a double,
    // unlike in the text form.
    return writer->WriteValue(label, toVariant());
}

// Copying the member list alone would share the nested containers, and a change in the copy would
// then show in the original.
Object::Object(const Object& other) : PersistentObject(), members(other.members), escapeText(other.escapeText) {
    for (auto& member : members) member.value = member.value.deepCopy();
}
// Members are matched by name, so their order does not count: {"a":1,"b":2} equals {"b":2,"a":1}.
// The size check is needed to notice extra members in the other object.
bool Object::equals(const Object& other) const {
    if (members.size() != other.members.size()) return false;
    for (const auto& member : members) {
        const Value* match = other.members.find(member.name);
        if (!match || !member.value.equals(*match)) return false;
    }
    return true;
}
// A stream that cannot be read leaves the members alone, but text that cannot be parsed empties
// the object and gives E_FAIL.
HRESULT Object::load(IStream* stream) {
    String text;
    RETURN_IF_FAILED(HxStreamRead(stream, text));
    return Parse(const_cast<BSTR>(static_cast<const wchar_t*>(text))) < 0 ? E_FAIL : S_OK;
}
// escapeText is not consulted here, so the stream receives the default form of JsonText.
HRESULT Object::save(IStream* stream) const {
    JsonText text;
    asValue<IJSONObject>(this).write(nullptr, text);
    return HxStreamWrite(stream, String816(std::string_view(text.take())));
}
HRESULT Object::Parse(BSTR text) {
    return guarded([&]() -> HRESULT {
        Value root;
        // The old members are taken out before parsing, so after a failure the object is empty and
        // does not keep its earlier content.
        const auto oldMembers = std::exchange(members, {});
        const bool isObject = parse(text, root) && std::holds_alternative<ComPtr<IJSONObject>>(root.content);
        // The parsed root is discarded after this, so its members can be moved instead of copied.
        if (isObject) members = std::move(const_cast<Object&>(objectOf(std::get<ComPtr<IJSONObject>>(root.content))).members);
        return isObject ? S_OK : E_INVALIDARG;
    });
}
HRESULT Object::get_Count(int32_t* count) { return answer(int32_t(members.size()), count); }
HRESULT Object::GetMember(int32_t index, BSTR* name, VARIANT* value) {
    // Both outputs are cleared before the index is checked, so a bad index leaves the caller
    // nothing to free.
    if (!name || !value) return E_POINTER;
    *name = nullptr;
    VariantInit(value);
    if (index < 0 || size_t(index) >= members.size()) return E_INVALIDARG;
    return guarded([&] {
        // The name is copied first and handed over last, so an exception from either conversion
        // leaves both outputs empty.
        BString text = members[index].name;
        *value = members[index].value.toVariant().Detach();
        *name = text.Detach();
    });
}
// An unknown name makes find return null, which the shared getters report as S_FALSE and not as an
// error.
HRESULT Object::GetValue(BSTR name, VARIANT* value, VARIANT_BOOL* found) { return readValue(members.find(name), value, found); }
HRESULT Object::GetString(BSTR name, BSTR* value, VARIANT_BOOL* found) { return readString(members.find(name), value, found); }
HRESULT Object::GetBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) { return readBoolean(members.find(name), value, found); }
HRESULT Object::GetLong(BSTR name, int32_t* value, VARIANT_BOOL* found) { return readLong(members.find(name), value, found); }
HRESULT Object::GetDouble(BSTR name, double* value, VARIANT_BOOL* found) { return readDouble(members.find(name), value, found); }
HRESULT Object::GetObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) { return readContainer(members.find(name), value, found); }
HRESULT Object::GetArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) { return readContainer(members.find(name), value, found); }
// A member that holds null exists as well; only an absent name gives false.
HRESULT Object::Exists(BSTR name, VARIANT_BOOL* exists) { return answer(members.find(name) != nullptr, exists); }
HRESULT Object::put(const wchar_t* name, const VARIANT& value) {
    return guarded([&]() -> HRESULT {
        Value newValue;
        RETURN_IF_FAILED(Value::from(value, newValue));
        // This object adds a level of its own, so the value must stay below the limit. The same
        // test refuses a value that is or contains this object, because such a cycle would keep
        // its own references alive and never be freed.
        if (depthOf(newValue, static_cast<IJSONObject*>(this)) >= maxDepth) return E_INVALIDARG;
        members.set(name, std::move(newValue));
        return S_OK;
    });
}
HRESULT Object::PutValue(BSTR name, VARIANT value) { return put(name, value); }
// Skips the check in put, since a string can neither nest nor contain this object. A null BSTR is
// stored as an empty string.
HRESULT Object::PutString(BSTR name, BSTR value) { return guarded([&] { members.set(name, Value(BString(value ? value : L""))); }); }
// A null pointer is an error here, whereas PutValue stores a null VT_UNKNOWN as JSON null.
HRESULT Object::PutObject(BSTR name, IJSONObject* value) { return value ? put(name, Variant(query<IUnknown>(value))) : E_INVALIDARG; }
HRESULT Object::PutArray(BSTR name, IJSONArray* value) { return value ? put(name, Variant(query<IUnknown>(value))) : E_INVALIDARG; }
// The caller gets the very object that was stored and can fill it afterwards, as writeReference in
// the geometry converter does.
HRESULT Object::AddNewObject(BSTR name, IJSONObject** value) {
    RETURN_IF_FAILED(answer(nullptr, value));
    return guarded([&] {
        const ComPtr<IJSONObject> newObject = makeObject<Object>();
        members.set(name, Value(newObject));
        return newObject.copyTo(value);
    });
}
// An absent name gives S_FALSE, so callers that test only for failure may remove a member without
// looking for it first.
HRESULT Object::Remove(BSTR name) {
    const int32_t index = members.indexOf(name);
    return index < 0 ? S_FALSE : guarded([&] { members.erase(index); });
}
HRESULT Object::put_EscapeText(VARIANT_BOOL escape) { escapeText = escape != 0; return S_OK; }
// The setting of this object governs the entire text; the escapeText of nested containers has no
// effect.
HRESULT Object::ToText(int32_t indentation, BSTR* text) { return textOf(asValue<IJSONObject>(this), indentation, escapeText, text); }
HRESULT Object::Write(IJSONWriter* writer) {
    return writer ? guarded([&] { return asValue<IJSONObject>(this).write(nullptr, writer); }) : E_INVALIDARG;
}

// Nested containers are cloned for the same reason as in Object, so that the two arrays do not
// share them.
Array::Array(const Array& other) : PersistentObject(), elements(other.elements), escapeText(other.escapeText) {
    for (Value& element : elements) element = element.deepCopy();
}
bool Array::equals(const Array& other) const {
    // With both end iterators given, arrays of different length are unequal. Order counts here:
    // [1,2] differs from [2,1].
    return std::equal(elements.begin(), elements.end(), other.elements.begin(), other.elements.end(),
                      [](const Value& a, const Value& b) { return a.equals(b); });
}
HRESULT Array::load(IStream* stream) {
    String text;
    RETURN_IF_FAILED(HxStreamRead(stream, text));
    return Parse(const_cast<BSTR>(static_cast<const wchar_t*>(text))) < 0 ? E_FAIL : S_OK;
}
HRESULT Array::save(IStream* stream) const {
    JsonText text;
    asValue<IJSONArray>(this).write(nullptr, text);
    return HxStreamWrite(stream, String816(std::string_view(text.take())));
}
HRESULT Array::Parse(BSTR text) {
    return guarded([&]() -> HRESULT {
        Value root;
        const auto oldElements = std::exchange(elements, {});
        // Valid JSON is not enough: a root such as {} or 5 is refused too, and the array is then
        // left empty.
        const bool isArray = parse(text, root) && std::holds_alternative<ComPtr<IJSONArray>>(root.content);
        if (isArray) elements = std::move(const_cast<Array&>(arrayOf(std::get<ComPtr<IJSONArray>>(root.content))).elements);
        return isArray ? S_OK : E_INVALIDARG;
    });
}
HRESULT Array::get_Count(int32_t* count) { return answer(int32_t(elements.size()), count); }
// Elements go through the same getters as members, so one of an unsuitable kind gives S_FALSE and
// an untouched output.
HRESULT Array::GetValue(int32_t index, VARIANT* value, VARIANT_BOOL* found) { return readValue(at(index), value, found); }
HRESULT Array::GetString(int32_t index, BSTR* value, VARIANT_BOOL* found) { return readString(at(index), value, found); }
HRESULT Array::GetBoolean(int32_t index, VARIANT_BOOL* value, VARIANT_BOOL* found) { return readBoolean(at(index), value, found); }
HRESULT Array::GetLong(int32_t index, int32_t* value, VARIANT_BOOL* found) { return readLong(at(index), value, found); }
HRESULT Array::GetDouble(int32_t index, double* value, VARIANT_BOOL* found) { return readDouble(at(index), value, found); }
HRESULT Array::GetObject(int32_t index, IJSONObject** value, VARIANT_BOOL* found) { return readContainer(at(index), value, found); }
HRESULT Array::GetArray(int32_t index, IJSONArray** value, VARIANT_BOOL* found) { return readContainer(at(index), value, found); }
HRESULT Array::add(const VARIANT& value) {
    return guarded([&]() -> HRESULT {
        Value newValue;
        RETURN_IF_FAILED(Value::from(value, newValue));
        // The rule is that of Object::put: the value must be shallower than maxDepth, to leave
        // room for this array's own level, and must not contain this array.
        if (depthOf(newValue, static_cast<IJSONArray*>(this)) >= maxDepth) return E_INVALIDARG;
        elements.push_back(std::move(newValue));
        return S_OK;
    });
}
HRESULT Array::AddValue(VARIANT value) { return add(value); }
HRESULT Array::AddString(BSTR value) { return guarded([&] { elements.emplace_back(BString(value ? value : L"")); }); }
// Null is refused here as in PutObject; a JSON null can be appended through AddValue with VT_NULL.
HRESULT Array::AddObject(IJSONObject* value) { return value ? add(Variant(query<IUnknown>(value))) : E_INVALIDARG; }
HRESULT Array::AddArray(IJSONArray* value) { return value ? add(Variant(query<IUnknown>(value))) : E_INVALIDARG; }
HRESULT Array::put_EscapeText(VARIANT_BOOL escape) { escapeText = escape != 0; return S_OK; }
HRESULT Array::ToText(int32_t indentation, BSTR* text) { return textOf(asValue<IJSONArray>(this), indentation, escapeText, text); }
HRESULT Array::Write(IJSONWriter* writer) {
    return writer ? guarded([&] { return asValue<IJSONArray>(this).write(nullptr, writer); }) : E_INVALIDARG;
}

namespace {
// These constants are constructed at start-up under the class IDs that other code passes to
// HxCreateInstance, as ToJSON does with CLSID_JSONObject.
const RegisterClass<Object> objectClass{CLSID_JSONObject, L"JSONObject"};
const RegisterClass<Array> arrayClass{CLSID_JSONArray, L"JSONArray"};
}

}

}
