#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Keeps the raw pixels of a collection's bands cached during its lifetime. Stops at the first band that does not support IRawPixels; bands
// that provide no cache are skipped.
class TESSARIN_API RawPixelHelper {
public:
    explicit RawPixelHelper(IRasterBandCollection* bands);
    ~RawPixelHelper();  // preserves the thread's error information
    RawPixelHelper(const RawPixelHelper&) = delete;
    RawPixelHelper& operator=(const RawPixelHelper&) = delete;

private:
    std::vector<std::pair<ComPtr<IRawPixels>, ComPtr<IUnknown>>> caches;
};

}
