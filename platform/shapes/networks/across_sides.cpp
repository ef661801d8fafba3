#include "shapes/networks/across_sides.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "nurbs/curves/knots.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/joints/boolean_sum.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

using Spline = ZqOwned<zq_spline>;

/// A face's derivatives in a corner, by how often u and v count.
using Corner = std::array<std::array<Vector, 3>, 3>;

/// What a face does along a side.
enum Row { Place, Across, Bend, kRows };

class AcrossSides {
 public:
    AcrossSides(const Graph& graph, const Face& face, const NetworkOptions& options)
        : m_graph(graph), m_options(options) {
        for (int i = 0; i < 4; ++i) m_sides[i] = i < 2 ? face.sides[i] : face.sides[i].turned();
    }

    FourSided made() {
        for (int i = 0; i < 4; ++i)
            if (!(m_rows[i][Place] = m_graph.curveOf(m_sides[i]))) return std::move(m_made);
        if (std::ranges::any_of(m_sides, [&](const Side& side) { return isJoint(edgeOf(side)); })) {
            for (const bool u : {false, true})
                for (const bool v : {false, true}) m_corners[u][v] = cornerAt(u, v);
            for (int i = 0; i < 4; ++i) leave(i);
            for (const int i : {0, 1}) meet({i, i + 2});
            m_made.surface.reset(MS_boolean_sum_from_rows(rowsOf({3, 1}), rowsOf({0, 2})));
        }
        if (!m_made.surface)
            m_made.surface.reset(zq_srf_4bs(m_rows[0][Place].get(), m_rows[1][Place].get(),
                                            m_rows[2][Place].get(), m_rows[3][Place].get()));
        return std::move(m_made);
    }

 private:
    using Pair = std::array<int, 2>;
    static constexpr int kSteps = 32;  ///< along a side
    /// Of the tolerances: both faces may be off, and so may rows that add up.
    static constexpr double kShare = 0.25;

    const Edge& edgeOf(const Side& side) const { return m_graph.edges[side.parts[0].edge]; }
    bool isMet(const Side& side) const {
        return isJoint(edgeOf(side)) && !isIrregular(m_graph, edgeOf(side), m_options);
    }

    /// Places and derivatives are those of the sides. What is mixed follows the plain sum of these along the surface, and across it the
    /// shape of the crossing: so all that ends there can be met.
    Corner cornerAt(bool atU, bool atV) const {
        const int along = atV ? 2 : 0, across = atU ? 1 : 3;
        const auto u = derivativesAt(*m_rows[along][Place], atU),
                   v = derivativesAt(*m_rows[across][Place], atV),
                   oppositeU = derivativesAt(*m_rows[2 - along][Place], atU),
                   oppositeV = derivativesAt(*m_rows[4 - across][Place], atV);
        const Vector far = derivativesAt(*m_rows[2 - along][Place], !atU)[0];
        const double toU = atU ? -1 : 1, toV = atV ? -1 : 1;  // where these are
        Corner d;
        for (int k = 0; k < 3; ++k) d[k][0] = u[k], d[0][k] = v[k];
        d[1][1] = toV * (oppositeU[1] - u[1]) + toU * (oppositeV[1] - v[1]) -
                  toU * toV * (u[0] - oppositeU[0] - oppositeV[0] + far);
        d[2][1] = toV * (oppositeU[2] - u[2]), d[1][2] = toU * (oppositeV[2] - v[2]);
        const Part& part = atU ? m_sides[along].parts.back() : m_sides[along].parts.front();
        const int crossing = m_graph.edges[part.edge].vertices[atU != part.isReversed];
        if (m_graph.vertices[crossing].misfit > m_options.angle) return d;

        const JointGround ground = m_graph.groundAt(m_sides[along], atU, JointOrder::Change);
        const auto II = [&](const Vector& a, const Vector& b) { return dot(ground.height.second(a), b); };
        const auto C = [&](const Vector& a, const Vector& b) { return dot(ground.height.third(a), b); };
        const auto lift = [&](Vector& its, double height) {
            its += (height - dot(its, ground.normal)) * ground.normal;
        };
        lift(d[1][1], II(u[1], v[1]));
        lift(d[2][1], C(u[1], v[1]) + 2 * II(d[1][1], u[1]) + II(u[2], v[1]));
        lift(d[1][2], C(v[1], u[1]) + 2 * II(d[1][1], v[1]) + II(v[2], u[1]));
        lift(d[2][2], C(v[1], u[2]) + C(u[1], v[2]) + C(u[1] + v[1], d[1][1]) - C(u[1] - v[1], d[1][1]) +
                          2 * II(u[1], d[1][2]) + 2 * II(v[1], d[2][1]) + 2 * II(d[1][1], d[1][1]) +
                          II(u[2], v[2]));
        return d;
    }

    /// The face leaves its side as the corners tell.
    void leave(int i) {
        const bool alongU = i % 2 == 0, isFar = i == 1 || i == 2;
        for (const int row : {Across, Bend}) {
            std::vector<double> ends;
            for (const bool end : {false, true}) {
                const Corner& corner = alongU ? m_corners[end][isFar] : m_corners[isFar][end];
                for (int k = 0; k < 3; ++k) {
                    const Vector& its = alongU ? corner[k][row] : corner[row][k];
                    ends.insert(ends.end(), its.data(), its.data() + 3);
                }
            }
            const double domain[] = {0, 1};
            m_rows[i][row].reset(zq_bs_hrm_intp(3, 2, 2, domain, ends.data()));
        }
    }

    struct Wanted {
        std::array<Vector, kRows> rows;
        /// By so much they may be off.
        std::array<double, kRows> allowed;
    };
    /// The same in the tangent planes of what lies beside a joint, and bent as that is.
    Wanted wantedAt(int i, double t) const {
        constexpr double kFlat = 100;  // lengths
        const Vector way = derivativesAt(*m_rows[i][Place], t)[1];
        Wanted its;
        for (const int row : {Across, Bend}) its.rows[row] = derivativesAt(*m_rows[i][row], t)[0];
        its.allowed.fill(way.length());
        if (!isMet(m_sides[i])) return its;
        const JointGround ground = m_graph.groundAt(m_sides[i], t, JointOrder::Curvature);
        Vector &across = its.rows[Across], &bend = its.rows[Bend];
        across -= dot(across, ground.normal) * ground.normal;
        const double width = cross(unit(way), across).length();
        its.allowed[Across] = kShare * m_options.angle * width;
        if (edgeOf(m_sides[i]).isTangent) return its;
        bend += (dot(ground.height.second(across), across) - dot(bend, ground.normal)) * ground.normal;
        its.allowed[Bend] = kShare * m_options.curvature * width * width *
                            std::max(ground.height.strongest(), 1 / (kFlat * way.length()));
        return its;
    }

    /// No row is off by more than so many times what it may be.
    bool isNear(int i, double times) const {
        for (int k = 1; k < kSteps; ++k) {
            const double t = double(k) / kSteps;
            const Wanted its = wantedAt(i, t);
            for (const int row : {Across, Bend})
                if ((its.rows[row] - derivativesAt(*m_rows[i][row], t)[0]).length() >
                    times * its.allowed[row])
                    return false;
        }
        return true;
    }

    /// What a pair of sides has across it at a place, one row after the other, each in what it may be off.
    static constexpr int kSize = 12;
    using Units = std::array<double, kSize / 3>;
    template <class RowOf>
    static void write(const RowOf& rowOf, const Units& units, double* out) {
        for (size_t k = 0; k < units.size(); ++k)
            out = std::copy_n((rowOf(k / 2, Across + k % 2) / units[k]).data(), 3, out);
    }
    Units unitsOf(const Pair& sides) const {
        Units units;
        for (size_t k = 0; k < units.size(); ++k) {
            units[k] = HUGE_VAL;
            for (int step = 1; step < kSteps; ++step)
                units[k] =
                    std::min(units[k], wantedAt(sides[k / 2], double(step) / kSteps).allowed[Across + k % 2]);
        }
        return units;
    }

    /// Opposite sides get the same knots, as few as that takes, and none where they are near enough.
    void meet(const Pair& sides) {
        if (std::ranges::all_of(sides, [&](int i) { return isNear(i, 1); })) return;
        const Units units = unitsOf(sides);
        nurbs::FittedFunction asked;
        asked.size = kSize, asked.degree = 5;
        asked.value = [&](double t, double* out) {
            const Wanted its[] = {wantedAt(sides[0], t), wantedAt(sides[1], t)};
            write([&](size_t side, size_t row) { return its[side].rows[row]; }, units, out);
            return true;
        };
        std::set<double> knots, leaps;  // the face has those of its sides in any case
        for (const int side : sides) {
            const zq_spline& its = *m_rows[side][Place];
            knots.insert(its.knots.begin() + its.degree, its.knots.end() - its.degree);
            for (const Crossing& at : breaksOf(its)) leaps.insert(at.share);
        }
        asked.knots.assign(knots.begin(), knots.end()), asked.leaps.assign(leaps.begin(), leaps.end());
        const int mostSpans = m_options.mostSpans + static_cast<int>(knots.size());
        // The other sides begin at the ends of these, so they stay.
        double ends[2][3][kSize];
        for (const int end : {0, 1})
            for (int k = 0; k < 3; ++k)
                write(
                    [&](size_t side, size_t row) { return derivativesAt(*m_rows[sides[side]][row], end)[k]; },
                    units, ends[end][k]);
        asked.startDerivative = ends[0][1], asked.startBend = ends[0][2];
        asked.endDerivative = ends[1][1], asked.endBend = ends[1][2];

        constexpr double kLooser = 4, kLoosest = 1e6;
        const bool canBe = std::ranges::min(units) > 0;  // not where sides run along each other
        std::optional<nurbs::Polygon> fitted;
        for (double off = 1; canBe && !fitted && off < kLoosest; off *= kLooser)
            fitted = nurbs::fitFunction(asked, off, mostSpans);
        if (fitted) {
            for (const int end : {0, 1}) {
                std::copy_n(ends[end][0], kSize, fitted->cv(end ? fitted->cvCount() - 1 : 0));
                nurbs::leadEnd(*fitted, end, ends[end][1], ends[end][2]);
            }
            take(*fitted, sides, units);
        }
        for (const int i : sides) m_made.lackSpans[i] = !isNear(i, 1 / kShare);
    }
    void take(const nurbs::Polygon& fitted, const Pair& sides, const Units& units) {
        for (size_t k = 0; k < units.size(); ++k) {
            nurbs::Polygon row{fitted.degree, fitted.spans, 3, fitted.knots, {}};
            for (int i = 0; i < fitted.cvCount(); ++i)
                for (int c = 0; c < 3; ++c) row.cvs.push_back(units[k] * fitted.cv(i)[3 * k + c]);
            m_rows[sides[k / 2]][Across + k % 2].reset(nurbs::asSpline(std::move(row)));
        }
    }

    SplineSet rowsOf(const Pair& sides) const {
        SplineSet rows;
        for (int row = 0; row < kRows; ++row)
            for (const int i : sides) rows.emplace_back(zq_bs_copy(m_rows[i][row].get()));
        return rows;
    }

    const Graph& m_graph;
    const NetworkOptions& m_options;
    Side m_sides[4];  ///< opposite ones run the same way
    std::array<Spline, kRows> m_rows[4];
    Corner m_corners[2][2];
    FourSided m_made;
};

}  // namespace

bool isJoint(const Edge& edge) {
    return !edge.isRim();
}

bool isIrregular(const Graph& graph, const Edge& edge, const NetworkOptions& options) {
    return std::ranges::any_of(edge.vertices,
                               [&](int v) { return graph.vertices[v].misfit > options.angle; });
}

FourSided faceAcrossSides(const Graph& graph, const Face& face, const NetworkOptions& options) {
    return AcrossSides(graph, face, options).made();
}

}  // namespace curvenet
