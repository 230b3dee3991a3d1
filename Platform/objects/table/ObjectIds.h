#pragma once
#include <cstdint>
#include <vector>
#include "objects/forward.h"

inline namespace tessarin {

namespace tables {

std::vector<int64_t> objectIds(IFIDSet* ids);  // ascending; leaves the set's position as it is, unless the set is of another class

}

}
