// Statistical distributions and regressions.
#pragma once
#include <string>
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API double zProb(double z, int tail);  // tail 0: P(X <= z), 2: two-sided, others: P(X > |z|)
TESSARIN_API double tProb(double t, int freedom, int tail);
TESSARIN_API double Gamma(double x);
TESSARIN_API double IncompleteGammaFunction(double a, double x);  // the lower one, not normalised
TESSARIN_API double chisqrProb(int32_t freedom, double x);  // P(X > x)
TESSARIN_API double chisqrValue(double p, int freedom);  // the x with P(X > x) = p
TESSARIN_API double PValueFTest(double f, double freedom1, double freedom2);  // P(F > f)
TESSARIN_API double BetaFunction(double a, double b);
TESSARIN_API double IncompleteBetaFunction(double x, double a, double b);  // normalised: 0 to 1
TESSARIN_API double LentzFunction(int32_t terms, double x, double a, double b);  // the continued fraction of the incomplete beta function
// Least squares: the result is "Slope" and "Intercept". E_FAIL for fewer points than unknowns.
TESSARIN_API HRESULT LinearRegression(const std::vector<double>& x, const std::vector<double>& y,
                                      std::vector<std::pair<std::string, double>>& result);
// x: in days. Adds "Harmonic_sin_1", "Harmonic_cos_1" and so on, with periods of a year, half a year, a third of a year.
TESSARIN_API HRESULT HarmonicRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t harmonics,
                                        std::vector<std::pair<std::string, double>>& result);
}

}
