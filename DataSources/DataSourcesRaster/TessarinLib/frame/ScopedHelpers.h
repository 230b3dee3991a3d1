// Locks and settings that are taken in a constructor and given back in the destructor. A helper whose resource could not be had gives
// nothing back.
#pragma once
#include <mutex>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"

class TESSARIN_API LocaleC {  // the "C" numeric locale for the scope
public:
    LocaleC();
    virtual ~LocaleC();
    LocaleC(const LocaleC&) = delete;
    LocaleC& operator=(const LocaleC&) = delete;
private:
    std::string previous;
};

class TESSARIN_API FormatControlHelper {
public:
    explicit FormatControlHelper(bool enable);
    ~FormatControlHelper();
    FormatControlHelper(const FormatControlHelper&) = delete;
    FormatControlHelper& operator=(const FormatControlHelper&) = delete;
private:
    ComPtr<IUnknown> control;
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
    std::vector<ComPtr<IUnknown>> locked;
    ComPtr<IUnknown> errors;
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
    std::vector<ComPtr<IUnknown>> locked, cursors;
    ComPtr<IUnknown> errors;
};

class TESSARIN_API FeatureClassLoadHelper {  // load-only mode of an empty table
public:
    explicit FeatureClassLoadHelper(ITable* table);
    virtual ~FeatureClassLoadHelper();
    FeatureClassLoadHelper(const FeatureClassLoadHelper&) = delete;
    FeatureClassLoadHelper& operator=(const FeatureClassLoadHelper&) = delete;
    void Release();
private:
    ComPtr<IUnknown> loadMode;
};

class TESSARIN_API MultiresolutionDatasetHelper {
public:
    explicit MultiresolutionDatasetHelper(IRaster* raster);
    virtual ~MultiresolutionDatasetHelper();
    MultiresolutionDatasetHelper(const MultiresolutionDatasetHelper&) = delete;
    MultiresolutionDatasetHelper& operator=(const MultiresolutionDatasetHelper&) = delete;
private:
    ComPtr<IUnknown> dataset;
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

class TESSARIN_API RasterObjectCacheHelper {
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

class TESSARIN_API HVTransformHelper {
public:
    explicit HVTransformHelper(bool enable);
    ~HVTransformHelper();
    HVTransformHelper(const HVTransformHelper&) = delete;
    HVTransformHelper& operator=(const HVTransformHelper&) = delete;
    void Restore();
private:
    ComPtr<IUnknown> setting;
    VARIANT_BOOL saved = VARIANT_FALSE;
};

class TESSARIN_API LeftLongitudeResetHelper {
public:
    LeftLongitudeResetHelper() = default;
    ~LeftLongitudeResetHelper();
    LeftLongitudeResetHelper(const LeftLongitudeResetHelper&) = delete;
    LeftLongitudeResetHelper& operator=(const LeftLongitudeResetHelper&) = delete;
    void reset(IGeographicCoordinateSystem* system);
private:
    ComPtr<IUnknown> system;
    double saved = 0;
};

class TESSARIN_API MultithreadedCommanderHelper {
public:
    MultithreadedCommanderHelper(IMultithreadedCommander* commander, IRasterCommand* command);
    ~MultithreadedCommanderHelper();
    MultithreadedCommanderHelper(const MultithreadedCommanderHelper&) = delete;
    MultithreadedCommanderHelper& operator=(const MultithreadedCommanderHelper&) = delete;
private:
    ComPtr<IUnknown> commander;
    ComPtr<IRasterCommand> command;
};

}
