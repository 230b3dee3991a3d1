// Temporary folders, formatted file sizes, unique names and other small helpers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool GetUserTempDir(wchar_t* buffer, uint32_t length);  // false when it is too long for the buffer
TESSARIN_API void ConvertFileSizeToString(int64_t size, BSTR* text);  // "1.50 MB"; an empty string for -1, an unknown size
TESSARIN_API String FormatMessageText(const wchar_t* format, ...);  // numbered inserts: %1, %2, ...
TESSARIN_API String GetUniqueName();  // "s" and the 36 characters of a new GUID
// An unused name for a function raster (.wvf) in the temporary folder. The name contains a GUID between `opening` and `closing`.
TESSARIN_API String GetFRDNameURI(wchar_t opening, wchar_t closing);
TESSARIN_API HRESULT CloneMDHelper(IMosaicDataset* mosaic, IMosaicDataset** copy);
TESSARIN_API bool IsCloningMD();  // whether CloneMDHelper is running, in any thread
// Returns the part of the dataset inside the shape as a function raster dataset. E_INVALIDARG if the shape lies outside the dataset.
TESSARIN_API HRESULT ClipDataset(IRasterDataset* dataset, IGeometry* clip, IFunctionRasterDataset** result);
TESSARIN_API HRESULT ResetStepProgressor(IStepProgressor* progressor, int32_t steps, const wchar_t* message);
// Adds the path with the prefix and suffix around its base name, and with the extension, if that file exists; otherwise returns S_FALSE. If
// prefix and suffix are null, the path is added unchanged.
TESSARIN_API HRESULT AddFilePath(IStringArray* list, const wchar_t* path, const wchar_t* prefix, const wchar_t* suffix,
                                 const wchar_t* extension);

namespace RasterUtil {

// The lowest and highest value of each band, from its statistics or, if there are none, from the pixel type.
TESSARIN_API HRESULT QueryRasterCheckerboardValues(IRasterInfo* info, IDoubleArray** lows, IDoubleArray** highs);

}

}
