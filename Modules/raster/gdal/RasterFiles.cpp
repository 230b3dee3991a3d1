#include "Modules/raster/gdal/RasterFiles.h"
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fcntl.h>
#include <unistd.h>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

namespace {

std::string withoutEnding(const std::string& path) {
    const size_t dot = path.rfind('.'), slash = path.rfind('/');
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? path : path.substr(0, dot);
}

bool isFolder(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0 && VSI_ISDIR(status.st_mode);
}

// Links in a folder go, and not what they lead to.
bool removeEntry(const std::string& path) {
    std::error_code failure;
    if (!isFolder(path)) return VSIUnlink(path.c_str()) == 0;
    if (!RasterFiles::IsLocal(path)) return VSIRmdirRecursive(path.c_str()) == 0;
    std::filesystem::remove_all(path, failure);
    return !failure;
}

HRESULT copyEntry(const std::string& from, const std::string& to) {
    if (!isFolder(from)) {
        VSIUnlink(to.c_str());  // a link there would be followed
        return CPLCopyFile(to.c_str(), from.c_str()) == 0 ? S_OK : STG_E_WRITEFAULT;
    }
    std::error_code failure;
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive, failure);
    return failure ? STG_E_WRITEFAULT : S_OK;
}

// It names its sources from where it lies.
HRESULT copyVirtual(const std::string& from, const std::string& to) {
    const GdalErrors errors;
    const GDALDatasetUniquePtr source(GDALDataset::Open(from.c_str(), GDAL_OF_RASTER));
    if (!source) return RASTER_E_OPEN;
    GDALDatasetUniquePtr copy(source->GetDriver()->CreateCopy(to.c_str(), source.get(), FALSE, nullptr, nullptr, nullptr));
    if (!copy) return RASTER_E_OPEN;
    copy.reset();
    return errors.WriteResult(to);
}

}

bool RasterFiles::IsLocal(const std::string& path) { return !path.empty() && !path.starts_with("/vsi"); }

bool RasterFiles::Exists(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0;
}

bool RasterFiles::IsPipe(const std::string& path) {
    VSIStatBufL status;
    return IsLocal(path) && VSIStatL(path.c_str(), &status) == 0 && S_ISFIFO(status.st_mode);
}

bool RasterFiles::IsWritable(const std::string& path) {
    return IsLocal(path) ? access(path.c_str(), W_OK) == 0 : path.starts_with("/vsimem/") && Exists(path);
}

// Names

RasterFiles::RasterFiles(const std::string& main, GDALDataset* open, const std::vector<const char*>& headers)
    : main(main), headers(headers) {
    add(main);
    GDALDatasetUniquePtr own;
    if (!open && Exists(main)) own.reset(open = GDALDataset::Open(main.c_str(), GDAL_OF_RASTER));
    const std::string driver = open && open->GetDriver() ? open->GetDriver()->GetDescription() : "";
    if (!driver.empty() && driver != "VRT") {  // which lists what it shows
        const CPLStringList listed(open->GetFileList());
        for (int i = 0; i < listed.size(); ++i) add(listed[i]);
    }
    if (driver == "MRF")
        for (const char* ending : {".idx", ".ppg", ".pjg", ".pzp", ".psz", ".til", ".lrc"}) add(withoutEnding(main) + ending);
    for (const char* header : headers) add(withoutEnding(main) + "." + header);
    for (const std::string& file : SideCars(main)) add(file);
}

void RasterFiles::add(const std::string& file) {
    if (Exists(file) && std::find(names.begin(), names.end(), file) == names.end()) names.push_back(file);
}

void RasterFiles::Add(const RasterFiles& others) {
    for (const std::string& file : others.names) add(file);
}

void RasterFiles::LeaveTable() {
    std::erase_if(names, [this](const std::string& file) { return file.starts_with(main + ".vat."); });
}

std::vector<std::string> RasterFiles::SideCars(const std::string& main) {
    std::vector<std::string> files;
    for (const char* ending : {".xml", ".msk", ".vat.dbf", ".vat.cpg", ".aux.xml", ".ovr"})
        if (Exists(main + ending)) files.push_back(main + ending);
    return files;
}

std::string RasterFiles::NameBeside(const std::string& file, const std::string& main, const std::string& newMain) {
    const std::string stem = withoutEnding(main);
    if (file.find("/../", std::min(stem.size(), file.size())) != file.npos) return "";  // it lies elsewhere: a_files/../../mine.tif
    return file.starts_with(main)                                         ? newMain + file.substr(main.size())
           : file.starts_with(stem + ".") || file.starts_with(stem + "_") ? withoutEnding(newMain) + file.substr(stem.size())
                                                                          : "";
}

std::vector<const char*> RasterFiles::HeadersOf(const char* driver) {
    if (EQUAL(driver, "ENVI")) return {"hdr"};
    if (EQUAL(driver, "EHdr")) return {"hdr", "prj"};
    return {};
}

// Side-cars without the main ending: "a.hdr" may be the header of another raster, "a.prj" that of a shapefile.
bool RasterFiles::WouldOverwrite(const RasterFiles& old) const {
    std::vector<std::string> wanted;
    for (const std::string& file : names) wanted.push_back(NameBeside(file, main, old.main));
    for (const char* header : headers) wanted.push_back(withoutEnding(old.main) + "." + header);  // it would read them
    return std::any_of(wanted.begin(), wanted.end(), [&](const std::string& name) {
        return !name.empty() && !name.starts_with(old.main) && Exists(name)
            && std::find(old.names.begin(), old.names.end(), name) == old.names.end();
    });
}

// All files together

HRESULT RasterFiles::TakePlaceOf(const RasterFiles& old) const {
    std::vector<std::pair<std::string, std::string>> moves;  // of what lies beside it
    for (const std::string& file : names) {
        const std::string name = NameBeside(file, main, old.main);
        if (!name.empty() && file != main) moves.emplace_back(file, name);
    }
    VSIUnlink((old.main + ".ovr").c_str());  // first of all: a kill after the next step would leave it beside other pixels
    if (Exists(old.main) && (isFolder(main) || isFolder(old.main))) {  // no folder goes over another one
        if (renameat2(AT_FDCWD, main.c_str(), AT_FDCWD, old.main.c_str(), RENAME_EXCHANGE) != 0) return STG_E_ACCESSDENIED;
        removeEntry(main);
    }
    else if (VSIRename(main.c_str(), old.main.c_str()) != 0) return STG_E_ACCESSDENIED;
    for (const std::string& file : old.names) {
        const bool isReplaced = std::any_of(moves.begin(), moves.end(), [&](const auto& move) { return move.second == file; });
        if (file != old.main && !isReplaced && !NameBeside(file, old.main, old.main).empty()) VSIUnlink(file.c_str());
    }
    bool moved = true;
    for (const auto& [from, to] : moves) moved &= VSIRename(from.c_str(), to.c_str()) == 0;
    return moved ? S_OK : STG_E_WRITEFAULT;
}

HRESULT RasterFiles::CopyTo(const std::string& target) const {
    if (WouldOverwrite(RasterFiles(target))) return DATASET_E_EXISTS;
    std::vector<std::string> made;
    HRESULT result = S_OK;
    for (const std::string& file : names) {
        const std::string name = NameBeside(file, main, target);
        if (FAILED(result) || name.empty() || file.starts_with(main + "/")) continue;  // those in a folder go with it
        const bool isVirtual = file == main && EQUAL(CPLGetExtension(file.c_str()), "vrt");
        made.push_back(name);
        result = isVirtual ? copyVirtual(file, name) : copyEntry(file, name);
    }
    if (FAILED(result)) std::for_each(made.begin(), made.end(), removeEntry);
    return result;
}

HRESULT RasterFiles::Remove() const {
    if (!Exists(main)) return S_OK;
    const std::string ofShapes = Exists(withoutEnding(main) + ".shp") ? withoutEnding(main) + ".prj" : "";
    for (auto file = names.rbegin(); file != names.rend(); ++file) {
        const bool goesWithFolder = file->starts_with(main + "/");
        if (*file == ofShapes || goesWithFolder || NameBeside(*file, main, main).empty() || !Exists(*file)) continue;
        if (!(*file == main ? removeEntry(*file) : VSIUnlink(file->c_str()) == 0)) return STG_E_ACCESSDENIED;
    }
    return S_OK;
}

HRESULT RasterFiles::TakeOverLinks(const std::string& main) {
    for (const char* ending : {".aux.xml", ".msk"}) {
        const std::string file = main + ending, copy = UnfinishedName(file);
        std::error_code none;
        if (!std::filesystem::is_symlink(file, none)) continue;
        if (!std::filesystem::is_regular_file(file, none)) return STG_E_ACCESSDENIED;  // on a disk that is not there now, say
        const HRESULT copied = copyEntry(file, copy);
        if (SUCCEEDED(copied) && VSIRename(copy.c_str(), file.c_str()) == 0) continue;
        VSIUnlink(copy.c_str());
        return FAILED(copied) ? copied : STG_E_ACCESSDENIED;
    }
    return S_OK;
}

// Unfinished ones

std::string RasterFiles::UnfinishedName(const std::string& main) {
    const size_t slash = main.rfind('/') + 1;
    return main.substr(0, slash) + CPLSPrintf("~%d.", int(getpid())) + main.substr(slash);
}

void RasterFiles::RemoveUnfinished(const std::string& unfinished) {
    const size_t slash = unfinished.rfind('/') + 1;
    const std::string folder = unfinished.substr(0, slash), stem = withoutEnding(unfinished).substr(slash) + ".";
    const CPLStringList files(VSIReadDir(slash ? folder.c_str() : "."));
    for (int i = 0; i < files.size(); ++i)
        if (STARTS_WITH(files[i], stem.c_str())) removeEntry(folder + files[i]);
}

void RasterFiles::RemoveLeftovers(const std::string& main) {
    const size_t slash = main.rfind('/') + 1;
    const std::string folder = main.substr(0, slash);
    const std::string name = main.substr(slash, main.find(".unfinished-", slash) - slash);  // a save writes under a longer name
    const CPLStringList files(VSIReadDir(slash ? folder.c_str() : "."));
    for (int i = 0; i < files.size(); ++i) {
        char* end = nullptr;
        const long process = files[i][0] == '~' ? std::strtol(files[i] + 1, &end, 10) : 0;
        const std::string_view rest = process > 0 && *end == '.' ? end + 1 : "";
        const bool isOurs = rest.starts_with(name) && (rest.size() == name.size() || rest[name.size()] == '.');
        if (isOurs && kill(pid_t(process), 0) != 0 && errno == ESRCH) removeEntry(folder + files[i]);
    }
}

}
