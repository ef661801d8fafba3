#include "geometry/trims/cut.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <numeric>
#include <optional>
#include <ranges>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "application/tolerances.h"
#include "base/linear/points.h"
#include "commands/trim/drawers.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

bool findInside(const zq_face* face, double& u, double& v) {
    return zq_uv_f_act(face, &u, &v, 100 * ZQ_tol_knot) != 0;
}

/// Wherever that is. The middle does for most regions, and needn't be looked for.
bool findAnyInside(const zq_face* face, double& u, double& v) {
    const nurbs::Region region(face);
    if (region.empty()) return false;
    const double room = 100 * ZQ_tol_knot;
    u = std::midpoint(region.min()[0], region.max()[0]), v = std::midpoint(region.min()[1], region.max()[1]);
    const auto holds = [&](double du, double dv) { return region.contains(u + du, v + dv, 0); };
    return (holds(-room, 0) && holds(room, 0) && holds(0, -room) && holds(0, room)) || findInside(face, u, v);
}

/// The curve's number, from 0 on, and the stretch of it that the edge runs along.
std::optional<std::pair<size_t, TrimEdgeRange>> stretchAt(const zq_tedge* edge,
                                                          const std::vector<MO_Curve_on_Surface*>& curves) {
    if (edge->mark == 0 || !edge->pedge) return std::nullopt;
    const size_t number = static_cast<size_t>(std::abs(edge->mark)) - 1;
    const zq_spline &curve = *curves[number]->spline, &part = *edge->pedge->first;
    const auto share = [&](double t) { return (t - curve.start()) / (curve.end() - curve.start()); };
    return std::pair(number, TrimEdgeRange{share(part.start()), share(part.end()), edge->mark > 0});
}

using Ranges = std::vector<TrimEdgeRange>;

/// All stretches have the region on the same side of the curve.
bool areOnOneSide(const Ranges& a, const Ranges& b) {
    const auto isOther = [&](const TrimEdgeRange& range) { return range.increasing != a[0].increasing; };
    return !a.empty() && std::ranges::none_of(a, isOther) && std::ranges::none_of(b, isOther);
}

Ranges joined(Ranges ranges, const Ranges& more) {
    ranges.insert(ranges.end(), more.begin(), more.end());
    std::ranges::sort(ranges, {}, &TrimEdgeRange::low);
    size_t last = 0;
    for (const TrimEdgeRange& range : ranges)
        if (range.low <= ranges[last].high + ZQ_tol_knot)
            ranges[last].high = std::max(ranges[last].high, range.high);
        else
            ranges[++last] = range;
    ranges.resize(last + 1);
    return ranges;
}

/// The whole curve without the stretches that have others on that side.
Ranges rest(bool increasing, Ranges others) {
    std::erase_if(others, [=](const TrimEdgeRange& range) { return range.increasing != increasing; });
    std::ranges::sort(others, {}, &TrimEdgeRange::low);
    others.push_back({1, 1});
    Ranges left;
    double from = 0;
    for (const TrimEdgeRange& other : others) {
        if (other.low > from + ZQ_tol_knot) left.push_back({from, other.low, increasing});
        from = std::max(from, other.high);
    }
    return left;
}

double common(const TrimEdgeRange& a, const TrimEdgeRange& b) {
    return std::max(0., std::min(a.high, b.high) - std::max(a.low, b.low));
}
double lengthOf(const Ranges& ranges) {
    double length = 0;
    for (const TrimEdgeRange& range : ranges) length += range.high - range.low;
    return length;
}

int boundariesOf(const UvRegion& region) {
    int count = 0;
    zq_for_ring(region.get(), [&](const zq_face* face) { count += zq_ring_length(face->outer); });
    return count;
}

zq_mmbox boxOf(const UvRegion& region) {
    zq_mmbox box;
    zq_set_box_init(&box, 2);
    zq_for_ring(region.get(), [&](const zq_face* face) {
        zq_for_ring(face->outer,
                    [&](const zq_boundary* boundary) { zq_box_box_join(&box, zq_box(boundary), &box, 2); });
    });
    return box;
}

/// Curves that it was cut out with bound all of it.
bool isDrawnAround(const UvRegion& region) {
    bool isDrawn = true;
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) { isDrawn &= edge->mark != 0; });
    return isDrawn;
}

/// Calls for short steps along its boundaries, with where each begins and ends in the parameters.
template <class Visit>
void forSteps(const UvRegion& region, Visit visit) {
    constexpr int kSteps = 4;  // in a span
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
            double from[4] = {}, to[4] = {};
            zq_eval_bs_0(piece->start(), piece, from);
            for (int i = 1, steps = kSteps * piece->spans; i <= steps; ++i, std::ranges::copy(to, from)) {
                zq_eval_bs_0(std::lerp(piece->start(), piece->end(), double(i) / steps), piece, to);
                visit(from, to);
            }
        });
    });
}

double areaUnder(const double* from, const double* to) {
    return (from[0] * to[1] - from[1] * to[0]) / 2;
}

/// So wide, for the length of its boundaries, that it has an inside for sure.
bool isWide(const UvRegion& region) {
    constexpr double kWide = 1e-3;
    double area = 0, length = 0;
    forSteps(region, [&](const double* from, const double* to) {
        area += areaUnder(from, to), length += std::hypot(to[0] - from[0], to[1] - from[1]);
    });
    return area > kWide * length * length;
}

/// So narrow that nobody has to look for an inside: in space, as parameters may run at any speeds.
bool isNarrow(const UvRegion& region, double near) {
    constexpr double kNarrow = 2e-5;  // for the length of its boundaries
    double area = 0, length = 0, stretched = 0;
    forSteps(region, [&](const double* from, const double* to) {
        qxLinear::Point at;
        qxLinear::Vector alongU, alongV;
        zq_eval2_1(std::midpoint(from[0], to[0]), std::midpoint(from[1], to[1]), region->surface, at.data(),
                   alongU.data(), alongV.data());
        const double way = ((to[0] - from[0]) * alongU + (to[1] - from[1]) * alongV).length();
        area += areaUnder(from, to), length += way, stretched += way * cross(alongU, alongV).length();
    });
    const double width = length > 0 ? 2 * std::abs(area) * stretched / (length * length) : 0;
    return width <= std::min(near, kNarrow * length);
}

/// Where a curve runs back over itself there may be slivers, which nobody means. What has many holes is none.
bool isSliver(const UvRegion& region, double near) {
    constexpr int kFewBoundaries = 8;
    if (boundariesOf(region) >= kFewBoundaries || isWide(region)) return false;
    return isNarrow(region, near) || !zq_find_in_ring(region.get(), [](const zq_face* face) {
               double u, v;
               return findAnyInside(face, u, v);
           });
}

}  // namespace

std::optional<bool> MO_trim_lies_inside(const trim_selector::Edge& edge) {
    if (edge.course.inside == CosInside::Unknown || !areOnOneSide(edge.ranges, {})) return std::nullopt;
    return edge.ranges[0].increasing == (edge.course.inside == CosInside::Left);
}

static trim_selector::Edge edgeBeside(MO_Curve_on_Surface* curve, bool isInside, const TrimCourse& course) {
    const bool isLeft = isInside == (MO_cos_inside(curve) == CosInside::Left);
    return {KnownCurve(curve), {{0, 1, isLeft}}, course};
}
trim_selector::Edge MO_trim_edge_beside(MO_Curve_on_Surface* curve, bool isInside) {
    return edgeBeside(curve, isInside, MO_trim_course(*curve));
}

/// The surface's diagonal.
static double sizeOf(const zq_surface* surface) {
    const zq_mmbox& box = *zq_box(surface);
    return std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]);
}

/// One goes on as the other.
static bool doMeet(const MO_Curve_on_Surface& a, const MO_Curve_on_Surface& b) {
    constexpr double kNear = 1e-3;
    const zq_surface* const ground = DAG_get_zq_surface(a.surfaceNode);
    return ground && a.surfaceNode == b.surfaceNode && MO_do_ends_meet(*ground, *a.spline, *b.spline, kNear);
}

bool MO_is_window_of_both(const MO_Curve_on_Surface* a, const MO_Curve_on_Surface* b) {
    return MO_cos_inside(a) != CosInside::Unknown && MO_cos_inside(b) != CosInside::Unknown && doMeet(*a, *b);
}

/// By the same command, or in parts that go on as each other.
static bool areDrawnAsOne(const MO_Curve_on_Surface* a, const MO_Curve_on_Surface* b) {
    const MO_Command* const drawer = MO_cos_drawer(a);
    return (drawer && drawer == MO_cos_drawer(b)) || doMeet(*a, *b);
}

namespace {

bool liesInside(const trim_selector::Edge& edge) {
    return MO_trim_lies_inside(edge).value_or(false);
}

double farFromPicked(const trim_selector& selector, const Dag_node& surface, const zq_spline& curve) {
    constexpr int kPlaces = 16;
    const zq_surface* const ground = DAG_get_zq_surface(&surface);
    double place[4] = {}, least = HUGE_VAL;
    const trim_selector& picked = selector.asPicked ? *selector.asPicked : selector;
    zq_eval_srf_0(picked.u, picked.v, ground, place);
    for (int i = 0; i < kPlaces; ++i) {
        double uv[4] = {}, at[4] = {};
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), double(i) / kPlaces), &curve, uv);
        zq_eval_srf_0(uv[0], uv[1], ground, at);
        least = std::min(least, distance(qxLinear::Point(place), qxLinear::Point(at)));
    }
    return least;
}

/// Also of a curve that has gone.
CurveDrawing drawingOf(const MO_Curve_on_Surface* curve, CurveDrawings& drawings) {
    return curve->surfaceNode ? drawings.of(curve)
                              : CurveDrawing{static_cast<const MO_Command*>(curve->ownerKey)};
}

/// One of several insides that the same thing encloses on the surface. It may have run into others for a while, and gone on along their
/// curves.
class OneInside {
 public:
    OneInside(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
              const CurveDrawing& drawing, CurveDrawings& drawings)
        : m_selector(selector), m_curves(curves), m_drawing(drawing), m_drawings(drawings) {
        for (const bool isThere : {true, false})
            for (const trim_selector::Edge& edge : selector.edges)
                if (m_wall == CosWall::Unknown && isIts(edge) && isCutting(edge) == isThere)
                    m_wall = MO_cos_sides(edge.curve).wall;
    }

    /// These are new there. It has those that go on as its own; the others aren't meant.
    void follow(std::vector<MO_Curve_on_Surface*> open) {
        std::vector<trim_selector::Edge>& edges = m_selector.edges;
        const bool wasAlone = std::ranges::none_of(
            edges, [this](const auto& edge) { return edge.ranges.empty() && isDrawn(edge.curve); });
        returnToWall(open);
        for (trim_selector::Edge& edge : edges)
            if (isIts(edge) && isOnOtherWall(edge.curve)) edge.ranges.clear();
        const auto areGone = [this, &edges] {
            return std::ranges::none_of(edges, [this](const auto& edge) { return isCutting(edge); });
        };
        if (areGone()) takeWhole();
        const bool isLost = areGone();
        const auto take = [&](auto isIts) {
            const auto its = std::ranges::stable_partition(open, std::not_fn(isIts));
            for (MO_Curve_on_Surface* curve : its) edges.push_back(MO_trim_edge_beside(curve, true));
            open.erase(its.begin(), its.end());
        };
        if (isLost && m_wall != CosWall::Unknown)
            take([this](const auto* curve) { return MO_cos_sides(curve).wall == m_wall; });
        if (wasAlone && m_wall == CosWall::Unknown)  // over a silhouette they were one: it may be any of them
            take([](const auto*) { return true; });
        for (size_t i = 0; i < edges.size() && !open.empty(); ++i)
            if (isCutting(edges[i]))
                take([this, its = KnownCurve(edges[i].curve)](const auto* curve) {
                    return !isOnOtherWall(curve) && doMeet(*its, *curve);
                });
        for (MO_Curve_on_Surface* curve : open)
            edges.push_back({KnownCurve(curve), {}, MO_trim_course(*curve)});
    }

    /// Its curves enclose several places by now. It is the one next to where it was picked.
    void keepToNearest() {
        std::vector<std::vector<trim_selector::Edge*>> rings;
        for (trim_selector::Edge& edge : m_selector.edges) {
            // A side along a silhouette encloses nothing alone, and tells one wall from the other.
            if (!isCutting(edge) || MO_cos_inside(edge.curve) == CosInside::Unknown) continue;
            const auto isOfRing = [&](const auto& ring) {
                return std::ranges::any_of(ring,
                                           [&](const auto* its) { return doMeet(*its->curve, *edge.curve); });
            };
            std::vector<trim_selector::Edge*> whole{&edge};
            for (auto ring = std::ranges::find_if(rings, isOfRing); ring != rings.end();
                 ring = std::ranges::find_if(rings, isOfRing)) {
                whole.insert(whole.end(), ring->begin(), ring->end());
                rings.erase(ring);
            }
            rings.push_back(std::move(whole));
        }
        if (rings.size() < 2) return;
        const auto farFrom = [this](const std::vector<trim_selector::Edge*>& ring) {
            double least = HUGE_VAL;
            for (const trim_selector::Edge* edge : ring)
                least = std::min(least,
                                 farFromPicked(m_selector, *edge->curve->surfaceNode, *edge->curve->spline));
            return least;
        };
        const auto nearest = std::ranges::min_element(rings, {}, farFrom);
        for (auto ring = rings.begin(); ring != rings.end(); ++ring)
            for (trim_selector::Edge* edge : *ring)
                if (ring != nearest) edge->ranges.clear();
    }

 private:
    bool isOnOtherWall(const MO_Curve_on_Surface* curve) const {
        return m_wall != CosWall::Unknown && MO_cos_sides(curve).wall == MO_other_wall(m_wall);
    }
    /// It goes on in the other wall while nothing is drawn on its own.
    void returnToWall(const std::vector<MO_Curve_on_Surface*>& open) {
        const CosWall first = wallAsPicked();
        const auto isOnIt = [=](const MO_Curve_on_Surface* curve) {
            return MO_cos_sides(curve).wall == first && MO_cos_inside(curve) != CosInside::Unknown;
        };
        const auto isKnown = [&](const trim_selector::Edge& edge) {
            return isOnIt(edge.curve) && isDrawn(edge.curve);
        };
        if (first != CosWall::Unknown && std::ranges::any_of(open, isOnIt) &&
            std::ranges::none_of(m_selector.edges, isKnown))
            m_wall = first;
    }
    CosWall wallAsPicked() const {
        if (m_selector.asPicked)
            for (const trim_selector::Edge& edge : m_selector.asPicked->edges)
                if (edge.curve && isIts(edge) && edge.course.wall != CosWall::Unknown)
                    return edge.course.wall;
        return CosWall::Unknown;
    }
    bool isIts(const trim_selector::Edge& edge) const {
        return liesInside(edge) && drawingOf(edge.curve, m_drawings) == m_drawing;
    }
    bool isThere(const MO_Curve_on_Surface* curve) const {
        return std::ranges::find(m_curves, curve) != m_curves.end();
    }
    bool isDrawn(const MO_Curve_on_Surface* curve) const {
        return m_drawings.of(curve) == m_drawing && isThere(curve);
    }
    bool isCutting(const trim_selector::Edge& edge) const { return isIts(edge) && isThere(edge.curve); }
    /// A ring that was drawn in parts is one by now, or has fewer, and those that went were the ones beside it.
    void takeWhole() {
        for (trim_selector::Edge& edge : m_selector.edges)
            if (edge.ranges.empty() && m_wall != CosWall::Unknown &&
                MO_cos_sides(edge.curve).wall == m_wall && isDrawn(edge.curve))
                edge = MO_trim_edge_beside(edge.curve, true);
    }

    trim_selector& m_selector;
    const std::vector<MO_Curve_on_Surface*>& m_curves;
    const CurveDrawing m_drawing;  ///< others may enclose the same place
    CurveDrawings& m_drawings;
    CosWall m_wall = CosWall::Unknown;  ///< that of its first curve, if possible of one that is there
};

}  // namespace

/// Where the parts of a ring have gone that lay beside the selector, the others tell.
static void stayOutside(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
                        const CurveDrawing& drawing, CurveDrawings& drawings) {
    const auto isCutting = [&](const trim_selector::Edge& edge) {
        return drawings.of(edge.curve) == drawing && std::ranges::find(curves, edge.curve) != curves.end();
    };
    if (std::ranges::any_of(selector.edges,
                            [&](const auto& edge) { return !edge.ranges.empty() && isCutting(edge); }))
        return;
    for (trim_selector::Edge& edge : selector.edges)
        if (isCutting(edge)) edge = MO_trim_edge_beside(edge.curve, false);
}

/// While a region is being picked, all that a command draws is one drawing.
static void followDrawers(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
                          CurveDrawings& drawings, TrimCourses& courses, bool isBeingPicked) {
    struct Known {
        CurveDrawing its;
        bool isInside;  ///< of what the drawing encloses
        std::vector<MO_Curve_on_Surface*> open = {};
    };
    std::vector<Known> all;
    std::unordered_set<const MO_Curve_on_Surface*> known;
    const auto find = [&](const CurveDrawing& drawing) {
        return std::ranges::find(all, drawing, &Known::its);
    };
    const auto note = [&](const trim_selector::Edge& edge, std::optional<bool> isInside) {
        const CurveDrawing its = isInside ? drawingOf(edge.curve, drawings) : CurveDrawing();
        if (its.drawer && find(its) == all.end()) all.push_back({its, *isInside});
    };
    for (const trim_selector::Edge& edge : selector.edges) {
        known.insert(edge.curve);
        note(edge, MO_trim_lies_inside(edge));
    }
    if (selector.sparesOthers) {
        const auto& picked = selector.asPicked ? selector.asPicked->edges : selector.edges;
        const auto wasPicked = [&](const CurveDrawing& drawing) {
            return !drawing.source || std::ranges::any_of(picked, [&](const trim_selector::Edge& edge) {
                return !edge.ranges.empty() && drawingOf(edge.curve, drawings) == drawing;
            });
        };
        for (const trim_selector::Edge& edge : selector.edges)
            if (edge.ranges.empty() && wasPicked(drawingOf(edge.curve, drawings))) note(edge, true);
    }
    // A window's side that lay along a border may be all that cuts by now.
    if (!selector.sparesOthers && !isBeingPicked)
        for (trim_selector::Edge& edge : selector.edges) {
            if (!edge.ranges.empty() || MO_cos_inside(edge.curve) == CosInside::Unknown) continue;
            const auto its = find(drawingOf(edge.curve, drawings));
            if (its != all.end()) edge = MO_trim_edge_beside(edge.curve, its->isInside);
        }
    for (MO_Curve_on_Surface* curve : curves) {
        if (MO_cos_inside(curve) == CosInside::Unknown || known.contains(curve)) continue;
        const CurveDrawing drawing = drawings.of(curve);
        auto its = find(drawing);
        if (its == all.end() && !selector.sparesOthers && (isBeingPicked || MO_cos_is_trim_boundary(curve))) {
            const auto isOfIt = [&](const trim_selector::Edge& edge) {
                return drawingOf(edge.curve, drawings) == drawing;
            };
            if (!isBeingPicked && std::ranges::any_of(selector.edges, isOfIt)) {
                selector.edges.push_back({KnownCurve(curve), {}, MO_trim_course(*curve)});
                continue;
            }
            its = std::ranges::find(all, drawing.drawer, [](const Known& each) { return each.its.drawer; });
        }
        if (its == all.end()) continue;
        if (selector.sparesOthers && its->isInside)
            its->open.push_back(curve);
        else
            selector.edges.push_back(edgeBeside(curve, its->isInside, courses.of(*curve)));
    }
    if (!selector.sparesOthers) return;
    for (Known& each : all) {
        if (!each.isInside) {
            stayOutside(selector, curves, each.its, drawings);
            continue;
        }
        OneInside inside(selector, curves, each.its, drawings);
        inside.follow(std::move(each.open));
        inside.keepToNearest();
    }
}
void MO_trim_follow_drawers(std::span<trim_selector> selectors,
                            const std::vector<MO_Curve_on_Surface*>& curves) {
    CurveDrawings drawings;
    TrimCourses courses;
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const trim_selector& selector : selectors)
        for (const trim_selector::Edge& edge : selector.edges) known.insert(edge.curve);
    std::vector<MO_Curve_on_Surface*> others;
    std::ranges::copy_if(curves, std::back_inserter(others),
                         [&](const auto* curve) { return !known.contains(curve); });
    for (trim_selector& selector : selectors)
        followDrawers(selector, selector.sparesOthers ? curves : others, drawings, courses, false);
}

double MO_trim_gap(const Dag_node* surface) {
    return MO_world_to_local_length(surface, get_cos_gap());
}

TrimCut::TrimCut(const Dag_node* surface, const zq_face* faces,
                 std::vector<MO_Curve_on_Surface*> cuttingCurves, double allowedGap)
    : curves(std::move(cuttingCurves)),
      gap(allowedGap),
      m_surface(surface),
      m_drawings(std::make_shared<CurveDrawings>()) {
    const zq_surface* const ground = DAG_get_zq_surface(surface);
    const double size = sizeOf(ground);
    if (!(gap > 0) && size > 0) gap = MO_trim_gap(surface) / size;
    std::vector<const zq_spline*> splines;
    for (const MO_Curve_on_Surface* curve : curves)
        splines.push_back(MO_runs_along_side(*curve, *ground) ? nullptr : curve->spline);
    ZqOwnedFaces whole;
    if (!faces) whole.reset(zq_face_srf(ground));
    double domain[4] = {};
    zq_domain(ground, domain);
    m_near = std::min(ZQ_tol_knot, 1e-8 * std::min(domain[2] - domain[0], domain[3] - domain[1]));
    regions = MO_uv_regions(faces ? faces : whole.get(), splines, gap * size);
    const double near = 2 * MO_world_to_local_length(surface, get_trim_crv_fit_tolerance());
    std::erase_if(regions, [=](const UvRegion& region) { return isSliver(region, near); });
    m_stretches.resize(curves.size());
    for (size_t i = 0; i < curves.size(); ++i) m_numbers.emplace(curves[i], i);
    std::vector<int> boundaries(regions.size());
    for (size_t i = 0; i < regions.size(); ++i) {
        boundaries[i] = boundariesOf(regions[i]);
        zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
            if (const auto stretch = stretchAt(edge, curves))
                m_stretches[stretch->first].push_back({i, stretch->second});
        });
    }
    m_insides.resize(regions.size());
    m_simplestFirst.resize(regions.size());
    std::iota(m_simplestFirst.begin(), m_simplestFirst.end(), size_t{0});
    std::ranges::stable_sort(m_simplestFirst, {}, [&](size_t i) { return boundaries[i]; });
}

std::optional<size_t> TrimCut::numberOf(const MO_Curve_on_Surface* curve) const {
    const auto its = m_numbers.find(curve);
    return its == m_numbers.end() ? std::nullopt : std::optional(its->second);
}

const TrimCut::Insides& TrimCut::insidesOf(size_t number) const {
    Insides& insides = m_insides[number];
    if (insides.empty())
        zq_for_ring(regions[number].get(), [&](const zq_face* face) { insides.emplace_back(face); });
    return insides;
}

bool TrimCut::holds(size_t number, double u, double v, double tolerance) const {
    return std::ranges::any_of(insidesOf(number),
                               [=](const nurbs::Region& inside) { return inside.contains(u, v, tolerance); });
}

std::optional<size_t> TrimCut::regionAt(double u, double v) const {
    for (const size_t i : m_simplestFirst) {
        if (!holds(i, u, v, m_near)) continue;
        // Its other side is another region, unless it lies on a side of the surface or on what older trims have left.
        const double near = 10 * m_near;
        const bool isInside = holds(i, u - near, v, 0) && holds(i, u + near, v, 0) &&
                              holds(i, u, v - near, 0) && holds(i, u, v + near, 0);
        const auto isOther = [&](size_t other) { return other != i && holds(other, u, v, m_near); };
        if (!isInside && std::ranges::any_of(m_simplestFirst, isOther)) return std::nullopt;
        return i;
    }
    return std::nullopt;
}

bool TrimCut::isOnCut(double u, double v) const {
    return std::ranges::count_if(m_simplestFirst, [&](size_t i) { return holds(i, u, v, m_near); }) > 1;
}

double TrimCut::areaOf(size_t number) const {
    double area = 0;
    const auto addBelow = [&](const zq_spline& piece) {
        const auto growth = [&](double t) {
            double at[4] = {}, along[4] = {};
            zq_eval_bs_1(t, &piece, at, along);
            return (at[0] * along[1] - at[1] * along[0]) / 2;
        };
        for (size_t i = 0; i + 1 < piece.knots.size(); ++i) {
            const double from = std::max(piece.knots[i], piece.start()),
                         to = std::min(piece.knots[i + 1], piece.end());
            if (to > from) area += nurbs::gauss16(growth, from, to);
        }
    };
    zq_for_ring_edges(regions[number].get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { addBelow(*piece); });
    });
    return area;
}

std::vector<bool> TrimCut::closedRegions() const {
    std::unordered_map<const zq_face*, size_t> numbers;
    for (size_t i = 0; i < regions.size(); ++i)
        zq_for_ring(regions[i].get(), [&](const zq_face* face) { numbers[face] = i; });
    constexpr size_t kNone = SIZE_MAX;
    std::vector<size_t> around(regions.size(), kNone);  // the region in which it is a hole
    for (size_t i = 0; i < regions.size(); ++i)
        zq_for_ring(regions[i].get(), [&](const zq_face* face) {
            const zq_boundary* const outline = zq_outermost(face);
            zq_for_ring(outline ? outline->first : nullptr, [&](const zq_tedge* edge) {
                const zq_boundary* const other = edge->twin ? edge->twin->boundary : nullptr;
                if (other && other->face && other != zq_outermost(other->face) &&
                    numbers.contains(other->face))
                    around[i] = numbers[other->face];
            });
        });
    // Regions that lie side by side in a hole are in it together.
    for (bool isChanging = true; std::exchange(isChanging, false);)
        for (size_t i = 0; i < regions.size(); ++i)
            zq_for_ring_edges(regions[i].get(), [&](const zq_tedge* edge) {
                if (around[i] != kNone || !edge->twin || !edge->twin->boundary) return;
                const auto its = numbers.find(edge->twin->boundary->face);
                if (its == numbers.end() || its->second == i || around[its->second] == kNone ||
                    around[its->second] == i || edge->boundary != zq_outermost(edge->boundary->face))
                    return;
                around[i] = around[its->second];
                isChanging = true;
            });
    std::vector<bool> isClosed(regions.size());
    for (size_t i = 0; i < regions.size(); ++i) {
        size_t depth = 0;
        for (size_t at = around[i]; at != kNone && depth <= regions.size(); at = around[at]) ++depth;
        isClosed[i] = depth % 2 == 1;
    }
    return isClosed;
}

std::vector<size_t> TrimCut::regionsOf(const trim_selector& selector) const {
    std::vector<size_t> found;
    if (selector.edges.empty()) {
        for (const size_t i : regionsApart())
            if (holds(i, selector.u, selector.v, m_near)) found.push_back(i);
        return found;
    }
    found = regionsBeside(selector.edges);
    const std::vector<Edges> rings = ringsOf(selector.edges);
    if (rings.size() < 2) return found;
    // Where windows overlap, a piece knows where it came to each of them. Others may come to them there once they have moved, and the piece
    // to other places; but it stays on its side of all of them.
    std::erase_if(found, [&](size_t number) {
        return std::ranges::any_of(rings,
                                   [&](const Edges& ring) { return liesBeside(number, ring) == false; });
    });
    size_t count = 0;
    for (const Edges& ring : rings) count += ring.size();
    const auto isMeant = [](const trim_selector::Edge& edge) { return !edge.ranges.empty(); };
    if (found.empty() && std::cmp_equal(count, std::ranges::count_if(selector.edges, isMeant)))
        for (size_t i = 0; i < regions.size(); ++i)
            if (std::ranges::all_of(rings, [&](const Edges& ring) { return liesBeside(i, ring) == true; }))
                found.push_back(i);
    return found;
}

/// What encloses something, by what was drawn as one: who lies inside lies in some part of that, who lies outside in none.
std::vector<TrimCut::Edges> TrimCut::ringsOf(const Edges& edges) const {
    std::vector<Edges> rings;
    for (const trim_selector::Edge& edge : edges) {
        const std::optional<bool> isInside = MO_trim_lies_inside(edge);
        const bool isAway = DAG_stays_curve_behind(edge.curve) && !numberOf(edge.curve);
        if (!isInside || isAway || edge.curve->surfaceNode != m_surface || MO_cos_is_internal(edge.curve))
            continue;
        Edges whole{edge};
        std::erase_if(rings, [&](const Edges& ring) {
            const auto isDrawnWithIt = [&](const auto& its) { return areDrawnAsOne(its.curve, edge.curve); };
            if (MO_trim_lies_inside(ring[0]) != isInside || std::ranges::none_of(ring, isDrawnWithIt))
                return false;
            whole.insert(whole.begin(), ring.begin(), ring.end());
            return true;
        });
        rings.push_back(std::move(whole));
    }
    return rings;
}

std::optional<bool> TrimCut::liesBeside(size_t number, const Edges& ring) const {
    bool isRight = false, isWrong = false;
    std::vector<MO_Curve_on_Surface*> its;
    for (const trim_selector::Edge& edge : ring) {
        its.push_back(edge.curve);
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve) continue;
        double agreement = 0;
        for (const auto& [region, range] : m_stretches[*curve])
            if (region == number)
                agreement +=
                    (range.high - range.low) * (range.increasing == edge.ranges[0].increasing ? 1 : -1);
        isRight |= agreement > 0;
        isWrong |= agreement < 0;
    }
    if (isRight || isWrong) return liesInside(ring[0]) ? isRight : !isWrong;
    for (size_t i = 0; i < its.size(); ++i)
        for (MO_Curve_on_Surface* part = DAG_get_curves_on_surface(m_surface); part; part = part->next)
            if (m_drawings->of(its[i]) == m_drawings->of(part) && areDrawnAsOne(its[i], part) &&
                std::ranges::find(its, part) == its.end())
                its.push_back(part);
    const TrimCut alone(m_surface, nullptr, std::move(its), gap);
    const std::vector<size_t> meant = alone.regionsBeside(ring);
    if (meant.empty()) return std::nullopt;
    return liesIn(number, alone, meant);
}

std::vector<size_t> TrimCut::regionsBeside(const Edges& edges) const {
    struct Sides {
        bool isWrong = false;  ///< on that of one of the curves
        bool isRight = false, isRightElsewhere = false;
    };
    std::map<size_t, Sides> sidesOf;
    for (const trim_selector::Edge& edge : edges) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve || edge.ranges.empty()) continue;
        struct Agreement {
            double there = 0, all = 0;
        };
        std::map<size_t, Agreement> agreements;
        for (const auto& [region, stretch] : m_stretches[*curve]) {
            const auto signOf = [&](const TrimEdgeRange& range) {
                return range.increasing == stretch.increasing ? 1 : -1;
            };
            Agreement& its = agreements[region];
            for (const TrimEdgeRange& range : edge.ranges)
                its.there += common(range, stretch) * signOf(range);
            its.all += (stretch.high - stretch.low) * signOf(edge.ranges[0]);
        }
        // A line that runs on across the surface stays on it while others carry the region along it.
        const bool isAnywhere = areOnOneSide(edge.ranges, {});
        for (const auto& [region, agreement] : agreements) {
            Sides& sides = sidesOf[region];
            const bool isElsewhere = isAnywhere && agreement.there == 0;
            sides.isWrong |= agreement.there < 0 || (isElsewhere && agreement.all < 0);
            sides.isRight |= agreement.there > 0;
            sides.isRightElsewhere |= isElsewhere && agreement.all > 0;
        }
    }
    std::vector<size_t> found, elsewhere;
    for (const auto& [region, sides] : sidesOf) {
        if (sides.isWrong) continue;
        if (sides.isRight) found.push_back(region);
        if (sides.isRightElsewhere) elsewhere.push_back(region);
    }
    return found.empty() ? elsewhere : found;
}

bool TrimCut::areEndless(const trim_selector& selector, const std::vector<size_t>& numbers) const {
    constexpr double kWhole = 0.999;
    const std::vector<trim_selector::Edge>& edges =
        selector.asPicked ? selector.asPicked->edges : selector.edges;
    const auto isGone = [this](const trim_selector::Edge& edge) {
        return !edge.ranges.empty() && !numberOf(edge.curve);
    };
    if (std::ranges::count_if(edges, isGone) < 2) return false;  // it may be open on one side
    return std::ranges::any_of(edges, [&](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        if (!curve || edge.ranges.empty() || edge.course.isClosed() || lengthOf(edge.ranges) >= kWhole)
            return false;
        Ranges taken;
        for (const auto& [region, range] : m_stretches[*curve])
            if (std::ranges::find(numbers, region) != numbers.end()) taken.push_back(range);
        return lengthOf(taken) >= kWhole;
    });
}

std::unordered_map<const MO_Curve_on_Surface*, bool> MO_are_insides_picked(
    const std::vector<trim_selector>& picks, bool countsArcs) {
    std::unordered_map<const MO_Curve_on_Surface*, Ranges> insides;
    for (const trim_selector& pick : picks)
        for (const trim_selector::Edge& edge : (pick.asPicked ? *pick.asPicked : pick).edges) {
            if (edge.ranges.empty()) continue;
            Ranges& its = insides[edge.curve];
            if (edge.course.inside == CosInside::Unknown || !(countsArcs || edge.course.isClosed())) continue;
            const bool isLeft = edge.course.inside == CosInside::Left;
            std::ranges::copy_if(edge.ranges, std::back_inserter(its),
                                 [=](const TrimEdgeRange& range) { return range.increasing == isLeft; });
        }
    std::unordered_map<const MO_Curve_on_Surface*, bool> arePicked;
    for (const auto& [curve, its] : insides) {
        constexpr double kWhole = 0.99;  // between windows there may be crumbs that nobody picks
        arePicked[curve] = !its.empty() && lengthOf(joined(its, {})) >= kWhole;
    }
    return arePicked;
}

std::vector<size_t> TrimCut::regionsInside(size_t curve) const {
    std::vector<size_t> enclosed;
    const CosInside inside = MO_cos_inside(curves[curve]);
    if (inside == CosInside::Unknown) return enclosed;
    std::map<size_t, double> agreements;
    for (const auto& [region, range] : m_stretches[curve])
        agreements[region] +=
            (range.high - range.low) * (range.increasing == (inside == CosInside::Left) ? 1 : -1);
    for (const auto& [region, agreement] : agreements)
        if (agreement > 0) enclosed.push_back(region);
    return enclosed;
}

std::vector<size_t> TrimCut::regionsEnclosedWith(const std::vector<trim_selector>& picks) const {
    const auto arePicked = MO_are_insides_picked(picks, false);
    std::vector<size_t> enclosed;
    if (!std::ranges::all_of(arePicked, [](const auto& its) { return its.second; })) return enclosed;
    for (size_t i = 0; i < curves.size(); ++i)
        if (arePicked.contains(curves[i])) std::ranges::copy(regionsInside(i), std::back_inserter(enclosed));
    return enclosed;
}

std::vector<MO_Curve_on_Surface*> TrimCut::curvesBetween(const std::vector<bool>& these,
                                                         const std::vector<bool>& others) const {
    std::vector<MO_Curve_on_Surface*> between;
    for (size_t i = 0; i < curves.size(); ++i) {
        const auto isPartedFrom = [&](const Stretch& stretch) {
            return these[stretch.region] && std::ranges::any_of(m_stretches[i], [&](const Stretch& other) {
                       return others[other.region] && other.range.increasing != stretch.range.increasing &&
                              common(stretch.range, other.range) > 0;
                   });
        };
        if (std::ranges::any_of(m_stretches[i], isPartedFrom)) between.push_back(curves[i]);
    }
    return between;
}

std::vector<size_t> TrimCut::regionsApart() const {
    std::vector<bool> isBounded(regions.size(), false);
    for (const auto& stretches : m_stretches)
        for (const Stretch& stretch : stretches) isBounded[stretch.region] = true;
    std::vector<size_t> apart;
    for (size_t i = 0; i < regions.size(); ++i)
        if (!isBounded[i]) apart.push_back(i);
    return apart;
}

bool TrimCut::liesIn(size_t number, const TrimCut& whole, const std::vector<size_t>& numbers) const {
    double u, v;
    findAnyInside(regions[number].get(), u, v);
    return std::ranges::any_of(numbers, [&](size_t i) { return whole.holds(i, u, v, m_near); });
}

/// Holes in both walls may have a side in common, where what was thrown through them runs along the silhouette. It is only one of these for as
/// long as that does.
static void leaveOtherWalls(trim_selector& selector) {
    const auto liesWithin = [&](const MO_Command* drawer, CosWall wall) {
        return std::ranges::any_of(selector.edges, [=](const trim_selector::Edge& edge) {
            return liesInside(edge) && MO_cos_drawer(edge.curve) == drawer &&
                   MO_cos_sides(edge.curve).wall == wall;
        });
    };
    for (trim_selector::Edge& edge : selector.edges) {
        const CosWall wall = MO_cos_sides(edge.curve).wall;
        if (wall != CosWall::Unknown && MO_trim_lies_inside(edge) == false &&
            liesWithin(MO_cos_drawer(edge.curve), MO_other_wall(wall)))
            edge.ranges.clear();
    }
}

void MO_trim_pick_among(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& idle) {
    std::unordered_set<const MO_Command*> drawers;
    for (const trim_selector::Edge& edge : selector.edges) drawers.insert(MO_cos_drawer(edge.curve));
    drawers.erase(nullptr);
    for (MO_Curve_on_Surface* curve : idle)
        if (drawers.contains(MO_cos_drawer(curve)) &&
            std::ranges::find(selector.edges, curve, &trim_selector::Edge::curve) == selector.edges.end())
            selector.edges.push_back({KnownCurve(curve), {}, MO_trim_course(*curve)});
}

void TrimCut::remember(trim_selector& selector, const std::vector<size_t>& numbers) const {
    if (std::ranges::none_of(numbers, [&](size_t i) { return holds(i, selector.u, selector.v, m_near); }))
        findInside(regions[numbers[0]].get(), selector.u, selector.v);
    std::vector<bool> isMeant(regions.size(), false);
    for (const size_t i : numbers) isMeant[i] = true;
    const bool isNew = selector.edges.empty();
    const auto others = [&](size_t i) {
        Ranges ranges;
        for (const auto& [region, range] : m_stretches[i])
            if (!isMeant[region]) ranges.push_back(range);
        return ranges;
    };
    for (size_t i = 0; i < curves.size(); ++i) {
        std::map<std::pair<double, double>, int> sides;  // what lies between two of them doesn't bound them
        for (const auto& [region, range] : m_stretches[i])
            if (isMeant[region]) sides[{range.low, range.high}] += range.increasing ? 1 : -1;
        Ranges ranges;
        for (const auto& [range, side] : sides)
            if (side != 0) ranges.push_back({range.first, range.second, side > 0});
        if (ranges.empty()) continue;
        const auto known = std::ranges::find(selector.edges, curves[i], &trim_selector::Edge::curve);
        const bool isOfOther =
            selector.sparesOthers && known != selector.edges.end() && known->ranges.empty();
        if (isOfOther && MO_cos_sides(curves[i]).wall != CosWall::Unknown)
            continue;  // they have run into each other for now, and their walls will tell them apart
        trim_selector::Edge& edge =
            known != selector.edges.end() ? *known : selector.edges.emplace_back(KnownCurve(curves[i]));
        // It lies on that side also of what is covered by now.
        if (isNew) edge.ranges = rest(ranges[0].increasing, others(i));
        if (areOnOneSide(ranges, edge.ranges)) ranges = joined(std::move(ranges), edge.ranges);
        edge = {KnownCurve(curves[i]), std::move(ranges), m_courses.of(*curves[i])};
    }
    leaveOtherWalls(selector);
    if (!isNew) return;
    const size_t count = selector.edges.size();
    selector.edges.reserve(curves.size());
    followDrawers(selector, curves, *m_drawings, m_courses, true);
    for (size_t i = count; i < selector.edges.size(); ++i) {
        trim_selector::Edge& edge = selector.edges[i];
        const CosSides sides = MO_cos_sides(edge.curve);
        const bool isLeft = edge.ranges[0].increasing, isInside = isLeft == (sides.inside == CosInside::Left);
        const auto isThere = [=](const TrimEdgeRange& other) { return other.increasing == isLeft; };
        const auto isOnOtherWall = [=](const trim_selector::Edge& its) {
            const CosWall wall = MO_cos_sides(its.curve).wall;
            return wall != CosWall::Unknown && sides.wall == MO_other_wall(wall);
        };
        const size_t number = *numberOf(edge.curve);
        if (!isIdleSide(number) && std::ranges::none_of(others(number), isThere) &&
            !(isInside && std::ranges::any_of(selector.edges | std::views::take(count), isOnOtherWall)))
            continue;
        edge.ranges.clear();
    }
    selector.sparesOthers = sparesOthers(selector, isMeant);
    MO_trim_pick_among(selector, idleCurves());

    std::vector<bool> isIsland = isMeant;
    isIsland.flip();
    std::vector<MO_Curve_on_Surface*> its;
    for (const trim_selector::Edge& edge : selector.edges) {
        its.push_back(edge.curve);
        for (const Stretch& stretch : m_stretches[*numberOf(edge.curve)]) isIsland[stretch.region] = false;
    }
    if (its.empty() || std::ranges::find(isIsland, true) == isIsland.end()) return;
    if (std::ranges::all_of(numbers, [this](size_t i) { return isDrawnAround(regions[i]); })) {
        std::vector<zq_mmbox> own;
        for (const size_t i : numbers) own.push_back(boxOf(regions[i]));
        const auto mayBeWithin = [&](size_t i) {
            return isIsland[i] && std::ranges::any_of(own, [its = boxOf(regions[i])](const zq_mmbox& box) {
                       return zq_box_Xin(&its, &box, 2) != 0;
                   });
        };
        if (std::ranges::none_of(std::views::iota(size_t{0}, regions.size()), mayBeWithin)) return;
    }
    const TrimCut whole(m_surface, nullptr, std::move(its), gap);
    const std::vector<size_t> meant = whole.regionsOf(selector);
    std::vector<zq_mmbox> boxes;
    for (const size_t i : meant) boxes.push_back(boxOf(whole.regions[i]));
    const auto mayLieThere = [&](size_t i) {
        return std::ranges::any_of(boxes, [its = boxOf(regions[i])](const zq_mmbox& box) {
            return zq_box_box_meet(&box, &its, 2) != 0;
        });
    };
    for (size_t i = 0; i < regions.size() && !selector.sparesIslands; ++i)
        selector.sparesIslands = isIsland[i] && mayLieThere(i) && liesIn(i, whole, meant);
}

void TrimCut::meanOthersWith(trim_selector& selector, const std::vector<bool>& arePicked) const {
    if (!selector.sparesOthers) return;
    selector.sparesOthers = sparesOthers(selector, arePicked);
    const auto isKnownToOthers = [this](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        return edge.ranges.empty() && curve && !regionsInside(*curve).empty();
    };
    if (selector.sparesOthers) return;
    std::erase_if(selector.edges, isKnownToOthers);
    selector.edges.shrink_to_fit();  // most are gone
}

bool TrimCut::isIdleSide(size_t curve) const {
    const auto isOfItsRing = [&](size_t other) {
        return !m_stretches[other].empty() &&
               m_drawings->of(curves[other]) == m_drawings->of(curves[curve]) &&
               MO_cos_sides(curves[other]).wall == MO_cos_sides(curves[curve]).wall;
    };
    return m_stretches[curve].empty() &&
           std::ranges::any_of(std::views::iota(size_t{0}, curves.size()), isOfItsRing);
}

bool TrimCut::sparesOthers(const trim_selector& selector, const std::vector<bool>& areMeant) const {
    return std::ranges::any_of(selector.edges, [&](const trim_selector::Edge& edge) {
        const CosInside inside = MO_cos_inside(edge.curve);
        const std::optional<size_t> its = numberOf(edge.curve);
        if (!edge.ranges.empty() || inside == CosInside::Unknown || !its) return false;
        if (isIdleSide(*its)) return false;
        const std::vector<Stretch>& stretches = m_stretches[*its];
        return stretches.empty() || std::ranges::any_of(stretches, [&](const Stretch& stretch) {
                   return stretch.range.increasing == (inside == CosInside::Left) &&
                          !areMeant[stretch.region];
               });
    });
}

std::vector<MO_Curve_on_Surface*> TrimCut::idleCurves() const {
    std::vector<MO_Curve_on_Surface*> idle;
    for (size_t i = 0; i < curves.size(); ++i)
        if (m_stretches[i].empty()) idle.push_back(curves[i]);
    return idle;
}

bool MO_is_trim_picked_beside(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage =
        MO_trim_record_stage(DAG_get_trim_face(curve->surfaceNode), static_cast<int>(curve->trimStage) + 1);
    if (!stage || !MO_cos_is_trim_boundary(curve)) return false;
    const auto lies = [=](const trim_selector& pick) {
        const auto its = std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve);
        return its == pick.edges.end() ? !pick.sparesOthers : !its->ranges.empty();
    };
    return stage->picks.empty() || std::ranges::any_of(stage->picks, lies);
}

bool MO_does_trim_mean_others(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage =
        MO_trim_record_stage(DAG_get_trim_face(curve->surfaceNode), static_cast<int>(curve->trimStage) + 1);
    return stage && std::ranges::none_of(stage->picks, &trim_selector::sparesOthers);
}

bool MO_has_left_trim(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage =
        MO_trim_record_stage(DAG_get_trim_face(curve->surfaceNode), static_cast<int>(curve->trimStage) + 1);
    return stage && !MO_cos_is_trim_boundary(curve) &&
           std::ranges::any_of(stage->picks, [=](const trim_selector& pick) {
               const auto& edges = pick.asPicked ? pick.asPicked->edges : pick.edges;
               const auto its = std::ranges::find(edges, curve, &trim_selector::Edge::curve);
               return its != edges.end() && !its->ranges.empty();
           });
}

double MO_trim_picked_from(const MO_Curve_on_Surface* curve, const zq_spline& other) {
    const TrimStage* const stage =
        MO_trim_record_stage(DAG_get_trim_face(curve->surfaceNode), static_cast<int>(curve->trimStage) + 1);
    double least = HUGE_VAL;
    for (const trim_selector& pick : stage ? std::span(stage->picks) : std::span<const trim_selector>()) {
        const auto its = std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve);
        if (its != pick.edges.end() && !its->ranges.empty())
            least = std::min(least, farFromPicked(pick, *curve->surfaceNode, other));
    }
    return least == HUGE_VAL ? 0 : least;
}

std::vector<CurveRole> MO_trim_roles(const std::vector<MO_Curve_on_Surface*>& curves, zq_face* left,
                                     int stage) {
    std::vector<bool> isUsed(curves.size() + 1, false);
    zq_for_ring_edges(left, [&](zq_tedge* edge) { isUsed[std::abs(std::exchange(edge->mark, 0))] = true; });
    isUsed.erase(isUsed.begin());
    std::vector<CurveRole> roles;
    for (size_t i = 0; i < curves.size(); ++i) {
        const uint32_t flags = curves[i]->flags & ~(COS_TRIM_CURVE | COS_TRIM_EDGE);
        const bool isOfStage = isUsed[i] || MO_cos_is_trim_boundary(curves[i]);
        if (isOfStage)
            roles.push_back(
                {curves[i], flags | (isUsed[i] ? COS_TRIM_EDGE : COS_TRIM_CURVE), uint32_t(stage - 1)});
    }
    return roles;
}
