// Settings that a running geoprocessing tool passes to the rasters that it reads, reset at the end of the scope.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Indicates to the process that a tool is running, and stores its environment object. Not nestable: the end of an inner scope clears both
// for the outer one, too.
class TESSARIN_API ScopedEnableInGPTContext {
public:
    explicit ScopedEnableInGPTContext(bool enable = true, IUnknown* environment = nullptr);
    ~ScopedEnableInGPTContext();
    ScopedEnableInGPTContext(const ScopedEnableInGPTContext&) = delete;
    ScopedEnableInGPTContext& operator=(const ScopedEnableInGPTContext&) = delete;

    static bool IsEnabled();
    static ComPtr<IUnknown> GetEnvironment();
    static ComPtr<IUnknown> GetLyrAnalysisProps();
    static void PutLyrAnalysisProps(IUnknown* properties);  // kept until set to null
    static void Suspend();  // IsEnabled returns false until Resume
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
