/*
 * Lets callers read, write and seek in a disk file through a COM stream once Open has succeeded;
 * before that, these calls return E_UNEXPECTED. position is where the caller stands, filePosition
 * where the File stands. Seek changes just the first, and Read and Write bring the two together
 * through seekToPosition before each transfer. size is taken at Open and raised by Write; it
 * bounds Read and is the end from which Seek counts.
 */
#include <algorithm>
#include <cerrno>
#include <memory>
#include "com/answer.h"
#include "com/factory.h"
#include "objects/streams/streams.h"
#include "os/files.h"

inline namespace tessarin {

namespace {

constexpr int64_t ReserveStep = 1 << 20;

// Reads errno as the failed file call left it, so nothing that can change errno may run in
// between.
HRESULT writeFailure() { return errno == ENOSPC || errno == EDQUOT || errno == EFBIG ? STG_E_MEDIUMFULL : STG_E_WRITEFAULT; }

class FileStream final : public ComObject<FileStream, IFileStream, IStream, IFileOfStream> {
public:
    HRESULT Open(BSTR path, int32_t mode) override {
        if (!path || mode < 1 || mode > 2) return E_INVALIDARG;
        auto newFile = std::make_unique<File>(path);
        errno = 0;
        if (!newFile->Open(mode == 1, 1, 0, 0, 0)) return errno == ENOENT || errno == ENOTDIR ? STG_E_FILENOTFOUND : STG_E_ACCESSDENIED;
        // The former file is replaced only after the new one has opened, so a failed Open leaves
        // the stream as it was.
        file = std::move(newFile);
        size = file->GetLength64();
        position = filePosition = reservedSize = 0;
        return S_OK;
    }

    HRESULT get_File(BSTR* path) override { return file ? answer(file->GetPath(), path) : E_UNEXPECTED; }

    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        if (read) *read = 0;
        if (!file) return E_UNEXPECTED;
        if (!buffer && count) return E_POINTER;
        // Beyond the end this is 0, and a short read still succeeds: with size 10, position 8 and
        // count 5, 2 bytes are read.
        const int64_t available = std::min<int64_t>(count, std::max<int64_t>(size - position, 0));
        for (int64_t total = 0; total < available;) {
            if (!seekToPosition()) return E_FAIL;
            const int32_t part = file->Read(static_cast<uint8_t*>(buffer) + total, int32_t(std::min<int64_t>(available - total, 1 << 30)));
            if (part <= 0) return E_FAIL;  // the file was truncated, or cannot be read
            total += part;
            position = filePosition += part;
            if (read) *read = uint32_t(total);
        }
        return S_OK;
    }

    HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) override {
        if (written) *written = 0;
        if (!file) return E_UNEXPECTED;
        if (!count) return S_OK;
        if (!buffer) return E_POINTER;
        const int64_t end = position + count;
        if (end > reservedSize) {
            errno = 0;
            // Goes to the next multiple of 1 MiB, so that small writes in a row share one
            // reservation: end 100 gives 1048576, and end 1048576 gives 2097152. If that much
            // cannot be had, the exact end is tried before the write fails.
            const int64_t roundedEnd = (end / ReserveStep + 1) * ReserveStep;
            if (file->Reserve(roundedEnd)) reservedSize = roundedEnd;
            else if (file->Reserve(end)) reservedSize = end;
            else return writeFailure();
        }
        for (uint32_t total = 0; total < count;) {
            if (!seekToPosition()) return writeFailure();
            const int32_t part = file->Write(static_cast<const uint8_t*>(buffer) + total,
                                             int32_t(std::min<uint32_t>(count - total, 1 << 30)));
            if (part <= 0) return writeFailure();
            total += uint32_t(part);
            position = filePosition += part;
            size = std::max(size, position);
            if (written) *written = total;
        }
        return S_OK;
    }

    // Only stores the position: querying the position or the length does not discard the buffer.
    HRESULT Seek(int64_t distance, uint32_t origin, uint64_t* newPosition) override {
        if (!file) return E_UNEXPECTED;
        const int64_t start = origin == 0 ? 0 : origin == 1 ? position : size;
        // With start 10, a distance of -10 is accepted and -11 is not. The upper limit is found by
        // subtraction because start + distance could overflow.
        if (origin > 2 || distance < -start || distance > INT64_MAX - start) return E_INVALIDARG;
        position = start + distance;
        if (newPosition) *newPosition = uint64_t(position);
        return S_OK;
    }

private:
    bool seekToPosition() {
        if (position != filePosition && !file->Seek64(position, 0)) return false;
        filePosition = position;
        return true;
    }

    std::unique_ptr<File> file;
    int64_t size = 0, position = 0, filePosition = 0, reservedSize = 0;
};

const RegisterClass<FileStream> registration{CLSID_FileStream, L"FileStream"};

}

}
