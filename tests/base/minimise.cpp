// The minimiser on functions whose lowest places are known.
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>

#include "base/minimise/var_metric.h"

namespace {

using Numbers = std::vector<double>;
using Status = TvarMetric::Status;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// A problem with its answer. A limit holds a value, the index of its variable and whether it is an
// upper one; the first `equalities` of the limits fix their variable to the value instead of
// bounding it.
struct Known {
    const char* name;
    TvarMetric::Evaluate function;
    Numbers start;
    std::vector<TvarLimit> limits;
    size_t equalities;
    Numbers lowest;
    double value;
};

// A narrow curved valley along x[1] = x[0]^2 with its lowest point, 0, at (1, 1). Like the other
// functions here, it returns the value and writes the gradient to g.
double valley(std::span<const double> x, std::span<double> g) {
    const double a = 1 - x[0], b = x[1] - x[0] * x[0];
    g[0] = -2 * a - 400 * x[0] * b;
    g[1] = 200 * b;
    return a * a + 100 * b * b;
}
/// Lowest at -1.3, 3, 0.5, with -10.
double bowl(std::span<const double> x, std::span<double> g) {
    const double lowest[] = {-1.3, 3, 0.5}, steep[] = {1, 30, 0.2};
    double value = -10;
    for (size_t i = 0; i < 3; ++i) {
        const double d = x[i] - lowest[i];
        value += steep[i] * d * d;
        g[i] = 2 * steep[i] * d;
    }
    return value;
}

// At the top, x = 0, the gradient vanishes, so the test starts at 1e-3 to have a direction to go.
double wave(std::span<const double> x, std::span<double> g) {
    g[0] = -std::sin(x[0]);
    return std::cos(x[0]);
}

TEST(Minimise, FindsLowestPlaces) {
    // In the corner, x[0] stops at 0 and x[2] at 1, which costs 1.3^2 + 0.2 * 0.5^2 = 1.74 above
    // -10. With x[1] held at 2, one unit from its best place, the value is -10 + 30 = 20.
    const Known cases[] = {
        {"a bent valley", valley, {-1.2, 1}, {}, 0, {1, 1}, 0},
        {"a limit across the valley", valley, {-1.2, 1}, {{0.5, 0, true}}, 0, {0.5, 0.25}, 0.25},
        {"on from a limit at the start", valley, {0, 0}, {{0, 1, false}, {0, 0, false}}, 0, {1, 1}, 0},
        {"through 0 and on below", bowl, {4, 4, 4}, {}, 0, {-1.3, 3, 0.5}, -10},
        {"down from the top of a wave", wave, {1e-3}, {}, 0, {std::numbers::pi}, -1},
        {"into a corner", bowl, {4, 4, 4}, {{0, 0, false}, {1, 2, false}}, 0, {0, 3, 1}, -8.26},
        {"with a value given", bowl, {4, 4, 4}, {{2, 1, true}, {9, 0, true}}, 1, {-1.3, 2, 0.5}, 20},
        {"a start just beyond its limit", bowl, {4, 4, 4}, {{3.995, 0, true}}, 0, {-1.3, 3, 0.5}, -10},
    };
    for (const Known& known : cases) {
        SCOPED_TRACE(known.name);
        TvarMetric metric;
        metric.functionTolerance = 1e-10;
        Numbers x = known.start;
        const double value = metric.minimizeVariableMetric(known.limits, known.equalities, x, known.function);
        // Close to a minimum the value changes with the square of the distance, so the place can
        // be checked less sharply than the value.
        EXPECT_NEAR(value, known.value, 1e-8);
        EXPECT_THAT(x, testing::Pointwise(testing::DoubleNear(1e-4), known.lowest));
        EXPECT_NE(metric.status, Status::OutsideLimits);
    }
}

TEST(Minimise, TellsHowItEnded) {
    TvarMetric metric;
    Numbers x = {4, 4, 4};
    // The start lies 0.02 beyond the limit and is refused, untouched; 0.005 beyond was still
    // accepted in the test above.
    const TvarLimit beyond[] = {{3.98, 0, true}};
    metric.minimizeVariableMetric(beyond, 0, x, bowl);
    EXPECT_EQ(metric.status, Status::OutsideLimits);
    EXPECT_EQ(x, Numbers({4, 4, 4}));

    metric.floor = 0;
    // The value here is 100 * 0.0001^2 = 1e-6, not quite the floor of 0 but within the tolerance,
    // so the search ends without a step.
    Numbers near = {1, 1.0001};
    metric.minimizeVariableMetric({}, 0, near, valley);
    EXPECT_EQ(metric.status, Status::ReachedFloor);
    EXPECT_EQ(near[1], 1.0001) << "near enough already";

    // The same object serves for the later runs, so the floor has to be taken away or it could end
    // them first.
    metric.floor = -kInfinity;
    metric.maxIterations = 3;
    Numbers far = {-1.2, 1};
    metric.minimizeVariableMetric({}, 0, far, valley);
    EXPECT_EQ(metric.status, Status::Iterations);

    const auto nothing = [](auto, auto) { return 7.0; };
    // Without variables the function is still evaluated once for its value.
    EXPECT_EQ(metric.minimizeVariableMetric({}, 0, {}, nothing), 7);
    EXPECT_EQ(metric.status, Status::Converged);
}

/// A sum over pairs of sin(a) * cos(b) and a weak bowl: many bends up and down, and blocks of two.
double hills(std::span<const double> x, std::span<double> g, std::span<double> h) {
    double value = 0;
    const size_t n = x.size();
    for (size_t i = 0; i < n; i += 2) {
        const double a = x[i], b = x[i + 1];
        value += std::sin(a) * std::cos(b) + 0.1 * (a * a + b * b);
        g[i] = std::cos(a) * std::cos(b) + 0.2 * a;
        g[i + 1] = -std::sin(a) * std::sin(b) + 0.2 * b;
        // The gradient-only search passes an empty h. Otherwise h is an n by n matrix, and just
        // the 2 by 2 blocks on its diagonal are written, as no term links different pairs.
        if (h.empty()) continue;
        h[i * n + i] = h[(i + 1) * n + i + 1] = -std::sin(a) * std::cos(b) + 0.2;
        h[i * n + i + 1] = h[(i + 1) * n + i] = -std::cos(a) * std::sin(b);
    }
    return value;
}

TEST(Minimise, EndsWhereNothingFallsWithinLimits) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> anywhere(-3, 3);
    for (int round = 0; round < 300; ++round) {
        Numbers start(8);
        std::vector<TvarLimit> limits;
        for (int i = 0; i < 8; ++i) {
            const double a = anywhere(random), b = anywhere(random);
            // The middle of the two bounds is a start within the limits.
            start[static_cast<size_t>(i)] = (a + b) / 2;
            // The upper limit of variable i goes to place 2 * i and the lower to 2 * i + 1; the
            // check below relies on this.
            limits.push_back({std::max(a, b), i, true});
            limits.push_back({std::min(a, b), i, false});
        }
        TvarMetric metric;
        metric.functionTolerance = 1e-8;
        Numbers first = start, second = start;
        metric.minimizeVariableMetric(limits, 0, first, [](auto x, auto g) { return hills(x, g, {}); });
        // The sizes match the pairs in hills() and add up to the eight variables.
        const size_t blocks[] = {2, 2, 2, 2};
        metric.minimizeNewton(limits, 0, second, blocks, hills);
        // The two methods may end in different dips, so they are not compared with each other;
        // both results must meet the conditions for a minimum.
        for (const Numbers& x : {first, second}) {
            Numbers g(8);
            hills(x, g, {});
            for (size_t i = 0; i < 8; ++i) {
                const double upper = limits[2 * i].value, lower = limits[2 * i + 1].value;
                ASSERT_GE(x[i], lower);
                ASSERT_LE(x[i], upper);
                // A variable at its upper limit may have a falling slope, since it cannot go
                // further; elsewhere the slope must be nearly 0. The next check is the same for
                // the lower limit.
                ASSERT_TRUE(x[i] == upper || g[i] > -1e-3) << round << " could rise, " << i;
                ASSERT_TRUE(x[i] == lower || g[i] < 1e-3) << round << " could fall, " << i;
            }
        }
    }
}

TEST(Minimise, FitsCurvesByLeastSquares) {
    // 2 * exp(-0.7 t) + 0.3, from its values
    const auto residuals = [](std::span<const double> x, std::span<double> u, std::span<double> w,
                              std::span<double> jacobian) {
        // The value is a sum of squares over ten residuals. u gets its derivatives by residual,
        // and the jacobian holds the residuals' derivatives by parameter, ten entries per
        // parameter in turn.
        double value = 0;
        size_t next = 0;
        for (size_t i = 0; i < 10; ++i) {
            const auto t = static_cast<double>(i), e = std::exp(x[1] * t);
            const double off = x[0] * e + x[2] - (2 * std::exp(-0.7 * t) + 0.3);
            value += off * off;
            u[i] = 2 * off;
            jacobian[i] = e, jacobian[10 + i] = x[0] * t * e, jacobian[20 + i] = 1;
            // Second derivatives by residual, as the upper triangle row by row: 55 entries, with 2
            // on the diagonal because squares do not mix residuals.
            for (size_t j = i; j < 10; ++j) w[next++] = i == j ? 2 : 0;
        }
        return value;
    };
    TvarMetric metric;
    metric.functionTolerance = 1e-14;
    Numbers x = {1, -0.2, 0};
    EXPECT_LT(metric.minimizeLeastSquares({}, 0, x, 10, residuals), 1e-10);
    EXPECT_THAT(x, testing::Pointwise(testing::DoubleNear(1e-4), Numbers({2, -0.7, 0.3})));
    // The free fit wants 0.3 for x[2], so the limit of 0.1 holds it, and it must end there
    // exactly.
    const TvarLimit limit[] = {{0.1, 2, true}};
    x = {1, -0.2, 0};
    metric.minimizeLeastSquares(limit, 0, x, 10, residuals);
    EXPECT_EQ(x[2], 0.1);
}

}  // namespace
