#pragma once
#include <cerrno>
#include <memory>
#include "Modules/raster/gdal/GdalVersions.h"

inline namespace tessarin {

// A file that GDAL writes. Once the disk has refused a part of it, it takes no more, and nothing can be read from it. So an edited TIFF
// keeps the directory that it had; and GDAL does not take pixels for the way to one that never came, which it would follow for ever.
// Writing the part again would not help: GDAL has dropped others with it, which it had held back.
class FailFastFile final : public VSIVirtualHandle {
public:
    explicit FailFastFile(VSIVirtualHandle* own) : own(own) {}

    size_t Write(const void* bytes, size_t size, size_t count) {
        const size_t written = isCut() ? 0 : own->Write(bytes, size, count);
        heed(size && written != count);
        return written;
    }
    size_t Write(const void* bytes, size_t size) { return Write(bytes, 1, size); }
    int Truncate(vsi_l_offset size) override { return isCut() ? -1 : heed(own->Truncate(size)); }
    int Flush() override { return heed(own->Flush()); }
    int Seek(vsi_l_offset offset, int from) override { return heed(own->Seek(offset, from)); }  // writes what was held back too
    int Close() override { return own->Close() != 0 || isCut() ? -1 : 0; }

    size_t Read(void* bytes, size_t size, size_t count) { return isCut() ? 0 : own->Read(bytes, size, count); }
    size_t Read(void* bytes, size_t size) { return Read(bytes, 1, size); }
    size_t PRead(void* bytes, size_t size, vsi_l_offset offset) const override { return isCut() ? 0 : own->PRead(bytes, size, offset); }
    bool HasPRead() const override { return own->HasPRead(); }
    int Eof() override { return isCut() || own->Eof(); }
    int Error() { return isCut() || errorOf(*own); }
    void ClearErr() { clearError(*own); }
    vsi_l_offset Tell() override { return own->Tell(); }
    void* GetNativeFileDescriptor() override { return own->GetNativeFileDescriptor(); }
    VSIRangeStatus GetRangeStatus(vsi_l_offset offset, vsi_l_offset length) override { return own->GetRangeStatus(offset, length); }

private:
    int heed(int failure) {
        const bool isRefused = failure && errno != EINVAL;  // that is said of places that no file has: damaged ones may lead there
        if (isRefused && !reason) reason = errno ? errno : EIO;
        return failure;
    }
    bool isCut() const { return reason && (errno = reason); }  // it tells GDAL's complaints apart

    const std::unique_ptr<VSIVirtualHandle> own;
    int reason = 0;  // why the disk refused
};

}
