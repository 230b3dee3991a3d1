// For traversing objects that refer to datasets: access to their content, and a record of visited objects.
#pragma once
#include <cwchar>
#include <map>
#include "paths/PathGrammar.h"
#include "platform.h"

inline namespace tessarin {

// The objects that a traversal has visited. enter returns S_FALSE for an object inside itself, and the earlier result for any other visited
// object.
class VisitedObjects {
public:
    template <class Walk> HRESULT enter(IUnknown* object, Walk&& walk) {
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        const auto [entry, isNew] = met.try_emplace(identity.get(), identity, S_FALSE);
        return isNew ? entry->second.second = walk() : entry->second.second;
    }

private:
    std::map<IUnknown*, std::pair<ComPtr<IUnknown>, HRESULT>> met;
};

template <class Visit> void eachElement(IArray* array, Visit&& visit) {
    int32_t count = 0;
    array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        if (SUCCEEDED(array->get_Element(i, &element)) && element) visit(i, element.get());
    }
}

template <class Visit> void eachObjectArgument(IRasterFunctionArguments* arguments, Visit&& visit) {  // name and object
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    int32_t count = 0;
    if (FAILED(arguments->get_Names(&names)) || !names || FAILED(arguments->get_Values(&values)) || !values) return;
    values->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (FAILED(names->get_Element(i, &name)) || FAILED(values->get_Element(i, &value))) continue;
        if (const auto object = value.Object()) visit(name, object.get());
    }
}

template <class Visit> HRESULT eachObjectProperty(IPropertySet* properties, Visit&& visit) {
    Variant names, values;
    int32_t last = -1;
    if (FAILED(properties->GetAllProperties(&names, &values))) return E_FAIL;
    if (names.Array() && values.Array()) SafeArrayGetUBound(names.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        if (FAILED(SafeArrayGetElement(names.Array(), &i, &name))
            || FAILED(SafeArrayGetElement(values.Array(), &i, static_cast<VARIANT*>(&value))))
            continue;
        if (const auto object = value.Object()) visit(name, object.get());
    }
    return S_OK;
}

constexpr int32_t longestVariableChain = 100;  // of variables that contain variables

// Null for templates: some are variables, too, because they refer to a stored dataset.
inline ComPtr<IRasterFunctionVariable> plainVariable(IUnknown* object) {
    return query<IFunctionTemplate>(object) ? nullptr : query<IRasterFunctionVariable>(object);
}

inline ComPtr<IUnknown> valueOf(IRasterFunctionVariable* variable) {  // null unless it is an object
    Variant value;
    return variable && SUCCEEDED(variable->get_Value(&value)) ? value.Object() : nullptr;
}

// The file on disk that contains an image, according to the image's name: `NETCDF:"/a.nc":v`, "/vsizip//a.zip/b.tif". Empty for other
// names.
inline String outerFile(const String& name) {
    const String file = IsSubDataset(name) ? ExtractFileName(name) : name;
    for (const wchar_t* archive : {L"/vsizip/", L"/vsitar/", L"/vsigzip/"}) {
        if (!file.BeginsWithNoCase(archive)) continue;
        const String inner = file.Mid(int32_t(std::wcslen(archive)));
        if (inner[0] == L'{') return inner.Mid(1, std::max(inner.Find(L'}') - 1, 0));
        for (const wchar_t* extension : {L".zip", L".tar", L".tgz", L".tar.gz", L".kmz"})
            if (const int32_t at = inner.FindNoCase(String(extension) + L"/"); at >= 0)
                return inner.Left(at + int32_t(std::wcslen(extension)));
        return inner;
    }
    return file == name || IsDatasetURL(file) ? String(L"") : file;
}

// The dataset of a raster; null for objects that are datasets themselves.
inline ComPtr<IRasterDataset> datasetOfRaster(IUnknown* object) {
    ComPtr<IRasterDataset> dataset;
    const auto raster = query<IRasterDataset>(object) || !query<IRaster>(object) ? nullptr : query<IRaster2>(object);
    if (raster) raster->get_RasterDataset(&dataset);
    return dataset;
}

inline ComPtr<IArray> membersOf(IUnknown* raster) {
    ComPtr<IArray> members;
    if (const auto sources = query<IRaster>(raster) ? query<IRasterSources>(raster) : nullptr) sources->get_Sources(&members);
    return members;
}

}
