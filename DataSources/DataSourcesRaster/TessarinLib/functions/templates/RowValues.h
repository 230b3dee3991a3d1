// Reading values for function arguments from a row, as the type of the argument. `reference` is a field ("@Field.X") or an expression.
// Items of lists are separated by ";", numbers also by "|". E_INVALIDARG if the row has no such field.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetBoolean(IRow* row, const wchar_t* reference, VARIANT_BOOL* value);  // true: "y", "t", "1", "true"
TESSARIN_API HRESULT GetLong(IRow* row, const wchar_t* reference, int32_t* value);  // truncated toward zero, limited to the type's range
TESSARIN_API HRESULT GetDouble(IRow* row, const wchar_t* reference, double* value);
TESSARIN_API HRESULT GetString(IRow* row, const wchar_t* reference, BSTR* text);
TESSARIN_API HRESULT GetLongArray(IRow* row, const wchar_t* reference, int32_t offset, ILongArray** values);  // the offset is added to each
TESSARIN_API HRESULT GetDoubleArray(IRow* row, const wchar_t* reference, IDoubleArray** values);
// Items that refer to a field are replaced by the items in that field.
TESSARIN_API HRESULT GetStringArray(IRow* row, const wchar_t* reference, IStringArray** texts);

// A dataset is specified by its location and optionally, after "|", a 1-based band number.
TESSARIN_API HRESULT GetDataset(IRow* row, const wchar_t* reference, IUnknown** datasetOrBand);
TESSARIN_API HRESULT GetDatasets(IRow* row, const wchar_t* reference, IArray** datasets);  // with names for those that cannot be opened
TESSARIN_API HRESULT GetRasterInfo(IRow* row, const wchar_t* reference, IRasterInfo** info);
TESSARIN_API HRESULT GetGeodataTransform(IRow* row, const wchar_t* reference, IGeodataXform** xform);
TESSARIN_API HRESULT GetDatasetRasterInfo(IUnknown* dataset, IRasterInfo** info);

// The extent of a dataset or, with an object id after "|", the shape of that feature or its envelope.
TESSARIN_API HRESULT GetGeometry(IRow* row, const wchar_t* reference, int32_t envelopeOnly, IGeometry** geometry);
// From four values per band: minimum, maximum, mean, standard deviation. S_FALSE: there are fewer than four.
TESSARIN_API HRESULT GetStatistics(IRow* row, const wchar_t* reference, IArray** statistics);
TESSARIN_API HRESULT GetCacheWorkspaceName(IRow* row, const wchar_t* reference, IUnknown** name);

}
