// Digests of serialized objects.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API HRESULT GetDigest(IUnknown* object, BSTR* digest);  // 32 lower-case hexadecimal digits

}

}
