#include <algorithm>
#include <map>
#include <mutex>
#include "com/answer.h"
#include "com/factory.h"
#include "com/variant.h"
#include "halvex/text.h"
#include "objects/cloud/cloud.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/locations.h"
#include "objects/workspace/names.h"
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {
namespace {

class DataSourceCache final : public ComObject<DataSourceCache, IDataSourceCache> {
public:
    HRESULT put_Limit(int32_t count) override {
        if (count < 0) return E_INVALIDARG;
        limit = size_t(count);
        shorten();
        return S_OK;
    }
    HRESULT Lookup(VARIANT path, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        if (path.vt != VT_BSTR) return E_INVALIDARG;
        const auto found = find(path.bstrVal);
        return found == entries.end() ? S_FALSE : found->second.copyTo(object);
    }
    HRESULT Add(VARIANT path, IUnknown* object) override {
        if (path.vt != VT_BSTR || !object) return E_INVALIDARG;
        return guarded([&] {
            if (const auto old = find(path.bstrVal); old != entries.end()) entries.erase(old);
            entries.emplace_back(path.bstrVal, object);
            shorten();
            return S_OK;
        });
    }
    HRESULT Clear() override { Entries().swap(entries); return S_OK; }
private:
    using Entries = std::vector<std::pair<String, ComPtr<IUnknown>>>;  // oldest first
    Entries::iterator find(const wchar_t* path) {
        return std::find_if(entries.begin(), entries.end(), [&](const auto& entry) { return CompareText(entry.first, path) == 0; });
    }
    void shorten() { if (entries.size() > limit) entries.erase(entries.begin(), entries.end() - std::ptrdiff_t(limit)); }
    size_t limit = 10;
    Entries entries;
};
const RegisterClass<DataSourceCache> registerCache{CLSID_DataSourceCache, L"DataSourceCache"};

class DataSourceContext final : public ComObject<DataSourceContext, IDataSourceContext> {
public:
    HRESULT get_Cache(IDataSourceCache** cache) override { return threadCache().copyTo(cache); }
    HRESULT putref_Cache(IDataSourceCache* cache) override { threadCache() = cache; return S_OK; }
private:
    static ComPtr<IDataSourceCache>& threadCache() {
        thread_local ComPtr<IDataSourceCache> cache;
        return cache;
    }
};
const RegisterClass<DataSourceContext> registerContext{CLSID_DataSourceContext, L"DataSourceContext"};

class PathMap final : public ComObject<PathMap, IPathMap> {
public:
    HRESULT GetNewPath(BSTR key, BSTR* path) override { return find(key, path, &NewLocation::path); }
    HRESULT GetBaseFolder(BSTR key, BSTR* folder) override { return find(key, folder, &NewLocation::baseFolder); }
    HRESULT Record(BSTR key, BSTR newPath, BSTR baseFolder) override {
        if (!key) return E_INVALIDARG;
        return guarded([&] {
            const std::lock_guard guard(content().mutex);
            content().newLocations[key] = {newPath, baseFolder};
            return S_OK;
        });
    }
private:
    struct NewLocation { String path, baseFolder; };
    struct Content { std::mutex mutex; std::map<String, NewLocation> newLocations; };
    static Content& content() {
        static auto* instance = new Content;
        return *instance;
    }
    static HRESULT find(const wchar_t* key, BSTR* text, String NewLocation::* member) {
        if (!text) return E_POINTER;
        *text = nullptr;
        const std::lock_guard guard(content().mutex);
        const auto found = content().newLocations.find(key ? key : L"");
        return found == content().newLocations.end() || (found->second.*member).IsEmpty() ? S_FALSE : answer(found->second.*member, text);
    }
};
const RegisterClass<PathMap> registerPathMap{CLSID_PathMap, L"PathMap"};

class PathRepair final : public ComObject<PathRepair, IPathRepair> {
public:
    // nothing is known about moved data
    HRESULT Repair(BSTR, BSTR* repairedPath) override { return repairedPath ? (*repairedPath = nullptr, S_FALSE) : E_POINTER; }
};
const RegisterClass<PathRepair> registerPathRepair{CLSID_PathRepair, L"PathRepair"};

// "*" and "?", case-insensitive.
bool matches(const wchar_t* name, const wchar_t* pattern) {
    const wchar_t *star = nullptr, *retry = nullptr;
    while (*name) {
        if (*pattern == L'*') { star = pattern++; retry = name; }
        else if (*pattern == L'?' || (*pattern && LowerCase(*pattern) == LowerCase(*name))) { ++pattern; ++name; }
        else if (star) { pattern = star + 1; name = ++retry; }
        else return false;
    }
    while (*pattern == L'*') ++pattern;
    return !*pattern;
}

class FileFinder final : public ComObject<FileFinder, IFileFinder> {
public:
    HRESULT put_Folder(BSTR path) override { folder = path; return restart(); }
    HRESULT put_Pattern(BSTR text) override { pattern = text; return restart(); }
    HRESULT put_Recursive(VARIANT_BOOL value) override { recursive = value; return restart(); }
    HRESULT Next(VARIANT* path) override {
        if (!path) return E_POINTER;
        VariantInit(path);
        return guarded([&]() -> HRESULT {
            if (!searched) {
                search(folder);
                std::sort(paths.begin(), paths.end());
                searched = true;
            }
            if (next == paths.size()) return S_FALSE;
            *path = Variant(static_cast<const wchar_t*>(paths[next++])).Detach();
            return S_OK;
        });
    }
private:
    HRESULT restart() { paths.clear(); next = 0; searched = false; return S_OK; }
    void search(const wchar_t* currentFolder) {
        DirectoryCursor entries;
        for (entries.Open(currentFolder); entries.Next();) {
            if (entries.IsDots()) continue;
            if (!entries.IsDirectory()) {
                if (pattern.IsEmpty() || matches(entries.GetName(), pattern)) paths.emplace_back(entries.GetPathName());
            } else if (recursive) search(String(entries.GetPathName()));
        }
    }
    String folder, pattern;
    bool recursive = false, searched = false;
    StringArray paths;
    size_t next = 0;
};
const RegisterClass<FileFinder> registerFinder{CLSID_FileFinder, L"FileFinder"};

class FileObject final : public ComObject<FileObject, IFileObject, IFileObjectKind, IName> {
public:
    HRESULT put_Path(BSTR newPath) override {
        return guarded([&]() -> HRESULT {
            if (!newPath || !*newPath) return E_INVALIDARG;
            if (!FileSystemPath(newPath).Exists() && !existsInStore(newPath)) return DATASET_E_MISSING;
            path = newPath;
            return S_OK;
        });
    }
    HRESULT get_Path(BSTR* text) override { return answer(path, text); }
    HRESULT get_HasNoFile(VARIANT_BOOL* hasNone) override { return answer(VARIANT_FALSE, hasNone); }
    HRESULT put_NameString(BSTR text) override { return put_Path(text); }
    HRESULT get_NameString(BSTR* text) override { return answer(path, text); }
    HRESULT Open(IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return guarded([&]() -> HRESULT {
            ComPtr<IDatasetOpener> opener;
            ComPtr<IDataset> dataset;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_DatasetOpener, opener));
            RETURN_IF_FAILED(opener->OpenDataset(Variant(static_cast<const wchar_t*>(path)), &dataset));
            return ComPtr<IUnknown>(dataset).copyTo(object);
        });
    }
private:
    static bool existsInStore(BSTR path) {
        const String text = path;
        ComPtr<IRasterCloudStorage> storage;
        VARIANT_BOOL isFile = VARIANT_FALSE, isFolder = VARIANT_FALSE;
        if ((text.Left(4) != L"/vsi" && text.FindNoCase(L".ywq") <= 0) || FAILED(HxCreateInstance(CLSID_RasterCloudStorage, storage)))
            return false;
        storage->FileExists(path, &isFile);
        if (!isFile) storage->FolderExists(path, &isFolder);
        return isFile || isFolder;
    }
    String path;
};
const RegisterClass<FileObject> registerFileObject{CLSID_FileObject, L"FileObject"};

class ConnectionHelper final : public ComObject<ConnectionHelper, IConnectionHelper> {
public:
    HRESULT get_Connection(IUnknown** result) override { return sink.copyTo(result); }
    HRESULT Connect(IWorkspace* workspace, IUnknown* newSink) override {
        if (!workspace || !newSink) return E_INVALIDARG;
        sink = newSink;
        return S_OK;
    }
    HRESULT Disconnect(IWorkspace*) override { sink.reset(); return S_OK; }
private:
    ComPtr<IUnknown> sink;
};
const RegisterClass<ConnectionHelper> registerHelper{CLSID_ConnectionHelper, L"ConnectionHelper"};

}
}

}
