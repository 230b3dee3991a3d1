#pragma once
#include "platform.h"

inline namespace tessarin {

// Takes templates out of what datasets compute with. One object serves one tree: templates that hold one another twice multiply, and it
// takes out only so many.
class TemplateRemoval {
public:
    // Puts the template's function and arguments in its place, with the dataset's arguments as the values of the variables. False: it is
    // none, or cannot be taken out.
    bool takeOut(ComPtr<IRasterFunction>& function, ComPtr<IUnknown>& arguments);

private:
    int32_t left = 1000;
};

}
