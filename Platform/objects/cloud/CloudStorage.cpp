/*
 * Opens, examines, moves, copies and deletes files through GDAL, and hands out open files as COM
 * streams or file objects. Object paths pass through find, which resolves them and may lend them
 * the settings of the opened connection file; GDAL is then called within a StoreScope for those
 * settings. An open file keeps its settings, since GDAL may contact the store at a later read,
 * write or close. Call OpenConnectionFile first if plain object paths are to use the settings of a
 * connection; paths through a connection file work without it.
 */
#include <cerrno>
#include <filesystem>
#include <cpl_vsi.h>
#include "com/factory.h"
#include "com/stream.h"
#include "halvex/text.h"
#include "objects/cloud/CloudPaths.h"
#include "objects/json/json.h"
#include "objects/table/copies.h"
#include "os/gdalDrivers.h"
#include "os/files.h"

inline namespace tessarin {

namespace cloud {
namespace {

// Owns the open file for both wrappers below. The destructor cannot report a failed close;
// CloudFile::Close does.
struct Handle {
    VSILFILE* file = nullptr;
    StoreSettingsPtr settings;  // for all access to the file
    ~Handle() {
        // Must come before the close, because closing a written object can complete its upload and
        // needs the keys of the store.
        const StoreScope scope(settings);
        if (file) VSIFCloseL(file);
    }
    HRESULT expectEnd() const {  // after a short read: VSIFEofL also returns true if the server refused it
        // Compares the position with the size, found by seeking to the end. In a file of 100
        // bytes, a read that stopped at 100 gives S_OK, and one that stopped at 60 gives E_FAIL.
        const vsi_l_offset position = VSIFTellL(file);
        const bool isAtEnd = VSIFSeekL(file, 0, SEEK_END) == 0 && VSIFTellL(file) <= position;
        // Returns to the old position in both cases, so the caller can go on from where the read
        // stopped.
        return VSIFSeekL(file, position, SEEK_SET) == 0 && isAtEnd ? S_OK : E_FAIL;
    }
};

// Converts each origin to an offset from the start, because GDAL's offsets are unsigned and cannot
// express a move backwards. With a size of 1000, offset -100 from origin 2 becomes 900.
HRESULT seek(VSILFILE* file, int64_t offset, int32_t origin) {
    if (origin < 0 || origin > 2) return E_INVALIDARG;
    if (origin == 1) offset += int64_t(VSIFTellL(file));
    if (origin == 2) {
        if (VSIFSeekL(file, 0, SEEK_END) != 0) return E_FAIL;
        offset += int64_t(VSIFTellL(file));
    }
    // A negative result is refused before the cast, which would turn it into a huge offset.
    return offset >= 0 && VSIFSeekL(file, vsi_l_offset(offset), SEEK_SET) == 0 ? S_OK : E_INVALIDARG;
}

// After Close the file is null, and the methods that need it return E_UNEXPECTED.
class CloudFile final : public ComObject<CloudFile, ICloudFile>, Handle {
public:
    CloudFile(VSILFILE* openFile, StoreSettingsPtr fileSettings) { file = openFile, settings = std::move(fileSettings); }
    HRESULT get_Length(int64_t* length) override {
        const StoreScope scope(settings);
        if (!length) return E_POINTER;
        if (!file) return E_UNEXPECTED;
        // The length is measured by seeking to the end, so the position is saved here and restored
        // afterwards.
        const vsi_l_offset position = VSIFTellL(file);
        if (VSIFSeekL(file, 0, SEEK_END) != 0) return E_FAIL;
        *length = int64_t(VSIFTellL(file));
        return VSIFSeekL(file, position, SEEK_SET) == 0 ? S_OK : E_FAIL;
    }
    HRESULT Seek(int64_t offset, int32_t origin) override {
        const StoreScope scope(settings);
        return file ? seek(file, offset, origin) : E_UNEXPECTED;
    }
    // Needs no scope: telling the position sends no request to the store.
    HRESULT Tell(int64_t* position) override { return file ? answer(VSIFTellL(file), position) : E_UNEXPECTED; }
    HRESULT Read(void* buffer, int32_t size, int32_t count, int32_t* read) override {
        const StoreScope scope(settings);
        if (!buffer || size < 1 || count < 0) return E_INVALIDARG;
        if (!file) return E_UNEXPECTED;
        // Counts whole items only: with 22 bytes left, size 4 and count 10, the result is 5.
        const size_t itemsRead = VSIFReadL(buffer, size_t(size), size_t(count), file);
        if (read) *read = int32_t(itemsRead);
        // A short read alone does not show whether the data ended or the server failed, so
        // expectEnd decides.
        return itemsRead == size_t(count) ? S_OK : expectEnd();
    }
    HRESULT Write(const void* buffer, int32_t size, int32_t count, int32_t* written) override {
        const StoreScope scope(settings);
        if (!buffer || size < 1 || count < 0) return E_INVALIDARG;
        if (!file) return E_UNEXPECTED;
        // Cleared so that an ENOSPC left by an earlier call is not taken for the cause of this
        // failure.
        errno = 0;
        const size_t itemsWritten = VSIFWriteL(buffer, size_t(size), size_t(count), file);
        if (written) *written = int32_t(itemsWritten);
        return itemsWritten == size_t(count) ? S_OK : errno == ENOSPC ? STG_E_MEDIUMFULL : STG_E_WRITEFAULT;
    }
    HRESULT Close() override {
        const StoreScope scope(settings);
        // Clearing the member first keeps the destructor from closing the file again, and makes a
        // second Close return S_OK.
        VSILFILE* closing = std::exchange(file, nullptr);
        return !closing || VSIFCloseL(closing) == 0 ? S_OK : STG_E_WRITEFAULT;
    }
};

// The file is never null here: the stream is created only after open has succeeded, and no method
// clears it.
class CloudStream final : public ComObject<CloudStream, IStream>, Handle {
public:
    CloudStream(VSILFILE* openFile, StoreSettingsPtr fileSettings) { file = openFile, settings = std::move(fileSettings); }
    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        const StoreScope scope(settings);
        // The item size is 1, so the result is a number of bytes, as IStream requires.
        const size_t bytesRead = VSIFReadL(buffer, 1, count, file);
        if (read) *read = uint32_t(bytesRead);
        return bytesRead == count ? S_OK : expectEnd();
    }
    HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) override {
        const StoreScope scope(settings);
        const size_t bytesWritten = VSIFWriteL(buffer, 1, count, file);
        if (written) *written = uint32_t(bytesWritten);
        return bytesWritten == count ? S_OK : STG_E_WRITEFAULT;
    }
    HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) override {
        const StoreScope scope(settings);
        // The STREAM_SEEK values 0, 1 and 2 have the same meaning as the origins of seek.
        RETURN_IF_FAILED(seek(file, move, int32_t(origin)));
        if (position) *position = VSIFTellL(file);
        return S_OK;
    }
};

class RasterCloudStorage final : public ComObject<RasterCloudStorage, IRasterCloudStorage> {
public:
    HRESULT OpenStream(BSTR object, BSTR mode, IStream** stream) override {
        // Sets the result to null first, so it is defined on each failure that follows.
        RETURN_IF_FAILED(answer(nullptr, stream));
        return guarded([&]() -> HRESULT {
            VSILFILE* file = nullptr;
            StoreSettingsPtr settings;
            RETURN_IF_FAILED(open(object, mode, file, settings));
            *stream = makeObject<CloudStream>(file, settings).detach();
            return S_OK;
        });
    }
    HRESULT OpenFile(BSTR object, BSTR mode, ICloudFile** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        return guarded([&]() -> HRESULT {
            VSILFILE* file = nullptr;
            StoreSettingsPtr settings;
            RETURN_IF_FAILED(open(object, mode, file, settings));
            *result = makeObject<CloudFile>(file, settings).detach();
            return S_OK;
        });
    }
    HRESULT FileExists(BSTR object, VARIANT_BOOL* exists) override {
        VSIStatBufL info;
        // A path that cannot be resolved or examined counts as not existing. The structure is read
        // only after success, as it is not filled otherwise.
        return answer(SUCCEEDED(stat(object, info)) && !VSI_ISDIR(info.st_mode), exists);
    }
    HRESULT FolderExists(BSTR object, VARIANT_BOOL* exists) override {
        VSIStatBufL info;
        return answer(SUCCEEDED(stat(object, info)) && VSI_ISDIR(info.st_mode), exists);
    }
    HRESULT DeleteFile(BSTR object) override {
        return guarded([&]() -> HRESULT {
            ObjectPath location;
            RETURN_IF_FAILED(find(object, location));
            const StoreScope scope(location.settings);
            // On failure, failed derives its code from errno, which must not be left over from
            // another call.
            errno = 0;
            return VSIUnlink(location.path.c_str()) == 0 ? S_OK : failed(L"Deleting", location.path);
        });
    }
    // Upload and download are the same operation: copy resolves both sides alike, whether local or
    // in a store.
    HRESULT UploadFile(BSTR localPath, BSTR object, int32_t) override { return copy(localPath, object); }
    HRESULT DownloadFile(BSTR object, BSTR localPath, int32_t) override { return copy(object, localPath); }
    HRESULT MoveFile(BSTR object, BSTR destination) override {
        return guarded([&]() -> HRESULT {
            ObjectPath from, to;
            RETURN_IF_FAILED(find(object, from));
            RETURN_IF_FAILED(find(destination, to));
            // Without this test and the next one, copying a file onto itself and then deleting the
            // source could lose the only copy.
            if (from.path == to.path) return S_OK;
            std::error_code ignored;  // the file may have two paths
            // A link to the source is equivalent to it, but the move still has to replace the
            // link, so links skip the test below.
            const bool isLink = std::filesystem::is_symlink(to.path, ignored);
            if (!isLink && std::filesystem::equivalent(from.path, to.path, ignored)) return S_OK;
            // Compares the objects, not their content. Only one set of settings can be in force
            // during a rename, so sides with different ones go straight to the copy.
            if (from.settings == to.settings) {
                const StoreScope scope(from.settings);
                // A failed rename is not final, as the copy below is tried next, so its error is
                // not shown.
                const QuietErrors quiet;
                if (VSIRename(from.path.c_str(), to.path.c_str()) == 0) return S_OK;  // refused between two stores
            }
            // The source is deleted only after a complete copy. If the deletion fails, both files
            // exist and an error is returned.
            RETURN_IF_FAILED(copyFile(from, to));
            const StoreScope scope(from.settings);
            return VSIUnlink(from.path.c_str()) == 0 ? S_OK : failed(L"Deleting", from.path);
        });
    }
    HRESULT Stat(BSTR object, struct _stat64* result) override {
        if (!result) return E_POINTER;
        VSIStatBufL info;
        RETURN_IF_FAILED(stat(object, info));
        *result = {};
        result->st_mode = info.st_mode;
        result->st_size = info.st_size;
        result->st_mtime = info.st_mtime;
        // A time of 0 is taken as unknown and replaced by the time of the last change.
        result->st_ctime = info.st_ctime ? info.st_ctime : info.st_mtime;
        result->st_atime = info.st_atime;
        return S_OK;
    }

    HRESULT OpenConnectionFile(BSTR path) override {
        return path && *path ? guarded([&] { return readConnection(path, connection); }) : E_INVALIDARG;
    }
    HRESULT get_ConnectionDescription(IJSONObject** description) override {
        RETURN_IF_FAILED(answer(nullptr, description));
        // Before any connection file is read, a new JSON object takes the place of the
        // description, so callers get an object instead of null.
        if (!connection.description) RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, connection.description));
        return tables::copyOf(connection.description).copyTo(description);  // callers may change it
    }
    HRESULT get_Root(BSTR* text) override { return answer(connection.root, text); }
    HRESULT get_CopyContext(IUnknown** context) override { return context ? (*context = nullptr, S_OK) : E_POINTER; }

private:
    // A plain object path below the root of this store is accessed with its settings.
    HRESULT find(const wchar_t* object, ObjectPath& result) const {
        RETURN_IF_FAILED(objectPath(object, result));
        // Settings that came with the path itself win. A path outside the root keeps null, so the
        // keys of this store are not used for another one.
        if (!result.settings && connection.settings && connection.settings->AreFor(result.path)) result.settings = connection.settings;
        return S_OK;
    }
    HRESULT open(const wchar_t* object, const wchar_t* mode, VSILFILE*& file, StoreSettingsPtr& settings) const {
        std::string fileMode = String(mode && *mode ? mode : L"r").ToUtf8();
        ObjectPath location;
        RETURN_IF_FAILED(find(object, location));
        // Adds binary mode, so "r" becomes "rb"; in text mode Windows would convert line ends and
        // damage the data.
        if (fileMode.find('b') == fileMode.npos) fileMode += 'b';
        const StoreScope scope(location.settings);
        errno = 0;
        {
            // Silences GDAL only during the open; the block ends before failed reports the error.
            const QuietErrors quiet;
            file = VSIFOpenL(location.path.c_str(), fileMode.c_str());
        }
        // Passed back because the wrapper needs them for as long as the file is open.
        settings = location.settings;
        return file ? S_OK : failed(L"Opening", location.path);
    }
    HRESULT stat(const wchar_t* object, VSIStatBufL& info) const {
        return guarded([&]() -> HRESULT {
            ObjectPath location;
            RETURN_IF_FAILED(find(object, location));
            const StoreScope scope(location.settings);
            // Callers use this to test for existence, so a missing object is an expected answer
            // and not worth a message.
            const QuietErrors quiet;
            return VSIStatL(location.path.c_str(), &info) == 0 ? S_OK : DATASET_E_MISSING;
        });
    }
    HRESULT copy(const wchar_t* from, const wchar_t* to) const {
        return guarded([&]() -> HRESULT {
            ObjectPath source, target;
            RETURN_IF_FAILED(find(from, source));
            RETURN_IF_FAILED(find(to, target));
            return copyFile(source, target);
        });
    }
    // Empty until OpenConnectionFile succeeds; find then lends its settings to paths below its
    // root.
    Connection connection;
};
const RegisterClass<RasterCloudStorage> registration{CLSID_RasterCloudStorage, L"RasterCloudStorage"};

}
}

}
