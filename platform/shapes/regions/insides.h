// What encloses a part of a surface when it is drawn there keeps doing so, whichever way it runs by then.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "shapes/regions/uv_curve.h"

/// What of the curve encloses something where it is looked at along the direction: all of one that closes there, though its ends may lie
/// one above the other, or that turns round a bay, as half of a ring does, and the largest loop of one that crosses itself. Else null.
ZqOwned<zq_spline> MO_enclosing_part(const zq_spline& curve, const qxLinear::Vector& way);

/// One that is drawn in several curves: they close end to end, looked at along the direction. Without one they do so in space.
struct RingInPieces {
    std::vector<size_t> pieces;     ///< by their numbers
    std::vector<bool> areReversed;  ///< of each, whether the whole runs the other way
    ZqOwned<zq_spline> whole;
};
std::vector<RingInPieces> MO_rings_in_pieces(std::span<const zq_spline* const> curves,
                                             const qxLinear::Vector& way, double near);

/// Of the image that such a part has on a surface, looked at along the same direction.
CosInside MO_inside_of_curve(const zq_spline& curve, const qxLinear::Vector& way, const zq_surface& surface,
                             const zq_spline& image);
/// The same for the image of one piece of a ring, by its place among these. Where the ring stands above the surface, the next piece may lie
/// nearer beside a corner.
CosInside MO_inside_of_piece(const RingInPieces& ring, size_t place, const zq_spline& piece,
                             const qxLinear::Vector& way, const zq_surface& surface, const zq_spline& image);
/// The same for one that is thrown along the surface's normals. Where it goes round the surface, both sides are alike.
CosInside MO_inside_of_curve(const zq_spline& curve, const zq_surface& surface, const zq_spline& image);

/// The wall that a curve's image lies on when it comes along a direction. Nothing where it goes from one over to the other.
CosWall MO_wall_met(const qxLinear::Vector& way, const zq_surface& surface, const zq_spline& image);

/// Whether the normals of a surface that closes lead into what it encloses. Nothing for others.
std::optional<bool> MO_faces_inwards(const zq_surface& body);
/// Of the curve in which a body meets a surface. Only surfaces that close are bodies.
CosInside MO_inside_of_body(const zq_surface& body, const zq_surface& surface, const zq_spline& section);
/// Of the curve in which a sheet meets a surface: what lies behind it, seen from its normals or, turned, against them. A sheet that doesn't
/// close has no inside, but its sections are known by that: they may be two lines now, and a ring later.
CosInside MO_side_behind(const zq_surface& sheet, bool isTurned, const zq_surface& surface,
                         const zq_spline& section);
/// Whether the place lies within a ring, looked at along the direction. Nothing for a curve that closes none.
std::optional<bool> MO_lies_within(const qxLinear::Point& place, const zq_spline& ring,
                                   const qxLinear::Vector& way);
/// Whether all of a surface lies on one side of a line that has left it, looked at along the direction: on that which was to the left of its
/// last image there, or on the other one. Nothing where it lies on both.
std::optional<bool> MO_lies_left(const zq_surface& surface, const zq_spline& line,
                                 const qxLinear::Vector& way, const zq_spline& lastImage);
