// What a running geoprocessing tool leaves for the rasters that it reads, taken back at the end of the scope.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Says that a tool runs, and keeps its environment object for everybody. The end of an inner scope ends it for the outer one, too.
class TESSARIN_API ScopedEnableInGPTContext {
public:
    explicit ScopedEnableInGPTContext(bool enable = true, IUnknown* environment = nullptr);
    ~ScopedEnableInGPTContext();
    ScopedEnableInGPTContext(const ScopedEnableInGPTContext&) = delete;
    ScopedEnableInGPTContext& operator=(const ScopedEnableInGPTContext&) = delete;

    static bool IsEnabled();
    static ComPtr<IUnknown> GetEnvironment();
    static ComPtr<IUnknown> GetLyrAnalysisProps();
    static void PutLyrAnalysisProps(IUnknown* properties);  // stay until null is put
    static void Suspend();  // no tool seems to run until Resume
    static void Resume();

private:
    ComPtr<ISharedPropertyStore> store;
};

class TESSARIN_API ScopedRasterEnvironmentSetting {  // one named value of the raster environment
public:
    ScopedRasterEnvironmentSetting() = default;
    ScopedRasterEnvironmentSetting(const wchar_t* name, VARIANT value);
    ~ScopedRasterEnvironmentSetting();
    ScopedRasterEnvironmentSetting(const ScopedRasterEnvironmentSetting&) = delete;
    ScopedRasterEnvironmentSetting& operator=(const ScopedRasterEnvironmentSetting&) = delete;

    HRESULT PutProperty(const wchar_t* name, VARIANT value);

private:
    ComPtr<ISharedPropertyStore> store;
    BString name;
    Variant saved;
};

}
