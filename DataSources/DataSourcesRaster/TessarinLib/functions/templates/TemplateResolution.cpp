#include "functions/templates/TemplateResolution.h"
#include "functions/templates/ArgumentCopies.h"
#include "functions/templates/FieldExpressions.h"
#include "functions/templates/RowValues.h"
#include "functions/tree/WalkPath.h"
#include "paths/ObjectGraph.h"
#include "util/RecursionGuard.h"

inline namespace tessarin {

namespace {

enum class Syntax { fields, lists, arithmetic };  // names of variables: fields only, also lists of fields, also expressions

Variant valueNamed(IRasterFunctionArguments* arguments, const wchar_t* name) {
    Variant value;
    if (arguments) arguments->GetValue(BString(name), value.Out());
    return value;
}

// The first name or alias that passes the test, of the variable or of one that it contains; empty if there is none.
template <class Test> String findText(IRasterFunctionVariable* variable, Test&& passes) {
    auto current = plainVariable(variable);
    for (int32_t i = 0; current && i < longestVariableChain; ++i) {
        BString name;
        ComPtr<IStringArray> aliases;
        int32_t count = 0;
        current->get_Name(&name);
        String found = passes(name) ? String(name) : String();
        current->get_Aliases(&aliases);
        if (aliases) aliases->get_Count(&count);
        for (int32_t alias = 0; alias < count && found.IsEmpty(); ++alias)
            if (BString text; SUCCEEDED(aliases->get_Element(alias, &text)) && passes(text)) found = String(text);
        if (!found.IsEmpty()) {
            if (current.get() != variable) variable->put_Name(BString(found));  // the next row finds the field, too
            return found;
        }
        current = plainVariable(valueOf(current.get()).get());
    }
    return {};
}

String findReference(IRasterFunctionVariable* variable, IRow* row) {
    return row ? findText(variable, [&](const wchar_t* text) { return IsFieldReferenceInRow(row, text); }) : String();
}

bool areNumbers(const DelimitedList& items) {
    return std::all_of(items.begin(), items.end(), [](const String& item) {
        double number = 0;
        const wchar_t* end = nullptr;
        return ParseDouble(item, &number, &end) && !*end;
    });
}

bool isSum(const wchar_t* text) {  // and not a name with a hyphen, as "Sea-Level" is
    return HasFieldMark(text) || areNumbers(DelimitedList(text, L"+-*/() "));
}

String findExpression(IRasterFunctionVariable* variable, int32_t allowArithmetic) {
    return findText(variable, [&](const wchar_t* text) { return IsValueExpression(text, allowArithmetic) && isSum(text); });
}

int32_t returnText(const String& text, BSTR* out) {
    if (out) *out = text.IsEmpty() ? nullptr : text.ToBSTR();
    return text.IsEmpty() ? 0 : 1;
}

// Runs a search on a value that should be a variable.
template <class Search> int32_t searchValue(const VARIANT& value, IRow* row, IRasterFunctionVariable** variable, BSTR* text,
                                            Search&& search) {
    if (!variable || !row) return 0;
    *variable = nullptr;
    returnText({}, text);
    const auto found = value.vt == VT_UNKNOWN ? plainVariable(value.punkVal) : nullptr;
    if (!found || !search(found.get())) return 0;
    found.copyTo(variable);
    return 1;
}

bool isNull(IRow* row, const wchar_t* reference) {  // fields may be null
    Variant value;
    return SUCCEEDED(ReadReferencedField(row, reference, value)) && (value.IsEmpty() || value.vt == VT_NULL);
}

// Reads the value to which the variable refers, and stores it with UpdateValue. S_FALSE: it refers to nothing in the row.
template <class Read>
HRESULT resolve(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable, IRow* row,
                IPropertySet* values, Syntax takes, Read&& read) {
    String text = findReference(variable, row);
    if (text.IsEmpty() && row && takes != Syntax::fields) text = findExpression(variable, takes == Syntax::arithmetic);
    if (text.IsEmpty()) return S_FALSE;
    Variant value;
    const HRESULT result = isNull(row, text) ? S_OK : guarded([&] { return HRESULT(read(text, value)); });
    if (result == S_OK && !value.IsEmpty() && !(value.vt == VT_UNKNOWN && !value.punkVal)) {
        UpdateValue(arguments, name, variable, values, text, value);
        return S_OK;
    }
    variable->put_Value(Variant());  // otherwise it would keep that of the previous row
    if (values) values->RemoveProperty(BString(text));
    return FAILED(result) ? result : S_OK;
}

template <class Read>
HRESULT resolve(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values, Syntax takes, Read&& read) {
    const auto variable = plainVariable(valueNamed(arguments, name).Object().get());
    return variable ? resolve(arguments, name, variable.get(), row, values, takes, read) : S_FALSE;
}

// Reads with one of the getters of rows.
template <class T> auto reader(IRow* row, HRESULT (*getter)(IRow*, const wchar_t*, T*)) {
    return [=](const wchar_t* text, Variant& value) -> HRESULT {
        T number{};
        const HRESULT result = getter(row, text, &number);
        if (result == S_OK) value = Variant(number);
        return result;
    };
}
template <class T, class Get> HRESULT readObject(Variant& value, Get&& get) {
    ComPtr<T> object;
    const HRESULT result = get(&object);
    value = Variant(object);
    return FAILED(result) ? result : S_OK;
}
template <class T> auto reader(IRow* row, HRESULT (*getter)(IRow*, const wchar_t*, T**)) {
    return [=](const wchar_t* text, Variant& value) { return readObject<T>(value, [&](T** out) { return getter(row, text, out); }); };
}

HRESULT resolveDataset(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable, IRow* row,
                       IPropertySet* values) {
    Variant accepts;
    bool takesNumbers = false;
    const HRESULT result = resolve(arguments, name, variable, row, values, Syntax::lists,
                                   [&](const wchar_t* text, Variant& value) -> HRESULT {
        variable->put_IsDataset(VARIANT_TRUE);
        const HRESULT status = reader(row, GetDataset)(text, value);
        takesNumbers = !value.Object() && values && SUCCEEDED(values->GetProperty(L"acceptsScalar"_bstr, accepts.Out()));
        return status;
    });
    return takesNumbers ? resolve(arguments, name, variable, row, values, Syntax::arithmetic, reader(row, GetDoubleArray)) : result;
}

// For functions that specify no type: a number, or a list of numbers. Any other string in a field is returned unchanged.
HRESULT readPlain(IRow* row, const wchar_t* text, Variant& value) {
    double number = 0;
    Variant fieldValue;
    const bool isField = SUCCEEDED(ReadReferencedField(row, text, fieldValue));
    if (isField && !fieldValue.IsText()) { value = TryGetNumber(fieldValue, number) ? Variant(number) : fieldValue; return S_OK; }
    const DelimitedList items(isField ? fieldValue.Text() : String(text), L";|");
    if (isField && (items.Count() == 0 || !areNumbers(items))) { value = fieldValue; return S_OK; }
    return items.Count() > 1 ? reader(row, GetDoubleArray)(text, value) : reader(row, GetDouble)(text, value);
}

// Resolves everything in an argument set. Nested sets resolve themselves.
class FieldWalk {
public:
    FieldWalk(IRow* row, IPropertySet* values) : row(row), values(values) {}

    HRESULT visit(IUnknown* node) {
        return node ? path.enter(node, [&](IUnknown* child) { return visitNode(child); }) : S_OK;
    }
    HRESULT visitVariable(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable) {
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        variable->get_IsDataset(&isDataset);
        const HRESULT result = isDataset ? resolveDataset(arguments, name, variable, row, values)
                                         : resolve(arguments, name, variable, row, values, Syntax::arithmetic,
                                                   [&](const wchar_t* text, Variant& value) { return readPlain(row, text, value); });
        return result == S_FALSE ? visit(valueOf(variable).get()) : result;
    }

private:
    HRESULT visitNode(IUnknown* node) {
        if (const auto variable = query<IRasterFunctionVariable>(node))
            return query<IFunctionTemplate>(node) ? S_OK : visitVariable(nullptr, nullptr, variable.get());
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) {
            ComPtr<IRasterFunction> function;
            ComPtr<IUnknown> arguments;
            functionTemplate->get_Function(&function);
            functionTemplate->get_Arguments(&arguments);
            const HRESULT functionStatus = query<IFunctionTemplate>(function) ? visit(function.get()) : S_OK;
            const HRESULT argumentsStatus = visit(arguments.get());
            return FAILED(functionStatus) ? functionStatus : argumentsStatus;
        }
        if (const auto arguments = query<IRasterFunctionArguments>(node)) {
            const HRESULT result = arguments->Resolve(row, values);
            return result == E_NOTIMPL ? ResolveFields(arguments.get(), row, values) : result;
        }
        HRESULT result = S_OK;
        const auto visitElement = [&](const auto&, IUnknown* element) {
            if (const HRESULT status = visit(element); SUCCEEDED(result)) result = status;
        };
        if (query<IDataset>(node)) return S_OK;  // live ones are bound already
        if (const auto array = query<IArray>(node)) eachElement(array.get(), visitElement);
        else if (query<IFunctionProperties>(node)) eachObjectProperty(query<IPropertySet>(node).get(), visitElement);
        return result;
    }

    IRow* const row;
    IPropertySet* const values;
    WalkPath path;
};

}

int32_t DoesReferenceFieldInRow(IRasterFunctionVariable* variable, IRow* row,
                                BSTR* reference) { return returnText(findReference(variable, row), reference); }

int32_t DoesReferenceFieldInRow(VARIANT value, IRow* row, IRasterFunctionVariable** variable, BSTR* reference) {
    return searchValue(value, row, variable, reference, [&](auto* found) { return DoesReferenceFieldInRow(found, row, reference); });
}

int32_t DoesReferenceFieldInRow(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IRasterFunctionVariable** variable,
                                BSTR* reference) {
    return DoesReferenceFieldInRow(valueNamed(arguments, name), row, variable, reference);
}

int32_t IsRFVNameAValueExpression(IRasterFunctionVariable* variable, IRow*, int32_t allowArithmetic, BSTR* expression) {
    return returnText(findExpression(variable, allowArithmetic), expression);
}

int32_t IsRFVNameAValueExpression(VARIANT value, IRow* row, int32_t allowArithmetic, IRasterFunctionVariable** variable, BSTR* expression) {
    return searchValue(value, row, variable, expression,
                       [&](auto* found) { return IsRFVNameAValueExpression(found, row, allowArithmetic, expression); });
}

int32_t IsRFVNameAValueExpression(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t allowArithmetic,
                                  IRasterFunctionVariable** variable, BSTR* expression) {
    return IsRFVNameAValueExpression(valueNamed(arguments, name), row, allowArithmetic, variable, expression);
}

int32_t CanResolve(IRasterFunctionVariable* variable, IRow* row, int32_t mode, BSTR* text) {
    return DoesReferenceFieldInRow(variable, row, text) || (mode > 0 && IsRFVNameAValueExpression(variable, row, mode == 2, text)) ? 1 : 0;
}

int32_t CanResolve(VARIANT value, IRow* row, int32_t mode, IRasterFunctionVariable** variable, BSTR* text) {
    return searchValue(value, row, variable, text, [&](auto* found) { return CanResolve(found, row, mode, text); });
}

int32_t CanResolve(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, int32_t mode, IRasterFunctionVariable** variable,
                   BSTR* text) {
    return CanResolve(valueNamed(arguments, name), row, mode, variable, text);
}

void UpdateValue(IRasterFunctionArguments* arguments, const wchar_t* name, IRasterFunctionVariable* variable, IPropertySet* values,
                 const wchar_t* reference, VARIANT value) {
    if (variable) variable->put_Value(value);
    if (variable && arguments) arguments->PutValue(BString(name), Variant(variable));
    if (values) values->SetProperty(BString(reference), value);
}

void ResolveAndUpdate_ValueTypeBoolean(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::fields, [&](const wchar_t* text, Variant& value) -> HRESULT {
        VARIANT_BOOL flag = VARIANT_FALSE;
        const HRESULT result = GetBoolean(row, text, &flag);
        value = Variant(flag != VARIANT_FALSE);
        return result;
    });
}
void ResolveAndUpdate_ValueTypeLong(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::arithmetic, reader(row, GetLong));
}
void ResolveAndUpdate_ValueTypeDouble(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::arithmetic, reader(row, GetDouble));
}
void ResolveAndUpdate_ValueTypeString(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::fields, [&](const wchar_t* text, Variant& value) -> HRESULT {
        String fieldText;
        const HRESULT result = GetFieldText(row, text, fieldText);
        value = Variant(fieldText);
        return result;
    });
}
void ResolveAndUpdate_ValueTypeDataset(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    if (const auto variable = plainVariable(valueNamed(arguments, name).Object().get())) resolveDataset(arguments, name, variable.get(),
            row, values);
}
void ResolveAndUpdate_ValueTypeGeometry(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values,
                                        int32_t envelopeOnly) {
    resolve(arguments, name, row, values, Syntax::lists, [&](const wchar_t* text, Variant& value) {
        return readObject<IGeometry>(value, [&](IGeometry** out) { return GetGeometry(row, text, envelopeOnly, out); });
    });
}
void ResolveAndUpdate_ValueTypeGeodataTransform(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::lists, reader(row, GetGeodataTransform));
}
void ResolveAndUpdate_ValueTypeRasterInfo(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::lists, reader(row, GetRasterInfo));
}
void ResolveAndUpdate_ValueTypeLongArray(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values,
                                         int32_t offset) {
    resolve(arguments, name, row, values, Syntax::arithmetic, [&](const wchar_t* text, Variant& value) {
        return readObject<ILongArray>(value, [&](ILongArray** out) { return GetLongArray(row, text, offset, out); });
    });
}
void ResolveAndUpdate_ValueTypeDoubleArray(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::arithmetic, reader(row, GetDoubleArray));
}
void ResolveAndUpdate_ValueTypeStringArray(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::lists, reader(row, GetStringArray));
}
void ResolveAndUpdate_ValueTypeDatasets(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::lists, reader(row, GetDatasets));
}
void ResolveAndUpdate_ValueTypeStatistics(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::arithmetic, reader(row, GetStatistics));
}
void ResolveAndUpdate_ValueTypeCacheWorkspaceName(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row,
                                                  IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::lists, reader(row, GetCacheWorkspaceName));
}
void ResolveAndUpdate_ValueTypeCellsize(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    resolve(arguments, name, row, values, Syntax::arithmetic, [&](const wchar_t* text, Variant& value) -> HRESULT {
        double size = 0;
        ComPtr<IPnt> cell;
        RETURN_IF_FAILED(GetDouble(row, text, &size));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, cell));
        RETURN_IF_FAILED(cell->PutCoords(size, size));
        value = Variant(cell);
        return S_OK;
    });
}
void ResolveAndUpdate_ValueTypeRFxArguments(IRasterFunctionArguments* arguments, const wchar_t* name, IRow* row, IPropertySet* values) {
    ComPtr<IUnknown> object = valueNamed(arguments, name).Object();
    const auto variable = query<IRasterFunctionVariable>(object);
    if (variable) object = valueOf(variable.get());
    const auto valueArguments = query<IRasterFunctionArguments>(object);
    if (!valueArguments || valueArguments->Resolve(row, values) != S_OK || !variable) return;
    variable->put_Value(Variant(valueArguments));
    arguments->PutValue(BString(name), Variant(variable));
}

HRESULT ResolveFields(IRasterFunctionArguments* arguments, IRow* row, IPropertySet* values, std::span<const wchar_t* const> resolvedNames) {
    if (!arguments || !row) return E_INVALIDARG;
    const RecursionGuard<IUnknown*> resolution(arguments);
    if (resolution.isRecursive()) return S_OK;  // the set contains itself
    return guarded([&]() -> HRESULT {
        FieldWalk walk(row, values);
        HRESULT result = S_OK;
        eachObjectArgument(arguments, [&](const BString& name, IUnknown* object) {
            const auto variable = plainVariable(object);
            const bool isResolved = std::any_of(resolvedNames.begin(), resolvedNames.end(),
                                                [&](const wchar_t* other) { return CompareNoCase(name, other) == 0; });
            const HRESULT status = !variable    ? walk.visit(object)
                                   : isResolved ? walk.visit(valueOf(variable.get()).get())
                                                : walk.visitVariable(arguments, name, variable.get());
            if (SUCCEEDED(result)) result = status;
        });
        return FAILED(result) ? result : S_OK;
    });
}

HRESULT CreateFunctionDataset(IFunctionTemplate* functionTemplate, IRow* row, IPropertySet* properties, IFunctionRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!functionTemplate || !row) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IUnknown> copy;
        ComPtr<IFunctionRasterDataset> functionDataset;
        RETURN_IF_FAILED(CopyArgumentTree(functionTemplate, &copy));
        RETURN_IF_FAILED(FieldWalk(row, nullptr).visit(copy.get()));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, functionDataset));
        if (properties) RETURN_IF_FAILED(functionDataset->put_Properties(properties));
        RETURN_IF_FAILED(functionDataset->Init(query<IRasterFunction>(copy).get(), nullptr));
        return functionDataset.copyTo(dataset);
    });
}

}
