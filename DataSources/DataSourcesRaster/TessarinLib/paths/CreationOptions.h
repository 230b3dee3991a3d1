// Strings of creation options ("COMPRESS=LZW;TILED=YES"), and cloud-optimised output.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API void AddOption(String& options, const wchar_t* option);  // name=value; an existing option is kept
TESSARIN_API void AddOption(String& options, const wchar_t* name, int32_t value);
TESSARIN_API void AddOption(String& options, const wchar_t* name, double value);
TESSARIN_API void AddOption(String& options, const wchar_t* name, const wchar_t* value);
TESSARIN_API void RemoveOption(String& options, const wchar_t* name);
TESSARIN_API String GetOption(const wchar_t* options, const wchar_t* name);
TESSARIN_API double GetOption(const wchar_t* options, const wchar_t* name, double fallback);
TESSARIN_API int32_t GetOption(const wchar_t* options, const wchar_t* name, int32_t fallback);
// Copies a dataset as a cloud-optimised GeoTIFF, with its attribute table. E_FAIL for a dataset without pyramids that is more than 512
// pixels wide and high.
TESSARIN_API HRESULT GenerateCOGDataset(const wchar_t* output, IRasterDataset* source, IRasterStorageDef* definition, IWorkspace* workspace,
                                        IRasterDataset** result);
// Estimates the best tile width of a tile cache and the resulting number of its files (bundles). dimension: in, the desired width or 0;
// out, the best one. estimate: the number of bundles. count: the number of slices.
TESSARIN_API HRESULT EstimateBundleSizes(IRasterStorageDef* definition, rstPixelType type, int32_t bands, int32_t width, int32_t height,
                                         int32_t count, int32_t& dimension, int32_t& estimate);
// The number of bundles for the tile width of the definition.
TESSARIN_API HRESULT EstimateBundleCount(IRasterStorageDef* definition, int32_t width, int32_t height, int32_t& count);
TESSARIN_API norvRequestSizeType ConvertToRequestSizeType(const wchar_t* keyword);  // "PIXELS", "PIXEL_SIZE"

}

}
