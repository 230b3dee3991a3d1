#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <vector>
#include <ogr_spatialref.h>
#include "platform.h"

inline namespace tessarin {

struct LasPoint {
    enum Class : uint8_t { Unclassified = 1, Ground = 2 };
    double x, y, z;
    uint8_t classification;
};

// A LAS file: either written once, from first point to last, or opened to read its points any number of times and change their classes.
class LasFile {
public:
    LasFile() = default;
    ~LasFile() { Close(); }
    LasFile(const LasFile&) = delete;
    LasFile& operator=(const LasFile&) = delete;

    // Coordinates are stored in steps of 0.001 units (degrees: 1e-7) from the offset. reference: WKT, may be empty.
    HRESULT Create(const wchar_t* path, const wchar_t* reference, double xOffset, double yOffset);
    // Skips points with a NaN coordinate. E_INVALIDARG: too far from the offset. After a failure the file cannot be finished.
    HRESULT Append(std::span<const WKSPointZ> points);
    HRESULT Finish();
    void Close();  // deletes a new file that is not finished

    // Supports versions 1.0 to 1.4 with the point formats 0 to 10. E_NOTIMPL for others and compressed ones, E_FAIL for damaged files.
    HRESULT Open(const wchar_t* path, bool forUpdate);
    // Passes all points to `visit`, in batches and in their order. With storesClasses, the classes that it sets are written to the file.
    HRESULT Visit(ITrackCancel* tracker, const std::function<void(std::span<LasPoint>)>& visit, bool storesClasses = false);

    bool IsCreating() const { return state == Creating; }
    int64_t Count() const { return count; }
    double XYStep() const { return step[0]; }
    const OGRSpatialReference& Reference() const { return reference; }  // empty if the file specifies none

private:
    HRESULT readHeader();
    HRESULT readReference(int64_t at, uint32_t records);
    HRESULT writeHeader();
    std::vector<uint8_t> describeReference();
    HRESULT writeBytes(const std::vector<uint8_t>& bytes);

    enum { Closed, Creating, Opened } state = Closed;
    std::unique_ptr<File> file;
    std::filesystem::path oldFile;  // until the new one is complete; otherwise empty
    HRESULT failure = S_OK;  // of writing
    OGRSpatialReference reference;
    double step[3] = {0.001, 0.001, 0.001}, offset[3] = {};
    int32_t lowest[3] = {}, highest[3] = {};  // in steps
    int64_t count = 0, start = 0;  // start: offset of the first point in the file, in bytes
    uint32_t referenceRecords = 0;
    int32_t recordLength = 20;
    bool hasClassByte = false;  // from point format 6 on
};


}
