#pragma once
#include <memory>
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// Whether this user may write the dataset's file or its geodatabase, or the folder while neither is there; false for remote databases.
struct FdaCoreUtil { static bool UserIsOwner(IDatasetName* name); };
// Writes to the event log (yorb/yorb.h): an error up to level 2, a warning above.
struct JovCoreUtil { static void AddServerLog(int32_t level, const wchar_t* source, int32_t code, const wchar_t* message); };
// The spatial reference that a JSON object describes: by latestWkid, wkid or wkt, the first that makes one, with latestVcsWkid or vcsWkid
// for heights. E_INVALIDARG when none does. converter is ignored.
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
    // Makes a new file of empty records. The other arguments are ignored.
    bool Create(int32_t mode, bool, int32_t, bool, int32_t recordCount);
    bool Open(int32_t mode, bool);  // 0 read, 1 write
    bool Open(ICloudFile* file);  // reads what a store has opened
    void Close(bool);
    int32_t GetRecordCount() const;
    int32_t GetRecordLength(int32_t number) const;  // 0 when empty
    bool ReadRecord(int32_t number, void* buffer, int32_t length, int32_t* bytesRead);
    bool UpdateRecord(int32_t number, const void* bytes, int32_t length);  // longer or shorter than before; null and 0 empty it
    bool CompactFile(bool);  // takes out the space that old records left
    bool DeleteFileW();
    int32_t openMode() const;  // 1 = write
    bool isFileOpen() const;
    // -3 write, -2 read, -1 generic, 0 success, 2 no file, 3 no path, 5 access denied, 6 invalid handle, 25 seek, 32 sharing, 39 disk full,
    // 80 exists, 82 cannot make.
    int32_t lastError() const;
private:
    struct State;
    std::unique_ptr<State> state;
};

}
