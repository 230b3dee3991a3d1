#pragma once
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/base/BasicFunction.h"

inline namespace tessarin {

// Stores functions and argument sets with their class: by its ID in streams, by its registered name in documents. The class name is also a
// function's name unless another is set.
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
