/*
 * Places frames on surfaces, curves and the construction plane, and converts between their tilt
 * angles and directions. The placing functions set the axes and leave the angles alone, so a tilt
 * survives when the frame moves. The direction functions all rest on MO_frame_rotated_unit_x,
 * which turns the angles into a vector, and on angleTowards, which turns vectors back into angles.
 */
#include "geometry/frames.h"

#include <algorithm>
#include <cmath>

#include "base/linear/matrix.h"
#include "base/report.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/places/construction_plane.h"
#include "shapes/splines.h"

using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

void MO_frame_set_identity(MO_Frame& frame) {
    const MO_Frame identity;
    // Copied one by one, since assigning the whole frame would reset the angles too.
    frame.x = identity.x, frame.y = identity.y, frame.z = identity.z;
    std::ranges::copy(identity.uv, frame.uv);
}

void MO_frame_from_cplane(MO_Frame& frame) {
    // Needed for uv, which the plane doesn't set; the axes are replaced below.
    MO_frame_set_identity(frame);
    const qxLinear::AffineMatrix plane = MO_cplane_state_affine();
    frame.x = plane.axis(0), frame.y = plane.axis(1), frame.z = plane.axis(2);
}

bool MO_frame_is_valid(const MO_Frame& frame) {
    // Tests lengths only, not right angles. An axis with a NaN fails as well, because the
    // comparison is then false.
    return frame.x.length2() > 0 && frame.y.length2() > 0 && frame.z.length2() > 0;
}

// Placed on geometry

bool MO_frame_from_surface_point(MO_Frame& frame, const zq_surface* surface, double u, double v,
                                 double* point) {
    double P[3], along[3], normal[3], across[3];
    // All that can fail comes before the first write, so neither the frame nor the point is
    // touched on failure. The mapped direction has any length and is made a unit here.
    if (!surface || zq_srf_duv_map_dV(u, v, surface, frame.uv, P, along) != 0 ||
        zq_eval2_normal(u, v, surface, ZQ_AFTER, normal) != 0 || zq_V_unit_eps(along, 3, 0) != 0)
        return false;
    // Normal times x, in this order, makes y such that x, y and z are right-handed.
    zq_V_AxB(normal, along, across);
    frame.x = Vector(along), frame.y = Vector(across), frame.z = Vector(normal);
    if (point) std::ranges::copy(P, point);
    return true;
}

bool MO_frame_from_cos_param(MO_Frame& frame, const zq_surface* surface, const zq_spline* uvCurve, double t,
                             double* point) {
    double uv[3], duv[3];
    if (!uvCurve || uvCurve->dim < 2 || !MC_eval_snapped_deriv(t, uvCurve, uv, duv) ||
        zq_V_unit_eps(duv, 2, 0) != 0)
        return false;
    // The curve's direction must be in uv before the surface is asked, so a copy takes it and the
    // frame stays whole if that fails.
    MO_Frame placed = frame;
    std::copy_n(duv, 2, placed.uv);
    if (!MO_frame_from_surface_point(placed, surface, uv[0], uv[1], point)) return false;
    frame = placed;
    return true;
}

bool MO_frame_from_curve_param(MO_Frame& frame, const zq_spline* curve, double t, double* point) {
    double P[3] = {}, tangent[3], normal[3], binormal[3];
    if (!curve || MC_eval_frame(t, curve, P, tangent, normal, binormal) != 0) return false;
    frame.x = Vector(tangent), frame.y = Vector(normal);
    // Taken from the other two axes and not from the binormal, so the frame is right-handed
    // whichever way the normal points.
    frame.z = cross(frame.x, frame.y);
    if (point) std::ranges::copy(P, point);
    return true;
}

// Directions

Vector MO_frame_to_world(const MO_Frame& frame, const Vector& local) {
    return local[0] * frame.x + local[1] * frame.y + local[2] * frame.z;
}
Vector MO_frame_to_local(const MO_Frame& frame, const Vector& world) {
    // Dot products undo MO_frame_to_world only while the axes are units at right angles.
    return {dot(frame.x, world), dot(frame.y, world), dot(frame.z, world)};
}

Vector MO_frame_rotated_unit_x(const MO_Frame& frame) {
    const double aboutZ = toRadians(frame.angles[0]), aboutY = toRadians(frame.angles[1]);
    // A positive second angle tips x towards -z, and the first then swings it about z. Angles of
    // 90 and 30 give (0, 0.866, -0.5).
    return {std::cos(aboutZ) * std::cos(aboutY), std::sin(aboutZ) * std::cos(aboutY), -std::sin(aboutY)};
}
Vector MO_frame_rotated_x(const MO_Frame& frame) {
    return MO_frame_to_world(frame, MO_frame_rotated_unit_x(frame));
}

namespace {

/// From p towards q, in degrees. Half a turn is told as -180.
double angleTowards(double p, double q) {
    constexpr double kNone = 1e-10;
    // With q almost 0 and p negative, atan2 would jump between 180 and -180 with the sign of a
    // rounding error. Two values near 0 give 0.
    if (std::abs(q) > kNone) return toDegrees(std::atan2(q, p));
    return p < -kNone ? -180 : 0;
}

}  // namespace

void MO_frame_set_angles_from_local(MO_Frame& frame, const Vector& local) {
    frame.angles[0] = angleTowards(local[0], local[1]);
    // Negated because a positive angle points to -z: (0, 1, 1) gives 90 and -45, whatever its
    // length. The hypotenuse is never negative, so this angle stays within 90 degrees either way.
    frame.angles[1] = -angleTowards(std::hypot(local[0], local[1]), local[2]);
}
void MO_frame_set_angles_from_world(MO_Frame& frame, const Vector& world) {
    MO_frame_set_angles_from_local(frame, MO_frame_to_local(frame, world));
}

double MO_frame_tilt_about_x(const MO_Frame& frame) {
    const Vector direction = MO_frame_rotated_unit_x(frame);
    return angleTowards(direction[1], direction[2]);
}
double MO_frame_tilt_about_y(const MO_Frame& frame) {
    const Vector direction = MO_frame_rotated_unit_x(frame);
    // A turn about y takes x towards -z, hence the sign: angles of 0 and 30 give 30 here.
    return angleTowards(direction[0], -direction[2]);
}
double MO_frame_tilt_about_z(const MO_Frame& frame) {
    const Vector direction = MO_frame_rotated_unit_x(frame);
    return angleTowards(direction[0], direction[1]);
}

Vector MO_frame_decomposed(const MO_Frame& frame) {
    qxLinear::AffineMatrix axes;
    axes.setFrame({0, 0, 0}, frame.x, frame.y, frame.z);
    qxLinear::Point translation;
    Vector scale, rotation, shear;
    qxLinear::hearthDecompose(axes, translation, scale, rotation, shear);
    // Only the axes enter this rotation, not the frame's angles.
    return rotation;
}

void MO_frame_dump(int debugCode, const MO_Frame& frame, const char* label) {
    const auto report = [&](char name, const Vector& axis) {
        // The fourth number is the axis's length, which shows at once when it isn't a unit.
        rptDebug(debugCode, "%s %c  = %f %f %f %f\n", label, name, axis[0], axis[1], axis[2], axis.length());
    };
    report('x', frame.x), report('y', frame.y), report('z', frame.z);
    rptDebug(debugCode, "%s uv = %f %f\n", label, frame.uv[0], frame.uv[1]);
    rptDebug(debugCode, "%s r  = %f %f\n", label, frame.angles[0], frame.angles[1]);
}
