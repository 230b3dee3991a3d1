// One cursor over local and cloud folders.
#pragma once
#include <functional>
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Walks over a folder, local or in a cloud store. filter: for the names of files, as of a RegexFilter; null or empty takes all. Folders
// always come. Texts are good until the next call.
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
// Calls visit for each entry; E_ABORT when it answers false. E_INVALIDARG for a folder that is in no store.
TESSARIN_API HRESULT CrawlCloudStorage(const wchar_t* folder, std::function<bool(const wchar_t* path, bool isFolder)> visit,
                                       const wchar_t* filter);

namespace RasterUtil {

// Adds the names of all rasters in the folder and those below it; with a filter an IFileObject for each file whose name matches.
TESSARIN_API HRESULT QueryDatasets(const wchar_t* folder, const wchar_t* filter, IArray* datasets);

}

}
