// Points that a user puts onto a curve, or onto a curve on a surface, to ask what it is like there.
#pragma once
#include <memory>

#include "display/entities/displayables.h"

struct Dag_path;

/// At a parameter of the node's curve, which isn't looked at; of a face node's curves, the one with this number. Null where there
/// is none. With a path, it stands on the instance that this leads to, else on the first one.
std::unique_ptr<VO_Displayable> DISP_create_curve_point(Dag_node* node, double t, int curveNumber = 1,
                                                        const Dag_path* path = nullptr);
std::unique_ptr<VO_Displayable> DISP_create_cos_point(MO_Curve_on_Surface* curve, double t,
                                                      const Dag_path* path = nullptr);

// ---- What follows takes points of these two kinds only. All of it is in the world.

/// Of a face node's curves, the one that it is on. 1 for others.
int DISP_curve_point_number(const VO_Displayable* point);
double DISP_curve_point_parameter(const VO_Displayable* point);
void DISP_curve_point_set_parameter(VO_Displayable* point, double t);

/// Directions are 1 long. The second one of a curve in space leads away from its centre of curvature, that of a curve on surface
/// is the surface's normal. The third one is at right angles to both.
struct DISP_CurveFrame {
    double position[3], tangent[3], normal1[3], normal2[3];
};
/// False where the curve has no such place or no direction.
bool DISP_curve_point_frame(const VO_Displayable* point, DISP_CurveFrame& frame);

/// From the curve's start. False without a curve.
bool DISP_curve_point_arc_length(const VO_Displayable* point, double& length);
/// Of curvature; 1e15 where the curve is straight. False without a tangent.
bool DISP_curve_point_radius(const VO_Displayable* point, double& radius);
