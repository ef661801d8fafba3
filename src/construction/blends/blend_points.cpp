// What users say of a blend curve's points.
#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "commands/history.h"
#include "construction/blends/blend_grounds.h"
#include "construction/blends/blend_moves.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_clouds.h"
#include "construction/points/points_on_nodes.h"
#include "construction/points/points_on_sections.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/evaluate/evaluate.h"
#include "options/global.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using Pt = MO_Blend_Curve_Pt;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

// ---- What it lies on

namespace {

/// Of the curve on surface that the point lies on: where it starts and ends, or where the trim edge does that runs along it there.
struct Ends {
    double start, end;
};
Ends endsAt(const qxDMD::CurveOnSurfacePoint& place) {
    const auto edge =
        MO_cos_find_trim_edge(place.instance().node(), place.curveOnSurface(), place.parameter());
    // An edge may run against its curve. One from 0.8 to 0.2 gives 0.2 and 0.8, as followEnd
    // counts on start being the lower one.
    if (edge) return {std::min(edge->from, edge->to), std::max(edge->from, edge->to)};
    const zq_spline* drawn = DAG_cos_get_spline(place.curveOnSurface());
    return {drawn->start(), drawn->end()};
}

/// Of the line through the place along which u, or v, is constant: the nearer end.
qxLinear::Point2 nearerEnd(const qxDMD::SurfacePoint& place, Pt::Side side, double* away = nullptr) {
    const zq_surface& surface = *place.surface();
    const zq_surface::Direction& along = side == Pt::AtU ? surface.v : surface.u;
    // The surface is evaluated in its node's space while the place is in the world, so ends are
    // brought there before distances are taken.
    const qxLinear::AffineMatrix toWorld = place.instance().worldMatrix();
    qxLinear::Point2 nearest = place.uv();
    double least = HUGE_VAL;
    for (const double t : {along.start(), along.end()}) {
        qxLinear::Point2 end = place.uv();
        // A side at constant u runs in v, so it is v that goes to the end, and the other way
        // round. If neither end can be evaluated, the place's own parameters come back with an
        // infinite distance.
        end[side == Pt::AtU ? 1 : 0] = t;
        Point there;
        if (zq_eval_srf_0(end[0], end[1], &surface, there.data()) != 0) continue;
        if (const double its = distance(there * toWorld, place.position()); its < least)
            least = its, nearest = end;
    }
    if (away) *away = least;
    return nearest;
}

// A corner counts when the point is on a border by its parameters and the nearer end of that
// border is within tolerance in space. Trimmed surfaces have none here. At a corner both borders
// match, and u is taken first.
Pt::Side cornerSide(const qxDMD::SurfacePoint& place) {
    constexpr double kOn = 0.001;  // in the parameters
    const zq_surface* surface = place.surface();
    if (!surface || DAG_get_first_trim_region(place.instance().node())) return Pt::NoSide;
    const auto isOnEnd = [](const zq_surface::Direction& d, double t) {
        return std::min(std::abs(t - d.start()), std::abs(t - d.end())) < kOn;
    };
    const Pt::Side side = isOnEnd(surface->u, place.uv()[0])   ? Pt::AtU
                          : isOnEnd(surface->v, place.uv()[1]) ? Pt::AtV
                                                               : Pt::NoSide;
    double away = HUGE_VAL;
    if (side) nearerEnd(place, side, &away);
    return away <= get_crv_fit_tolerance() ? side : Pt::NoSide;
}

/// It was placed by the user: an end is meant where it is one.
void noteEnd(Pt* point) {
    const auto onSurface = qxDMD::pointAs<qxDMD::SurfacePoint>(point->place->base());
    // Both marks are written each time, so a point that has left its corner or end also loses the
    // mark.
    change(point, &Pt::keepsToCorner, onSurface ? cornerSide(*onSurface) : Pt::NoSide);
    const auto place = qxDMD::pointAs<qxDMD::CurveOnSurfacePoint>(point->place->base());
    bool isEnd = false;
    if (place && place->isValid()) {
        const auto [start, end] = endsAt(*place);
        const BlendGround ground = BlendGrounds().of(*point);
        // Nearness is judged in space, then the parameter is put exactly on the end. Where a
        // closed curve starts and ends in the same place, the start is taken.
        for (const double t : {start, end}) {
            double there[3] = {};
            isEnd = qxZQ::evaluate(DAG_cos_get_spline(ground.onCurve), t, ground.surface.get(), there) &&
                    distance(place->position(), Point(there)) <= get_crv_fit_tolerance();
            if (!isEnd) continue;
            place->setParameter(t);
            break;
        }
    }
    change(point, &Pt::keepsToEnd, isEnd);
}

}  // namespace

// Brings a point that was noted at a corner or an end back to it after the ground has changed. The
// marks themselves stay as noteEnd left them.
void Pt::followEnd() {
    if (const auto corner = keepsToCorner ? qxDMD::pointAs<qxDMD::SurfacePoint>(place->base()) : nullptr;
        corner && corner->isValid()) {
        // Only the parameter along the noted side is moved. The point keeps to that border and
        // goes to whichever end is nearer in space.
        const qxLinear::Point2 end = nearerEnd(*corner, keepsToCorner);
        if (end != corner->uv()) corner->setUV(end[0], end[1]);
    }
    const auto base = keepsToEnd ? qxDMD::pointAs<qxDMD::CurveOnSurfacePoint>(place->base()) : nullptr;
    if (!base || !base->isValid()) return;
    const auto [start, end] = endsAt(*base);
    // Here the nearer end is found by parameter: between 0.2 and 0.8, a point at 0.3 goes to 0.2,
    // as 0.1 is less than 0.5. From the exact middle it goes to the end.
    const double t = base->parameter() - start < end - base->parameter() ? start : end;
    if (t != base->parameter()) base->setParameter(t);
}

static bool isOnCloud(const Pt& point) {
    return bool(qxDMD::pointAs<qxDMD::CloudPoint>(point.place->base()));
}
/// For something else: a direction of the ground stays as one of its own.
static void leaveGround(Pt* point) {
    // Has to run while the old base is still in place, because the direction is read from that
    // ground. Points of other kinds need no detour and just get their new base.
    if (point->kind == Pt::OnGround || isOnCloud(*point)) MO_blend_point_detach(point);
}

/// Clouds have no directions to go on in.
static bool attachToCloud(Pt* point, const qx::Reference<qxDMD::CloudPoint>& base) {
    if (!point || !point->isListed || !base->isValid()) return false;
    const qxHearthBase::RecordsStay stay;
    leaveGround(point);
    point->place->setBase(base);
    return true;
}

// Answers false and changes nothing where the point can't go there. On a curve the continuity
// comes from the user's option, on a surface it is 2, and on ground without a shape it stays as it
// was.
bool MO_blend_point_attach(Pt* point, const qx::Reference<qxDMD::PointBase>& base) {
    if (const auto onCloud = qxDMD::pointAs<qxDMD::CloudPoint>(base)) return attachToCloud(point, onCloud);
    const auto* ground = dynamic_cast<const qxDMD::GroundedPoint*>(base.get());
    if (!point || !point->isListed || !ground || !ground->isValid()) return false;
    Dag_node *const node = ground->instance().node(), *const own = point->curve->node;
    // A curve can't lie on itself, nor on a node tied to it by derivation: each would wait for the
    // other.
    if (own && (node == own || MO_cmd_node_derives_from(own, node))) return false;
    const qxHearthBase::RecordsStay stay;

    leaveGround(point);
    point->place->setBase(base);
    point->declare();
    // Reads the point's base, so it has to come after that has been set.
    noteEnd(point);
    // Meshes and sections have no shape to go on with.
    if (qxDMD::pointAs<qxDMD::DagCurvePoint>(base))
        change(point, &Pt::continuity, tuiGetIntegerValue("mo_blend_curve_curve_continuity"));
    else if (BlendGrounds().of(*point).isThere())
        change(point, &Pt::continuity, 2);
    announceChange(point);
    return true;
}

bool MO_blend_point_detach(Pt* point) {
    if (!point || !MO_blend_point_is_attached(point)) return false;
    // The kind changes before the base does: the direction is worked out from the ground that the
    // point is about to leave.
    if (point->kind == Pt::OnGround) MO_blend_point_set_kind(point, Pt::InDirection);
    if (isOnCloud(*point)) MO_blend_point_set_kind(point, Pt::Through);
    // The new free point is made where the old base was, so the curve still passes through the
    // same place.
    point->place->setBase(new qxDMD::SpacePoint(point->place->position()));
    return true;
}

bool MO_blend_point_is_attached(const Pt* point) {
    return point && !qxDMD::pointAs<qxDMD::SpacePoint>(point->place->base());
}

bool MO_blend_point_set_position(Pt* point, const Point& position) {
    if (!point || !point->isListed) return false;
    // The answer says whether the point has moved, not whether it got to the position: one on a
    // curve or surface only goes to the closest place there. Dragging it straight away from a
    // plane surface may give false.
    const Point before = point->place->position();
    if (before == position) return false;
    const qx::Reference<qxDMD::PointBase>& base = point->place->base();
    if (const auto free = qxDMD::pointAs<qxDMD::SpacePoint>(base)) {
        free->setPosition(position);
        return true;
    }
    if (const auto onCloud = qxDMD::pointAs<qxDMD::CloudPoint>(base)) {
        onCloud->setPosition(position);
        return point->place->position() != before;
    }
    if (const auto onSection = qxDMD::pointAs<qxDMD::XSectionPoint>(base)) {
        // A point on a section isn't moved itself; another one takes its place as the base.
        point->place->setBase(onSection->movedTo(position));
        return point->place->position() != before;
    }
    const BlendGround ground = BlendGrounds().of(*point);
    double at[2] = {0, 0};
    if (const auto onCurve = qxDMD::pointAs<qxDMD::DagCurvePoint>(base)) {
        if (zq_cls_pt_bs(ground.curve.get(), position.data(), at) > 0) onCurve->setParameter(at[0]);
    } else if (const auto onSurface = qxDMD::pointAs<qxDMD::SurfacePoint>(base)) {
        if (zq_cls_pt_srf(ground.surface.get(), position.data(), at) > 0) onSurface->setUV(at[0], at[1]);
        // Dragging into a corner makes the point keep to it, and dragging it out sets it free
        // again.
        noteEnd(point);
    } else if (const auto onBoth = qxDMD::pointAs<qxDMD::CurveOnSurfacePoint>(base)) {
        const auto curve = ground.surface ? BlendGrounds::curveInSpace(ground) : nullptr;
        if (zq_cls_pt_bs(curve.get(), position.data(), at) > 0) onBoth->setParameter(at[0]);
        noteEnd(point);
    }
    return point->place->position() != before;
}

// ---- Its direction

namespace {

/// Where the frame stands on the ground; what turns it stays.
void standOn(const BlendGround& ground, MO_Frame& frame) {
    // The order matters: a curve on a surface comes with its surface as well, so the surface alone
    // is the last case.
    if (ground.curve)
        MO_frame_from_curve_param(frame, ground.curve.get(), ground.t);
    else if (ground.onCurve)
        MO_frame_from_cos_param(frame, ground.surface.get(), DAG_cos_get_spline(ground.onCurve), ground.t);
    else
        MO_frame_from_surface_point(frame, ground.surface.get(), ground.u, ground.v);
}

std::optional<Normal> tangentOfCurve(const Pt& point) {
    double along[3] = {};
    // A negative parameter means that the point has no place on the built curve yet, so there is
    // no direction to read.
    if (point.parameter < 0 || zq_eval1_t(point.parameter, DAG_get_zq_spline(point.curve->node), along) != 0)
        return {};
    const Vector inWorld = Vector(along) * DagNodeInstance(point.curve->node).worldMatrix();
    return inWorld.length() > 0 ? std::optional(Normal(inWorld)) : std::nullopt;
}

bool hasDirection(const Pt& point) {
    return point.kind == Pt::InDirection || point.kind == Pt::OnGround;
}

bool isOnCurve(const Pt& point) {
    return bool(qxDMD::pointAs<qxDMD::DagCurvePoint>(point.place->base()));
}

/// Into the surface's tangent plane, or along the curve.
void turnToSmooth(const Pt& point, MO_Frame& frame) {
    // Without continuity any angle will do, so nothing is turned.
    if (point.continuity == 0) return;
    frame.angles[1] = 0;
    // Along a curve there are just two ways to go, and the closer one is taken: 120 degrees become
    // -180, while 60 and also exactly 90 become 0.
    if (isOnCurve(point)) frame.angles[0] = std::abs(frame.angles[0]) > 90 ? -180 : 0;
}

}  // namespace

MO_Frame MO_blend_point_frame(const Pt* point) {
    // The stored angles are relative to the ground. For a point that goes by it, the frame is set
    // up anew on each call, so its direction turns with the ground. If the ground is gone, the
    // frame as last stored has to do.
    MO_Frame frame = point->frame;
    if (point->kind != Pt::OnGround) return frame;
    const BlendGround ground = BlendGrounds().of(*point);
    if (ground.isThere()) standOn(ground, frame);
    return frame;
}

std::optional<Normal> MO_blend_point_tangent(const Pt* point) {
    if (!point) return {};
    // A point with a direction of its own always has an answer, which MO_blend_directions_on
    // relies on. For others it is read from the built curve and may be missing.
    return hasDirection(*point) ? Normal(MO_frame_rotated_x(MO_blend_point_frame(point)))
                                : tangentOfCurve(*point);
}

namespace {

bool isAt(const BlendGround& ground, double u, double v, const Point& place) {
    double P[3];
    return zq_eval_srf_0(u, v, ground.surface.get(), P) == 0 &&
           distance(place, Point(P)) <= get_crv_fit_tolerance();
}

/// Along the side that the place lies on, which is no corner.
std::optional<Vector> sideAt(const BlendGround& ground, const Point& place) {
    const zq_surface& s = *ground.surface;
    // A closed direction has a seam where it starts and ends, which is no side to run along.
    if (s.u.form != ZQ_FORM_OPEN || s.v.form != ZQ_FORM_OPEN) return {};
    double P[3], alongU[3], alongV[3];
    if (zq_eval2_1(ground.u, ground.v, &s, P, alongU, alongV) != 0) return {};
    // The sides at the ends of v run along u, and those at the ends of u along v.
    if (isAt(ground, ground.u, s.v.start(), place) || isAt(ground, ground.u, s.v.end(), place))
        return Vector(alongU);
    if (isAt(ground, s.u.start(), ground.v, place) || isAt(ground, s.u.end(), ground.v, place))
        return Vector(alongV);
    return {};
}

/// The direction that the ground suggests: along curves, across trims, and as the curve ran before where it has none. Answers
/// whether the curve is to follow the surface's parameters.
bool takeDirection(const Pt& point, const BlendGround& ground, const Vector& before, MO_Frame& frame) {
    standOn(ground, frame);
    // The frame already runs along the curve, so no angle is needed.
    if (ground.curve) return false;
    const Point place = point.place->position();
    if (ground.onCurve) {
        if (!MO_cos_is_trim_boundary(ground.onCurve)) return true;
        // Inside a trim edge the curve leaves at a right angle to it. At the ends of the edge,
        // across has no clear meaning, so the curve keeps the way it ran.
        if (point.place->base()->endType() == qxDMD::PointBase::Between) {
            frame.angles[0] = -90;
            return true;
        }
        MO_frame_set_angles_from_world(frame, before);
        return false;
    }
    const std::vector<BlendEdge> edges = MO_blend_edges_at(ground, place);
    const auto side = edges.empty() ? sideAt(ground, place) : std::nullopt;
    // A side of the surface goes before the old direction. Trim edges don't turn the curve; they
    // only decide the answer below, and the cross product makes either sense along an edge count
    // as parallel.
    MO_frame_set_angles_from_world(frame, side.value_or(before));
    return side || std::ranges::any_of(edges, [&](const BlendEdge& edge) {
               return cross(edge.direction, before).length() < get_continuity_angle_tolerance();
           });
}

}  // namespace

// Changes the kind and keeps the curve running as it did, as far as the new kind allows. False if
// the point has that kind already, or if it is to go by a ground that isn't there.
bool MO_blend_point_set_kind(Pt* point, Pt::Kind kind) {
    if (!point || !point->isListed || point->kind == kind) return false;
    const BlendGround ground = BlendGrounds().of(*point);
    if (kind == Pt::OnGround && !ground.isThere()) return false;
    // Taken before the kind changes, since the kind decides where the tangent is read from. A
    // curve that isn't built yet has none, and then the x axis stands in.
    const Vector before = MO_blend_point_tangent(point).value_or(Normal(1, 0, 0));
    const qxHearthBase::RecordsStay stay;

    change(point, &Pt::kind, kind);
    if (kind == Pt::InDirection) {
        // There is no ground to be smooth with. Of the derivatives the first is kept and the
        // others go back to 1: 2, 3, 4 become 2, 1, 1.
        change(point, &Pt::continuity, 0);
        const double derivatives[] = {point->derivatives[0], 1, 1};
        change(point, &Pt::derivatives, derivatives);
    }
    if (kind == Pt::Through) change(point, &Pt::derivatives, 1);
    MO_Frame frame;
    bool followsParameters = false;
    if (kind == Pt::OnGround) followsParameters = takeDirection(*point, ground, before, frame);
    // After the suggested direction, because that may stick out of the tangent plane, which a
    // smooth joint can't.
    if (kind == Pt::OnGround) turnToSmooth(*point, frame);
    if (kind == Pt::InDirection) MO_frame_set_angles_from_world(frame, before);
    change(point, &Pt::followsParameters, followsParameters);
    // A point that is just passed through keeps its old frame stored, as nothing reads a direction
    // from it.
    if (hasDirection(*point)) change(point, &Pt::frame, frame);
    return true;
}

bool MO_blend_point_set_continuity(Pt* point, int continuity) {
    if (!point || !point->isListed || !change(point, &Pt::continuity, continuity)) return false;
    MO_Frame frame = point->frame;
    // Raising the continuity turns the direction into the tangent plane at once. Lowering it to 0
    // leaves the angles where they are.
    if (point->kind == Pt::OnGround) turnToSmooth(*point, frame);
    change(point, &Pt::frame, frame);
    return true;
}

bool MO_blend_point_set_tangent(Pt* point, const Vector& direction) {
    // A direction of length 0 can't be turned into angles. The comparison is written so that one
    // that is not a number fails too.
    if (!point || !point->isListed || !hasDirection(*point) || !(direction.length() > 0)) return false;
    // The angles are worked out against the ground as it is now. Unlike in the setters above, a
    // smooth point isn't turned back into the tangent plane here, so the caller has to give a
    // direction that lies in it.
    MO_Frame frame = MO_blend_point_frame(point);
    MO_frame_set_angles_from_world(frame, direction);
    change(point, &Pt::frame, frame);
    return true;
}

BlendDirections MO_blend_directions_on(const Dag_node* node) {
    BlendDirections found;
    for (const MO_Blend_Curve* curve : MO_blend_curves_on(node))
        for (const auto& point : curve->points) {
            const auto ground = qxDMD::pointAs<qxDMD::GroundedPoint>(point->place->base());
            // A curve found on this node can have other points elsewhere; those must not be
            // touched when this node's shape is turned.
            if (point->kind == Pt::OnGround && ground && ground->instance().node() == node)
                found.emplace_back(point, *MO_blend_point_tangent(point.get()));
        }
    return found;
}

void MO_blend_keep_directions(const BlendDirections& directions, UvChange turn) {
    const qxLinear::AffineMatrix turned = MO_uv_change_matrix(turn, 0, 0);
    for (const auto& [point, direction] : directions) {
        // Points may have gone since the directions were asked for.
        if (!point->isListed) continue;
        MO_Frame frame = point->frame;
        // The frame's uv pair is turned with the shape first, then the frame is put on the new
        // ground. The angles come last because they depend on both, and they bring back the
        // direction in the world from before.
        const Vector uv = Vector(frame.uv[0], frame.uv[1], 0) * turned;
        std::copy_n(uv.data(), 2, frame.uv);
        standOn(BlendGrounds().of(*point), frame);
        MO_frame_set_angles_from_world(frame, direction);
        change(point.get(), &Pt::frame, frame);
    }
}

// ---- Who hangs on whom

MO_Blend_Curve* MO_blend_point_master(const Pt* point) {
    // Only points on curves have a master, and only if that curve's node shows a blend curve
    // itself.
    const auto ground = point ? qxDMD::pointAs<qxDMD::DagCurvePoint>(point->place->base()) : nullptr;
    return ground ? MO_blend_curve_of_node(ground->instance().node()) : nullptr;
}

// Swaps who follows whom where two blend curves meet: the other curve's free point there is
// attached to this curve, and this point becomes free. False, with nothing changed, if the other
// has no free point at that parameter.
bool MO_blend_point_make_master(Pt* point) {
    constexpr double kSameParameter = 1e-3;
    MO_Blend_Curve* other = MO_blend_point_master(point);
    if (!other || !point->curve->node || point->parameter < 0) return false;
    const qxHearthBase::RecordsStay stay;
    // Read before detaching, which replaces the base that holds it. A point of the other curve at
    // 1.0004 still matches a t of 1.
    const double t = qxDMD::pointAs<qxDMD::DagCurvePoint>(point->place->base())->parameter();
    for (const qx::Reference<Pt>& there : std::vector(other->points)) {
        if (MO_blend_point_is_attached(there.get()) || std::abs(there->parameter - t) >= kSameParameter)
            continue;
        // Has to come before attaching: as long as this curve hangs on the other one, hanging the
        // other on it would close a circle.
        MO_blend_point_detach(point);
        return MO_blend_point_attach(
            there.get(), new qxDMD::DagCurvePoint(DagNodeInstance(point->curve->node), point->parameter));
    }
    return false;
}
