// Valid table names, field templates, sub-fields.
#pragma once
#include "frame/TableFieldProperties.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// "prefix_name_suffix", qualified as the name was.
TESSARIN_API HRESULT ConstructTableName(IWorkspace* workspace, const wchar_t* name, const wchar_t* prefix, const wchar_t* suffix,
                                        BSTR* result);

namespace RasterUtil {

// Replaces what the workspace can't have in a name (S_FALSE from the first). Fails when a raster has the name already.
TESSARIN_API HRESULT ValidateTableName(IWorkspace* workspace, const wchar_t* name, BSTR* validName);
TESSARIN_API HRESULT ValidateTableName(IWorkspaceName* workspace, const wchar_t* name, BSTR* validName);
TESSARIN_API HRESULT FindField(IFields* fields, const wchar_t* name, int32_t* index);  // by name, else by alias; S_FALSE: there is none
// Lets the filter ask for all fields but the excluded ones.
TESSARIN_API HRESULT UpdateSubFieldNames(IQueryFilter* filter, IFields* fields, IStringArray* excluded);
// Fields that are there stay as they are. A count below 0: up to a template without a name.
TESSARIN_API HRESULT AddFields(const TableFieldProperties* templates, int32_t count, IGeometryDef* geometry, IRasterDef* raster,
                               IFields* fields);
TESSARIN_API bool IsEmptyCatalog(IFeatureClass* catalog);

}

}
