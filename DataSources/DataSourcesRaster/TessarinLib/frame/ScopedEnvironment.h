// What a running geoprocessing tool leaves for the rasters that it reads, taken back at the end of the scope.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API ScopedEnableInGPTContext {  // a tool runs; its environment object is there for everybody
public:
    explicit ScopedEnableInGPTContext(bool enable = true, IUnknown* environment = nullptr);
    ~ScopedEnableInGPTContext();
    ScopedEnableInGPTContext(const ScopedEnableInGPTContext&) = delete;
    ScopedEnableInGPTContext& operator=(const ScopedEnableInGPTContext&) = delete;

    static bool IsEnabled();
    static ComPtr<IUnknown> GetEnvironment();
    static ComPtr<IUnknown> GetLyrAnalysisProps();
    static void PutLyrAnalysisProps(IUnknown* properties);
    static void Suspend();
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
