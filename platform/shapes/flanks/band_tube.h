// The cylinder that a round band lies in, as triangles.
#pragma once
#include <functional>

#include "meshes/compact_mesh.h"
#include "nurbs/fwd.h"

/// Circles about the guide, whose radius varies along it.
qxGeom::CompactMesh MS_band_tube(const zq_spline& guide, const std::function<double(double t)>& radiusAt);
