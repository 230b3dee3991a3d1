/*
 * Turns the stored arguments of a template into arguments that a function can be bound to. bind()
 * starts a recursive walk: resolve() chooses by interface whether an object is a variable to look
 * up, a template to compute, a set or list to copy, or something to share or clone. Replacements
 * are kept by object, so that repeated objects share one and cycles are noticed. The counters span
 * nested instances on a thread, since a function that is itself a template makes its own instance
 * when it is bound.
 */
#include "Modules/functions/templates/BoundArguments.h"
#include "functions/Values.h"
#include "objects/property/fields.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// Templates that contain others twice multiply them: a few stored bytes could require more datasets than fit into memory.
constexpr int32_t maxDatasets = 1000;
constexpr int32_t deepestBinding = 200;  // also stops templates that contain themselves as their function
thread_local int32_t bindings = 0, datasets = 0;  // in progress, and created since the outermost began

// Creates an empty object of the same class.
template <class T> HRESULT makeLike(T* object, ComPtr<T>& copy) {
    GUID clsid{};
    const auto persist = query<IPersist>(object);
    if (!persist) return E_NOINTERFACE;
    RETURN_IF_FAILED(persist->GetClassID(&clsid));
    return HxCreateInstance(clsid, copy);
}

// For arguments and lists that only accept objects.
HRESULT asObject(const Variant& value, ComPtr<IUnknown>& object) {
    object = value.Object();
    // Objects pass unchanged and an empty value gives null; a plain value such as 5 is wrapped in
    // a holder below.
    if (value.vt == VT_UNKNOWN || value.IsEmpty()) return S_OK;
    ComPtr<IValueHolder> holder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ValueHolder, holder));
    object = query<IUnknown>(holder);
    return holder->put_Value(value);
}

}

BoundArguments::BoundArguments(IUnknown* callerValues) : callerValues(callerValues), basePath(BasePathOf(callerValues)) {
    // Only the outermost instance starts the count anew. Nested ones add to it, so the limit holds
    // for the whole tree of templates and not for each level.
    if (bindings++ == 0) datasets = 0;
}
BoundArguments::~BoundArguments() { --bindings; }

HRESULT BoundArguments::bind(IUnknown* templateArguments, ComPtr<IUnknown>& output) {
    // The outermost instance counts as 1, so bindings 200 deep pass and the next one fails.
    if (bindings > deepestBinding) return RASTER_E_TEMPLATE;
    if (!templateArguments) { output = callerValues; return S_OK; }
    Variant value;
    RETURN_IF_FAILED(resolve(templateArguments, value));
    return asObject(value, output);
}

HRESULT BoundArguments::resolve(const Variant& value, Variant& output) {
    if (const auto object = value.Object()) return resolve(object.get(), output);
    output = value;
    return S_OK;
}

HRESULT BoundArguments::resolve(IUnknown* object, Variant& output) {
    // COM guarantees equal pointers for one object only when IUnknown is asked for, so this
    // pointer serves as the key.
    const ComPtr<IUnknown> identity = query<IUnknown>(object);
    // Recursion below adds more entries, but a std::map keeps references to its elements valid, so
    // the entry can still be filled at the end.
    const auto [entry, isNew] = replacements.try_emplace(identity.get());
    if (!isNew) { output = entry->second; return output.vt == VT_NULL ? RASTER_E_TEMPLATE : S_OK; }
    entry->second.vt = VT_NULL;  // in progress: if it is found again now, it contains itself

    HRESULT result = S_OK;
    const auto functionTemplate = query<IFunctionTemplate>(object);
    const auto variable = query<IRasterFunctionVariable>(object);
    // The order of the tests matters. An object that is both template and variable has to be
    // caught before the tests for one of the two, which would compute it or look it up by name. A
    // reference is followed to its target, and one without a target gives an empty value.
    if (const auto reference = query<IObjectReference>(object)) {
        ComPtr<IUnknown> target;
        reference->get_Object(&target);
        if (target) result = resolve(target.get(), output);
    }
    else if (functionTemplate && variable) output = Variant(object);  // specifies a stored dataset, which functions open
    else if (functionTemplate) result = compute(functionTemplate.get(), output);
    else if (variable) result = resolveVariable(variable.get(), output);
    else if (query<IRasterFunctionArguments>(object) || query<IFunctionProperties>(object))
        result = copyValues(query<IPropertySet>(object).get(), output);
    else if (const auto objects = query<IArray>(object)) result = copyElements(objects.get(), output);
    else if (const auto values = query<IVariantArray>(object)) result = copyElements(values.get(), output);
    else output = Variant(query<IDataset>(object) || query<IRaster>(object) || query<IName>(object) ? identity : cloneOf(identity));
    entry->second = output;
    return result;
}

HRESULT BoundArguments::resolveVariable(IRasterFunctionVariable* variable, Variant& output) {
    Variant value = ValueByName(variable, [&](const wchar_t* name) { return GivenValue(callerValues.get(), name); });
    VARIANT_BOOL isDataset = VARIANT_FALSE;
    variable->get_IsDataset(&isDataset);
    // Text for a dataset variable is a path, looked up from the given folder. If no dataset name
    // results, the text stays.
    const auto openPath = [&](const wchar_t* folder) {
        if (const auto input = isDataset && output.IsText() ? DatasetNameAt(output.Text(), folder) : nullptr) output = Variant(input);
    };
    if (!value.IsEmpty()) {  // set by the caller; templates are resolved, since functions cannot read them
        if (query<IFunctionTemplate>(value.Object()) && !query<IRasterFunctionVariable>(value.Object())) return resolve(value, output);
        output = value;
        // A relative path is meant from the folder it was stored with: the caller's for a value
        // given here, the template's own for the default further down.
        openPath(BasePathOf(callerValues.get()));
        return S_OK;
    }
    RETURN_IF_FAILED(variable->get_Value(value.Out()));
    RETURN_IF_FAILED(resolve(value, output));
    openPath(basePath);
    // An empty result is fine for plain variables, since copyValues then drops the argument. A
    // dataset variable cannot do without, and the first missing one is remembered for the error
    // message.
    if (!output.IsEmpty() || !isDataset) return S_OK;
    BString name;
    variable->get_Name(&name);
    if (missingName.IsEmpty()) missingName = String(name);
    return E_INVALIDARG;
}

HRESULT BoundArguments::compute(IFunctionTemplate* functionTemplate, Variant& output) {
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> templateArguments, arguments;
    functionTemplate->get_Function(&function);
    functionTemplate->get_Arguments(&templateArguments);
    // The 1000th dataset is still made and the 1001st refused. Counting before the arguments are
    // bound makes the limit stop the recursion itself.
    if (!function || ++datasets > maxDatasets) return RASTER_E_TEMPLATE;
    RETURN_IF_FAILED(bind(templateArguments.get(), arguments));
    const auto functionCopy = copyFunction(function.get());
    if (!functionCopy) return RASTER_E_TEMPLATE;
    putPixelType(functionTemplate, functionCopy.get());
    ComPtr<IFunctionRasterDataset> dataset;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
    RETURN_IF_FAILED(dataset->Init(functionCopy.get(), arguments.get()));
    output = Variant(dataset);
    return S_OK;
}

// An argument whose variable has no value is omitted: the function then uses its own default.
HRESULT BoundArguments::copyValues(IPropertySet* source, Variant& output) {
    ComPtr<IPropertySet> copy;
    Variant names, values;
    std::vector<String> keys;
    RETURN_IF_FAILED(makeLike(source, copy));
    // A nested set without a folder of its own takes over that of the set around it. The copy gets
    // the folder before its properties, so that relative paths among them can be found.
    const BString outerPath = basePath;
    if (const BString folder = BasePathOf(source); !folder.IsEmpty()) basePath = folder;
    if (const auto pathSupport = query<IBasePathSupport>(copy)) pathSupport->put_BasePath(basePath);
    output = Variant(copy);
    RETURN_IF_FAILED(source->GetAllProperties(names.Out(), values.Out()));
    if (names.IsEmpty()) { basePath = outerPath; return S_OK; }
    RETURN_IF_FAILED(takeArray(names, keys));
    size_t index = 0;
    RETURN_IF_FAILED(eachElement(values, [&](const VARIANT& element) -> HRESULT {
        const BString key(keys[index++]);
        const Variant value = element;
        Variant newValue;
        RETURN_IF_FAILED(resolve(value, newValue));
        if (newValue.IsEmpty() && !value.IsEmpty()) { copy->RemoveProperty(key); return S_OK; }
        RETURN_IF_FAILED(copy->SetProperty(key, newValue));
        return S_OK;
    }));
    basePath = outerPath;
    return S_OK;
}

// In lists, variables without a value are kept.
HRESULT BoundArguments::copyElements(IArray* source, Variant& output) {
    ComPtr<IArray> copy;
    int32_t count = 0;
    RETURN_IF_FAILED(makeLike(source, copy));
    RETURN_IF_FAILED(source->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element, object;
        Variant newValue;
        RETURN_IF_FAILED(source->get_Element(i, &element));
        if (element) RETURN_IF_FAILED(resolve(element.get(), newValue));
        RETURN_IF_FAILED(asObject(newValue, object));
        // A null element stays null and a variable without a value is added as it is, so positions
        // in the list do not shift.
        RETURN_IF_FAILED(copy->Add(object ? object.get() : element.get()));
    }
    output = Variant(copy);
    return S_OK;
}

HRESULT BoundArguments::copyElements(IVariantArray* source, Variant& output) {
    ComPtr<IVariantArray> copy;
    int32_t count = 0;
    RETURN_IF_FAILED(makeLike(source, copy));
    RETURN_IF_FAILED(source->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant element, newValue;
        RETURN_IF_FAILED(source->get_Element(i, element.Out()));
        RETURN_IF_FAILED(resolve(element, newValue));
        RETURN_IF_FAILED(copy->Add(newValue.IsEmpty() ? element : newValue));
    }
    output = Variant(copy);
    return S_OK;
}

ComPtr<IRasterFunction> copyFunction(IRasterFunction* function) {
    ComPtr<IRasterFunction> newFunction, innerFunction;
    ComPtr<IUnknown> arguments;
    const auto original = query<IFunctionTemplate>(function);
    // A plain template is not cloned whole: its function and arguments are shared, which suffices
    // because binding it copies both again. All else, including templates that are also variables,
    // is cloned.
    if (!original || query<IRasterFunctionVariable>(function)) {
        ComPtr<IUnknown> copy;
        CloneObject(function, &copy);
        return query<IRasterFunction>(copy);
    }
    BString name, description;
    makeLike(function, newFunction);
    const auto newTemplate = query<IFunctionTemplate>(newFunction);
    if (!newTemplate) return {};
    function->get_Name(&name);
    function->get_Description(&description);
    newFunction->put_Name(name);
    newFunction->put_Description(description);
    putPixelType(function, newFunction.get());
    original->get_Function(&innerFunction);
    original->get_Arguments(&arguments);
    newTemplate->put_Function(innerFunction.get());
    newTemplate->put_Arguments(arguments.get());
    return newFunction;
}

void putPixelType(IUnknown* functionTemplate, IRasterFunction* function) {
    rstPixelType type = rstPixelUnknown;
    if (const auto templateFunction = query<IRasterFunction>(functionTemplate)) templateFunction->get_PixelType(&type);
    // Unknown means that the template has no say, and the function keeps its own type.
    if (type != rstPixelUnknown) function->put_PixelType(type);
}

}
