#pragma once
#include "platform.h"

inline namespace tessarin {

// Replaces the templates of function raster datasets by their functions. Use one object per tree: it limits the number of replacements,
// which can grow exponentially with the depth of nested templates.
class TemplateRemoval {
public:
    // function: in, a template; out, its function. arguments: in, those of the dataset; out, those of the template, whose variables get
    // their values from the dataset's arguments. False: `function` is not a template, or cannot be replaced.
    bool removeTemplate(ComPtr<IRasterFunction>& function, ComPtr<IUnknown>& arguments);

private:
    int32_t left = 1000;
};

}
