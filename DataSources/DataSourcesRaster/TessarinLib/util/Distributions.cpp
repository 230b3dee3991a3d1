/*
 * Provides probabilities for statistical tests, the gamma and beta functions behind them, and
 * least-squares regression. zProb and tProb compute one tail and let tailProbability derive the
 * requested one; PValueFTest reduces to IncompleteBetaFunction. LinearRegression is
 * HarmonicRegression without harmonics, and regress solves the system for both. With Policy, Boost
 * reports domain and overflow errors through the returned value, not by exceptions.
 */
#include "util/Distributions.h"
#include <boost/math/distributions/students_t.hpp>
#include <boost/math/special_functions/beta.hpp>
#include <boost/math/special_functions/gamma.hpp>
#include <cmath>
#include <numbers>
#include <opencv2/core.hpp>

inline namespace tessarin {

namespace {

namespace math = boost::math;
using Policy = math::policies::policy<math::policies::domain_error<math::policies::ignore_error>,
                                      math::policies::overflow_error<math::policies::ignore_error>,
                                      math::policies::evaluation_error<math::policies::ignore_error>,
                                      math::policies::promote_double<false>>;  // long doubles take ten times as long

double tailProbability(double upper, bool isPositive, int tail) {
    return tail == 0 ? (isPositive ? 1 - upper : upper) : tail == 2 ? 2 * upper : upper;
}

// Each observation becomes a row of the design matrix, and fill must write exactly columns values
// into it. At least as many observations as unknowns are required. The singular value
// decomposition also copes with linearly dependent columns.
template <class Row>
HRESULT regress(const std::vector<double>& x, const std::vector<double>& y, int columns, Row&& fill, cv::Mat1d& solution) {
    if (x.size() != y.size()) return E_INVALIDARG;
    if (x.size() < size_t(columns)) return E_FAIL;
    cv::Mat1d design(int(x.size()), columns), values(int(y.size()), 1);
    for (int i = 0; i < design.rows; ++i) {
        fill(x[size_t(i)], design[i]);
        values(i) = y[size_t(i)];
    }
    return cv::solve(design, values, solution, cv::DECOMP_SVD) ? S_OK : E_FAIL;
}
}

namespace RasterUtil {

double zProb(double z, int tail) {  // AS 66, Applied Statistics
    const double u = std::abs(z), y = u * u / 2;
    double q = 0;
    // The tail is cut to 0 here, so tail 0 returns exactly 1 or 0.
    if (u > 7) q = 0;
    else if (u <= 1.28)
        q = 0.5
            - u
                  * (0.398942280444
                     - 0.39990348504 * y / (y + 5.75885480458 - 29.8213557808 / (y + 2.62433121679 + 48.6959930692 / (y + 5.92885724438))));
    else
        q = 0.398942280385 * std::exp(-y)
            / (u - 3.8052e-8
               + 1.00000615302
                     / (u + 0.000398064794
                        + 1.98615381364
                              / (u - 0.151679116635
                                 + 5.29330324926
                                       / (u + 4.8385912808 - 15.1508972451 / (u + 0.742380924027 + 30.789933034 / (u + 3.99019417011))))));
    return tailProbability(q, z >= 0, tail);
}

double tProb(double t, int freedom, int tail) {
    // By symmetry, the cumulative probability at -|t| is the upper tail. It keeps its digits where
    // 1 - cdf would lose them.
    return tailProbability(cdf(math::students_t_distribution<double, Policy>(freedom), -std::abs(t)), t > 0, tail);
}

double Gamma(double x) {  // Spouge's approximation
    constexpr int a = 20;
    double sum = 2.506628274631, factorial = 1;
    for (int k = 1; k < a; ++k) {
        // factorial carries the alternating sign as well: 1, -1, 2, -6 for k = 1 to 4.
        if (k > 1) factorial *= -(k - 1);
        sum += std::pow(a - k, k - 0.5) * std::exp(a - k) / factorial / (x + k);
    }
    return std::pow(x + a, x + 0.5) * std::exp(-(x + a)) / x * sum;
}

// The lower function, not divided by Gamma(a): for a = 3 and large x it approaches 2, not 1.
double IncompleteGammaFunction(double a, double x) {
    if (x < 0) return 0;
    return std::isnan(a) ? a : math::tgamma_lower(a, x, Policy());
}

double chisqrProb(int32_t freedom, double x) {
    if (x < 0 || freedom < 1) return 0;
    // Probability of exceeding x. Two degrees of freedom have a closed form: x = 5.991 gives about
    // 0.05.
    return freedom == 2 ? std::exp(-x / 2) : math::gamma_q(freedom / 2.0, x / 2, Policy());
}

double chisqrValue(double p, int freedom) {
    constexpr double largest = 99999;
    if (p <= 0) return largest;
    if (p >= 1) return 0;
    if (std::isnan(p)) return p;
    double low = 0, high = largest, x = std::min(freedom / std::sqrt(p), largest);
    for (bool isNarrow = false; !isNarrow;) {
        (p > chisqrProb(freedom, x) ? high : low) = x;
        isNarrow = high - low <= 1e-6;
        x = (low + high) / 2;
    }
    return x;
}

double PValueFTest(double f, double freedom1, double freedom2) {
    // f = 0 gives x = 1 and the probability 1; a growing f moves both towards 0. For f = 1 and 10
    // degrees of freedom each, the result is 0.5.
    return IncompleteBetaFunction(freedom2 / (freedom1 * std::abs(f) + freedom2), freedom2 / 2, freedom1 / 2);
}

double BetaFunction(double a, double b) {
    if (a <= 0 || b <= 0) return 0;
    return a + b < 100 ? Gamma(a) * Gamma(b) / Gamma(a + b) : math::beta(a, b, Policy());  // the gamma function overflows early
}

// Evaluates the continued fraction of the incomplete beta function from its innermost term
// outwards. Each pass takes in two coefficients, so an odd number of terms is rounded down.
double LentzFunction(int32_t terms, double x, double a, double b) {
    double t = 0;
    for (int32_t m = terms / 2; m >= 1; --m) {
        const double even = m * (b - m) * x / ((a + 2 * m - 1) * (a + 2 * m));
        const double odd = -(a + m - 1) * (a + b + m - 1) * x / ((a + 2 * m - 2) * (a + 2 * m - 1));
        t = odd / (1 + even / (1 + t));
    }
    return 1 / (1 + t);
}

double IncompleteBetaFunction(double x, double a, double b) {
    if (a <= 0 || b <= 0 || x < 1e-30) return 0;
    if (x >= 1) return 1;
    // Comparisons with NaN are false, so a NaN passes the range checks above and is returned here.
    if (std::isnan(x)) return x;
    return x == 0.5 && a == b ? 0.5 : math::ibeta(a, b, x, Policy());
}

HRESULT LinearRegression(const std::vector<double>& x, const std::vector<double>& y, std::vector<std::pair<std::string, double>>& result) {
    return HarmonicRegression(x, y, 0, result);
}

HRESULT HarmonicRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t harmonics,
                           std::vector<std::pair<std::string, double>>& result) {
    constexpr double yearly = 2 * std::numbers::pi / 365.25;
    // The upper limit keeps 2 * harmonics + 2 within the range of an int.
    if (harmonics < 0 || harmonics > 1000000) return E_INVALIDARG;
    cv::Mat1d solution;
    RETURN_IF_FAILED(regress(x, y, 2 * harmonics + 2, [harmonics](double day, double* row) {
        *row++ = day;
        *row++ = 1;
        for (int32_t k = 1; k <= harmonics; ++k) {
            *row++ = std::sin(k * yearly * day);
            *row++ = std::cos(k * yearly * day);
        }
    }, solution));
    // The indices follow the order in which the row was filled: slope, intercept, then sine at 2 *
    // k and cosine at 2 * k + 1. result is replaced only after a successful solution.
    result = {{"Slope", solution(0)}, {"Intercept", solution(1)}};
    for (int32_t k = 1; k <= harmonics; ++k) {
        result.emplace_back("Harmonic_sin_" + std::to_string(k), solution(2 * k));
        result.emplace_back("Harmonic_cos_" + std::to_string(k), solution(2 * k + 1));
    }
    return S_OK;
}
}

}
