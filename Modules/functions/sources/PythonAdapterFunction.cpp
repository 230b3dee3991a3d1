/*
 * Keeps the class name and module path of a Python function, and makes the path portable when the
 * arguments are stored. In memory the path stays as it was put; it is swapped for a relative one
 * only while one of the three storing methods writes. Binding resolves the path and hands it on
 * with an error code, without loading the module.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"
#include "paths/ModulePaths.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

namespace {

constexpr BSTR className = L"ClassName"_bstr, modulePath = L"ModulePath"_bstr, blockUntrustedModules = L"BlockUntrustedModules"_bstr;
constexpr HRESULT PYTHON_E_MISSING = HRESULT(0x80048269), PYTHON_E_UNABLE = HRESULT(0x8004828F);

class PythonAdapterFunctionArguments final
    : public TypedArguments<PythonAdapterFunctionArguments, IPythonAdapterFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_PythonAdapterFunctionArguments, functionId = CLSID_PythonAdapterFunction;
    static constexpr ArgumentType types[] = {{className, ResolveAndUpdate_ValueTypeString}, {modulePath, ResolveAndUpdate_ValueTypeString}};
    // Set at construction, so new arguments hold this value before anything is put or loaded.
    PythonAdapterFunctionArguments() { PutValue(blockUntrustedModules, Variant(true)); }

    // A name that was never put reads as an empty string.
    HRESULT get_ClassName(BSTR* name) override { return GetValue(className, name, L"") < 0 ? E_POINTER : S_OK; }
    HRESULT put_ClassName(BSTR name) override { return PutValue(className, Variant(name)); }
    HRESULT get_ModulePath(BSTR* path) override { return GetValue(modulePath, path, L"") < 0 ? E_POINTER : S_OK; }
    HRESULT put_ModulePath(BSTR path) override {  // stored in any case: the file may be created later
        RETURN_IF_FAILED(PutValue(modulePath, Variant(path)));
        const String module(path);
        BString fullPath;
        // With the marker, in upper or lower case, the path is passed on as it is; a plain a.py is
        // first completed from the base path of the arguments.
        const bool isMarked = module.BeginsWithNoCase(L"[functions]");  // in the functions folder, otherwise in that of the arguments
        const HRESULT status = RasterUtil::GetAbsoluteModulePath(isMarked ? module : RasterUtil::GetAbsolutePath(module, m_basePath), true,
                                                                 &fullPath);
        return status == S_OK && FileSystemPath(fullPath).IsFile() ? S_OK : PYTHON_E_MISSING;
    }

    // Another installation has its functions elsewhere.
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return withRelativePath([&] { return BasicFunctionArguments::Save(stream, clearDirty); });
    }
    HRESULT Serialize(IXMLSerializeData* data) override { return withRelativePath([&] { return StoredByClass::Serialize(data); }); }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
        return withRelativePath([&] { return BasicFunctionArguments::SerializeJSONObject(options, json); });
    }

private:
    // Writes the arguments unchanged if there is no path or no relative form of it.
    template <class Write> HRESULT withRelativePath(Write&& write) {
        BString path, relative;
        if (get_ModulePath(&path) != S_OK || path.IsEmpty() || FAILED(RasterUtil::GetRelativeModulePath(this, &relative))) return write();
        // Uses PutValue because put_ModulePath would also look for the file and could fail.
        RETURN_IF_FAILED(PutValue(modulePath, Variant(relative)));
        const HRESULT status = write();
        // Runs after a failed write too; returning before it would leave the relative path in
        // memory.
        RETURN_IF_FAILED(PutValue(modulePath, Variant(path)));
        return status;
    }
};

class PythonAdapterFunction final : public StoredByClass<PythonAdapterFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_PythonAdapterFunction;

    HRESULT Bind(IUnknown* arguments) override {  // nothing here runs scripts: a module is only checked
        BString module;
        const auto script = query<IPythonAdapterFunctionArguments>(arguments);
        // A path that cannot be resolved ends the call with its own error. Arguments of another
        // kind leave the module empty.
        if (script) RETURN_IF_FAILED(RasterUtil::GetAbsoluteModulePath(script.get(), &module));
        return ChainBindError(PYTHON_E_UNABLE, nullptr, module, true);
    }
};

const RegisterClass<PythonAdapterFunctionArguments> argumentsRegistration{CLSID_PythonAdapterFunctionArguments,
                                                                          L"PythonAdapterFunctionArguments"};
const RegisterClass<PythonAdapterFunction> registration{CLSID_PythonAdapterFunction, L"PythonAdapterFunction"};

}

}
