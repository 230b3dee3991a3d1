#pragma once
#include "com/types.h"

inline namespace tessarin {

enum norvBellmanOperationType : int32_t {
    norvBellmanDefault = 1,
    norvBellmanNoInitialPropagation = 2,          // the Initialization pass propagates no changes
};
enum norvExtentType : int32_t {                   // how extents are combined; -1 acts as first, any other value as intersection
    norvExtentFirst = 0, norvExtentIntersection = 1, norvExtentUnion = 2, norvExtentLast = 3,
};
// names: "Lee", "Enhanced Lee", "Frost", "Kuan", "Gamma MAP", "Refined Lee"; others "None"
enum norvSpeckleFilterType : int32_t {
    norvSpeckleLee = 0,
    norvSpeckleEnhancedLee = 1,
    norvSpeckleFrost = 2,
    norvSpeckleKuan = 3,
    norvSpeckleGammaMAP = 4,
    norvSpeckleRefinedLee = 5,
};
enum norvSpeckleFilterKernel : int32_t {          // names: "3x3", "5x5", "7x7", "9x9", "11x11"; others "None"
    norvSpeckleKernel3x3 = 0, norvSpeckleKernel5x5 = 1, norvSpeckleKernel7x7 = 2, norvSpeckleKernel9x9 = 3, norvSpeckleKernel11x11 = 4,
};
enum norvSpeckleNoiseModel : int32_t {
    norvSpeckleMultiplicative = 0, norvSpeckleAdditive = 1, norvSpeckleAdditiveAndMultiplicative = 2,
};

}
