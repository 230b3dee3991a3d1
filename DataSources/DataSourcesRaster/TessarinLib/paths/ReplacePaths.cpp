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
            if (const wchar_t own = separatorOf(path), wanted = separatorOf(pair.to); own != wanted) rest.Replace(own, wanted);
            result = pair.to + rest;
            return true;
        }
        if (String changed = path; isMRF && replaceAll(changed, pair) > 0) {
            result = changed;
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
    BString repaired;
    const HRESULT found = repairer->Repair(BString(path), &repaired);
    RETURN_IF_FAILED(found);
    if (found != S_OK) return S_FALSE;
    result = String(repaired);
    return rewrite(pairs, String(repaired), result) ? S_OK : S_FALSE;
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
        if (made.contains(object)) return S_FALSE;  // is itself a replacement
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        const HRESULT result = open.enter(object, [&] {
            ComPtr<IUnknown> made;
            const HRESULT replaced = replace(object, replacement ? &made : nullptr);
            if (made) replacements.emplace(identity.get(), made);
            return replaced;
        });
        if (const auto known = replacements.find(identity.get()); replacement && known != replacements.end())
            ComPtr<IUnknown>(known->second).copyTo(replacement);
        return result;
    }

private:
    HRESULT replace(IUnknown* object, IUnknown** replacement) {
        int32_t count = 0;
        const auto functionTemplate = query<IFunctionTemplate>(object);
        if (const auto variable = query<IRasterFunctionVariable>(object); variable && !functionTemplate)
            if (const auto value = valueOf(variable.get())) {
                ComPtr<IUnknown> changed;
                const HRESULT visited = visit(value.get(), &changed);
                if (visited == S_OK && changed) variable->put_Value(Variant(changed));
                return visited;
            }
        if (const auto own = query<ISelfRewritingPaths>(object); own && own->ReplacePaths(oldPaths, newPaths) == S_OK) ++count;

        if (const auto dataset = query<IFunctionRasterDataset>(object)) return visitComputed(dataset.get(), count, replacement);
        // stored arguments contain dataset names; a name without a function only refers to a file
        if (const auto name = query<IFunctionRasterDatasetName>(object)) {
            ComPtr<IRasterFunction> function;
            name->get_Function(&function);
            if (function) return visitComputed(name.get(), count, replacement);
        }
        if (functionTemplate) {
            ComPtr<IUnknown> arguments, changed;
            functionTemplate->get_Arguments(&arguments);
            if (arguments && visit(arguments.get(), &changed) == S_OK) {
                ++count;
                if (changed) functionTemplate->put_Arguments(changed.get());
            }
        }
        if (const auto array = query<IArray>(object)) {
            const auto elements = query<IArrayReplace>(object);
            eachElement(array.get(), [&](int32_t index, IUnknown* element) {
                ComPtr<IUnknown> changed;
                if (visit(element, &changed) != S_OK) return;
                ++count;
                if (changed && elements) elements->Replace(index, changed.get());
            });
            return answer(count);
        }
        if (const auto arguments = query<IRasterFunctionArguments>(object)) return answer(count + visitArguments(arguments.get()));
        if (const auto properties = query<IPropertySet>(object)) {
            eachObjectProperty(properties.get(), [&](const BString& name, IUnknown* value) {
                ComPtr<IUnknown> changed;
                if (visit(value, &changed) != S_OK) return;
                ++count;
                if (changed) properties->SetProperty(name, Variant(changed));
            });
            return answer(count);
        }
        if (const auto members = membersOf(object)) return visitMembers(object, members.get());
        if (const auto dataset = datasetOfRaster(object)) return visitDatasetOfRaster(object, dataset.get(), count, replacement);
        if (const auto holder = query<INameHolder>(object)) {
            ComPtr<IName> name;
            ComPtr<IUnknown> changed;
            holder->get_Name(&name);
            if (name && visit(name.get(), &changed) == S_OK) {
                ++count;
                if (replacement && query<IDatasetName>(changed)) {
                    holder->putref_Name(query<IName>(changed).get());
                    returnObject(object, replacement);
                }
            }
        }
        if (const auto dataset = query<IDataset>(object)) {
            ComPtr<IName> name;
            ComPtr<IUnknown> changed, opened;
            dataset->get_FullName(&name);
            if (name && visit(name.get(), &changed) == S_OK && changed && replacement)
                if (const auto renamed = query<IName>(changed); renamed && SUCCEEDED(renamed->Open(&opened)) && query<IDataset>(opened)) {
                    made.add(opened.get());
                    returnObject(opened.get(), replacement);
                    ++count;
                }
        }
        if (query<IDatasetName>(object)) {
            ComPtr<IUnknown> changed;
            const HRESULT renamed = rename(object, changed);
            RETURN_IF_FAILED(renamed);
            if (renamed == S_OK && changed && replacement) {
                returnObject(changed.get(), replacement);
                return S_OK;
            }
            if (renamed == S_OK) ++count;
        }
        return answer(count);
    }

    static void returnObject(IUnknown* object, IUnknown** out) { ComPtr<IUnknown>(object).copyTo(out); }
    static HRESULT answer(int32_t count) { return count > 0 ? S_OK : S_FALSE; }

    template <class DatasetOrName> HRESULT visitComputed(DatasetOrName* dataset, int32_t count, IUnknown** replacement) {
        ComPtr<IUnknown> arguments, changed;
        ComPtr<IRasterFunction> function;
        dataset->get_Arguments(&arguments);
        dataset->get_Function(&function);
        const bool inArguments = arguments && visit(arguments.get(), &changed) == S_OK;
        const bool inTemplate = query<IFunctionTemplate>(function) && visit(function.get(), nullptr) == S_OK;
        // binds the function again, otherwise the old files would still be read
        if (inArguments || inTemplate) dataset->put_Arguments(changed ? changed.get() : arguments.get());
        count += inArguments + inTemplate;
        if (replacement) returnObject(dataset, replacement);
        return answer(count);
    }

    // A raster keeps the dataset for which it was created: it is replaced by another one with its settings.
    HRESULT visitDatasetOfRaster(IUnknown* raster, IRasterDataset* dataset, int32_t count, IUnknown** replacement) {
        ComPtr<IUnknown> changed;
        const HRESULT visited = visit(dataset, &changed);
        const auto moved = query<IRasterDataset2>(changed);
        if (visited != S_OK || !moved || !replacement || sameObject(moved.get(), dataset)) return visited == S_OK ? S_OK : answer(count);
        ComPtr<IRaster> other;
        RETURN_IF_FAILED(moved->CreateFullRaster(&other));
        const auto settings = query<IRasterImpl>(other);
        if (settings) RETURN_IF_FAILED(settings->CopyProperties(query<IRaster>(raster).get()));
        made.add(other.get());
        returnObject(other.get(), replacement);
        return S_OK;
    }

    int32_t visitArguments(IRasterFunctionArguments* arguments) {
        int32_t count = 0;
        const bool isFirst = !rewritten.contains(arguments);
        if (const auto cached = query<ICachedFunctionArguments>(arguments); cached && cacheLocations && isFirst) {
            ComPtr<IName> location, moved;
            String path, changed;
            if (SUCCEEDED(cached->get_CacheLocation(&location)) && location && SUCCEEDED(ConvertCacheLocationToPath(location.get(), path))
                && rewriteOrRepair(pairs, path, repair, changed) == S_OK && SUCCEEDED(ConvertCachePathToLocation(changed, &moved))) {
                cached->put_CacheLocation(moved.get());
                rewritten.add(arguments);
                ++count;
            }
        }
        if (const auto several = query<IRastersFunctionArguments>(arguments)) {
            ComPtr<IUnknown> rasters, changed;
            several->get_Rasters(&rasters);
            if (rasters && visit(rasters.get(), &changed) == S_OK) {
                ++count;
                if (changed) several->put_Rasters(changed.get());
            }
        }
        if (const auto single = query<IPathFunctionArguments>(arguments)) {
            Variant path;
            String changed;
            if (SUCCEEDED(single->get_Path(&path)) && path.IsText() && isFirst
                && rewriteOrRepair(pairs, path.Text(), repair, changed) == S_OK) {
                single->put_Path(Variant(static_cast<const wchar_t*>(changed)));
                rewritten.add(arguments);
                ++count;
            }
        }
        eachObjectArgument(arguments, [&](const BString& name, IUnknown* value) {
            ComPtr<IUnknown> changed;
            if (visit(value, &changed) != S_OK) return;
            ++count;
            if (changed) arguments->PutValue(name, Variant(changed));
        });
        return count;
    }

    HRESULT visitMembers(IUnknown* raster, IArray* members) {
        eachElement(members, [&](int32_t, IUnknown* member) {
            ComPtr<IName> name;
            ComPtr<IUnknown> changed;
            if (const auto item = query<IRasterSourceItem>(member)) item->get_DatasetName(&name);
            if (!name || visit(name.get(), &changed) != S_OK || !query<IRasterDatasetName>(changed)) return;
            if (const auto holder = query<INameHolder>(member)) holder->putref_Name(query<IName>(changed).get());
        });
        return query<IRasterSources>(raster)->put_Sources(members);
    }

    // Renames a dataset. The workspace name inside it changes as long as the kind of workspace remains the same.
    HRESULT rename(IUnknown* object, ComPtr<IUnknown>& result) {
        const auto name = query<IDatasetName>(object);
        ComPtr<IWorkspaceName> workspace;
        name->get_WorkspaceName(&workspace);
        if (!workspace) return E_FAIL;
        if (rewritten.contains(workspace.get())) return S_FALSE;
        BString folderText, insideText;
        workspace->get_PathName(&folderText);
        name->get_Name(&insideText);
        const String folder(folderText), inside(insideText);
        if (String moved; !folder.IsEmpty() && !RasterUtil::IsMRFString(inside) && rewriteFolder(folder, moved)) {
            if (!keepsKind(workspace.get(), moved)) return newName(object, AppendFile(moved, inside), result);
            rewritten.add(workspace.get());
            workspace->put_PathName(BString(moved));
            if (const auto text = query<IName>(workspace)) text->put_NameString(BString(String().Format(L"Raster Workspace = %s;", moved)));
            result = object;
            return S_OK;
        }
        BString complete;
        String moved;
        RasterUtil::GetCompleteName(query<IName>(object).get(), &complete);
        if (complete.IsEmpty()) return S_FALSE;
        HRESULT found = rewriteOrRepair(pairs, String(complete), repair, moved);
        if (const String file = outerFile(String(complete)); found == S_FALSE && !file.IsEmpty()) {
            String elsewhere;
            found = rewriteOrRepair(pairs, file, repair, elsewhere);
            const int32_t at = String(complete).Find(file);
            if (found == S_OK && at >= 0 && !rewritten.contains(object)) {  // only the string contains the location of the image
                rewritten.add(object);
                name->put_Name(BString(String(complete).Left(at) + elsewhere + String(complete).Mid(at + file.Length())));
                result = object;
                return S_OK;
            }
        }
        if (found != S_OK) return found;
        return newName(object, moved, result);
    }

    bool rewriteFolder(const String& folder, String& moved) const {  // entries may end in a separator, folders never do
        if (rewriteOrRepair(pairs, folder, repair, moved) == S_OK) return true;
        String closed = folder;
        CheckTrailingSlash(closed, nullptr);
        if (!rewrite(pairs, closed, moved)) return false;
        RemoveTrailingSlash(moved);
        return true;
    }

    static bool keepsKind(IWorkspaceName* workspace, const String& moved) {
        BString factory, path;
        workspace->get_WorkspaceFactoryProgID(&factory);
        workspace->get_PathName(&path);
        if (factory.IsEmpty() || CompareNoCase(factory, L"norvDataSourcesRaster.RasterWorkspaceFactory") == 0)
            return !isDatabase(FileSystemPath(moved).GetExtension());
        const String extension = FileSystemPath(static_cast<const wchar_t*>(path)).GetExtension();
        return isDatabase(extension) && FileSystemPath(moved).GetExtension().CompareNoCase(extension) == 0;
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
        made.add(name.get());
        result = name;
        return S_OK;
    }

    IStringArray *oldPaths, *newPaths;
    bool cacheLocations, repair;
    std::vector<PathPair> pairs;
    ObjectSet rewritten;  // workspace names and arguments that were changed in place
    ObjectSet made;  // objects that have replaced others
    VisitedObjects open;
    std::map<IUnknown*, ComPtr<IUnknown>> replacements;  // of objects that `open` keeps
};

}

HRESULT ReplacePath(IStringArray* oldPaths, IStringArray* newPaths, const wchar_t* path, BSTR* newPath, int16_t repair) {
    if (!oldPaths || !newPaths || !path || !*path) return E_INVALIDARG;
    if (!newPath) return E_POINTER;
    std::vector<PathPair> pairs;
    String result;
    RETURN_IF_FAILED(pairsOf(oldPaths, newPaths, pairs));
    const HRESULT rewritten = rewriteOrRepair(pairs, String(path), repair != 0, result);
    RETURN_IF_FAILED(rewritten);
    *newPath = result.ToBSTR();
    return rewritten;
}

namespace RasterUtil {

HRESULT ReplaceDatasetPaths(IUnknown* object, IUnknown** replacement, IStringArray* oldPaths, IStringArray* newPaths, int16_t cacheLocation,
                            int16_t repair) {
    if (replacement) *replacement = nullptr;
    PathWalk walk(oldPaths, newPaths, cacheLocation != 0, repair != 0);
    RETURN_IF_FAILED(walk.begin());
    ComPtr<IUnknown> changed;
    const HRESULT result = walk.visit(object, replacement ? &changed : nullptr);
    if (replacement && SUCCEEDED(result)) changed.copyTo(replacement);
    return result;
}

void MatchTrailingSlash(IStringArray* oldPaths, IStringArray* newPaths) {
    std::vector<PathPair> pairs;
    if (FAILED(pairsOf(oldPaths, newPaths, pairs))) return;
    const auto isClosed = [](const String& path) { return path[path.Length() - 1] == separatorOf(path); };
    for (size_t i = 0; i < pairs.size(); ++i) {
        auto& [from, to] = pairs[i];
        if (from.IsEmpty() || to.IsEmpty() || isClosed(from) == isClosed(to)) continue;
        String& open = isClosed(from) ? to : from;
        CheckTrailingSlash(open, nullptr);
        (isClosed(to) && &open == &to ? newPaths : oldPaths)->put_Element(int32_t(i), BString(open));
    }
}

}

}
