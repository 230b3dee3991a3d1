/*
 * Looks up named values in radar support data or JSON objects and converts them to strings, flags,
 * numbers, lists or JSON objects. Lookups yield a variant or a string. The readers for single
 * numbers and flags try the value's own type first and then fall back to the text readers, which
 * share `convertText`; number arrays go through the JSON array reader instead. Each reader returns
 * an HRESULT and sets `found`, which together tell a missing value from an unusable one. The
 * remaining functions locate the support data behind a raster dataset and search folders for
 * files.
 */
#include "sar/metadata/MetadataReaders.h"
#include <filesystem>
#include "frame/Conversions.h"
#include "functions/tree/Members.h"
#include "pixelops/ArrayElements.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/metadata/StateVector.h"

inline namespace tessarin {

namespace MetadataUtil {

namespace {

// These equal VARIANT_FALSE and VARIANT_TRUE, so `present` is not 1: test `found` for nonzero, as
// `attempt` does.
constexpr int16_t missing = 0, present = -1;

template <class Source> constexpr bool isJson = std::is_same_v<Source, IJSONObjectEx>;

// The result has no length prefix as a real BSTR does, so it suits only calls that read up to the
// terminating null and neither change nor free the string.
BSTR asBSTR(const wchar_t* key) { return const_cast<BSTR>(key); }

BString memberNameOf(IJSONObjectEx* record, const wchar_t* key) {  // names are case-insensitive
    BString memberName(key);
    VARIANT_BOOL isExact = VARIANT_FALSE;
    // An exact match wins, which keeps "Name" and "name" apart in an object that holds both. The
    // members are scanned only when there is none.
    if (SUCCEEDED(record->Exists(memberName, &isExact)) && isExact) return memberName;
    eachMember(record, [&](const String& name, const Variant&) {
        return name.CompareNoCase(key) == 0 ? (memberName = BString(name), E_ABORT) : S_OK;
    });
    // Without a match this is still the key itself, which leaves it to the caller's own lookup to
    // report the absence.
    return memberName;
}

Variant valueOf(IRadarSupportData* source, const wchar_t* key) {  // empty when there is none
    Variant value;
    if (source && SUCCEEDED(source->GetProperty(asBSTR(key), value.Out()))) return value;
    return {};
}

Variant valueOf(IJSONObjectEx* source, const wchar_t* key) {
    Variant value;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (source && SUCCEEDED(source->GetValue(memberNameOf(source, key), value.Out(), &found))) return value;
    return {};
}

bool textOf(IRadarSupportData* source, const wchar_t* key, BString& text) {
    Variant value = valueOf(source, key);
    // Only real strings count as text. A property stored as a number fails here, so the text
    // readers cannot serve as a general conversion.
    if (value.vt != VT_BSTR || !value.bstrVal) return false;
    // Detaching hands the string over to `text` without a copy; otherwise both the variant and
    // `text` would free it.
    text.Attach(value.Detach().bstrVal);
    return true;
}

bool textOf(IJSONObjectEx* source, const wchar_t* key, BString& text) {
    VARIANT_BOOL found = VARIANT_FALSE;
    return source && SUCCEEDED(source->GetString(memberNameOf(source, key), &text, &found)) && found;
}

// Reads the string and passes it on as UTF-8.
template <class Source, class Convert> HRESULT convertText(Source* source, const wchar_t* key, int16_t& found, Convert&& convert) {
    found = missing;
    BString text;
    // No string gives E_FAIL with `found` missing; a string that `convert` rejects gives
    // E_INVALIDARG with `found` present. `attempt` turns this difference into the 0 or 1 of the
    // status.
    if (!textOf(source, key, text)) return E_FAIL;
    found = present;
    return convert(SARUtilString::ToString(text)) ? S_OK : E_INVALIDARG;
}

// Checks characters only, not their order: "" and "1-2" pass as well, so the caller still has to
// look at the result of the conversion.
bool isOneInteger(const std::string& text) { return text.find_first_not_of("+-0123456789") == std::string::npos; }

// Splits the text and converts item by item. A rejected item ends the reading with E_INVALIDARG,
// and the items before it stay in `values`.
template <class Source, class Number, class Convert>
HRESULT convertList(Source* source, const wchar_t* key, std::vector<Number>& values, int16_t& found, const char* separators,
                    Convert&& convert) {
    std::vector<std::string> items;
    const HRESULT result = convertText(source, key, found, [&](const std::string& text) {
        return SARUtilString::Tokenize(separators, text.c_str(), items);
    });
    if (FAILED(result)) return isJson<Source> ? E_FAIL : result;
    // A JSON list replaces the old values, but only after the text was split; a property list is
    // added to them. If `values` holds 1, the text "2 3" gives 2, 3 from JSON and 1, 2, 3 from
    // properties.
    if (isJson<Source>) values.clear();
    for (const std::string& item : items) {
        Number value{};
        if (!convert(item, value)) return E_INVALIDARG;
        values.push_back(value);
    }
    return S_OK;
}

// Tries a stored integer first, then text. Other numeric properties, such as VT_R8, are not
// rounded: they reach the text reader, which takes only strings, and fail.
template <class Source, class Integer> HRESULT integerOf(Source* source, const wchar_t* key, Integer& value, int16_t& found) {
    found = present;
    if constexpr (isJson<Source>) {
        int32_t number = 0;
        VARIANT_BOOL exists = VARIANT_FALSE;
        if (source && SUCCEEDED(source->GetLong(memberNameOf(source, key), &number, &exists)) && exists) { value = number; return S_OK; }
    }
    else if (const Variant number = valueOf(source, key); number.vt == VT_I4) { value = number.lVal; return S_OK; }
    if (SUCCEEDED(TryGetValueFromString(source, key, value, found))) return S_OK;
    // Replaces what the text reader reported, so a string that is no integer counts as missing
    // here, whereas `TryGetValueFromString` alone would call it present.
    found = missing;
    return E_FAIL;
}

// Adds a single number as one value and an array element by element, always behind what `values`
// already holds.
void append(const Variant& value, std::vector<double>& values) {
    if (value.IsNumeric()) values.push_back(double(value));
    else for (const double element : elementsOf<double>(value)) values.push_back(element);
}

String withoutWrapper(const String& text) {
    constexpr const wchar_t* opening = L"![CDATA[";
    // The opening has 8 characters and the closing brackets 2, hence 8 and 10. For
    // `![CDATA[{"a":1}]]` with 17 characters, 7 are taken from position 8, which leaves `{"a":1}`.
    // The lower bound of 0 covers text that ends before its closing brackets.
    return text.Find(opening) == 0 ? text.Mid(8, std::max(text.Length() - 10, 0)) : text;
}

// Accepts a value that already is a JSON object or array, or a string to be parsed into a new
// instance of `classId`. On failure `*json` is not touched and `found` stays missing, even if
// there was text that could not be parsed.
template <class Json, class Source> HRESULT jsonOf(Source* source, const wchar_t* key, const GUID& classId, Json** json, int16_t& found) {
    found = missing;
    const Variant value = valueOf(source, key);
    ComPtr<Json> object;
    if (value.vt == VT_UNKNOWN) object = query<Json>(value.punkVal);
    else if (value.vt == VT_BSTR && value.bstrVal) {
        RETURN_IF_FAILED(HxCreateInstance(classId, object));
        if (FAILED(object->Parse(BString(withoutWrapper(value.bstrVal))))) return E_FAIL;
    }
    // Reached with null for values of other types, and for an object of the wrong kind, such as an
    // array where an object is wanted.
    if (!object) return E_FAIL;
    found = present;
    *json = object.detach();
    return S_OK;
}

// The object must be both a raster and a radar dataset and have support data. `path` is set only
// after all of this has succeeded.
HRESULT supportDataOf(IUnknown* object, std::string& path, IRadarSupportData** data) {
    const auto dataset = query<IRasterDataset>(object);
    const auto radar = query<IRadarDataset>(object);
    ComPtr<IRadarSupportData> supportData;
    BString name;
    if (!dataset || !radar || FAILED(radar->get_SupportData(&supportData)) || !supportData) return E_FAIL;
    RETURN_IF_FAILED(dataset->get_CompleteName(&name));
    path = SARUtilString::ToString(name);
    return answer(supportData, data);
}

}

template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::string& value, int16_t& found) {
    return convertText(source, key, found, [&](std::string text) { value = std::move(text); return true; });
}

// Any string counts as converted, so "yes" gives false and S_OK. Only properties also accept
// integers: "1" gives true, "0" and "-1" give false, while a JSON string "1" gives false.
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, bool& value, int16_t& found) {
    return convertText(source, key, found, [&](const std::string& text) {
        const std::string trimmedText = SARUtilString::Trim(text);
        if (isJson<Source> || !isOneInteger(trimmedText)) value = SARUtilString::Compare(true, text.c_str(), "true") == 0;
        else if (int64_t number = 0; SARUtilString::ToInt64(trimmedText.c_str(), number)) value = number > 0;
        return true;
    });
}

template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, double& value, int16_t& found) {
    // The conversion always counts as done, so only a missing string is reported as a failure. The
    // integer readers below differ: they return E_INVALIDARG for text they cannot convert.
    return convertText(source, key, found, [&](const std::string& text) { value = ToDouble(String(text.c_str())); return true; });
}

template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, int64_t& value, int16_t& found) {
    return convertText(source, key, found, [&](const std::string& text) { return SARUtilString::ToInt64(text.c_str(), value); });
}

template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, int& value, int16_t& found) {
    return convertText(source, key, found, [&](const std::string& text) { return SARUtilString::ToInteger(text.c_str(), value); });
}

template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<double>& values, int16_t& found, const char* separators) {
    return convertList(source, key, values, found, separators, [](const std::string& item, double& value) {
        value = ToDouble(String(item.c_str()));
        return true;
    });
}

template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<int>& values, int16_t& found, const char* separators) {
    return convertList(source, key, values, found, separators, [](const std::string& item, int& value) {
        return SARUtilString::ToInteger(item.c_str(), value);
    });
}

template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<std::string>& values, int16_t& found,
                              const char* separators) {
    return convertText(source, key, found, [&](const std::string& text) {
        // Clears for both kinds of source, unlike the number lists, which add to the values when
        // reading properties.
        values.clear();
        return SARUtilString::Tokenize(separators, text.c_str(), values);
    });
}

// Takes support data only. `MetadataFields` checks whether this call compiles for its source and
// otherwise reads the flag from text.
HRESULT TryGetValueAsBoolean(IRadarSupportData* source, const wchar_t* key, bool& value, int16_t& found) {
    found = present;
    if (const Variant flag = valueOf(source, key); flag.vt == VT_BOOL) { value = flag.boolVal; return S_OK; }
    return TryGetValueFromString(source, key, value, found);
}

// A property is taken directly only as VT_R8. One stored as VT_I4 goes on to the text reader,
// which accepts only strings, and so ends as missing. The text reader sets `found` anew, so the
// early `present` holds only for direct hits.
template <class Source> HRESULT TryGetValueAsDouble(Source* source, const wchar_t* key, double& value, int16_t& found) {
    found = present;
    if constexpr (isJson<Source>) {
        VARIANT_BOOL exists = VARIANT_FALSE;
        if (source && SUCCEEDED(source->GetDouble(memberNameOf(source, key), &value, &exists)) && exists) return S_OK;
    }
    else if (const Variant number = valueOf(source, key); number.vt == VT_R8) { value = number.dblVal; return S_OK; }
    return TryGetValueFromString(source, key, value, found);
}

template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int64_t& value, int16_t& found) {
    return integerOf(source, key, value, found);
}
template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int& value, int16_t& found) {
    return integerOf(source, key, value, found);
}

template <class Source>
HRESULT TryGetValueAsDoubleArray(Source* source, const wchar_t* key, std::vector<double>& values, int16_t& found) {
    found = missing;
    // Neither branch clears `values`; the numbers are added to it. A property that is no array of
    // doubles may still hold a JSON array or its text, such as "[1, 2]", but a list separated by
    // spaces is not split here.
    if (const Variant value = valueOf(source, key); !isJson<Source> && value.vt == (VT_ARRAY | VT_R8)) append(value, values);
    else {
        ComPtr<IJSONArray> array;
        int32_t count = 0;
        // `found` is reset because the array may have been found before its count failed.
        if (FAILED(TryGetJSONArray(source, key, &array, found)) || FAILED(array->get_Count(&count))) { found = missing; return E_FAIL; }
        for (int32_t i = 0; i < count; ++i) {
            Variant element;
            VARIANT_BOOL exists = VARIANT_FALSE;
            // Elements that cannot be fetched are skipped without an error, so the list can be
            // shorter than the array and positions can shift.
            if (SUCCEEDED(array->GetValue(i, element.Out(), &exists)) && exists) append(element, values);
        }
    }
    found = present;
    return S_OK;
}

// The class ID matters only when the value is text and an instance has to be created to parse it.
template <class Source> HRESULT TryGetJSONArray(Source* source, const wchar_t* key, IJSONArray** array, int16_t& found) {
    return jsonOf(source, key, CLSID_JSONArray, array, found);
}
template <class Source> HRESULT TryGetJSONObject(Source* source, const wchar_t* key, IJSONObjectEx** object, int16_t& found) {
    return jsonOf(source, key, CLSID_JSONObject, object, found);
}

// The templates are defined in this source file, so other files can link only to the instances
// listed here. A new template reader or value type needs its own line; `TryGetValueAsBoolean` is
// an ordinary function and needs none.
#define READERS(Source)                                                                                                                   \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, std::string&, int16_t&);                                 \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, bool&, int16_t&);                                        \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, double&, int16_t&);                                      \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, int64_t&, int16_t&);                                     \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, int&, int16_t&);                                         \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, std::vector<double>&, int16_t&, const char*);            \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, std::vector<int>&, int16_t&, const char*);               \
    template TESSARIN_API HRESULT TryGetValueFromString(Source*, const wchar_t*, std::vector<std::string>&, int16_t&, const char*);       \
    template TESSARIN_API HRESULT TryGetValueAsDouble(Source*, const wchar_t*, double&, int16_t&);                                        \
    template TESSARIN_API HRESULT TryGetValueAsInteger(Source*, const wchar_t*, int64_t&, int16_t&);                                      \
    template TESSARIN_API HRESULT TryGetValueAsInteger(Source*, const wchar_t*, int&, int16_t&);                                          \
    template TESSARIN_API HRESULT TryGetValueAsDoubleArray(Source*, const wchar_t*, std::vector<double>&, int16_t&);                      \
    template TESSARIN_API HRESULT TryGetJSONArray(Source*, const wchar_t*, IJSONArray**, int16_t&);                                       \
    template TESSARIN_API HRESULT TryGetJSONObject(Source*, const wchar_t*, IJSONObjectEx**, int16_t&);

READERS(IRadarSupportData)
READERS(IJSONObjectEx)
#undef READERS

HRESULT TryGetSupportData(IRasterDataset* dataset, std::string name, std::string& datasetPath, IRadarSupportData** supportData) {
    // A stored dataset is used directly, whatever `name` says; the name only chooses among the
    // members of a computed one.
    if (!query<IFunctionRasterDataset>(dataset)) return supportDataOf(dataset, datasetPath, supportData);
    ComPtr<ISet> members;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Set, members));
    RETURN_IF_FAILED(QueryMemberDatasets(dataset, VARIANT_FALSE, VARIANT_TRUE, members.get()));
    for (ComPtr<IUnknown> member; members->Next(&member) == S_OK;) {
        BString memberName;
        // Members that are computed themselves are passed over, as are those that are no raster
        // datasets.
        if (query<IFunctionRasterDataset>(member) || !query<IRasterDataset>(member)) continue;
        if (const auto memberDataset = query<IDataset>(member)) RETURN_IF_FAILED(memberDataset->get_Name(&memberName));

        std::string path;
        ComPtr<IRadarSupportData> data;
        // This comes before the name is compared, so a stored member without radar data ends the
        // search with its error even if its name would not match.
        RETURN_IF_FAILED(supportDataOf(member.get(), path, &data));
        // An empty name accepts the first stored member. Otherwise the name must occur as a whole
        // word in the member's name.
        if (!name.empty() && !String(memberName).FindWholeWord(String(name.c_str()))) continue;
        // Written only for the chosen member, so a search without a match leaves the caller's path
        // as it was.
        datasetPath = std::move(path);
        return answer(data, supportData);
    }
    return E_FAIL;
}

bool FindFileInDirectory(const wchar_t* folder, const wchar_t* extension, std::vector<String>& files,
                         std::map<std::string, const wchar_t*> filters, bool firstOnly, bool recurse) {
    ComPtr<ICloudLister> lister;  // also lists folders in archives
    // `files` may hold results of earlier calls. The return value tells whether it holds anything
    // at all, not whether this folder added something.
    if (FAILED(HxCreateInstance(CLSID_CloudLister, lister)) || FAILED(lister->Open(BString(folder), 0))) return !files.empty();
    std::vector<std::pair<String, bool>> entries;
    while (lister->Next() == S_OK) {
        BString path;
        if (lister->IsDots() != S_OK && SUCCEEDED(lister->get_PathName(&path)))
            entries.emplace_back(String(path), lister->IsFolder() == S_OK);
    }
    // Sorting makes the order of the results, and the file that `firstOnly` picks, independent of
    // the order in which the lister returns entries.
    std::ranges::sort(entries, [](const auto& a, const auto& b) { return a.first.CompareNoCase(b.first) < 0; });
    const size_t oldCount = files.size();
    for (const auto& [path, isFolder] : entries) {
        // Without `recurse`, folders take the other branch and are matched by extension like
        // files, so they can appear in the results.
        if (isFolder && recurse) {
            std::error_code error;
            // Links are not followed, since one that points to a parent folder would make the
            // recursion endless. If the check itself fails, the result is false and the folder is
            // searched.
            if (!std::filesystem::is_symlink(HostPath(path), error))
                FindFileInDirectory(path, extension, files, filters, firstOnly, recurse);
        }
        else {
            const String name = FileSystemPath(path).GetFile();
            // The extension starts at the last dot and includes it: "a.tar.gz" matches ".gz", not
            // "gz" or ".tar.gz". A name without a dot matches only an empty extension.
            const int32_t dot = name.ReverseFind(L'.');
            const bool hasExtension = (dot < 0 ? String(L"") : name.Mid(dot)).CompareNoCase(extension) == 0;
            // Only the values of the map are used. Each must occur somewhere in the whole path, in
            // any case, so names of parent folders count too.
            const auto passes = [&](const auto& filter) { return path.FindNoCase(filter.second) >= 0; };
            if (hasExtension && std::ranges::all_of(filters, passes)) files.push_back(path);
        }
        // Comparing with the old count ignores files from earlier calls but notices one added by
        // the recursion, so `firstOnly` adds at most one file across all levels.
        if (firstOnly && files.size() > oldCount) return true;
    }
    return !files.empty();
}

}

}
