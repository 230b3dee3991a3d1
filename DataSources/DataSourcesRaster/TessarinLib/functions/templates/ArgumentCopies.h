#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An independent copy of argument sets, variables, templates and lists, and of all such objects in them. Datasets, rasters and names are
// shared, even those that cannot be stored. An object that the tree contains several times is copied once.
TESSARIN_API HRESULT CopyArgumentTree(IUnknown* root, IUnknown** copy);

// Returns the arguments for the function of a template. They are a copy of `root`, the template's own arguments: variables get the values
// in `source`, paths of datasets become names, and nested templates become function raster datasets that are not bound yet. If `source` is
// null, `filled` may be `root` itself.
TESSARIN_API HRESULT FillArgumentTree(IUnknown* root, IUnknown* source, IUnknown** filled);

}
