/*
 * Checks the metadata tree of a Sentinel-1 product against small JSON samples and temporary files.
 * The first tests cover the image names, composed from header fields or found in a folder or an
 * archive. The others go from single records with awkward texts to a whole tree, and look at the
 * status as well as the values: it records whether a field was missing or unreadable. Much is left
 * out of the samples on purpose, to show what absence looks like.
 */
#include <fstream>
#include "paths/FileAdapter.h"
#include "sar/metadata/MetadataFixture.h"
#include "sar/metadata/S1Metadata.h"

inline namespace tessarin {

using namespace MetadataUtil;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsNan;

namespace {

// The data take ID is inserted as a text, so that a test can pass one that is not a number. There
// are two spaces between the polarisations, which must not produce an empty third one, and the
// image number is left out.
std::string header(const char* dataTake) {
    return R"({"SAR_Product_MissionId": "S1A", "SAR_Product_Mode": "IW", "SAR_Product_Swath": "IW1", "SAR_Product_ProductType": "SLC",
        "SAR_Product_Polarisations": "VV  VH", "SAR_Product_AbsoluteOrbitNumber": "2603",
        "SAR_Product_StartTime": "2014-10-01T00:00:00.123456", "SAR_Product_StopTime": "2014-10-01T00:00:25.654321",
        "SAR_Product_MissionDataTakeId": ")" + std::string(dataTake) + "\"}";
}

// Covers both outcomes of composing names: one image per polarisation, or none at all when the
// data take ID cannot be read.
TEST(S1AdsHeader, makesTheNamesOfTheImages) {
    // The properties are released at the end of this statement, so the checks below also show that
    // the header keeps its own values.
    const S1AdsHeader named(makeProperties(header("11707").c_str()).get(), L"/p/x.tiff");
    // The dashes, colons and fraction of the times are gone and everything is in lower case. The
    // data take 11707 appears in hexadecimal as 002dbb, and the last number counts the images.
    EXPECT_THAT(named.GetImages(), ElementsAre("s1a-iw1-slc-vv-20141001t000000-20141001t000025-002603-002dbb-001.tiff",
                                               "s1a-iw1-slc-vh-20141001t000000-20141001t000025-002603-002dbb-002.tiff"));
    EXPECT_EQ(named.GetFileName() + named.GetFileExtension(), "x.tiff");
    // The image number is the one field that the sample lacks; 0 means that its key was not found.
    EXPECT_EQ(statusText(named.GetStatus()), "SAR_Product_ImageNumber 0");

    // Built without a path, so that Init is called separately and its result can be seen.
    S1AdsHeader nameless(makeProperties(header("abc").c_str()).get());
    EXPECT_EQ(nameless.Init(L"/p/x.tiff"), E_FAIL);
    EXPECT_THAT(nameless.GetImages(), IsEmpty());
    // A failed Init leaves the fields read by the constructor as they were.
    EXPECT_EQ(nameless.GetAbsoluteOrbitNumber(), 2603);
}

TEST(S1AdsHeader, findsTheImagesOfAProductFolder) {
    const TemporaryFolder folder;
    const auto product = folder / "S1A_X.SAFE";
    // With the data take "abc" names cannot be composed, so success further down proves that they
    // come from the folder.
    S1AdsHeader found(makeProperties(header("abc").c_str()).get());
    std::filesystem::create_directories(product);
    // The folder exists but holds no images yet.
    EXPECT_EQ(found.Init(String(product.c_str())), E_FAIL);
    // Letter case and subfolders must not matter to the search, but ".tif" is a different
    // extension and has to be ignored.
    for (const char* name : {"measurement/a-vv.TIFF", "measurement/b-vh.tiff", "preview/c.tif"}) {
        std::filesystem::create_directories((product / name).parent_path());
        std::ofstream(product / name) << "x";
    }
    // Uses the same object twice, so names left over from the first round would show. The
    // extension is that of the given path, whereas the file name is that of the folder in both
    // cases.
    for (const auto& [path, extension] : {std::pair(product, ".SAFE"), std::pair(product / "manifest.safe", ".safe")}) {
        EXPECT_EQ(found.Init(String(path.c_str())), S_OK);
        EXPECT_EQ(found.GetFileName(), "S1A_X");
        EXPECT_EQ(found.GetFileExtension(), extension);
        EXPECT_THAT(found.GetImages(), ElementsAre("a-vv", "b-vh"));
    }
}

// Repeats the search inside a zip file, reached through the /vsizip/ prefix of GDAL.
TEST(S1AdsHeader, findsTheImagesOfAProductInAnArchive) {
    const TemporaryFolder folder;
    const std::string product = "/vsizip/" + (folder / "x.zip").string() + "/S1A_X.SAFE";
    // The images are written in reverse order, yet the names are expected sorted.
    for (const char* name : {"/manifest.safe", "/measurement/b-vh.tiff", "/measurement/a-vv.tiff"}) {
        RasterUtil::FileAdapter file(String((product + name).c_str()));
        // Stops the test at once, since the search below means nothing without these files.
        ASSERT_TRUE(file.Open(0) && file.Write("x", 1) == 1 && file.Close()) << name;
    }
    // Four ways to name one product: its folder, with a trailing slash, its manifest, and a
    // subdataset name that has the path in its middle. They must lead to the same images.
    for (const std::string& path : {product, product + "/", product + "/manifest.safe",
                                    "SENTINEL1_CALIB:UNCALIB:" + product + ":IW1_VV:COMPLEX"}) {
        const Sentinel1Metadata tree(makeProperties(header("11707").c_str()).get(), path);
        EXPECT_EQ(tree.GetAdsHeader()->GetFileName(), "S1A_X") << path;
        EXPECT_THAT(tree.GetAdsHeader()->GetImages(), ElementsAre("a-vv", "b-vh")) << path;
    }
}

TEST(S1SwathTiming, keepsTheSamplesBeforeABadOne) {
    // The same burst, first as a JSON array and then as a text with that array inside a CDATA
    // wrapper.
    for (const char* bursts : {R"([{"firstValidSample": "-1 x 3", "lastValidSample": "5 6"}])",
                               R"("![CDATA[[{\"firstValidSample\": \"-1 x 3\", \"lastValidSample\": \"5 6\"}]]]")"}) {
        const std::string json = R"({"SAR_Product_Burst_Rows": "1498", "SAR_Product_Bursts": )" + std::string(bursts) + "}";
        const S1SwathTiming timing(makeProperties(json.c_str()).get());
        EXPECT_EQ(timing.GetLinesPerBurst(), 1498);
        EXPECT_EQ(statusText(timing.GetStatus()), "SAR_Product_Burst_Cols 0");
        ASSERT_EQ(timing.GetBurstList().size(), 1) << bursts;
        const S1Burst& burst = *timing.GetBurstList()[0];
        // The 3 is dropped too: numbers after a bad one could no longer be matched to their lines.
        EXPECT_THAT(burst.GetFirstValidSample(), ElementsAre(-1));
        EXPECT_THAT(burst.GetLastValidSample(), ElementsAre(5, 6));
        EXPECT_EQ(burst.GetAzimuthAnxTime(), 0);
        // The 1 says that the key was found, in contrast to the 0 for the missing burst columns
        // above.
        EXPECT_EQ(burst.GetStatus().at("SwathTiming:firstValidSample"), std::pair(false, 1));
        EXPECT_FALSE(burst.GetStatus().contains("SwathTiming:lastValidSample"));
    }
}

TEST(S1Orbit, takesTimesAsTextsOrDays) {
    struct Case { const char* json; double time, y, z; };
    // Day 58484 is 2019-01-01 as a modified Julian date, and 58484.5 is noon of that day. The
    // third case varies the letter case of the keys. In the last one month 13 spoils the time, but
    // the position is still read.
    for (const Case& one : {Case{R"({"time": "2019-01-01T00:00:00.000000", "position": {"x": "1", "y": "2.5"}})", 58484, 2.5, NAN},
                            Case{R"({"time": "58484.5", "velocity": {"y": "4"}})", 58484.5, NAN, NAN},
                            Case{R"({"Time": "7", "POSITION": {"Y": "2", "Z": "3"}})", 7, 2, 3},
                            Case{R"({"time": "2021-13-45", "position": {"y": "1", "z": "-3"}})", NAN, 1, -3}}) {
        const S1Orbit orbit(makeJSON(one.json).get());
        // NaN is not equal to itself, so the comparison needs a matcher that accepts NaN where NaN
        // is expected.
        EXPECT_THAT((std::vector{orbit.GetTimeMJD(), orbit.GetPositionY(), orbit.GetPositionZ()}),
                    testing::Pointwise(testing::NanSensitiveDoubleNear(1e-9), {one.time, one.y, one.z})) << one.json;
        // Not even the unreadable time or the missing coordinates are recorded for an orbit; a
        // caller has to test for NaN.
        EXPECT_EQ(statusText(orbit.GetStatus()), "");
    }
}

TEST(S1DownlinkValues, splitTheTextsOfTheirRecords) {
    // The format names contain spaces themselves, as in "BAQ 5 Bit", and are separated by one or
    // two spaces, so the text cannot simply be cut at each space. The block length stands first
    // and the mean bit rate last.
    const S1DownlinkValues values(makeJSON(R"({"dataFormat": "256 FDBAQ BAQ 5 Bit  Decimation 0.35",
        "rangeDecimation": "5.6e+07 6.4e+07 36", "pointingStatusList": "2019-01-01T00:00:00 Normal Pointing false TRUE false",
        "swlList": "a 1.5 b 2.5", "swstList": "a 1.5 b"})").get());
    const S1DataFormat& format = *values.GetDataFormat();
    EXPECT_EQ(format.GetBaqBlockLength(), 256);
    EXPECT_THAT((std::vector{format.GetEchoFormat(), format.GetNoiseFormat(), format.GetCalibrationFormat()}),
                ElementsAre("FDBAQ", "BAQ 5 Bit", "Decimation"));
    EXPECT_EQ(format.GetMeanBitRate(), 0.35);
    EXPECT_EQ(values.GetRangeDecimation()->GetSamplingFrequencyAfterDecimation(), 6.4e7);
    EXPECT_EQ(values.GetRangeDecimation()->GetFilterLength(), 36);
    const S1PointingStatusList& pointing = *values.GetPointingStatusList();
    // The mode consists of two words between the time and the three flags.
    EXPECT_EQ(pointing.GetAOCSOpMode(), "Normal Pointing");
    EXPECT_THAT((std::vector{pointing.GetRollErrorFlag(), pointing.GetPitchErrorFlat(), pointing.GetYawErrorFlag()}),
                ElementsAre(false, true, false));
    // Texts and numbers alternate, so four items make two entries.
    ASSERT_EQ(values.GetSwlList().size(), 2);
    EXPECT_EQ(values.GetSwlList()[1]->GetAzimuthTime(), "b");
    EXPECT_EQ(values.GetSwlList()[1]->GetValue(), 2.5);
    // The last text has no number, and the whole list is given up, including the complete pair "a
    // 1.5".
    EXPECT_THAT(values.GetSwstList(), IsEmpty());

    for (const char* text : {"", "128 a b 1", "FDBAQ BAQ 5 BIT FDBAQ 3.5"}) {  // too short, or without a block length
        // Nothing is kept from a rejected text: "128 a b 1" does end in a number, but the bit rate
        // is still NaN.
        EXPECT_EQ(S1DataFormat(text).GetEchoFormat(), "") << text;
        EXPECT_THAT(S1DataFormat(text).GetMeanBitRate(), IsNan()) << text;
    }
    // Four words are too few for a time, a mode and three flags, so even the time stays empty. The
    // two numbers below fall short of the three expected in the same way.
    EXPECT_EQ(S1PointingStatusList("1 2 3 4").GetAzimuthTime(), "");
    EXPECT_THAT(S1RangeDecimation("40 50").GetDecimationFilterBandwidth(), IsNan());
}

// Reads one sparse product through the root, to show that each section finds its own properties
// and that gaps end up in the status of the object concerned.
TEST(Sentinel1Metadata, readsItsSections) {
    const Sentinel1Metadata tree(makeProperties(R"({"SAR_Product_AzimuthPixelSpacing": "13.9", "SAR_Product_Rows": "x",
        "SAR_Product_SrgrConversionApplied": "TRUE", "SAR_Product_InputDimensionsList": [{"numberOfInputLines": "1500"}],
        "SAR_Product_SwathProcParamsList": [{"swath": "IW1", "azimuthProcessing": {"numberOfLooks": "3"}}],
        "SAR_Product_DownlinkInformationList": [{"swath": "IW1", "prf": "1.5", "bitErrorCount": {"numErrRank": "4"}}],
        "SAR_Product_Attitudes": [{}], "SAR_Product_OrbitStateVectors": [{"time": "5"}], "SAR_Product_TerrainHeights": [{}],
        "SAR_Product_ReplicaInformationList": [{"swath": "IW1", "replicaList": [{"relativePgProductValidFlag": "1"}, {}]}],
        "SAR_Product_DopplerCentroid": [{"dataDcPolynomial": "1 2", "fineDceList": [{"frequency": "7"}]}],
        "SAR_Product_SwathMergeList": [{"swathBoundsList": [{"lastRangeSample": "9"}]}],
        "SAR_Product_QualityDataList": [{"azimuthTime": "t", "downlinkQuality": {"iInputDataStdDev": "1"}, "imageQuality": {}}]})").get());

    const S1ImageInformation& image = *tree.GetImageAnnotation()->GetImageInformation();
    // One number in the product is returned twice; the range spacing, which is absent, stays empty
    // and out of the status.
    EXPECT_THAT(image.GetAzimuthPixelSpacing(), ElementsAre(13.9, 13.9));
    EXPECT_THAT(image.GetRangePixelSpacing(), IsEmpty());
    EXPECT_EQ(image.GetStatus().at("SAR_Product_Rows"), std::pair(false, 1));
    EXPECT_FALSE(image.GetStatus().contains("SAR_Product_RangePixelSpacing"));
    const S1ProcessingInformation& processing = *tree.GetImageAnnotation()->GetProcessingInformation();
    EXPECT_TRUE(processing.GetSrgrConversionApplied());
    // The 1500 was given as the number of lines; the getters have the names exchanged.
    EXPECT_EQ(processing.GetInputDimensions().at(0)->GetNumberOfInputSamples(), 1500);
    const S1SwathProcParams& swath = *processing.GetSwathProcParams().at(0);
    EXPECT_EQ(swath.GetAzimuthProcessing()->GetNumberOfLooks(), 3);
    // An absent optional part is a null pointer, and the status below does not mention it.
    EXPECT_EQ(swath.GetRangeProcessing(), nullptr);
    EXPECT_EQ(statusText(swath.GetStatus()), "ImageAnnotation:processorScalingFactor 0");

    const S1GeneralAnnotation& general = *tree.GetGeneralAnnotation();
    EXPECT_EQ(general.GetDownlinkInformation().at(0)->GetBitErrorCount()->GetNumErrRank(), 4);
    EXPECT_EQ(general.GetDownlinkInformation().at(0)->GetDownlinkValues(), nullptr);
    // The sample has no noise records. This entry was made from the downlink record, which
    // supplies the swath but none of the other three fields.
    EXPECT_EQ(general.GetNoiseList().at(0)->GetSwath(), "IW1");
    EXPECT_EQ(statusText(general.GetNoiseList().at(0)->GetStatus()), "GeneralAnnotation:azimuthTime 0, "
              "GeneralAnnotation:noisePowerCorrectionFactor 0, GeneralAnnotation:numberOfNoiseLines 0");
    EXPECT_TRUE(general.GetAttitudeList().at(0)->GetStatus().contains("SAR_Product_Attitudes:yaw"));
    EXPECT_EQ(general.GetOrbitList().at(0)->GetTimeMJD(), 5);
    EXPECT_TRUE(general.GetTerrainHeights().at(0)->GetStatus().contains("AntennaPattern:value"));
    ASSERT_EQ(general.GetReplicaInformationList().at(0)->GetReplicaList().size(), 2);
    // "1" does not count as true, although "TRUE" does for the flag checked above.
    EXPECT_FALSE(general.GetReplicaInformationList()[0]->GetReplicaList()[0]->GetRelativePgProductValidFlag());
    EXPECT_TRUE(general.GetProductInfo()->GetStatus().contains("SAR_Product_Pass"));

    const S1DCEstimate& estimate = *tree.GetDopplerCentroid()->GetDCEstimateList().at(0);
    EXPECT_EQ(estimate.GetT0(), 0);
    // The fallback to 0 does not hide the gap: the status still reports the key as not found.
    EXPECT_EQ(estimate.GetStatus().at("DopplerCentroid:t0"), std::pair(false, 0));
    EXPECT_EQ(estimate.GetFineDceList().at(0)->GetFrequency(), 7);
    EXPECT_EQ(tree.GetSwathMerging()->GetSwathMergeList().at(0)->GetSwathBounds().at(0)->GetLastRangeSample(), 9);
    const S1QualityData& quality = *tree.GetQualityInformation()->GetQualityDataList().at(0);
    // The sample has "iInputDataStdDev", but the key looked for is "iInputStdDev", so the value
    // counts as missing.
    EXPECT_THAT(quality.GetS1DownlinkQuality()->GetIInputDataStdDev(), IsNan());
    EXPECT_TRUE(quality.GetS1DownlinkQuality()->GetStatus().contains("QualityInformation:iInputStdDev"));
    // An empty object in the JSON gives a node with null parts; a part that is not there at all is
    // null itself, as the next check shows.
    EXPECT_EQ(quality.GetImageQuality()->GetImageStatistics(), nullptr);
    EXPECT_EQ(quality.GetS1DopplerCentroidQuality(), nullptr);

    // If the mean is given as an array, the last entry counts: 2 and not 1.
    const S1ImageStatistics statistics(makeJSON(R"({"outputDataMean": [{"re": "1"}, {"re": "2"}]})").get());
    EXPECT_EQ(statistics.GetOutputDataMean()->GetReal(), 2);
}

}

}
