/*
 * Lets a direction told at a point turn with the node below it: the node's matrix is kept at the
 * time of telling, and what has changed since is applied to the direction later.
 */
#include "display/entities/told_directions.h"

#include "display/entities/shape_points.h"
#include "scene/places/drawn_space.h"

using qxLinear::AffineMatrix;
using qxLinear::Vector;

static AffineMatrix groundOf(const VO_Displayable* start) {
    const DagNodeInstance ground = DISP_ground_instance(start);
    return ground.isValid() ? MO_drawn_to_world(ground) : AffineMatrix();
}

void DISP_ToldWhere::note(const VO_Displayable* start) {
    turns = true;
    ground = groundOf(start);
}

Vector DISP_ToldWhere::now(const Vector& told, const VO_Displayable* start) const {
    if (!turns) return told;
    const AffineMatrix there = groundOf(start);
    const auto back = ground.inverse();
    if (!back || there == ground) return told;
    // With row vectors the left factor works first: back into the node's own space by the old
    // matrix, then out by the present one.
    Vector way = told * (*back * there);
    return way.normalize() ? way : told;
}

bool DISP_ToldWhere::isMirrored(const VO_Displayable* start) const {
    return turns && (groundOf(start).det3x3() < 0) != (ground.det3x3() < 0);
}
