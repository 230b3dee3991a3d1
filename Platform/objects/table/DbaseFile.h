#pragma once
#include <memory>
#include <mutex>
#include <string>
#include "objects/table/FieldInfo.h"
struct sqlite3_context;
struct sqlite3_value;

inline namespace tessarin {

namespace tables {

// A number for a column of this width, with all digits that fit; empty when the column has no room for it.
std::string numberText(double value, int32_t width, int32_t decimals);

// One dBase file: a header, then records of fixed length, numbered from 0 as GDAL does it. All who have the file open in this process share
// one object. There are no transactions: a record is written whole, and appended ones count once the header says so.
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
    static void adjust(FieldInfo& field);  // to what the file can say about it
    ~DbaseFile();

    const std::string path;
    const std::vector<Column>& columns() const { return layout; }
    const std::string& coding() const { return textCoding; }  // of names and texts; empty: UTF-8
    FieldInfos fields() const;
    bool isReadOnly() const { return readOnly; }
    bool isOutdated() const;  // the file was deleted or replaced, or has other columns now
    bool hasSameColumns() const;

    // All of these lock for themselves.
    void refresh();  // takes in what other processes wrote
    int64_t count();  // with the deleted ones
    bool read(int64_t record, std::string& bytes);  // false: deleted, or there is none
    bool write(int64_t record, const std::string& bytes);  // false: errno tells why
    bool append(const std::string& bytes);
    bool erase(int64_t record);
    bool flush();  // appended records count from here on
    void rollBack();  // appended records since the last flush vanish

    void giveValue(const std::string& record, size_t column, sqlite3_context* context) const;
    void takeValue(std::string& record, size_t column, sqlite3_value* value) const;
    std::string emptyRecord() const { return std::string(size_t(recordLength), ' '); }

private:
    explicit DbaseFile(const std::string& path) : path(path) {}
    HRESULT load();
    void takeCount();  // from the header, unless records of ours are about to get there
    bool writeAppended();
    int64_t positionOf(int64_t record) const { return headerLength + record * recordLength; }

    std::mutex mutex;
    int descriptor = -1;
    std::pair<dev_t, ino_t> identity;
    bool readOnly = false;
    int32_t headerLength = 0, recordLength = 0;
    std::string description;  // the header behind date and count
    std::vector<Column> layout;
    std::string textCoding;
    int64_t counted = 0;  // by the header
    int64_t written = 0;  // in the file, counted or not
    std::string appended;  // behind those
    std::string window;  // records read last
    int64_t windowStart = 0;
};

}

}
