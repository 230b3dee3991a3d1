#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A copy of argument sets, variables, templates and lists, with everything of these kinds below them, to change on its own. Datasets,
// rasters and names are shared, also those that could not be stored. What stands in several places of the tree does so in the copy.
TESSARIN_API HRESULT CopyArgumentTree(IUnknown* root, IUnknown** copy);

}
