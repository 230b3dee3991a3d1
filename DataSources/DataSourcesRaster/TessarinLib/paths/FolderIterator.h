// Iterating over the rasters in folders, and filtering names.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// "*.tif;scene_??.img", or "REGEX:" and a regular expression; case-insensitive. An empty pattern matches nothing.
class TESSARIN_API RegexFilter {
public:
    explicit RegexFilter(const wchar_t* pattern);
    ~RegexFilter();
    bool Match(const wchar_t* name) const;  // the whole name
private:
    void Close();
    std::shared_ptr<const void> expression;
};

// Returns the paths of rasters in folders, one after the other.
class TESSARIN_API FolderIterator {
public:
    FolderIterator();
    virtual ~FolderIterator();
    FolderIterator(const FolderIterator&) = delete;
    FolderIterator& operator=(const FolderIterator&) = delete;

    // paths: of folders and single files. With `sort`, all entries of a folder are returned, in sorted order, even with rastersOnly.
    HRESULT Reset(IStringArray* paths, IFolderSort* sort = nullptr, bool recursive = false, bool timeStamps = false,
                  bool rastersOnly = true);
    HRESULT Next(String& path);  // S_FALSE at the end
    bool IsFolder(const String& path);
    double GetTimeStamp(const String& path);  // requires Reset with timeStamps; -1.0 if unknown

protected:
    HRESULT TerminatePrefetchThread();
private:
    struct State;
    std::unique_ptr<State> state;
};

namespace RasterUtil {

TESSARIN_API bool MatchFileNoCase(const wchar_t* name, const wchar_t* pattern);

}

}
