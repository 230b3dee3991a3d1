// Valid table names, field templates, sub-fields.
#pragma once
#include "frame/TableFieldProperties.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// "prefix_name_suffix", qualified with the database and owner in `name`, if any.
TESSARIN_API HRESULT ConstructTableName(IWorkspace* workspace, const wchar_t* name, const wchar_t* prefix, const wchar_t* suffix,
                                        BSTR* result);

namespace RasterUtil {

// Replaces characters that the workspace does not support in names; the first overload then returns S_FALSE. Fails if a raster already has
// the name.
TESSARIN_API HRESULT ValidateTableName(IWorkspace* workspace, const wchar_t* name, BSTR* validName);
TESSARIN_API HRESULT ValidateTableName(IWorkspaceName* workspace, const wchar_t* name, BSTR* validName);
TESSARIN_API HRESULT FindField(IFields* fields, const wchar_t* name, int32_t* index);  // by name, else by alias; S_FALSE: there is none
// Makes the filter request all fields except the excluded ones.
TESSARIN_API HRESULT UpdateSubFieldNames(IQueryFilter* filter, IFields* fields, IStringArray* excluded);
// Existing fields remain unchanged. count < 0: all templates before the first one without a name.
TESSARIN_API HRESULT AddFields(const TableFieldProperties* templates, int32_t count, IGeometryDef* geometry, IRasterDef* raster,
                               IFields* fields);
TESSARIN_API bool IsEmptyCatalog(IFeatureClass* catalog);

}

}
