// What surfaces have in common with a plane.
#pragma once
#include <span>
#include <vector>

#include "base/linear/fwd.h"
#include "nurbs/build.h"

/// False where all control points lie on one side of the plane: so does the surface then. The matrix leads to where it stands.
bool MS_can_meet_plane(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                       const qxLinear::Plane& plane, double tolerance);

/// A curve along which a plane cuts a surface.
struct PlaneSection {
    ZqOwned<zq_spline> curve;
    bool isEdge = false;  ///< the surface, or what faces leave of it, ends there
};
/// Adds all of them, or only what lies in one of its faces. False where one of them couldn't be followed to its end. What lies in the plane
/// has none but where the surface goes on out of it.
bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<PlaneSection>& sections);

/// Surfaces that meet in the plane both have their common edge: which ones are to go for each to stay once. Edges count as one where they
/// lie as near as when faces are stitched. Sheets that lie on each other both keep what is no edge.
std::vector<bool> MS_spare_edges(std::span<const PlaneSection* const> sections, double tolerance);
void MS_keep_edges_once(std::vector<PlaneSection>& sections, double tolerance);
