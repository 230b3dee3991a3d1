/*
 * Answers the variants for M values and for integer coordinates with E_NOTIMPL, so that a
 * transformation class derived from it only has to implement the rest of its base interface.
 */
#pragma once
#include "platform.h"

inline namespace tessarin {

// For transformations that only support points given as doubles; all other methods return E_NOTIMPL.
template <class Base> class PointsOnly : public Base {
public:
    HRESULT TransformMValuesFF(norvTransformDirection, int32_t, double*, double*) override { return E_NOTIMPL; }
    HRESULT TransformMValuesFI(norvTransformDirection, int32_t, double*, int32_t*) override { return E_NOTIMPL; }
    HRESULT TransformMValuesIF(norvTransformDirection, int32_t, int32_t*, double*) override { return E_NOTIMPL; }
    HRESULT TransformMValuesII(norvTransformDirection, int32_t, int32_t*, int32_t*) override { return E_NOTIMPL; }
    HRESULT TransformPointsFI(norvTransformDirection, int32_t, double*, int32_t*) override { return E_NOTIMPL; }
    HRESULT TransformPointsIF(norvTransformDirection, int32_t, int32_t*, double*) override { return E_NOTIMPL; }
    HRESULT TransformPointsII(norvTransformDirection, int32_t, int32_t*, int32_t*) override { return E_NOTIMPL; }
};

}
