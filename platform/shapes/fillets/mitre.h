// Two fillets that meet at an edge which stays sharp.
#pragma once
#include <array>
#include <optional>

#include "shapes/fillets/fillet_ends.h"

struct Mitre {
    std::array<CornerEnd, 2> ends;
    int sharedSides[2] = {0, 0};  ///< on which each fillet leans on the face that both have
    ZqOwned<zq_spline> line;      ///< where they meet, from that face on
    /// No section that they may have follows the line. The fillets end beyond it, and have to be cut along it.
    bool needsCut = false;
    /// The one with the larger radius. It ends on the other fillet, and beyond that on the face beside it, so `MS_wider_end` has to cut
    /// it. -1 where both come to one place of the edge.
    int wider = -1;
};

/// Nothing where their lines don't cross on a face that they share. Fillets of different radii have to go on a little beyond the edge.
/// `mayRaise`: where nobody can cut them, their sections may get a higher degree to follow the line, as between curved faces. Both then
/// come to the edge as near as they can, if at different places.
std::optional<Mitre> MS_mitre(const SurfaceFillet& a, const SurfaceFillet& b,
                              const std::optional<qxLinear::Point>& corner, const FilletOptions& options,
                              bool mayRaise = false);

/// Where a fillet meets another surface, v as a function of u: from `from` at one side to `to` at the other one.
std::optional<FilletEnd> MS_line_across(const zq_surface& fillet, const zq_surface& other, int side,
                                        double from, double to);
/// The same where neither end is known, near a place along the fillet.
std::optional<FilletEnd> MS_line_across(const zq_surface& fillet, const zq_surface& other, double near);

/// In the wider fillet's parameters.
struct WiderEnd {
    ZqOwned<zq_spline> onFillet, onFace;
    ZqOwned<zq_spline> besideFace;  ///< the latter in space, from the narrower fillet on
};
std::optional<WiderEnd> MS_wider_end(const zq_surface& wider, const Mitre& mitre, const zq_surface& face,
                                     double gap);

/// How the face's borders leave a corner, with length 1.
std::vector<qxLinear::Vector> MS_borders_from(const zq_face& face, const qxLinear::Point& corner,
                                              double reach);
/// A piece of a face's border, in space. Null where no edge passes both places within the reach.
ZqOwned<zq_spline> MS_border_between(const zq_face& face, const qxLinear::Point& from,
                                     const qxLinear::Point& to, double reach);
