#pragma once
#include <memory>
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// Whether this user may write the dataset's file or its geodatabase, or the folder if neither exists; false for remote databases.
struct FdaCoreUtil { static bool UserIsOwner(IDatasetName* name); };
// Writes to the event log (yorb/yorb.h): levels up to 2 as errors, higher ones as warnings.
struct JovCoreUtil { static void AddServerLog(int32_t level, const wchar_t* source, int32_t code, const wchar_t* message); };
// The spatial reference that a JSON object describes: from latestWkid, wkid or wkt, whichever is the first valid one, with the vertical
// coordinate system from latestVcsWkid or vcsWkid. E_INVALIDARG if none of the first three is valid. converter is ignored.
struct JSONHandlerHelpersJOV {
    static HRESULT ParseSpatialReference(IJSONObject* spatialReference, IJSONConverterGeometry* converter,
                                         ISpatialReferenceFactory2* factory, ISpatialReference** reference);
};

// A file of records that are numbered from 1 to the record count; one file is one tile-cache bundle. A record may be empty. For a number
// out of range, methods return false or a length of 0. Paths in cloud storage and other "/vsi" paths are opened only for reading. After a
// crash the file contains either the old or the new record, complete.
class VFileNGInline {
public:
    explicit VFileNGInline(const wchar_t* path);
    ~VFileNGInline();  // closes
    // Creates a new file of recordCount empty records. The other arguments are ignored.
    bool Create(int32_t mode, bool, int32_t, bool, int32_t recordCount);
    bool Open(int32_t mode, bool);  // mode: 0 read, 1 write
    bool Open(ICloudFile* file);  // for reading a file opened by a cloud store
    void Close(bool);
    int32_t GetRecordCount() const;
    int32_t GetRecordLength(int32_t number) const;  // 0 if empty
    bool ReadRecord(int32_t number, void* buffer, int32_t length, int32_t* bytesRead);
    bool UpdateRecord(int32_t number, const void* bytes, int32_t length);  // any length; null and 0 make the record empty
    bool CompactFile(bool);  // removes the space left by old records
    bool DeleteFileW();
    int32_t openMode() const;  // 0 read, 1 write
    bool isFileOpen() const;
    // -3 write, -2 read, -1 generic, 0 success, 2 no file, 3 no path, 5 access denied, 6 invalid handle, 25 seek, 32 sharing, 39 disk full,
    // 80 exists, 82 cannot create.
    int32_t lastError() const;
private:
    struct State;
    std::unique_ptr<State> state;
};

}
