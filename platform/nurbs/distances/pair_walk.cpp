/*
 * Finds the nearest pair of places that a damped Newton descent reaches from the middles of two
 * parts, and drops it where it doesn't count. `nearestFrom` runs a `Walk`: `look` tries a pair
 * and, if it is nearer, stores it with gradient and Hessian, from which `step` proposes the next
 * one. `run` lowers the damping after a success and raises it after a failure. The borders of
 * faces and the reach of the plane play no part in the descent, so they are checked on its result.
 */
#include "nurbs/distances/pair_walk.h"

#include <Eigen/Dense>
#include <algorithm>

namespace nurbs {
namespace {

/// Downhill on half the squared distance between two places, with second derivatives, within the smooth windows around them.
class Walk {
 public:
    Walk(const Part& a, const Part& b, const AcrossPlane* plane)
        : m_parts{&a, &b}, m_plane(plane), m_count(a.span->directions() + b.span->directions()) {
        for (int i = 0, k = 0; i < 2; ++i)
            for (int d = 0; d < m_parts[i]->span->directions(); ++d, ++k) {
                // The parameters of both parts stand in one row, those of `a` first. The bounds
                // are the smooth window of the whole span, so the walk may leave the part it
                // started in, but crosses no crease.
                m_from[k] = m_parts[i]->span->smooth.from[d], m_to[k] = m_parts[i]->span->smooth.to[d];
                m_x[k] = m_parts[i]->place[d];
            }
    }

    Extreme run() {
        double next[4], damping = 0;
        std::copy_n(m_x, 4, next);
        for (int i = 0; i < kMostSteps; ++i) {
            const double before = m_best;
            // A refused try leaves `m_x` and its derivatives alone, so the next step starts from
            // the same place with more damping, at least 1e-4.
            if (look(next)) {
                damping *= 0.1;
                if (before - m_best <= 1e-16 * m_best) break;
            } else if ((damping = std::max(10 * damping, 1e-4)) > kMostDamping) {
                break;
            }
            if (!step(damping, next)) break;
        }
        Extreme found;
        found.distance = length(m_places[0] - m_places[1]);
        const int first = m_parts[0]->span->directions();
        std::copy_n(m_x, first, found.at[0]);
        std::copy_n(m_x + first, m_count - first, found.at[1]);
        for (int i = 0; i < 2; ++i) std::copy_n(m_places[i].data(), 3, found.places[i]);
        return found;
    }

 private:
    static constexpr int kMostSteps = 40;
    static constexpr double kMostDamping = 1e8;
    static constexpr double kIntoPlane = 1e5;  ///< how much more the way out of the plane weighs

    /// True, and there we are, where it is nearer.
    bool look(const double* x) {
        // Order 2 on a surface gives 18 doubles: the point, two first and three second
        // derivatives. A line fills 9.
        double values[2][18] = {};
        const int first = m_parts[0]->span->directions();
        if (!m_parts[0]->span->at(x, 2, values[0]) || !m_parts[1]->span->at(x + first, 2, values[1]))
            return false;
        const Vector3 way = vectorOf(values[0]) - vectorOf(values[1]);
        double here = 0.5 * dot(way, way);
        Vector3 pulls[2] = {way, -1.0 * way};  // by which each place is drawn away from the best one
        if (m_plane)
            for (int i = 0; i < 2; ++i) {
                const double height = m_plane->heightOf(vectorOf(values[i]));
                here += 0.5 * kIntoPlane * height * height;
                pulls[i] = pulls[i] + kIntoPlane * height * m_plane->along;
            }
        // Written this way round, it also refuses a distance that isn't a number.
        if (!(here < m_best)) return false;
        m_best = here;
        std::copy_n(x, m_count, m_x);
        m_hessian.setZero();
        Vector3 slopes[4];
        for (int i = 0, k = 0; i < 2; ++i) {
            m_places[i] = vectorOf(values[i]);
            const int count = m_parts[i]->span->directions();
            const double* second = values[i] + 3 * (1 + count);
            for (int d = 0; d < count; ++d) {
                const Vector3 slope = vectorOf(values[i] + 3 * (1 + d));
                // The way runs from the second place to the first, so the second one's slopes
                // count negatively. The products added at the end then link the parameters of both
                // sides with the right sign.
                slopes[k + d] = (i ? -1.0 : 1.0) * slope;
                m_gradient[k + d] = dot(pulls[i], slope);
                // These loops meet the second derivatives in the order they are stored, for a
                // surface uu, uv, vv; uv is mirrored below the diagonal.
                for (int e = d; e < count; ++e, second += 3) {
                    double bend = dot(pulls[i], vectorOf(second));
                    if (m_plane)
                        bend += kIntoPlane * dot(m_plane->along, slope) *
                                dot(m_plane->along, vectorOf(values[i] + 3 * (1 + e)));
                    m_hessian(k + d, k + e) += bend;
                    if (e != d) m_hessian(k + e, k + d) += bend;
                }
            }
            k += count;
        }
        for (int i = 0; i < m_count; ++i)
            for (int j = 0; j < m_count; ++j) m_hessian(i, j) += dot(slopes[i], slopes[j]);
        return true;
    }

    /// False where it leads nowhere.
    bool step(double& damping, double* next) const {
        bool isHeld[4] = {};
        // A parameter at its bound is held if downhill leads out of the window. Otherwise clamping
        // would cut a step whose other parameters count on this one moving.
        for (int i = 0; i < m_count; ++i)
            isHeld[i] =
                (m_x[i] <= m_from[i] && m_gradient[i] >= 0) || (m_x[i] >= m_to[i] && m_gradient[i] <= 0);
        for (; damping <= kMostDamping; damping = std::max(10 * damping, 1e-3)) {
            // Held and unused parameters keep a row of the identity with 0 on the right, so their
            // step is 0.
            Eigen::Matrix4d matrix = Eigen::Matrix4d::Identity();
            Eigen::Vector4d right = Eigen::Vector4d::Zero();
            for (int i = 0; i < m_count; ++i) {
                if (isHeld[i]) continue;
                right[i] = -m_gradient[i];
                for (int j = 0; j < m_count; ++j)
                    if (!isHeld[j]) matrix(i, j) = m_hessian(i, j);
                matrix(i, i) += damping * std::max(std::abs(m_hessian(i, i)), 1e-300);
            }
            // The factorization succeeds where the matrix is positive definite, and then the step
            // leads downhill. Until then damping grows: a lone diagonal of -2 becomes -1.8 with
            // damping 0.1 and fails, but 18 with 10.
            const Eigen::LLT<Eigen::Matrix4d> solver(matrix);
            if (solver.info() != Eigen::Success) continue;
            const Eigen::Vector4d way = solver.solve(right);
            bool moves = false;
            for (int i = 0; i < m_count; ++i) {
                next[i] = std::clamp(m_x[i] + way[i], m_from[i], m_to[i]);
                moves =
                    moves || std::abs(next[i] - m_x[i]) > 1e-15 * (std::abs(m_x[i]) + m_to[i] - m_from[i]);
            }
            return moves;
        }
        return false;
    }

    const Part* m_parts[2];
    const AcrossPlane* const m_plane;
    const int m_count;
    double m_from[4] = {}, m_to[4] = {}, m_x[4] = {};
    double m_best = HUGE_VAL;
    Vector3 m_places[2] = {};
    Eigen::Matrix4d m_hessian;
    Eigen::Vector4d m_gradient;
};

/// Neither place lies where its face isn't. Places on edges are read from the edges.
bool isThere(const Part& a, const Part& b, Extreme& found) {
    constexpr double kOnEdge = 1e-9;
    const Part* parts[2] = {&a, &b};
    for (int i = 0; i < 2; ++i) {
        const MeasuredSpan& span = *parts[i]->span;
        if (span.sheet && !span.sheet->contains(found.at[i][0], found.at[i][1], kOnEdge)) return false;
        if (!span.line || !span.line->sheet) continue;
        double uv[2];
        // For an edge, `found.at` changes here from the parameter of the drawn curve to u and v on
        // its face. The place is replaced too, hence the new distance below.
        if (!span.line->edge.at(found.at[i][0], uv, found.places[i])) return false;
        std::copy_n(uv, 2, found.at[i]);
    }
    found.distance = length(vectorOf(found.places[0]) - vectorOf(found.places[1]));
    return true;
}

}  // namespace

std::optional<Extreme> nearestFrom(const Part& a, const Part& b, const AcrossPlane* plane) {
    Extreme found = Walk(a, b, plane).run();
    if (!isThere(a, b, found)) return std::nullopt;
    // Where a place can move along the plane's normal, the walk rests when 1e5 times the height
    // balances at most the distance. A distance of 2 so leaves a height of up to 2e-5, well within
    // the 3e-4 allowed here.
    constexpr double kInPlane = 1e-4;  // what the walk leaves is a share of the distance
    if (plane)
        for (const auto& place : found.places)
            if (std::abs(plane->heightOf(vectorOf(place))) > kInPlane * (1 + found.distance) ||
                length(vectorOf(place) - plane->at) > plane->reach)
                return std::nullopt;
    return found;
}

}  // namespace nurbs
