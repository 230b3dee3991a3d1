#include "pixelops/terrain.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

// Replaces the point cloud tools and records how they were called.
struct Calls {
    std::vector<int32_t> written;
    double first[3] = {}, distance = 0;
    int32_t method = -1;
    String cloud, output;
    HRESULT write = S_OK;
} calls;

class Cloud final : public ComObject<Cloud, IPointCloud, IGroundDetection> {
public:
    HRESULT Open(BSTR path, int32_t mode, IPropertySet*) override {
        calls.cloud = path;
        return mode == 0 || File(path).Create(1, 0) ? S_OK : E_FAIL;
    }
    HRESULT Write(int32_t count, const double* xyz, void*, void*, void*) override {
        if (calls.written.empty() && count) std::copy_n(xyz, 3, calls.first);
        calls.written.push_back(count);
        return calls.write;
    }
    HRESULT Close(VARIANT_BOOL) override { return S_OK; }
    HRESULT DetectGround(IUnknown*, IUnknown*, double, int32_t method, VARIANT_BOOL, double distance, VARIANT_BOOL,
                         ITrackCancel*) override {
        calls.method = method;
        calls.distance = distance;
        return S_OK;
    }
};
class ToRaster final : public ComObject<ToRaster, IPointCloudToRaster> {
public:
    HRESULT Run(BSTR output, IUnknown*, IPropertySet*, double, double, int32_t, int32_t, double, IEnvelope*, int32_t, VARIANT_BOOL, BSTR,
                int32_t, ITrackCancel*, IUnknown**) override {
        calls.output = output;
        return S_OK;
    }
};

class Terrain : public testing::Test {
protected:
    RegisterClass<Cloud> cloud{CLSID_PointCloud, L"PointCloud"};
    RegisterClass<ToRaster> toRaster{CLSID_PointCloudToRaster, L"PointCloudToRaster"};
    ComPtr<IRaster> surface = makeRaster(
        {.columns = 1500, .rows = 1100, .type = rstPixelF32, .value = [](int32_t column, int32_t, int32_t) { return column; }});
    void SetUp() override { calls = {}; }
};

TEST_F(Terrain, comesFromThePointsOfAllCells) {
    ASSERT_EQ(DTMUtil::DSMToDTM(surface.get(), L"ground.tif", nullptr, nullptr), S_OK);
    EXPECT_THAT(calls.written, ElementsAre(1048576, 487424, 77824, 36176));
    EXPECT_THAT(calls.first, ElementsAre(0.5, 1099.5, 0));
    EXPECT_TRUE(calls.distance == 3 && calls.method == 0 && calls.output == L"ground.tif");
    EXPECT_FALSE(FileExists(calls.cloud));
}

TEST_F(Terrain, leavesNothingBehindWhenItEndsEarly) {
    const auto tracker = makeObject<TrackCancel>();
    tracker->Cancel();
    EXPECT_EQ(DTMUtil::DSMToDTM(surface.get(), L"ground.tif", nullptr, tracker.get()), E_ABORT);
    EXPECT_FALSE(FileExists(calls.cloud));
    calls.write = STG_E_MEDIUMFULL;
    EXPECT_EQ(DTMUtil::DSMToDTM(surface.get(), L"ground.tif", nullptr, nullptr), STG_E_MEDIUMFULL);
    EXPECT_FALSE(FileExists(calls.cloud));
    EXPECT_TRUE(calls.output.IsEmpty());
    EXPECT_EQ(DTMUtil::DSMToDTM(nullptr, L"ground.tif", nullptr, nullptr), E_INVALIDARG);
}

}

}
