// The classes that implement IJSONObject and IJSONArray.
#pragma once
#include <variant>
#include "objects/json/JsonText.h"
#include "objects/json/json.h"
#include "objects/property/NameTable.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace json_document {

// A number that is not a 32-bit integer. Larger integers keep all digits; other numbers are written as the shortest text that reads back
// the same.
struct Number { double value = 0; std::string digits; };

// A JSON value. Its objects and arrays are always of the classes below, and stored by reference; third-party ones are copied.
class Value {
public:
    using Content = std::variant<std::nullptr_t, bool, int32_t, Number, BString, ComPtr<IJSONObject>, ComPtr<IJSONArray>>;
    // Null is the first alternative, so a default-constructed Value is JSON null. Copying a Value
    // copies only the ComPtr of an object or array: both copies then refer to the same one, and a
    // change made through either shows in the other.
    Content content;

    Value() = default;
    // Takes only what Content can be built from, so an unsupported type fails to compile. Value
    // itself is excluded, which leaves copying and moving to the implicit constructors.
    template <class T> requires std::constructible_from<Content, T&&> && (!std::same_as<std::remove_cvref_t<T>, Value>)
    explicit Value(T&& value) : content(std::forward<T>(value)) {}
    static HRESULT from(const VARIANT& value, Value& result);   // NaN and infinity become null; E_INVALIDARG for values without JSON form

    Variant toVariant() const;
    bool isText(BString& text) const;   // true for strings, numbers and booleans
    bool isLong(int32_t& value) const;
    bool isDouble(double& value) const;
    const Value deepCopy() const;
    bool equals(const Value& other) const;
    // Adds to a text buffer in memory, so there is no stream error to report. JsonText uses the
    // name only if the innermost open bracket is '{'.
    void write(const wchar_t* name, JsonText& text) const;
    // Goes through a writer interface whose calls can each fail, hence the result.
    HRESULT write(const wchar_t* name, IJSONWriter* writer) const;
};

class Object final : public PersistentObject<Object, IJSONObjectEx> {
public:
    static constexpr GUID classId = CLSID_JSONObject;
    // Holds Values, so nested objects and arrays are referenced from here, not contained.
    NameTable<Value, false> members;

    Object() = default;
    // Written by hand because a member-wise copy would share the nested objects and arrays with
    // the source.
    Object(const Object& other);
    // Has to be declared, since the copy constructor suppresses the implicit one. It also removes
    // copy assignment: an Object can only be assigned from an rvalue, such as a newly built one.
    Object& operator=(Object&&) = default;
    bool equals(const Object& other) const;
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;

    HRESULT Parse(BSTR text) override;
    HRESULT get_Count(int32_t* count) override;
    HRESULT GetMember(int32_t index, BSTR* name, VARIANT* value) override;
    // RasterJSONConverter passes null for found in calls to these getters and takes a result of
    // S_OK to mean that the member was there, so both conventions have to keep working.
    HRESULT GetValue(BSTR name, VARIANT* value, VARIANT_BOOL* found) override;
    HRESULT GetString(BSTR name, BSTR* value, VARIANT_BOOL* found) override;
    HRESULT GetBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) override;
    HRESULT GetLong(BSTR name, int32_t* value, VARIANT_BOOL* found) override;
    HRESULT GetDouble(BSTR name, double* value, VARIANT_BOOL* found) override;
    HRESULT GetObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) override;
    HRESULT GetArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) override;
    HRESULT Exists(BSTR name, VARIANT_BOOL* exists) override;
    HRESULT PutValue(BSTR name, VARIANT value) override;
    HRESULT PutString(BSTR name, BSTR value) override;
    HRESULT PutObject(BSTR name, IJSONObject* value) override;
    HRESULT PutArray(BSTR name, IJSONArray* value) override;
    HRESULT AddNewObject(BSTR name, IJSONObject** value) override;
    HRESULT Remove(BSTR name) override;
    HRESULT put_EscapeText(VARIANT_BOOL escape) override;
    HRESULT ToText(int32_t indentation, BSTR* text) override;
    HRESULT Write(IJSONWriter* writer) override;

private:
    HRESULT put(const wchar_t* name, const VARIANT& value);
    bool escapeText = false;
};

class Array final : public PersistentObject<Array, IJSONArray> {
public:
    static constexpr GUID classId = CLSID_JSONArray;
    // The position in the vector is the index that the interface methods take, counted from 0.
    std::vector<Value> elements;

    Array() = default;
    // As for Object, a member-wise copy would share nested objects and arrays with the source.
    Array(const Array& other);
    // Declared for the same reason as in Object, and likewise rules out copy assignment.
    Array& operator=(Array&&) = default;
    bool equals(const Array& other) const;
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;

    HRESULT Parse(BSTR text) override;
    HRESULT get_Count(int32_t* count) override;
    HRESULT GetValue(int32_t index, VARIANT* value, VARIANT_BOOL* found) override;
    HRESULT GetString(int32_t index, BSTR* value, VARIANT_BOOL* found) override;
    HRESULT GetBoolean(int32_t index, VARIANT_BOOL* value, VARIANT_BOOL* found) override;
    HRESULT GetLong(int32_t index, int32_t* value, VARIANT_BOOL* found) override;
    HRESULT GetDouble(int32_t index, double* value, VARIANT_BOOL* found) override;
    HRESULT GetObject(int32_t index, IJSONObject** value, VARIANT_BOOL* found) override;
    HRESULT GetArray(int32_t index, IJSONArray** value, VARIANT_BOOL* found) override;
    HRESULT AddValue(VARIANT value) override;
    HRESULT AddString(BSTR value) override;
    HRESULT AddObject(IJSONObject* value) override;
    HRESULT AddArray(IJSONArray* value) override;
    HRESULT put_EscapeText(VARIANT_BOOL escape) override;
    HRESULT ToText(int32_t indentation, BSTR* text) override;
    HRESULT Write(IJSONWriter* writer) override;

private:
    HRESULT add(const VARIANT& value);
    // Gives null for an index out of range: with three elements, 0 to 2 give a pointer, -1 and 3
    // give null. The pointer leads into the vector, so it must not be kept across a call that adds
    // elements.
    const Value* at(int32_t index) const { return index >= 0 && size_t(index) < elements.size() ? &elements[index] : nullptr; }
    bool escapeText = false;
};

}

}
