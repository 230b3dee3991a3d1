// Value attribute tables: one row per cell value, with its count, its colour and any other fields that users add.
#pragma once
#include "frame/RasterStatusHelper.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// To be called after saving `raster` to `target`: stores the table with the dataset, or adds the table's further fields to the one that the
// dataset builds itself. Never fails.
TESSARIN_API HRESULT CopyVAT(ITable* table, IRaster* raster, IRasterDataset* target);

// Stores the rows as the dataset's own table.
TESSARIN_API HRESULT CopyVAT(ICursor* rows, IRasterDataset* target);

// Creates a table with these rows. created may be null. Some tables cannot store counts above 2,147,483,647: such a count is stored as 0 if
// clampCounts is set, otherwise it is an error. A table that could not be completed is deleted.
TESSARIN_API HRESULT CopyVAT(ITable* table, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** created,
                             bool clampCounts);
TESSARIN_API HRESULT CopyVAT(RasterStatusHelper& status, ICursor* rows, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                             IDataset** created, bool clampCounts);

// Creates a table of values and counts, or of values and colours; an existing one is updated and keeps its other fields.
TESSARIN_API HRESULT CopyVAT(IUniqueValues* values, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** table);
TESSARIN_API HRESULT CopyVAT(IRasterColormap* colormap, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                             IDataset** table);

// Returns the colormap without the values that are missing in `values` or have the count 0.
TESSARIN_API HRESULT ReduceColormapToMatchingValues(IRasterColormap* colormap, IUniqueValues* values, IRasterColormap** result);

TESSARIN_API HRESULT CreateVATTable(const wchar_t* name, const wchar_t* keyword, ITableWorkspace* workspace, IFields* fields,
                                    ITable** table);
// The workspace where datasets of this format store their tables.
TESSARIN_API HRESULT OpenVATWorkspace(const FileSystemPath& folder, const wchar_t* format, IWorkspace** workspace);

// Returns the fields that the workspace supports. positions receives, for each source field, its index in `valid`, or -1 if it is omitted.
TESSARIN_API HRESULT ValidateFields(ISQLSyntax* syntax, IFields* source, IFields** valid, int32_t* positions);
TESSARIN_API HRESULT TruncateFieldName(ISQLSyntax* syntax, String& name);  // removes preceding table names; S_FALSE if unchanged

}
