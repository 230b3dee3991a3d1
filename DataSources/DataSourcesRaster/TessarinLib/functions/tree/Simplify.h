#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Simplifies a function tree in place: in datasets, templates are replaced by their functions; references to stored datasets by the
// datasets; and variables in lists by their values. S_FALSE: no value changed.
TESSARIN_API HRESULT Simplify(IUnknown* root);

}
