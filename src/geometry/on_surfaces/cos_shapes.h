// Curves on the surfaces of nodes, and what else of a node's curves only the scene can tell: how they run in space, what of
// them a trimmed node shows, and which places tools snap to.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/build.h"
#include "nurbs/curves/points.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/regions/uv_polylines.h"

struct Dag_node;
struct Dag_path;
struct Keypoint;
struct MO_Curve_on_Surface;

// In space

/// Points on the surface, each with the curve's parameter behind it; a list for each run.
std::vector<zq_cpl> MO_cos_3d_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling = {});

/// The curve where it lies in the surface's domain, as rational cubics, taken through a matrix. There they stay within the
/// tolerance. Null when nothing of it does.
ZqOwned<zq_curve> MO_cos_build_3d_curve(const MO_Curve_on_Surface* curve, double tolerance,
                                        const qxLinear::AffineMatrix& matrix = {});
/// The piece of it that holds a parameter, in the surface's own space or where the node stands in the world.
ZqOwned<zq_spline> MO_cos_piece_3d_at_param(const MO_Curve_on_Surface* curve, double t, bool inWorld,
                                            const Dag_path* path = nullptr);

/// Unit vectors; `across` is tangent x normal.
struct MO_CurveFrame {
    qxLinear::Point origin;
    qxLinear::Vector normal{0, 0, 1}, tangent{1, 0, 0}, across{0, 1, 0};
};
/// With another surface in place of the curve's own, as one that stands in the world. Nothing where the surface has no normal
/// or the curve stands still.
std::optional<MO_CurveFrame> MO_cos_frame_at(const MO_Curve_on_Surface* curve, double t,
                                             const zq_surface* surface = nullptr);
/// Of the box round it, in the parameters: where what it encloses lies in the world.
qxLinear::Point MO_middle_in_world(const MO_Curve_on_Surface* curve);
/// In the world.
double MO_cos_length(const MO_Curve_on_Surface* curve, const Dag_path* path = nullptr);

// In the parameters

std::vector<UvRun> MO_cos_to_uv_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling = {});
/// The run with the sample next to a parameter, as fine as three times the curve is drawn.
UvRun MO_cos_uv_polyline_run_at(const MO_Curve_on_Surface* curve, double t);
/// Sides of the domain (`UvSide`) that the whole curve runs along, or beyond.
int MO_cos_on_domain_side(const MO_Curve_on_Surface* curve, double tolerance);

/// Where it starts and ends, as the surface itself lies.
std::array<qxLinear::Point, 2> MO_ends_in_space(const zq_surface& ground, const zq_spline& uvCurve);
/// One of them ends where the other does, also behind a seam. `near`: a share of the surface's size, for each is fitted by itself.
bool MO_do_ends_meet(const zq_surface& ground, const zq_spline& a, const zq_spline& b, double near);
/// Two curves with one parameter, each on its own surface: where both lie on what the nodes show.
std::vector<CurveStretch> MO_meeting_within_faces(const Dag_node* a, const zq_spline& onA, const Dag_node* b,
                                                  const zq_spline& onB);
/// To what the node shows of its surface.
ZqOwned<zq_curve> MO_clip_uv_curve_for_node(const Dag_node* surface, const zq_spline* uvCurve);

// Made on a node, without undo

/// A curve on surface of each part that lies on what the node shows, or in the domain. They belong to the key's owner.
std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_curve(Dag_node* surface, const zq_spline* uvCurve,
                                                              bool lowPrecision = false,
                                                              void* ownerKey = nullptr,
                                                              bool ignoreTrims = false);
/// The same for every piece of a curve.
std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_pieces(Dag_node* surface, const zq_curve* uvCurve,
                                                               bool lowPrecision = false,
                                                               void* ownerKey = nullptr,
                                                               bool ignoreTrims = false);
/// Along a line of constant v, or of constant u. A trimmed surface may get several.
std::vector<MO_Curve_on_Surface*> MO_cos_iso_curve_create(Dag_node* surface, double value, bool constantV);

// Places that tools snap to. They answer t where there is no curve; what a curve on surface doesn't show has no knots.

double MC_cos_nearest_knot(const MO_Curve_on_Surface* curve, double t);
/// The middle of the span that holds t.
double MC_cos_span_middle(const MO_Curve_on_Surface* curve, double t);
/// The knot next to t, or the place of a key point of what the curve was built as where one is nearer.
double MC_snap_param_to_knot_or_attribute(zq_spline* spline, double t);
/// The parameter at which a key point of a node's curve lies. Nothing for one that lies beside the curve.
std::optional<double> MO_attribute_point_param(const Keypoint* keyPoint, const Dag_node* node);

// Copies with what the curve was built as

zq_spline* MC_copy_with_data(zq_spline* spline);
/// As MC_bs_segment. The whole curve is copied with what it was built as.
zq_spline* MC_bs_segment_or_copy(double a, double b, zq_spline* curve);
