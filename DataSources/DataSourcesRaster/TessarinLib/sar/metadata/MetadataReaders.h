// Functions to read one value of radar metadata: a property of a product, or a member of a JSON object. Source is IRadarSupportData, whose
// keys must match exactly, or IJSONObjectEx, whose keys are case-insensitive; it may be null. `found` is 0 or -1 (VARIANT_BOOL). E_FAIL if
// there is no such value; the output is then unchanged. E_INVALIDARG if the value has another format; `found` is then -1.
#pragma once
#include <map>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace MetadataUtil {

// Parse a string. Every string is accepted as a double, with "." or ",". Lists are split at each of the separator characters; numbers from
// a property are appended to the list, those from an object replace its contents.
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

// The functions TryGetValueAs… read values of their type, or parse strings. On any failure they return E_FAIL and set `found` to 0.
TESSARIN_API HRESULT TryGetValueAsBoolean(IRadarSupportData* source, const wchar_t* key, bool& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsDouble(Source* source, const wchar_t* key, double& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int64_t& value, int16_t& found);
template <class Source> HRESULT TryGetValueAsInteger(Source* source, const wchar_t* key, int& value, int16_t& found);
// Appends the numbers of an array, and skips other elements.
template <class Source> HRESULT TryGetValueAsDoubleArray(Source* source, const wchar_t* key, std::vector<double>& values, int16_t& found);

// Return live objects, or new ones parsed from a JSON string, which may be enclosed in "![CDATA[" and "]]".
template <class Source> HRESULT TryGetJSONArray(Source* source, const wchar_t* key, IJSONArray** array, int16_t& found);
template <class Source> HRESULT TryGetJSONObject(Source* source, const wchar_t* key, IJSONObjectEx** object, int16_t& found);

// The properties of a dataset, and its path. For a computed dataset: those of the first stored dataset in its function tree whose name
// contains `name` as a whole word, or of the first one if `name` is empty. E_FAIL if a raster without radar data, such as heights,
// precedes it.
TESSARIN_API HRESULT TryGetSupportData(IRasterDataset* dataset, std::string name, std::string& datasetPath,
                                       IRadarSupportData** supportData);

// Appends the files with this extension (".tiff", case-insensitive) whose paths contain the string of every filter, sorted by name.
// The folder may be in an archive. Links to folders are not followed. True if `files` is not empty afterwards.
TESSARIN_API bool FindFileInDirectory(const wchar_t* folder, const wchar_t* extension, std::vector<String>& files,
                                      std::map<std::string, const wchar_t*> filters, bool firstOnly, bool recurse);

}

}
