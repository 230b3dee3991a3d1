// Base of raster functions for tests, with one input raster, whose pixels they return unchanged unless further methods are overridden.
#pragma once
#include "functions/base/BasicFunction.h"

inline namespace tessarin {

namespace testing_support {

template <class Self, class... Interfaces> class TestFunction : public ComObject<Self, BasicFunction, Interfaces...> {
public:
    TestFunction() : ComObject<Self, BasicFunction, Interfaces...>(norvVeltisVersion(4)) {}
    HRESULT Bind(IUnknown* arguments) override {
        ComPtr<IRaster> raster;
        RETURN_IF_FAILED(BasicFunction::Bind(arguments));
        RETURN_IF_FAILED(this->Open(arguments, &raster));
        return this->m_helper->BindInput(raster.get());
    }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

}

}
