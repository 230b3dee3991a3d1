#pragma once
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// A path to a file, folder or dataset, also inside a geodatabase folder. String operations on '/' and '\'; the path is kept as given.
class GPCatalogPath {
public:
    explicit GPCatalogPath(const wchar_t* path);  // null is the empty path
    operator const wchar_t*() const;  // the path as given
    String GetPath(bool keepSeparator) const;  // parent path: the part before the last component; true keeps the separator at its end
    String GetExtension(bool withDot) const;  // of the last component: ".jov" or "jov"; empty if there is none
    String GetFile() const;  // last component with its extension
    String GetBaseName() const;  // last component without its extension
    bool Exists() const;  // a file, a folder, or a table or raster dataset inside a geodatabase
private:
    String text;
};

}
