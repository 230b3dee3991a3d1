#pragma once
#include <string>
#include "halvex/String.h"
#include "objects/cloud/cloud.h"

inline namespace tessarin {

namespace cloud {

// A connection file ".ywq": where a store lies and how GDAL reaches it.
struct Connection {
    String file, root;
    ComPtr<IJSONObject> description;
};
HRESULT readConnection(const wchar_t* file, Connection& connection);  // its options hold for this root from then on

// A path in any of its three forms: of an object, of the virtual file system, or through a connection file. The text is split behind the
// connection file, when there is one; that part is empty for other paths.
int32_t connectionFileLength(const wchar_t* path);
HRESULT objectPath(const wchar_t* path, std::string& object);  // for GDAL. A path that leaves its store by "..": E_INVALIDARG
bool isObjectStore(const wchar_t* path);

HRESULT copyFile(const std::string& from, const std::string& to);  // replaces; a failure leaves an old target as it was
HRESULT failed(const wchar_t* doing, const std::string& object);  // by errno, with a message that shows no query and so no key

}

}
