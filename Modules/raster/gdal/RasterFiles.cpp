#include "Modules/raster/gdal/RasterFiles.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <thread>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <cpl_minixml.h>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/Georeferencing.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "os/filePermissions.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

namespace {

std::string withoutSuffix(const std::string& path) {
    const size_t dot = path.rfind('.'), slash = path.rfind('/');
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? path : path.substr(0, dot);
}

bool isTiffName(const std::string& path) { return EQUALN(CPLGetExtension(path.c_str()), "tif", 3); }

bool isFolder(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0 && VSI_ISDIR(status.st_mode);
}

// Links in a folder are removed, but not their targets.
bool removeEntry(const std::string& path) {
    std::error_code failure;
    if (!isFolder(path)) return VSIUnlink(path.c_str()) == 0;
    if (!RasterFiles::IsLocal(path)) return VSIRmdirRecursive(path.c_str()) == 0;
    std::filesystem::remove_all(path, failure);
    return !failure;
}

int64_t sizeOf(const std::string& path) {  // -1: missing
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0 ? int64_t(status.st_size) : -1;
}

bool isUnchangedForADay(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0 && time(nullptr) - status.st_mtime > 24 * 60 * 60;
}

// Waits while a network share fails.
bool renamePatiently(const std::string& from, const std::string& to) {
    for (int attempt = 0; VSIRename(from.c_str(), to.c_str()) != 0; ++attempt) {
        if (attempt == 1000 || !hasShareFailed()) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

HRESULT copyEntry(const std::string& from, const std::string& to) {
    if (!isFolder(from)) {
        const int64_t size = sizeOf(from);  // the source may grow meanwhile
        VSIUnlink(to.c_str());  // a link there would be followed
        CreateWithPermissionsOf(to, from);
        // GDAL treats a failed read as the end of the file
        return CPLCopyFile(to.c_str(), from.c_str()) == 0 && sizeOf(to) >= size ? S_OK : STG_E_WRITEFAULT;
    }
    std::error_code failure;
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive, failure);
    return failure ? STG_E_WRITEFAULT : S_OK;
}

bool isLink(const std::string& path) {
    std::error_code ignored;
    return RasterFiles::IsLocal(path) && std::filesystem::is_symlink(path, ignored);
}

bool mayBeEmptied(const std::string& folder) {
    std::error_code failure;
    std::filesystem::recursive_directory_iterator entry, end;
    if (RasterFiles::IsLocal(folder)) entry = std::filesystem::recursive_directory_iterator(folder, failure);
    while (!failure && entry != end && RasterFiles::IsRemovable(entry->path())) entry.increment(failure);
    return !failure && entry == end;
}

bool isReadable(const std::string& path) {
    const GuardedFile guarded(path, cloud::StoreScope::Current());
    const QuietGdal quiet;
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    double pixel[2];
    return file && (!file->GetRasterCount()
                    || file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 1, 1, pixel, 1, 1, GDT_CFloat64, 0, 0, nullptr) == CE_None);
}

// The extensions of files that read this one next to them: "a.prj" defines the spatial reference of any file named a, "a.wld" its
// geotransform, "a.rpb" its camera model.
std::vector<const char*> dependentExtensions(const std::string& file) {
    const auto endsIn = [&](const std::string& end) {
        return file.size() > end.size() && EQUAL(&file[file.size() - end.size()], end.c_str());
    };
    if (endsIn(".prj")) return {"shp", "asc", "bil", "bip", "bsq", "flt", "sdat"};
    if (endsIn(".rpb") || endsIn(".rpc") || endsIn("_rpc.txt")) return {"jp2", "nitf", "ntf", "tif", "tiff"};
    std::vector<const char*> readers;
    for (const char* suffix :
         {"bil", "bip", "bmp", "bsq", "flt", "gif", "j2k", "jp2", "jpe", "jpeg", "jpg", "png", "tff", "tif", "tiff"})
        if (endsIn(".wld") || endsIn({'.', suffix[0], suffix[std::strlen(suffix) - 1], 'w'})) readers.push_back(suffix);  // a.jgw of a.jpeg
    return readers;
}

// Some disks are case-insensitive: there a.TIF is a.tif.
bool isSameEntry(const std::string& path, const std::string& other) {
    struct stat status{}, otherStatus{};
    return lstat(path.c_str(), &status) == 0 && lstat(other.c_str(), &otherStatus) == 0 && status.st_dev == otherStatus.st_dev
        && status.st_ino == otherStatus.st_ino;
}

// Whether others read this file, too. Checks their names one by one: listing a full folder takes longer than everything else.
bool isSharedWithOthers(const std::string& file, const std::string& mainFile) {
    const std::string stem = withoutSuffix(mainFile) + ".";
    const auto isBeside = [&](const std::string& suffix) {
        return stem + suffix != mainFile && RasterFiles::Exists(stem + suffix) && !isSameEntry(stem + suffix, mainFile);
    };
    const std::vector<const char*> readers = dependentExtensions(file);
    return std::any_of(readers.begin(), readers.end(), [&](const CPLString& suffix) {
        const std::string capitals = CPLString(suffix).toupper();
        return isBeside(suffix) || isBeside(capitals) || isBeside(capitals[0] + suffix.substr(1));
    });
}

// The file's name in the letter case that it has on the disk: programs that look for "A.prj" accept "A.PRJ" as well.
std::string withCaseOnDisk(const std::string& file) {
    if (dependentExtensions(file).empty()) return file;
    const std::string found = CPLFormCIFilename(CPLGetPath(file.c_str()), CPLGetBasename(file.c_str()), CPLGetExtension(file.c_str()));
    return withoutSuffix(found) == withoutSuffix(file) ? found : file;
}

// Whether two files contain the same georeferencing or spatial reference: then one of them is enough. Programs describe a reference
// differently.
bool haveSameContent(const std::string& file, const std::string& other) {
    const bool isPrj = EQUAL(CPLGetExtension(file.c_str()), "prj");
    std::error_code ignored;
    if (dependentExtensions(file).empty() || !RasterFiles::Exists(file) || !RasterFiles::Exists(other)
        || std::filesystem::equivalent(file, other, ignored))  // a link to the other: there is only one
        return false;
    const QuietGdal quiet;
    CPLStringList lines(CSLLoad(file.c_str())), others(CSLLoad(other.c_str()));
    if (lines.size() > 0
        && std::equal(lines.List(), lines.List() + lines.size(), others.List(), others.List() + others.size(),
                      [](std::string_view a, std::string_view b) { return a == b; }))
        return true;
    OGRSpatialReference reference, otherReference;
    return isPrj && reference.importFromESRI(lines.List()) == OGRERR_NONE && otherReference.importFromESRI(others.List()) == OGRERR_NONE
        && reference.IsSame(&otherReference);
}

bool isPartOfGrid(const std::string& file) {
    const CPLString name = CPLGetFilename(file.c_str());
    return name.ifind(".adf") != name.npos || name.ifind(".ywk") != name.npos;
}

bool isPartOfArray(const std::string& name) {  // its tiles have numbers
    return name.starts_with(".z") || name.ends_with(".aux.xml") || name.find_first_not_of("0123456789.") == name.npos;
}

// IMAGINE files refer to their other files and levels by name. GDAL corrects the names, except in copies that were made by hand. The same
// applies to levels that older programs store in this format next to other images: a.aux names a.rrd. If only the extension changes,
// nothing must be corrected, and GDAL mistakes the old name for the new one: a copy would empty its original.
bool updateHfaNames(CPLErr (GDALDriver::*step)(const char*, const char*), const std::string& from, const std::string& to) {
    if (EQUAL(CPLGetBasename(from.c_str()), CPLGetBasename(to.c_str())) && !EQUAL(CPLGetFilename(from.c_str()), CPLGetFilename(to.c_str())))
        return false;
    const QuietGdal quiet;
    return (GetGDALDriverManager()->GetDriverByName("HFA")->*step)(to.c_str(), from.c_str()) == CE_None;
}

bool areOldLevels(const std::string& file) { return EQUAL(CPLGetExtension(file.c_str()), "aux"); }

HRESULT refuseName(const std::string& mainFile) {
    return reportFailure(E_NOTIMPL, String(mainFile.c_str()), "its files refer to each other by name and must keep their names");
}

HRESULT refuseToRemove(const std::string& file) {
    return reportFailure(STG_E_ACCESSDENIED, String(file.c_str()), "it cannot be replaced or removed");
}

// The paths in a virtual raster are relative to its folder.
HRESULT copyVirtual(const std::string& from, const std::string& to) {
    const GdalErrors errors;
    const GDALDatasetUniquePtr source(GDALDataset::Open(from.c_str(), GDAL_OF_RASTER));
    if (!source) return RASTER_E_OPEN;
    GDALDatasetUniquePtr copy(source->GetDriver()->CreateCopy(to.c_str(), source.get(), FALSE, nullptr, nullptr, nullptr));
    if (!copy) return reportFailure(RASTER_E_OPEN, String(to.c_str()), errors.Text());
    copy.reset();
    return errors.WriteResult(to);
}

}

bool RasterFiles::IsLocal(const std::string& path) { return !path.empty() && !path.starts_with("/vsi"); }

bool RasterFiles::Exists(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0 || (IsLocal(path) && hasShareFailed());
}

bool RasterFiles::IsPipe(const std::string& path) {
    VSIStatBufL status;
    return IsLocal(path) && VSIStatL(path.c_str(), &status) == 0 && S_ISFIFO(status.st_mode);
}

bool RasterFiles::IsWritable(const std::string& path) {
    return IsLocal(path) ? access(path.c_str(), W_OK) == 0 : path.starts_with("/vsimem/") && Exists(path);
}

bool RasterFiles::IsRemovable(const std::string& path) {
    struct stat status, folderStatus;
    const std::string folder = folderOf(path);
    if (!IsLocal(path) || lstat(path.c_str(), &status) != 0) return true;
    if (stat(folder.c_str(), &folderStatus) != 0 || access(folder.c_str(), W_OK | X_OK) != 0) return false;
    const uid_t user = geteuid();
    return !(folderStatus.st_mode & S_ISVTX) || user == 0 || user == status.st_uid || user == folderStatus.st_uid;
}

// Names

RasterFiles::RasterFiles(const std::string& mainFile, GDALDataset* dataset, const std::vector<const char*>& headers)
    : mainFile(mainFile), headers(headers) {
    add(mainFile);
    GDALDatasetUniquePtr ownedDataset;
    if (!dataset && Exists(mainFile)) ownedDataset.reset(dataset = GDALDataset::Open(mainFile.c_str(), GDAL_OF_RASTER));
    driver = dataset && dataset->GetDriver() ? dataset->GetDriver()->GetDescription() : "";
    isGrid = driver == "AIG";
    folder = isFolder(mainFile) ? mainFile : isGrid ? folderOf(mainFile) : "";
    const FormatTraits& traits = traitsOf(driver);
    if (!driver.empty() && !traits.listsSources) {
        const CPLStringList files(dataset->GetFileList());
        for (int i = 0; i < files.size(); ++i)  // GDAL treats any "a.xml" next to a NITF as part of it
            if (driver != "NITF" || !EQUAL(files[i], (withoutSuffix(mainFile) + ".xml").c_str())) add(files[i]);
        const auto isOfScene = [&](const std::string& file) {
            return STARTS_WITH_CI(CPLGetFilename(file.c_str()), "RPC") && NameBeside(file, mainFile, mainFile).empty();
        };
        if (std::any_of(names.begin(), names.end(), isOfScene))
            for (const char* domain : {"RPC", "IMD", "IMAGERY"})
                if (const auto items = dataset->GetMetadata(domain)) camera.emplace_back(domain, CSLConstList(items));
    }
    const size_t listedCount = names.size();
    if (isTiffName(mainFile) && Exists(mainFile))  // without a raster, they may be meant for one that is still to come
        for (const char* suffix : {".tfw", ".TFW"}) add(withoutSuffix(mainFile) + suffix);
    for (const char* part : traits.parts) add(withCaseOnDisk(withoutSuffix(mainFile) + "." + part));
    if (names.size() > listedCount && !dependentExtensions(names.back()).empty()) spareWorldFile = names.back();
    for (const char* header : headers) add(withoutSuffix(mainFile) + "." + header);
    for (const std::string& file : SideCars(mainFile)) add(file);
}

void RasterFiles::add(const std::string& file) {
    if (Exists(file) && std::find(names.begin(), names.end(), file) == names.end()) names.push_back(file);
}

void RasterFiles::Add(const RasterFiles& others) {
    for (const std::string& file : others.names) add(file);
}

void RasterFiles::ExcludeTable() {
    std::erase_if(names, [this](const std::string& file) { return file.starts_with(mainFile + ".vat."); });
}

std::vector<std::string> RasterFiles::SideCars(const std::string& mainFile) {
    std::vector<std::string> files;
    for (const char* suffix : {".xml", ".msk", ".msk.ovr", ".vat.dbf", ".vat.cpg", ".aux.xml", ".ovr"})
        if (Exists(mainFile + suffix) && !IsUnrelatedDocument(mainFile + suffix)) files.push_back(mainFile + suffix);
    return files;
}

bool RasterFiles::IsUnrelatedDocument(const std::string& file) {
    const std::string mainFile = withoutSuffix(file);
    if (file != withoutSuffix(mainFile) + ".xml" || !Exists(file)) return false;
    if (!Exists(mainFile)) return true;  // "a.xml" may describe a.csv
    const QuietGdal quiet;
    const CPLXMLTreeCloser document(CPLParseXMLFile(file.c_str()));
    const CPLXMLNode* root = document.get();
    while (root && (root->eType != CXT_Element || *root->pszValue == '?')) root = root->psNext;
    return !root || !CPLString(root->pszValue).tolower().ends_with("metadata");  // that of ISO is "gmd:MD_Metadata"
}

std::string RasterFiles::NameBeside(const std::string& file, const std::string& mainFile, const std::string& newMain) {
    const std::string stem = withoutSuffix(mainFile);
    const bool isInside = file.starts_with(mainFile + "/");
    if (!isInside && file.find('/', stem.size()) != file.npos) return "";  // it is elsewhere: a_files/../../mine.tif
    if (file.starts_with(mainFile)) return newMain + file.substr(mainFile.size());
    // All bands of a scene need the first one. GDAL treats any "a.txt" next to "a.rpc" as metadata, but it may be the user's own.
    const bool isOfOthers = EQUAL(file.c_str(), (stem + "_MTL.txt").c_str()) || EQUAL(file.c_str(), (stem + ".txt").c_str());
    const bool isAlike = !isOfOthers && (file == stem || file.starts_with(stem + ".") || file.starts_with(stem + "_"));
    return isAlike ? withoutSuffix(newMain) + file.substr(stem.size()) : "";
}

bool RasterFiles::IsOwn(const std::string& file) const {
    if (std::find(names.begin(), names.end(), file) == names.end()) return false;
    if (isGrid && (file == folder || folderOf(file) == folder)) return isPartOfGrid(file);
    return !file.starts_with(mainFile + "/") && !NameBeside(file, mainFile, mainFile).empty() && !isSharedWithOthers(file, mainFile);
}

RasterFiles::Moves RasterFiles::namesUnder(const std::string& newMain) const {
    Moves result;
    for (const std::string& file : names) {
        const std::string name = NameBeside(file, mainFile, newMain);
        const bool staysBehind = file == spareWorldFile
                              && (isTiffName(mainFile) != isTiffName(newMain) || (Exists(name) && !RasterFiles(newMain).IsOwn(name)));
        if (!name.empty() && !file.starts_with(mainFile + "/") && !staysBehind) result.emplace_back(file, withCaseOnDisk(name));
    }
    return result;
}

// In formats that are written here, each file finds the others by its own name.
bool RasterFiles::mayNameEachOther() const {
    const GdalFormat* const format = findGdalFormat(formatOfDriver(driver.c_str()));
    return !driver.empty() && !(format && format->writing != GdalFormat::Never);
}

// Archives are often extracted among other files. A folder named like an array contains nothing else.
bool RasterFiles::sharesFolder() const {
    return !folder.empty() && !EQUAL(CPLGetExtension(folder.c_str()), "zarr") && containsOtherFiles(folder);
}

bool RasterFiles::containsOtherFiles(const std::string& directory) const {
    const CPLStringList entries(VSIReadDir(directory.c_str()));
    for (int i = 0; i < entries.size(); ++i) {
        const std::string name = entries[i], path = directory + "/" + name;
        if (name == "." || name == "..") continue;
        const bool isOwn = isGrid             ? isPartOfGrid(path) || name == "log" || name == "metadata.xml"
                           : driver == "Zarr" ? isPartOfArray(name)
                                              : std::find(names.begin(), names.end(), path) != names.end();
        if (isFolder(path) && !isLink(path) ? isGrid || containsOtherFiles(path) : !isOwn) return true;
    }
    return false;
}

// Side-cars: "a.hdr" may be the header of another raster, "a.prj" that of a shapefile.
bool RasterFiles::WouldOverwrite(const RasterFiles& oldFiles) const {
    std::vector<std::string> files;
    // it would read them
    for (const char* header : headers) files.push_back(withCaseOnDisk(withoutSuffix(oldFiles.mainFile) + "." + header));
    for (const auto& [from, to] : namesUnder(oldFiles.mainFile)) {
        if (from == mainFile || from == to) continue;  // a.wld of a.png, which becomes a.PNG
        if (to == oldFiles.mainFile) return true;  // a.bil as b.hdr
        if (haveSameContent(from, to)) std::erase(files, to);
        else files.push_back(to);
    }
    return std::any_of(files.begin(), files.end(), [&](const std::string& name) {
        return Exists(name) && !oldFiles.IsOwn(name) && !IsOwn(name);
    });
}

// All files together

HRESULT RasterFiles::ReplaceFilesOf(const RasterFiles& oldFiles) const {
    for (const RasterFiles* raster : {this, &oldFiles})
        if (raster->mainFile == raster->folder && raster->sharesFolder()) return STG_E_ACCESSDENIED;
    const Moves moves = namesUnder(oldFiles.mainFile);
    if (Exists(oldFiles.mainFile)) {  // this cannot be undone
        RETURN_IF_FAILED(mayNameEachOther() ? refuseName(mainFile) : moveOver(oldFiles, moves));
        return SUCCEEDED(keepRationalPolynomials(oldFiles.mainFile)) ? S_OK : STG_E_WRITEFAULT;
    }
    RETURN_IF_FAILED(moveOver(oldFiles, moves));
    const bool isComplete = traitsOf(driver).isSelfContained || isReadable(oldFiles.mainFile);
    const HRESULT status = isComplete ? keepRationalPolynomials(oldFiles.mainFile) : refuseName(mainFile);
    if (SUCCEEDED(status)) return status;
    RasterFiles movedFiles = *this;  // which GDAL cannot list
    movedFiles.mainFile = oldFiles.mainFile;
    movedFiles.names.clear();
    Moves reverseMoves;
    for (const auto& [from, to] : moves) movedFiles.names.push_back(to), reverseMoves.emplace_back(to, from);
    movedFiles.moveOver(RasterFiles(mainFile), reverseMoves);
    return isReadable(mainFile) ? status : moveOver(oldFiles, moves);  // it may have been damaged before
}

HRESULT RasterFiles::moveOver(const RasterFiles& oldFiles, const Moves& moves) const {
    for (const RasterFiles* raster : {this, &oldFiles}) RETURN_IF_FAILED(raster->refuseIfHeld());
    const GeoTransform transform = worldFileGeoTransform(mainFile, driver);
    const bool replacesRaster = Exists(oldFiles.mainFile);  // otherwise files there are left over from a deleted raster
    for (const auto& [from, to] : moves)
        if (replacesRaster && IsOwn(from) && !isLink(to) && access(to.c_str(), R_OK) == 0) CopyPermissions(from, to);
    // The old pyramid is deleted first: if the process were killed after the next step, it would be next to other pixels. Levels that lost
    // their raster may themselves get its name.
    if (mainFile != oldFiles.mainFile + ".ovr") VSIUnlink((oldFiles.mainFile + ".ovr").c_str());
    if (driver == "HFA") updateHfaNames(&GDALDriver::Rename, mainFile, oldFiles.mainFile);  // may move only the other files, and succeed
    const bool isMoved = driver == "HFA" && !Exists(mainFile);
    // renaming a folder cannot replace another
    if (!isMoved && Exists(oldFiles.mainFile) && (isFolder(mainFile) || isFolder(oldFiles.mainFile))) {
        if (renameat2(AT_FDCWD, mainFile.c_str(), AT_FDCWD, oldFiles.mainFile.c_str(), RENAME_EXCHANGE) != 0) return STG_E_ACCESSDENIED;
        removeEntry(mainFile);
    }
    else if (!isMoved && VSIRename(mainFile.c_str(), oldFiles.mainFile.c_str()) != 0) return STG_E_ACCESSDENIED;
    for (const std::string& file : oldFiles.names) {
        const bool isReplaced = std::any_of(moves.begin(), moves.end(), [&](const auto& move) { return move.second == file; });
        if (!isReplaced && file != oldFiles.mainFile && oldFiles.IsOwn(file)) VSIUnlink(file.c_str());
    }
    bool areMoved = true;
    for (const auto& [from, to] : moves) {
        if (from == mainFile || from == to || !Exists(from)) continue;
        if (!oldFiles.IsOwn(to) && haveSameContent(from, to)) areMoved &= !IsOwn(from) || VSIUnlink(from.c_str()) == 0;
        else if (!IsOwn(from)) areMoved &= SUCCEEDED(copyEntry(from, to));
        else areMoved &= (areOldLevels(from) && updateHfaNames(&GDALDriver::Rename, from, to)) || renamePatiently(from, to);
    }
    return areMoved && preserveGeoTransform(oldFiles.mainFile, driver, transform) ? S_OK : STG_E_WRITEFAULT;
}

HRESULT RasterFiles::CopyTo(const std::string& target) const {
    Moves copies = namesUnder(target);
    const bool goesOverItself = std::any_of(copies.begin(), copies.end(), [this](const auto& copy) {  // a.dat as a: both need a.hdr
        return std::find(names.begin(), names.end(), copy.second) != names.end();
    });
    const RasterFiles oldFiles(target);
    if (goesOverItself || WouldOverwrite(oldFiles)) return DATASET_E_EXISTS;
    RETURN_IF_FAILED(oldFiles.refuseIfHeld());
    for (const std::string& sideCar : SideCars(target))  // left over from a deleted raster
        if (std::find(names.begin(), names.end(), sideCar) == names.end()) VSIUnlink(sideCar.c_str());
    std::erase_if(copies, [](const auto& copy) { return haveSameContent(copy.first, copy.second); });
    for (const auto& [from, to] : copies) {
        VSIUnlink(to.c_str());  // a link there would be followed
        CreateWithPermissionsOf(to, from);
    }
    bool isCopied = driver == "HFA" && updateHfaNames(&GDALDriver::CopyFiles, mainFile, target);
    HRESULT result = S_OK;
    for (const auto& [from, to] : copies) {
        const bool isVirtual = from == mainFile && EQUAL(CPLGetExtension(from.c_str()), "vrt");
        if (FAILED(result)) continue;
        if (areOldLevels(from) && updateHfaNames(&GDALDriver::CopyFiles, from, to)) isCopied = true;  // with those that it names
        if (!isCopied || sizeOf(to) < sizeOf(from)) result = isVirtual ? copyVirtual(from, to) : copyEntry(from, to);
    }
    if (SUCCEEDED(result) && !preserveGeoTransform(target, driver, worldFileGeoTransform(mainFile, driver))) result = STG_E_WRITEFAULT;
    if (SUCCEEDED(result)) result = keepRationalPolynomials(target);
    if (SUCCEEDED(result) && !isCompleteCopy(target)) result = refuseName(mainFile);
    if (FAILED(result))
        for (const auto& [from, to] : copies) removeEntry(to);
    return result;
}

// A header that refers to the others by their old names shows the pixels of the original, or none.
bool RasterFiles::isCompleteCopy(const std::string& copy) const {
    const GuardedFile guarded(copy, cloud::StoreScope::Current());
    const RasterFiles copiedFiles(copy);
    return std::none_of(copiedFiles.names.begin(), copiedFiles.names.end(), [this](const std::string& file) { return IsOwn(file); })
        && (traitsOf(driver).isSelfContained || isReadable(copy) || !isReadable(mainFile));
}

// The tiles of a scene find its files by their own names: IMG_x_R1C2.TIF has its polynomials in RPC_x.XML. These files stay with the
// others, and their metadata about the tile is copied. E_NOTIMPL if GDAL reads files first that it finds by the new name.
HRESULT RasterFiles::keepRationalPolynomials(const std::string& image) const {
    GDALRPCInfoV2 oldModel{}, newModel{};
    if (camera.empty() || !GDALExtractRPCInfoV2(CPLStringList(camera.front().second).List(), &oldModel)) return S_OK;
    const GuardedFile guarded(image, cloud::StoreScope::Current());
    const auto open = [&] { return GDALDatasetUniquePtr(GDALDataset::Open(image.c_str(), GDAL_OF_RASTER)); };
    const auto isPreserved = [&] {
        const GDALDatasetUniquePtr file = open();
        return file && GDALExtractRPCInfoV2(file->GetMetadata("RPC"), &newModel) && std::memcmp(&oldModel, &newModel, sizeof oldModel) == 0;
    };
    if (isPreserved()) return S_OK;
    const std::string sideCar = image + ".aux.xml";
    const bool isNewSideCar = !Exists(sideCar);
    RETURN_IF_FAILED(GdalSideCar::ChangeThrough(open(), image, [&](GDALDataset& copy) {
        CPLErr result = CE_None;
        for (auto [domain, items] : camera) result = std::max(result, copy.SetMetadata(items.List(), domain));
        return result;
    }));
    if (isPreserved()) return S_OK;
    if (isNewSideCar) VSIUnlink(sideCar.c_str());
    return refuseName(mainFile);
}

// Does not check the files in its folder.
HRESULT RasterFiles::refuseIfHeld() const {
    const auto found = std::find_if(names.begin(), names.end(), [this](const auto& file) { return IsOwn(file) && !IsRemovable(file); });
    return found == names.end() ? S_OK : refuseToRemove(*found);
}

HRESULT RasterFiles::Remove() const {
    if (!Exists(mainFile)) return S_OK;
    const bool isAlone = !folder.empty() && folder != "." && !sharesFolder();
    if (mainFile == folder && !isAlone && !isGrid) return STG_E_ACCESSDENIED;
    RETURN_IF_FAILED(refuseIfHeld());
    if (isAlone && !(IsRemovable(folder) && mayBeEmptied(folder))) return refuseToRemove(folder);
    for (auto file = names.rbegin(); file != names.rend(); ++file) {
        const bool goesWithFolder = isAlone && (*file == folder || file->starts_with(folder + "/"));
        if (!goesWithFolder && IsOwn(*file) && Exists(*file) && VSIUnlink(file->c_str()) != 0) return STG_E_ACCESSDENIED;
    }
    return !isAlone || removeEntry(folder) ? S_OK : STG_E_ACCESSDENIED;
}

// Replaces a file by a copy.
static HRESULT replaceWithCopy(const std::string& file) {
    const std::string copy = RasterFiles::UnfinishedName(file);
    std::error_code ignored;
    const bool isThere = std::filesystem::is_regular_file(file, ignored);  // false, for example, if its disk is not mounted
    if (!isThere || access(file.c_str(), R_OK) != 0 || !RasterFiles::IsRemovable(file)) return refuseToRemove(file);
    const HRESULT status = copyEntry(file, copy);
    if (SUCCEEDED(status) && RenameOver(copy, file)) return S_OK;
    VSIUnlink(copy.c_str());
    return FAILED(status) ? status : STG_E_ACCESSDENIED;
}

HRESULT RasterFiles::ReplaceLinksWithCopies(const std::string& mainFile) {
    const std::string sideCar = mainFile + ".aux.xml", mask = mainFile + ".msk", oldLevels = withoutSuffix(mainFile) + ".rrd";
    const auto isHidden = [&](const std::string& file) { return IsLocal(mainFile) && Exists(file) && !IsWritable(file); };
    if (isLink(sideCar)) RETURN_IF_FAILED(replaceWithCopy(sideCar));
    if (isLink(mask) || isHidden(mask)) RETURN_IF_FAILED(replaceWithCopy(mask));
    return EQUAL(CPLGetExtension(mainFile.c_str()), "img") && isHidden(oldLevels) ? replaceWithCopy(oldLevels) : S_OK;
}

// Unfinished files

// Each container on each computer has its own process IDs.
static uint16_t containerNumber() {
    char computer[HOST_NAME_MAX + 1]{};
    struct stat container{};
    gethostname(computer, sizeof computer);
    stat("/proc/self/ns/pid", &container);
    return uint16_t(std::hash<std::string>()(computer + std::to_string(container.st_ino)));
}

std::string RasterFiles::UnfinishedName(const std::string& mainFile) {
    const size_t slash = mainFile.rfind('/') + 1;
    return mainFile.substr(0, slash) + CPLSPrintf("~%d-%x.", int(getpid()), containerNumber()) + mainFile.substr(slash);
}

void RasterFiles::RemoveUnfinished(const std::string& unfinished) {
    const size_t slash = unfinished.rfind('/') + 1;
    const std::string folder = unfinished.substr(0, slash), stem = withoutSuffix(unfinished).substr(slash) + ".";
    const CPLStringList files(VSIReadDir(slash ? folder.c_str() : "."));
    for (int i = 0; i < files.size(); ++i)
        if (STARTS_WITH(files[i], stem.c_str())) removeEntry(folder + files[i]);
}

void RasterFiles::RemoveLeftovers(const std::string& mainFile) {
    const size_t slash = mainFile.rfind('/') + 1;
    const std::string folder = mainFile.substr(0, slash);
    const std::string name = finishedName(mainFile).substr(slash);
    const CPLStringList files(VSIReadDir(slash ? folder.c_str() : "."));
    for (int i = 0; i < files.size(); ++i) {
        char* end = nullptr;
        const long process = files[i][0] == '~' ? std::strtol(files[i] + 1, &end, 10) : 0;
        const bool isElsewhere = process > 0 && *end == '-' && std::strtoul(end + 1, &end, 16) != containerNumber();
        const std::string_view rest = process > 0 && *end == '.' ? end + 1 : "";
        const bool isOurs = rest.starts_with(name) && (rest.size() == name.size() || rest[name.size()] == '.');
        const auto hasEnded = [&] { return kill(pid_t(process), 0) != 0 && errno == ESRCH; };
        if (isOurs && (isElsewhere ? isUnchangedForADay(folder + files[i]) : hasEnded())) removeEntry(folder + files[i]);
    }
}

}
