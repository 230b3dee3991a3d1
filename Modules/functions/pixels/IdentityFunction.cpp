/*
 * Registers a pixel function that adds nothing to the base class; MapArea reads its footprint
 * dataset through one.
 */
#include "Modules/functions/pixels/PixelFunction.h"

inline namespace tessarin {

namespace {

class IdentityFunction final : public StoredByClass<IdentityFunction, PixelFunction> {
public:
    IdentityFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_IdentityFunction;
};

const RegisterClass<IdentityFunction> registration{CLSID_IdentityFunction, L"IdentityFunction"};

}

}
