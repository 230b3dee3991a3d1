#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Keeps the raw pixels of a collection's bands cached as long as it lives. Ends at the first band that has none; a band that refuses is
// left out.
class TESSARIN_API RawPixelHelper {
public:
    explicit RawPixelHelper(IRasterBandCollection* bands);
    ~RawPixelHelper();  // what the thread knows of the last error stays
    RawPixelHelper(const RawPixelHelper&) = delete;
    RawPixelHelper& operator=(const RawPixelHelper&) = delete;

private:
    std::vector<std::pair<ComPtr<IRawPixels>, ComPtr<IUnknown>>> caches;
};

}
