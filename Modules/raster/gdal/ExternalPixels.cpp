#include "Modules/raster/gdal/ExternalPixels.h"
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <set>
#define H5_USE_110_API  // later versions keep these calls under it
#include <hdf5.h>
#include "Modules/raster/gdal/BigEndianFile.h"
#include "Modules/raster/gdal/OwnFiles.h"

inline namespace tessarin {

// HDF4: blocks of entries (tag, reference, offset, length), all big-endian

namespace {

constexpr uint32_t magic = 0x0E031301;
constexpr uint16_t isSpecial = 0x4000, isExternal = 2;

// An entry's own header: its kind, the length and offset in the other file, then the name.
void addExternal(BigEndianFile& contents, uint32_t offset, std::vector<std::string>& files) {
    uint16_t kind = 0;
    uint32_t length = 0, start = 0, nameLength = 0;
    if (!contents.Seek(offset) || !contents.Read(kind) || kind != isExternal) return;
    if (!contents.Read(length) || !contents.Read(start) || !contents.Read(nameLength)) return;
    std::string name(std::min<uint32_t>(nameLength, 4096), '\0');
    contents.Read(name.data(), name.size());
    files.emplace_back(name.c_str());
}

}

std::vector<std::string> externalFilesOfHdf4(const char* name) {
    std::vector<std::string> files;
    BigEndianFile contents(name);
    uint32_t next = 0;
    if (!contents || !contents.Read(next) || next != magic) return files;
    next = 4;
    for (int blocks = 0; next != 0 && blocks < 100000; ++blocks) {  // they may form a cycle
        uint16_t count = 0;
        const uint32_t block = next;
        if (!contents.Seek(block) || !contents.Read(count) || !contents.Read(next)) break;
        for (uint32_t i = 0; i < count; ++i) {
            uint16_t tag = 0, reference = 0;
            uint32_t offset = 0;
            if (!contents.Seek(block + 6 + i * 12) || !contents.Read(tag) || !contents.Read(reference) || !contents.Read(offset)) break;
            if (tag & isSpecial) addExternal(contents, offset, files);
        }
    }
    return files;
}

// HDF5

namespace {

struct Handle {
    explicit Handle(hid_t id) : id(id) {}
    ~Handle() { if (id >= 0) H5Idec_ref(id); }
    Handle(const Handle&) = delete;
    explicit operator bool() const { return id >= 0; }
    const hid_t id;
};

// The folder to which names in the object's file are relative. "a0.h5" may be the first of several parts: GDAL opens it as "a%d.h5".
std::string folderAround(hid_t object) {
    char text[4096] = "";
    H5Fget_name(object, text, sizeof text);
    std::string name = text;
    const Handle file(H5Iget_file_id(object)), access(H5Fget_access_plist(file.id));
    const size_t number = name.rfind("%d");
    if (number != name.npos && H5Pget_driver(access.id) == H5FD_FAMILY) name[number] = '0', name.erase(number + 1, 1);
    return folderOf(name);
}

class Search {
public:
    void Group(hid_t group) {
        if (depth == maxNested) { files.emplace_back(); return; }  // treated as foreign
        ++depth;
        H5Lvisit(group, H5_INDEX_NAME, H5_ITER_NATIVE, link, this);
        --depth;
    }
    std::vector<std::string> files;

private:
    static constexpr int maxNested = 16, maxForeignObjects = 10000;  // files, and objects in them: links may form cycles

    static herr_t link(hid_t group, const char* name, const H5L_info_t* info, void* data) {
        Search& search = *static_cast<Search*>(data);
        if (search.depth > 1 && ++search.foreignObjects > maxForeignObjects) {
            search.files.emplace_back();
            return 1;
        }
        const Handle object(H5Oopen(group, name, H5P_DEFAULT));  // follows links into other files too
        if (!object) return 0;
        if (H5Iget_type(object.id) == H5I_DATASET) search.dataset(object.id);
        else if (info->type == H5L_TYPE_EXTERNAL && H5Iget_type(object.id) == H5I_GROUP) search.Group(object.id);
        return 0;
    }

    void dataset(hid_t dataset) {
        const Handle properties(H5Dget_create_plist(dataset));
        if (!properties) return;
        char name[4096] = "";
        const int count = H5Pget_external_count(properties.id);
        for (int i = 0; i < count; ++i) {
            off_t offset = 0;
            hsize_t size = 0;
            H5Pget_external(properties.id, unsigned(i), sizeof name - 1, name, &offset, &size);
            files.emplace_back(name);
        }
        size_t sources = 0;
        if (H5Pget_layout(properties.id) != H5D_VIRTUAL || H5Pget_virtual_count(properties.id, &sources) < 0) return;
        const std::string folder = folderAround(dataset);
        for (size_t i = 0; i < sources; ++i) {
            const ssize_t length = H5Pget_virtual_filename(properties.id, i, name, sizeof name);
            if (length >= ssize_t(sizeof name) || std::strchr(name, '%')) files.emplace_back();  // a pattern for other names
            else if (length > 0 && std::strcmp(name, ".") != 0) source(name[0] == '/' ? std::string(name) : folder + "/" + name);
        }
    }

    // Parts of a dataset may come from datasets of another file, which may store their pixels anywhere.
    void source(const std::string& path) {
        if (!sources.insert(path).second) return;
        const Handle file(H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT));
        if (file) Group(file.id);
        else files.emplace_back();
    }

    std::set<std::string> sources;
    int depth = 0, foreignObjects = 0;
};

std::vector<int64_t> openFiles() {
    std::vector<hid_t> files(size_t(std::max<ssize_t>(H5Fget_obj_count(H5F_OBJ_ALL, H5F_OBJ_FILE), 0)));
    const ssize_t count = files.empty() ? 0 : H5Fget_obj_ids(H5F_OBJ_ALL, H5F_OBJ_FILE, files.size(), files.data());
    files.resize(size_t(std::max<ssize_t>(count, 0)));
    return {files.begin(), files.end()};
}

}

// The netCDF library looks for many things that may be missing, and prevents HDF5 from printing errors about them only in the first thread.
OpenedHdf5Files::OpenedHdf5Files() : earlierFiles(openFiles()) { H5Eset_auto(H5E_DEFAULT, nullptr, nullptr); }

std::vector<std::string> OpenedHdf5Files::ExternalFiles() const {
    Search search;
    H5E_BEGIN_TRY {  // other threads may close theirs meanwhile
        for (const int64_t file : openFiles())
            if (std::find(earlierFiles.begin(), earlierFiles.end(), file) == earlierFiles.end()) search.Group(hid_t(file));
    } H5E_END_TRY
    return search.files;
}

}
