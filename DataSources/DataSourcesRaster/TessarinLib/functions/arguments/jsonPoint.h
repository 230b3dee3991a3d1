/*
 * Reads a point from a JSON object, succeeding only if both coordinates are found; on failure one
 * may already be written.
 */
#pragma once
#include "platform.h"

inline namespace tessarin {

inline bool readPoint(IJSONObject* json, double& x, double& y) {  // {"x": 3, "y": 4}
    VARIANT_BOOL hasX = VARIANT_FALSE, hasY = VARIANT_FALSE;
    json->GetDouble(L"x"_bstr, &x, &hasX);
    json->GetDouble(L"y"_bstr, &y, &hasY);
    return hasX && hasY;
}

}
