#include "commands/fillets/former_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <memory>

#include "commands/commands.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/offsets/steady_pieces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Uv = std::array<double, 2>;
double crossed(const Uv& a, const Uv& b) {
    return a[0] * b[1] - a[1] * b[0];
}

/// Of a line in a surface's parameters, which goes on with its slope and curvature, as fillets do that grow.
struct LineEnd {
    Uv place, slope, bend;
    Vector way;  ///< in space, of length 1
    Point inSpace;
    double speed, reach;  ///< in space, too

    Uv at(double t) const {
        return {place[0] + t * slope[0] + t * t / 2 * bend[0], place[1] + t * slope[1] + t * t / 2 * bend[1]};
    }
    Uv slopeAt(double t) const { return {slope[0] + t * bend[0], slope[1] + t * bend[1]}; }
    ZqOwned<zq_spline> upTo(double t, const Uv& end) const {
        ZqOwned<zq_spline> line(zq_bld_bs_Bez(2, 2, 0));
        const Uv middle{place[0] + t / 2 * slope[0], place[1] + t / 2 * slope[1]};
        for (int i = 0; const Uv& point : {place, middle, end}) std::ranges::copy(point, line->cv(i++));
        return line;
    }
};
std::optional<LineEnd> endOf(const zq_spline& line, bool atEnd, const zq_surface& surface) {
    constexpr double kReach = 1. / 3;  // of the line's length
    const double t = atEnd ? line.end() : line.start(), out = atEnd ? 1 : -1;
    double uv[3], slope[3], bend[3], other[3];
    LineEnd end;
    Point far;
    Vector du, dv;
    if (zq_eval_bs_2(t, &line, uv, slope, bend) != 0 ||
        zq_eval_bs_0(line.start() + line.end() - t, &line, other) != 0 ||
        zq_eval2_1(uv[0], uv[1], &surface, end.inSpace.data(), du.data(), dv.data()) != 0 ||
        zq_eval_srf_0(other[0], other[1], &surface, far.data()) != 0)
        return std::nullopt;
    end.place = {uv[0], uv[1]}, end.slope = {out * slope[0], out * slope[1]}, end.bend = {bend[0], bend[1]};
    end.way = end.slope[0] * du + end.slope[1] * dv;
    end.speed = end.way.length(), end.reach = kReach * distance(end.inSpace, far);
    return end.way.normalize() ? std::optional(end) : std::nullopt;
}

constexpr double kLeastSine = 0.25;  // between lines that cross

struct Crossing {
    double own, former;  ///< how far beyond both ends, in their parameters
};
/// `below`: so far the former one may have passed the crossing, which lies near its end all the same.
std::optional<Crossing> crossingOf(const LineEnd& own, const LineEnd& former, double below,
                                   double tolerance) {
    const double sine = cross(own.way, former.way).length();
    if (distance(own.inSpace, former.inSpace) > own.reach + former.reach || sine < kLeastSine)
        return std::nullopt;
    const double mostPassed = std::max(tolerance, std::min(below / sine, former.reach));
    Crossing at{0, 0};
    constexpr int kSteps = 6;
    for (int i = 0; i < kSteps; ++i) {
        const Uv a = own.at(at.own), b = former.at(at.former), between{b[0] - a[0], b[1] - a[1]},
                 ownSlope = own.slopeAt(at.own), formerSlope = former.slopeAt(at.former);
        const double turn = crossed(ownSlope, formerSlope);
        at.own += crossed(between, formerSlope) / turn, at.former += crossed(between, ownSlope) / turn;
        if (!(std::abs(at.own) * own.speed <= own.reach && at.former * former.speed <= former.reach &&
              at.former * former.speed >= -mostPassed))
            return std::nullopt;
    }
    return at;
}

/// How far beyond its end a line comes to one that goes by, in its parameter.
std::optional<double> passingOf(const LineEnd& own, const zq_spline& former, const zq_surface& surface,
                                double tolerance) {
    const double from[] = {own.place[0], own.place[1], 0};
    double t, uv[3] = {}, slope[3] = {};
    if (zq_cls_pt_bs(&former, from, &t) != 1) return std::nullopt;
    double far = 0;
    constexpr int kSteps = 8;
    for (int i = 0; i < kSteps; ++i) {
        if (zq_eval_bs_1(t, &former, uv, slope) != 0) return std::nullopt;
        const Uv a = own.at(far), between{uv[0] - a[0], uv[1] - a[1]}, ownSlope = own.slopeAt(far),
                 formerSlope{slope[0], slope[1]};
        const double turn = crossed(ownSlope, formerSlope);
        far += crossed(between, formerSlope) / turn, t += crossed(between, ownSlope) / turn;
        if (!(std::abs(far) * own.speed <= own.reach)) return std::nullopt;
        t = std::clamp(t, former.start(), former.end());
    }
    Point place;
    Vector du, dv;
    zq_eval_bs_1(t, &former, uv, slope);
    const Uv end = own.at(far);
    if (zq_eval2_1(uv[0], uv[1], &surface, place.data(), du.data(), dv.data()) != 0 ||
        ((uv[0] - end[0]) * du + (uv[1] - end[1]) * dv).length() > tolerance)
        return std::nullopt;
    Vector way = slope[0] * du + slope[1] * dv;
    return way.normalize() && cross(own.way, way).length() >= kLeastSine ? std::optional(far) : std::nullopt;
}

/// Of the stages that the surface is trimmed in, the first one that is cut along a curve of the command at work, or was and will be.
uint32_t ownStage(const Dag_node* surface) {
    const std::optional<int> left = MO_stage_left(MO_cmd_current(), surface);
    uint32_t first = left ? *left - 1 : UINT32_MAX;
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && MO_cos_drawer(curve) == MO_cmd_current())
            first = std::min(first, curve->trimStage);
    return first;
}

bool isCutByFormer(const Dag_node* surface, const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    return drawer && drawer != MO_cmd_current() && curve->trimStage < ownStage(surface);
}

/// On it a fillet's line turns off to the border. Nothing takes over along that, as along the line itself.
bool isWayOut(const Dag_node* surface, const MO_Curve_on_Surface* curve) {
    if (MO_cos_inside(curve) != CosInside::Unknown) return false;
    const MO_Command* const drawer = MO_cos_drawer(curve);
    for (const MO_Curve_on_Surface* other = DAG_get_curves_on_surface(surface); other; other = other->next)
        if (MO_cos_inside(other) != CosInside::Unknown && MO_cos_drawer(other) == drawer) return true;
    return false;
}

/// Where a border turns from the former line into the new one, what is taken stays on the same hand.
bool goesOnAs(CosInside former, bool formerEnds, CosInside own, bool ownEnds) {
    return former == CosInside::Unknown || own == CosInside::Unknown ||
           (former == own) == (formerEnds != ownEnds);
}

/// In the parameters of what the face lies on.
std::shared_ptr<const zq_spline> lineOf(const MO_Curve_on_Surface* curve, const nurbs::SteadySurface* steady,
                                        double tolerance) {
    std::shared_ptr<const zq_spline> its(curve->spline, [](const zq_spline*) {});
    if (!steady) return its;
    std::shared_ptr<const zq_spline> drawn = MS_line_on_steady(*steady, *its, tolerance);
    return drawn ? drawn : its;
}

}  // namespace

std::optional<CrossingLines> MO_crossing_with_former(const Dag_node* surface, const zq_face& face,
                                                     const nurbs::SteadySurface* steady,
                                                     const zq_spline& line, CosInside taken, bool atEnd,
                                                     bool isInCorner, double below, double tolerance) {
    const auto own = endOf(line, atEnd, *face.surface);
    if (!own || !face.outer) return std::nullopt;
    const auto isOnFace = [&](const LineEnd& end, double t) {
        const Uv middle = end.at(t / 2);
        return t * end.speed <= tolerance || ZQI_isParameterValueActive(&face, middle[0], middle[1]) == 1;
    };
    // Where a line hardly moves at its end, the crossing may seem to lie beyond all of it.
    const auto isAnyLeft = [&](double t) { return -t < line.end() - line.start(); };
    const auto endingAt = [&](double t) {
        CrossingLines lines;
        if (t * own->speed > tolerance) lines.own = own->upTo(t, own->at(t));
        if (t * own->speed < -tolerance) lines.passedAt = atEnd ? line.end() + t : line.start() - t;
        return lines;
    };
    std::optional<CrossingLines> found;
    double longest = 0;
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        if (!MO_cos_is_trim_boundary(curve) || curve->flags & COS_USERS_TRIM || isWayOut(surface, curve))
            continue;
        const auto its = lineOf(curve, steady, tolerance);
        for (const bool end : {false, true}) {
            if (!goesOnAs(MO_cos_inside(curve), end, taken, atEnd)) continue;
            const auto former = endOf(*its, end, *face.surface);
            const auto crossing = former && former->reach > longest
                                      ? crossingOf(*own, *former, below, tolerance)
                                      : std::nullopt;
            if (!crossing || !isAnyLeft(crossing->own) || !isOnFace(*former, crossing->former) ||
                !isOnFace(*own, crossing->own) || !isCutByFormer(surface, curve))
                continue;
            longest = former->reach;
            found = endingAt(crossing->own);
            Uv place = own->at(crossing->own);
            if (found->passedAt) {
                double uv[3];
                zq_eval_bs_0(*found->passedAt, &line, uv);
                std::copy_n(uv, 2, place.begin());
            }
            if (crossing->former * former->speed > tolerance)
                found->former = former->upTo(crossing->former, place);
        }
        const auto whole = isInCorner ? endOf(*its, true, *face.surface) : std::nullopt;
        const auto passing =
            whole && whole->reach > longest ? passingOf(*own, *its, *face.surface, tolerance) : std::nullopt;
        if (passing && isAnyLeft(*passing) && isOnFace(*own, *passing) && isCutByFormer(surface, curve))
            longest = whole->reach, found = endingAt(*passing);
    }
    return found;
}

namespace {

/// The curve passes through the place, across the way.
bool passes(const zq_spline& curve, const zq_surface& ground, const Point& place, const Vector& way,
            double tolerance) {
    double uv[3] = {}, t, at[3], slope[3];
    Point on;
    Vector du, dv;
    if (zq_cls_pt_srf(&ground, place.data(), uv) != 1 || zq_cls_pt_bs(&curve, uv, &t) != 1 ||
        zq_eval_bs_1(t, &curve, at, slope) != 0 ||
        zq_eval2_1(at[0], at[1], &ground, on.data(), du.data(), dv.data()) != 0)
        return false;
    const Vector along = slope[0] * du + slope[1] * dv;
    return distance(on, place) <= tolerance && cross(along, way).length() > kLeastSine * along.length();
}

/// Panels that lean may end a little before they meet. The line never goes on by more than is left to the surface. `way`: -1 looks back.
bool comesTo(const zq_surface& surface, const LineEnd& line, const zq_surface& ground, int way) {
    constexpr int kSteps = 32;
    constexpr double kNear = 0.1;  // of what is left at the line's end
    double t = 0, before = HUGE_VAL;
    for (int i = 0; i < kSteps && t * line.speed <= before / kLeastSine; ++i) {
        const Uv at = line.at(way * t);
        double near[2];
        Point place;
        if (at[0] < ground.u.start() || at[0] > ground.u.end() || at[1] < ground.v.start() ||
            at[1] > ground.v.end() || zq_eval_srf_0(at[0], at[1], &ground, place.data()) != 0 ||
            zq_cls_pt_srf(&surface, place.data(), near) != 1)
            return false;
        const double left = zq_pt_to_srf_error(&surface, place.data(), near);
        if (i == 0) before = left;
        if (left <= kNear * before) return true;
        t += left / line.speed;
    }
    return false;
}

}  // namespace

bool MO_ends_in_corner(const Dag_node* surface, const zq_face& face, const zq_spline& line, bool atEnd,
                       const Dag_node* other, const zq_face& otherFace,
                       const nurbs::SteadySurface* otherSteady, const Point& place, double tolerance) {
    const auto end = endOf(line, atEnd, *face.surface);
    if (!end) return false;
    const auto comesToOneOf = [&](const MO_Command& fillet) {
        for (const MO_CmdReference* input = fillet.constructors; input; input = input->next) {
            if (!input->node || input->node == surface || input->node == other) continue;
            const ZqOwned<zq_surface> third = MO_copy_world_surface(input->node, input->path());
            // Round an obtuse corner, a wide fillet ends past it.
            if (third &&
                (comesTo(*third, *end, *face.surface, 1) || comesTo(*third, *end, *face.surface, -1)))
                return true;
        }
        return false;
    };
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(other); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && !(curve->flags & COS_USERS_TRIM) &&
            passes(*lineOf(curve, otherSteady, tolerance), *otherFace.surface, place, end->way, tolerance) &&
            isCutByFormer(other, curve) && comesToOneOf(*MO_cos_drawer(curve)))
            return true;
    return false;
}
