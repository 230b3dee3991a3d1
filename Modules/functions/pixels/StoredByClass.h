#pragma once
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/base/BasicFunction.h"

inline namespace tessarin {

// What streams and documents find functions and argument sets by: their class, and the name under which it is registered. A function
// carries that name until it is given another.
template <class Self, class Base, class... Interfaces> class StoredByClass : public ComObject<Self, Base, Interfaces...> {
public:
    StoredByClass() : ComObject<Self, Base, Interfaces...>(norvVeltisVersion(4)) {
        if constexpr (std::derived_from<Base, BasicFunction>) this->m_name = ClassName(Self::classId);
    }
    HRESULT GetClassID(GUID* clsid) override { return answer(Self::classId, clsid); }
    HRESULT get_TypeName(BSTR* name) override { return answer(ClassName(Self::classId), name); }
    HRESULT Serialize(IXMLSerializeData* data) override { return Base::Serialize(data, BString(ClassName(Self::classId))); }
};

}
