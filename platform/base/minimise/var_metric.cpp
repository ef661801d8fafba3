/*
 * Seeks the lowest value of a function whose variables have limits. Three entry points wrap their
 * ways to get a value, a gradient and an inverse curvature in two callbacks, then hand over to one
 * shared class. That class applies the limits, evaluates the start and repeats: a direction from
 * inverse curvature times gradient, a line search along it, and an update of the inverse from what
 * the step showed. Position, value, gradient and inverse must fit each other after each step,
 * since the next direction is made from them.
 */
#include "base/minimise/var_metric.h"

// GCC 12 sees uninitialized values where Eigen has none.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/minimise/line_search.h"

using Eigen::MatrixXd;
using Eigen::VectorXd;

namespace {

/// A start may lie this far beyond a limit, and is brought back.
constexpr double kBeyond = 0.01;
/// Of the largest curvature, the least that any direction counts with.
constexpr double kFlattest = 0.01;

using Indices = std::vector<Eigen::Index>;

/// What the ways to know a function differ in.
struct Function {
    std::function<double(const VectorXd& x, VectorXd& gradient)> evaluate;
    /// The inverse of the curvature where only these variables move; 0 for the others.
    std::function<MatrixXd(const VectorXd& x, const Indices& free)> inverseCurvature;
    bool knowsCurvature = false;  ///< everywhere, so that a long step is best followed by a new look
};

/// Curvatures count upwards, also where the function bends down or hardly bends: then every step leads down.
MatrixXd inverseUpwards(const MatrixXd& curvature) {
    // The solver reads the lower triangle alone, so the curvature has to be symmetric; it needs at
    // least one row.
    const Eigen::SelfAdjointEigenSolver<MatrixXd> solver(curvature);
    const VectorXd sizes = solver.eigenvalues().cwiseAbs();
    const double largest = sizes.maxCoeff();
    // A curvature of zero can't be inverted; the identity gives the plain downhill direction.
    if (!(largest > 0)) return MatrixXd::Identity(curvature.rows(), curvature.cols());
    // Eigenvalues 4, -2 and 0.01 have the sizes 4, 2 and 0.01. The least allowed is 0.01 * 4 =
    // 0.04, so the inverse gets 0.25, 0.5 and 25, where a nearly flat direction would otherwise
    // get a huge step.
    const VectorXd inverse = sizes.cwiseMax(kFlattest * largest).cwiseInverse();
    return solver.eigenvectors() * inverse.asDiagonal() * solver.eigenvectors().transpose();
}

// Good for one run, as counters and learnt curvature aren't reset. The settings and the function
// are kept by reference and have to outlive it. A held variable has zeros in its row and column of
// m_inverse, so no direction moves it.
class Minimisation {
 public:
    Minimisation(TvarMetric& settings, const Function& function, std::span<double> x)
        : m_settings(settings),
          m_function(function),
          m_result(x),
          m_x(Eigen::Map<VectorXd>(x.data(), std::ssize(x))),
          m_gradient(VectorXd::Zero(m_x.size())),
          m_lower(VectorXd::Constant(m_x.size(), -kInfinity)),
          m_upper(VectorXd::Constant(m_x.size(), kInfinity)),
          m_hold(x.size(), Hold::None) {}

    // The limits come first because they may move the start, and value and gradient must belong to
    // the moved place. A start outside is still evaluated, and its value returned.
    double run(std::span<const TvarLimit> limits, size_t equalities) {
        const bool isInside = takeLimits(limits, equalities);
        m_value = m_function.evaluate(m_x, m_gradient);
        m_settings.status = isInside ? search() : TvarMetric::Status::OutsideLimits;
        std::copy_n(m_x.data(), m_x.size(), m_result.data());
        return m_value;
    }

 private:
    static constexpr double kInfinity = std::numeric_limits<double>::infinity();
    enum class Hold : uint8_t { None, Lower, Upper, Always };
    using Status = TvarMetric::Status;

    /// False when the start lies beyond them.
    bool takeLimits(std::span<const TvarLimit> limits, size_t equalities) {
        // The equalities stand first in the list. Of several limits on one side the tightest
        // stays: upper ones of 5 and 3 leave 3.
        for (size_t i = 0; i < limits.size(); ++i) {
            const auto& [value, variable, isUpper] = limits[i];
            if (i < equalities) {
                m_x[variable] = value;
                m_hold[static_cast<size_t>(variable)] = Hold::Always;
            } else if (isUpper) {
                m_upper[variable] = std::min(m_upper[variable], value);
            } else {
                m_lower[variable] = std::max(m_lower[variable], value);
            }
        }
        for (Eigen::Index i = 0; i < m_x.size(); ++i) {
            if (hold(i) == Hold::Always) continue;
            // With a lower limit of 0, a start at -0.005 is moved to 0, and one at -0.02 is
            // refused.
            if (m_x[i] <= m_lower[i] - kBeyond || m_x[i] >= m_upper[i] + kBeyond) return false;
            m_x[i] = within(i, m_x[i]);
        }
        return true;
    }
    double within(Eigen::Index i, double x) const {
        return hold(i) == Hold::Always ? x : std::min(std::max(x, m_lower[i]), m_upper[i]);
    }
    Hold& hold(Eigen::Index i) { return m_hold[static_cast<size_t>(i)]; }
    Hold hold(Eigen::Index i) const { return m_hold[static_cast<size_t>(i)]; }

    // A break from the inner loop drops the learnt curvature and starts a new round, since a poor
    // inverse may be all that stops progress. A round that gained less than counts is the last. A
    // tolerance of 1e-5 makes level about 3.2e-4, for gradients, and counts 1.25e-7, for values.
    Status search() {
        const double level = std::sqrt(m_settings.functionTolerance) / 10;
        const double counts = m_settings.functionTolerance / 80;
        if (isAtFloor()) return Status::ReachedFloor;

        const auto restarts = std::min<Eigen::Index>(m_x.size(), 20);
        for (Eigen::Index restart = 0; restart <= restarts; ++restart) {
            const double before = m_value;
            lookAnew();
            for (;;) {
                const auto [eager, force] = mostEagerToLeave();
                // Both must be small: the pull of held variables away from their limits and the
                // gradient of the free ones. A push against a limit doesn't count.
                if (force < level && freeGradient() < level) return Status::Converged;
                const VectorXd direction = -(m_inverse * m_gradient);
                const double length = direction.norm();
                // A held variable has to pull at least twice as hard as the free ones still want
                // to move, so that these settle first. A pull of 0.5 waits at a length of 0.3 and
                // wins at 0.2. Then the direction is made again with it.
                if (eager >= 0 && force / 2 >= length) {
                    release(eager);
                    continue;
                }
                if (!(length >= level / 20)) break;

                const double start = m_value;
                const Step step = go(direction, length);
                const double fall = start - m_value;
                if (isAtFloor()) return Status::ReachedFloor;
                // The direction is made again without the variable now held. Steps without gain
                // are counted, or variables could be held and released in turn for ever.
                if (step == Step::ToLimit && (fall > 0 || ++m_idle <= m_x.size())) continue;
                if (++m_iterations >= m_settings.maxIterations && !isWorthMore(start, fall))
                    return Status::Iterations;
                if (!(fall > counts)) break;
                m_idle = 0;
                // After a fall from 10 to 7, say, the curvature of the old place tells little
                // about the new one.
                const bool isFar = m_function.knowsCurvature && fall >= 0.2 * std::abs(start);
                if (step == Step::Astray || isFar) lookAnew();
            }
            if (!(before - m_value >= counts)) break;
        }
        return Status::NoProgress;
    }

    bool isAtFloor() const { return m_value < m_settings.floor + m_settings.functionTolerance; }
    /// The number of iterations is no hard end: steps that still achieve their share go on.
    bool isWorthMore(double start, double fall) const {
        // With 100 iterations and a value of 50, a step has to gain more than 0.5 to go on.
        const auto iterations = static_cast<double>(std::max<uint64_t>(m_settings.maxIterations, 1));
        return fall > std::max(m_settings.functionTolerance / 80, std::abs(start) / iterations);
    }

    /// Forgets what was learnt of the curvature. What lies at a limit is held there.
    void lookAnew() {
        Indices free;
        for (Eigen::Index i = 0; i < m_x.size(); ++i) {
            if (hold(i) == Hold::Always) continue;
            hold(i) = m_x[i] <= m_lower[i] ? Hold::Lower : m_x[i] >= m_upper[i] ? Hold::Upper : Hold::None;
            // In rising order, which minimizeNewton() needs to cut the list into blocks.
            if (hold(i) == Hold::None) free.push_back(i);
        }
        m_inverse = m_function.inverseCurvature(m_x, free);
    }

    double freeGradient() const {
        double sum = 0;
        for (Eigen::Index i = 0; i < m_x.size(); ++i)
            if (hold(i) == Hold::None) sum += m_gradient[i] * m_gradient[i];
        return std::sqrt(sum);
    }
    /// Of the variables at a limit, the one that would lower the function most by leaving it; -1 when none would.
    std::pair<Eigen::Index, double> mostEagerToLeave() const {
        std::pair<Eigen::Index, double> best = {-1, 0};
        for (Eigen::Index i = 0; i < m_x.size(); ++i) {
            // Above 0 the function falls from the limit into the permitted range: a gradient of -3
            // at a lower limit gives 3.
            const double force = hold(i) == Hold::Lower   ? -m_gradient[i]
                                 : hold(i) == Hold::Upper ? m_gradient[i]
                                                          : 0;
            if (force > best.second && m_lower[i] < m_upper[i]) best = {i, force};
        }
        return best;
    }

    // Its row and column are 0 until now, so it starts with its own curvature and no tie to the
    // others; learn() adds those.
    void release(Eigen::Index i) {
        hold(i) = Hold::None;
        m_inverse(i, i) = m_function.inverseCurvature(m_x, {i})(i, i);
    }
    /// The curvature of the others stays what it is, its inverse doesn't.
    void holdAt(Eigen::Index i, Hold limit) {
        hold(i) = limit;
        const VectorXd column = m_inverse.col(i);
        // The curvature [1 -1; -1 2] has the inverse [2 1; 1 1]. Holding the second variable
        // leaves 2 - 1 * 1 / 1 = 1 for the first, the inverse of its own curvature. Clearing the
        // row and column alone would leave 2, and a step twice as long.
        if (column[i] > 0) m_inverse -= column * column.transpose() / column[i];
        m_inverse.row(i).setZero();
        m_inverse.col(i).setZero();
    }

    enum class Step {
        Inside,
        ToLimit,
        Astray,  ///< the function bends down along it, which tells nothing of where to go next
    };

    Step go(const VectorXd& direction, double length) {
        Eigen::Index blocking = -1;
        double toLimit = kInfinity;
        for (Eigen::Index i = 0; i < m_x.size(); ++i) {
            if (hold(i) != Hold::None || direction[i] == 0) continue;
            const double reach = ((direction[i] > 0 ? m_upper[i] : m_lower[i]) - m_x[i]) / direction[i];
            if (reach < toLimit) toLimit = reach, blocking = i;
        }
        // Steps count in multiples of direction, so distances are divided by its length: an
        // initial step of 0.25 at a length of 2 becomes 0.125.
        LineRange range = {.first = std::min(1.0, m_settings.initialStep / length),
                           .shortest = m_settings.stepTolerance / length,
                           .floor = m_settings.floor,
                           .levelled = m_settings.strictLineSearch ? 0.01 : 0.1};
        // Without a limit ahead, longest stays infinite and maxStep has no say.
        if (blocking >= 0) range.longest = std::min(toLimit, m_settings.maxStep / length);

        m_isAstray = false;
        const LinePoint start = {0, m_value, m_gradient.dot(direction)};
        // The line search needs a start that slopes down. A limit nearer than the shortest step
        // gets no search, yet its variable is held below.
        const double taken =
            range.longest >= range.shortest && start.slope < 0 ? follow(direction, range, start) : 0;
        if (blocking >= 0 && taken >= toLimit - range.shortest) {
            const bool isUpper = direction[blocking] > 0;
            const double limit = isUpper ? m_upper[blocking] : m_lower[blocking];
            // Close to the limit counts as there; the last bit of the way needs a new value and
            // gradient.
            if (m_x[blocking] != limit) {
                m_x[blocking] = limit;
                m_value = m_function.evaluate(m_x, m_gradient);
            }
            holdAt(blocking, isUpper ? Hold::Upper : Hold::Lower);
            return Step::ToLimit;
        }
        return m_isAstray ? Step::Astray : Step::Inside;
    }

    double follow(const VectorXd& direction, const LineRange& range, const LinePoint& start) {
        VectorXd x, gradient = m_gradient;
        double last = 0;
        const auto at = [&](double step) {
            x = m_x + step * direction;
            for (Eigen::Index i = 0; i < x.size(); ++i) x[i] = within(i, x[i]);  // rounding
            const double value = m_function.evaluate(x, gradient);
            last = step;
            return LinePoint{step, value, gradient.dot(direction)};
        };
        const LinePoint found = searchLine(range, start, at);
        if (!(found.value < start.value)) return 0;
        // The line search may choose an earlier try than its last; x and gradient then have to be
        // made for that place again.
        if (found.step != last) at(found.step);

        // The differences need the old place and gradient, so this comes before they are replaced.
        m_isAstray = !learn(x - m_x, gradient - m_gradient);
        m_x = x;
        m_gradient = gradient;
        m_value = found.value;
        if (m_settings.postLineAction) m_settings.postLineAction({m_x.data(), m_result.size()});
        return found.step;
    }

    /// What the change of the gradient along a step tells of the curvature. False when the function bends down there.
    bool learn(const VectorXd& step, const VectorXd& change) {
        const double bend = step.dot(change);
        if (!(bend > 0)) return false;
        const VectorXd expected = m_inverse * change;
        // The BFGS update, after which the inverse times the change gives the step. With one
        // variable, an inverse of 1, a step of 0.5 and a change of 2, bend is 1 and expected 2: 1
        // + 0.25 * 5 - 2 = 0.25, which is 0.5 / 2. A bend above 0 keeps the next direction
        // downhill.
        m_inverse += step * step.transpose() * ((1 + change.dot(expected) / bend) / bend) -
                     (expected * step.transpose() + step * expected.transpose()) / bend;
        return true;
    }

    TvarMetric& m_settings;
    const Function& m_function;
    std::span<double> m_result;
    VectorXd m_x, m_gradient, m_lower, m_upper;
    std::vector<Hold> m_hold;
    MatrixXd m_inverse;
    double m_value = 0;
    uint64_t m_iterations = 0;
    Eigen::Index m_idle = 0;  ///< limits met in a row without any gain
    bool m_isAstray = false;  ///< the last step was
};

/// What a part of the matrix that concerns these variables alone makes of the whole.
void place(MatrixXd& whole, const Indices& variables, const MatrixXd& part) {
    for (size_t i = 0; i < variables.size(); ++i)
        for (size_t j = 0; j < variables.size(); ++j)
            whole(variables[i], variables[j]) =
                part(static_cast<Eigen::Index>(i), static_cast<Eigen::Index>(j));
}

std::span<const double> all(const VectorXd& v) {
    return {v.data(), static_cast<size_t>(v.size())};
}
template <class Matrix>
std::span<double> all(Matrix& m) {
    return {m.data(), static_cast<size_t>(m.size())};
}

using RowMatrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

}  // namespace

// The inverse starts as a diagonal of squared scales: a scale of 3 gives 9, and a first direction
// nine times as long in that variable.
double TvarMetric::minimizeVariableMetric(std::span<const TvarLimit> limits, size_t equalities,
                                          std::span<double> x, const Evaluate& evaluate,
                                          std::span<const double> scales) {
    const Function function = {
        .evaluate = [&](const VectorXd& at, VectorXd& gradient) { return evaluate(all(at), all(gradient)); },
        .inverseCurvature =
            [&](const VectorXd& at, const Indices& free) {
                MatrixXd inverse = MatrixXd::Zero(at.size(), at.size());
                for (const Eigen::Index i : free) {
                    const double scale = scales.empty() ? 1 : scales[static_cast<size_t>(i)];
                    inverse(i, i) = scale * scale;
                }
                return inverse;
            }};
    return Minimisation(*this, function, x).run(limits, equalities);
}

double TvarMetric::minimizeNewton(std::span<const TvarLimit> limits, size_t equalities, std::span<double> x,
                                  std::span<const size_t> blocks, const EvaluateHessian& evaluate) {
    const auto valueAndGradient = [&](const VectorXd& at, VectorXd& gradient) {
        return evaluate(all(at), all(gradient), {});
    };
    const auto inverseCurvature = [&](const VectorXd& at, const Indices& free) {
        VectorXd gradient(at.size());
        RowMatrix hessian = RowMatrix::Zero(at.size(), at.size());
        evaluate(all(at), all(gradient), all(hessian));
        MatrixXd inverse = MatrixXd::Zero(at.size(), at.size());
        auto next = free.begin();
        Eigen::Index end = 0;
        for (size_t block = 0; next != free.end(); ++block) {
            // With blocks of 2 and 3 among six variables, the free ones 0, 3 and 5 fall into {0},
            // {3} and {5}: what lies beyond the last block forms one more. Without sizes,
            // everything is one block.
            end = block < blocks.size() ? end + static_cast<Eigen::Index>(blocks[block]) : at.size();
            const auto first = next;
            next = std::lower_bound(first, free.end(), end);
            const Indices part(first, next);
            if (!part.empty()) place(inverse, part, inverseUpwards(hessian(part, part)));
        }
        return inverse;
    };
    const Function function = {valueAndGradient, inverseCurvature, true};
    return Minimisation(*this, function, x).run(limits, equalities);
}

double TvarMetric::minimizeLeastSquares(std::span<const TvarLimit> limits, size_t equalities,
                                        std::span<double> x, size_t residuals,
                                        const EvaluateResiduals& evaluate) {
    const auto count = static_cast<Eigen::Index>(residuals);
    // Both lambdas share these buffers, and each look() overwrites them, so they are read straight
    // after it.
    VectorXd residual(count), upper(count * (count + 1) / 2);
    RowMatrix jacobian(std::ssize(x), count);
    const auto look = [&](const VectorXd& at) {
        return evaluate(all(at), all(residual), all(upper), all(jacobian));
    };
    const auto valueAndGradient = [&](const VectorXd& at, VectorXd& gradient) {
        const double value = look(at);
        gradient = jacobian * residual;
        return value;
    };
    const auto inverseCurvature = [&](const VectorXd& at, const Indices& free) {
        look(at);
        MatrixXd weights(count, count);
        // For three residuals, upper holds (0,0), (0,1), (0,2), (1,1), (1,2) and (2,2), in this
        // order.
        for (Eigen::Index i = 0, next = 0; i < count; ++i)
            for (Eigen::Index j = i; j < count; ++j) weights(i, j) = weights(j, i) = upper[next++];
        const MatrixXd rows = jacobian(free, Eigen::all);
        MatrixXd inverse = MatrixXd::Zero(at.size(), at.size());
        if (!free.empty()) place(inverse, free, inverseUpwards(rows * weights * rows.transpose()));
        return inverse;
    };
    const Function function = {valueAndGradient, inverseCurvature, true};
    return Minimisation(*this, function, x).run(limits, equalities);
}
