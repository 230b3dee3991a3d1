/*
 * Packages a function with its arguments so that both can be saved together, and acts as a raster
 * function itself. Bind copies the stored function, lets BoundArguments replace variables by the
 * caller's values, and binds the copy; reading, raster information and optional interfaces then go
 * to that copy. The stored function and arguments stay unbound, and they are what XML, JSON and
 * streams hold. Until a Bind succeeds there is no bound function, and forwarded calls give a
 * fallback code or the base class's answer.
 */
#include "Modules/functions/pixels/PointFunction.h"
#include "Modules/functions/templates/BoundArguments.h"
#include "functions/Values.h"
#include "functions/base/BasicFunction.h"
#include "objects/property/ValueObject.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

namespace {

constexpr norvVeltisVersion firstWithFunctions = norvVeltisVersion(4);
// Writing and reading JSON share these keys, so a change here makes templates saved earlier
// unreadable.
constexpr BSTR typeName = L"RasterFunctionTemplate"_bstr, functionKey = L"function"_bstr, argumentsKey = L"arguments"_bstr;

class RasterFunctionTemplate final
    : public ComObject<RasterFunctionTemplate, BasicFunction, IFunctionTemplate, IRasterFunctionTemplate, IRasterFunctionTemplateFile,
                       IGeodataXformFunction, IPointFunction, IValueMaskFunction, IClippingFunction> {
public:
    RasterFunctionTemplate() : ComObject(firstWithFunctions) {}
    // The class implements all the interfaces it lists, but claims the four optional ones only
    // while the bound function has them too. What a template can do therefore changes with each
    // Bind, and before the first it claims none of the four.
    bool answers(const GUID& iid) const {
        if (iid == IGeodataXformFunction::iid) return bool(query<IGeodataXformFunction>(boundFunction));
        if (iid == IPointFunction::iid) return bool(query<IPointFunction>(boundFunction));
        if (iid == IValueMaskFunction::iid) return bool(query<IValueMaskFunction>(boundFunction));
        if (iid == IClippingFunction::iid) return bool(query<IClippingFunction>(boundFunction));
        return iid != IRasterFunctionImpl::iid;  // searches for statistics continue with the function
    }

    // IFunctionTemplate
    HRESULT get_Function(IRasterFunction** result) override { return function.copyTo(result); }
    HRESULT put_Function(IRasterFunction* value) override { function = value; return S_OK; }
    HRESULT get_Arguments(IUnknown** result) override { return arguments.copyTo(result); }
    HRESULT put_Arguments(IUnknown* value) override { arguments = value; return S_OK; }

    // IRasterFunction: forwarded to the bound function
    HRESULT Bind(IUnknown* callerArguments) override;
    HRESULT get_Valid(VARIANT_BOOL* valid) override { return answer(bool(boundFunction), valid); }
    // Binds again with the arguments kept from the last Bind, so that values changed in them take
    // effect. A template that is not bound has nothing to renew.
    HRESULT Update() override { return boundFunction ? Bind(m_arguments.get()) : S_OK; }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return boundFunction ? boundFunction->get_RasterInfo(info) : BasicFunction::get_RasterInfo(info);
    }
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        return boundFunction ? boundFunction->Read(topLeft, grid, block) : E_PENDING;
    }

    // IRasterFunction2
    HRESULT ComputeFootprint(int32_t segments, IGeometry** footprint) override {
        // The fallbacks differ by what an unbound template can say: E_PENDING where an answer
        // needs a bound function, S_OK for cache work when there is nothing to do, S_FALSE for key
        // properties that are not there.
        return invoke(E_PENDING, &IRasterFunction2::ComputeFootprint, segments, footprint);
    }
    HRESULT RefreshCache() override { return invoke(S_OK, &IRasterFunction2::RefreshCache); }
    HRESULT ClearCache(IUnknown* callerArguments) override { return invoke(S_OK, &IRasterFunction2::ClearCache, callerArguments); }
    HRESULT GetFiles(IGeometry* area, IStringArray** files) override { return invoke(E_PENDING, &IRasterFunction2::GetFiles, area, files); }
    HRESULT get_ProcessingCost(double* cost) override { return invoke(E_PENDING, &IRasterFunction2::get_ProcessingCost, cost); }
    HRESULT get_IsCacheStale(VARIANT_BOOL* stale) override { return invoke(E_PENDING, &IRasterFunction2::get_IsCacheStale, stale); }
    HRESULT get_IsActive(VARIANT_BOOL* active) override { return invoke(E_PENDING, &IRasterFunction2::get_IsActive, active); }

    // IGeodataXformFunction
    HRESULT get_CellSize(IPnt** size) override { return invoke(E_PENDING, &IGeodataXformFunction::get_CellSize, size); }
    HRESULT get_Extent(IEnvelope** extent) override { return invoke(E_PENDING, &IGeodataXformFunction::get_Extent, extent); }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return invoke(E_PENDING, &IGeodataXformFunction::get_GeodataXform, xform); }

    // IPointFunction
    HRESULT get_InputRaster(IUnknown** raster) override { return invoke(E_PENDING, &IPointFunction::get_InputRaster, raster); }

    // IRasterKeyProperties
    HRESULT GetProperty(BSTR name, VARIANT* value) override { return invoke(S_FALSE, &IRasterKeyProperties::GetProperty, name, value); }
    HRESULT RemoveProperty(BSTR name) override { return invoke(S_FALSE, &IRasterKeyProperties::RemoveProperty, name); }
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override {
        return invoke(S_FALSE, &IRasterKeyProperties::GetAllProperties, names, values);
    }
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override {
        return invoke(S_FALSE, &IRasterKeyProperties::GetBandProperty, name, band, value);
    }
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override {
        return invoke(S_FALSE, &IRasterKeyProperties::RemoveBandProperty, name, band);
    }
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override {
        return invoke(S_FALSE, &IRasterKeyProperties::GetAllBandProperties, band, names, values);
    }

    // IRasterFunctionTemplate, IJSONRasterSerialize
    HRESULT ToJSON(IJSONObject** json) override;
    HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override { return FromJSON(json, nullptr); }
    HRESULT get_TypeName(BSTR* name) override { return answer(typeName, name); }

    // IRasterFunctionTemplateFile, IXMLSerialize
    HRESULT LoadXMLFile(BSTR path) override;
    HRESULT LoadXML(BSTR text) override;
    HRESULT SaveXMLFile(BSTR path) override { return function ? SaveAsXmlFile(asUnknown(), typeName, true, path) : RASTER_E_TEMPLATE; }
    HRESULT Serialize(IXMLSerializeData* data) override;
    HRESULT Deserialize(IXMLSerializeData* data) override;

    // IPersistStream
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_RasterFunctionTemplate, clsid); }
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;

private:
    // type_identity_t keeps the values out of deduction: the parameter types come from the member
    // function pointer alone, and the values convert to them.
    template <class I, class... Parameters>
    HRESULT invoke(HRESULT fallback, HRESULT (I::*operation)(Parameters...), std::type_identity_t<Parameters>... values) {
        // Null both before a successful Bind and when the bound function lacks the interface, so
        // callers get the same fallback for either.
        const auto target = query<I>(boundFunction);
        return target ? (target.get()->*operation)(values...) : fallback;
    }
    HRESULT bindFunction(IUnknown* callerArguments);

    ComPtr<IRasterFunction> function, boundFunction;  // the bound one is used until the next Bind, even if others are set
    ComPtr<IUnknown> arguments;
    bool isBinding = false;
};

HRESULT RasterFunctionTemplate::Bind(IUnknown* callerArguments) {
    if (!function || isBinding) return ChainBindError(RASTER_E_TEMPLATE, L"", L"", true);  // already in progress: it contains itself
    // Update passes m_arguments itself, which the base class may give up when it is bound to null
    // just below. This reference keeps the arguments alive until the end.
    const ComPtr<IUnknown> keptArguments = callerArguments;
    // Dropped before the new binding can fail: after a failed Bind the template is invalid and
    // does not go on reading from the former input.
    boundFunction.reset();
    BasicFunction::Bind(nullptr);
    // The flag only stops a second Bind of this same object. Nested templates are bound as copies
    // with flags of their own, and there the depth limit of BoundArguments ends the recursion.
    isBinding = true;
    const HRESULT result = guarded([&] { return bindFunction(callerArguments); });
    isBinding = false;
    return result;
}

HRESULT RasterFunctionTemplate::bindFunction(IUnknown* callerArguments) {
    const auto functionCopy = copyFunction(function.get());  // other templates may hold the same one, and bind it to something else
    if (!functionCopy) return ChainBindError(RASTER_E_TEMPLATE, L"", L"", true);
    // Has to outlive the Bind call below: while it exists, templates bound inside count as nested
    // in it, for depth and for datasets.
    BoundArguments values(callerArguments);
    ComPtr<IUnknown> boundArguments;
    // If a dataset variable without a value stopped it, the error names that variable; otherwise
    // it is a general one.
    if (const HRESULT result = values.bind(arguments.get(), boundArguments); FAILED(result))
        return values.missing().IsEmpty() ? ChainBindError(result, L"", L"", true) : ChainParamBindError(values.missing(), result, L"");
    // The template's own type takes precedence over the function's, and has to be in place before
    // the copy is bound.
    putPixelType(asUnknown(), functionCopy.get());
    // S_FALSE counts as a failure here too, unlike in a FAILED test.
    if (const HRESULT result = functionCopy->Bind(boundArguments.get()); result != S_OK) return ChainBindError(result, L"", L"", false);
    boundFunction = functionCopy;
    return BasicFunction::Bind(callerArguments);
}

HRESULT RasterFunctionTemplate::ToJSON(IJSONObject** json) {
    RETURN_IF_FAILED(answer(nullptr, json));
    ComPtr<IJSONObjectEx> newObject;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, newObject));
    RETURN_IF_FAILED(SerializeJSONObject(nullptr, newObject.get()));
    *json = newObject.detach();
    return S_OK;
}

HRESULT RasterFunctionTemplate::SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    if (!function) return RASTER_E_TEMPLATE;
    ComPtr<IRasterJSONConverter> converter;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
    RETURN_IF_FAILED(BasicFunction::SerializeJSONObject(options, json));
    RETURN_IF_FAILED(converter->WriteObject(json, functionKey, function.get()));
    return converter->WriteObject(json, argumentsKey, arguments.get());
}

// Templates written by hand may specify their function by name, and may omit the class of plain arguments.
HRESULT RasterFunctionTemplate::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
    const auto members = query<IJSONObjectEx>(json);
    if (!members) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IRasterJSONConverter> converter;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
        Variant functionValue, argumentsValue;
        // Results are ignored: a member that is absent leaves its value empty, which is judged
        // further down.
        json->GetValue(functionKey, functionValue.Out(), nullptr);
        json->GetValue(argumentsKey, argumentsValue.Out(), nullptr);

        ComPtr<IUnknown> functionObject, newArguments;
        ComPtr<IRasterFunction> newFunction;
        // A name goes to the caller's mapper if there is one, else to the converter's default. An
        // object is rebuilt by the converter instead. Both ways end in newFunction, so the test
        // after them covers unknown names, absent members and objects that are not functions.
        if (functionValue.IsText()) {
            ComPtr<IUnknown> defaultMapper;
            if (!mapper) converter->get_FunctionTemplateMapper(&defaultMapper);
            const auto names = mapper ? ComPtr<IRasterFunctionTemplateMapper>(mapper) : query<IRasterFunctionTemplateMapper>(defaultMapper);
            if (names) names->CreateFunction(functionValue.bstrVal, &newFunction);
        }
        else if (const auto object = query<IJSONObject>(functionValue.Object())) {
            RETURN_IF_FAILED(converter->ToObject(object.get(), nullptr, &functionObject));
            newFunction = query<IRasterFunction>(functionObject);
        }
        if (!newFunction) return RASTER_E_TEMPLATE;

        // Tried first as the class that the object names; only if that fails is it read as plain
        // RasterFunctionArguments. Absent or null arguments are allowed, any other kind of value
        // is not.
        if (const auto object = query<IJSONObject>(argumentsValue.Object())) {
            if (FAILED(converter->ToObject(object.get(), nullptr, &newArguments)))
                RETURN_IF_FAILED(converter->ToObject(object.get(), L"RasterFunctionArguments"_bstr, &newArguments));
        }
        else if (!argumentsValue.IsEmpty() && argumentsValue.vt != VT_NULL) return RASTER_E_TEMPLATE;

        // The function and arguments are in local variables up to this point, so invalid JSON
        // leaves the stored ones as they were.
        RETURN_IF_FAILED(BasicFunction::DeserializeJSONObject(nullptr, members.get()));
        function = newFunction;
        arguments = newArguments;
        return S_OK;
    });
}

HRESULT RasterFunctionTemplate::LoadXMLFile(BSTR path) {
    ComPtr<IXMLStream> file;
    BString text;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_XMLStream, file));
    RETURN_IF_FAILED(file->LoadFile(path));
    RETURN_IF_FAILED(file->SaveText(&text));
    return LoadXML(text);
}

HRESULT RasterFunctionTemplate::LoadXML(BSTR text) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(DeserializeObject(text, &object));
    // The fields are taken over directly, which needs this very class; another implementation of
    // IFunctionTemplate is refused.
    const auto* newTemplate = dynamic_cast<RasterFunctionTemplate*>(query<IFunctionTemplate>(object).get());
    if (!newTemplate || !newTemplate->function) return RASTER_E_TEMPLATE;
    // The text was read into a separate object, so an invalid one changes nothing here. The bound
    // function stays in use until the next Bind.
    m_name = newTemplate->m_name;
    m_description = newTemplate->m_description;
    m_pixelType = newTemplate->m_pixelType;
    function = newTemplate->function;
    arguments = newTemplate->arguments;
    return S_OK;
}

HRESULT RasterFunctionTemplate::Serialize(IXMLSerializeData* data) {
    // Checked before the first write, so that a refused template leaves nothing half-written. Save
    // does the same.
    if (HoldsRaster(asUnknown())) return E_NOINTERFACE;
    RETURN_IF_FAILED(BasicFunction::Serialize(data, typeName));
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(writeField(data, L"Function", function));
        return writeField(data, L"Arguments", arguments);
    });
}

HRESULT RasterFunctionTemplate::Deserialize(IXMLSerializeData* data) {
    RETURN_IF_FAILED(BasicFunction::Deserialize(data));
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(readField(data, L"Function", function));
        RETURN_IF_FAILED(readField(data, L"Arguments", arguments));
        return S_OK;
    });
}

HRESULT RasterFunctionTemplate::Save(IStream* stream, BOOL clearDirty) {
    if (HoldsRaster(asUnknown())) return E_NOINTERFACE;
    RETURN_IF_FAILED(BasicFunction::Save(stream, clearDirty));
    return guarded([&]() -> HRESULT {
        // A version number stands between the base class's part and this one's; Load accepts no
        // other than 1.
        RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
        RETURN_IF_FAILED(writeField(stream, function));
        return writeField(stream, arguments);
    });
}

HRESULT RasterFunctionTemplate::Load(IStream* stream) {
    RETURN_IF_FAILED(BasicFunction::Load(stream));
    return guarded([&]() -> HRESULT {
        int16_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        // The fields are written without names, so the order has to be that of Save: base class,
        // version, function, arguments.
        RETURN_IF_FAILED(readField(stream, function));
        return readField(stream, arguments);
    });
}

const RegisterClass<RasterFunctionTemplate> registration{CLSID_RasterFunctionTemplate, L"RasterFunctionTemplate"};

}

}
