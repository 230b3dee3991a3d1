// Surfaces f(x, y) as weighted sums of basis terms. Programs fit them to the tie points of an image; this library only evaluates them.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class FXY {  // a term of two variables
public:
    virtual ~FXY() = default;
    virtual double Evaluate(double x, double y) const = 0;
};

class FX {  // a term of one variable
public:
    virtual ~FX() = default;
    virtual double Evaluate(double x) const = 0;
};

namespace Functions {

constexpr double power(double x, int exponent) { return exponent == 0 ? 1 : x * power(x, exponent - 1); }

template <int I, int J> class PowerXY final : public FXY {
    double Evaluate(double x, double y) const override { return power(x, I) * power(y, J); }
};
template <int I> class PowerX final : public FX {
    double Evaluate(double x) const override { return power(x, I); }
};

using FXY_1 = PowerXY<0, 0>;
using FXY_X = PowerXY<1, 0>;     using FXY_Y = PowerXY<0, 1>;
using FXY_X2 = PowerXY<2, 0>;    using FXY_XY = PowerXY<1, 1>;    using FXY_Y2 = PowerXY<0, 2>;
using FXY_X3 = PowerXY<3, 0>;    using FXY_X2Y = PowerXY<2, 1>;   using FXY_XY2 = PowerXY<1, 2>;   using FXY_Y3 = PowerXY<0, 3>;
using FXY_X4 = PowerXY<4, 0>;    using FXY_X3Y = PowerXY<3, 1>;   using FXY_X2Y2 = PowerXY<2, 2>;  using FXY_XY3 = PowerXY<1, 3>;
using FXY_Y4 = PowerXY<0, 4>;
using FXY_X4Y = PowerXY<4, 1>;   using FXY_X3Y2 = PowerXY<3, 2>;  using FXY_X2Y3 = PowerXY<2, 3>;  using FXY_XY4 = PowerXY<1, 4>;
using FXY_X4Y2 = PowerXY<4, 2>;  using FXY_X3Y3 = PowerXY<3, 3>;  using FXY_X2Y4 = PowerXY<2, 4>;
using FXY_X4Y3 = PowerXY<4, 3>;  using FXY_X3Y4 = PowerXY<3, 4>;
using FXY_X4Y4 = PowerXY<4, 4>;
using FX_1 = PowerX<0>;  using FX_X = PowerX<1>;  using FX_X2 = PowerX<2>;  using FX_X3 = PowerX<3>;  using FX_X4 = PowerX<4>;

}

// A surface: its terms, and a coefficient for each.
class TESSARIN_API FXYSum {
public:
    using Terms = std::vector<const FXY*>;

    // Standard lists of terms. The lists and terms exist until the process ends.
    struct TESSARIN_API StandardTerms {
        Terms linear, bilinear, quadric, biquadric, cubic, bicubic, fullQuartic, upToX4Y4;
        static const StandardTerms& get();
    };

    class Linear;
    class BiLinear;
    class Quadric;
    class BiQuadric;
    class Cubic;
    class BiCubic;

    FXYSum(const Terms* terms, int32_t degree);  // keeps the pointer; throws std::invalid_argument without terms
    virtual ~FXYSum() = default;

    virtual double Evaluate(double x, double y) const;  // NaN unless every term has a coefficient
    virtual double GetSecondFitStatistic() const { return fitStatistics.size() > 1 ? fitStatistics[1] : NAN; }
    virtual int32_t GetDegree() const { return degree; }
    virtual double GetFirstFitStatistic() const { return fitStatistics.empty() ? NAN : fitStatistics[0]; }

    const Terms& GetTerms() const { return *terms; }

    // Set by programs that fit the surface: coefficients in the order of the terms, and statistics of the fit.
    std::vector<double> coefficients, fitStatistics;

private:
    const Terms* terms;
    int32_t degree;
};

class TESSARIN_API FXYSum::Linear : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };
class TESSARIN_API FXYSum::BiLinear : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };
class TESSARIN_API FXYSum::Quadric : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };
class TESSARIN_API FXYSum::BiQuadric : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };
class TESSARIN_API FXYSum::Cubic : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };
class TESSARIN_API FXYSum::BiCubic : public FXYSum { public: using FXYSum::FXYSum; double Evaluate(double x, double y) const override; };

}
