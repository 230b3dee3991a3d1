// Locks and settings that are acquired in a constructor and released or restored in the destructor. If acquiring failed, the destructor
// does nothing.
#pragma once
#include <mutex>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct NonCopyable {
    NonCopyable() = default;
    NonCopyable(const NonCopyable&) = delete;
    NonCopyable& operator=(const NonCopyable&) = delete;
};

class TESSARIN_API LocaleC : NonCopyable {  // the "C" numeric locale for the scope, on this thread
public:
    LocaleC();
    virtual ~LocaleC();
private:
    locale_t previous = nullptr, own = nullptr;
};

class TESSARIN_API FormatControlHelper : NonCopyable {  // with `enable`, formats are identified by file name only
public:
    explicit FormatControlHelper(bool enable);
    ~FormatControlHelper();
private:
    ComPtr<IRasterFormatControl> control;
    int32_t saved = 1;
};

class TESSARIN_API RasterLockHelper : NonCopyable {  // holds the mutex during the scope
public:
    explicit RasterLockHelper(std::recursive_mutex* section);  // may be null
    ~RasterLockHelper();
private:
    std::recursive_mutex* section;
};

// Exclusive schema locks. iid: the interface that is named in error reports.
class TESSARIN_API SchemaLockHelper : NonCopyable {
public:
    SchemaLockHelper();
    virtual ~SchemaLockHelper();
    HRESULT AcquireLock(IUnknown* object, const GUID& iid);
    HRESULT ReleaseLocks();
private:
    std::vector<ComPtr<ISchemaLock>> locked;
};

// Read locks or, with read = 0, write locks on tables, held by an open cursor. AcquireLock waits up to a minute for another holder. It does
// not lock tables of database servers, and returns S_FALSE for them.
class TESSARIN_API ReadWriteLockHelper : NonCopyable {
public:
    ReadWriteLockHelper();
    virtual ~ReadWriteLockHelper();
    HRESULT AcquireLock(IUnknown* object, int16_t read, const GUID& iid);
    HRESULT ReleaseLocks();
private:
    std::vector<ComPtr<IUnknown>> locked;
    std::vector<ComPtr<ICursor>> cursors;
};

class TESSARIN_API FeatureClassLoadHelper : NonCopyable {  // load-only mode during the scope, if the table is empty
public:
    explicit FeatureClassLoadHelper(ITable* table);
    virtual ~FeatureClassLoadHelper();
    void Release();
private:
    ComPtr<ITableLoadMode> loadMode;
};

class TESSARIN_API MultiresolutionDatasetHelper : NonCopyable {  // the raster's dataset is read at full resolution
public:
    explicit MultiresolutionDatasetHelper(IRaster* raster);
    virtual ~MultiresolutionDatasetHelper();
private:
    ComPtr<IMultiresolutionDataset> dataset;
};

class TESSARIN_API RemoveProgressor : NonCopyable {  // the tracker shows no progress during the scope
public:
    explicit RemoveProgressor(ITrackCancel* tracker);
    virtual ~RemoveProgressor();
private:
    ComPtr<ITrackCancel> tracker;
    ComPtr<IUnknown> progressor;
};

class TESSARIN_API RasterObjectCacheHelper : NonCopyable {  // keeps an object or a path in the process-wide cache during the scope
public:
    RasterObjectCacheHelper(const wchar_t* key, IUnknown* object);
    RasterObjectCacheHelper(const wchar_t* key, const wchar_t* path);
    ~RasterObjectCacheHelper();
private:
    Variant entered;
};

namespace RasterUtil {

// allows or forbids transformations that combine horizontal and vertical datum changes
class TESSARIN_API HVTransformHelper : NonCopyable {
public:
    explicit HVTransformHelper(bool enable);
    ~HVTransformHelper();
    void Restore();
private:
    ComPtr<ITransformationSettings> setting;
    VARIANT_BOOL saved = VARIANT_FALSE;
};

class TESSARIN_API LeftLongitudeResetHelper : NonCopyable {  // restores the left longitude that the system had when reset was called
public:
    LeftLongitudeResetHelper() = default;
    ~LeftLongitudeResetHelper();
    void reset(IGeographicCoordinateSystem* system);
private:
    ComPtr<IGeographicHorizon> system;
    double saved = 0;
};

class TESSARIN_API MultithreadedCommanderHelper : NonCopyable {  // adds the command and runs the commander at the end of the scope
public:
    MultithreadedCommanderHelper(IMultithreadedCommander* commander, IRasterCommand* command);
    ~MultithreadedCommanderHelper();
private:
    ComPtr<IMultithreadedCommander> commander;
    ComPtr<IRasterCommand> command;
};

}

}
