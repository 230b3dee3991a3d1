/*
 * Offers four COM services on top of GDAL's virtual file systems: telling whether a path is in an
 * object store, finding the store behind a path, listing a folder, and copying files or folder
 * trees. The lister and the copier resolve paths with objectPath and list within a StoreScope, so
 * that GDAL uses the settings of the connection file. The lister keeps its state between calls: a
 * successful Open comes first, then a Next before each get_PathName. The copier collects the names
 * of a folder before it copies the first file.
 */
#include <cstring>
#include <memory>
#include <vector>
#include <cpl_conv.h>
#include <cpl_error.h>
#include <cpl_vsi.h>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/cloud/CloudPaths.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace cloud {
namespace {

class CloudPathClassifier final : public ComObject<CloudPathClassifier, ICloudPathClassifier> {
public:
    HRESULT Test(BSTR path, VARIANT_BOOL* inCloud) override {
        // A null path is answered as not in the cloud, without an error.
        const bool isInCloud = path && isObjectStore(path);
        if (inCloud) *inCloud = asVariantBool(isInCloud);
        return isInCloud ? S_OK : S_FALSE;
    }
    // raster stores are not supported
    HRESULT MapRasterStoreLocation(BSTR, BSTR* location) override { return location ? (*location = nullptr, S_FALSE) : E_POINTER; }
};
const RegisterClass<CloudPathClassifier> registerClassifier{CLSID_CloudPathClassifier, L"CloudPathClassifier"};

class CloudStoreConnector final : public ComObject<CloudStoreConnector, ICloudStoreConnector> {
public:
    HRESULT Open(BSTR path, int32_t) override {
        return guarded([&]() -> HRESULT {
            const String text = path;
            ComPtr<IRasterCloudStorage> newStorage;
            String file, pathInStore, gdalPath;
            if (text.IsEmpty()) return E_INVALIDARG;
            if (text.BeginsWithNoCase(L"/cloudStores/")) return E_FAIL;  // of a server's raster store
            RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterCloudStorage, newStorage));
            // For "/data/store.ywq/dir/a.tif" the length is 15: the file is "/data/store.ywq", and
            // the rest, "/dir/a.tif", becomes part1. Length 0 leads on to the tests for web
            // addresses and GDAL paths.
            if (const int32_t length = connectionFileLength(text)) {
                file = text.Left(length);
                pathInStore = text.Mid(length);
                pathInStore.Replace(L'\\', L'/');
                RETURN_IF_FAILED(newStorage->OpenConnectionFile(BString(file)));
            } else if (text.BeginsWithNoCase(L"http://") || text.BeginsWithNoCase(L"https://")) gdalPath = L"/vsicurl/" + text;
            else if (text.Left(4) == L"/vsi") gdalPath = text;
            else return DATASET_E_MISSING;
            // The members change only after the steps that return errors, so a failed Open leaves
            // the store of an earlier one in place.
            storage = newStorage;
            connectionFile = file;
            part1 = pathInStore;
            part3 = gdalPath;
            return S_OK;
        });
    }
    HRESULT get_ConnectionPath(BSTR* text) override { return text ? answer(connectionFile, text) : S_OK; }
    HRESULT get_Storage(IUnknown** result) override { return ComPtr<IUnknown>(storage).copyTo(result); }
    HRESULT get_Part1(BSTR* text) override { return answer(part1, text); }
    HRESULT get_Part2(BSTR* text) override { return answer(String(), text); }
    HRESULT get_Part3(BSTR* text) override { return answer(part3, text); }
private:
    ComPtr<IRasterCloudStorage> storage;
    String connectionFile, part1, part3;
};
const RegisterClass<CloudStoreConnector> registerConnector{CLSID_CloudStoreConnector, L"CloudStoreConnector"};

class CloudLister final : public ComObject<CloudLister, ICloudLister> {
public:
    HRESULT Open(BSTR path, int32_t) override {
        return guarded([&]() -> HRESULT {
            ObjectPath location;
            RETURN_IF_FAILED(objectPath(path, location));
            // A reference, so the loop shortens location.path itself: "/vsis3/b/dir//" becomes
            // "/vsis3/b/dir". The size test keeps a lone "/".
            std::string& folder = location.path;
            while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
            // The entry belongs to the old list and would dangle once that list is replaced.
            entry = nullptr;
            // Keeps the caller's spelling instead of the resolved path, so names from get_PathName
            // still lead through the connection file.
            folderPath = path;
            if (folderPath.Right(1) != L"/" && folderPath.Right(1) != L"\\") folderPath += L'/';
            const StoreScope scope(location.settings);
            settings = location.settings;
            const QuietErrors quiet;
            list.reset(VSIOpenDir(folder.c_str(), 0, nullptr));
            return list ? S_OK : failed(L"Listing", folder);
        });
    }
    HRESULT Next() override {
        // GDAL may request the next page of the list here, which needs the same settings as Open.
        const StoreScope scope(settings);
        entry = list ? VSIGetNextDirEntry(list.get()) : nullptr;
        return entry ? S_OK : S_FALSE;
    }
    HRESULT get_PathName(BSTR* path) override {
        if (!entry) return E_UNEXPECTED;
        // A dataset folder "x.vrk" below "/vsis3/b/dir" gives "/vsis3/b/dir/x.vrk/". The final
        // slash tells it from a file, since IsFolder denies that it is a folder.
        return guarded([&] { return answer(folderPath + String816(entry->pszName) + (isFolder() && isDataset() ? L"/" : L""), path); });
    }
    HRESULT IsFolder() override { return entry && isFolder() && !isDataset() ? S_OK : S_FALSE; }
    HRESULT IsDots() override { return entry && (!strcmp(entry->pszName, ".") || !strcmp(entry->pszName, "..")) ? S_OK : S_FALSE; }
private:
    bool isFolder() const { return VSI_ISDIR(entry->nMode); }
    bool isDataset() const {  // recursive searches must skip its tiles
        const std::string_view name = entry->pszName;
        // A name of just ".vrk" has nothing before the ending and does not count as a dataset.
        return name.size() > 4 && strcasecmp(name.data() + name.size() - 4, ".vrk") == 0;
    }
    std::unique_ptr<VSIDIR, void (*)(VSIDIR*)> list{nullptr, VSICloseDir};
    const VSIDIREntry* entry = nullptr;
    StoreSettingsPtr settings;
    String folderPath;
};
const RegisterClass<CloudLister> registerLister{CLSID_CloudLister, L"CloudLister"};

// The added slash lets a final ".." match too: "/a/.." is searched as "/a/../". Names here begin
// with a slash, so "/../b" is found as well, while "/a..b" is not.
bool leavesFolder(const std::string& name) { return (name + "/").find("/../") != std::string::npos; }

class CloudCopier final : public ComObject<CloudCopier, ICloudCopier> {
public:
    HRESULT Copy(BSTR source, BSTR destination, IPropertySet*) override {
        return guarded([&]() -> HRESULT {
            ObjectPath from, to;
            RETURN_IF_FAILED(objectPath(source, from));
            RETURN_IF_FAILED(objectPath(destination, to));
            // Paths relative to the source, each beginning with a slash. A single file is one
            // empty name, so both sides of the copy are then the plain paths.
            std::vector<std::string> names;
            {
                const StoreScope scope(from.settings);
                VSIStatBufL info;
                // A source that cannot be examined is also treated as a single file, which leaves
                // the failure to copyFile.
                if (VSIStatL(from.path.c_str(), &info) != 0 || !VSI_ISDIR(info.st_mode)) names.emplace_back();
                else {
                    // If a store refuses a later page of its list, GDAL ends the list and only writes a debug message.
                    bool hasMessage = false;
                    // Without debugging turned on, GDAL would not pass its debug messages to the
                    // handler below.
                    const CPLConfigOptionSetter debugging("CPL_DEBUG", "ON", false);
                    const CPLErrorHandlerPusher handler(
                        [](CPLErr, CPLErrorNum, const char*) { *static_cast<bool*>(CPLGetErrorHandlerUserData()) = true; }, &hasMessage);
                    const std::unique_ptr<VSIDIR, void (*)(VSIDIR*)> list(VSIOpenDir(from.path.c_str(), -1, nullptr), VSICloseDir);
                    if (!list) return failed(L"Listing", from.path);
                    // The flag is cleared before each step, so after the loop it tells only about
                    // the last call, the one that returned no entry. Messages from earlier steps
                    // that did deliver an entry do not count.
                    while (const VSIDIREntry* entry = (hasMessage = false, VSIGetNextDirEntry(list.get())))
                        if (!VSI_ISDIR(entry->nMode)) names.push_back(std::string("/") + entry->pszName);
                    if (hasMessage && isObjectStore(String816(from.path))) return failed(L"Listing", from.path, E_FAIL);
                }
            }
            // Objects may have any name, such as "data/../../b".
            if (!isObjectStore(String816(to.path)))
                for (const std::string& name : names)
                    if (leavesFolder(name)) return failed(L"Copying", from.path + name, E_INVALIDARG);
            // Stops at the first failure; files copied before it remain. An empty folder has no
            // names, so nothing is copied and the result is S_OK.
            for (const std::string& name : names)
                RETURN_IF_FAILED(copyFile({from.path + name, from.settings}, {to.path + name, to.settings}));
            return S_OK;
        });
    }
};
const RegisterClass<CloudCopier> registerCopier{CLSID_CloudCopier, L"CloudCopier"};

}
}

}
