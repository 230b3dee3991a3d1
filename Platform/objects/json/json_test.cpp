/*
 * Pins down how JSON objects, arrays, the writer and the reader treat types, number spelling,
 * nesting and malformed text. Most checks parse or build a document and compare its one-line text,
 * which covers member order and number format at once. The writer and the reader are tested
 * together through one memory stream: what the first writes, the second returns as text. A fake
 * stream stands in for input too large to load.
 */
#include <cstring>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// Returns the object even if parsing failed; the failure is recorded with the text that caused it.
ComPtr<IJSONObject> parsed(const wchar_t* text) {
    const auto object = create<IJSONObject>(CLSID_JSONObject);
    EXPECT_EQ(object->Parse(const_cast<BSTR>(text)), S_OK) << text;
    return object;
}
// A template because objects and arrays both have ToText but share no JSON interface that declares
// it.
template <class T> std::wstring textOf(const ComPtr<T>& json, int32_t indentation = 0) {
    BString text;
    EXPECT_EQ(json->ToText(indentation, &text), S_OK);
    return std::wstring(text);
}

TEST(JSONObject, ReadsOnlyWhatHasTheType) {
    const auto json = parsed(
        LR"({"long": 1498, "whole": 5.0, "real": 1.5, "big": 12345678901234567890123, "text": "7", "yes": true, "none": null, "list": [1], "object": {}})");
    // The flags say which getters must succeed, and type is what GetValue reports. "whole" is
    // readable as a long though it is stored as a double, while "big" exceeds 32 bits. The text
    // "7" is not turned into a number. "LONG" differs in case and so is missing, which gives
    // VT_EMPTY, unlike the VT_NULL of a null member.
    struct Case { const wchar_t* name; bool isLong, isDouble, isText, isBoolean; VARTYPE type; };
    const Case cases[] = {{L"long", true, true, true, false, VT_I4},      {L"whole", true, true, true, false, VT_R8},
                          {L"real", false, true, true, false, VT_R8},     {L"big", false, true, true, false, VT_R8},
                          {L"text", false, false, true, false, VT_BSTR},  {L"yes", false, false, true, true, VT_BOOL},
                          {L"none", false, false, false, false, VT_NULL}, {L"list", false, false, false, false, VT_UNKNOWN},
                          {L"LONG", false, false, false, false, VT_EMPTY}};
    for (const Case& test : cases) {
        const BSTR name = const_cast<BSTR>(test.name);
        // Start values that no member has, to show that a failed getter leaves its output alone.
        // The 7 in found is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so found must be set
        // in both cases.
        int32_t number = -7;
        double real = -7;
        VARIANT_BOOL boolean = 7, found = 7;
        BString text;
        EXPECT_EQ(json->GetLong(name, &number, &found), test.isLong ? S_OK : S_FALSE) << test.name;
        EXPECT_EQ(found, test.isLong ? VARIANT_TRUE : VARIANT_FALSE);
        EXPECT_EQ(number == -7, !test.isLong);
        EXPECT_EQ(json->GetDouble(name, &real, nullptr), test.isDouble ? S_OK : S_FALSE) << test.name;
        EXPECT_EQ(json->GetBoolean(name, &boolean, nullptr), test.isBoolean ? S_OK : S_FALSE) << test.name;
        EXPECT_EQ(json->GetString(name, &text, nullptr), test.isText ? S_OK : S_FALSE) << test.name;
        EXPECT_EQ(text.IsNull(), !test.isText);
        Variant value;
        json->GetValue(name, value.Out(), nullptr);
        EXPECT_EQ(value.vt, test.type) << test.name;
    }
    BString text;
    // All 23 digits come back, more than a double can hold, so the text cannot have been made from
    // the rounded number.
    json->GetString(L"big"_bstr, &text, nullptr);
    EXPECT_EQ(text, L"12345678901234567890123");
    json->GetString(L"yes"_bstr, &text, nullptr);
    EXPECT_EQ(text, L"true");
}

TEST(JSONObject, WritesWhatReadsBackWithItsType) {
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    // Each value has its own pitfall: 5.0 must keep its ".0" to read back as a double, 0.1f must
    // not become 0.10000000149011612, NaN has no JSON form and turns into null, and 4000000000
    // would be negative as a signed 32-bit number.
    const std::pair<const wchar_t*, Variant> values[] = {{L"b", 5.0},
                                                         {L"a", int32_t(5)},
                                                         {L"f", 0.1f},
                                                         {L"n", double(NAN)},
                                                         {L"t", L"\"\\\n\x1\x20AC\x1F600"},
                                                         {L"e", Variant()},
                                                         {L"u", uint32_t(4000000000u)},
                                                         {L"x", 1e300}};
    for (const auto& [name, value] : values) ASSERT_EQ(json->PutValue(const_cast<BSTR>(name), value), S_OK);
    json->PutValue(L"b"_bstr, Variant(6.0));   // keeps its place
    EXPECT_EQ(
        textOf(json),
        L"{\"b\":6.0,\"a\":5,\"f\":0.1,\"n\":null,\"t\":\"\\\"\\\\\\n\\u0001\x20AC\x1F600\",\"e\":null,\"u\":4000000000,\"x\":1e+300}");
    json->put_EscapeText(VARIANT_TRUE);
    const std::wstring escaped = textOf(json);
    // Beyond U+FFFF an escape takes a surrogate pair: 0x1F600 - 0x10000 = 0xF600, whose upper ten
    // bits 0x3D give d83d and lower ten bits 0x200 give de00.
    EXPECT_NE(escaped.find(L"\\u20ac\\ud83d\\ude00"), std::wstring::npos);
    // Escaping and indentation change only the spelling. Both texts are parsed into new objects,
    // which do not escape, so their texts can be compared.
    EXPECT_EQ(textOf(parsed(escaped.c_str())), textOf(parsed(textOf(json, 2).c_str())));
    EXPECT_EQ(json->PutValue(L"o"_bstr, Variant(create<IPropertySet>(CLSID_PropertySet))), E_INVALIDARG);
}

TEST(JSONObject, NestedContainersAreLive) {
    const auto json = parsed(LR"({"a": {"b": []}})");
    ComPtr<IJSONObject> inner, added;
    ComPtr<IJSONArray> list;
    ASSERT_EQ(json->GetObject(L"a"_bstr, &inner, nullptr), S_OK);
    ASSERT_EQ(inner->GetArray(L"b"_bstr, &list, nullptr), S_OK);
    list->AddValue(Variant(int32_t(1)));
    ASSERT_EQ(inner->AddNewObject(L"c"_bstr, &added), S_OK);
    // A null string is stored as an empty text, not as null.
    added->PutString(L"d"_bstr, nullptr);
    EXPECT_EQ(textOf(json), LR"({"a":{"b":[1],"c":{"d":""}}})");
    ComPtr<IClone> copy;
    query<IClone>(json)->Clone(&copy);
    // Changes the original after cloning; the copy's text stays the same, so the nested containers
    // were cloned too.
    list->AddObject(create<IJSONObject>(CLSID_JSONObject).get());
    EXPECT_EQ(textOf(query<IJSONObject>(copy)), LR"({"a":{"b":[1],"c":{"d":""}}})");
    // The list lies in "a", which lies in json, so the check has to look through several levels
    // and not just compare the two objects.
    EXPECT_EQ(list->AddObject(json.get()), E_INVALIDARG);   // would contain itself
    EXPECT_EQ(added->PutObject(L"up"_bstr, added.get()), E_INVALIDARG);
}

TEST(JSONObject, RefusesWhatIsNoObject) {
    // The allowed text has 256 levels, the object and 255 arrays. The deep one opens 100000
    // arrays, where a parser that calls itself for each level could run out of stack.
    const std::wstring deep = L"{\"a\":" + std::wstring(100000, L'['),
                       allowed = L"{\"a\":" + std::wstring(255, L'[') + std::wstring(255, L']') + L"}";
    for (const wchar_t* text : {L"", L"[]", L"{", L"{\"a\":1,}", L"{\"a\":01}", L"{'a':1}", L"{} x", L"null", deep.c_str()}) {
        // Starts with a member, so that the count of 0 below proves that a failed Parse discards
        // the old content.
        const auto json = parsed(L"{\"old\":1}");
        EXPECT_EQ(json->Parse(const_cast<BSTR>(text)), E_INVALIDARG) << text;
        int32_t count = -1;
        json->get_Count(&count);
        EXPECT_EQ(count, 0);
    }
    EXPECT_EQ(textOf(parsed(allowed.c_str())), allowed);
    const auto list = create<IJSONArray>(CLSID_JSONArray);
    EXPECT_EQ(list->Parse(L"{}"_bstr), E_INVALIDARG);
    EXPECT_EQ(list->Parse(L" [1, \"\\ud800\"]"_bstr), E_INVALIDARG);   // half a character
    // A leading byte order mark is skipped, and 2.50 is written back as 2.5.
    EXPECT_EQ(list->Parse(L"\xFEFF[1, 2.50]"_bstr), S_OK);
    EXPECT_EQ(textOf(list), L"[1,2.5]");
}

TEST(JSONWriter, WritesThroughAStream) {
    const auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto writer = create<IJSONWriter>(CLSID_JSONWriter);
    writer->put_Stream(stream.get());
    ASSERT_EQ(writer->BeginObject(nullptr), S_OK);
    writer->WriteLong(L"Size"_bstr, 3);
    writer->BeginArray(L"list"_bstr);
    writer->WriteBoolean(nullptr, VARIANT_TRUE);
    // The array is still open, so the object cannot end yet. The refused call leaves the writer
    // usable, and the calls after it complete the document.
    EXPECT_EQ(writer->EndObject(), E_UNEXPECTED);
    writer->EndArray();
    writer->WriteValue(L"o"_bstr, Variant(parsed(LR"({"ä": 12345678901})")));
    ASSERT_EQ(writer->EndObject(), S_OK);
    // Writing left the position at the end, so the stream is rewound before it is read.
    stream->Seek(0, 0, nullptr);
    const auto reader = create<IJSONReader>(CLSID_JSONReader);
    BString text;
    reader->put_Stream(stream.get());
    ASSERT_EQ(reader->get_Text(&text), S_OK);
    EXPECT_EQ(text, LR"({"Size":3,"list":[true],"o":{"ä":12345678901}})");
    // UTF-16 with the high byte first: the mark FE FF, then "[", U+20AC and "]", two bytes each.
    const uint8_t wide[] = {0xFE, 0xFF, 0, '[', 0x20, 0xAC, 0, ']'};
    stream->ImportMemory(wide, sizeof wide);
    reader->get_Text(&text);
    EXPECT_EQ(text, L"[\x20AC]");
}

// Claims a length of 200000000 bytes, above the reader's limit of 102400000, without holding any
// data. It counts the calls to Read.
class GiantStream final : public ComObject<GiantStream, IStream> {
public:
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        std::memset(buffer, ' ', *read = count);
        // The tenth read fails, so a reader that ignored the length would stop instead of reading
        // spaces forever.
        return ++reads < 10 ? S_OK : E_ABORT;
    }
    HRESULT Write(const void*, uint32_t, uint32_t*) override { return E_NOTIMPL; }
    HRESULT Seek(int64_t, uint32_t origin, uint64_t* position) override {
        // Origin 2 is the end of the stream, so seeking there to learn the size gives the claimed
        // length. The offset is ignored.
        if (position) *position = origin == 2 ? 200'000'000 : 0;
        return S_OK;
    }
    int reads = 0;
};

TEST(JSONReader, RefusesTextsThatWouldFillTheMemory) {
    const ComPtr<GiantStream> stream(new GiantStream);
    const auto reader = create<IJSONReader>(CLSID_JSONReader);
    reader->put_Stream(stream.get());
    BString text;
    EXPECT_EQ(reader->get_Text(&text), E_FAIL);
    // No reads at all means that the length alone led to the refusal, before any text was loaded.
    EXPECT_EQ(stream->reads, 0);
}

}

}
