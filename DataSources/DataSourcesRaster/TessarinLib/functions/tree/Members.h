// Lists the datasets, functions and arguments in a function tree, at any depth.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The stored datasets that the tree reads or, with expandLeaves, the function raster datasets that read them directly. principalOnly: only
// the first image if a sensor model's arguments contain several. Dataset names (IName) in the tree are opened.
TESSARIN_API HRESULT QueryMemberDatasets(IUnknown* root, int16_t expandLeaves, int16_t principalOnly, ISet* members);
inline HRESULT QueryMemberDatasets(IUnknown* root, int16_t expandLeaves,
                                   ISet* members) { return QueryMemberDatasets(root, expandLeaves, 0, members); }
TESSARIN_API HRESULT QueryMemberDatasetNames(IUnknown* root, int16_t leavesAsMembers, ISet* members);  // opens nothing

// Functions and, in the same order, their arguments; either list may be null. followFiles: also those of datasets in ".wvf" and ".wvm"
// files.
TESSARIN_API HRESULT QueryMemberFunctions(IUnknown* root, int16_t followFiles, int16_t withTemplates, IArray* functions, IArray* arguments);
TESSARIN_API HRESULT FindMemberFunctionsByCLSID(IUnknown* root, IUID* functionClass, IArray** functions);
// name: case-insensitive; null or "*" finds all.
TESSARIN_API HRESULT FindMemberFunctionsByName(IUnknown* root, const wchar_t* name, IArray** functions);
TESSARIN_API HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, IUID* argumentsClass, IArray** arguments);

}
