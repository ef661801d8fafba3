#include "shapes/networks/closed_face.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/even_speed.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/networks/bent_patchwork.h"
#include "shapes/networks/even_curves.h"
#include "shapes/networks/folds.h"
#include "shapes/networks/round_faces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Edges of the surface in the order of the face's sides. The last two run against them.
constexpr SurfaceEdge kEdges[] = {{true, false}, {false, true}, {true, true}, {false, false}};

/// A cut right beside a knot leaves a span too short to bend. The patch finds its edges anew, so these needn't stay quite where they are.
/// But a small round corner between long sides is no such sliver: without its knots they would swing out.
void joinShortSpans(zq_spline& curve) {
    constexpr double kShort = 0.02, kNear = 1e-3;
    const double least = kShort * (curve.end() - curve.start());
    zq_mmbox box;
    zq_box_get(&curve, &box);
    const double near = kNear * zq_v_dist(box.min, box.max, 3);
    for (int i = 1; i < curve.spans;) {
        const double* ends = &curve.knots[curve.degree - 1];
        const double before = ends[i] - ends[i - 1],
                     after = i + 1 == curve.spans ? ends[i + 1] - ends[i] : least;
        const bool isShort = (before > 0 && before < least) || (after > 0 && after < least);
        const bool isKink = std::ranges::count(curve.knots, ends[i]) >= curve.degree;
        if (!isShort || isKink || zq_bs_rem_kn(ends[i], 1, &curve, near) <= 0) ++i;
    }
}

/// Knots of opposite sides that only the last digits of their lengths keep apart are one: at a kink, where that is. Between two kinks the
/// surface would run back.
void settleKnots(zq_spline& curve, const zq_spline& opposite) {
    constexpr double kSame = 1e-5;
    std::vector<double>& knots = curve.knots;
    for (const double its : opposite.knots) {
        if (!(its > kSame && its < 1 - kSame)) continue;
        const auto first = std::ranges::lower_bound(knots, its - kSame),
                   last = std::ranges::upper_bound(knots, its + kSame);
        if (first != last && *first == *std::prev(last) &&
            last - first <= std::ranges::count(opposite.knots, its))
            std::fill(first, last, its);
    }
}

/// Opposite sides have all their knots in common: next to one of the other side, a knot leaves the face a span as short.
void leaveKnotsBeside(zq_spline& curve, const zq_spline& opposite, double tolerance) {
    constexpr double kSame = 1e-9, kBeside = 0.003;
    const auto shareOf = [](const zq_spline& its, double knot) {
        return (knot - its.start()) / (its.end() - its.start());
    };
    for (int i = 1; i < curve.spans;) {
        const double knot = curve.knots[curve.degree - 1 + i], share = shareOf(curve, knot);
        const bool isKink = std::ranges::count(curve.knots, knot) >= curve.degree;
        const bool isBeside = std::ranges::any_of(opposite.knots, [&](double other) {
            const double apart = std::abs(shareOf(opposite, other) - share);
            return apart > kSame && apart < kBeside;
        });
        if (isKink || !isBeside || zq_bs_rem_kn(knot, 1, &curve, tolerance) <= 0) ++i;
    }
}

/// Of two opposite sides the shorter one gives way: it does so in the face's mirror image as well, which begins with another side.
std::array<int, 4> shorterFirst(const ZqOwned<zq_spline> (&sides)[4]) {
    constexpr double kClearly = 1 - 1e-6;
    std::array<int, 4> order{0, 1, 2, 3};
    const auto lengthOf = [&](int side) { return EvenSpeed(*sides[side]).length(); };
    for (const int i : {0, 1})
        if (lengthOf(i + 2) < kClearly * lengthOf(i)) std::swap(order[i], order[i + 2]);
    return order;
}

/// A face may bulge, but stays near its sides. Curves that contradict each other, as where they touch, would lead it astray.
bool isAstray(const zq_surface& face, const zq_surface& plain) {
    const zq_mmbox *box = zq_box(&face), *start = zq_box(&plain);
    const double room = zq_v_dist(start->min, start->max, 3);
    for (int c = 0; c < 3; ++c)
        if (!(box->min[c] > start->min[c] - room && box->max[c] < start->max[c] + room)) return true;
    return false;
}

/// A rim that nothing holds may curl up, though the face doesn't fold back over itself.
bool curlsUp(const zq_surface& face, const Sheet& sheet) {
    constexpr int kSteps = 40;
    constexpr double kUpright = 0.5;  // cosines: 60 degrees are more than any edge turns beside its sheet
    double least = 1, most = -1;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            const double u = std::lerp(face.u.start(), face.u.end(), double(i) / kSteps),
                         v = std::lerp(face.v.start(), face.v.end(), double(j) / kSteps);
            const Vector normal = nurbs::normalAt(face, u, v);
            const double cosine =
                dot(normal, sheet.groundAt(nurbs::pointAt(face, u, v), {}, JointOrder::Tangent).normal);
            least = std::min(least, cosine), most = std::max(most, cosine);
        }
    return least < kUpright && most > -kUpright;  // it may show either side
}

/// A face on a sheet stays there.
bool leaves(const zq_surface& face, const Sheet& sheet) {
    constexpr double kFar = 0.02;  // of the face
    const zq_mmbox* box = zq_box(&face);
    return largestOn(face, [&](const Point& at) { return distance(at, sheet.below(at)); }) >
           kFar * zq_v_dist(box->min, box->max, 3);
}

/// What a face starts from: a part that bulges as its corners tell, or the boolean sum of its sides.
enum class Start { Bulge, Sum };

JointDeviation largest(const zq_surface& face, std::span<const JointTask> tasks) {
    JointDeviation left;
    for (const JointTask& task : tasks) {
        const JointDeviation its = measureJoint(face, task.edge, task.joint);
        left.gap = std::max(left.gap, its.gap), left.angle = std::max(left.angle, its.angle);
        left.curvature = std::max(left.curvature, its.curvature);
    }
    return left;
}

/// Between curves that weave wildly a face takes so many control points that their equations would keep users waiting for minutes, and
/// hardly ever becomes smooth. It stays the calm one between its sides, and tells at which angles it meets its neighbours.
bool isTooLargeToSettle(const zq_surface& face) {
    constexpr double kMost = 4e9;  // multiplications for each of many steps: about a second
    const auto [less, more] = std::minmax<double>({double(face.u.cvCount()), double(face.v.cvCount())});
    // Either all points with their neighbours count, or those beside the edges, each with each.
    const double reach = 3 * less * std::max(face.u.degree, face.v.degree), beside = 3 * 4 * (less + more);
    return std::min(3 * less * more * reach * reach, beside * beside * beside / 6) > kMost;
}

/// A side that is only the end of the one before it.
ZqOwned<zq_spline> pointBehind(const zq_spline& before, bool atEnd) {
    ZqOwned<zq_spline> point(zq_bld_bs(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
    point->knots = {0, 1};
    for (const int i : {0, 1}) std::copy_n(before.cv(atEnd ? before.cvCount() - 1 : 0), 3, point->cv(i));
    return point;
}

bool isAsClose(const JointDeviation& joint, const JointDeviation& other, const JointDeviation& tolerances) {
    constexpr double kMuch = 1.3;
    return joint.gap <= std::max(tolerances.gap, kMuch * other.gap) &&
           joint.angle <= std::max(tolerances.angle, kMuch * other.angle) &&
           joint.curvature <= std::max(tolerances.curvature, kMuch * other.curvature);
}

/// Makes a plain face between its sides, and bends that towards what lies beside them.
class FaceCloser {
 public:
    FaceCloser(const Graph& graph, const Face& face, const NetworkOptions& options, Start begin)
        : m_graph(graph), m_face(face), m_options(options), m_begin(begin) {
        m_made.sides = face.sidesBefore;
    }
    NetworkFace closed() {
        if (!findSides()) return std::move(m_made);
        m_plain = surfaceBetween(m_curves);
        if (!m_plain) return std::move(m_made);
        m_made.surface = copyOf(*m_plain);
        m_isTooLarge = isTooLargeToSettle(*m_plain);
        for (int i = 0; i < 4; ++i) m_tasks.push_back(taskAt(i));
        meetNeighbours();
        return orCalmest();
    }

 private:
    using Curves = ZqOwned<zq_spline>[4];
    static constexpr double kAnything = 1e6;

    static ZqOwned<zq_surface> copyOf(const zq_surface& surface) {
        return ZqOwned<zq_surface>(zq_srf_copy(&surface));
    }
    bool isRim(const Part& part) const {
        const Edge& edge = m_graph.edges[part.edge];
        return edge.isRim() && !edge.isInMirror;
    }
    bool isTangent(const Part& part) const {
        const Edge& edge = m_graph.edges[part.edge];
        return edge.isTangent || (edge.isLedAslant && isRim(part));
    }

    /// False where one has no shape.
    bool findSides() {
        for (int i = 0; i < 4; ++i) {
            m_sides[i] = i < 2 ? m_face.sides[i] : m_face.sides[i].turned();
            m_curves[i] = m_graph.curveOf(m_sides[i]);
        }
        for (int i = 0; i < 4; ++i) {
            const int before = (i + 3) % 4;
            if (m_sides[i].parts.empty() && m_curves[before])
                m_curves[i] = pointBehind(*m_curves[before], before < 2);
        }
        if (std::ranges::any_of(m_curves, [](const auto& curve) { return !curve; })) return false;
        const std::array<int, 4> inOrder = shorterFirst(m_curves);
        const auto settleAll = [&] {
            for (const int i : inOrder) settleKnots(*m_curves[i], *m_curves[(i + 2) % 4]);
        };
        settleAll();
        for (int i = 0; i < 4; ++i) {
            ZqOwned<zq_spline>& curve = m_curves[i];
            m_exact[i].reset(zq_bs_copy(curve.get()));
            m_breaks[i] = breaksOf(*curve);
            if (!m_face.sheet) spreadKnots(curve, exactGap(m_options.gap, *curve) / 20);
            joinShortSpans(*curve);
            if (m_face.sheet)  // joints add what they need
                zq_bs_rem_kn_red(curve.get(), exactGap(m_options.gap, *curve) / 2);
        }
        settleAll();
        for (const int i : inOrder)
            leaveKnotsBeside(*m_curves[i], *m_curves[(i + 2) % 4], 10 * m_options.gap);
        return true;
    }

    /// The calmest one. On a sheet it lies there.
    ZqOwned<zq_surface> surfaceBetween(const Curves& curves) const {
        ZqOwned<zq_surface> plain(
            zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
        const bool isRound =
            !std::ranges::all_of(curves, [](const auto& curve) { return hardlyTurns(*curve); });
        if (plain && !m_face.sheet && isRound && m_begin == Start::Bulge)
            carryRound(*plain, m_graph, m_sides);
        if (!plain || !m_face.sheet) return plain;
        constexpr int kSheetSpans = 24;  // more of them only follow a sheet that swings, as over a fold
        ZqOwned<zq_surface> laid = m_face.sheet->between(curves, exactGap(m_options.gap, *plain) / 10,
                                                         std::min(m_options.mostSpans, kSheetSpans));
        return laid ? std::move(laid) : std::move(plain);
    }

    /// What the face has to run on into there.
    JointTask taskAt(int i) const {
        const Side& side = m_sides[i];
        // Reflections show curvature even where only tangent planes were asked for.
        JointTask task{kEdges[i], {}, JointOrder::Curvature};
        task.joint.degree = m_curves[i]->degree, task.joint.breaks = m_breaks[i];
        if (side.parts.empty()) {
            task.order = JointOrder::Position;
            task.joint.at = [place = Point(m_curves[i]->cv(0))](double, JointOrder) {
                JointGround ground;
                ground.place = place;
                return std::optional(ground);
            };
            return task;
        }
        const auto isTangent = [this](const Part& part) { return this->isTangent(part); };
        const bool isAll = std::ranges::all_of(side.parts, isTangent),
                   isSome = !isAll && std::ranges::any_of(side.parts, isTangent);
        const CornerKinks kinks(m_graph, m_face, i);
        const bool hasKinks = kinks.isAny(m_options.angle);
        if (isAll || hasKinks) task.order = JointOrder::Tangent;
        task.joint.at = [=, this](double share, JointOrder asked) {
            JointGround ground = m_graph.groundAt(m_sides[i], share, asked);
            if (isSome && isTangent(m_sides[i].partAt(share)))
                ground.doubt.curvature = ground.doubt.change = kAnything;
            if (hasKinks) ground.doubt.angle += kinks.at(i > 1 ? 1 - share : share);
            return std::optional(ground);
        };
        return task;
    }

    void meetNeighbours() {
        const std::vector<JointTask> held = m_tasks;
        const ZqOwned<zq_surface> start = letGoOfRims();
        if (!m_isTooLarge) {
            const JointAlignment closing =
                closeJoints(*m_made.surface, m_tasks, m_tolerances, m_options.mostSpans);
            m_made.left = closing.left, m_isTooLarge = closing.gaveUp;
            if (start && !m_isTooLarge) keepRims(*start, held, closing.each);
        }
        if (m_isTooLarge) m_made.surface = copyOf(*m_plain), m_made.left = largest(*m_plain, m_tasks);
        double least = 0;
        for (size_t i = 0; i < 4; ++i)
            if (m_tasks[i].order > JointOrder::Position)
                least = std::max(least, std::ranges::max(leastAngles(m_graph, m_face, i)));
        // What has to stay at a corner is no reason to try for long.
        if (m_made.left.angle > m_tolerances.angle && least < m_made.left.angle / 2) closeFiner();
        m_made.foldsBack = foldsBack(*m_made.surface);
    }
    /// What their corners tell about rims is where the face starts from, no more. Answers that start, if all of a side may leave it.
    ZqOwned<zq_surface> letGoOfRims() {
        const auto isRim = [this](const Part& part) { return this->isRim(part); };
        const auto hasRim = [&](const Side& side) { return std::ranges::any_of(side.parts, isRim); };
        if (std::ranges::none_of(m_sides, hasRim)) return nullptr;
        ZqOwned<zq_surface> start;
        const bool bulges = !m_face.sheet && m_begin == Start::Bulge;
        if (bulges && !m_isTooLarge)
            m_isTooLarge = closeJoints(*m_made.surface, m_tasks, m_tolerances, 0).gaveUp;
        if (m_isTooLarge || isAstray(*m_made.surface, *m_plain))
            m_made.surface = copyOf(*m_plain);
        else if (bulges)
            start = copyOf(*m_made.surface);
        for (int i = 0; i < 4; ++i) {
            if (!hasRim(m_sides[i])) continue;
            if (std::ranges::all_of(m_sides[i].parts, isRim))
                m_tasks[i].order = JointOrder::Position;
            else
                start.reset();
            m_tasks[i].joint.at = [this, i, at = std::move(m_tasks[i].joint.at)](double share,
                                                                                 JointOrder asked) {
                std::optional<JointGround> ground = at(share, asked);
                if (this->isRim(m_sides[i].partAt(share)))
                    ground->doubt = {0, kAnything, kAnything, kAnything};
                return ground;
            };
        }
        return start;
    }

    /// A rim that nothing holds may swing far though that hardly helps the joints. Then the face goes on meeting it, with more knots if need
    /// be. It does so as well where it would be sharp behind smooth joints.
    /// `held` are the tasks as they are with rims, `start` is the face that met these, and `left` what the joints have now.
    void keepRims(const zq_surface& start, const std::vector<JointTask>& held,
                  const std::vector<JointDeviation>& left) {
        constexpr int kMany = 1000;  // control points with which it would take seconds
        if (m_made.surface->cvs == start.cvs || start.u.cvCount() * start.v.cvCount() > kMany) return;
        constexpr double kFar = 0.02;
        const auto isFree = [&](size_t i) { return m_tasks[i].order < held[i].order; };
        bool swings = false;
        for (size_t i = 0; i < m_tasks.size(); ++i)
            swings |= isFree(i) && measureJoint(*m_made.surface, held[i].edge, held[i].joint).angle > kFar;
        for (const int spans : {0, m_options.mostSpans}) {
            if (!swings) return;
            ZqOwned<zq_surface> face(zq_srf_copy(&start));
            std::vector<JointDeviation> each = closeJoints(*face, held, m_tolerances, spans).each;
            bool isClose = true;
            for (size_t i = 0; i < m_tasks.size(); ++i) {
                if (isFree(i)) each[i] = {each[i].gap};
                isClose &= isAsClose(each[i], left[i], m_tolerances);
            }
            const bool isCalmer = !isClose && hasKink(m_graph, m_face.loop, *m_made.surface) &&
                                  !hasKink(m_graph, m_face.loop, *face) && !foldsBack(*face);
            if (!isClose && !isCalmer) continue;
            m_made.surface = std::move(face), m_made.left = largest(each);
            return;
        }
    }

    /// Where neighbours bend differently, or a side leaves one at a slant, no face is smooth beside both. With short spans at the corners the
    /// kink stays close to these.
    void closeFiner() {
        constexpr double kBesideCorners[] = {0.01, 0.03, 0.1, 0.3};
        constexpr int kDegree = 5, kManySpans = 16;
        ZqOwned<zq_surface> finer(zq_srf_copy(m_plain.get()));
        zq_srf_up_mu_mv(finer.get(), std::max(kDegree, m_plain->u.degree),
                        std::max(kDegree, m_plain->v.degree));
        for (const bool v : {false, true})
            for (const double share : kBesideCorners)
                for (const double at : {share, 1 - share}) {
                    const zq_surface::Direction& d = nurbs::directionOf(*finer, v);
                    zq_srf_add_kn(std::lerp(d.start(), d.end(), at), 1, v, finer.get(), 1e-9);
                }
        const int most = std::min(m_options.mostSpans, kManySpans);
        if (finer->u.spans > most || finer->v.spans > most) return;
        const JointDeviation left = closeJoints(*finer, m_tasks, m_tolerances, most).left;
        if (left.gap <= m_tolerances.gap && left.angle < m_made.left.angle / 2 && !foldsBack(*finer) &&
            !hasKink(m_graph, m_face.loop, *finer))
            m_made.surface = std::move(finer), m_made.left = left;
    }

    /// Where it folds, goes astray or leaves its sheet, the calmest one between its sides, if these allow that.
    NetworkFace orCalmest() {
        constexpr double kAtSides = 1e-4;
        const zq_surface& surface = *m_made.surface;
        // Between sides that touch, the slightest unevenness of theirs tells the corner where to go.
        const bool isFolded = (m_made.foldsBack && !foldsBack(*m_plain)) ||
                              (foldsBack(surface, kAtSides) && !foldsBack(*m_plain, kAtSides));
        const bool isUsable = !isFolded && !isAstray(surface, *m_plain),
                   isOpen = m_made.left.gap > m_tolerances.gap;
        const bool hasLeftSides = m_isTooLarge && isOpen;  // its sides were only nearly these
        const bool curls = m_face.sheet && curlsUp(surface, *m_face.sheet);
        if (isUsable && !hasLeftSides && !curls && !(m_face.sheet && leaves(surface, *m_face.sheet)))
            return std::move(m_made);
        ZqOwned<zq_surface> calm = surfaceBetween(m_exact);
        JointDeviation left = largest(*calm, m_tasks);
        // A sheet goes smoothly through curves that have corners there. Better one that leaves it than a slit.
        if (isUsable && left.gap > m_tolerances.gap && !isOpen) {
            m_made.foldsBack |= curls;
            return std::move(m_made);
        }
        if (m_face.sheet && left.gap > m_tolerances.gap) {
            ZqOwned<zq_surface> free(
                zq_srf_4bs(m_exact[0].get(), m_exact[1].get(), m_exact[2].get(), m_exact[3].get()));
            const JointDeviation its = largest(*free, m_tasks);
            if (its.gap <= m_tolerances.gap && !foldsBack(*free)) calm = std::move(free), left = its;
        }
        m_made.surface = std::move(calm), m_made.left = left, m_made.foldsBack = foldsBack(*m_made.surface);
        return std::move(m_made);
    }

    const Graph& m_graph;
    const Face& m_face;
    const NetworkOptions& m_options;
    const Start m_begin;
    /// Two faces meet in each joint, and both may be off.
    const JointDeviation m_tolerances{m_options.gap / 2, m_options.angle / 2, m_options.curvature, 0};
    Side m_sides[4];           ///< opposite ones run the same way
    Curves m_curves, m_exact;  ///< with knots that suit the face, and as they were
    std::vector<Crossing> m_breaks[4];
    std::vector<JointTask> m_tasks;
    ZqOwned<zq_surface> m_plain;
    NetworkFace m_made;
    bool m_isTooLarge = false;  ///< then it is never bent
};

/// Nobody meets it, and one of its sides is straight.
bool isAloneBesideLine(const Graph& graph, const Face& face) {
    const auto isWhole = [&](const Side& side) {
        return !side.parts.empty() && std::ranges::all_of(side.parts, [&](const Part& part) {
            return graph.edges[part.edge].isRim();
        });
    };
    return !face.sheet && !face.woven && std::ranges::all_of(face.sides, isWhole) &&
           std::ranges::any_of(face.sides, [&](const Side& side) {
               const ZqOwned<zq_spline> curve = graph.curveOf(side);
               return curve && hardlyTurns(*curve);
           });
}

}  // namespace

/// What corners tell about a face suits those that bulge on all sides. Beside a straight one it would bow out over that: there it is the
/// sum of its sides, as ruled as these are. Where it has to stand upright on a mirror's plane, neither is sure: the smaller one counts.
NetworkFace closedFace(const Graph& graph, const Face& face, const NetworkOptions& options) {
    NetworkFace made;
    if (face.woven) {
        made.sides = face.sidesBefore, made.surface.reset(zq_srf_copy(face.woven.get()));
        return made;
    }
    const auto closedFrom = [&](Start begin) { return FaceCloser(graph, face, options, begin).closed(); };
    if (!isAloneBesideLine(graph, face)) return closedFrom(Start::Bulge);
    NetworkFace sum = closedFrom(Start::Sum);
    const bool isInMirror = std::ranges::any_of(face.sides, [&](const Side& side) {
        return std::ranges::any_of(side.parts,
                                   [&](const Part& part) { return graph.edges[part.edge].isInMirror; });
    });
    if (!isInMirror) return sum;
    NetworkFace bulge = closedFrom(Start::Bulge);
    if (!sum.surface || !bulge.surface) return sum.surface ? std::move(sum) : std::move(bulge);
    if (sum.foldsBack != bulge.foldsBack) return sum.foldsBack ? std::move(bulge) : std::move(sum);
    const double areas[] = {zq_area_srf(sum.surface.get(), options.gap),
                            zq_area_srf(bulge.surface.get(), options.gap)};
    return areas[0] <= areas[1] ? std::move(sum) : std::move(bulge);
}

}  // namespace curvenet
