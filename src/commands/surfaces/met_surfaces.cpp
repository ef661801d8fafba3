/*
 * Holds the geometry behind a meeting of bodies: on which side of the cutters a face lies, whether
 * a line runs along an edge or just touches it, and which faces hang together.
 * `MO_surfaces_to_meet` gathers surfaces in the world with their trims and the way they are
 * turned. `AmongCutters` measures places on a face against the closest cutter, where a negative
 * height means behind, and keeps its searches on trimmed cutters between calls. `MO_faces_of_body`
 * sums these answers up for each face, and `MO_leave_out_touched` drops lines that touch a face
 * without crossing it.
 */
#include "commands/surfaces/met_surfaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/fillets/edge_parts.h"
#include "commands/moved_results.h"
#include "commands/surfaces/other_meetings.h"
#include "geometry/trims/region_shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/patchworks/enclosing_sheets.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
using qxLinear::Vector;

std::vector<MetSurface> MO_surfaces_to_meet(const Dag_node* whole,
                                            const std::vector<SurfaceInWorld>& surfaces, bool areTurned,
                                            bool areSidesAsSeen, ToolStages& stages, bool areCutAlong) {
    std::vector<MetSurface> all;
    for (const SurfaceInWorld& its : surfaces) {
        // Without `areSidesAsSeen` a mirrored node counts as turned, with it an unmirrored one
        // does. Two turns cancel out: `areTurned` and a mirrored node without `areSidesAsSeen`
        // give `isTurned` false. Where there is no node, `areTurned` alone holds, and there are no
        // trims.
        const bool isMirrored = its.node && its.isMirrored != areSidesAsSeen;
        all.push_back({its,
                       its.node
                           ? stages.facesOf(its.node, areCutAlong, MO_stages_before_groups(whole, its.node))
                           : nullptr,
                       areTurned != isMirrored});
    }
    return all;
}

void MO_let_bodies_enclose(std::vector<MetSurface>& surfaces) {
    // A surface that stands alone gets its turn from its own shape, so that behind it means
    // inside. Where the shape doesn't tell, the former turn stays.
    for (MetSurface& its : surfaces)
        if (its.isAlone) its.isTurned = MO_faces_inwards(*its.its.surface).value_or(its.isTurned);
}

std::vector<ZqOwnedFaces> MO_faces_in_world(const MetSurface& ground, const zq_face* its) {
    std::vector<ZqOwnedFaces> faces;
    zq_surface* const surface = ground.its.surface.get();
    // Trims are in parameters, so copies of them fit the surface in the world as they are. Their
    // curves in space don't, and are dropped.
    zq_for_ring(its, [&](const zq_face* face) {
        faces.emplace_back(zq_face_copy(face));
        TR_setFaceSurface(faces.back().get(), surface);
        TR_forget_space_curves(faces.back().get());
    });
    // An untrimmed ground gives one face over the entire surface, so the result is never empty.
    // `MO_bodies_among` counts on that.
    if (faces.empty()) faces.emplace_back(zq_face_srf(surface));
    return faces;
}

/// On a seam, where trims have left both sides of it.
static bool isWithinOverSeam(const zq_face* faces, const nurbs::UvDomain& domain, const Point& uv) {
    constexpr double kNear = 1e-4;  // of the domain
    const auto isWithin = [&](const Point& place) {
        bool isAny = false;
        zq_for_ring(faces, [&](const zq_face* face) {
            isAny = isAny || nurbs::Region(face).contains(place[0], place[1], 0);
        });
        return isAny;
    };
    // Near the seam of a closed direction, the point is tried just before the end and just behind
    // the start: at 0.9999 and 0.0001 for a domain from 0 to 1. If both lie within the faces, the
    // surface goes on across the seam, and the trims along it are no real edge.
    return std::ranges::any_of(std::array{0, 1}, [&](int d) {
        const double near = kNear * domain.size(d);
        if (!domain.closes(d) || (uv[d] > domain.start(d) + near && uv[d] < domain.end(d) - near))
            return false;
        Point before = uv, behind = uv;
        before[d] = domain.end(d) - near, behind[d] = domain.start(d) + near;
        return isWithin(before) && isWithin(behind);
    });
}

static bool isNearEdge(const zq_surface& surface, const zq_spline& edge, const nurbs::CurveSearch& search,
                       const Point& uv, double near) {
    nurbs::CurvePoint next;
    // The closest point is searched in the parameters, but how far it is gets measured in space,
    // where `near` is a length.
    if (!search.closest(uv.data(), next)) return false;
    const Point on = nurbs::pointAt(edge, next.t);
    return distance(nurbs::pointAt(surface, uv[0], uv[1]), nurbs::pointAt(surface, on[0], on[1])) < near;
}

// Eight places in the middles of equal parts must lie next to an edge. Then the stretches between
// crossings with edges are looked at, which catches a bulge between two of these places. Without
// trims there are no edges, and the answer is false.
bool MO_runs_along_edges(const zq_spline& line, const MetSurface& ground, double tolerance) {
    const nurbs::UvDomain domain(*ground.its.surface);
    std::vector<std::pair<const zq_spline*, nurbs::CurveSearch>> edges;
    zq_for_ring_edges(ground.faces.get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { edges.emplace_back(piece, piece); });
    });
    const auto uvAt = [&](double t) { return nurbs::pointAt(line, t); };
    const auto placeAt = [&](double t) {
        return nurbs::pointAt(*ground.its.surface, uvAt(t)[0], uvAt(t)[1]);
    };
    const auto isAlong = [&](double t) {
        const Point uv = uvAt(t);
        const auto isNear = [&](const auto& edge) {
            return isNearEdge(*ground.its.surface, *edge.first, edge.second, uv, tolerance);
        };
        return std::ranges::any_of(edges, isNear) && !isWithinOverSeam(ground.faces.get(), domain, uv);
    };
    constexpr int kPlaces = 8;
    for (int i = 0; i < kPlaces; ++i)
        if (!isAlong(std::lerp(line.start(), line.end(), (i + 0.5) / kPlaces))) return false;
    return std::ranges::all_of(MO_uv_stretches_by_edges(line, ground.faces.get()),
                               [&](const CurveStretch& part) {
                                   // Ends less than ten tolerances apart pass untested: a line
                                   // along an edge may cross it many times by a hair.
                                   return distance(placeAt(part.from), placeAt(part.to)) < 10 * tolerance ||
                                          isAlong(std::midpoint(part.from, part.to));
                               });
}

bool MO_is_at_edge(const MetSurface& its, double u, double v, double near) {
    const zq_surface& surface = *its.its.surface;
    const Point uv(u, v, 0);
    // There may be thousands of holes: what lies elsewhere in the parameters isn't looked at.
    constexpr double kStep = 1e-3;
    zq_mmbox around{{u, v, 0}, {u, v, 0}};
    const nurbs::UvDomain domain(surface);
    // The box reaches twice as far as `near` takes in each parameter. A step of 0.01 that covers
    // 0.05 in space gives, for a `near` of 0.1, a reach of 2 * 0.01 * 0.1 / 0.05 = 0.04. At a pole
    // the step may cover nothing, and then the whole domain is looked at.
    for (const int d : {0, 1}) {
        const double step = kStep * domain.size(d);
        Point aside = uv;
        // Next to the end the step goes backwards, so that the surface is evaluated within its
        // domain.
        aside[d] += uv[d] + step < domain.end(d) ? step : -step;
        const double length =
            distance(nurbs::pointAt(surface, u, v), nurbs::pointAt(surface, aside[0], aside[1]));
        const double reach = std::min(domain.size(d), 2 * step * near / std::max(length, 1e-12));
        around.min[d] -= reach, around.max[d] += reach;
    }
    bool isAny = false;
    zq_for_ring_edges(its.cutting(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge && !isAny ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
            isAny = isAny || (zq_box_box_meet(zq_box(piece), &around, 2) &&
                              isNearEdge(surface, *piece, nurbs::CurveSearch(piece), uv, near));
        });
    });
    return isAny;
}

bool MO_only_touches_edge(const zq_spline& line, const CurveStretch& stretch, const MetSurface& ground,
                          double tolerance) {
    // The stretch is lengthened by its own length on both sides, as far as the line goes: 2 to 3
    // on a line from 0 to 3.5 becomes 1 to 3.5.
    const double length = stretch.to - stretch.from;
    const CurveStretch around{std::max(line.start(), stretch.from - length),
                              std::min(line.end(), stretch.to + length)};
    if (!ground.faces) return false;
    const zq_surface& surface = *ground.its.surface;
    const auto placeAt = [&](double t) {
        const Point uv = nurbs::pointAt(line, t);
        return nurbs::pointAt(surface, uv[0], uv[1]);
    };
    // Round ones leave each other little by little.
    const zq_mmbox& box = *zq_box(&surface);
    // A circle stays within the tolerance of its tangent over a length that grows with the root of
    // that tolerance, and so does the limit for half the stretch. A tolerance of 0.01 and a box
    // 100 across give 1.5 * sqrt(1) = 1.5.
    const double most = 1.5 * std::sqrt(tolerance * zq_v_dist(box.min, box.max, 3));
    if (distance(placeAt(stretch.from), placeAt(std::midpoint(stretch.from, stretch.to))) > most)
        return false;
    // On one side of it the edge may end, as at a slot.
    const auto runsOn = [&](const CurveStretch& further) {
        // The line ends here, so there is no further part that could show whether it follows the
        // edge.
        if (further.from == stretch.from && further.to == stretch.to) return false;
        const ZqOwned<zq_spline> its(zq_bs_trim(further.from, further.to, &line));
        return its && MO_runs_along_edges(*its, ground, 2 * tolerance);
    };
    return runsOn({around.from, stretch.to}) || runsOn({stretch.from, around.to});
}

double MO_look_aside(const zq_surface& surface, double tolerance) {
    const zq_mmbox& box = *zq_box(&surface);
    return 2 * std::sqrt(tolerance * zq_v_dist(box.min, box.max, 3));
}

/// Along a stretch on it. Those of a cone lie on a circle about its axis, as if it was a cylinder.
void MO_note_normals(MetSurface& its, const zq_spline& line, const CurveStretch& stretch) {
    const zq_surface& cutter = *its.its.surface;
    constexpr int kPlaces = 8;
    // On a closed surface the mean normal of 8 by 8 places is taken off. Around a cone the
    // sideways parts cancel, and what remains is the lean along its axis. On an open surface
    // nothing is taken off.
    Vector lean;
    if (nurbs::UvDomain(cutter).closesAnywhere())
        for (int i = 0; i < kPlaces * kPlaces; ++i)
            lean += nurbs::normalAt(
                        cutter, std::lerp(cutter.u.start(), cutter.u.end(), (i % kPlaces + 0.5) / kPlaces),
                        std::lerp(cutter.v.start(), cutter.v.end(), (i / kPlaces + 0.5) / kPlaces)) /
                    (kPlaces * kPlaces);
    for (int i = 0; i < kPlaces; ++i) {
        const Point uv = nurbs::pointAt(line, std::lerp(stretch.from, stretch.to, (i + 0.5) / kPlaces));
        its.normals.push_back(nurbs::normalAt(cutter, uv[0], uv[1]) - lean);
    }
}

AmongCutters::AmongCutters(const std::vector<MetSurface>& cutters, bool doEnclose, double tolerance)
    : m_cutters(cutters), m_sameEdge(std::max(10 * tolerance, ZQ_tol_dist)), m_faces(cutters.size()) {
    // Unless the cutters enclose something, the box stays invalid and the tests against it are
    // skipped: a place beyond the box of an open sheet may still lie behind it.
    zq_set_box_init(&m_around, 3);
    if (!doEnclose) return;
    for (const MetSurface& each : cutters)
        zq_box_box_join(&m_around, zq_box(each.its.surface.get()), &m_around, 3);
    // Who is flush with them may lie beyond them for a hair.
    for (const int axis : {0, 1, 2}) m_around.min[axis] -= m_sameEdge, m_around.max[axis] += m_sameEdge;
}

namespace {

/// A few, and more where the face lies between these.
std::vector<Point> placesOn(const ZqOwnedFaces& face) {
    // Tries 9 places and, if none of them lies within the trims, 64. The uneven shares keep them
    // off the middle: with 3 steps, `u` lies at about 0.143, 0.477 and 0.81 of the domain. An
    // empty region means no trims, and every place counts.
    const nurbs::Region region(face.get());
    const zq_surface& its = *face->surface;
    std::vector<Point> places;
    for (const int steps : {3, 8}) {
        for (int i = 0; i < steps * steps; ++i) {
            const double u = std::lerp(its.u.start(), its.u.end(), (i % steps + 0.43) / steps),
                         v = std::lerp(its.v.start(), its.v.end(), (i / steps + 0.57) / steps);
            if (region.empty() || region.contains(u, v, 0)) places.push_back(nurbs::pointAt(its, u, v));
        }
        if (!places.empty()) return places;
    }
    // The rim of a tray lies between all of them.
    if (double u, v; zq_uv_f_act(face.get(), &u, &v, 100 * ZQ_tol_knot)) {
        places.push_back(nurbs::pointAt(its, u, v));
        for (const auto& [atU, atV] : region_shapes::placesTowardsEdges(face, u, v))
            places.push_back(nurbs::pointAt(its, atU, atV));
    }
    // May still be empty, where no place within the face was found. Then the face gets no side.
    return places;
}

}  // namespace

// One answer for the whole face: all places that tell something have to agree, or there is none.
// `beside.cutter` goes from place to place as the first guess, and names the cutter that was
// closest last. With no cutters at all the face isn't behind.
AmongCutters::Place AmongCutters::operator()(const MetSurface& ground) {
    if (m_cutters.empty()) return {false};
    const zq_mmbox& there = *zq_box(ground.its.surface.get());
    // A ground whose box misses that of all cutters is outside without measuring any places. The
    // cutter with the nearest box is named.
    if (zq_q_box_valid(&m_around, 3) && !zq_box_box_meet(&there, &m_around, 3)) {
        const auto next = std::ranges::min_element(m_cutters, {}, [&](const MetSurface& cutter) {
            return zq_box_Xld2(zq_box(cutter.its.surface.get()), &there, 3);
        });
        return {false, size_t(next - m_cutters.begin())};
    }
    // Set only for flush faces, where an undecided size counts as larger. On others `isBehind`
    // then gives no answer for places that lie in a cutter.
    const std::optional<bool> isLarger =
        ground.flush ? std::optional(ground.flush->isLarger.value_or(true)) : std::nullopt;
    // Next to a sharp edge of one cutter, it may look the other way.
    const auto isBeyondAll = [this](const Point& place) {
        const zq_mmbox at = zq_box_of_pt(place.data());
        return zq_q_box_valid(&m_around, 3) && !zq_box_box_meet(&at, &m_around, 3);
    };
    Place beside;
    for (const ZqOwnedFaces& faces : MO_faces_in_world(ground, ground.faces.get()))
        for (const Point& place : placesOn(faces)) {
            std::optional<bool> isHereBehind = isBehind(ground, place, isLarger, beside.cutter);
            if (isBeyondAll(place)) isHereBehind = false;
            // Flush faces aren't skipped: there a place without an answer ends the search with
            // none, just as two places that disagree do.
            if (!isHereBehind && !ground.flush) continue;  // the cutter only touches it there
            if (!isHereBehind || beside.isBehind.value_or(*isHereBehind) != isHereBehind) return {};
            beside.isBehind = isHereBehind;
        }
    return beside;
}

std::optional<bool> AmongCutters::isBehind(const MetSurface& ground, const Point& place,
                                           std::optional<bool> isLarger, size_t& next) {
    // A height of `near` or more decides by its sign. Below that the place lies in the cutter, and
    // only the ways that both surfaces face can tell.
    const double height = heightOf(place, next).above;
    const double near = ground.flush ? std::max(ground.flush->tolerance, ZQ_tol_dist) : ZQ_tol_dist;
    if (std::abs(height) >= near) return height < 0;
    // Past this point `ground.flush` may be read, so `isLarger` may be given for flush grounds
    // only.
    if (!isLarger) return std::nullopt;
    double at[2];
    if (zq_cls_pt_srf(ground.its.surface.get(), place.data(), at) != 1) return std::nullopt;
    const Vector outwards = nurbs::normalAt(*ground.its.surface, at[0], at[1]) * (ground.isTurned ? -1 : 1);
    const double along = alongCutterAt(place, outwards, near);
    // A cosine of 0.5 is 60 degrees: surfaces that stand more across each other than that give no
    // answer. Where they face opposite ways, the place is behind if both are united. Where they
    // face the same way, the smaller one counts as behind and the larger one doesn't.
    constexpr double kAcross = 0.5;
    if (std::abs(along) < kAcross) return std::nullopt;
    return along < 0 ? ground.flush->areUnited : !*isLarger;
}

std::optional<bool> AmongCutters::isPartBehind(const MetSurface& ground, const Point& place,
                                               const std::function<std::vector<Point>()>& further) {
    constexpr double kSquare = 1 - 1e-6;
    const std::optional<bool> isHereBehind = isBehind(ground, place);
    // Where the closest point is on an edge, the way to it isn't square to the cutter, and the
    // sign may mislead. Only then is `further` called, and the first of its places that is seen
    // squarely and lies more than `m_sameEdge` off tells. If none does, the first answer stands.
    if (!isHereBehind || heightOf(place, m_next).facing > kSquare) return isHereBehind;
    for (const Point& other : further()) {
        const Height height = heightOf(other, m_next);
        if (height.facing > kSquare && std::abs(height.above) > m_sameEdge) return height.above < 0;
    }
    return isHereBehind;
}

// Among the cutters within `near` of the place, the one most nearly parallel to the face gives the
// cosine, sign included, so a wall that stands across doesn't hide one that lies in it. Zero where
// none is near.
double AmongCutters::alongCutterAt(const Point& place, const Vector& outwards, double near) {
    const zq_mmbox there = zq_box_of_pt(place.data());
    double along = 0;
    for (size_t number = 0; number < m_cutters.size(); ++number) {
        const MetSurface& cutter = m_cutters[number];
        const zq_surface& its = *cutter.its.surface;
        double at[2];
        if (zq_box_Xld2(zq_box(&its), &there, 3) > near * near || !closestOn(number, place, at) ||
            distance(place, nurbs::pointAt(its, at[0], at[1])) >= near)
            continue;
        const double here = dot(outwards, nurbs::normalAt(its, at[0], at[1])) * (cutter.isTurned ? -1 : 1);
        if (std::abs(here) > std::abs(along)) along = here;
    }
    return along;
}

/// How far a surface bends up beside a place on it, all round.
static double riseAround(const zq_surface& surface, const Point& place, const Vector& up, double aside) {
    // Any axis will do that isn't along `up`, or the cross product would vanish: x while `up` has
    // less than 0.5 of it, else y.
    Vector axis;
    axis[std::abs(up[0]) < 0.5 ? 0 : 1] = 1;
    Vector along = cross(up, axis);
    along.normalize();
    double rise = 0;
    // Two ways at right angles, each taken forwards and backwards: a slope cancels out, and the
    // bend adds up.
    for (const Vector& way : {along, cross(up, along)})
        for (const double far : {-aside, aside}) {
            const Point beside = place + far * way;
            double at[2];
            if (zq_cls_pt_srf(&surface, beside.data(), at) == 1)
                rise += dot(nurbs::pointAt(surface, at[0], at[1]) - beside, up);
        }
    return rise;
}

/// Above the next cutter, which is likely to be the same as last time.
AmongCutters::Height AmongCutters::heightOf(const Point& place, size_t& next) {
    const zq_mmbox there = zq_box_of_pt(place.data());
    double least = HUGE_VAL, height = 0, front = 0;
    Point foot;
    // Where walls of two bodies touch, one looks one way, and one the other. The place lies before the one that bends towards it.
    const auto touchingTells = [&](const zq_surface& its, const Point& at,
                                   double above) -> std::optional<bool> {
        constexpr double kSquare = 1 - 1e-6;
        const double far = distance(place, at);
        // Asked only where both cutters are seen squarely, give opposite signs, and have their
        // closest points within `m_sameEdge` of each other. Elsewhere there is no answer, and the
        // distance decides.
        if (above * height >= 0 || std::min(front, std::abs(above) / far) < kSquare ||
            distance(foot, at) > m_sameEdge)
            return std::nullopt;
        const zq_surface& other = *m_cutters[next].its.surface;
        // The larger length of the two, so that either surface shows its bend there. `up` points
        // to the place, so the one with the greater rise bends more towards it and wins.
        const double aside = std::max(MO_look_aside(its, m_sameEdge), MO_look_aside(other, m_sameEdge));
        const Vector up = (place - at) / far;
        const double more = riseAround(its, at, up, aside) - riseAround(other, at, up, aside);
        return std::abs(more) > ZQ_tol_dist ? std::optional(more > 0) : std::nullopt;
    };
    const auto look = [&](size_t number) {
        const MetSurface& cutter = m_cutters[number];
        // A cutter further off than the best one plus `m_sameEdge` can neither win nor tie, since
        // `same` is never more than that.
        const double reach = least + m_sameEdge;
        double at[2];
        if (zq_box_Xld2(zq_box(cutter.its.surface.get()), &there, 3) > reach * reach) return;
        if (!closestOn(number, place, at)) return;
        const zq_surface& its = *cutter.its.surface;
        const Point on = nurbs::pointAt(its, at[0], at[1]);
        const Vector way = place - on;
        const double far = way.length(),
                     above = dot(way, nurbs::normalAt(its, at[0], at[1])) * (cutter.isTurned ? -1 : 1);
        // Where two are equally near, at an edge, the one that is seen more from the front tells. Beside a sharp edge both may be seen so.
        constexpr double kAsMuch = 1e-6;
        // What counts as equally near shrinks with the distance, down to `ZQ_tol_dist`. With an
        // `m_sameEdge` of 0.1, distances of 0.05 and 0.06 tie, as `same` is 0.025. For 0.01 and
        // 0.06 it is 0.005, and they don't.
        const double same = std::max(std::min(m_sameEdge, std::min(far, least) / 2), ZQ_tol_dist),
                     facing = far > 0 ? std::abs(above) / far : 1;
        const auto isInFront = [&] {
            return std::abs(facing - front) < kAsMuch ? touchingTells(its, on, above).value_or(far < least)
                                                      : facing > front;
        };
        // `least` never grows, even where a slightly further cutter wins by facing the place.
        // Otherwise one tie after another could lead away from it.
        if (far < least - same || (far < least + same && isInFront()))
            least = std::min(far, least), height = above, front = facing, next = number, foot = on;
    };
    // The former winner goes first: it makes `least` small at once, so boxes further off are
    // skipped unsearched. Looking at it again in the loop changes nothing while it still leads.
    // `next` has to be a valid position on entry.
    if (!m_cutters.empty()) look(next);
    for (size_t number = 0; number < m_cutters.size(); ++number) look(number);
    return {height, front};
}

/// All along a pole there is one point, but the surface faces elsewhere from each parameter: in the hole of a ring without a hole the side
/// that is next to the place tells.
static void turnAtPole(const zq_surface& surface, const Point& place, double* at) {
    // At a pole the parameter around it is free. It is set to the one of 16 ways whose point, a
    // hundredth of the domain away from the pole, is closest to the place. The point on the
    // surface stays the same, but its normal then fits that side. Bit 1 of `pole` stands for the
    // start, bit 2 for the end.
    const std::array sides{&surface.u, &surface.v};
    for (const int d : {0, 1}) {
        const zq_surface::Direction &to = *sides[d], &round = *sides[1 - d];
        const double size = to.end() - to.start(), near = 1e-6 * size;
        const bool isAtStart = (to.pole & 1) && at[d] < to.start() + near,
                   isAtEnd = (to.pole & 2) && at[d] > to.end() - near;
        if (!isAtStart && !isAtEnd) continue;
        constexpr int kWays = 16;
        const double beside = isAtStart ? to.start() + 0.01 * size : to.end() - 0.01 * size;
        double least = HUGE_VAL;
        for (int i = 0; i < kWays; ++i) {
            double uv[2];
            uv[d] = beside, uv[1 - d] = std::lerp(round.start(), round.end(), (i + 0.5) / kWays);
            const double far = distance(place, nurbs::pointAt(surface, uv[0], uv[1]));
            if (far < least) least = far, at[1 - d] = uv[1 - d];
        }
    }
}

bool AmongCutters::closestOn(size_t number, const Point& place, double* at) {
    const MetSurface& cutter = m_cutters[number];
    // A cutter that cuts nothing has no closest point. One without trims is searched over its
    // entire surface, one with trims only within its faces.
    if (cutter.cutsNothing()) return false;
    if (!cutter.cutting()) {
        if (zq_cls_pt_srf(cutter.its.surface.get(), place.data(), at) != 1) return false;
        turnAtPole(*cutter.its.surface, place, at);
        return true;
    }
    std::vector<WorldFace>& faces = m_faces[number];
    // Built on first use and kept for this cutter, as many places are asked for. The search has to
    // be made while `face` still owns the trims; moving the owner afterwards leaves the face
    // itself where it is.
    if (faces.empty())
        for (ZqOwnedFaces& face : MO_faces_in_world(cutter, cutter.cutting())) {
            nurbs::FaceSearch search(*face);
            faces.push_back({std::move(face), std::move(search)});
        }
    nurbs::SurfacePoint next{.distance = 1e300};
    bool isAny = false;
    for (const WorldFace& face : faces)
        isAny = face.search.closest(place.data(), next, next.distance) || isAny;
    if (!isAny) return false;
    at[0] = next.u, at[1] = next.v;
    turnAtPole(*cutter.its.surface, place, at);
    return true;
}

namespace {

/// Others touch it, and cross it nowhere. So they do all along its sides where it has neighbours. A flush face may end where a round only
/// touches it.
bool isOnlyTouched(const MetSurface& ground, bool hasNeighbours) {
    constexpr double kNear = 1e-4;  // of the domain
    const nurbs::UvDomain domain(*ground.its.surface);
    const auto isOnSide = [&](const MetLine& line) {
        const zq_mmbox& box = *zq_box(line.curve.spline.get());
        // All of the line's box in the parameters has to lie at one side: below 0.0001 or above
        // 0.9999 for a domain from 0 to 1. A closed direction has a seam there instead of sides.
        return std::ranges::any_of(std::array{0, 1}, [&](int d) {
            const double near = kNear * domain.size(d);
            return !domain.closes(d) &&
                   (box.max[d] < domain.start(d) + near || box.min[d] > domain.end(d) - near);
        });
    };
    // Without lines the answer is false, and a single line that does more than touch makes it
    // false too.
    return !ground.lines.empty() && std::ranges::all_of(ground.lines, [&](const MetLine& line) {
        return (line.doTouch && !ground.flush) || (hasNeighbours && isOnSide(line));
    });
}

}  // namespace

void MO_leave_out_touched(std::vector<MetSurface>& grounds, const UncutFaces& uncut, const DrawnCurves& drawn,
                          bool areHalved) {
    const auto isTouched = [&](const MetSurface& ground) {
        return isOnlyTouched(ground, grounds.size() > 1);
    };
    const auto isCrossed = [&](const MetSurface& ground) {
        return !ground.lines.empty() && !isTouched(ground);
    };
    // In halved groups every touched face loses its lines once one face is really crossed.
    // Otherwise only faces already dealt with do: those noted in `uncut`, and those that bear a
    // trim boundary. This is asked before any lines are cleared, as `isCrossed` reads them.
    const bool areAllToCut = areHalved && std::ranges::any_of(grounds, isCrossed);
    std::unordered_set<const Dag_node*> areCut(uncut.inside.begin(), uncut.inside.end());
    areCut.insert(uncut.outside.begin(), uncut.outside.end());
    for (const MO_Curve_on_Surface* line : drawn)
        if (line && MO_cos_is_trim_boundary(line)) areCut.insert(line->surfaceNode);
    for (MetSurface& ground : grounds)
        if ((areAllToCut || areCut.contains(ground.its.node)) && isTouched(ground)) ground.lines.clear();
}

bool MO_is_in_array(const Dag_node* node) {
    // The first maker found from the node upwards decides, even if an array stands further up.
    for (; node; node = DAG_get_parent(node))
        if (const MO_Command* const maker = MO_cmd_maker(node)) {
            const int number = maker->row.number;
            return number == GridArray::kNumber || number == PathArray::kNumber ||
                   number == SurfaceArray::kNumber;
        }
    return false;
}

std::vector<FaceOfBody> MO_faces_of_body(const Dag_node* body, const std::vector<MetSurface>& grounds,
                                         AmongCutters& amongCutters, const DrawnCurves& drawn,
                                         double tolerance) {
    std::unordered_map<const Dag_node*, const MetSurface*> groundOf;
    for (const MetSurface& ground : grounds) groundOf.emplace(ground.its.node, &ground);
    const auto runsAlongEdges = [&](const MO_Curve_on_Surface* line) {
        const auto its = groundOf.find(line->surfaceNode);
        return its != groundOf.end() && !MO_cos_is_trim_boundary(line) &&
               MO_runs_along_edges(*line->spline, *its->second, 2 * tolerance);
    };
    // A face can be in both sets, with one line along its edge and another across it. `areCrossed`
    // wins then, as such a face has no single side.
    std::unordered_set<const Dag_node*> areMet, areCrossed;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line)
            (MO_runs_along_border(line) || runsAlongEdges(line) ? areMet : areCrossed)
                .insert(line->surfaceNode);
    std::vector<FaceOfBody> faces;
    for (const MetSurface& ground : grounds) {
        const bool isForUsers = ground.flush && !ground.flush->isLarger,
                   isTouched = !isForUsers && areMet.contains(ground.its.node);
        // Crossed faces aren't asked, except flush ones whose size is still undecided. Patchworks
        // are never asked. What isn't asked gets an empty place, and so no side.
        const bool isAsked = (isForUsers || !areCrossed.contains(ground.its.node)) &&
                             !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(ground.its.node);
        const AmongCutters::Place beside = isAsked ? amongCutters(ground) : AmongCutters::Place();
        faces.push_back({ground.its.node, beside.isBehind, isAsked && isTouched, beside.cutter,
                         MO_is_in_array(ground.its.node), isForUsers, MO_is_met_below(body, ground.its.node),
                         MO_is_hidden_by_other_meetings(ground.its.node), ground.flush.has_value()});
    }
    return faces;
}

std::vector<size_t> MO_bodies_among(const std::vector<MetSurface>& surfaces, double together) {
    // `faces` points to what `owned` holds. When `owned` grows, the owners move but not the faces,
    // so the pointers stay good.
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<size_t> numbers, bodies;
    for (size_t i = 0; i < surfaces.size(); ++i)
        for (ZqOwnedFaces& face : MO_faces_in_world(surfaces[i], surfaces[i].faces.get())) {
            faces.push_back(owned.emplace_back(std::move(face)).get());
            numbers.push_back(i);
        }
    // Each surface takes the number of the surface with the first face of its sheet. If surface 0
    // has two faces and surface 1 has one, `numbers` is 0, 0, 1; with all joined, `firsts` is 0,
    // 0, 0 and the result 0, 0. Only the first face of each surface is asked.
    const std::vector<size_t> firsts = MS_sheets_together(faces, together);
    for (size_t face = 0; face < faces.size(); ++face)
        if (bodies.size() == numbers[face]) bodies.push_back(numbers[firsts[face]]);
    return bodies;
}
