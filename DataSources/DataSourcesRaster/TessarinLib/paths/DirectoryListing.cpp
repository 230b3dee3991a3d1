/*
 * Walks local folders and cloud listings through one cursor and builds two searches on it. Reset
 * picks the source, Next moves to the next entry that passes the filter, and the accessors then
 * describe that entry, so they are meaningful only after Next has returned true. CrawlCloudStorage
 * hands the entries of one cloud folder to a callback. QueryDatasets descends into subfolders,
 * using the cursor when there is a filter and raster workspaces when there is none.
 */
#include "paths/DirectoryListing.h"
#include "paths/CloudRecognition.h"
#include "paths/FolderIterator.h"
#include "paths/Opening.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

// At most one of local and cloud is set. With neither, as after Close or when the lister could not
// be created, advance returns false and the iteration is simply empty.
struct VSIDirectoryCursor::State {
    String currentPath;
    std::unique_ptr<RegexFilter> filter;
    std::unique_ptr<DirectoryCursor> local;
    ComPtr<ICloudLister> cloud;

    bool advance() {
        currentPath = L"";
        if (local) {
            if (!local->Next()) return false;
            currentPath = local->GetPathName();
            return true;
        }
        return cloud && cloud->Next() == S_OK && readPath();
    }
    bool readPath() {
        BString path;
        cloud->get_PathName(&path);
        currentPath = String(path);
        return true;
    }
    // Folders skip the filter so that callers can descend into them. For a path such as
    // "b/a.vrk/", the last character is cut and the filter sees "b/a.vrk".
    bool passes(bool isFolder) const {
        if (!filter || isFolder || filter->Match(ParseFile(currentPath))) return true;
        // a dataset that is a folder of tiles
        return currentPath.FindNoCase(L".vrk/") > 0 && filter->Match(currentPath.Left(currentPath.Length() - 1));
    }
};

VSIDirectoryCursor::VSIDirectoryCursor(const wchar_t* path, const wchar_t* filter) : state(std::make_unique<State>()) {
    Reset(path, filter);
}
VSIDirectoryCursor::~VSIDirectoryCursor() { Close(); }

void VSIDirectoryCursor::Reset(const wchar_t* path, const wchar_t* filter) {
    // Also discards the old filter, so a null filter after an earlier one accepts everything
    // again.
    Close();
    if (RasterUtil::IsCloudStorage(path)) {
        state->cloud = createObject<ICloudLister>(CLSID_CloudLister);
        if (state->cloud) state->cloud->Open(BString(path), 0);
    } else {
        state->local = std::make_unique<DirectoryCursor>();
        state->local->Open(path);
    }
    if (filter && *filter) state->filter = std::make_unique<RegexFilter>(filter);
}

bool VSIDirectoryCursor::Next() {
    while (state->advance())
        if (state->passes(IsDirectory())) return true;
    return false;
}

const wchar_t* VSIDirectoryCursor::GetName() {
    if (state->local) return state->local->GetName();
    if (state->cloud) state->readPath();
    // Kept in the state so that the returned pointer outlives this call. This overwrites the full
    // path, which is why both accessors read it from the lister again first.
    state->currentPath = ParseFile(state->currentPath);
    return state->currentPath;
}

const wchar_t* VSIDirectoryCursor::GetPathName() {
    if (state->local) return state->local->GetPathName();
    if (state->cloud) state->readPath();
    return state->currentPath;
}

bool VSIDirectoryCursor::IsDirectory() {
    return state->local ? state->local->IsDirectory() : state->cloud && state->cloud->IsFolder() == S_OK;
}
bool VSIDirectoryCursor::IsDots() { return state->local ? state->local->IsDots() : state->cloud && state->cloud->IsDots() == S_OK; }
bool VSIDirectoryCursor::IsHidden() { return state->local && state->local->IsHidden(); }
bool VSIDirectoryCursor::IsSystem() { return state->local && state->local->IsSystem(); }
bool VSIDirectoryCursor::IsCloud() { return bool(state->cloud); }

// Replacing the whole state releases the cursor, the lister and the filter together. The object
// stays usable: Reset can open another folder.
bool VSIDirectoryCursor::Close() {
    *state = State();
    return true;
}

HRESULT CrawlCloudStorage(const wchar_t* folder, std::function<bool(const wchar_t* path, bool isFolder)> visit, const wchar_t* filter) {
    VSIDirectoryCursor cursor(folder, filter);
    if (!cursor.IsCloud()) return E_INVALIDARG;
    for (int32_t count = 1; cursor.Next(); ++count) {
        // Cancellation is checked at every tenth entry, before it is visited, so up to nine more
        // visits may follow a request.
        if (count % 10 == 0 && YorbThreading::IsCanceled()) return E_ABORT;
        if (!cursor.IsDots() && !visit(cursor.GetPathName(), cursor.IsDirectory())) return E_ABORT;
    }
    return S_OK;
}

namespace RasterUtil {

namespace {

// Descends depth first with the same filter. A file object that cannot be made or given its path
// is skipped, but a failing Add ends the whole search.
HRESULT queryFiles(const wchar_t* folder, const wchar_t* filter, IArray* datasets) {
    VSIDirectoryCursor cursor(folder, filter);
    while (cursor.Next()) {
        if (cursor.IsDots() || (!cursor.IsCloud() && (cursor.IsHidden() || cursor.IsSystem()))) continue;
        // A copy, because the cursor's string is valid only until the next call.
        const String path = cursor.GetPathName();
        if (cursor.IsDirectory()) {
            RETURN_IF_FAILED(queryFiles(path, filter, datasets));
            continue;
        }
        const auto file = createObject<IFileObject>(CLSID_FileObject);
        if (file && SUCCEEDED(file->put_Path(BString(path)))) RETURN_IF_FAILED(datasets->Add(file.get()));
    }
    return S_OK;
}

}

HRESULT QueryDatasets(const wchar_t* folder, const wchar_t* filter, IArray* datasets) {
    if (!folder || !datasets) return E_INVALIDARG;
    if (filter && *filter) return queryFiles(folder, filter, datasets);
    ComPtr<IWorkspace> workspace;
    ComPtr<IEnumDatasetName> names;
    CreateRasterWorkspace(AppendFile(folder, L"x"), &workspace);
    if (!workspace) return E_FAIL;
    RETURN_IF_FAILED(workspace->get_DatasetNames(norvDatasetTypeRaster, &names));
    for (ComPtr<IDatasetName> name; names && names->Next(&name) == S_OK && name;) RETURN_IF_FAILED(datasets->Add(name.get()));
    DirectoryCursor cursor;
    cursor.Open(folder);
    while (cursor.Next())
        if (cursor.IsDirectory() && !cursor.IsDots()) RETURN_IF_FAILED(QueryDatasets(cursor.GetPathName(), nullptr, datasets));
    return S_OK;
}

}

}
