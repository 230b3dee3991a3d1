// Reads strings, angles and metadata items as cameras and camera tables write them.
#pragma once
#include <istream>
#include <sstream>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reads a file from a disk or a cloud store; a byte order mark is skipped. E_INVALIDARG if there is no such file, or `path` is null.
HRESULT openTextFile(const wchar_t* path, std::istringstream& text);
TESSARIN_API String ReadTrimmedLine(std::istream& text);

bool isCommentMark(const String& field);  // "#", "!", "//", or a slash and an asterisk

// The index of the first header field that begins with one of the comma-separated aliases; -1 if there is none. Fields that begin with a
// comment mark are skipped, and the index does not count them.
TESSARIN_API int32_t FindFieldIndex(const DelimitedList& header, const wchar_t* aliases);

// Converts degrees, minutes and seconds like "(47) (30) (36)" to degrees, negative if `reference` is "W" or "S". E_INVALIDARG, with `angle`
// unchanged, for an empty string.
TESSARIN_API HRESULT ParseDMSAngle(const wchar_t* text, const wchar_t* reference, double& angle);
TESSARIN_API HRESULT VariantToDouble(const VARIANT& value, double& number);  // numbers and strings like "(12.5)"; S_FALSE for other types

bool readItem(IRasterKeyProperties* properties, const wchar_t* name, Variant& value);  // false, with `value` empty, if the item is missing
String readText(IRasterKeyProperties* properties, const wchar_t* name);  // an empty string unless the item is a string
// Reads an EXIF angle in degrees. The item with "Ref" appended to `name` specifies the sign. `angle` is unchanged if the item is missing.
void readPosition(IRasterKeyProperties* properties, const wchar_t* name, double& angle);

// Replaces a subdataset, which has no metadata of its own, by the main dataset of its file. Other datasets are unchanged.
HRESULT useMainFile(ComPtr<IRasterDataset>& dataset);
void queryImageSize(IRasterDataset* dataset, int32_t& columns, int32_t& rows);  // 0 if unknown

inline void put(IPropertySet* properties, const wchar_t* name, const Variant& value) { properties->SetProperty(BString(name), value); }

}
