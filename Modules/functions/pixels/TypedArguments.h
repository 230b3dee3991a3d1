#pragma once
#include <iterator>
#include "Modules/functions/pixels/StoredByClass.h"
#include "functions/templates/TemplateResolution.h"
#include "functions/templates/TemplateUpdate.h"

inline namespace tessarin {

struct ArgumentType {  // how an argument gets its value from a table row
    const wchar_t* name;
    void (*resolve)(IRasterFunctionArguments*, const wchar_t* name, IRow*, IPropertySet* values);
};

// Arguments of one function, with known types. Self defines the function's class as `functionId`, and the types as `types`.
template <class Self, class... Interfaces> class TypedArguments : public StoredByClass<Self, BasicFunctionArguments, Interfaces...> {
public:
    HRESULT Resolve(IRow* row, IPropertySet* values) override {
        if (!row) return E_INVALIDARG;
        const wchar_t* names[std::size(Self::types)];
        for (size_t i = 0; i < std::size(names); ++i) {
            names[i] = Self::types[i].name;
            Self::types[i].resolve(this, names[i], row, values);
        }
        return ResolveFields(this, row, values, names);
    }
    HRESULT Update(IRow* row, IPropertySet* controls, IRasterFunctionArguments* templateArguments) override {
        return UpdateFromTemplateArg(this, Self::functionId, row, controls, templateArguments);
    }
};

}
