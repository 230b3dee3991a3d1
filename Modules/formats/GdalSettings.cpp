// GDAL's options, for the process or for a scope, and which driver reads a file.
#include <map>
#include <optional>
#include <thread>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

std::string narrow(const wchar_t* text) { return text ? String816Helper::convert(text) : std::string(); }

// Sets options for the whole process, without restoring them. A null value unsets the option.
class GdalConfiguration final : public ComObject<GdalConfiguration, IGdalConfiguration> {
public:
    HRESULT SetOption(BSTR name, BSTR value) override {
        if (!name || !*name) return E_INVALIDARG;
        return guarded([&] { CPLSetConfigOption(narrow(name).c_str(), value ? narrow(value).c_str() : nullptr); });
    }
};

// Sets options for the thread that created the object, and puts the old values back when the
// object is destroyed there.
class GdalConfigurationScope final : public ComObject<GdalConfigurationScope, IGdalConfiguration> {
public:
    ~GdalConfigurationScope() override {
        if (std::this_thread::get_id() != thread) return;   // the settings of another thread cannot be reached
        for (const auto& [name, value] : oldValues) CPLSetThreadLocalConfigOption(name.c_str(), value ? value->c_str() : nullptr);
    }
    HRESULT SetOption(BSTR name, BSTR value) override {
        if (!name || !*name) return E_INVALIDARG;
        if (std::this_thread::get_id() != thread) return E_UNEXPECTED;
        return guarded([&] {
            const std::string key = narrow(name);
            const char* oldValue = CPLGetThreadLocalConfigOption(key.c_str(), nullptr);
            // Keeps the first old value only, because emplace() ignores a known key: after changes
            // from 1 to 2 and then to 3, the destructor restores 1. No value means that the option
            // was not set, and it is unset again.
            oldValues.emplace(key, oldValue ? std::optional<std::string>(oldValue) : std::nullopt);
            CPLSetThreadLocalConfigOption(key.c_str(), value ? narrow(value).c_str() : nullptr);
        });
    }
private:
    // GDAL keeps these options per thread, so SetOption() refuses calls from any other.
    const std::thread::id thread = std::this_thread::get_id();
    std::map<std::string, std::optional<std::string>> oldValues;
};

class GdalIdentification final : public ComObject<GdalIdentification, IGdalIdentification> {
public:
    // Gives GDAL's short name of the driver. An empty path and a file that no raster driver
    // recognises both give E_FAIL, with a null name.
    HRESULT Identify(BSTR path, BSTR* driver) override {
        if (!driver) return E_POINTER;
        *driver = nullptr;
        if (!path || !*path) return E_FAIL;
        return guarded([&]() -> HRESULT {
            prepareGdal();
            const std::string host = HostPath(path);
            const GuardedFile guarded(host);
            const GDALDriverH found = GDALIdentifyDriverEx(host.c_str(), GDAL_OF_RASTER, nullptr, nullptr);
            if (!found) return E_FAIL;
            *driver = String(GDALGetDriverShortName(found)).ToBSTR();
            // A driver was found, so a null string can only mean that its name could not be
            // allocated.
            return *driver ? S_OK : E_OUTOFMEMORY;
        });
    }
};

// Opens the file instead of only identifying it, so a file that merely looks like netCDF gives
// S_FALSE.
class NetCDFChecker final : public ComObject<NetCDFChecker, INetCDFChecker> {
public:
    HRESULT Check(BSTR path) override {
        if (!path || !*path) return S_FALSE;
        return guarded([&] {
            prepareGdal();
            // Restricts the opening to this driver; GDAL needs the null to find the end of the
            // list.
            static constexpr const char* drivers[] = {"netCDF", nullptr};
            const std::string host = HostPath(path);
            const GuardedFile guarded(host);
            GDALDatasetUniquePtr dataset;
            {
                // The block limits the silence to the opening; closing the dataset happens outside
                // it.
                const QuietGdal quiet;   // a failure is a valid result here
                dataset.reset(GDALDataset::Open(host.c_str(), GDAL_OF_RASTER | GDAL_OF_READONLY, drivers));
            }
            return dataset ? S_OK : S_FALSE;
        });
    }
};

const RegisterClass<GdalConfiguration> configuration{CLSID_GdalConfiguration, L"GdalConfiguration"};
const RegisterClass<GdalConfigurationScope> scope{CLSID_GdalConfigurationScope, L"GdalConfigurationScope"};
const RegisterClass<GdalIdentification> identification{CLSID_GdalIdentification, L"GdalIdentification"};
const RegisterClass<NetCDFChecker> checker{CLSID_NetCDFChecker, L"NetCDFChecker"};

}

}
