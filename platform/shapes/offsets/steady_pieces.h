// Parts of a surface that never stand still (`nurbs/surfaces/steady_surface.h`): beyond their ends they go on as they came.
#pragma once
#include <span>

#include "nurbs/surfaces/steady_surface.h"
#include "shapes/offsets/offset_pieces.h"

/// Lines on a surface in the parameters of its steady twin, and back. Null where they can't be had.
ZqOwned<zq_spline> MS_line_on_steady(const nurbs::SteadySurface& steady, const zq_spline& line,
                                     double tolerance);
ZqOwned<zq_spline> MS_line_on_given(const nurbs::SteadySurface& steady, const zq_spline& line,
                                    double tolerance);
/// The same faces on that twin. Null where they stay as they are.
ZqOwnedFaces MS_steady_faces(const nurbs::SteadySurface& steady, const zq_face* faces, double tolerance);

/// Untrimmed rings open where they stand still: null for all others. What is made of them has the parameters of this one.
ZqOwned<zq_surface> MS_steady_ring(const zq_surface& surface);
/// What `MS_cut_along_lines` answers, steadily. Trims are drawn anew within the tolerance.
std::vector<SurfacePiece> MS_steady_pieces(const zq_surface& surface, zq_face* faces,
                                           const std::vector<double> (&cuts)[2], double tolerance);
/// A flat piece with a side that is one point, as half a lid that was turned about the middle of its straight side, trimmed out of a plane.
/// Null for others.
SurfacePiece MS_piece_on_plane(const SurfacePiece& piece, double tolerance);
/// `made` is the offset of such a piece of the surface, on its plane.
bool MS_is_on_plane(const zq_surface& surface, const zq_surface& made);
/// A line on the surface in the parameters of that offset. Null for one that isn't on its piece.
ZqOwned<zq_spline> MS_line_on_plane(const zq_surface& surface, const zq_spline& line, const zq_surface& made,
                                    double distance, double tolerance);
/// Lines on the surface in the parameters that these pieces have. Null where they can't be had; unchanged without a surface.
std::vector<ZqOwned<zq_spline>> MS_lines_on_steady_pieces(const zq_surface* surface, bool isTrimmed,
                                                          std::span<const zq_spline* const> lines,
                                                          double tolerance);
