#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Simplifies a function tree in place: replaces the templates of datasets by their functions, references to stored datasets by the
// datasets, and variables in arguments and lists by their values. S_FALSE: no value changed.
TESSARIN_API HRESULT Simplify(IUnknown* root);

}
