// Offsets of trimmed surfaces, which come apart where they have creases.
#pragma once
#include <vector>

#include "nurbs/faces/faces.h"
#include "shapes/offsets/offset_surface.h"

struct PiecewiseOffset : SurfaceOffset {
    /// Surfaces are cut at their creases. Those made of flat facets stay whole, unless they are to be cut too.
    bool cutCreases = true;
    bool cutFacets = false;
    /// Where the offset of a tip opens, it goes straight on to one of its own.
    bool closesTips = true;
};

/// A part of a surface between its creases.
struct SurfacePiece {
    ZqOwned<zq_surface> surface;
    ZqOwnedFaces faces;  ///< on no surface; null for the whole piece
};
/// Cut along lines of constant u, and of constant v. `faces` are those that trim the surface, or null. Pieces that the trims have taken
/// away are left out.
std::vector<SurfacePiece> MS_cut_along_lines(const zq_surface& surface, zq_face* faces,
                                             const std::vector<double> (&cuts)[2]);

struct OffsetPiece {
    OffsetSurface made;
    ZqOwnedFaces faces;  ///< on no surface; null for the whole piece
};

/// The same pieces at the distance; those that can't be offset tell why.
std::vector<OffsetPiece> MS_offset_pieces(const zq_surface& surface, zq_face* faces,
                                          const PiecewiseOffset& offset);
