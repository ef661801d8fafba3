// What is left of faces where a stencil, other faces on the same surface, is laid onto them.
#pragma once
#include "nurbs/faces/faces.h"

/// What both have in common. Null where that is nothing: the faces stay as they are.
ZqOwnedFaces leftBy(const zq_face* faces, zq_face* stencil, double gap);

/// The same, but for parts that lie in holes of the stencil: they stay. So does a window's pane, which users have kept of a panel's
/// offset, when the panel gets that window. On a leaning panel both outlines lie a little beside each other, so a part may look out of
/// its hole. Null where all stays.
ZqOwnedFaces leftBesideHoles(const zq_face* faces, zq_face* stencil, double gap);
/// Whether there is such a part.
bool isAnyInHole(const zq_face* faces, zq_face* stencil, double gap);
