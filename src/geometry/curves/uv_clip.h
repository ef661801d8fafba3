// What of a curve in a surface's parameters lies on the surface: within its domain, or within the faces that trims left of
// it.
#pragma once
#include <vector>

#include "nurbs/build.h"

struct Dag_node;
struct MO_Curve_on_Surface;

/// Part of a curve, by its parameters.
struct CurveStretch {
    double from = 0, to = 0;
};

/// Sides count as inside. With `acrossSeams`, a surface that closes has no end in that direction: the curve runs on across its
/// seam.
std::vector<CurveStretch> MO_uv_stretches_in_domain(const zq_spline* uvCurve, const zq_surface* surface,
                                                    bool acrossSeams = false);
/// Of a ring of faces on one surface.
std::vector<CurveStretch> MO_uv_stretches_in_faces(const zq_spline* uvCurve, const zq_face* faces);
/// Of one face alone.
std::vector<CurveStretch> MO_uv_stretches_in_face(const zq_spline* uvCurve, const zq_face* face);

/// Two curves with one parameter, each on its own surface: where both lie in their faces. Without any, all of the surface counts.
std::vector<CurveStretch> MO_meeting_within_faces(const zq_face* a, const zq_spline& onA, const zq_face* b,
                                                  const zq_spline& onB);
/// The same for what two nodes show.
std::vector<CurveStretch> MO_meeting_within_faces(const Dag_node* a, const zq_spline& onA, const Dag_node* b,
                                                  const zq_spline& onB);

/// Where a whole curve lies.
enum class UvPlace { Outside = 1, Inside = 2, Across = 3 };
UvPlace MO_uv_curve_place(const zq_spline* uvCurve, const zq_surface* surface, bool acrossSeams = false);

// The parts that lie inside as the pieces of a new curve, with the parameters and the dimension that they had. Null when there
// are none.

ZqOwned<zq_curve> MO_clip_uv_curve_to_domain(const zq_spline* uvCurve, const zq_surface* surface,
                                             bool acrossSeams = false);
ZqOwned<zq_curve> MO_clip_uv_curve_to_faces(const zq_spline* uvCurve, const zq_face* faces);
/// To what the node shows of its surface.
ZqOwned<zq_curve> MO_clip_uv_curve_for_node(const Dag_node* surface, const zq_spline* uvCurve);

/// Makes a curve on surface of each part that lies on what the node shows, or in the domain. They belong to the key's owner.
/// Without undo.
std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_curve(Dag_node* surface, const zq_spline* uvCurve,
                                                              bool lowPrecision = false,
                                                              void* ownerKey = nullptr,
                                                              bool ignoreTrims = false);
/// The same for every piece of a curve.
std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_pieces(Dag_node* surface, const zq_curve* uvCurve,
                                                               bool lowPrecision = false,
                                                               void* ownerKey = nullptr,
                                                               bool ignoreTrims = false);
