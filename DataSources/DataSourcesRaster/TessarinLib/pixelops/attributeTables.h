// Value attribute tables: a row a cell value, with its count, its colour and whatever else users keep about it.
#pragma once
#include "frame/RasterStatusHelper.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// After a save: stores the raster's table with the dataset, or its further fields beside the table that the dataset builds itself. Never
// fails.
TESSARIN_API HRESULT CopyVAT(ITable* table, IRaster* raster, IRasterDataset* target);

// The rows as the dataset's own table.
TESSARIN_API HRESULT CopyVAT(ICursor* rows, IRasterDataset* target);

// A new table with these rows. created may be null. Counts above 2,147,483,647 fail where the table cannot hold them, unless they are
// clamped (to 0). A table that could not be completed is deleted.
TESSARIN_API HRESULT CopyVAT(ITable* table, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** created,
                             bool clampCounts);
TESSARIN_API HRESULT CopyVAT(RasterStatusHelper& status, ICursor* rows, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                             IDataset** created, bool clampCounts);

// A table of values and counts, or of values and colours; an existing one is brought up to date and keeps its other fields.
TESSARIN_API HRESULT CopyVAT(IUniqueValues* values, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** table);
TESSARIN_API HRESULT CopyVAT(IRasterColormap* colormap, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                             IDataset** table);

// The colormap without values that do not occur.
TESSARIN_API HRESULT ReduceColormapToMatchingValues(IRasterColormap* colormap, IUniqueValues* values, IRasterColormap** result);

TESSARIN_API HRESULT CreateVATTable(const wchar_t* name, const wchar_t* keyword, ITableWorkspace* workspace, IFields* fields,
                                    ITable** table);
// The workspace where datasets of this format keep their tables.
TESSARIN_API HRESULT OpenVATWorkspace(const FileSystemPath& folder, const wchar_t* format, IWorkspace** workspace);

// Fields that the workspace takes. positions gets a place for each source field, -1 for one that is left out.
TESSARIN_API HRESULT ValidateFields(ISQLSyntax* syntax, IFields* source, IFields** valid, int32_t* positions);
TESSARIN_API HRESULT TruncateFieldName(ISQLSyntax* syntax, String& name);  // without table names in front; S_FALSE when it stays as it is

}
