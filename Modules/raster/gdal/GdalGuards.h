// Prevents the content of a file from making GDAL open other files.
#pragma once
#include <memory>
#include <string>
#include "objects/cloud/StoreSettings.h"

inline namespace tessarin {

// GDAL identifies files by content: a text file named photo.tif may be a description that reads, writes and downloads other files, and any
// image may name one for its levels. While this library works with an image, GDAL opens only the image's own files, unless its name
// indicates that it refers to others, as that of a mosaic does. Even then, raw pixels come from its own folder, and no file is written
// except its own caches. The same applies to each file that it names in turn. The sources of a mosaic may be anywhere, but the names and
// options that it gives them cannot send the user's files and passwords, run SQL or empty folders. Other uses of GDAL in the process are
// not affected.
void installGdalGuards();  // once, after the drivers are registered

bool isReference(const std::string& name);  // an XML or JSON string, an address or a service instead of a file name

// Marks the thread as working with a file within a scope. Sources are often opened only when their first pixel is read.
class GuardedFile {
public:
    explicit GuardedFile(const std::string& name, const cloud::StoreSettingsPtr& settings = nullptr);  // of the cloud store
    ~GuardedFile();
    GuardedFile(const GuardedFile&) = delete;
    GuardedFile& operator=(const GuardedFile&) = delete;
    static bool IsActive();  // on this thread
private:
    struct State;
    const std::unique_ptr<State> state;
};

}
