#include <algorithm>
#include <cpl_conv.h>
#include <cpl_string.h>
#include <cpl_vsi.h>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductIdentity.h"
#include "objects/metadata/SensorProductFinderOptions.h"

inline namespace tessarin {

namespace {

// The only template of a radar product. Its name is deep in the metadata, which is read on demand.
class SensorProductTemplate final : public ComObject<SensorProductTemplate, ISensorProductTemplate, ISensorSubdatasetTemplate> {
public:
    explicit SensorProductTemplate(const String& path) : path(path) {}
    HRESULT get_Name(BSTR* name) override {
        if (!name) return E_POINTER;
        *name = nullptr;
        RadarImage image;
        const HRESULT result = ReadRadarProduct(path, image);
        if (result != S_OK) return FAILED(result) ? result : E_FAIL;
        *name = image.productType.ToBSTR();
        return S_OK;
    }
    HRESULT get_IsActive(VARIANT_BOOL* active) override { return answer(VARIANT_TRUE, active); }
    HRESULT get_IsSubdataset(VARIANT_BOOL* subdataset) override { return answer(VARIANT_FALSE, subdataset); }

private:
    String path;
};

class SensorProduct final : public ComObject<SensorProduct, ISensorProduct> {
public:
    explicit SensorProduct(const String& path) : path(path) {}
    HRESULT get_Templates(IArray** templates) override {
        RETURN_IF_FAILED(answer(nullptr, templates));
        return guarded([&]() -> HRESULT {
            ComPtr<IArray> list;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
            const auto productTemplate = makeObject<SensorProductTemplate>(path);
            RETURN_IF_FAILED(list->Add(query<ISensorProductTemplate>(productTemplate).get()));
            return list.copyTo(templates);
        });
    }

private:
    String path;
};

class SensorProductFinder final : public ComObject<SensorProductFinder, ISensorProductFinder> {
public:
    HRESULT FindProducts(ISensorProductFinderOptions* options, IArray** products) override {
        if (products) *products = nullptr;
        return guarded([&]() -> HRESULT {
            StringArray paths;
            ComPtr<IArray> list;
            RETURN_IF_FAILED(search(options, paths));
            if (paths.empty()) return S_FALSE;
            if (!products) return S_OK;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
            const auto isListed = [&](const std::string& file) {
                return std::find(paths.begin(), paths.end(), String(file.c_str())) != paths.end();
            };
            for (const String& path : paths) {
                const std::string file = path.ToUtf8(), stem = WithoutExtension(file);
                const bool isImage = EndsWith(file, ".tif") || EndsWith(file, ".tiff") || EndsWith(file, ".h5");
                if (isImage && (isListed(stem + ".xml") || isListed(stem + "_extended.json"))) continue;  // of the same product
                RETURN_IF_FAILED(list->Add(query<ISensorProduct>(makeObject<SensorProduct>(path)).get()));
            }
            return list.copyTo(products);
        });
    }

    HRESULT FindFiles(ISensorProductFinderOptions* options, IStringArray** files, IUnknown*) override {
        RETURN_IF_FAILED(answer(nullptr, files));
        return guarded([&]() -> HRESULT {
            StringArray paths;
            ComPtr<IStringArray> list;
            RETURN_IF_FAILED(search(options, paths));
            RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
            for (const String& path : paths) RETURN_IF_FAILED(list->Add(BString(path)));
            const HRESULT result = list.copyTo(files);
            return FAILED(result) ? result : paths.empty() ? S_FALSE : S_OK;
        });
    }

private:
    static HRESULT search(ISensorProductFinderOptions* optionsObject, StringArray& paths) {
        const auto* options = dynamic_cast<const SensorProductFinderOptions*>(optionsObject);
        if (!options || options->input.IsEmpty()) return E_INVALIDARG;
        std::string input = HostPath(options->input);
        while (input.size() > 1 && input.back() == '/') input.pop_back();
        return searchFolder(*options, input, 0, paths);
    }

    // A folder is a product itself, or has products in it.
    static HRESULT searchFolder(const SensorProductFinderOptions& options, const std::string& path, int depth, StringArray& paths) {
        constexpr int deepest = 32;  // links may form cycles
        const String name(path.c_str());
        const bool isFolder = ProductFolderExists(path);
        if (const RadarMission mission = FindRadarMission(name); mission != RadarMission::None)
            return add(options, path, mission, isFolder, paths);
        if (!isFolder || (depth > 0 && !options.recursive) || depth > deepest) return S_OK;
        const CPLStringList names(VSIReadDir(path.c_str()));
        for (int i = 0; i < names.size(); ++i) {
            const std::string inner = path + "/" + names[i];
            if (EQUAL(names[i], ".") || EQUAL(names[i], "..")) continue;
            RETURN_IF_FAILED(searchFolder(options, inner, depth + 1, paths));
        }
        return S_OK;
    }

    static HRESULT add(const SensorProductFinderOptions& options, const std::string& path, RadarMission mission, bool isFolder,
                       StringArray& paths) {
        std::string file = path;
        if (isFolder) file += mission == RadarMission::Sentinel1 ? "/manifest.safe" : "/metadata/product.xml";
        const bool isMetadata = EndsWith(file, ".xml") || EndsWith(file, ".safe") || EndsWith(file, ".json");
        if (options.metadataFilesOnly && !isMetadata) return S_OK;
        if (options.openImages) {
            ComPtr<IRasterDatasetInit> dataset;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, dataset));
            if (const HRESULT result = dataset->Open(nullptr, BString(String(path.c_str()))); FAILED(result))
                return options.skipUnreadable ? S_OK : result;
        }
        else if (!options.skipUnreadable && FirstBytes(file, 1).empty()) return RASTER_E_OPEN;
        paths.push_back(String(file.c_str()));
        return S_OK;
    }
};

const RegisterClass<SensorProductFinder> registration{CLSID_SensorProductFinder, L"SensorProductFinder"};

}

}
