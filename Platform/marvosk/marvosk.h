#pragma once
#include <memory>
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// FdaCoreUtil::UserIsOwner: in folders and local databases, whether the file may be written. May leave error information behind.
struct FdaCoreUtil { static bool UserIsOwner(IDatasetName* name); };
// JovCoreUtil::AddServerLog: geodatabase server log (2 or 100, "QuvUtil::ChainQuvError", 102000, message). Goes where the event log of com
// goes.
struct JovCoreUtil { static void AddServerLog(int32_t level, const wchar_t* source, int32_t code, const wchar_t* message); };
// JSONHandlerHelpersJOV::ParseSpatialReference: members latestWkid, wkid, wkt, in this order, with latestVcsWkid, vcsWkid. E_INVALIDARG
// when none makes a reference.
struct JSONHandlerHelpersJOV {
    static HRESULT ParseSpatialReference(IJSONObject* spatialReference, IJSONConverterGeometry* converter,
                                         ISpatialReferenceFactory2* factory, ISpatialReference** reference);
};

// A file of numbered records, 1 to the record count; one file is one tile-cache bundle. A record may be empty. Numbers outside: false,
// length 0. Paths in cloud storage and other "/vsi" paths open for reading. After a crash the file holds the old or the new record, never
// half of one.
class VFileNGInline {
public:
    explicit VFileNGInline(const wchar_t* path);
    ~VFileNGInline();  // closes
    bool Create(int32_t mode, bool, int32_t, bool, int32_t recordCount);  // (1, false, 5, false, n): a new file of n empty records
    bool Open(int32_t mode, bool);  // 0 read, 1 write; (mode, false)
    bool Open(ICloudFile* file);  // reads what a store has opened
    void Close(bool);  // (false)
    int32_t GetRecordCount() const;
    int32_t GetRecordLength(int32_t number) const;  // 0 when empty
    bool ReadRecord(int32_t number, void* buffer, int32_t length, int32_t* bytesRead);
    bool UpdateRecord(int32_t number, const void* bytes, int32_t length);  // longer or shorter than before; null and 0 empty it
    bool CompactFile(bool);  // (true): rewritten without dead space
    bool DeleteFileW();
    int32_t openMode() const;  // 1 = write
    bool isFileOpen() const;
    // -3 write, -2 read, -1 generic, 0 success, 2 no file, 3 no path, 5 access denied, 6 invalid handle, 25 seek, 32 sharing, 39 disk full,
    // 80 exists, 82 cannot make: map errno to them
    int32_t lastError() const;
private:
    struct State;
    std::unique_ptr<State> state;
};

}
