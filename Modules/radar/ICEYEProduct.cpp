#include <cmath>
#include <map>
#include "Modules/radar/ProductFiles.h"
#include "Modules/radar/ProductTables.h"

inline namespace tessarin {

namespace {

constexpr RadarProperty properties[]{
    {RadarProperty::Text, L"SAR_Product_ProductType", "product_type"},
    {RadarProperty::Text, L"SAR_Product_ProductLevel", "product_level"},
    {RadarProperty::Text, L"SAR_Product_ProductFile", "product_file"},
    {RadarProperty::Text, L"SAR_Product_ProductName", "product_name"},
    {RadarProperty::Text, L"SAR_Product_SpecVersion", "spec_version"},
    {RadarProperty::Text, L"SAR_Product_AcquisitionMode", "acquisition_mode"},
    {RadarProperty::Text, L"SAR_Product_Polarisation", "polarization"},
    {RadarProperty::Text, L"SAR_Product_LookSide", "look_side"},
    {RadarProperty::Text, L"SAR_Product_OrbitDirection", "orbit_direction"},
    {RadarProperty::Whole, L"SAR_Product_Rows", "number_of_azimuth_samples"},
    {RadarProperty::Whole, L"SAR_Product_Cols", "number_of_range_samples"},
    {RadarProperty::Text, L"SAR_Product_StartTime", "acquisition_start_utc"},
    {RadarProperty::Text, L"SAR_Product_StopTime", "acquisition_end_utc"},
    {RadarProperty::Text, L"SAR_Product_FirstLineUtcTime", "zerodoppler_start_utc"},
    {RadarProperty::Text, L"SAR_Product_LastLineUtcTime", "zerodoppler_end_utc"},
    {RadarProperty::Text, L"SAR_Product_AzimuthTimeInterval", "azimuth_time_interval"},
    {RadarProperty::Text, L"SAR_Product_AzimuthPixelSpacing", "azimuth_ground_spacing"},  // of complex products; the others have the next
    {RadarProperty::Text, L"SAR_Product_AzimuthPixelSpacing", "azimuth_spacing"},
    {RadarProperty::Text, L"SAR_Product_RangePixelSpacing", "slant_range_spacing"},
    {RadarProperty::Text, L"SAR_Product_RangePixelSpacing", "range_spacing"},
    {RadarProperty::Text, L"SAR_Product_SlantRangeTime", "first_pixel_time"},
    {RadarProperty::Text, L"SAR_Product_SlantRangeToFirstPixel", "slant_range_to_first_pixel"},
    {RadarProperty::Text, L"SAR_Product_RangeSamplingRate", "range_sampling_rate"},
    {RadarProperty::Text, L"SAR_Product_RadarFrequency", "carrier_frequency"},
    {RadarProperty::Text, L"SAR_Product_AcquisitionPrf", "acquisition_prf"},
    {RadarProperty::Text, L"SAR_Product_ProcessingPrf", "processing_prf"},
    {RadarProperty::Whole, L"SAR_Product_ChirpBandwidth", "chirp_bandwidth"},
    {RadarProperty::Text, L"SAR_Product_ChirpDuration", "chirp_duration"},
    {RadarProperty::Text, L"SAR_Product_IncidenceNear", "incidence_near"},
    {RadarProperty::Text, L"SAR_Product_IncidenceCenter", "incidence_center"},
    {RadarProperty::Text, L"SAR_Product_IncidenceFar", "incidence_far"},
    {RadarProperty::Text, L"SAR_Product_Heading", "heading"},
    {RadarProperty::Text, L"SAR_Product_LookAngle", "satellite_look_angle"},
    {RadarProperty::Text, L"SAR_Product_AvgSceneHeight", "avg_scene_height"},
    {RadarProperty::Text, L"SAR_Product_MeanEarthRadius", "mean_earth_radius"},
    {RadarProperty::Text, L"SAR_Product_MeanOrbitAltitude", "mean_orbit_altitude"},
    {RadarProperty::Text, L"SAR_Product_TropoRangeDelay", "tropo_range_delay"},
    {RadarProperty::Text, L"SAR_Product_CalibrationFactor", "calibration_factor"},
    {RadarProperty::Text, L"SAR_Product_CoordCenter", "coord_center"},
    {RadarProperty::Text, L"SAR_Product_CoordFirstNear", "coord_first_near"},
    {RadarProperty::Text, L"SAR_Product_CoordFirstFar", "coord_first_far"},
    {RadarProperty::Text, L"SAR_Product_CoordLastNear", "coord_last_near"},
    {RadarProperty::Text, L"SAR_Product_CoordLastFar", "coord_last_far"},
    {RadarProperty::Flag, L"SAR_Product_AntElevCorrFlag", "ant_elev_corr_flag"},
    {RadarProperty::Flag, L"SAR_Product_RangeSpreadCompFlag", "range_spread_comp_flag"},
    {RadarProperty::Whole, L"SAR_Product_AzimuthLooks", "azimuth_looks"},
    {RadarProperty::Whole, L"SAR_Product_RangeLooks", "range_looks"},
    {RadarProperty::Text, L"SAR_Product_AzimuthLookBandwidth", "azimuth_look_bandwidth"},
    {RadarProperty::Text, L"SAR_Product_AzimuthLookOverlap", "azimuth_look_overlap"},
    {RadarProperty::Whole, L"SAR_Product_RangeLookBandwidth", "range_look_bandwidth"},
    {RadarProperty::Whole, L"SAR_Product_RangeLookOverlap", "range_look_overlap"},
    {RadarProperty::Whole, L"SAR_Product_TotalProcessedBandwidthAzimuth", "total_processed_bandwidth_azimuth"},
    {RadarProperty::Text, L"SAR_Product_WindowFunctionAzimuth", "window_function_azimuth"},
    {RadarProperty::Text, L"SAR_Product_WindowFunctionRange", "window_function_range"},
    {RadarProperty::Whole, L"SAR_Product_DcEstimatePolyOrder", "dc_estimate_poly_order"},
    {RadarProperty::Whole, L"SAR_Product_DopplerRatePolyOrder", "doppler_rate_poly_order"},
    {RadarProperty::Whole, L"SAR_Product_NumberOfDCEstimations", "number_of_dc_estimations"},
    {RadarProperty::Whole, L"SAR_Product_AbsoluteOrbitNumber", "orbit_absolute_number"},
    {RadarProperty::Whole, L"SAR_Product_RelativeOrbitNumber", "orbit_relative_number"},
    {RadarProperty::Whole, L"SAR_Product_OrbitRepeatCycle", "orbit_repeat_cycle"},
    {RadarProperty::Text, L"SAR_Product_OrbitProcessingLevel", "orbit_processing_level"},
    {RadarProperty::Text, L"SAR_Product_GcpTerrainModel", "gcp_terrain_model"},
    {RadarProperty::Text, L"SAR_Product_GeoRefSystem", "geo_ref_system"},
    {RadarProperty::Text, L"SAR_Product_SamplePrecision", "sample_precision"},
    {RadarProperty::Text, L"SAR_Product_DataOrientation", "data_orientation"},
    {RadarProperty::Text, L"SAR_Product_ProcessingTime", "processing_time"},
    {RadarProperty::Text, L"SAR_Product_ProcessorVersion", "processor_version"},
    {RadarProperty::Records, L"SAR_Product_OrbitStateVectors", "Orbit_State_Vectors/orbit_vector",
     "time position=.{x=posX y=posY z=posZ} velocity=.{x=velX y=velY z=velZ}"},
    {RadarProperty::Record, L"SAR_Product_IncidenceAngleCoefficients", "Incidence_Angle_Coefficients",
     "zero_doppler_time ground_range_origin coefficients=.[coefficient number value]"},
    {RadarProperty::Record, L"SAR_Product_DopplerRate", "Doppler_Rate", "reference_pixel_time coefficients=.[coefficient number value]"},
    {RadarProperty::Records, L"SAR_Product_DopplerCentroidCoefficients", "Doppler_Centroid_Coefficients/dc_coefficients_list",
     "number zero_doppler_time reference_pixel_time coefficient=.[coefficient number value]"},
};

void writeMission(RadarSupportData& data, const std::string& satellite) {
    const size_t suffix = satellite.find("-X");
    const bool isKnown = suffix == satellite.npos || std::atoi(satellite.c_str() + suffix + 2) <= 16;
    data.SetText(L"SAR_Product_MissionId", isKnown ? String(satellite.c_str()) : String(L"ICEYE"));
}

void writeConversion(RadarSupportData& data, const pugi::xml_node& root) {
    std::vector<RadarRecord> list;
    if (const pugi::xml_node coefficients = root.child("GRSR_Coefficients")) {
        std::map<int, std::string> values;
        std::string text;
        for (const pugi::xml_node& coefficient : coefficients.children("coefficient"))
            values[coefficient.child("number").text().as_int()] = TextAt(coefficient, "value");
        for (const auto& [number, value] : values) text += value + " ";
        list.emplace_back()
            .Text("azimuthTime", TextAt(coefficients, "zero_doppler_time"))
            .Text("gr0", TextAt(coefficients, "ground_range_origin"))
            .Text("grsrCoefficients", text)
            .Text("slantRangeTime", TextAt(root, "first_pixel_time"))
            .Text("sr0", TextAt(root, "slant_range_to_first_pixel"));
    }
    data.SetJSON(L"SAR_Product_CoordinateConversion", RadarRecord::JSON(list));
}

// Complex products have no polynomial of the incidence angle: a linear function from the near to the far edge replaces it.
void writeIncidence(RadarSupportData& data, const pugi::xml_node& root) {
    if (root.child("Incidence_Angle_Coefficients")) return;
    const auto number = [&](const char* name) { return root.child(name).text().as_double(NAN); };
    const double near = number("incidence_near"), width = (number("number_of_range_samples") - 1)
                                                          * number(root.child("range_spacing") ? "range_spacing" : "slant_range_spacing");
    const double slope = (number("incidence_far") - near) / width;
    if (!std::isfinite(slope)) return;
    const auto text = [](double value) { return String().Format(L"%.17g", value).ToUtf8(); };
    const std::vector<RadarRecord> coefficients{RadarRecord().Text("number", "1").Text("value", text(near)),
                                                RadarRecord().Text("number", "2").Text("value", text(slope))};
    data.SetJSON(L"SAR_Product_IncidenceAngleCoefficients", RadarRecord()
                                                                .Text("zero_doppler_time", TextAt(root, "zerodoppler_start_utc"))
                                                                .Text("ground_range_origin", "0.0")
                                                                .List("coefficients", coefficients)
                                                                .JSON());
}

std::vector<TiePoint> tiePoints(const pugi::xml_node& root) {
    std::vector<TiePoint> points;
    for (const char* name : {"coord_first_near", "coord_first_far", "coord_last_near", "coord_last_far", "coord_center"})
        if (const DelimitedList items(String(TextAt(root, name).c_str()), L" "); items.Count() == 4)  // numbered from 1
            points.push_back({items.Item(0).AsDouble() - 0.5, items.Item(1).AsDouble() - 0.5, items.Item(3).AsDouble(),
                              items.Item(2).AsDouble(), root.child("avg_scene_height").text().as_double()});
    return points;
}

}

HRESULT ReadICEYEProduct(const String& name, RadarImage& image) {
    return guarded([&]() -> HRESULT {
        std::string file = HostPath(name);
        const std::string stem = WithoutExtension(file), metadata = stem + ".xml";
        auto document = ProductFileExists(metadata) ? ReadProductXml(metadata) : nullptr;
        if (!document || !document->document_element().child("product_level")) document = ReadICEYEItems(file);
        if (!document) return S_FALSE;  // an image without metadata, or one that only has such a name
        const pugi::xml_node root = document->document_element();
        if (EndsWith(file, ".xml")) file = PathInside(FolderOf(file), "", TextAt(root, "product_file"));
        const std::string polarisation = TextAt(root, "polarization");
        const String level(TextAt(root, "product_level").c_str());

        const auto data = makeObject<RadarSupportData>();
        WriteProperties(*data, root, properties);
        writeMission(*data, TextAt(root, "satellite_name"));
        writeConversion(*data, root);
        writeIncidence(*data, root);
        ImageBand pixels{polarisation, file};
        if (EndsWith(file, ".h5")) {
            ProductFileExists(file);  // tells the FileTracker: it would not recognise the names below
            pixels.file = "HDF5:\"" + file + "\"://s_i";
            pixels.imaginaryFile = "HDF5:\"" + file + "\"://s_q";
        }
        image = {RadarMission::ICEYE,
                 MakeImageSource({pixels}, tiePoints(root)),
                 String(),
                 level,
                 level == L"SLC" ? String() : String(L"Amplitude"),
                 data};
        return S_OK;
    });
}

}
