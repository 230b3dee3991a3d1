/*
 * Converts paths of script modules between the full form and a stored form in which a mark such as
 * "[functions]" stands for a folder, so that stored paths stay valid when that folder differs.
 * Storing tries the marked folder first and, for functions, falls back to the base path of the
 * arguments. Reading puts the current folder in place of the mark. Both ways of reading a function
 * module meet in one resolving step, which also refuses modules outside the permitted folders when
 * a check is asked for.
 */
#include "paths/ModulePaths.h"
#include <filesystem>
#include "frame/frame.h"
#include "functions/Values.h"
#include "paths/FunctionTemplates.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t *functionsMark = L"[functions]", *typesMark = L"[types]";

// Cuts by length, because callers match the mark without regard to case: "[Functions]a.py" loses
// its first 11 characters and becomes "a.py".
String withoutMark(const String& path, const wchar_t* mark) { return path.Mid(String(mark).Length()); }

String canonical(const String& path) {  // without "..", "." and links; empty if it cannot be determined
    std::error_code error;
    const std::string host = HostPath(path);
    const auto realPath = std::filesystem::weakly_canonical(host, error);
    return host.empty() || error ? String() : String816(realPath.c_str());
}

// Both sides are resolved through the file system, so that ".." and links are followed before the
// prefixes are compared. A path that cannot be resolved counts as outside.
bool isInside(const String& folder, const String& path) {
    const String root = canonical(folder), file = canonical(path);
    return !root.IsEmpty() && !file.IsEmpty() && PathIsPrefixW(root, file);
}

String relativeIn(const String& folder, const wchar_t* path) {  // empty if it is in another folder
    String canonicalPath;
    // Canonicalised as text only, without following links: this decides how a path is stored, not
    // whether the module is permitted.
    if (folder.IsEmpty() || !PathCanonicalizeW(canonicalPath, path) || !PathIsPrefixW(folder, canonicalPath)) return String();
    const String relative = RasterUtil::GetRelativePath(canonicalPath, folder);
    return !relative.IsEmpty() && PathIsRelativeW(relative) ? relative : String();
}

HRESULT resolve(const String& module, const String& base, bool isChecked, BSTR* path) {
    const String functions = RasterUtil::GetRasterFunctionsHome();
    // Modules without this mark are taken relative to the base, which is empty if the caller has
    // none.
    const String file = module.BeginsWithNoCase(functionsMark) ? RasterUtil::GetAbsolutePath(withoutMark(module, functionsMark), functions)
                                                               : RasterUtil::GetAbsolutePath(module, base);
    if (isChecked && !isInside(functions, file) && !isInside(RasterUtil::GetRasterDeepLearningModelsHome(), file))
        return RasterUtil::ChainError(HRESULT(0x800482A6), IRasterFunction::iid, L"Python Raster Function", file);
    *path = file.ToBSTR();
    return S_OK;
}

String baseOf(IPythonAdapterFunctionArguments* arguments) {
    BString folder;
    if (const auto support = query<IBasePathSupport>(arguments)) support->get_BasePath(&folder);
    return String(folder);
}

// An absent module is no error: the caller gets an allocated empty string, not a null pointer.
HRESULT noModule(BSTR* path) {
    *path = SysAllocString(L"");
    return S_FALSE;
}

}

namespace RasterUtil {

HRESULT GetRelativeModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path) {
    if (!arguments) return E_INVALIDARG;
    if (!path) return E_POINTER;
    BString module;
    arguments->get_ModulePath(&module);
    const String relative = relativeIn(GetRasterFunctionsHome(), module);
    *path = (relative.IsEmpty() ? GetRelativePath(module, baseOf(arguments)) : functionsMark + relative).ToBSTR();
    return S_OK;
}

HRESULT GetAbsoluteModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path) {
    if (!path) return E_POINTER;
    *path = nullptr;
    if (!arguments) return E_INVALIDARG;
    BString module;
    arguments->get_ModulePath(&module);
    if (module.IsEmpty()) return noModule(path);
    Variant argument;
    const auto values = query<IRasterFunctionArguments>(arguments);
    // The argument may hold another type, so it is converted to a Boolean in place before it is
    // read.
    const bool isChecked = values && values->GetValue(L"BlockUntrustedModules"_bstr, &argument) == S_OK && !argument.IsEmpty()
                           && SUCCEEDED(ChangeVariantType(&argument, &argument, 0, VT_BOOL)) && argument.boolVal;
    return resolve(String(module), baseOf(arguments), isChecked, path);
}

HRESULT GetAbsoluteModulePath(const wchar_t* module, bool trusted, BSTR* path) {
    if (!path) return E_POINTER;
    *path = nullptr;
    return module && *module ? resolve(String(module), String(), !trusted, path) : noModule(path);
}

HRESULT GetPRTRelativeModulePath(const wchar_t* module, BSTR* path) {
    if (!module || !path) return E_INVALIDARG;
    const String relative = relativeIn(GetRasterTypesHome(), module);
    if (relative.IsEmpty()) return S_FALSE;
    *path = (typesMark + relative).ToBSTR();
    return S_OK;
}

HRESULT GetPRTAbsoluteModulePath(const wchar_t* module, BSTR* path) {
    const String text(module);
    if (!text.BeginsWithNoCase(typesMark)) return S_FALSE;
    if (!path) return E_POINTER;
    *path = GetAbsolutePath(withoutMark(text, typesMark), GetRasterTypesHome()).ToBSTR();
    return S_OK;
}

}

}
