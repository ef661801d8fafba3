#include "shapes/offsets/offset_corners.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

#include "application/tolerances.h"
#include "base/join.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/offsets/offset_check.h"
#include "shapes/splines.h"

using qxLinear::Normal;
using qxLinear::Vector;

namespace {

/// Whether one piece ends where the next one starts, as nearly as was asked for.
bool isMeeting(const zq_spline* piece, const zq_spline* next, const MC_Offset& offset) {
    double end[3], start[3];
    return zq_set_pt_soe_bs(piece, 1, end) == 0 && zq_set_pt_soe_bs(next, 0, start) == 0 &&
           zq_v_dist(end, start, piece->dim) <=
               std::max(ZQ_tol_dist, std::min(get_crv_fit_tolerance(), offset.tolerance));
}

/// How far both sides of a corner run on before it is cut off: to where they meet, unless that is beyond all reach. A sharp corner
/// that comes too near to another part of the curve on the way is cut off as closely as can be.
double reachOf(double turn, double distance, const std::function<bool(double)>& hasRoom) {
    const double most = std::min(distance * std::tan(turn / 2), MC_kCornerReach * distance);
    // Nothing that is too near lasts for less than such a step.
    const double step = distance / 4;
    constexpr double kRounding = 1e-9;  // a right angle isn't sharp, however it leans
    for (double by = distance; by < (1 - kRounding) * most;) {
        by = std::min(by + step, most);
        if (!hasRoom(by)) return distance * std::tan(turn / 4);
    }
    return most;
}

/// A way made in the plane, from where one piece ends to where the next one starts. On surfaces these lie beside its ends.
ZqOwned<zq_spline> between(const zq_spline& way, const Vector& from, const Vector& to, int dim) {
    nurbs::Polygon polygon = nurbs::polygonOf(way);
    const int count = polygon.cvCount(), size = dim + (way.rational > 0);
    const auto place = [&](int i) { return Vector(nurbs::controlPoint(way, i)); };
    const Vector atStart = from - place(0), atEnd = to - place(count - 1);
    std::vector<double> points;
    for (int i = 0; i < count; ++i) {
        const double share = double(i) / (count - 1), weight = way.weight(i);
        const Vector moved = (place(i) + atStart * (1 - share) + atEnd * share) * weight;
        points.insert(points.end(), moved.data(), moved.data() + dim);
        if (way.rational > 0) points.push_back(weight);
    }
    polygon.size = size, polygon.cvs = std::move(points);
    ZqOwned<zq_spline> made(
        zq_bld_bs(dim, nullptr, nullptr, 0, way.degree, way.spans, way.rational, ZQ_FORM_OPEN));
    nurbs::setPolygon(*made, std::move(polygon));
    return made;
}

/// Lets a piece go on round a corner between two segments, as the curve's own directions there ask for: beside a sharp bend, and where
/// the curve comes to rest, the ends of the moved pieces point elsewhere. Inside of a corner it goes straight back to the next one.
void goRound(zq_spline* piece, const zq_spline* next, const zq_spline& before, const zq_spline& behind,
             const MC_Offset& offset, const MC_GoRound& draw, const MC_OffsetCheck* check) {
    Vector corner, arriving, leaving, pieceEnd, nextStart;
    if (!MC_unit_tangent_at(&before, before.end(), 0, corner.data(), arriving.data()) ||
        !MC_unit_tangent_at(&behind, behind.start(), 1, corner.data(), leaving.data()) ||
        zq_set_pt_soe_bs(piece, 1, pieceEnd.data()) != 0 || zq_set_pt_soe_bs(next, 0, nextStart.data()) != 0)
        return;
    const Normal normal(offset.normal);
    Vector from = cross(normal, arriving), to = cross(normal, leaving);
    if (!from.normalize() || !to.normalize()) return;
    const double distance = std::abs(offset.distance);
    double turn = std::atan2(dot(cross(from, to), normal), dot(from, to));
    constexpr double kBack = 3.14159;  // there is no telling to which side
    if (std::abs(turn) > kBack) turn = std::copysign(turn, -offset.distance);
    const Vector end = corner + from * offset.distance, start = corner + to * offset.distance;
    const bool isInside = !(turn * offset.distance < 0);
    ZqOwned<zq_spline> flat;
    if (isInside)
        flat.reset(zq_bs_line_2pt(end.data(), start.data()));
    else if (draw)
        flat = draw(corner, arriving, leaving);
    if (!flat && offset.connection == CONNECT_ROUND) {
        if (draw) return;
        const Vector axis = turn < 0 ? -normal : Vector(normal);
        flat.reset(zq_bs_carc_ang(corner.data(), axis.data(), distance, end.data(), 0, std::abs(turn)));
    } else if (!flat) {
        const auto on = [&](double by) { return end + cross(from, normal) * by; };
        const auto back = [&](double by) { return start - cross(to, normal) * by; };
        const double reach = reachOf(std::abs(turn), distance, [&](double by) {
            return !check || (check->hasRoom(on(by)) && check->hasRoom(back(by)));
        });
        zq_cpl points;
        zq_cpl_app_pt(&points, end.data());
        zq_cpl_app_pt(&points, on(reach).data());
        if (reach < distance * std::tan(std::abs(turn) / 2)) zq_cpl_app_pt(&points, back(reach).data());
        zq_cpl_app_pt(&points, start.data());
        flat.reset(zq_bs_linear(&points));
    }
    if (!flat) return;
    zq_spline* way = between(*flat, pieceEnd, nextStart, piece->dim).release();
    if (zq_bs_merge(piece, &way) != 0) zq_delete(&way);
}

void moveEnd(zq_spline& piece, bool atEnd, const Vector& place) {
    const int i = atEnd ? piece.cvCount() - 1 : 0;
    const Vector weighted = place * piece.weight(i);
    std::copy_n(weighted.data(), piece.dim, piece.cv(i));
    zq_boxdel(&piece);
}

/// In space the pieces inside of a corner pass each other closely, and meet half way. False where they come nowhere near.
bool meetInside(ZqOwned<zq_spline>& piece, ZqOwned<zq_spline>& next, double distance) {
    constexpr double kClose = 0.25;
    const NearestPair near = MC_nearest_pair(*piece, *next);
    if (near.distance < 0 || near.distance > kClose * distance) return false;
    ZqOwned<zq_spline> before(zq_bs_trim(piece->start(), near.t1, piece.get())),
        behind(zq_bs_trim(near.t2, next->end(), next.get()));
    if (!before || !behind) return false;
    const Vector middle = (Vector(near.places[0]) + Vector(near.places[1])) / 2;
    moveEnd(*before, true, middle), moveEnd(*behind, false, middle);
    piece = std::move(before), next = std::move(behind);
    return true;
}

/// The same for a curve in space: its sides turn with it, so the corner of the offset lies beside the plane of its own.
void goRoundInSpace(ZqOwned<zq_spline>& piece, ZqOwned<zq_spline>& next, const zq_spline& before,
                    const zq_spline& behind, const MC_Offset& offset) {
    Vector corner, arriving, leaving, pieceEnd;
    if (!MC_unit_tangent_at(&before, before.end(), 0, corner.data(), arriving.data()) ||
        !MC_unit_tangent_at(&behind, behind.start(), 1, corner.data(), leaving.data()) ||
        zq_set_pt_soe_bs(piece.get(), 1, pieceEnd.data()) != 0)
        return;
    MC_Offset inPlane = offset;
    inPlane.normal = cross(arriving, leaving);
    if (!inPlane.normal.normalize()) return;
    inPlane.distance = dot(pieceEnd - corner, cross(inPlane.normal, arriving));
    const bool isInside = inPlane.distance > 0 && offset.cutLoops && piece != next;
    if (!isInside || !meetInside(piece, next, inPlane.distance))
        goRound(piece.get(), next.get(), before, behind, inPlane, nullptr, nullptr);
}

/// Joins the pieces that meet, and with a connection the others, too.
void join(std::vector<ZqOwned<zq_spline>>& pieces, const MC_Offset& offset) {
    pieces = joinNeighbours(std::span(pieces), [&](ZqOwned<zq_spline>& a, ZqOwned<zq_spline>& b) {
        const bool meets = isMeeting(a.get(), b.get(), offset);
        if (!meets && offset.connection == CONNECT_DIRECTLY) return false;
        zq_spline* next = b.release();
        const bool isJoined = MO_connect_curves(meets ? CONNECT_DIRECTLY : offset.connection, a.get(), &next,
                                                MC_kCornerReach * offset.distance);
        b.reset(next);
        return isJoined;
    });
}

/// A single piece of a closed curve runs on to its own start.
void close(zq_spline* piece, const MC_Offset& offset) {
    if (!isMeeting(piece, piece, offset)) {
        zq_spline* bridge =
            MO_connect_piece(offset.connection, piece, piece, MC_kCornerReach * offset.distance);
        if (!bridge) return;
        if (zq_bs_merge(piece, &bridge) != 0) zq_delete(&bridge);
    }
    if (isMeeting(piece, piece, offset)) zq_bs_join_ends(piece, piece);
}

}  // namespace

void MC_go_round_corners(std::vector<ZqOwned<zq_spline>>& pieces,
                         const std::vector<const zq_spline*>& segments, bool closed, const MC_Offset& offset,
                         const MC_GoRound& draw, const MC_OffsetCheck* check) {
    const size_t corners = pieces.size() - !closed;
    for (size_t i = 0; i < corners; ++i) {
        const size_t next = (i + 1) % pieces.size();
        if (isMeeting(pieces[i].get(), pieces[next].get(), offset)) continue;
        if (!offset.planar)
            goRoundInSpace(pieces[i], pieces[next], *segments[i], *segments[next], offset);
        else
            goRound(pieces[i].get(), pieces[next].get(), *segments[i], *segments[next], offset, draw, check);
    }
}

void MC_join_offset(std::vector<ZqOwned<zq_spline>>& pieces, bool closed, const MC_Offset& offset) {
    join(pieces, offset);
    if (pieces.size() == 1 && closed) close(pieces.front().get(), offset);
}
