// How curves on a surface run, and on which side of them a picked region lies once they were drawn anew, moved or turned round.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/splines.h"

using qxLinear::Vector;

static double distance(const std::array<double, 2>& a, const std::array<double, 2>& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1]);
}

bool TrimCourse::isClosed() const {
    return distance(start, end) <= 1e-3 * std::abs(bulge);
}

namespace {

/// Of a curve, from one parameter to the other; it may lead backwards.
struct Way {
    double from, to;
};

/// Of stretches that follow each other, as over the joint of a closed curve.
TrimCourse courseOf(const zq_spline& curve, std::span<const Way> ways) {
    const int steps = 8 * curve.spans;
    double first[4] = {}, before[4] = {}, at[4] = {};
    zq_eval_bs_0(ways[0].from, &curve, first);
    std::ranges::copy(first, before);
    double area = 0, length = 0;
    std::array<double, 2> moment{};
    for (const Way& way : ways)
        for (int i = 1; i <= steps; ++i) {
            zq_eval_bs_0(std::lerp(way.from, way.to, static_cast<double>(i) / steps), &curve, at);
            area +=
                ((before[0] - first[0]) * (at[1] - first[1]) - (at[0] - first[0]) * (before[1] - first[1])) /
                2;
            const double step = std::hypot(at[0] - before[0], at[1] - before[1]);
            for (const int c : {0, 1}) moment[c] += step * std::midpoint(before[c], at[c]);
            length += step;
            std::ranges::copy(at, before);
        }
    TrimCourse course{{first[0], first[1]}, {at[0], at[1]}};
    course.hasMiddle = length > 0;
    if (length > 0) course.bulge = area / length, course.middle = {moment[0] / length, moment[1] / length};
    return course;
}

TrimCourse courseOf(const zq_spline& curve) {
    return courseOf(curve, std::array{Way{curve.start(), curve.end()}});
}

}  // namespace

TrimCourse MO_trim_course(const MO_Curve_on_Surface& cos) {
    TrimCourse course = courseOf(*cos.spline);
    std::tie(course.inside, course.wall) = std::pair(MO_cos_inside(&cos), MO_cos_sides(&cos).wall);
    return course;
}
bool MO_lies_along_part(const trim_selector::Edge& edge) {
    constexpr double kWhole = 0.999;
    return !edge.ranges.empty() &&
           !(edge_ranges::areOnOneSide(edge.ranges) && edge_ranges::lengthOf(edge.ranges) >= kWhole);
}

std::vector<std::array<double, 2>> MO_places_along(const zq_spline& curve) {
    constexpr int kSteps = 32;
    std::vector<std::array<double, 2>> places;
    for (int i = 0; i <= kSteps; ++i) {
        double at[4] = {};
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), double(i) / kSteps), &curve, at);
        places.push_back({at[0], at[1]});
    }
    return places;
}
void MO_note_places(trim_selector::Edge& edge) {
    using Places = std::vector<std::array<double, 2>>;
    edge.course.places = MO_lies_along_part(edge)
                             ? std::make_shared<const Places>(MO_places_along(*edge.curve->spline))
                             : nullptr;
}

const TrimCourse& TrimCourses::of(const MO_Curve_on_Surface& curve) {
    const auto [its, isNew] = m_known.try_emplace(&curve);
    if (isNew) its->second = MO_trim_course(curve);
    return its->second;
}

namespace {

/// In the world, where users see by how much a curve was turned: parameters may run ten times as fast along one side as along the other.
Vector wayOf(const TrimCourse& course, Dag_node* surface, const std::array<double, 2>& at) {
    const double du = course.end[0] - course.start[0], dv = course.end[1] - course.start[1];
    const zq_surface* const its = DAG_get_zq_surface(surface);
    if (!its) return {du, dv, 0};
    double place[4], u[4], v[4];
    zq_eval2_1(at[0], at[1], its, place, u, v);
    return (Vector(u) * du + Vector(v) * dv) * DagNodeInstance(surface).worldMatrix();
}

std::array<double, 2> middleOf(const TrimCourse& course) {
    return {std::midpoint(course.start[0], course.end[0]), std::midpoint(course.start[1], course.end[1])};
}

/// Of the angle between both, as far as they lie apart there.
double cosineBetween(const Vector& a, const Vector& b) {
    return dot(a, b) / (a.length() * b.length());
}

/// What is cut, in the surface's parameters.
struct Ground {
    zq_mmbox box;

    Ground(const Dag_node* surface, const zq_face* faces) {
        zq_set_box_init(&box, 2);
        zq_for_ring(faces, [&](const zq_face* face) {
            zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
                zq_box_box_join(&box, zq_box(boundary), &box, 2);
            });
        });
        const zq_surface* const whole = DAG_get_zq_surface(surface);
        if (faces || !whole) return;
        box.min[0] = whole->u.start(), box.max[0] = whole->u.end();
        box.min[1] = whole->v.start(), box.max[1] = whole->v.end();
    }
    /// The direction, seen as on a square of 1 by 1.
    Vector wayOf(const TrimCourse& line) const {
        Vector way((line.end[0] - line.start[0]) / (box.max[0] - box.min[0]),
                   (line.end[1] - line.start[1]) / (box.max[1] - box.min[1]), 0);
        way.normalize();
        return way;
    }
    /// How far its middle lies to the left of the line.
    double middleBeside(const TrimCourse& line) const {
        const Vector way = wayOf(line);
        const double u = 0.5 - (line.start[0] - box.min[0]) / (box.max[0] - box.min[0]),
                     v = 0.5 - (line.start[1] - box.min[1]) / (box.max[1] - box.min[1]);
        return way[0] * v - way[1] * u;
    }
};

/// Whoever draws a curve may know its inside. Else one that was closed bulges to the other side now, and one that leads across the
/// surface leads the other way, however far it was moved. The surface takes the half that was left of it along when it is turned or
/// mirrored itself.
bool isTurnedRound(const TrimCourse& before, const TrimCourse& now, Dag_node* surface, const zq_face* faces) {
    if (before.inside != CosInside::Unknown && now.inside != CosInside::Unknown)
        return before.inside != now.inside;
    if (before.inside != CosInside::Unknown && !before.isClosed())
        return false;  // a window's piece takes it along
    if (before.isClosed() || now.isClosed()) {
        const auto [less, more] = std::minmax({std::abs(before.bulge), std::abs(now.bulge)});
        return before.bulge * now.bulge < 0 && less > 0.25 * more;
    }
    const Ground ground(surface, faces);
    const Vector leads = ground.wayOf(before), leadsNow = ground.wayOf(now);
    constexpr double kAlike = 0.95;  // else it was only moved, or bent
    const bool leadsElsewhere = dot(leads, leadsNow) < kAlike;
    // A corner that is turned as a whole still bends to that side, and takes along what lies in it. Mirrored, it bends to the other one.
    constexpr double kBent = 0.1;  // of the way from its start to its end
    const auto isBent = [](const TrimCourse& its) {
        return std::abs(its.bulge) > kBent * distance(its.start, its.end);
    };
    if (isBent(before) && isBent(now)) return before.bulge * now.bulge < 0 && leadsElsewhere;
    // A right angle isn't round, and on a bent surface both ends of a round corner are a little more apart. Around a pipe a line leads back
    // in space without having been turned, and far from where it was its parameters may run elsewhere.
    constexpr double kAcross = 0.1;
    const Vector way = wayOf(now, surface, middleOf(now));
    const bool leadsBack = std::ranges::all_of(
        std::array{middleOf(now), middleOf(before)},
        [&](const auto& at) { return cosineBetween(wayOf(before, surface, at), way) < -kAcross; });
    // What a line cuts off beside the middle goes along when it is turned about that, or mirrored.
    constexpr double kHalves = 0.1, kSame = 0.01;
    const double beside = ground.middleBeside(before), besideNow = ground.middleBeside(now);
    if (!(std::min(std::abs(beside), std::abs(besideNow)) >= kHalves)) return leadsBack;
    const bool isMirrored = leadsElsewhere && std::abs(beside + besideNow) < kSame &&
                            std::abs(std::abs(leads[0]) - std::abs(leadsNow[0])) < kSame;
    return beside * besideNow < 0 && (leadsBack || isMirrored);
}

}  // namespace

/// As `EndsOnSurface::inLengths`: parameters of one direction may run a thousand times as fast as the others, and would drown these.
static TrimCourse inLengths(TrimCourse course, const EndsOnSurface& ground) {
    for (auto* place : {&course.start, &course.end, &course.middle}) *place = ground.inLengths(*place);
    course.bulge *= std::ranges::max(ground.inLengths({1, 1}));  // that is mostly across the faster ones
    return course;
}

/// Of two curves, the ends that meet: their first ones, or last ones.
struct MeetingEnds {
    bool atEnd, atNextEnd;
};

/// To which side of a curve the next one leaves that place: 1 for the left. 0 where they don't meet there, or go straight on.
static int sideOfNext(const TrimCourse& its, const TrimCourse& next, MeetingEnds ends) {
    constexpr double kNear = 1e-3, kStraight = 0.1;
    const double length = distance(its.start, its.end), nextLength = distance(next.start, next.end);
    const std::array<double, 2>&at = ends.atEnd ? its.end : its.start,
                             &there = ends.atNextEnd ? next.end : next.start,
                             &far = ends.atNextEnd ? next.start : next.end;
    if (distance(at, there) > kNear * std::min(length, nextLength)) return 0;
    const double left = ((its.end[0] - its.start[0]) * (far[1] - there[1]) -
                         (its.end[1] - its.start[1]) * (far[0] - there[0])) /
                        (length * nextLength);
    return (left > kStraight) - (left < -kStraight);
}

/// Curves that cut out a bay or a corner together take it along, however they are turned: for each, it stays on the side of the next one.
/// Nothing for one that stands alone. They have to meet at the ends where they did: what isn't drawn for now still lies where it was, and
/// others may come to end there.
static std::optional<bool> isTurnedAgainstNext(const trim_selector& pick, size_t edge,
                                               const std::vector<TrimCourse>& now) {
    constexpr MeetingEnds kWays[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    const zq_surface* const surface = DAG_get_zq_surface(pick.edges[edge].curve->surfaceNode);
    if (!surface || now.size() < 2) return std::nullopt;
    const EndsOnSurface ground(*surface);
    const TrimCourse itsBefore = inLengths(pick.edges[edge].course, ground),
                     itsNow = inLengths(now[edge], ground);
    for (size_t other = 0; other < now.size(); ++other) {
        if (other == edge) continue;
        const TrimCourse otherBefore = inLengths(pick.edges[other].course, ground),
                         otherNow = inLengths(now[other], ground);
        for (const MeetingEnds& ends : kWays) {
            const int before = sideOfNext(itsBefore, otherBefore, ends),
                      present = sideOfNext(itsNow, otherNow, ends);
            if (before != 0 && present != 0) return before != present;
        }
    }
    return std::nullopt;
}

static void follow(trim_selector::Edge& edge, TrimCourse now, bool isTurned) {
    if (now.inside == CosInside::Unknown)
        now.inside = isTurned ? MO_other_side(edge.course.inside) : edge.course.inside;
    edge.course = now;
    if (isTurned)
        for (TrimEdgeRange& range : edge.ranges) range = {1 - range.high, 1 - range.low, !range.increasing};
    MO_note_places(edge);
}

/// Two rings that begin at the same place may lie on both sides of it.
static bool areMiddlesNear(const TrimCourse& a, const TrimCourse& b) {
    constexpr double kNear = 0.05;  // of what they measure, which depends on where the chords lie
    return !a.hasMiddle || !b.hasMiddle ||
           distance(a.middle, b.middle) <= kNear * (std::abs(a.bulge) + distance(a.start, a.end));
}

/// A ring over a border may come to have one of its sides where it had the opposite one: that encloses something else.
static bool isInsideThere(const TrimCourse& before, const TrimCourse& now) {
    if (before.inside == CosInside::Unknown || now.inside == CosInside::Unknown || before.isClosed())
        return true;
    const bool leadsBack = distance(before.start, now.end) < distance(before.start, now.start);
    return (before.inside != now.inside) == leadsBack;
}

/// Not one that has gone, or that its window has left behind, though what is left of it tells how it ran.
static bool runsAsBefore(const trim_selector::Edge& edge, TrimCourses& courses) {
    if (!edge.curve || !edge.curve->surfaceNode || MO_is_left_behind(edge.curve)) return false;
    const TrimCourse &before = edge.course, &now = courses.of(*edge.curve);
    const double near = 1e-6 * (std::abs(before.bulge) + distance(before.start, before.end));
    return distance(before.start, now.start) <= near && distance(before.end, now.end) <= near &&
           std::abs(before.bulge - now.bulge) <= near && areMiddlesNear(before, now) &&
           isInsideThere(before, now);
}

/// Whoever draws it fits it anew.
static double slackOf(const TrimCourse& course) {
    constexpr double kNear = 1e-3;  // of what it measures
    return kNear * (std::abs(course.bulge) + distance(course.start, course.end));
}
static bool isSamePlace(const TrimCourse& before, const TrimCourse& now, double slackOfBulge = 0) {
    const double straight = std::max(distance(before.start, now.start), distance(before.end, now.end)),
                 turned = std::max(distance(before.start, now.end), distance(before.end, now.start));
    return std::min(straight, turned) <= slackOf(before) && areMiddlesNear(before, now) &&
           isInsideThere(before, now) &&
           std::abs(std::abs(before.bulge) - std::abs(now.bulge)) <=
               slackOf(before) + slackOfBulge * std::abs(before.bulge);
}

bool MO_is_still_there(const Dag_node* surface, const trim_selector::Edge& edge) {
    if (!surface || edge.curve->surfaceNode != surface) return false;  // a curve that has gone lies on none
    const EndsOnSurface ground(*DAG_get_zq_surface(surface));
    return isSamePlace(inLengths(edge.course, ground), inLengths(MO_trim_course(*edge.curve), ground));
}

bool MO_runs_where(const TrimCourse& course, const MO_Curve_on_Surface& curve) {
    const zq_spline& spline = *curve.spline;
    const zq_surface* const surface = DAG_get_zq_surface(curve.surfaceNode);
    if (!surface) return false;
    const zq_mmbox& box = *zq_box(const_cast<zq_spline*>(&spline));
    constexpr double kFar = 0.01;  // of the surface: there may be thousands
    for (const int i : {0, 1}) {
        const zq_surface::Direction& along = i == 0 ? surface->u : surface->v;
        const double far = kFar * (along.end() - along.start());
        if (course.start[i] < box.min[i] - far || course.start[i] > box.max[i] + far) return false;
    }
    const CosWall wall = MO_cos_sides(&curve).wall;
    const bool isOnWall = wall == CosWall::Unknown || wall == course.wall ||
                          (course.wall == CosWall::Unknown && course.inside == CosInside::Unknown);
    if (!isOnWall) return false;
    const EndsOnSurface ground(*surface);
    const TrimCourse before = inLengths(course, ground);
    const double near = slackOf(before);
    // What has no inside is told by its way: turned round, it has the other half on that side.
    const bool mayLeadBack = before.inside != CosInside::Unknown;
    const CosInside inside = MO_cos_inside(&curve);
    const auto runsSo = [&](const TrimCourse& its, bool isAgainstCurve) {
        TrimCourse now = inLengths(its, ground);
        now.inside = isAgainstCurve ? MO_other_side(inside) : inside;
        constexpr double kOtherSteps =
            0.03;  // a stretch is measured along other chords than a curve of its own
        return isSamePlace(before, now, kOtherSteps) &&
               (mayLeadBack || distance(before.start, now.start) <= near);
    };
    const TrimCourse whole = courseOf(spline);
    if (runsSo(whole, false)) return true;
    if (before.isClosed()) return false;
    const ZqOwned<zq_spline> track(MC_copy_to_xy(&spline));
    for (int i = 0; i < track->cvCount(); ++i) {
        double* const cv = track->cv(i);
        const nurbs::UvPoint at = ground.inLengths({cv[0], cv[1]});
        cv[0] = at[0], cv[1] = at[1];
    }
    zq_boxdel(track.get());
    double from[2] = {}, to[2] = {};
    const int starts = zq_pt_on_bs_eps(before.start.data(), track.get(), near, from),
              ends = zq_pt_on_bs_eps(before.end.data(), track.get(), near, to);
    for (int i = 0; i < starts; ++i)  // a closed one passes its joint twice
        for (int j = 0; j < ends; ++j) {
            const bool leadsBack = from[i] > to[j];
            if ((mayLeadBack || !leadsBack) &&
                runsSo(courseOf(spline, std::array{Way{from[i], to[j]}}), leadsBack))
                return true;
            if (!whole.isClosed() || !(mayLeadBack || leadsBack)) continue;
            const auto [joint, behind] =
                leadsBack ? std::pair(spline.end(), spline.start()) : std::pair(spline.start(), spline.end());
            if (runsSo(courseOf(spline, std::array{Way{from[i], joint}, Way{behind, to[j]}}), !leadsBack))
                return true;
        }
    return false;
}

/// Whoever draws a curve may know its inside, and then nobody asks what it meets.
static bool isTurnedRound(const trim_selector& pick, size_t edge, const std::vector<TrimCourse>& now,
                          const zq_face* faces) {
    const trim_selector::Edge& its = pick.edges[edge];
    const bool isKnown = its.course.inside != CosInside::Unknown && now[edge].inside != CosInside::Unknown;
    const std::optional<bool> isTurned = isKnown ? std::nullopt : isTurnedAgainstNext(pick, edge, now);
    return isTurned ? *isTurned : isTurnedRound(its.course, now[edge], its.curve->surfaceNode, faces);
}

bool MO_is_trim_window_open(const trim_selector& pick) {
    const auto isRing = [](const trim_selector::Edge& edge) { return edge.course.isClosed(); };
    if (std::ranges::all_of(pick.edges, isRing)) return false;  // there may be thousands
    std::vector<UvEnds> before, now;
    std::vector<const MO_Curve_on_Surface*> curves;
    const Dag_node* surface = nullptr;
    for (const trim_selector::Edge& edge : pick.edges) {
        before.push_back({edge.course.start, edge.course.end});
        curves.push_back(edge.curve);
        if (edge.curve->surfaceNode) surface = edge.curve->surfaceNode;
    }
    const zq_surface* const ground = DAG_get_zq_surface(surface);
    if (!ground) return false;
    const auto isAway = [](const MO_Curve_on_Surface* curve) {
        return !curve->surfaceNode || DAG_is_curve_waiting(curve) || DAG_stays_curve_behind(curve);
    };
    const auto isOfStage = [&](const MO_Curve_on_Surface* curve) {
        return std::ranges::any_of(curves, [=](const auto* its) {
            return MO_cos_is_trim_boundary(its) && its->trimStage == curve->trimStage;
        });
    };
    std::vector<size_t> numbers;  // of those that are there now; others have come since
    for (size_t i = 0; i < curves.size(); ++i)
        if (!isAway(curves[i])) numbers.push_back(i), now.push_back(MO_uv_ends_of(*curves[i]->spline));
    const auto isClosed = [](const UvEnds& ends) { return ends[0] == ends[1]; };
    if (std::ranges::all_of(now, isClosed)) return false;
    for (const MO_Curve_on_Surface* its = DAG_get_curves_on_surface(surface); its; its = its->next)
        if (MO_cos_is_trim_boundary(its) && !isAway(its) && std::ranges::find(curves, its) == curves.end() &&
            isOfStage(its))
            now.push_back(MO_uv_ends_of(*its->spline));
    const EndsOnSurface ends(*ground);
    for (size_t i = 0; i < numbers.size(); ++i)
        for (const size_t end : {0, 1})
            if (!ends.isRing(now[i]) && ends.isLoose(now, i, end) && !ends.isLoose(before, numbers[i], end))
                return true;
    return false;
}

static void follow(trim_selector& pick, const zq_face* faces, TrimCourses& courses) {
    const auto boundsAsBefore = [&](const trim_selector::Edge& edge) {
        return edge.ranges.empty() || runsAsBefore(edge, courses);
    };
    if (const auto first = pick.asPicked; first && std::ranges::all_of(first->edges, boundsAsBefore)) {
        const HolesAbove holes = pick.holesAbove;
        pick = *first;
        pick.holesAbove = holes;
        pick.asPicked = first;
        std::erase_if(pick.edges, [](const trim_selector::Edge& edge) { return !edge.curve; });  // of a file
        return;
    }
    std::vector<TrimCourse> now;
    for (const trim_selector::Edge& edge : pick.edges) now.push_back(courses.of(*edge.curve));
    std::vector<bool> areTurned;
    for (size_t i = 0; i < now.size(); ++i) areTurned.push_back(isTurnedRound(pick, i, now, faces));
    for (size_t i = 0; i < now.size(); ++i) follow(pick.edges[i], now[i], areTurned[i]);
}
void MO_trim_follow(std::span<trim_selector> picks, const zq_face* faces) {
    TrimCourses courses;
    for (trim_selector& pick : picks) follow(pick, faces, courses);
}
