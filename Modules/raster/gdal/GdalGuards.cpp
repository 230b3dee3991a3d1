#include "Modules/raster/gdal/GdalGuards.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <list>
#include <mutex>
#include <utility>
#include <cpl_minixml.h>
#include <cpl_vsi.h>
#include <cpl_vsi_error.h>
#include <gdal_pam.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vrtdataset.h>
#include "Modules/raster/gdal/ExternalPixels.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GuardedFileSystem.h"
#include "Modules/raster/gdal/ImageTags.h"
#include "Modules/raster/gdal/NetcdfHeader.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/gdal/SourceNames.h"

inline namespace tessarin {

namespace {

// Names

bool isText(const std::string& name) {  // "photo<1>.tif" is a file
    const size_t first = name.find_first_not_of(" \t\r\n");
    return first != std::string::npos && (name[first] == '<' || name[first] == '{');
}

std::string extensionOf(const std::string& name) {
    const size_t end = name.find("://") == std::string::npos ? name.size() : std::min(name.find('?'), name.size());
    const size_t dot = name.rfind('.', end), slash = name.rfind('/', end);
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? "" : name.substr(dot + 1, end - dot - 1);
}

}

bool isReference(const std::string& name) {
    return isText(name) || STARTS_WITH_CI(name.c_str(), "http://") || STARTS_WITH_CI(name.c_str(), "https://") || STARTS_WITH_CI(name.c_str(), "vrt://")
        || isOneOf(name.substr(0, std::min(name.find(':'), name.size())), "WMS WMTS WCS IIP AGS EEDAI PLMosaic PLScenes DAAS NGW PG OGCAPI STACTA STACIT");
}

namespace {

// Users who open one of these expect it to refer to other files.
bool refersToOtherSources(const std::string& name) { return isReference(name) || isOneOf(extensionOf(name), "vrt wms wmts wcs xml mrf json kml kmz moaw"); }

// The same is true of an OziExplorer map: its image is where it was scanned. But a map refers only to files.
bool refersToOtherFiles(const std::string& name) { return refersToOtherSources(name) || isOneOf(extensionOf(name), "map"); }

bool isRemote(const std::string& name) {
    constexpr const char* systems[] = {"/vsicurl", "/vsis3", "/vsigs", "/vsiaz", "/vsiadls", "/vsioss", "/vsiswift", "/vsiwebhdfs", "/vsihdfs"};
    return std::any_of(std::begin(systems), std::end(systems), [&](const char* system) { return name.find(system) != std::string::npos; });
}

std::string resolveName(const std::string& header, const std::string& file) {  // as GDAL reads a name in a header
    return isText(header) || file.starts_with("/") || file.find(":/") != std::string::npos ? file : folderOf(header) + "/" + file;
}

// What this thread works with: the file that the caller asked for, or one that is being opened on its behalf.
class Opening {
public:
    Opening(const std::string& name, const Opening* parent) : name(name), parent(parent) {
        // Any side-car and any header may name an address.
        if (!(parent && parent->isLocal()) && !isRemote(name) && !refersToOtherSources(name))
            withoutNetwork = std::make_unique<GdalOption>("CPL_VSIL_CURL_ALLOWED_FILENAME", "none");
        // A mosaic may name any server. The user's logins are only for those that the user names.
        if (!parent && refersToOtherSources(name) && !isOneOf(name.substr(0, name.find(':')), "NGW DAAS"))
            for (const char* login : logins) withoutLogins.emplace_back(login, "");
        outer = std::exchange(current, this);
    }
    ~Opening() { current = outer; }
    const std::string& Asked() const { return parent ? parent->Asked() : name; }
    static const Opening* Current() { return current; }

    const std::string name;
    const Opening* const parent;  // null: the caller

private:
    bool isLocal() const { return withoutNetwork || (parent && parent->isLocal()); }

    std::unique_ptr<GdalOption> withoutNetwork;
    std::list<GdalOption> withoutLogins;
    const GdalOption oneThread{"VRT_NUM_THREADS", "1"};  // other threads would open the sources of a large mosaic without these guards
    const Opening* outer;
    static thread_local const Opening* current;  // null: somebody else is using GDAL
};
thread_local const Opening* Opening::current = nullptr;

constexpr const char* foreignPixels = "raw pixels are only read from files in the folder of their description or below it";
constexpr const char* foreignFile = "an image may only open files in its own folder or below it";

GDALDataset* refuse(const char* name, const char* reason) {
    CPLError(CE_Failure, CPLE_OpenFailed, "%s: %s", isText(name) ? "description" : name, reason);
    return nullptr;
}

// Descriptions

std::string textOf(const GDALOpenInfo& info) {  // of the file, or the name itself
    if (!info.pabyHeader) return info.pszFilename;
    GByte* bytes = nullptr;
    if (!VSIIngestFile(nullptr, info.pszFilename, &bytes, nullptr, -1)) return "";
    std::string text(reinterpret_cast<char*>(bytes));
    VSIFree(bytes);
    return text;
}

CPLXMLTreeCloser parse(const std::string& text) {
    const QuietGdal quiet;
    return CPLXMLTreeCloser(CPLParseXMLString(text.c_str()));
}

void eachElement(CPLXMLNode* node, const std::function<void(CPLXMLNode&)>& visit) {
    for (; node; node = node->psNext) {
        if (node->eType == CXT_Element) visit(*node);
        eachElement(node->psChild, visit);
    }
}

// Levels

// GDAL fills and deletes the file that an image names for its pyramid, even one that it could not open.
GDALDataset* withOwnPyramid(GDALDataset* dataset, const std::string& name) {
    constexpr const char *item = "OVERVIEW_FILE", *domain = "OVERVIEWS", *base = ":::BASE:::";
    const char* const pyramid = dataset ? dataset->GetMetadataItem(item, domain) : nullptr;
    if (!pyramid) return dataset;
    auto* const pamDataset = dynamic_cast<GDALPamDataset*>(dataset);
    const GDALDatasetPamInfo* const info = pamDataset ? pamDataset->GetPamInfo() : nullptr;
    const std::string file = info && !info->osPhysicalFilename.empty() ? info->osPhysicalFilename : name;  // of a part: the whole file
    if (isOwnPyramid(file, STARTS_WITH(pyramid, base) ? folderOf(file) + "/" + (pyramid + std::strlen(base)) : pyramid)) return dataset;
    const int flags = pamDataset ? pamDataset->GetPamFlags() : 0;
    dataset->GDALMajorObject::SetMetadataItem(item, nullptr, domain);  // bypasses drivers that would store it
    if (dataset->GetMetadataItem(item, domain)) dataset->SetMetadataItem(item, nullptr, domain);  // a TIFF file has a list of its own
    if (pamDataset) pamDataset->SetPamFlags(flags);
    return dataset;
}

// Tests of drivers

struct Guard;

using OpenFunction = GDALDataset* (*)(GDALOpenInfo*);

struct Opener {
    GDALDataset* operator()(GDALOpenInfo* info) const { return withOwnPyramid(open(info), info->pszFilename); }
    GDALDriver* driver;
    OpenFunction open;
    const Guard* guard;
};

struct Guard {
    const char* driver;
    GDALDataset* (*open)(GDALOpenInfo* info, const Opener& opener, const Guard& guard);  // what `opener` opens; null where that is refused
    const char* endings = "";  // extensions of files that it may open
    const char* mark = "";  // what its files contain at their start
};

bool headerContains(const GDALOpenInfo& info, const char* mark) {
    return std::strstr(info.pabyHeader ? reinterpret_cast<const char*>(info.pabyHeader) : info.pszFilename, mark) != nullptr;
}

// Accepts files by their extension; descriptions and addresses if the caller gave them, or a file that is known to refer to others.
bool isAllowed(const GDALOpenInfo& info, const Guard& guard) {
    const std::string name = info.pszFilename;
    const std::string& callerName = Opening::Current()->Asked();
    if (info.bStatOK ? isOneOf(extensionOf(name), guard.endings) : name == callerName || refersToOtherSources(callerName)) return true;
    if (headerContains(info, guard.mark)) refuse(info.pszFilename, "a description of other files needs a matching file extension");
    return false;
}

GDALDataset* openByName(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    return isAllowed(*info, guard) ? opener(info) : nullptr;
}

// GDAL gives new mosaics the levels of their first image. A mosaic that is older than these levels would read all its images at full
// resolution for each small view. Mosaics that filter or compute pixels get none, and no remote image is opened for this.
void addLevels(GDALDataset& mosaic, const std::string& name, CPLXMLNode* text) {
    const std::string firstSource = CPLGetXMLValue(CPLSearchXMLNode(text, "SourceFilename"), "", "");
    const bool isComputed = CPLSearchXMLNode(text, "subClass") || CPLSearchXMLNode(text, "Kernel");
    if (isComputed || refersToOtherSources(firstSource) || isRemote(name + firstSource) || !mosaic.GetRasterCount()) return;
    const QuietGdal quiet;  // it may be missing. It is not opened through the mosaic, which might never look for it again
    const GDALDatasetUniquePtr image(GDALDataset::Open(resolveName(name, firstSource).c_str(), GDAL_OF_RASTER));
    if (!image || !image->GetRasterCount() || mosaic.GetRasterBand(1)->GetOverviewCount()) return;
    constexpr int factors[] = {2, 4, 8, 16, 32, 64, 128, 256, 512, 1024};
    const int count = std::min(image->GetRasterBand(1)->GetOverviewCount(), int(std::size(factors)));
    if (!count) return;
    const GdalOption withoutFile("VRT_VIRTUAL_OVERVIEWS", "YES");
    mosaic.BuildOverviews("NEAREST", count, factors, 0, nullptr, nullptr, nullptr, nullptr);
    static_cast<VRTDataset&>(mosaic).SetWritable(false);  // the user's file stays unchanged
}

GDALDataset* openVrt(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    if (!headerContains(*info, guard.mark)) return openByName(info, opener, guard);
    const std::string name = info->pszFilename;
    const CPLXMLTreeCloser tree = parse(textOf(*info));
    bool isSafe = true;
    eachElement(tree.get(), [&](CPLXMLNode& band) {
        if (!EQUAL(CPLGetXMLValue(&band, "subClass", ""), "VRTRawRasterBand")) return;
        const std::string file = CPLGetXMLValue(&band, "SourceFilename", "");
        const bool isRelative = std::atoi(CPLGetXMLValue(&band, "SourceFilename.relativeToVRT", "1")) != 0;  // else to the working folder
        const bool isMoved = CSLFetchNameValue(info->papszOpenOptions, "ROOT_PATH");  // the folder to which file names are relative
        const std::string path = isRelative ? resolveName(name, file) : file;
        isSafe &= info->bStatOK && !isMoved && liesBelow(name, path);
        VSIStatBufL status;
        if (isSafe && info->eAccess == GA_Update) isSafe = VSIStatL(path.c_str(), &status) == 0;  // GDAL would make one, without pixels
    });
    if (!isSafe) return refuse(info->pszFilename, foreignPixels);
    GDALDataset* const dataset = openByName(info, opener, guard);
    if (dataset && name == Opening::Current()->Asked()) addLevels(*dataset, name, tree.get());
    return dataset;
}

struct OpenOptions : GDALDataset {  // a protected member
    static constexpr auto member = &OpenOptions::papszOpenOptions;
};

// An enclosing mosaic may request threads, with an option that this one would keep.
GDALDataset* openMosaic(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    GDALDataset* const dataset = openVrt(info, opener, guard);
    if (dataset) dataset->*OpenOptions::member = CSLSetNameValue(dataset->*OpenOptions::member, "NUM_THREADS", "1");
    return dataset;
}

GDALDataset* openRaw(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    GDALDataset* dataset = opener(info);
    if (!dataset) return nullptr;
    const CPLStringList files(dataset->GetFileList());
    std::string header = info->pszFilename;
    for (int i = 0; i < files.size() && !info->bStatOK; ++i)  // a part: "PDS4:/data/a.xml:1:1"
        if (std::strstr(info->pszFilename, files[i])) header = files[i];
    for (int i = 0; i < files.size(); ++i)
        if (!liesBelow(header, files[i]) && !isProxy(files[i])) {
            GDALClose(dataset);
            return refuse(info->pszFilename, foreignPixels);
        }
    return dataset;
}

// These drivers open images when their first pixel is read: too late to determine which file names them.
GDALDataset* openTiles(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    GDALDataset* dataset = opener(info);
    if (!dataset || refersToOtherFiles(info->pszFilename)) return dataset;
    const CPLStringList files(dataset->GetFileList());
    for (int i = 0; i < files.size(); ++i)
        if (!isOwnFile(info->pszFilename, files[i])) {
            GDALClose(dataset);
            return refuse(info->pszFilename, foreignFile);
        }
    return dataset;
}

// Large IMAGINE files store pixels and levels in files that they name relative to their own folder. On a server, checking each takes long,
// and these files are the server's.
GDALDataset* openHfa(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    return isRemote(info->pszFilename) ? opener(info) : openTiles(info, opener, guard);
}

// The cache of a web service is where the user's settings specify, under GDAL's own names.
GDALDataset* openWms(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    const CPLXMLTreeCloser tree = parse(headerContains(*info, guard.mark) ? textOf(*info) : "");
    bool isChanged = false;
    eachElement(tree.get(), [&](CPLXMLNode& cache) {
        if (!EQUAL(cache.pszValue, "Cache")) return;
        for (const char* elementName : {"Path", "Extension"})
            while (CPLXMLNode* element = CPLGetXMLNode(&cache, elementName)) {
                CPLRemoveXMLChild(&cache, element);
                CPLDestroyXMLNode(element);
                isChanged = true;
            }
    });
    if (!isAllowed(*info, guard)) return nullptr;
    if (!isChanged) return opener(info);
    const std::unique_ptr<char, decltype(&VSIFree)> text(CPLSerializeXMLTree(tree.get()), VSIFree);
    GDALOpenInfo cleanedInfo(text.get(), int(info->nOpenFlags));
    cleanedInfo.papszOpenOptions = info->papszOpenOptions;
    GDALDataset* dataset = opener(&cleanedInfo);
    if (dataset) dataset->SetDescription(info->pszFilename);
    return dataset;
}

struct MrfCaching {  // newer releases have the opposite option
    explicit MrfCaching(bool isOn) : bypass("MRF_BYPASSCACHING", isOn ? "NO" : "YES"), enable("MRF_ENABLE_CACHING", isOn ? "YES" : "NO") {}
    const GdalOption bypass, enable;
};

// The pixels of an MRF may be a cache: what is read from a source is added to a file that the description names.
GDALDataset* openMrf(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    const MrfCaching withoutCaching(false);
    std::string name = info->pszFilename;
    if (const size_t part = name.find(":MRF:"); !isText(name) && !info->bStatOK && part != std::string::npos) name.resize(part);  // "a.mrf:MRF:L2"
    GDALOpenInfo image(name.c_str(), GA_ReadOnly);
    if (!headerContains(image, guard.mark)) return opener(info);
    const CPLXMLTreeCloser tree = parse(textOf(image));
    bool areCaches = true, areInFolder = true, hasSource = false, isForeign = false;
    std::string index = name.substr(0, name.size() - extensionOf(name).size()) + "idx";
    eachElement(tree.get(), [&](CPLXMLNode& element) {
        hasSource |= EQUAL(element.pszValue, "CachedSource");
        if (EQUAL(element.pszValue, "Source")) isForeign |= !isOwnFile(name, CPLGetXMLValue(&element, "", ""));  // from the working folder
        const bool isIndex = EQUAL(element.pszValue, "IndexFile");
        if (!isIndex && !EQUAL(element.pszValue, "DataFile")) return;
        const std::string file = CPLGetXMLValue(&element, "", "");
        if (isIndex) index = resolveName(name, file);
        if (isOneOf(extensionOf(file), "mrfcache til idx ppg pjg pjp pzp ptf lrc pzs pq3")) return;
        areCaches = false;
        areInFolder &= !isText(name) && liesBelow(name, resolveName(name, file));
    });
    if (isForeign && !refersToOtherSources(name)) return refuse(info->pszFilename, foreignFile);
    const bool mayWrite = areCaches && (image.bStatOK ? isOneOf(extensionOf(name), guard.endings) : name == Opening::Current()->Asked());
    if (!mayWrite && info->eAccess == GA_Update) return refuse(info->pszFilename, "its files are not named as those of an MRF");
    // Pixels in the index are read from the data file, all others from the source.
    VSIStatBufL status;
    const bool isIndexed = !hasSource || (VSIStatL(index.c_str(), &status) == 0 && status.st_size > 0);
    if (!areInFolder && isIndexed) return refuse(info->pszFilename, foreignPixels);
    const MrfCaching caching(mayWrite);
    return opener(info);
}

// Views and virtual tables call functions, and those of SpatiaLite read and write files.
GDALDataset* openTables(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    const std::string userPragma = CPLGetConfigOption("OGR_SQLITE_PRAGMA", "");
    const GdalOption spatialite("SPATIALITE_LOAD", "NO"), pragma("OGR_SQLITE_PRAGMA", (userPragma + ",trusted_schema=OFF").c_str());
    return opener(info);
}

// For drivers that read the bytes of any file as pixels, and that the oldest GDAL releases do not have.
GDALDataset* openNothing(GDALOpenInfo*, const Opener&, const Guard&) { return nullptr; }

// The MEM driver would use any number as the address of its pixels.
GDALDataset* openMemory(GDALOpenInfo* info, const Opener&, const Guard&) {
    return refuse(info->pszFilename, "an image in memory cannot be opened by its address");
}

// The file of a part: "HDF4_SDS:UNKNOWN:/data/a.hdf:0", "HDF5:\"/data/a.h5\"://height".
std::string fileOf(const GDALOpenInfo& info, int index) {
    if (info.bStatOK) return info.pszFilename;
    const CPLStringList parts(CSLTokenizeString2(info.pszFilename, ":", CSLT_HONOURSTRINGS));
    return index < parts.size() ? parts[index] : "";
}

bool areBelow(const std::string& header, const std::vector<std::string>& files) {
    return std::all_of(files.begin(), files.end(), [&](const std::string& file) { return liesBelow(header, file); });
}

// GDAL identifies open netCDF files by their names, as the library of HDF4 does, and reuses them. Each file that has replaced another since
// the last opening gets a path that was never used before: "/data/././a.nc".
std::string uniqueDetour(const std::string& file) {
    static auto& mutex = *new std::mutex;
    static auto& files = *new std::map<std::string, std::pair<std::pair<dev_t, ino_t>, int>>;
    struct stat status{};
    stat(file.c_str(), &status);
    const std::pair identity(status.st_dev, status.st_ino);
    const std::lock_guard guard(mutex);
    auto& [lastIdentity, replacements] = files.try_emplace(file, identity, 0).first->second;
    if (std::exchange(lastIdentity, identity) != identity) ++replacements;
    std::string detour;
    for (int rest = replacements; rest > 0; rest /= 2) detour += rest % 2 ? "./" : ".//";
    return detour;
}

struct Levels : GDALDataset {  // a protected member
    static void InitializeOverviews(GDALDataset& dataset, const std::string& file) {
        (dataset.*&Levels::oOvManager).Initialize(&dataset, file.c_str());
    }
};

GDALDataset* openAsItIs(GDALOpenInfo* info, const std::string& file, const std::function<GDALDataset*(GDALOpenInfo*)>& open) {
    const std::string detour = uniqueDetour(file);
    std::string name = info->pszFilename;
    const size_t at = name.find(file), start = file.rfind('/') + 1;
    if (detour.empty() || at == std::string::npos) return open(info);  // a name may contain a file's with escaped quotes
    const std::string path = std::string(file).insert(start, detour);
    GDALOpenInfo detourInfo(name.replace(at, file.size(), path).c_str(), int(info->nOpenFlags));
    detourInfo.papszOpenOptions = info->papszOpenOptions;
    GDALDataset* const dataset = open(&detourInfo);
    if (!dataset) return nullptr;
    // Everything that GDAL has derived from the name
    const auto straighten = [&](char* text) {
        char* const at = text ? std::strstr(text, path.c_str()) : nullptr;
        if (at) std::memmove(at + start, at + start + detour.size(), std::strlen(at + start + detour.size()) + 1);
    };
    dataset->SetDescription(info->pszFilename);
    for (CSLConstList part = dataset->GetMetadata("SUBDATASETS"); part && *part; ++part) straighten(const_cast<char*>(*part));
    auto* const pamDataset = dynamic_cast<GDALPamDataset*>(dataset);
    GDALDatasetPamInfo* const pamInfo = pamDataset ? pamDataset->GetPamInfo() : nullptr;
    if (!pamInfo) return dataset;
    straighten(pamInfo->pszPamFilename);
    if (!pamInfo->osPhysicalFilename.empty()) pamInfo->osPhysicalFilename = file;
    else if (dataset->GetRasterCount()) Levels::InitializeOverviews(*dataset, file);
    return dataset;
}

GDALDataset* openHdf4(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    if (info->bStatOK && !isOneOf(extensionOf(info->pszFilename), guard.endings)) return nullptr;  // damaged files crash its library
    const std::string file = fileOf(*info, 2);
    return areBelow(file, externalFilesOfHdf4(file.c_str())) ? openAsItIs(info, file, opener) : refuse(info->pszFilename, foreignPixels);
}

GDALDataset* openHdf5(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    static auto* const mutex = new std::recursive_mutex;  // files opened meanwhile are this one, or parts of it that GDAL opens
    const std::lock_guard lock(*mutex);
    const OpenedHdf5Files openedFiles;
    GDALDataset* dataset = opener(info);
    const std::string file = fileOf(*info, 1);
    if (!dataset || areBelow(file, openedFiles.ExternalFiles())) return dataset;
    GDALClose(dataset);
    return refuse(info->pszFilename, foreignPixels);
}

// The netCDF library reads .ncrc, .daprc and .dodsrc when the process first uses it, and never again: in the user's home, and in the
// working folder at that time. They specify its proxy, and the file that is overwritten with the cookies of servers.
bool followsWorkingFolder() {
    static const bool follows = [] {
        std::error_code ignored;
        const char* const home = std::getenv("HOME");
        if (home && std::filesystem::equivalent(home, ".", ignored)) return false;
        return access(".ncrc", F_OK) == 0 || access(".daprc", F_OK) == 0 || access(".dodsrc", F_OK) == 0;
    }();
    return follows;
}

GDALDataset* openNetcdf(GDALOpenInfo* info, const Opener& opener, const Guard& guard) {
    const bool isAddress = std::strstr(info->pszFilename, "://") && !fileOf(*info, 1).starts_with('/');
    if (followsWorkingFolder() && isAddress)
        return refuse("netCDF", "its library would follow a .ncrc, .daprc or .dodsrc from outside the home folder");
    const std::string file = fileOf(*info, 1);
    if (!hasWholeNetcdfHeader(file.c_str())) return refuse(info->pszFilename, "the file ends within its header");
    return openAsItIs(info, file, [&](GDALOpenInfo* detourInfo) { return openHdf5(detourInfo, opener, guard); });
}

GDALDataset* openJpeg(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    return areThermalRecordsSafe(fileOf(*info, 1).c_str()) ? opener(info) : refuse(info->pszFilename, "its thermal records are damaged");
}

// A cell takes at least a digit and a space. GDAL searches for a row without checking whether it is to stop.
GDALDataset* openTextGrid(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    GDALDataset* dataset = opener(info);
    VSIStatBufL status;
    if (!dataset || VSIStatL(info->pszFilename, &status) != 0) return dataset;
    if (double(dataset->GetRasterXSize()) * dataset->GetRasterYSize() * 2 <= double(status.st_size)) return dataset;
    GDALClose(dataset);
    return refuse(info->pszFilename, "the file ends before its last cell");
}

// The FITS library reads "photo.fits(new)" as a copy into a new file, "photo.fits[1]" as a part, and downloads what begins like an address.
GDALDataset* openFits(GDALOpenInfo* info, const Opener& opener, const Guard&) {
    std::string file = fileOf(*info, 1);
    struct stat status;
    const bool isThere = stat(file.c_str(), &status) == 0;
    file.erase(file.find_last_not_of(' ') + 1);
    return isThere && !file.ends_with(')') && !std::strpbrk(info->pszFilename, info->bStatOK ? "[" : "[\\") ? opener(info) : nullptr;
}

constexpr Guard guards[] = {
    {"VRT", openMosaic, "vrt", "<VRTDataset"},
    {"WMS", openWms, "wms xml", "<GDAL_WMS"},
    {"MRF", openMrf, "mrf", "<MRF_META"},
    {"WCS", openByName, "wcs xml", "<WCS_GDAL"},
    {"WMTS", openByName, "wmts xml", "<GDAL_WMTS"},
    {"ECRGTOC", openByName, "xml", "<Table_of_Contents"},
    {"KMLSUPEROVERLAY", openByName, "kml kmz", "<kml"},
    {"OGCAPI", openByName, "moaw json xml", "OGCAPI"},
    {"STACTA", openByName, "json", "stac_"},
    {"STACIT", openByName, "json geojson", "stac_"},
    {"EEDAI", openByName, "", "EEDAI:"},
    {"PLMOSAIC", openByName, "", "PLMosaic:"},
    {"DAAS", openByName, "", "DAAS:"},
    {"NGW", openByName, "", "NGW:"},
    {"HTTP", openByName, "", "http"},
    {"PostGISRaster", openByName, "", "PG:"},
    {"GTI", openNothing}, {"GDALG", openNothing}, {"MiraMonRaster", openNothing},
    {"GPKG", openTables}, {"MBTiles", openTables}, {"Rasterlite", openTables}, {"SQLite", openTables}, {"MEM", openMemory},
    {"ISIS3", openRaw}, {"ISIS2", openRaw}, {"PDS", openRaw}, {"PDS4", openRaw}, {"VICAR", openRaw}, {"ERS", openRaw}, {"PAux", openRaw},
    {"GenBin", openRaw}, {"RRASTER", openRaw}, {"SNODAS", openRaw}, {"NDF", openRaw}, {"FAST", openRaw}, {"EIR", openRaw}, {"MFF", openRaw},
    {"PCIDSK", openRaw}, {"AAIGrid", openTextGrid}, {"GRASSASCIIGrid", openTextGrid}, {"ISG", openTextGrid},
    {"HDF4", openHdf4, "hdf hdf4 h4 he4 he2 hdfeos"}, {"HDF4Image", openHdf4, "hdf hdf4 h4 he4 he2 hdfeos"},
    {"DIMAP", openTiles}, {"TIL", openTiles}, {"RPFTOC", openTiles}, {"SENTINEL2", openTiles}, {"PRF", openTiles}, {"HFA", openHfa},
    {"FITS", openFits},
    {"HDF5", openHdf5}, {"HDF5Image", openHdf5}, {"BAG", openHdf5}, {"S102", openHdf5}, {"S104", openHdf5}, {"S111", openHdf5},
    {"netCDF", openNetcdf}, {"JPEG", openJpeg},
};

// While an image is being opened, it is the image that names others. What GDAL opens later is its pyramid, or was checked before.
bool mayOpen(const std::string& name) {
    for (const Opening* image = Opening::Current(); image->parent; image = image->parent)
        if (name != image->name && !refersToOtherFiles(image->name) && (isReference(name) || !isOwnFile(image->name, name))) return false;
    return true;
}

// A mosaic also gives options to its sources. Some name files to write and folders to empty.
CPLStringList harmlessOptions(char** items) {
    CPLStringList options;
    for (; items && *items; ++items) {
        const std::string name(*items, std::strcspn(*items, "=:"));
        if (!isOneOf(name, "CACHE CLEAR_CACHE CACHE_PATH PRELUDE_STATEMENTS")) options.AddString(*items);
    }
    return options;
}

bool mayBlock(const char* file) {  // a pipe or a terminal
    struct stat status;
    return stat(file, &status) == 0 && (S_ISFIFO(status.st_mode) || S_ISCHR(status.st_mode));
}

GDALDataset* openGuarded(const Opener& opener, GDALOpenInfo* info) {
    if (!Opening::Current()) return opener.open(info);
    const std::string name = info->pszFilename;
    if (!mayOpen(name)) return refuse(info->pszFilename, foreignFile);
    const bool isSource = name != Opening::Current()->Asked();
    const char* const reason = isSource ? whyNoSource(name) : nullptr;
    if (reason) return refuse(name.substr(0, name.find(':')).c_str(), reason);  // what follows may be a password
    const Opening opening(name, Opening::Current());
    const GdalOption oneThread("GDAL_NUM_THREADS", "1");  // several would write other files' dirty blocks, and wait for each other
    // Before a guard reads the file: GDAL tries no further driver after a failure.
    if (opener.guard && opener.driver->pfnIdentify && opener.driver->pfnIdentify(info) == FALSE) return nullptr;
    // Some libraries open the file of a part without using GDAL for it.
    const CPLStringList parts(opener.guard && !info->bStatOK ? CSLTokenizeString2(info->pszFilename, ":", CSLT_HONOURSTRINGS) : nullptr);
    if (std::any_of(parts.List(), parts.List() + parts.size(), mayBlock))
        return refuse(info->pszFilename, "a pipe or a device cannot be opened as an image");
    char** const originalOptions = info->papszOpenOptions;
    CPLStringList safeOptions = isSource ? harmlessOptions(originalOptions) : CPLStringList();
    if (isSource) info->papszOpenOptions = safeOptions.List();
    GDALDataset* const dataset = opener.guard ? opener.guard->open(info, opener, *opener.guard) : opener(info);
    info->papszOpenOptions = originalOptions;
    return dataset;
}

// A driver's function does not know for which driver it is called: each gets one of its own.
constexpr size_t maxDrivers = 400;  // GDAL 3.6 has 210; any beyond would stay unguarded
Opener openers[maxDrivers];

template <size_t number> GDALDataset* openNumbered(GDALOpenInfo* info) { return openGuarded(openers[number], info); }

template <size_t... numbers> constexpr std::array<OpenFunction, maxDrivers> openFunctions(std::index_sequence<numbers...>) {
    return {openNumbered<numbers>...};
}

// Files that are reported as missing

bool isHarmful(const char* file, const char*) {
    const char* const reason = Opening::Current() ? whyNoFile(file) : nullptr;
    if (reason) VSIError(VSIE_FileError, "%s", reason);
    return reason;
}

// If no driver opens a downloaded file from memory, GDAL writes it into the temporary folder for a moment: the server chooses the name, and
// an existing file there would be lost.
bool mustBeHidden(const char* file, const char* access) {
    const Opening* const opening = Opening::Current();
    if (!opening || !access) return false;
    const bool isFetching = opening->parent && isOneOf(opening->name.substr(0, opening->name.find(':')), "http https ftp");
    struct stat status;
    return (isFetching && *access == 'w' && lstat(file, &status) == 0) || mayBlock(file);
}

}

void installGdalGuards() {
    static constexpr auto functions = openFunctions(std::make_index_sequence<maxDrivers>());
    GDALDriverManager& drivers = *GetGDALDriverManager();
    size_t count = 0;
    for (int i = 0; i < drivers.GetDriverCount() && count < maxDrivers; ++i) {
        GDALDriver* const driver = drivers.GetDriver(i);
        const auto guard = std::find_if(std::begin(guards), std::end(guards),
                                        [&](const Guard& entry) { return EQUAL(entry.driver, driver->GetDescription()); });
        if (driver->pfnOpen) openers[count++] = {driver, driver->pfnOpen, guard == std::end(guards) ? nullptr : guard};
    }
    for (size_t i = 0; i < count; ++i) openers[i].driver->pfnOpen = functions[i];  // last: other threads may use GDAL already
    for (const char* start : {"/vsicurl/", "/vsicurl?", "/vsisparse/", "/vsikerchunk_json_ref/", "/vsikerchunk_json_ref_cached/",
                              "/vsikerchunk_parquet_ref/"})
        guardFileSystem(start, isHarmful);
    guardFileSystem("", mustBeHidden);
}

struct GuardedFile::State {
    State(const std::string& name, const cloud::StoreSettingsPtr& settings) : opening(name, nullptr), store(settings) {}
    LibraryMessages messages;
    Opening opening;
    cloud::StoreScope store;
};

GuardedFile::GuardedFile(const std::string& name, const cloud::StoreSettingsPtr& settings)
    : state(std::make_unique<State>(name, settings)) {}
GuardedFile::~GuardedFile() = default;
bool GuardedFile::IsActive() { return Opening::Current(); }

}
