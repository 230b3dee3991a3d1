#pragma once
#include <memory>
#include <mutex>
#include <string>
#include "objects/table/FieldInfo.h"
struct sqlite3_context;
struct sqlite3_value;

inline namespace tessarin {

namespace tables {

// Formats a number for a column of this width, with as many digits as fit; empty if the column is too narrow.
std::string numberText(double value, int32_t width, int32_t decimals);

// A dBase file: a header, then records of fixed length, numbered from 0 as in GDAL. All users of the file in this process share one object.
// There are no transactions: each record is written as a whole, and appended ones are valid once the header counts them.
class DbaseFile {
public:
    struct Column {
        std::string name;  // as stored
        char type;
        int32_t offset, width, decimals;
    };
    static HRESULT open(const std::string& path, std::shared_ptr<DbaseFile>& file);
    // DATASET_E_EXISTS if the file exists, E_INVALIDARG if dBase cannot store the fields
    static HRESULT create(const std::string& path, const FieldInfos& fields);
    static HRESULT addField(const std::string& path, const FieldInfo& field);  // rewrites the file; open objects are then outdated
    static void adjust(FieldInfo& field);  // adapts type, length, precision and scale to dBase
    ~DbaseFile();

    const std::string path;
    const std::vector<Column>& columns() const { return layout; }
    const std::string& encoding() const { return textEncoding; }  // encoding of names and strings; empty: UTF-8
    FieldInfos fields() const;
    bool isReadOnly() const { return readOnly; }
    bool isOutdated() const;  // the file was deleted or replaced, or has other columns now
    bool hasSameColumns() const;

    // These functions lock the mutex themselves.
    bool refresh();  // reads what other processes have written
    int64_t count();  // number of records, including deleted ones
    HRESULT read(int64_t record, std::string& bytes);  // S_FALSE: the record is deleted or does not exist
    bool write(int64_t record, const std::string& bytes);  // false: see errno
    bool append(const std::string& bytes);
    bool erase(int64_t record);
    bool flush();  // writes the appended records and their count
    void rollBack();  // discards the records appended since the last flush

    void returnValue(const std::string& record, size_t column, sqlite3_context* context) const;
    void storeValue(std::string& record, size_t column, sqlite3_value* value) const;
    std::string emptyRecord() const { return std::string(size_t(recordLength), ' '); }

private:
    explicit DbaseFile(const std::string& path) : path(path) {}
    HRESULT load();
    bool readCount();  // sets `counted` and `written` from the header, unless that lacks records written here
    bool writeAppended();
    int64_t positionOf(int64_t record) const { return headerLength + record * recordLength; }

    std::mutex mutex;
    int descriptor = -1;
    std::pair<dev_t, ino_t> identity;
    bool readOnly = false;
    int32_t headerLength = 0, recordLength = 0;
    std::string description;  // the header after date and count
    std::vector<Column> layout;
    std::string textEncoding;
    int64_t counted = 0;  // number of records according to the header
    int64_t written = 0;  // number of records in the file, including those that the header does not count yet
    std::string appended;  // records that are not in the file yet
    std::string window;  // records read last
    int64_t windowStart = 0;
};

}

}
