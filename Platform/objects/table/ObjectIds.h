#pragma once
#include <cstdint>
#include <vector>
#include "objects/forward.h"

inline namespace tessarin {

namespace tables {

std::vector<int64_t> objectIds(IFIDSet* ids);  // ascending; changes the position of the set only if it is not a CLSID_FIDSet

}

}
