#include "Modules/radar/ProductFiles.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <sstream>
#include <cpl_vsi.h>
#include <gdal_priv.h>
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

constexpr int64_t longestFile = 512 << 20;

thread_local FileTracker* currentTracker = nullptr;

FileTracker::Stamp stampOf(const std::string& path) {
    VSIStatBufL status;
    if (VSIStatL(path.c_str(), &status) != 0) return {path};
    return {path, int64_t(status.st_mtime), VSI_ISDIR(status.st_mode) ? 0 : int64_t(status.st_size)};
}

using Dataset = std::unique_ptr<GDALDataset, GDALDatasetUniquePtrDeleter>;

// GDAL's own description of a file, whose bands are then combined with others.
std::shared_ptr<pugi::xml_document> describeImage(const std::string& file) {
    static constexpr const char* drivers[]{"GTiff", "NITF", "HDF5", "HDF5Image", nullptr};  // a virtual dataset could refer to any file
    const Dataset image(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER, drivers));
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("VRT");
    if (!image || !image->GetRasterCount() || !driver) return nullptr;
    const Dataset copy(driver->CreateCopy("", image.get(), FALSE, nullptr, nullptr, nullptr));
    const CSLConstList text = copy ? copy->GetMetadata("xml:VRT") : nullptr;
    return text && *text ? parseXml(std::string_view(*text)) : nullptr;
}

pugi::xml_node bandOf(const pugi::xml_document& image, int32_t number) {
    return image.first_child().find_child_by_attribute("VRTRasterBand", "band", std::to_string(number).c_str());
}

void appendBand(pugi::xml_node dataset, const ImageBand& band, const pugi::xml_node& real, const pugi::xml_node& imaginary) {
    pugi::xml_node target = dataset.append_copy(real);
    target.remove_child("Description");
    target.prepend_child("Description").text().set(band.name.c_str());
    if (!imaginary) return;
    const std::string_view type = real.attribute("dataType").value();
    target.attribute("dataType").set_value(type == "Byte" || type == "Int16" ? "CInt16" : type == "Float64" ? "CFloat64" : "CFloat32");
    target.append_attribute("subClass").set_value("VRTDerivedRasterBand");
    target.append_child("PixelFunctionType").text().set("complex");
    target.append_child("SourceTransferType").text().set(real.attribute("dataType").value());
    for (const pugi::xml_node& source : imaginary.children("SimpleSource")) target.append_copy(source);
}

bool isGeoreferenced(const pugi::xml_node& dataset) {
    const DelimitedList numbers(String(dataset.child("GeoTransform").child_value()), L", ");
    bool isDefault = true;  // map units that are pixels, as in files without georeferencing
    for (int32_t i = 0; i < numbers.Count(); ++i) isDefault = isDefault && std::abs(numbers.Item(i).AsDouble()) == (i == 1 || i == 5);
    return dataset.child("GCPList") || !isDefault;
}

void appendPoints(pugi::xml_node dataset, const std::vector<TiePoint>& points) {
    pugi::xml_node list = dataset.prepend_child("GCPList");
    list.append_attribute("Projection").set_value("EPSG:4326");
    list.append_attribute("dataAxisToSRSAxisMapping").set_value("2,1");
    for (const TiePoint& point : points) {
        pugi::xml_node gcp = list.append_child("GCP");
        gcp.append_attribute("Id").set_value("");
        gcp.append_attribute("Pixel").set_value(point.column);
        gcp.append_attribute("Line").set_value(point.row);
        gcp.append_attribute("X").set_value(point.longitude);
        gcp.append_attribute("Y").set_value(point.latitude);
        gcp.append_attribute("Z").set_value(point.height);
    }
}

}

FileTracker::FileTracker() : outer(std::exchange(currentTracker, this)) {}
FileTracker::~FileTracker() { currentTracker = outer; }
bool FileTracker::AreUnchanged(const std::vector<Stamp>& stamps) {
    return std::all_of(stamps.begin(), stamps.end(), [](const Stamp& stamp) { return stampOf(stamp.path) == stamp; });
}

bool ProductFileExists(const std::string& path) {
    const FileTracker::Stamp stamp = stampOf(path);
    if (currentTracker) currentTracker->stamps.push_back(stamp);
    return stamp.size >= 0;
}
bool ProductFolderExists(const std::string& path) {
    VSIStatBufL status;
    return VSIStatExL(path.c_str(), &status, VSI_STAT_EXISTS_FLAG | VSI_STAT_NATURE_FLAG) == 0 && VSI_ISDIR(status.st_mode);
}

std::string FirstBytes(const std::string& path, size_t count) {
    VSIStatBufL status;
    if (VSIStatL(path.c_str(), &status) != 0 || !VSI_ISREG(status.st_mode)) return {};  // a pipe may never send anything
    VSILFILE* const file = VSIFOpenL(path.c_str(), "rb");
    if (!file) return {};
    std::string bytes(count, '\0');
    bytes.resize(VSIFReadL(bytes.data(), 1, count, file));
    VSIFCloseL(file);
    return bytes;
}

std::vector<std::string> FilesIn(const std::string& folder, std::string_view extension) {
    std::vector<std::string> names;
    ProductFileExists(folder);
    const CPLStringList entries(VSIReadDir(folder.c_str()));
    for (int i = 0; i < entries.size(); ++i)
        if (EndsWith(entries[i], extension)) names.emplace_back(entries[i]);
    std::sort(names.begin(), names.end());
    return names;
}

std::string ReadProductText(const std::string& path) {
    VSIStatBufL status;
    std::string bytes;
    ProductFileExists(path);
    if (VSIStatL(path.c_str(), &status) != 0 || !VSI_ISREG(status.st_mode) || int64_t(status.st_size) > longestFile
        || !readWholeFile(String(path.c_str()), bytes))
        throw ComError(RASTER_E_OPEN);
    return bytes;
}

std::shared_ptr<pugi::xml_document> ReadProductXml(const std::string& path) {
    auto document = parseXml(ReadProductText(path));
    return document ? document : throw ComError(RASTER_E_OPEN);
}

std::string PathInside(const std::string& folder, std::string_view from, std::string_view relative) {
    std::vector<std::string> steps;
    std::istringstream parts(std::string(from) + "/" + std::string(relative));
    const bool isAbsolute = relative.empty() || relative[0] == '/' || relative.find_first_of("\\:") != relative.npos;
    for (std::string step; std::getline(parts, step, '/');) {
        if (step.empty() || step == ".") continue;
        if (step != "..") steps.push_back(step);
        else if (steps.empty()) throw ComError(RASTER_E_OPEN);
        else steps.pop_back();
    }
    if (isAbsolute || steps.empty()) throw ComError(RASTER_E_OPEN);
    std::string path = folder;
    for (const std::string& step : steps) path += "/" + step;
    return path;
}

std::string FolderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
}
std::string FileOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }
std::string WithoutExtension(const std::string& path) {
    const size_t dot = path.rfind('.');
    return dot == path.npos || path.find('/', dot) != path.npos ? path : path.substr(0, dot);
}
bool EndsWith(std::string_view text, std::string_view ending) {
    return text.size() >= ending.size() && EQUALN(text.data() + text.size() - ending.size(), ending.data(), ending.size());
}

String MakeImageSource(const std::vector<ImageBand>& bands, const std::vector<TiePoint>& points) {
    prepareGdal();
    const GdalErrors errors;
    std::map<std::string, std::shared_ptr<pugi::xml_document>> images;
    pugi::xml_document result;
    pugi::xml_node dataset;
    for (const ImageBand& band : bands) {
        pugi::xml_node parts[2];
        for (const bool isImaginary : {false, true}) {
            const std::string& file = isImaginary ? band.imaginaryFile : band.file;
            if (file.empty()) continue;
            auto& image = images[file];
            if (!image) {
                ProductFileExists(file);
                image = describeImage(file);
            }
            if (image) parts[isImaginary] = bandOf(*image, isImaginary ? band.imaginaryBand : band.band);
            const auto size = [&](const char* name) { return image->first_child().attribute(name).as_int(); };
            if (!parts[isImaginary]
                || (dataset
                    && (size("rasterXSize") != dataset.attribute("rasterXSize").as_int()
                        || size("rasterYSize") != dataset.attribute("rasterYSize").as_int())))
                return String(("missing or unreadable image: " + file).c_str());  // a text that GDAL cannot open and repeats in its message
            if (dataset) continue;
            dataset = result.append_copy(image->first_child());
            while (dataset.remove_child("VRTRasterBand")) {}
            while (dataset.remove_child("Metadata")) {}
        }
        const std::string number = std::to_string(
            1 + std::distance(dataset.children("VRTRasterBand").begin(), dataset.children("VRTRasterBand").end()));
        appendBand(dataset, band, parts[0], parts[1]);
        dataset.last_child().attribute("band").set_value(number.c_str());
    }
    if (!dataset) throw ComError(RASTER_E_OPEN);
    if (isGeoreferenced(dataset) || points.empty()) return String(treeText(dataset).c_str());
    for (const char* name : {"SRS", "GeoTransform"}) dataset.remove_child(name);
    appendPoints(dataset, points);
    return String(treeText(dataset).c_str());
}

}
