/*
 * Feeds small JSON texts to the RCM nodes and compares their getters and status with expected
 * values. makeJSON supplies the source for nodes read from one object, makeProperties for those
 * read from a product. In a status, 0 stands for an absent value and 1 for one that cannot be
 * parsed. The sources are temporaries that end with each declaration, so the tests also rely on a
 * node having read, or holding on to, what its getters need.
 */
#include "sar/metadata/RCMMetadata.h"
#include "sar/metadata/MetadataFixture.h"

inline namespace tessarin {

using namespace MetadataUtil;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsNan;
using testing::Pair;

namespace {

TEST(RCMRecords, fileWhatEachPolarisationHas) {
    // The list mixes order, a number that is no record, and a record without a beam, to show that
    // each is handled on its own.
    const RCMGRDBurstMap map(makeJSON(R"({"numberOfBeams": "2", "numberOfEntries": "4", "burstAttributes": [{"beam": "b", "burst": "1"},
        {"beam": "a", "burst": "2"}, 5, {"beam": "b", "burst": "3"}, {"burst": "4"}]})").get());
    std::string bursts;
    // Beams come out sorted, the bursts of one beam in list order. The 5 is skipped, and burst 4
    // has no beam, so it is filed under the empty key, which sorts first.
    for (const auto& [beam, list] : map.GetBurstAttributes())
        for (const auto* burst : list) bursts += beam + std::to_string(burst->GetBurst()) + " ";
    EXPECT_EQ(bursts, "4 a2 b1 b3 ");
    // A missing polarisation is replaced by this text, yet it is still noted as absent below.
    EXPECT_EQ(map.GetPole(), "All Polarizations");
    EXPECT_EQ(statusText(map.GetStatus()), "pole 0");

    const RCMRawDataAnalysis analysis(makeJSON(R"({"bias:Real": "0,5", "gainImbalance": "1", "phaseOrthogonality": "2",
        "rawDataHistogram:Real": "1 2", "rawDataHistogram:Imaginary": "3", "standardDeviation:Real": "4"})").get());
    // Both parts have an entry although the JSON has no imaginary bias; the comma in "0,5" is read
    // as a decimal point.
    EXPECT_THAT(analysis.GetBias(), ElementsAre(Pair("Imaginary", IsNan()), Pair("Real", 0.5)));
    EXPECT_THAT(analysis.GetRawDataHistogram(), ElementsAre(Pair("Imaginary", ElementsAre(3)), Pair("Real", ElementsAre(1, 2))));
    // The parts are reported one by one, under the name of the list and of the member.
    EXPECT_EQ(statusText(analysis.GetStatus()),
              "SAR_Product_RawDataAnalysis:bias:Imaginary 0, SAR_Product_RawDataAnalysis:standardDeviation:Imaginary 0");
}

TEST(RCMRecords, readStatisticsByTheNamesOfTheirMembers) {
    // NaN is unequal to itself, so plain comparison would fail on the unused places of the
    // triples.
    const auto is = [](double a, double b, double c) { return testing::Pointwise(testing::NanSensitiveDoubleEq(), {a, b, c}); };
    // The order of members matters: "ipdf:VV" stands after the empty "sigma:VV" and must not be
    // read.
    const RCMImageAttribute image(makeJSON(R"({"numLines": "7", "ipdf:HH": "a.tif", "mean:HH": "12.5", "sigma:HH": "0.1 0,2",
        "meanValue:VV": "1 2 3", "mean": "4", "mean:HV:x": "5", "mean:XC": "", "sigma:VV": "", "ipdf:VV": "b.tif"})").get());
    EXPECT_EQ(image.GetNumLines(), 7);
    EXPECT_THAT(image.GetIpdf(), ElementsAre(Pair("HH", "a.tif")));  // an empty sigma ends the reading
    // A single mean goes to the third place. "1 2 3" and an empty text keep their polarisation but
    // give three NaN, while "mean" and "mean:HV:x" give no entry.
    EXPECT_THAT(image.GetMean(), ElementsAre(Pair("HH", is(NAN, NAN, 12.5)), Pair("VV", is(NAN, NAN, NAN)), Pair("XC", is(NAN, NAN, NAN))));
    // Two numbers fill the first two places, with a point or a comma, and the third stays NaN.
    EXPECT_THAT(image.GetSigma(), ElementsAre(Pair("HH", is(0.1, 0.2, NAN))));
    // A missing beam is not reported, in contrast to a missing sampleType.
    EXPECT_FALSE(image.GetStatus().contains("SAR_Product_ImageAttributes:beam"));
    EXPECT_TRUE(image.GetStatus().contains("SAR_Product_ImageAttributes:sampleType"));
}

TEST(RCMGeographicInformation, holdsWhatTheProductHas) {
    // Nested form: the corners are objects within the map projection. Two corners are present but
    // empty, and the lower left one is absent.
    const RCMGeographicInformation projected(makeProperties(R"({"SAR_Product_MapProjection": {"positioningInformation": {
        "upperLeftCorner": {"latitude": "50", "latitude:units": "deg", "easting": "600000"}, "upperRightCorner": {},
        "lowerRightCorner": {}}}, "SAR_Product_RationalFunctions": {"lineOffset": "4596.7"}})").get());
    const auto* map = projected.GetMapProjection();
    const auto* corners = map->GetPositioningInformation();
    EXPECT_EQ(corners->GetUpperLeftCorner()->GetGeodeticCoordinate()->GetLatitude(), 50);
    EXPECT_EQ(corners->GetUpperLeftCorner()->GetGeodeticCoordinate()->GetLatitudeUnits(), "deg");
    EXPECT_EQ(corners->GetUpperLeftCorner()->GetMapCoordinate()->GetEasting(), 600000);
    // An absent corner is null and is reported; the empty ones are not reported by their parent.
    EXPECT_EQ(corners->GetLowerLeftCorner(), nullptr);
    EXPECT_EQ(statusText(corners->GetStatus()), "positioningInformation:lowerLeftCorner 0");
    EXPECT_EQ(map->GetUtmProjectionParameters(), nullptr);
    EXPECT_FALSE(map->GetStatus().contains("utmProjectionParameters") || map->GetStatus().contains("baseElevation"));
    // The text "4596.7" is cut to 4596 for an int field, not rounded to 4597.
    EXPECT_EQ(projected.GetRationalFunctions()->GetLineOffset(), 4596);
    EXPECT_EQ(projected.GetGeolocationGrid(), nullptr);
    // The absent geolocation grid is no fault of the product, so the status stays empty.
    EXPECT_THAT(projected.GetStatus(), IsEmpty());

    // Flat form: the same nodes find their values directly among the properties, under other
    // names.
    const RCMMapProjection flat(makeProperties(R"({"SAR_Product_SatelliteHeading": "191.5", "SAR_Product_UtmZone": "14",
        "SAR_Product_NspOriginFalseNorthing": "7", "SAR_Product_CornerLowerLeft": {"latitude": "49"}})").get());
    EXPECT_EQ(flat.GetSatelliteHeading(), 191.5);
    EXPECT_EQ(flat.GetUtmProjectionParameters()->GetUtmZone(), 14);
    EXPECT_EQ(flat.GetNspProjectionParameters()->GetMapOriginFalseNorthing(), 7);
    EXPECT_EQ(flat.GetPositioningInformation()->GetLowerLeftCorner()->GetGeodeticCoordinate()->GetLatitude(), 49);
    // In the flat form three corners are absent without a report, unlike the nested form above.
    EXPECT_THAT(flat.GetPositioningInformation()->GetStatus(), IsEmpty());
    EXPECT_EQ(RCMRationalFunctions(makeProperties(R"({"SAR_Product_LineOffset": "4596.7"})").get()).GetLineOffset(), 4596);

    // A product with grid points and no projection: the grid exists and the projection is null,
    // the reverse of the first case.
    const RCMGeographicInformation detected(makeProperties(R"({"SAR_Product_SemiMajorAxis": "6378137",
        "SAR_Product_GeolocationGridPoints": [{"line": "1"}, {"line": "2"}]})").get());
    EXPECT_EQ(detected.GetGeolocationGrid()->GetImageTiePoints().at(1)->GetLine(), 2);
    EXPECT_EQ(detected.GetEllipsoidParameters()->GetSemiMajorAxis(), 6378137);
    EXPECT_EQ(detected.GetMapProjection(), nullptr);
}

TEST(RCMRadarParameters, leaveOutRecordsThatLackAMember) {
    // The sampling rates are a JSON text in a CDATA wrapper, the other tables are live arrays;
    // both must work.
    const RCMRadarParameters radar(makeProperties(R"({"SAR_Product_RawBitsPerSample": "four", "SAR_Product_Pulses": "1 2 3",
        "SAR_Product_AdcSamplingRate": "![CDATA[[{\"beam\":\"5M1\",\"value\":\"1.5\"},{\"beam\":\"5M1\",\"value\":\"2,5\"}]]]",
        "SAR_Product_Rank": [{"beam": "a", "value": "12"}, {"beam": "b", "value": "x"}, {"value": "1"}],
        "SAR_Product_SettableGain": [{"beam": "a", "pole": "HH", "value": "-21.5"}, {"beam": "a", "value": "1"}],
        "SAR_Product_PrfInformation": [{"beam": "a", "pole": "HH", "rawLine": "1"}, {"beam": "a", "rawLine": "2"},
                                       {"beam": "a", "pole": "HH", "burst": "3", "rawLine": "4"}, {"pole": "HH"}]})").get());
    // Two records of beam 5M1: the later "2,5" replaces 1.5.
    EXPECT_THAT(radar.GetAdcSamplingRate(), ElementsAre(Pair("5M1", 2.5)));
    EXPECT_EQ(radar.GetRawBitsPerSample(), 0);
    EXPECT_EQ(radar.GetStatus().at("SAR_Product_RawBitsPerSample"), std::pair(false, 1));
    EXPECT_EQ(radar.GetStatus().at("SAR_Product_RadarFrequency"), std::pair(false, 0));
    // Neither an absent Optional property nor dropped records of a list leave a trace in the
    // status.
    EXPECT_FALSE(radar.GetStatus().contains("SAR_Product_BurstDelay") || radar.GetStatus().contains("SAR_Product_Rank"));
    EXPECT_THAT(radar.GetPulses(), ElementsAre(1, 2, 3));
    // The record of "b" has an unreadable value and the third has no beam, so one entry of three
    // remains.
    EXPECT_THAT(radar.GetRank(), ElementsAre(Pair("a", 12)));
    EXPECT_THAT(radar.GetSettableGain(), ElementsAre(Pair(Pair("a", "HH"), -21.5)));
    std::string lines;
    for (const auto& [key, prf] : radar.GetPrfInformation())
        lines += key.first + "/" + key.second.first + "/" + key.second.second + " " + std::to_string(prf->GetRawLine()) + ", ";
    // The first two records lack a burst and share the key of beam "a" alone, where the second
    // replaces the first. The last one has no beam and is left out.
    EXPECT_EQ(lines, "a// 2, a/HH/3 4, ");
}

TEST(RCMSarProcessingInformation, keepsRecordsThatLackAMember) {
    // Unlike the radar tables, these keep a record with a gap, so each list here lacks something
    // different.
    const RCMSarProcessingInformation processing(makeProperties(R"({"SAR_Product_AzimuthLookBandwidth": [{"value": "5"}],
        "SAR_Product_PerBeamNumberOfRangeLooks": [{"beam": "a", "value": "x"}], "SAR_Product_PerBeamRangeLookBandwidths": [{"beam": "a"}],
        "SAR_Product_NumberOfLinesProcessed": [{"pole": "HH", "value": "24956"}], "SAR_Product_AzimuthTimeInterval": 0.5,
        "SAR_Product_AzimuthWindow": [{"beam": "a", "windowName": "old"}, {"beam": "a", "windowName": "new"}],
        "SAR_Product_RangeWindowName": "Kaiser"})").get());
    EXPECT_THAT(processing.GetAzimuthLookBandwidth(), ElementsAre(Pair("", 5)));
    EXPECT_EQ(processing.GetStatus().at("SAR_Product_AzimuthLookBandwidth:beam"), std::pair(false, 0));
    // An unreadable int is 0, and the status below is what tells it from a real 0.
    EXPECT_THAT(processing.GetPerBeamNumberOfRangeLooks(), ElementsAre(Pair("a", 0)));
    EXPECT_EQ(processing.GetStatus().at("SAR_Product_PerBeamNumberOfRangeLooks"), std::pair(false, 1));
    // A double without a value is NaN instead of 0.
    EXPECT_THAT(processing.GetPerBeamRangeLookBandwidths(), ElementsAre(Pair("a", IsNan())));
    EXPECT_THAT(processing.GetNumberOfLinesProcessed(), ElementsAre(Pair("HH", 24956)));
    EXPECT_EQ(processing.GetAzimuthTimeInterval(), 0.5);
    ASSERT_EQ(processing.GetAzimuthWindow().size(), 1);
    EXPECT_EQ(processing.GetAzimuthWindow().at("a")->GetWindowName(), "new");
    EXPECT_EQ(processing.GetRangeWindow()->GetWindowName(), "Kaiser");
    // The window name was found among the properties of the product, so the coefficient is all
    // that the part reports.
    EXPECT_EQ(statusText(processing.GetRangeWindow()->GetStatus()), "SAR_Product_RangeWindowCoefficient 0");
}

TEST(RCMMetadata, readsItsSections) {
    // One flat set of properties fills the whole tree; repeated and incomplete records show the
    // rule of each list.
    const RCMMetadata tree(makeProperties(R"({"SAR_Product_ProductID": "1",
        "SAR_Product_ProductApplication": [{"productApplication": "ice"}, {}],
        "SAR_Product_DopplerCentroid": [{"pole": "HH", "numberOfEstimates": "1"},
            {"pole": "HH", "numberOfEstimates": "2", "dopplerCentroidEstimate": [7, {"dopplerCentroidCoefficients": "1 2.5"}]}],
        "SAR_Product_GRDBurstMap": [{"pole": "HH", "numberOfBeams": "1"}, {"pole": "HH", "numberOfBeams": "2"}],
        "SAR_Product_MLCBurstMap": {"numberOfBeams": "3"}, "SAR_Product_BeamModeDefinitionID": "4294967295",
        "SAR_IncidenceAngles": {"numberOfValues": "2", "stepSize": "-1", "angles": [{"value": "26.5", "units": "deg"}, {"units": "deg"}]},
        "SAR_Product_Chirp": [{"pole": "HH", "pulse": "1", "chirpPower": "1"}, {"pole": "HH", "pulse": "-2"},
            {"pole": "HH", "pulse": "1", "chirpPower": "3", "replicaQualityValid": "TRUE"}],
        "SAR_Product_LookupTableFileName": [{"pole": "HH", "sarCalibrationType": "Gamma", "value": "g.xml"}, {"pole": "HV", "value": "x"}],
        "SAR_Product_NoiseLevelFileName": [{"pole": "HH"}],
        "SAR_Product_BitsPerSample": [{"dataStream": "Real", "value": 16}, {"value": 8}],
        "SAR_Product_RawDataAnalysis": [{"beam": "a", "pole": "HH", "gainImbalance": "1"}, {"beam": "a"}],
        "SAR_Product_OrbitStateVectors": [{"time": "2021-03-04T12:00:00Z", "position": {"x": "7"}}]})").get());
    // The sections lack many more properties, but the root reports just its own two.
    EXPECT_EQ(statusText(tree.GetStatus()), "SAR_Product_DocumentID 0, SAR_Product_DopplerRate 0");
    EXPECT_THAT(tree.GetProductApplication(), ElementsAre("ice"));
    ASSERT_EQ(tree.GetDopplerCentroid().size(), 1);  // the last one of a polarisation
    const auto* centroid = tree.GetDopplerCentroid().at("HH");
    EXPECT_EQ(centroid->GetNumberOfEstimates(), 2);
    // The 7 in the list is skipped, so the first estimate is the object after it.
    EXPECT_THAT(centroid->GetDopplerCentroidEstimate().at(0)->GetDopplerCentroidCoefficients(), ElementsAre(1, 2.5));
    EXPECT_EQ(tree.GetGRDBurstMap()->at("HH")->GetNumberOfBeams(), 1);  // but the first burst map
    EXPECT_EQ(tree.GetMLCBurstMap()->GetNumberOfBeams(), 3);
    EXPECT_THAT(tree.GetIncidenceAngles()->GetAngles(), ElementsAre(Pair(26.5, "deg"), Pair(IsNan(), "deg")));
    // The second record has no value; its NaN stays in the list, and the status notes the gap.
    EXPECT_EQ(statusText(tree.GetIncidenceAngles()->GetStatus()), "pixelFirstAnglesValue 0, value 0");

    const auto& chirps = tree.GetImageGenerationParameters()->GetChirp();
    // Three records give two keys, as the third replaces the first with pulse 1.
    ASSERT_EQ(chirps.size(), 2);
    EXPECT_TRUE(chirps.contains("HH:-2"));
    EXPECT_EQ(chirps.at("HH:1")->GetChirpPower(), 3);
    EXPECT_TRUE(chirps.at("HH:1")->GetChirpQuality()->GetReplicaQualityValid());

    const auto* image = tree.GetImageReferenceAttributes();
    EXPECT_THAT(*image->GetLookupTableFileName(), ElementsAre(Pair("HH:Gamma", "g.xml")));
    // The only record has no value, so the map exists but is empty; a lookup table list like this
    // would give null.
    EXPECT_THAT(*image->GetNoiseLevelFileName(), IsEmpty());
    EXPECT_THAT(image->GetRasterAttributes()->GetBitsPerSample(), ElementsAre(Pair("Real", 16)));

    const auto* source = tree.GetSourceAttributes();
    // The largest unsigned 32-bit number, which needs the 64-bit field.
    EXPECT_EQ(source->GetBeamModeDefinitionId(), 4294967295);
    ASSERT_EQ(source->GetRawDataAttributes()->GetRawDataAnalysis().size(), 1);
    EXPECT_EQ(source->GetRawDataAttributes()->GetRawDataAnalysis().at({"a", "HH"})->GetGainImbalance(), 1);
    // Noon is half a day: 4 March 2021 is day 59277 of the Modified Julian Date, and 12:00 adds
    // 0.5.
    EXPECT_EQ(source->GetOrbitAndAttitude()->GetOrbitInformation()->GetStateVectors().at(0)->GetTimeMJD(), 59277.5);
}

TEST(RCMMetadata, isNullWhereAProductHasNothing) {
    // `bare` has a source without properties, `none` has no source at all; the two differ in what
    // their getters return.
    const RCMMetadata bare(makeProperties("{}").get()), none;
    EXPECT_EQ(statusText(bare.GetStatus()), "SAR_Product_DocumentID 0, SAR_Product_DopplerCentroid 0, SAR_Product_DopplerRate 0, "
                                            "SAR_Product_GRDBurstMap 0, SAR_Product_ProductID 0");
    EXPECT_EQ(bare.GetGRDBurstMap(), nullptr);
    // The node exists without any angles in the product, and names each of its four members as
    // absent.
    EXPECT_EQ(statusText(bare.GetIncidenceAngles()->GetStatus()), "angles 0, numberOfValues 0, pixelFirstAnglesValue 0, stepSize 0");
    EXPECT_EQ(bare.GetImageReferenceAttributes()->GetLookupTableFileName(), nullptr);
    EXPECT_EQ(bare.GetImageGenerationParameters()->GetHyperFitPhaseErrorCorrection(), nullptr);
    // Without a source even the sections are null, so callers must test them, but the sensor name
    // is still known.
    EXPECT_EQ(none.GetSourceAttributes(), nullptr);
    EXPECT_EQ(none.GetIncidenceAngles(), nullptr);
    EXPECT_EQ(none.GetSensorName(), "RCM");
}

}

}
