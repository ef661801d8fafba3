// Cutting the regions of trimmed surfaces into smaller ones.
#pragma once
#include "nurbs/fwd.h"

/// Cuts a face along the line where u (direction 1) or v (2) is t. The face keeps a part that lies above the line; the
/// others come behind it in its ring. Edges on both sides of the cut are twins. Answers how many parts there are: 1 when
/// the line passes the face by, 0 when it has no surface, or boundaries that make no sense.
int MO_face_split_along_line(zq_face* face, int direction, double t);

/// Boundaries may run over the seam of a closed surface. Cuts the face there and moves the parts into the surface's domain.
/// Answers how many there are.
int MO_face_detach_periodic(zq_face* face);

/// The face leaves the surface that it shares with others for one of its own, which is no larger than it needs.
void MO_face_own_surface(zq_face* face);

/// Boundaries of one edge, which begins where it ends, get a second one. Answers whether there were any.
bool MO_face_split_single_boundaries(zq_face* face);
