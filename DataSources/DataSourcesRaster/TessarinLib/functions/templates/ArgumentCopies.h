#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A copy of argument sets, variables, templates and lists, with everything of these kinds below them, to change on its own. Datasets,
// rasters and names are shared, also those that could not be stored. What stands in several places of the tree does so in the copy.
TESSARIN_API HRESULT CopyArgumentTree(IUnknown* root, IUnknown** copy);

// The arguments of a template for its function, which knows nothing of variables that a caller fills: a copy in which they have the values
// that are given for them, paths of datasets are names, and templates datasets, not bound yet. When nothing is given it may be the
// template's own.
TESSARIN_API HRESULT FillArgumentTree(IUnknown* root, IUnknown* given, IUnknown** filled);

}
