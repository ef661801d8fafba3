// What is left of faces where a stencil, other faces on the same surface, is laid onto them.
#pragma once
#include "nurbs/faces/faces.h"

/// What both have in common. Null where that is nothing: the faces stay as they are.
ZqOwnedFaces leftBy(const zq_face* faces, zq_face* stencil, double gap);

/// The same, but for parts that lie in holes of the stencil, or for the most part: they stay. So does a window's pane, which users have
/// kept of a panel's offset, when the panel gets that window. It may be wider than the window, and on a leaning panel both outlines lie
/// a little beside each other. Null where all stays.
ZqOwnedFaces leftBesideHoles(const zq_face* faces, zq_face* stencil, double gap);
/// Whether there is such a part.
bool isAnyInHoles(const zq_face* faces, zq_face* stencil, double gap);
