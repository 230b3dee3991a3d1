#include <gdal_priv.h>
#include <nlohmann/json.hpp>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductTables.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

namespace {

using Json = nlohmann::ordered_json;

// Catalogue item first, then the product's own metadata; either may be null.
struct TextProperty { RadarProperty::Form form; const wchar_t* name; const char *item, *product; };
constexpr TextProperty textProperties[]{
    {RadarProperty::Text, L"SAR_Product_TypeOfProduct", nullptr, "product_type"},
    {RadarProperty::Text, L"SAR_Product_ProductVersion", nullptr, "product_version"},
    {RadarProperty::Text, L"SAR_Product_ProcessingTime", nullptr, "processing_time"},
    {RadarProperty::Text, L"SAR_Product_ProcessingDeployment", nullptr, "processing_deployment"},
    {RadarProperty::Text, L"SAR_Product_SoftwareVersion", nullptr, "software_version"},
    {RadarProperty::Text, L"SAR_Product_SoftwareRevision", nullptr, "software_revision"},
    {RadarProperty::Text, L"SAR_Product_Copyright", nullptr, "copyright"},
    {RadarProperty::Text, L"SAR_Product_License", nullptr, "license"},
    {RadarProperty::Text, L"SAR_Product_Type", "type", nullptr},
    {RadarProperty::Text, L"SAR_Product_GeometryType", "geometry/type", nullptr},
    {RadarProperty::Text, L"SAR_Product_Collection", "collection", nullptr},
    {RadarProperty::Text, L"SAR_Product_Instruments", "properties/instruments", nullptr},
    {RadarProperty::Text, L"SAR_Product_StacVersion", "stac_version", nullptr},
    {RadarProperty::Text, L"SAR_Product_StacExtensions", "stac_extensions", nullptr},

    {RadarProperty::Text, L"SAR_Product_StartTimestamp", nullptr, "collect/start_timestamp"},
    {RadarProperty::Text, L"SAR_Product_StopTimestamp", nullptr, "collect/stop_timestamp"},
    {RadarProperty::Text, L"SAR_Product_Platform", nullptr, "collect/platform"},
    {RadarProperty::Text, L"SAR_Product_Mode", nullptr, "collect/mode"},
    {RadarProperty::Text, L"SAR_Product_CollectIdCollect", nullptr, "collect/collect_id"},

    {RadarProperty::Whole, L"SAR_Product_Rows", nullptr, "collect/image/rows"},
    {RadarProperty::Whole, L"SAR_Product_Cols", nullptr, "collect/image/columns"},
    {RadarProperty::Text, L"SAR_Product_PixelSpacingRow", nullptr, "collect/image/pixel_spacing_row"},
    {RadarProperty::Text, L"SAR_Product_PixelSpacingColumn", nullptr, "collect/image/pixel_spacing_column"},
    {RadarProperty::Text, L"SAR_Product_AzResolution", nullptr, "collect/image/azimuth_resolution"},
    {RadarProperty::Text, L"SAR_Product_RgResolution", nullptr, "collect/image/range_resolution"},
    {RadarProperty::Text, L"SAR_Product_GroundRangeResolutionImage", nullptr, "collect/image/ground_range_resolution"},
    {RadarProperty::Text, L"SAR_Product_CalibrationFactor", nullptr, "collect/image/scale_factor"},
    {RadarProperty::Text, L"SAR_Product_Calibration", nullptr, "collect/image/radiometry"},
    {RadarProperty::Text, L"SAR_Product_CalibrationCollect", nullptr, "collect/image/calibration"},
    {RadarProperty::Text, L"SAR_Product_CalibrationId", nullptr, "collect/image/calibration_id"},
    {RadarProperty::Text, L"SAR_Product_DataType", nullptr, "collect/image/data_type"},
    {RadarProperty::Text, L"SAR_Product_Algorithm", nullptr, "collect/image/algorithm"},
    {RadarProperty::Text, L"SAR_Product_MultilookingAlgorithm", nullptr, "collect/image/multilooking_algorithm"},
    {RadarProperty::Text, L"SAR_Product_AzimuthLooks", nullptr, "collect/image/azimuth_looks"},
    {RadarProperty::Text, L"SAR_Product_RangeLooks", nullptr, "collect/image/range_looks"},
    {RadarProperty::Text, L"SAR_Product_ENL", nullptr, "collect/image/enl"},
    {RadarProperty::Text, L"SAR_Product_NeszPeak", nullptr, "collect/image/nesz_peak"},
    {RadarProperty::Text, L"SAR_Product_ProcessedAzimuthBandwidth", nullptr, "collect/image/processed_azimuth_bandwidth"},
    {RadarProperty::Text, L"SAR_Product_ProcessedRangeBandwidth", nullptr, "collect/image/processed_range_bandwidth"},
    {RadarProperty::Flag, L"SAR_Product_AzimuthBeamPatternCorrected", nullptr, "collect/image/azimuth_beam_pattern_corrected"},
    {RadarProperty::Flag, L"SAR_Product_ElevationBeamPatternCorrected", nullptr, "collect/image/elevation_beam_pattern_corrected"},

    {RadarProperty::Text, L"SAR_Product_CenterFrequencyCollect", nullptr, "collect/radar/center_frequency"},
    {RadarProperty::Text, L"SAR_Product_SamplingFrequency", nullptr, "collect/radar/sampling_frequency"},
    {RadarProperty::Whole, L"SAR_Product_Rank", nullptr, "collect/radar/rank"},
    {RadarProperty::Text, L"SAR_Product_PointingRadar", nullptr, "collect/radar/pointing"},
    {RadarProperty::Text, L"SAR_Product_TransmitPolarization", nullptr, "collect/radar/transmit_polarization"},
    {RadarProperty::Text, L"SAR_Product_ReceivePolarization", nullptr, "collect/radar/receive_polarization"},
    {RadarProperty::Text, L"SAR_Product_Direction", nullptr, "collect/state/direction"},
    {RadarProperty::Text, L"SAR_Product_Source", nullptr, "collect/state/source"},

    {RadarProperty::Text, L"SAR_Product_MissionId", "properties/constellation", nullptr},
    {RadarProperty::Text, L"SAR_Product_ProductType", "properties/sar:product_type", "product_type"},
    {RadarProperty::Text, L"SAR_Product_ObservationDirection", "properties/sar:observation_direction", "collect/radar/pointing"},
    {RadarProperty::Text, L"SAR_Product_OrbitState", "properties/sat:orbit_state", "collect/state/direction"},
    {RadarProperty::Text, L"SAR_Product_StartTime", "properties/start_datetime", "collect/start_timestamp"},
    {RadarProperty::Text, L"SAR_Product_StopTime", "properties/end_datetime", "collect/stop_timestamp"},
    {RadarProperty::Text, L"SAR_Product_CenterFrequencyProperties", "properties/sar:center_frequency", nullptr},
    {RadarProperty::Text, L"SAR_Product_FrequencyBand", "properties/sar:frequency_band", nullptr},
    {RadarProperty::Text, L"SAR_Product_InstrumentMode", "properties/sar:instrument_mode", "collect/mode"},
    {RadarProperty::Text, L"SAR_Product_IncidenceAngle", "properties/view:incidence_angle", "collect/image/center_pixel/incidence_angle"},
    {RadarProperty::Text, L"SAR_Product_LookAngle", "properties/view:look_angle", "collect/image/center_pixel/look_angle"},
    {RadarProperty::Text, L"SAR_Product_SquintAngle", "properties/capella:squint_angle", "collect/image/center_pixel/squint_angle"},
    {RadarProperty::Text, L"SAR_Product_LooksAzimuth", "properties/sar:looks_azimuth", "collect/image/azimuth_looks"},
    {RadarProperty::Text, L"SAR_Product_LooksRange", "properties/sar:looks_range", "collect/image/range_looks"},
    {RadarProperty::Text, L"SAR_Product_LooksEquivalentNumber", "properties/sar:looks_equivalent_number", "collect/image/enl"},
    {RadarProperty::Text, L"SAR_Product_PixelSpacingAzimuth", "properties/sar:pixel_spacing_azimuth", "collect/image/pixel_spacing_row"},
    {RadarProperty::Text, L"SAR_Product_PixelSpacingRange", "properties/sar:pixel_spacing_range", "collect/image/pixel_spacing_column"},
    {RadarProperty::Text, L"SAR_Product_ResolutionAzimuth", "properties/sar:resolution_azimuth", nullptr},
    {RadarProperty::Text, L"SAR_Product_ResolutionRange", "properties/sar:resolution_range", nullptr},
    {RadarProperty::Text, L"SAR_Product_ResolutionGroundRange", "properties/capella:resolution_ground_range", nullptr},
    {RadarProperty::Whole, L"SAR_Product_OrbitalPlane", "properties/capella:orbital_plane", nullptr},
    {RadarProperty::Text, L"SAR_Product_BillableArea", "properties/capella:billable_area", nullptr},
    {RadarProperty::Text, L"SAR_Product_ProductCategory", "properties/capella:product_category", nullptr},
    {RadarProperty::Text, L"SAR_Product_CollectIdProperties", "properties/capella:collect_id", "collect/collect_id"},
    {RadarProperty::Text, L"SAR_Product_Constellation", "properties/constellation", nullptr},
    {RadarProperty::Text, L"SAR_Product_Created", "properties/created", nullptr},
    {RadarProperty::Text, L"SAR_Product_Updated", "properties/updated", nullptr},
};

Json parse(const std::string& text) {
    constexpr int maxDepth = 64;
    const auto check = [](int depth, Json::parse_event_t, Json&) { return depth <= maxDepth ? true : throw ComError(RASTER_E_OPEN); };
    Json json = Json::parse(text, check, false);
    return json.is_object() ? json : throw ComError(RASTER_E_OPEN);
}

const Json& at(const Json& root, std::string_view path) {
    static const Json nullValue;
    const Json* json = &root;
    while (!path.empty()) {
        const std::string key(path.substr(0, path.find('/')));
        path.remove_prefix(std::min(key.size() + 1, path.size()));
        const auto found = json->find(key);
        if (!json->is_object() || found == json->end()) return nullValue;
        json = &*found;
    }
    return *json;
}

// Strings unchanged, numbers with full precision, several items space-separated.
std::string textOf(const Json& json) {
    if (json.is_string()) return json.get<std::string>();
    if (!json.is_array()) return json.dump();
    std::string text;
    for (const Json& item : json) (text += text.empty() ? "" : " ") += textOf(item);
    return text;
}

// Readers treat numbers without a decimal point as integers, which only counts and codes are.
Json withDecimals(const Json& json, bool isCount = false) {
    if (json.is_number()) return isCount ? Json(json.get<int64_t>()) : Json(json.get<double>());
    if (!json.is_structured()) return json;
    Json result = json;
    for (auto item = result.begin(); item != result.end(); ++item) {
        const std::string name = json.is_object() ? item.key() : std::string();
        *item = withDecimals(*item, name == "degree" || name == "dimension" || name == "sample_bits" || name == "dpga" || name == "rank");
    }
    return result;
}

Json pick(const Json& json, std::initializer_list<const char*> names) {
    Json result = Json::object();
    for (const char* name : names)
        if (const Json& value = at(json, name); !value.is_null()) result[name] = value;
    return result;
}

Json polynomial(const Json& json) {
    Json result = pick(json, {"type", "dimension", "degree", "coefficients"});
    const Json& coefficients = at(json, "coefficients");
    if (!result.contains("dimension") && coefficients.is_array() && !coefficients.empty())
        result["dimension"] = coefficients[0].is_array() ? 2 : 1;
    return result;
}

Json antenna(const Json& json) {
    Json result = pick(json, {"azimuth_beamwidth", "elevation_beamwidth", "gain"});
    if (json.contains("beam_pattern")) result["beam_pattern"] = polynomial(json["beam_pattern"]);
    return result;
}

Json window(const Json& json) { return pick(json, {"name", "broadening_factor"}); }
Json quantization(const Json& json) { return pick(json, {"type", "sample_bits", "dpga"}); }
Json coordinateSystem(const Json& json) { return pick(json, {"type", "wkt", "local_tangent_plane"}); }

Json centerPixel(const Json& json) {
    Json result = pick(json, {"incidence_angle", "look_angle", "squint_angle", "center_time", "target_position"});
    for (const char* name : {"incidence_angle", "look_angle", "squint_angle"})
        if (result.contains(name)) result[name] = textOf(result[name]);
    return result;
}

Json imageGeometry(const Json& json) {
    const Json& type = at(json, "type");
    if (type == "slant_plane") {
        Json result = pick(json, {"type", "first_line_time", "delta_line_time", "range_to_first_sample", "delta_range_sample",
                                  "doppler_centroid_polynomial"});
        if (result.contains("doppler_centroid_polynomial"))
            result["doppler_centroid_polynomial"] = polynomial(json["doppler_centroid_polynomial"]);
        return result;
    }
    if (type != "geotransform" && type != "surface") return pick(json, {"type"});
    Json result = type == "surface" ? pick(json, {"type", "surface_type", "dx", "dy", "x0", "y0", "geotransform"})
                                    : pick(json, {"type", "geotransform"});
    if (json.contains("coordinate_system")) result["coordinate_system"] = coordinateSystem(json["coordinate_system"]);
    return result;
}

Json terrainModels(const Json& json) {
    Json result = Json::array();
    for (const auto& [type, model] : json.items()) {
        Json entry{{"type", type}};
        entry.update(pick(model, {"name", "link"}));
        result.push_back(entry);
    }
    return result;
}

template <class Convert> Json convertItems(const Json& list, const Convert& convert) {
    Json result = Json::array();
    for (const Json& item : list) result.push_back(convert(item));
    return result;
}

Json vectorOf(const Json& json) {
    if (!json.is_array() || json.size() != 3) throw ComError(RASTER_E_OPEN);
    return {{"x", json[0]}, {"y", json[1]}, {"z", json[2]}};
}
Json stateVector(const Json& json) {
    return {{"time", at(json, "time")}, {"position", vectorOf(at(json, "position"))}, {"velocity", vectorOf(at(json, "velocity"))}};
}
Json pulses(const Json& json) {
    Json result = pick(json, {"prf", "pulse_bandwidth", "pulse_duration", "rank", "start_timestamps"});
    if (result.contains("start_timestamps")) result["start_timestamps"] = textOf(result["start_timestamps"]);
    return result;
}
Json footprint(const Json& json) {
    Json result = pick(json, {"type"});
    const Json& rings = at(json, "coordinates");
    result["coordinates"] = Json::array();
    if (rings.is_array() && !rings.empty() && rings[0].is_array())
        for (const Json& point : rings[0])
            if (point.is_array() && point.size() >= 2) result["coordinates"].push_back({{"latitude", point[1]}, {"longitude", point[0]}});
    return result;
}

void writeRecords(RadarSupportData& data, const Json& product, const Json& item) {
    const auto write = [&](const wchar_t* name, const Json& source, Json (*convert)(const Json&), bool isList = false) {
        if (source.is_null()) return;
        if (isList ? !source.is_array() : !source.is_object()) throw ComError(RASTER_E_OPEN);
        const Json json = withDecimals(isList ? convertItems(source, convert) : convert(source));
        if (FAILED(data.SetJSON(name, String(json.dump(-1, ' ', false, Json::error_handler_t::replace).c_str()))))
            throw ComError(RASTER_E_OPEN);
    };
    const Json &collect = at(product, "collect"), &image = at(collect, "image");
    write(L"SAR_Product_Pointing", at(collect, "pointing"), [](const Json& json) { return pick(json, {"time", "attitude"}); }, true);
    write(L"SAR_Product_AntennaTransmit", at(collect, "transmit_antenna"), antenna);
    write(L"SAR_Product_AntennaReceive", at(collect, "receive_antenna"), antenna);
    write(L"SAR_Product_CenterPixel", at(image, "center_pixel"), centerPixel);
    write(L"SAR_Product_NeszPolynomial", at(image, "nesz_polynomial"), polynomial);
    write(L"SAR_Product_AzimuthWindow", at(image, "azimuth_window"), window);
    write(L"SAR_Product_RangeWindow", at(image, "range_window"), window);
    write(L"SAR_Product_FreqDopplerCentroidPolynomial", at(image, "frequency_doppler_centroid_polynomial"), polynomial);
    write(L"SAR_Product_Quantization", at(image, "quantization"), quantization);
    write(L"SAR_Product_ImageGeometry", at(image, "image_geometry"), imageGeometry);
    write(L"SAR_Product_TerrainModels", at(image, "terrain_models"), terrainModels);
    write(L"SAR_Product_TimeVaryingParams", at(collect, "radar/time_varying_parameters"), pulses, true);
    write(L"SAR_Product_Prf", at(collect, "radar/prf"), pulses, true);
    write(L"SAR_Product_OrbitStateVectors", at(collect, "state/state_vectors"), stateVector, true);
    write(L"SAR_Product_CoordinateSystem", at(collect, "state/coordinate_system"), coordinateSystem);
    write(L"SAR_Product_BBox", at(item, "bbox"), [](const Json& json) { return json; }, true);
    write(L"SAR_Product_Geometry", at(item, "geometry"), footprint);
}

GDALDatasetUniquePtr openImage(const std::string& file) {
    prepareGdal();
    const GdalErrors errors;
    static constexpr const char* drivers[]{"GTiff", nullptr};
    return GDALDatasetUniquePtr(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER, drivers));
}

std::string descriptionIn(const std::string& file) {
    const GDALDatasetUniquePtr image = openImage(file);
    const char* text = image ? image->GetMetadataItem("TIFFTAG_IMAGEDESCRIPTION") : nullptr;
    return text ? text : "";
}

// An image has one band, as the radar sent and received, or one for each polarisation that the catalogue lists.
std::vector<ImageBand> bandsOf(const std::string& file, const std::string& radarPolarisation, const Json& polarisations) {
    std::vector<ImageBand> bands{{radarPolarisation, file}};
    if (!polarisations.is_array() || polarisations.size() < 2) return bands;
    const GDALDatasetUniquePtr image = openImage(file);
    if (!image || size_t(image->GetRasterCount()) != polarisations.size()) return bands;
    bands.clear();
    for (const Json& polarisation : polarisations) bands.push_back({textOf(polarisation), file, int32_t(bands.size()) + 1});
    return bands;
}

}

HRESULT ReadCapellaProduct(const String& name, RadarImage& image) {
    return guarded([&]() -> HRESULT {
        constexpr std::string_view ending = "_extended.json";
        std::string stem = HostPath(name);
        const bool isMetadata = EndsWith(stem, ending);
        const std::string path = stem;
        stem = isMetadata ? stem.substr(0, stem.size() - ending.size()) : WithoutExtension(stem);
        const std::string file = isMetadata ? stem + ".tif" : path, metadata = stem + "_extended.json", catalogue = stem + ".stac.json";
        const bool hasMetadataFile = ProductFileExists(metadata);
        const std::string text = hasMetadataFile ? ReadProductText(metadata) : descriptionIn(file);
        if (!hasMetadataFile && text.find("\"collect\"") == text.npos) return S_FALSE;  // an image that only has such a name
        const Json product = parse(text);
        const Json item = ProductFileExists(catalogue) ? parse(ReadProductText(catalogue)) : Json::object();
        if (!at(product, "collect/image").is_object()) throw ComError(RASTER_E_OPEN);

        const auto data = makeObject<RadarSupportData>();
        for (const TextProperty& property : textProperties) {
            const Json& itemValue = property.item ? at(item, property.item) : at(item, "-");
            const Json& value = itemValue.is_null() && property.product ? at(product, property.product) : itemValue;
            if (!value.is_null()) WriteText(*data, property.name, property.form, textOf(value));
        }
        if (at(item, "properties/constellation").is_null()) data->SetText(L"SAR_Product_MissionId", L"Capella");
        const Json &id = at(item, "id"), &polarisations = at(item, "properties/sar:polarizations");
        std::string polarisation = textOf(at(product, "collect/radar/transmit_polarization"));
        polarisation += textOf(at(product, "collect/radar/receive_polarization"));
        data->SetText(L"SAR_Product_ID", String((id.is_string() ? textOf(id) : FileOf(stem)).c_str()));
        data->SetText(L"SAR_Product_Polarisations", String((polarisations.is_array() ? textOf(polarisations) : polarisation).c_str()));
        writeRecords(*data, product, item);

        const String type(textOf(at(product, "product_type")).c_str());
        const bool isComplex = textOf(at(product, "collect/image/data_type")).starts_with("C");
        image = {RadarMission::Capella,
                 MakeImageSource(bandsOf(file, polarisation, polarisations), {}),
                 String(),
                 type,
                 isComplex ? String() : String(L"Amplitude"),
                 data};
        return S_OK;
    });
}

}
