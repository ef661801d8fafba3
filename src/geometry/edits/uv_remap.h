// What lies in a surface's parameters follows when those are turned round, exchanged or stretched.
#pragma once
#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

struct MO_Curve_on_Surface;
struct Spline_surface;

/// The numbers that commands keep these by.
enum class UvChange : int { ReverseBoth = 130, ReverseU = 131, ReverseV = 132, Swap = 133 };

/// The map from a surface's old parameters to its new ones. The sums are those of start and end, in u and in v.
qxLinear::AffineMatrix MO_uv_change_matrix(UvChange change, double sumU, double sumV);

/// Takes the boundaries of a ring of faces through a map. Where it mirrors, they are turned round too: the material stays to
/// their left.
void MO_trim_faces_remap_uv(zq_face* faces, const qxLinear::AffineMatrix& map);
/// Curves on surface, with all that follow in their list; with a key, only its owner's.
void MO_cos_list_remap_uv(MO_Curve_on_Surface* first, const qxLinear::AffineMatrix& map,
                          const void* ownerKey = nullptr);
/// All of that for a surface, with its earlier trim stages and the points that they were picked with.
void MO_remap_uv(Spline_surface* record, const qxLinear::AffineMatrix& map);
/// What lies in one range of the parameters, least u and v and then the greatest, goes to another one. Ranges that run
/// backwards turn it round. False when they agree.
bool MO_map_uv_box(Spline_surface* record, const double from[4], const double to[4]);
