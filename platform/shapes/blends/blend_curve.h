// The calm curve through a row of points, some of which want a direction there, or a smooth joint with what they lie on.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

struct MO_Blend_Geom_Point {
    enum Constraint : int {
        Pull = 0,        ///< the curve is drawn there, as the weight says
        Location = 1,    ///< it goes through, in the direction if there is one
        Continuity = 2,  ///< it goes on from the curve or the surface there
    };
    enum DirectionMode : int { NoDirection = 1, Parallel = 2, Ray = 3 };  ///< a parallel may run either way
    /// What a joint with a surface goes on from.
    enum CurvatureMode : int {
        AlongParameters = 1,  ///< the straight way through its parameters
        Geometric = 2,        ///< its shape alone
        InPlane = 3,          ///< its shape; the curve leaves in the plane
    };

    Constraint constraint = Location;
    DirectionMode directionMode = NoDirection;
    CurvatureMode curvatureMode = Geometric;
    int continuity = 0;  ///< 1: the tangent, 2: the curvature, 3: its change as well
    qxLinear::Point location;
    qxLinear::Vector direction;
    qxLinear::Vector planeNormal;
    /// How much more than usual the first, second and third derivative run along the direction: 0 is as usual, 1 twice as much.
    double derivativeShifts[3] = {};
    double weight = 0;

    const zq_spline* curve = nullptr;  ///< the ground of a joint, at t
    double t = 0;
    const zq_surface* surface = nullptr;  ///< or at (u, v)
    double u = 0, v = 0;

    double parameter = 0;  ///< where the point came to lie on the curve
};

struct MO_Blend_Geom_Curve {
    int degree = 5;                                     ///< 1 to 7
    bool isEven = false;                                ///< spaced by number, not by distance
    double tension = 0.01, stiffness = 0.01, flow = 1;  ///< how its first three derivatives count
    std::vector<MO_Blend_Geom_Point> points;
};

/// Every condition is met exactly, as far as the degree can. A joint at the open end of a curve or a surface goes on outwards.
/// Null for fewer than two different places and for what isn't a number.
ZqOwned<zq_spline> MO_blend_crv_geom_calculate(MO_Blend_Geom_Curve& curve);
