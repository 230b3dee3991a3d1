#pragma once
#include <string>
#include "halvex/String.h"
#include "objects/cloud/StoreSettings.h"
#include "objects/cloud/cloud.h"

inline namespace tessarin {

namespace cloud {

// A connection file ".ywq": the location of a store, and the GDAL settings to access it.
struct Connection {
    String file, root;
    ComPtr<IJSONObject> description;
    StoreSettingsPtr settings;
};
HRESULT readConnection(const wchar_t* file, Connection& connection);

struct ObjectPath {
    std::string path;  // for GDAL
    StoreSettingsPtr settings;  // to access the object with; null: the user's own settings
};

// The length of the connection file's path at the start of a path; 0 for other paths.
int32_t connectionFileLength(const wchar_t* path);
// Resolves a path on this machine or in a virtual file system, a web address, or a path through a connection file. E_INVALIDARG if ".."
// leads out of the store of the connection file.
HRESULT objectPath(const wchar_t* path, ObjectPath& object);
bool isObjectStore(const wchar_t* path);

// Replaces the target. If copying fails, an existing file or object is unchanged, except that objects in Azure Data Lake, Swift and Hadoop,
// and in Azure if the new one is larger than 4 MB, may be deleted.
HRESULT copyFile(const ObjectPath& from, const ObjectPath& to);
// Reports an error. Returns `result` if that is a failure, otherwise the code for errno. The message omits the query of the path, which may
// contain keys.
HRESULT failed(const wchar_t* action, const std::string& object, HRESULT result = S_OK);

}

}
