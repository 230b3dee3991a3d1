/*
 * Reads, updates and writes point clouds in uncompressed LAS files. A new file goes through
 * Create, any number of Append calls and Finish; an existing one through Open and Visit, which can
 * also store changed classes. The state decides which calls are accepted, and whether Close
 * deletes the file. Coordinates are stored as 32-bit steps from an offset. While writing, the
 * first failure is kept in a member and stops all further output, so that it still reaches the
 * caller at Finish.
 */
#include "Modules/pointcloud/LasFile.h"
#include <bit>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstring>
#include <unistd.h>
#include "os/filePermissions.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

// put and get copy numbers as they are in memory, and LAS files are little-endian.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr int32_t headerLength = 227, recordHeaderLength = 54, stretch = 1 << 16;
constexpr char projectionUser[16] = "LASF_Projection";
constexpr uint16_t geoKeys = 34735, wellKnownText = 2112;
constexpr uint16_t modelTypeKey = 1024, geographicKey = 2048, projectedKey = 3072, unitKey = 3076;
constexpr uint16_t foot = 9002, surveyFoot = 9003, userDefined = 32767;

// Fields lie at odd positions such as 105, so they are copied instead of accessed through a cast
// pointer. The type of the value decides how many bytes are written, hence the explicit casts in
// the calls.
template <class T> void put(uint8_t* bytes, size_t at, T value) { std::memcpy(bytes + at, &value, sizeof(T)); }
template <class T> T get(const uint8_t* bytes, size_t at) {
    T value;
    std::memcpy(&value, bytes + at, sizeof(T));
    return value;
}

// Must be called directly after the operation that failed, before anything else changes errno.
HRESULT diskFailure() {
    return errno == ENOSPC || errno == EDQUOT  ? STG_E_MEDIUMFULL
           : errno == EACCES || errno == EPERM ? STG_E_ACCESSDENIED
                                               : STG_E_WRITEFAULT;
}

// The length field has 16 bits, so callers must keep data below 65,536 bytes. Resizing fills the
// new record with zeros, which leaves the reserved bytes empty and terminates the names.
void appendRecord(std::vector<uint8_t>& bytes, uint16_t id, const char* description, const void* data, size_t length) {
    const size_t at = bytes.size();
    bytes.resize(at + recordHeaderLength + length);
    std::memcpy(&bytes[at + 2], projectionUser, sizeof projectionUser);
    put(bytes.data(), at + 18, id);
    put(bytes.data(), at + 20, uint16_t(length));
    std::strncpy(reinterpret_cast<char*>(&bytes[at + 22]), description, 31);
    std::memcpy(&bytes[at + recordHeaderLength], data, length);
}

// Reads the spatial reference with the code for this kind of coordinates. Clouds in feet often have the code of the one in metres.
void readKeys(const std::vector<uint8_t>& data, OGRSpatialReference& reference) {
    const auto valueOf = [&](uint16_t key) {
        // The first 8 bytes are the header of the key directory. Each entry then has four 16-bit
        // numbers: key, location, count and value; location 0 means that the value is in the entry
        // itself. The data ends with an added zero byte, so the strict comparison still admits the
        // last entry: 16 bytes arrive as 17, and the entry at 8 is read.
        for (size_t at = 8; at + 8 < data.size(); at += 8)
            if (get<uint16_t>(data.data(), at) == key && get<uint16_t>(data.data(), at + 2) == 0) return get<uint16_t>(data.data(), at + 6);
        return uint16_t(0);
    };
    const uint16_t model = valueOf(modelTypeKey), projected = valueOf(projectedKey), unit = valueOf(unitKey);
    // Model 1 is projected and 2 geographic. If the model is missing or unknown, the presence of a
    // projected code decides.
    const bool isGeographic = model == 2 || (model != 1 && model != 3 && projected == 0);
    const uint16_t code = isGeographic ? valueOf(geographicKey) : projected;
    if (code == 0 || code == userDefined || reference.importFromEPSG(code) != OGRERR_NONE) return;
    // Determined once, before the units change. Setting the units also converts lengths among the
    // parameters, such as the false easting, so that the origin stays at the same place.
    const bool isInMetres = reference.IsProjected() && reference.GetLinearUnits() == 1;
    if (isInMetres && unit == foot) reference.SetLinearUnitsAndUpdateParameters(SRS_UL_FOOT, CPLAtof(SRS_UL_FOOT_CONV));
    if (isInMetres && unit == surveyFoot) reference.SetLinearUnitsAndUpdateParameters(SRS_UL_US_FOOT, CPLAtof(SRS_UL_US_FOOT_CONV));
}

}

void LasFile::Close() {
    // A file that was not finished is removed. Finish sets the state to Closed beforehand to keep
    // its result, and opened files have another state.
    if (state == Creating && file) {
        file->Close();
        file->Delete();
    }
    file.reset();
    state = Closed;
    count = 0;
    referenceRecords = 0;
    failure = S_OK;
    reference.Clear();
}

// An existing file is not touched until Finish: the new content goes to a temporary file beside
// it, which replaces it by renaming. A cloud that fails halfway therefore leaves the old one as it
// was.
HRESULT LasFile::Create(const wchar_t* path, const wchar_t* text, double xOffset, double yOffset) {
    Close();
    if (!std::isfinite(xOffset) || !std::isfinite(yOffset)) return E_INVALIDARG;
    if (text && *text && reference.importFromWkt(String(text).ToUtf8().c_str()) != OGRERR_NONE) return E_INVALIDARG;
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    if (reference.IsLocal()) reference.Clear();  // an unknown coordinate system is treated as none
    // The step limits the reach of 32-bit coordinates: 0.001 allows about 2,147 km to each side of
    // the offset, and 1e-7 degrees about 214 degrees.
    step[0] = step[1] = reference.IsGeographic() ? 1e-7 : 0.001;
    step[2] = 0.001;
    offset[0] = xOffset;
    offset[1] = yOffset;
    offset[2] = 0;
    // Inverted bounds, so that the first point sets both.
    std::fill_n(lowest, 3, INT32_MAX);
    std::fill_n(highest, 3, INT32_MIN);
    recordLength = 20;

    String name = path;
    std::error_code ignored;
    oldFile.clear();
    if (std::filesystem::is_regular_file(ExactHostPath(path), ignored)) {
        oldFile = std::filesystem::canonical(ExactHostPath(path), ignored);  // a link stays one
        // Renaming depends on the permissions of the folder, not on those of the file, so without
        // this check a write-protected file would be replaced.
        if (access(oldFile.c_str(), W_OK) != 0) return diskFailure();
        name = GenerateFileName(String(oldFile.parent_path().c_str()), L"new_", L".tmp");
        CreateWithPermissionsOf(ExactHostPath(name), oldFile);
    }
    file = std::make_unique<File>(name);
    if (!file->Open(0, 0, 0, 0, 0)) {
        file.reset();
        return diskFailure();
    }
    // Set only once the file is open, since from here on Close deletes it.
    state = Creating;
    std::vector<uint8_t> header(headerLength);  // zeros: before it is finished, it is not identified as a LAS file
    // The records lie between header and points, so their size must be final before the first
    // point is written. The call also counts them for writeHeader.
    const std::vector<uint8_t> records = describeReference();
    header.insert(header.end(), records.begin(), records.end());
    start = int64_t(header.size());
    return writeBytes(header);
}

// After a failure this writes nothing and returns the same failure again, until Close resets it.
HRESULT LasFile::writeBytes(const std::vector<uint8_t>& bytes) {
    if (failure >= 0 && !bytes.empty() && file->Write(bytes.data(), int32_t(bytes.size())) != int32_t(bytes.size()))
        failure = diskFailure();
    return failure;
}

HRESULT LasFile::Append(std::span<const WKSPointZ> points) {
    if (state != Creating) return E_UNEXPECTED;
    std::vector<uint8_t> bytes;
    for (; failure >= 0 && !points.empty(); points = points.subspan(std::min<size_t>(points.size(), stretch))) {
        // Zeros stand for all fields that are not set below, among them the class.
        bytes.assign(std::min<size_t>(points.size(), stretch) * 20, 0);
        uint8_t* record = bytes.data();
        for (const WKSPointZ& point : points.first(bytes.size() / 20)) {
            const double coordinates[3] = {point.x, point.y, point.z};
            // A point without a complete position is skipped: the next one takes its record, and
            // the surplus is cut off after the loop.
            if (std::isnan(point.x) || std::isnan(point.y) || std::isnan(point.z)) continue;
            for (int axis = 0; axis < 3; ++axis) {
                // With the offset 500000 and the step 0.001, the coordinate 500123.4567 becomes
                // 123457 steps.
                const double steps = std::round((coordinates[axis] - offset[axis]) / step[axis]);
                // Also true for infinite coordinates. The failure is kept, so Finish will not
                // complete a file that lacks these points.
                if (!(std::abs(steps) <= INT32_MAX)) return failure = E_INVALIDARG;
                const int32_t value = int32_t(steps);
                lowest[axis] = std::min(lowest[axis], value);
                highest[axis] = std::max(highest[axis], value);
                put(record, size_t(axis) * 4, value);
            }
            record[14] = 1 | 1 << 3;  // the only return of its pulse
            record += 20;
        }
        bytes.resize(size_t(record - bytes.data()));
        count += int64_t(bytes.size() / 20);
        // The header written here has a 32-bit count. As the failure is set before writeBytes, the
        // excess points are not written.
        if (count > UINT32_MAX) failure = E_INVALIDARG;
        writeBytes(bytes);
    }
    return failure;
}

HRESULT LasFile::Finish() {
    if (state != Creating) return E_UNEXPECTED;
    if (failure >= 0) failure = writeHeader();
    // The order matters: closing writes what is buffered, and only a file that was closed without
    // an error may replace the old one.
    if (failure >= 0 && !(file->Close() && (oldFile.empty() || RenameOver(ExactHostPath(file->GetPath()), oldFile))))
        failure = diskFailure();
    // Close resets the failure, so the result is saved first.
    const HRESULT result = failure;
    if (result >= 0) state = Closed;  // the file stays
    Close();
    return result;
}

HRESULT LasFile::writeHeader() {
    SYSTEMTIME now;
    GetSystemTime(&now);
    const std::chrono::sys_days today = std::chrono::year(now.wYear) / now.wMonth / now.wDay,
                                newYear = std::chrono::year(now.wYear) / 1 / 1;
    std::vector<uint8_t> bytes(headerLength);
    uint8_t* header = bytes.data();
    std::memcpy(header, "LASF", 4);
    header[24] = 1;
    header[25] = 2;
    std::strcpy(reinterpret_cast<char*>(header + 26), "OTHER");
    std::strcpy(reinterpret_cast<char*>(header + 58), "Tessarin");
    // The day of the year counts from 1, so 1 February is 31 + 1 = 32.
    put(header, 90, uint16_t((today - newYear).count() + 1));
    put(header, 92, now.wYear);
    put(header, 94, uint16_t(headerLength));
    put(header, 96, uint32_t(start));
    put(header, 100, referenceRecords);
    put(header, 105, uint16_t(recordLength));
    put(header, 107, uint32_t(count));
    // The first of the counts by return number. It equals the total because Append marks each
    // point as the first return.
    put(header, 111, uint32_t(count));
    for (size_t axis = 0; axis < 3; ++axis) {
        put(header, 131 + axis * 8, step[axis]);
        put(header, 155 + axis * 8, offset[axis]);
        // Calculated from the stored steps, so the bounds match the positions that a reader
        // obtains, not the unrounded input. Each maximum precedes its minimum. An empty cloud gets
        // zeros instead of the inverted initial bounds.
        put(header, 179 + axis * 16, count ? offset[axis] + highest[axis] * step[axis] : 0.0);
        put(header, 187 + axis * 16, count ? offset[axis] + lowest[axis] * step[axis] : 0.0);
    }
    // Replaces the zeros from Create. This is the step that makes the file recognizable.
    return file->Seek64(0, 0) ? writeBytes(bytes) : diskFailure();
}

// The complete definition as WKT, and the code of a well-known system for programs that only read GeoTIFF keys.
std::vector<uint8_t> LasFile::describeReference() {
    std::vector<uint8_t> bytes;
    char* text = nullptr;
    if (reference.IsEmpty()) return bytes;
    // The terminating zero is stored too, so 65,534 characters are the most that fit the 16-bit
    // length.
    if (reference.exportToWkt(&text) == OGRERR_NONE && std::strlen(text) < UINT16_MAX) {
        appendRecord(bytes, wellKnownText, "Coordinate system as text", text, std::strlen(text) + 1);
        ++referenceRecords;
    }
    CPLFree(text);
    const char* authority = reference.GetAuthorityName(nullptr);
    const char* code = reference.GetAuthorityCode(nullptr);
    const int number = authority && code && EQUAL(authority, "EPSG") ? std::atoi(code) : 0;
    // 32767 means user-defined in GeoTIFF keys, and larger codes are not used here; such systems
    // are described by the text alone.
    if (number > 0 && number < 32767 && (reference.IsGeographic() || reference.IsProjected())) {
        const bool projected = reference.IsProjected();
        // The first four numbers are the header of the directory: version 1, revision 1.0 and two
        // keys. For EPSG code 32633 the entries are 1024, 0, 1, 1 and 3072, 0, 1, 32633.
        const uint16_t keys[] =
            {1, 1, 0, 2, modelTypeKey, 0, 1, uint16_t(projected ? 1 : 2), projected ? projectedKey : geographicKey, 0, 1, uint16_t(number)};
        appendRecord(bytes, geoKeys, "Coordinate system by its code", keys, sizeof keys);
        ++referenceRecords;
    }
    return bytes;
}

HRESULT LasFile::Open(const wchar_t* path, bool forUpdate) {
    Close();
    if (!path || !FileSystemPath(path).IsFile()) return STG_E_FILENOTFOUND;  // opening for update would create one
    file = std::make_unique<File>(path);
    // The state is still Closed while the header is read. If that fails, Close releases the file
    // and forgets what was read, but does not delete it.
    const HRESULT result = file->Open(!forUpdate, 0, forUpdate, 0, 0) ? readHeader() : STG_E_ACCESSDENIED;
    if (result < 0) Close();
    else state = Opened;
    return result;
}

HRESULT LasFile::readHeader() {
    uint8_t header[headerLength];
    if (file->Read(header, headerLength) != headerLength || std::memcmp(header, "LASF", 4) != 0) return E_FAIL;
    if (header[24] != 1 || header[25] > 4 || header[104] > 10) return E_NOTIMPL;  // the higher bits of the format mark compressed points
    const uint16_t length = get<uint16_t>(header, 94);
    start = get<uint32_t>(header, 96);
    recordLength = get<uint16_t>(header, 105);
    // From point format 6 on, the class has a byte of its own and records have at least 30 bytes.
    hasClassByte = header[104] > 5;
    uint64_t points = get<uint32_t>(header, 107);
    // Version 1.4 has a 64-bit count further on, and may leave the old field at zero.
    if (points == 0 && header[25] == 4 && length >= 375 && (!file->Seek64(247, 0) || file->Read(&points, 8) != 8)) return E_FAIL;
    for (size_t axis = 0; axis < 3; ++axis) {
        step[axis] = get<double>(header, 131 + axis * 8);
        offset[axis] = get<double>(header, 155 + axis * 8);
        // The furthest position that 32-bit steps can reach from the offset. The negated
        // comparisons below also reject NaN.
        const double furthest = std::abs(offset[axis]) + step[axis] * 0x1p31;
        if (!(step[axis] > 0) || !(furthest < 1e15)) return E_FAIL;
    }
    const int64_t pointBytes = file->GetLength64() - start;
    if (length < headerLength || start < length || pointBytes < 0) return E_FAIL;
    // The minimum length is checked first, which rules out a division by zero. Limiting the count
    // by the file size means that Visit finds every record: 1,000 bytes with records of 20 hold at
    // most 50 points.
    if (recordLength < (hasClassByte ? 30 : 20) || points > uint64_t(pointBytes / recordLength)) return E_FAIL;
    count = int64_t(points);
    return readReference(length, get<uint32_t>(header, 100));
}

// Walks through the records between header and points. Standard text takes precedence over the
// GeoTIFF keys, and these over the text of libLAS, regardless of their order in the file.
HRESULT LasFile::readReference(int64_t at, uint32_t records) {
    const QuietErrors quiet;  // a spatial reference that cannot be read is skipped
    OGRSpatialReference byKeys, byLibLAS;  // programs that project a cloud write new keys, and leave the text of libLAS unchanged
    for (; records > 0 && at + recordHeaderLength <= start; --records) {
        uint8_t header[recordHeaderLength];
        if (!file->Seek64(at, 0) || file->Read(header, recordHeaderLength) != recordHeaderLength) return E_FAIL;
        const uint16_t id = get<uint16_t>(header, 18), length = get<uint16_t>(header, 20);
        // Moved on before the record is examined, so that skipping it leads to the next one.
        at += recordHeaderLength + length;
        if (at > start) return E_FAIL;
        const auto hasUser = [&](const char* user) { return std::strncmp(reinterpret_cast<const char*>(header + 2), user, 16) == 0; };
        const bool isStandard = hasUser(projectionUser);
        // Keys are read until a record of them yields a system, whereas a later readable text
        // replaces an earlier one of the same kind.
        if (!(isStandard && id == geoKeys && byKeys.IsEmpty()) && !(id == wellKnownText && (isStandard || hasUser("liblas")))) continue;
        std::vector<uint8_t> data(size_t(length) + 1);  // the string is terminated in any case
        if (length && file->Read(data.data(), length) != length) return E_FAIL;
        if (id == geoKeys) readKeys(data, byKeys);
        else if (OGRSpatialReference textReference; textReference.importFromWkt(reinterpret_cast<const char*>(data.data())) == OGRERR_NONE)
            (isStandard ? reference : byLibLAS) = textReference;
    }
    if (reference.IsEmpty()) reference = byKeys.IsEmpty() ? byLibLAS : byKeys;
    // Comes last because the assignments above replace the whole object. It puts x, or the
    // longitude, first whatever order the definition gives.
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    return S_OK;
}

// Passes the points on in batches, whose memory is reused: the span is valid only during the call.
// If classes are stored, changes to the coordinates are ignored, and batches before a cancellation
// or failure remain changed in the file.
HRESULT LasFile::Visit(ITrackCancel* tracker, const std::function<void(std::span<LasPoint>)>& visit, bool storesClasses) {
    const size_t classByte = hasClassByte ? 16 : 15;
    const uint8_t classBits = hasClassByte ? 0xFF : 0x1F;  // the others are flags
    if (state != Opened) return E_UNEXPECTED;
    // About 4 MB are read at once, which is 209,715 points with records of 20 bytes.
    const int64_t batchSize = std::max(1, (1 << 22) / recordLength);
    std::vector<uint8_t> bytes;
    std::vector<LasPoint> points;
    for (int64_t first = 0; first < count; first += batchSize) {
        if (isCancelled(tracker)) return E_ABORT;
        points.resize(size_t(std::min(count - first, batchSize)));
        bytes.resize(points.size() * size_t(recordLength));
        const int64_t position = start + first * recordLength;
        if (!file->Seek64(position, 0) || file->Read(bytes.data(), int32_t(bytes.size())) != int32_t(bytes.size())) return E_FAIL;
        const uint8_t* record = bytes.data();
        for (LasPoint& point : points) {
            point = {offset[0] + get<int32_t>(record, 0) * step[0], offset[1] + get<int32_t>(record, 4) * step[1],
                     offset[2] + get<int32_t>(record, 8) * step[2], uint8_t(record[classByte] & classBits)};
            record += recordLength;
        }
        visit(points);
        if (!storesClasses) continue;
        for (size_t i = 0; i < points.size(); ++i) {
            uint8_t& storedByte = bytes[i * size_t(recordLength) + classByte];
            // Only the class bits are replaced. With the mask 0x1F, a stored 0xA1 and the new
            // class 2 give 0xA2, so the flags in the upper three bits survive.
            storedByte = uint8_t((storedByte & ~classBits) | (points[i].classification & classBits));
        }
        // Reading has moved the position behind the batch, so it must return to the start before
        // the same bytes are written.
        if (!file->Seek64(position, 0)) return diskFailure();
        RETURN_IF_FAILED(writeBytes(bytes));
    }
    return storesClasses && !file->Seek64(0, 0) ? diskFailure() : S_OK;  // seeking writes what is still buffered
}

}
