/*
 * Acquires a raw pixel cache per band on construction and returns each to the interface it came
 * from on destruction.
 */
#include "analysis/RawPixelHelper.h"

inline namespace tessarin {

RawPixelHelper::RawPixelHelper(IRasterBandCollection* bands) {
    int32_t count = 0;
    if (bands) bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        if (FAILED(bands->Item(i, &band))) break;
        const auto pixels = query<IRawPixels>(band);
        if (!pixels) break;
        caches.emplace_back(pixels, nullptr);  // room first: a cache that was acquired must be returned
        if (pixels->AcquireCache(&caches.back().second) != S_OK) caches.pop_back();
    }
}

RawPixelHelper::~RawPixelHelper() {
    ComPtr<IErrorInfo> error;
    // Reading the error object also clears it for the thread, so it is held here and set again
    // after the ReturnCache calls.
    GetErrorInfo(0, &error);
    for (auto& [pixels, cache] : caches) {
        int32_t remaining = 0;
        if (cache) pixels->ReturnCache(cache.get(), &remaining);
    }
    caches.clear();
    if (error) SetErrorInfo(0, error.get());
}

}
