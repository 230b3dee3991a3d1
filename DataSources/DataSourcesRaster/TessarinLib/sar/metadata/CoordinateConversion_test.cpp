/*
 * Checks the derived slant-to-ground polynomial against known numbers, and the rules by which a
 * record becomes valid. Both tests build one record step by step, so each expectation depends on
 * the calls above it.
 */
#include "sar/metadata/CoordinateConversion.h"
#include <gmock/gmock.h>
#include <limits>
#include "sar/foundation/MathUtils.h"

inline namespace tessarin {

using testing::ElementsAre;
using testing::DoubleNear;

TEST(CoordinateConversion, derivesGroundRange) {
    CoordinateConversion record;
    // Neither an origin nor coefficients are set yet, so there is nothing to fit.
    EXPECT_FALSE(record.BuildSR2GRCoefficients(50000, 500));
    record.SetGroundRangeOrigin(0);
    for (const auto coefficient : {800000.0, 0.5, 1e-6}) record.AddGR2SRCoefficient(coefficient);
    for (const auto step : {0.0, -1.0}) EXPECT_FALSE(record.BuildSR2GRCoefficients(50000, step));
    // The refused steps must not have left any coefficients behind.
    EXPECT_TRUE(record.GetSR2GRCoefficients().empty());
    ASSERT_TRUE(record.BuildSR2GRCoefficients(50000, 500));
    // At the ground range origin 0 only the constant term remains: 800000.
    EXPECT_EQ(record.GetSlantRangeOrigin(), 800000);
    // The slope of slant range grows from 0.5 at the origin to 0.5 + 2 * 1e-6 * 50000 = 0.6, so
    // the fitted linear term lies just below 1 / 0.5 = 2 and the square term is negative.
    EXPECT_THAT(record.GetSR2GRCoefficients(), ElementsAre(0, DoubleNear(1.98636957, 2e-6), DoubleNear(-6.18587482e-6, 7e-12)));
}

TEST(CoordinateConversion, isValidWhenComplete) {
    CoordinateConversion record;
    // Each call has to return false for the next one to run, so all four are tested.
    EXPECT_FALSE(record.SetSlantRangeTime(1e-15) || record.SetAzimuthTime("") || record.SetAzimuthTime("soon")
                 || record.AddGR2SRCoefficient(NAN));
    EXPECT_TRUE(record.SetSlantRangeTime(2e-15) && record.SetSlantRangeOrigin(800000) && record.SetGroundRangeOrigin(0));
    EXPECT_TRUE(record.AddGR2SRCoefficient(1) && record.AddGR2SRCoefficient(std::numeric_limits<double>::infinity())
                && record.AddSR2GRCoefficient(1));
    EXPECT_TRUE(record.SetAzimuthTime("2021-03-04T12:00:00"));
    // Two coefficients one way and one the other: incomplete until the next line evens them out.
    EXPECT_FALSE(record.IsValid());
    record.AddSR2GRCoefficient(2);
    EXPECT_TRUE(record.IsValid());
    // The refused empty text keeps the old date. Noon is half a day, hence the .5.
    EXPECT_FALSE(record.SetAzimuthTime("") || record.GetAzimuthTimeMJD() != 59277.5);
}

}
