// Metadata stored in the image file itself.
#include <map>
#include <gdal_priv.h>
#include <pugixml.hpp>
#include "Modules/radar/ProductFiles.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

namespace {

using Items = std::map<std::string, std::vector<std::string>>;  // by name in lower case; one value, or those of a list

Items itemsOfTiff(const std::string& file) {
    static constexpr const char* drivers[]{"GTiff", nullptr};
    const GDALDatasetUniquePtr image(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER, drivers));
    Items items;
    for (CSLConstList item = image ? image->GetMetadata() : nullptr; item && *item; ++item) {
        char* name = nullptr;
        const char* text = CPLParseNameValue(*item, &name);
        if (!name || !text) continue;
        const CPLStringList list(*text == '[' ? CSLTokenizeString2(text, " ,[]()'\"\n", 0) : nullptr);
        auto& values = items[String(name).MakeLower().ToUtf8()];
        if (*text == '[') values.assign(list.List(), list.List() + list.size());
        else values = {text};
        CPLFree(name);
    }
    return items;
}

Items itemsOfHdf5(const std::string& file) {
    constexpr size_t longest = 1 << 20;  // the image is longer
    static constexpr const char* drivers[]{"HDF5", nullptr};
    const GDALDatasetUniquePtr container(GDALDataset::Open(file.c_str(), GDAL_OF_MULTIDIM_RASTER, drivers));
    const auto root = container ? container->GetRootGroup() : nullptr;
    Items items;
    for (const std::string& name : root ? root->GetMDArrayNames() : std::vector<std::string>()) {
        const auto array = root->OpenMDArray(name);
        if (!array || array->GetTotalElementsCount() > longest) continue;
        const size_t count = size_t(array->GetTotalElementsCount());
        std::vector<size_t> sizes;
        for (const auto& dimension : array->GetDimensions()) sizes.push_back(size_t(dimension->GetSize()));
        const std::vector<GUInt64> start(sizes.size() + 1);
        auto& values = items[String(name.c_str()).MakeLower().ToUtf8()];
        if (array->GetDataType().GetClass() == GEDTC_STRING) {
            std::vector<char*> texts(count);
            if (array->Read(start.data(), sizes.data(), nullptr, nullptr, array->GetDataType(), texts.data()))
                for (const char* text : texts) values.emplace_back(text ? text : "");
            for (char* text : texts) CPLFree(text);
        }
        else if (array->GetDataType().GetClass() == GEDTC_NUMERIC) {
            std::vector<double> numbers(count);
            if (array->Read(start.data(), sizes.data(), nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), numbers.data()))
                for (const double number : numbers) values.push_back(String().Format(L"%.17g", number).ToUtf8());
        }
    }
    return items;
}

class Builder {
public:
    explicit Builder(const Items& items) : items(items), root(document->append_child("Metadata")) {}

    std::shared_ptr<pugi::xml_document> Build() {
        for (const auto& [name, values] : items) {
            std::string text;
            for (const std::string& value : values) (text += text.empty() ? "" : " ") += value;
            put(root, name.c_str(), text);
        }
        const size_t vectors = of("state_vector_time_utc").size(), estimates = of("dc_estimate_time_utc").size();
        for (size_t i = 0; i < vectors; ++i) {
            pugi::xml_node vector = child("Orbit_State_Vectors").append_child("orbit_vector");
            put(vector, "time", at("state_vector_time_utc", i));
            for (const auto& [name, item] : {std::pair("posX", "posx"), {"posY", "posy"}, {"posZ", "posz"}, {"velX", "velx"},
                                             {"velY", "vely"}, {"velZ", "velz"}})
                put(vector, name, at(item, i));
        }
        for (const auto& [name, item] : {std::pair("GRSR_Coefficients", "grsr"), {"Incidence_Angle_Coefficients", "incidence_angle"}})
            if (const auto& values = of(std::string(item) + "_coefficients"); !values.empty()) {
                putCoefficients(child(name), values);
                put(child(name), "zero_doppler_time", at(std::string(item) + "_zero_doppler_time", 0));
                put(child(name), "ground_range_origin", at(std::string(item) + "_ground_range_origin", 0));
            }
        if (const auto& values = of("doppler_rate_coeffs"); !values.empty()) {
            put(child("Doppler_Rate"), "reference_pixel_time", at("dc_reference_pixel_time", 0));
            putCoefficients(child("Doppler_Rate"), values);
        }
        const auto& coefficients = of("dc_estimate_coeffs");  // as many for each estimate
        for (size_t i = 0; i < estimates; ++i) {
            pugi::xml_node estimate = child("Doppler_Centroid_Coefficients").append_child("dc_coefficients_list");
            put(estimate, "number", std::to_string(i + 1));
            put(estimate, "zero_doppler_time", at("dc_estimate_time_utc", i));
            put(estimate, "reference_pixel_time", at("dc_reference_pixel_time", 0));
            const auto first = coefficients.begin() + ptrdiff_t(coefficients.size() / estimates * i);
            putCoefficients(estimate, {first, first + ptrdiff_t(coefficients.size() / estimates)});
        }
        return document;
    }

private:
    const std::vector<std::string>& of(const std::string& name) const {
        static const std::vector<std::string> emptyList;
        const auto item = items.find(name);
        return item == items.end() ? emptyList : item->second;
    }
    std::string at(const std::string& name, size_t index) const { return index < of(name).size() ? of(name)[index] : std::string(); }
    pugi::xml_node child(const char* name) { return root.child(name) ? root.child(name) : root.append_child(name); }
    static void put(pugi::xml_node node, const char* name, const std::string& text) { node.append_child(name).text().set(text.c_str()); }
    static void putCoefficients(pugi::xml_node node, const std::vector<std::string>& values) {
        for (size_t i = 0; i < values.size(); ++i) {
            pugi::xml_node coefficient = node.append_child("coefficient");
            put(coefficient, "number", std::to_string(i + 1));
            put(coefficient, "value", values[i]);
        }
    }

    const Items& items;
    std::shared_ptr<pugi::xml_document> document = std::make_shared<pugi::xml_document>();
    pugi::xml_node root;
};

}

std::shared_ptr<pugi::xml_document> ReadICEYEItems(const std::string& file) {
    prepareGdal();
    const GdalErrors errors;
    const Items items = EndsWith(file, ".h5") ? itemsOfHdf5(file) : itemsOfTiff(file);
    return items.contains("satellite_name") && items.contains("product_level") ? Builder(items).Build() : nullptr;
}

}
