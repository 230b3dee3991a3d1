// Fixtures: small text files, photographs with metadata items, and property sets as strings.
#pragma once
#include <fstream>
#include <string>
#include <utility>
#include <vector>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace testing_support {

// The temporary stream is destroyed at the end of its statement, which flushes and closes the
// file, so a caller can open the returned path at once. Binary mode keeps the line endings as
// given.
inline std::wstring writeText(const std::filesystem::path& path, const std::string& text) {
    std::ofstream(path, std::ios::binary) << text;
    return path.wstring();
}

using Items = std::vector<std::pair<const wchar_t*, Variant>>;

// Not georeferenced by default.
inline ComPtr<IRasterDataset> makePhoto(const Items& items,
                                        const RasterSpec& spec = {.columns = 4, .rows = 3, .left = -0.5, .bottom = -2.5}) {
    // With cells of size 1, the default spec puts the centre of the top left pixel at (0, 0): 3
    // rows below a top edge of 0.5 end at -2.5.
    const auto photo = makeDataset(spec);
    for (const auto& [name, value] : items) check(need<IRasterKeyProperties>(photo)->SetProperty(BString(name), value));
    return photo;
}

inline ComPtr<IPropertySet> makeSet(const Items& items) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    for (const auto& [name, value] : items) check(set->SetProperty(BString(name), value));
    return set;
}

// Formats a property set as "lat=47.5 lon=8.25", with nested sets in braces and arrays in brackets.
inline std::string textOf(const VARIANT& value);
inline std::string textOf(IPropertySet* set) {
    if (!set) return "none";
    Variant names, values;
    check(set->GetAllProperties(&names, &values));
    std::string text;
    // Names and values come back as two parallel arrays, so one index serves both. A failed count
    // ends the loop.
    for (int32_t i = 0, count = 0; set->get_Count(&count) >= 0 && i < count; ++i) {
        BString name;
        Variant value;
        check(SafeArrayGetElement(names.Array(), &i, &name));
        check(SafeArrayGetElement(values.Array(), &i, &value));
        text += (i ? " " : "") + String(name).ToUtf8() + "=" + textOf(value);
    }
    return text;
}
// Calls the overload for sets and itself for array elements, so nesting of any depth is written
// out. A value that is neither object falls through to its plain text.
inline std::string textOf(const VARIANT& value) {
    const Variant copy(value);
    if (const auto set = query<IPropertySet>(copy.Object())) return "{" + textOf(set.get()) + "}";
    if (const auto array = query<IVariantArray>(copy.Object())) {
        std::string text;
        for (int32_t i = 0, count = 0; array->get_Count(&count) >= 0 && i < count; ++i) {
            Variant element;
            array->get_Element(i, &element);
            text += (i ? " " : "") + textOf(element);
        }
        return "[" + text + "]";
    }
    return copy.Text().ToUtf8();
}

}

}
