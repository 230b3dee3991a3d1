/*
 * Checks how satellite orbits are interpolated, extended, stored and dumped, how times are read
 * from variants, and how burst times become image lines. The orbit tests build vectors on a known
 * curve, so that the expected place at a given time can be calculated, and hand them to the orbit
 * class or to its extension routines. The burst tests write metadata to a raster dataset first and
 * construct S1Bursts afterwards, since it takes its timing from there. Times are modified Julian
 * days for orbits and seconds for bursts.
 */
#include <cmath>
#include <fstream>
#include <gmock/gmock.h>
#include <memory>
#include "Modules/testing/testing.h"
#include "sar/foundation/OrbitExtension.h"
#include "sar/foundation/OrbitStateVectors.h"
#include "sar/foundation/S1Bursts.h"
#include "sar/supportdata/SupportData.h"

inline namespace tessarin {

using namespace testing_support;
using testing::DoubleNear;
using testing::ElementsAre;

namespace {

// Ten seconds expressed in days, the unit of the orbit times.
constexpr double day = 59000, step = 10 / 86400.0;

struct Vectors {  // ten seconds apart, on a curve of the third degree
    std::vector<OrbitStateVector*> list;

    explicit Vectors(int count) {
        for (int i = 0; i < count; ++i) add(i);
    }
    // The list owns its vectors and the destructor deletes them. Moving empties the source, so
    // nothing is deleted twice; declaring the move also rules out copies, which would share the
    // pointers.
    Vectors(Vectors&&) = default;
    ~Vectors() { OrbitStateVector::DeleteOrbitStateVectorList(list); }
    // The velocity is constant and deliberately not the derivative of the place, so a test can
    // tell which of the two a result was made from. A NaN speed yields a vector that makes the
    // orbit unusable.
    void add(double i, double speed = 1) {
        list.push_back(OrbitStateVector::NewOrbitStateVector(day + i * step, 1000 * i * i * i, i * i, i, speed, 2, 3));
    }
    // Near day 59000 a double resolves only about 0.6 microseconds, so the times are rounded to
    // hundredths of a step before they are compared exactly.
    std::vector<double> places() const {  // the times, counted in steps
        std::vector<double> times;
        for (const auto vector : list) times.push_back(std::round((vector->GetTimeMJD() - day) / step * 100) / 100);
        return times;
    }
};

// Callers pass temporaries whose vectors are deleted as soon as the statement ends, so the orbit
// has to hold copies of its own.
std::unique_ptr<OrbitStateVectors> orbitOf(const Vectors& vectors) {
    return std::unique_ptr<OrbitStateVectors>(OrbitStateVectors::NewOrbitStateVectors(vectors.list));
}

}

TEST(OrbitStateVectors, interpolates) {
    const auto orbit = orbitOf(Vectors(10));
    ASSERT_TRUE(orbit);
    for (const auto i : {0.0, 0.5, 6.5, 9.0}) {
        PosVector place;
        VelVector speed;
        EXPECT_TRUE(orbit->GetPosition(day + i * step, place));
        // At i = 9 the curve climbs 243000 per step, and the resolution of the time, about 6e-8
        // steps, already moves x by some 0.015. A much tighter tolerance would fail on rounding
        // alone.
        EXPECT_NEAR(place.x, 1000 * i * i * i, 0.05);
        EXPECT_NEAR(place.y, i * i, 1e-4);
        EXPECT_NEAR(place.z, i, 1e-5);
        EXPECT_TRUE(orbit->RetrievePositionVelocity(day + i * step, place, speed));
        EXPECT_NEAR(place.x, 1000 * i * i * i, 0.05);
        EXPECT_NEAR(speed.vy, 2, 1e-9);
    }
    PosVector place(1, 2, 3);
    VelVector speed;
    // Outside the orbit a position is refused and the old content of place is made invalid,
    // whereas the velocity below is still delivered.
    EXPECT_FALSE(orbit->GetPosition(0, place) || place.IsValid());
    EXPECT_FALSE(orbit->GetPosition(NAN, place));
    EXPECT_TRUE(orbit->GetVelocity(0, speed));
}

// The ninth vector bends the curve: the window must leave it out at the start and hold it at the end.
TEST(OrbitStateVectors, usesTheEightNearestVectors) {
    Vectors vectors(8);
    vectors.list.push_back(OrbitStateVector::NewOrbitStateVector(day + 8 * step, 1e9, 0, 0, 0, 0, 0));
    const auto orbit = orbitOf(vectors);
    PosVector start, end;
    // At 0.5 the window covers vectors 0 to 7, which gives 1000 * 0.125 = 125. At 8 it has to
    // cover 1 to 8, and x is that of the outlier rather than the 512000 of the curve.
    ASSERT_TRUE(orbit->GetPosition(day + 0.5 * step, start) && orbit->GetPosition(day + 8 * step, end));
    EXPECT_NEAR(start.x, 125, 0.05);
    EXPECT_NEAR(end.x, 1e9, 1);
}

TEST(OrbitStateVectors, takesCompleteOrbitsOnly) {
    EXPECT_FALSE(orbitOf(Vectors(7)));
    Vectors repeated(10), broken(10);
    // A second vector for time 5, appended out of order. It is dropped, so 11 vectors make an
    // orbit of 10.
    repeated.add(5);
    EXPECT_EQ(orbitOf(repeated)->GetNumberOfOrbitStateVectors(), 10);
    broken.add(10, NAN);
    EXPECT_FALSE(orbitOf(broken));
    const std::unique_ptr<OrbitStateVectors> withLines(OrbitStateVectors::NewOrbitStateVectors(repeated.list, day, 1e-8, 2));
    EXPECT_TRUE(withLines);
    EXPECT_FALSE(OrbitStateVectors::NewOrbitStateVectors(repeated.list, day, 1e-8, 1));
    EXPECT_FALSE(OrbitStateVectors::NewOrbitStateVectors(repeated.list, -1, 1e-8, 2));
}

TEST(OrbitStateVectors, reachPastTheImage) {
    // Start, end and expected times count in steps, and so does the margin as long as two vectors
    // define a spacing. Vectors beyond the margin are cut off: eight vectors with the range 3 to 4
    // and margin 1 leave 2 to 5. Swapped limits give the same result. A single vector has no
    // spacing, so one second, 0.1 step, takes its place.
    const struct { int count; double start, end; int margin; std::vector<double> expected; } cases[] = {
        {4, 0, 3, 2, {-2, -1, 0, 1, 2, 3, 4, 5}},
        {8, 3, 4, 1, {2, 3, 4, 5}},
        {8, 4, 3, 1, {2, 3, 4, 5}},
        {1, 0, 0, 2, {-0.2, -0.1, 0, 0.1, 0.2}},  // a single vector: seconds
    };
    for (const auto& c : cases) {
        Vectors vectors(c.count);
        EXPECT_TRUE(OrbitStateVectors::EnhanceOrbitStateVectorsInPlace(vectors.list, day + c.start * step, day + c.end * step, c.margin));
        EXPECT_EQ(vectors.places(), c.expected);
    }
    Vectors vectors(8);
    EXPECT_TRUE(OrbitStateVectors::EnhanceOrbitStateVectorsInPlace(vectors.list, day - step, day + 7 * step, 0));
    const auto orbit = orbitOf(vectors);
    EXPECT_TRUE(orbit->EnhanceOrbitStateVectors(day - step, day + 7 * step, 1));
    // The new place follows from the speed. Continuing the curve z = i would move it by only a
    // metre or two.
    EXPECT_NEAR(orbit->GetOrbitStateVector(0)->GetPosition().z, -30, 1e-4);  // 10 s at 3 m/s
}

TEST(OrbitStateVectors, areWrittenAsTable) {
    const TemporaryFolder folder;
    const auto path = folder / "orbit.csv";
    ASSERT_TRUE(orbitOf(Vectors(8))->DEBUG_DumpOrbitStateVectorsToCsv(path.string()));
    std::ifstream file(path);
    std::string header, first, second;
    std::getline(std::getline(std::getline(file, header), first), second);
    EXPECT_EQ(header, "i,tMJD,dtSec,x,y,z,vx,vy,vz");
    EXPECT_EQ(first, "0,59000,0,0,0,0,1,2,3");
    // The time columns of this line are left unchecked, because their digits depend on rounding.
    EXPECT_THAT(second, testing::EndsWith(",1000,1,1,1,2,3"));
    EXPECT_FALSE(orbitOf(Vectors(8))->DEBUG_DumpOrbitStateVectorsToCsv((folder / "missing" / "orbit.csv").string()));
}

TEST(Orbit, takesOrCopiesItsSamples) {
    double* series[4];
    for (auto& samples : series) samples = new double[2]{1, 2};
    // With false the samples are copied and the caller keeps its arrays, so this must come first:
    // with true the arrays change hands and the pointers are cleared, after which a third call
    // finds nothing to take and returns null.
    auto copy = Orbit::NewOrbit(&series[0], &series[1], &series[2], &series[3], 2, false);
    EXPECT_TRUE(copy && series[0]);
    auto owner = Orbit::NewOrbit(&series[0], &series[1], &series[2], &series[3], 2, true);
    EXPECT_TRUE(owner && !series[0] && !series[3]);
    EXPECT_FALSE(Orbit::NewOrbit(&series[0], &series[1], &series[2], &series[3], 2, true));
    EXPECT_TRUE(Orbit::DeleteOrbit(&copy) && Orbit::DeleteOrbit(&owner) && Orbit::DeleteOrbit(nullptr));
}

TEST(EnhanceOrbitStateVectors, worksOnArrays) {
    std::vector<ComPtr<IDoubleArray>> input, output;
    EXPECT_EQ(RadarUtil::EnhanceOrbitStateVectors(day, day, input, output, 1), E_FAIL);
    for (const auto i : {1, 0}) {  // the latest first
        auto& array = input.emplace_back();
        HxCreateInstance(CLSID_DoubleArray, array);
        // Seven elements make a vector: the time, three of place and three of velocity. Only the
        // last one, the speed along z, differs between the two.
        for (const auto value : {day + i * step, 0.0, 0.0, 0.0, 1.0, 0.0, double(i)}) array->Add(value);
    }
    EXPECT_EQ(RadarUtil::EnhanceOrbitStateVectors(day, day + step, input, output, 1), S_OK);
    // One step of margin on both sides of the two inputs gives the times -1, 0, 1 and 2, sorted
    // although the input was not.
    ASSERT_EQ(output.size(), 4);
    double time, place, speed;
    output[3]->get_Element(0, &time);
    output[3]->get_Element(3, &place);
    output[3]->get_Element(6, &speed);
    EXPECT_NEAR(time, day + 2 * step, 1e-9);
    EXPECT_NEAR(speed, 2, 1e-6);
    EXPECT_NEAR(place, 15, 1e-4);  // 10 s between 1 and 2 m/s
    input[0]->put_Element(0, NAN);
    EXPECT_EQ(RadarUtil::EnhanceOrbitStateVectors(day, day + step, input, output, 1), E_FAIL);
    // A failed call leaves the earlier output untouched.
    EXPECT_EQ(output.size(), 4);
}

TEST(VariantToTime, readsDaysAndDates) {
    // Numbers, also those written as text, count days: 1.5 * 86400 = 129600 seconds. Dates count
    // from 1858-11-17, the start of the modified Julian date.
    const struct { Variant value; double seconds; } cases[] = {{1.5, 129600}, {L"1.5", 129600}, {L"", 0}, {L"1858-11-17T00:00:01", 1}};
    for (const auto& c : cases) {
        double seconds = NAN;
        EXPECT_EQ(RadarUtil::VariantToTime(c.value, &seconds), S_OK);
        EXPECT_NEAR(seconds, c.seconds, 1e-6);
    }
    double seconds;
    EXPECT_EQ(RadarUtil::VariantToTime(Variant(), &seconds), E_FAIL);
    EXPECT_EQ(RadarUtil::VariantToTime(L"yesterday", &seconds), E_FAIL);
}

struct Bursts : testing::Test {
    TemporaryFolder folder;
    ComPtr<IRasterDataset> dataset = makeFile(folder / "image.tif");

    // Describes three bursts that start at 0, 2.8 and 5.6 s. With 1500 rows of 0.002 s a burst
    // lasts 3 s, so neighbours share 0.2 s or 100 lines, and the last one ends at 8.6 s. The
    // assertion leaves only this function when it fails, not the test that called it.
    void write(const wchar_t* rows, const wchar_t* interval) {
        ComPtr<IRadarSupportData> data;
        ASSERT_EQ(RadarUtil::ConstructSupportData(dataset.get(), &data), S_OK);
        const auto support = static_cast<RadarSupportData*>(data.get());
        support->SetText(L"SAR_Product_Burst_Rows", rows);
        support->SetText(L"SAR_Product_FirstLineUtcTime", L"1858-11-17T00:00:00");
        support->SetText(L"SAR_Product_LastLineUtcTime", L"1858-11-17T00:00:08.6");
        support->SetText(L"SAR_Product_AzimuthTimeInterval", interval);
        support->SetJSON(L"SAR_Product_Bursts",
                         LR"([{"azimuthTime": "1858-11-17T00:00:00", "firstValidSample": "-1 5 6", "lastValidSample": "-1 90 91"},
            {"azimuthTime": "1858-11-17T00:00:02.8", "firstValidSample": "", "lastValidSample": ""},
            {"azimuthTime": "1858-11-17T00:00:05.6", "firstValidSample": "7", "lastValidSample": "8"}])");
    }
};

TEST_F(Bursts, turnTimesIntoLines) {
    write(L"1500", L"0.002");
    const RadarUtil::S1Bursts bursts(dataset.get());
    ASSERT_EQ(bursts.GetBurstCount(), 3);
    // Two lists for three bursts: an index into this result is not a burst number.
    EXPECT_THAT(bursts.GetFirstValidSamples(), ElementsAre(ElementsAre(-1, 5, 6), ElementsAre(7)));

    int32_t burst = -1;
    std::vector<double> lines;
    const auto near = [](double line) { return DoubleNear(line, 0.01); };
    EXPECT_EQ(bursts.Lines(3.1, burst, lines), S_OK);
    EXPECT_THAT(lines, ElementsAre(near(1650)));
    EXPECT_EQ(burst, 1);
    // 2.9 s lies in the overlap and yields a line in both bursts, 1450 and 1550. Lines are
    // appended to the vector, never replacing those of earlier calls.
    EXPECT_EQ(bursts.Lines(2.9, burst, lines), S_OK);
    EXPECT_EQ(bursts.Lines(1, burst, lines), S_OK);  // in an earlier burst than before
    EXPECT_THAT(lines, ElementsAre(near(1650), near(1450), near(1550), near(500)));
    EXPECT_EQ(burst, 0);
    EXPECT_EQ(bursts.Lines(99, burst, lines), S_FALSE);

    for (const auto i : {0, 1, 2}) EXPECT_EQ(bursts.ComputeOverlappingLines(i), 100);
    double time = 0, line = 0;
    EXPECT_EQ(bursts.BurstTime(0, time), S_OK);
    // The seam between two bursts is the middle of their overlap, between 2.8 and 3.0 s. The last
    // burst has no successor and runs to its end.
    EXPECT_NEAR(time, 2.9, 1e-6);
    EXPECT_EQ(bursts.BurstTime(2, time), S_OK);
    EXPECT_NEAR(time, 8.6, 1e-6);
    EXPECT_EQ(bursts.Line(3.5, 0, line), S_FALSE);
    // 2.0015 / 0.002 is 1000.75, which shows that the line is rounded and not cut.
    EXPECT_EQ(bursts.Line(2.0015), 1001);

    ComPtr<IPointCollection> points;
    HxCreateInstance(CLSID_Multipoint, points);
    const WKSPoint places[] = {{7, -100}, {8, -1600}, {9, 10}, {10, -4600}};
    ASSERT_EQ(points->SetPoints(4, places), S_OK);
    EXPECT_EQ(bursts.Transform(points.get()), S_OK);
    WKSPoint moved[4];
    points->QueryPoints(0, 4, moved);
    EXPECT_EQ(moved[1].x, 8);
    EXPECT_THAT((std::vector{moved[0].y, moved[1].y, moved[2].y, moved[3].y}), ElementsAre(near(-100), near(-1500), near(10), near(-4400)));
}

TEST_F(Bursts, refuseWhatTheyDoNotHold) {
    ComPtr<IPointCollection> points;
    HxCreateInstance(CLSID_Multipoint, points);
    const auto refuses = [&](const RadarUtil::S1Bursts& bursts, int32_t burst) {
        // The 5 must survive, as a refused call may not write to its output.
        double value = 5;
        EXPECT_EQ(bursts.Line(1, burst, value), E_FAIL);
        EXPECT_EQ(bursts.BurstTime(burst, value), E_FAIL);
        EXPECT_EQ(bursts.ComputeOverlappingLines(burst), 0);
        EXPECT_EQ(value, 5);
    };
    write(L"1500", L"0.002");
    for (const auto burst : {-1, 3}) refuses(RadarUtil::S1Bursts(dataset.get()), burst);
    // Without rows or without a line interval no time can be turned into a line, so even burst 0
    // is refused.
    for (const auto& [rows, interval] : {std::pair{L"0", L"0.002"}, {L"1500", L"0"}}) {
        write(rows, interval);
        const RadarUtil::S1Bursts bursts(dataset.get());
        refuses(bursts, 0);
        EXPECT_EQ(bursts.Transform(points.get()), E_FAIL);
    }
    EXPECT_EQ(RadarUtil::S1Bursts(nullptr).Transform(points.get()), E_FAIL);
    EXPECT_EQ(RadarUtil::S1Bursts(nullptr).Initialize(makeDataset().get()), E_INVALIDARG);
}

}
