#pragma once
#include <algorithm>
#include <vector>
#include "platform.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

// The nodes between the root of a walk and where it stands. Trees may contain themselves: through live objects, and through files that name
// each other, which come as new objects each time.
class WalkPath {
public:
    // Runs visit(node). A node that the walk is still inside of is passed over; too deep a tree fails, and with it all that is left of the
    // walk.
    template <class Visit> HRESULT enter(IUnknown* node, Visit&& visit) {
        const auto identity = query<IUnknown>(node);
        if (identity && std::find(nodes.begin(), nodes.end(), identity.get()) != nodes.end()) return S_OK;
        if (isTooDeep |= nodes.size() >= deepest) return E_FAIL;
        nodes.push_back(identity.get());
        const HRESULT result = visit(identity.get());
        nodes.pop_back();
        return result;
    }

    // What a variable stands for here: relative paths begin in the folder of the innermost argument set that has one.
    ComPtr<IUnknown> inputOf(IUnknown* variable) const {
        const auto holder = query<IRasterFunctionVariable>(variable);
        BString folder;
        for (auto node = nodes.rbegin(); holder && node != nodes.rend() && folder.IsEmpty(); ++node) folder = BasePathOf(*node);
        return InputOf(holder.get(), folder);
    }

private:
    static constexpr size_t deepest = 1000;
    std::vector<IUnknown*> nodes;
    bool isTooDeep = false;
};

}
