#include "shapes/networks/square.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/smooth_joints.h"
#include "shapes/joints/boolean_sum.h"
#include "shapes/joints/joint_shares.h"
#include "shapes/networks/folds.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/rebuild/unweighted.h"
#include "shapes/sweeps/profile_weights.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

/// The spans of a surface between both.
int spansBetween(const zq_spline& a, const zq_spline& b) {
    std::vector<double> knots;
    for (const zq_spline* its : {&a, &b})
        for (const double t : nurbs::innerKnots(nurbs::polygonOf(*its), ZQ_tol_knot))
            knots.push_back((t - its->start()) / (its->end() - its->start()));
    std::ranges::sort(knots);
    const auto same = [](double s, double t) { return t - s <= ZQ_tol_knot; };
    knots.erase(std::ranges::unique(knots, same).begin(), knots.end());
    return static_cast<int>(knots.size()) + 1;
}

/// Opposite sides get the same knots, where both can have them within the tolerance and the surface has fewer by that.
void makeAlike(const zq_spline* sides[4], std::vector<Spline>& made, const PatchTask& task,
               const SquareShape& shape) {
    for (const int i : {0, 1}) {
        const zq_spline* other = sides[i + 2];
        if (!sides[i] || !other || (!shape.mayChange[i] && !shape.mayChange[i + 2])) continue;
        const Spline turned(zq_bs_copy(other));  // they go round
        zq_bs_dir_rev(turned.get());
        CommonKnots how;
        how.tolerance = task.tolerances.gap / 2, how.mostSpans = task.mostSpans;
        CurvesOnKnots alike =
            MC_make_alike(*sides[i], !shape.mayChange[i], *turned, !shape.mayChange[i + 2], how);
        if (alike.curves.size() != 2 || alike.curves[0]->spans >= spansBetween(*sides[i], *turned)) continue;
        for (const int k : {0, 1}) sides[i + 2 * k] = made.emplace_back(std::move(alike.curves[k])).get();
    }
}

std::vector<double> knotShares(const zq_spline& side) {
    std::vector<double> shares{0};
    for (const double t : side.knots)
        if (const double share = (t - side.start()) / (side.end() - side.start());
            share > shares.back() + ZQ_tol_knot && share < 1 - ZQ_tol_knot)
            shares.push_back(share);
    shares.push_back(1);
    return shares;
}
void turnShares(std::vector<double>& shares) {
    std::ranges::reverse(shares);
    for (double& share : shares) share = 1 - share;
}
/// What lies beside a side goes along with its new parameters: of its places, each has a share by these and one by the old ones.
void leadNeighbour(Joint& joint, const zq_spline& now, std::vector<double> from, std::vector<double> to) {
    const auto first = joint ? joint.at(0, JointOrder::Position) : std::nullopt;
    if (!first || from.size() != to.size()) return;
    if (distance(first->place, nurbs::pointAt(now, now.end())) <
        distance(first->place, nurbs::pointAt(now, now.start())))
        turnShares(from), turnShares(to);
    joint = jointLedBetween(std::move(joint), from, to);
}

/// Where opposite sides have the same lines and arcs, or as many corners, these face each other: flat parts stay flat. Other corners lie at
/// their share of the way, in however many pieces their side was drawn.
void pairBends(const zq_spline* sides[4], std::vector<Spline>& made, PatchTask& task) {
    for (const int i : {0, 1}) {
        if (!sides[i] || !sides[i + 2]) continue;
        Spline pair[] = {Spline(zq_bs_copy(sides[i])), Spline(zq_bs_copy(sides[i + 2]))};
        zq_bs_dir_rev(pair[1].get());  // they go round
        zq_spline* const both[] = {pair[0].get(), pair[1].get()};
        for (zq_spline* its : both) zq_bs_mek(its);
        const std::vector<double> before[] = {both[0]->knots, both[1]->knots};
        MC_pass_evenly(both), MC_pair_corners(both);
        if (both[0]->knots == before[0] && both[1]->knots == before[1]) continue;
        zq_bs_dir_rev(pair[1].get());
        for (const int k : {i, i + 2}) {
            Spline& its = made.emplace_back(std::move(pair[k > i]));
            leadNeighbour(task.neighbours[k].joint, *its, knotShares(*its), knotShares(*sides[k]));
            sides[k] = its.get();
        }
    }
}

/// The surface has an edge though none of its sides has a corner there. Sides may have joints, from which they run on at another speed or with
/// other weights.
bool hasUndrawnEdge(const zq_surface& patch, const zq_spline* const sides[4]) {
    constexpr double kSeen = 2e-3, kSame = 1e-6;  // radians, and shares
    for (const bool inV : {false, true}) {
        std::vector<double> corners;
        for (const int i : {int(inV), inV + 2})
            if (sides[i])
                for (const double t : MC_corners_along(*sides[i])) {
                    const double share = (t - sides[i]->start()) / (sides[i]->end() - sides[i]->start());
                    corners.push_back(i < 2 ? share : 1 - share);  // they go round
                }
        const auto& way = inV ? patch.v : patch.u;
        for (const double t : MS_creases(patch, inV, kSeen)) {
            const double share = (t - way.start()) / (way.end() - way.start());
            if (std::ranges::none_of(corners, [=](double at) { return std::abs(at - share) < kSame; }))
                return true;
        }
    }
    return false;
}

/// False where all sides do so already. Whichever way they run, they come to be the same.
bool passSmoothly(const zq_spline* sides[4], std::vector<Spline>& made, PatchTask& task) {
    const double tolerance = 0.1 * task.tolerances.gap;
    bool isNew = false;
    for (int i = 0; i < 4; ++i) {
        if (!sides[i]) continue;
        Spline its(zq_bs_copy(sides[i]));
        const Point start = nurbs::pointAt(*its, its->start()), end = nurbs::pointAt(*its, its->end());
        const bool isTurned =
            std::ranges::lexicographical_compare(std::span(end.data(), 3), std::span(start.data(), 3));
        if (isTurned) zq_bs_dir_rev(its.get());
        const std::vector<PassedJoint> joints = MC_pass_joints_smoothly(*its, tolerance);
        if (joints.empty()) continue;
        std::vector<double> from, to;
        for (const PassedJoint& joint : joints) {
            from.push_back((joint.now - its->start()) / (its->end() - its->start()));
            to.push_back((joint.before - its->start()) / (its->end() - its->start()));
        }
        if (its->rational > 0) MO_make_curve_nonrational(its.get(), tolerance);
        if (isTurned) zq_bs_dir_rev(its.get()), turnShares(from), turnShares(to);
        leadNeighbour(task.neighbours[i].joint, *its, std::move(from), std::move(to));
        sides[i] = made.emplace_back(std::move(its)).get();
        isNew = true;
    }
    return isNew;
}

Spline blendFor(double halfway) {
    Spline blend(zq_bld_bs(1, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN));
    const double slope = MO_ratio_slope(halfway);
    blend->knots = {0, 0, 0, 1, 1, 1};
    blend->cvs = {0, slope / 3, 1 - 1 / (3 * slope), 1};
    return blend;
}

/// Where each control point counts.
std::vector<double> placesOf(const zq_surface::Direction& way) {
    std::vector<double> places;
    for (int i = 0; i < way.cvCount(); ++i)
        places.push_back(std::accumulate(&way.knots[i], &way.knots[i] + way.degree, 0.) / way.degree);
    return places;
}
std::vector<double> sharesOf(const zq_surface::Direction& way) {
    std::vector<double> shares = placesOf(way);
    for (double& t : shares) t = (t - way.start()) / (way.end() - way.start());
    return shares;
}

/// Control points without their weights, along u or v.
class Lines {
 public:
    Lines(const zq_surface& s, bool inV)
        : m_surface(s),
          m_inV(inV),
          m_along(sharesOf(inV ? s.v : s.u)),
          m_across(sharesOf(inV ? s.u : s.v)),
          m_lengths{chord(0).length(), chord(lastLine()).length()} {
        for (const int k : {0, 1})
            for (int i = 0; i <= last(); ++i)
                m_keepForm &= bulge(i, k * lastLine()).length() <= kRoundest * m_lengths[k] + ZQ_tol_dist10;
    }
    /// Lines between the first and the last one bend as these do, and keep their form where they are longer or shorter.
    Point between(int i, int line) const {
        const auto [first, second] = bulgesAt(i, line);
        return straight(i, line) + first + shareOf(line) * (second - first);
    }
    /// How much the first and the last one contradict each other.
    double unlike() const {
        double most = 0;
        for (int line = 1; line < lastLine(); ++line)
            for (int i = 1; i < last(); ++i) {
                const auto [first, second] = bulgesAt(i, line);
                most = std::max(most, (second - first).length());
            }
        return most;
    }

 private:
    static constexpr double kRoundest = 2;  ///< of its length: rounder ones nearly close

    int last() const { return static_cast<int>(m_along.size()) - 1; }
    int lastLine() const { return static_cast<int>(m_across.size()) - 1; }
    Point at(int i, int line) const {
        const double* const cv = m_inV ? m_surface.cv(line, i) : m_surface.cv(i, line);
        const double weight = m_surface.weightOf(cv);
        return {cv[0] / weight, cv[1] / weight, cv[2] / weight};
    }
    Vector chord(int line) const { return at(last(), line) - at(0, line); }
    Point straight(int i, int line) const { return at(0, line) + m_along[i] * chord(line); }
    Vector bulge(int i, int line) const { return at(i, line) - straight(i, line); }
    bool isPoint(int k) const { return m_lengths[k] <= ZQ_tol_dist10; }
    /// Points tell nothing of lines beside them.
    double shareOf(int line) const { return isPoint(0) ? 1 : isPoint(1) ? 0 : m_across[line]; }
    std::pair<Vector, Vector> bulgesAt(int i, int line) const {
        Vector bulges[2];
        for (const int k : {0, 1}) {
            const int from = isPoint(k) ? 1 - k : k;
            const double grows = m_keepForm && !isPoint(from) ? chord(line).length() / m_lengths[from] : 1;
            bulges[k] = grows * bulge(i, from * lastLine());
        }
        return {bulges[0], bulges[1]};
    }

    const zq_surface& m_surface;
    bool m_inV;
    std::vector<double> m_along, m_across;
    double m_lengths[2];
    bool m_keepForm = true;
};

bool hasWeights(const zq_surface& s) {
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < s.u.cvCount(); ++i)
            if (std::abs(s.weight(i, j) / s.weight(0, 0) - 1) > ZQ_tol_knot) return true;
    return false;
}

/// Weights of a side would draw those beside it out of their place. So the inside gets the weights of both, and lies between its sides by
/// itself: what arcs enclose that go round an axis goes round it as well.
void layInside(zq_surface& s) {
    const Lines lines[] = {Lines(s, false), Lines(s, true)};
    const double unlike = lines[0].unlike(), both = unlike + lines[1].unlike(),
                 share = both > ZQ_tol_dist10 ? unlike / both : 0.5;
    const std::vector<double> u = sharesOf(s.u), v = sharesOf(s.v);
    const int columns = s.u.cvCount(), rows = s.v.cvCount();
    const auto betweenRows = [&](int i, int j) {
        return std::lerp(s.weight(i, 0), s.weight(i, rows - 1), v[j]);
    };
    for (int j = 1; j + 1 < rows; ++j)
        for (int i = 1; i + 1 < columns; ++i) {
            const Point alongU = lines[0].between(i, j), alongV = lines[1].between(j, i),
                        place = alongU + share * (alongV - alongU);
            const double betweenColumns = std::lerp(s.weight(0, j), s.weight(columns - 1, j), u[i]),
                         corners = std::lerp(betweenRows(0, j), betweenRows(columns - 1, j), u[i]),
                         weight = betweenRows(i, j) * betweenColumns / corners;
            double* const cv = s.cv(i, j);
            for (int c = 0; c < 3; ++c) cv[c] = weight * place[c];
            cv[3] = weight;
        }
    zq_boxdel(&s);
}

Surface between(const zq_spline* const sides[4], const SquareShape& shape) {
    Surface even = MS_surface_between(sides);
    if (!even || shape.halfway == SquareShape().halfway) return even;
    Spline edges[4];
    for (int i = 0; i < 4; ++i) edges[i].reset(zq_bs_srf_e(even.get(), i));
    Surface uneven(MS_boolean_sum_from_curves(edges[3].get(), edges[1].get(), edges[0].get(), edges[2].get(),
                                              blendFor(shape.halfway[0]).get(),
                                              blendFor(shape.halfway[1]).get()));
    return uneven ? std::move(uneven) : std::move(even);
}

/// How much of a change counts at each control point: it fades out towards both ends, wherever the knots lie.
std::vector<double> fading(const zq_surface::Direction& way) {
    std::vector<double> shares = sharesOf(way);
    for (double& t : shares) t = 4 * t * (1 - t);
    return shares;
}

/// What the sides tell of the inside. Rows beside them stay as smooth as they are.
Surface fromSides(const zq_surface& patch, const PatchTask& task, const SquareShape& shape) {
    const bool hasBends = std::ranges::any_of(
        task.neighbours, [](const PatchNeighbour& its) { return its.order > JointOrder::Tangent; });
    const double weights[] = {shape.weights[0], shape.weights[1], 1 - shape.weights[0] - shape.weights[1]};
    const auto sum = [&](const double* reaches, const double* w) {
        return Surface(hasBends ? MS_boolean_sum_quintic(&patch, w)
                                : MS_boolean_sum_cubic(&patch, reaches, w));
    };
    Surface plain = sum(nullptr, nullptr), made = sum(shape.reaches.data(), weights);
    if (!plain || !made || MS_make_compatible_U(plain.get(), made.get()) != 0 ||
        MS_make_compatible_V(plain.get(), made.get()) != 0)
        return plain;
    const std::vector<double> alongU = fading(made->u), alongV = fading(made->v);
    const int columns = made->u.cvCount(), rows = made->v.cvCount();
    const auto kept = [&](int side) { return static_cast<int>(task.neighbours[side].order) + 1; };
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < columns; ++i) {
            const bool stays = j < kept(0) || i >= columns - kept(1) || j >= rows - kept(2) || i < kept(3);
            const double share = stays ? 0 : alongU[i] * alongV[j];
            for (int c = 0; c < made->stride(); ++c)
                made->cv(i, j)[c] = std::lerp(plain->cv(i, j)[c], made->cv(i, j)[c], share);
        }
    return made;
}

/// The same sides, and an inside that keeps away from them: between neighbours its lines share what room there is, as flow lines do. Null
/// where knots can't be had.
Surface spreadOut(const zq_surface& folded) {
    Surface spread(zq_srf_copy(&folded));
    zq_surface& s = *spread;
    constexpr int kLeastDegree = 3, kSpans = 16, kMostSweeps = 2000;
    if (zq_srf_up_mu_mv(&s, std::max(s.u.degree, kLeastDegree), std::max(s.v.degree, kLeastDegree)) != 0)
        return nullptr;
    for (int k = 1; k < kSpans; ++k) {
        const double share = double(k) / kSpans;
        zq_srf_add_knu(std::lerp(s.u.start(), s.u.end(), share), 1, &s, ZQ_tol_knot);
        zq_srf_add_knv(std::lerp(s.v.start(), s.v.end(), share), 1, &s, ZQ_tol_knot);
    }
    const std::vector<double> u = placesOf(s.u), v = placesOf(s.v);
    const auto at = [&](int i, int j) { return Point(s.cv(i, j)); };
    const double size = distance(at(0, 0), at(s.u.cvCount() - 1, s.v.cvCount() - 1));
    double moved = HUGE_VAL;
    for (int sweep = 0; sweep < kMostSweeps && moved > 1e-5 * size; ++sweep) {
        moved = 0;
        for (int i = 1; i + 1 < s.u.cvCount(); ++i)
            for (int j = 1; j + 1 < s.v.cvCount(); ++j) {
                const double before = u[i] - u[i - 1], behind = u[i + 1] - u[i], below = v[j] - v[j - 1],
                             above = v[j + 1] - v[j], wide = before + behind, high = below + above;
                const Vector du = (at(i + 1, j) - at(i - 1, j)) / wide,
                             dv = (at(i, j + 1) - at(i, j - 1)) / high,
                             duv = ((at(i + 1, j + 1) - at(i - 1, j + 1)) -
                                    (at(i + 1, j - 1) - at(i - 1, j - 1))) /
                                   (wide * high);
                const double alongU = dot(dv, dv), alongV = dot(du, du), both = dot(du, dv);
                const double weights[] = {alongU / (before * wide), alongU / (behind * wide),
                                          alongV / (below * high), alongV / (above * high)};
                const Point own = at(i, j);
                const Vector pull = weights[0] * (at(i - 1, j) - own) + weights[1] * (at(i + 1, j) - own) +
                                    weights[2] * (at(i, j - 1) - own) + weights[3] * (at(i, j + 1) - own) -
                                    both * duv;
                const double sum = weights[0] + weights[1] + weights[2] + weights[3];
                if (!(sum > 0)) continue;
                const Point next = own + pull / sum;
                moved = std::max(moved, distance(own, next));
                std::copy_n(next.data(), 3, s.cv(i, j));
            }
    }
    zq_boxdel(&s);
    return spread;
}

/// Over one that does, every surface folds.
bool hasCornerInwards(const zq_surface& s) {
    std::vector<Vector> normals;
    for (const double u : {s.u.start(), s.u.end()})
        for (const double v : {s.v.start(), s.v.end()}) {
            double P[4], along[4], across[4];
            if (zq_eval2_1(u, v, &s, P, along, across) == 0)
                normals.push_back(cross(Vector(along), Vector(across)));
        }
    const Vector all = std::accumulate(normals.begin(), normals.end(), Vector());
    return std::ranges::any_of(normals, [&](const Vector& normal) { return dot(normal, all) < 0; });
}

/// Where sides reach far into the face, what lies evenly between them may fold.
CornerPatch unfolded(CornerPatch patch, const PatchTask& task) {
    if (!patch.surface || hasCornerInwards(*patch.surface) || !MS_square_folds(*patch.surface)) return patch;
    const Surface spread = spreadOut(*patch.surface);
    CornerPatch other = MS_fit_corner_patch(spread.get(), task);
    const bool isBetter = other.surface && other.closed >= patch.closed && !MS_square_folds(*other.surface);
    return isBetter ? std::move(other) : std::move(patch);
}

/// Where neighbours contradict each other, a fit may end farther from their planes than it began. Then it stays there.
CornerPatch noFarther(CornerPatch patch, const zq_surface& start, const PatchTask& task) {
    constexpr double kFarther = 1.5;
    if (!patch.surface || patch.closed) return patch;
    CornerPatch before;
    double was = 0, is = 0;
    for (int i = 0; i < 4; ++i) {
        const PatchNeighbour& its = task.neighbours[i];
        if (!its.joint) continue;
        const SurfaceEdge edge = MS_patch_edge(i);
        before.joints[i] = measureJoint(start, edge, jointBeside(its.joint, start, edge, JointFit::Whole));
        if (its.order == JointOrder::Position) continue;
        was = std::max(was, before.joints[i].angle), is = std::max(is, patch.joints[i].angle);
    }
    if (is <= kFarther * was) return patch;
    before.surface.reset(zq_srf_copy(&start));
    before.lacksSpans = patch.lacksSpans;
    return before;
}

}  // namespace

Surface MS_surface_between(const zq_spline* const sides[4]) {
    Surface made(zq_srf_4bs(sides[0], sides[1], sides[2], sides[3]));
    if (made && hasWeights(*made)) layInside(*made);
    return made;
}

bool MS_square_folds(const zq_surface& patch) {
    return curvenet::foldsBack(patch, 0.001, true, 0.02);
}

CornerPatch MS_square(const zq_spline* const sides[4], const PatchTask& asked, const SquareShape& shape) {
    PatchTask task = asked;
    const zq_spline* curves[4];
    std::copy_n(sides, 4, curves);
    std::vector<Spline> made;
    pairBends(curves, made, task);
    makeAlike(curves, made, task, shape);
    Surface start = between(curves, shape);
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    if (patch.surface && hasUndrawnEdge(*patch.surface, curves) && passSmoothly(curves, made, task))
        start = between(curves, shape), patch = MS_fit_corner_patch(start.get(), task);
    if (!patch.surface) return patch;
    const Surface inside = shape.isFromSides ? fromSides(*patch.surface, task, shape) : nullptr;
    // Nothing of that moves the joints much, but corners may need it.
    if (inside) patch = MS_fit_corner_patch(inside.get(), task);
    return noFarther(unfolded(std::move(patch), task), *start, task);
}
