// What programs ask of a surface, and of the one under a trim region or a shell's face: numbers, knots, control vertices,
// points and measures. Nothing here changes a surface, and null stands for one that there isn't.
//
// Directions are nurbs::directionOf's: false for u, true for v.
#pragma once
#include "api/core/friend.h"
#include "nurbs/fwd.h"
#include "vorel/VoCurveFormType.h"
#include "vorel/VoTM.h"

namespace api {

zq_surface* surfaceUnder(const VoSurface* wrapper);
zq_surface* surfaceUnder(const VoTrimRegion* wrapper);

// ---- Numbers: -1 without a surface

int degreeOf(const zq_surface* surface, bool v);
int spansOf(const zq_surface* surface, bool v);
int knotsOf(const zq_surface* surface, bool v);
int realKnotsOf(const zq_surface* surface, bool v);
/// Without those that a periodic direction repeats at its end.
int CVsOf(const zq_surface* surface, bool v);
int CVsInclMultiplesOf(const zq_surface* surface, bool v);

/// kClosed when every row ends exactly where it begins, kInvalidCurve without a surface.
curveFormType formOf(const zq_surface* surface, bool v);

// ---- Arrays of the caller's: kFailure without a surface, kInvalidArgument for null

VoStatusCode getKnots(const zq_surface* surface, bool v, double* knots);
VoStatusCode getRealKnots(const zq_surface* surface, bool v, double* knots);

/// Where the vertex was before clusters moved it; null when none did.
double* unmovedPosition(const zq_surface* surface, int i, int j);
/// Positions led through a matrix; null asks for those before clusters move the vertices.
VoStatusCode getCVsInclMultiples(const zq_surface* surface, const VoTM* matrix, double (*CVs)[4]);
/// The same, each vertex once.
VoStatusCode getCVs(const zq_surface* surface, const VoTM* matrix, double (*CVs)[4], int* uMultiplicity,
                    int* vMultiplicity);

// ---- Points and measures, in the surface's own space or, with a node, in the world

/// From the node's own space to the world; the identity without a node.
VoTM worldMatrix(const Dag_node* node);
/// The same, whatever construction plane is active: for shapes that become objects of the scene.
VoTM trueWorldMatrix(const Dag_node* node);

VoStatusCode evaluate(const zq_surface* surface, double u, double v, const Dag_node* world, double* P,
                      double* Pu, double* Pv, double* N, bool sideU, bool sideV);

/// Of a whole surface, and of a ring of faces, each on its own surface. The ring's circumference counts the edges of outer
/// boundaries that no other edge lies on. kFailure for what can't be measured.
VoStatusCode getArea(const zq_surface* surface, const Dag_node* world, double& area);
VoStatusCode getArea(const zq_face* faces, const Dag_node* world, double& area);
VoStatusCode getCircumference(const zq_surface* surface, const Dag_node* world, double& length);
VoStatusCode getCircumference(const zq_face* faces, const Dag_node* world, double& length);

}  // namespace api
