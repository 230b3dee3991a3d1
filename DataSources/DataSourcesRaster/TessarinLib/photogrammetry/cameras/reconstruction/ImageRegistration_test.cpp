/*
 * Checks that destroyed containers reach the engine that filled them, and that feature points sort
 * by falling strength, with an engine that merely records what is released.
 */
#include <gtest/gtest.h>
#include <algorithm>
#include <stdexcept>
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

namespace {

struct Engine final : NORVImageRegistration {
    bool Initialize(const NORVParameters*) override { return true; }
    bool ExtractFeaturePoints(NORVImage*, FEATUREPOINTS* points) override {
        // Without an owner the destructor would not call the engine.
        points->m_owner = this;
        return true;
    }
    bool MatchFeaturePoints(const FEATUREPOINTS*, const FEATUREPOINTS*, MATCHPOINTS* matches) override {
        matches->m_owner = this;
        return true;
    }
    bool MatchImages(NORVImage*, NORVImage*, MATCHPOINTS*) override { return false; }
    bool FilterMatchPoints(MATCHPOINTS*) override { return false; }
    // Keeps just the address, for comparison: the container is already being destroyed.
    void ReleaseMatchPoints(MATCHPOINTS* matches) override { released.push_back(matches); }
    void ReleaseFeaturePoints(FEATUREPOINTS* points) override { released.push_back(points); }
    std::vector<const void*> released;
};

}

TEST(ImageRegistration, ContainersGoBackToTheirEngine) {
    Engine engine;
    std::vector<const void*> expected;
    {
        FEATUREPOINTS points, unused;
        MATCHPOINTS matches;
        engine.ExtractFeaturePoints(nullptr, &points);
        engine.MatchFeaturePoints(&points, &points, &matches);
        // Locals are destroyed in reverse order, so `matches` comes first. `unused` never got an
        // owner and must not appear.
        expected = {&matches, &points};
    }
    EXPECT_EQ(engine.released, expected);
}

TEST(ImageRegistration, PutsStrongFeaturesFirst) {
    std::vector<NORVFeaturePoint> points(3);
    // Strengths are 0, 100 and 200, the reverse of the sorted order.
    for (int i = 0; i < 3; ++i) points[i].m_data = {uint8_t(i * 100), 0};
    std::sort(points.begin(), points.end());
    EXPECT_EQ(points.front().m_data[0], 200);
    EXPECT_EQ(points.back().m_data[0], 0);
    EXPECT_THROW((void)(points[0] < NORVFeaturePoint()), std::out_of_range);
}

}
