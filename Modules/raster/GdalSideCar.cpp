/*
 * Prepares a private folder in which GDAL can rewrite a raster's side-car file, then swaps the
 * result in. The order is fixed: construct, open Name() with GDAL, close it, call Store(). The
 * folder's lock is held until after the destructor has cleared the private folder, because members
 * are destroyed after its body.
 */
#include "Modules/raster/GdalSideCar.h"
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <unistd.h>
#include <cpl_minixml.h>
#include "Modules/raster/GdalErrors.h"

inline namespace tessarin {

namespace fs = std::filesystem;

static constexpr const char* ending = ".aux.xml";

GdalSideCar::GdalSideCar(const std::string& file) : target(file + ending) {
    std::error_code error;
    const fs::path raster = fs::absolute(file, error), parent = raster.parent_path();
    lock.descriptor = open(parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (lock.descriptor >= 0) flock(lock.descriptor, LOCK_EX);  // a file system without locks keeps nobody away
    std::string pattern = parent / ".side-car-XXXXXX";
    // Returning early leaves the link empty, which tells callers that nothing can be written.
    if (!mkdtemp(pattern.data())) return;
    folder = pattern;

    const std::string name = raster.filename(), stem = raster.stem();
    existed = fs::exists(target, error);
    if (existed && !fs::copy_file(target, fs::path(folder) / (name + ending), error)) return;
    for (fs::directory_iterator entry(parent, error), end; !error && entry != end; entry.increment(error)) {
        const std::string beside = entry->path().filename();
        std::error_code ignored;
        // For "a.tif" this links "a.tif" and "a.tfw" alike. The side-car is left out, since
        // writing through a link would change the original.
        if (beside.starts_with(stem) && beside != name + ending) fs::create_symlink(entry->path(), fs::path(folder) / beside, ignored);
    }
    link = fs::path(folder) / name;
}

GdalSideCar::~GdalSideCar() {
    std::error_code ignored;
    // Removes the links but not the files they point to.
    if (!folder.empty()) fs::remove_all(folder, ignored);
}

GdalSideCar::Lock::~Lock() {
    if (descriptor >= 0) close(descriptor);
}

HRESULT GdalSideCar::Store() {
    const std::string made = link + ending;
    std::error_code error;
    if (!fs::exists(made, error)) {  // nothing is left to be kept
        if (existed) fs::remove(target, error);
        return error ? STG_E_ACCESSDENIED : S_OK;
    }
    CPLPushErrorHandler(CPLQuietErrorHandler);
    // Only a side-car that parses as whole XML may replace the old one.
    CPLXMLNode* document = CPLParseXMLFile(made.c_str());
    CPLPopErrorHandler();
    if (!document) return STG_E_MEDIUMFULL;  // cut short
    CPLDestroyXMLNode(document);
    // The private folder lies beside the target, so this is a rename within one directory tree,
    // and readers see either the old or the new file.
    fs::rename(made, target, error);
    return error ? STG_E_ACCESSDENIED : S_OK;
}

}
