// What the content of a file may make GDAL do.
#pragma once
#include <memory>
#include <string>
#include "objects/cloud/StoreSettings.h"

inline namespace tessarin {

class GdalOption;

// GDAL goes by content: a text named photo.tif may be a description that reads, writes and fetches other files. While this library works
// with a file, such descriptions open only under a name that tells what they are, take raw pixels from nowhere but their own folder and
// below, and write no file but their own caches. That holds for the files that they name in turn as well. Other uses of GDAL in the process
// go on as before.
void installGdalGuards();  // once, after the drivers

bool isReference(const std::string& name);  // a text, an address or a service in place of a file's name

// Marks the thread as working with a file for the time of a scope. Sources are often opened as late as their first pixel is read.
class GuardedFile {
public:
    explicit GuardedFile(const std::string& name, const cloud::StoreSettingsPtr& settings = nullptr);  // of the store that it lies in
    ~GuardedFile();
    GuardedFile(const GuardedFile&) = delete;
    GuardedFile& operator=(const GuardedFile&) = delete;
private:
    std::string name;
    const std::string* outer;
    std::unique_ptr<GdalOption> withoutNetwork;
    cloud::StoreScope store;
};

}
