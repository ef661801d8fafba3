// What of a curve in a surface's parameters lies on the surface: within its domain, or within the faces that trims left of
// it.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "shapes/curves/segments.h"

/// Sides count as inside. With `acrossSeams`, a surface that closes has no end in that direction: the curve runs on across its
/// seam.
std::vector<CurveStretch> MO_uv_stretches_in_domain(const zq_spline* uvCurve, const zq_surface* surface,
                                                    bool acrossSeams = false);
/// What leaves a surface by less than the tolerance and runs beside its edge would be cut off there: it comes to lie on the edge.
void MO_keep_on_surface(zq_spline& uvCurve, const zq_surface& surface, double tolerance);
/// False for what stays in one place: the centre's side of a ball, a tip that is only touched, or a line across a tube's axis.
bool MO_leads_somewhere(const zq_spline& uvCurve, const zq_surface& surface, double tolerance);

/// Of a ring of faces on one surface. What runs along their edges, and no farther `beside` them than that in space, counts as well.
std::vector<CurveStretch> MO_uv_stretches_in_faces(const zq_spline* uvCurve, const zq_face* faces,
                                                   double beside = 0);
/// Of one face alone.
std::vector<CurveStretch> MO_uv_stretches_in_face(const zq_spline* uvCurve, const zq_face* face);

/// All of the curve, parted where edges of the faces end on it. Each part runs along one edge, or along none, and is no mere speck: so a few
/// places on each tell about all of it, also where it goes on over the thin wall of a tray.
std::vector<CurveStretch> MO_uv_stretches_by_edges(const zq_spline& uvCurve, const zq_face* faces);

/// Two curves with one parameter, each on its own surface: where both lie in their faces. Without any, all of the surface counts.
std::vector<CurveStretch> MO_meeting_within_faces(const zq_face* a, const zq_spline& onA, const zq_face* b,
                                                  const zq_spline& onB, double beside = 0);
/// The same of one face alone on each: others that they hang together with in a shell don't count.
std::vector<CurveStretch> MO_meeting_of_two_faces(const zq_face& a, const zq_spline& onA, const zq_face& b,
                                                  const zq_spline& onB);

/// Where a whole curve lies.
enum class UvPlace { Outside = 1, Inside = 2, Across = 3 };
UvPlace MO_uv_curve_place(const zq_spline* uvCurve, const zq_surface* surface, bool acrossSeams = false);

// The parts that lie inside as the pieces of a new curve, with the parameters and the dimension that they had. Null when there
// are none.

ZqOwned<zq_curve> MO_clip_uv_curve_to_domain(const zq_spline* uvCurve, const zq_surface* surface,
                                             bool acrossSeams = false);
/// What lies beyond the seam of a surface that closes comes at its other side.
ZqOwned<zq_curve> MO_uv_curve_over_seams(const zq_spline* uvCurve, const zq_surface* surface);
ZqOwned<zq_curve> MO_clip_uv_curve_to_faces(const zq_spline* uvCurve, const zq_face* faces);
