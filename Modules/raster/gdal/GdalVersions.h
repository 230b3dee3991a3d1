// What GDAL's releases from 3.6 to 3.13 declare differently. Types are derived from its own declarations, and methods that only some
// releases call are declared without "override".
#pragma once
#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <cpl_vsi_virtual.h>
#include <gdal_pam.h>
#include <gdal_proxy.h>

inline namespace tessarin {

using GdalItems = decltype(std::declval<GDALMajorObject&>().GetMetadata());  // a list of strings

template <class GeoTransform> std::remove_cvref_t<GeoTransform> parameterOf(CPLErr (GDALPamDataset::*)(GeoTransform));
using GeoTransformBeside = decltype(parameterOf(&GDALPamDataset::SetGeoTransform));  // constructed from a pointer to its six numbers

// A band that forwards all calls to another one.
class ForwardingBand : public GDALProxyRasterBand {
public:
    explicit ForwardingBand(GDALRasterBand& pixels) : pixels(pixels) {
        eDataType = pixels.GetRasterDataType();
        nRasterXSize = pixels.GetXSize();
        nRasterYSize = pixels.GetYSize();
        pixels.GetBlockSize(&nBlockXSize, &nBlockYSize);
    }
protected:
    GDALRasterBand* RefUnderlyingRasterBand() const { return &pixels; }
    GDALRasterBand* RefUnderlyingRasterBand(bool) const { return &pixels; }
    GDALRasterBand& pixels;
};

// An open file: a raw or a smart pointer.
using OpenedFile = decltype(std::declval<VSIFilesystemHandler&>().Open("", "", false, nullptr));
template <class File> VSIVirtualHandle* releaseHandle(File& file) {
    if constexpr (std::is_pointer_v<File>) return file;
    else return file.release();
}
template <class File> int errorOf(File& file) {
    if constexpr (requires { file.Error(); }) return file.Error();
    else return 0;
}
template <class File> void clearError(File& file) {
    if constexpr (requires { file.ClearErr(); }) file.ClearErr();
}

// The file system for names with this prefix. GDAL 3.13 deletes it when another one replaces it: there, this function shares ownership.
#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 13, 0)
using FileSystem = VSIFilesystemHandler*;
inline FileSystem fileSystemOf(const std::string& start) { return VSIFileManager::GetHandler(start.c_str()); }
#else
using FileSystem = std::shared_ptr<VSIFilesystemHandler>;
FileSystem fileSystemOf(const std::string& start);
template <auto manager, auto ofPlainPaths, auto others> struct FileSystems {  // reaches private members
    friend FileSystem fileSystemOf(const std::string& start) {
        return (manager()->*others).contains(start) ? (manager()->*others)[start] : manager()->*ofPlainPaths;
    }
};
template struct FileSystems<&VSIFileManager::Get, &VSIFileManager::m_poDefaultHandler, &VSIFileManager::m_apoHandlers>;
#endif

// Forwards calls that the releases declare differently.
template <class> struct RenamingFileSystem;
template <class... Progress>
struct RenamingFileSystem<int (VSIFilesystemHandler::*)(const char*, const char*, Progress...)> : VSIFilesystemHandler {
    explicit RenamingFileSystem(const FileSystem& base) : base(base) {}
    int Rename(const char* from, const char* to, Progress... progress) override { return base->Rename(from, to, progress...); }
    const FileSystem base;
};
struct ForwardingFileSystem : RenamingFileSystem<decltype(&VSIFilesystemHandler::Rename)> {
    using RenamingFileSystem::RenamingFileSystem;
    bool IsLocal(const char* path) { return base->IsLocal(path); }
    bool IsLocal(const char* path) const { return base->IsLocal(path); }
    char** ReadDir(const char* folder) { return ReadDirEx(folder, 0); }
};

}
