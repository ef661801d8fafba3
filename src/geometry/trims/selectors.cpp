#include "geometry/trims/selectors.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <span>
#include <unordered_set>

#include "base/linear/points.h"
#include "commands/trim/drawers.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/trims/window_rings.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_ranges;

std::optional<bool> MO_trim_lies_inside(const trim_selector::Edge& edge) {
    if (edge.course.inside == CosInside::Unknown || !areOnOneSide(edge.ranges, {})) return std::nullopt;
    return edge.ranges[0].increasing == (edge.course.inside == CosInside::Left);
}

std::optional<bool> MO_trim_lies_within(const trim_selector::Edge& edge) {
    if (edge.course.inside != CosInside::Unknown) return MO_trim_lies_inside(edge);
    return areOnOneSide(edge.ranges, {}) ? std::optional(edge.ranges[0].increasing) : std::nullopt;
}

static trim_selector::Edge edgeBeside(MO_Curve_on_Surface* curve, bool isInside, const TrimCourse& course) {
    const bool isLeft = isInside == (MO_cos_inside(curve) == CosInside::Left);
    return {KnownCurve(curve), {{0, 1, isLeft}}, course};
}
trim_selector::Edge MO_trim_edge_beside(MO_Curve_on_Surface* curve, bool isInside) {
    return edgeBeside(curve, isInside, MO_trim_course(*curve));
}

/// One goes on as the other.
static bool doMeet(const MO_Curve_on_Surface& a, const MO_Curve_on_Surface& b) {
    constexpr double kNear = 1e-3;
    const zq_surface* const ground = DAG_get_zq_surface(a.surfaceNode);
    return ground && a.surfaceNode == b.surfaceNode && MO_do_ends_meet(*ground, *a.spline, *b.spline, kNear);
}

CurveDrawing MO_drawing_of(const MO_Curve_on_Surface* curve, CurveDrawings& drawings) {
    if (!curve) return {};
    return curve->surfaceNode ? drawings.of(curve)
                              : CurveDrawing{static_cast<const MO_Command*>(curve->ownerKey)};
}

bool MO_are_drawn_as_one(const MO_Curve_on_Surface* a, const MO_Curve_on_Surface* b) {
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
        // Where it was wider than the tube, it has curves that belong to either wall.
        const bool isOnBoth = std::ranges::any_of(selector.edges, [this](const trim_selector::Edge& edge) {
            return isOnOtherWall(edge.curve) && isCutting(edge);
        });
        if (const CosWall first = wallAsPicked(); isOnBoth && first != CosWall::Unknown) m_wall = first;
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
        // What is wider than its tube leaves a piece of it on each side, and lies between the arcs along them.
        std::vector<const MO_Curve_on_Surface*> own;
        for (const trim_selector::Edge& edge : edges)
            if (isCutting(edge)) own.push_back(edge.curve);
        const auto goesRoundToo = [&](const MO_Curve_on_Surface* curve) {
            const bool isWhole = !(curve->flags & COS_WINDOW_PIECE);  // else other commands draw the rest
            return isWhole && !own.empty() && !zq_q_bs_clsd(curve->spline) &&
                   MO_do_bound_one_place(own, {curve});
        };
        take([&](const auto* curve) { return !isOnOtherWall(curve) && goesRoundToo(curve); });
        for (trim_selector::Edge& edge : edges)
            if (edge.ranges.empty() && isDrawn(edge.curve) && goesRoundToo(edge.curve))
                edge = MO_trim_edge_beside(edge.curve, true);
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
        const auto curvesOf = [](const std::vector<trim_selector::Edge*>& ring) {
            std::vector<const MO_Curve_on_Surface*> its;
            for (const trim_selector::Edge* edge : ring) its.push_back(edge->curve);
            return its;
        };
        const auto nearest = std::ranges::min_element(rings, {}, farFrom);
        for (auto ring = rings.begin(); ring != rings.end(); ++ring)
            if (ring != nearest && !MO_do_bound_one_place(curvesOf(*nearest), curvesOf(*ring)))
                for (trim_selector::Edge* edge : *ring) edge->ranges.clear();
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
        return liesInside(edge) && MO_drawing_of(edge.curve, m_drawings) == m_drawing;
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

void MO_trim_follow_drawings(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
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
        const CurveDrawing its = isInside ? MO_drawing_of(edge.curve, drawings) : CurveDrawing();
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
                return !edge.ranges.empty() && MO_drawing_of(edge.curve, drawings) == drawing;
            });
        };
        for (const trim_selector::Edge& edge : selector.edges)
            if (edge.ranges.empty() && wasPicked(MO_drawing_of(edge.curve, drawings))) note(edge, true);
    }
    // A window's side that lay along a border may be all that cuts by now.
    if (!selector.sparesOthers && !isBeingPicked)
        for (trim_selector::Edge& edge : selector.edges) {
            if (!edge.ranges.empty() || MO_cos_inside(edge.curve) == CosInside::Unknown) continue;
            const auto its = find(MO_drawing_of(edge.curve, drawings));
            if (its != all.end()) edge = MO_trim_edge_beside(edge.curve, its->isInside);
        }
    for (MO_Curve_on_Surface* curve : curves) {
        if (MO_cos_inside(curve) == CosInside::Unknown || known.contains(curve)) continue;
        const CurveDrawing drawing = drawings.of(curve);
        auto its = find(drawing);
        if (its == all.end() && !selector.sparesOthers && (isBeingPicked || MO_cos_is_trim_boundary(curve))) {
            const auto isOfIt = [&](const trim_selector::Edge& edge) {
                return MO_drawing_of(edge.curve, drawings) == drawing;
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

/// Where all was picked that a drawer enclosed in one wall, one of the selectors also stands for what that encloses there from further
/// inputs.
static void takeFurtherInWall(std::span<trim_selector> selectors,
                              const std::vector<MO_Curve_on_Surface*>& curves, CurveDrawings& drawings) {
    const auto isOfWall = [](const trim_selector& selector, const MO_Curve_on_Surface* curve) {
        return selector.sparesOthers &&
               std::ranges::any_of(selector.edges, [=](const trim_selector::Edge& edge) {
                   return liesInside(edge) && MO_cos_sides(edge.curve).wall == MO_cos_sides(curve).wall &&
                          MO_are_drawn_as_one(edge.curve, curve);
               });
    };
    const auto isKnown = [&](const CurveDrawing& drawing) {
        return std::ranges::any_of(selectors, [&](const trim_selector& selector) {
            return std::ranges::any_of(selector.edges, [&](const trim_selector::Edge& edge) {
                return MO_drawing_of(edge.curve, drawings) == drawing;
            });
        });
    };
    for (MO_Curve_on_Surface* curve : curves) {
        if (!MO_cos_is_trim_boundary(curve) || MO_cos_inside(curve) == CosInside::Unknown ||
            MO_cos_sides(curve).wall == CosWall::Unknown || isKnown(drawings.of(curve)))
            continue;
        const auto its = std::ranges::find_if(
            selectors, [&](const trim_selector& selector) { return isOfWall(selector, curve); });
        if (its != selectors.end()) its->edges.push_back(MO_trim_edge_beside(curve, true));
    }
}

/// What enclosed something between two rings may be a disc by now, and one of them has gone. Who lay beside that one lies on the same side
/// of the other. Where the command draws several things, nobody knows which of them had it.
static void goOnWithoutGone(trim_selector& selector, const std::vector<MO_Curve_on_Surface*>& curves,
                            CurveDrawings& drawings) {
    std::vector<trim_selector::Edge>& edges = selector.edges;
    const auto isGone = [](const trim_selector::Edge& edge) { return !edge.curve->surfaceNode; };
    if (selector.sparesOthers || std::ranges::none_of(edges, isGone)) return;
    for (MO_Curve_on_Surface* curve : curves) {
        const CurveDrawing drawing = drawings.of(curve);
        const auto isDrawnApart = [&](const MO_Curve_on_Surface* other) {
            const CurveDrawing its = drawings.of(other);
            return its.drawer == drawing.drawer && its != drawing;
        };
        const auto former = std::ranges::find_if(edges, [&](const trim_selector::Edge& edge) {
            return isGone(edge) && MO_trim_lies_inside(edge) && edge.curve->ownerKey == drawing.drawer &&
                   MO_cos_sides(edge.curve).wall == MO_cos_sides(curve).wall;
        });
        if (former != edges.end() && drawing.drawer && MO_cos_inside(curve) != CosInside::Unknown &&
            std::ranges::find(edges, curve, &trim_selector::Edge::curve) == edges.end() &&
            std::ranges::none_of(curves, isDrawnApart))
            edges.push_back(MO_trim_edge_beside(curve, *MO_trim_lies_inside(*former)));
    }
}

void MO_trim_follow_drawers(std::span<trim_selector> selectors,
                            const std::vector<MO_Curve_on_Surface*>& curves) {
    CurveDrawings drawings;
    for (trim_selector& selector : selectors) goOnWithoutGone(selector, curves, drawings);
    TrimCourses courses;
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const trim_selector& selector : selectors)
        for (const trim_selector::Edge& edge : selector.edges) known.insert(edge.curve);
    std::vector<MO_Curve_on_Surface*> others;
    std::ranges::copy_if(curves, std::back_inserter(others),
                         [&](const auto* curve) { return !known.contains(curve); });
    takeFurtherInWall(selectors, others, drawings);
    for (trim_selector& selector : selectors)
        MO_trim_follow_drawings(selector, selector.sparesOthers ? curves : others, drawings, courses, false);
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

void MO_trim_leave_other_walls(trim_selector& selector) {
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

bool MO_lies_as_picked(const trim_selector& pick) {
    const auto isSame = [](const TrimEdgeRange& a, const TrimEdgeRange& b) {
        return a.low == b.low && a.high == b.high && a.increasing == b.increasing;
    };
    const auto isKnown = [&](const trim_selector::Edge& first) {
        const auto its = std::ranges::find(pick.edges, first.curve, &trim_selector::Edge::curve);
        return its != pick.edges.end() && its->course.start == first.course.start &&
               its->course.end == first.course.end && std::ranges::equal(its->ranges, first.ranges, isSame);
    };
    return !pick.asPicked || std::ranges::all_of(pick.asPicked->edges, isKnown);
}

bool MO_is_trim_picked_beside(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_trim_stage_along(curve);
    if (!stage || !MO_cos_is_trim_boundary(curve)) return false;
    const auto lies = [=](const trim_selector& pick) {
        const auto its = std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve);
        return its == pick.edges.end() ? !pick.sparesOthers : !its->ranges.empty();
    };
    return stage->picks.empty() || std::ranges::any_of(stage->picks, lies);
}

bool MO_does_trim_mean_others(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_trim_stage_along(curve);
    return stage && std::ranges::none_of(stage->picks, &trim_selector::sparesOthers);
}

bool MO_does_trim_mean_others_in(CosWall wall, const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_trim_stage_along(curve);
    if (!stage || wall == CosWall::Unknown) return false;
    std::unordered_set<const MO_Curve_on_Surface*> picked, spared;
    for (const trim_selector& pick : stage->picks)
        for (const trim_selector::Edge& edge : (pick.asPicked ? *pick.asPicked : pick).edges)
            if (edge.course.wall == wall && edge.course.inside != CosInside::Unknown)
                (liesInside(edge) ? picked : spared).insert(edge.curve);
    return !picked.empty() &&
           std::ranges::all_of(spared, [&](const auto* each) { return picked.contains(each); });
}

bool MO_do_trims_spare_others(const std::vector<const MO_Curve_on_Surface*>& curves) {
    std::unordered_set<const TrimStage*> stages;
    for (const MO_Curve_on_Surface* curve : curves)
        if (const TrimStage* const its = MO_trim_stage_along(curve); its && MO_cos_is_trim_boundary(curve))
            stages.insert(its);
    std::unordered_set<const MO_Curve_on_Surface*> picked, spared;
    for (const TrimStage* const stage : stages)
        for (const trim_selector& pick : stage->picks) {
            const auto& edges = (pick.asPicked ? *pick.asPicked : pick).edges;
            const bool isWithinOne = pick.sparesOthers && std::ranges::any_of(edges, liesInside);
            for (const trim_selector::Edge& edge : edges)
                if (!edge.ranges.empty())
                    picked.insert(edge.curve);
                else if (isWithinOne && edge.course.inside != CosInside::Unknown)
                    spared.insert(edge.curve);
        }
    return !std::ranges::all_of(spared, [&](const auto* each) { return picked.contains(each); });
}

bool MO_is_outside_cut_off(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_trim_stage_along(curve);
    const auto isOutside = [](const trim_selector& pick) {
        bool isAny = false;
        for (const trim_selector::Edge& edge : pick.edges)
            if (const std::optional<bool> isInside = MO_trim_lies_inside(edge)) {
                if (*isInside) return false;
                isAny = true;
            }
        return isAny;
    };
    return stage && stage->side == TrimSide::Discard && !stage->picks.empty() &&
           std::ranges::all_of(stage->picks, isOutside);
}

bool MO_has_left_trim(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_trim_stage_along(curve);
    return stage && !MO_cos_is_trim_boundary(curve) &&
           std::ranges::any_of(stage->picks, [=](const trim_selector& pick) {
               const auto& edges = pick.asPicked ? pick.asPicked->edges : pick.edges;
               const auto its = std::ranges::find(edges, curve, &trim_selector::Edge::curve);
               return its != edges.end() && !its->ranges.empty();
           });
}

/// The picked regions that lay beside the curve, and how. Of a curve that came later, nothing else is known than where these lie now.
static std::vector<std::pair<const trim_selector*, const trim_selector::Edge*>> picksBeside(
    const MO_Curve_on_Surface* curve) {
    std::vector<std::pair<const trim_selector*, const trim_selector::Edge*>> beside;
    const TrimStage* const stage = MO_trim_stage_along(curve);
    if (!stage) return beside;
    for (const bool isNow : {false, true}) {
        bool isKnown = false;
        for (const trim_selector& pick : stage->picks) {
            const auto& edges = isNow || !pick.asPicked ? pick.edges : pick.asPicked->edges;
            const auto its = std::ranges::find(edges, curve, &trim_selector::Edge::curve);
            isKnown |= its != edges.end();
            if (its != edges.end() && !its->ranges.empty()) beside.emplace_back(&pick, &*its);
        }
        if (isKnown) break;
    }
    return beside;
}

double MO_trim_picked_from(const MO_Curve_on_Surface* curve, const zq_spline& other) {
    double least = HUGE_VAL;
    for (const auto& [pick, edge] : picksBeside(curve))
        least = std::min(least, farFromPicked(*pick, *curve->surfaceNode, other));
    return least == HUGE_VAL ? 0 : least;
}

const trim_selector* MO_trim_picked_within(const MO_Curve_on_Surface* curve) {
    for (const auto& [pick, edge] : picksBeside(curve))
        if (liesInside(*edge)) return pick;
    return nullptr;
}
