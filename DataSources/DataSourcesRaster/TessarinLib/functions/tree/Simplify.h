#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Rewrites a function tree in place without its detours: datasets compute with a template's function instead of the template, references to
// stored datasets give way to the datasets, and variables in lists to their values. S_FALSE: no value changed.
TESSARIN_API HRESULT Simplify(IUnknown* root);

}
