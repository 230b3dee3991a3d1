/*
 * Reads and writes dBase tables by record number and converts their columns to and from SQLite
 * values. `open` shares one object per path, and `load` takes the column layout from the header.
 * Reads go through a window of the file, while new records gather in `appended` until there are
 * enough of them or `flush` is called. Two counts tie this together: `counted` is the number of
 * records that the header is known to vouch for, `written` the number that is in the file, and
 * pending records are numbered from `written` on. `mutex` guards the window, the pending records
 * and both counts.
 */
#include "objects/table/DbaseFile.h"
#include <algorithm>
#include <charconv>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <map>
#include <fcntl.h>
#include <gdal.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>
#include "halvex/text.h"
#include "objects/table/FolderTables.h"
#include "os/encoding.h"
#include "os/filePermissions.h"

inline namespace tessarin {

namespace tables {
namespace {

// `adjust` gives new columns these sizes. Those for singles and doubles both reach the limits at
// which `numberText` may use exponents, and `integerWidth` is also the widest column that `fields`
// reports as an integer.
constexpr int32_t integerWidth = 10, doubleWidth = 19, doubleDecimals = 11, singleWidth = 13, singleDecimals = 6, dateWidth = 8,
                  longestText = 254;

// The weak pointers let a file close with its last user. The entry for its path remains and is
// filled again by the next `open`.
struct OpenFiles {
    std::mutex mutex;
    std::map<std::string, std::weak_ptr<DbaseFile>> byPath;
};
OpenFiles& openFiles() {
    // Never destroyed, so that it can still be used while other static objects are being
    // destroyed.
    static auto* instance = new OpenFiles;
    return *instance;
}

// Takes the cause from `errno`, so it has to be called before `close`, `unlink` or anything else
// that may change that.
HRESULT failed(const std::string& path) {
    const HRESULT code = errno == ENOENT || errno == ENOTDIR                   ? DATASET_E_MISSING
                         : errno == EEXIST                                     ? DATASET_E_EXISTS
                         : errno == ENOSPC || errno == EDQUOT                  ? STG_E_MEDIUMFULL
                         : errno == EACCES || errno == EPERM || errno == EROFS ? STG_E_ACCESSDENIED
                                                                               : E_FAIL;
    return reportFailure(code, String816("\"" + path + "\": " + strerror(errno)));
}

// `pwrite` may store less than it was given, hence the loop. Writing nothing succeeds, which
// `flush` relies on when only the count is still to be stored.
bool writeAll(int descriptor, const void* data, size_t size, int64_t position) {
    const auto* bytes = static_cast<const char*>(data);
    while (size > 0) {
        const ssize_t bytesWritten = pwrite(descriptor, bytes, size, position);
        if (bytesWritten < 0 && errno == EINTR) continue;
        if (bytesWritten <= 0) return false;
        bytes += bytesWritten; position += bytesWritten; size -= size_t(bytesWritten);
    }
    return true;
}
// Returns fewer bytes than requested at the end of the file or after an error. Callers that need
// everything compare the result with the size.
size_t readAll(int descriptor, void* data, size_t size, int64_t position) {
    size_t read = 0;
    while (read < size) {
        const ssize_t bytesRead = pread(descriptor, static_cast<char*>(data) + read, size - read, position + int64_t(read));
        if (bytesRead < 0 && errno == EINTR) continue;
        if (bytesRead <= 0) break;
        read += size_t(bytesRead);
    }
    return read;
}

// Starts with the last byte, which is the highest: 0x41 0x01 gives 0x0141 = 321, the header length
// of a table with nine columns (32 + 9 * 32 + 1). `count` is at most 4.
uint32_t readLittleEndian(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    for (int i = count; i-- > 0;) value = value << 8 | bytes[i];
    return value;
}
// Higher bits that do not fit into `count` bytes are dropped, so `headerFor` checks its two
// lengths first.
void writeLittleEndian(char* bytes, int count, uint32_t value) { for (int i = 0; i < count; ++i, value >>= 8) bytes[i] = char(value); }

void putDate(char* bytes) {
    const time_t now = time(nullptr);
    tm today{};
    gmtime_r(&now, &today);
    // `tm_year` counts from 1900, so 2024 is stored as 124. The date is that of UTC.
    bytes[0] = char(today.tm_year);
    bytes[1] = char(today.tm_mon + 1);
    bytes[2] = char(today.tm_mday);
}

char columnLetter(norvFieldType type) {
    switch (type) {
        case norvFieldSmallInteger: case norvFieldInteger: return 'N';
        case norvFieldSingle: case norvFieldDouble: return 'F';
        case norvFieldDate: return 'D';
        case norvFieldText: return 'C';
        // No letter: `headerFor` then refuses the whole table.
        default: return 0;
    }
}

// The encoding given by a ".cpg" file or the header.
std::string encodingOf(const std::string& path) {
    const std::shared_ptr<void> dataset = openVector(path, "ESRI Shapefile", nullptr);
    const char* name = dataset ? GDALGetMetadataItem(GDALDatasetGetLayer(dataset.get(), 0), "SOURCE_ENCODING", "SHAPEFILE") : nullptr;
    // An empty result stands both for UTF-8 and for an encoding that GDAL does not report.
    return name && !EQUAL(name, "UTF-8") ? name : "";
}

// A name has at most ten bytes, and ends with a complete character. Empty if the encoding lacks a character.
std::string columnName(String name, const std::string& encoding) {
    std::string encodedName;
    // Shortens by characters and encodes again each time, so no character is cut in two. In UTF-8
    // "Straßenname" has 12 bytes and becomes "Straßenna" with 10.
    while (toEncoding(name.ToUtf8(), encoding, encodedName))
        if (encodedName.size() <= 10) return encodedName;
        else name = name.Left(name.Length() - 1);
    return {};
}

// The header for these fields, or an empty string if dBase cannot store them.
std::string headerFor(const FieldInfos& fields, uint32_t records, const std::string& encoding) {
    std::string header(32 + fields.size() * 32 + 1, '\0');
    // Each record begins with one byte that tells whether it is deleted. An integer and a text of
    // 254 bytes thus make 1 + 10 + 254 = 265.
    size_t recordLength = 1;
    for (size_t i = 0; i < fields.size(); ++i) {
        const FieldInfo& field = fields[i];
        char* column = &header[32 + i * 32];
        const std::string name = columnName(field.name, encoding);
        if (!columnLetter(field.type) || name.empty()) return {};
        memcpy(column, name.data(), name.size());
        column[11] = columnLetter(field.type);
        // There is a single byte for the length, and `adjust` keeps within it. `addField`
        // overwrites the descriptions of existing columns with the old ones, so there only the new
        // column depends on this.
        column[16] = char(field.length);
        column[17] = char(field.scale);
        recordLength += size_t(field.length);
    }
    // Both lengths are stored in two bytes.
    if (recordLength > 0xFFFF || header.size() > 0xFFFF) return {};
    header[0] = 3;
    putDate(&header[1]);
    writeLittleEndian(&header[4], 4, records);
    writeLittleEndian(&header[8], 2, uint32_t(header.size()));
    writeLittleEndian(&header[10], 2, uint32_t(recordLength));
    // Ends the list of columns; `load` stops at it.
    header.back() = '\r';
    return header;
}

// Drops spaces on both sides and also zero bytes at the end. The result points into `bytes`, which
// `returnValue` uses to find the end of a string with its leading spaces. A blank column gives an
// empty view without data.
std::string_view trimmed(const char* bytes, int32_t width) {
    std::string_view text(bytes, size_t(width));
    const size_t start = text.find_first_not_of(' '), end = text.find_last_not_of(std::string_view(" \0", 2));
    return start == text.npos || end == text.npos || end < start ? std::string_view() : text.substr(start, end + 1 - start);
}

}

// Tries the shortest exact text first, and only if that is too wide, fewer and fewer digits until
// it fits. One third has 18 characters; in a column of width 13 it ends up as 0.33333333333 with
// 11 digits. The result is empty if nothing fits, as for 12345678901 in width 10 without decimals,
// and `storeValue` then leaves the column blank, which reads as null.
std::string numberText(double value, int32_t width, int32_t decimals) {
    char text[400];
    auto end = std::to_chars(text, std::end(text), value, std::chars_format::fixed).ptr;
    // Wide columns with many decimals are for numbers of any size. Others keep all digits before the decimal point.
    const auto form = width >= singleWidth && decimals >= singleDecimals ? std::chars_format::general : std::chars_format::fixed;
    // `digits` counts significant digits in the general form but decimals in the fixed form. There
    // 1234567.891 becomes 1234567.89 in width 10.
    for (int digits = std::min(width, 17); end - text > width && digits >= 0; --digits)
        end = std::to_chars(text, std::end(text), value, form, digits).ptr;
    return end - text > width ? std::string() : std::string(text, end);
}

void DbaseFile::adjust(FieldInfo& field) {
    switch (field.type) {
    case norvFieldSmallInteger:
    case norvFieldInteger:
        // The file does not tell the two integer types apart: `fields` reports any such column as
        // `norvFieldInteger`, so the caller's description has to say the same.
        field.type = norvFieldInteger;
        field.length = field.precision = integerWidth;
        field.scale = 0;
        break;
    case norvFieldSingle:
        field.length = field.precision = singleWidth;
        field.scale = singleDecimals;
        break;
    case norvFieldDouble:
        field.length = field.precision = doubleWidth;
        field.scale = doubleDecimals;
        break;
    case norvFieldDate:
        field.length = dateWidth;
        field.scale = 0;
        break;
    // A missing or excessive length becomes the longest one.
    default: field.length = field.length < 1 || field.length > longestText ? longestText : field.length; field.scale = 0;
    }
}

HRESULT DbaseFile::create(const std::string& path, const FieldInfos& fields) {
    const std::string header = headerFor(fields, 0, {});
    if (header.empty()) return E_INVALIDARG;
    // `O_EXCL` leaves an existing file untouched, and the caller gets `DATASET_E_EXISTS`.
    const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor < 0) return failed(path);
    const bool isWritten = writeAll(descriptor, header.data(), header.size(), 0) && writeAll(descriptor, "\x1A", 1, int64_t(header.size()));
    const HRESULT result = isWritten ? S_OK : failed(path);
    close(descriptor);
    // A table with half a header must not stay behind, as it would also block the next attempt.
    if (!isWritten) unlink(path.c_str());
    return result;
}

// Writes a complete new file beside the old one and puts it in the old one's place at the end, so
// a failure before that leaves the table as it was. Objects that have the old file open notice the
// exchange in `isOutdated`.
HRESULT DbaseFile::addField(const std::string& path, const FieldInfo& field) {
    std::shared_ptr<DbaseFile> oldFile;
    RETURN_IF_FAILED(open(path, oldFile));
    // The copy is made from the file, so pending records have to be there first and be included in
    // `counted`.
    if (!oldFile->flush() || !oldFile->refresh()) return failed(path);
    FieldInfos fields = oldFile->fields();
    fields.push_back(field);
    std::error_code error;
    const std::string header = headerFor(fields, uint32_t(oldFile->counted), oldFile->textEncoding),
                      target = std::filesystem::weakly_canonical(path, error), newPath = target + ".new";  // a link stays one
    if (header.empty()) return E_INVALIDARG;
    // The other columns keep their exact descriptions, and the strings their encoding.
    std::string newHeader = header;
    if (readAll(oldFile->descriptor, &newHeader[29], 1, 29) != 1) return failed(path);
    if (readAll(oldFile->descriptor, &newHeader[32], oldFile->layout.size() * 32, 32) != oldFile->layout.size() * 32) return failed(path);
    unlink(newPath.c_str());  // a link there would be followed
    const int descriptor = ::open(newPath.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor < 0) return failed(newPath);
    std::string out = newHeader, record;
    int64_t position = 0;
    bool succeeded = true;
    // Deleted records are copied too, so every record keeps its number. The new column is filled
    // with spaces, which `returnValue` gives as null for numbers and dates and as an empty string
    // for text.
    for (int64_t i = 0; succeeded && i < oldFile->counted; ++i) {
        record.resize(size_t(oldFile->recordLength));
        succeeded = readAll(oldFile->descriptor, record.data(), record.size(), oldFile->positionOf(i)) == record.size();
        out += record;
        out.append(size_t(field.length), ' ');
        // Writes in pieces of about 1 MiB, so that memory use does not grow with the table.
        if (out.size() > (1 << 20)) {
            succeeded = succeeded && writeAll(descriptor, out.data(), out.size(), position);
            position += int64_t(out.size());
            out.clear();
        }
    }
    out += '\x1A';
    // The data must be on the disk before the new file takes the name. Otherwise a crash could
    // leave an incomplete table in place of the old one.
    succeeded = succeeded && writeAll(descriptor, out.data(), out.size(), position) && fsync(descriptor) == 0
                && RenameOver(newPath, target);
    const HRESULT result = succeeded ? S_OK : failed(path);
    close(descriptor);
    if (!succeeded) unlink(newPath.c_str());
    return result;
}

// The lock is held until loading ends, so two threads cannot load the same path twice. An outdated
// object is replaced in the map only once its successor is loaded; those who still hold it keep
// using the file that it has open.
HRESULT DbaseFile::open(const std::string& path, std::shared_ptr<DbaseFile>& result) {
    const std::lock_guard guard(openFiles().mutex);
    std::weak_ptr<DbaseFile>& entry = openFiles().byPath[path];
    result = entry.lock();
    if (result && !result->isOutdated()) return S_OK;
    result.reset(new DbaseFile(path));
    if (const HRESULT code = result->load(); FAILED(code)) {
        result.reset();
        return code;
    }
    entry = result;
    return S_OK;
}

HRESULT DbaseFile::load() {
    descriptor = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
    // Only a lack of permission leads to a second attempt for reading. Other errors, such as a
    // missing file, are reported as they are.
    if (descriptor < 0 && (errno == EACCES || errno == EPERM || errno == EROFS)) {
        readOnly = true;
        descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    }
    struct stat info;
    if (descriptor < 0 || fstat(descriptor, &info) != 0) return failed(path);
    identity = {info.st_dev, info.st_ino};
    const auto reportDamage = [&] { return reportFailure(E_FAIL, String816("\"" + path + "\" is not a dBase table.")); };
    uint8_t start[32];
    if (readAll(descriptor, start, sizeof start, 0) != sizeof start) return reportDamage();
    headerLength = int32_t(readLittleEndian(start + 8, 2));
    recordLength = int32_t(readLittleEndian(start + 10, 2));
    // A header has at least its 32 fixed bytes and the end mark. The record length is a divisor
    // later, so it must not be 0.
    if (headerLength < 33 || recordLength < 1) return reportDamage();
    std::vector<uint8_t> header(static_cast<size_t>(headerLength));
    if (readAll(descriptor, header.data(), header.size(), 0) != header.size()) return reportDamage();
    int32_t offset = 1;
    for (size_t at = 32; at + 32 <= header.size() && header[at] != '\r'; at += 32) {
        const char* name = reinterpret_cast<const char*>(&header[at]);
        // A name that fills all 11 bytes has no zero byte at its end, hence `strnlen`.
        Column column{std::string(name, strnlen(name, 11)), char(header[at + 11]), offset, header[at + 16], header[at + 17]};
        // For strings the byte for decimals is the high byte of the width: 44 and 1 mean 1 * 256 +
        // 44 = 300.
        if (column.type == 'C') { column.width |= column.decimals << 8; column.decimals = 0; }  // long strings
        offset += column.width;
        // With this check each column lies within the record, so `returnValue` and `storeValue`
        // can use the offsets unchecked.
        if (offset > recordLength) return reportDamage();
        layout.push_back(std::move(column));
    }
    // Leaves out the first eight bytes, since the date and count in them change with each flush
    // and say nothing about the columns.
    description.assign(header.begin() + 8, header.end());
    textEncoding = encodingOf(path);
    return refresh() ? S_OK : failed(path);
}

DbaseFile::~DbaseFile() {
    if (descriptor < 0) return;
    // The result is lost here, so whoever needs to know whether the records were stored calls
    // `flush` before letting go of the object.
    flush();
    close(descriptor);
}

// True if the path is gone, leads to another file, as after `addField`, or if the columns were
// changed within the same file.
bool DbaseFile::isOutdated() const {
    struct stat info;
    return stat(path.c_str(), &info) != 0 || std::pair(info.st_dev, info.st_ino) != identity || !hasSameColumns();
}

// Other programs widen a column in the same file when they add a longer value.
bool DbaseFile::hasSameColumns() const {
    std::string header(description.size(), '\0');
    return readAll(descriptor, header.data(), header.size(), 8) == header.size() && header == description;
}

FieldInfos DbaseFile::fields() const {
    FieldInfos infos;
    for (const Column& column : layout) {
        FieldInfo field;
        field.name = String816(fromEncoding(column.name, textEncoding));
        field.length = column.width;
        field.scale = column.decimals;
        if (column.type == 'N' || column.type == 'F') {
            // A column of width 5 without decimals is an integer. One of width 12 is a double even
            // without decimals, since its numbers may exceed 32 bits.
            field.type = column.decimals == 0 && column.width <= integerWidth ? norvFieldInteger : norvFieldDouble;
            field.precision = column.width;
            field.isLong = column.width >= integerWidth;
        } else field.type = column.type == 'D' ? norvFieldDate : norvFieldText;
        infos.push_back(std::move(field));
    }
    return infos;
}

bool DbaseFile::refresh() {
    const std::lock_guard guard(mutex);
    window.clear();
    // While records are pending the count stays, because a new value of `written` would change
    // their numbers.
    return !appended.empty() || readCount();
}

// Expects the caller to hold `mutex`.
bool DbaseFile::readCount() {
    // Our own records are already in the file but not yet in the header, whose count would be too
    // low.
    if (written > counted) return true;
    uint8_t count[4];
    struct stat info;
    if (readAll(descriptor, count, 4, 4) != 4 || fstat(descriptor, &info) != 0) return false;
    // Believes the header only as far as the file has complete records. With a header of 65 bytes
    // and records of 11, a file of 121 bytes has 56 / 11 = 5; the remaining byte is the end mark.
    counted = written = std::clamp<int64_t>((info.st_size - headerLength) / recordLength, 0, readLittleEndian(count, 4));
    return true;
}

int64_t DbaseFile::count() {
    const std::lock_guard guard(mutex);
    // Includes deleted and pending records, so it is the limit for record numbers and not the
    // number of rows.
    return written + int64_t(appended.size()) / recordLength;
}

// `S_FALSE` means that there is no such record or that it is deleted, `E_FAIL` that the file could
// not deliver it.
HRESULT DbaseFile::read(int64_t record, std::string& bytes) {
    constexpr int64_t windowBytes = 1 << 16;
    const std::lock_guard guard(mutex);
    if (record < 0) return S_FALSE;
    if (record >= written) {
        const size_t at = size_t((record - written) * recordLength);
        if (at >= appended.size()) return S_FALSE;
        bytes.assign(appended, at, size_t(recordLength));
        return bytes[0] != '*' ? S_OK : S_FALSE;
    }
    if (record < windowStart || (record - windowStart + 1) * recordLength > int64_t(window.size())) {
        windowStart = record;
        // Loads about 64 KiB from this record on, for records of 11 bytes 5957 of them, so that
        // reading in order rarely touches the file. It stops at `written`, where the pending
        // records begin.
        window.resize(size_t(std::min(std::max<int64_t>(windowBytes / recordLength, 1), written - record) * recordLength));
        // Keeps only what was really read, so the check above never takes missing bytes for
        // records.
        window.resize(readAll(descriptor, window.data(), window.size(), positionOf(record)));
        if (window.size() < size_t(recordLength)) return E_FAIL;
    }
    bytes.assign(window, size_t((record - windowStart) * recordLength), size_t(recordLength));
    return bytes[0] != '*' ? S_OK : S_FALSE;
}

// Changes a pending record in memory, but one in the file at once; `rollBack` only concerns
// appended records. `bytes` has to be a whole record.
bool DbaseFile::write(int64_t record, const std::string& bytes) {
    const std::lock_guard guard(mutex);
    if (record >= written) {
        const size_t at = size_t((record - written) * recordLength);
        if (at >= appended.size()) { errno = EINVAL; return false; }
        appended.replace(at, bytes.size(), bytes);
        return true;
    }
    // The window may contain the old bytes.
    window.clear();
    return writeAll(descriptor, bytes.data(), bytes.size(), positionOf(record));
}

// Only marks the record, so the others keep their numbers. A record that is already deleted or
// does not exist counts as success. `read` and `write` lock the mutex themselves, so it is not
// held here.
bool DbaseFile::erase(int64_t record) {
    std::string bytes;
    if (const HRESULT status = read(record, bytes); status != S_OK) return status == S_FALSE;
    bytes[0] = '*';
    return write(record, bytes);
}

bool DbaseFile::append(const std::string& bytes) {
    const std::lock_guard guard(mutex);
    appended += bytes;
    // Below 256 KiB the records just wait, so success does not mean that they are in the file.
    // With 11 bytes each, the 23832nd triggers the writing.
    return appended.size() < (1 << 18) || writeAppended();
}

// Expects the caller to hold `mutex`. The header keeps its old count until `flush`, so the new
// records are not part of the table yet.
bool DbaseFile::writeAppended() {
    // If another program has widened a column, our records have the wrong length and would shift
    // all that follows.
    if (!hasSameColumns()) { errno = ESTALE; return false; }
    // others may have added records since ours were appended
    if (!readCount() || !writeAll(descriptor, appended.data(), appended.size(), positionOf(written))) return false;
    written += int64_t(appended.size()) / recordLength;
    appended.clear();
    return true;
}

bool DbaseFile::flush() {
    const std::lock_guard guard(mutex);
    if (appended.empty() && written == counted) return true;
    char start[7];  // date and count
    // The count comes last: if one of these writes fails, the header still has the old number, and
    // what lies beyond it is ignored.
    if (!writeAppended() || !writeAll(descriptor, "\x1A", 1, positionOf(written))) return false;
    putDate(start);
    writeLittleEndian(start + 3, 4, uint32_t(written));
    // Three bytes of date and four of count, which follow the first byte of the file.
    if (!writeAll(descriptor, start, sizeof start, 1)) return false;
    counted = written;
    return true;
}

void DbaseFile::rollBack() {
    const std::lock_guard guard(mutex);
    appended.clear();
    // Records that `writeAppended` has already stored stay in the file as bytes beyond the
    // header's count, and later ones overwrite them.
    written = counted;
    window.clear();
}

void DbaseFile::returnValue(const std::string& record, size_t index, sqlite3_context* context) const {
    const Column& column = layout[index];
    const char* bytes = record.data() + column.offset;
    const std::string_view text = trimmed(bytes, column.width);
    if (column.type == 'N' || column.type == 'F') {
        // `from_chars` does not accept a plus sign.
        const char* start = text.data() + (text.starts_with('+') ? 1 : 0);
        const char* end = text.data() + text.size();
        int64_t integer = 0;
        double real = 0;
        // An integer has to fill the whole text. In columns wider than `integerWidth`, which
        // `fields` calls doubles, it is returned only if a double could not hold it exactly.
        if (const auto result = std::from_chars(start, end, integer); column.decimals == 0 && result.ptr == end && result.ec == std::errc()
            && (column.width <= integerWidth || exceedsDoublePrecision(integer)))
            return sqlite3_result_int64(context, integer);
        if (std::from_chars(start, end, real).ec == std::errc() && start != end) return sqlite3_result_double(context, real);
        // Blank columns and those without a number, for example filled with asterisks, are null.
        return sqlite3_result_null(context);
    }
    if (column.type == 'D') {
        // Month and day take four digits, so at least one must be left for the year: "7650412"
        // becomes 0765-04-12.
        if (text.size() < 5 || text.size() > 8 || text == "00000000") return sqlite3_result_null(context);
        const std::string digits = std::string(8 - text.size(), '0').append(text);  // some omit leading zeros
        const std::string date = digits.substr(0, 4) + "-" + digits.substr(4, 2) + "-" + digits.substr(6) + "T00:00:00.000Z";
        return sqlite3_result_text(context, date.data(), int(date.size()), SQLITE_TRANSIENT);
    }
    // Strings keep their leading spaces.
    const std::string utf8 = fromEncoding({bytes, text.empty() ? 0 : size_t(text.data() + text.size() - bytes)}, textEncoding);
    sqlite3_result_text(context, utf8.data(), int(utf8.size()), SQLITE_TRANSIENT);
}

// Null becomes spaces. For text that reads back as an empty string, for the other types as null.
void DbaseFile::storeValue(std::string& record, size_t index, sqlite3_value* value) const {
    const Column& column = layout[index];
    const auto width = size_t(column.width);
    std::string text;
    const int type = sqlite3_value_type(value);
    if (type != SQLITE_NULL) {
        if (column.type == 'N' || column.type == 'F') {
            text = type == SQLITE_INTEGER ? std::to_string(sqlite3_value_int64(value))
                                          : numberText(sqlite3_value_double(value), column.width, column.decimals);
            // Numbers are aligned to the right, strings to the left.
            if (text.size() < width) text.insert(0, width - text.size(), ' ');
        } else {
            text.assign(reinterpret_cast<const char*>(sqlite3_value_text(value)), size_t(sqlite3_value_bytes(value)));
            if (column.type != 'D') toEncoding(text, textEncoding, text);
            else if (text.size() >= 10) text = text.substr(0, 4) + text.substr(5, 2) + text.substr(8, 2);
        }
    }
    text.resize(width, ' ');
    // `text` has exactly the column's width now, so the record keeps its length and the later
    // columns their offsets.
    record.replace(size_t(column.offset), width, text);
}

}

}
