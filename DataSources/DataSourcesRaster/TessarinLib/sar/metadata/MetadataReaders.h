// Reads one value of radar metadata: a property of a product, or a member of a JSON object. Source is IRadarSupportData, whose keys match
// exactly, or IJSONObjectEx, whose members are found in any letter case; it may be null. `found` is 0 or -1 (VARIANT_BOOL). E_FAIL: there
// is no such value, and what the caller passed stays. E_INVALIDARG: the value has no such form; `found` is then -1.
#pragma once
#include <map>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace MetadataUtil {

// Reads a text. A double is never refused, and takes "." or ",". Lists are split at each of the separator characters; numbers from a
// property are appended to what the list holds, those from an object replace it.
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::string& value, int16_t& found);
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, bool& value, int16_t& found);
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, double& value, int16_t& found);
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, int64_t& value, int16_t& found);
template <class Source> HRESULT TryGetValueFromString(Source* source, const wchar_t* key, int& value, int16_t& found);
template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<double>& values, int16_t& found, const char* separators);
template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<int>& values, int16_t& found, const char* separators);
template <class Source>
HRESULT TryGetValueFromString(Source* source, const wchar_t* key, std::vector<std::string>& values, int16_t& found, const char* separators);

// The functions TryGetValueAs… read values of their type, or else their texts. E_FAIL and 0 for all failures.
TESSARIN_API HRESULT TryGetValueAsBoolean(IRadarSupportData* source, const wchar_t* key, bool& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsDouble(Source* source, const wchar_t* key, double& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int64_t& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int& value, int16_t& found);
// Appends the numbers of an array, and skips what is none.
template <class Source> HRESULT TryGetValueAsDoubleArray(Source* source, const wchar_t* key, std::vector<double>& values, int16_t& found);

// Live objects, or new ones from a JSON text, which may stand in "![CDATA[" and "]]".
template <class Source> HRESULT TryGetJSONArray(Source* source, const wchar_t* key, IJSONArray** array, int16_t& found);
template <class Source> HRESULT TryGetJSONObject(Source* source, const wchar_t* key, IJSONObjectEx** object, int16_t& found);

// The properties of a dataset, and its path. Of a computed dataset: those of the first stored dataset below it that has the name as a whole
// word in its own; an empty name stands in every one. E_FAIL when a raster without radar data, such as heights, comes before it.
TESSARIN_API HRESULT TryGetSupportData(IRasterDataset* dataset, std::string name, std::string& datasetPath,
                                       IRadarSupportData** supportData);

// Appends the files with this extension (".tiff", in any case) whose paths hold the text of every filter, in the order of their names.
// The folder may lie in an archive. Links to folders are not followed. True when `files` is not empty at the end.
TESSARIN_API bool FindFileInDirectory(const wchar_t* folder, const wchar_t* extension, std::vector<String>& files,
                                      std::map<std::string, const wchar_t*> filters, bool firstOnly, bool recurse);

}

}
