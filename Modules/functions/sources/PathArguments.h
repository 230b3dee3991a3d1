#pragma once
#include "Modules/functions/pixels/RasterFunctionArguments.h"
#include "Modules/functions/pixels/TypedArguments.h"

inline namespace tessarin {

// Arguments of a function that opens its own source: the path, and the names of the variables to read.
template <class Self> class PathArguments : public TypedArguments<Self, IPathFunctionArguments> {
public:
    HRESULT get_Path(VARIANT* path) override { return values()->get_Path(path); }
    HRESULT put_Path(VARIANT path) override { return values()->put_Path(path); }
    HRESULT put_Names(IStringArray* names) override { return values()->put_Names(names); }

private:
    ComPtr<RasterFunctionArguments> values() const { return makeObject<RasterFunctionArguments>(this->m_properties.get()); }
};

}
