// What a folder of a satellite or aerial product holds. Which files belong to a product is known to the sensor product finder.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API int32_t DoesDirectoryContainSensorMetFiles(String folder);  // 1 or 0
TESSARIN_API String GetFirstSensorMetFileFromDirectory(String folder);  // empty: none
// 1: there is a product, though perhaps without an active template
TESSARIN_API int32_t GetActiveTemplateName(const wchar_t* path, BSTR* name);
// Where the function file of a product lies: "data/Multispectral_LC08.wvfx" for "data/LC08/Multispectral". 0: not known.
TESSARIN_API int32_t GetRasterProductWVFXPath(const wchar_t* path, BSTR* file);
TESSARIN_API int32_t QuerySensorSubdatasetNames(String path, StringArray& names, int32_t withPath);  // 1: there are some

}
