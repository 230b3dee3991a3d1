// Temporary folders, size texts, unique names and other small helpers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool GetUserTempDir(wchar_t* buffer, uint32_t length);
TESSARIN_API void ConvertFileSizeToString(int64_t size, BSTR* text);
TESSARIN_API String FormatMessageText(const wchar_t* format, ...);  // numbered inserts: %1, %2, ...
TESSARIN_API String GetUniqueName();  // "s" and 36 characters of a new identifier
TESSARIN_API String GetFRDNameURI(wchar_t opening, wchar_t closing);
TESSARIN_API HRESULT CloneMDHelper(IMosaicDataset* mosaic, IMosaicDataset** copy);
TESSARIN_API bool IsCloningMD();
TESSARIN_API HRESULT ClipDataset(IRasterDataset* dataset, IGeometry* clip, IFunctionRasterDataset** result);
TESSARIN_API HRESULT ResetStepProgressor(IStepProgressor* progressor, int32_t steps, const wchar_t* message);
TESSARIN_API HRESULT AddFilePath(IStringArray* list, const wchar_t* path, const wchar_t* prefix, const wchar_t* suffix,
                                 const wchar_t* extension);

namespace RasterUtil {

TESSARIN_API HRESULT QueryRasterCheckerboardValues(IRasterInfo* info, IDoubleArray** lows, IDoubleArray** highs);

}

}
