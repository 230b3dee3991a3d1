#pragma once
#include <algorithm>
#include <vector>
#include "platform.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

// The nodes from the root of a traversal to the current one. Trees may contain themselves: through live objects, and through files that
// refer to each other, which are opened as new objects each time.
class WalkPath {
public:
    // Calls visit(node), unless the traversal is already inside the node. If the tree is too deep, this call and the rest of the traversal
    // fail.
    template <class Visit> HRESULT enter(IUnknown* node, Visit&& visit) {
        const auto identity = query<IUnknown>(node);
        if (identity && std::find(nodes.begin(), nodes.end(), identity.get()) != nodes.end()) return S_OK;
        if (isTooDeep |= nodes.size() >= deepest) return E_FAIL;
        nodes.push_back(identity.get());
        const HRESULT result = visit(identity.get());
        nodes.pop_back();
        return result;
    }

    // The input that a variable contains. Relative paths refer to the folder of the innermost argument set that has one.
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
