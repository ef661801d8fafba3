// Fillets that end elsewhere: along the edges of their sides, or where others meet them in a corner.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/joints/corner_patch.h"

/// A line across a fillet, from the first side to the second: v as a function of u, told by what it does at both sides.
struct FilletEnd {
    double at[2];
    double slope[2];
    double bend[2];  ///< the second derivatives
    double rest[3] =
        {};  ///< what it does between them besides: x³ (1 - x)³ (a + b x + c x²) over the share of u
    int degree = 0;  ///< of the sections that can follow it, if that is more than usual

    /// Straight in the fillet's parameters.
    static FilletEnd straight(const zq_surface& fillet, double atFirst, double atSecond);
    /// With the bends of a cubic.
    static FilletEnd calm(const zq_surface& fillet, const double (&at)[2], const double (&slope)[2]);
    double across(const zq_surface& fillet, double u) const;  ///< v there
};

/// The section that ends a fillet so: it leaves both sides as the surface does along the line. With a higher degree it comes the nearer to
/// that in between.
ZqOwned<zq_spline> MS_section_along(const zq_surface& fillet, const FilletEnd& line, SectionOrder order);

/// The same fillet between two such lines. It leaves its sides as before, and its sections pass little by little from one line to the
/// other. Null where lines cross or run back.
ZqOwned<zq_surface> MS_fillet_between(const zq_surface& fillet, const FilletEnd& start, const FilletEnd& end,
                                      const FilletOptions& options);

/// Contact lines on one side, between two places along the fillet.
void MS_keep_contacts(std::vector<FilletContact>& contacts, double low, double high);

/// A fillet cut back to these lines, with its contacts. False, and no change, where there is nothing left.
bool MS_cut_fillet(SurfaceFillet& fillet, const FilletEnd& start, const FilletEnd& end,
                   const FilletOptions& options);

/// Where the contact lines of two fillets cross on a face that both lean on.
struct LineCrossing {
    int sides[2];                    ///< of each fillet
    double at[2];                    ///< its v
    qxLinear::Vector directions[2];  ///< of its contact line
};
/// Of several, the one nearest to a place.
std::optional<LineCrossing> MS_contact_crossing(const SurfaceFillet& a, const SurfaceFillet& b,
                                                const std::optional<qxLinear::Point>& near);

/// How a fillet ends in a corner where it meets others.
struct CornerEnd {
    FilletEnd line;
    bool atStart = true;  ///< the corner lies at the start of v, else at its end
};
/// Of three fillets or more, in the order round their corner: neighbours lean on one face, where their contact lines cross. Each ends
/// there on such a way that a patch between the ends closes whatever the radii. Empty where neighbours have no face
/// in common, or lines don't cross. Of several crossings the one nearest to the `corner` counts. For two: mitre.h.
std::vector<CornerEnd> MS_corner_ends(std::span<const SurfaceFillet* const> fillets,
                                      const std::optional<qxLinear::Point>& corner = {});
/// Between its contact lines' ends there, where the fillet meets another surface. Nothing where it doesn't all the way across.
std::optional<FilletEnd> MS_end_on(const SurfaceFillet& fillet, bool atStart, const zq_surface& other,
                                   const FilletOptions& options);
/// A slanted end takes as high a degree as its section needs to lie on a surface, which may be the fillet itself.
void MS_lay_end_on(FilletEnd& end, const zq_surface& fillet, const zq_surface& other,
                   const FilletOptions& options);
/// Which end of it is nearer.
bool MS_is_near_start(const zq_surface& fillet, const qxLinear::Point& place);

/// An end of a fillet that was cut at a corner.
struct FilletEdge {
    const zq_surface& fillet;
    bool atStart;
};
/// The patch between three or four of them, in their order round the corner. Of three, one side is a point.
CornerPatch MS_corner_between(std::span<const FilletEdge> ends, const FilletOptions& options);
