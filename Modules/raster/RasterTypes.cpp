// Sensor products by name: their bands and how their colours are sharpened. A definition is a JSON file in the folder
// "Resources/Raster/Types" of the installation, named like the type.
#include "objects/property/ValueObject.h"
#include "platform.h"

// Creates raster types from JSON definitions that are read once per process, and offers a fixed
// table of multidimensional formats. RasterTypeName::Open looks up a definition by name and
// converts its JSON to a property set, while RasterTypeEnvironment lists the names and aliases
// from the same definitions. The scientific types are independent of these files: they compare a
// path's extension with their filter and then ask GDAL. The registrations at the end tie the three
// creatable classes to their CLSIDs.
inline namespace tessarin {

namespace {

struct Definition {
    String name;
    ComPtr<IJSONObject> json;
};

// "MsToPanWeights…", "BandDefinitionKeyword", …: strings; "BandProperties": a list of bands with their values; "Aliases": further keywords.
const std::vector<Definition>& definitions() {
    // Filled by the first caller; C++ makes other threads wait until that is done. The list is
    // never deleted, so references to its elements stay valid until the process ends. Definition
    // files added later are not seen by a running process.
    static const std::vector<Definition>* const allDefinitions = [] {
        auto* list = new std::vector<Definition>;
        FileSystemPath folder(GetInstallationPath());
        folder.Append(L"Resources/Raster/Types");
        DirectoryCursor cursor;
        // If the folder cannot be opened the list stays empty: no names are listed, and Open finds
        // no type.
        for (bool more = cursor.Open(folder) && cursor.Next(); more; more = cursor.Next()) {
            const FileSystemPath path(cursor.GetPathName());
            if (cursor.IsDirectory() || CompareNoCase(path.GetExtension(), L".json") != 0) continue;
            ComPtr<IFileStream> file;
            ComPtr<IJSONReader> reader;
            Definition definition{path.GetBaseName(), nullptr};
            BString text;
            // The chain stops at the first step that fails, and the file is then left out without
            // an error. Only definitions whose JSON was parsed get into the list, which is why the
            // code below uses json without a null check.
            if (SUCCEEDED(HxCreateInstance(CLSID_FileStream, file)) && SUCCEEDED(file->Open(BString(path.Text()), 1))
                && SUCCEEDED(HxCreateInstance(CLSID_JSONReader, reader)) && SUCCEEDED(reader->put_Stream(query<IStream>(file).get()))
                && SUCCEEDED(reader->get_Text(&text)) && SUCCEEDED(HxCreateInstance(CLSID_JSONObject, definition.json))
                && definition.json->Parse(text) == S_OK)
                list->push_back(definition);
        }
        return list;
    }();
    return *allDefinitions;
}

// Turns a JSON object into a property set, one property per member. An array becomes a list of
// property sets, made by calling this function for each of its objects: "BandProperties": [{…},
// {…}] gives one property that holds two sets. Other values are stored as GetMember delivers them.
ComPtr<IPropertySet> propertiesOf(IJSONObject* json) {
    ComPtr<IPropertySet> set;
    int32_t count = 0;
    if (FAILED(HxCreateInstance(CLSID_PropertySet, set)) || FAILED(json->get_Count(&count))) return set;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (FAILED(json->GetMember(i, &name, value.Out()))) continue;
        if (const auto array = query<IJSONArray>(value.Object())) {
            ComPtr<IArray> list;
            int32_t length = 0;
            if (FAILED(HxCreateInstance(CLSID_ObjectArray, list))) continue;
            array->get_Count(&length);
            for (int32_t j = 0; j < length; ++j) {
                ComPtr<IJSONObject> element;
                // Array elements that are not objects are skipped, so the list can be shorter than
                // the array.
                if (array->GetObject(j, &element, nullptr) == S_OK) list->Add(propertiesOf(element.get()).get());
            }
            value = Variant(list);
        }
        set->SetProperty(name, value);
    }
    return set;
}

class RasterType final : public ComObject<RasterType, IRasterType> {
public:
    // Each Open converts the JSON anew, so a property set on one type does not show up in another.
    // Callers of get_PropertySet share the object's own set, not a copy.
    explicit RasterType(IJSONObject* json) : properties(propertiesOf(json)) {}
    HRESULT get_PropertySet(IPropertySet** result) override { return properties.copyTo(result); }
private:
    ComPtr<IPropertySet> properties;
};

class RasterTypeName final : public ComObject<RasterTypeName, IRasterTypeName, IName> {
public:
    // Any text is accepted here; whether such a type exists is found out by Open.
    HRESULT put_Name(BSTR text) override { name = text; return S_OK; }
    HRESULT put_NameString(BSTR text) override { return put_Name(text); }
    HRESULT get_NameString(BSTR* text) override { return answer(name, text); }
    HRESULT Open(IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return guarded([&]() -> HRESULT {
            // Case is ignored, and the first match wins. The caller owns the reference that
            // detach() hands over.
            for (const Definition& definition : definitions())
                if (CompareNoCase(definition.name, name) == 0)
                    { *object = ComPtr<IRasterType>(makeObject<RasterType>(definition.json.get())).detach(); return S_OK; }
            return DATASET_E_MISSING;
        });
    }
private:
    String name;
};

class RasterTypeEnvironment final : public ComObject<RasterTypeEnvironment, IRasterTypeEnvironment> {
public:
    HRESULT get_RasterTypeNames(IStringArray** names) override {
        RETURN_IF_FAILED(answer(nullptr, names));
        ComPtr<IStringArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
        return guarded([&] {
            for (const Definition& definition : definitions()) list->Add(BString(definition.name));
            *names = list.detach();
        });
    }
    HRESULT get_KeywordAliases(IPropertySet** aliases) override {
        RETURN_IF_FAILED(answer(nullptr, aliases));
        ComPtr<IPropertySet> set;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
        return guarded([&] {
            for (const Definition& definition : definitions()) {
                ComPtr<IJSONArray> list;
                int32_t count = 0;
                // Definitions without aliases are normal and are passed over.
                if (definition.json->GetArray(L"Aliases"_bstr, &list, nullptr) != S_OK) continue;
                list->get_Count(&count);
                for (int32_t i = 0; i < count; ++i) {
                    BString alias;
                    // The alias is the key and the type's name the value: a file A.json with
                    // "Aliases": ["X", "Y"] adds the properties X and Y, both with the value A.
                    if (list->GetString(i, &alias, nullptr) == S_OK) set->SetProperty(alias, Variant(definition.name));
                }
            }
            *aliases = set.detach();
        });
    }
};

// Types that read multidimensional data

class ScientificRasterType final : public ComObject<ScientificRasterType, IScientificRasterType> {
public:
    // Only the pointers are kept, so the texts must outlive the object. The string literals in
    // get_Types do.
    ScientificRasterType(const wchar_t* name, const wchar_t* filter) : name(name), filter(filter) {}
    HRESULT get_Name(BSTR* text) override { return answer(name, text); }
    HRESULT get_FileFilter(BSTR* text) override { return answer(filter, text); }
    HRESULT IsDataSource(VARIANT path, VARIANT_BOOL* is) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, is));
        if (path.vt != VT_BSTR) return E_INVALIDARG;
        const FileSystemPath file(path.bstrVal);
        ComPtr<IGdalIdentification> gdal;
        BString driver;
        // The filter is a list such as ".nc;.nc4", and a file "a.NC4" matches its second entry.
        // The extension is compared first, so GDAL is asked only about files that may fit. A path
        // that does not match is no error: the answer is VARIANT_FALSE with S_OK.
        for (const String& extension : DelimitedList(filter, L";"))
            if (file.Exists() && CompareNoCase(file.GetExtension(), extension) == 0
                && SUCCEEDED(HxCreateInstance(CLSID_GdalIdentification, gdal)) && gdal->Identify(path.bstrVal, &driver) == S_OK)
                *is = VARIANT_TRUE;
        return S_OK;
    }
private:
    const wchar_t *name, *filter;
};

class ScientificRasterTypes final : public ComObject<ScientificRasterTypes, IScientificRasterTypes> {
public:
    HRESULT get_Types(IArray** types) override {
        RETURN_IF_FAILED(answer(nullptr, types));
        ComPtr<IArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
        // Extensions are written with their dot, as GetExtension returns them, and separated by
        // semicolons, as IsDataSource splits them.
        static constexpr const wchar_t* typeTable[][2] = {{L"NetCDF", L".nc;.nc4"},
                                                          {L"HDF", L".hdf;.h4;.h5;.hdf5;.he5"},
                                                          {L"GRIB", L".grb;.grb2;.grib;.grib2"},
                                                          {L"Zarr", L".zarr"}};
        for (const auto& [name, filter] : typeTable)
            RETURN_IF_FAILED(list->Add(ComPtr<IScientificRasterType>(makeObject<ScientificRasterType>(name, filter)).get()));
        *types = list.detach();
        return S_OK;
    }
};

const RegisterClass<RasterTypeName> nameRegistration{CLSID_RasterTypeName, L"RasterTypeName"};
const RegisterClass<RasterTypeEnvironment> environmentRegistration{CLSID_RasterTypeEnvironment, L"RasterTypeEnvironment"};
const RegisterClass<ScientificRasterTypes> scientificRegistration{CLSID_ScientificRasterTypes, L"ScientificRasterTypes"};

}

}
