/*
 * Keeps a blend curve in a construction plane by moving its points to where the plane meets what
 * they lie on and turning their directions into it. Setting a plane finds a way for the points
 * before it moves one, so a point without a way leaves the curve as it was. Following a moved
 * plane takes the same steps, but there a point without a way stays put. Both place the points
 * before they turn directions, which are measured on the ground at the new place. The next move is
 * measured from the frame in planeBefore.
 */
#include "construction/blends/blend_planes.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "application/tolerances.h"
#include "base/rounding.h"
#include "construction/blends/blend_curves.h"
#include "construction/blends/blend_grounds.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/displayables.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"

using Pt = MO_Blend_Curve_Pt;
using qxLinear::AffineMatrix;
using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

Plane planeOf(const AffineMatrix& frame) {
    return {frame.translation(), qxLinear::Normal(frame.axis(2))};
}

// ---- Where the plane meets what a point lies on

/// The parameter nearest to the place.
std::optional<double> meetCurve(const zq_spline& curve, const Plane& plane, const Point& near) {
    // A curve of 3 spans is looked at in 48 steps. Sixty halvings narrow a step down to what a
    // double can tell apart.
    constexpr int kPerSpan = 16, kHalvings = 60;
    const auto at = [&](double t) {
        double point[4] = {};
        zq_eval_bs_0(t, &curve, point);
        return Point(point);
    };
    const int steps = kPerSpan * std::max(curve.spans, 1);
    std::optional<double> nearest;
    // A parameter counts only if the curve is in the plane there, within tolerance. Of those, the
    // one whose place in space is closest to near wins, and the first one on a tie.
    const auto consider = [&](double t) {
        if (std::abs(plane.eval(at(t))) <= get_crv_fit_tolerance() &&
            (!nearest || distance(at(t), near) < distance(at(*nearest), near)))
            nearest = t;
    };
    for (int i = 0; i <= steps; ++i) {
        double low = std::lerp(curve.start(), curve.end(), 1. * i / steps);
        // Samples are candidates too: a curve that lies in the plane, or just touches it, may show
        // no change of sign.
        consider(low);
        if (i == steps) break;
        double high = std::lerp(curve.start(), curve.end(), (i + 1.) / steps);
        const bool isAbove = plane.eval(at(low)) > 0;
        if (isAbove == (plane.eval(at(high)) > 0)) continue;
        for (int k = 0; k < kHalvings; ++k) {
            // The crossing stays between low and high. With heights 3 at low and -1 at high, a
            // middle of height 1 becomes the new low.
            const double middle = std::midpoint(low, high);
            ((plane.eval(at(middle)) > 0) == isAbove ? low : high) = middle;
        }
        consider(std::midpoint(low, high));
    }
    return nearest;
}

/// Walks along the surface, each step the shortest that leads into the plane.
std::optional<std::pair<double, double>> meetSurface(const zq_surface& surface, const Plane& plane, double u,
                                                     double v) {
    constexpr int kSteps = 50;
    for (int i = 0; i < kSteps; ++i) {
        double P[3], Pu[3], Pv[3];
        if (zq_eval2_1(u, v, &surface, P, Pu, Pv) != 0) return {};
        const double height = plane.eval(Point(P));
        if (std::abs(height) < 1e-3 * get_crv_fit_tolerance()) return std::pair(u, v);
        const Vector alongU(Pu), alongV(Pv);
        double riseU = dot(alongU, plane.normal()), riseV = dot(alongV, plane.normal());
        // On a border that the way leads out of, it goes on along that.
        const auto isLeaving = [&](double at, const zq_surface::Direction& range, double rise) {
            // The sign of the change in this parameter that brings the height to 0. At height 2
            // and rise 1 it is -2, which leads out at the start of the range.
            const double way = -height * rise;
            return (at <= range.start() && way < 0) || (at >= range.end() && way > 0);
        };
        if (isLeaving(u, surface.u, riseU)) riseU = 0;
        if (isLeaving(v, surface.v, riseV)) riseV = 0;
        // Where one parameter is held, the mixed term has to go: with it, the solution below would
        // still move that parameter.
        const double uu = alongU.length2(), vv = alongV.length2(),
                     uv = riseU && riseV ? dot(alongU, alongV) : 0;
        const double area = uu * vv - uv * uv;
        if (!(area > 0)) return {};
        // For alongU (0,0,4), alongV (1,0,0), normal (0,0,1) and height 2: stepU is 4/16, rise is
        // 1, so u falls by 0.5, which is 2 in space.
        const double stepU = (vv * riseU - uv * riseV) / area, stepV = (uu * riseV - uv * riseU) / area;
        const double rise = stepU * riseU + stepV * riseV;
        // Nothing rises where the surface runs parallel to the plane, or where both parameters are
        // held at borders.
        if (!(rise > 0)) return {};
        u = std::clamp(u - height * stepU / rise, surface.u.start(), surface.u.end());
        v = std::clamp(v - height * stepV / rise, surface.v.start(), surface.v.end());
    }
    return {};
}

/// Brings the point into the plane; null where there is no such place.
std::function<void()> wayInto(const Plane& plane, const Pt& point) {
    // An empty function says that there is no place, one that does nothing that the point is in
    // the plane already. Parameters are worked out here and only set when the function runs.
    const qx::Reference<qxDMD::PointBase>& base = point.place->base();
    if (const auto free = qxDMD::pointAs<qxDMD::SpacePoint>(base))
        return [=] { free->setPosition(project(free->position(), plane)); };
    if (!base || !base->isValid()) return {};
    const BlendGround ground = BlendGrounds().of(point);
    const bool isThere = std::abs(plane.eval(base->position())) <= get_crv_fit_tolerance();
    const auto onCurve = qxDMD::pointAs<qxDMD::DagCurvePoint>(base);
    const auto onBoth = qxDMD::pointAs<qxDMD::CurveOnSurfacePoint>(base);
    const auto onSurface = qxDMD::pointAs<qxDMD::SurfacePoint>(base);
    // Points on anything else, clouds for example, are refused even if they happen to be in the
    // plane.
    if (!ground.isThere() || !(onCurve || onBoth || onSurface)) return {};
    if (isThere) return [] {};
    if (onSurface) {
        const auto met = meetSurface(*ground.surface, plane, ground.u, ground.v);
        if (!met) return {};
        return [=] { onSurface->setUV(met->first, met->second); };
    }
    const auto curve = onCurve ? ground.curve : BlendGrounds::curveInSpace(ground);
    const auto met = curve ? meetCurve(*curve, plane, base->position()) : std::nullopt;
    if (!met) return {};
    return [=] { onCurve ? onCurve->setParameter(*met) : onBoth->setParameter(*met); };
}

bool hasDirection(const Pt& point) {
    return point.kind == Pt::InDirection || point.kind == Pt::OnGround;
}

/// A smooth joint has to run in the plane and on the ground: on a surface, along the line where they meet. A curve that leaves the
/// plane can't be joined smoothly.
std::optional<Vector> smoothWay(const Plane& plane, Pt& point) {
    if (point.continuity == 0) return {};
    const BlendGround ground = BlendGrounds().of(point);
    double P[4] = {}, along[4] = {}, normal[3];
    // Along a curve there is only one smooth direction. If it leaves the plane, the joint gives up
    // its continuity and the point may turn freely in the plane.
    if (ground.curve && zq_eval_bs_1(ground.t, ground.curve.get(), P, along) == 0) {
        const Vector tangent = qxLinear::Normal(along);
        if (std::abs(dot(tangent, plane.normal())) <= get_continuity_angle_tolerance()) return tangent;
        MO_blend_point_set_continuity(&point, 0);
        return {};
    }
    if (!ground.surface || zq_eval2_normal(ground.u, ground.v, ground.surface.get(), ZQ_AFTER, normal) != 0)
        return {};
    // At right angles to both normals: the direction in which the tangent plane and the
    // construction plane meet. When the normals are nearly parallel, the planes coincide and no
    // single direction stands out.
    const Vector common = cross(Vector(normal), plane.normal());
    if (common.length() <= get_continuity_angle_tolerance()) return {};
    // A point without a direction of its own would have nothing to hold the smooth one.
    if (!hasDirection(point)) MO_blend_point_set_kind(&point, Pt::OnGround);
    return common;
}

/// One across the plane has no share in it: the curve passes as it likes then.
void turnInto(const Plane& plane, Pt& point, const AffineMatrix& moved) {
    // This comes first because it can change the point's kind, which decides whether there is a
    // direction to turn.
    const std::optional<Vector> smooth = smoothWay(plane, point);
    const auto tangent = hasDirection(point) ? MO_blend_point_tangent(&point) : std::nullopt;
    if (!tangent) return;
    // A free direction has to be turned along with the plane. One on the ground has already been
    // taken from where the ground is now.
    const Vector turned = point.kind == Pt::InDirection ? Vector(*tangent) * moved : Vector(*tangent);
    // Takes out the share across the plane: with normal (0,0,1), (0.6,0,0.8) becomes (0.6,0,0). A
    // smooth way replaces that, in whichever sense agrees with the direction so far.
    Vector inPlane = turned - dot(turned, plane.normal()) * plane.normal();
    if (smooth) inPlane = dot(*smooth, turned) < 0 ? -*smooth : *smooth;
    if (inPlane.length() <= get_continuity_angle_tolerance())
        MO_blend_point_set_kind(&point, Pt::Through);
    else if ((Vector(qxLinear::Normal(inPlane)) - *tangent).length() > qx::kNoise)
        MO_blend_point_set_tangent(&point, inPlane);
}

// ---- Which plane it is

class PlaneCommand final : public qxHearthBase::ModelCommand<PlaneCommand> {
 public:
    // The plane before is read from the curve here, so the command has to be made while the old
    // one is still set.
    PlaneCommand(qxUndo::Group* group, MO_Blend_Curve* curve, VO_Displayable* plane)
        : ModelCommand(group), m_curve(curve), m_before(this, curve->plane), m_after(this, plane) {}
    bool apply() override { return put(m_after); }
    bool undo() override { return put(m_before); }

 private:
    bool put(VO_Displayable* plane) {
        m_curve->plane = plane;
        m_curve->planeChanged();
        return true;
    }

    qx::Reference<MO_Blend_Curve> m_curve;
    const qxHearthBase::Touched<VO_Displayable> m_before, m_after;
};

}  // namespace

BlendPlaneStatus MO_blend_curve_set_plane(MO_Blend_Curve* curve, VO_Displayable* plane, Pt** refusing) {
    AffineMatrix frame;
    if (!curve || !curve->isListed || !plane || !plane->plane(frame)) return BlendPlaneStatus::NoPlace;
    if (!MO_blend_curve_cycle(curve).empty()) return BlendPlaneStatus::IsCircular;
    std::vector<std::function<void()>> ways;
    for (const auto& point : curve->points) {
        // All ways are found before the first is taken, so that a refusal changes nothing.
        ways.push_back(wayInto(planeOf(frame), *point));
        if (ways.back()) continue;
        if (refusing) *refusing = point.get();
        return BlendPlaneStatus::NoPlace;
    }
    const qxHearthBase::RecordsStay stay;
    for (const auto& way : ways) way();
    for (const auto& point : std::vector(curve->points)) turnInto(planeOf(frame), *point, AffineMatrix());
    // Noted before the plane is set: the curve's next run then sees no move and doesn't carry the
    // free points along a second time.
    change(curve, &MO_Blend_Curve::planeBefore, frame);
    if (curve->plane != plane) qxHearthBase::runCommand<PlaneCommand>(curve, plane);
    return BlendPlaneStatus::Set;
}

void MO_blend_curve_clear_plane(MO_Blend_Curve* curve) {
    if (curve && curve->plane) qxHearthBase::runCommand<PlaneCommand>(curve, nullptr);
}

bool MO_blend_point_is_in_plane(const Pt* point) {
    AffineMatrix frame;
    if (!point || !point->curve->plane || !point->curve->plane->plane(frame)) return true;
    return std::abs(planeOf(frame).eval(point->place->position())) <= get_crv_fit_tolerance();
}

void MO_blend_curve_follow_plane(MO_Blend_Curve& curve) {
    AffineMatrix frame;
    if (!curve.plane || !curve.plane->plane(frame)) return;
    // Takes a place out of the old frame and into the new one. If the plane rises from z = 0 to z
    // = 5, a free point at (1,2,0) goes to (1,2,5).
    const AffineMatrix moved = *curve.planeBefore.inverse() * frame;
    const bool hasMoved = frame != curve.planeBefore;
    for (const auto& point : std::vector(curve.points)) {
        const auto free = qxDMD::pointAs<qxDMD::SpacePoint>(point->place->base());
        if (free && hasMoved) free->setPosition(free->position() * moved);
        // Free points that are off the plane, be it by rounding or because they were moved, are
        // projected below. Those exactly in it are left alone.
        if (free && std::abs(planeOf(frame).eval(free->position())) == 0) continue;
        if (const auto way = wayInto(planeOf(frame), *point)) way();
    }
    // Where the plane stands still, the identity is used, as the product above can carry rounding
    // that would turn directions a little.
    for (const auto& point : std::vector(curve.points))
        turnInto(planeOf(frame), *point, hasMoved ? moved : AffineMatrix());
    // Last, since the move above is measured from it. Without this, every run would move the free
    // points again.
    if (hasMoved) change(&curve, &MO_Blend_Curve::planeBefore, frame);
}

void MO_blend_curve_flatten(const MO_Blend_Curve& curve, zq_spline& spline) {
    AffineMatrix frame;
    if (!curve.plane || !curve.plane->plane(frame)) return;
    const Plane plane = planeOf(frame);
    // A spline whose control points are all in the plane lies in it as a whole. Coordinates are
    // stored times their weight: a flat point (1,3,0) of weight 2 is written as (2,6,0).
    for (int i = 0; i < spline.cvCount(); ++i) {
        const double weight = spline.weight(i);
        const Point flat = project(nurbs::controlPoint(spline, i), plane);
        for (int k = 0; k < 3; ++k) spline.cv(i)[k] = flat[k] * weight;
    }
    zq_boxdel(&spline);
}
