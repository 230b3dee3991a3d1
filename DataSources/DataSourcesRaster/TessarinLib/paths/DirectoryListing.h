// A cursor over local and cloud folders.
#pragma once
#include <functional>
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Iterates over a folder, local or in a cloud store. filter: a pattern for file names, as for RegexFilter; null or empty accepts all.
// Folders are always returned. Strings are valid until the next call.
class TESSARIN_API VSIDirectoryCursor {
public:
    VSIDirectoryCursor(const wchar_t* path, const wchar_t* filter);
    ~VSIDirectoryCursor();
    VSIDirectoryCursor(const VSIDirectoryCursor&) = delete;
    VSIDirectoryCursor& operator=(const VSIDirectoryCursor&) = delete;

    void Reset(const wchar_t* path, const wchar_t* filter);
    bool Next();
    const wchar_t* GetName();
    const wchar_t* GetPathName();
    bool IsDirectory();
    bool IsDots();
    bool IsHidden();
    bool IsSystem();
    bool IsCloud();
    bool Close();
private:
    struct State;
    std::unique_ptr<State> state;
};
// Calls visit for each entry; E_ABORT if visit returns false. E_INVALIDARG for a folder that is not in a cloud store.
TESSARIN_API HRESULT CrawlCloudStorage(const wchar_t* folder, std::function<bool(const wchar_t* path, bool isFolder)> visit,
                                       const wchar_t* filter);

namespace RasterUtil {

// Adds the names of all rasters in the folder and its subfolders; with a filter, an IFileObject for each file whose name matches.
TESSARIN_API HRESULT QueryDatasets(const wchar_t* folder, const wchar_t* filter, IArray* datasets);

}

}
