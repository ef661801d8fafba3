#include "shapes/networks/curve_network.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <utility>

#include "base/os/tasks.h"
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
#include "shapes/networks/edge_measure.h"
#include "shapes/networks/even_curves.h"
#include "shapes/networks/folds.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/round_faces.h"
#include "shapes/networks/strips.h"
#include "shapes/networks/turns.h"

using namespace curvenet;
using qxLinear::Point;
using qxLinear::Vector;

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

/// The calmest one between the curves of its sides. One on a sheet lies there.
ZqOwned<zq_surface> surfaceBetween(const ZqOwned<zq_spline> (&curves)[4], const Side (&sides)[4],
                                   const Graph& graph, const Face& face, const NetworkOptions& options,
                                   Start start) {
    ZqOwned<zq_surface> plain(zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
    const bool isRound = !std::ranges::all_of(curves, [](const auto& curve) { return hardlyTurns(*curve); });
    if (plain && !face.sheet && isRound && start == Start::Bulge) carryRound(*plain, graph, sides);
    if (!plain || !face.sheet) return plain;
    constexpr int kSheetSpans = 24;  // more of them only follow a sheet that swings, as over a fold
    ZqOwned<zq_surface> laid = face.sheet->between(curves, exactGap(options.gap, *plain) / 10,
                                                   std::min(options.mostSpans, kSheetSpans));
    return laid ? std::move(laid) : std::move(plain);
}

/// Where neighbours bend differently, or a side leaves one at a slant, no face is smooth beside both. With short spans at the corners the
/// kink stays close to these.
void closeFiner(const Graph& graph, int loop, const zq_surface& plain, std::span<const JointTask> tasks,
                const JointDeviation& tolerances, int mostSpans, NetworkFace& made) {
    constexpr double kBesideCorners[] = {0.01, 0.03, 0.1, 0.3};
    constexpr int kDegree = 5, kManySpans = 16;
    ZqOwned<zq_surface> finer(zq_srf_copy(&plain));
    zq_srf_up_mu_mv(finer.get(), std::max(kDegree, plain.u.degree), std::max(kDegree, plain.v.degree));
    for (const bool v : {false, true})
        for (const double share : kBesideCorners)
            for (const double at : {share, 1 - share}) {
                const zq_surface::Direction& d = nurbs::directionOf(*finer, v);
                zq_srf_add_kn(std::lerp(d.start(), d.end(), at), 1, v, finer.get(), 1e-9);
            }
    const int most = std::min(mostSpans, kManySpans);
    if (finer->u.spans > most || finer->v.spans > most) return;
    const JointDeviation left = closeJoints(*finer, tasks, tolerances, most).left;
    if (left.gap <= tolerances.gap && left.angle < made.left.angle / 2 && !foldsBack(*finer) &&
        !hasKink(graph, loop, *finer))
        made.surface = std::move(finer), made.left = left;
}

double leastAngle(const Graph& graph, const Face& face, size_t side) {
    return std::ranges::max(leastAngles(graph, face, side));
}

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

/// A rim that nothing holds may swing far though that hardly helps the joints. Then the face goes on meeting it, with more knots if need
/// be. It does so as well where it would be sharp behind smooth joints.
/// `held` are the tasks as they are with rims, `start` is the face that met these, and `left` what the joints have now.
void keepRims(const Graph& graph, int loop, const zq_surface& start, std::span<const JointTask> held,
              std::span<const JointTask> tasks, const std::vector<JointDeviation>& left,
              const JointDeviation& tolerances, int mostSpans, NetworkFace& made) {
    constexpr int kMany = 1000;  // control points with which it would take seconds
    if (made.surface->cvs == start.cvs || start.u.cvCount() * start.v.cvCount() > kMany) return;
    constexpr double kFar = 0.02;
    const auto isRim = [&](size_t i) { return tasks[i].order < held[i].order; };
    bool swings = false;
    for (size_t i = 0; i < tasks.size(); ++i)
        swings |= isRim(i) && measureJoint(*made.surface, held[i].edge, held[i].joint).angle > kFar;
    for (const int spans : {0, mostSpans}) {
        if (!swings) return;
        ZqOwned<zq_surface> face(zq_srf_copy(&start));
        std::vector<JointDeviation> each = closeJoints(*face, held, tolerances, spans).each;
        bool isClose = true;
        for (size_t i = 0; i < tasks.size(); ++i) {
            if (isRim(i)) each[i] = {each[i].gap};
            isClose &= isAsClose(each[i], left[i], tolerances);
        }
        const bool isCalmer = !isClose && hasKink(graph, loop, *made.surface) &&
                              !hasKink(graph, loop, *face) && !foldsBack(*face);
        if (!isClose && !isCalmer) continue;
        made.surface = std::move(face), made.left = largest(each);
        return;
    }
}

NetworkFace closedFrom(Start begin, const Graph& graph, const Face& face, const NetworkOptions& options) {
    NetworkFace made;
    made.sides = face.sidesBefore;
    if (face.woven) {
        made.surface.reset(zq_srf_copy(face.woven.get()));
        return made;
    }
    Side sides[4];
    ZqOwned<zq_spline> curves[4], exact[4];
    for (int i = 0; i < 4; ++i) {
        sides[i] = i < 2 ? face.sides[i] : face.sides[i].turned();
        curves[i] = graph.curveOf(sides[i]);
    }
    for (int i = 0; i < 4; ++i) {
        const int before = (i + 3) % 4;
        if (sides[i].parts.empty() && curves[before]) curves[i] = pointBehind(*curves[before], before < 2);
    }
    if (std::ranges::any_of(curves, [](const auto& curve) { return !curve; })) return made;
    const std::array<int, 4> inOrder = shorterFirst(curves);
    const auto settleAll = [&] {
        for (const int i : inOrder) settleKnots(*curves[i], *curves[(i + 2) % 4]);
    };
    settleAll();
    std::vector<Crossing> breaks[4];
    for (int i = 0; i < 4; ++i) {
        exact[i].reset(zq_bs_copy(curves[i].get()));
        breaks[i] = breaksOf(*curves[i]);
        if (!face.sheet) spreadKnots(curves[i], exactGap(options.gap, *curves[i]) / 20);
        joinShortSpans(*curves[i]);
        if (face.sheet)  // joints add what they need
            zq_bs_rem_kn_red(curves[i].get(), exactGap(options.gap, *curves[i]) / 2);
    }
    settleAll();
    for (const int i : inOrder) leaveKnotsBeside(*curves[i], *curves[(i + 2) % 4], 10 * options.gap);
    made.surface = surfaceBetween(curves, sides, graph, face, options, begin);
    if (!made.surface) return made;
    const ZqOwned<zq_surface> plain(zq_srf_copy(made.surface.get()));
    bool isTooLarge = isTooLargeToSettle(*plain);

    std::vector<JointTask> tasks;
    bool hasRims = false;
    const auto isRim = [&](const Part& part) {
        const Edge& edge = graph.edges[part.edge];
        return edge.isRim() && !edge.isInMirror;
    };
    static constexpr double kAnything = 1e6;
    for (int i = 0; i < 4; ++i) {
        // Reflections show curvature even where only tangent planes were asked for.
        JointTask task{kEdges[i], {}, JointOrder::Curvature};
        task.joint.at = [&graph, side = sides[i]](double share, JointOrder asked) {
            return std::optional(graph.groundAt(side, share, asked));
        };
        const auto isTangent = [&graph, &isRim](const Part& part) {
            const Edge& edge = graph.edges[part.edge];
            return edge.isTangent || (edge.isLedAslant && isRim(part));
        };
        if (std::ranges::all_of(sides[i].parts, isTangent)) {
            task.order = JointOrder::Tangent;
        } else if (std::ranges::any_of(sides[i].parts, isTangent)) {
            task.joint.at = [at = std::move(task.joint.at), side = sides[i], isTangent](double share,
                                                                                        JointOrder asked) {
                std::optional<JointGround> ground = at(share, asked);
                if (ground && isTangent(side.partAt(share)))
                    ground->doubt.curvature = ground->doubt.change = kAnything;
                return ground;
            };
        }
        if (const CornerKinks kinks(graph, face, i); kinks.isAny(options.angle)) {
            task.order = JointOrder::Tangent;
            task.joint.at = [at = std::move(task.joint.at), kinks, isTurned = i > 1](double share,
                                                                                     JointOrder asked) {
                std::optional<JointGround> ground = at(share, asked);
                ground->doubt.angle += kinks.at(isTurned ? 1 - share : share);
                return ground;
            };
        }
        if (sides[i].parts.empty()) {
            task.order = JointOrder::Position;
            task.joint.at = [place = Point(curves[i]->cv(0))](double, JointOrder) {
                JointGround ground;
                ground.place = place;
                return std::optional(ground);
            };
        }
        task.joint.degree = curves[i]->degree, task.joint.breaks = breaks[i];
        hasRims |= std::ranges::any_of(sides[i].parts, isRim);
        tasks.push_back(std::move(task));
    }
    // Two faces meet in each joint, and both may be off.
    const JointDeviation tolerances{options.gap / 2, options.angle / 2, options.curvature, 0};
    const std::vector<JointTask> held = tasks;
    ZqOwned<zq_surface> start;
    if (hasRims) {  // what their corners tell about them is where the face starts from, no more
        const bool bulges = !face.sheet && begin == Start::Bulge;
        if (bulges && !isTooLarge) isTooLarge = closeJoints(*made.surface, tasks, tolerances, 0).gaveUp;
        if (isTooLarge || isAstray(*made.surface, *plain))
            made.surface.reset(zq_srf_copy(plain.get()));
        else if (bulges)
            start.reset(zq_srf_copy(made.surface.get()));
        for (int i = 0; i < 4; ++i) {
            if (std::ranges::none_of(sides[i].parts, isRim)) continue;
            if (std::ranges::all_of(sides[i].parts, isRim))
                tasks[i].order = JointOrder::Position;
            else
                start.reset();
            tasks[i].joint.at = [at = std::move(tasks[i].joint.at), side = sides[i], isRim](
                                    double share, JointOrder asked) {
                std::optional<JointGround> ground = at(share, asked);
                if (isRim(side.partAt(share))) ground->doubt = {0, kAnything, kAnything, kAnything};
                return ground;
            };
        }
    }
    if (!isTooLarge) {
        const JointAlignment closing = closeJoints(*made.surface, tasks, tolerances, options.mostSpans);
        made.left = closing.left, isTooLarge = closing.gaveUp;
        if (start && !isTooLarge)
            keepRims(graph, face.loop, *start, held, tasks, closing.each, tolerances, options.mostSpans,
                     made);
    }
    if (isTooLarge) made.surface.reset(zq_srf_copy(plain.get())), made.left = largest(*plain, tasks);
    double least = 0;
    for (size_t i = 0; i < 4; ++i)
        if (tasks[i].order > JointOrder::Position) least = std::max(least, leastAngle(graph, face, i));
    // What has to stay at a corner is no reason to try for long.
    if (made.left.angle > tolerances.angle && least < made.left.angle / 2)
        closeFiner(graph, face.loop, *plain, tasks, tolerances, options.mostSpans, made);
    made.foldsBack = foldsBack(*made.surface);
    constexpr double kAtSides = 1e-4;
    // Between sides that touch, the slightest unevenness of theirs tells the corner where to go.
    const bool isFolded = (made.foldsBack && !foldsBack(*plain)) ||
                          (foldsBack(*made.surface, kAtSides) && !foldsBack(*plain, kAtSides));
    const bool isUsable = !isFolded && !isAstray(*made.surface, *plain);
    const bool hasLeftSides =
        isTooLarge && made.left.gap > tolerances.gap;  // its sides were only nearly these
    const bool curls = face.sheet && curlsUp(*made.surface, *face.sheet);
    if (isUsable && !hasLeftSides && !curls && !(face.sheet && leaves(*made.surface, *face.sheet)))
        return made;
    ZqOwned<zq_surface> calm = surfaceBetween(exact, sides, graph, face, options, begin);
    JointDeviation left = largest(*calm, tasks);
    // A sheet goes smoothly through curves that have corners there. Better one that leaves it than a slit.
    if (isUsable && left.gap > tolerances.gap && made.left.gap <= tolerances.gap) {
        made.foldsBack |= curls;
        return made;
    }
    if (face.sheet && left.gap > tolerances.gap) {
        ZqOwned<zq_surface> free(zq_srf_4bs(exact[0].get(), exact[1].get(), exact[2].get(), exact[3].get()));
        const JointDeviation its = largest(*free, tasks);
        if (its.gap <= tolerances.gap && !foldsBack(*free)) calm = std::move(free), left = its;
    }
    made.surface = std::move(calm), made.left = left, made.foldsBack = foldsBack(*made.surface);
    return made;
}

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

/// What corners tell about a face suits those that bulge on all sides. Beside a straight one it would bow out over that: there it is the
/// sum of its sides, as ruled as these are. Where it has to stand upright on a mirror's plane, neither is sure: the smaller one counts.
NetworkFace closed(const Graph& graph, const Face& face, const NetworkOptions& options) {
    if (!isAloneBesideLine(graph, face)) return closedFrom(Start::Bulge, graph, face, options);
    NetworkFace sum = closedFrom(Start::Sum, graph, face, options);
    const bool isInMirror = std::ranges::any_of(face.sides, [&](const Side& side) {
        return std::ranges::any_of(side.parts,
                                   [&](const Part& part) { return graph.edges[part.edge].isInMirror; });
    });
    if (!isInMirror) return sum;
    NetworkFace bulge = closedFrom(Start::Bulge, graph, face, options);
    if (!sum.surface || !bulge.surface) return sum.surface ? std::move(sum) : std::move(bulge);
    if (sum.foldsBack != bulge.foldsBack) return sum.foldsBack ? std::move(bulge) : std::move(sum);
    const double areas[] = {zq_area_srf(sum.surface.get(), options.gap),
                            zq_area_srf(bulge.surface.get(), options.gap)};
    return areas[0] <= areas[1] ? std::move(sum) : std::move(bulge);
}

/// Of each face, which it numbers. A hole has the number of the face that it is in.
std::vector<std::vector<int>> curvesRound(Graph& graph, std::span<const int> numbers) {
    std::vector<std::vector<int>> loops(graph.faces.size());
    for (size_t i = 0; i < loops.size(); ++i) {
        graph.faces[i].loop = graph.faces[i].holeIn < 0 ? static_cast<int>(i) : graph.faces[i].holeIn;
        std::set<int> curves;
        for (const Side& side : graph.faces[i].sides)
            for (const Part& part : side.parts)
                if (const int source = graph.edges[part.edge].source; source >= 0)
                    curves.insert(numbers[source]);
        loops[i].assign(curves.begin(), curves.end());
    }
    return loops;
}

/// Of each face, by its number.
std::vector<std::vector<NetworkStretch>> stretchesRound(const Graph& graph, std::span<const int> numbers) {
    std::vector<std::vector<NetworkStretch>> loops(graph.faces.size());
    for (size_t i = 0; i < loops.size(); ++i)
        for (const Side& side : graph.faces[i].sides)
            for (const Part& part : side.parts) {
                const Edge& edge = graph.edges[part.edge];
                if (edge.source >= 0) loops[i].push_back({numbers[edge.source], edge.from, edge.to});
            }
    return loops;
}

/// Divides the faces until each part has four sides. Round several holes not every way to do that leaves room for all. Where all ways fold
/// a part round the corner of a window that is slightly round, they are tried again with cuts from there.
void divideFaces(Graph& graph) {
    constexpr std::ptrdiff_t kFewAttempts = 3, kMostAttempts = 8, kMuch = 2400;
    const auto holes = std::ranges::count_if(graph.faces, [](const Face& face) { return face.holeIn >= 0; });
    if (holes == 0) return cutFaces(graph), addMiddles(graph);
    const Graph whole = std::move(graph);
    const auto most = std::clamp<std::ptrdiff_t>(kMuch / holes, kFewAttempts, kMostAttempts);
    std::ptrdiff_t fewest = -1;
    for (int attempt = 0; attempt < 2 * most && fewest != 0; ++attempt) {
        Graph its = whole;
        cutFaces(its, static_cast<int>(attempt % most), attempt >= most);
        addMiddles(its);
        std::vector<char> folds(its.faces.size());
        qxUtil::parallelFor(folds.size(), 1, [&](size_t i) { folds[i] = wouldFold(its, its.faces[i]); });
        const auto faults = std::ssize(its.partsLost) + std::ranges::count(folds, true);
        if (fewest < 0 || faults < fewest) fewest = faults, graph = std::move(its);
    }
}

struct Patches {
    Graph graph;  ///< divided
    std::vector<NetworkFace> faces;
    std::set<int> curvesRoundLost;  ///< round parts that have no surface
};
Patches patchesOf(Graph graph, const std::vector<std::vector<int>>& loops, const NetworkOptions& options) {
    leadWalls(graph, options.gap, options.angle);
    findOwnBends(graph);
    divideFaces(graph);
    if (!options.sharesKnots) pairArcs(graph, Speed::Smooth);  // each face has its own parameters then
    for (Face& face : graph.faces)
        if (!face.paired.empty()) face.sides = std::move(face.paired);
    std::vector<NetworkFace> faces(graph.faces.size());
    qxUtil::parallelFor(faces.size(), 1, [&](size_t i) {
        faces[i] = closed(graph, graph.faces[i], options);
        faces[i].number = graph.faces[i].loop, faces[i].curves = loops[faces[i].number];
        faces[i].hasKink = faces[i].surface && !graph.faces[i].isDrawnOut &&
                           hasKink(graph, faces[i].number, *faces[i].surface);
    });
    std::set<int> round;
    for (const int lost : graph.partsLost) round.insert(loops[lost].begin(), loops[lost].end());
    return {std::move(graph), std::move(faces), std::move(round)};
}

struct Faults {
    /// Parts that are missing or fold back, and edges that leave their curves or the next part
    std::ptrdiff_t broken = 0;
    std::ptrdiff_t kinks = 0;  ///< joints that aren't smooth,
    double angle = 0;          ///< and the largest one there

    std::ptrdiff_t count() const { return broken + kinks; }
    /// Many slight kinks are better than a few large ones.
    bool isLess(const Faults& other) const {
        constexpr double kMuch = 4;
        return count() < other.count() && (broken < other.broken || angle < kMuch * other.angle);
    }
};
Faults faultsOf(const Patches& patches, const NetworkOptions& options, std::span<const int> numbers) {
    Faults faults;
    faults.broken = std::ssize(patches.graph.partsLost) +
                    std::ranges::count_if(patches.faces, [](const NetworkFace& face) {
                        return !face.surface || face.foldsBack || face.hasKink;
                    });
    for (const NetworkEdge& edge : measureEdges(patches.graph, patches.faces, numbers)) {
        const double angle = edge.isJoint && !edge.isCrease ? edge.left.angle : 0;
        if (edge.left.gap > options.gap)
            ++faults.broken;
        else if (angle > options.angle)
            ++faults.kinks;
        faults.angle = std::max(faults.angle, angle);
    }
    return faults;
}

/// Whether no face at all would be smooth beside any of its sides, as between flat neighbours that lean apart.
bool hasNoSmoothSide(const Graph& graph, const Face& face, double angle) {
    for (size_t i = 0; i < face.sides.size(); ++i) {
        const bool isHeld = std::ranges::all_of(
            face.sides[i].parts, [&](const Part& part) { return graph.edges[part.edge].neighbour; });
        if (!isHeld || leastAngle(graph, face, i) <= angle) return false;
    }
    return true;
}

/// Which faces have such parts, or none at all. What lies on a sheet does already.
std::set<int> poorFaces(const Patches& patches, const NetworkOptions& options, const Graph& before) {
    std::set<int> poor, found;
    for (size_t i = 0; i < patches.faces.size(); ++i) {
        const NetworkFace& face = patches.faces[i];
        found.insert(face.number);
        if (patches.graph.faces[i].sheet) continue;
        const bool isWrong = !face.surface || face.foldsBack || face.hasKink || face.left.gap > options.gap;
        if (isWrong || (face.left.angle > options.angle &&
                        !hasNoSmoothSide(before, before.faces[face.number], options.angle)))
            poor.insert(face.number);
    }
    for (int i = 0; i < static_cast<int>(before.faces.size()); ++i)
        if (before.faces[i].holeIn < 0 && !found.contains(i)) poor.insert(i);
    return poor;
}

/// The corners of wavy curves tell little about the face between them: all of the curves do. Only where that makes it better. A tangle, as
/// while curves are moved one after the other, stays one, and would only take twice as long.
void layPoorFaces(Patches& patches, const Graph& before, const std::vector<std::vector<int>>& loops,
                  const NetworkOptions& options, std::span<const int> numbers) {
    constexpr std::ptrdiff_t kMany = 12, kManyEach = 4;
    const std::set<int> poor = poorFaces(patches, options, before);
    const Faults faults = poor.empty() ? Faults() : faultsOf(patches, options, numbers);
    const bool isTangle = faults.count() > std::max(kMany, kManyEach * std::ssize(poor));
    if (faults.count() == 0 || isTangle) return;
    Graph graph = before;
    laySheets(graph, options.gap, poor);
    if (std::ranges::none_of(poor, [&](int face) { return graph.faces[face].sheet != nullptr; })) return;
    Patches laid = patchesOf(std::move(graph), loops, options);
    if (faultsOf(laid, options, numbers).isLess(faults)) patches = std::move(laid);
}

/// Draws sections that are missing at round corners. They belong to none of the curves.
void addCornerSections(Graph& graph, std::vector<Source> sources, double gap) {
    const int drawn = static_cast<int>(sources.size());
    const std::vector<ZqOwned<zq_spline>> sections = cornerSections(graph, gap);
    if (sections.empty()) return;
    for (const auto& section : sections) sources.push_back({section.get(), nullptr, false, true});
    graph = graphOf(sources, gap);
    findFaces(graph);
    for (Edge& edge : graph.edges)
        if (edge.source >= drawn) edge.source = -1;
}

Patches patchesBetween(const std::vector<Source>& sources, const NetworkOptions& options,
                       std::span<const int> numbers, double* missed, int* openEnds) {
    Graph graph = graphOf(sources, options.gap);
    findFaces(graph);
    if (missed) *missed = largestMiss(sources, graph, options.gap);
    if (openEnds) *openEnds = countOpenEnds(graph);
    addCornerSections(graph, sources, options.gap);
    constexpr double kLeastFold = 1e-3;  // less may come from crossings that aren't quite exact
    cutCreases(graph, options.creaseAngle,
               options.foldsAlongLines ? std::max(options.angle, kLeastFold) : options.creaseAngle);
    if (options.foldsAlongLines) freeBesideLines(graph);
    joinSides(graph);
    const std::vector<std::vector<int>> loops = curvesRound(graph, numbers);
    const auto stretches = stretchesRound(graph, numbers);
    if (!options.sharesKnots) pairArcs(graph, Speed::Even);
    graph.findShapes();
    findFloors(graph);
    drawOutFaces(graph, options.gap, options.angle);
    weaveGrids(graph, options.gap);
    layDomes(graph, options.gap);
    const Graph whole = graph;
    laySheets(graph, options.gap);
    Patches patches = patchesOf(std::move(graph), loops, options);
    layPoorFaces(patches, whole, loops, options, numbers);
    for (NetworkFace& face : patches.faces) face.stretches = stretches[face.number];
    return patches;
}

bool isClosed(const NetworkFace& face, double gap) {
    return face.surface && face.left.gap <= gap;
}
/// How many parts leave a hole.
std::ptrdiff_t holesIn(const Patches& patches, double gap) {
    return std::ssize(patches.graph.partsLost) +
           std::ranges::count_if(patches.faces, [&](const NetworkFace& its) { return !isClosed(its, gap); });
}

/// Some neighbours can't be gone on from, as at the end of a tube, which stands upright all round. Then the faces only end there, and tell
/// at which angle.
void closeAnyway(Patches& patches, std::vector<Source> sources, const NetworkOptions& options,
                 std::span<const int> numbers) {
    std::set<int> round = patches.curvesRoundLost;
    for (const NetworkFace& face : patches.faces)
        if (!isClosed(face, options.gap)) round.insert(face.curves.begin(), face.curves.end());
    std::vector<const zq_surface*> neighbours(sources.size());
    for (size_t i = 0; i < sources.size(); ++i)
        if (round.contains(numbers[i])) neighbours[i] = std::exchange(sources[i].neighbour, nullptr);
    if (std::ranges::none_of(neighbours, [](const zq_surface* its) { return its != nullptr; })) return;
    Patches plain = patchesBetween(sources, options, numbers, nullptr, nullptr);
    if (plain.faces.empty() || holesIn(plain, options.gap) >= holesIn(patches, options.gap)) return;
    patches = std::move(plain);
    for (Edge& edge : patches.graph.edges) {
        if (edge.source < 0 || !neighbours[edge.source]) continue;
        edge.neighbour = neighbours[edge.source];
        edge.sheet = nullptr;
        edge.findFeet(), edge.findTilts(patches.graph.vertices);
    }
    double angle = 0;
    for (const NetworkEdge& edge : measureEdges(patches.graph, patches.faces, numbers))
        if (edge.isJoint && !edge.isCrease) angle = std::max(angle, edge.left.angle);
    for (NetworkFace& face : patches.faces)
        if (std::ranges::any_of(face.curves, [&](int curve) { return round.contains(curve); }))
            face.left.angle = std::max(face.left.angle, angle);
}

/// More finely than while faces were chosen: what is left then has to be told.
void tellKinks(const Graph& graph, std::vector<NetworkFace>& faces) {
    constexpr int kLines = 24;
    qxUtil::parallelFor(faces.size(), 1, [&](size_t i) {
        NetworkFace& face = faces[i];
        face.hasKink |=
            face.surface && !graph.faces[i].isDrawnOut && hasKink(graph, face.number, *face.surface, kLines);
    });
}

/// Below lines that meet at its top a round body has no reason to bend inwards.
void tellDents(const Graph& graph, std::vector<NetworkFace>& faces, double gap) {
    constexpr double kDeep = 5;
    std::vector<const zq_surface*> surfaces;
    for (const NetworkFace& face : faces) surfaces.push_back(face.surface.get());
    for (const int dome : graph.underDomes) {
        const bool hasIt = hasDent(graph, dome, surfaces, kDeep * gap);
        for (NetworkFace& face : faces) face.hasDent |= hasIt && face.number == dome;
    }
}

}  // namespace

std::vector<NetworkFace> MS_curve_network(std::span<const NetworkCurve> curves, const NetworkOptions& options,
                                          double* missed, std::vector<NetworkEdge>* edges, int* open,
                                          int* openEnds) {
    std::vector<Source> sources;
    std::vector<int> numbers;  // of the curves that can be used
    for (const NetworkCurve& curve : curves)
        if (nurbs::isSound(curve.curve) && curve.curve->dim == 3) {
            sources.push_back({curve.curve, curve.neighbour, curve.isCrease, curve.isTangent});
            numbers.push_back(static_cast<int>(&curve - curves.data()));
        }
    Patches patches = patchesBetween(sources, options, numbers, missed, openEnds);
    closeAnyway(patches, sources, options, numbers);
    Graph& divided = patches.graph;
    std::vector<NetworkFace>& faces = patches.faces;
    tellKinks(divided, faces);
    tellDents(divided, faces, options.gap);
    turnAlike(divided, faces);
    if (options.sharesKnots) shareKnots(divided, faces);
    if (edges) *edges = measureEdges(divided, faces, numbers);
    const size_t without = std::erase_if(faces, [](const NetworkFace& face) { return !face.surface; });
    if (open) *open = static_cast<int>(divided.partsLost.size() + without) + divided.loopsLost;
    return std::move(faces);
}
