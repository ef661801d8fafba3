/*
 * Gives the results of commands curves of their own along trim edges, each standing for a curve on
 * the surface that the result was made from. A follower and its original bear the same number, and
 * the searches here pair them by it. Reading an edge leads to `curveAlong`, which climbs from
 * result to source and makes followers on the way back. Before a result is trimmed anew,
 * `MO_cmd_follow_sources` gathers its followers and places them again, while
 * `MO_cmd_course_followed` goes from a follower back to the course of its original. Where the
 * command draws bounds itself, these are used instead of source surfaces.
 */
#include "commands/trimmed_results.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <unordered_set>

#include "commands/bounded_results.h"
#include "commands/commands.h"
#include "commands/directions.h"
#include "commands/moved_results.h"
#include "commands/places_on.h"
#include "commands/trim/drawers.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/edits/uv_remap.h"
#include "geometry/transforms.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/trim_curves.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "scene/symmetry/symmetry_view.h"
#include "shapes/chains/pieces.h"

using qxLinear::AffineMatrix;
using Curves = std::vector<MO_Curve_on_Surface*>;

namespace {

// ---- The way from a surface's parameters to those of a result

using Box = std::array<double, 4>;  ///< least u and v, then the greatest

Box boxOf(const zq_surface& surface) {
    return {surface.u.start(), surface.v.start(), surface.u.end(), surface.v.end()};
}
// Begins inside out, so that the first edge box replaces all four bounds. Edges without a box add
// nothing.
Box boxOf(const zq_face* faces) {
    Box box{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
    zq_for_ring_edges(faces, [&](const zq_tedge* edge) {
        const zq_mmbox* const its = zq_box(edge);
        for (const int i : {0, 1})
            if (its) box[i] = std::min(box[i], its->min[i]), box[i + 2] = std::max(box[i + 2], its->max[i]);
    });
    return box;
}
// Maps two opposite corners and sorts them again, since a map that turns a direction swaps least
// and greatest: u to 1 - u takes 0.2..0.5 to 0.8..0.5, which becomes 0.5..0.8. The answer bounds
// the mapped box only if the map keeps sides parallel to the axes.
Box moved(const Box& box, const AffineMatrix& map) {
    const qxLinear::Point a = qxLinear::Point(box[0], box[1], 0) * map,
                          b = qxLinear::Point(box[2], box[3], 0) * map;
    return {std::min(a.x(), b.x()), std::min(a.y(), b.y()), std::max(a.x(), b.x()), std::max(a.y(), b.y())};
}
// The tolerance grows with the longer side of `b`: for sides of 2 and 5 it is 0.005 for all four
// bounds.
bool areNear(const Box& a, const Box& b) {
    constexpr double kNear = 1e-3;
    const double near = kNear * std::max(b[2] - b[0], b[3] - b[1]);
    return std::ranges::equal(a, b, [=](double x, double y) { return std::abs(x - y) <= near; });
}

/// Results have the parameters of what they were made from, or another range of them, and may have been turned round since.
AffineMatrix wayTo(const Dag_node* source, const Dag_node* result, const zq_face* faces) {
    const AffineMatrix given = MO_cmd_given_direction(result);
    // The result's box is taken back through the inverse of the given direction, so that both
    // boxes are compared as they lay before any turning.
    const Box from = boxOf(*DAG_get_zq_surface(source)),
              to = moved(boxOf(*DAG_get_zq_surface(result)), *given.inverse());
    const double low[] = {from[0], from[1], 0}, high[] = {from[2], from[3], 0};
    const double toLow[] = {to[0], to[1], 0}, toHigh[] = {to[2], to[3], 0};
    double rows[4][4];
    if (!MO_box_map_matrix(rows, low, high, toLow, toHigh)) return given;
    // Stretches first, then turns. Say the source runs over 0..1 with trims in 0.2..0.8, and the
    // unturned result over 0..10: the stretched trims lie in 2..8. Only if the result's faces fill
    // that same box is the range taken as a new scale for the whole surface; otherwise, and
    // without faces, the parameters count as unchanged but for the turn.
    const AffineMatrix stretched = AffineMatrix(rows) * given;
    // Else it is a part of the surface.
    const bool isWhole =
        faces && areNear(moved(boxOf(DAG_get_first_trim_region(source)), stretched), boxOf(faces));
    return isWhole ? stretched : given;
}

// ---- What it was made from

/// Surfaces in copied groups are made with these.
const MO_Command* makerOf(const Dag_node* result) {
    const MO_Command* maker = MO_cmd_maker(result);
    while (!maker && (result = DAG_get_parent(result))) {
        maker = MO_cmd_maker(result);
        // Only a maker found on a parent must have this trait; one that belongs to the node itself
        // is taken as it is. The nearest maker decides, so the climb ends here either way.
        if (maker && !(maker->row.traits & kReadsCurvesOnSurfaces)) return nullptr;
    }
    return maker;
}

/// Lies in the source as the result does in what the command has made of that.
Dag_node* counterpartIn(Dag_node* source, const MO_Command& maker, const Dag_node* result) {
    if (!source || !result || MO_cmd_is_target(&maker, result, false)) return source;
    const Dag_node* const around = MO_symm_parent(result);
    // Climbs to the command's target first, then descends through the source in step, sibling by
    // sibling. For the third child of the target's second child, it answers the third child of the
    // source's second child, or null where the source runs out of siblings.
    Dag_node* its = MO_symm_first_child(counterpartIn(source, maker, around));
    for (const Dag_node* each = MO_symm_first_child(around); its && each != result;
         each = MO_symm_next_sibling(each))
        its = MO_symm_next_sibling(its);
    return its;
}

/// Calls `visit` with each surface that the result may have been made from, until it answers true.
template <class Visit>
void findSource(const MO_Command& maker, const Dag_node* result, Visit visit) {
    // The result counts as known from the start, so it is never offered as its own source, and a
    // surface that is an input twice is visited once.
    std::unordered_set<const Dag_node*> known{result};
    for (const MO_CmdReference* input = maker.constructors; input; input = input->next) {
        if (input->curve || input->isPart) continue;
        Dag_node* const source = counterpartIn(input->node, maker, result);
        if (DAG_get_zq_surface(source) && known.insert(source).second && visit(source)) return;
    }
}

// Several curves can share a number. They come in the order of the surface's list, and callers
// pair those of source and result by position.
Curves curvesWith(uint64_t number, const Dag_node* surface) {
    Curves all;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_number(curve) == number) all.push_back(curve);
    return all;
}

/// The standing ones go on as the originals, and wait like them.
Curves followOn(Dag_node* result, const Curves& originals, Curves standing, const AffineMatrix& way) {
    // Entry i of the answer belongs to `originals[i]` and may be null, so callers must keep the
    // order and check the entries.
    Curves now =
        MO_follow_curves(originals, {result, std::move(standing), COS_INTERNAL | COS_TRIM_EDGE, way});
    for (size_t i = 0; i < now.size(); ++i)
        if (now[i])
            DAG_let_curve_wait(now[i], DAG_is_curve_waiting(originals[i]) || MO_is_left_behind(originals[i]));
    return now;
}

// ---- Bounds that the command draws itself

/// Null where the edge runs along none of them.
MO_Curve_on_Surface* boundAlong(const Curves& bounds, Dag_node* result, zq_tedge* edge) {
    // The first bound that matches the edge decides, even if no curve comes of it. A curve that
    // the result already has under the bound's number is handed on as the standing one.
    for (MO_Curve_on_Surface* bound : bounds) {
        if (!MO_uv_curve_match_trim_edge(bound->spline, edge)) continue;
        MO_Curve_on_Surface* const own =
            followOn(result, {bound}, curvesWith(MO_cos_number(bound), result), {})[0];
        if (own) own->flags |= COS_TRIM_EDGE, own->trimStage = 0;
        return own;
    }
    return nullptr;
}

/// Those whose inputs have left the command wait for them.
std::vector<CurveRole> followBounds(const Curves& bounds, Dag_node* result, Curves followers) {
    std::erase_if(followers, std::not_fn(MO_cos_is_internal));
    Curves originals, standing;
    for (MO_Curve_on_Surface* bound : bounds) {
        // Each bound takes one follower with its number and removes it, so that two bounds with
        // one number can't claim the same curve. Both lists grow together, which keeps an original
        // and its standing curve at the same position.
        const auto its = std::ranges::find(followers, MO_cos_number(bound), MO_cos_number);
        if (its == followers.end()) continue;
        originals.push_back(bound), standing.push_back(*its);
        followers.erase(its);
    }
    std::vector<CurveRole> roles;
    for (MO_Curve_on_Surface* left : followers) DAG_let_curve_wait(left, true);
    for (MO_Curve_on_Surface* its : followOn(result, originals, std::move(standing), {}))
        roles.push_back({its, its->flags | COS_TRIM_EDGE, 0});
    return roles;
}

// ---- Edges that somebody reads

/// Null where nothing was drawn on the surface itself: then it was trimmed for good, or as another one.
MO_Curve_on_Surface* drawnAlong(Dag_node* surface, zq_tedge* edge) {
    // A first look for any curve that isn't internal spares the search along the edge where there
    // can be no answer.
    const MO_Curve_on_Surface* shown = DAG_get_curves_on_surface(surface);
    while (shown && MO_cos_is_internal(shown)) shown = shown->next;
    if (!shown) return nullptr;
    const auto its = MO_cos_find_for_trim_edge(surface, edge);
    return its && !MO_cos_is_internal(its->curve) ? its->curve : nullptr;
}

/// Null where nothing tells what the edge was made from.
MO_Curve_on_Surface* curveAlong(Dag_node* surface, zq_tedge* edge) {
    // The order matters: a follower that is there already wins, then the command's own bounds,
    // then the sources. What is drawn on the surface itself is the last resort.
    if (const auto its = MO_cos_follower_along(surface, edge)) return its->curve;
    const MO_Command* const maker = makerOf(surface);
    if (!maker) return drawnAlong(surface, edge);
    if (const BoundCurves bounds(*maker, surface); !bounds.all().empty()) {
        MO_Curve_on_Surface* const bound = boundAlong(bounds.all(), surface, edge);
        return bound ? bound : drawnAlong(surface, edge);
    }
    if (zq_te_on_srf_e(edge) >= 0) return nullptr;  // it stays the surface's side
    // Kept apart from `found`, which can be null although a source had a curve there. In that case
    // the answer stays null instead of falling back on a drawn curve.
    bool isTrimmedLikeOne = false;
    MO_Curve_on_Surface* found = nullptr;
    findSource(*maker, surface, [&](Dag_node* source) {
        zq_face* const faces = DAG_get_first_trim_region(source);
        if (!faces) return false;
        const AffineMatrix way = wayTo(source, surface, DAG_get_first_trim_region(surface));
        // An own copy of the edge's course, taken back into the source's parameters. The edge
        // itself must stay unchanged, as it still bounds the result.
        const ZqOwned<zq_spline> course(MC_merge_to_single_bspline(edge->pedge));
        double back[4][4];
        way.inverse()->get(back);
        MO_transform_zq_spline(back, course.get());
        // The middle of the course serves as the place to look from, away from its ends, where
        // neighbouring edges meet.
        const auto its = MO_uv_curve_find_trim_edge_in_faces(faces, course.get(),
                                                             std::midpoint(course->start(), course->end()));
        // The source may be a result too. If C was made from B and B from A, the call for C asks
        // B, which asks A; B then has its follower before C gets one that stands for it.
        MO_Curve_on_Surface* const original = its ? curveAlong(source, its->edge) : nullptr;
        if (!original) return false;
        isTrimmedLikeOne = true;
        // Must come before the number is read: 0 means that a curve has none, and it couldn't be
        // found again by that.
        MO_number_curves({original});
        const uint64_t number = MO_cos_number(original);
        // All pieces with this number are followed, not only the one along the edge, so that the
        // pieces on both surfaces keep matching by position. Just the one that stands for
        // `original` is answered.
        const Curves parts = curvesWith(number, source);
        const Curves own = followOn(surface, parts, curvesWith(number, surface), way);
        for (size_t i = 0; i < own.size(); ++i) {
            if (!own[i]) continue;
            if (MO_cos_is_trim_boundary(parts[i])) own[i]->flags |= COS_TRIM_EDGE;
            own[i]->trimStage = 0;
            if (parts[i] == original) found = own[i];
        }
        return true;
    });
    return isTrimmedLikeOne ? found : drawnAlong(surface, edge);
}

}  // namespace

// Called for its effect: the curve that `curveAlong` answers isn't needed here. Surfaces that no
// command has made are left alone.
void MO_cmd_follow_edge_read(const MoContact& edge) {
    if (edge.contact().type == MO_CmdContact::TrimEdge && edge.hasPlace() &&
        DAG_get_zq_surface(edge.node()) && makerOf(edge.node()))
        curveAlong(edge.node(), edge.contact().edge);
}

void MO_cmd_follow_edges_read(const MO_Command& reader) {
    // The contacts are copied before any is followed, so the list of inputs isn't being walked
    // while curves are made.
    std::vector<MoContact> edges;
    for (const MO_CmdReference* input = reader.constructors; input; input = input->next)
        if (input->contact && input->contact->contact().type == MO_CmdContact::TrimEdge)
            edges.push_back(*input->contact);
    std::ranges::for_each(edges, MO_cmd_follow_edge_read);
}

bool MO_cmd_leave_trim_edge(MoContact& contact) {
    if (contact.leaveTrimEdge()) return true;
    if (contact.contact().type != MO_CmdContact::TrimEdge) return false;
    ZqOwned<zq_spline> course(MC_merge_to_single_bspline(contact.contact().edge->pedge));
    // If no curve can be made, the spline still belongs to `course` and is freed with it. After
    // success the contact tries again, now that a curve runs along its edge.
    if (!course || !DAG_create_curve_on_surface(contact.node(), course.get())) return false;
    course.release();  // it is the curve's now
    return contact.leaveTrimEdge();
}

SourceCourse MO_cmd_course_followed(const MO_Curve_on_Surface* curve) {
    const uint64_t number = MO_cos_number(curve);
    const Dag_node* const surface = curve->surfaceNode;
    const MO_Command* const maker = number != 0 && surface ? makerOf(surface) : nullptr;
    SourceCourse course;
    if (!maker) return course;
    // Bounds have no source surface to ask, so an internal follower that isn't waiting is its own
    // course, over its whole range. Others get an empty course.
    if (dynamic_cast<const DrawsBounds*>(maker->object.get())) {
        if (!MO_cos_is_internal(curve) || DAG_is_curve_waiting(curve)) return course;
        return {curve->spline->start(), curve->spline->end(), curvesWith(number, surface)};
    }
    findSource(*maker, surface, [&](const Dag_node* source) {
        const Curves originals = curvesWith(number, source), own = curvesWith(number, surface);
        if (originals.empty()) return false;
        course = MO_cos_course(originals[0]);
        Curves parts;
        // Exchanges the original's parts for those of the result at the same positions. With
        // originals A, B, C, own curves a, b, c and a course of A and C, the parts are a and c.
        // The shorter list sets the limit, as the result may lack some pieces.
        for (size_t i = 0; i < std::min(originals.size(), own.size()); ++i)
            if (std::ranges::find(course.parts, originals[i]) != course.parts.end()) parts.push_back(own[i]);
        course.parts = std::move(parts);
        return true;
    });
    return course;
}

// ---- New trims

std::vector<CurveRole> MO_cmd_follow_sources(const MO_Command& maker, Dag_node* result,
                                             const zq_face* faces) {
    // Waiting curves count as well, so that a follower whose original was out of use can come back
    // with the new trims.
    const auto isFollower = [](const MO_Curve_on_Surface* curve) {
        return !(curve->flags & COS_OF_ORIGINAL) && MO_cos_number(curve) != 0 &&
               (MO_cos_is_trim_boundary(curve) || MO_cos_is_internal(curve) || DAG_is_curve_waiting(curve));
    };
    Curves followers;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(result); curve; curve = curve->next)
        if (isFollower(curve)) followers.push_back(curve);
    if (followers.empty()) return {};
    MO_leave_followed_edges(result);
    if (const BoundCurves bounds(maker, result); !bounds.all().empty())
        return followBounds(bounds.all(), result, std::move(followers));

    std::vector<CurveRole> roles;
    // Each source takes the followers whose numbers it knows, and the search goes on for the rest.
    // A number known to two sources goes with the first.
    findSource(maker, result, [&](Dag_node* source) {
        Curves originals, standing;
        MO_number_curves(source);
        std::unordered_set<uint64_t> numbers, known;
        for (const MO_Curve_on_Surface* curve : followers) numbers.insert(MO_cos_number(curve));
        for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(source); curve; curve = curve->next)
            if (numbers.contains(MO_cos_number(curve)))
                originals.push_back(curve), known.insert(MO_cos_number(curve));
        // Moves this source's followers over to `standing`; what remains is for later sources.
        std::erase_if(followers, [&](MO_Curve_on_Surface* curve) {
            const bool isIts = known.contains(MO_cos_number(curve));
            if (isIts) standing.push_back(curve);
            return isIts;
        });
        if (originals.empty()) return false;
        const Curves now = followOn(result, originals, std::move(standing), wayTo(source, result, faces));
        for (size_t i = 0; i < now.size(); ++i) {
            if (!now[i]) continue;
            // The old trim flags are dropped and set afresh by what the original does now. A
            // follower whose original no longer bounds its surface thus loses `COS_TRIM_EDGE`,
            // while its other flags stay.
            const uint32_t others = now[i]->flags & ~(COS_TRIM_EDGE | COS_TRIM_CURVE);
            roles.push_back(
                {now[i], others | (MO_cos_is_trim_boundary(originals[i]) ? COS_TRIM_EDGE : 0u), 0});
        }
        // True ends the search, once no follower is left without a source.
        return followers.empty();
    });
    return roles;
}
