// Keeps the content of a file from leading GDAL to others.
#pragma once
#include <memory>
#include <string>
#include "objects/cloud/StoreSettings.h"

inline namespace tessarin {

// GDAL goes by content: a text named photo.tif may be a description that reads, writes and fetches other files, and any picture may name
// one for its levels. While this library works with a picture, GDAL opens only the picture's own files, unless its name tells that it leads
// elsewhere, as that of a mosaic does. Raw pixels come from its own folder even then, and no file is written but its own caches. That holds
// for each file that it names in turn as well. The sources of a mosaic may lie anywhere, but the names and options that it gives them send
// none of the user's files and passwords, run no SQL and empty no folder. Other uses of GDAL in the process go on as before.
void installGdalGuards();  // once, after the drivers

bool isReference(const std::string& name);  // a text, an address or a service in place of a file's name

// Marks the thread as working with a file for the time of a scope. Sources are often opened as late as their first pixel is read.
class GuardedFile {
public:
    explicit GuardedFile(const std::string& name, const cloud::StoreSettingsPtr& settings = nullptr);  // of the store that it lies in
    ~GuardedFile();
    GuardedFile(const GuardedFile&) = delete;
    GuardedFile& operator=(const GuardedFile&) = delete;
    static bool IsAtWork();  // on this thread
private:
    struct State;
    const std::unique_ptr<State> state;
};

}
