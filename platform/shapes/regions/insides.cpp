/*
 * Tells which side of a curve on a surface is the enclosed one, and finds the rings that curves
 * close when seen along a direction. A curve is flattened into a plane across the direction; a
 * step across its tangent, signed by the way it winds, leads inwards, and is compared with the
 * left of the image at one well-chosen middle. Bodies and sheets use their normals instead of the
 * winding. Directions are taken to be of unit length, and doubt comes back as Unknown, null or an
 * empty optional.
 */
#include "shapes/regions/insides.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/chains/curve_ends.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/loops.h"
#include "shapes/splines.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The middle of its longest span: corners lie at knots.
double farFromCorners(const zq_spline& curve) {
    // Repeated knots give spans of no length, which lose to a real one, and of equal spans the
    // first wins. Knots 0 0 1 4 4 give 2.5. At least two knots are needed.
    const auto length = [&](size_t span) { return curve.knots[span + 1] - curve.knots[span]; };
    size_t longest = 0;
    for (size_t span = 1; span + 1 < curve.knots.size(); ++span)
        if (length(span) > length(longest)) longest = span;
    return std::midpoint(curve.knots[longest], curve.knots[longest + 1]);
}

/// The same among the spans where the surface isn't seen edge-on: it has no sides there.
std::optional<double> farFromOutline(const zq_spline& uvCurve, const zq_surface& surface, const Vector& way) {
    constexpr double kEdgeOn = 1e-3;
    std::optional<double> place;
    double longest = 0;
    for (size_t span = 0; span + 1 < uvCurve.knots.size(); ++span) {
        const double length = uvCurve.knots[span + 1] - uvCurve.knots[span];
        // `longest` grows only with a span that passes the test below, so a long one that is seen
        // edge-on doesn't shut out a shorter one. The result is empty when none passes.
        if (!(length > longest)) continue;
        const double middle = std::midpoint(uvCurve.knots[span], uvCurve.knots[span + 1]);
        const Point uv = nurbs::pointAt(uvCurve, middle);
        if (std::abs(dot(nurbs::normalAt(surface, uv[0], uv[1]), way)) > kEdgeOn)
            place = middle, longest = length;
    }
    return place;
}

/// A place in the midst of a curve on a surface.
struct Middle {
    Middle(const zq_surface& surface, const zq_spline& uvCurve)
        : Middle(surface, uvCurve, farFromCorners(uvCurve)) {}
    // The chain rule carries the tangent from the parameters into space. The normal crossed with
    // it gives the left: with u and v along x and y, a curve that runs along +u has the normal +z
    // and its left at +y. `left` isn't normalized, so just the sign of a product with it is of
    // use.
    Middle(const zq_surface& surface, const zq_spline& uvCurve, double t) {
        double uv[4], along[4], at[4], u[4], v[4];
        zq_eval_bs_1(t, &uvCurve, uv, along);
        zq_eval2_1(uv[0], uv[1], &surface, at, u, v);
        place = Point(at);
        normal = cross(Vector(u), Vector(v));
        normal.normalize();
        left = cross(normal, Vector(u) * along[0] + Vector(v) * along[1]);
    }
    // Something square to `left`, or of no length, gives Unknown instead of a guess.
    CosInside sideOf(const Vector& inwards) const {
        const double share = dot(left, inwards);
        return share > 0 ? CosInside::Left : share < 0 ? CosInside::Right : CosInside::Unknown;
    }

    Point place;
    Vector normal;
    Vector left;  ///< from the curve, along the surface
};

/// As it is seen along the direction, in the plane across it through the place.
ZqOwned<zq_spline> shadowOf(const zq_spline& curve, const Vector& way, const Point& place) {
    // Knots and weights stay as they are, so a parameter found on the shadow is good for the curve
    // as well.
    ZqOwned<zq_spline> shadow(zq_bs_copy(&curve));
    for (int i = 0; i < shadow->cvCount(); ++i) {
        double* cv = shadow->cv(i);
        const double weight = shadow->weightOf(cv);
        // Control points are stored times their weight, so the place is scaled too. With direction
        // z, a place at height 5 and a point at height 3 with weight 2, the stored height is 6: 6
        // - 10 = -4 is taken off, which leaves 10, or 5 without the weight.
        const double height = dot(Vector(cv) - Vector(place) * weight, way);
        for (int axis = 0; axis < 3; ++axis) cv[axis] -= height * way[axis];
    }
    // A box that came along with the copy would be that of the curve before it was flattened.
    zq_boxdel(shadow.get());
    return shadow;
}

/// Positive where the curve runs counter-clockwise for whom the direction points at, and 1 for a flat one that lies across it.
double roundness(const zq_spline& curve, const Vector& way) {
    // No normal gives 0, which is below what the callers ask for and so ends as Unknown.
    double normal[3];
    return MC_cv_polygon_normal(&curve, normal) ? -dot(Vector(normal), way) : 0;
}

/// Of something with this roundness that the curve is a part of.
CosInside insideBeside(const zq_spline& curve, const Vector& way, const Middle& middle, double round) {
    const ZqOwned<zq_spline> shadow = shadowOf(curve, way, middle.place);
    double t, at[4], along[4];
    const double target[] = {middle.place[0], middle.place[1], middle.place[2]};
    if (!zq_cls_pt_bs(shadow.get(), target, &t)) return CosInside::Unknown;
    zq_eval_bs_1(t, shadow.get(), at, along);
    // The direction crossed with the tangent leads inwards for a positive roundness, and a
    // negative one turns it round. At (1, 0) of a counter-clockwise circle about the origin, with
    // direction z, the tangent is +y, and z cross y is -x, towards the centre.
    return middle.sideOf(cross(way, Vector(along)) * round);
}

CosInside insideOf(const zq_spline& curve, const Vector& way, const Middle& middle, double leastRoundness) {
    const double round = roundness(curve, way);
    return std::abs(round) < leastRoundness ? CosInside::Unknown : insideBeside(curve, way, middle, round);
}

constexpr double kEdgeOn = 0.01;  ///< a ring that is flatter encloses nothing

}  // namespace

/// How far what it has at each place turns from its first to its last end, seen along the direction.
template <class VectorAt>
static double turnAlong(const zq_spline& shadow, const Vector& way, const VectorAt& vectorAt) {
    // Signed angles between neighbours are added up. A step can't show more than half a turn, so
    // the steps have to be fine enough for the curve. Bends to either side cancel: 60 degrees one
    // way and 60 back make 0.
    constexpr int kSteps = 16;
    double turn = 0;
    std::optional<Vector> last;
    for (int i = 0; i <= kSteps * shadow.spans; ++i) {
        const Vector next =
            vectorAt(std::lerp(shadow.start(), shadow.end(), double(i) / (kSteps * shadow.spans)));
        // Without a length there is no direction. The next good vector is compared with the last
        // good one, so the turn in between still counts.
        if (!(next.length2() > 0)) continue;
        if (last) turn += std::atan2(dot(cross(*last, next), way), dot(*last, next));
        last = next;
    }
    return turn;
}

ZqOwned<zq_spline> MO_enclosing_part(const zq_spline& curve, const Vector& way) {
    constexpr double kBay = 95 * M_PI / 180;  // parts of it may lead back
    const ZqOwned<zq_spline> shadow = shadowOf(curve, way, Point());
    const auto derivativeAt = [&](double t) {
        double at[4], along[4];
        zq_eval_bs_1(t, shadow.get(), at, along);
        return Vector(along);
    };
    // Half a ring turns by 180 degrees and is kept whole, while a quarter turns by 90 and has to
    // cross itself to give anything.
    if (zq_q_bs_clsd(shadow.get()) || std::abs(turnAlong(*shadow, way, derivativeAt)) > kBay)
        return ZqOwned<zq_spline>(zq_bs_copy(&curve));
    const auto meetings = MC_self_meetings(shadow.get());
    double from = 0, to = 0;
    // The widest range of parameters between two passes through one point is taken for the largest
    // loop. It is found on the shadow but cut from the curve itself, so the part keeps its
    // heights.
    for (const zq_ccxd& meeting : meetings ? *meetings : std::vector<zq_ccxd>())
        if (!meeting.overlap && meeting.t2 - meeting.t1 > to - from) from = meeting.t1, to = meeting.t2;
    return ZqOwned<zq_spline>(to > from ? zq_bs_trim(from, to, &curve) : nullptr);
}

std::vector<RingInPieces> MO_rings_in_pieces(std::span<const zq_spline* const> curves, const Vector& way,
                                             double near) {
    constexpr double kShare = 0.01;  // of the shortest one: others lie beside it
    std::vector<size_t> open;
    std::vector<MC_CurveEnds> ends;
    for (size_t i = 0; i < curves.size(); ++i) {
        MC_CurveEnds its = MC_ends_of(curves[i]);
        // A direction of no length takes nothing off, and the ends are then compared in space.
        for (Point& end : its) end = end - way * dot(Vector(end), way);
        const double length = distance(its[0], its[1]);
        if (length <= ZQ_tol_dist) continue;  // closed by itself, or seen end-on
        // With 1 given and a shortest piece of 50, `near` becomes 0.5. It stays far below the
        // length of a piece, so the two ends of one are never taken for the same corner.
        near = std::min(near, kShare * length);
        // Links count in `ends`, which leaves out the closed curves; `open` leads back to the
        // caller's numbers.
        open.push_back(i);
        ends.push_back(its);
    }
    const auto endOf = [&](const MC_Link& link, bool isLast) {
        // Index 0 is the start of a curve and 1 its end, and a reversed link swaps them.
        return ends[link.piece][link.reversed != isLast];
    };
    std::vector<RingInPieces> rings;
    const auto addRing = [&](std::span<const MC_Link> links) {
        RingInPieces& ring = rings.emplace_back();
        DT_Pieces loop;
        for (const MC_Link& link : links) {
            ring.pieces.push_back(open[link.piece]), ring.areReversed.push_back(link.reversed);
            loop.emplace_back(zq_bs_copy(curves[open[link.piece]]));
            if (link.reversed) zq_bs_rev_dir(loop.back().get());
        }
        const ZqOwned<zq_curve> closed = DT_closeLoop(std::move(loop));
        ring.whole.reset(closed ? MC_merge_to_single_bspline(closed.get()) : nullptr);
        // A ring that can't be joined is taken back, so `whole` isn't null in what is returned.
        if (!ring.whole) rings.pop_back();
    };
    // Two rings may have a corner in common, and each is one by itself.
    for (const MC_Chain& chain : MC_find_chains(ends, near, true)) {
        // A ring is cut off as soon as a link ends where an earlier one began. For a from X to Y,
        // b from Y to Z, c from Z to Y and d from Y to X, c closes the ring b, c; these are
        // erased, and d then closes a, d.
        std::vector<MC_Link> links;
        for (const MC_Link& link : chain) {
            links.push_back(link);
            const auto first = std::ranges::find_if(links, [&](const MC_Link& its) {
                return distance(endOf(its, false), endOf(link, true)) <= near;
            });
            if (links.end() - first > 1) addRing({first, links.end()});
            links.erase(first, links.end());
        }
    }
    return rings;
}

std::optional<bool> MO_lies_within(const Point& place, const zq_spline& ring, const Vector& way) {
    const ZqOwned<zq_spline> shadow = shadowOf(ring, way, place);
    if (!zq_q_bs_clsd(shadow.get())) return {};
    const auto wayTo = [&](double t) { return nurbs::pointAt(*shadow, t) - place; };
    // Seen from the place, a ring round it turns by about 360 degrees and one beside it by about
    // 0, so half a turn tells them apart.
    return std::abs(turnAlong(*shadow, way, wayTo)) > M_PI;
}

std::optional<bool> MO_lies_left(const zq_surface& surface, const zq_spline& line, const Vector& way,
                                 const zq_spline& lastImage) {
    constexpr int kSteps = 4;
    const Vector left = Middle(surface, lastImage).left;
    bool isAnyLeft = false, isAnyRight = false;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            // A grid of 5 by 5 places, borders included. The line is flattened anew to the height
            // of each, so that the nearest point is the nearest one as seen along the direction.
            const Point place =
                nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), double(i) / kSteps),
                               std::lerp(surface.v.start(), surface.v.end(), double(j) / kSteps));
            const ZqOwned<zq_spline> shadow = shadowOf(line, way, place);
            const double target[] = {place[0], place[1], place[2]};
            double t;
            if (!zq_cls_pt_bs(shadow.get(), target, &t)) return {};
            (dot(place - nurbs::pointAt(*shadow, t), left) > 0 ? isAnyLeft : isAnyRight) = true;
        }
    // At least one flag is set by now, so equal ones mean that both are.
    return isAnyLeft == isAnyRight ? std::nullopt : std::optional(isAnyLeft);
}

CosInside MO_inside_of_curve(const zq_spline& curve, const Vector& way, const zq_surface& surface,
                             const zq_spline& image) {
    const std::optional<double> place = farFromOutline(image, surface, way);
    return place ? insideOf(curve, way, Middle(surface, image, *place), kEdgeOn) : CosInside::Unknown;
}

CosInside MO_inside_of_piece(const RingInPieces& ring, size_t place, const zq_spline& piece,
                             const Vector& way, const zq_surface& surface, const zq_spline& image) {
    const std::optional<double> middle = farFromOutline(image, surface, way);
    // The roundness is that of the whole, since a piece may have none, like a straight side of a
    // square. Its sign holds for the way the whole runs and is turned for a piece that runs
    // against it.
    const double round = roundness(*ring.whole, way) * (ring.areReversed[place] ? -1 : 1);
    if (!middle || std::abs(round) < kEdgeOn) return CosInside::Unknown;
    return insideBeside(piece, way, Middle(surface, image, *middle), round);
}

CosInside MO_inside_of_curve(const zq_spline& curve, const zq_surface& surface, const zq_spline& image) {
    constexpr double kAcross = 0.9;
    const Middle middle(surface, image);
    // The surface's own normal serves as the direction. A flat ring may lean by about 26 degrees,
    // whose cosine is 0.9. One round a cylinder lies across the axis, square to the normal, and
    // comes out as 0, hence Unknown.
    return insideOf(curve, middle.normal, middle, kAcross);
}

CosWall MO_wall_met(const Vector& way, const zq_surface& surface, const zq_spline& image) {
    constexpr int kPlaces = 16;
    constexpr double kEdgeOn = 1e-3;
    bool isAgainst = false, isAlong = false;
    for (int i = 0; i < kPlaces; ++i) {
        double uv[4] = {}, at[4], normal[4] = {};
        zq_eval_bs_0(std::lerp(image.start(), image.end(), (i + 0.5) / kPlaces), &image, uv);
        zq_eval2_0normal(uv[0], uv[1], &surface, at, normal);
        const double share = dot(Vector(normal), way);
        isAgainst |= share<-kEdgeOn, isAlong |= share> kEdgeOn;
    }
    // Equal flags mean that the image goes over from one wall to the other, or is seen edge-on at
    // all the places.
    return isAgainst == isAlong ? CosWall::Unknown : isAgainst ? CosWall::Against : CosWall::Along;
}

CosInside MO_side_behind(const zq_surface& sheet, bool isTurned, const zq_surface& surface,
                         const zq_spline& section) {
    const Middle middle(surface, section);
    const double target[] = {middle.place[0], middle.place[1], middle.place[2]};
    double uv[2], at[4], normal[4];
    if (!zq_cls_pt_srf(&sheet, target, uv)) return CosInside::Unknown;
    zq_eval2_0normal(uv[0], uv[1], &sheet, at, normal);
    // Behind is against the normals, and along them when the sheet is turned.
    return middle.sideOf(isTurned ? Vector(normal) : -Vector(normal));
}

CosInside MO_inside_of_body(const zq_surface& body, const zq_surface& surface, const zq_spline& section) {
    const std::optional<bool> isInwards = MO_faces_inwards(body);
    // Normals that face inwards point at the inside, so such a body is taken as a turned sheet.
    return isInwards ? MO_side_behind(body, *isInwards, surface, section) : CosInside::Unknown;
}

std::optional<bool> MO_faces_inwards(const zq_surface& body) {
    if (!nurbs::UvDomain(body).closesAnywhere()) return std::nullopt;
    constexpr int kSteps = 8;
    const zq_mmbox& box = *zq_box(&body);
    const Point centre = Point(box.min) + (Point(box.max) - Point(box.min)) * 0.5;
    double outwards = 0, most = 0;  // how far its normals lead away from there, and could at most
    for (int i = 0; i < kSteps; ++i)
        for (int j = 0; j < kSteps; ++j) {
            double at[4], u[4], v[4];
            zq_eval2_1(std::lerp(body.u.start(), body.u.end(), (i + 0.5) / kSteps),
                       std::lerp(body.v.start(), body.v.end(), (j + 0.5) / kSteps), &body, at, u, v);
            const Vector away = Point(at) - centre, normal = cross(Vector(u), Vector(v));
            // The normals keep the length that the derivatives give them, so a place counts by the
            // area around it.
            outwards += dot(away, normal), most += away.length() * normal.length();
        }
    constexpr double kFlat = 1e-6;  // a lid, though it closes round its middle
    // From the middle of a flat disc, the ways to its places are square to its normals, and the
    // sum is about 0. Comparing with `most` makes the test independent of size.
    if (std::abs(outwards) <= kFlat * most) return std::nullopt;
    return outwards < 0;
}
