// Copying rows between tables, records and JSON.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT CopyRowToRecord(IRow* row, IFields* fields, IRecord* record);
TESSARIN_API HRESULT CopyRecordToRowBuffer(IRecord* record, IFields* fields, IRowBuffer* row);

namespace RasterUtil {

TESSARIN_API HRESULT CopyRows(ICursor* source, ITable* target);
// Matches fields by name. `options` may be null; it contains values for fields that the source lacks, by their names. "Caption" is the name
// of the field that receives the source's "Caption"; "RasterInfo" (IRasterInfo) describes the raster to which the shapes belong: they are
// projected from its spatial reference, and a field "IShape" receives their pixel positions as JSON.
TESSARIN_API HRESULT CopyRows(ICursor* source, IPropertySet* options, ITable* target);
// fieldMap: for each field of the target the index in the source, or -1.
TESSARIN_API HRESULT CopyRows(ICursor* source, IRowBuffer* row, ISpatialReference* reference, IPropertySet* options,
                              BaseArray<int32_t>& fieldMap, ICursor* target);
TESSARIN_API HRESULT ConstructRecordSetFromJSON(const wchar_t* text, IRecordSet** records);
TESSARIN_API HRESULT JSONToPropertySet(IJSONObject* object, IPropertySet** properties);

}

}
