// Contents of the folder of a satellite or aerial product, as found by the sensor product finder.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API int32_t DoesDirectoryContainSensorMetFiles(String folder);  // 1 or 0
TESSARIN_API String GetFirstSensorMetFileFromDirectory(String folder);  // empty: none
// Returns 1 if there is a product, even without an active template. name: receives that of the active template.
TESSARIN_API int32_t GetActiveTemplateName(const wchar_t* path, BSTR* name);
// The path of a product's function file: "data/Multispectral_LC08.wvfx" for "data/LC08/Multispectral". 0: it cannot be determined.
TESSARIN_API int32_t GetRasterProductWVFXPath(const wchar_t* path, BSTR* file);
TESSARIN_API int32_t QuerySensorSubdatasetNames(String path, StringArray& names, int32_t withPath);  // 1: there are subdatasets; 0: none

}
