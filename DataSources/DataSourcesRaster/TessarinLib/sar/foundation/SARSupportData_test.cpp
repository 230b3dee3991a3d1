/*
 * Runs the support data factory on small raster datasets made in a temporary folder and checks
 * which band's metadata tree is active, plus the sensor, swath and header it reports. A test
 * builds a dataset with Product(), creates support data from it into the shared `data` pointer,
 * and reads the result, often through Active(). Before `data` is given a second object it must
 * pass through Delete(), or the first one leaks; the fixture's destructor frees the last one.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/foundation/SARSysCnst.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/S1Metadata.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

class SupportData : public testing::Test {
protected:
    // Runs after each test. It also runs when `data` is still null, as in isNullForOtherDatasets,
    // so the factory has to report success for deleting a null pointer.
    ~SupportData() override { Delete(); }
    void Delete() { EXPECT_TRUE(SARSupportDataFactory::DeleteSARSupportData(&data)); }

    // The mission serves both as file name and as the mission property. Band names go in by index,
    // so their order here is the band order of the dataset.
    ComPtr<IRasterDataset> Product(const wchar_t* mission, std::vector<const wchar_t*> bands) {
        const auto dataset = makeFile(folder / (String(mission).ToUtf8() + ".tif"), {.bands = int32_t(bands.size())});
        for (size_t i = 0; i < bands.size(); ++i)
            check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, int32_t(i), Variant(bands[i])));
        ComPtr<IRadarSupportData> properties;
        check(need<IRadarDataset>(dataset)->CreateSupportData(&properties));
        check(properties->SetProperty(L"SAR_Product_MissionId"_bstr, Variant(mission)));
        check(properties->SetProperty(L"SAR_Product_ProductType"_bstr, Variant(L"SLC")));
        return dataset;
    }
    // Finds the active tree by address: the tree returned for no name must be the one returned for
    // "VH" or "VV". "none" means support data without such a match, "null" no support data at all.
    std::string Active() const {
        const auto* active = data ? data->GetAbstractMetadata(nullptr) : nullptr;
        for (const char* name : {"VH", "VV"})
            if (active && active == data->GetAbstractMetadata(name)) return name;
        return data ? "none" : "null";
    }

    TemporaryFolder folder;
    ISARSupportData* data = nullptr;
};

TEST_F(SupportData, hasATreeForEachBand) {
    const auto dataset = Product(L"ICEYE-X2", {L"VH", L"VV"});
    // A null name selects VV although VH is the first band, "vh" matches without regard to case,
    // and the absent "HH" falls back to VH.
    for (const auto& [name, active] : std::vector<std::pair<const char*, const char*>>{{nullptr, "VV"}, {"vh", "VH"}, {"HH", "VH"}}) {
        Delete();
        data = SARSupportDataFactory::NewSARSupportData(dataset.get(), name, nullptr, nullptr);
        EXPECT_EQ(Active(), active);
    }
    EXPECT_TRUE(dynamic_cast<const MetadataUtil::ICEYEMetadata*>(data->GetAbstractMetadata("VV")));
    EXPECT_EQ(data->GetSensorName(), "ICEYE");
    EXPECT_EQ(data->GetSensorCode(), SARSysCnst::SensorICEYE);
    EXPECT_EQ(data->GetSARSupportDataName(), "SAR Support Data");
    // Unlike the name given to the factory, this name is case-sensitive.
    EXPECT_FALSE(data->SetActiveAbstractMetadata("vv"));
    EXPECT_TRUE(data->SetActiveAbstractMetadata("VV"));
    EXPECT_EQ(Active(), "VV");
}

TEST_F(SupportData, knowsTheFamilyOfASatellite) {
    const auto dataset = Product(L"RCM-3", {L"VH", L"VV"});
    data = SARSupportDataFactory::NewSARSupportData(dataset.get(), static_cast<const char*>(nullptr), nullptr, nullptr);
    EXPECT_EQ(Active(), "VV");
    EXPECT_EQ(data->GetSensorName(), "RCM");
    EXPECT_EQ(data->GetSensorCode(), SARSysCnst::SensorRCM);
}

TEST_F(SupportData, knowsTheSwathOfSentinel1) {
    const auto dataset = Product(L"S1B", {L"VH", L"VV"});
    ComPtr<IRadarSupportData> properties;
    // Fetches the properties that Product() created, since the swath has to be set before the
    // factory reads the dataset.
    check(need<IRadarDataset>(dataset)->get_SupportData(&properties));
    check(properties->SetProperty(L"SAR_Product_Swath"_bstr, Variant(L"IW1")));
    // With an explicit list of names, a requested band outside the list leaves no tree active, yet
    // the sensor and swath are still known.
    data = SARSupportDataFactory::NewSARSupportData(dataset.get(), std::vector<std::string>{"VH", "VV"}, "HH", nullptr, nullptr);
    EXPECT_EQ(Active(), "none");
    EXPECT_EQ(data->GetSwath(), "IW1");
    EXPECT_EQ(data->GetSensorName(), "SENTINEL-1");
    const auto* product = dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(data->GetAbstractMetadata("VV"));
    ASSERT_TRUE(product && product->GetAdsHeader());
    EXPECT_EQ(product->GetAdsHeader()->GetFileName(), "S1B");
}

TEST_F(SupportData, takesNamesAndKnowsOneKind) {
    const auto dataset = Product(L"capella", {L"VH", L"VV"});
    // The kind is matched without regard to case; "other" below gives null.
    data = SARSupportDataFactory::NewSARSupportData(dataset.get(), std::vector<std::string>{"VH", "VV"}, "HH", "sar support data", nullptr);
    EXPECT_EQ(Active(), "none");
    Delete();
    EXPECT_FALSE(SARSupportDataFactory::NewSARSupportData(dataset.get(), std::string("VV"), "other", nullptr));
    EXPECT_FALSE(SARSupportDataFactory::NewSARSupportData(dataset.get(), std::string(), nullptr, nullptr));
    data = SARSupportDataFactory::NewSARSupportData(dataset.get(), std::string("VV"), nullptr, nullptr);
    EXPECT_EQ(Active(), "VV");
    EXPECT_EQ(data->GetSensorName(), "capella-radar-2");

    // Maps "VH" to the VV tree of `data`, so a match shows that the borrower uses the given tree
    // and did not build its own.
    const ISARSupportData::Trees existing{{"VH", data->GetAbstractMetadata("VV")}};
    ISARSupportData* borrower = SARSupportDataFactory::NewSARSupportData(dataset.get(), {}, nullptr, nullptr, &existing);
    ASSERT_TRUE(borrower);
    EXPECT_EQ(borrower->GetAbstractMetadata("VH"), data->GetAbstractMetadata("VV"));
    EXPECT_TRUE(SARSupportData::DeleteSARSupportData(&borrower));
    EXPECT_EQ(data->GetAbstractMetadata("VV")->GetSensorName(), "capella-radar-2");  // still there
}

TEST_F(SupportData, isNullForOtherDatasets) {
    for (const auto& dataset : {Product(L"Zebra", {L"VV"}), makeDataset()})
        EXPECT_FALSE(SARSupportDataFactory::NewSARSupportData(dataset.get(), static_cast<const char*>(nullptr), nullptr, nullptr));
}

}

}
