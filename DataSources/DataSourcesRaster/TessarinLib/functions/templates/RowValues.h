// What the argument of a function takes from a row, read as the type that the argument has. The reference names a field ("@Field.X") or is
// an expression. Lists separate their items by ";", lists of numbers by "|" too. A reference to no field: E_INVALIDARG.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetBoolean(IRow* row, const wchar_t* reference, VARIANT_BOOL* value);  // true: "y", "t", "1", "true"
TESSARIN_API HRESULT GetLong(IRow* row, const wchar_t* reference, int32_t* value);  // cut toward zero, within the limits of the type
TESSARIN_API HRESULT GetDouble(IRow* row, const wchar_t* reference, double* value);
TESSARIN_API HRESULT GetString(IRow* row, const wchar_t* reference, BSTR* text);
TESSARIN_API HRESULT GetLongArray(IRow* row, const wchar_t* reference, int32_t offset, ILongArray** values);  // the offset is added to each
TESSARIN_API HRESULT GetDoubleArray(IRow* row, const wchar_t* reference, IDoubleArray** values);
// Items that name a field give way to those of the field.
TESSARIN_API HRESULT GetStringArray(IRow* row, const wchar_t* reference, IStringArray** texts);

// A dataset is told by its location and, after "|", a band counted from 1.
TESSARIN_API HRESULT GetDataset(IRow* row, const wchar_t* reference, IUnknown** datasetOrBand);
TESSARIN_API HRESULT GetDatasets(IRow* row, const wchar_t* reference, IArray** datasets);  // one that does not open is there as its name
TESSARIN_API HRESULT GetRasterInfo(IRow* row, const wchar_t* reference, IRasterInfo** info);
TESSARIN_API HRESULT GetGeodataTransform(IRow* row, const wchar_t* reference, IGeodataXform** xform);
TESSARIN_API HRESULT GetDatasetRasterInfo(IUnknown* dataset, IRasterInfo** info);

// The extent of a dataset or, with an object id after "|", the shape of that feature or its envelope.
TESSARIN_API HRESULT GetGeometry(IRow* row, const wchar_t* reference, int32_t envelopeOnly, IGeometry** geometry);
// Of four values a band: minimum, maximum, mean, deviation. S_FALSE: there are fewer than four.
TESSARIN_API HRESULT GetStatistics(IRow* row, const wchar_t* reference, IArray** statistics);
TESSARIN_API HRESULT GetCacheWorkspaceName(IRow* row, const wchar_t* reference, IUnknown** name);

}
