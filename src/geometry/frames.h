// Frames that users place on geometry and tilt: of construction planes, vectors and the points of blend curves.
#pragma once
#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// Three unit axes at right angles, right-handed. Its direction is the x axis, turned by the angles.
struct MO_Frame {
    qxLinear::Vector x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    double uv[2] = {1, 0};  ///< the direction in a surface's parameters that the x axis was made from
    double angles[2] = {
        0, 0};  ///< degrees; the second one about the y axis, then the first one about the z axis

    bool operator==(const MO_Frame&) const = default;
};

template <class Io>
void fields(Io& io, MO_Frame& frame) {
    io("x", frame.x);
    io("y", frame.y);
    io("z", frame.z);
    io("uv", frame.uv);
    io("angles", frame.angles);
}

/// The axes of a frame that isn't tilted. The angles stay.
void MO_frame_set_identity(MO_Frame& frame);
/// The same along the construction plane while one is active.
void MO_frame_from_cplane(MO_Frame& frame);
/// None of the axes is 0.
bool MO_frame_is_valid(const MO_Frame& frame);

// Placed on geometry; the angles stay. False, with no change, where there is no such place or it has no directions. `point` may
// be null.

/// The x axis along the frame's direction in the surface's parameters, the z axis along its normal.
bool MO_frame_from_surface_point(MO_Frame& frame, const zq_surface* surface, double u, double v,
                                 double* point = nullptr);
/// The x axis along a curve in the surface's parameters.
bool MO_frame_from_cos_param(MO_Frame& frame, const zq_surface* surface, const zq_spline* uvCurve, double t,
                             double* point = nullptr);
/// The x axis along the curve, the y axis away from its centre of curvature.
bool MO_frame_from_curve_param(MO_Frame& frame, const zq_spline* curve, double t, double* point = nullptr);

// Directions between the frame and the space that it lies in

qxLinear::Vector MO_frame_to_world(const MO_Frame& frame, const qxLinear::Vector& local);
qxLinear::Vector MO_frame_to_local(const MO_Frame& frame, const qxLinear::Vector& world);

// The direction

qxLinear::Vector MO_frame_rotated_x(const MO_Frame& frame);
qxLinear::Vector MO_frame_rotated_unit_x(const MO_Frame& frame);  ///< as the frame sees it
/// Finds the angles for a direction that the frame sees so, or that is so in its space.
void MO_frame_set_angles_from_local(MO_Frame& frame, const qxLinear::Vector& local);
void MO_frame_set_angles_from_world(MO_Frame& frame, const qxLinear::Vector& world);
/// How far the direction is turned about an axis of the frame, in degrees from -180 on. 0 for a direction along that axis.
double MO_frame_tilt_about_x(const MO_Frame& frame);
double MO_frame_tilt_about_y(const MO_Frame& frame);
double MO_frame_tilt_about_z(const MO_Frame& frame);

/// The rotation that a node needs to stand like the axes: degrees about x, then y, then z.
qxLinear::Vector MO_frame_decomposed(const MO_Frame& frame);
void MO_frame_dump(int debugCode, const MO_Frame& frame, const char* label);
