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
    if (value.vt == VT_UNKNOWN || value.IsEmpty()) return S_OK;
    ComPtr<IValueHolder> holder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ValueHolder, holder));
    object = query<IUnknown>(holder);
    return holder->put_Value(value);
}

}

BoundArguments::BoundArguments(IUnknown* given) : given(given), basePath(BasePathOf(given)) {
    if (bindings++ == 0) datasets = 0;
}
BoundArguments::~BoundArguments() { --bindings; }

HRESULT BoundArguments::bind(IUnknown* own, ComPtr<IUnknown>& bound) {
    if (bindings > deepestBinding) return RASTER_E_TEMPLATE;
    if (!own) { bound = given; return S_OK; }
    Variant value;
    RETURN_IF_FAILED(resolve(own, value));
    return asObject(value, bound);
}

HRESULT BoundArguments::resolve(const Variant& value, Variant& bound) {
    if (const auto object = value.Object()) return resolve(object.get(), bound);
    bound = value;
    return S_OK;
}

HRESULT BoundArguments::resolve(IUnknown* object, Variant& bound) {
    const ComPtr<IUnknown> identity = query<IUnknown>(object);
    const auto [entry, isNew] = made.try_emplace(identity.get());
    if (!isNew) { bound = entry->second; return bound.vt == VT_NULL ? RASTER_E_TEMPLATE : S_OK; }
    entry->second.vt = VT_NULL;  // in progress: if it is found again now, it contains itself

    HRESULT result = S_OK;
    const auto nested = query<IFunctionTemplate>(object);
    const auto variable = query<IRasterFunctionVariable>(object);
    if (const auto reference = query<IObjectReference>(object)) {
        ComPtr<IUnknown> held;
        reference->get_Object(&held);
        if (held) result = resolve(held.get(), bound);
    }
    else if (nested && variable) bound = Variant(object);  // specifies a stored dataset, which functions open
    else if (nested) result = compute(nested.get(), bound);
    else if (variable) result = resolveVariable(variable.get(), bound);
    else if (query<IRasterFunctionArguments>(object) || query<IFunctionProperties>(object))
        result = copyValues(query<IPropertySet>(object).get(), bound);
    else if (const auto objects = query<IArray>(object)) result = copyElements(objects.get(), bound);
    else if (const auto values = query<IVariantArray>(object)) result = copyElements(values.get(), bound);
    else bound = Variant(query<IDataset>(object) || query<IRaster>(object) || query<IName>(object) ? identity : cloneOf(identity));
    entry->second = bound;
    return result;
}

HRESULT BoundArguments::resolveVariable(IRasterFunctionVariable* variable, Variant& bound) {
    Variant value = ValueByName(variable, [&](const wchar_t* name) { return GivenValue(given.get(), name); });
    VARIANT_BOOL isDataset = VARIANT_FALSE;
    variable->get_IsDataset(&isDataset);
    const auto openPath = [&](const wchar_t* folder) {
        if (const auto input = isDataset && bound.IsText() ? DatasetNameAt(bound.Text(), folder) : nullptr) bound = Variant(input);
    };
    if (!value.IsEmpty()) {  // set by the caller; only templates cannot be the input of a function
        if (query<IFunctionTemplate>(value.Object()) && !query<IRasterFunctionVariable>(value.Object())) return resolve(value, bound);
        bound = value;
        openPath(BasePathOf(given.get()));
        return S_OK;
    }
    RETURN_IF_FAILED(variable->get_Value(value.Out()));
    RETURN_IF_FAILED(resolve(value, bound));
    openPath(basePath);
    if (!bound.IsEmpty() || !isDataset) return S_OK;
    BString name;
    variable->get_Name(&name);
    if (missingName.IsEmpty()) missingName = String(name);
    return E_INVALIDARG;
}

HRESULT BoundArguments::compute(IFunctionTemplate* nested, Variant& bound) {
    ComPtr<IRasterFunction> function;
    ComPtr<IUnknown> own, arguments;
    nested->get_Function(&function);
    nested->get_Arguments(&own);
    if (!function || ++datasets > maxDatasets) return RASTER_E_TEMPLATE;
    RETURN_IF_FAILED(bind(own.get(), arguments));
    const auto ownFunction = copyFunction(function.get());
    if (!ownFunction) return RASTER_E_TEMPLATE;
    putPixelType(nested, ownFunction.get());
    ComPtr<IFunctionRasterDataset> dataset;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
    RETURN_IF_FAILED(dataset->Init(ownFunction.get(), arguments.get()));
    bound = Variant(dataset);
    return S_OK;
}

// An argument whose variable has no value is omitted: the function then uses its own default.
HRESULT BoundArguments::copyValues(IPropertySet* own, Variant& bound) {
    ComPtr<IPropertySet> copy;
    Variant names, values;
    std::vector<String> keys;
    RETURN_IF_FAILED(makeLike(own, copy));
    const BString around = basePath;
    if (const BString folder = BasePathOf(own); !folder.IsEmpty()) basePath = folder;
    if (const auto based = query<IBasePathSupport>(copy)) based->put_BasePath(basePath);
    bound = Variant(copy);
    RETURN_IF_FAILED(own->GetAllProperties(names.Out(), values.Out()));
    if (names.IsEmpty()) { basePath = around; return S_OK; }
    RETURN_IF_FAILED(takeArray(names, keys));
    size_t index = 0;
    RETURN_IF_FAILED(eachElement(values, [&](const VARIANT& element) -> HRESULT {
        const BString key(keys[index++]);
        const Variant value = element;
        Variant resolved;
        RETURN_IF_FAILED(resolve(value, resolved));
        if (resolved.IsEmpty() && !value.IsEmpty()) { copy->RemoveProperty(key); return S_OK; }
        RETURN_IF_FAILED(copy->SetProperty(key, resolved));
        return S_OK;
    }));
    basePath = around;
    return S_OK;
}

// In lists, variables without a value are kept.
HRESULT BoundArguments::copyElements(IArray* own, Variant& bound) {
    ComPtr<IArray> copy;
    int32_t count = 0;
    RETURN_IF_FAILED(makeLike(own, copy));
    RETURN_IF_FAILED(own->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element, object;
        Variant resolved;
        RETURN_IF_FAILED(own->get_Element(i, &element));
        if (element) RETURN_IF_FAILED(resolve(element.get(), resolved));
        RETURN_IF_FAILED(asObject(resolved, object));
        RETURN_IF_FAILED(copy->Add(object ? object.get() : element.get()));
    }
    bound = Variant(copy);
    return S_OK;
}

HRESULT BoundArguments::copyElements(IVariantArray* own, Variant& bound) {
    ComPtr<IVariantArray> copy;
    int32_t count = 0;
    RETURN_IF_FAILED(makeLike(own, copy));
    RETURN_IF_FAILED(own->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant element, resolved;
        RETURN_IF_FAILED(own->get_Element(i, element.Out()));
        RETURN_IF_FAILED(resolve(element, resolved));
        RETURN_IF_FAILED(copy->Add(resolved.IsEmpty() ? element : resolved));
    }
    bound = Variant(copy);
    return S_OK;
}

ComPtr<IRasterFunction> copyFunction(IRasterFunction* function) {
    ComPtr<IRasterFunction> made, inner;
    ComPtr<IUnknown> arguments;
    const auto original = query<IFunctionTemplate>(function);
    if (!original || query<IRasterFunctionVariable>(function)) {
        ComPtr<IUnknown> copy;
        CloneObject(function, &copy);
        return query<IRasterFunction>(copy);
    }
    BString name, description;
    makeLike(function, made);
    const auto copy = query<IFunctionTemplate>(made);
    if (!copy) return {};
    function->get_Name(&name);
    function->get_Description(&description);
    made->put_Name(name);
    made->put_Description(description);
    putPixelType(function, made.get());
    original->get_Function(&inner);
    original->get_Arguments(&arguments);
    copy->put_Function(inner.get());
    copy->put_Arguments(arguments.get());
    return made;
}

void putPixelType(IUnknown* functionTemplate, IRasterFunction* function) {
    rstPixelType type = rstPixelUnknown;
    if (const auto own = query<IRasterFunction>(functionTemplate)) own->get_PixelType(&type);
    if (type != rstPixelUnknown) function->put_PixelType(type);
}

}
