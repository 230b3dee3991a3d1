// Texts, angles and metadata items as cameras and their tables write them.
#pragma once
#include <istream>
#include <sstream>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reads a file from a disk or a cloud store; a byte order mark is skipped. E_INVALIDARG when there is no such file, or no path.
HRESULT openTextFile(const wchar_t* path, std::istringstream& text);
TESSARIN_API String ReadTrimmedLine(std::istream& text);

bool isCommentMark(const String& field);  // "#", "!", "//", or a slash and an asterisk

// The place of the first header field that begins with one of the aliases, separated by commas; -1 without one. Marks of a comment are not
// counted.
TESSARIN_API int32_t FindFieldIndex(const DelimitedList& header, const wchar_t* aliases);

// Degrees of a text like "(47) (30) (36)", negative for the references "W" and "S". E_INVALIDARG, and no change, for an empty text.
TESSARIN_API HRESULT ParseDMSAngle(const wchar_t* text, const wchar_t* reference, double& angle);
TESSARIN_API HRESULT VariantToDouble(const VARIANT& value, double& number);  // numbers and texts like "(12.5)"; S_FALSE for all others

bool readItem(IRasterKeyProperties* properties, const wchar_t* name, Variant& value);  // false, and empty, when the item is missing
String readText(IRasterKeyProperties* properties, const wchar_t* name);  // empty for anything but a text
// An EXIF angle; the item of the same name with "Ref" behind gives its sign. Untouched when missing.
void readPosition(IRasterKeyProperties* properties, const wchar_t* name, double& angle);

// A picture inside a file has no metadata of its own: then the file's main image takes the dataset's place.
HRESULT useMainFile(ComPtr<IRasterDataset>& dataset);
void queryImageSize(IRasterDataset* dataset, int32_t& columns, int32_t& rows);  // 0 when unknown

inline void put(IPropertySet* properties, const wchar_t* name, const Variant& value) { properties->SetProperty(BString(name), value); }

}
