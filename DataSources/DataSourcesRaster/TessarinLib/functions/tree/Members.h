// Lists what a function tree holds at any depth: datasets, functions, arguments.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The stored datasets that it reads. expandLeaves: the function raster datasets over them instead. principalOnly: only the first image
// where a sensor model's arguments hold several. Names are opened.
TESSARIN_API HRESULT QueryMemberDatasets(IUnknown* root, int16_t expandLeaves, int16_t principalOnly, ISet* members);
inline HRESULT QueryMemberDatasets(IUnknown* root, int16_t expandLeaves,
                                   ISet* members) { return QueryMemberDatasets(root, expandLeaves, 0, members); }
TESSARIN_API HRESULT QueryMemberDatasetNames(IUnknown* root, int16_t leavesAsMembers, ISet* members);  // opens nothing

// Functions and, in the same order, their arguments. followFiles: also of datasets that ".wvf" and ".wvm" files hold. Either list may be
// null.
TESSARIN_API HRESULT QueryMemberFunctions(IUnknown* root, int16_t followFiles, int16_t withTemplates, IArray* functions, IArray* arguments);
TESSARIN_API HRESULT FindMemberFunctionsByCLSID(IUnknown* root, IUID* functionClass, IArray** functions);
// Names in any letter case; null or "*": all.
TESSARIN_API HRESULT FindMemberFunctionsByName(IUnknown* root, const wchar_t* name, IArray** functions);
TESSARIN_API HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, IUID* argumentsClass, IArray** arguments);

}
