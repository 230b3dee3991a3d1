/*
 * Turns text or files into raster functions with their arguments, writes functions back as XML,
 * JSON or binary, and adapts argument values for XML. LoadRasterFunction tries a file first, then
 * JSON or XML text, then a name, which can stand for a Python script or a built-in type.
 * LoadFunctionTemplates calls it for the elements of a JSON list. ConvertFunctionArgument and its
 * helpers for property sets and arrays call each other to walk nested values. Helpers without a
 * return value report failure by leaving their output null, which LoadRasterFunction tests at the
 * end.
 */
#include "paths/FunctionTemplates.h"
#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "functions/base/NamedValues.h"
#include "paths/PathStrings.h"
#include "util/Helpers.h"
#include "util/RecursionGuard.h"
#include "util/ReplaceFile.h"

inline namespace tessarin {

namespace {

ComPtr<IRasterFunctionArguments> newArguments() { return createObject<IRasterFunctionArguments>(CLSID_RasterFunctionArguments); }

// For "Types" the result is Resources/Raster/Types below the installation path.
String resources(const wchar_t* subfolder) {
    FileSystemPath path(GetInstallationPath());
    for (const wchar_t* folder : {L"Resources", L"Raster", subfolder}) path.AppendFile(folder);
    return path.Text();
}

// The functions folder is searched before its System subfolder, so a script there hides one of the
// same name in System. For "Foo" the candidates are Foo.py and then System/Foo.py. The result is
// empty if neither exists.
String findModule(const wchar_t* name) {  // the script that implements a function
    for (const wchar_t* folder : {L"", L"System"}) {
        FileSystemPath path(RasterUtil::GetRasterFunctionsHome());
        if (*folder) path.AppendFile(folder);
        path.AppendFile(name);
        path.SetExtension(L"py");
        if (path.IsFile()) return path.Text();
    }
    return String(L"");
}

HRESULT fromJson(IJSONObject* json, ComPtr<IRasterFunction>& function) {
    json->put_EscapeText(VARIANT_FALSE);
    const auto functionTemplate = createObject<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    if (!functionTemplate || !converter) return E_FAIL;
    ComPtr<IUnknown> mapper;
    converter->put_TemplateMode(VARIANT_TRUE);
    converter->get_FunctionTemplateMapper(&mapper);
    const HRESULT status = functionTemplate->FromJSON(json, query<IRasterFunctionTemplateMapper>(mapper).get());
    // Success codes other than S_OK become E_FAIL, so function is assigned only for a template
    // that was really read, and callers can rely on SUCCEEDED.
    if (status != S_OK) return FAILED(status) ? status : E_FAIL;
    function = query<IRasterFunction>(functionTemplate);
    return S_OK;
}

// The extension alone chooses the format, without regard to case: .xml, .json, and anything else
// is loaded as a serialized object. The content is not examined, so JSON under another extension
// is not parsed as JSON.
HRESULT loadFile(const wchar_t* path, ComPtr<IRasterFunction>& function) {
    const String extension = FileSystemPath(path).GetExtension();
    if (extension.CompareNoCase(L".xml") == 0) {
        const auto file = createObject<IRasterFunctionTemplateFile>(CLSID_RasterFunctionTemplate);
        if (!file) return E_FAIL;
        RETURN_IF_FAILED(file->LoadXMLFile(BString(path)));
        function = query<IRasterFunction>(file);
        return S_OK;
    }
    const auto file = createObject<IFileStream>(CLSID_FileStream);
    if (!file) return E_FAIL;
    RETURN_IF_FAILED(file->Open(BString(path), 1));
    const auto stream = query<IStream>(file);
    if (extension.CompareNoCase(L".json") != 0) return LoadObject(stream.get(), function);
    const auto reader = createObject<IJSONReader>(CLSID_JSONReader);
    const auto json = createObject<IJSONObject>(CLSID_JSONObject);
    BString text;
    if (!reader || !json) return E_FAIL;
    RETURN_IF_FAILED(reader->put_Stream(stream.get()));
    RETURN_IF_FAILED(reader->get_Text(&text));
    RETURN_IF_FAILED(json->Parse(text));
    return fromJson(json.get(), function);
}

void readJsonText(const String& text, ComPtr<IRasterFunction>& function) {
    const auto json = createObject<IJSONObject>(CLSID_JSONObject);
    if (!json || FAILED(json->Parse(BString(text))) || SUCCEEDED(fromJson(json.get(), function))) return;
    BString name;
    VARIANT_BOOL found = VARIANT_FALSE;
    // JSON that is no template is accepted in one case: the name "None", in upper or lower case,
    // gives the identity function, which is then filled from the same JSON. Otherwise function
    // stays null.
    if (FAILED(json->GetString(L"name"_bstr, &name, &found)) || !found || CompareNoCase(name, L"None") != 0) return;
    function = createObject<IRasterFunction>(CLSID_IdentityFunction);
    if (const auto reader = query<IJSONRasterSerialize>(function)) reader->DeserializeJSONObject(nullptr, query<IJSONObjectEx>(json).get());
}

// The name must not be empty or contain dots or path separators, which the caller ensures. A
// script is looked up first and so takes precedence over a built-in type of the same name.
void createByName(const String& name, ComPtr<IRasterFunction>& function, ComPtr<IRasterFunctionArguments>& arguments) {
    if (const String module = findModule(name); !module.IsEmpty()) {
        const auto script = createObject<IPythonAdapterFunctionArguments>(CLSID_PythonAdapterFunctionArguments);
        if (!script) return;
        script->put_ClassName(BString(name));
        // If the script's path is refused, both outputs stay null, and the built-in type is not
        // tried.
        if (script->put_ModulePath(BString(module)) != S_OK) return;
        arguments = query<IRasterFunctionArguments>(script);
        function = createObject<IRasterFunction>(CLSID_PythonAdapterFunction);
        return;
    }
    // Type names begin with a capital, so "stretch" leads to StretchFunction and
    // StretchFunctionArguments. Only a to z are raised, and the rest of the name is kept as given.
    const wchar_t first[]{name[0] >= L'a' && name[0] <= L'z' ? wchar_t(name[0] - L'a' + L'A') : name[0], 0};
    const String type = first + name.Mid(1) + L"Function", argumentsType = type + L"Arguments";
    const auto types = createObject<IXMLTypeMapper>(CLSID_XMLTypeMapper);
    ComPtr<IUnknown> object, argumentsObject;
    if (!types || FAILED(types->CreateObject(BString(type), c_bstr_xml_ns_norv, &object))) return;
    function = query<IRasterFunction>(object);
    if (!function) return;
    types->CreateObject(BString(argumentsType), c_bstr_xml_ns_norv, &argumentsObject);
    arguments = query<IRasterFunctionArguments>(argumentsObject);
    if (arguments) return;
    // If no arguments object of the matching type can be created, the function gets general
    // arguments that carry the expected type name, such as StretchFunctionArguments, as their Type
    // value.
    arguments = newArguments();
    if (arguments) arguments->PutValue(L"Type"_bstr, Variant(static_cast<const wchar_t*>(argumentsType)));
}

HRESULT convertProperties(IPropertySet* properties, int16_t forXml, IUnknown** converted) {
    const auto result = createObject<IPropertySet>(CLSID_PropertySet);
    if (!result) return E_FAIL;
    RETURN_IF_FAILED(EachNamedValue(properties, [&](BSTR name, const Variant& value) {
        ComPtr<IUnknown> object;
        // Only objects are converted; numbers, strings and other plain values are passed on as
        // they are. An object whose conversion does not return S_OK, a null one included, keeps
        // its original value, so one such property does not fail the whole set.
        const bool isConverted = value.vt == VT_UNKNOWN && ConvertFunctionArgument(value.punkVal, forXml, &object) == S_OK;
        return result->SetProperty(name, isConverted ? Variant(object) : value);
    }));
    return query<IUnknown>(result).copyTo(converted);
}

// Collects the converted elements in a plain array and then fills a persistable one from it. As
// ConvertFunctionArgument passes persistable arrays through, converting the result again changes
// nothing.
HRESULT convertArray(IArray* array, int16_t forXml, IUnknown** converted) {
    const auto elements = createObject<IArray>(CLSID_ObjectArray);
    const auto result = createObject<IPersistableArray>(CLSID_PersistableArray);
    int32_t count = 0;
    if (!elements || !result) return E_FAIL;
    RETURN_IF_FAILED(array->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element, convertedElement;
        array->get_Element(i, &element);
        ConvertFunctionArgument(element.get(), forXml, &convertedElement);
        RETURN_IF_FAILED(elements->Add(convertedElement.get()));
    }
    RETURN_IF_FAILED(result->Fill(elements.get()));
    return query<IUnknown>(result).copyTo(converted);
}

HRESULT writeJson(IRasterFunction* function, IStream* stream) {
    const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    const auto functionTemplate = query<IRasterFunctionTemplate>(function);
    const auto writer = createObject<IJSONWriter>(CLSID_JSONWriter);
    ComPtr<IJSONObject> json;
    if (!converter || !functionTemplate || !writer) return E_FAIL;
    converter->put_TemplateMode(VARIANT_TRUE);
    const HRESULT status = functionTemplate->ToJSON(&json);
    // Switched back before the status is tested, so that a failure does not leave template mode
    // on.
    converter->put_TemplateMode(VARIANT_FALSE);
    RETURN_IF_FAILED(status);
    RETURN_IF_FAILED(writer->put_Stream(stream));
    RETURN_IF_FAILED(writer->put_Indented(VARIANT_TRUE));
    return json->Write(writer.get());
}

}

// Elements are JSON objects or strings, and a string can hold whatever LoadRasterFunction accepts:
// a name, a path or template text. Elements that cannot be loaded are skipped, so the result can
// be shorter than the list and its indices need not match. An empty list gives S_FALSE and leaves
// the output unwritten.
HRESULT LoadFunctionTemplates(const wchar_t* json, IArray** functions) {
    if (!functions) return E_POINTER;
    const auto list = createObject<IJSONArray>(CLSID_JSONArray);
    const auto result = createObject<IArray>(CLSID_ObjectArray);
    int32_t count = 0;
    if (!list || !result) return E_FAIL;
    RETURN_IF_FAILED(list->Parse(BString(json)));
    RETURN_IF_FAILED(list->get_Count(&count));
    if (count == 0) return S_FALSE;
    for (int32_t i = 0; i < count; ++i) {
        BString text;
        VARIANT_BOOL found = VARIANT_FALSE;
        ComPtr<IJSONObject> object;
        // An object is turned back into text because LoadRasterFunction takes only text; there its
        // leading brace marks it as JSON.
        if (SUCCEEDED(list->GetObject(i, &object, &found)) && object) object->ToText(0, &text);
        else list->GetString(i, &text, &found);
        ComPtr<IRasterFunction> function;
        ComPtr<IRasterFunctionArguments> arguments;
        // The arguments are required by the call but not kept: the list holds functions only.
        if (!text.IsEmpty() && RasterUtil::LoadRasterFunction(text, &function, &arguments) == S_OK)
            RETURN_IF_FAILED(result->Add(function.get()));
    }
    return result.copyTo(functions);
}

// A function that cannot be converted to JSON is skipped, so the text can list fewer functions
// than were passed in. Failing to add a converted one ends the call.
HRESULT SaveFunctionTemplates(IArray* functions, BSTR* json) {
    if (!functions) return E_INVALIDARG;
    const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    const auto list = createObject<IJSONArray>(CLSID_JSONArray);
    int32_t count = 0;
    if (!converter || !list) return E_FAIL;
    RETURN_IF_FAILED(functions->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> function;
        ComPtr<IJSONObject> object;
        functions->get_Element(i, &function);
        if (SUCCEEDED(converter->ToJSON(function.get(), &object)) && object) RETURN_IF_FAILED(list->AddObject(object.get()));
    }
    return list->ToText(0, json);
}

// forXml chooses the direction: nonzero yields an object that can be written to XML, in a holder
// if need be, and zero takes the content out of such a holder. The kinds are tested in a fixed
// order, so an object that is both a property set and an array counts as a property set.
HRESULT ConvertFunctionArgument(IUnknown* value, int16_t forXml, IUnknown** converted) {
    RETURN_IF_FAILED(answer(nullptr, converted));
    if (!value) return E_INVALIDARG;
    const RecursionGuard<IUnknown*> conversion(value);
    // Guards against cycles through convertProperties and convertArray: an object that contains
    // itself is returned unconverted on the second visit, which ends the recursion.
    if (conversion.isRecursive()) return ComPtr<IUnknown>(value).copyTo(converted);
    // Only property sets that offer IFunctionProperties are rebuilt; others pass through with
    // their nested objects untouched.
    if (const auto properties = query<IPropertySet>(value))
        return query<IFunctionProperties>(value) ? convertProperties(properties.get(), forXml, converted)
                                                 : ComPtr<IUnknown>(value).copyTo(converted);
    if (const auto array = query<IArray>(value))
        return query<IPersistableArray>(value) ? ComPtr<IUnknown>(value).copyTo(converted) : convertArray(array.get(), forXml, converted);

    ComPtr<IUnknown> object = value;
    // From here on a dataset is represented by its name. This comes before the test for function
    // raster dataset names, so that names obtained from datasets go through it as well.
    if (const auto dataset = query<IDataset>(object)) {
        ComPtr<IName> name;
        dataset->get_FullName(&name);
        if (!name) return E_FAIL;
        object = name;
    }
    // The coordinates move into the object from makePoint, which then takes the XML step below
    // like other values.
    if (const auto pixel = query<IPnt>(object)) {
        double x = 0, y = 0;
        RETURN_IF_FAILED(pixel->QueryCoords(&x, &y));
        object = makePoint(x, y);
        if (!object) return E_FAIL;
    }
    if (const auto name = query<IFunctionRasterDatasetName>(object); name && IsCloningMD()) {  // the clone gets a file of its own
        BString path;
        name->get_Path(&path);
        if (FileSystemPath(static_cast<const wchar_t*>(path)).GetExtension().CompareNoCase(L".wvf") == 0)
            name->put_Path(BString(GetFRDNameURI(L'x', L'y')));
    }
    // An empty holder is an error, whereas an object that is no holder is returned as it stands.
    if (!forXml) {
        if (const auto holder = query<IXMLHolder>(object)) {
            ComPtr<IUnknown> content;
            holder->get_Object(&content);
            return content ? content.copyTo(converted) : E_FAIL;
        }
        return object.copyTo(converted);
    }
    // Objects that can serialize themselves need no holder. Others are wrapped, and a later call
    // with forXml 0 gives back the content.
    if (query<IXMLSerialize>(object)) return object.copyTo(converted);
    const auto holder = createObject<IXMLHolder>(CLSID_XMLHolder);
    return holder && holder->put_Object(object.get()) == S_OK ? query<IUnknown>(holder).copyTo(converted) : E_FAIL;
}

namespace RasterUtil {

// Both outputs are written only after loading has succeeded. An existing file wins over other
// readings of the text: if "Stretch" is the path of a file, that file is loaded and not the
// function of that name.
HRESULT LoadRasterFunction(const wchar_t* text, IRasterFunction** function, IRasterFunctionArguments** arguments) {
    if (!function || !arguments) return E_POINTER;
    ComPtr<IRasterFunction> func;
    ComPtr<IRasterFunctionArguments> args;
    if (FileSystemPath(text).IsFile()) {  // a folder may have the name of a function
        if (const HRESULT hr = loadFile(text, func); FAILED(hr))
            return ChainError(hr, IRasterFunction::iid, L"LoadRasterFunction", L"The file does not contain a function template", text);
        args = newArguments();
    } else {
        // The first character after trimming decides: a brace means JSON, an angle bracket XML.
        // Other text can only be a name, which a dot or separator rules out, so the path of a
        // missing file such as "data/x.json" ends in the last error below.
        const String trimmed = String(text).Trim();
        if (trimmed[0] == L'{') readJsonText(trimmed, func);
        if (trimmed[0] == L'<' && !func) {
            const auto file = createObject<IRasterFunctionTemplateFile>(CLSID_RasterFunctionTemplate);
            if (file && SUCCEEDED(file->LoadXML(BString(trimmed)))) func = query<IRasterFunction>(file);
        }
        // Templates get new general arguments; only a name can lead to arguments of a specific
        // type.
        if (func) args = newArguments();
        else if (!trimmed.IsEmpty() && trimmed.Find(L'.') < 0 && trimmed.Find(L'/') < 0 && trimmed.Find(L'\\') < 0)
            createByName(trimmed, func, args);
        if (!func && (trimmed[0] == L'{' || trimmed[0] == L'<'))
            return ChainError(E_FAIL, IRasterFunction::iid, L"LoadRasterFunction", L"The text does not contain a function template",
                              nullptr);
    }
    // Also catches objects that were loaded but do not offer IRasterFunction, for which query
    // gives null.
    if (!func || !args) return ChainError(E_FAIL, IRasterFunction::iid, L"LoadRasterFunction", L"There is no such function template", text);
    func.copyTo(function);
    return args.copyTo(arguments);
}

HRESULT SaveRasterFunction(IRasterFunction* function, const wchar_t* format, const wchar_t* path) {
    // The template interface is required whatever the format, so a function without it is refused
    // for JSON and binary too.
    const auto xml = query<IRasterFunctionTemplateFile>(function);
    if (!xml || !format || !path) return E_INVALIDARG;
    if (CompareNoCase(format, L"XML") == 0) return xml->SaveXMLFile(BString(path));
    const bool isJson = CompareNoCase(format, L"JSON") == 0;
    if (!isJson && CompareNoCase(format, L"Binary") != 0) return E_INVALIDARG;

    // JSON and binary are built in memory first, so a failed conversion leaves an existing file at
    // the path as it was.
    const auto memory = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    void* content = nullptr;
    int32_t size = 0;
    if (!memory) return E_FAIL;
    RETURN_IF_FAILED(isJson ? writeJson(function, query<IStream>(memory).get()) : ::SaveObject(function, query<IStream>(memory).get(), 1));
    RETURN_IF_FAILED(memory->GetMemory(&content, &size));
    return replaceFile(path, {static_cast<const char*>(content), size_t(size)});
}

// With refresh the cached list is not used, but the new one is still added to the cache. The
// caller then holds the same array object that was handed to the cache, so changing it may affect
// others. Template files that cannot be loaded are skipped.
HRESULT LoadSystemFunctionTemplates(IArray** functions, bool refresh) {
    RETURN_IF_FAILED(answer(nullptr, functions));
    const Variant key(L"SystemFunctionTemplates");
    const auto cache = createObject<IRasterObjectCache>(CLSID_RasterObjectCache);
    ComPtr<IUnknown> cachedObject;
    if (!refresh && cache && cache->Get(key, &cachedObject) == S_OK)
        if (const auto array = query<IArray>(cachedObject)) return array.copyTo(functions);
    const auto result = createObject<IArray>(CLSID_PersistableArray);
    const auto finder = createObject<IFileFinder>(CLSID_FileFinder);
    // The output is null here despite S_OK, so callers have to test the pointer as well.
    if (!result) return S_OK;
    if (finder) {
        finder->put_Folder(BString(GetRasterFunctionsHome()));
        finder->put_Pattern(L"*.rft.xml"_bstr);
        finder->put_Recursive(VARIANT_TRUE);
        // Ends at the first result that is not S_OK or not a string.
        for (Variant path; finder->Next(path.Out()) == S_OK && path.vt == VT_BSTR;) {
            const auto file = createObject<IRasterFunctionTemplateFile>(CLSID_RasterFunctionTemplate);
            if (file && SUCCEEDED(file->LoadXMLFile(path.bstrVal))) result->Add(file.get());
        }
    }
    if (cache) cache->Add(key, result.get());
    return result.copyTo(functions);
}

String GetRasterFunctionsHome() { return resources(L"Functions"); }
String GetRasterTypesHome() { return resources(L"Types"); }

// Comes from the settings and not from the installation path like the other two folders. Without a
// settings object the result is empty.
String GetRasterDeepLearningModelsHome() {
    BString folder;
    if (const auto settings = createObject<IDeepLearningSettings>(CLSID_DeepLearningSettings)) settings->get_ModelsFolder(&folder);
    return String(folder);
}

}

}
