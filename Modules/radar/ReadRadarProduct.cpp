#include <algorithm>
#include <list>
#include <mutex>
#include <set>
#include <cpl_port.h>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductIdentity.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/radar/radarProduct.h"
#include "objects/radar/supportData.h"

inline namespace tessarin {

namespace {

struct KnownProduct {
    String name;
    RadarImage image;
    std::vector<FileTracker::Stamp> files;
};

// The products read last, as long as their files stay the same. Their records are shared, since they never change.
class KnownProducts {
public:
    bool Find(const String& name, RadarImage& image) {
        const std::lock_guard guard(lock);
        for (auto product = products.begin(); product != products.end(); ++product) {
            if (product->name.Compare(name) != 0) continue;
            if (!FileTracker::AreUnchanged(product->files)) {
                products.erase(product);
                return false;
            }
            products.splice(products.begin(), products, product);
            image = copyOf(product->image);
            return true;
        }
        return false;
    }
    void Add(const String& name, const RadarImage& image, std::vector<FileTracker::Stamp> files) {
        constexpr size_t maxProducts = 8;
        const std::lock_guard guard(lock);
        products.push_front({name, copyOf(image), std::move(files)});
        if (products.size() > maxProducts) products.pop_back();
    }

private:
    static RadarImage copyOf(const RadarImage& image) {
        RadarImage copy = image;
        const auto data = makeObject<RadarSupportData>();
        ComPtr<IStringArray> names;
        int32_t count = 0;
        image.supportData->GetPropertyNames(&names);
        if (names) names->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString name;
            Variant value;
            names->get_Element(i, &name);
            if (SUCCEEDED(image.supportData->GetProperty(name, value.Out()))) data->SetProperty(name, value);
        }
        copy.supportData = data;
        return copy;
    }

    std::mutex lock;
    std::list<KnownProduct> products;
};

bool has(const std::string& text, const char* part) { return text.find(part) != text.npos; }

RadarMission missionOfManifest(const std::string& path) {
    const std::string start = FirstBytes(path);
    if (has(start, "Sentinel-1 ") && has(start, "Level-1 ")) return RadarMission::Sentinel1;
    return has(start, "RCM Product") ? RadarMission::RCM : RadarMission::None;
}
bool isRCMProduct(const std::string& path) { return has(FirstBytes(path), "rcmGsProductSchema"); }
bool isICEYEProduct(const std::string& path) {
    const std::string start = FirstBytes(path);
    return has(start, "<Metadata") && (has(start, "<spec_version>") || has(start, "<Orbit_State_Vectors>") || has(start, ">ICEYE"));
}

}

RadarMission FindRadarMission(const String& name) {
    if (name.BeginsWithNoCase(L"SENTINEL1_CALIB:UNCALIB:")) return RadarMission::Sentinel1;
    if (name.IsEmpty() || name[0] == L'<' || name.Find(L"://") >= 0 || name.Find(L"/vsicurl") >= 0) return RadarMission::None;
    std::string path = HostPath(name);
    while (path.size() > 1 && path.back() == '/') path.pop_back();
    const std::string file = FileOf(path), stem = WithoutExtension(path);
    if (EQUAL(file.c_str(), "manifest.safe")) return missionOfManifest(path);
    if (EQUAL(file.c_str(), "product.xml")) return isRCMProduct(path) ? RadarMission::RCM : RadarMission::None;
    if (EndsWith(file, "_extended.json")) return has(FirstBytes(path, 65536), "\"collect\"") ? RadarMission::Capella : RadarMission::None;
    if (EndsWith(file, ".xml")) return isICEYEProduct(path) ? RadarMission::ICEYE : RadarMission::None;
    if (EndsWith(file, ".tif") || EndsWith(file, ".tiff") || EndsWith(file, ".h5")) {
        // other images on servers and in archives are not checked: access may be slow
        if (path.starts_with("/vsi") && !STARTS_WITH_CI(file.c_str(), "ICEYE_") && !STARTS_WITH_CI(file.c_str(), "CAPELLA_"))
            return RadarMission::None;
        if (isICEYEProduct(stem + ".xml") || STARTS_WITH_CI(file.c_str(), "ICEYE_")) return RadarMission::ICEYE;
        const bool isCapella = STARTS_WITH_CI(file.c_str(), "CAPELLA_") && !EndsWith(file, ".h5");
        return isCapella || ProductFileExists(stem + "_extended.json") ? RadarMission::Capella : RadarMission::None;
    }
    if (!ProductFolderExists(path)) return RadarMission::None;
    const RadarMission mission = missionOfManifest(path + "/manifest.safe");
    return mission != RadarMission::None ? mission : isRCMProduct(path + "/metadata/product.xml") ? RadarMission::RCM : RadarMission::None;
}

HRESULT ReadRadarProduct(const String& name, RadarImage& image) {
    static KnownProducts& cache = *new KnownProducts;  // objects may outlive static ones
    return guarded([&]() -> HRESULT {
        static constexpr decltype(&ReadRCMProduct) readers[]{nullptr, ReadSentinel1Product, ReadRCMProduct, ReadICEYEProduct,
                                                             ReadCapellaProduct};
        const auto mission = FindRadarMission(name);
        if (mission == RadarMission::None) return S_FALSE;
        if (cache.Find(name, image)) return S_OK;
        const GuardedFile fileGuard(HostPath(name));
        FileTracker files;
        const HRESULT result = readers[size_t(mission)](name, image);
        if (result != S_OK) return result;
        std::vector<FileTracker::Stamp> stamps = files.Take();
        std::set<std::string> seenPaths;
        for (const FileTracker::Stamp& stamp : stamps)
            if (stamp.size > 0 && seenPaths.insert(stamp.path).second) image.files.push_back(String(stamp.path.c_str()));
        const auto isOpened = [openedFile = String(HostPath(name).c_str())](const String& file) { return file.Compare(openedFile) == 0; };
        std::stable_partition(image.files.begin(), image.files.end(), isOpened);
        cache.Add(name, image, std::move(stamps));
        return result;
    });
}

}
