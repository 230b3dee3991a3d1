// Locks and settings that are taken in a constructor and given back in the destructor. A helper whose resource could not be had gives
// nothing back.
#pragma once
#include <clocale>
#include <mutex>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API LocaleC {  // the "C" numeric locale for the scope, on this thread
public:
    LocaleC();
    virtual ~LocaleC();
    LocaleC(const LocaleC&) = delete;
    LocaleC& operator=(const LocaleC&) = delete;
private:
    locale_t previous = nullptr, own = nullptr;
};

class TESSARIN_API FormatControlHelper {  // formats are told by name alone
public:
    explicit FormatControlHelper(bool enable);
    ~FormatControlHelper();
    FormatControlHelper(const FormatControlHelper&) = delete;
    FormatControlHelper& operator=(const FormatControlHelper&) = delete;
private:
    ComPtr<IRasterFormatControl> control;
    int32_t saved = 1;
};

class TESSARIN_API RasterLockHelper {
public:
    explicit RasterLockHelper(std::recursive_mutex* section);  // may be null
    ~RasterLockHelper();
    RasterLockHelper(const RasterLockHelper&) = delete;
    RasterLockHelper& operator=(const RasterLockHelper&) = delete;
private:
    std::recursive_mutex* section;
};

// Exclusive schema locks. iid is the caller's interface, for the error report.
class TESSARIN_API SchemaLockHelper {
public:
    SchemaLockHelper();
    virtual ~SchemaLockHelper();
    SchemaLockHelper(const SchemaLockHelper&) = delete;
    SchemaLockHelper& operator=(const SchemaLockHelper&) = delete;
    HRESULT AcquireLock(IUnknown* object, const GUID& iid);
    HRESULT ReleaseLocks();
private:
    std::vector<ComPtr<ISchemaLock>> locked;
};

// Read or write locks on tables, held by an open cursor; waits while another party holds the lock.
class TESSARIN_API ReadWriteLockHelper {
public:
    ReadWriteLockHelper();
    virtual ~ReadWriteLockHelper();
    ReadWriteLockHelper(const ReadWriteLockHelper&) = delete;
    ReadWriteLockHelper& operator=(const ReadWriteLockHelper&) = delete;
    HRESULT AcquireLock(IUnknown* object, int16_t read, const GUID& iid);
    HRESULT ReleaseLocks();
private:
    std::vector<ComPtr<IUnknown>> locked;
    std::vector<ComPtr<ICursor>> cursors;
};

class TESSARIN_API FeatureClassLoadHelper {  // load-only mode of an empty table
public:
    explicit FeatureClassLoadHelper(ITable* table);
    virtual ~FeatureClassLoadHelper();
    FeatureClassLoadHelper(const FeatureClassLoadHelper&) = delete;
    FeatureClassLoadHelper& operator=(const FeatureClassLoadHelper&) = delete;
    void Release();
private:
    ComPtr<ITableLoadMode> loadMode;
};

class TESSARIN_API MultiresolutionDatasetHelper {  // the dataset behind the raster answers at full resolution
public:
    explicit MultiresolutionDatasetHelper(IRaster* raster);
    virtual ~MultiresolutionDatasetHelper();
    MultiresolutionDatasetHelper(const MultiresolutionDatasetHelper&) = delete;
    MultiresolutionDatasetHelper& operator=(const MultiresolutionDatasetHelper&) = delete;
private:
    ComPtr<IMultiresolutionDataset> dataset;
};

class TESSARIN_API RemoveProgressor {  // the tracker shows no progress during the scope
public:
    explicit RemoveProgressor(ITrackCancel* tracker);
    virtual ~RemoveProgressor();
    RemoveProgressor(const RemoveProgressor&) = delete;
    RemoveProgressor& operator=(const RemoveProgressor&) = delete;
private:
    ComPtr<ITrackCancel> tracker;
    ComPtr<IUnknown> progressor;
};

class TESSARIN_API RasterObjectCacheHelper {  // an object, or a path, that the process-wide cache holds for the scope
public:
    RasterObjectCacheHelper(const wchar_t* key, IUnknown* object);
    RasterObjectCacheHelper(const wchar_t* key, const wchar_t* path);
    ~RasterObjectCacheHelper();
    RasterObjectCacheHelper(const RasterObjectCacheHelper&) = delete;
    RasterObjectCacheHelper& operator=(const RasterObjectCacheHelper&) = delete;
private:
    Variant entered;
};

namespace RasterUtil {

class TESSARIN_API HVTransformHelper {  // whether transformations may change both datums together
public:
    explicit HVTransformHelper(bool enable);
    ~HVTransformHelper();
    HVTransformHelper(const HVTransformHelper&) = delete;
    HVTransformHelper& operator=(const HVTransformHelper&) = delete;
    void Restore();
private:
    ComPtr<ITransformationSettings> setting;
    VARIANT_BOOL saved = VARIANT_FALSE;
};

class TESSARIN_API LeftLongitudeResetHelper {  // puts back the left longitude that the system had at reset
public:
    LeftLongitudeResetHelper() = default;
    ~LeftLongitudeResetHelper();
    LeftLongitudeResetHelper(const LeftLongitudeResetHelper&) = delete;
    LeftLongitudeResetHelper& operator=(const LeftLongitudeResetHelper&) = delete;
    void reset(IGeographicCoordinateSystem* system);
private:
    ComPtr<IGeographicHorizon> system;
    double saved = 0;
};

class TESSARIN_API MultithreadedCommanderHelper {  // hands the command over and runs the commander at the end of the scope
public:
    MultithreadedCommanderHelper(IMultithreadedCommander* commander, IRasterCommand* command);
    ~MultithreadedCommanderHelper();
    MultithreadedCommanderHelper(const MultithreadedCommanderHelper&) = delete;
    MultithreadedCommanderHelper& operator=(const MultithreadedCommanderHelper&) = delete;
private:
    ComPtr<IMultithreadedCommander> commander;
    ComPtr<IRasterCommand> command;
};

}

}
