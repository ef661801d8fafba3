// Faces cut along lines of their surface.
#pragma once
#include <vector>

#include "nurbs/faces/faces.h"

/// Along lines of constant u, and of constant v. Each part lies on a surface of its own, over the same parameters.
ZqOwnedFaces MS_faces_between_lines(const zq_face* faces, const std::vector<double> (&cuts)[2]);
