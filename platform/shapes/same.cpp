#include "shapes/same.h"

#include "meshes/compact_mesh.h"
#include "nurbs/records.h"

namespace {

/// Of a spline, or of a surface in one direction.
template <class Knots>
bool runsAlike(const Knots& a, const Knots& b) {
    return a.degree == b.degree && a.spans == b.spans && a.form == b.form && a.knots == b.knots;
}

}  // namespace

bool MO_is_same_shape(const zq_spline& a, const zq_spline& b) {
    return a.dim == b.dim && a.rational == b.rational && a.type == b.type && runsAlike(a, b) &&
           a.cvs == b.cvs;
}
bool MO_is_same_line(const zq_spline& a, const zq_spline& b) {
    return a.stride() == b.stride() && a.form == b.form && a.knots == b.knots && a.cvs == b.cvs;
}
bool MO_is_same_shape(const zq_surface& a, const zq_surface& b) {
    return a.dim == b.dim && a.rational == b.rational && runsAlike(a.u, b.u) && runsAlike(a.v, b.v) &&
           a.cvs == b.cvs;
}
bool MO_is_same_shape(const qxGeom::CompactMesh& a, const qxGeom::CompactMesh& b) {
    return a.vertices == b.vertices && a.triangles == b.triangles && a.normals == b.normals && a.uvs == b.uvs;
}
