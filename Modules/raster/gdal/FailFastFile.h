#pragma once
#include <cerrno>
#include <memory>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalVersions.h"

inline namespace tessarin {

// A file that GDAL reads or writes. FailedReads counts its failed reads. If GDAL writes the file, all further writes and reads fail after
// the first failure. So an edited TIFF keeps its old directory, and GDAL does not mistake pixels for the offset of a directory that was
// never written, which would cause an endless loop. Retrying the write would not help: GDAL has discarded other data that it had buffered.
class FailFastFile final : public VSIVirtualHandle {
public:
    FailFastFile(VSIVirtualHandle* file, bool isWritable) : file(file), isWritable(isWritable) {}

    size_t Write(const void* bytes, size_t size, size_t count) {
        const size_t written = hasFailed() ? 0 : file->Write(bytes, size, count);
        recordFailure(size && written != count);
        return written;
    }
    size_t Write(const void* bytes, size_t size) { return Write(bytes, 1, size); }
    int Truncate(vsi_l_offset size) override { return hasFailed() ? -1 : recordFailure(file->Truncate(size)); }
    int Flush() override { return recordFailure(file->Flush()); }
    int Seek(vsi_l_offset offset, int from) override { return recordFailure(file->Seek(offset, from)); }  // also writes buffered data
    int Close() override { return file->Close() != 0 || hasFailed() ? -1 : 0; }

    size_t Read(void* bytes, size_t size, size_t count) {
        if (hasFailed()) return 0;
        const size_t read = file->Read(bytes, size, count);
        if (size && read != count && !file->Eof()) {
            FailedReads::Add();
            recordFailure(true);
        }
        return read;
    }
    size_t Read(void* bytes, size_t size) { return Read(bytes, 1, size); }
    size_t PRead(void* bytes, size_t size, vsi_l_offset start) const override { return hasFailed() ? 0 : file->PRead(bytes, size, start); }
    bool HasPRead() const override { return file->HasPRead(); }
    int Eof() override { return hasFailed() || file->Eof(); }
    int Error() { return hasFailed() || errorOf(*file); }
    void ClearErr() { clearError(*file); }
    vsi_l_offset Tell() override { return file->Tell(); }
    void* GetNativeFileDescriptor() override { return file->GetNativeFileDescriptor(); }
    VSIRangeStatus GetRangeStatus(vsi_l_offset offset, vsi_l_offset length) override { return file->GetRangeStatus(offset, length); }

private:
    int recordFailure(int failure) {
        const bool isRefused = failure && isWritable && errno != EINVAL;  // reported for invalid offsets, which damaged files may contain
        if (isRefused && !reason) reason = errno ? errno : EIO;
        return failure;
    }
    bool hasFailed() const { return reason && (errno = reason); }  // GdalErrors classifies failures by errno

    const std::unique_ptr<VSIVirtualHandle> file;
    const bool isWritable;
    int reason = 0;  // errno of the first failure; 0: none
};

}
