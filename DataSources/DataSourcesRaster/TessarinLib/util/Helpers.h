// Temporary folders, size texts, unique names and other small helpers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool GetUserTempDir(wchar_t* buffer, uint32_t length);  // false when it is too long for the buffer
TESSARIN_API void ConvertFileSizeToString(int64_t size, BSTR* text);  // "1.50 MB"; -1, an unknown size, is empty
TESSARIN_API String FormatMessageText(const wchar_t* format, ...);  // numbered inserts: %1, %2, ...
TESSARIN_API String GetUniqueName();  // "s" and 36 characters of a new identifier
// A free name for a function raster (.wvf) in the temporary folder. The characters stand around its identifier.
TESSARIN_API String GetFRDNameURI(wchar_t opening, wchar_t closing);
TESSARIN_API HRESULT CloneMDHelper(IMosaicDataset* mosaic, IMosaicDataset** copy);
TESSARIN_API bool IsCloningMD();  // whether CloneMDHelper is at work, in any thread
// What lies inside the shape, as a computed dataset. E_INVALIDARG when that is nothing.
TESSARIN_API HRESULT ClipDataset(IRasterDataset* dataset, IGeometry* clip, IFunctionRasterDataset** result);
TESSARIN_API HRESULT ResetStepProgressor(IStepProgressor* progressor, int32_t steps, const wchar_t* message);
// Adds the path with the prefix and suffix around its base name, and with this extension, if there is such a file; else S_FALSE. Without
// prefix and suffix it adds the path as it is.
TESSARIN_API HRESULT AddFilePath(IStringArray* list, const wchar_t* path, const wchar_t* prefix, const wchar_t* suffix,
                                 const wchar_t* extension);

namespace RasterUtil {

// Of each band the lowest and the highest value: by its statistics, else by the pixel type.
TESSARIN_API HRESULT QueryRasterCheckerboardValues(IRasterInfo* info, IDoubleArray** lows, IDoubleArray** highs);

}

}
