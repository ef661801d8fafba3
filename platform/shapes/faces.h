// Trimmed faces of a surface, as rings that share it.
#pragma once
#include "nurbs/fwd.h"

/// Lays every face of the ring on the surface; null takes them off the one they lie on.
void TR_setFaceSurface(zq_face* ring, zq_surface* surface);

/// The surface that the ring lies on, for a node. Nodes change theirs in place, so where others have a share of it the ring gets a copy.
zq_surface* TR_own_surface(zq_face* ring);

/// The same for all surfaces of a shell. So many others have a share for a moment only.
void TR_own_surfaces(zq_shell* shell, int passing = 0);

/// The surface has got another shape: what the edges drew in space doesn't lie on it any more and goes. It is drawn again where
/// somebody needs it.
void TR_forget_space_curves(const zq_face* ring);

/// A ring of copies, on the same surface.
zq_face* TR_face_list_copy(zq_face* ring);

/// Puts the curves of a trim edge right, and draws the one in the parameter plane from the one in space where it is missing.
/// False when there is none afterwards: the edge bounds nothing.
bool MS_verify_tedge(zq_tedge* edge);

/// Frees the face's boundaries that are marked for removal. True when there were any.
bool MS_face_remove_negative_boundaries(zq_face* face);
