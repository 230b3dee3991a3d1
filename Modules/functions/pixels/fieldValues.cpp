/*
 * Fills the variables among a function's arguments with values from a table row. ResolveFields
 * goes through the arguments and hands each variable that isn't a function template to resolve.
 * That follows variables nested in one another until a name or an alias refers to a field of the
 * row, then reads the field, converts its value and puts it into the outer variable. Variables
 * that lead to no field are left as they are.
 */
#include "Modules/functions/pixels/RasterFunctionArguments.h"
#include "functions/templates/RasterValues.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

struct FieldReference {
    String text = L"";  // "@Field.Year"
    int32_t index = -1;

    // Case and surrounding blanks don't matter. The mark has 7 characters without its terminator,
    // so "@Field.Year" leaves "Year". The text keeps the spelling it was given, because resolve
    // uses it as a name. After a failed search, text and index say nothing about a field.
    bool find(const String& name, IFields* fields) {
        constexpr wchar_t mark[] = L"@Field.";
        text = name;
        const String trimmed = String(name).Trim();
        return trimmed.BeginsWithNoCase(mark) && SUCCEEDED(fields->FindField(BString(trimmed.Mid(int32_t(std::size(mark)) - 1).Trim()), &index))
               && index >= 0;
    }
    bool find(IRasterFunctionVariable* variable, IFields* fields) {  // by its name, then by its aliases
        BString name;
        ComPtr<IStringArray> aliases;
        int32_t count = 0;
        variable->get_Name(&name);
        variable->get_Aliases(&aliases);
        if (find(name, fields)) return true;
        if (aliases) aliases->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString alias;
            if (SUCCEEDED(aliases->get_Element(i, &alias)) && find(alias, fields)) return true;
        }
        return false;
    }
};

HRESULT openDataset(Variant& value) {  // what the field holds, or what its text names
    ComPtr<IRasterDataset> held;
    ComPtr<IDataset> named;
    if (const auto field = query<IRasterFieldValue>(value.Object())) {
        RETURN_IF_FAILED(field->get_RasterDataset(&held));
        value = Variant(held);
    } else if (value.IsText()) {
        RETURN_IF_FAILED(OpenDatasetFromLocation(value.Text(), &named));
        value = Variant(named);
    }
    // A null dataset is an error, too, as is a value that is neither an object nor text.
    return value.Object() ? S_OK : E_FAIL;
}

HRESULT resolve(IRasterFunctionVariable* variable, IRow* row, IFields* fields, IPropertySet* values) {
    constexpr int32_t mostNested = 100;  // variables may lead back to themselves
    FieldReference reference;
    ComPtr<IRasterFunctionVariable> source = variable;
    for (int32_t depth = 0; source && !reference.find(source.get(), fields); ++depth) {
        Variant held;
        // At depth 100 the value isn't read any more, so source becomes null, the loop ends and
        // the variable keeps its value.
        if (depth < mostNested) source->get_Value(held.Out());
        source = query<IRasterFunctionVariable>(held.Object());
        if (query<IFunctionTemplate>(source)) return S_OK;
    }
    if (!source) return S_OK;

    Variant value, number;
    VARIANT_BOOL isDataset = VARIANT_FALSE;
    RETURN_IF_FAILED(row->get_Value(reference.index, value.Out()));
    variable->get_IsDataset(&isDataset);
    if (isDataset) RETURN_IF_FAILED(openDataset(value));
    else if ((value.IsText() || value.IsNumeric()) && SUCCEEDED(VariantChangeTypeEx(&number, &value, 0, 0, VT_R8))) value = number;
    // Putting the value replaces the nested variable that held the reference, so its name has to
    // move to the outer one.
    if (source.get() != variable) RETURN_IF_FAILED(variable->put_Name(BString(reference.text)));  // the next row finds the field, too
    RETURN_IF_FAILED(variable->put_Value(value));
    return values ? values->SetProperty(BString(reference.text), value) : S_OK;
}

}

HRESULT ResolveFields(IRasterFunctionArguments* arguments, IRow* row, IPropertySet* values) {
    if (!row) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IVariantArray> list;
        ComPtr<IFields> fields;
        int32_t count = 0;
        RETURN_IF_FAILED(row->get_Fields(&fields));
        RETURN_IF_FAILED(arguments->get_Values(&list));
        if (list) RETURN_IF_FAILED(list->get_Count(&count));
        // The first failure ends the loop; variables resolved before it keep their new values.
        for (int32_t i = 0; i < count; ++i) {
            Variant value;
            RETURN_IF_FAILED(list->get_Element(i, &value));
            const auto variable = query<IRasterFunctionVariable>(value.Object());
            if (variable && !query<IFunctionTemplate>(variable)) RETURN_IF_FAILED(resolve(variable.get(), row, fields.get(), values));
        }
        return S_OK;
    });
}

}
