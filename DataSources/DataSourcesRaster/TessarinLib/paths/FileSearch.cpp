/*
 * Finds the real path of a file whose name may differ in case. An exact match wins; otherwise the
 * folder is listed and the first entry equal but for case is returned.
 */
#include "paths/FileSearch.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

String FindFileNoCase(const wchar_t* path) {
    if (!path || !*path) return String(L"");
    if (FileExists(path)) return String(path);
    const String folder = GetFolderPath(path), name = ParseFile(path);
    DirectoryCursor cursor;
    if (folder.IsEmpty() || name.IsEmpty() || !FileSystemPath(folder).IsDirectory()) return String(L"");
    cursor.Open(folder);
    while (cursor.Next())
        if (name.CompareNoCase(cursor.GetName()) == 0) return AppendFile(folder, cursor.GetName());
    return String(L"");
}

}
