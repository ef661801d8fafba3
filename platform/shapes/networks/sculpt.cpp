#include "shapes/networks/sculpt.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/joints/joints.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr SurfaceEdge kEdges[] = {{true, false}, {false, true}, {true, true}, {false, false}};

/// A place on an edge, by the share along it.
struct EdgePlace {
    double u, v;
};
EdgePlace placeOn(const zq_surface& s, const SurfaceEdge& edge, double share) {
    const auto along = [&](const zq_surface::Direction& d) { return std::lerp(d.start(), d.end(), share); };
    const auto across = [&](const zq_surface::Direction& d) { return edge.atEnd ? d.end() : d.start(); };
    return edge.constantV ? EdgePlace{along(s.u), across(s.v)} : EdgePlace{across(s.u), along(s.v)};
}

/// Two surfaces with a whole edge in common.
struct Shared {
    int surfaces[2];
    int edges[2];
    bool isReversed;
};

class Sculpting {
 public:
    Sculpting(std::span<zq_surface* const> surfaces, double gap)
        : m_surfaces(surfaces.begin(), surfaces.end()), m_gap(gap) {
        findJoints();
    }

    double run(std::span<const zq_spline* const> curves) {
        std::vector<Pull> pulls = pullsOf(curves);
        if (pulls.empty()) return -1;
        leaveOutFar(pulls);
        refine();
        std::vector<zq_ob*> objects(m_surfaces.begin(), m_surfaces.end());
        const auto model = zq_mvls_obs(objects);
        if (!model) return -1;
        constexpr int kHeldRows = 3;  // borders keep their curvature
        for (size_t i = 0; i < m_surfaces.size(); ++i) {
            int rows[4];
            for (int edge = 0; edge < 4; ++edge) rows[edge] = m_isJoined[i][edge] ? 0 : kHeldRows;
            zq_mvls_con_srf_bnd_1(model.get(), static_cast<int>(i), rows[0], rows[1], rows[2], rows[3]);
        }
        if (zq_mvls_fix(model.get()) != 0) return -1;
        for (const Shared& joint : m_joints) keep(*model, joint);
        double most = 0;
        for (const Pull& pull : pulls) most = std::max(most, pull.way);
        constexpr double kPull = 1e4;
        bool isPulled = false;
        for (const Pull& pull : pulls) {
            // Beside a border that stays, little moves: asked for more than that can give, it would fly off.
            if (pull.way > 2 * most * freedom(pull, kHeldRows)) continue;
            zq_mvls_at_pt_s(model.get(), {pull.surface, pull.u, pull.v}, pull.to.data(), kPull);
            isPulled = true;
        }
        if (!isPulled) return -1;
        for (size_t i = 0; i < m_surfaces.size(); ++i) calm(*model, static_cast<int>(i));
        if (zq_mvls_solve(model.get()) != 0) return -1;
        double off = 0;
        for (const Pull& pull : pulls) {
            double P[3];
            zq_eval_srf_0(pull.u, pull.v, m_surfaces[pull.surface], P);
            off = std::max(off, distance(Point(P), pull.to));
        }
        return off;
    }

 private:
    struct Pull {
        int surface;
        double u, v;
        Point to;
        double way;  ///< from the surface to there
    };

    /// The share that control points have in a place which aren't held.
    double freedom(const Pull& pull, int heldRows) const {
        const zq_surface& s = *m_surfaces[pull.surface];
        const auto& joined = m_isJoined[pull.surface];
        const auto along = [&](const zq_surface::Direction& d, double t, bool startMoves, bool endMoves) {
            double basis[nurbs::kMaxDegree + 1];
            const int span = nurbs::findSpan(d.knots.data(), d.degree, d.spans, t);
            nurbs::basisValues(d.knots.data(), d.degree, span, t, basis);
            double sum = 0;
            for (int i = 0; i <= d.degree; ++i)
                if ((startMoves || span + i >= heldRows) &&
                    (endMoves || span + i < d.spans + d.degree - heldRows))
                    sum += basis[i];
            return sum;
        };
        return along(s.u, pull.u, joined[3], joined[1]) * along(s.v, pull.v, joined[0], joined[2]);
    }

    /// The way d that the surface moves is to be smooth and to fade within a face: (1 - l² ∇²)² d = 0, whose solution (1 + x / l)
    /// exp(-x / l) has neither a ridge under the curve nor a dent beside it.
    void calm(zq_mvls& model, int surface) const {
        constexpr int kPlaces = 20;
        constexpr double kCalm = 1, kReach = 0.2;  // l, of a face
        const zq_surface& s = *m_surfaces[surface];
        const double reachU = kReach * (s.u.end() - s.u.start()), reachV = kReach * (s.v.end() - s.v.start());
        for (int i = 0; i < kPlaces; ++i)
            for (int j = 0; j < kPlaces; ++j) {
                const double u = std::lerp(s.u.start(), s.u.end(), (i + 0.5) / kPlaces),
                             v = std::lerp(s.v.start(), s.v.end(), (j + 0.5) / kPlaces);
                double P[6][3];
                zq_eval2_2(u, v, &s, P[0], P[1], P[2], P[3], P[4], P[5]);
                const auto stays = [&](int du, int dv, const double* value, double factor) {
                    zq_mvls_sc_dp(&model, {surface, u, v, du, dv}, value,
                                  factor * kCalm / (kPlaces * kPlaces) * std::pow(reachU, 2 * du) *
                                      std::pow(reachV, 2 * dv));
                };
                stays(0, 0, P[0], 1), stays(1, 0, P[1], 2), stays(0, 1, P[2], 2);
                stays(2, 0, P[3], 1), stays(1, 1, P[4], 2), stays(0, 2, P[5], 1);
            }
    }

    Point pointOn(int surface, int edge, double share) const {
        const zq_surface& s = *m_surfaces[surface];
        const EdgePlace place = placeOn(s, kEdges[edge], share);
        double P[3] = {};
        zq_eval_srf_0(place.u, place.v, &s, P);
        return Point(P);
    }

    void findJoints() {
        const int count = static_cast<int>(m_surfaces.size());
        struct End {
            Point middle;
            int surface, edge;
        };
        std::vector<End> edges;
        for (int i = 0; i < count; ++i)
            for (int edge = 0; edge < 4; ++edge) edges.push_back({pointOn(i, edge, 0.5), i, edge});
        std::ranges::sort(edges, {}, [](const End& end) { return end.middle[0]; });
        const auto isSame = [&](const End& a, const End& b, bool isReversed) {
            for (const double share : {0., 0.3, 0.5, 1.})
                if (distance(pointOn(a.surface, a.edge, share),
                             pointOn(b.surface, b.edge, isReversed ? 1 - share : share)) > m_gap)
                    return false;
            return true;
        };
        for (size_t i = 0; i < edges.size(); ++i)
            for (size_t j = i + 1; j < edges.size() && edges[j].middle[0] <= edges[i].middle[0] + m_gap;
                 ++j) {
                const End &a = edges[i], &b = edges[j];
                if (a.surface == b.surface || distance(a.middle, b.middle) > m_gap) continue;
                for (const bool isReversed : {false, true})
                    if (isSame(a, b, isReversed)) {
                        m_joints.push_back({{a.surface, b.surface}, {a.edge, b.edge}, isReversed});
                        break;
                    }
            }
    }

    /// The pull fades within a face: those behind the second one stay.
    void leaveOutFar(std::vector<Pull>& pulls) {
        constexpr double kFar = 1.5;  // diagonals of the face that is pulled
        const auto isNearTo = [&](const Pull& pull, const zq_surface* surface) {
            const zq_mmbox *own = zq_box(m_surfaces[pull.surface]), *box = zq_box(surface);
            Point nearest;
            for (int c = 0; c < 3; ++c) nearest[c] = std::clamp(pull.to[c], box->min[c], box->max[c]);
            return distance(nearest, pull.to) < kFar * distance(Point(own->min), Point(own->max)) + pull.way;
        };
        std::vector<char> isNear;
        for (const zq_surface* surface : m_surfaces)
            isNear.push_back(
                std::ranges::any_of(pulls, [&](const Pull& pull) { return isNearTo(pull, surface); }));
        std::vector<zq_surface*> near;
        std::vector<int> numbers(m_surfaces.size());
        for (size_t i = 0; i < m_surfaces.size(); ++i) {
            numbers[i] = static_cast<int>(near.size());
            if (isNear[i]) near.push_back(m_surfaces[i]);
        }
        m_surfaces = std::move(near);
        for (Pull& pull : pulls) pull.surface = numbers[pull.surface];
        std::erase_if(m_joints, [&](const Shared& joint) {
            return !isNear[joint.surfaces[0]] || !isNear[joint.surfaces[1]];
        });
        m_isJoined.assign(m_surfaces.size(), {});
        for (Shared& joint : m_joints)
            for (int side = 0; side < 2; ++side) {
                joint.surfaces[side] = numbers[joint.surfaces[side]];
                m_isJoined[joint.surfaces[side]][joint.edges[side]] = true;
            }
    }

    /// Faces of few spans can't follow.
    void refine() const {
        constexpr int kSpans = 10;
        for (zq_surface* surface : m_surfaces)
            for (const bool inV : {false, true}) {
                const zq_surface::Direction& d = inV ? surface->v : surface->u;
                std::vector<double> knots;
                const double start = d.start(), end = d.end();
                for (int i = 1; i < kSpans; ++i) knots.push_back(std::lerp(start, end, double(i) / kSpans));
                for (const double t : knots)
                    if (const auto& all = (inV ? surface->v : surface->u).knots; std::ranges::none_of(
                            all, [&](double k) { return std::abs(k - t) < 1e-6 * (end - start); }))
                        inV ? zq_srf_add_knv(t, 1, surface, ZQ_tol_knot)
                            : zq_srf_add_knu(t, 1, surface, ZQ_tol_knot);
            }
    }

    std::vector<Pull> pullsOf(std::span<const zq_spline* const> curves) const {
        std::vector<nurbs::SurfaceSearch> searches;
        double size = 0, sum = 0;
        for (const zq_surface* surface : m_surfaces) {
            searches.emplace_back(surface);
            const zq_mmbox* box = zq_box(surface);
            const double own = distance(Point(box->min), Point(box->max));
            size = std::max(size, own), sum += own;
        }
        const double mean = sum / static_cast<double>(m_surfaces.size());
        std::vector<Pull> pulls;
        constexpr double kPerFace = 40, kLeast = 60, kMost = 4000;
        constexpr double kNear = 0.25;  // of the largest surface
        for (const zq_spline* curve : curves) {
            double length = 0;
            for (int i = 1; i < curve->cvCount(); ++i)
                length += distance(Point(curve->cv(i - 1)), Point(curve->cv(i)));
            const int count =
                static_cast<int>(std::clamp(kPerFace * length / std::max(mean, m_gap), kLeast, kMost));
            for (int k = 0; k <= count; ++k) {
                Point to;
                if (zq_eval_bs_0(std::lerp(curve->start(), curve->end(), double(k) / count), curve,
                                 to.data()) != 0)
                    continue;
                std::optional<Pull> best;
                nurbs::SurfacePoint nearest;
                double within = kNear * size;
                for (size_t i = 0; i < searches.size(); ++i)
                    if (searches[i].closest(to.data(), nearest, within))
                        best = Pull{static_cast<int>(i), nearest.u, nearest.v, to, nearest.distance},
                        within = nearest.distance;
                if (best) pulls.push_back(*best);
            }
        }
        return pulls;
    }

    /// What holds along the joint goes on holding: S_v = a R_v + b R_u and S_vv = a² R_vv + 2 a b R_uv + b² R_uu + c R_v + d R_u, where u
    /// runs along it and v off it. a to d are read off once; then all of it is linear in the control points.
    void keep(zq_mvls& model, const Shared& joint) const {
        constexpr int kPlaces = 40;
        constexpr double kWeight = 1e7;
        for (int k = 0; k <= kPlaces; ++k) {
            const double share = double(k) / kPlaces;
            const zq_surface &R = *m_surfaces[joint.surfaces[0]], &S = *m_surfaces[joint.surfaces[1]];
            const SurfaceEdge &r = kEdges[joint.edges[0]], &s = kEdges[joint.edges[1]];
            const EdgePlace at = placeOn(R, r, share),
                            its = placeOn(S, s, joint.isReversed ? 1 - share : share);
            const auto derivative = [](const SurfaceEdge& edge, int surface, const EdgePlace& place,
                                       int along, int across) {
                return edge.constantV ? ZqPlace{surface, place.u, place.v, along, across}
                                      : ZqPlace{surface, place.u, place.v, across, along};
            };
            const auto value = [](const zq_surface& surface, const ZqPlace& place) {
                double P[6][3];
                zq_eval2_2(place.u, place.v, &surface, P[0], P[1], P[2], P[3], P[4], P[5]);
                const int which = place.du + place.dv == 0   ? 0
                                  : place.du + place.dv == 1 ? (place.du ? 1 : 2)
                                                             : (place.du == 2   ? 3
                                                                : place.dv == 2 ? 5
                                                                                : 4);
                return Vector(P[which]);
            };
            const auto onR = [&](int along, int across) {
                return derivative(r, joint.surfaces[0], at, along, across);
            };
            const auto onS = [&](int along, int across) {
                return derivative(s, joint.surfaces[1], its, along, across);
            };
            const Vector Ru = value(R, onR(1, 0)), Rv = value(R, onR(0, 1));
            /// The factors of R_v and R_u in what lies in their plane.
            const auto parts = [&](const Vector& v) {
                const double E = dot(Rv, Rv), F = dot(Rv, Ru), G = dot(Ru, Ru), D = E * G - F * F,
                             x = dot(v, Rv), y = dot(v, Ru);
                return std::array{(G * x - F * y) / D, (E * y - F * x) / D};
            };
            const auto [a, b] = parts(value(S, onS(0, 1)));
            const Vector rest = value(S, onS(0, 2)) - a * a * value(R, onR(0, 2)) -
                                2 * a * b * value(R, onR(1, 1)) - b * b * value(R, onR(2, 0));
            const auto [c, d] = parts(rest);
            // By the length of a span, so that all of them count alike.
            const zq_surface::Direction& across = s.constantV ? S.v : S.u;
            const double span = (across.end() - across.start()) / across.spans / across.degree;
            const auto submit = [&](int order, std::initializer_list<std::pair<ZqPlace, double>> terms) {
                ZqEquation equation;
                for (const auto& [place, weight] : terms) zq_mvls_peq_dPi(equation, place, weight);
                zq_mvls_submit_sc(&model, equation, kWeight * std::pow(span, 2 * order));
            };
            submit(0, {{onS(0, 0), 1}, {onR(0, 0), -1}});
            submit(1, {{onS(0, 1), 1}, {onR(0, 1), -a}, {onR(1, 0), -b}});
            submit(2, {{onS(0, 2), 1},
                       {onR(0, 2), -a * a},
                       {onR(1, 1), -2 * a * b},
                       {onR(2, 0), -b * b},
                       {onR(0, 1), -c},
                       {onR(1, 0), -d}});
        }
    }

    std::vector<zq_surface*> m_surfaces;
    const double m_gap;
    std::vector<Shared> m_joints;
    std::vector<std::array<bool, 4>> m_isJoined;  ///< the other edges stay
};

}  // namespace

double MS_sculpt_patchwork(std::span<zq_surface* const> surfaces, std::span<const zq_spline* const> curves,
                           double gap) {
    for (const zq_surface* surface : surfaces)
        if (!nurbs::isSound(surface) || surface->dim != 3 || surface->rational) return -1;
    if (surfaces.empty() || curves.empty()) return -1;
    return Sculpting(surfaces, gap).run(curves);
}
