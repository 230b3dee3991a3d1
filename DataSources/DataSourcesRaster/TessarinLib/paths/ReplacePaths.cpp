#include "paths/ReplacePaths.h"
#include <map>
#include "paths/ObjectGraph.h"
#include "paths/Opening.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "util/DatasetNames.h"

inline namespace tessarin {

namespace {

struct PathPair { String from, to; };

HRESULT pairsOf(IStringArray* oldPaths, IStringArray* newPaths, std::vector<PathPair>& pairs) {
    int32_t count = 0, newCount = 0;
    if (!oldPaths || !newPaths || FAILED(oldPaths->get_Count(&count)) || FAILED(newPaths->get_Count(&newCount)) || count != newCount)
        return E_INVALIDARG;
    for (int32_t i = 0; i < count; ++i) {
        BString from, to;
        RETURN_IF_FAILED(oldPaths->get_Element(i, &from));
        RETURN_IF_FAILED(newPaths->get_Element(i, &to));
        pairs.push_back({String(from), String(to)});
    }
    return S_OK;
}

wchar_t separatorOf(const String& path) { return path.Find(L'/') >= 0 ? L'/' : L'\\'; }

int32_t replaceAll(String& text, const PathPair& pair) {
    int32_t count = 0;
    for (int32_t at = 0; (at = text.FindNoCase(pair.from, at)) >= 0; at += pair.to.Length(), ++count)
        text = text.Left(at) + pair.to + text.Mid(at + pair.from.Length());
    return count;
}

bool rewrite(const std::vector<PathPair>& pairs, const String& path, String& result) {
    const bool isMRF = RasterUtil::IsMRFString(path);
    for (const PathPair& pair : pairs) {
        if (pair.from.IsEmpty()) continue;
        if (pair.from == L"*") {
            result = pair.to;
            return true;
        }
        if (path.BeginsWithNoCase(pair.from)) {
            String rest = path.Mid(pair.from.Length());
            if (const wchar_t from = separatorOf(path), to = separatorOf(pair.to); from != to) rest.Replace(from, to);
            result = pair.to + rest;
            return true;
        }
        if (String newPath = path; isMRF && replaceAll(newPath, pair) > 0) {
            result = newPath;
            return true;
        }
    }
    return false;
}

// S_FALSE: no pair matched; `result` is then the path, repaired if requested.
HRESULT rewriteOrRepair(const std::vector<PathPair>& pairs, const String& path, bool repair, String& result) {
    result = path;
    if (rewrite(pairs, path, result)) return S_OK;
    if (!repair) return S_FALSE;
    const auto repairer = createObject<IPathRepair>(CLSID_PathRepair);
    if (!repairer) return E_OUTOFMEMORY;
    BString repairedPath;
    const HRESULT status = repairer->Repair(BString(path), &repairedPath);
    RETURN_IF_FAILED(status);
    if (status != S_OK) return S_FALSE;
    result = String(repairedPath);
    return rewrite(pairs, String(repairedPath), result) ? S_OK : S_FALSE;
}

class ObjectSet {  // keeps references: a freed address could be used for another object
public:
    void add(IUnknown* object) {
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        objects.emplace(identity.get(), identity);
    }
    bool contains(IUnknown* object) const { return objects.contains(query<IUnknown>(object).get()); }

private:
    std::map<IUnknown*, ComPtr<IUnknown>> objects;
};

class PathWalk {
public:
    PathWalk(IStringArray* oldPaths, IStringArray* newPaths, bool cacheLocations, bool repair)
        : oldPaths(oldPaths), newPaths(newPaths), cacheLocations(cacheLocations), repair(repair) {}

    HRESULT begin() { return pairsOf(oldPaths, newPaths, pairs); }

    // S_OK: something was rewritten; `replacement` then replaces the object if it is set.
    HRESULT visit(IUnknown* object, IUnknown** replacement) {
        if (!object) return E_INVALIDARG;
        if (replacement) *replacement = nullptr;
        if (newObjects.contains(object)) return S_FALSE;  // is itself a replacement
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        const HRESULT result = visitedObjects.enter(object, [&] {
            ComPtr<IUnknown> newObject;
            const HRESULT status = replace(object, replacement ? &newObject : nullptr);
            if (newObject) replacements.emplace(identity.get(), newObject);
            return status;
        });
        if (const auto entry = replacements.find(identity.get()); replacement && entry != replacements.end())
            ComPtr<IUnknown>(entry->second).copyTo(replacement);
        return result;
    }

private:
    HRESULT replace(IUnknown* object, IUnknown** replacement) {
        int32_t count = 0;
        const auto functionTemplate = query<IFunctionTemplate>(object);
        if (const auto variable = query<IRasterFunctionVariable>(object); variable && !functionTemplate)
            if (const auto value = valueOf(variable.get())) {
                ComPtr<IUnknown> newObject;
                const HRESULT status = visit(value.get(), &newObject);
                if (status == S_OK && newObject) variable->put_Value(Variant(newObject));
                return status;
            }
        if (const auto support = query<ISelfRewritingPaths>(object); support && support->ReplacePaths(oldPaths, newPaths) == S_OK) ++count;

        if (const auto dataset = query<IFunctionRasterDataset>(object)) return visitComputed(dataset.get(), count, replacement);
        // stored arguments contain dataset names; a name without a function only refers to a file
        if (const auto name = query<IFunctionRasterDatasetName>(object)) {
            ComPtr<IRasterFunction> function;
            name->get_Function(&function);
            if (function) return visitComputed(name.get(), count, replacement);
        }
        if (functionTemplate) {
            ComPtr<IUnknown> arguments, newObject;
            functionTemplate->get_Arguments(&arguments);
            if (arguments && visit(arguments.get(), &newObject) == S_OK) {
                ++count;
                if (newObject) functionTemplate->put_Arguments(newObject.get());
            }
        }
        if (const auto array = query<IArray>(object)) {
            const auto elements = query<IArrayReplace>(object);
            eachElement(array.get(), [&](int32_t index, IUnknown* element) {
                ComPtr<IUnknown> newObject;
                if (visit(element, &newObject) != S_OK) return;
                ++count;
                if (newObject && elements) elements->Replace(index, newObject.get());
            });
            return answer(count);
        }
        if (const auto arguments = query<IRasterFunctionArguments>(object)) return answer(count + visitArguments(arguments.get()));
        if (const auto properties = query<IPropertySet>(object)) {
            eachObjectProperty(properties.get(), [&](const BString& name, IUnknown* value) {
                ComPtr<IUnknown> newObject;
                if (visit(value, &newObject) != S_OK) return;
                ++count;
                if (newObject) properties->SetProperty(name, Variant(newObject));
            });
            return answer(count);
        }
        if (const auto members = membersOf(object)) return visitMembers(object, members.get());
        if (const auto dataset = datasetOfRaster(object)) return visitDatasetOfRaster(object, dataset.get(), count, replacement);
        if (const auto holder = query<INameHolder>(object)) {
            ComPtr<IName> name;
            ComPtr<IUnknown> newObject;
            holder->get_Name(&name);
            if (name && visit(name.get(), &newObject) == S_OK) {
                ++count;
                if (replacement && query<IDatasetName>(newObject)) {
                    holder->putref_Name(query<IName>(newObject).get());
                    returnObject(object, replacement);
                }
            }
        }
        if (const auto dataset = query<IDataset>(object)) {
            ComPtr<IName> name;
            ComPtr<IUnknown> newObject, result;
            dataset->get_FullName(&name);
            if (name && visit(name.get(), &newObject) == S_OK && newObject && replacement)
                if (const auto target = query<IName>(newObject); target && SUCCEEDED(target->Open(&result)) && query<IDataset>(result)) {
                    newObjects.add(result.get());
                    returnObject(result.get(), replacement);
                    ++count;
                }
        }
        if (query<IDatasetName>(object)) {
            ComPtr<IUnknown> newObject;
            const HRESULT status = rename(object, newObject);
            RETURN_IF_FAILED(status);
            if (status == S_OK && newObject && replacement) {
                returnObject(newObject.get(), replacement);
                return S_OK;
            }
            if (status == S_OK) ++count;
        }
        return answer(count);
    }

    static void returnObject(IUnknown* object, IUnknown** out) { ComPtr<IUnknown>(object).copyTo(out); }
    static HRESULT answer(int32_t count) { return count > 0 ? S_OK : S_FALSE; }

    template <class DatasetOrName> HRESULT visitComputed(DatasetOrName* dataset, int32_t count, IUnknown** replacement) {
        ComPtr<IUnknown> arguments, newObject;
        ComPtr<IRasterFunction> function;
        dataset->get_Arguments(&arguments);
        dataset->get_Function(&function);
        const bool inArguments = arguments && visit(arguments.get(), &newObject) == S_OK;
        const bool inTemplate = query<IFunctionTemplate>(function) && visit(function.get(), nullptr) == S_OK;
        // binds the function again, otherwise the old files would still be read
        if (inArguments || inTemplate) dataset->put_Arguments(newObject ? newObject.get() : arguments.get());
        count += inArguments + inTemplate;
        if (replacement) returnObject(dataset, replacement);
        return answer(count);
    }

    // A raster keeps the dataset for which it was created: it is replaced by another one with its settings.
    HRESULT visitDatasetOfRaster(IUnknown* raster, IRasterDataset* dataset, int32_t count, IUnknown** replacement) {
        ComPtr<IUnknown> newObject;
        const HRESULT status = visit(dataset, &newObject);
        const auto target = query<IRasterDataset2>(newObject);
        if (status != S_OK || !target || !replacement || sameObject(target.get(), dataset)) return status == S_OK ? S_OK : answer(count);
        ComPtr<IRaster> newRaster;
        RETURN_IF_FAILED(target->CreateFullRaster(&newRaster));
        const auto settings = query<IRasterImpl>(newRaster);
        if (settings) RETURN_IF_FAILED(settings->CopyProperties(query<IRaster>(raster).get()));
        newObjects.add(newRaster.get());
        returnObject(newRaster.get(), replacement);
        return S_OK;
    }

    int32_t visitArguments(IRasterFunctionArguments* arguments) {
        int32_t count = 0;
        const bool isFirst = !changedObjects.contains(arguments);
        if (const auto cache = query<ICachedFunctionArguments>(arguments); cache && cacheLocations && isFirst) {
            ComPtr<IName> location, newLocation;
            String path, newPath;
            if (SUCCEEDED(cache->get_CacheLocation(&location)) && location && SUCCEEDED(ConvertCacheLocationToPath(location.get(), path))
                && rewriteOrRepair(pairs, path, repair, newPath) == S_OK && SUCCEEDED(ConvertCachePathToLocation(newPath, &newLocation))) {
                cache->put_CacheLocation(newLocation.get());
                changedObjects.add(arguments);
                ++count;
            }
        }
        if (const auto rasterArguments = query<IRastersFunctionArguments>(arguments)) {
            ComPtr<IUnknown> rasters, newObject;
            rasterArguments->get_Rasters(&rasters);
            if (rasters && visit(rasters.get(), &newObject) == S_OK) {
                ++count;
                if (newObject) rasterArguments->put_Rasters(newObject.get());
            }
        }
        if (const auto pathArguments = query<IPathFunctionArguments>(arguments)) {
            Variant path;
            String newPath;
            if (SUCCEEDED(pathArguments->get_Path(&path)) && path.IsText() && isFirst
                && rewriteOrRepair(pairs, path.Text(), repair, newPath) == S_OK) {
                pathArguments->put_Path(Variant(static_cast<const wchar_t*>(newPath)));
                changedObjects.add(arguments);
                ++count;
            }
        }
        eachObjectArgument(arguments, [&](const BString& name, IUnknown* value) {
            ComPtr<IUnknown> newObject;
            if (visit(value, &newObject) != S_OK) return;
            ++count;
            if (newObject) arguments->PutValue(name, Variant(newObject));
        });
        return count;
    }

    HRESULT visitMembers(IUnknown* raster, IArray* members) {
        eachElement(members, [&](int32_t, IUnknown* member) {
            ComPtr<IName> name;
            ComPtr<IUnknown> newObject;
            if (const auto item = query<IRasterSourceItem>(member)) item->get_DatasetName(&name);
            if (!name || visit(name.get(), &newObject) != S_OK || !query<IRasterDatasetName>(newObject)) return;
            if (const auto holder = query<INameHolder>(member)) holder->putref_Name(query<IName>(newObject).get());
        });
        return query<IRasterSources>(raster)->put_Sources(members);
    }

    // Renames a dataset. The workspace name inside it changes as long as the kind of workspace remains the same.
    HRESULT rename(IUnknown* object, ComPtr<IUnknown>& result) {
        const auto name = query<IDatasetName>(object);
        ComPtr<IWorkspaceName> workspace;
        name->get_WorkspaceName(&workspace);
        if (!workspace) return E_FAIL;
        if (changedObjects.contains(workspace.get())) return S_FALSE;
        BString folderText, nameText;
        workspace->get_PathName(&folderText);
        name->get_Name(&nameText);
        const String folder(folderText), datasetName(nameText);
        if (String path; !folder.IsEmpty() && !RasterUtil::IsMRFString(datasetName) && rewriteFolder(folder, path)) {
            if (!keepsKind(workspace.get(), path)) return newName(object, AppendFile(path, datasetName), result);
            changedObjects.add(workspace.get());
            workspace->put_PathName(BString(path));
            if (const auto text = query<IName>(workspace)) text->put_NameString(BString(String().Format(L"Raster Workspace = %s;", path)));
            result = object;
            return S_OK;
        }
        BString fullName;
        String newPath;
        RasterUtil::GetCompleteName(query<IName>(object).get(), &fullName);
        if (fullName.IsEmpty()) return S_FALSE;
        HRESULT status = rewriteOrRepair(pairs, String(fullName), repair, newPath);
        if (const String file = outerFile(String(fullName)); status == S_FALSE && !file.IsEmpty()) {
            String newFile;
            status = rewriteOrRepair(pairs, file, repair, newFile);
            const int32_t at = String(fullName).Find(file);
            if (status == S_OK && at >= 0 && !changedObjects.contains(object)) {  // only the string contains the location of the image
                changedObjects.add(object);
                name->put_Name(BString(String(fullName).Left(at) + newFile + String(fullName).Mid(at + file.Length())));
                result = object;
                return S_OK;
            }
        }
        if (status != S_OK) return status;
        return newName(object, newPath, result);
    }

    bool rewriteFolder(const String& folder, String& newFolder) const {  // entries may end in a separator, folders never do
        if (rewriteOrRepair(pairs, folder, repair, newFolder) == S_OK) return true;
        String slashedFolder = folder;
        CheckTrailingSlash(slashedFolder, nullptr);
        if (!rewrite(pairs, slashedFolder, newFolder)) return false;
        RemoveTrailingSlash(newFolder);
        return true;
    }

    static bool keepsKind(IWorkspaceName* workspace, const String& newFolder) {
        BString factory, path;
        workspace->get_WorkspaceFactoryProgID(&factory);
        workspace->get_PathName(&path);
        if (factory.IsEmpty() || CompareNoCase(factory, L"norvDataSourcesRaster.RasterWorkspaceFactory") == 0)
            return !isDatabase(FileSystemPath(newFolder).GetExtension());
        const String extension = FileSystemPath(static_cast<const wchar_t*>(path)).GetExtension();
        return isDatabase(extension) && FileSystemPath(newFolder).GetExtension().CompareNoCase(extension) == 0;
    }
    static bool isDatabase(const String& extension) {
        const workspaces::WorkspaceKind* kind = workspaces::findKindOfPath(extension);
        return kind && kind->splitsPaths;
    }

    HRESULT newName(IUnknown* object, const String& path, ComPtr<IUnknown>& result) {
        norvDatasetType type = norvDatasetTypeOther;
        if (query<IRasterDatasetName>(object)) type = norvDatasetTypeRaster;
        else query<IDatasetName>(object)->get_Type(&type);
        ComPtr<IName> name;
        RETURN_IF_FAILED(RasterUtil::GetDatasetName(type, path, &name));
        newObjects.add(name.get());
        result = name;
        return S_OK;
    }

    IStringArray *oldPaths, *newPaths;
    bool cacheLocations, repair;
    std::vector<PathPair> pairs;
    ObjectSet changedObjects;  // workspace names and arguments that were changed in place
    ObjectSet newObjects;  // objects that have replaced others
    VisitedObjects visitedObjects;
    std::map<IUnknown*, ComPtr<IUnknown>> replacements;  // of objects that `visitedObjects` keeps
};

}

HRESULT ReplacePath(IStringArray* oldPaths, IStringArray* newPaths, const wchar_t* path, BSTR* newPath, int16_t repair) {
    if (!oldPaths || !newPaths || !path || !*path) return E_INVALIDARG;
    if (!newPath) return E_POINTER;
    std::vector<PathPair> pairs;
    String result;
    RETURN_IF_FAILED(pairsOf(oldPaths, newPaths, pairs));
    const HRESULT status = rewriteOrRepair(pairs, String(path), repair != 0, result);
    RETURN_IF_FAILED(status);
    *newPath = result.ToBSTR();
    return status;
}

namespace RasterUtil {

HRESULT ReplaceDatasetPaths(IUnknown* object, IUnknown** replacement, IStringArray* oldPaths, IStringArray* newPaths, int16_t cacheLocation,
                            int16_t repair) {
    if (replacement) *replacement = nullptr;
    PathWalk walk(oldPaths, newPaths, cacheLocation != 0, repair != 0);
    RETURN_IF_FAILED(walk.begin());
    ComPtr<IUnknown> newObject;
    const HRESULT result = walk.visit(object, replacement ? &newObject : nullptr);
    if (replacement && SUCCEEDED(result)) newObject.copyTo(replacement);
    return result;
}

void MatchTrailingSlash(IStringArray* oldPaths, IStringArray* newPaths) {
    std::vector<PathPair> pairs;
    if (FAILED(pairsOf(oldPaths, newPaths, pairs))) return;
    const auto hasTrailingSlash = [](const String& path) { return path[path.Length() - 1] == separatorOf(path); };
    for (size_t i = 0; i < pairs.size(); ++i) {
        auto& [from, to] = pairs[i];
        if (from.IsEmpty() || to.IsEmpty() || hasTrailingSlash(from) == hasTrailingSlash(to)) continue;
        String& path = hasTrailingSlash(from) ? to : from;
        CheckTrailingSlash(path, nullptr);
        (hasTrailingSlash(to) && &path == &to ? newPaths : oldPaths)->put_Element(int32_t(i), BString(path));
    }
}

}

}
